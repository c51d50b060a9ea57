/*
 * Turns colour texts from HTML and CSS into Color values and writes them back as hex. ParsePaint
 * picks the notation and yields a colour with its opacity. ParseColor and ParseTextColor share
 * that result, differ in how much opacity they demand, and then blend the colour with white. Input
 * that cannot be read gives no value instead of a default colour.
 */
#include "html/parser/Colors.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <cstdio>

#include "core/Ascii.h"
#include "html/parser/ColorNames.h"

namespace mailer::html {

namespace {

// Swaps the byte order: 0xFF8000 becomes 0x0080FF. The top byte of `rgb` must be zero, because the
// red part is not masked.
Color ColorOfRgb(std::uint32_t rgb) { return MakeColor(rgb >> 16, rgb >> 8 & 0xFF, rgb & 0xFF); }

struct Paint {
    Color color = kBlack;
    double opacity = 1;
};

// The renderer's colours have no opacity, so a translucent one is taken as it looks on white.
Color OnWhite(Color color, double opacity) {
    // This also lets kTransparent through unchanged, which blending would turn into an ordinary
    // colour.
    if (opacity >= 1) return color;
    // Black at half opacity gives 255 - 127 = 128 for each component.
    const auto mix = [&](int value) { return 255 - static_cast<int>((255 - value) * opacity); };
    return MakeColor(mix(RedOf(color)), mix(GreenOf(color)), mix(BlueOf(color)));
}

std::optional<Paint> ParseHex(std::string_view digits) {
    std::uint32_t value = 0;
    const char* end = digits.data() + digits.size();
    // A stray character stops the conversion early. Too many digits overflow but still reach the
    // end, and the switch on the length rejects them, as it does an empty text.
    if (std::from_chars(digits.data(), end, value, 16).ptr != end) return std::nullopt;
    // Multiplying by 17 doubles a hex digit: "f80" becomes 255, 136, 0.
    const auto ofShort = [](std::uint32_t rgb) {
        return MakeColor((rgb >> 8) * 17, (rgb >> 4 & 15) * 17, (rgb & 15) * 17);
    };
    switch (digits.size()) {
        case 3:
            return Paint{ofShort(value)};
        case 4:
            return Paint{ofShort(value >> 4), (value & 15) / 15.0};
        case 6:
            return Paint{ColorOfRgb(value)};
        case 8:
            return Paint{ColorOfRgb(value >> 8), (value & 0xFF) / 255.0};
        default:
            return std::nullopt;
    }
}

std::optional<int> ParseComponent(std::string_view text) {
    text = Trim(text);
    const bool isNegative = text.starts_with('-');
    if (isNegative || text.starts_with('+')) text.remove_prefix(1);
    const bool isPercent = text.ends_with('%');
    if (isPercent) text.remove_suffix(1);
    if (text.empty() || !std::ranges::all_of(text, IsDigit)) return std::nullopt;
    int value = 0;
    // The cap keeps a long row of digits from overflowing and is still large enough to end up as
    // 255, even as a percentage.
    for (const char digit : text) value = std::min(value * 10 + (digit - '0'), 1000);
    // Adding 50 rounds to the nearest value: 50% gives 12800 / 100 = 128.
    if (isPercent) value = (value * 255 + 50) / 100;
    return isNegative ? 0 : std::min(value, 255);
}

std::optional<double> ParseNumber(std::string_view text) {
    double value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error != std::errc()) return std::nullopt;
    // Any other text after the number is ignored, so "120deg" gives 120, while "50%" gives 0.5.
    return std::string_view(end, text.data() + text.size()) == "%" ? value / 100 : value;
}

// `hue` is in degrees, the others are from 0 to 1.
std::optional<Color> ColorOfHsl(std::optional<double> hue, std::optional<double> saturation,
                                std::optional<double> lightness) {
    if (!hue || !saturation || !lightness || !std::isfinite(*hue)) return std::nullopt;
    const double light = std::clamp(*lightness, 0.0, 1.0);
    const double range = std::clamp(*saturation, 0.0, 1.0) * std::min(light, 1 - light);
    const auto component = [&](int offset) {
        // The second fmod brings a negative hue into range: -120 degrees at offset 0 gives -4 and
        // then 8.
        const double position = std::fmod(std::fmod(offset + *hue / 30, 12) + 12, 12);
        // For hue 120, full saturation and lightness 0.5, the positions of red, green and blue are
        // 4, 0 and 8, which gives 0, 1 and 0: pure green.
        const double value = light - range * std::clamp(std::min(position - 3, 9 - position), -1.0, 1.0);
        return static_cast<int>(std::lround(value * 255));
    };
    return MakeColor(component(0), component(8), component(4));
}

// `text` is "(1, 2, 3)", "(1 2 3)" or one of them with an opacity: "(1, 2, 3, 0.5)", "(1 2 3 / 50%)".
std::optional<Paint> ParseArguments(std::string_view text, bool isHsl) {
    if (!text.starts_with('(') || !text.ends_with(')')) return std::nullopt;
    text = Trim(text.substr(1, text.size() - 2));
    const bool hasCommas = text.find(',') != std::string_view::npos;
    std::array<std::string_view, 4> parts;
    std::size_t count = 0;
    for (; !text.empty() && count < parts.size(); ++count) {
        const std::size_t end = std::min(text.find_first_of(hasCommas ? "," : " /"), text.size());
        parts[count] = Trim(text.substr(0, end));
        text = Trim(text.substr(end));
        // In the form with spaces, a slash is dropped here once the spaces around it are trimmed,
        // so "3 / 50%" leaves "50%" as the fourth part.
        if (text.starts_with(hasCommas ? ',' : '/')) text = Trim(text.substr(1));
    }
    // Text that is left after four parts makes the whole colour invalid.
    if (count < 3 || !text.empty()) return std::nullopt;

    std::optional<Color> color;
    if (isHsl) {
        color = ColorOfHsl(ParseNumber(parts[0]), ParseNumber(parts[1]), ParseNumber(parts[2]));
    } else {
        const auto red = ParseComponent(parts[0]), green = ParseComponent(parts[1]),
                   blue = ParseComponent(parts[2]);
        if (red && green && blue) color = MakeColor(*red, *green, *blue);
    }
    if (!color) return std::nullopt;
    // An opacity that cannot be read counts as 0, and both public functions then ignore the
    // colour.
    return Paint{*color, count == 4 ? ParseNumber(parts[3]).value_or(0) : 1};
}

std::optional<Color> ColorByName(std::string_view text) {
    std::string name = ToLowerAscii(text);
    // Names may be written with spaces, as in "Light Blue". The binary search needs the table
    // sorted by lower-case name.
    std::erase(name, ' ');
    const auto found =
        std::ranges::lower_bound(detail::kNamedColors, std::string_view(name), {}, &detail::NamedColor::name);
    if (found == std::end(detail::kNamedColors) || found->name != name) return std::nullopt;
    return ColorOfRgb(found->rgb);
}

std::optional<Paint> ParsePaint(std::string_view text) {
    text = Trim(text);
    if (text.starts_with('#')) return ParseHex(text.substr(1));
    // The longer names come first, because "rgb" also matches "rgba(" and would leave an "a"
    // before the bracket.
    for (const std::string_view function : {"rgba", "rgb", "hsla", "hsl"})
        if (StartsWithNoCase(text, function))
            return ParseArguments(Trim(text.substr(function.size())), function.front() == 'h');
    if (EqualNoCase(text, "transparent")) return Paint{kTransparent};
    if (const auto named = ColorByName(text)) return Paint{*named};
    return text.size() == 6 ? ParseHex(text) : std::nullopt;
}

}

std::optional<Color> ParseColor(std::string_view text) {
    const std::optional<Paint> paint = ParsePaint(text);
    // The negated comparison also rejects an opacity that is not a number.
    if (!paint || !(paint->opacity >= 0.5)) return std::nullopt;
    return OnWhite(paint->color, paint->opacity);
}

std::optional<Color> ParseTextColor(std::string_view text) {
    const std::optional<Paint> paint = ParsePaint(text);
    if (!paint || !(paint->opacity > 0)) return std::nullopt;
    // Raising the opacity to at least 0.5 keeps faint text visible: black at 0.1 comes out as 128,
    // 128, 128.
    return OnWhite(paint->color, std::max(paint->opacity, 0.5));
}

std::string ColorToHtmlHex(Color color) {
    // Seven characters and the terminator. The masks drop the top byte of kTransparent, so it is
    // written as "#FFFFFF".
    char text[8];
    std::snprintf(text, sizeof text, "#%02X%02X%02X", RedOf(color), GreenOf(color), BlueOf(color));
    return text;
}

}
