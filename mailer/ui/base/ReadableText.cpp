/*
 * Keeps an invalid colour and one that differs enough in brightness from the background; otherwise
 * only the lightness moves.
 */
#include "ui/base/ReadableText.h"

#include <algorithm>
#include <cstdlib>

namespace mailer {

QColor ReadableTextColor(const QColor& color, const QPalette& palette) {
    constexpr int kMinDifference = 80; // of the brightness, from 0 to 255
    constexpr float kOnDark = 0.7F, kOnLight = 0.4F;
    const int background = qGray(palette.color(QPalette::Base).rgb());
    if (!color.isValid() || std::abs(qGray(color.rgb()) - background) >= kMinDifference) return color;
    const float lightness =
        background < 128 ? std::max(color.lightnessF(), kOnDark) : std::min(color.lightnessF(), kOnLight);
    // Qt gives a grey the hue -1; without saturation, 0 yields the same grey.
    return QColor::fromHslF(std::max(0.0F, color.hslHueF()), color.hslSaturationF(), lightness);
}

}
