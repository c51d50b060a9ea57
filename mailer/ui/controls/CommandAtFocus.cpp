#include "ui/controls/CommandAtFocus.h"

#include <QApplication>
#include <QWidget>
#include <algorithm>

#include "ui/controls/GuiController.h"
#include "ui/controls/WindowLayouts.h"

namespace mailer {

TProperty* CommandAtFocus(const TGUIController& controller, TProperty& command) {
    const QWidget* focused = QApplication::focusWidget();
    if (!focused) return &command;
    const std::vector<WindowLayouts*> all = controller.LayoutsIn(*focused->window());
    for (const QWidget* pane = focused; pane && !pane->isWindow(); pane = pane->parentWidget())
        for (const WindowLayouts* layouts : all) {
            if (layouts->Window() != pane) continue;
            for (const TPropertyCollection* collection : layouts->Collections()) {
                if (collection->Id() != command.Collection().Id()) continue;
                TProperty* own = collection->FindProperty(command.Id());
                if (!own || own == &command) return &command;
                if (!own->IsVisible()) return nullptr;
                return std::ranges::count(collection->HandledCommands(), command.Id()) > 0 ? own : &command;
            }
        }
    return &command;
}

}
