#pragma once

#include <QAbstractScrollArea>
#include <QCoreApplication>
#include <QDrag>
#include <QMouseEvent>
#include <QTextBrowser>

namespace mailer {

// Call this in mouseMoveEvent() of a QTextEdit or QPlainTextEdit. `move` calls that of the base class.
//
// When the pointer leaves the text before Qt begins to drag what is selected, Qt scrolls during the drag and
// after it as if text were being selected, and each step starts another drag. So this ends the scrolling.
// QGuiApplication::mouseButtons() doesn't help: under Wayland, it contains the button even after the drag.
template <class Move>
void MoveMouseInText(QAbstractScrollArea& text, Move move) {
    const auto hasDrag = [&] { return text.findChild<QDrag*>() != nullptr; }; // until the next event after it
    if (hasDrag()) return;
    move(); // returns after the drag
    if (!hasDrag()) return;
    // Posted, because Qt may start the timer of the scrolling after this call.
    QCoreApplication::postEvent(text.viewport(), new QMouseEvent(QEvent::MouseButtonRelease, {}, {},
                                                                 Qt::RightButton, Qt::NoButton, {}));
}

// Use it in place of QTextBrowser.
class TextBrowser final : public QTextBrowser {
protected:
    void mouseMoveEvent(QMouseEvent* event) override {
        MoveMouseInText(*this, [&] { QTextBrowser::mouseMoveEvent(event); });
    }
};

}
