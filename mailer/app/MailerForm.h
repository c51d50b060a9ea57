#pragma once

#include <QMainWindow>
#include <map>
#include <memory>
#include <set>

#include "core/AccountEvents.h"
#include "core/Ref.h"
#include "ui/controls/CommandTable.h"
#include "ui/controls/GuiController.h"

class QMenu;

namespace mailer {

class Application;
class EmptyPane;
class FolderPane;
class FolderWork;
class MainStatusBar;
class PaneLayout;
class TMailFolder;
class TUser;

// The main window: menus and toolbars from the definitions, and between them the folders, the message list
// and the viewer.
class TMailerForm final : public QMainWindow, public IDynamicItemProvider {
    Q_OBJECT
public:
    // Makes everything; Open() shows it where it was last.
    explicit TMailerForm(Application& application);
    ~TMailerForm() override;

    void Open(bool minimised);
    // Brings the window to the front, from wherever it is.
    void Activate();

    // The panes; whoever fills one gives it a widget under the names that the definitions link menus and keys
    // to ("xtFolders", "XMLV"), and has the menus built again: Controller().RequestRebuild().
    EmptyPane& FoldersPane() { return *folders_; }
    EmptyPane& ListPane() { return *list_; }
    EmptyPane& ViewerPane() { return *viewer_; }
    MainStatusBar& StatusBar() { return *statusBar_; }
    FolderPane& Folders() { return *tree_; }

    // The commands of the window itself, of its message list and of its viewer, as its menus show them. Who
    // carries out those of a pane puts a CommandRunner on its collection.
    TPropertyCollection& Commands() { return *commands_; }
    TPropertyCollection& ListCommands() { return *listCommands_; }
    TPropertyCollection& ViewerCommands() { return *viewerCommands_; }
    static std::vector<NameId> CommandIds() { return IdsOf(kCommands); }

    // Jobs came, went or got on.
    void ShowConnections();

    std::vector<DynamicItem> Items(NameId query) override;

signals:
    // The user is done; everything that the window keeps is in the settings.
    void Closed();

protected:
    void closeEvent(QCloseEvent* event) override;

private:
    // AccountCommands.cpp
    void NewAccount(TProperty&);
    void DeleteAccount(TProperty&);
    void ChangeLogin(TProperty&);
    void GoToAccount(TProperty& account);
    void GetMail(TProperty&);
    void SendMail(TProperty&);
    void GetAllMail(TProperty&);
    void SendAllMail(TProperty&);
    void GetAndSendAll(TProperty&);
    void GetMailOf(TProperty& account);
    void SendMailOf(TProperty& account);
    void GetMailFor(TUser& account);
    void SendMailFor(TUser& account);

    // FolderCommands.cpp
    void NewFolder(TProperty&);
    void NewCommonFolder(TProperty&);
    void RenameFolder(TProperty&);
    void DeleteFolder(TProperty&);
    void MarkFolderRead(TProperty&);
    void EmptyFolder(TProperty&);
    void TidyFolder(TProperty& way);
    void MoveFolder(TProperty& direction);
    // The selected one; an account's row stands for its root folder.
    TMailFolder* SelectedFolder() const;
    void Select(const TMailFolder& folder);
    // The commands, the title and the status bar follow what is selected.
    void FollowFolder();

    void ChangeMasterPassword(TProperty&);
    void ChooseTheme(TProperty& theme);
    void Quit(TProperty&);
    void ShowAbout(TProperty&);
    void ShowStatusBar(TProperty& shown);
    void ShowViewer(TProperty& shown);
    void SplitWindow(TProperty& mode);

    static constexpr Command<TMailerForm> kCommands[] = {
        {"About"_id, &TMailerForm::ShowAbout},
        {"AccountChangePOP3"_id, &TMailerForm::ChangeLogin},
        {"AccountDelete"_id, &TMailerForm::DeleteAccount},
        {"AccountFetchAll"_id, &TMailerForm::GetAllMail},
        {"AccountFetchMailCurrent"_id, &TMailerForm::GetMail},
        {"AccountNew"_id, &TMailerForm::NewAccount},
        {"AccountSendAllQueued"_id, &TMailerForm::SendAllMail},
        {"AccountSendCheckAll"_id, &TMailerForm::GetAndSendAll},
        {"AccountSendMailCurrent"_id, &TMailerForm::SendMail},
        {"ChangeMasterPassword"_id, &TMailerForm::ChangeMasterPassword},
        {"Exit"_id, &TMailerForm::Quit},
        {"FolderAction"_id, &TMailerForm::TidyFolder},
        {"FolderCommonNew"_id, &TMailerForm::NewCommonFolder},
        {"FolderDelete"_id, &TMailerForm::DeleteFolder},
        {"FolderEmpty"_id, &TMailerForm::EmptyFolder},
        {"FolderMarkRead"_id, &TMailerForm::MarkFolderRead},
        {"FolderNew"_id, &TMailerForm::NewFolder},
        {"FolderRename"_id, &TMailerForm::RenameFolder},
        {"FolderTreeMoveDown"_id, &TMailerForm::MoveFolder},
        {"FolderTreeMoveIn"_id, &TMailerForm::MoveFolder},
        {"FolderTreeMoveOut"_id, &TMailerForm::MoveFolder},
        {"FolderTreeMoveUp"_id, &TMailerForm::MoveFolder},
        {"GetMailForAccount"_id, &TMailerForm::GetMailOf},
        {"SendMailForAccount"_id, &TMailerForm::SendMailOf},
        {"SetActiveAccount"_id, &TMailerForm::GoToAccount},
        {"ThemeSwitcher"_id, &TMailerForm::ChooseTheme},
        {"ViewMsgAuto"_id, &TMailerForm::ShowViewer},
        {"ViewStatusBar"_id, &TMailerForm::ShowStatusBar},
        {"WinSplitMode"_id, &TMailerForm::SplitWindow},
    };

    void ShowProblems();
    void ShowFolderMenu(QPoint place);
    void RestorePlace();
    void StorePlace() const;

    Application& application_;
    std::unique_ptr<TPropertyCollection> commands_, listCommands_, viewerCommands_;
    std::unique_ptr<CommandRunner<TMailerForm>> runner_;
    EmptyPane *folders_, *list_, *viewer_;
    PaneLayout* panes_;
    MainStatusBar* statusBar_;
    FolderPane* tree_;
    std::unique_ptr<FolderWork> folderWork_;
    // What became of the last job of an account that failed, by account and kind.
    std::map<std::pair<std::uint32_t, std::string_view>, std::string> problems_;
    std::set<std::uint32_t> ended_; // jobs in the list whose end was looked at
    EventWatcher events_, changes_;
};

}
