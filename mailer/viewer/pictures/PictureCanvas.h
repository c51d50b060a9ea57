#pragma once

#include <QAbstractScrollArea>
#include <QTimer>
#include <memory>
#include <optional>

#include "core/platform/Thread.h"
#include "viewer/pictures/MailPicture.h"
#include "viewer/pictures/Resample.h"

class QMovie;

namespace mailer::viewer {

// Shows one picture, centred, and lets the user scroll and drag it. While it moves it is scaled roughly; the
// filter is applied on another thread once it rests.
class PictureCanvas final : public QAbstractScrollArea {
public:
    enum class Fit {
        None,   // the scale of SetScale
        Shrink, // like Image, but small pictures are not enlarged
        Image,
        Width,
        Height,
    };

    explicit PictureCanvas(QWidget* parent = nullptr);
    ~PictureCanvas() override;

    void SetPicture(MailPicture picture);
    // Shows an icon and a literal text in place of a picture.
    void SetNotice(const QIcon& icon, const QString& text);
    // Returns the current frame; null without a picture.
    const QImage& Pixels() const { return pixels_; }
    void Rotate(bool clockwise);

    void SetFit(Fit fit);
    // Keeps the part of the picture under the pointer in its place, or else the part in the middle.
    void SetScale(double scale);
    double Scale() const;
    // Returns where the whole picture is, in the viewport.
    QRect PictureRect() const;
    void SetFilter(StretchFilter filter);
    // An invalid colour follows the theme.
    void SetBackground(const QColor& color);

protected:
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent*) override { Arrange(); }
    void scrollContentsBy(int, int) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;

private:
    void Arrange();
    void Invalidate();
    void Refine();

    QImage pixels_;
    QImage refined_; // the visible part with the filter applied, or null
    std::unique_ptr<QMovie> movie_;
    QIcon noticeIcon_;
    QString notice_;
    Fit fit_ = Fit::Shrink;
    double scale_ = 1;
    // What the last zoom kept in its place. A picture that is narrower than the view is centred, which moves
    // the spot away from the pointer until later steps can bring it back.
    struct Zoomed {
        QPoint point; // in the viewport
        QPointF spot; // in the picture
    };
    std::optional<Zoomed> zoomed_;
    StretchFilter filter_ = StretchFilter::Lanczos;
    QColor background_;
    std::optional<QPoint> dragPoint_;
    int revision_ = 0;
    QTimer refineTimer_;
    platform::Thread refiner_;
};

}
