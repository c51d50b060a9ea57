#include "editor/html/Pictures.h"

#include <QBuffer>
#include <QImageReader>
#include <QPixmap>

#include "core/Ascii.h"
#include "core/base/Streams.h"
#include "message/text/Url.h"
#include "ui/base/Pictures.h"

namespace mailer::editor {

namespace {

constexpr std::uint64_t kMaxBytes = 64 * 1024 * 1024;
constexpr qint64 kMaxResizedPixels = 16'000'000;

constexpr struct {
    const char* signature;
    const char* format;
} kFormats[] = {{"\x89PNG", "png"}, {"\xFF\xD8", "jpeg"}, {"GIF8", "gif"}, {"BM", "bmp"}};

}

bool Picture::IsRemote() const {
    return StartsWithNoCase(source, "http://") || StartsWithNoCase(source, "https://");
}

QImage Picture::Decode(QSize fitInto) const {
    return bytes.isEmpty() || IsTooLarge() ? QImage() : DecodePicture(bytes, fitInto).ValueOr({});
}

std::optional<Picture> PictureOfBytes(QByteArray bytes, std::string fileName) {
    for (const auto& [signature, format] : kFormats) {
        if (!bytes.startsWith(signature)) continue;
        QBuffer input(&bytes);
        QImageReader reader(&input, format);
        QSize size = reader.size();
        if (size.isEmpty()) break;
        if (reader.transformation() & QImageIOHandler::TransformationRotate90) size.transpose();
        return Picture{bytes, std::string("image/") + format, std::move(fileName), size};
    }
    return std::nullopt;
}

std::optional<Picture> PictureOfPart(const TAttach& part) {
    std::string bytes;
    StringOutput output(bytes);
    if (part.GetSize().bytes > kMaxBytes || !part.WriteTo(output)) return std::nullopt;
    std::optional<Picture> picture = PictureOfBytes(QByteArray::fromStdString(bytes), part.fileName);
    if (picture) picture->part = part.body;
    return picture;
}

std::optional<Picture> PictureOfFile(const std::filesystem::path& file) {
    std::error_code error;
    if (!std::filesystem::is_regular_file(file, error)) return std::nullopt;
    std::optional<Picture> picture = PictureOfPart(*TAttach::FromFile(file));
    if (picture) picture->source = std::filesystem::absolute(file, error);
    return picture;
}

std::optional<Picture> PictureOfDataAddress(std::string_view address) {
    const std::string_view type = CutToken(address, ',');
    if (!StartsWithNoCase(type, "data:image/") || !EndsWithNoCase(type, ";base64")) return std::nullopt;
    return PictureOfBytes(QByteArray::fromBase64(QByteArray::fromStdString(PercentDecode(address))));
}

std::optional<Picture> PictureOfImage(const QImage& image, int quality) {
    QBuffer output;
    // A pixmap drops an alpha channel in which every pixel is opaque.
    const bool isTransparent = image.hasAlphaChannel() && QPixmap::fromImage(image).hasAlphaChannel();
    if (!(isTransparent ? image.save(&output, "png") : image.save(&output, "jpeg", quality)))
        return std::nullopt;
    return PictureOfBytes(output.data());
}

Picture CompressPhoto(Picture copy) {
    constexpr qsizetype kSmall = 1'000'000;
    constexpr int kPhotoQuality = 90;
    if (copy.bytes.size() < kSmall) return copy;
    // The letters of a screenshot stay sharp, because it takes less space as PNG.
    std::optional<Picture> photo = PictureOfImage(copy.Decode({}), kPhotoQuality);
    return photo && photo->bytes.size() < copy.bytes.size() / 2 ? std::move(*photo) : copy;
}

Picture Resized(const Picture& picture, QSize size) {
    if (size.isEmpty() || size == picture.size || qint64(size.width()) * size.height() > kMaxResizedPixels)
        return picture;
    const QImage image = picture.Decode(size.expandedTo(size.transposed()) * 2);
    if (image.isNull()) return picture;
    return PictureOfImage(image.scaled(size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation))
        .value_or(picture);
}

QSize FittingSize(const Picture& picture) {
    constexpr int kLargestWidth = 800;
    const QSize size = picture.size;
    return size.width() <= kLargestWidth
               ? size
               : size.scaled(kLargestWidth, size.height(), Qt::KeepAspectRatio).expandedTo({1, 1});
}

bool IsInside(const std::filesystem::path& file, const std::filesystem::path& folder) {
    const std::filesystem::path relative = file.lexically_normal().lexically_relative(folder);
    return !relative.empty() && *relative.begin() != "..";
}

std::string ExtensionOf(const Picture& picture) {
    return picture.contentType == "image/jpeg"
               ? ".jpg"
               : '.' + picture.contentType.substr(picture.contentType.find('/') + 1);
}

}
