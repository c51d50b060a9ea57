/*
 * Writes and reads the tagged, length-prefixed elements that LDAP messages consist of. Writers
 * return finished byte strings that can be nested in one another, while the reader hands out views
 * into its input, which must outlive them.
 */
#include "net/ldap/Ber.h"

#include <algorithm>

namespace mailer::net::ber {

std::string Wrap(int identifier, std::string_view content) {
    std::string bytes(1, static_cast<char>(identifier));
    if (content.size() < 0x80) {
        bytes += static_cast<char>(content.size());
    } else {
        std::string length;
        // Puts the highest byte first: 300 is 0x012C, so the length is written as 82 01 2C.
        for (std::size_t rest = content.size(); rest > 0; rest >>= 8)
            length.insert(0, 1, static_cast<char>(rest));
        bytes += static_cast<char>(0x80 | length.size()) + length;
    }
    return bytes += content;
}

std::string Integer(std::int32_t value, int identifier) {
    // Adds bytes until the sign fits: 128 becomes 00 80, since 80 alone would mean -128.
    std::string content(1, static_cast<char>(value));
    while (value < -128 || value > 127) content.insert(0, 1, static_cast<char>(value >>= 8));
    return Wrap(identifier, content);
}

std::string Boolean(bool value, int identifier) {
    return Wrap(identifier, std::string(1, value ? '\xFF' : '\0'));
}

std::optional<std::int32_t> Element::AsInteger() const {
    if (content.empty() || content.size() > 4) return std::nullopt;
    // The first byte carries the sign, so FF reads as -1.
    std::int32_t value = static_cast<signed char>(content[0]);
    for (unsigned char byte : content.substr(1)) value = value * 256 + byte;
    return value;
}

Element Reader::Next() {
    const auto byte = [&](std::size_t at) { return static_cast<unsigned char>(rest_[at]); };
    const std::size_t lengthBytes = rest_.size() >= 2 && byte(1) >= 0x80 ? byte(1) - 0x80 : 0;
    if (rest_.size() < 2 + lengthBytes) {
        Fail();
        return {};
    }
    std::size_t length = byte(1) < 0x80 ? byte(1) : 0;
    // Capping at each step keeps a long length field from overflowing.
    for (std::size_t i = 0; i < lengthBytes; ++i) length = std::min(length << 8 | byte(2 + i), rest_.size());
    const Element element{byte(0), rest_.substr(2 + lengthBytes, length)};
    rest_.remove_prefix(2 + lengthBytes + element.content.size());
    return element;
}

std::int32_t Reader::Integer() {
    const auto value = Next().AsInteger();
    if (!value) Fail();
    return value.value_or(0);
}

}
