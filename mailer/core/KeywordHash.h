#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

namespace mailer {

namespace detail {

constexpr std::array<std::uint32_t, 256> MakeCrcTable() {
    std::array<std::uint32_t, 256> table{};
    for (std::uint32_t i = 0; i < 256; ++i) {
        std::uint32_t value = i;
        for (int bit = 0; bit < 8; ++bit) value = (value >> 1) ^ (value & 1 ? 0xEDB88320u : 0);
        table[i] = value;
    }
    return table;
}

inline constexpr auto kCrcTable = MakeCrcTable();

}

inline constexpr std::uint32_t kCrcStart = 0xFFFFFFFFu;

// Returns the CRC-32 register without the final inversion. Pass the previous result to continue.
std::uint32_t BufCrc32(std::string_view bytes, std::uint32_t start = kCrcStart);

// Returns the id of a command, property or stored keyword: the CRC-32 register of its ASCII-upper-cased name.
// "TEXT" is 0xF2E1B58C.
constexpr std::uint32_t KeywordHash(std::string_view name) {
    std::uint32_t value = kCrcStart;
    for (char c : name) {
        const char upper = c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
        value = detail::kCrcTable[(value ^ static_cast<unsigned char>(upper)) & 0xFF] ^ (value >> 8);
    }
    return value;
}

inline namespace literals {

consteval std::uint32_t operator""_id(const char* name, std::size_t length) {
    return KeywordHash({name, length});
}

}

static_assert("TEXT"_id == 0xF2E1B58C && "UserAccountNames"_id == 0x5F0E05BB);

}
