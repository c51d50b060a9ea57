#pragma once

// For tests of windows.

#include <gtest/gtest.h>

#include <QApplication>
#include <QTest>
#include <QTimer>
#include <QWidget>

namespace mailer {

// Does something with the modal window that opens next.
template <class F>
void WhenOpen(F act) {
    QTimer::singleShot(0, [act, before = QApplication::activeModalWidget()] {
        QWidget* window = QApplication::activeModalWidget();
        window&& window != before ? act(*window) : WhenOpen(act);
    });
}

// Waits for the modal window with this object name, passing over others such as a progress window.
template <class F>
void WhenOpen(const char* name, F act) {
    QTimer::singleShot(1, [name, act] {
        QWidget* window = QApplication::activeModalWidget();
        window && window->objectName() == QLatin1String(name) ? act(*window) : WhenOpen(name, act);
    });
}

// Hands that work a window by the names of its controls.
class WindowHand {
public:
    explicit WindowHand(QWidget& modal) : window(modal) {}
    QWidget& window;

    void Click(const char* button) const {
        if (QWidget* widget = Find(button)) QTest::mouseClick(widget, Qt::LeftButton);
    }
    // Over whatever stands there.
    void Type(const char* field, const QString& text) const {
        QWidget* widget = Find(field);
        if (!widget) return;
        QTest::keyClick(widget, Qt::Key_A, Qt::ControlModifier);
        QTest::keyClicks(widget, text);
    }

private:
    QWidget* Find(const char* name) const {
        auto* widget = window.findChild<QWidget*>(QString::fromLatin1(name));
        const bool isThere = widget && widget->isVisible();
        EXPECT_TRUE(isThere) << name << " in " << window.objectName().toStdString();
        return isThere ? widget : nullptr;
    }
};

}
