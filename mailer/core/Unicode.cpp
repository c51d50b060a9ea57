/*
 * Checks, converts, case-maps and collates UTF-8 text, with ICU for what goes beyond ASCII.
 * Decoding goes through one function that takes a character off the front, and encoding through
 * one that appends a character, so broken input turns into the replacement character in the same
 * way everywhere. Runs of ASCII skip ICU where the result allows it. The collator and the legacy
 * code page are shared by all threads: a lock guards changes, while comparisons read the current
 * collator through an atomic pointer.
 */
#include "core/Unicode.h"

#include <unicode/casemap.h>
#include <unicode/coll.h>
#include <unicode/ucnv.h>
#include <unicode/utf16.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <cstring>
#include <memory>
#include <mutex>
#include <span>
#include <utility>
#include <vector>

namespace mailer {

namespace {

constexpr char32_t kReplacement = 0xFFFD;

// Most mail is ASCII, which is handled eight bytes at a time.
using Word = std::uint64_t;
// kHighBits has the top bit of each byte set; a word that shares no bit with it is eight ASCII
// characters.
constexpr Word kEachByte = 0x0101010101010101, kHighBits = kEachByte * 0x80;

// Copies because `bytes` need not be aligned for a Word.
Word WordAt(const char* bytes) {
    Word word;
    std::memcpy(&word, bytes, sizeof word);
    return word;
}

bool IsAsciiByte(char c) { return static_cast<unsigned char>(c) < 0x80; }

// All characters must be ASCII.
void LowerAscii(std::span<char> text) {
    for (; text.size() >= sizeof(Word); text = text.subspan(sizeof(Word))) {
        // Adding 0x80 - 'A' = 0x3F sets a byte's top bit from 'A' on, and adding 0x7F - 'Z' = 0x25
        // only after 'Z'. 'Z' (0x5A) gives 0x99 and 0x7F, so it counts as a capital; '[' (0x5B)
        // gives 0x80 in the second sum and does not. ASCII bytes stay below 0x100 in both sums, so
        // nothing carries into the next byte.
        Word word = WordAt(text.data());
        const Word capitals =
            (word + kEachByte * (0x80 - 'A')) & ~(word + kEachByte * (0x7F - 'Z')) & kHighBits;
        // Moves the mark 0x80 down to 0x20, the bit by which small letters differ from capitals.
        word |= capitals >> 2;
        std::memcpy(text.data(), &word, sizeof word);
    }
    for (char& c : text)
        if (c >= 'A' && c <= 'Z') c |= 0x20;
}

// Owns an ICU converter. `converter` is null if ICU cannot open the name, and ucnv_close accepts
// null.
struct Converter {
    UConverter* converter;
    explicit Converter(const char* name) {
        UErrorCode status = U_ZERO_ERROR;
        converter = ucnv_open(name, &status);
    }
    Converter(const Converter&) = delete;
    Converter& operator=(const Converter&) = delete;
    ~Converter() { ucnv_close(converter); }
};

struct Language {
    std::mutex mutex; // guards the next two fields
    // The last one is in use. Other threads may still be comparing texts with an earlier one.
    std::vector<std::unique_ptr<const icu::Collator>> collators;
    std::string legacyPage = "windows-1252";
    // Read without the lock, at which threads that sort a long list would wait for each other.
    std::atomic<const icu::Collator*> collator = nullptr;

    // The caller holds the lock.
    void Use(std::unique_ptr<const icu::Collator> next) {
        // The pointer has to be taken before the move below empties `next`. Collators are added
        // but not removed, so a pointer that another thread has read stays valid.
        collator = next.get();
        collators.push_back(std::move(next));
    }
};

Language& TheLanguage() {
    static Language language;
    return language;
}

std::unique_ptr<const icu::Collator> MakeCollator(const icu::Locale& locale) {
    UErrorCode status = U_ZERO_ERROR;
    std::unique_ptr<icu::Collator> collator(icu::Collator::createInstance(locale, status));
    if (U_FAILURE(status)) return nullptr;
    // Digits compare as numbers: "file 2" comes before "file 10".
    collator->setAttribute(UCOL_NUMERIC_COLLATION, UCOL_ON, status);
    return collator;
}

// Makes the default collator at first use. The test is repeated under the lock, as another thread
// may have set one in between. Null means that none could be made; callers then fall back to byte
// order.
const icu::Collator* TheCollator() {
    Language& language = TheLanguage();
    if (const icu::Collator* collator = language.collator) return collator;
    const std::lock_guard lock(language.mutex);
    if (!language.collator) {
        // The "POSIX" variant sorts by bytes, which is no order for people.
        const icu::Locale& locale = icu::Locale::getDefault();
        auto made =
            MakeCollator(std::string_view(locale.getVariant()) == "POSIX" ? icu::Locale::getRoot() : locale);
        if (made) language.Use(std::move(made));
    }
    return language.collator;
}

// Runs an ICU case mapping over the whole text; if ICU reports an error, the text comes back
// unchanged.
template <class Map>
std::string MapCase(std::string_view text, Map map) {
    std::string mapped;
    icu::StringByteSink<std::string> sink(&mapped, static_cast<std::int32_t>(text.size()));
    UErrorCode status = U_ZERO_ERROR;
    map(icu::StringPiece(text.data(), static_cast<std::int32_t>(text.size())), sink, status);
    return U_FAILURE(status) ? std::string(text) : mapped;
}

}

char32_t TakeCharacter(std::string_view& text) {
    if (text.empty()) return 0;
    const auto first = static_cast<unsigned char>(text[0]);
    if (first < 0x80) {
        text.remove_prefix(1);
        return first;
    }
    std::int32_t at = 0;
    UChar32 character;
    // A character has at most four bytes, so eight are enough, and the size fits ICU's 32-bit
    // index however long the text is.
    const auto size = static_cast<std::int32_t>(text.size() < 8 ? text.size() : 8);
    U8_NEXT(text.data(), at, size, character);
    text.remove_prefix(static_cast<std::size_t>(at));
    return character < 0 ? kReplacement : static_cast<char32_t>(character);
}

// Goes by whole words until one holds a byte that is not ASCII, then byte by byte to the exact
// place.
std::size_t AsciiLength(std::string_view text) {
    std::size_t i = 0;
    while (i + sizeof(Word) <= text.size() && !(WordAt(&text[i]) & kHighBits)) i += sizeof(Word);
    while (i < text.size() && IsAsciiByte(text[i])) ++i;
    return i;
}

bool IsValidUtf8(std::string_view text) {
    for (std::size_t i = 0; i < text.size();) {
        if (IsAsciiByte(text[i])) {
            i += AsciiLength(text.substr(i));
            continue;
        }
        std::int32_t at = 0;
        UChar32 character;
        const std::size_t left = text.size() - i;
        U8_NEXT(text.data() + i, at, static_cast<std::int32_t>(left < 8 ? left : 8), character);
        if (character < 0) return false;
        i += static_cast<std::size_t>(at);
    }
    return true;
}

// Surrogates and values above 0x10FFFF are replaced first, because the macro below does not check
// its input.
void AppendUtf8(std::string& text, char32_t character) {
    if (character > 0x10FFFF || (character >= 0xD800 && character < 0xE000)) character = kReplacement;
    char bytes[4];
    std::int32_t length = 0;
    U8_APPEND_UNSAFE(bytes, length, static_cast<UChar32>(character));
    text.append(bytes, static_cast<std::size_t>(length));
}

std::string CleanUtf8(std::string_view text) {
    if (IsValidUtf8(text)) return std::string(text);
    std::string clean;
    // The replacement character takes three bytes, so one bad byte can make the text longer than
    // it was.
    clean.reserve(text.size() + 16);
    while (!text.empty()) AppendUtf8(clean, TakeCharacter(text));
    return clean;
}

std::u16string Utf16Of(std::string_view text) {
    std::u16string units;
    // Enough for any text: characters of up to three bytes give one unit, and those of four bytes
    // give two.
    units.reserve(text.size());
    while (!text.empty()) {
        const char32_t character = TakeCharacter(text);
        if (character < 0x10000) {
            units += static_cast<char16_t>(character);
        } else {
            // U+1F600 becomes the pair D83D DE00.
            units += static_cast<char16_t>(U16_LEAD(character));
            units += static_cast<char16_t>(U16_TRAIL(character));
        }
    }
    return units;
}

std::string Utf8Of(std::u16string_view text) {
    std::string bytes;
    bytes.reserve(text.size());
    for (std::size_t i = 0; i < text.size(); ++i) {
        // A surrogate without its partner stays as it is here, and AppendUtf8 replaces it.
        char32_t character = text[i];
        if (U16_IS_LEAD(character) && i + 1 < text.size() && U16_IS_TRAIL(text[i + 1]))
            character = static_cast<char32_t>(U16_GET_SUPPLEMENTARY(character, text[++i]));
        AppendUtf8(bytes, character);
    }
    return bytes;
}

std::string Utf8OfUtf16Bytes(std::string_view bytes, bool bigEndian) {
    std::u16string units;
    units.reserve(bytes.size() / 2);
    // An odd last byte is dropped. The bytes 41 00 give "A" in little-endian order.
    for (std::size_t i = 0; i + 1 < bytes.size(); i += 2) {
        const auto first = static_cast<unsigned char>(bytes[i]),
                   second = static_cast<unsigned char>(bytes[i + 1]);
        units += static_cast<char16_t>(bigEndian ? first << 8 | second : second << 8 | first);
    }
    return Utf8Of(units);
}

std::string_view CutUtf8(std::string_view text, std::size_t size) {
    // Past this line text[size] exists. The loop steps back while the first byte cut off continues
    // a character: "é" is C3 A9, so a size of 1 goes down to 0.
    if (text.size() <= size) return text;
    while (size > 0 && U8_IS_TRAIL(static_cast<std::uint8_t>(text[size]))) --size;
    return text.substr(0, size);
}

std::string FoldCase(std::string_view text) {
    // Folding does not depend on context, so ICU only sees the stretches that are not ASCII.
    constexpr std::size_t kLeastStretch = 64;
    std::string folded;
    folded.reserve(text.size());
    while (true) {
        const std::size_t ascii = AsciiLength(text);
        folded.append(text, 0, ascii);
        // Only the characters just appended; earlier ones may not be ASCII, which LowerAscii
        // requires.
        LowerAscii(std::span(folded).last(ascii));
        text.remove_prefix(ascii);
        if (text.empty()) return folded;
        // Takes at least 64 bytes, so that text mixing ASCII with other letters does not call ICU
        // for each short run. The loop then goes on to an ASCII byte or the end, so no character
        // is split.
        std::size_t end = std::min(kLeastStretch, text.size());
        while (end < text.size() && !IsAsciiByte(text[end])) ++end;
        folded +=
            MapCase(text.substr(0, end), [](icu::StringPiece from, icu::ByteSink& sink, UErrorCode& status) {
                icu::CaseMap::utf8Fold(0, from, sink, nullptr, status);
            });
        text.remove_prefix(end);
    }
}

// The empty locale keeps language rules out, such as the Turkish dotted capital I. The result can
// be longer than the text: "ß" becomes "SS".
std::string UpperCase(std::string_view text) {
    return MapCase(text, [](icu::StringPiece from, icu::ByteSink& sink, UErrorCode& status) {
        icu::CaseMap::utf8ToUpper("", 0, from, sink, nullptr, status);
    });
}

// The whole text goes to ICU at once, as lower case depends on the neighbours: a capital sigma at
// the end of a word becomes "ς", elsewhere "σ".
std::string LowerCase(std::string_view text) {
    return MapCase(text, [](icu::StringPiece from, icu::ByteSink& sink, UErrorCode& status) {
        icu::CaseMap::utf8ToLower("", 0, from, sink, nullptr, status);
    });
}

int CompareText(std::string_view a, std::string_view b) {
    const icu::Collator* collator = TheCollator();
    if (!collator) return a.compare(b);
    UErrorCode status = U_ZERO_ERROR;
    return collator->compareUTF8(icu::StringPiece(a.data(), static_cast<std::int32_t>(a.size())),
                                 icu::StringPiece(b.data(), static_cast<std::int32_t>(b.size())), status);
}

// Without a collator the text is its own key, which matches the byte order in CompareText. Keys
// made before and after a change of language do not belong in one sort.
std::string SortKey(std::string_view text) {
    const icu::Collator* collator = TheCollator();
    if (!collator) return std::string(text);
    const std::u16string units = Utf16Of(text);
    // A first guess: 10 units get 46 bytes. If ICU asks for 60, the key grows to 60 and the second
    // round fills it; if it needs fewer, the rest is cut off.
    std::string key(units.size() * 3 + 16, '\0');
    for (;;) {
        const auto needed = static_cast<std::size_t>(collator->getSortKey(
            units.data(), static_cast<std::int32_t>(units.size()),
            reinterpret_cast<std::uint8_t*>(key.data()), static_cast<std::int32_t>(key.size())));
        const bool fits = needed <= key.size();
        key.resize(needed);
        if (fits) return key;
    }
}

void SetTextLanguage(std::string_view languageCode) {
    UErrorCode status = U_ZERO_ERROR;
    const icu::StringPiece code(languageCode.data(), static_cast<std::int32_t>(languageCode.size()));
    const icu::Locale locale =
        languageCode.empty() ? icu::Locale::getDefault() : icu::Locale::forLanguageTag(code, status);
    auto collator = U_FAILURE(status) ? nullptr : MakeCollator(locale);
    // A code that ICU rejects leaves the current collator in use. The new one is made before the
    // lock is taken, so that nobody waits for it.
    if (!collator) return;
    const std::lock_guard lock(TheLanguage().mutex);
    TheLanguage().Use(std::move(collator));
}

std::string TextOfBytes(std::string_view rawText) {
    if (IsValidUtf8(rawText)) return std::string(rawText);
    // Copies the name so that the lock is not held while decoding.
    std::string page;
    {
        const std::lock_guard lock(TheLanguage().mutex);
        page = TheLanguage().legacyPage;
    }
    // Opening a converter takes longer than most texts; it holds a state, so each thread has its own.
    thread_local std::string openPage;
    thread_local std::unique_ptr<Converter> legacy;
    // Opens a converter only at a thread's first use or after the page has changed, so
    // SetLegacyCodePage takes effect in each thread at its next call.
    if (!legacy || openPage != page) legacy = std::make_unique<Converter>((openPage = page).c_str());
    if (!legacy->converter) return CleanUtf8(rawText);
    std::u16string units(rawText.size() * 2 + 1, u'\0');
    UErrorCode status = U_ZERO_ERROR;
    const std::int32_t length =
        ucnv_toUChars(legacy->converter, units.data(), static_cast<std::int32_t>(units.size()),
                      rawText.data(), static_cast<std::int32_t>(rawText.size()), &status);
    if (U_FAILURE(status)) return CleanUtf8(rawText);
    return Utf8Of(std::u16string_view(units).substr(0, static_cast<std::size_t>(length)));
}

bool SetLegacyCodePage(std::string_view name) {
    const std::string page(name);
    // Opens a converter on trial, so an unknown name is turned down before the shared setting
    // changes.
    if (!Converter(page.c_str()).converter) return false;
    const std::lock_guard lock(TheLanguage().mutex);
    TheLanguage().legacyPage = page;
    return true;
}

}
