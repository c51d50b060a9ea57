#pragma once

#include <functional>
#include <span>
#include <stop_token>

#include "net/pop3/MessageList.h"
#include "store/actions/ArrivalHook.h"

namespace mailer {

// The rules that take part in fetching and sending. Called on the jobs' threads. Incoming rules run through
// ArrivalHook instead.
class TransferRules {
public:
    // Decides about the messages that are marked for retrieval. Those that a rule matches get the flag
    // FilterMatched and lose Retrieve; they get Delete, or lose Present if the next check is to see them
    // again. `readHeaders` is called first, and only if the account has such rules.
    virtual Status ApplySelectiveDownload(const Ref<FolderHandle>& inbox, net::TPopMsgList& list,
                                          const std::function<Status()>& readHeaders,
                                          std::stop_token stop) = 0;

    // Runs the outgoing rules on sent messages that are still in the Outbox, and fills in their outcomes.
    // A message whose rule waits long for a program is moved to `sent`, where its run goes on.
    virtual void FilterSent(std::span<ArrivedMessage> messages, const Ref<FolderHandle>& sent,
                            std::stop_token stop) = 0;

    // Returns the index of the first of the condition texts that the message meets, or their count if it
    // meets none. An error means that this cannot be decided, for example because an address book is missing.
    virtual Result<std::size_t> FindFirstMatch(std::span<const std::string> conditions,
                                               const Ref<FolderHandle>& folder, MessageNumber number) = 0;

protected:
    ~TransferRules() = default;
};

}
