#pragma once

class QWidget;

namespace mailer {
struct Services;
class TDataContainer;
class TViewMode;
}

// The dialog "View Mode Setup". Both functions return true after OK and change nothing otherwise.
namespace mailer::msglist {

// Edits a bag with the properties of a TViewMode. With `columnsOnly`, the name and the filter are not
// offered.
bool EditViewMode(Services& services, QWidget* owner, TDataContainer& mode, bool columnsOnly = false);
// Edits a mode of the configuration database, stores it, and updates all message lists.
bool EditStoredViewMode(Services& services, QWidget* owner, TViewMode& mode);

}
