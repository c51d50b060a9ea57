/*
 * Turns groups of three bytes into four digits and back, using the alphabet and value table that
 * the constructor fills. Decoding stops at an end mark, skips line breaks and gives up at the
 * first foreign character.
 */
#include "message/charsets/MimeCoder.h"

namespace mailer {

std::string TMimeCoder::EncodeString(std::string_view bytes) const {
    // The text is filled with padding first, so a short last group only overwrites the digits it
    // needs: two for one byte, three for two.
    std::string text((bytes.size() + 2) / 3 * 4, padding_);
    char* out = text.data();
    for (std::size_t i = 0; i < bytes.size(); i += 3, out += 4) {
        const std::size_t left = bytes.size() - i;
        const auto byte = [&](std::size_t n) -> unsigned {
            return n < left ? static_cast<unsigned char>(bytes[i + n]) : 0;
        };
        out[0] = Digit(byte(0) >> 2);
        out[1] = Digit(byte(0) << 4 | byte(1) >> 4);
        if (left > 1) out[2] = Digit(byte(1) << 2 | byte(2) >> 6);
        if (left > 2) out[3] = Digit(byte(2));
    }
    return text;
}

std::optional<std::string> TMimeCoder::DecodeString(std::string_view text) const {
    std::string bytes;
    bytes.reserve(text.size() / 4 * 3 + 3);
    unsigned group = 0, bits = 0;
    for (char c : text) {
        const std::uint8_t value = values_[static_cast<unsigned char>(c)];
        if (value == kEnd) break;
        if (value == kSkip) continue;
        if (value == kInvalid) return std::nullopt;
        // At most 6 bits wait for the next digit, so 16 bits are ample. Bits left at the end are
        // dropped: three digits give two bytes and 2 spare bits.
        group = (group << 6 | value) & 0xFFFF;
        bits += 6;
        if (bits < 8) continue;
        bits -= 8;
        bytes += static_cast<char>(group >> bits);
    }
    return bytes;
}

}
