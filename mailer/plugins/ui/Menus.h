#pragma once

#include <list>
#include <string>

#include "plugins/objects/Environment.h"
#include "ui/controls/GuiController.h"

namespace mailer::plugins {

// The toolbars that plug-ins add to the program's windows. It outlives the plug-ins. Main thread only; the
// objects that it returns may be used from any thread.
class PluginMenus {
public:
    PluginMenus(Environment& environment, TGUIController& controller);
    ~PluginMenus();

    // Returns null if there is no layout collection of that name.
    Held<kvx::IKVXMenu> GetMenu(const std::string& collection);
    // Removes the toolbars whose plug-ins were unloaded.
    void RemoveOrphans();

private:
    struct Command;
    class Bar;
    class TKVXMenu;
    class TKVXMenu_Collection;
    class TKVXMenu_Layout;
    class TKVXMenu_Element;

    Environment& environment_;
    TGUIController& controller_;
    std::list<Bar> bars_;
};

}
