#pragma once

#include "backup/mapi/Mapi.h"
#include "net/transfer/MailJob.h"
#include "net/transfer/SmtpJob.h"
#include "store/accounts/AccountValues.h"

namespace mailer {
class MailStore;
}

namespace mailer::exchange {

class MapiSession;

// The sentence that says that there is no provider, and what to do instead.
std::string UnavailableText(const TUser& account);

// One session with an account's Exchange store. The sessions of an account never run at the same time.
class TMapiConnectionCentreTask : public MailJob {
public:
    void Run(std::stop_token stop) final;
    Conflict ConflictWith(TMailConnectionCentreTask& other) final;
    void OnDisconnect(DisconnectKind kind) final;

protected:
    // Without a provider the job fails with UnavailableText. The provider must outlive the job.
    TMapiConnectionCentreTask(const TransferContext& context, Ref<TUser> account,
                              mapi::TMapiInterface* provider, LogCategory category);

    // Returns false if there is nothing to log on for.
    virtual bool Prepare(std::stop_token stop) = 0;
    virtual void Transfer(MapiSession& session, KnownIds& keys, std::stop_token stop) = 0;
    // Called after Prepare has succeeded, even if the logon failed.
    virtual void Conclude() = 0;
    virtual bool IsCoveredBy(const TMapiConnectionCentreTask& other) const = 0;

    // Logs a line, and makes the job count as failed if it is an error. Any thread.
    void Note(LogLevel level, const std::string& text);
    // Returns true if the session was interrupted or had no network, so that the same may work later.
    bool MayRetry() const { return end_.stop_requested() || isServerAway_; }

private:
    mapi::TMapiInterface* const provider_;
    std::stop_source end_;
    bool isServerAway_ = false;
};

// Returns the job that copies the new messages of all mail folders. The store must outlive it.
ConnectionCentre::Job CreateReceiveTask(const TransferContext& context, Ref<TUser> account,
                                        mapi::TMapiInterface* provider, MailStore& store);

// Returns the job that submits these messages of the Outbox, or all queued ones if `numbers` is empty.
ConnectionCentre::Job CreateSendTask(const TransferContext& context, Ref<TUser> account,
                                     mapi::TMapiInterface* provider, SmtpJob::Folders folders,
                                     std::vector<MessageNumber> numbers);

}
