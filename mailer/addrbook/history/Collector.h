#pragma once

#include <memory>
#include <span>
#include <vector>

#include "addrbook/history/MailHistory.h"
#include "core/Property.h"
#include "core/platform/Clock.h"
#include "message/rfc822/AddressList.h"
#include "store/actions/ArrivalHook.h"

namespace mailer::addrbook {

// Whether the addresses in an account's mail are collected.
inline constexpr Property<bool> kCollectAddresses{33215, "CollectAddresses", true};

// Adds the senders of incoming and the recipients of outgoing mail to the address history, as far as the
// settings, the account and the do-not-track list allow. It is called on the threads of the mail jobs. A
// failure is logged and never affects the mail.
class HistoryCollector {
public:
    HistoryCollector(TMailHistory& history, const Settings& settings, const platform::Clock& clock)
        : history_(history), settings_(settings), clock_(clock) {}

    // Collects from now on, after the spam checkers and before the filters. This object must outlive the
    // jobs.
    void Register(ArrivalHooks& hooks);
    // Called when the server has taken a message for these recipients.
    void MessageSent(const TUser& account, std::span<const NameAndAddress> recipients);

private:
    class Hook;
    void Add(std::vector<TMailHistoryItem> items);

    TMailHistory& history_;
    const Settings& settings_;
    const platform::Clock& clock_;
};

}
