#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace mailer::html {

// 0x00BBGGRR, as colours are stored in the settings, or kTransparent.
using Color = std::uint32_t;

inline constexpr Color kTransparent = 0x7FFFFFFF;
inline constexpr Color kBlack = 0;
inline constexpr Color kWhite = 0xFFFFFF;

constexpr Color MakeColor(int red, int green, int blue) {
    return static_cast<Color>(red | green << 8 | blue << 16);
}
constexpr int RedOf(Color color) { return color & 0xFF; }
constexpr int GreenOf(Color color) { return color >> 8 & 0xFF; }
constexpr int BlueOf(Color color) { return color >> 16 & 0xFF; }

// Reads "#rgb", "#rrggbb", "rrggbb", "rgb()", "hsl()", "transparent" and the X11 and CSS names. A translucent
// colour is taken as it looks on white, and one that hardly covers what is behind it is ignored.
std::optional<Color> ParseColor(std::string_view text);
// The same for a text, where a faint colour must still differ from the background.
std::optional<Color> ParseTextColor(std::string_view text);

// Returns "#RRGGBB".
std::string ColorToHtmlHex(Color color);

}
