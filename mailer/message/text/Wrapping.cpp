#include "message/text/Wrapping.h"

#include <algorithm>

#include "core/Ascii.h"
#include "message/text/CodePoints.h"
#include "message/text/Quoting.h"

namespace mailer {

std::vector<std::string_view> SplitTextLines(std::string_view text) {
    const auto isBreak = [](char c) { return c == '\r' || c == '\n'; };
    std::vector<std::string_view> lines;
    for (auto start = text.begin(); start != text.end();) {
        const auto end = std::find_if(start, text.end(), isBreak);
        lines.emplace_back(start, end);
        if (end == text.end()) break;
        start = end + 1;
        if (start != text.end() && isBreak(*start) && *start != *end) ++start;
    }
    return lines;
}

std::size_t WidthAfterPrefix(std::size_t width, std::string_view prefix) {
    constexpr std::size_t kMinWidth = 10;
    return std::max(kMinWidth, width - std::min(width, CountCodePoints(prefix)));
}

std::vector<std::string_view> CutAtSpaces(std::string_view line, std::size_t width) {
    std::vector<std::string_view> pieces;
    do {
        const std::size_t limit = SkipCodePoints(line, 0, width);
        if (limit == line.size() || (!pieces.empty() && SkipCodePoints(line, limit, 1) == line.size())) {
            pieces.push_back(line);
            break;
        }
        const std::size_t firstWord = line.find_first_not_of(' ');
        std::size_t cut = line.rfind(' ', limit);
        if (cut == line.npos || cut < firstWord) cut = line.find(' ', firstWord);
        const std::string_view piece = line.substr(0, cut);
        pieces.push_back(piece.substr(0, piece.find_last_not_of(' ') + 1));
        line.remove_prefix(std::min(line.size(), line.find_first_not_of(' ', cut)));
    } while (!line.empty());
    return pieces;
}

void RewrapLines(std::vector<std::string>& lines, std::size_t width) {
    std::vector<std::string> wrapped;
    for (std::string& line : lines) {
        const std::string expanded = ExpandTabsInLines(line);
        if (CountCodePoints(expanded) <= width) {
            wrapped.push_back(std::move(line));
            continue;
        }
        const std::string_view prefix = GetQuotePrefix(std::string_view(expanded));
        const std::string_view text = std::string_view(expanded).substr(prefix.size());
        const std::vector<std::string_view> pieces = CutAtSpaces(text, WidthAfterPrefix(width, prefix));
        if (pieces.size() == 1) {
            wrapped.push_back(std::move(line));
            continue;
        }
        for (const std::string_view piece : pieces) wrapped.push_back(std::string(prefix).append(piece));
    }
    lines = std::move(wrapped);
}

bool Justify(std::string& line, std::size_t width) {
    const std::size_t length = CountCodePoints(line);
    const std::size_t first = line.find_first_not_of(' ');
    if (length >= width || first == line.npos) return false;
    const auto endsGap = [&](std::size_t i) { return i > first && line[i] != ' ' && line[i - 1] == ' '; };
    std::size_t gaps = 0;
    for (std::size_t i = 0; i < line.size(); ++i) gaps += endsGap(i);
    if (gaps == 0) return false;

    const std::size_t missing = width - length;
    std::string widened;
    for (std::size_t i = 0, gap = 0; i < line.size(); ++i) {
        if (endsGap(i)) widened.append(missing / gaps + (gap++ < missing % gaps), ' ');
        widened += line[i];
    }
    line = std::move(widened);
    return true;
}

std::string WrapText(std::string_view text, std::size_t width, bool justify) {
    std::vector<std::string> lines;
    for (const std::string_view line : SplitTextLines(text)) {
        std::vector<std::string> pieces{std::string(line)};
        RewrapLines(pieces, width);
        const bool wasWrapped = pieces.size() > 1;
        for (std::string& piece : pieces) {
            if (justify && wasWrapped) Justify(piece, width);
            lines.push_back(std::move(piece));
        }
    }
    return Join(lines, "\r\n");
}

std::string ExpandTabsInLines(std::string_view text, std::size_t tabWidth) {
    if (text.find('\t') == text.npos) return std::string(text);
    if (tabWidth == 0) tabWidth = kTextTabWidth;
    std::string expanded;
    expanded.reserve(text.size());
    std::size_t column = 0;
    for (const char c : text) {
        if (c == '\t') {
            expanded.append(tabWidth - column % tabWidth, ' ');
            column = 0;
        } else {
            expanded += c;
            column = c == '\r' || c == '\n' ? 0 : column + !IsTrailUnit(c);
        }
    }
    return expanded;
}

std::string NormalizeFileText(std::string_view text) {
    if (text.find_first_of(std::string_view("\0\r\n", 3)) == text.npos) return std::string(text);
    std::string normal = Join(SplitTextLines(text), "\r\n");
    if (text.ends_with('\r') || text.ends_with('\n')) normal += "\r\n";
    std::ranges::replace(normal, '\0', ' ');
    return normal;
}

std::string CapitalizeWords(std::string_view text) {
    constexpr char32_t kFirstWordCharacter = 0xA8; // outside ASCII
    const std::string lower = LowerCase(text);
    std::string result;
    bool isInWord = false;
    for (std::size_t position = 0; position < lower.size();) {
        const std::size_t start = position;
        const char32_t c = ReadCodePoint(lower, position);
        const std::string_view character = std::string_view(lower).substr(start, position - start);
        const bool isWord =
            c >= kFirstWordCharacter || c == '~' || IsAsciiLetter(character[0]) || IsDigit(character[0]);
        if (isWord && !isInWord)
            result += UpperCase(character);
        else
            result += character;
        isInWord = isWord;
    }
    return result;
}

}
