#pragma once

#include <map>
#include <optional>
#include <string_view>
#include <vector>

#include "core/UserPrompts.h"
#include "net/transfer/MailTransfer.h"

namespace mailer {

// Which accounts are checked, and whose Outbox is sent: when the user asks, and by itself when an account is
// due. Main thread; everything comes back at once.
class MailRounds {
public:
    // Periods begin now.
    MailRounds(MailStore& store, MailCheckers& checkers, MailTransfer& transfer, UserPrompts& prompts,
               const platform::Clock& clock);

    // What the user asks for. An account that combines both also sends when it is checked, and the other way
    // round. Each says whether anything was started.
    bool Check(TUser& account);
    bool Send(TUser& account);
    // Sends without checking, so that an automatic reply does not start another fetch.
    bool SendQueued(TUser& account);
    // Without the accounts that want to be left out.
    bool CheckAll();
    bool SendAll();

    // Once, when the program has started: the accounts that want that.
    void CheckAtStart();
    // The accounts whose period is over.
    void CheckDue();
    // When CheckDue() has something to do next; nothing when no account is checked by itself. Looks at the
    // accounts' present settings.
    std::optional<platform::SteadyTime> NextDue();

private:
    enum class Reason { Asked, Periodic };
    bool Fetch(TUser& account, Reason reason);
    std::optional<platform::SteadyTime> DueTime(const TUser& account);

    MailStore& store_;
    MailCheckers& checkers_;
    MailTransfer& transfer_;
    UserPrompts& prompts_;
    const platform::Clock& clock_;
    std::map<std::uint32_t, platform::SteadyTime> checked_; // last time, by account number
};

// The accounts that a command line means: names separated by ";", in quotes where they hold one. Letter case
// doesn't count, and a "*" at either end stands for anything; "\*" is a star. "*" alone means all accounts
// but those that want to be left out. In the order of the names, each account once.
std::vector<Ref<TUser>> FindAccounts(const AccountList& accounts, std::string_view names);

}
