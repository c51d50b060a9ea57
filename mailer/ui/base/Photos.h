#pragma once

#include <QImage>
#include <QRect>
#include <QSize>
#include <string>

#include "core/base/Result.h"

namespace mailer {

// The size of every stored contact photo.
inline constexpr QSize kPhotoBox{120, 144};

// Returns the largest rectangle with the source's proportions that fits into the box, centred. An empty
// source gets the whole box.
QRect FitRect(QSize source, QSize box);

// Returns the picture as a baseline JPEG of the highest quality. Transparent parts become white.
Result<std::string> EncodeBitmapToJpeg(const QImage& picture);

// Returns a contact photo: the picture scaled into kPhotoBox on a silver background, as JPEG.
Result<std::string> MakeContactPhoto(const QImage& picture);

}
