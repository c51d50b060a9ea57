/*
 * Adapts an element's cascaded style to its position in the tree. The three style functions copy
 * `boxStyle`, adjust the copy and return it, so the cascade's own result stays unchanged. Work on
 * the four sides of a box runs through one table of member pointers. A cell takes padding and
 * borders from the table first, then a background from the row and its ancestors below the table.
 */
#include "html/layout/BoxStyles.h"

#include <algorithm>
#include <utility>

#include "core/Ascii.h"

namespace mailer::html {
namespace {

constexpr int kParagraphMargin = 20;
constexpr int kListIndent = 40;
constexpr Color kCellShadow = 0x808080;
constexpr Color kCellLight = 0xC0C0C0;

// `length` and `color` pick the same side out of whichever Sides value they are applied to, so
// cell and table can meet in one expression. `cellColor` is used where neither of them declares a
// border colour.
struct Side {
    int Sides<int>::* length;
    Color Sides<Color>::* color;
    Property padding, borderWidth, borderStyle, borderColor;
    Color cellColor;
};

constexpr Side kSides[] = {
    {&Sides<int>::top, &Sides<Color>::top, Property::PaddingTop, Property::BorderTopWidth,
     Property::BorderTopStyle, Property::BorderTopColor, kCellShadow},
    {&Sides<int>::right, &Sides<Color>::right, Property::PaddingRight, Property::BorderRightWidth,
     Property::BorderRightStyle, Property::BorderRightColor, kCellLight},
    {&Sides<int>::bottom, &Sides<Color>::bottom, Property::PaddingBottom, Property::BorderBottomWidth,
     Property::BorderBottomStyle, Property::BorderBottomColor, kCellLight},
    {&Sides<int>::left, &Sides<Color>::left, Property::PaddingLeft, Property::BorderLeftWidth,
     Property::BorderLeftStyle, Property::BorderLeftColor, kCellShadow},
};

// BORDER draws a grid, whereas a border from a style only frames the table.
bool HasBorderAttribute(const TCssTag& table, const Side& side) {
    // A missing BORDER counts as 0, but a value that is not a number counts as 1 and so draws the
    // grid.
    return table.boxStyle->borderWidth.*side.length > 0 &&
           ParseInteger<int>(Trim(table.node->FindAttr("border").value_or("0"))).value_or(1) > 0;
}

}

TBoxStyleInfo BlockStyle(const TCssTag& element, bool isFirstChild, bool isLastChild) {
    TBoxStyleInfo style = *element.boxStyle;
    if (element.tag != Tag::P) return style;
    // Other top margins stay: a first paragraph with 35 pixels keeps them.
    if (isFirstChild && style.margin.top == kParagraphMargin) style.margin.top = 0;
    if (!element.IsDeclared(Property::MarginBottom) && !isLastChild) style.margin.bottom = kParagraphMargin;
    return style;
}

TBoxStyleInfo ListStyle(const TCssTag& element, bool isNested) {
    TBoxStyleInfo style = *element.boxStyle;
    if (isNested) style.margin.top = style.margin.bottom = 0;

    // "margin: 0" alone is common and must leave space for the markers.
    const bool hasMarkers = style.listStyle != ListStyleType::None;
    // With "margin: 0", a list with markers gets the default indent, while one without markers
    // gets no indent from its margin.
    const bool setsIndent =
        element.IsDeclared(Property::PaddingLeft) ||
        (element.IsDeclared(Property::MarginLeft) && (style.margin.left > 0 || !hasMarkers));
    if (setsIndent) {
        style.padding.left += style.margin.left;
    } else {
        style.padding.left = style.listStyle == ListStyleType::Dir ? 0 : kListIndent;
    }
    // In the first case above, the margin is already part of the padding: 15 of padding and 10 of
    // margin make 25. Keeping it would indent the list twice.
    style.margin.left = 0;
    // The markers of a list that runs from right to left are on its right.
    if (style.isRightToLeft && style.padding.left == kListIndent)
        style.padding.right = std::exchange(style.padding.left, 0);
    return style;
}

TBoxStyleInfo CellStyle(const TCssTag& cell, const TCssTag& row, const TCssTag& table) {
    TBoxStyleInfo style = *cell.boxStyle;
    const TBoxStyleInfo& tableStyle = *table.boxStyle;
    const bool hasCellPadding = table.IsDeclared(Property::CellPadding);
    for (const Side& side : kSides) {
        if (hasCellPadding && !cell.IsDeclared(side.padding))
            style.padding.*side.length = tableStyle.cellPadding;
        // A cell that declares either width or style for a side keeps its own width there.
        if (HasBorderAttribute(table, side) && !cell.IsDeclared(side.borderWidth) &&
            !cell.IsDeclared(side.borderStyle)) {
            style.borderWidth.*side.length = tableStyle.borderWidth.*side.length;
        }
        // This must follow the width step, so that a border just taken from the table gets a
        // colour too.
        if (style.borderWidth.*side.length > 0 && !cell.IsDeclared(side.borderColor)) {
            style.borderColor.*side.color =
                table.IsDeclared(side.borderColor) ? tableStyle.borderColor.*side.color : side.cellColor;
        }
    }
    // Row groups have no box either, so their colour reaches the cell the same way.
    for (const TCssTag* outer = &row; outer && outer != &table; outer = outer->parent) {
        // Only a transparent background is replaced, so the innermost colour wins.
        if (style.background.color == kTransparent)
            style.background.color = outer->boxStyle->background.color;
    }
    style.margin = {};
    style.floatSide = Float::None;
    return style;
}

void ReplaceBorderWidths(TBoxStyleInfo& style, int width) {
    for (const Side& side : kSides) {
        // A side without a border stays without one: a width of 2 turns 0, 1, 5, 1 into 0, 2, 2,
        // 2.
        if (style.borderWidth.*side.length > 0) style.borderWidth.*side.length = std::min(width, kMaxPixels);
    }
}

}
