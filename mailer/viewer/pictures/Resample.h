#pragma once

#include <QImage>
#include <stop_token>

namespace mailer::viewer {

// The numbers are stored.
enum class StretchFilter { Nearest, Linear, Spline, Lanczos, Mitchell };

// Returns the rectangle `part` of the picture as it looks when scaled by `scale`. The picture must have
// 32-bit pixels. Returns a null image after a stop.
QImage Resample(const QImage& picture, double scale, QRect part, StretchFilter filter,
                std::stop_token stop = {});

}
