#include "html/pictures/FrameSource.h"

#include "ui/base/Pictures.h"

namespace mailer::html {

namespace {

using namespace std::chrono_literals;

// Browsers slow down frames that ask for less, and pictures rely on that.
constexpr auto kShortestDelay = 20ms;
constexpr auto kUsualDelay = 100ms;

QImage ForPainting(QImage image, QSize limit) {
    if (image.width() > limit.width() || image.height() > limit.height())
        image = image.scaled(limit, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
    const auto format = image.hasAlphaChannel() ? QImage::Format_ARGB32_Premultiplied : QImage::Format_RGB32;
    return std::move(image).convertToFormat(format);
}

}

FrameSource::Frame FrameSource::Next(QSize limit) {
    if (!isAnimation_) return {ForPainting(DecodePicture(bytes_, limit).ValueOr({}), limit)};
    if (!hasEnded_) {
        if (framesLeft_ <= 0) Rewind();
        const QImage next = reader_->read();
        if (!next.isNull()) frame_ = next;
        const int repeats = reader_->loopCount();
        const bool isLastRound = reader_->imageCount() <= 1 || (repeats >= 0 && rounds_ > repeats);
        hasEnded_ = next.isNull() || (--framesLeft_ <= 0 && isLastRound);
    }
    Frame frame{ForPainting(frame_, limit)};
    if (hasEnded_) {
        reader_.reset();
    } else {
        const std::chrono::milliseconds delay(reader_->nextImageDelay());
        frame.delay = delay < kShortestDelay ? kUsualDelay : delay;
    }
    return frame;
}

void FrameSource::Rewind() {
    reader_.reset();
    buffer_.emplace();
    buffer_->moveToThread(nullptr); // It gets no events, and any thread may destroy it.
    buffer_->setData(bytes_);
    buffer_->open(QIODevice::ReadOnly);
    reader_.emplace(&*buffer_, "gif");
    framesLeft_ = reader_->imageCount();
    ++rounds_;
}

}
