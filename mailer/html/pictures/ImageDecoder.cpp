#include "html/pictures/ImageDecoder.h"

#include <QCoreApplication>
#include <QPainter>
#include <QPointer>
#include <QThreadPool>
#include <QTimer>
#include <algorithm>
#include <climits>
#include <cstdlib>
#include <vector>

#include "core/Texts.h"
#include "html/pictures/FrameSource.h"
#include "html/pictures/TextNames.h"

namespace mailer::html {

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// An animation keeps its current frame, its canvas and a backup of the canvas at full size.
constexpr qint64 kAnimationCopies = 3;
constexpr qint64 kMinKeptPixels = 1'024;

qint64 PixelsOf(QSize size) { return qint64(size.width()) * size.height(); }

// All decoders share one thread, so only one picture at a time is in memory at its full size.
QThreadPool& DecodingThread() {
    static QPointer<QThreadPool> pool;
    if (!pool) {
        pool = new QThreadPool(QCoreApplication::instance());
        pool->setMaxThreadCount(1);
    }
    return *pool;
}

// Other formats are not offered to Qt, whose SVG reader would open local files.
QByteArray FormatOf(const QByteArray& bytes) {
    if (bytes.startsWith("BM")) return "bmp";
    if (bytes.startsWith("\x89PN")) return "png";
    if (bytes.startsWith("GIF")) return "gif";
    return bytes.startsWith("\xFF\xD8") ? "jpeg" : "";
}

}

struct TImageAbstract::State {
    std::weak_ptr<TImageDecoder::State> decoder;
    QByteArray bytes;
    QSize size;
    bool isAnimation = false;
    qint64 maxPixels = TImageDecoder::kMaxKeptPixels;

    std::shared_ptr<FrameSource> source;
    QImage frame;
    QSize decodedLimit; // The size that `frame` was asked to fit into.
    bool isDecoding = false, isBroken = false;
    std::optional<Clock::time_point> nextFrameTime;
    bool isFrameDue = false;
    Clock::time_point lastDrawn;

    qint64 KeptPixels() const {
        if (frame.isNull()) return 0;
        return PixelsOf(frame.size()) + (isAnimation ? kAnimationCopies * PixelsOf(size) : 0);
    }

    // Returns the size to decode for a drawing of `wanted` device pixels: the natural size, halved as often
    // as that allows or the limit demands.
    QSize LimitFor(QSizeF wanted) const {
        QSize limit = size;
        while (PixelsOf(limit) > 1 &&
               (PixelsOf(limit) > maxPixels ||
                (limit.width() / 2 >= wanted.width() && limit.height() / 2 >= wanted.height())))
            limit = QSize(limit.width() / 2, limit.height() / 2).expandedTo({1, 1});
        return limit;
    }
};

struct TImageDecoder::State {
    TImageDecoder* owner = nullptr;
    bool isSynchronous = false;
    std::vector<std::weak_ptr<TImageAbstract>> loaded; // The pictures that have pixels.
    QTimer timer;

    std::vector<std::shared_ptr<TImageAbstract>> LoadedPictures() {
        std::vector<std::shared_ptr<TImageAbstract>> pictures;
        for (const auto& weak : loaded)
            if (auto picture = weak.lock(); picture && !picture->state_->frame.isNull())
                pictures.push_back(picture);
        loaded.assign(pictures.begin(), pictures.end());
        return pictures;
    }

    void Decode(TImageAbstract& picture, QSize limit) {
        TImageAbstract::State& state = *picture.state_;
        if (!state.source) state.source = std::make_shared<FrameSource>(state.bytes, state.isAnimation);
        state.decodedLimit = limit;
        state.isFrameDue = false;
        state.nextFrameTime.reset();
        if (isSynchronous) return Accept(picture, state.source->Next(limit));
        state.isDecoding = true;
        QThreadPool& thread = DecodingThread();
        thread.start([&thread, weak = picture.weak_from_this(), source = state.source, limit] {
            if (weak.expired()) return;
            QMetaObject::invokeMethod(&thread, [weak, frame = source->Next(limit)] {
                const auto picture = weak.lock();
                const auto decoder = picture ? picture->state_->decoder.lock() : nullptr;
                if (!decoder) return;
                decoder->Accept(*picture, frame);
                emit decoder->owner->PictureReady(picture.get());
            });
        });
    }

    void Accept(TImageAbstract& picture, const FrameSource::Frame& frame) {
        TImageAbstract::State& state = *picture.state_;
        state.isDecoding = false;
        state.isBroken = frame.pixels.isNull();
        if (state.frame.isNull()) loaded.push_back(picture.weak_from_this());
        state.frame = frame.pixels;
        if (frame.delay) state.nextFrameTime = Clock::now() + *frame.delay;
        KeepBudget(picture);
        Schedule();
    }

    void KeepBudget(const TImageAbstract& newest) {
        auto pictures = LoadedPictures();
        qint64 total = 0;
        for (const auto& picture : pictures) total += picture->state_->KeptPixels();
        if (total <= kPixelBudget) return;
        std::ranges::stable_sort(pictures, {},
                                 [](const auto& picture) { return picture->state_->lastDrawn; });
        for (const auto& picture : pictures) {
            if (total <= kPixelBudget) break;
            if (picture.get() == &newest) continue;
            TImageAbstract::State& state = *picture->state_;
            total -= state.KeptPixels();
            // A picture that is still in view comes back smaller, or the pictures would evict each other
            // forever.
            if (!isSynchronous && Clock::now() - state.lastDrawn < 1s) {
                state.maxPixels = std::max(PixelsOf(state.frame.size()) / 2, kMinKeptPixels);
                state.isAnimation = false;
            }
            state.frame = {};
            state.source.reset();
            state.nextFrameTime.reset();
        }
    }

    void Schedule() {
        std::optional<Clock::time_point> earliest;
        for (const auto& picture : LoadedPictures())
            if (const auto time = picture->state_->nextFrameTime; time && (!earliest || *time < *earliest))
                earliest = time;
        if (earliest)
            timer.start(
                std::max(0ms, std::chrono::ceil<std::chrono::milliseconds>(*earliest - Clock::now())));
        else
            timer.stop();
    }

    // The repaint that follows asks for the next frame, so a picture that is out of view stops.
    void Tick() {
        std::vector<std::shared_ptr<TImageAbstract>> due;
        for (const auto& picture : LoadedPictures()) {
            TImageAbstract::State& state = *picture->state_;
            if (!state.nextFrameTime || *state.nextFrameTime > Clock::now() + 5ms) continue;
            state.nextFrameTime.reset();
            state.isFrameDue = true;
            due.push_back(picture);
        }
        Schedule();
        for (const auto& picture : due) emit owner->PictureReady(picture.get());
    }
};

TImageAbstract::TImageAbstract() : state_(std::make_unique<State>()) {}
TImageAbstract::~TImageAbstract() = default;

QSize TImageAbstract::Size() const { return state_->size; }
bool TImageAbstract::IsBroken() const { return state_->isBroken; }

QImage TImageAbstract::PrepareFrame(const QPainter& painter, QSizeF drawnSize) {
    const auto decoder = state_->decoder.lock();
    if (!decoder || state_->isBroken) return {};
    state_->lastDrawn = Clock::now();
    QSize limit = state_->LimitFor(painter.deviceTransform().mapRect(QRectF({}, drawnSize)).size());
    if (!state_->frame.isNull()) limit = limit.expandedTo(state_->decodedLimit);
    const bool isOutdated = state_->frame.isNull() || limit != state_->decodedLimit || state_->isFrameDue;
    if (isOutdated && !state_->isDecoding) decoder->Decode(*this, limit);
    return state_->frame;
}

bool TImageAbstract::Draw(QPainter& painter, const QRectF& target) {
    const QImage frame = PrepareFrame(painter, target.size());
    if (frame.isNull()) return false;
    painter.save();
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.drawImage(target, frame);
    painter.restore();
    return true;
}

bool TImageAbstract::DrawTiledImage(QPainter& painter, const QRectF& area, QSizeF tileSize, QPointF offset) {
    const QImage frame = tileSize.isEmpty() ? QImage() : PrepareFrame(painter, tileSize);
    if (frame.isNull()) return false;
    QBrush tiles(frame);
    const QPointF origin = area.topLeft() - offset;
    tiles.setTransform(QTransform::fromTranslate(origin.x(), origin.y())
                           .scale(tileSize.width() / frame.width(), tileSize.height() / frame.height()));
    painter.fillRect(area, tiles);
    return true;
}

TImageDecoder::TImageDecoder(bool isSynchronous, QObject* parent)
    : QObject(parent), state_(std::make_shared<State>()) {
    state_->owner = this;
    state_->isSynchronous = isSynchronous;
    state_->timer.setSingleShot(true);
    connect(&state_->timer, &QTimer::timeout, this, [this] { state_->Tick(); });
}

TImageDecoder::~TImageDecoder() = default;

Result<std::shared_ptr<TImageAbstract>> TImageDecoder::DecodeStream(const QByteArray& bytes) {
    const QByteArray format = FormatOf(bytes);
    QBuffer buffer;
    buffer.setData(bytes);
    QImageReader reader(&buffer, format);
    reader.setAutoDetectImageFormat(false);
    QSize size = format.isEmpty() ? QSize() : reader.size();
    // Qt reads a BMP that is stored from top to bottom, but reports its height as negative.
    if (format == "bmp" && size.height() > -INT_MAX) size.setHeight(std::abs(size.height()));
    if (size.isEmpty()) return Error(ErrorKind::Damaged, GetLng(NamedText::PictureFormatUnknown));
    // Deep colour doubles the memory of a picture, and so do the two canvases of a GIF.
    const bool isDouble = format == "gif" || QImage::toPixelFormat(reader.imageFormat()).bitsPerPixel() > 32;
    if (PixelsOf(size) > kMaxSourcePixels / (isDouble ? 2 : 1))
        return Error(ErrorKind::Invalid, GetLng(NamedText::PictureTooLargeToShow));
    if (reader.transformation() & QImageIOHandler::TransformationRotate90) size.transpose();

    std::shared_ptr<TImageAbstract> picture(new TImageAbstract);
    TImageAbstract::State& state = *picture->state_;
    state.decoder = state_;
    state.bytes = bytes;
    state.size = size;
    state.isAnimation = format == "gif" && !state_->isSynchronous && PixelsOf(size) <= kMaxKeptPixels &&
                        reader.imageCount() > 1;
    return picture;
}

}
