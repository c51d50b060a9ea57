#pragma once

#include <QObject>
#include <map>
#include <memory>
#include <set>
#include <vector>

#include "ui/controls/CommandTable.h"
#include "ui/controls/GuiController.h"
#include "ui/controls/PropertyItems.h"
#include "ui/controls/ToolBarDocks.h"

class QMenuBar;

namespace mailer {

// The menus, toolbars and shortcuts that one layout collection gives a window. The window owns it.
class WindowLayouts final : public QObject, public IPropertyClient {
    Q_OBJECT
public:
    // A popup menu and the control that it was first attached to, which may be null.
    struct Popup {
        QMenu* menu = nullptr;
        QPointer<QWidget> control;
    };

    WindowLayouts(TGUIController& controller, NameId id, QWidget* window,
                  std::vector<TPropertyCollection*> collections);
    ~WindowLayouts() override;

    NameId Id() const { return id_; }
    QWidget* Window() const { return window_; }
    const std::vector<TPropertyCollection*>& Collections() const { return collections_; }
    QMenuBar* MenuBar() const;
    QMenu* PopupMenu(NameId layout) const;
    const std::map<NameId, Popup>& Popups() const { return popups_; }

    // Builds everything, replacing what was built before.
    void Build();
    // The definitions have changed since the last Build().
    void SetOutdated() { isOutdated_ = true; }
    bool IsOutdated() const { return isOutdated_; }
    // Removes everything from a window that continues to exist. Captured controls return to their parents,
    // hidden.
    void Clear();
    // Passes toolbar moves that are still waiting for their delay on to the user's changes.
    void RecordPlaces() { docks_.Flush(); }

    void PropertyChanged(TProperty& property, NameId subValue) override;
    void PropertyStateChanged(TProperty& property, StateChange change) override;
    void CollectionDestroyed(TPropertyCollection& collection) override;

private:
    struct CapturedControl {
        QPointer<QWidget> control, parent;
    };

    static const Command<WindowLayouts> kCommands[];
    void ShowNavigator(TProperty&);

    TProperty* FindProperty(const ItemReference& reference);
    QString NameOf(NameId id) const;

    void BuildMenuBar(const TPropertyLayout& layout, const BarPlacement& placement);
    void BuildToolBar(const TPropertyLayout& layout, TLayoutCollection::Entry entry);
    void BuildPopupMenu(const TPropertyLayout& layout, const std::string& control);
    void BuildUserShortcuts(const TLayoutCollection& collection);
    // Returns whether the user has given the key, in this control or the whole window, to a command that
    // deletes no messages.
    bool IsTakenByUser(const QWidget& control, const QKeySequence& key) const;
    // With `except`, builds only shortcuts that a node itself declares, without those pairs of item and key.
    void BuildShortcuts(const std::vector<LayoutNode>& nodes, QWidget* scope,
                        const std::set<std::pair<NameId, std::string>>* except = nullptr);
    void OfferToolBarsMenu(QWidget* bar, NameId layout);

    // Appends the nodes to a QMenu, QMenuBar or QToolBar.
    void AddNodes(QWidget* bar, BarKind kind, const std::vector<LayoutNode>& nodes);
    void AddSubmenu(QWidget* bar, BarKind kind, const LayoutNode& node, const BoundItem& item);
    void AddControl(QWidget* bar, const BoundItem& item);
    void AddMissing(QWidget& bar, const LayoutNode& node);
    QMenu* NewMenu();
    void BeforeShow(QMenu* menu);
    void ShowState(QMenu* menu, const TProperty& property);

    void Tidy();
    void TidyBar(QToolBar& bar);

    TGUIController& controller_;
    const NameId id_;
    QWidget* const window_;
    std::vector<TPropertyCollection*> collections_;
    std::vector<TPropertyCollection*> shared_; // Those that serve every window, once they are used here.

    std::vector<QPointer<QWidget>> created_; // menus and bars
    std::vector<QPointer<PropertyItem>> items_;
    std::vector<std::pair<QMenu*, TProperty*>> submenus_; // those whose state follows a property
    std::vector<CapturedControl> captured_;
    std::map<NameId, Popup> popups_;
    std::vector<std::pair<const QWidget*, QKeySequence>> userKeys_; // For IsTakenByUser, and where they work.
    std::vector<std::unique_ptr<IPropertyClient>> navigatorCommands_;
    ToolBarDocks docks_;
    QMenu* toolBarsMenu_ = nullptr;
    NameId contextLayout_ = 0; // the bar whose context menu is open
    QPointer<QMenuBar> menuBar_;
    bool isOutdated_ = false;
    QTimer tidyTimer_;
};

}
