#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "html/css/Properties.h"

// The values of properties and their parsers. Parsers ignore letter case and surrounding white space.
namespace mailer::html {

// The cascade resolves Start and End, so no style has them.
enum class TextAlign : std::uint8_t { Left, Right, Center, Justify, Start, End };
enum class VerticalAlign : std::uint8_t { Baseline, Sub, Super, Top, TextTop, Middle, Bottom, TextBottom };
// Pre, PreWrap and PreLine keep line ends. Pre and PreWrap keep spaces. Pre and NoWrap never wrap.
enum class WhiteSpace : std::uint8_t { Normal, Pre, NoWrap, PreWrap, PreLine };
enum class Float : std::uint8_t { None, Left, Right };
enum class BackgroundRepeat : std::uint8_t { NoRepeat, Repeat, RepeatX, RepeatY };
// clang-format off
enum class TextDecoration : std::uint8_t {
    None, Underline, Overline, LineThrough, Blink, UnderThrough, ErrorLine,
};
enum class BorderStyle : std::uint8_t {
    None, Hidden, Dotted, Dashed, Solid, Double, Groove, Ridge, Inset, Outset,
};
enum class ListStyleType : std::uint8_t {
    None, Disc, Square, Circle, Decimal, LowerAlpha, UpperAlpha, LowerRoman, UpperRoman, Dir,
};
enum class Cursor : std::uint8_t {
    Auto, Crosshair, Default, Pointer, Move, EResize, NeResize, NwResize, NResize, SeResize, SwResize, SResize,
    WResize, Text, Wait, Help, MailTo,
};
enum class InputType : std::uint8_t {
    Unknown, Text, Password, CheckBox, Radio, Submit, Reset, File, Hidden, Image, Button, Select, Option, Spin,
    Date, Time, Mask,
};
enum class Unit : std::uint8_t {
    XxSmall, XSmall, Small, Medium, Large, XLarge, XxLarge, XxxLarge, Larger, Smaller,
    Em, Ex, Px, In, Cm, Mm, Pt, Pc, Percent, StepUp, StepDown, Thin, Thick, Border, Auto,
};
// clang-format on

struct Length {
    Unit unit = Unit::Auto;
    double value = 0;
    bool operator==(const Length&) const = default;
};

// All computed lengths are pixels at this density. The layout scales them for zoom and for the printer.
inline constexpr int kPixelsPerInch = 96;
// No computed length or percentage is larger, so sums of them fit an int.
inline constexpr int kMaxPixels = 30'000;
inline constexpr int kMaxFontPixels = 1'000;

// Horizontal and Vertical also accept the keywords of a background position.
enum class LengthMode : std::uint8_t { Plain, Horizontal, Vertical };
std::optional<Length> ParseLength(std::string_view text, LengthMode mode = LengthMode::Plain);
int FontSizeToPixels(Length size, int parentFontSize);
// Never negative. A percentage refers to the font size.
int LengthToPixels(Length length, int fontSize);
// Returns a length whose unit is Px, Percent or Auto.
Length ConvertToPixels(Length length, int fontSize);

std::optional<int> ParseFontWeight(std::string_view text);
// Returns true for italic and oblique.
std::optional<bool> ParseFontStyle(std::string_view text);
std::optional<TextAlign> ParseTextAlign(std::string_view text);
std::optional<BorderStyle> ParseBorderStyle(std::string_view text);
TextDecoration ParseTextDecoration(std::string_view text);
// Returns the decoration of text that has `inner` inside `outer`.
TextDecoration JoinDecorations(TextDecoration outer, TextDecoration inner);
// The one-letter forms "a", "A", "i" and "I" are case-sensitive.
ListStyleType ParseListStyleType(std::string_view text);
WhiteSpace ParseWhiteSpace(std::string_view text);
Cursor ParseCursor(std::string_view text);
InputType ParseInputType(std::string_view text);
VerticalAlign ParseVerticalAlign(std::string_view text);
Float ParseFloat(std::string_view text);
BackgroundRepeat ParseBackgroundRepeat(std::string_view text);
// Returns the address without "url(...)" and quotes; empty for "none".
std::string_view ParseImageSource(std::string_view text);
// Returns the names of a family list without quotes. The name "default" means the viewer's own font.
std::vector<std::string> SplitFontFamilies(std::string_view list);

bool IsValidValue(std::string_view value, Property property);

// Returns "3.", "c.", "III." or a bullet for Disc; empty for the markers that the layout draws.
std::string ListMarkerText(ListStyleType type, int number);

}
