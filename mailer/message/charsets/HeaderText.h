#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "message/charsets/Charset.h"

// Encoded words, extended parameters, and the non-standard forms of both.
namespace mailer {

// The context of the text. A Phrase is the name before an address; a decoded word in it is quoted if it
// contains quotes, commas, semicolons or angle brackets.
enum class HeaderUse : std::uint8_t { Text, Phrase };

// Unfolds and decodes a header value in linear time. It never fails: malformed words are left unchanged.
// 8-bit text outside encoded words is read as UTF-8 if that is valid, otherwise in `unlabelled` (usually the
// message's charset; null selects the legacy code page).
std::string DecodeHeaderText(std::string_view rawValue, const Charset* unlabelled = nullptr,
                             HeaderUse use = HeaderUse::Text);

// The account's setting for non-ASCII header text. The numbers are stored.
enum class HeaderEncoding : std::uint8_t {
    Automatic = 0, // Q or B, whichever is shorter
    QWords = 1,
    BWords = 2,
    MarkedWords = 3, // Q words in which 8-bit bytes are not escaped.
    Plain = 4,       // Unencoded 8-bit text.
};

struct HeaderEncodeOptions {
    HeaderEncoding mode = HeaderEncoding::Automatic;
    HeaderUse use = HeaderUse::Text;
    // The text between two encoded words, which usually folds the line.
    std::string_view separator = "\r\n ";
    // The number of characters already on the first line, including the field's name.
    std::size_t column = 0;
};

// Returns plain ASCII unchanged, and other text as encoded words of at most 75 characters that are split only
// between characters. UTF-8 is used if the charset lacks a character. CR, LF and NUL become spaces.
std::string EncodeHeaderText(std::string_view text, const Charset& charset,
                             const HeaderEncodeOptions& options = {});

// A parsed parameter name: "filename*2*" is piece 2 of "filename", in extended form.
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

// Joins and decodes the pieces of a parameter, given in any order. Plain pieces may contain encoded words.
std::string DecodeParameter(std::span<const ParameterPiece> pieces, const Charset* unlabelled = nullptr);

// Returns `; name="..."` on lines of its own. Non-ASCII text is written twice: in extended form, and as
// encoded words for older programs.
std::string EncodeParameter(std::string_view name, std::string_view text,
                            std::string_view separator = "\r\n ");

}
