#pragma once

#include <QByteArray>
#include <QImage>

#include "core/base/Result.h"

namespace mailer {
class InputStream;
}

namespace mailer::viewer {

struct MailPicture {
    QImage pixels;          // the first frame, as 32-bit pixels with premultiplied alpha
    QByteArray animation;   // the file, if it has more frames
    bool isPainted = false; // The file holds drawing commands and no pixels.
};

// Decodes a BMP, ICO, PNG, JPEG, GIF, WMF or EMF picture of at most 50 million pixels. Formats that can refer
// to other files, such as SVG, are refused. Any thread.
Result<MailPicture> DecodeMailPicture(const QByteArray& bytes);
Result<MailPicture> DecodeMailPicture(InputStream& input);

}
