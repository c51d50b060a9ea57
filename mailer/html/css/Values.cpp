/*
 * Turns the texts of CSS values and HTML attributes into typed values, and lengths into pixels.
 * ParseLength gives a number with its unit, and one of three functions resolves it later, when the
 * font size is known: FontSizeToPixels for font sizes, LengthToPixels for whole pixels that are
 * not negative, and ConvertToPixels where percentages must survive. Keywords are looked up in
 * constant tables. Some parsers return an empty optional for an unknown word and others a default,
 * and IsValidValue follows that split. No function keeps state between calls.
 */
#include "html/css/Values.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "core/NameTable.h"
#include "html/parser/Colors.h"

namespace mailer::html {

namespace {

// ParseLength gives these words the value 0, so code that resolves them must go by the unit and
// not by the number.
constexpr auto kLengthKeywords = MakeNameTable<Unit>({
    {"xx-small", Unit::XxSmall},
    {"x-small", Unit::XSmall},
    {"small", Unit::Small},
    {"medium", Unit::Medium},
    {"large", Unit::Large},
    {"x-large", Unit::XLarge},
    {"xx-large", Unit::XxLarge},
    {"xxx-large", Unit::XxxLarge},
    {"larger", Unit::Larger},
    {"smaller", Unit::Smaller},
    {"thin", Unit::Thin},
    {"thick", Unit::Thick},
    {"border", Unit::Border},
    {"auto", Unit::Auto},
});

// "rem" is read as "em".
constexpr auto kUnits = MakeNameTable<Unit>({
    {"em", Unit::Em},
    {"rem", Unit::Em},
    {"ex", Unit::Ex},
    {"px", Unit::Px},
    {"in", Unit::In},
    {"cm", Unit::Cm},
    {"mm", Unit::Mm},
    {"pt", Unit::Pt},
    {"pc", Unit::Pc},
    {"%", Unit::Percent},
});

// The pixel sizes of XxSmall to XxxLarge, as browsers have them.
constexpr int kFontSizes[] = {9, 10, 13, 16, 18, 24, 32, 48};
// FONT SIZE counts from XSmall.
constexpr const int* kFontSteps = kFontSizes + 1;
// Replaces a computed font size of zero or less.
constexpr int kFallbackFontSize = 10;

// The result is empty for percentages, signed steps and keywords, which have no fixed factor. The
// callers differ then: two of them take the number as pixels, and ConvertToPixels returns a
// default Length.
std::optional<double> PixelsPerUnit(Unit unit, int fontSize) {
    switch (unit) {
        case Unit::Px:
            return 1;
        case Unit::Em:
            return fontSize;
        case Unit::Ex:
            return fontSize / 1.3;
        case Unit::In:
            return kPixelsPerInch;
        case Unit::Cm:
            return kPixelsPerInch / 2.54;
        case Unit::Mm:
            return kPixelsPerInch / 25.4;
        case Unit::Pt:
            // The floating-point divisor keeps the fraction: at 96 pixels per inch a point is
            // 1.333 pixels, so 12pt gives 16.
            return kPixelsPerInch / 72.0;
        case Unit::Pc:
            return kPixelsPerInch / 6.0;
        default:
            return std::nullopt;
    }
}

double Limit(double pixels) { return std::clamp<double>(pixels, -kMaxPixels, kMaxPixels); }
// The limit comes before the rounding, because converting a number outside the range of the
// integer type has no defined result.
int Round(double pixels) { return static_cast<int>(std::lround(Limit(pixels))); }

std::optional<int> ParseWholeNumber(std::string_view text) {
    text = Trim(text);
    // One plus sign is dropped, so "+3" reaches ParseInteger as "3".
    if (text.starts_with('+')) text.remove_prefix(1);
    return ParseInteger<int>(text);
}

std::optional<Length> ParsePositionKeyword(std::string_view text, LengthMode mode) {
    const bool isHorizontal = EqualNoCase(text, "left") || EqualNoCase(text, "right");
    if (!isHorizontal && !EqualNoCase(text, "top") && !EqualNoCase(text, "bottom")) return std::nullopt;
    // A word for the other axis says nothing about this one, which is then centred: "top" read as
    // a horizontal position gives 50%.
    if (isHorizontal != (mode == LengthMode::Horizontal)) return Length{Unit::Percent, 50};
    if (EqualNoCase(text, "left") || EqualNoCase(text, "top")) return Length{Unit::Px, 0};
    return Length{Unit::Percent, 100};
}

// Each end is handled on its own, so a quote without its partner goes too. The result is a view
// into `text` and lives no longer than the characters behind it.
std::string_view Unquote(std::string_view text) {
    text = Trim(text);
    if (text.starts_with('"') || text.starts_with('\'')) text.remove_prefix(1);
    if (text.ends_with('"') || text.ends_with('\'')) text.remove_suffix(1);
    return Trim(text);
}

// Takes the largest value that still fits, again and again: 1994 gives M, CM, XC and IV. A number
// below 1 gives an empty text, and large ones give ever longer rows of M, so ListMarkerText keeps
// both away.
std::string RomanNumeral(int number) {
    struct Numeral {
        int value;
        std::string_view text;
    };
    // The values must fall, and the pairs such as 900 must stand before the smaller single
    // letters, or 900 would come out as DCCCC.
    constexpr Numeral kNumerals[] = {{1000, "M"}, {900, "CM"}, {500, "D"}, {400, "CD"}, {100, "C"},
                                     {90, "XC"},  {50, "L"},   {40, "XL"}, {10, "X"},   {9, "IX"},
                                     {5, "V"},    {4, "IV"},   {1, "I"}};
    std::string text;
    for (const Numeral& numeral : kNumerals)
        for (; number >= numeral.value; number -= numeral.value) text += numeral.text;
    return text;
}

}

std::optional<Length> ParseLength(std::string_view text, LengthMode mode) {
    // Drops a line height: "12px/1.5" is read as "12px".
    text = Trim(text.substr(0, text.find('/')));
    if (text.empty()) return std::nullopt;
    if (IsAsciiLetter(text.front())) {
        if (EqualNoCase(text, "center")) return Length{Unit::Percent, 50};
        if (const auto unit = kLengthKeywords.Find(text)) return Length{*unit, 0};
        // In Plain mode the side names are errors, but "center" has already passed as 50%.
        return mode == LengthMode::Plain ? std::nullopt : ParsePositionKeyword(text, mode);
    }
    // The sign is read by hand because from_chars takes no plus, and because a signed number
    // without a unit is a step: "+1" becomes StepUp with 1, and "-1" becomes StepDown with 1, not
    // with -1.
    const char sign = text.front() == '+' || text.front() == '-' ? text.front() : 0;
    if (sign) text.remove_prefix(1);
    // A digit or a point must follow, which rejects a second sign and keeps from_chars from
    // reading words such as "inf".
    if (text.empty() || (!IsDigit(text.front()) && text.front() != '.')) return std::nullopt;
    double value = 0;
    // The fixed format leaves an "e" to the unit, so "1e3" fails as the unknown unit "e3". A
    // number too large for a double fails as well.
    const auto [end, error] =
        std::from_chars(text.data(), text.data() + text.size(), value, std::chars_format::fixed);
    if (error != std::errc()) return std::nullopt;
    const std::string_view suffix = Trim(text.substr(static_cast<std::size_t>(end - text.data())));
    // Without a sign and a unit the number means pixels.
    if (suffix.empty())
        return Length{sign == '+' ? Unit::StepUp : sign == '-' ? Unit::StepDown : Unit::Px, value};
    const auto unit = kUnits.Find(suffix);
    if (!unit) return std::nullopt;
    // With a unit the sign belongs to the value: "-5px" is -5 pixels, not a step.
    return Length{*unit, sign == '-' ? -value : value};
}

// Percentages, em and the relative words refer to the font size of the parent, so the parent's
// size must be computed first.
int FontSizeToPixels(Length size, int parentFontSize) {
    int pixels = 0;
    // Relies on the units from XxSmall to XxxLarge being the first in Unit and in the order of
    // kFontSizes, since the unit is the index.
    if (size.unit <= Unit::XxxLarge) {
        pixels = kFontSizes[static_cast<int>(size.unit)];
    } else if (size.unit == Unit::Larger) {
        // Whole-number arithmetic rounds down: 16 grows to 20, and Smaller turns 16 into 12.
        pixels = parentFontSize * 13 / 10;
    } else if (size.unit == Unit::Smaller) {
        pixels = parentFontSize * 10 / 13;
    } else if (size.unit == Unit::Percent) {
        pixels = Round(size.value * parentFontSize / 100);
    } else if (size.unit == Unit::StepUp || size.unit == Unit::StepDown) {
        // The index of the last step, 6, as kFontSteps leaves out the first of the eight sizes.
        constexpr int kLastStep = std::size(kFontSizes) - 2;
        // Finds the first step that is not below the parent's size. 18 is step 3, so "+1" gives
        // 24. A size between steps counts as the next larger: 20 is step 4, so "+1" gives 32.
        // Anything above 32 is step 6.
        const int step = static_cast<int>(
            std::lower_bound(kFontSteps, kFontSteps + kLastStep, parentFontSize) - kFontSteps);
        const int change = Round(size.unit == Unit::StepUp ? size.value : -size.value);
        pixels = kFontSteps[std::clamp(step + change, 0, kLastStep)];
    } else {
        pixels = Round(size.value * PixelsPerUnit(size.unit, parentFontSize).value_or(1));
    }
    // "0", "-5px" and 0.4 pixels, which rounds to 0, all end at the fallback.
    return pixels > 0 ? std::min(pixels, kMaxFontPixels) : kFallbackFontSize;
}

// Percentages are taken of the font size, not of a container: 50% at 18 pixels is 9. Negative
// results become 0.
int LengthToPixels(Length length, int fontSize) {
    switch (length.unit) {
        case Unit::Thin:
        case Unit::Border:
            return 1;
        // The word is a border width here, while FontSizeToPixels reads the same unit as 16
        // pixels.
        case Unit::Medium:
            return 2;
        case Unit::Thick:
            return 3;
        // ParseLength stores the amount of "-5" as a positive 5, so the default branch would
        // return 5 instead of 0.
        case Unit::StepDown:
            return 0;
        case Unit::Percent:
            return std::max(0, Round(length.value * fontSize / 100));
        // "+5" has no factor and counts as 5 pixels. "auto" carries the value 0 and gives 0.
        default:
            return std::max(0, Round(length.value * PixelsPerUnit(length.unit, fontSize).value_or(1)));
    }
}

// Keeps fractions, negative values and percentages, so that a percentage can be resolved later
// against another size.
Length ConvertToPixels(Length length, int fontSize) {
    if (length.unit == Unit::Percent) return {Unit::Percent, Limit(length.value)};
    if (const auto factor = PixelsPerUnit(length.unit, fontSize))
        return {Unit::Px, Limit(length.value * *factor)};
    // Keywords such as "auto" and signed numbers without a unit end here.
    return {};
}

std::optional<int> ParseFontWeight(std::string_view text) {
    static constexpr auto kNames = MakeNameTable<int>(
        {{"lighter", 300}, {"normal", 400}, {"bold", 700}, {"bolder", 900}, {"border", 1}});
    const auto number = ParseWholeNumber(text);
    // Numbers go first and have no upper limit. "bolder" and "lighter" give fixed weights,
    // whatever the parent has.
    return number && *number >= 0 ? number : kNames.Find(Trim(text));
}

// True means slanted. "normal" gives an optional that holds false, so test has_value() to tell it
// from an unknown word.
std::optional<bool> ParseFontStyle(std::string_view text) {
    static constexpr auto kNames =
        MakeNameTable<bool>({{"normal", false}, {"italic", true}, {"oblique", true}});
    return kNames.Find(Trim(text));
}

std::optional<TextAlign> ParseTextAlign(std::string_view text) {
    using enum TextAlign;
    static constexpr auto kNames = MakeNameTable<TextAlign>({{"left", Left},
                                                             {"right", Right},
                                                             {"center", Center},
                                                             {"justify", Justify},
                                                             {"start", Start},
                                                             {"end", End}});
    return kNames.Find(Trim(text));
}

// "none" is a style with a value here, while an unknown word gives an empty optional.
std::optional<BorderStyle> ParseBorderStyle(std::string_view text) {
    using enum BorderStyle;
    static constexpr auto kNames = MakeNameTable<BorderStyle>({
        {"none", None},
        {"hidden", Hidden},
        {"dotted", Dotted},
        {"dashed", Dashed},
        {"solid", Solid},
        {"double", Double},
        {"groove", Groove},
        {"ridge", Ridge},
        {"inset", Inset},
        {"outset", Outset},
    });
    return kNames.Find(Trim(text));
}

TextDecoration ParseTextDecoration(std::string_view text) {
    using enum TextDecoration;
    static constexpr auto kNames = MakeNameTable<TextDecoration>({
        {"underline", Underline},
        {"overline", Overline},
        {"line-through", LineThrough},
        {"blink", Blink},
        {"underthrough", UnderThrough},
        {"error", ErrorLine},
        {"errorline", ErrorLine},
    });
    // The value may also name a style and a colour, which are not supported.
    TextDecoration decoration = None;
    // CutToken shortens the text on each pass, which ends the loop. "line-through underline"
    // becomes LineThrough first and UnderThrough after the second word. "none" is not in the
    // table, so alone it leaves None.
    while (!text.empty())
        if (const auto line = kNames.Find(CutToken(text, ' ')))
            decoration = JoinDecorations(decoration, *line);
    return decoration;
}

TextDecoration JoinDecorations(TextDecoration outer, TextDecoration inner) {
    using enum TextDecoration;
    // One value holds one line, except for UnderThrough. An outer UnderThrough therefore stays
    // whatever is inside, while any other pair that is not underline with line-through yields the
    // inner value: Underline around None gives None.
    const bool hasBothLines = outer == UnderThrough || (outer == Underline && inner == LineThrough) ||
                              (outer == LineThrough && inner == Underline);
    return hasBothLines ? UnderThrough : inner;
}

ListStyleType ParseListStyleType(std::string_view text) {
    using enum ListStyleType;
    static constexpr auto kNames = MakeNameTable<ListStyleType>({
        {"disc", Disc},
        {"square", Square},
        {"circle", Circle},
        {"1", Decimal},
        {"decimal", Decimal},
        {"a", LowerAlpha},
        {"lower-alpha", LowerAlpha},
        {"upper-alpha", UpperAlpha},
        {"i", LowerRoman},
        {"lower-roman", LowerRoman},
        {"upper-roman", UpperRoman},
        {"dir", Dir},
    });
    text = Trim(text);
    // Case matters for these two letters, so they are compared exactly before the table is asked:
    // "A" and "a" are different lists.
    return text == "A" ? UpperAlpha : text == "I" ? UpperRoman : kNames.FindOr(text, None);
}

WhiteSpace ParseWhiteSpace(std::string_view text) {
    using enum WhiteSpace;
    static constexpr auto kNames = MakeNameTable<WhiteSpace>(
        {{"pre", Pre}, {"nowrap", NoWrap}, {"pre-wrap", PreWrap}, {"pre-line", PreLine}});
    // The default also covers "normal" itself, so a caller cannot tell it from an unknown word.
    return kNames.FindOr(Trim(text), Normal);
}

Cursor ParseCursor(std::string_view text) {
    using enum Cursor;
    static constexpr auto kNames = MakeNameTable<Cursor>({
        {"crosshair", Crosshair},
        {"default", Default},
        {"pointer", Pointer},
        {"move", Move},
        {"e-resize", EResize},
        {"ne-resize", NeResize},
        {"nw-resize", NwResize},
        {"n-resize", NResize},
        {"se-resize", SeResize},
        {"sw-resize", SwResize},
        {"s-resize", SResize},
        {"w-resize", WResize},
        {"text", Text},
        {"wait", Wait},
        {"help", Help},
        {"mailto", MailTo},
    });
    return kNames.FindOr(Trim(text), Auto);
}

InputType ParseInputType(std::string_view text) {
    using enum InputType;
    static constexpr auto kNames = MakeNameTable<InputType>({
        {"text", Text},
        {"password", Password},
        {"checkbox", CheckBox},
        {"radio", Radio},
        {"submit", Submit},
        {"reset", Reset},
        {"file", File},
        {"hidden", Hidden},
        {"image", Image},
        {"button", Button},
        {"select", Select},
        {"option", Option},
        {"spin", Spin},
        {"date", Date},
        {"time", Time},
        {"mask", Mask},
    });
    // An unknown type is not turned into a text field here; the caller has to decide.
    return kNames.FindOr(Trim(text), Unknown);
}

VerticalAlign ParseVerticalAlign(std::string_view text) {
    using enum VerticalAlign;
    static constexpr auto kNames = MakeNameTable<VerticalAlign>({
        {"sub", Sub},
        {"super", Super},
        {"top", Top},
        {"text-top", TextTop},
        {"middle", Middle},
        {"bottom", Bottom},
        {"text-bottom", TextBottom},
    });
    // Lengths and percentages are not in the table, so they give Baseline too.
    return kNames.FindOr(Trim(text), Baseline);
}

Float ParseFloat(std::string_view text) {
    static constexpr auto kNames = MakeNameTable<Float>({{"left", Float::Left}, {"right", Float::Right}});
    return kNames.FindOr(Trim(text), Float::None);
}

BackgroundRepeat ParseBackgroundRepeat(std::string_view text) {
    using enum BackgroundRepeat;
    static constexpr auto kNames = MakeNameTable<BackgroundRepeat>(
        {{"repeat-x", RepeatX}, {"repeat-y", RepeatY}, {"no-repeat", NoRepeat}});
    return kNames.FindOr(Trim(text), Repeat);
}

std::string_view ParseImageSource(std::string_view text) {
    text = Trim(text);
    if (EqualNoCase(text, "none")) return {};
    // Cuts at the last ')', so "url(a(1).png)" gives "a(1).png". Without a ')' the rest of the
    // text is taken. Removing four characters cannot fail, because the prefix stands before any
    // ')'.
    if (StartsWithNoCase(text, "url(")) text = text.substr(0, text.rfind(')')).substr(4);
    return Unquote(text);
}

std::vector<std::string> SplitFontFamilies(std::string_view list) {
    constexpr std::size_t kMaxFamilies = 32;
    std::vector<std::string> families;
    // The limit bounds the names kept. Empty entries do not count towards it but still shorten the
    // list.
    while (!list.empty() && families.size() < kMaxFamilies) {
        const std::string_view name = Unquote(CutToken(list, ','));
        // Any spelling of "default" is stored in lower case, so later code can compare it exactly.
        if (!name.empty()) families.emplace_back(EqualNoCase(name, "default") ? "default" : name);
    }
    return families;
}

bool IsValidValue(std::string_view value, Property property) {
    switch (InfoOf(property).kind) {
        case ValueKind::Text:
        case ValueKind::Keyword:
        case ValueKind::Image:
        // These kinds accept any text.
        case ValueKind::Composite:
            return true;
        case ValueKind::Integer:
            return ParseWholeNumber(value).has_value();
        case ValueKind::Length:
            return ParseLength(value).has_value();
        case ValueKind::Position:
            // One mode is enough, because each of the four side names is accepted in both
            // directions.
            return ParseLength(value, LengthMode::Horizontal).has_value();
        case ValueKind::Color:
            return (property == Property::Color ? ParseTextColor(value) : ParseColor(value)).has_value();
        case ValueKind::Attachment:
            return EqualNoCase(value, "scroll") || EqualNoCase(value, "fixed");
        case ValueKind::TextAlign:
            return ParseTextAlign(value).has_value();
        case ValueKind::FontStyle:
            return ParseFontStyle(value).has_value();
        case ValueKind::FontWeight:
            return ParseFontWeight(value).has_value();
        case ValueKind::FontFamily:
            // Compared with its quotes, so a quoted "inherit" still passes as the name of a font.
            return !Unquote(value).empty() && !EqualNoCase(value, "inherit") &&
                   !EqualNoCase(value, "revert-layer");
        case ValueKind::BorderStyle:
            return ParseBorderStyle(value).has_value();
        case ValueKind::FourSided:
            // The first side stands for all four. The value must be that of a single side: as a
            // length, "1px 2px" fails, because "px 2px" is no unit.
            return IsValidValue(value, ComponentsOf(property).front());
    }
    return false;
}

std::string ListMarkerText(ListStyleType type, int number) {
    using enum ListStyleType;
    if (type == Disc) return "•";
    // Depends on the numbered types lying together in the enumeration, from Decimal to UpperRoman.
    if (type < Decimal || type > UpperRoman) return {};
    constexpr int kLargestRoman = 3999;
    const bool isRoman = type == LowerRoman || type == UpperRoman;
    // Letters and Roman numerals cannot show 0 or negative numbers, and Roman ones end at 3999, so
    // such items get digits: 0 gives "0.".
    if (type == Decimal || number < 1 || (isRoman && number > kLargestRoman))
        return std::to_string(number) + '.';
    // Letters start again after 26 items: 27 gives "A" once more, not "AA".
    const std::string text =
        isRoman ? RomanNumeral(number) : std::string(1, static_cast<char>('A' + (number - 1) % 26));
    return (type == LowerAlpha || type == LowerRoman ? ToLowerAscii(text) : text) + '.';
}

}
