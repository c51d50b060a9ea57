#pragma once

#include <cstdint>
#include <filesystem>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <variant>

#include "core/Result.h"
#include "core/TextNames.h"

// The texts that people read. They stand in mailer/resources/*.tsv; the build makes a constant of each name.
// A language file replaces them while the program runs.
namespace mailer {

std::string GetLng(Text text);
std::string GetLng(NamedText text);

// Texts whose number or name was stored or stands in a definition; nothing when there is none.
std::optional<std::string> FindText(std::uint32_t number);
std::optional<std::string> FindNamedText(std::string_view name);

// A value for a place in a text.
class TextValue {
public:
    TextValue(std::string_view text) : value_(std::string(text)) {}
    TextValue(const std::string& text) : value_(text) {}
    TextValue(const char* text) : value_(std::string(text)) {}
    TextValue(double number) : value_(number) {}
    template <class Integer>
    requires std::is_integral_v<Integer> TextValue(Integer number)
        : value_(static_cast<std::int64_t>(number)) {}

    // Written as the place asks for it: "%d", "%8.8x", "%.2f". A value of another kind is written in its own
    // way.
    std::string Format(char kind, int width, int precision) const;

private:
    std::variant<std::string, std::int64_t, double> value_;
};

// Puts the values into the places (%s, %d, %u, %x, %f, %n) of a text, in order or by "%2:s"-like numbers
// counted from 0. "%%" is a per cent sign; a place without a value, and a % that starts no place, stay as
// they are.
std::string FormatPattern(std::string_view pattern, std::initializer_list<TextValue> values);

template <class... Values>
std::string FormatText(Text text, const Values&... values) {
    return FormatPattern(GetLng(text), {TextValue(values)...});
}
template <class... Values>
std::string FormatText(NamedText text, const Values&... values) {
    return FormatPattern(GetLng(text), {TextValue(values)...});
}

// Replaces texts by those of a language file: lines "NUMBER=text" and "NAME=text" in UTF-8, "\n" for a line
// end,
// "#" before a remark. Texts it does not name go back to the built-in ones, and so do all with an empty path.
Status LoadLanguageFile(const std::filesystem::path& file);

}
