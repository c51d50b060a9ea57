/*
 * Draws a page ruler whose two end boxes show the margins and can be dragged. The margins are held
 * in inches and the boxes in pixels; layout derives the pixels from the inches except during a
 * drag, when the mouse sets them. A drag runs from press through moves to release, and it writes
 * the inches back and reports the change on release alone. Escape ends it without doing either.
 */
#include "viewer/print/Rulers.h"

#include <QKeyEvent>
#include <QLocale>
#include <QPainter>

#include "ui/base/Colors.h"

namespace mailer::viewer {
namespace {

constexpr double kMinGapInches = 1, kCmPerInch = 2.54;
constexpr int kGripReach = 4, kTickLength = 4, kMinLabelDistance = 22;

class TDotLineWin final : public QWidget {
public:
    // An explicit hide() keeps Qt from showing this child along with its parent; Follow() shows
    // it.
    explicit TDotLineWin(QWidget* parent) : QWidget(parent) { hide(); }

protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        painter.setPen(QPen(Qt::black, 1, Qt::DotLine));
        // The widget is one pixel thick, so its diagonal is a straight line in either orientation.
        painter.drawLine(rect().topLeft(), rect().bottomRight());
    }
};

}

PageRuler::PageRuler(Qt::Orientation orientation, QWidget& pageImage, QWidget* parent)
    : TVisualControl(parent),
      isHorizontal_(orientation == Qt::Horizontal),
      guide_(new TDotLineWin(&pageImage)) {
    // A press gives the ruler the keyboard focus, which event() needs to receive Escape during a
    // drag.
    setFocusPolicy(Qt::ClickFocus);
    for (const Mark mark : {Near, Far}) {
        // Tags start at 1 because DoObjectMouse() takes 0 to mean neither margin.
        boxes_[mark] = &Root().Add<visual::TVisBoxColor>(mark + 1);
        // An invisible strip across the margin's edge can still be grabbed when the margin is 0.
        grips_[mark] = &Root().Add<visual::TVisBoxColor>(mark + 1);
        grips_[mark]->SetColour({});
    }
}

void PageRuler::SetPage(double inches, Margins margins) {
    inches_ = inches;
    margins_ = margins;
    LayOutObjects();
    update();
}

QRect PageRuler::Span(int from, int length) const {
    return isHorizontal_ ? QRect(from, 0, length, height()) : QRect(0, from, width(), length);
}

void PageRuler::LayOutObjects() {
    // A layout in the middle of a drag must not put the stored margins back under the mouse.
    if (!dragged_) positions_ = {qRound(Scale() * margins_.near), qRound(Scale() * margins_.far)};
    for (visual::TVisBoxColor* box : boxes_)
        box->SetColour(BlendColors(palette().color(QPalette::Base),
                                   GetThemeColour(ThemeColour::Accent, palette()), 0.45));
    PlaceMarks();
}

void PageRuler::PlaceMarks() {
    const int farEdge = Length() - positions_[Far];
    boxes_[Near]->SetBounds(Span(0, positions_[Near]));
    boxes_[Far]->SetBounds(Span(farEdge, positions_[Far]));
    grips_[Near]->SetBounds(Span(positions_[Near] - kGripReach, 2 * kGripReach));
    grips_[Far]->SetBounds(Span(farEdge - kGripReach, 2 * kGripReach));
}

void PageRuler::DoObjectMouse(visual::TVisualObj& object, QPoint point, MouseKind kind) {
    point += object.GetAbsolutePos();
    if (kind == MouseKind::Down && object.GetTag()) dragged_ = static_cast<Mark>(object.GetTag() - 1);
    setCursor(!dragged_ && !object.GetTag() ? Qt::ArrowCursor
              : isHorizontal_               ? Qt::SizeHorCursor
                                            : Qt::SizeVerCursor);
    if (!dragged_) return;
    if (kind != MouseKind::Up) return Follow(isHorizontal_ ? point.x() : point.y());
    (*dragged_ == Near ? margins_.near : margins_.far) = positions_[*dragged_] / Scale();
    // The inches are stored first, since EndDrag() lays the boxes out from them.
    EndDrag();
    if (onChange) onChange();
}

void PageRuler::Follow(int coordinate) {
    const bool isNear = *dragged_ == Near;
    // The printer never gives a margin more than a third of the sheet.
    const int most =
        std::min(Length() - positions_[isNear ? Far : Near] - qRound(kMinGapInches * Scale()), Length() / 3);
    // On an 850-pixel ruler for 8.5 inches with the other margin at 100, the limit is min(850 -
    // 100 - 100, 283) = 283, so a near margin dragged to 400 stops at 283. The lower bound of 1 is
    // applied last and wins over a smaller limit.
    const int position = std::max(1, std::min(isNear ? coordinate : Length() - coordinate, most));
    positions_[*dragged_] = position;
    PlaceMarks();
    const int at = isNear ? position : Length() - position;
    const QSize page = guide_->parentWidget()->size();
    guide_->setGeometry(isHorizontal_ ? QRect(at, 0, 1, page.height()) : QRect(0, at, page.width(), 1));
    guide_->show();
}

void PageRuler::EndDrag() {
    dragged_.reset();
    guide_->hide();
    // With dragged_ already cleared, this recomputes the pixels from margins_, which undoes a drag
    // ended by Escape.
    LayOutObjects();
}

bool PageRuler::event(QEvent* event) {
    if (event->type() != QEvent::KeyPress || !dragged_ ||
        static_cast<QKeyEvent*>(event)->key() != Qt::Key_Escape)
        return TVisualControl::event(event);
    EndDrag();
    return true;
}

void PageRuler::paintEvent(QPaintEvent* event) {
    TVisualControl::paintEvent(event);
    QPainter painter(this);
    painter.setPen(GetThemeColour(ThemeColour::ItemBorder, palette()));
    painter.drawRect(rect().adjusted(0, 0, -1, -1));
    QFont small = font();
    small.setPointSizeF(small.pointSizeF() * 0.75);
    painter.setFont(small);
    painter.setPen(palette().color(QPalette::Text));
    const double unit = Scale() / (locale().measurementSystem() == QLocale::MetricSystem ? kCmPerInch : 1);
    // Ticks less than a pixel apart cannot be told from each other, and a ruler of length 0 would
    // divide by zero below.
    if (unit < 1) return;
    // At 10 pixels per unit this is ceil(2.2) = 3, so 3, 6 and 9 are written while the units
    // between keep their ticks.
    const int labelStep = static_cast<int>(std::ceil(kMinLabelDistance / unit));
    for (int number = 1; number * unit < Length() - kMinLabelDistance / 2; ++number) {
        const int at = qRound(number * unit);
        const QRect tick = Span(at, 1), label = Span(at - kMinLabelDistance, 2 * kMinLabelDistance + 1);
        const QMargins beside =
            isHorizontal_ ? QMargins(0, 0, 0, kTickLength) : QMargins(0, 0, kTickLength, 0);
        painter.drawLine(
            isHorizontal_ ? QPoint(at, height() - kTickLength) : QPoint(width() - kTickLength, at),
            tick.bottomRight());
        if (number % labelStep == 0)
            painter.drawText(label - beside, Qt::AlignCenter, QString::number(number));
    }
}

}
