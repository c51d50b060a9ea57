#pragma once

#include <QByteArray>
#include <QImage>
#include <QObject>
#include <QRect>
#include <memory>

#include "core/base/Result.h"

class QPainter;

namespace mailer::html {

class TImageDecoder;

// A picture whose size is known. Its pixels are decoded when it is first drawn, and again if the decoder
// has dropped them meanwhile. Main thread only.
class TImageAbstract : public std::enable_shared_from_this<TImageAbstract> {
public:
    ~TImageAbstract();

    // Returns the natural size. The decoded pixels may be fewer; drawing scales them.
    QSize Size() const;
    // Returns true once decoding has failed. PictureReady is also emitted then.
    bool IsBroken() const;

    // Draws the current frame scaled into `target`. Returns false and draws nothing while there are no
    // pixels; TImageDecoder::PictureReady follows. An animation only runs while it keeps being drawn.
    bool Draw(QPainter& painter, const QRectF& target);
    // Fills `area` with tiles of `tileSize`. `offset` is the point of a tile that lands on its top left.
    bool DrawTiledImage(QPainter& painter, const QRectF& area, QSizeF tileSize, QPointF offset = {});

private:
    friend class TImageDecoder;
    struct State;
    TImageAbstract();
    // Returns the pixels at hand, and asks for new ones if `drawnSize` needs more or a frame is due.
    QImage PrepareFrame(const QPainter& painter, QSizeF drawnSize);
    std::unique_ptr<State> state_;
};

// Decodes BMP, PNG, GIF and JPEG pictures from outside on another thread, keeps their pixels within a
// budget, and drives all their animations with one timer. Pictures may outlive it; they draw nothing then.
class TImageDecoder : public QObject {
    Q_OBJECT

public:
    // Larger pictures are refused. GIFs and pictures with deep colour count twice.
    static constexpr qint64 kMaxSourcePixels = 50'000'000;
    // Pictures are kept at the resolution at which they are drawn, but with no more pixels than this.
    static constexpr qint64 kMaxKeptPixels = 4'000'000;
    // Above this total, the pictures that were not drawn for the longest time lose their pixels.
    static constexpr qint64 kPixelBudget = 32'000'000;

    // A synchronous decoder decodes inside Draw and never animates: for printing.
    explicit TImageDecoder(bool isSynchronous = false, QObject* parent = nullptr);
    ~TImageDecoder() override;

    // Reads only the header. Fails for an unknown format or a picture above kMaxSourcePixels.
    Result<std::shared_ptr<TImageAbstract>> DecodeStream(const QByteArray& bytes);

signals:
    // The picture has new pixels, or turned out to be broken: repaint it.
    void PictureReady(const mailer::html::TImageAbstract* picture);

private:
    friend class TImageAbstract;
    struct State;
    std::shared_ptr<State> state_;
};

}
