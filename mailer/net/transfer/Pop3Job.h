#pragma once

#include <map>
#include <set>

#include "net/pop3/Pop3Session.h"
#include "net/transfer/MailJob.h"

namespace mailer {

class MailReceiver;

// One check of a POP3 account. It fetches new messages into the Inbox and deletes messages on the server
// according to the account's settings.
class Pop3Job final : public MailJob {
public:
    // Which messages the user is shown before any is fetched. AsSet follows the account's settings.
    enum class Dispatch { Never, AsSet, NewOnly, All };
    struct Task {
        bool loginOnly = false; // Only log in, for servers that require this before sending.
        bool fetch = true;
        std::optional<std::string> urlUidl{}; // The one message that a pop:// link asks for.
        bool interactive = false; // The user is present and can correct a password that used to work.
        Dispatch dispatch = Dispatch::AsSet;
        // All folders with messages. Those of other accounts may have some that this one is about to fetch.
        std::vector<Ref<FolderHandle>> folders{};
    };
    Pop3Job(const TransferContext& context, Ref<TUser> account, Ref<FolderHandle> inbox, Task task);

    std::string_view Kind() const override { return "pop3"; }
    void Run(std::stop_token stop) override;
    void OnDisconnect(DisconnectKind kind) override;
    Conflict ConflictWith(TMailConnectionCentreTask& other) override;

    // Returns true once the login has succeeded.
    bool LoggedIn() const { return loggedIn_; }

private:
    class HistoryReader;
    // Returns whether the user has opened the session to do something on the server.
    bool IsOpenedByUser() const;
    // Reports to TransferContext::checked. Nothing that the user does on the server counts as a failed check.
    void NoteChecked(bool isServerThere);
    net::Pop3Options Options(std::stop_token stop);
    // The errors that these four return have been logged.
    Status ConfirmLogin(net::TPopSession& session);
    Status Check(net::TPopSession& session, HistoryReader& reader);
    // Lists the mailbox and marks what is to be fetched and deleted.
    Status ChooseMessages(net::TPopSession& session, HistoryReader& reader, net::TPopMsgList& list);
    Status ApplySelectiveDownload(net::TPopSession& session, net::TPopMsgList& list);

    Dispatch DispatchKind(const net::TPopMsgList& list) const;
    // Waits for the user's choices. Returns false if the user cancelled.
    Result<bool> AskDispatcher(net::TPopSession& session, net::TPopMsgList& list, Dispatch kind);
    // Updates the history and the pending deletions from the flags that the user chose.
    Status RememberChoices(const net::TPopMsgList& list, const std::vector<std::string>& spared);
    // Opens a stored message, wherever the rules have put it.
    void Open(const std::string& uidl, const ArrivedMessage& arrived);

    // These two remove entries from the account's history and pending deletions.
    Status KeepOnly(const net::RetrievalHistory& history, const std::vector<std::string>& deletionsRead);
    Status Forget(const std::set<std::string>& uidls);
    // Removes these lines from the account's deletion list.
    Status ForgetDeletions(const std::set<std::string>& lines);
    // Logs off, which makes the server carry out the deletions.
    Status Commit(net::TPopSession& session, const MailReceiver& receiver);

    // Logs an error and passes the status on.
    Status Logged(Status status);
    // Returns the folders to search for messages that are about to be fetched, or none for an ordinary check.
    std::vector<Ref<FolderHandle>> SearchedFolders() const;
    std::map<std::string, net::RetrievalHistory::Entry> FindWantedAgain() const;
    Status NoteWantedAgain(const net::TPopMsgList& list, const net::RetrievalHistory& history);
    // Returns the size above which only the beginning of a message is fetched, or 0 for none.
    std::uint64_t SizeLimit() const;
    void NoteHandled(int number);

    const Ref<FolderHandle> inbox_;
    const Task task_;
    std::stop_token stop_;
    std::map<std::string, std::string, std::less<>> unconfirmed_; // As in RetrievalHistory.
    std::set<std::string> requested_;       // The deletions in the account's list when the check began.
    std::set<std::string> receivedHeaders_; // See ReusedIds::Forget.
    bool userChose_ = false;                // The dispatcher has set the flags.
    std::atomic<bool> endSoon_ = false, loggedIn_ = false;
    std::atomic<std::shared_ptr<DispatchRound>> round_; // Set while the user chooses.
    // Whether the session has failed while the user was choosing. The other one is that of the session for
    // which this job has waited, if the user has opened that.
    const std::shared_ptr<std::atomic<bool>> isChoiceLost_ = std::make_shared<std::atomic<bool>>(false);
    std::shared_ptr<const std::atomic<bool>> awaitedChoice_;
};

}
