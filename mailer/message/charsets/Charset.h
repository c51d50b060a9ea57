#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The character sets of mail. Each is an immutable object that lives as long as the program and may be used
// from any thread without locking.
//
// Names are read as senders use them: "gb2312" is decoded as GB18030, "iso-8859-1" as windows-1252, and
// "us-ascii" like unlabelled text. Encoding is limited to the characters of the named charset.
namespace mailer {

class Charset {
public:
    virtual ~Charset() = default;

    // Returns the name that is written into headers.
    const std::string& Name() const { return name_; }
    // Returns the key that folders, messages and indexes store; 0 for the default charset.
    std::uint32_t Key() const { return key_; }
    // Returns the Windows code page, or 0 if there is none.
    std::uint32_t CodePage() const { return codePage_; }
    // Returns the text for menus.
    virtual std::string DisplayText() const = 0;

    // False if there is no converter. Unknown bytes then decode to U+FFFD, and nothing can be encoded.
    virtual bool IsAvailable() const { return true; }
    virtual bool IsUserTable() const { return false; }
    // Whether ASCII text encodes to the same bytes. Only such charsets may be used in headers.
    virtual bool IsAsciiCompatible() const { return true; }

    // Decodes to UTF-8. Invalid bytes become U+FFFD, and a leading byte order mark is dropped.
    std::string Decode(std::string_view rawText) const {
        std::string text;
        DecodeTo(text, rawText);
        return text;
    }
    // Appends the decoded text.
    virtual void DecodeTo(std::string& text, std::string_view rawText) const = 0;

    // Whether all of the bytes are valid in this charset.
    virtual bool IsValid(std::string_view rawText) const;

    // Encodes the text. Returns nothing if the charset lacks one of its characters.
    std::optional<std::string> Encode(std::string_view text) const;
    // Encodes the text, writing "?" for missing characters.
    std::string EncodeLossy(std::string_view text) const;
    bool CanEncode(std::string_view text) const { return Encode(text).has_value(); }

protected:
    Charset(std::string name, std::uint32_t key, std::uint32_t codePage)
        : name_(std::move(name)), key_(key), codePage_(codePage) {}
    // Appends the encoded text, writing "?" for missing characters. Returns true if none was missing.
    virtual bool EncodeTo(std::string& rawText, std::string_view text) const = 0;

private:
    std::string name_;
    std::uint32_t key_, codePage_;
};

// The default charset encodes as UTF-8. It decodes as ISO-2022-JP if the text has its escapes, as UTF-8 if
// that is valid, and otherwise in the legacy code page (TextOfBytes in core/Unicode.h).
const Charset& DefaultCharset();
const Charset& Utf8Charset();

// Finds a charset by name or alias, ignoring case, surrounding spaces and quotes. Returns null if it is
// unknown.
const Charset* FindCharset(std::string_view name);
// Finds a charset by its stored key, its code page or the id of a user table. Returns null if it is unknown.
const Charset* FindCharsetByKey(std::uint32_t key);
const Charset* FindCharsetByCodePage(std::uint32_t codePage);

// False for null and for the ASCII charsets, whose label says nothing about the 8-bit bytes in a text.
bool NamesEncoding(const Charset* charset);

// Whether the text has ISO-2022-JP escapes. Old Japanese mail often uses them without a label.
bool HasJapaneseEscapes(std::string_view rawText);

// Returns the built-in charsets in order, followed by the user's tables.
std::vector<const Charset*> AllCharsets();

// Like FindCharset, but returns the default charset instead of null.
inline const Charset& CharsetOf(std::string_view name) {
    const Charset* charset = FindCharset(name);
    return charset ? *charset : DefaultCharset();
}

// Returns the stored key of any name, known or not; 0 for an empty name.
std::uint32_t CharsetKey(std::string_view name);

}
