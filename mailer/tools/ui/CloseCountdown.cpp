/*
 * Runs a one-second timer and an event filter on the whole application, which are set up together
 * in Start() and taken down together, either at zero or at the first input in the window.
 */
#include "tools/ui/CloseCountdown.h"

#include <QApplication>
#include <QKeyEvent>
#include <utility>

namespace mailer::tools {

CloseCountdown::CloseCountdown(QDialog& window, std::function<void(int)> show)
    : window_(window), show_(std::move(show)) {
    connect(&timer_, &QTimer::timeout, this, &CloseCountdown::CountDown);
}

void CloseCountdown::Start() {
    qApp->installEventFilter(this);
    timer_.start(std::chrono::seconds(1));
    show_(secondsLeft_);
}

void CloseCountdown::CountDown() {
    if (--secondsLeft_ > 0) return show_(secondsLeft_);
    timer_.stop();
    qApp->removeEventFilter(this);
    window_.reject();
}

bool CloseCountdown::eventFilter(QObject* watched, QEvent* event) {
    const QEvent::Type type = event->type();
    if (type != QEvent::KeyPress && type != QEvent::MouseButtonPress && type != QEvent::Wheel) return false;
    const auto* widget = qobject_cast<const QWidget*>(watched);
    // An application-wide filter also sees events for other windows and for objects that are not
    // widgets, so those pass on without touching the countdown.
    if (!widget || widget->window() != &window_) return false;
    timer_.stop();
    qApp->removeEventFilter(this);
    show_(0);
    // The space bar would press the focused button, which closes the window.
    return type == QEvent::KeyPress && static_cast<QKeyEvent*>(event)->key() == Qt::Key_Space;
}

}
