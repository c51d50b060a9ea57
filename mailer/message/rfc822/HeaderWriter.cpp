/*
 * Builds header fields as text and gathers them in header_ until Take empties it. Text encodes its
 * value, and Addresses gets the form of each entry from FormatEntry; both then pass through Raw,
 * which checks the name and calls FoldHeader. Content appends its field directly, without that
 * check or folding. FoldHeader removes old folding and control characters before it breaks lines
 * again, so a line break in a value can't begin another field.
 */
#include "message/rfc822/HeaderWriter.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/MailAddress.h"
#include "crypto/Hash.h"
#include "message/rfc822/BodyScan.h"
#include "message/rfc822/HeaderFields.h"
#include "message/rfc822/HeaderName.h"
#include "message/rfc822/Tokens.h"

namespace mailer {

namespace {

constexpr std::size_t kLine = 76;
// Servers accept 998 bytes; text without spaces is cut before that.
constexpr std::size_t kLongestLine = 990;

bool IsAscii(std::string_view text) {
    return std::all_of(text.begin(), text.end(), [](char c) { return static_cast<unsigned char>(c) < 128; });
}

// Where the first line of the text ends.
std::size_t LineSize(std::string_view text) {
    // The name is on one line with the start of its value, and no line has only spaces.
    const std::size_t colon = std::min(text.find(':'), text.size());
    // Finds the first word of the value, because a break before it would leave the name alone on
    // its line. In "Subject: Hi" the colon is at 7 and the value at 9; a continuation line has one
    // space in front.
    std::size_t first = text.starts_with(' ') ? 1 : colon + 2;
    first = text.find_first_not_of(' ', std::min(first, text.size()));
    if (text.size() <= kLine || first == std::string_view::npos) return std::min(text.size(), kLongestLine);
    // A space at index 76 leaves exactly 76 characters before it. If "Subject: " is followed by a
    // word of 100 letters, the last space is at 8, before the word at 9, so the line runs on to
    // the end of the word at 109.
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

// Whether folding never has to cut inside a word, which could separate a backslash from what it escapes.
bool FoldsAtSpaces(std::string_view text) {
    // The limit is 90 below kLongestLine, which leaves room on the line for a field name or a
    // comma, as neither is in the checked text.
    constexpr std::size_t kMaxUnbroken = 900;
    std::size_t unbroken = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (i > 0 && text[i] == ' ' && text[i - 1] != ' ') unbroken = 0;
        if (++unbroken > kMaxUnbroken) return false;
    }
    return true;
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
        // Stopping here drops trailing spaces, which would otherwise form a line of their own.
        // After a cut at a space, that space becomes the indentation. Only a cut inside a word
        // needs an added one, and 1 + 990 + 2 bytes still fit into 998.
        if (rest.find_first_not_of(' ') == std::string_view::npos) break;
        if (rest[0] != ' ') folded += ' ';
    }
    return folded;
}

std::string CopyHeaderField(std::string_view rawField) {
    for (std::string_view line : SplitLines(rawField)) {
        // A later line without white space in front would be read as a new field or as the body.
        const bool lostIndentation = line.data() != rawField.data() && !line.empty() && !IsBlank(line[0]);
        if (line.size() > BodyScan::kMaxLine || lostIndentation) return FoldHeader(rawField);
    }
    std::string field(rawField);
    if (!field.ends_with('\n') && !field.ends_with('\r')) field += "\r\n";
    return field;
}

std::string HeaderWriter::Encoded(std::string_view text, HeaderUse use, std::size_t column,
                                  HeaderEncoding mode) const {
    return EncodeHeaderText(OneLine(text), charset_,
                            {.mode = mode, .use = use, .separator = " ", .column = column});
}

void HeaderWriter::Raw(std::string_view name, std::string_view value) {
    if (IsValidHeaderName(name)) header_ += FoldHeader(std::string(name) + ": " + UnfoldHeader(value));
}

void HeaderWriter::Text(std::string_view name, std::string_view text) {
    Raw(name, Encoded(Trim(text), HeaderUse::Text, name.size() + 2, mode_));
}

TRFCAddressItem HeaderWriter::EncodeEntry(const TRFCAddressItem& item, HeaderEncoding mode) const {
    // Encoded words protect special characters themselves; plain text needs quoting.
    const auto encode = [&](const std::string& text, const std::string& quoted) {
        // The text is tried without quotes first, because quotes inside an encoded word would be
        // shown as part of the name.
        const std::string words = Encoded(text, HeaderUse::Phrase, 0, mode);
        return words.starts_with("=?") ? words : Encoded(quoted, HeaderUse::Phrase, 0, mode);
    };
    TRFCAddressItem encoded = item;
    if (!IsAscii(item.name) || !FoldsAtSpaces(item.name)) {
        const std::string text = item.GetDisplayName(&charset_);
        encoded.name = encode(text, QuotePhraseIfNeeded(text));
    }
    if (!IsAscii(item.comment) || !FoldsAtSpaces(item.comment)) {
        const std::string text = item.GetCommentText(&charset_);
        encoded.comment = '(' + encode(text, QuoteSpecials(text, QuoteFor::Comment)) + ')';
    }
    return encoded;
}

// Returns the first form that reads back as the same address, or nothing if there is none.
std::string HeaderWriter::FormatEntry(const TRFCAddressItem& item) const {
    // Each attempt below must pass this test: first the writer's mode, then Automatic, then the
    // address without name and comment.
    const auto isSound = [&](const std::string& text) {
        return FoldsAtSpaces(text) && item.IsWrittenAs(text);
    };
    std::string text = OneLine(EncodeEntry(item, mode_).GetFullAddress());
    // The bytes of a multibyte character may look like punctuation.
    if (isSound(text) && (IsAscii(text) || TRFCAddressList(text)[0].GetDisplayName(&charset_) ==
                                               item.GetDisplayName(&charset_)))
        return text;
    text = OneLine(EncodeEntry(item, HeaderEncoding::Automatic).GetFullAddress());
    if (isSound(text)) return text;
    text = OneLine(TRFCAddressItem{.route = item.route, .localPart = item.localPart, .domain = item.domain}
                       .GetFullAddress());
    return isSound(text) ? text : std::string();
}

void HeaderWriter::Addresses(std::string_view name, const TRFCAddressList& list) {
    std::string value;
    for (TRFCAddressItem item : list) {
        // A server without SMTPUTF8 refuses other letters, and programs can't read them.
        item.domain = WithAsciiDomain('@' + item.domain).substr(1);
        if (const std::string entry = FormatEntry(item); !entry.empty())
            value += (value.empty() ? "" : ", ") + entry;
    }
    if (!value.empty()) Raw(name, value);
}

void HeaderWriter::Content(std::string_view name, std::string_view value,
                           std::span<const Parameter> parameters) {
    // Nothing is put between the parameters, so the result of EncodeParameter has to bring its own
    // separator.
    header_ += OneLine(name) + ": " + OneLine(value);
    for (const Parameter& parameter : parameters)
        if (!parameter.text.empty()) header_ += EncodeParameter(parameter.name, OneLine(parameter.text));
    header_ += "\r\n";
}

// Ten bytes give 20 hex digits, so the boundary has 30 characters; MIME allows 70.
std::string MakeMimeBoundary() { return "----------" + HexOfBytes(crypto::RandomBytes(10)); }

}
