#include "filters/conditions/Escapes.h"

#include <algorithm>

#include "core/Ascii.h"
#include "message/charsets/HexDigits.h"

namespace mailer::filters {

namespace {

bool IsControl(char c) { return static_cast<unsigned char>(c) < ' '; }

std::string HexEscape(std::string_view bytes, char lead, std::string_view special) {
    std::string escaped;
    escaped.reserve(bytes.size());
    for (const char c : bytes) {
        if (IsControl(c) || special.find(c) != special.npos)
            escaped.append(1, lead).append(HexOfBytes({&c, 1}));
        else
            escaped += c;
    }
    return escaped;
}

int DigitOrZero(char c) { return std::max<int>(0, detail::kHexValue[static_cast<unsigned char>(c)]); }

}

std::string EscapeValue(std::string_view bytes) { return HexEscape(bytes, '\\', " \"'=\\"); }

std::string UnescapeValue(std::string_view escaped) {
    std::string bytes;
    for (std::size_t i = 0; i < escaped.size(); ++i) {
        const int byte =
            escaped[i] == '\\' && i + 2 < escaped.size() ? detail::ByteOfHex(&escaped[i + 1]) : -1;
        bytes += byte < 0 ? escaped[i] : static_cast<char>(byte);
        if (byte >= 0) i += 2;
    }
    return bytes;
}

std::string SlashEscape(std::string_view bytes) { return HexEscape(bytes, '/', "/\\`"); }

std::string SlashUnescape(std::string_view escaped) {
    std::string bytes;
    for (std::size_t i = 0; i < escaped.size(); ++i) {
        if (escaped[i] == '/' && i + 2 < escaped.size()) {
            bytes += static_cast<char>(DigitOrZero(escaped[i + 1]) << 4 | DigitOrZero(escaped[i + 2]));
            i += 2;
        } else {
            bytes += escaped[i];
        }
    }
    return bytes;
}

std::string BackslashEscape(std::string_view bytes) {
    std::string escaped;
    for (const char c : bytes) {
        if (IsControl(c) || c == '\\' || c == '`') escaped += '\\';
        escaped += c;
    }
    return escaped;
}

std::string_view ReadEscapedLine(std::string_view& text) {
    std::size_t end = 0;
    while (end < text.size() && text[end] != '\r' && text[end] != '\n') end += text[end] == '\\' ? 2 : 1;
    const std::string_view line = text.substr(0, end);
    text.remove_prefix(line.size());
    const bool isPair = text.starts_with("\r\n") || text.starts_with("\n\r");
    text.remove_prefix(std::min<std::size_t>(text.size(), isPair ? 2 : 1));
    return line;
}

std::string ReadToken(std::string_view& line) {
    std::string token;
    std::size_t at = 0;
    for (; at < line.size() && line[at] != '`' && !IsControl(line[at]); ++at) {
        if (line[at] == '\\' && at + 1 < line.size()) ++at;
        token += line[at];
    }
    line.remove_prefix(std::min(line.size(), at + 1));
    return token;
}

}
