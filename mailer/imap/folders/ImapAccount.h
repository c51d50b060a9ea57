#pragma once

#include <condition_variable>
#include <set>

#include "core/platform/ThreadGroup.h"
#include "imap/folders/Arrivals.h"
#include "imap/folders/MovedMessages.h"
#include "imap/folders/ShownFolders.h"
#include "imap/session/Session.h"
#include "store/folders/FetchRegistry.h"

namespace mailer {
class MailStore;
}

namespace mailer::imap {

class FolderTreeTask;
struct ServerFolderOffer;

// What all IMAP accounts share. Everything here must outlive their sessions.
struct ImapContext {
    const TransferContext& transfer;
    ConnectionCentre& centre;
    FetchRegistry* fetching = nullptr;
    SessionTiming timing = {};
    // Returns the ConditionFlag bits of the incoming rules for a folder, or nothing if no rule applies to it.
    // Called on worker threads.
    using RuleFlags = std::function<std::optional<unsigned>(const FolderHandle&, std::stop_token)>;
    RuleFlags incomingRuleFlags = {};
    // Asks whether the account with this number should use these folders. Called on the main thread.
    std::function<void(std::uint32_t account, const std::vector<ServerFolderOffer>&)> offerServerFolders = {};
    // Gets the number of folders that a new account does not show, because they are not subscribed. Called on
    // the main thread.
    std::function<void(std::uint32_t account, std::size_t count)> reportUnsubscribed = {};
    std::shared_ptr<ShownFolders> shown = std::make_shared<ShownFolders>();
};

// The IMAP side of one account: the mirrors of its folders and its session, which is started when work needs
// it. Safe from any thread.
class ImapAccount final : public SessionOwner, public std::enable_shared_from_this<ImapAccount> {
public:
    using Trigger = TUser::ConnectTrigger;
    using Session = TImapConnectionCentreMailTask;

    // `onListing` gets the folder list that the first session with a server reads in this run, and those of
    // UpdateFolderTree. It queues a task on the main thread that has the tree follow the list.
    ImapAccount(const ImapContext& context, MailStore& store, Ref<TUser> user,
                std::function<void(const FolderTreeTask&)> onListing);

    // The server accepts no dots in the names of folders. Learned from its refusals; for the main thread.
    bool refusesDots = false;
    std::mutex lostMail; // For KeepLostMail, which must copy nothing twice.

    const ImapContext& Context() const { return context_; }
    TUser& User() const { return *user_; }
    MailStore& Store() const { return store_; } // For the main thread.
    // Null if the folder is not one of its IMAP folders.
    Mirror FindMirror(std::uint32_t folder) const;
    std::vector<Mirror> Mirrors() const;
    // The server folder that the account uses as its Trash; may be null.
    Mirror Trash() const;
    void SetMirrors(std::map<std::uint32_t, Mirror> mirrors, Mirror inbox);
    KnownMessages& Known() { return known_; }
    MovedMessages& Moved() { return moved_; }
    Arrivals& Arrived() { return arrived_; }
    // The local copy of the folder holds every message that the server had there at that time, or if it is
    // not complete, those that the server can read.
    void OnListed(const Mirror& mirror, Arrivals::Time begin, bool isComplete = true);

    // Null if there is no session, or if it is ending.
    std::shared_ptr<Session> GetSession() const;
    // Returns whether a connection is logged in.
    bool IsConnected() const;
    // Returns whether the session has lost its server and waits for it.
    bool IsAway() const;
    // Returns whether the session has lost its server, or has waited for its first answer for a while.
    bool IsUnreachable() const;
    // Returns whether there is a session, after starting one if the account's settings allow it for this
    // reason.
    bool WillExecuteImapAction(Trigger trigger);
    // Queues a task; without a trigger, only in a session that exists. If that fails, the task ends with an
    // error.
    void Add(const Task& task, std::optional<Trigger> trigger = {});
    // Queues a task and waits for its outcome; see TImapCmdTask::Wait.
    Status Run(const Task& task, std::optional<Trigger> trigger, const std::function<bool()>& mustStop = {});
    // Sends the folder's pending changes now if the account may connect, otherwise with its next session.
    void SendChanges(const Mirror& mirror);
    // Has the next session fetch the text of a message that the user wanted to read.
    void FetchWhenConnected(const Mirror& mirror, MessageNumber number);
    // Updates the counters of all folders and lists those that have changed. Looks for missing ones too.
    void CheckFolders(bool isBackground);

    // Lists the server's folders, and waits until the tree follows them. Not for the main thread.
    Status UpdateFolderTree(TImapThread& connection);

    // Keep the result while a list of the server's folders is being read, and until the tree follows it.
    // Meanwhile, no check takes a missing folder for one that is back: another may have got its name.
    std::shared_ptr<const void> HoldMissingFolders() const { return missingFolders_; }
    bool HoldsMissingFolders() const { return missingFolders_.use_count() > 1; }

    // Runs work that waits for actions or tasks, such as rules.
    void StartThread(std::function<void(std::stop_token)> work) {
        threads_.Start("imap rules", std::move(work));
    }
    std::stop_token StopToken() const { return stop_.get_token(); }
    // No session is started afterwards, and tasks that are waited for are cancelled.
    void RequestStop() { stop_.request_stop(); }
    void JoinThreads() { threads_.Stop(); }
    // Runs the arrival hooks on the folder's messages that await them. `firstNew` is the lowest number that
    // the caller has just added, or 0.
    void StartFiltering(const Mirror& mirror, MessageNumber firstNew);
    // The hooks could not deal with all messages of the folder, for example because a rule asks a missing
    // address book, or the server has not sent a text. RetryHooks starts them again.
    void NoteWaiting(const Mirror& mirror);
    void RetryHooks();

    // SessionOwner
    void OnLoggedIn() override;
    void OnRefreshDue() override { CheckFolders(true); }
    void OnOutOfStep(const std::shared_ptr<Mailbox>& mailbox) override;
    void OnFlagsUnknown(const std::shared_ptr<Mailbox>& mailbox) override;
    std::shared_ptr<Mailbox> Inbox() override;
    std::vector<std::shared_ptr<Mailbox>> Shown() override;
    void OnCheckDue(const std::shared_ptr<Mailbox>& mailbox) override;
    void OnOutdated() override;

private:
    struct Filtering {
        MessageNumber firstNew = 0;
        bool again = false;
    };
    // Has the session's status show whether rules run. The exit waits for them by that.
    void ShowFiltering();
    // Rules can name only the Inbox, so a message that it shows too meets the rules there. Waits until the
    // Inbox has been listed and its rules have run, but not for long.
    void WaitForInboxRules(std::stop_token stop);

    const ImapContext& context_;
    MailStore& store_;
    const Ref<TUser> user_;
    const std::function<void(const FolderTreeTask&)> onListing_;
    std::stop_source stop_;
    std::atomic<bool> hasListedFolders_ = false;
    const std::shared_ptr<const void> missingFolders_ = std::make_shared<int>(); // See HoldMissingFolders.
    KnownMessages known_;
    MovedMessages moved_{*this};
    Arrivals arrived_;

    std::mutex showingMutex_; // Keeps the reports of ShowFiltering in order. Taken before `mutex_`.
    std::condition_variable_any inboxChanged_; // Signals changes of `inboxListings_` and `filtering_`.
    mutable std::mutex mutex_;                 // Guards everything below but the threads.
    std::map<std::uint32_t, Mirror> mirrors_;
    Mirror inbox_;
    std::uint64_t inboxListings_ = 0; // How often the Inbox has been listed.
    Arrivals::Time inboxListed_{};    // When the last of these listings began.
    std::string server_;              // GetServerAndUserKey at the last login
    std::weak_ptr<Session> session_;
    std::map<Mirror, Filtering> filtering_;               // The folders that have a filter thread.
    std::set<Mirror> waiting_;                            // See NoteWaiting.
    std::map<Mirror, std::vector<MessageNumber>> wanted_; // See FetchWhenConnected.
    platform::ThreadGroup threads_;
};

}
