#pragma once

#include <set>
#include <vector>

#include "message/rfc822/SendableMessage.h"
#include "net/smtp/SmtpSession.h"
#include "net/transfer/Pop3Job.h"
#include "net/transfer/SendingJournal.h"

namespace mailer {

// Sends messages of an account's Outbox, and files each by what became of it: delivered ones move to Sent,
// refused ones are parked with the reason in their memo, and those that met a dead connection simply wait for
// the next time.
class SmtpJob final : public MailJob {
public:
    struct Folders {
        Ref<FolderHandle> outbox, sent;
        std::vector<std::filesystem::path> attachments; // where files that old messages name may lie
    };
    // Without numbers: whatever the Outbox holds when the job starts.
    SmtpJob(const TransferContext& context, Ref<TUser> account, Folders folders,
            std::vector<MessageNumber> numbers);

    std::string_view Kind() const override { return "smtp"; }
    void Run(std::stop_token stop) override;
    void OnDisconnect(DisconnectKind kind) override {
        endSoon_ = endSoon_ || kind == DisconnectKind::AfterThisStep;
    }
    Conflict ConflictWith(TMailConnectionCentreTask& other) override;

    int SentCount() const { return sent_; }

private:
    struct Item {
        MessageNumber number = 0;
        std::uint32_t flags = 0;
        std::string sender, subject;
        Envelope envelope;
        std::vector<std::shared_ptr<ByteFile>> pieces; // more than one when it travels in several messages
        std::uint64_t size = 0;
        bool deliveryStatus = false;
    };

    net::SmtpOptions Options(std::stop_token stop);
    void KeepLogin(const net::Login& login) override;
    std::vector<Item> Prepare();
    // Puts right what a run left that was ended by force.
    void SettleEarlierRun();
    Result<bool> PrepareItem(const MessageRecord& record, Item& item);
    // False when the session is over.
    bool SendItem(net::TSmtpSession& session, const Item& item);
    void ExplainFailure(const net::TSmtpSession& session, const Item& item, const net::SmtpReport& report,
                        std::size_t piecesSent);
    void NoteTaken();
    // Moves what the server has taken to Sent, many at a time. False when something stayed behind.
    bool FileTaken();
    // Takes the messages that the outgoing rules have moved or deleted out of toFile_.
    void ApplyOutgoingRules();
    void Change(MessageNumber number, const MessageValues& values);
    void Park(MessageNumber number, const std::string& note);

    const Folders folders_;
    const std::vector<MessageNumber> numbers_;
    SendingJournal journal_;
    std::stop_token stop_;              // of Run
    std::vector<MessageNumber> toFile_; // the filing thread's while messages are sent
    platform::RequestQueue filing_;
    std::atomic<bool> filingFailed_ = false;
    std::mutex sentMutex_; // guards the next one
    std::vector<MessageNumber> sentNow_;
    std::atomic<bool> endSoon_ = false;
    std::atomic<int> sent_ = 0;
};

}
