#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace mailer::detail {

// The values of hexadecimal digits, -1 for all other characters.
inline constexpr std::array<std::int8_t, 256> kHexValue = [] {
    std::array<std::int8_t, 256> values{};
    values.fill(-1);
    for (std::size_t i = 0; i < 10; ++i) values['0' + i] = static_cast<std::int8_t>(i);
    for (std::size_t i = 0; i < 6; ++i) values['a' + i] = values['A' + i] = static_cast<std::int8_t>(10 + i);
    return values;
}();

// Returns the value of two hexadecimal digits, or a negative number if they are invalid.
inline int ByteOfHex(const char* digits) {
    const int high = kHexValue[static_cast<unsigned char>(digits[0])];
    const int low = kHexValue[static_cast<unsigned char>(digits[1])];
    return (high | low) < 0 ? -1 : high << 4 | low;
}

}
