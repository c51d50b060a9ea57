/*
 * Puts text from outside on one line by turning control, line-break and direction characters into
 * spaces, and cuts it if it is too long.
 */
#include "core/OneLine.h"

#include "core/Unicode.h"

namespace mailer {

std::string OnOneLine(std::string_view name, std::size_t mostBytes) {
    const std::string line = WholeOnOneLine(name);
    // The ellipsis is added after the cut and takes three more bytes.
    return line.size() <= mostBytes ? line : std::string(CutUtf8(line, mostBytes)) + "\u2026";
}

std::string WholeOnOneLine(std::string_view text) {
    std::string line;
    while (!text.empty()) {
        const char32_t c = TakeCharacter(text);
        const bool isControl = c < ' ' || (c >= 0x7F && c < 0xA0) || c == 0x61C || c == 0x200E ||
                               c == 0x200F || (c >= 0x2028 && c <= 0x202E) || (c >= 0x2066 && c <= 0x2069);
        AppendUtf8(line, isControl ? U' ' : c);
    }
    return line;
}

}
