#include "html/layout/ImageMap.h"

#include <charconv>
#include <optional>

#include "core/Ascii.h"

namespace mailer::html {
namespace {

constexpr std::size_t kMaxPoints = 21;
constexpr int kMaxCoordinate = 4000;

std::optional<int> TakeCoordinate(std::string_view& coords) {
    const std::string_view text = Trim(CutToken(coords, ','));
    int value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
    return std::clamp(value, 0, kMaxCoordinate);
}

}

TImgArea::TImgArea(std::string_view itsHref, std::string_view coords, std::string_view itsAlt)
    : href(itsHref), alt(itsAlt) {
    while (points_.size() < kMaxPoints) {
        const auto x = TakeCoordinate(coords);
        const auto y = TakeCoordinate(coords);
        if (!x || !y) break;
        points_.push_back({*x, *y});
    }
    const auto& p = points_;
    if (p.size() == 4 && p[0].y == p[1].y && p[1].x == p[2].x && p[2].y == p[3].y && p[3].x == p[0].x) {
        points_ = {p[0], p[2]};
    }
}

bool TImgArea::Contains(Point point) const {
    if (points_.size() == 2) {
        const auto [left, right] = std::minmax(points_[0].x, points_[1].x);
        const auto [top, bottom] = std::minmax(points_[0].y, points_[1].y);
        return left <= point.x && point.x <= right && top <= point.y && point.y <= bottom;
    }
    // The point is inside if a ray to its right crosses the outline an odd number of times.
    bool isInside = false;
    for (std::size_t i = 0; i < points_.size(); ++i) {
        const Point a = points_[i], b = points_[(i + 1) % points_.size()];
        if ((a.y > point.y) == (b.y > point.y)) continue;
        if (point.x < a.x + static_cast<double>(b.x - a.x) * (point.y - a.y) / (b.y - a.y))
            isInside = !isInside;
    }
    return isInside;
}

}
