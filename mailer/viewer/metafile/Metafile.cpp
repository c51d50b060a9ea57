/*
 * Takes bytes as EMF if their header yields a size, and as WMF otherwise, for measuring and
 * drawing alike.
 */
#include "viewer/metafile/Metafile.h"

#include <algorithm>
#include <cmath>

#include "viewer/metafile/Device.h"

namespace mailer::viewer::metafile {

std::optional<Size> SizeOfInches(double width, double height) {
    constexpr double kPixelsPerInch = 96;
    const double largest = std::max(width, height) * kPixelsPerInch;
    if (!std::isfinite(largest) || width <= 0 || height <= 0) return std::nullopt;
    // One factor for both sides keeps their proportions: 50 by 25 inches would need 4800 pixels,
    // so the scale drops from 96 to 40 and gives 2000 by 1000.
    const double scale = kPixelsPerInch * std::min(1.0, Size::kMax / largest);
    const auto side = [&](double inches) {
        return std::max(1, static_cast<int>(std::lround(inches * scale)));
    };
    return Size{side(width), side(height)};
}

std::optional<Size> GetSize(std::string_view bytes) {
    const std::optional<Size> size = GetEmfSize(bytes);
    return size ? size : GetWmfSize(bytes);
}

bool Draw(std::string_view bytes, const Size& size, Canvas& canvas) {
    return GetEmfSize(bytes) ? DrawEmf(bytes, size, canvas) : DrawWmf(bytes, size, canvas);
}

}
