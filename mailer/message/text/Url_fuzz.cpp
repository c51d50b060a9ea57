#include <algorithm>
#include <cstdlib>

#include "message/text/Url.h"

// Any text is a link. One that was written is read as the same link (odd addresses may take several rounds to
// settle), and a shortcut to it has no line that came with the link.
extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, std::size_t size) {
    using namespace mailer;
    const auto url = ParseURL({reinterpret_cast<const char*>(data), size});
    url->GetDisplayText();
    const std::string shortcut = url->GetShortcut();
    if (std::count(shortcut.begin(), shortcut.end(), '\n') != 4) std::abort();
    if (dynamic_cast<const TURLMailTo*>(url.get())) return 0;
    const std::string again = ParseURL(url->GetURL())->GetURL();
    if (ParseURL(again)->GetURL() != again) std::abort();
    return 0;
}
