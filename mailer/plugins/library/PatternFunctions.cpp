/*
 * Offers the old PCRE interface on top of PCRE2, whose compiled code cannot be released with a
 * plain free(). CompilePattern therefore serialises the compiled code and copies it, behind a
 * header and the name table, into one block from calloc. ExecutePattern decodes that code anew for
 * each match, while GetPatternInfo answers from the header and the name table alone. Option bits
 * go through translation tables on the way in, and PCRE2 results are mapped to the old numbers on
 * the way out.
 */
#include "plugins/library/PatternFunctions.h"

#define PCRE2_CODE_UNIT_WIDTH 8
#include <pcre2.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <span>

namespace mailer::plugins {

namespace {

// Callers compare results with these numbers, so they must stay apart from those of PCRE2. There
// -2 means a partial match, here a null argument.
constexpr int kNoMatch = -1, kNullArgument = -2, kBadOption = -3, kNoMemory = -6, kMatchLimit = -8,
              kBadUtf8 = -10, kPartial = -12;

struct Option {
    int old;
    std::uint32_t present;
};
// A bit without a row here is dropped without an error.
constexpr Option kCompileOptions[] = {
    {0x1, PCRE2_CASELESS},     {0x2, PCRE2_MULTILINE}, {0x4, PCRE2_DOTALL},
    {0x8, PCRE2_EXTENDED},     {0x10, PCRE2_ANCHORED}, {0x20, PCRE2_DOLLAR_ENDONLY},
    {0x200, PCRE2_UNGREEDY},   {0x800, PCRE2_UTF},     {0x1000, PCRE2_NO_AUTO_CAPTURE},
    {0x40000, PCRE2_FIRSTLINE}};
constexpr Option kMatchOptions[] = {{0x10, PCRE2_ANCHORED},
                                    {0x80, PCRE2_NOTBOL},
                                    {0x100, PCRE2_NOTEOL},
                                    {0x400, PCRE2_NOTEMPTY},
                                    {0x8000, PCRE2_PARTIAL_SOFT}};

// Options 0x5 with the compile table give PCRE2_CASELESS | PCRE2_DOTALL.
std::uint32_t Translate(int options, std::span<const Option> table) {
    std::uint32_t translated = 0;
    for (const Option& option : table)
        if (options & option.old) translated |= option.present;
    return translated;
}

// The name table and then the serialised code follow it in the same block.
struct alignas(16) Pattern {
    // Of the whole block: header, padded names and serialised code.
    std::size_t size;
    unsigned long options;
    int captureCount, highestReference, nameCount, nameEntrySize;

    // Rounds up to a multiple of 16, so that the code starts on such a boundary as the header
    // does. Three names of 7 bytes take 21 bytes, and (21 + 15) / 16 * 16 gives 32.
    std::size_t NamesSize() const { return (std::size_t(nameCount * nameEntrySize) + 15) / 16 * 16; }
    const std::uint8_t* Names() const { return reinterpret_cast<const std::uint8_t*>(this + 1); }
    const std::uint8_t* Code() const { return Names() + NamesSize(); }
};

using CodePtr = std::unique_ptr<pcre2_code, decltype(&pcre2_code_free)>;

// T must have the size of what PCRE2 writes for this item, or the call would write past the value.
template <class T>
T InfoOf(const CodePtr& code, std::uint32_t what) {
    T value{};
    pcre2_pattern_info(code.get(), what, &value);
    return value;
}

// The type of the value decides how many bytes are written, so each call must pass exactly the
// type that the caller has room for.
template <class T>
int Put(void* where, T value) {
    std::memcpy(where, &value, sizeof value);
    return 0;
}

}

void* CompilePattern(const char* pattern, int options, const char** error, int* errorOffset,
                     const unsigned char*) {
    if (!pattern || !error || !errorOffset) return nullptr;
    int problem = PCRE2_ERROR_NOMEMORY;
    PCRE2_SIZE offset = 0, size = 0;
    const CodePtr code(pcre2_compile(reinterpret_cast<PCRE2_SPTR>(pattern), PCRE2_ZERO_TERMINATED,
                                     Translate(options, kCompileOptions), &problem, &offset, nullptr),
                       pcre2_code_free);
    const pcre2_code* codes[] = {code.get()};
    std::uint8_t* bytes = nullptr;
    char* block = nullptr;
    // The result is the number of patterns encoded, so 1 is success.
    if (code && pcre2_serialize_encode(codes, 1, &bytes, &size, nullptr) == 1) {
        Pattern head{.options = static_cast<unsigned long>(options),
                     .captureCount = InfoOf<int>(code, PCRE2_INFO_CAPTURECOUNT),
                     .highestReference = InfoOf<int>(code, PCRE2_INFO_BACKREFMAX),
                     .nameCount = InfoOf<int>(code, PCRE2_INFO_NAMECOUNT),
                     .nameEntrySize = InfoOf<int>(code, PCRE2_INFO_NAMEENTRYSIZE)};
        // NamesSize() needs the two name fields, so the size can be set only after them.
        head.size = sizeof head + head.NamesSize() + size;
        // Zeroed memory also gives the padding behind the names a fixed content.
        if ((block = static_cast<char*>(std::calloc(1, head.size)))) {
            Put(block, head);
            std::copy_n(InfoOf<const char*>(code, PCRE2_INFO_NAMETABLE), head.nameCount * head.nameEntrySize,
                        block + sizeof head);
            // The end of the block less the code's size is the place that Code() computes from the
            // header.
            std::memcpy(block + head.size - size, bytes, size);
        }
        pcre2_serialize_free(bytes);
    }
    // The caller gets a pointer to this text, so it must outlive the call. The next failure on the
    // same thread overwrites it.
    thread_local PCRE2_UCHAR message[256];
    if (!block) pcre2_get_error_message(problem, message, sizeof message);
    *error = block ? nullptr : reinterpret_cast<const char*>(message);
    *errorOffset = int(offset);
    return block;
}

int ExecutePattern(const void* pattern, const void*, const char* subject, int length, int start, int options,
                   int* offsets, int offsetCount) {
    if (!pattern || !subject || (!offsets && offsetCount > 0)) return kNullArgument;
    if (length < 0 || start < 0 || start > length) return kNoMatch;
    pcre2_code* decoded = nullptr;
    // Decoding makes a separate copy and leaves the caller's block unchanged.
    if (pcre2_serialize_decode(&decoded, 1, static_cast<const Pattern*>(pattern)->Code(), nullptr) != 1)
        return kNoMemory;
    const CodePtr code(decoded, pcre2_code_free);
    // Sized by the pattern and not by the caller's array, so that PCRE2 can report every group.
    const std::unique_ptr<pcre2_match_data, decltype(&pcre2_match_data_free)> match(
        pcre2_match_data_create_from_pattern(code.get(), nullptr), pcre2_match_data_free);
    if (!match) return kNoMemory;
    const int found = pcre2_match(code.get(), reinterpret_cast<PCRE2_SPTR>(subject), PCRE2_SIZE(length),
                                  PCRE2_SIZE(start), Translate(options, kMatchOptions), match.get(), nullptr);
    if (found == PCRE2_ERROR_NOMATCH) return kNoMatch;
    if (found == PCRE2_ERROR_PARTIAL) return kPartial;
    // The UTF-8 errors are negative and count downwards, so ERR1 is the largest of them.
    if (found <= PCRE2_ERROR_UTF8_ERR1 && found >= PCRE2_ERROR_UTF8_ERR21) return kBadUtf8;
    // Every remaining error is reported as an exceeded limit.
    if (found < 0) return kMatchLimit;
    // With 4 pairs found and room for 9 numbers, 9 / 3 leaves 3 pairs. Six offsets are written and
    // the result is 0, which tells the caller that its array was too small. A group that took no
    // part has PCRE2_UNSET, which becomes -1 as an int.
    const int pairs = std::min(found, offsetCount / 3); // The caller's last third is working space.
    for (int i = 0; i < 2 * pairs; ++i) offsets[i] = int(pcre2_get_ovector_pointer(match.get())[i]);
    return pairs < found ? 0 : found;
}

void* StudyPattern(const void*, int, const char** error) {
    if (error) *error = nullptr;
    return nullptr;
}

const char* PatternVersion() { return "6.2 01-Aug-2005"; }

int GetPatternInfo(const void* pattern, const void*, int what, void* where) {
    // The position is the number that the caller passes, from 0 for Options to 10 for StudySize,
    // so the order must not change.
    enum {
        Options,
        Size,
        Captures,
        References,
        FirstByte,
        FirstTable,
        LastLiteral,
        EntrySize,
        NameCount,
        Names,
        StudySize
    };
    if (!pattern || !where) return kNullArgument;
    const Pattern& head = *static_cast<const Pattern*>(pattern);
    switch (what) {
        case Options:
            return Put(where, head.options);
        case Size:
            return Put(where, head.size);
        case Captures:
            return Put(where, head.captureCount);
        case References:
            return Put(where, head.highestReference);
        case FirstByte:
            return Put(where, -2); // This and the next two answer "not known".
        case FirstTable:
            return Put<const void*>(where, nullptr);
        case LastLiteral:
            return Put(where, -1);
        case EntrySize:
            return Put(where, head.nameEntrySize);
        case NameCount:
            return Put(where, head.nameCount);
        case Names:
            // This points into the pattern's own block and is valid until the caller frees it.
            return Put(where, head.Names());
        case StudySize:
            return Put(where, std::size_t{0});
    }
    return kBadOption;
}

}
