#include <cstdlib>

#include "message/content/Url.h"

// Any text is a link, and a link written is read as the same link.
extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, std::size_t size) {
    using namespace mailer;
    const auto url = ParseURL({reinterpret_cast<const char*>(data), size});
    url->GetDisplayText();
    const std::string written = url->GetURL();
    if (url->GetShortcut().find("URL=" + written.substr(0, written.find_first_of("\r\n"))) ==
            std::string::npos &&
        written.find_first_of(std::string_view("\0\1\2\3\4\5\6\7\b\t\n\v\f\r", 14)) == std::string::npos)
        std::abort();
    const std::string again = ParseURL(written)->GetURL();
    if (ParseURL(again)->GetURL() != again) std::abort();
    return 0;
}
