#pragma once

#include <QHash>
#include <QObject>
#include <map>
#include <vector>

#include "ui/controls/GuiController.h"
#include "ui/controls/PropertyItems.h"
#include "ui/definitions/Placement.h"

class QMainWindow;
class QMenuBar;
class QToolBar;

namespace mailer {

// The menus, bars and shortcuts of one window. Belongs to the window.
class WindowLayouts final : public QObject, public IPropertyClient {
    Q_OBJECT
public:
    WindowLayouts(TGUIController& controller, NameId id, QWidget* window,
                  std::vector<TPropertyCollection*> collections);
    ~WindowLayouts() override;

    NameId Id() const { return id_; }
    QWidget* Window() const { return window_; }
    const std::vector<TPropertyCollection*>& Collections() const { return collections_; }
    QMenu* PopupMenu(NameId layout) const;

    // Builds everything anew.
    void Build();
    // Takes everything out of a window that stays.
    void Clear();

    void PropertyChanged(TProperty& property, NameId subValue) override;
    void PropertyStateChanged(TProperty& property, StateChange change) override;
    void CollectionDestroyed(TPropertyCollection& collection) override;

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    struct Bar {
        QPointer<QToolBar> widget;
        TLayoutCollection::Entry entry;
        BarPlacement placement;
        bool isEmpty = false;
    };

    TProperty* FindProperty(const ItemReference& reference) const;
    QWidget* FindControl(const std::string& path) const;
    QMenuBar* MenuBarOf(const BarPlacement& placement);

    void BuildMenuBar(const TPropertyLayout& layout, const BarPlacement& placement);
    void BuildToolBar(const TPropertyLayout& layout, const TLayoutCollection::Entry& entry);
    void BuildPopupMenu(const TPropertyLayout& layout, const std::string& control);
    void BuildShortcuts(const std::vector<LayoutNode>& nodes, QWidget* scope);
    void BuildToolBarsMenu();

    // Adds the nodes to the end of a QMenu, QMenuBar or QToolBar.
    void AddNodes(QWidget* bar, BarKind kind, const std::vector<LayoutNode>& nodes);
    void AddSubmenu(QWidget* bar, BarKind kind, const LayoutNode& node, const BoundItem& item);
    void AddControl(QWidget* bar, const BoundItem& item);
    QMenu* NewMenu();
    void BeforeShow(QMenu* menu);
    void ShowState(QMenu* menu, const TProperty& property);

    void PutBarsInPlace();
    void Tidy();
    void TidyBar(Bar& bar);
    void RecordPlaces();

    TGUIController& controller_;
    const NameId id_;
    QWidget* const window_;
    std::vector<TPropertyCollection*> collections_;

    std::vector<QPointer<QWidget>> created_; // menus and bars
    std::vector<QPointer<PropertyItem>> items_;
    std::vector<std::pair<QMenu*, TProperty*>> submenus_; // those that follow a property
    std::map<NameId, QMenu*> popups_;
    std::vector<Bar> bars_;
    QMenu* toolBarsMenu_ = nullptr;
    QPointer<QMenuBar> menuBar_;
    QTimer placesTimer_, tidyTimer_;
    bool placesKnown_ = false;
};

}
