/*
 * Feeds arbitrary bytes to the readers of CMS, signatures and certificates to find input that
 * crashes them.
 */
#include <cstdint>

#include "smime/Cms.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string_view der(reinterpret_cast<const char*>(data), size);
    mailer::smime::ReadCmsKind(der);
    mailer::smime::VerifyCms(der, "text", {});
    mailer::smime::FactsOf(der);
    return 0;
}
