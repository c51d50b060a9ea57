/*
 * Records placed floats and finds room beside or below them. AddFloat places a float with the same
 * FindSlot search that serves other content, then records it for later searches.
 */
#include "html/layout/FloatContext.h"

#include <climits>

namespace mailer::html {

Rect FloatContext::FindSlot(Rect area, Size wanted) const {
    // Content without height still needs one pixel row, or it could miss a float that starts at
    // `y`.
    const int height = std::max(wanted.height, 1);
    for (int y = std::max(area.y, firstFreeY_);;) {
        int left = area.x, right = area.Right(), nextY = INT_MAX;
        for (const auto& [rect, side] : floats_) {
            if (rect.y >= y + height || rect.Bottom() <= y) continue;
            if (side == Float::Left) {
                left = std::max(left, rect.Right());
            } else {
                right = std::min(right, rect.x);
            }
            nextY = std::min(nextY, rect.Bottom());
        }
        // Accepting the full width lets overwide content be placed and ends the loop once no float
        // is in the way.
        if (right - left >= wanted.width || right - left == area.width) {
            return {left, LimitHeight(y), right - left, height};
        }
        y = nextY;
    }
}

Rect FloatContext::AddFloat(Rect area, Size size, Float side) {
    // No later content starts above the area, so the floats that end there are of no more use.
    std::erase_if(floats_, [&](const Placed& placed) { return placed.rect.Bottom() <= area.y; });
    if (floats_.size() >= kMaxFloats) {
        for (const Placed& placed : floats_) firstFreeY_ = std::max(firstFreeY_, placed.rect.Bottom());
        floats_.clear();
    }
    // A float does not start above the one placed before it.
    if (!floats_.empty()) area.y = std::max(area.y, floats_.back().rect.y);

    const Rect slot = FindSlot(area, size);
    // An overwide right float sticks out on the right: 150 pixels in a slot from 0 to 100 start at
    // 0, not at -50.
    const int x = side == Float::Left ? slot.x : std::max(slot.x, slot.Right() - size.width);
    const Rect rect{x, slot.y, size.width, size.height};
    floats_.push_back({rect, side});
    return rect;
}

}
