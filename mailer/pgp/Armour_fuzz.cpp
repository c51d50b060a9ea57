#include <cstdint>
#include <cstdlib>

#include "pgp/Armour.h"
#include "pgp/Keys.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string_view text(reinterpret_cast<const char*>(data), size);
    for (const mailer::pgp::ArmourBlock& block : mailer::pgp::FindArmourBlocks(text))
        if (!block.text.starts_with("-----BEGIN") || !block.text.ends_with("-----")) std::abort();
    if (const auto clean = mailer::pgp::CleanSignature(text);
        clean && mailer::pgp::CleanSignature(*clean) != clean)
        std::abort();
    mailer::pgp::CleanSignedBlock(text);
    for (const mailer::pgp::Key& key : mailer::pgp::ParseKeyList(text)) key.Describe();
    return 0;
}
