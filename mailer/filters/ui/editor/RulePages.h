#pragma once

#include <QTabWidget>
#include <functional>

#include "filters/rules/FilterList.h"
#include "store/accounts/Account.h"

class QLineEdit;
class QListWidget;
class QPushButton;

namespace mailer {
struct Services;
class FolderView;
class SettingsPage;
class TXTVCheckListBox;
}

namespace mailer::filters {

class TConditionFrame;
class TDialogController;

// The pages on which one rule is edited. They hold a working copy; nothing is saved here.
class RulePages final : public QTabWidget {
    Q_OBJECT
public:
    explicit RulePages(Services& services);
    ~RulePages() override;

    void Load(TUser& account, RuleSetKind set, const TMessageFilter& rule);
    // Returns the rule as the pages show it.
    TMessageFilter Read() const;
    bool IsModified() const { return isModified_; }
    void SetSaved() { isModified_ = false; }
    // For a shared rule: makes the checked accounts run it, and no others.
    void StoreSharing() const;
    void FollowPath(std::string_view oldPath, std::string_view newPath);

    TConditionFrame& Conditions() const { return *conditions_; }
    void ShowGeneral();
    void FocusName();
    // Changes a check box of the options page as a click does.
    void Toggle(const char* checkBox);

    QListWidget& ActionList() const { return *actionList_; }
    QPushButton& AddButton() const { return *addButton_; }
    const TFilterAction* SelectedAction() const;
    bool CanEditAction() const;
    void AddActions(const std::vector<TFilterAction>& actions);
    void EditAction();
    void DeleteAction();
    bool CanMoveAction(int step) const;
    void MoveAction(int step);

    // Receives every change that can be undone, as a function that undoes and redoes it in turn. It must be
    // called while the same rule is loaded.
    std::function<void(std::function<void()> toggle)> record;

signals:
    void Changed();
    void ActionSelected();

private:
    QWidget* MakeGeneralPage();
    QWidget* MakeActionPanel();
    QWidget* MakeFoldersPage();
    QWidget* MakeSharePage();
    void WatchControls();
    void ExchangeOptions(bool shows, TMessageFilter& rule) const;
    void LoadFolders();
    void ShowStatistics();
    void CheckHotkey();
    void NoteChange();
    void ChangeActions(int selected, const std::function<void(std::vector<TFilterAction>&)>& change);
    void ShowActions(int selected);

    Services& services_;
    Ref<TUser> account_;
    TMessageFilter draft_; // Its actions are always up to date; the controls hold the rest.
    bool isModified_ = false, isLoading_ = false, areFoldersChanged_ = false;
    int sendType_ = 0;

    QWidget *general_, *actionPanel_, *folders_, *share_;
    SettingsPage *download_, *options_, *folderChoice_, *statistics_;
    QLineEdit *name_, *tag_;
    TConditionFrame* conditions_;
    QListWidget* actionList_;
    QPushButton *addButton_, *editButton_, *deleteButton_;
    FolderView* folderTree_;
    TXTVCheckListBox* users_;
};

}
