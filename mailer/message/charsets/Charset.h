#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The character sets of mail. Each is one constant object that lives as long as the program, is shared by all
// threads and needs no lock to convert: keep a pointer to it.
//
// Names mean what senders mean by them: text called "gb2312" is read as GB18030, "iso-8859-1" as
// windows-1252, "us-ascii" as whatever unlabelled text is. What is written under a name keeps to the name's
// own characters.
namespace mailer {

class Charset {
public:
    virtual ~Charset() = default;

    // As it is written into headers.
    const std::string& Name() const { return name_; }
    // The number that folders, messages and indexes store; 0 for the default charset.
    std::uint32_t Key() const { return key_; }
    // The number that Windows programs know it by, 0 when they have none.
    std::uint32_t CodePage() const { return codePage_; }
    // What menus show.
    virtual std::string DisplayText() const = 0;

    // False when nothing here converts it. Its text then reads as U+FFFD in place of what is not known, and
    // nothing can be written in it.
    virtual bool IsAvailable() const { return true; }
    virtual bool IsUserTable() const { return false; }
    // ASCII text is the same bytes in it. Only such charsets may stand in headers.
    virtual bool IsAsciiCompatible() const { return true; }

    // Bytes to text. Never fails: what means nothing becomes U+FFFD. A byte order mark at the start is no
    // text.
    std::string Decode(std::string_view rawText) const {
        std::string text;
        DecodeTo(text, rawText);
        return text;
    }
    // The same, appended.
    virtual void DecodeTo(std::string& text, std::string_view rawText) const = 0;

    // Whether the bytes are text in this charset to the last one: for finding out what badly labelled text
    // is.
    virtual bool IsValid(std::string_view rawText) const;

    // Text to bytes, or nothing when the charset lacks one of its characters.
    std::optional<std::string> Encode(std::string_view text) const;
    // The same with "?" for every missing character.
    std::string EncodeLossy(std::string_view text) const;
    bool CanEncode(std::string_view text) const { return Encode(text).has_value(); }

protected:
    Charset(std::string name, std::uint32_t key, std::uint32_t codePage)
        : name_(std::move(name)), key_(key), codePage_(codePage) {}
    // Appends the bytes, "?" for every missing character, and gives whether none was missing.
    virtual bool EncodeTo(std::string& rawText, std::string_view text) const = 0;

private:
    std::string name_;
    std::uint32_t key_, codePage_;
};

// UTF-8, and what text without a name is taken for: ISO-2022-JP when its escapes are there, UTF-8 when it is
// valid, otherwise the legacy code page (TextOfBytes in core/Unicode.h).
const Charset& DefaultCharset();
const Charset& Utf8Charset();

// By name or alias; case, blanks around it and quotes do not count. Null when nothing is known by that name.
const Charset* FindCharset(std::string_view name);
// By the stored key, which may also be a code page or the number of a user table. Null when there is none.
const Charset* FindCharsetByKey(std::uint32_t key);
const Charset* FindCharsetByCodePage(std::uint32_t codePage);

// Japanese mail of the nineties: 7-bit text with escapes, and often no name on it.
bool HasJapaneseEscapes(std::string_view rawText);

// The whole catalogue in its order, then the user's tables.
std::vector<const Charset*> AllCharsets();

// The same with the default charset in place of null.
inline const Charset& CharsetOf(std::string_view name) {
    const Charset* charset = FindCharset(name);
    return charset ? *charset : DefaultCharset();
}
inline const Charset& CharsetOfKey(std::uint32_t key) {
    const Charset* charset = FindCharsetByKey(key);
    return charset ? *charset : DefaultCharset();
}

// The key under which a name is stored, whether the name is known or not; 0 for an empty one.
std::uint32_t CharsetKey(std::string_view name);

}
