#include "ui/widgets/FingerScrolling.h"

#include <QAbstractScrollArea>
#include <QApplication>
#include <QHeaderView>
#include <QMouseEvent>
#include <QPointer>
#include <QScrollBar>
#include <algorithm>
#include <memory>
#include <utility>

namespace mailer {

namespace {

// Scrolls the innermost area around the finger that has more to show in this direction. Returns how many of
// the pixels are done, because a list may scroll by whole rows.
double Scroll(QWidget& surface, Qt::Orientation direction, double pixels) {
    for (QWidget* each = &surface; each; each = each->isWindow() ? nullptr : each->parentWidget()) {
        const auto* area = qobject_cast<QAbstractScrollArea*>(each);
        if (!area) continue;
        const bool isVertical = direction == Qt::Vertical;
        QScrollBar& bar = isVertical ? *area->verticalScrollBar() : *area->horizontalScrollBar();
        if (bar.minimum() == bar.maximum()) continue;
        const QSize page = area->viewport()->size();
        const double step = double(isVertical ? page.height() : page.width()) / std::max(1, bar.pageStep());
        const int steps = static_cast<int>(pixels / step);
        const bool isMirrored = !isVertical && bar.isRightToLeft();
        bar.setSliderPosition(bar.value() + (isMirrored ? steps : -steps));
        return steps * step;
    }
    return pixels;
}

// Keeps a press back until the finger leaves the screen. It is a click if the finger has not moved meanwhile.
class FingerScrolling final : public QObject {
public:
    using QObject::QObject;

private:
    bool eventFilter(QObject* watched, QEvent* event) override {
        const QEvent::Type type = event->type();
        // The desktop takes the touch for a gesture, or for a resting hand. Qt reports a release next.
        if (type == QEvent::TouchCancel) press_.reset();
        const bool isPress = type == QEvent::MouseButtonPress || type == QEvent::MouseButtonDblClick;
        if (!isPress && type != QEvent::MouseMove && type != QEvent::MouseButtonRelease) return false;
        const auto& mouse = static_cast<const QMouseEvent&>(*event);
        if (&mouse == click_) return false;
        if (isPress) return Press(*watched, mouse);
        // The finger may have opened a drop-down list, or come from a control in a page.
        if (watched != touched_) return false;
        if (type == QEvent::MouseButtonRelease) return Release(*watched);
        // Qt reports the finger's last movement as one of the mouse, but with the button held.
        return mouse.buttons() && Move(static_cast<QWidget&>(*watched), mouse);
    }

    bool Press(QObject& surface, const QMouseEvent& mouse) {
        touched_.clear();
        const auto* area = qobject_cast<QAbstractScrollArea*>(surface.parent());
        const bool scrolls = area && area->viewport() == &surface && !qobject_cast<const QHeaderView*>(area);
        if (!scrolls || mouse.pointingDevice()->type() != QInputDevice::DeviceType::TouchScreen) return false;
        press_.reset(mouse.clone());
        place_ = mouse.globalPosition();
        touched_ = &surface;
        return true;
    }

    bool Move(QWidget& surface, const QMouseEvent& mouse) {
        const QPointF way = mouse.globalPosition() - place_;
        if (press_ && way.manhattanLength() < QApplication::startDragDistance()) return true;
        press_.reset();
        place_ += {Scroll(surface, Qt::Horizontal, way.x()), Scroll(surface, Qt::Vertical, way.y())};
        return true;
    }

    // Returns whether the release is not wanted either.
    bool Release(QObject& surface) {
        touched_.clear();
        const std::unique_ptr<QMouseEvent> press = std::move(press_);
        if (!press) return true;
        const QPointer alive(&surface);
        click_ = press.get();
        QCoreApplication::sendEvent(&surface, press.get());
        click_ = nullptr;
        return !alive;
    }

    std::unique_ptr<QMouseEvent> press_; // until the finger moves
    const QMouseEvent* click_ = nullptr; // the press that is being passed on
    QPointF place_;                      // of the finger when the contents were last scrolled
    QPointer<QObject> touched_;          // where it came down
};

}

void ScrollByFinger() { qApp->installEventFilter(new FingerScrolling(qApp)); }

}
