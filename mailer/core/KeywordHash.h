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

// The CRC-32 register over the bytes, without the final inversion; pass the last result to go on.
constexpr std::uint32_t BufCrc32(std::string_view bytes, std::uint32_t start = kCrcStart) {
    std::uint32_t value = start;
    for (char c : bytes)
        value = detail::kCrcTable[(value ^ static_cast<unsigned char>(c)) & 0xFF] ^ (value >> 8);
    return value;
}

// The number by which names of commands, properties and stored keywords are known: the CRC-32 register of the
// upper-cased name. "TEXT" is 0xF2E1B58C. Only ASCII letters change their case.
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
