#pragma once

#include <QDialog>
#include <map>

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

// Where the user arranges the menus, toolbars and shortcuts of a window: the bars on the left, all commands
// in the middle, what the chosen bar shows on the right.
class CustomizeWindow final : public QDialog {
    Q_OBJECT
public:
    // Shows that layout first; 0: the window's first one.
    CustomizeWindow(TGUIController& controller, QWidget* window, NameId layout);

    void accept() override;
    void done(int result) override;
    void reject() override;

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    struct Bar {
        NameId layoutCollection;
        TLayoutCollection::Entry entry;
    };

    QWidget* MakeArrangePage();
    QWidget* MakeOptionsPage();
    QWidget* MakeButtons();
    void FillBars(NameId focused);
    std::vector<const CollectionDefinition*> Collections() const;
    void FillLayout(const NodePath& focused);
    void AddNodes(QTreeWidgetItem* parent, const std::vector<LayoutNode>& nodes);

    Bar* CurrentBar();
    LayoutEditor* CurrentEditor();
    NodePath CurrentPlace() const;
    LayoutNode* CurrentNode();
    bool HasChanges() const;
    void UpdateButtons();

    void Insert(LayoutNode node);
    void InsertSubmenu();
    void Change(const std::function<void(ItemAttributes&)>& change);
    void Rename();
    void ChooseImage();
    void EditShortcuts(const QKeySequence& proposed = {});
    // The caption of another command that has the key.
    QString OwnerOf(const QKeySequence& key, const ItemReference& except);
    void NewToolBar();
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
    QTreeWidget *barTree_, *layoutTree_;
    QComboBox* imageSize_;
    QToolButton *insert_, *remove_, *separator_, *submenu_, *up_, *down_;
    QPushButton *rename_, *image_, *shortcuts_, *deleteBar_, *restore_;
    QCheckBox *hidden_, *captions_, *menuIcons_, *simpleShortcuts_;
};

}
