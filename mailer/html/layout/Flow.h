#pragma once

#include "html/layout/FloatContext.h"
#include "html/layout/FormatObjects.h"

namespace mailer::html {

// The state of one box while its children are placed. Coordinates are relative to the box.
struct Flow {
    TFormatBox& box;
    FloatContext& floats;
    Point offset; // The position of the box in its float context.
    int left = 0, width = 0;
    int percentHeightBase = 0;

    int y = 0;             // Where the next line or box starts.
    int pendingMargin = 0; // The bottom margin of the last box, which `y` does not include yet.
    int floatBottom = 0;
    int right = 0; // The right edge of the widest content so far.

    // Returns the y for content with this top margin. Adjacent margins collapse to the larger one.
    int TopFor(int margin) const { return LimitHeight(y + std::max(margin, pendingMargin)); }

    Rect FindSlot(int top, Size wanted) const { return FromContext(floats.FindSlot(AreaAt(top), wanted)); }
    Rect AddFloat(Size size, Float side) {
        const Rect rect = FromContext(floats.AddFloat(AreaAt(TopFor(0)), size, side));
        floatBottom = std::max(floatBottom, LimitHeight(rect.Bottom()));
        right = std::max(right, LimitWidth(rect.Right()));
        return rect;
    }
    // Continues below `rect`.
    void Advance(const Rect& rect, int bottomMargin) {
        y = std::max(y, LimitHeight(rect.Bottom()));
        pendingMargin = bottomMargin;
        right = std::max(right, LimitWidth(rect.Right()));
    }

private:
    Rect AreaAt(int top) const { return {offset.x + left, offset.y + top, width, 0}; }
    Rect FromContext(Rect rect) const {
        return {LimitWidth(rect.x - offset.x), LimitHeight(rect.y - offset.y), rect.width, rect.height};
    }
};

}
