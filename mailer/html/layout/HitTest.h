#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "html/layout/FormatDocument.h"

// Mapping between points, text positions, lines and objects of a laid-out document. Points are in document
// coordinates.
namespace mailer::html {

struct Hit {
    const TFormatBox* box = nullptr; // The innermost box. Null outside the body.
    const TFormatInline* item = nullptr;
    Rect bounds; // Of the item's run, or else of the box.
};
Hit HitTest(const FormatDocument& document, Point point);

// The target and description of a link or of an image map's area.
struct LinkTarget {
    std::string_view href, title;
    TextRange range;
};
std::optional<LinkTarget> LinkAt(const FormatDocument& document, const Hit& hit, Point point);

// Returns the index in `document.lines` of the line with that position, or -1 if there are no lines.
int LineIndexOf(const FormatDocument& document, int position);
// Returns the last caret position on the line, which is before its break or its trailing space.
int LineEndPosition(const FormatDocument& document, const TFormatLine& line);
// Returns the caret position on the line that is nearest to `x`.
int PositionInLine(const FormatDocument& document, const TFormatLine& line, int x);
// Returns the line under the point, or the best one near it; null if there are no lines.
const TFormatLine* LineNear(const FormatDocument& document, Point point);
// Returns the nearest line above or below `line` in the column of `x`, or null.
const TFormatLine* AdjacentLine(const FormatDocument& document, const TFormatLine& line, int x, bool isBelow);

// Returns the caret position nearest to the point.
int PointToCharPos(const FormatDocument& document, Point point);
// Returns the place of the caret in front of a position, with width 0.
Rect CaretRect(const FormatDocument& document, int position);
// Returns the bounds of every run that overlaps the range.
std::vector<Rect> RunRects(const FormatDocument& document, TextRange range);

}
