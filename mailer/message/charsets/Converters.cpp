#include "message/charsets/Converters.h"

#include <iconv.h>
#include <unicode/ucnv.h>
#include <unicode/utf16.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "core/Ascii.h"
#include "core/KeywordHash.h"
#include "core/Unicode.h"
#include "message/charsets/CharsetCatalogue.h"
#include "message/charsets/CharsetNames.h"
#include "message/charsets/CharsetTables.h"
#include "message/charsets/TextNames.h"

namespace mailer {

namespace {

using Byte = unsigned char;

constexpr char16_t kByteOrderMark = 0xFEFF;
constexpr std::string_view kUtf8Mark = "\xEF\xBB\xBF";

struct CloseConverter {
    void operator()(UConverter* converter) const { ucnv_close(converter); }
};
using ConverterHandle = std::unique_ptr<UConverter, CloseConverter>;

ConverterHandle OpenConverter(const char* name) {
    UErrorCode status = U_ZERO_ERROR;
    ConverterHandle converter(*name ? ucnv_open(name, &status) : nullptr);
    if (converter) ucnv_setSubstString(converter.get(), u"?", 1, &status);
    return converter;
}

struct CloseIconv {
    void operator()(void* converter) const { iconv_close(converter); }
};
using IconvHandle = std::unique_ptr<void, CloseIconv>; // iconv_t is a pointer

IconvHandle OpenIconv(const std::string& from, const std::string& to) {
    void* const converter = iconv_open(to.c_str(), from.c_str());
    return IconvHandle(converter == reinterpret_cast<void*>(-1) ? nullptr : converter);
}

// Appends the converted text, with U+FFFD or "?" for what has no counterpart. Returns true if nothing was
// missing.
bool ConvertWithIconv(void* converter, std::string& output, std::string_view input, bool isToUtf8) {
    bool complete = true;
    iconv(converter, nullptr, nullptr, nullptr, nullptr);
    while (!input.empty()) {
        char block[4096];
        char* out = block;
        char* in = const_cast<char*>(input.data());
        std::size_t left = input.size(), space = sizeof block;
        const std::size_t result = iconv(converter, &in, &left, &out, &space);
        const int problem = result == static_cast<std::size_t>(-1) ? errno : 0;
        output.append(block, static_cast<std::size_t>(out - block));
        input.remove_prefix(input.size() - left);
        complete = complete && (result == 0 || problem == E2BIG);
        if (problem == 0 || problem == E2BIG) continue;
        output += isToUtf8 ? "\uFFFD" : "?";
        if (isToUtf8)
            input.remove_prefix(1);
        else
            TakeCharacter(input);
    }
    char block[64];
    char* out = block;
    std::size_t space = sizeof block;
    iconv(converter, nullptr, nullptr, &out, &space); // returns to the initial state
    output.append(block, static_cast<std::size_t>(out - block));
    return complete;
}

// The characters of the bytes in a charset with one byte for each; U+FFFD where there is none.
using ByteTable = std::array<char32_t, 256>;

ByteTable TableOf(UConverter* converter) {
    ByteTable table;
    for (unsigned byte = 0; byte < table.size(); ++byte) {
        const char raw = static_cast<char>(byte);
        char16_t units[4];
        UErrorCode status = U_ZERO_ERROR;
        table[byte] = ucnv_toUChars(converter, units, 4, &raw, 1, &status) == 1 ? units[0] : 0xFFFD;
    }
    return table;
}

// Returns nothing if some bytes are only the beginning of a character.
std::optional<ByteTable> TableOfIconv(void* converter) {
    ByteTable table;
    for (unsigned byte = 0; byte < table.size(); ++byte) {
        char raw = static_cast<char>(byte), utf8[8];
        char *in = &raw, *out = utf8;
        std::size_t left = 1, space = sizeof utf8;
        iconv(converter, nullptr, nullptr, nullptr, nullptr);
        const std::size_t result = iconv(converter, &in, &left, &out, &space);
        if (result == static_cast<std::size_t>(-1) && errno == EINVAL) return std::nullopt;
        std::string_view text(utf8, static_cast<std::size_t>(out - utf8));
        table[byte] = text.empty() || text.size() > 3 ? 0xFFFD : TakeCharacter(text);
    }
    return table;
}

// Apple's set for Icelandic, which differs from its western one in a few letters. The system's table of that
// name has other characters there.
ByteTable IcelandicTable(ByteTable western) {
    constexpr std::pair<Byte, char32_t> kLetters[] = {{0xA0, U'Ý'}, {0xDC, U'Ð'}, {0xDD, U'ð'},
                                                      {0xDE, U'Þ'}, {0xDF, U'þ'}, {0xE0, U'ý'}};
    for (const auto& [byte, letter] : kLetters) western[byte] = letter;
    return western;
}

void AppendUtf16(std::string& text, const char16_t* units, std::size_t count) {
    const std::size_t old = text.size();
    text.resize(old + count * 3);
    char* out = text.data() + old;
    for (std::size_t i = 0; i < count; ++i) {
        const char32_t unit = units[i];
        if (unit < 0x80) {
            *out++ = static_cast<char>(unit);
        } else if (unit < 0x800) {
            *out++ = static_cast<char>(0xC0 | unit >> 6);
            *out++ = static_cast<char>(0x80 | (unit & 63));
        } else if (U16_IS_LEAD(unit) && i + 1 < count && U16_IS_TRAIL(units[i + 1])) {
            const auto character = static_cast<char32_t>(U16_GET_SUPPLEMENTARY(unit, units[++i]));
            *out++ = static_cast<char>(0xF0 | character >> 18);
            *out++ = static_cast<char>(0x80 | (character >> 12 & 63));
            *out++ = static_cast<char>(0x80 | (character >> 6 & 63));
            *out++ = static_cast<char>(0x80 | (character & 63));
        } else {
            const char32_t character = U16_IS_SURROGATE(unit) ? 0xFFFD : unit;
            *out++ = static_cast<char>(0xE0 | character >> 12);
            *out++ = static_cast<char>(0x80 | (character >> 6 & 63));
            *out++ = static_cast<char>(0x80 | (character & 63));
        }
    }
    text.resize(static_cast<std::size_t>(out - text.data()));
}

// Charsets of the catalogue, and those that ICU knows beside them.
class NamedCharset : public Charset {
public:
    std::string DisplayText() const override { return display_ ? GetLng(*display_) : Name(); }

    NamedCharset(std::string name, std::uint32_t codePage, std::optional<TextId> display)
        : Charset(name, KeywordHash(name), codePage), display_(display) {}

private:
    std::optional<TextId> display_;
};

class Utf8 final : public NamedCharset {
public:
    using NamedCharset::NamedCharset;

    bool IsValid(std::string_view rawText) const override { return IsValidUtf8(rawText); }
    void DecodeTo(std::string& text, std::string_view rawText) const override {
        if (rawText.starts_with(kUtf8Mark)) rawText.remove_prefix(kUtf8Mark.size());
        if (IsValidUtf8(rawText))
            text += rawText;
        else
            text += HasMultiByte(rawText) ? CleanUtf8(rawText) : TextOfBytes(rawText);
    }

private:
    // Text that holds not one character of several bytes is 8-bit text with the wrong name on it.
    static bool HasMultiByte(std::string_view rawText) {
        while (!rawText.empty())
            if (const std::size_t before = rawText.size();
                TakeCharacter(rawText) != 0xFFFD && before - rawText.size() > 1)
                return true;
        return false;
    }
    bool EncodeTo(std::string& rawText, std::string_view text) const override {
        rawText += text;
        return true;
    }
};

// Text without a name: `ascii` where only ASCII may be written under the name that it has.
class Unlabelled final : public Charset {
public:
    Unlabelled(std::string name, std::uint32_t key, std::uint32_t codePage, std::optional<TextId> display,
               bool ascii)
        : Charset(std::move(name), key, codePage), display_(display), ascii_(ascii) {}

    std::string DisplayText() const override {
        return display_ ? GetLng(*display_) : GetLng(NamedText::CSet_usascii);
    }
    bool IsValid(std::string_view rawText) const override {
        return ascii_ ? std::all_of(rawText.begin(), rawText.end(),
                                    [](char c) { return static_cast<Byte>(c) < 0x80; })
                      : IsValidUtf8(rawText);
    }
    void DecodeTo(std::string& text, std::string_view rawText) const override {
        if (rawText.starts_with(kUtf8Mark)) rawText.remove_prefix(kUtf8Mark.size());
        if (HasJapaneseEscapes(rawText))
            CharsetOf("iso-2022-jp").DecodeTo(text, rawText);
        else if (IsValidUtf8(rawText))
            text += rawText;
        else
            text += TextOfBytes(rawText);
    }

private:
    bool EncodeTo(std::string& rawText, std::string_view text) const override {
        bool complete = true;
        if (!ascii_) {
            rawText += text;
            return true;
        }
        while (!text.empty()) {
            const char32_t character = TakeCharacter(text);
            complete = complete && character < 0x80;
            rawText += character < 0x80 ? static_cast<char>(character) : '?';
        }
        return complete;
    }

    std::optional<TextId> display_;
    bool ascii_;
};

// One byte for each character: tables made once from ICU's, and no converter to keep for each thread.
class SingleByte final : public NamedCharset {
public:
    SingleByte(std::string name, std::uint32_t codePage, std::optional<TextId> display,
               const ByteTable& reads, const ByteTable& writes)
        : NamedCharset(std::move(name), codePage, display) {
        for (unsigned byte = 0; byte < 256; ++byte) {
            const char32_t character = reads[byte];
            std::string text;
            AppendUtf8(text, character);
            text.copy(decoded_[byte].bytes, text.size());
            decoded_[byte].size = static_cast<std::uint8_t>(text.size());
            if (byte < 128) keepsAscii_ = keepsAscii_ && character == byte;
            if (byte >= ' ' && byte < 127) compatible_ = compatible_ && character == byte;
            if (writes[byte] != 0xFFFD) encoded_.push_back({writes[byte], static_cast<char>(byte)});
        }
        std::sort(encoded_.begin(), encoded_.end());
    }

    bool IsAsciiCompatible() const override { return compatible_; }

    void DecodeTo(std::string& text, std::string_view rawText) const override {
        constexpr std::size_t kBlock = 256;
        char block[kBlock * 3 + 1];
        text.reserve(text.size() + rawText.size());
        while (!rawText.empty()) {
            const std::size_t plain = keepsAscii_ ? AsciiLength(rawText) : 0;
            text.append(rawText, 0, plain);
            rawText.remove_prefix(plain);
            char* out = block;
            for (char c : rawText.substr(0, kBlock)) {
                const Character& character = decoded_[static_cast<Byte>(c)];
                std::memcpy(out, character.bytes, sizeof character.bytes);
                out += character.size;
            }
            text.append(block, static_cast<std::size_t>(out - block));
            rawText.remove_prefix(std::min(kBlock, rawText.size()));
        }
    }

private:
    struct Character {
        char bytes[3] = {};
        std::uint8_t size = 0;
    };

    bool EncodeTo(std::string& rawText, std::string_view text) const override {
        bool complete = true;
        while (!text.empty()) {
            const std::pair<char32_t, char> wanted{TakeCharacter(text), '\0'};
            auto at = std::lower_bound(encoded_.begin(), encoded_.end(), wanted,
                                       [](const auto& a, const auto& b) { return a.first < b.first; });
            const bool found = at != encoded_.end() && at->first == wanted.first;
            complete = complete && found;
            rawText += found ? at->second : '?';
        }
        return complete;
    }

    std::array<Character, 256> decoded_;
    std::vector<std::pair<char32_t, char>> encoded_;
    bool keepsAscii_ = true; // the control characters too
    bool compatible_ = true;
};

// Two bytes for each unit. Senders write the units in either order, whatever the name says: a byte order mark
// decides, or else which half of most units is empty.
class Utf16 final : public NamedCharset {
public:
    Utf16(std::string name, std::uint32_t codePage, std::optional<TextId> display, bool bigEndian)
        : NamedCharset(std::move(name), codePage, display), bigEndian_(bigEndian) {}

    bool IsAsciiCompatible() const override { return false; }

    void DecodeTo(std::string& text, std::string_view rawText) const override {
        const bool littleMark = rawText.starts_with("\xFF\xFE"), bigMark = rawText.starts_with("\xFE\xFF");
        const bool bigEndian = bigMark || (!littleMark && GuessBigEndian(rawText));
        if (littleMark || bigMark) rawText.remove_prefix(2);
        text += Utf8OfUtf16Bytes(rawText, bigEndian);
        if (rawText.size() % 2 != 0) AppendUtf8(text, 0xFFFD);
    }

private:
    bool GuessBigEndian(std::string_view rawText) const {
        rawText = rawText.substr(0, 128);
        std::size_t emptyFirst = 0, emptySecond = 0;
        for (std::size_t i = 0; i + 1 < rawText.size(); i += 2) {
            emptyFirst += rawText[i] == '\0';
            emptySecond += rawText[i + 1] == '\0';
        }
        if (std::max(emptyFirst, emptySecond) * 4 <= rawText.size()) return bigEndian_;
        return emptyFirst > emptySecond;
    }
    bool EncodeTo(std::string& rawText, std::string_view text) const override {
        for (char16_t unit : Utf16Of(text)) {
            const char high = static_cast<char>(unit >> 8), low = static_cast<char>(unit);
            rawText += bigEndian_ ? high : low;
            rawText += bigEndian_ ? low : high;
        }
        return true;
    }

    bool bigEndian_;
};

// Everything else goes through ICU's converters, which hold a state and so belong to one thread each.
class MultiByte final : public NamedCharset {
public:
    MultiByte(std::string name, std::uint32_t codePage, std::optional<TextId> display, std::string reads,
              std::string writes)
        : NamedCharset(std::move(name), codePage, display),
          reads_(std::move(reads)),
          writes_(std::move(writes)) {
        constexpr std::string_view sample = "Az09 <=?>\r\n";
        std::string text;
        Convert(text, sample);
        compatible_ = text == sample;
    }

    bool IsAsciiCompatible() const override { return compatible_; }

    void DecodeTo(std::string& text, std::string_view rawText) const override {
        if (compatible_) {
            const std::size_t plain = PlainLength(rawText);
            text += rawText.substr(0, plain);
            rawText.remove_prefix(plain);
        }
        if (!rawText.empty()) Convert(text, rawText);
    }

private:
    // The beginning that reads as ASCII whatever the charset: no shifts and escapes of any.
    static std::size_t PlainLength(std::string_view rawText) {
        const auto special = [](char c) {
            return c >= '~' || c == '+' || (c < ' ' && c != '\r' && c != '\n' && c != '\t');
        };
        return static_cast<std::size_t>(std::find_if(rawText.begin(), rawText.end(), special) -
                                        rawText.begin());
    }

    static UConverter* OfThisThread(const std::string& name) {
        thread_local std::vector<std::pair<std::string, ConverterHandle>> converters;
        for (const auto& [known, converter] : converters)
            if (known == name) return converter.get();
        return converters.emplace_back(name, OpenConverter(name.c_str())).second.get();
    }

    void Convert(std::string& text, std::string_view rawText) const {
        UConverter* converter = OfThisThread(reads_);
        if (!converter) return;
        ucnv_resetToUnicode(converter);
        const char* in = rawText.data();
        const char* const end = in + rawText.size();
        bool first = true;
        for (UErrorCode status = U_BUFFER_OVERFLOW_ERROR; status == U_BUFFER_OVERFLOW_ERROR;) {
            status = U_ZERO_ERROR;
            char16_t units[4096];
            char16_t* out = units;
            // One unit stays free: a pair that the block's end cuts is put together again.
            ucnv_toUnicode(converter, &out, units + std::size(units) - 1, &in, end, nullptr, true, &status);
            if (out != units && U16_IS_LEAD(out[-1]) && status == U_BUFFER_OVERFLOW_ERROR) {
                UErrorCode rest = U_ZERO_ERROR;
                ucnv_toUnicode(converter, &out, out + 1, &in, end, nullptr, true, &rest);
            }
            const bool marked = first && out != units && units[0] == kByteOrderMark;
            AppendUtf16(text, units + marked, static_cast<std::size_t>(out - units) - marked);
            first = false;
        }
    }

    static void Missing(const void* context, UConverterFromUnicodeArgs* arguments, const char16_t* units,
                        std::int32_t length, UChar32 character, UConverterCallbackReason reason,
                        UErrorCode* status) {
        if (reason <= UCNV_IRREGULAR) *static_cast<bool*>(const_cast<void*>(context)) = false;
        UCNV_FROM_U_CALLBACK_SUBSTITUTE(nullptr, arguments, units, length, character, reason, status);
    }

    bool EncodeTo(std::string& rawText, std::string_view text) const override {
        UConverter* converter = OfThisThread(writes_);
        if (!converter) return false;
        const std::size_t start = rawText.size();
        bool complete = true;
        UErrorCode status = U_ZERO_ERROR;
        ucnv_resetFromUnicode(converter);
        ucnv_setFromUCallBack(converter, &MultiByte::Missing, &complete, nullptr, nullptr, &status);
        const std::u16string units = Utf16Of(text);
        const char16_t* in = units.data();
        do {
            status = U_ZERO_ERROR;
            char block[4096];
            char* out = block;
            ucnv_fromUnicode(converter, &out, block + sizeof block, &in, units.data() + units.size(), nullptr,
                             true, &status);
            rawText.append(block, static_cast<std::size_t>(out - block));
        } while (status == U_BUFFER_OVERFLOW_ERROR);
        ucnv_setFromUCallBack(converter, UCNV_FROM_U_CALLBACK_SUBSTITUTE, nullptr, nullptr, nullptr, &status);
        if (!complete || reads_ == writes_) return complete;
        // ICU's strict tables have vendor extensions, which mail programs read as other characters.
        std::string readBack;
        Convert(readBack, std::string_view(rawText).substr(start));
        return readBack == text;
    }

    std::string reads_, writes_;
    bool compatible_ = true;
};

// The system's converters for several bytes hold a state, too.
class SystemMultiByte final : public NamedCharset {
public:
    SystemMultiByte(std::string name, std::uint32_t codePage, std::optional<TextId> display,
                    std::string systemName)
        : NamedCharset(std::move(name), codePage, display), systemName_(std::move(systemName)) {
        constexpr std::string_view sample = "Az09 <=?>\r\n";
        compatible_ = Decode(sample) == sample;
    }

    bool IsAsciiCompatible() const override { return compatible_; }
    void DecodeTo(std::string& text, std::string_view rawText) const override {
        if (void* converter = OfThisThread(true)) ConvertWithIconv(converter, text, rawText, true);
    }

private:
    bool EncodeTo(std::string& rawText, std::string_view text) const override {
        void* converter = OfThisThread(false);
        return converter && ConvertWithIconv(converter, rawText, text, false);
    }

    void* OfThisThread(bool reads) const {
        thread_local std::vector<std::pair<std::string, IconvHandle>> converters;
        const std::string key = (reads ? "<" : ">") + systemName_;
        for (const auto& [known, converter] : converters)
            if (known == key) return converter.get();
        IconvHandle made = reads ? OpenIconv(systemName_, "UTF-8") : OpenIconv("UTF-8", systemName_);
        return converters.emplace_back(key, std::move(made)).second.get();
    }

    std::string systemName_;
    bool compatible_ = true;
};

// One or two bytes for each character, from a table of this program.
class Tabled final : public NamedCharset {
public:
    Tabled(std::string name, std::uint32_t codePage, std::optional<TextId> display,
           const detail::CharsetTable& table)
        : NamedCharset(std::move(name), codePage, display), table_(table) {}

    void DecodeTo(std::string& text, std::string_view rawText) const override {
        const Maps& maps = GetMaps();
        while (!rawText.empty()) {
            const Byte first = static_cast<Byte>(rawText[0]);
            if (first < ' ' || first == 0x7F) { // control characters
                text += rawText[0];
                rawText.remove_prefix(1);
                continue;
            }
            const Byte second = rawText.size() > 1 ? static_cast<Byte>(rawText[1]) : 0;
            auto found = maps.decoded.find(first);
            std::size_t size = 1;
            if (found == maps.decoded.end()) {
                found = maps.decoded.find(static_cast<std::uint16_t>(first << 8 | second));
                if (found != maps.decoded.end() || second >= 0x80) size = 2;
            }
            text += found == maps.decoded.end() ? "\uFFFD" : found->second;
            rawText.remove_prefix(size);
        }
    }

private:
    struct Maps {
        std::unordered_map<std::uint16_t, std::string> decoded;
        std::unordered_map<char32_t, std::uint16_t> encoded;
    };

    const Maps& GetMaps() const {
        std::call_once(made_, [this] {
            auto unit = table_.runs.begin();
            while (unit != table_.runs.end()) {
                std::uint16_t code = *unit++;
                for (std::uint16_t left = *unit++; left > 0; --left, ++code) {
                    const bool hasSize = *unit < ' ';
                    const std::size_t size = hasSize ? *unit++ : 1;
                    const std::u16string_view units(&*unit, size);
                    unit += static_cast<std::ptrdiff_t>(size);
                    std::string& text = maps_.decoded[code];
                    AppendUtf16(text, units.data(), size);
                    std::string_view rest = text;
                    if (!hasSize || U16_IS_LEAD(units[0])) maps_.encoded.emplace(TakeCharacter(rest), code);
                }
            }
        });
        return maps_;
    }

    bool EncodeTo(std::string& rawText, std::string_view text) const override {
        const Maps& maps = GetMaps();
        bool complete = true;
        while (!text.empty()) {
            const char32_t character = TakeCharacter(text);
            const auto found = maps.encoded.find(character);
            const bool isControl = character < ' ' || character == 0x7F;
            complete = complete && (isControl || found != maps.encoded.end());
            const std::uint16_t code = isControl                     ? static_cast<std::uint16_t>(character)
                                       : found != maps.encoded.end() ? found->second
                                                                     : '?';
            if (code > 0xFF) rawText += static_cast<char>(code >> 8);
            rawText += static_cast<char>(code);
        }
        return complete;
    }

    const detail::CharsetTable& table_;
    mutable std::once_flag made_;
    mutable Maps maps_; // Made when the charset is first used.
};

class Unavailable final : public NamedCharset {
public:
    using NamedCharset::NamedCharset;

    bool IsAvailable() const override { return false; }
    void DecodeTo(std::string& text, std::string_view rawText) const override {
        for (char c : rawText)
            AppendUtf8(text, static_cast<Byte>(c) < 0x80 ? static_cast<char32_t>(c) : 0xFFFD);
    }

private:
    bool EncodeTo(std::string& rawText, std::string_view text) const override {
        for (; !text.empty(); TakeCharacter(text)) rawText += '?';
        return false;
    }
};

class UserTable final : public Charset {
public:
    explicit UserTable(UserCharset table)
        : Charset(table.name, KeywordHash(table.name), 0),
          description_(std::move(table.description)),
          codePage_(table.codePage),
          fontCharset_(table.fontCharset) {
        for (unsigned i = 0; i < 256; ++i) decode_[i] = encode_[i] = static_cast<Byte>(i);
        decode_[0] = encode_[0] = ' ';
        if (table.decode) decode_ = *table.decode;
        for (unsigned i = 32; i < 256; ++i)
            if (decode_[i] != i) encode_[decode_[i]] = static_cast<Byte>(i);
        if (table.encode) encode_ = *table.encode;
    }

    std::string DisplayText() const override { return description_; }
    bool IsUserTable() const override { return true; }
    bool IsAsciiCompatible() const override { return Decode(kAscii) == kAscii; }
    void DecodeTo(std::string& text, std::string_view rawText) const override {
        Base().DecodeTo(text, Mapped(rawText, decode_));
    }

private:
    static constexpr std::string_view kAscii = "AZaz09 <=?>\"";

    // The user may change the legacy code page while the table is in use.
    const Charset& Base() const {
        for (const std::uint32_t page :
             {codePage_ != 0 ? codePage_ : FontCharsetToCodePage(fontCharset_), LegacyCodePage()})
            if (const Charset* base = FindCharsetByCodePage(page)) return *base;
        return *FindCharsetByCodePage(1252);
    }

    static std::string Mapped(std::string_view bytes, const UserCharset::Map& map) {
        std::string mapped(bytes);
        for (char& c : mapped) c = static_cast<char>(map[static_cast<Byte>(c)]);
        return mapped;
    }
    bool EncodeTo(std::string& rawText, std::string_view text) const override {
        const std::string bytes = Mapped(Base().EncodeLossy(text), encode_);
        rawText += bytes;
        return Decode(bytes) == text;
    }

    std::string description_;
    const std::uint32_t codePage_;
    const std::int32_t fontCharset_;
    UserCharset::Map decode_, encode_;
};

}

const Charset& DefaultCharset() {
    static const Unlabelled charset("utf-8", 0, 65001, std::nullopt, false);
    return charset;
}

std::uint32_t FontCharsetToCodePage(std::int32_t fontCharset) {
    constexpr std::int32_t kMac = 77, kDos = 255;
    if (fontCharset == kMac) return LegacyCodePage() == 1251 ? 10007 : 10000;
    if (fontCharset == kDos) return DosCodePage();
    constexpr std::pair<std::int32_t, std::uint32_t> pages[] = {
        {0, 1252},   {128, 932},  {129, 949},  {134, 936},  {136, 950}, {161, 1253}, {162, 1254},
        {177, 1255}, {178, 1256}, {186, 1257}, {204, 1251}, {222, 874}, {238, 1250},
    };
    for (const auto& [font, page] : pages)
        if (font == fontCharset) return page;
    return 0;
}

UserCharset UserCharsetFrom(const TDataContainer& bag) {
    namespace P = UserCharsetProperty;
    const auto map = [&](const Property<bool>& has,
                         const Property<Binary>& bytes) -> std::optional<UserCharset::Map> {
        const std::string stored = bag.GetBinary(bytes.number);
        UserCharset::Map table;
        if (!bag.Get(has) || stored.size() != table.size()) return std::nullopt;
        std::copy(stored.begin(), stored.end(), table.begin());
        return table;
    };
    UserCharset table;
    table.name = ToLowerAscii(Trim(bag.Get(P::Name)));
    table.description = bag.Get(P::Description);
    table.id = static_cast<std::uint32_t>(std::max(bag.Get(P::Id), 0));
    table.fontCharset = bag.Get(P::FontCharset);
    table.codePage = static_cast<std::uint32_t>(std::max(bag.Get(P::CodePage), 0));
    table.decode = map(P::HasDecode, P::Decode);
    table.encode = map(P::HasEncode, P::Encode);
    return table;
}

void StoreUserCharset(const UserCharset& table, TDataContainer& bag) {
    namespace P = UserCharsetProperty;
    const auto bytes = [](const std::optional<UserCharset::Map>& map) {
        return Binary{map ? std::string(map->begin(), map->end()) : std::string()};
    };
    bag.Set(P::Name, table.name);
    bag.Set(P::Description, table.description);
    bag.Set(P::Id, static_cast<std::int32_t>(table.id));
    bag.Set(P::FontCharset, table.fontCharset);
    bag.Set(P::CodePage, static_cast<std::int32_t>(table.codePage));
    bag.Set(P::HasDecode, table.decode.has_value());
    bag.Set(P::HasEncode, table.encode.has_value());
    bag.Set(P::Decode, bytes(table.decode));
    bag.Set(P::Encode, bytes(table.encode));
}

namespace detail {

std::unique_ptr<const Charset> MakeCharset(std::string name, std::uint32_t codePage, const char* reads,
                                           const char* writes, std::optional<TextId> display) {
    if (reads == kReadsUnlabelled) {
        const std::uint32_t key = KeywordHash(name);
        return std::make_unique<Unlabelled>(std::move(name), key, codePage, display, true);
    }
    if (std::string_view(reads).starts_with(kReadsIconv)) {
        const std::string systemName(reads + kReadsIconv.size());
        const IconvHandle reader = OpenIconv(systemName, "UTF-8");
        if (!reader) return std::make_unique<Unavailable>(std::move(name), codePage, display);
        if (const std::optional<ByteTable> table = TableOfIconv(reader.get()))
            return std::make_unique<SingleByte>(std::move(name), codePage, display, *table, *table);
        return std::make_unique<SystemMultiByte>(std::move(name), codePage, display, systemName);
    }
    if (std::string_view(reads).starts_with(kReadsTable)) {
        const auto table =
            std::ranges::find(CharsetTables(), reads + kReadsTable.size(), &CharsetTable::name);
        return std::make_unique<Tabled>(std::move(name), codePage, display, *table);
    }
    if (std::string_view(reads) == kReadsMacIceland) {
        const ByteTable table = IcelandicTable(TableOf(OpenConverter("macintosh").get()));
        return std::make_unique<SingleByte>(std::move(name), codePage, display, table, table);
    }
    const ConverterHandle reader = OpenConverter(reads), writer = OpenConverter(writes);
    if (!reader || !writer) return std::make_unique<Unavailable>(std::move(name), codePage, display);
    const UConverterType type = ucnv_getType(reader.get());
    if (type == UCNV_UTF8) return std::make_unique<Utf8>(std::move(name), codePage, display);
    if (type == UCNV_UTF16_LittleEndian || type == UCNV_UTF16_BigEndian)
        return std::make_unique<Utf16>(std::move(name), codePage, display, type == UCNV_UTF16_BigEndian);
    if (ucnv_getMaxCharSize(reader.get()) == 1 && ucnv_getMaxCharSize(writer.get()) == 1)
        return std::make_unique<SingleByte>(std::move(name), codePage, display, TableOf(reader.get()),
                                            TableOf(writer.get()));
    return std::make_unique<MultiByte>(std::move(name), codePage, display, reads, writes);
}

std::unique_ptr<const Charset> MakeUserCharset(UserCharset table) {
    return std::make_unique<UserTable>(std::move(table));
}

}

}
