#pragma once

#include <QDialog>
#include <set>

#include "imap/folders/FolderChoices.h"
#include "imap/folders/ImapService.h"
#include "ui/controls/CommandTable.h"
#include "ui/shell/Services.h"

class QLabel;
class QPushButton;
class QTabBar;

namespace mailer {
class TXTreeView;
}

namespace mailer::imap {

// The modeless window with all folders of one account's server. Subscriptions and download settings are
// applied together; creating, renaming and deleting take effect at once. One request runs at a time.
class TImapNewFolderManager final : public QDialog {
public:
    TImapNewFolderManager(Services& services, ImapService& service, Ref<TUser> account);
    ~TImapNewFolderManager() override;

    // Reads the list from the server. Choices that have not been applied are kept.
    void Refresh();
    TPropertyCollection& Commands() { return *commands_; }

private:
    using Item = FolderChoices::Item;

    void BuildControls();
    // Closing asks about open choices; `done` does not.
    void reject() override;
    void done(int result) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

    void Create(TProperty&);
    void Rename(TProperty&);
    void Delete(TProperty&);
    void Reload(TProperty&);
    void Close(TProperty&) { close(); }
    void ApplyChanges(TProperty&) { Apply(false); }
    void Revert(TProperty&);
    void Subscribe(TProperty& value) { SetSubscribed(static_cast<int>(value.GetInt())); }
    void SetDownload(TProperty& choice);

    bool IsIdle(NameId = 0) const { return !isBusy_; }
    bool HasList(NameId) const { return !isBusy_ && listing_; }
    bool HasFocused(NameId) const { return !isBusy_ && Focused(); }
    bool CanRemove(NameId command) const;
    bool HasChanges(NameId = 0) const { return !isBusy_ && choices_.HasChanges(); }

    static const Command<TImapNewFolderManager> kCommands[];

    Item* Focused() const;
    std::string RawRoot() const { return account_->Get(AccountProperty::ImapRoot); }
    std::vector<ServerFolder> Folders() const;
    bool Confirm(const std::string& text, Buttons buttons);
    // 1 subscribes, 0 unsubscribes, and a negative value toggles each selected folder.
    void SetSubscribed(int value);
    void Apply(bool thenClose);
    void FinishApplying(std::vector<std::string> refusals, bool thenClose);
    // Runs the task and shows its listing. `then` gets the outcome; without it, an error is shown. Ignores
    // null.
    void Run(const TreeTask& task, std::function<void(const Status&)> then = {});
    // Shows the current tab, with a new listing if one is given. It keeps the expansion and the focus.
    void Fill(const FolderListing* listing = nullptr, std::string rawFocus = {});
    void UpdateState();

    Services& services_;
    ImapService& service_;
    const Ref<TUser> account_;
    FolderChoices choices_;
    std::optional<FolderListing> listing_;
    std::set<std::string> collapsed_; // Raw names.
    bool isBusy_ = false;

    QTabBar* const tabs_;
    TXTreeView* const tree_;
    QLabel* const status_;
    std::vector<std::pair<QPushButton*, NameId>> buttons_; // Each is enabled with its command.
    const std::unique_ptr<TPropertyCollection> commands_;
    CommandRunner<TImapNewFolderManager> runner_;
};

}
