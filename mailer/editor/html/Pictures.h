#pragma once

#include <QByteArray>
#include <QImage>
#include <QSize>
#include <filesystem>
#include <optional>
#include <string>

#include "message/content/Attachment.h"

namespace mailer::editor {

// A picture of a rich text, as it will be sent.
struct Picture {
    // Larger pictures are never decoded.
    static constexpr qint64 kMaxPixels = 50'000'000;

    QByteArray bytes; // Empty for a picture on the web, and for a file that could not be read.
    std::string contentType = {}, fileName = {};
    QSize size = {};
    // The file that the user chose, or the file or address that the user's own template names.
    std::string source = {};
    BodyRef part = {}; // the part of a message that it was read from
    // The file is sent as it is, even if the text shows it at another size.
    bool keepsFile = false;

    bool IsRemote() const;
    bool IsMissing() const { return bytes.isEmpty() && !IsRemote(); }
    bool IsTooLarge() const { return qint64(size.width()) * size.height() > kMaxPixels; }
    // Returns a null image if the picture is damaged or too large. A larger one is reduced to `fitInto`.
    QImage Decode(QSize fitInto) const;
};

// These read only the header of the picture. They return nothing unless it is a BMP, GIF, JPEG or PNG.
std::optional<Picture> PictureOfBytes(QByteArray bytes, std::string fileName = {});
std::optional<Picture> PictureOfFile(const std::filesystem::path& file);
std::optional<Picture> PictureOfPart(const TAttach& part);
std::optional<Picture> PictureOfDataAddress(std::string_view address);

// Encodes pixels as JPEG or, to keep their transparency, as PNG. The result has no file name.
std::optional<Picture> PictureOfImage(const QImage& image, int quality = 100);
// A copied photo takes several times the space of its file, because most programs copy every picture as PNG.
// Returns it as a usual JPEG, and other pictures unchanged. Any thread.
Picture CompressPhoto(Picture copy);
// Returns the picture encoded again at another size, or unchanged if that is not possible.
Picture Resized(const Picture& picture, QSize size);

// Returns the size at which a picture is first shown. A photo is many times as wide as the reader's window.
QSize FittingSize(const Picture& picture);

// Returns whether a file's name is that of a file in or below the folder.
bool IsInside(const std::filesystem::path& file, const std::filesystem::path& folder);

// Returns the extension for the picture's type, such as ".jpg".
std::string ExtensionOf(const Picture& picture);

}
