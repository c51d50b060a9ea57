#pragma once

class QWidget;

namespace mailer {

// Offers the actions of the control in a context menu. Use this instead of Qt::ActionsContextMenu, whose menu
// runs an event loop of its own: the program crashes if the control's window is closed meanwhile.
void OfferActionsInMenu(QWidget& control);

}
