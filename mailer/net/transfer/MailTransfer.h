#pragma once

#include <map>
#include <memory>
#include <vector>

#include "net/transfer/MailCheckers.h"
#include "net/transfer/SmtpJob.h"

namespace mailer {

// Starts the jobs that fetch and send. On the main thread; everything comes back at once, and what happens is
// seen in the connection centre.
class MailTransfer {
public:
    // Registers the POP3 client with the mail checkers. All outlive this object, and the centre is shut down
    // before the context goes.
    MailTransfer(const TransferContext& context, MailStore& store, ConnectionCentre& centre,
                 MailCheckers& checkers);

    // A check that is waiting or running already is not started twice.
    bool CheckPop3(TUser& account, Pop3Job::Task task = {});
    // Without numbers: everything that waits in the Outbox. False when nothing waits there, or the account
    // has no server to send through.
    bool Send(TUser& account, std::vector<MessageNumber> numbers = {});
    // Messages in an Outbox that would be sent now.
    static std::size_t CountQueued(const MailStore& store, const TUser& account);

private:
    const TransferContext& context_;
    MailStore& store_;
    ConnectionCentre& centre_;
};

}
