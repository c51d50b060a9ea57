#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace mailer {

// Bytes as text of a 64-character alphabet, in one unbroken line, and back: for protocols, stored values and
// folder names. Bodies go through TransferCoders.h, which forgives more. Constant, and safe from any thread.
class TMimeCoder {
public:
    enum class Kind : std::uint8_t { Uuencode, Xxencode, ImapName };

    constexpr explicit TMimeCoder(Kind kind);

    // An empty input gives an empty text.
    std::string EncodeString(std::string_view bytes) const;
    // Nothing when the text holds a character outside the alphabet. CR and LF do not count; the padding ends
    // the text.
    std::optional<std::string> DecodeString(std::string_view text) const;

    constexpr char Digit(unsigned value) const { return alphabet_[value & 63]; }
    constexpr char Padding() const { return padding_; }

private:
    static constexpr std::uint8_t kForeign = 65, kSkip = 254, kEnd = 255;

    std::array<char, 64> alphabet_{};
    std::array<std::uint8_t, 256> values_{};
    char padding_;
};

constexpr TMimeCoder::TMimeCoder(Kind kind)
    : padding_(kind == Kind::Uuencode   ? '`'
               : kind == Kind::Xxencode ? '+'
                                        : '=') {
    constexpr std::string_view letters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
    constexpr std::string_view digits = "0123456789";
    std::size_t count = 0;
    const auto add = [&](std::string_view characters) {
        for (char c : characters) alphabet_[count++] = c;
    };
    if (kind == Kind::Uuencode) {
        for (char c = '`'; count < 64; c = static_cast<char>(' ' + count)) alphabet_[count++] = c;
    } else if (kind == Kind::Xxencode) {
        add("+-");
        add(digits);
        add(letters);
    } else {
        add(letters);
        add(digits);
        add("+,");
    }
    values_.fill(kForeign);
    for (std::size_t i = 0; i < 64; ++i)
        values_[static_cast<unsigned char>(alphabet_[i])] = static_cast<std::uint8_t>(i);
    if (padding_ == '=') values_[static_cast<unsigned char>('=')] = kEnd;
    values_[0] = kEnd;
    values_['\r'] = values_['\n'] = kSkip;
    if (kind == Kind::Uuencode) values_[' '] = 0;
}

inline constexpr TMimeCoder ImapNameCoder{TMimeCoder::Kind::ImapName};
inline constexpr TMimeCoder UUCoder{TMimeCoder::Kind::Uuencode};
inline constexpr TMimeCoder XXCoder{TMimeCoder::Kind::Xxencode};

}
