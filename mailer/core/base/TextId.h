#pragma once

#include <cstdint>

namespace mailer {

// Identifies a translatable text. The build generates the constants from the text tables: Text::X for a text
// that language files address by number, NamedText::X for one they address by name. A default-constructed id
// names no text.
class TextId {
public:
    constexpr TextId() = default;
    constexpr explicit TextId(int number) : number_(static_cast<std::uint16_t>(number)) {}
    constexpr explicit TextId(const char* name) : name_(name) {}

    constexpr explicit operator bool() const { return number_ != 0 || name_; }
    // Zero for a named text.
    constexpr std::uint16_t Number() const { return number_; }
    // Null for a numbered text.
    constexpr const char* Name() const { return name_; }

    friend constexpr bool operator==(TextId a, TextId b) {
        if (!a.name_ || !b.name_) return a.number_ == b.number_ && !a.name_ && !b.name_;
        return __builtin_strcmp(a.name_, b.name_) == 0;
    }

private:
    const char* name_ = nullptr;
    std::uint16_t number_ = 0;
};

}
