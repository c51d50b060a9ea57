#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace mailer {

// Converts between bytes and one unbroken line in a 64-character alphabet. Message bodies use the more
// tolerant TransferCoders.h. Objects are immutable and thread-safe.
class TMimeCoder {
public:
    enum class Kind : std::uint8_t { Uuencode, ImapName };

    constexpr explicit TMimeCoder(Kind kind);

    // Returns an empty string for empty input.
    std::string EncodeString(std::string_view bytes) const;
    // Returns nothing if the text has a character outside the alphabet. CR and LF are ignored, and padding
    // ends the text.
    std::optional<std::string> DecodeString(std::string_view text) const;

    constexpr char Digit(unsigned value) const { return alphabet_[value & 63]; }
    constexpr char Padding() const { return padding_; }

private:
    static constexpr std::uint8_t kInvalid = 65, kSkip = 254, kEnd = 255;

    std::array<char, 64> alphabet_{};
    std::array<std::uint8_t, 256> values_{};
    char padding_;
};

constexpr TMimeCoder::TMimeCoder(Kind kind) : padding_(kind == Kind::Uuencode ? '`' : '=') {
    constexpr std::string_view letters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
    constexpr std::string_view digits = "0123456789";
    std::size_t count = 0;
    const auto add = [&](std::string_view characters) {
        for (char c : characters) alphabet_[count++] = c;
    };
    if (kind == Kind::Uuencode) {
        for (char c = '`'; count < 64; c = static_cast<char>(' ' + count)) alphabet_[count++] = c;
    } else {
        add(letters);
        add(digits);
        add("+,");
    }
    values_.fill(kInvalid);
    for (std::size_t i = 0; i < 64; ++i)
        values_[static_cast<unsigned char>(alphabet_[i])] = static_cast<std::uint8_t>(i);
    if (padding_ == '=') values_[static_cast<unsigned char>('=')] = kEnd;
    values_[0] = kEnd;
    values_['\r'] = values_['\n'] = kSkip;
    if (kind == Kind::Uuencode) values_[' '] = 0;
}

inline constexpr TMimeCoder ImapNameCoder{TMimeCoder::Kind::ImapName};
inline constexpr TMimeCoder UUCoder{TMimeCoder::Kind::Uuencode};

}
