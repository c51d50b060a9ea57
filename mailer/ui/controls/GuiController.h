#pragma once

#include <QObject>
#include <QPointer>
#include <QTimer>
#include <functional>
#include <vector>

#include "ui/controls/Shortcuts.h"
#include "ui/definitions/PropertyManager.h"

class QMenu;
class QWidget;

namespace mailer {

class WindowLayouts;

// Gives windows the menus, toolbars, popup menus and shortcuts of the UI definitions, and saves the user's
// changes to them. The program has one, on the main thread.
class TGUIController final : public QObject {
    Q_OBJECT
public:
    // `store` writes the user's changes. It is called shortly after the last change, and again at destruction
    // if it returned false or a change is still pending.
    explicit TGUIController(TPropertyManager& manager, std::function<bool()> store = {});
    ~TGUIController() override;

    // Builds everything that a layout collection defines for a window or pane, bound to the given
    // collections, which the window owns. Applying the same collection again does nothing. Releasing it is
    // optional: menus are destroyed with the window, and commands with their collection.
    //
    // ToolBarDocks describes where toolbars go. A popup menu is attached to the control that its definition
    // names; others are fetched with PopupMenu().
    void ApplyLayoutCollection(NameId layoutCollection, QWidget* window,
                               std::vector<TPropertyCollection*> collections);
    void ReleaseLayoutCollection(NameId layoutCollection, QWidget* window);
    // Returns null if the window has no popup menu of that layout.
    QMenu* PopupMenu(const QWidget* window, NameId layout) const;

    // Builds all windows' menus again from the event loop, after a change of the layouts or the language.
    void RequestRebuild();
    void ScheduleSave();
    void SaveIfPending();

    // Runs the customisation dialog for a window, starting with the given layout.
    void Customize(QWidget* window, NameId layout = 0);
    // While this is off, Customize does nothing and is not offered.
    void SetCustomizeEnabled(bool enabled) { customizeEnabled_ = enabled; }
    bool IsCustomizeEnabled() const { return customizeEnabled_; }

    // Shows or hides the command "ActionMenuNavigator" in all present and future windows.
    void SetMenuNavigatorOffered(bool offered);

    TPropertyManager& Manager() const { return manager_; }
    ShortcutMap& Shortcuts() { return shortcuts_; }
    // Returns the layouts of the window and of the panes in it.
    std::vector<WindowLayouts*> LayoutsIn(const QWidget& window) const;

private:
    void Save();

    TPropertyManager& manager_;
    std::function<bool()> store_;
    bool isChanged_ = false; // since the last successful save
    bool navigatorOffered_ = true;
    bool customizeEnabled_ = true;
    ShortcutMap shortcuts_;
    std::vector<QPointer<WindowLayouts>> windows_;
    QTimer saveTimer_, rebuildTimer_;
};

}
