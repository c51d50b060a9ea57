#include "message/text/Signature.h"

#include <algorithm>

#include "core/Ascii.h"
#include "message/text/Wrapping.h"

namespace mailer {

bool IsSignatureSeparator(std::string_view line) {
    return line == "-- " || line == "- --" || line == "- -- " || line == "--\u00A0" || line == "- --\u00A0";
}

void AppendSignature(std::string& text, std::string_view signature) {
    const std::vector<std::string_view> lines = SplitTextLines(text);
    const auto separator = std::find_if(lines.rbegin(), lines.rend(), IsSignatureSeparator);
    if (separator != lines.rend()) text.resize(static_cast<std::size_t>(separator->data() - text.data()));
    if (signature.empty()) return;
    if (!text.ends_with('\n') && !text.ends_with('\r')) text += "\r\n";
    if (!IsSignatureSeparator(signature.substr(0, signature.find_first_of("\r\n")))) text += "-- \r\n";
    text += signature;
}

std::string SignatureToHtml(std::string_view signature) {
    std::vector<std::string> lines;
    for (const std::string_view line : SplitTextLines(signature)) {
        if (lines.empty() && !IsSignatureSeparator(line)) lines.emplace_back("--&nbsp;");
        std::string& html = lines.emplace_back();
        for (std::size_t i = 0; i < line.size(); ++i) {
            switch (line[i]) {
                case '&':
                    html += "&amp;";
                    break;
                case '<':
                    html += "&lt;";
                    break;
                case '>':
                    html += "&gt;";
                    break;
                case ' ':
                    html += line.substr(i + 1).starts_with(' ') ? "\u00A0" : " ";
                    break;
                default:
                    html += line[i];
            }
        }
    }
    return "<ADDRESS>" + Join(lines, "<br>") + "</ADDRESS>";
}

}
