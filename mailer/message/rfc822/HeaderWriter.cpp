#include "message/rfc822/HeaderWriter.h"

#include <algorithm>

#include "core/Ascii.h"
#include "crypto/Hash.h"
#include "message/rfc822/BodyScan.h"
#include "message/rfc822/HeaderFields.h"
#include "message/rfc822/Tokens.h"

namespace mailer {

namespace {

constexpr std::size_t kLine = 76;
// Servers take 998 bytes; what can't be broken at a blank is cut before that.
constexpr std::size_t kLongestLine = 990;

bool IsAscii(std::string_view text) {
    return std::all_of(text.begin(), text.end(), [](char c) { return static_cast<unsigned char>(c) < 128; });
}

// Where the first line of the text ends.
std::size_t LineSize(std::string_view text) {
    // The name stands with the beginning of its value, and no line is made of blanks alone.
    const std::size_t colon = std::min(text.find(':'), text.size());
    std::size_t first = text.starts_with(' ') ? 1 : colon + 2;
    first = text.find_first_not_of(' ', std::min(first, text.size()));
    if (text.size() <= kLine || first == std::string_view::npos) return std::min(text.size(), kLongestLine);
    const std::size_t inside = text.rfind(' ', kLine);
    if (inside != std::string_view::npos && inside > first) return inside;
    return std::min({text.find(' ', first), text.size(), kLongestLine});
}

std::string OneLine(std::string_view text) {
    std::string line(text);
    for (char& c : line)
        if (static_cast<unsigned char>(c) < 32 || c == 127) c = ' ';
    return line;
}

}

std::string FoldHeader(std::string_view field) {
    const std::string line = OneLine(UnfoldHeader(field));
    std::string folded;
    for (std::string_view rest = line; !rest.empty();) {
        const std::size_t size = LineSize(rest);
        folded += rest.substr(0, size);
        folded += "\r\n";
        rest.remove_prefix(size);
        if (rest.find_first_not_of(' ') == std::string_view::npos) break;
        if (rest[0] != ' ') folded += ' ';
    }
    return folded;
}

std::string TakeOverField(std::string_view rawField) {
    for (std::string_view line : SplitLines(rawField))
        if (line.size() > BodyScan::kMaxLine) return FoldHeader(rawField);
    std::string field(rawField);
    if (!field.ends_with('\n') && !field.ends_with('\r')) field += "\r\n";
    return field;
}

std::string HeaderWriter::Encoded(std::string_view text, HeaderUse use, std::size_t column) const {
    return EncodeHeaderText(OneLine(text), charset_,
                            {.mode = mode_, .use = use, .separator = " ", .column = column});
}

void HeaderWriter::Raw(std::string_view name, std::string_view value) {
    header_ += FoldHeader(std::string(name) + ": " + UnfoldHeader(value));
}

void HeaderWriter::Text(std::string_view name, std::string_view text) {
    Raw(name, Encoded(Trim(text), HeaderUse::Text, name.size() + 2));
}

void HeaderWriter::Addresses(std::string_view name, const TRFCAddressList& list) {
    std::string value;
    for (TRFCAddressItem item : list) {
        if (!IsAscii(item.name)) item.name = Encoded(item.GetDisplayName(), HeaderUse::Phrase, 0);
        if (!IsAscii(item.comment))
            item.comment = '(' + Encoded(item.GetCommentText(), HeaderUse::Phrase, 1) + ')';
        value += (value.empty() ? "" : ", ") + item.GetFullAddress();
    }
    if (!value.empty()) Raw(name, value);
}

void HeaderWriter::Content(std::string_view name, std::string_view value,
                           std::span<const Parameter> parameters) {
    header_ += OneLine(name) + ": " + OneLine(value);
    for (const Parameter& parameter : parameters)
        if (!parameter.text.empty()) header_ += EncodeParameter(parameter.name, OneLine(parameter.text));
    header_ += "\r\n";
}

std::string MakeMimeBoundary() { return "----------" + HexOfBytes(crypto::RandomBytes(10)); }

}
