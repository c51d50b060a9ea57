#pragma once

#include <QApplication>
#include <QEvent>
#include <QWidget>

namespace mailer {

// A window manager that leaves the focus to the old window when a new one appears.
class KeepingFocus final : public QObject {
public:
    explicit KeepingFocus(QWidget& window) : window_(window) { qApp->installEventFilter(this); }

protected:
    bool eventFilter(QObject* shown, QEvent* event) override {
        const auto* widget = qobject_cast<QWidget*>(shown);
        if (event->type() == QEvent::ShowToParent && widget && widget->isWindow()) window_.activateWindow();
        return false;
    }

private:
    QWidget& window_;
};

}
