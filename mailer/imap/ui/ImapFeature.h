#pragma once

#include <QPointer>
#include <QTimer>

#include "imap/folders/ImapService.h"
#include "msglist/selector/NewFolder.h"
#include "ui/controls/CommandTable.h"
#include "ui/shell/AccountWindows.h"
#include "ui/shell/Feature.h"
#include "ui/shell/Services.h"

namespace mailer::imap {

class TImapNewFolderManager;

// The feature that connects IMAP accounts: the client, its commands and its windows.
//
// Through Services::interfaces it provides ImapService, FetchRegistry, std::shared_ptr<const RemoteParts>,
// ServerMailboxes and JobDetails.
class ImapFeature final : public Feature,
                          private ServerFolderCommands,
                          private ServerMailboxes,
                          private JobDetails {
public:
    explicit ImapFeature(Services& services);
    ~ImapFeature() override;

    // Connects the accounts that do so at start-up.
    void Begin() override;
    bool RunSwitch(std::string_view line) override;
    void StopThreads() override { service_.Stop(); }

private:
    // ServerFolderCommands
    void Create(TMailFolder& parent, const std::string& name, Created done) override;
    void Rename(TMailFolder& folder, const std::string& name) override;
    void CheckDeletion(TMailFolder& folder, std::function<void()> allowed) override;
    void Delete(TMailFolder& folder) override;
    void ResetFolderList(TUser& account) override;
    // ServerMailboxes
    Result<std::string> EnsureMailbox(TUser& account, const std::string& mailbox, QWidget* owner) override;
    Result<std::string> MakePath(TUser& account, const std::string& path, QWidget* owner) override;
    // JobDetails
    QWidget* CreateJobPane(TMailConnectionCentreTask& job, QWidget* parent) override;

    void Connect(TProperty&);
    void Disconnect(TProperty&);
    void RefreshFolders(TProperty&);
    void ManageFolders(TProperty&);
    bool HasAccount(NameId) const { return bool(SelectedAccount()); }
    bool IsConnected(NameId) const;

    static const Command<ImapFeature> kCommands[];

    // Null unless it uses IMAP.
    Ref<TUser> SelectedAccount() const;
    // The same, after the user has entered its access password if it needs one. Null if that fails.
    Ref<TUser> UnlockedAccount() const;
    void ConnectOnDemand(TUser& account, TUser::ConnectTrigger trigger);
    void UpdateCommands();
    // Shows the error, if there is one.
    bool Check(const Status& outcome) const;
    void ShowUnsubscribedNotice(std::uint32_t accountNumber, std::size_t count);
    void ShowManager(const Ref<TUser>& account);
    void OfferServerFolders(std::uint32_t accountNumber, const std::vector<ServerFolderOffer>& offers);
    // Checks a name that the user gives a folder below or beside `neighbour`.
    bool CheckName(const TMailFolder& neighbour, const std::string& name) const;

    Services& services_;
    FetchRegistry fetching_;
    ImapService service_;
    std::shared_ptr<const RemoteParts> remoteParts_;
    CommandRunner<ImapFeature> runner_;
    std::map<std::uint32_t, QPointer<TImapNewFolderManager>> managers_; // By account number.
    QTimer visibilityCheck_;
    std::vector<Interfaces::Offer> offers_;
    std::vector<EventWatcher> watchers_;
};

}
