#pragma once

#include <vector>

#include "html/css/Values.h"
#include "html/layout/Geometry.h"

namespace mailer::html {

// The floats of a body, cell, floated box or inline box, in that box's coordinates.
class FloatContext {
public:
    // Returns the first place at or below `area.y`, between the area's left and right edges, where content
    // of size `wanted` is clear of all floats. The result's width is the free width there.
    Rect FindSlot(Rect area, Size wanted) const;

    // Finds the place for a new float, reserves it and returns it.
    Rect AddFloat(Rect area, Size size, Float side);

private:
    // Beyond this number, everything continues below the existing floats. That keeps the search short.
    static constexpr std::size_t kMaxFloats = 64;

    struct Placed {
        Rect rect;
        Float side;
    };
    std::vector<Placed> floats_;
    int firstFreeY_ = 0;
};

}
