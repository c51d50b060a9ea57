#pragma once

#include <QByteArray>
#include <QImage>
#include <QSize>

#include "core/base/Result.h"

namespace mailer {

// More pixels than any mailed photo has. A picture that claims to be larger is not decoded.
inline constexpr qint64 kMaxPicturePixels = 200'000'000;

// Decodes a picture from outside (JPEG, PNG, GIF, SVG and whatever else Qt reads), turned the way it was
// taken. One that is larger than `fitInto` is decoded at a smaller size, which costs a photo little time and
// memory.
Result<QImage> DecodePicture(const QByteArray& bytes, QSize fitInto = {});

}
