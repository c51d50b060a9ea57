#pragma once

#include <memory>
#include <vector>

#include "ui/shell/Notifier.h"

class QWidget;

namespace mailer {

class Selection;
class TPropertyCollection;

// A message list in a window of its own, as other features see it.
struct ListWindow {
    QWidget& widget;
    Selection& selection;
    TPropertyCollection& listCommands; // its own instance of "MsgCtl"
    // Destroyed before the window and its collections.
    std::vector<std::shared_ptr<void>> attached = {};
};

// Provided by the message list. A feature that carries out "MsgCtl" commands on the selected messages watches
// this from Begin() and attaches a command runner to each new window. Commands without one are hidden there.
struct ListWindows {
    Notifier<ListWindow&> opening;
};

}
