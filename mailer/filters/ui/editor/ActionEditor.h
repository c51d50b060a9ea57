#pragma once

#include <QMainWindow>
#include <set>

#include "filters/editing/RuleClipboard.h"
#include "filters/editing/RuleTree.h"
#include "ui/controls/CommandTable.h"

class QCheckBox;
class QComboBox;
class QLineEdit;
class QSplitter;
class QStackedWidget;

namespace mailer {
struct Services;
class TXTreeView;
}

namespace mailer::filters {

class RulePages;

// The changes that can be undone. Each is a function that undoes and redoes its change in turn, and returns
// false if it could not.
class TChangesController {
public:
    using Toggle = std::function<bool()>;

    // Does nothing while a change is being undone or redone.
    void Add(Toggle change);
    bool CanUndo() const { return done_ > 0; }
    bool CanRedo() const { return done_ < changes_.size(); }
    void Undo();
    void Redo();

private:
    bool Run(Toggle& change);

    std::vector<Toggle> changes_;
    std::size_t done_ = 0;
    bool isRunning_ = false;
};

// The window "Sorting Office": the rule sets of one account beside the pages of the selected rule. Changes of
// the tree are saved at once, those of a rule when another one is selected or the window is closed.
class TActionEditor final : public QMainWindow, private IDynamicItemProvider {
public:
    explicit TActionEditor(Services& services);
    ~TActionEditor() override;

    // These two return false if the edited rule cannot be saved, or the account or rule is not listed.
    bool SelectAccount(TUser& account);
    bool FocusRuleByUID(const std::string& uid, RuleSetKind preferred = RuleSetKind::Incoming);
    // Saves the edited rule. Returns false after telling the user why that failed.
    bool CommitRule(bool mayAsk = true);
    // Shows what other windows have done to the rules.
    void Refresh();

    TPropertyCollection& Commands() const { return *collection_; }

protected:
    void closeEvent(QCloseEvent* event) override;
    void changeEvent(QEvent* event) override;

private:
    void BuildControls();
    void ConnectTree();
    void FillAccounts();
    void ShowAccount(TUser& account);
    void FillTree(RulePlace focus);
    void LoadRule(RulePlace place);
    void FollowTreeFocus();
    const TMessageFilter* ShownRuleAt(RulePlace place) const;
    std::string KeyOf(RulePlace place) const;
    bool Show(const Result<RulePlace>& changed);
    void Record(const std::string& uid, std::function<bool()> toggle);
    void Search(bool backwards);
    bool FindRule(const QString& text, bool backwards, bool skipsFocused);

    // ActionEditorCommands.cpp
    static const Command<TActionEditor> kCommands[];
    static std::span<const Command<TActionEditor>> CommandTable();
    std::vector<DynamicItem> Items(NameId query) override;
    // Brings the place up to date and saves the edited rule. Returns false if that fails.
    bool Settle();
    bool InTree() const;
    bool InActions() const;
    void RecordPresence(std::string uid, std::optional<RemovedRule> removed = {});
    void DeleteRule();
    void AddAction(std::optional<TFilterAction> action);
    void PasteRules(const std::string& text);
    bool ConfirmPastedRules(TMsgFilterList& pasted);

    void Close(TProperty&);
    void CreateRule(TProperty& command);
    void CreateCondition(TProperty& command);
    void PopUpActions(TProperty&);
    void AddActionOfKind(TProperty& kind);
    void AddColour(TProperty& group);
    void AddPriority(TProperty& item);
    void EditAction(TProperty&);
    void EditColourGroups(TProperty&);
    void UndoOrRedo(TProperty& command);
    void Copy(TProperty& command);
    void Cut(TProperty& command);
    void Paste(TProperty&);
    void Delete(TProperty&);
    void Move(TProperty& command);
    void SearchOn(TProperty& command);
    void EditSearchText(TProperty& command);
    void RestoreFilters(TProperty&);

    bool HasSet(NameId) const { return place_.set != kOrphanSet; }
    bool HasRule(NameId) const { return !uid_.empty(); }
    bool HasActions(NameId) const { return !uid_.empty() && place_.set != RuleSetKind::SelectiveDownload; }
    bool CanEditAction(NameId) const;
    bool CanUndoOrRedo(NameId command) const;
    bool CanCopy(NameId command) const;
    bool CanDelete(NameId command) const;
    bool CanPaste(NameId) const;
    bool CanMove(NameId command) const;

    Services& services_;
    SortingOffices& offices_;
    std::optional<RuleTree> rules_;
    RulePlace place_;
    std::string uid_;       // of the rule on the pages; empty for none
    TMessageFilter edited_; // that rule as the tree shows it
    std::set<std::string> collapsed_;
    TChangesController changes_;
    bool discards_ = false, isBusy_ = false;

    QComboBox* accounts_;
    TXTreeView* tree_;
    QSplitter* splitter_;
    QStackedWidget* details_;
    RulePages* pages_;
    QLineEdit* search_;
    QCheckBox* refilter_;
    const std::unique_ptr<TPropertyCollection> collection_;
    CommandRunner<TActionEditor> runner_;
    EventWatcher pathWatcher_, accountWatcher_;
};

}
