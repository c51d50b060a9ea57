#include "core/MailAddress.h"

#include <unicode/uchar.h>
#include <unicode/uidna.h>
#include <unicode/uscript.h>
#include <unicode/uspoof.h>

#include <algorithm>

#include "core/Ascii.h"
#include "core/Unicode.h"

namespace mailer {

namespace {

constexpr int kMaxDomain = 1024; // bytes

bool IsAscii(std::string_view text) { return AsciiLength(text) == text.size(); }

using Conversion = int (*)(const UIDNA*, const char*, int, char*, int, UIDNAInfo*, UErrorCode*);

// Returns an empty text if the domain is invalid.
std::string Convert(Conversion convert, std::string_view domain) {
    static const UIDNA* const kConverter = [] {
        UErrorCode error = U_ZERO_ERROR;
        return uidna_openUTS46(UIDNA_NONTRANSITIONAL_TO_ASCII | UIDNA_NONTRANSITIONAL_TO_UNICODE, &error);
    }();
    if (!kConverter || domain.size() > kMaxDomain) return {};
    UErrorCode error = U_ZERO_ERROR;
    UIDNAInfo info = UIDNA_INFO_INITIALIZER;
    char text[kMaxDomain];
    const int size =
        convert(kConverter, domain.data(), static_cast<int>(domain.size()), text, sizeof text, &info, &error);
    if (U_FAILURE(error) || info.errors || size < 0 || size > kMaxDomain) return {};
    return std::string(text, static_cast<std::size_t>(size));
}

// Returns whether a part of a domain could be taken for another one: it mixes scripts, or all its letters
// look like Latin ones.
bool IsDeceptive(std::string_view label) {
    static const USpoofChecker* const kChecker = [] {
        UErrorCode error = U_ZERO_ERROR;
        USpoofChecker* checker = uspoof_open(&error);
        uspoof_setRestrictionLevel(checker, USPOOF_HIGHLY_RESTRICTIVE);
        uspoof_setChecks(checker, USPOOF_RESTRICTION_LEVEL | USPOOF_INVISIBLE | USPOOF_MIXED_NUMBERS, &error);
        return U_SUCCESS(error) ? checker : nullptr;
    }();
    if (IsAscii(label)) return false;
    UErrorCode error = U_ZERO_ERROR;
    char plain[kMaxDomain];
    const int size = static_cast<int>(label.size());
    if (!kChecker || uspoof_checkUTF8(kChecker, label.data(), size, nullptr, &error) != 0) return true;
    const int plainSize =
        uspoof_getSkeletonUTF8(kChecker, 0, label.data(), size, plain, sizeof plain, &error);
    if (U_FAILURE(error) || plainSize > kMaxDomain) return true;

    // The usual letters of European languages. The marks on others are easily overlooked.
    constexpr char32_t kLastEuropean = 0x17F;
    bool isLatin = false, isOddLatin = false;
    for (std::string_view rest = label; !rest.empty();) {
        const char32_t c = TakeCharacter(rest);
        UErrorCode ignored = U_ZERO_ERROR;
        if (uscript_getScript(static_cast<UChar32>(c), &ignored) != USCRIPT_LATIN) continue;
        isLatin = true;
        isOddLatin |= c > kLastEuropean;
    }
    bool hasOtherLetters = false, hasMarks = false;
    for (std::string_view rest(plain, static_cast<std::size_t>(plainSize)); !rest.empty();) {
        const char32_t c = TakeCharacter(rest);
        const bool isMark = u_charType(static_cast<UChar32>(c)) == U_NON_SPACING_MARK;
        hasMarks |= isMark;
        hasOtherLetters |= c >= 0x80 && !isMark;
    }
    return isOddLatin || !(hasOtherLetters || (isLatin && hasMarks));
}

std::string ReadableDomain(std::string_view domain) {
    const bool isAscii = IsAscii(domain), isEncoded = FindNoCase(domain, "xn--") != domain.npos;
    if (isAscii && !isEncoded) return std::string(domain);
    std::string readable = Convert(uidna_nameToUnicodeUTF8, domain);
    std::string ascii = Convert(uidna_nameToASCII_UTF8, readable);
    if (readable.empty() || ascii.empty() || (isAscii && !EqualNoCase(ascii, domain)))
        return std::string(domain);
    // Mail may also be written with the other letters, which is no reason to trust them.
    if (std::ranges::any_of(Split(readable, '.'), IsDeceptive)) return isAscii ? std::string(domain) : ascii;
    return isEncoded ? readable : std::string(domain);
}

}

std::string WithAsciiDomain(std::string_view address) {
    const std::size_t at = address.rfind('@');
    if (at == address.npos || IsAscii(address.substr(at))) return std::string(address);
    const std::string domain = Convert(uidna_nameToASCII_UTF8, address.substr(at + 1));
    return domain.empty() ? std::string(address) : std::string(address.substr(0, at + 1)) + domain;
}

std::string WithReadableDomains(std::string_view text) {
    // Hardly any address has such a domain.
    if (text.find("--") == text.npos && IsAscii(text)) return std::string(text);
    std::string readable;
    for (std::size_t at; (at = text.find('@')) != text.npos;) {
        const std::size_t start = at + 1;
        std::size_t end = start;
        while (end < text.size() && (IsAsciiLetter(text[end]) || IsDigit(text[end]) || text[end] == '-' ||
                                     text[end] == '.' || text[end] < 0))
            ++end;
        readable += text.substr(0, start);
        readable += ReadableDomain(text.substr(start, end - start));
        text.remove_prefix(end);
    }
    return readable.append(text);
}

std::string WithoutInvisible(std::string_view recipients) {
    constexpr std::u32string_view kInvisible =
        U"\u00AD\u061C\u200B\u200E\u200F\u202A\u202B\u202C\u202D\u202E\u2060\u2066\u2067\u2068\u2069\uFEFF";
    constexpr std::u32string_view kJoiners = U"\u200C\u200D";
    if (IsAscii(recipients)) return std::string(recipients);
    std::string visible;
    for (std::string_view rest = recipients; !rest.empty();) {
        const std::string_view before = rest;
        const char32_t c = TakeCharacter(rest);
        // A joiner can also shape the last letter of a word, as in Malayalam.
        const bool joins = !visible.empty() && !IsAscii(std::string_view(visible).substr(visible.size() - 1));
        if (kInvisible.find(c) != kInvisible.npos || (kJoiners.find(c) != kJoiners.npos && !joins)) continue;
        visible += before.substr(0, before.size() - rest.size());
    }
    return visible;
}

std::string AddressKey(std::string_view address) {
    return ToLowerAscii(IsAscii(address) ? address : WithAsciiDomain(address));
}

bool IsSameAddress(std::string_view a, std::string_view b) {
    return EqualNoCase(a, b) || (!(IsAscii(a) && IsAscii(b)) && AddressKey(a) == AddressKey(b));
}

bool LessAddress::operator()(std::string_view a, std::string_view b) const {
    return IsAscii(a) && IsAscii(b) ? CompareNoCase(a, b) < 0
                                    : CompareNoCase(WithAsciiDomain(a), WithAsciiDomain(b)) < 0;
}

std::string WithSingleSpaces(std::string_view name) {
    constexpr std::u32string_view kBlankLetters = U"\u115F\u1160\u2800\u3164\uFFA0";
    std::string result;
    bool isAfterSpace = false;
    for (std::string_view rest = name; !rest.empty();) {
        const std::string_view before = rest;
        const char32_t c = TakeCharacter(rest);
        const bool isSpace =
            u_isUWhiteSpace(static_cast<UChar32>(c)) || kBlankLetters.find(c) != kBlankLetters.npos;
        const bool isIgnorable =
            u_hasBinaryProperty(static_cast<UChar32>(c), UCHAR_DEFAULT_IGNORABLE_CODE_POINT);
        if (isAfterSpace && (isSpace || isIgnorable)) continue;
        result += before.substr(0, before.size() - rest.size());
        isAfterSpace = isSpace;
    }
    return result;
}

}
