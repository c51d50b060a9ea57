#pragma once

#include <QDialog>
#include <functional>
#include <memory>

#include "templates/ui/QuickTemplateDraft.h"
#include "ui/controls/CommandTable.h"
#include "ui/tree/TreeNodes.h"

class QCheckBox;
class QLineEdit;
class QPushButton;
class QSplitter;
class QStackedWidget;

namespace mailer {
struct Services;
class TXShortcutEditor;
class TXTreeView;
}

namespace mailer::templates {

class TFr_Template;

// The window "Quick Templates": the accounts and their templates beside a template editor.
class TQTemplatesEditor final : public QDialog {
public:
    TQTemplatesEditor(Services& services, QWidget* owner);
    ~TQTemplatesEditor() override;

    // Called after templates were stored.
    std::function<void()> onStored;

    void SelectAccount(const TUser& account);
    // Does nothing for a locked account.
    void NewTemplate(const TUser& account, const std::string& text);
    // Shows the stored templates again, unless the user has changed something.
    void ReloadIfUnchanged();
    // Stores the changes when the program must exit without asking.
    bool SaveSilently();
    bool HasChanges() const { return IsDirty() || draft_.HasChanges(); }

    void done(int result) override;

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    using Id = QuickTemplateDraft::Id;

    QWidget* CreateEditors();
    void SetUpTree();
    void RestorePlacement();
    void StorePlacement();

    // Fills the tree from the draft, and selects and shows an item.
    void BuildTree(NodeData selected);
    void ShowFocusedItem();
    void ShowItem(NodeData item);
    Id ShownTemplate() const;
    Ref<TUser> AccountOf(NodeData item) const;

    QuickTemplateValues GetInput() const;
    bool IsDirty() const;
    // Moves the input into the draft. Returns false after refusing the handle.
    bool CommitEdits();
    // Stores the changes. Returns false after telling the user why that is not possible.
    bool ApplyChanges();
    void ToggleFlag(TreeNode node, int column);
    void Search(bool backwards, bool skipsFocused);

    static const Command<TQTemplatesEditor> kCommands[];
    void New(TProperty&);
    void Delete(TProperty&);
    void Undo(TProperty&);
    void Redo(TProperty&);
    void Close(TProperty&) { reject(); }
    void SearchAgain(TProperty& command) { Search(command.Id() == "QSearchPrev"_id, true); }
    bool IsAllowed(NameId command) const;
    void Step(Id id, void (QuickTemplateDraft::*step)());

    Services& services_;
    QuickTemplateDraft draft_;
    NodeData shown_;
    bool isFilling_ = false;

    QSplitter* splitter_;
    TXTreeView* tree_;
    QStackedWidget* pages_;
    QWidget* fields_;
    TFr_Template* frame_;
    QPushButton* create_;
    QLineEdit *name_, *handle_, *search_;
    QCheckBox *shared_, *forNew_, *forReplies_, *forForwards_;
    TXShortcutEditor *editorKey_, *newKey_, *replyKey_;

    const std::unique_ptr<TPropertyCollection> commands_;
    CommandRunner<TQTemplatesEditor> runner_;
};

}
