/*
 * Checks the value parsers, and the functions that use their results, against tables of text and
 * expected output. Length rows go through ParseLength and then both converters, and marker rows
 * through ParseListStyleType and then ListMarkerText, so a row fails if either step changes.
 * Colour rows are compared as HTML hex text, which keeps the tables readable.
 */
#include "html/css/Values.h"

#include <gtest/gtest.h>

#include "html/parser/Colors.h"

namespace mailer::html {
namespace {

// The base font size is 15, so 2.5EM is 37.5 and rounds up to 38. The two results can differ:
// "medium" is 16 as a font size but 2 as a length, and "-4px" becomes a font of 10 but a length of
// 0.
TEST(Values, ConvertsLengthsAndFontSizes) {
    const struct {
        std::string_view text;
        int fontSize, length;
    } cases[] = {
        {"12px/20px", 12, 12}, {" 5 ", 5, 5},     {"2.5EM", 38, 38},
        {".5em", 8, 8},        {"2ex", 23, 23},   {"200%", 30, 30},
        {"12pt", 16, 16},      {"1in", 96, 96},   {"2.54cm", 96, 96},
        {"25.4mm", 96, 96},    {"1pc", 16, 16},   {"larger", 19, 0},
        {"smaller", 11, 0},    {"medium", 16, 2}, {"thick", 10, 3},
        {"+1", 18, 1},         {"+10", 48, 10},   {"-1", 13, 0},
        {"-4px", 10, 0},       {"0", 10, 0},      {"99999999999999in", kMaxFontPixels, kMaxPixels},
    };
    for (const auto& [text, fontSize, length] : cases) {
        const auto parsed = ParseLength(text);
        ASSERT_TRUE(parsed) << text;
        EXPECT_EQ(FontSizeToPixels(*parsed, 15), fontSize) << text;
        EXPECT_EQ(LengthToPixels(*parsed, 15), length) << text;
    }
    // "top" fails here because the default mode is Plain, which has no position keywords.
    for (const char* text : {"", "x", "-", ".", "px", "3vw", "top", "-inf"})
        EXPECT_FALSE(ParseLength(text)) << text;
}

// A partly transparent colour is blended with white: in "#0000ff80" the alpha is 128, so red and
// green become 255 - 128 = 127, which is 7F.
TEST(Values, ParsesColors) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"#f80", "#FF8800"},
        {"ff0001", "#FF0001"},
        {" Red ", "#FF0000"},
        {"rgb (100%, 50% ,0)", "#FF8000"},
        {"rgb(300,-5,0)", "#FF0000"},
        {"rgb(0 128 0 / 100%)", "#008000"},
        {"#f00f", "#FF0000"},
        {"#0000ff80", "#7F7FFF"},
        {"hsl(240, 100%, 25%)", "#000080"},
        {"hsla(60 100% 50% / 1)", "#FFFF00"},
        {"gray", "#808080"},
        {"navajo white", "#FFDEAD"},
        {"green", "#008000"},
        {"infobackground", "#FFFFE1"},
    };
    // A failed parse becomes 1, which no row expects, so it shows up as a mismatch.
    for (const auto& [text, hex] : cases) EXPECT_EQ(ColorToHtmlHex(ParseColor(text).value_or(1)), hex);
    // Blue is the high byte of the number, the reverse of the hex text.
    EXPECT_EQ(ParseColor("blue"), 0xFF0000u);
    EXPECT_EQ(ParseColor("Transparent"), kTransparent);
    for (const char* text : {"", "#", "#12345", "#12345g", "rgb(1,2,3) x", "rgb(1,2)", "rgb(1 2 3 4 5)",
                             "#ff000010", "hsl(a, 1%, 1%)", "100"})
        EXPECT_FALSE(ParseColor(text)) << text;
    EXPECT_EQ(ParseTextColor("rgba(255, 255, 255, 0.3)"), kWhite);
    EXPECT_FALSE(ParseTextColor("#fff0"));
}

// Letters start again after "z", so 28 gives "B.". Numbers outside a style's range, such as -3 for
// letters, are written as decimals.
TEST(Values, WritesListMarkers) {
    const struct {
        std::string_view type;
        int number;
        std::string_view marker;
    } cases[] = {{"1", 7, "7."},   {"a", 26, "z."},
                 {"A", 28, "B."},  {"upper-roman", 1994, "MCMXCIV."},
                 {"i", 9, "ix."},  {"I", 2'000'000'000, "2000000000."},
                 {"a", -3, "-3."}, {"square", 1, ""}};
    for (const auto& [type, number, marker] : cases)
        EXPECT_EQ(ListMarkerText(ParseListStyleType(type), number), marker);
}

}
}
