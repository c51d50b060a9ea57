#include "core/Unicode.h"
#include "html/text/HtmlFragments.h"
#include "html/text/HtmlToText.h"
#include "html/text/TextToHtml.h"

// Any bytes are HTML with a valid text, and a plain text that cannot bring markup of its own.
extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, std::size_t size) {
    using namespace mailer::html;
    const std::string_view bytes(reinterpret_cast<const char*>(data), size);
    if (!mailer::IsValidUtf8(HtmlToPlainText(bytes))) __builtin_trap();
    GetHtmlCharset(bytes);
    ExtractBody(bytes);
    const std::string text = std::string(bytes) + "<img src=x>";
    if (PlainTextToHtml(text, {}, PlainTextForm::HeaderAndBody).find("<img") != std::string::npos)
        __builtin_trap();
    return 0;
}
