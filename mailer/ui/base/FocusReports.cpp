#include "ui/base/FocusReports.h"

#include <QAccessible>
#include <QApplication>
#include <QMenu>
#include <QMenuBar>

namespace mailer {

void ReportFocusToScreenReaders() {
    const auto report = [] {
        QWidget* focused = QApplication::focusWidget();
        // Menus report their entries, and a later report of the menu would hide the first one.
        const bool isMenu = qobject_cast<QMenu*>(focused) || qobject_cast<QMenuBar*>(focused);
        QAccessibleInterface* control = QAccessible::isActive() && focused && !isMenu
                                            ? QAccessible::queryAccessibleInterface(focused)
                                            : nullptr;
        if (!control) return;
        QAccessibleInterface* item = control->focusChild();
        // The field of a combo box has no name of its own.
        const bool hasItem = item && !item->text(QAccessible::Name).isEmpty();
        QAccessibleEvent event(hasItem ? item : control, QAccessible::Focus);
        QAccessible::updateAccessibility(&event);
    };
    QObject::connect(qApp, &QApplication::focusChanged, qApp, report, Qt::QueuedConnection);
}

}
