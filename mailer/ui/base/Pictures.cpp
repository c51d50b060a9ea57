#include "ui/base/Pictures.h"

#include <QBuffer>
#include <QImageReader>

#include "core/Log.h"
#include "core/Texts.h"
#include "ui/base/TextNames.h"

namespace mailer {

Result<QImage> DecodePicture(const QByteArray& bytes, QSize fitInto) {
    QBuffer buffer;
    buffer.setData(bytes);
    buffer.open(QIODevice::ReadOnly);
    QImageReader reader(&buffer);
    reader.setDecideFormatFromContent(true);
    reader.setAutoTransform(true);
    const QSize size = reader.size();
    if (qint64(size.width()) * size.height() > kMaxPicturePixels)
        return Error(ErrorKind::Invalid, GetLng(NamedText::PictureTooLarge));
    const bool isTurned = reader.transformation() & QImageIOHandler::TransformationRotate90;
    if (isTurned) fitInto.transpose();
    if (size.isValid() && fitInto.isValid() &&
        (size.width() > fitInto.width() || size.height() > fitInto.height()))
        reader.setScaledSize(size.scaled(fitInto, Qt::KeepAspectRatio).expandedTo({1, 1}));
    // This limit, in megabytes, catches pictures whose header does not state their size.
    QImageReader::setAllocationLimit(static_cast<int>(kMaxPicturePixels * 4 / 1'000'000));
    QImage picture = reader.read();
    if (!picture.isNull()) return picture;
    const std::string reason = reader.errorString().toStdString();
    LogError("Pictures", reason);
    return Error(ErrorKind::Damaged, GetLng(NamedText::PictureUnreadable), reason);
}

}
