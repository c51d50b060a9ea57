#pragma once

#include "html/css/CssTag.h"

// The parts of a box's style that depend on its place in the format object tree, not on the cascade.
namespace mailer::html {

// A paragraph has no margin towards the edge of the box around it.
TBoxStyleInfo BlockStyle(const TCssTag& element, bool isFirstChild, bool isLastChild);
// The list's indent becomes its left padding. A nested list has no vertical margins.
TBoxStyleInfo ListStyle(const TCssTag& element, bool isNested);
// What a cell does not set comes from the table's CELLPADDING and BORDER and from the row's background.
TBoxStyleInfo CellStyle(const TCssTag& cell, const TCssTag& row, const TCssTag& table);

// Gives every visible border this width.
void ReplaceBorderWidths(TBoxStyleInfo& style, int width);

// Returns true for the markers that are shapes, not text.
constexpr bool IsBullet(ListStyleType type) {
    return type == ListStyleType::Disc || type == ListStyleType::Square || type == ListStyleType::Circle;
}

}
