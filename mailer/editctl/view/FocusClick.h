#pragma once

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
        // no press follows. A window manager passes the click on shortly after it has activated the window. A
        // finger gives the focus at once, but presses only when it leaves the screen.
        timer_.start(reason == Qt::MouseFocusReason ? kTapMilliseconds : kActivationMilliseconds);
    }

    // Call this for every press. Returns whether that press has given the focus.
    bool Take() {
        const bool isExpected = timer_.isActive();
        timer_.stop();
        return isExpected;
    }

private:
    static constexpr int kActivationMilliseconds = 200, kTapMilliseconds = 500;

    QTimer timer_;
};

}
