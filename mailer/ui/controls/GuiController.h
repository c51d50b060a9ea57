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

// Gives windows the menus, toolbars, popup menus and shortcuts of the definitions, and keeps what the user
// changes in them. One for the whole program, on the main thread.
class TGUIController final : public QObject {
    Q_OBJECT
public:
    // `store` writes the user's changes; it is called some time after the last change, and at the end. What
    // it could not write (false) is tried again then.
    explicit TGUIController(TPropertyManager& manager, std::function<bool()> store = {});
    ~TGUIController() override;

    // Builds everything that a layout collection has for a window, bound to the given collections, which the
    // window owns. A window may have several; binding one again builds nothing. Nobody need release it: the
    // menus go with the window, and a command with its collection.
    //
    // A dock of the definitions is one of the window's edges ("TopDock", "LeftDock", "RightDock",
    // "BottomDock" of a QMainWindow) or any widget in it with that name and a layout. Popup menus belong to a
    // control by its name, or are asked for with PopupMenu().
    void ApplyLayoutCollection(NameId layoutCollection, QWidget* window,
                               std::vector<TPropertyCollection*> collections);
    void ReleaseLayoutCollection(NameId layoutCollection, QWidget* window);
    // The window's popup menu of that layout; nullptr when it has none.
    QMenu* PopupMenu(const QWidget* window, NameId layout) const;

    // After the user changed layouts, and after the language did: everything is built again, from the event
    // loop.
    void RequestRebuild();
    void ScheduleSave();
    void SaveIfPending();

    // The window in which the user arranges the menus and bars of `window`.
    void Customize(QWidget* window, NameId layout = 0);

    TPropertyManager& Manager() const { return manager_; }
    ShortcutMap& Shortcuts() { return shortcuts_; }
    const std::vector<QPointer<WindowLayouts>>& Windows() const { return windows_; }

private:
    void Save();

    TPropertyManager& manager_;
    std::function<bool()> store_;
    bool isChanged_ = false; // since it was last stored
    ShortcutMap shortcuts_;
    std::vector<QPointer<WindowLayouts>> windows_;
    QTimer saveTimer_, rebuildTimer_;
};

}
