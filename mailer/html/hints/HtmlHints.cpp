/*
 * Shows at most one hint window for the controls attached to it. A hover event yields the id of
 * the thing under the pointer, and a new id starts the show timer. When that ends, the controller
 * is asked for the page, and its answer reaches Show through a receiver. Each new request or
 * hiding raises requests_, so an answer to an older request has no effect. While a hint is due or
 * visible, a filter on the application watches pointer, keys and clicks, until HideHint removes
 * it.
 */
#include "html/hints/HtmlHints.h"

#include <QApplication>
#include <QHoverEvent>
#include <QScreen>
#include <QToolTip>
#include <QWindow>
#include <memory>

#include "store/config/Settings.h"
#include "ui/base/Desktop.h"

namespace mailer::html {
namespace {

using namespace std::chrono_literals;

constexpr int kRestDistance = 5;
constexpr int kMinGesture = 11, kMaxGesture = 29;
constexpr QPoint kAbovePointer(-30, -15), kBelowPointer(1, 20);

// The larger of the two axis distances, and zero or less inside. For a rectangle from x 0 to 9, a
// point at x 14 on the same height gives 5.
int Distance(QPoint point, const QRect& rect) {
    return std::max({rect.left() - point.x(), point.x() - rect.right(), rect.top() - point.y(),
                     point.y() - rect.bottom()});
}

}

HtmlHints::HtmlHints(HintPages& pages, const Settings& settings) : pages_(pages), settings_(settings) {
    showTimer_.setSingleShot(true);
    hideTimer_.setSingleShot(true);
    showTimer_.callOnTimeout(this, &HtmlHints::RequestContent);
    hideTimer_.callOnTimeout(this, &HtmlHints::HideHint);
}

HtmlHints::~HtmlHints() {
    // The window is deleted at the end of this body, while the members that the watcher reads
    // still exist.
    const std::unique_ptr<TFrmHtmlHint> window(window_);
    window_.clear(); // the watcher sees what happens while it is destroyed
}

HtmlHints::Mode HtmlHints::GetMode() const {
    // The stored number may be anything: 5 or -1 gives Disabled, as a cast alone would yield a
    // mode that does not exist.
    const int stored = settings_.Get<"Hints/Display Type">();
    return stored >= 0 && stored <= static_cast<int>(Mode::Small) ? static_cast<Mode>(stored)
                                                                  : Mode::Disabled;
}

// In these modes the hint changes with the thing under the pointer, until the user pins it.
bool HtmlHints::FollowsPointer() const {
    return (GetMode() == Mode::InCorner || GetMode() == Mode::Small) && !isPinned_;
}

void HtmlHints::Attach(QWidget& control, THelpControler controller) {
    controllers_[&control] = std::move(controller);
    control.setAttribute(Qt::WA_Hover);
    control.installEventFilter(this);
    connect(&control, &QObject::destroyed, this, [this](QObject* gone) { controllers_.erase(gone); });
}

bool HtmlHints::eventFilter(QObject* watched, QEvent* event) {
    if (event->type() == QEvent::HoverMove && GetMode() != Mode::Disabled)
        Hover(*static_cast<QWidget*>(watched), static_cast<QHoverEvent*>(event)->position().toPoint());
    if (watched != control_) return false;
    // Leaving the control does not close a visible hint, because the pointer may be on its way
    // into it; the distance check or the hide timer ends it. With id 0, coming back counts as a
    // new thing.
    if (event->type() == QEvent::Hide || (event->type() == QEvent::HoverLeave && !window_)) {
        HideHint();
        id_ = 0;
    }
    return event->type() == QEvent::ToolTip && window_;
}

void HtmlHints::Hover(QWidget& control, QPoint point) {
    if (!control.isActiveWindow() || QApplication::mouseButtons() || QApplication::activePopupWidget())
        return;
    pointer_ = control.mapToGlobal(point);
    if (window_ && !FollowsPointer() && !window_->Options().checkInternalVariable) return;

    const std::uint64_t id = controllers_.at(&control).getHintId(point);
    const bool isOther = id != id_ || &control != control_;
    const bool hasMoved = Distance(pointer_, {restPoint_, QSize(1, 1)}) > kRestDistance;
    // On the same thing the wait begins anew only near the pointer, with no window open, and after
    // a move of more than 5 pixels from the rest point: 6 restarts the timer, 5 does not.
    if (!isOther && (window_ || isDismissed_ || !hasMoved || GetMode() != Mode::NearPointer)) return;
    control_ = &control;
    id_ = id;
    isDismissed_ = false;
    restPoint_ = pointer_;
    ++requests_;
    // A window that does not follow the pointer outlives an empty spot; only the hint that was due
    // is cancelled.
    if (id == 0) return window_ && !FollowsPointer() ? showTimer_.stop() : HideHint();

    // The end of the hint that is shown now would cancel the new one.
    if (window_) StartHideTimer();
    const int tenths = settings_.Get<"Hints/WaitBeforeShow">();
    // With a setting of 5 the wait is 500 ms near the pointer and 250 ms in the other modes. It is
    // fixed at 200 ms on request, or when a hint that stays put is to be replaced.
    showTimer_.start(GetMode() == Mode::OnRequest || (window_ && !FollowsPointer()) ? 200ms
                     : GetMode() == Mode::NearPointer                               ? tenths * 100ms
                                                                                    : tenths * 50ms);
    qApp->installEventFilter(&watcher_);
}

void HtmlHints::RequestContent() {
    if (!control_ || !control_->isActiveWindow() || QApplication::activePopupWidget()) return HideHint();
    if (window_ && window_->underMouse()) return;
    controllers_.at(control_).getHintContent(control_->mapFromGlobal(pointer_), MakeReceiver(*control_, {}));
}

THelpControler::Receiver HtmlHints::MakeReceiver(QWidget& control, std::optional<QPoint> place) {
    // The answer may come after this object or the control is gone, so both are held weakly.
    // Receiver 7 does nothing once requests_ is 8.
    return [self = QPointer(this), control = QPointer(&control), place,
            request = ++requests_](std::optional<HintContent> content) {
        if (!self || request != self->requests_) return;
        content&& control ? self->Show(std::move(*content), *control, place) : self->HideHint();
    };
}

void HtmlHints::Show(HintContent content, QWidget& control, std::optional<QPoint> place) {
    CloseWindow();
    QToolTip::hideText();
    // A page opened from a link, or one that asks to be near the mouse, starts as pinned and does
    // not change with the pointer.
    isPinned_ = place || content.options.nearMouse;
    const bool hasSetupButton =
        settings_.Get<"Hints/SetupButton">() && GetMode() != Mode::Small && !content.options.isSmall;
    window_ = new TFrmHtmlHint(pages_, std::move(content), settings_, hasSetupButton, *control.window());
    window_->onLink = [this, control = QPointer(&control)](const HintLink& link) {
        if (control) ExecuteLink(link, *control);
    };
    window_->onSetup = [this] {
        // The owner is read first, because HideHint clears window_.
        QWidget* owner = window_ ? window_->parentWidget() : nullptr;
        HideHint();
        if (owner && openPreferences) QTimer::singleShot(0, owner, std::bind_front(openPreferences, owner));
    };
    window_->PlaceAt(place.value_or(PlaceFor(*window_, control)));
    window_->show();
    gestureStart_ = pointer_;
    qApp->installEventFilter(&watcher_);
    if (!window_->geometry().contains(pointer_)) StartHideTimer();
}

QPoint HtmlHints::PlaceFor(const TFrmHtmlHint& window, const QWidget& control) const {
    const QRect screen = control.screen()->availableGeometry();
    if (GetMode() == Mode::InCorner && !isPinned_ && WindowsMayChoosePlace()) {
        const QWidget& form = *control.window();
        const QPoint inForm = form.mapFromGlobal(pointer_);
        // True in the lower right ninth of the form: in one of 900 by 600, the point (650, 450)
        // sends the hint to the left corner.
        const bool isInTheWay = inForm.x() > form.width() * 2 / 3 && inForm.y() > form.height() * 2 / 3;
        return isInTheWay ? screen.bottomLeft() : screen.bottomRight();
    }
    // Not below 0, since std::clamp needs a lower bound that does not exceed the upper one.
    const int reach = std::max(settings_.Get<"Hints/HideDistance">() - 1, 0);
    const QPoint offset(std::clamp(window.Options().addX, -reach, reach),
                        std::clamp(window.Options().addY, -reach, reach));
    const QPoint above = pointer_ + kAbovePointer - QPoint(0, window.height());
    // With the pointer 100 pixels below the screen's top, a window 120 high would start at 100 -
    // 15 - 120 = -35, so it goes below instead.
    const bool isBelow = window.Options().isSmall || GetMode() == Mode::Small || !WindowsMayChoosePlace() ||
                         above.y() < screen.top();
    return (isBelow ? pointer_ + kBelowPointer : above) + offset;
}

void HtmlHints::StartHideTimer() { hideTimer_.start(settings_.Get<"Hints/TimeBeforeHide">() * 100ms); }

void HtmlHints::CloseWindow() {
    hideTimer_.stop();
    // window_ is emptied before hide(), so that a Leave event no longer matches it and cannot
    // restart the hide timer. Deletion is deferred because the call can come from the window's own
    // handler.
    if (TFrmHtmlHint* window = std::exchange(window_, nullptr)) {
        window->hide();
        window->deleteLater();
    }
}

void HtmlHints::HideHint() {
    CloseWindow();
    showTimer_.stop();
    ++requests_;
    isPinned_ = false;
    // Near the pointer, the same thing gets its hint again only after a further move away from
    // here.
    restPoint_ = pointer_;
    qApp->removeEventFilter(&watcher_);
}

void HtmlHints::Dismiss() {
    HideHint();
    isDismissed_ = true;
}

void HtmlHints::Pin() {
    if (!window_ || !FollowsPointer()) return;
    isPinned_ = true;
    showTimer_.stop();
    window_->PlaceAt(pointer_ - QPoint(0, window_->height() / 2));
    StartHideTimer();
}

void HtmlHints::PointerMoved(QPoint global) {
    pointer_ = global;
    if (!window_) return;
    if (FollowsPointer()) {
        // From a start at x 100, reaching 111 to 129 pins the hint. A step to the left, more than
        // 5 pixels up or down, or a jump beyond 129 makes the current point the new start.
        const QPoint moved = global - gestureStart_;
        if (std::abs(moved.y()) > kRestDistance || moved.x() < 0 || moved.x() > kMaxGesture)
            gestureStart_ = global;
        else if (moved.x() >= kMinGesture && settings_.Get<"Hints/MoveOnMouse">())
            Pin();
    } else if (Distance(global, window_->geometry()) >= settings_.Get<"Hints/HideDistance">()) {
        HideHint();
    }
}

bool HtmlHints::WatchInput(QObject& watched, QEvent& event) {
    if (&watched == window_ && event.type() == QEvent::Enter) hideTimer_.stop();
    if (&watched == window_ && event.type() == QEvent::Leave) StartHideTimer();
    // Qt hands input to the native window before the widgets in it, so looking at windows alone
    // handles each event once.
    if (!watched.isWindowType()) return false;
    const bool isInHint = window_ && &watched == window_->windowHandle();
    switch (event.type()) {
        case QEvent::MouseMove:
            PointerMoved(static_cast<QMouseEvent&>(event).globalPosition().toPoint());
            break;
        case QEvent::MouseButtonPress:
        case QEvent::Wheel:
        case QEvent::FocusOut:
            if (!isInHint) Dismiss();
            break;
        case QEvent::KeyPress:
        case QEvent::ShortcutOverride:
            // Another key pressed while Ctrl is down clears the flag, so Ctrl+C does not pin on
            // release.
            isCtrlAlone_ = static_cast<QKeyEvent&>(event).key() == Qt::Key_Control;
            if (static_cast<QKeyEvent&>(event).key() == Qt::Key_Escape) Dismiss();
            break;
        case QEvent::KeyRelease:
            if (std::exchange(isCtrlAlone_, false)) Pin();
            break;
        default:
            break;
    }
    return false;
}

void HtmlHints::ExecuteLink(const HintLink& link, QWidget& control) {
    // Read now, because the window may be gone when the event loop runs the rest.
    const QPoint place = window_ ? window_->pos() : QCursor::pos();
    QTimer::singleShot(0, this, [this, link, place, control = QPointer(&control)] {
        if (!control) return;
        if (link.Is("HTMLLINK")) return getLinkedPage(link, MakeReceiver(*control, place));
        Dismiss();
        const auto own = controllers_.find(control);
        // A copy, so that the handler stays alive while it runs, even if it destroys the control
        // and with it the map entry.
        const auto execute = own == controllers_.end() ? nullptr : own->second.executeLink;
        if (!execute || !execute(link)) runCommand(link, control->window());
    });
}

}
