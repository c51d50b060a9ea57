#pragma once

#include <QDeadlineTimer>
#include <QMouseEvent>
#include <QPointingDevice>
#include <QTimer>

namespace mailer::editctl {

// Recognises the press that has given a text control the focus or activated its window.
class FocusClick {
public:
    FocusClick() { timer_.setSingleShot(true); }

    // Call this in focusInEvent().
    void NoteFocus(Qt::FocusReason reason) {
        if (reason != Qt::MouseFocusReason && reason != Qt::ActiveWindowFocusReason) return;
        // The click may have been on a scroll bar, or the window may not have been activated by a click. Then
        // no press follows. A window manager passes the click on shortly after it has activated the window.
        timer_.start(reason == Qt::MouseFocusReason ? 0 : kActivationMilliseconds);
        tap_.setRemainingTime(kTapMilliseconds);
    }

    // Call this for every press. Returns whether that press has given the focus.
    bool Take(const QMouseEvent& press) {
        const bool isTap = press.pointingDevice()->type() == QInputDevice::DeviceType::TouchScreen;
        const bool isExpected = timer_.isActive() || (isTap && !tap_.hasExpired());
        timer_.stop();
        tap_ = {};
        return isExpected;
    }

private:
    static constexpr int kActivationMilliseconds = 200, kTapMilliseconds = 500;

    QTimer timer_;
    QDeadlineTimer tap_; // A finger gives the focus at once, but presses only when it leaves the screen.
};

}
