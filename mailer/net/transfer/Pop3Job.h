#pragma once

#include "net/pop3/Pop3Session.h"
#include "net/transfer/ForgottenMessages.h"
#include "net/transfer/MailJob.h"

namespace mailer {

// One check of a POP3 account: fetches what is new into the Inbox, and deletes on the server what the account
// wants to have deleted there.
class Pop3Job final : public MailJob {
public:
    struct Task {
        bool loginOnly = false; // before sending, for servers that want that
        bool fetch = true;
        std::optional<std::string> urlUidl{}; // asked for by a pop:// address: this message alone
        bool interactive = false; // somebody is there who can correct a password that worked before
    };
    Pop3Job(const TransferContext& context, Ref<TUser> account, Ref<FolderHandle> inbox, Task task);

    std::string_view Kind() const override { return "pop3"; }
    void Run(std::stop_token stop) override;
    void OnDisconnect(DisconnectKind kind) override {
        endSoon_ = endSoon_ || kind == DisconnectKind::AfterThisStep;
    }
    Conflict ConflictWith(TMailConnectionCentreTask& other) override;

    // For jobs that wait for this one's login.
    bool LoggedIn() const { return loggedIn_; }
    int StoredCount() const { return stored_; }

private:
    class Receiver;
    net::Pop3Options Options(std::stop_token stop);
    ::mailer::Status Check(net::TPopSession& session);
    ::mailer::Status Keep(const net::RetrievalHistory& history);
    // Also finds the messages that may be here without their notes.
    ForgottenMessages SkipWhatIsHere(net::TPopMsgList& list);
    ::mailer::Status ApplySelectiveDownload(net::TPopSession& session, net::TPopMsgList& list);

    const Ref<FolderHandle> inbox_;
    const Task task_;
    std::stop_token stop_;
    std::atomic<bool> endSoon_ = false, loggedIn_ = false;
    std::atomic<int> stored_ = 0;
};

}
