#include "ui/base/ActionsMenu.h"

#include <QAbstractScrollArea>
#include <QMenu>

namespace mailer {

void OfferActionsInMenu(QWidget& control) {
    if (control.contextMenuPolicy() == Qt::CustomContextMenu) return;
    control.setContextMenuPolicy(Qt::CustomContextMenu);
    QObject::connect(&control, &QWidget::customContextMenuRequested, &control,
                     [&control](const QPoint& place) {
                         if (control.actions().isEmpty()) return;
                         auto* menu = new QMenu(&control);
                         menu->setAttribute(Qt::WA_DeleteOnClose);
                         menu->addActions(control.actions());
                         const auto* area = qobject_cast<const QAbstractScrollArea*>(&control);
                         menu->popup((area ? area->viewport() : &control)->mapToGlobal(place));
                     });
}

}
