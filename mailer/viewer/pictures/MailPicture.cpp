#include "viewer/pictures/MailPicture.h"

#include <QBuffer>
#include <QImageReader>
#include <algorithm>
#include <string_view>

#include "core/Texts.h"
#include "core/base/Streams.h"
#include "ui/base/Pictures.h"
#include "viewer/pictures/MetafileCanvas.h"
#include "viewer/pictures/TextNames.h"

namespace mailer::viewer {
namespace {

using namespace std::string_view_literals;

constexpr qint64 kMaxPixels = 50'000'000;
constexpr qint64 kMaxAnimatedPixels = 4'000'000; // Later frames are decoded on the main thread.
constexpr std::uint64_t kMaxFileSize = 160 * 1024 * 1024;
constexpr std::string_view kSignatures[] = {"\x89PNG", "\xFF\xD8\xFF", "GIF8", "BM", "\0\0\1\0"sv};

}

Result<MailPicture> DecodeMailPicture(const QByteArray& bytes) {
    const std::string_view start(bytes.constData(), bytes.size());
    if (std::optional<QImage> painted = PaintMetafile(start))
        return MailPicture{std::move(*painted), {}, true};
    QBuffer buffer;
    buffer.setData(bytes);
    QImageReader reader(&buffer);
    if (std::ranges::none_of(kSignatures, [&](std::string_view known) { return start.starts_with(known); }) ||
        reader.format().startsWith("svg"))
        return Error(ErrorKind::Invalid, GetLng(NamedText::ViewerPictureFormat));
    const qint64 pixels = qint64(reader.size().width()) * reader.size().height();
    if (pixels > kMaxPixels) return Error(ErrorKind::Invalid, GetLng(NamedText::ViewerPictureTooLarge));

    Result<QImage> image = DecodePicture(bytes);
    if (!image) return image.error();
    image->convertTo(image->hasAlphaChannel() ? QImage::Format_ARGB32_Premultiplied : QImage::Format_RGB32);
    const bool moves = start.starts_with("GIF8") && pixels <= kMaxAnimatedPixels && reader.imageCount() > 1;
    return MailPicture{std::move(*image), moves ? bytes : QByteArray()};
}

Result<MailPicture> DecodeMailPicture(InputStream& input) {
    const Result<std::string> bytes = ReadAll(input, kMaxFileSize);
    if (!bytes) return bytes.error();
    return DecodeMailPicture(QByteArray::fromStdString(*bytes));
}

}
