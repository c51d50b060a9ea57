#pragma once

#include <QDialog>
#include <map>
#include <set>

#include "ui/controls/GuiController.h"
#include "ui/definitions/LayoutEditor.h"

class QCheckBox;
class QComboBox;
class QPushButton;
class QToolButton;
class QTreeWidget;
class QTreeWidgetItem;

namespace mailer {

class CommandTree;

// The dialog in which the user arranges a window's menus, toolbars and shortcuts: the bars on the left, all
// commands in the middle, and the chosen bar's items on the right. A second tab lists all shortcuts.
class CustomizeWindow final : public QDialog {
    Q_OBJECT
public:
    // Starts with the given layout, or with the window's first one for 0.
    CustomizeWindow(TGUIController& controller, QWidget* window, NameId layout);
    ~CustomizeWindow() override;

    void accept() override;
    void done(int result) override;
    void reject() override;

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    struct Bar {
        NameId layoutCollection;
        TLayoutCollection::Entry entry;
        bool placementChanged = false;
    };

    QWidget* MakeArrangePage();
    QWidget* MakeShortcutsPage();
    QWidget* MakeOptionsPage();
    QWidget* MakeButtons();
    void FillBars(NameId focused);
    CommandTree* MakeCommandTree() const;
    void FillLayout(const NodePath& focused);
    void FillShortcuts();
    void FollowShortcutTree();

    Bar* CurrentBar();
    LayoutEditor& EditorOf(const Bar& bar);
    LayoutEditor* CurrentEditor();
    NodePath CurrentPlace() const;
    LayoutNode* CurrentNode();
    // Returns whether the current node has a next (1) or previous (-1) sibling.
    bool HasNeighbour(int step) const;
    bool HasChanges() const;
    void UpdateButtons();

    void Insert(LayoutNode node, bool intoCurrent);
    void InsertSubmenu();
    void Change(const std::function<void(ItemAttributes&)>& change);
    void Rename();
    void EditHint();
    void ChooseImage();
    void EditShortcuts(const QKeySequence& proposed = {});
    // Returns the caption of another command that has the key.
    QString OwnerOf(const QKeySequence& key, const ItemReference& except);
    void RemoveShortcuts(const BoundItem& command, const std::set<std::string>& removed);
    void NewToolBar();
    void RenameToolBar();
    void DeleteToolBar();
    void Restore();
    void SetSmallGlyphs(bool small);

    TGUIController& controller_;
    TPropertyManager& manager_;
    QWidget* target_;
    std::vector<Bar> bars_;
    std::map<NameId, LayoutEditor> editors_;
    std::vector<Bar> deleted_;

    CommandTree* commands_;
    QTreeWidget *barTree_, *layoutTree_, *shortcutTree_;
    QComboBox* imageSize_;
    QToolButton *insert_, *remove_, *separator_, *submenu_, *up_, *down_;
    QPushButton *rename_, *hint_, *image_, *shortcuts_, *renameBar_, *deleteBar_, *restore_;
    QCheckBox *hidden_, *captions_, *menuIcons_, *simpleShortcuts_;
};

}
