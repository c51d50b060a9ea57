#include <string>

#include "html/css/StyledDocument.h"

namespace {

using namespace mailer::html;

void Check(const TCssTag& element) {
    const int fontSize = element.textStyle->fontSize;
    const int margin = element.boxStyle->margin.top;
    if (!element.isClosed || fontSize < 1 || fontSize > kMaxFontPixels || margin < 0 || margin > kMaxPixels)
        __builtin_trap();
    for (const TCssTag* child : element.children) Check(*child);
}

}

// Any bytes are a style sheet, a STYLE attribute and a document, and every element gets a usable style.
extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, std::size_t size) {
    const std::string text(reinterpret_cast<const char*>(data), size);
    StyledDocument document(text);
    document.Feed("<div id=a class='a b'><p>x<a href=x>y</a><b style=\"" + text + "\">z</b></div>" + text);
    document.Finish();
    Check(document.Body());
    return 0;
}
