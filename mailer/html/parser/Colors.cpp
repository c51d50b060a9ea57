#include "html/parser/Colors.h"

#include <algorithm>
#include <charconv>
#include <cstdio>

#include "core/Ascii.h"
#include "html/parser/ColorNames.h"

namespace mailer::html {

namespace {

Color ColorOfRgb(std::uint32_t rgb) { return MakeColor(rgb >> 16, rgb >> 8 & 0xFF, rgb & 0xFF); }

std::optional<Color> ParseHex(std::string_view digits) {
    std::uint32_t value = 0;
    const char* end = digits.data() + digits.size();
    if (std::from_chars(digits.data(), end, value, 16).ptr != end) return std::nullopt;
    if (digits.size() == 6) return ColorOfRgb(value);
    if (digits.size() == 3) return MakeColor((value >> 8) * 17, (value >> 4 & 15) * 17, (value & 15) * 17);
    return std::nullopt;
}

std::optional<int> ParseComponent(std::string_view text) {
    text = Trim(text);
    const bool isNegative = text.starts_with('-');
    if (isNegative || text.starts_with('+')) text.remove_prefix(1);
    const bool isPercent = text.ends_with('%');
    if (isPercent) text.remove_suffix(1);
    if (text.empty() || !std::ranges::all_of(text, IsDigit)) return std::nullopt;
    int value = 0;
    for (const char digit : text) value = std::min(value * 10 + (digit - '0'), 1000);
    if (isPercent) value = (value * 255 + 50) / 100;
    return isNegative ? 0 : std::min(value, 255);
}

std::optional<Color> ParseRgbArguments(std::string_view text) {
    if (!text.starts_with('(') || !text.ends_with(')')) return std::nullopt;
    text = text.substr(1, text.size() - 2);
    const auto red = ParseComponent(CutToken(text, ','));
    const auto green = ParseComponent(CutToken(text, ','));
    const auto blue = ParseComponent(text);
    if (!red || !green || !blue) return std::nullopt;
    return MakeColor(*red, *green, *blue);
}

// Colours have no opacity. One that mostly covers its background is taken as it looks on white, and a
// fainter one is ignored.
std::optional<Color> ParseRgbaArguments(std::string_view text) {
    const std::size_t comma = text.rfind(',');
    if (comma == std::string_view::npos || !text.ends_with(')')) return std::nullopt;
    const std::string_view alphaText = Trim(text.substr(comma + 1, text.size() - comma - 2));
    double alpha = 0;
    std::from_chars(alphaText.data(), alphaText.data() + alphaText.size(), alpha);
    if (alphaText.ends_with('%')) alpha /= 100;
    const auto color = ParseRgbArguments(std::string(text.substr(0, comma)) + ')');
    if (!color || !(alpha >= 0.5)) return std::nullopt;
    const auto onWhite = [&](int value) {
        return 255 - static_cast<int>((255 - value) * std::min(alpha, 1.0));
    };
    return MakeColor(onWhite(RedOf(*color)), onWhite(GreenOf(*color)), onWhite(BlueOf(*color)));
}

std::optional<Color> ColorByName(std::string_view text) {
    std::string name = ToLowerAscii(text);
    std::erase(name, ' ');
    const auto found =
        std::ranges::lower_bound(detail::kNamedColors, std::string_view(name), {}, &detail::NamedColor::name);
    if (found == std::end(detail::kNamedColors) || found->name != name) return std::nullopt;
    return ColorOfRgb(found->rgb);
}

}

std::optional<Color> ParseColor(std::string_view text) {
    text = Trim(text);
    if (text.starts_with('#')) return ParseHex(text.substr(1));
    if (StartsWithNoCase(text, "rgba")) return ParseRgbaArguments(Trim(text.substr(4)));
    if (StartsWithNoCase(text, "rgb")) return ParseRgbArguments(Trim(text.substr(3)));
    if (EqualNoCase(text, "transparent")) return kTransparent;
    if (const auto named = ColorByName(text)) return named;
    return text.size() == 6 ? ParseHex(text) : std::nullopt;
}

std::string ColorToHtmlHex(Color color) {
    char text[8];
    std::snprintf(text, sizeof text, "#%02X%02X%02X", RedOf(color), GreenOf(color), BlueOf(color));
    return text;
}

}
