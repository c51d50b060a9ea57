#include "ui/base/FocusReports.h"

#include <QAccessible>
#include <QApplication>

namespace mailer {

void ReportFocusToScreenReaders() {
    const auto report = [] {
        QAccessibleInterface* control =
            QAccessible::isActive() && QApplication::focusWidget()
                ? QAccessible::queryAccessibleInterface(QApplication::focusWidget())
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
