#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <set>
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

    // The connection has broken at a message. In this run, it is sent after the others, because two such
    // messages end an attempt.
    void NoteBreak(const TUser& account, MessageNumber message);
    bool HasBroken(const TUser& account, MessageNumber message);

private:
    struct Requests {
        Messages messages;
        std::unique_ptr<SendingJournal> journal; // Null while there are no messages.
        std::set<MessageNumber> broken;
    };
    // Reads what an earlier run has left when it is first called for an account.
    Requests& Find(const TUser& account);

    std::mutex mutex_; // Guards accounts_.
    std::map<std::uint32_t, Requests> accounts_;
};

}
