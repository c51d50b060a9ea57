#include "core/SearchFolding.h"

#include <unicode/bytestream.h>
#include <unicode/normalizer2.h>

#include <algorithm>

#include "core/Ascii.h"
#include "core/Unicode.h"

namespace mailer {

namespace {

// What programs put into texts, and what the user types instead.
constexpr struct TypedForm {
    std::string_view written, typed;
} kTypedForms[] = {
    {"\u2018", "'"}, {"\u2019", "'"}, {"\u2010", "-"}, {"\u2011", "-"}, {"\u00A0", " "},
    {"\u2009", " "}, {"\u202F", " "}, {"\u00AD", ""},  {"\u200B", ""},  {"\u2060", ""},
};
// The first bytes of all of them.
constexpr char kFirstOfTwo = '\xC2', kFirstOfThree = '\xE2';

// Returns the form for the start of the text, or null.
const TypedForm* FindTypedForm(std::string_view text) {
    const auto* found = std::ranges::find_if(
        kTypedForms, [text](const TypedForm& form) { return text.starts_with(form.written); });
    return found == std::end(kTypedForms) ? nullptr : found;
}

// Appends the text in composed form.
void AppendComposed(std::string& composed, std::string_view text) {
    UErrorCode status = U_ZERO_ERROR;
    const icu::Normalizer2* form = icu::Normalizer2::getNFCInstance(status);
    const std::size_t size = composed.size();
    icu::StringByteSink<std::string> sink(&composed);
    if (U_SUCCESS(status))
        form->normalizeUTF8(0, {text.data(), static_cast<std::int32_t>(text.size())}, sink, nullptr, status);
    if (U_FAILURE(status)) composed.replace(size, composed.npos, text);
}

}

std::string FoldForSearch(std::string_view text) {
    std::string folded = FoldCase(text), result;
    if (AsciiLength(folded) == folded.size()) return folded;
    // Of ASCII text, only the last character before a mark can change. So ICU only sees stretches that start
    // there and end before an ASCII character.
    constexpr std::size_t kLeastStretch = 64;
    result.reserve(folded.size());
    for (std::string_view rest = folded; !rest.empty();) {
        const std::size_t ascii = AsciiLength(rest);
        const std::size_t plain = ascii == rest.size() || ascii == 0 ? ascii : ascii - 1;
        result.append(rest, 0, plain);
        rest.remove_prefix(plain);
        std::size_t end = std::min(kLeastStretch, rest.size());
        while (end < rest.size() && static_cast<unsigned char>(rest[end]) >= 0x80) ++end;
        if (end > 0) AppendComposed(result, rest.substr(0, end));
        rest.remove_prefix(end);
    }
    result = ReplaceAll(std::move(result), "\u0131", "i");  // Dotless.
    result = ReplaceAll(std::move(result), "i\u0307", "i"); // What folding makes of the dotted capital.
    return result;
}

std::string FoldForFinding(std::string_view text) {
    std::string folded = FoldForSearch(text);
    const std::size_t first = std::min(folded.find(kFirstOfTwo), folded.find(kFirstOfThree));
    if (first == folded.npos) return folded;
    // No typed form is longer than what it replaces, so the result fits into the same memory.
    char* end = folded.data() + first;
    const char* const last = folded.data() + folded.size();
    for (const char* next = end; next < last;) {
        const TypedForm* form =
            *next == kFirstOfTwo || *next == kFirstOfThree ? FindTypedForm({next, last}) : nullptr;
        if (form) {
            end = std::ranges::copy(form->typed, end).out;
            next += form->written.size();
        } else {
            *end++ = *next++;
        }
    }
    folded.resize(end - folded.data());
    return folded.empty() ? std::string(text) : folded;
}

}
