#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "net/transfer/SendingJournal.h"
#include "store/accounts/Account.h"

namespace mailer {

// Records which messages of an Outbox are to be sent now, until an attempt to do so has ended. What is still
// recorded at the next start was interrupted by the end of the program, and is then sent by itself. Other
// queued messages wait for the user. Thread-safe.
class SendRequests {
public:
    enum class From { ThisRun, EarlierRun };
    using Messages = std::map<MessageNumber, From>;

    void Add(const TUser& account, const std::vector<MessageNumber>& messages);
    void Remove(const TUser& account, const std::vector<MessageNumber>& messages);
    Messages List(const TUser& account);

private:
    struct Requests {
        Messages messages;
        std::unique_ptr<SendingJournal> journal; // Null while there are no messages.
    };
    // Reads what an earlier run has left when it is first called for an account.
    Requests& Find(const TUser& account);

    std::mutex mutex_; // Guards accounts_.
    std::map<std::uint32_t, Requests> accounts_;
};

}
