#pragma once

#include <cstdint>
#include <initializer_list>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <variant>

#include "core/base/TextId.h"

// Looks up and formats translatable texts. Modules above core include core/Texts.h instead. All functions may
// be called from any thread.
namespace mailer {

// Returns the text in the current language; empty for an id that names no text.
std::string GetLng(TextId text);

// Look up a text by a number or name that comes from a file or a UI definition.
std::optional<std::string> FindText(std::uint32_t number);
std::optional<std::string> FindNamedText(std::string_view name);

// A value for a placeholder in a text.
class TextValue {
public:
    TextValue(std::string_view text) : value_(std::string(text)) {}
    TextValue(const std::string& text) : value_(text) {}
    TextValue(const char* text) : value_(std::string(text)) {}
    TextValue(double number) : value_(number) {}
    template <class Integer>
        requires std::is_integral_v<Integer>
    TextValue(Integer number) : value_(static_cast<std::int64_t>(number)) {}

    // Formats the value as the placeholder ("%d", "%8.8x", "%.2f") asks. A value of another type keeps its
    // natural form.
    std::string Format(char kind, int width, int precision) const;

private:
    std::variant<std::string, std::int64_t, double> value_;
};

// Fills the placeholders (%s, %d, %u, %x, %f, %n) in order, or by zero-based position as in "%2:s". "%%" is a
// percent sign. A placeholder without a value and a stray "%" are left unchanged.
std::string FormatPattern(std::string_view pattern, std::initializer_list<TextValue> values);

template <class... Values>
std::string FormatText(TextId text, const Values&... values) {
    return FormatPattern(GetLng(text), {TextValue(values)...});
}

// Replaces built-in texts, by number and by name. Texts that are not listed revert to the built-in ones.
void ReplaceTexts(std::map<std::uint32_t, std::string> numbered,
                  const std::map<std::string, std::string>& named);

}
