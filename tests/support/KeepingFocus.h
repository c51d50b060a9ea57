#pragma once

#include <QApplication>
#include <QEvent>
#include <QWidget>
#include <QWindow>

namespace mailer {

// A window manager that leaves the focus to the old window when a new one appears.
class KeepingFocus final : public QObject {
public:
    enum class From { AllWindows, ThoseThatWantNone };
    explicit KeepingFocus(QWidget& window, From from = From::AllWindows) : window_(window), from_(from) {
        qApp->installEventFilter(this);
    }

protected:
    bool eventFilter(QObject* shown, QEvent* event) override {
        const auto* widget = qobject_cast<QWidget*>(shown);
        if (event->type() != QEvent::ShowToParent || !widget || !widget->isWindow()) return false;
        if (from_ == From::AllWindows ||
            widget->windowHandle()->property("_q_showWithoutActivating").toBool())
            window_.activateWindow();
        return false;
    }

private:
    QWidget& window_;
    const From from_;
};

}
