/*
 * Converts folder names by splitting them into runs. Printable ASCII is copied, with "&" written
 * as "&-", and all else becomes UTF-16 in big-endian order, written in digits between "&" and "-".
 * Decoding goes from one "&" to the next and keeps an "&" that starts no valid sequence.
 */
#include "message/charsets/ImapNames.h"

#include "core/Unicode.h"
#include "message/charsets/MimeCoder.h"

namespace mailer {

namespace {

// This holds whether char is signed or not: bytes from 0x80 up are either negative or above 126.
bool IsDirect(char c) { return c >= ' ' && c < 127; }

}

std::string ImapUTF7Encode(std::string_view name) {
    std::string rawName;
    while (!name.empty()) {
        std::size_t length = 0;
        while (length < name.size() && IsDirect(name[length])) ++length;
        for (char c : name.substr(0, length)) rawName += c == '&' ? "&-" : std::string(1, c);
        name.remove_prefix(length);
        length = 0;
        while (length < name.size() && !IsDirect(name[length])) ++length;
        // The name ended with the direct run, so there is nothing to enclose.
        if (length == 0) continue;
        std::string units;
        for (char16_t unit : Utf16Of(name.substr(0, length))) {
            units += static_cast<char>(unit >> 8);
            units += static_cast<char>(unit);
        }
        std::string digits = ImapNameCoder.EncodeString(units);
        // The "-" marks the end, so padding is dropped: "ü" is 00 FC, which gives "APw=" and then
        // "&APw-".
        digits.resize(digits.find_last_not_of(ImapNameCoder.Padding()) + 1);
        rawName += '&' + digits + '-';
        name.remove_prefix(length);
    }
    return rawName;
}

std::string ImapUTF7Decode(std::string_view rawName) {
    std::string name;
    while (!rawName.empty()) {
        const std::size_t start = rawName.find('&');
        name += TextOfBytes(rawName.substr(0, start));
        if (start == std::string_view::npos) break;
        rawName.remove_prefix(start + 1);
        const std::size_t end = rawName.find('-');
        const std::string_view digits = rawName.substr(0, end);
        const auto units = ImapNameCoder.DecodeString(digits);
        if (end == 0 || digits.empty()) {
            name += '&';
        } else if (units && units->size() >= 2) {
            name += Utf8OfUtf16Bytes(*units, true);
        } else {
            name += '&';
            // In "Tom & Jerry" the text after "&" has blanks, which are no digits, so only the "&"
            // is consumed.
            continue; // the text after it stays
        }
        rawName.remove_prefix(end == std::string_view::npos ? rawName.size() : end + 1);
    }
    return name;
}

}
