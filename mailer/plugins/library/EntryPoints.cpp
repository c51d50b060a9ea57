/*
 * Builds the table of numbered functions that libraries call: strings first, then patterns and
 * memory, then compression. The small wrappers give plain C signatures to the program's own text
 * functions, to C library calls and to zlib macros, so that each has an address to list. MakeTable
 * pairs these addresses with their ids, and LibEntryPoints keeps the result for the rest of the
 * run. Strings from AllocateString carry their size in front, so SizeOfString and FreeString
 * accept only pointers that came from it, directly or through DuplicateString and ExtractQuoted.
 */
#include "plugins/library/EntryPoints.h"

#include <zlib.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "core/Ascii.h"
#include "core/Unicode.h"
#include "plugins/library/PatternFunctions.h"

namespace mailer::plugins {

namespace {

using Size = std::uint32_t;

// ---- Strings

std::string_view First(const char* text, Size count) { return {text, ::strnlen(text, count)}; }

// The limit n counts bytes, not characters, and a text that ends earlier is compared up to its
// terminator.
int CompareLocaleN(const char* a, const char* b, Size n) { return CompareText(First(a, n), First(b, n)); }
int CompareLocaleNoCaseN(const char* a, const char* b, Size n) {
    return CompareText(FoldCase(First(a, n)), FoldCase(First(b, n)));
}
int CompareLocale(const char* a, const char* b) { return CompareText(a, b); }
int CompareLocaleNoCase(const char* a, const char* b) { return CompareText(FoldCase(a), FoldCase(b)); }

// A character whose other case has another length stays as it is.
template <std::string (*Map)(std::string_view)>
char* MapInPlace(char* text) {
    // `rest` shrinks from the front while `at` is the writable address of its first byte.
    // TakeCharacter removes one character, so the distance that `rest` has moved is that
    // character's length. Only a replacement of the same length is written, which keeps the
    // terminator in place and the length held by `rest` valid.
    for (std::string_view rest = text; !rest.empty();) {
        char* const at = text + (rest.data() - text);
        TakeCharacter(rest);
        const std::string_view character(at, std::size_t(rest.data() - at));
        if (const std::string mapped = Map(character); mapped.size() == character.size())
            mapped.copy(at, mapped.size());
    }
    return text;
}

template <char (*Map)(char)>
char* MapAscii(char* text) {
    std::transform(text, text + std::strlen(text), text, Map);
    return text;
}

// Steps back over UTF-8 continuation bytes, whose top bits are 10. For the bytes 61 C3 A9 it
// starts at index 2, skips A9 and stops at C3, so it returns text + 1. An empty text returns its
// own start, which is the terminator.
const char* LastCharacter(const char* text) {
    std::size_t at = std::strlen(text);
    while (at > 0 && (text[--at] & 0xC0) == 0x80) {
    }
    return text + at;
}

// The buffer's size is stored before it.
char* AllocateString(Size size) {
    // Zeroed memory makes the new buffer an empty string from the start. The size is widened
    // before the addition, so with a 64-bit size_t a value near the 32-bit limit does not wrap.
    auto* block = static_cast<char*>(std::calloc(1, sizeof size + std::size_t{size}));
    if (!block) return nullptr;
    std::memcpy(block, &size, sizeof size);
    return block + sizeof size;
}
// Returns the size asked for at allocation, not the length of the current text. The pointer must
// be the start of the buffer, because the size is read from the bytes just before it.
Size SizeOfString(const char* text) {
    Size size = 0;
    std::memcpy(&size, text - sizeof size, sizeof size);
    return size;
}
// The stored size counts the terminator, so a copy of "abc" has size 4. Null gives null, as does a
// failed allocation.
char* DuplicateString(const char* text) {
    char* copy = text ? AllocateString(Size(std::strlen(text) + 1)) : nullptr;
    return copy ? std::strcpy(copy, text) : nullptr;
}
// The allocated block begins at the stored size, so the pointer must go back there before it is
// freed.
void FreeString(char* text) {
    if (text) std::free(text - sizeof(Size));
}

// Returns a buffer of AllocateString, which is empty if the text does not begin with the quote.
char* ExtractQuoted(const char** text, char quote) {
    std::string value;
    // `at` refers to the caller's pointer, which therefore ends up behind the closing quote, or at
    // the terminator if that quote is absent. A doubled quote stands for one: with the quote ',
    // the text 'it''s' yields it's, because the second test steps onto the next character and goes
    // on only if that is a quote too. Without an opening quote the pointer does not move.
    if (const char*& at = *text; at && quote && *at == quote)
        for (++at; *at && (*at != quote || *++at == quote); ++at) value += *at;
    return DuplicateString(value.c_str());
}

Size Length(const char* text) { return Size(std::strlen(text)); }
const char* End(const char* text) { return text + std::strlen(text); }
void* Move(void* target, const void* source, Size count) { return std::memmove(target, source, count); }
char* Copy(char* target, const char* source) { return std::strcpy(target, source); }
// Returns the address of the new terminator, so that another copy can continue there.
char* CopyToEnd(char* target, const char* source) { return ::stpcpy(target, source); }
// Unlike strncpy, this ends the text in every case and does not pad it. The target needs room for
// n + 1 bytes: n = 3 and "abcdef" write "abc" and a terminator.
char* CopyN(char* target, const char* source, Size n) {
    target[First(source, n).copy(target, n)] = '\0';
    return target;
}
char* Append(char* target, const char* source) { return std::strcat(target, source); }
// `total` limits the length of the joined text without its terminator. With "ab" in the target,
// "wxyz" as the source and a total of 5, three bytes are copied, giving "abwxy" in six bytes. A
// target that is already that long stays unchanged.
char* AppendUpTo(char* target, const char* source, Size total) {
    if (const Size length = Length(target); length < total) CopyN(target + length, source, total - length);
    return target;
}
int Compare(const char* a, const char* b) { return std::strcmp(a, b); }
int CompareAsciiNoCase(const char* a, const char* b) { return CompareNoCase(a, b); }
int CompareN(const char* a, const char* b, Size n) { return std::strncmp(a, b, n); }
int CompareAsciiNoCaseN(const char* a, const char* b, Size n) {
    return CompareNoCase(First(a, n), First(b, n));
}
const char* FindFirst(const char* text, char c) { return std::strchr(text, c); }
const char* FindLast(const char* text, char c) { return std::strrchr(text, c); }
// An empty part counts as not found, whereas strstr alone would return the text itself.
const char* FindPart(const char* text, const char* part) { return *part ? std::strstr(text, part) : nullptr; }

// ---- Memory and compression

void* Allocate(std::size_t size) { return std::malloc(size); }
void* Reallocate(void** block, std::size_t size) {
    // A size of 0 is raised to 1, because realloc may free the block and return null for 0, which
    // would look like a failure. After a real failure *block is untouched and still belongs to the
    // caller.
    void* moved = std::realloc(*block, std::max<std::size_t>(size, 1));
    return moved ? *block = moved : nullptr;
}
void Free(void* block) { std::free(block); }

// In zlib.h these initialisers are macros, which have no address. They add the zlib version and
// the structure size from the header that this program is built with.
int InflateInit(z_stream* stream) { return inflateInit(stream); }
int InflateInit2(z_stream* stream, int windowBits) { return inflateInit2(stream, windowBits); }
int DeflateInit2(z_stream* stream, int level, int method, int windowBits, int memoryLevel, int strategy) {
    return deflateInit2(stream, level, method, windowBits, memoryLevel, strategy);
}

// ---- The table

struct Function {
    // Deducing F lets each row name a function of any signature. The cast erases that signature,
    // so a caller must convert the address back to the right type before calling.
    template <class F>
    Function(std::uint32_t first, std::uint32_t second, F* code)
        : id(first), secondId(second), address(reinterpret_cast<void (*)()>(code)) {}

    std::uint32_t id, secondId; // 0: it has only one
    void (*address)();
};

std::vector<kvx::EntryPoint> MakeTable() {
    const std::vector<Function> groups[] = {
        {{0x0A2312AA, 0x7D24223C, CompareLocale},
         {0x069F235B, 0x719813CD, CompareLocaleNoCase},
         {0x54A70CFC, 0x23A03C6A, CompareLocaleN},
         {0x84C95384, 0xF3CE6312, CompareLocaleNoCaseN},
         {0xB5C5EC45, 0xC2C2DCD3, &MapInPlace<LowerCase>},
         {0x07235906, 0x70246990, &MapInPlace<UpperCase>},
         {0x6D2D6E13, 0x1A2A5E85, LastCharacter},
         {0x37DB4CC1, 0, ExtractQuoted},
         {0x24237C25, 0, Length},
         {0xF3A51C83, 0, End},
         {0x7E1B2B7C, 0, Move},
         {0x74464FC4, 0, Copy},
         {0x2391C859, 0, CopyToEnd},
         {0xB6098D8A, 0, CopyN},
         {0x38A05A05, 0, Append},
         {0xA09DB3B9, 0, AppendUpTo},
         {0xD9E4FB09, 0, Compare},
         {0x499316E0, 0, CompareAsciiNoCase},
         {0x1BAB3947, 0, CompareN},
         {0xD83535B5, 0, CompareAsciiNoCaseN},
         {0x43AC2551, 0, FindFirst},
         {0xB602008C, 0, FindLast},
         {0xFA70D6E1, 0, FindPart},
         {0x482F6CBD, 0, &MapAscii<ToUpperAscii>},
         {0xFAC9D9FE, 0, &MapAscii<ToLowerAscii>},
         {0x78E34520, 0, AllocateString},
         {0xC56E4E10, 0, SizeOfString},
         {0x4D14B7BA, 0, DuplicateString},
         {0xDC5A6813, 0, FreeString}},
        {{0x428E0C23, 0x35893CB5, CompilePattern},
         {0x40A9E6B3, 0x37AED625, ExecutePattern},
         {0xE895BF43, 0x9F928FD5, StudyPattern},
         {0x3CFBC953, 0x4BFCF9C5, PatternVersion},
         {0x55AE1B9A, 0x22A92B0C, GetPatternInfo},
         {0x264DFC89, 0x514ACC1F, Allocate},
         {0x2A27450B, 0x5D20759D, Reallocate},
         {0xB732BDE1, 0xC0358D77, Free}},
        {{0x909CDB72, 0xE79BEBE4, inflateInit_},
         {0x5D779FE0, 0x2A70AF76, InflateInit},
         {0x471CED80, 0x301BDD16, inflateInit2_},
         {0xD0938301, 0xA794B397, InflateInit2},
         {0xE77AD3E2, 0x907DE374, inflate},
         {0x4FE9398C, 0x38EE091A, inflateEnd},
         {0xC0AF148A, 0xB7A8241C, deflateInit_},
         {0x80A04CF9, 0xF7A77C6F, DeflateInit2},
         {0xF42AA461, 0x832D94F7, deflateInit2_},
         {0x4B5F28E3, 0x3C581875, deflate},
         {0xF267BF26, 0x85608FB0, deflateEnd},
         {0x27CFE654, 0x50C8D6C2, compress},
         {0x1CE54CED, 0x6BE27C7B, compress2},
         {0x5122B3BD, 0x2625832B, inflateReset},
         {0x3452D3F2, 0x4355E364, crc32},
         {0x9F7657B8, 0xE871672E, uncompress},
         {0x9E123F89, 0xE9150F1F, adler32}},
    };
    std::vector<kvx::EntryPoint> table;
    for (const std::vector<Function>& group : groups) {
        // Each group lists all its first ids before its second ids, and both lead to the same
        // address. The string group has 29 functions, 7 of them with a second id, and so fills 36
        // entries.
        for (const Function& function : group) table.push_back({function.id, function.address});
        for (const Function& function : group)
            if (function.secondId) table.push_back({function.secondId, function.address});
    }
    return table;
}

}

std::span<const kvx::EntryPoint> LibEntryPoints() {
    // Initialised once, even if several threads come first together, and never changed afterwards,
    // so the returned span stays valid.
    static const std::vector<kvx::EntryPoint> table = MakeTable();
    return table;
}

}
