#pragma once

#include <map>
#include <memory>
#include <vector>

#include "net/transfer/MailCheckers.h"
#include "net/transfer/SmtpJob.h"

namespace mailer {

// Starts the jobs that fetch and send mail. All calls are made on the main thread and return at once; the
// connection centre shows the progress.
class MailTransfer {
public:
    // Registers the POP3 handler with `checkers`. All arguments must outlive this object, and the centre must
    // be shut down before the context is destroyed.
    MailTransfer(const TransferContext& context, MailStore& store, ConnectionCentre& centre,
                 MailCheckers& checkers);

    // Starts a check, unless an equal one is already waiting or running.
    bool CheckPop3(TUser& account, Pop3Job::Task task = {});
    // Sends these messages, or all queued ones if `numbers` is empty. Returns false if nothing is queued or
    // the account has no SMTP server.
    bool Send(TUser& account, std::vector<MessageNumber> numbers = {});
    // Notes these messages, or all queued ones if `numbers` is empty, to be sent by the next attempt that is
    // made by itself; see TransferContext::notSent. Returns false if there are none.
    bool SendLater(TUser& account, std::vector<MessageNumber> numbers = {});
    // Records what became of the messages that an earlier run was sending when it ended, before the user can
    // change them. Those that have not left are noted to be sent.
    void SettleEarlierRun(TUser& account);
    // Moves messages to Sent that could not be moved when they were sent. Returns false if there are none.
    bool FileSent(TUser& account);
    // Returns the number of messages in the Outbox that are neither parked nor deleted.
    static std::size_t CountQueued(const MailStore& store, const TUser& account) {
        return ListQueued(store, account).size();
    }
    // Whether the user has cancelled the login of the last POP3 or SMTP job. It asks again only when the user
    // wants it.
    bool WasLoginCancelled(const TUser& account, LogCategory jobs) const {
        return context_.cachedLogins->WasCancelled(account, jobs);
    }

    // Returns the job that sends for an Exchange account. If unset, such an account cannot send.
    std::function<ConnectionCentre::Job(TUser&, SmtpJob::Folders, std::vector<MessageNumber>)>
        makeExchangeJob;
    // Decides about a check that would open the dispatcher of a locked account, and returns nothing to skip
    // it. If unset, mail is fetched without the dispatcher.
    std::function<std::optional<Pop3Job::Dispatch>(TUser&)> chooseLockedDispatch;

private:
    static std::vector<MessageNumber> ListQueued(const MailStore& store, const TUser& account);

    const TransferContext& context_;
    MailStore& store_;
    ConnectionCentre& centre_;
};

}
