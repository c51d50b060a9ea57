#include "ui/widgets/WheelGuard.h"

#include <QAbstractSpinBox>
#include <QComboBox>
#include <QEvent>
#include <QSlider>
#include <QTabBar>

namespace mailer {

namespace {

class WheelGuard final : public QObject {
public:
    explicit WheelGuard(QWidget& page) : QObject(&page) {
        Guard(page);
        for (QWidget* control : page.findChildren<QWidget*>()) Guard(*control);
    }

private:
    void Guard(QWidget& control) {
        if (!qobject_cast<QComboBox*>(&control) && !qobject_cast<QAbstractSpinBox*>(&control) &&
            !qobject_cast<QSlider*>(&control) && !qobject_cast<QTabBar*>(&control))
            return;
        if (control.focusPolicy() == Qt::WheelFocus) control.setFocusPolicy(Qt::StrongFocus);
        control.installEventFilter(this);
    }

    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() != QEvent::Wheel) return false;
        event->ignore(); // Qt then offers it to the parent.
        return true;
    }
};

}

void KeepWheelFromControls(QWidget& page) { new WheelGuard(page); }

}
