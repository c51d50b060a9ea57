/*
 * Decodes pictures with a bound on their size. The header is asked first: it decides whether the
 * picture is refused and how far it is reduced. The reader then scales while it decodes, except
 * for pictures with a palette, which are read whole and passed to Reduce.
 */
#include "ui/base/Pictures.h"

#include <QBuffer>
#include <QImageReader>

#include "core/Log.h"
#include "core/Texts.h"
#include "ui/base/TextNames.h"

namespace mailer {

namespace {

// The readers make black and white patterns out of pictures with two colours when they reduce them.
bool HasPalette(const QImageReader& reader) {
    const QImage::Format format = reader.imageFormat();
    return format == QImage::Format_Mono || format == QImage::Format_MonoLSB ||
           format == QImage::Format_Indexed8;
}

QImage Reduce(QImage picture, QSize size) {
    // With full colours, a large picture takes 32 times its memory.
    constexpr qint64 kMaxConverted = 25'000'000;
    // The fast step stops at four times the final size, so that the smooth one still has pixels to
    // average.
    if (qint64(picture.width()) * picture.height() > kMaxConverted)
        picture = picture.scaled(size * 4, Qt::KeepAspectRatio, Qt::FastTransformation);
    picture.convertTo(picture.hasAlphaChannel() ? QImage::Format_ARGB32_Premultiplied : QImage::Format_RGB32);
    return picture.scaled(size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
}

}

Result<QImage> DecodePicture(const QByteArray& bytes, QSize fitInto) {
    QBuffer buffer;
    buffer.setData(bytes);
    buffer.open(QIODevice::ReadOnly);
    QImageReader reader(&buffer);
    reader.setDecideFormatFromContent(true);
    reader.setAutoTransform(true);
    const QSize size = reader.size();
    // A header without a size gives -1 by -1, whose product of 1 passes here.
    if (qint64(size.width()) * size.height() > kMaxPicturePixels)
        return Error(ErrorKind::Invalid, GetLng(NamedText::PictureTooLarge));
    const bool isTurned = reader.transformation() & QImageIOHandler::TransformationRotate90;
    // The reader scales before it turns, so the box is turned instead: a 4000 x 3000 picture meant
    // for 300 x 400 is fitted into 400 x 300.
    if (isTurned) fitInto.transpose();
    QSize reduced;
    if (size.isValid() && fitInto.isValid() &&
        (size.width() > fitInto.width() || size.height() > fitInto.height()))
        reduced = size.scaled(fitInto, Qt::KeepAspectRatio).expandedTo({1, 1});
    const bool isReducedLater = reduced.isValid() && HasPalette(reader);
    if (!isReducedLater) reader.setScaledSize(reduced);
    // This limit, in megabytes, catches pictures whose header does not state their size.
    QImageReader::setAllocationLimit(static_cast<int>(kMaxPicturePixels * 4 / 1'000'000));
    QImage picture = reader.read();
    // The picture has been turned by now, so its target size must be turned, too.
    if (!picture.isNull() && isReducedLater)
        return Reduce(std::move(picture), isTurned ? reduced.transposed() : reduced);
    if (!picture.isNull()) return picture;
    const std::string reason = reader.errorString().toStdString();
    LogError("Pictures", reason);
    return Error(ErrorKind::Damaged, GetLng(NamedText::PictureUnreadable), reason);
}

}
