#include "viewer/pictures/PictureCanvas.h"

#include <QBuffer>
#include <QMouseEvent>
#include <QMovie>
#include <QPainter>
#include <QScrollBar>
#include <algorithm>
#include <utility>

namespace mailer::viewer {
namespace {

constexpr std::chrono::milliseconds kRest(60);
constexpr int kKeyStep = 10, kNoticeIcon = 64;

}

PictureCanvas::PictureCanvas(QWidget* parent) : QAbstractScrollArea(parent) {
    setFrameShape(NoFrame);
    horizontalScrollBar()->setSingleStep(kKeyStep);
    verticalScrollBar()->setSingleStep(kKeyStep);
    refineTimer_.setSingleShot(true);
    connect(&refineTimer_, &QTimer::timeout, this, &PictureCanvas::Refine);
}

PictureCanvas::~PictureCanvas() = default;

void PictureCanvas::SetPicture(MailPicture picture) {
    movie_.reset();
    notice_.clear();
    zoomed_.reset();
    pixels_ = std::move(picture.pixels);
    if (!picture.animation.isEmpty()) {
        movie_ = std::make_unique<QMovie>();
        auto* file = new QBuffer(movie_.get());
        file->setData(picture.animation);
        movie_->setFormat("gif");
        movie_->setDevice(file);
        connect(movie_.get(), &QMovie::frameChanged, this, [this] {
            pixels_ = movie_->currentImage();
            viewport()->update();
        });
        movie_->start();
    }
    horizontalScrollBar()->setValue(0);
    verticalScrollBar()->setValue(0);
    Arrange();
}

void PictureCanvas::SetNotice(const QIcon& icon, const QString& text) {
    SetPicture({});
    noticeIcon_ = icon;
    notice_ = text;
    setAccessibleDescription(text);
}

void PictureCanvas::Rotate(bool clockwise) {
    if (!pixels_.isNull()) SetPicture({pixels_.transformed(QTransform().rotate(clockwise ? 90 : -90)), {}});
}

void PictureCanvas::SetFit(Fit fit) {
    fit_ = fit;
    zoomed_.reset();
    Arrange();
}

void PictureCanvas::SetScale(double scale) {
    const QPoint fixed =
        viewport()->underMouse() ? viewport()->mapFromGlobal(QCursor::pos()) : viewport()->rect().center();
    const QPointF spot = zoomed_ && zoomed_->point == fixed
                             ? zoomed_->spot
                             : QPointF(fixed - PictureRect().topLeft()) / Scale();
    scale_ = scale;
    SetFit(Fit::None);
    const QPoint moved = PictureRect().topLeft() + (spot * scale).toPoint() - fixed;
    horizontalScrollBar()->setValue(horizontalScrollBar()->value() + moved.x());
    verticalScrollBar()->setValue(verticalScrollBar()->value() + moved.y());
    zoomed_ = {fixed, spot};
}

double PictureCanvas::Scale() const {
    if (pixels_.isNull() || fit_ == Fit::None) return scale_;
    // The size must not depend on whether a scroll bar is shown, or the bar would come and go forever.
    const QSizeF room = maximumViewportSize();
    const int bar = verticalScrollBar()->sizeHint().width();
    if (fit_ == Fit::Width) return std::max(1.0, room.width() - bar) / pixels_.width();
    if (fit_ == Fit::Height) return std::max(1.0, room.height() - bar) / pixels_.height();
    const double whole = std::min(room.width() / pixels_.width(), room.height() / pixels_.height());
    return fit_ == Fit::Shrink ? std::min(whole, 1.0) : whole;
}

QRect PictureCanvas::PictureRect() const {
    const QSize size = pixels_.size() * Scale(), spare = viewport()->size() - size;
    return {QPoint(spare.width() >= 0 ? spare.width() / 2 : -horizontalScrollBar()->value(),
                   spare.height() >= 0 ? spare.height() / 2 : -verticalScrollBar()->value()),
            size};
}

void PictureCanvas::SetFilter(StretchFilter filter) {
    filter_ = filter;
    Invalidate();
}

void PictureCanvas::SetBackground(const QColor& color) {
    background_ = color;
    viewport()->update();
}

void PictureCanvas::scrollContentsBy(int, int) {
    zoomed_.reset();
    Invalidate();
}

void PictureCanvas::Arrange() {
    const QSize size = PictureRect().size(), whole = maximumViewportSize();
    const QSize room = size.boundedTo(whole) == size ? whole : viewport()->size();
    horizontalScrollBar()->setRange(0, std::max(0, size.width() - room.width()));
    horizontalScrollBar()->setPageStep(room.width());
    verticalScrollBar()->setRange(0, std::max(0, size.height() - room.height()));
    verticalScrollBar()->setPageStep(room.height());
    Invalidate();
}

void PictureCanvas::Invalidate() {
    ++revision_;
    refined_ = {};
    refiner_.RequestStop();
    refineTimer_.start(kRest);
    viewport()->update();
}

void PictureCanvas::Refine() {
    const qreal ratio = devicePixelRatioF();
    const QRect whole = PictureRect(), visible = whole & viewport()->rect();
    if (movie_ || visible.isEmpty() || Scale() * ratio == 1) return;
    const QRect part((visible.topLeft() - whole.topLeft()) * ratio, visible.size() * ratio);
    refiner_ = platform::Thread("Resample", [this, part, pixels = pixels_, scale = Scale() * ratio,
                                             filter = filter_, revision = revision_](std::stop_token stop) {
        const QImage refined = Resample(pixels, scale, part, filter, stop);
        QMetaObject::invokeMethod(this, [this, refined, revision] {
            if (revision != revision_) return;
            refined_ = refined;
            viewport()->update();
        });
    });
}

void PictureCanvas::paintEvent(QPaintEvent*) {
    QPainter painter(viewport());
    const QRect all = viewport()->rect();
    painter.fillRect(all,
                     background_.isValid() && notice_.isEmpty() ? background_ : palette().base().color());
    if (!refined_.isNull()) {
        painter.drawImage(PictureRect() & all, refined_);
    } else if (!pixels_.isNull()) {
        painter.drawImage(PictureRect(), pixels_);
    } else if (!notice_.isEmpty()) {
        const QPoint centre = all.center();
        noticeIcon_.paint(&painter, centre.x() - kNoticeIcon / 2, centre.y() - kNoticeIcon, kNoticeIcon,
                          kNoticeIcon);
        painter.setPen(palette().color(QPalette::PlaceholderText));
        painter.drawText(all.adjusted(8, centre.y() + 8, -8, 0), Qt::AlignHCenter | Qt::TextWordWrap,
                         notice_);
    }
}

void PictureCanvas::mousePressEvent(QMouseEvent* event) {
    if (event->button() == Qt::RightButton || viewport()->rect().contains(PictureRect())) return;
    dragPoint_ = event->pos();
    viewport()->setCursor(Qt::SizeAllCursor);
}

void PictureCanvas::mouseMoveEvent(QMouseEvent* event) {
    if (!dragPoint_) return;
    const QPoint moved = event->pos() - std::exchange(*dragPoint_, event->pos());
    horizontalScrollBar()->setValue(horizontalScrollBar()->value() - moved.x());
    verticalScrollBar()->setValue(verticalScrollBar()->value() - moved.y());
}

void PictureCanvas::mouseReleaseEvent(QMouseEvent*) {
    dragPoint_.reset();
    viewport()->unsetCursor();
}

}
