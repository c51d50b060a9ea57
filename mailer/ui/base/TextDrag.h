#pragma once

#include <QAbstractScrollArea>
#include <QCoreApplication>
#include <QGuiApplication>
#include <QMouseEvent>
#include <QTextBrowser>

namespace mailer {

// Call this first in mouseMoveEvent() of a QTextEdit or QPlainTextEdit, and return if it returns true.
//
// When the pointer has left the text before Qt begins to drag what is selected, Qt afterwards goes on
// scrolling as if the button were still held down. It would start the next drag by itself, and that never
// ends, because nobody releases a button. So this ends the scrolling.
inline bool EndsScrollingAfterDrag(QAbstractScrollArea& text, const QMouseEvent& move) {
    const bool isFromScrolling = !move.spontaneous() && move.buttons() & Qt::LeftButton;
    if (!isFromScrolling || QGuiApplication::mouseButtons() & Qt::LeftButton) return false;
    QMouseEvent release(QEvent::MouseButtonRelease, move.position(), move.globalPosition(), Qt::RightButton,
                        Qt::NoButton, Qt::NoModifier);
    QCoreApplication::sendEvent(text.viewport(), &release);
    return true;
}

// Use it in place of QTextBrowser.
class TextBrowser final : public QTextBrowser {
protected:
    void mouseMoveEvent(QMouseEvent* event) override {
        if (!EndsScrollingAfterDrag(*this, *event)) QTextBrowser::mouseMoveEvent(event);
    }
};

}
