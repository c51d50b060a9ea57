#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "message/charsets/Charset.h"

// Text in header fields: encoded words, extended parameters, and what senders write instead of them.
namespace mailer {

// Where the text stands. A Phrase is the name before an address: when decoding brings up characters that
// would take an address list apart (quotes, commas, semicolons, angle brackets), the word comes back quoted.
enum class HeaderUse : std::uint8_t { Text, Phrase };

// The text of a header value as received, unfolded, on one line. Never fails: what is no encoded word stays
// as it was written. Bytes above 127 outside of encoded words are UTF-8 when they are valid UTF-8, otherwise
// text in `unlabelled` (the message's charset, say; null for the legacy code page). Takes linear time.
std::string DecodeHeaderText(std::string_view rawValue, const Charset* unlabelled = nullptr,
                             HeaderUse use = HeaderUse::Text);

// How accounts want headers written; stored by number.
enum class HeaderEncoding : std::uint8_t {
    Automatic = 0, // Q or B, whichever is shorter
    QWords = 1,
    BWords = 2,
    MarkedWords = 3, // marked as encoded words, but holding the plain 8-bit text
    Plain = 4,       // 8-bit text without any mark
};

struct HeaderEncodeOptions {
    HeaderEncoding mode = HeaderEncoding::Automatic;
    HeaderUse use = HeaderUse::Text;
    // Between two words: what folds the line.
    std::string_view separator = "\r\n ";
    // Characters that already stand on the first line, the field's name among them.
    std::size_t column = 0;
};

// The text as a header value: unchanged when it is plain ASCII, otherwise encoded words of at most 75
// characters, cut only between characters. UTF-8 takes the charset's place when that lacks a character. CR,
// LF and NUL never come through: they are blanks.
std::string EncodeHeaderText(std::string_view text, const Charset& charset,
                             const HeaderEncodeOptions& options = {});

// A parameter's name taken apart: "filename*2*" is piece 2 of "filename", and extended.
struct ParameterName {
    std::string_view name;
    std::optional<std::uint32_t> piece;
    bool extended = false; // charset'language'text with %XX
};
ParameterName SplitParameterName(std::string_view rawName);

struct ParameterPiece {
    std::uint32_t number = 0;
    bool extended = false;
    std::string_view rawValue; // without its quotes
};

// The text of a parameter from all its pieces, in any order. One plain piece may hold encoded words, which
// many senders write there.
std::string DecodeParameter(std::span<const ParameterPiece> pieces, const Charset* unlabelled = nullptr);

// A parameter ready to stand in a header, `; name="..."`, on lines of its own. Text beyond ASCII is written
// twice: as encoded words for old readers, and extended, in pieces where it is long.
std::string EncodeParameter(std::string_view name, std::string_view text,
                            std::string_view separator = "\r\n ");

}
