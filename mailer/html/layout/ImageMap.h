#pragma once

#include <string_view>
#include <vector>

#include "html/layout/Geometry.h"

namespace mailer::html {

// One AREA of an image map: a rectangle if it has two corners, otherwise a polygon.
class TImgArea {
public:
    TImgArea(std::string_view itsHref, std::string_view coords, std::string_view itsAlt);

    // The point is relative to the picture. The edges of a rectangle are inside it.
    bool Contains(Point point) const;

    std::string_view href, alt; // Owned by the StyledDocument.

private:
    std::vector<Point> points_;
};

}
