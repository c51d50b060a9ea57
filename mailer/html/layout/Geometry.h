#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

// Lengths in the layout are pixels at 96 dpi. Zoom and printer resolution are applied when painting.
namespace mailer::html {

// Every stored position and size is cut to these limits, so a sum of a few of them fits an int.
inline constexpr int kMaxWidth = 1 << 20;
inline constexpr int kMaxHeight = 1 << 27;

constexpr int LimitWidth(std::int64_t value) {
    return static_cast<int>(std::clamp<std::int64_t>(value, 0, kMaxWidth));
}
constexpr int LimitHeight(std::int64_t value) {
    return static_cast<int>(std::clamp<std::int64_t>(value, 0, kMaxHeight));
}
inline int CeilWidth(double value) { return LimitWidth(std::llround(std::ceil(value))); }

struct Point {
    int x = 0, y = 0;
    bool operator==(const Point&) const = default;
};

struct Size {
    int width = 0, height = 0;
    bool operator==(const Size&) const = default;
};

struct Rect {
    int x = 0, y = 0, width = 0, height = 0;

    // Right and Bottom are just outside the rectangle.
    int Right() const { return x + width; }
    int Bottom() const { return y + height; }
    bool Contains(Point point) const {
        return point.x >= x && point.x < Right() && point.y >= y && point.y < Bottom();
    }
    bool operator==(const Rect&) const = default;
};

// The text positions from `start` up to, but not including, `end`. A position counts UTF-16 units from the
// start of the document and does not depend on the layout.
struct TextRange {
    int start = 0, end = 0;

    int Length() const { return end - start; }
    bool IsEmpty() const { return end <= start; }
    bool Overlaps(TextRange other) const { return start < other.end && other.start < end; }
    TextRange Intersect(TextRange other) const {
        const int first = std::max(start, other.start);
        return {first, std::max(first, std::min(end, other.end))};
    }
    bool operator==(const TextRange&) const = default;
};

}
