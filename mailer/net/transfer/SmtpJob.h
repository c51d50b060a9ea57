#pragma once

#include <optional>
#include <vector>

#include "net/jobs/Resting.h"
#include "net/smtp/SmtpSession.h"
#include "net/transfer/Pop3Job.h"
#include "net/transfer/SendFailures.h"
#include "net/transfer/SendingJournal.h"
#include "store/accounts/SmtpServer.h"

namespace mailer {

class OutboxFiler;
struct OutgoingMessage;

// Sends messages from an account's Outbox. Delivered messages move to Sent, and those that the server refuses
// stay queued. A message is parked if the account's rules forbid it, or if sending it again could deliver it
// twice.
class SmtpJob final : public MailJob, public SendFailures, public LingeringJob {
public:
    struct Folders {
        Ref<FolderHandle> outbox, sent;
        std::vector<std::filesystem::path> attachments; // Searched for files that messages only name.
    };
    // Divides the messages among the servers that have a filter. The job takes those whose first matching
    // condition is the one at `index`; an index past the end takes those that match none, and reports those
    // for which this cannot be decided. They stay in the Outbox.
    struct Route {
        std::vector<std::string> conditions;
        std::size_t index;
        std::optional<TSmtpServer> server; // If unset, the account's chosen server is used.
    };
    // If `numbers` is empty, the job sends whatever is queued when it starts.
    SmtpJob(const TransferContext& context, Ref<TUser> account, Folders folders,
            std::vector<MessageNumber> numbers, Route route = {});
    // Makes a job that sends nothing. It only records what became of the messages that a crashed run was
    // sending, and notes the messages in `forLater` to be sent by a later attempt.
    static std::shared_ptr<SmtpJob> MakeSettling(const TransferContext& context, Ref<TUser> account,
                                                 Folders folders, std::vector<MessageNumber> forLater = {});

    std::string_view Kind() const override { return "smtp"; }
    void Run(std::stop_token stop) override;
    void OnDisconnect(DisconnectKind kind) override {
        endSoon_ = endSoon_ || kind == DisconnectKind::AfterThisStep;
    }
    void OnEnded() override {
        if (!StartTime() && IsCancelled()) DropRequests(folders_.outbox, numbers_);
    }
    Conflict ConflictWith(TMailConnectionCentreTask& other) override;
    bool IsLingering() const override { return isLingering_; }

    int SentCount() const { return sent_; }

private:
    // Returns the job's name.
    std::string Describe() const;
    // Adds messages to a waiting job.
    void Take(const std::vector<MessageNumber>& numbers);
    net::SmtpOptions Options(std::stop_token stop);
    // Returns the account's settings with those of the route's server in place.
    TDataContainer ServerSettings() const;
    bool UsesMailboxLogin() const override;
    net::Login OwnLogin(const TDataContainer& server) const;
    std::string LoginHost() const override { return ServerSettings().Get(AccountProperty::SmtpHost); }
    std::string LoginPlace() const override;
    void KeepLogin(const net::Login& login) override;
    void OnLoginAccepted(const net::Login& login) override;
    Status CheckPreconditions();
    Result<std::vector<MessageRecord>> FindQueued();
    bool IsQueued(MessageNumber number) const;
    // Returns nothing if the message cannot be sent or is no longer queued.
    std::optional<OutgoingMessage> Prepare(MessageNumber number, OutboxFiler& filer);
    void Send(net::TSmtpSession& session, const OutgoingMessage& message, OutboxFiler& filer);
    net::SmtpReport SendPiece(net::TSmtpSession& session, const OutgoingMessage& message, std::size_t index,
                              const std::vector<std::string>& recipients, OutboxFiler& filer);
    // Keeps the first problem as the job's error.
    void NoteProblem(const std::string& text);
    // The same for a message that stays in the Outbox.
    void NoteProblem(MessageNumber number, SendFailure failure, OutboxFiler& filer);

    const Folders folders_;
    std::vector<MessageNumber> numbers_; // It only changes on the main thread, while the job waits.
    const Route route_;
    bool onlySettles_ = false;
    std::atomic<bool> endSoon_ = false, isLingering_ = false;
    std::atomic<int> sent_ = 0;
    std::map<MessageNumber, std::string> undecided_; // See Route.
    std::string sessionProblem_;                     // Why the connection has ended before its time.
    bool mayRetrySession_ = true; // Whether the messages after it may leave without the user's help.
    int hangUps_ = 0;             // At how many messages in a row the connection has ended.
    // For the next connection, because the account may not store the login. The password is sealed.
    net::Login accepted_;
    std::string acceptedPlace_; // The server and the stored login for which it is meant.
    std::vector<UnsentMessage> unsent_;
};

}
