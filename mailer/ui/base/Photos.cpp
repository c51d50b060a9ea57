/*
 * Fits pictures into a box without distorting them and encodes them as JPEG. A contact photo takes
 * the whole path: FitRect finds its place, the scaled picture is painted there on silver, and the
 * result is encoded.
 */
#include "ui/base/Photos.h"

#include <QBuffer>
#include <QImageWriter>
#include <QPainter>

#include "core/Texts.h"
#include "ui/base/TextNames.h"

namespace mailer {

namespace {

constexpr int kQuality = 100;
constexpr QRgb kSilver = qRgb(192, 192, 192);

QImage OnBackground(const QImage& picture, QSize size, QPoint position, QColor background) {
    QImage result(size, QImage::Format_RGB32);
    result.fill(background);
    QPainter(&result).drawImage(QRect(position, picture.size()), picture);
    return result;
}

Error NotEncoded(const QString& detail = {}) {
    return Error(ErrorKind::Invalid, GetLng(NamedText::PictureNotEncoded), detail.toStdString());
}

}

QRect FitRect(QSize source, QSize box) {
    if (source.isEmpty()) return {{0, 0}, box};
    // Whole-number scaling can round a thin side to nothing: 1000 x 1 in a box of 120 x 144 gives
    // 120 x 0, which is raised to 120 x 1.
    const QSize size = source.scaled(box, Qt::KeepAspectRatio).expandedTo({1, 1});
    return {{(box.width() - size.width()) / 2, (box.height() - size.height()) / 2}, size};
}

Result<std::string> EncodeBitmapToJpeg(const QImage& picture) {
    QBuffer buffer;
    QImageWriter writer(&buffer, "jpeg");
    writer.setQuality(kQuality);
    // JPEG has no transparency, so the picture is painted on white before it is written.
    if (!writer.write(picture.hasAlphaChannel() ? OnBackground(picture, picture.size(), {}, Qt::white)
                                                : picture))
        return NotEncoded(writer.errorString());
    return buffer.data().toStdString();
}

Result<std::string> MakeContactPhoto(const QImage& picture) {
    if (picture.isNull()) return NotEncoded();
    const QRect place = FitRect(picture.size(), kPhotoBox);
    const QImage scaled = picture.scaled(place.size(), Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
    return EncodeBitmapToJpeg(OnBackground(scaled, kPhotoBox, place.topLeft(), QColor(kSilver)));
}

}
