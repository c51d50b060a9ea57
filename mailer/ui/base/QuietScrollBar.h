#pragma once

#include <QPainter>
#include <QScrollBar>

namespace mailer {

// A scroll bar that keeps its space, but shows nothing while there is nothing to scroll. It is for views
// whose text would wrap at another width, and perhaps fit again, if the bar came and went.
class QuietScrollBar final : public QScrollBar {
public:
    using QScrollBar::QScrollBar;

protected:
    void paintEvent(QPaintEvent* event) override {
        if (maximum() > minimum()) return QScrollBar::paintEvent(event);
        QPainter(this).fillRect(rect(), palette().base());
    }
};

}
