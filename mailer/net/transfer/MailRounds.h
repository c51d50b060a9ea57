#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string_view>
#include <vector>

#include "core/UserPrompts.h"
#include "core/platform/Stopwatch.h"
#include "net/transfer/MailTransfer.h"

namespace mailer {

// Decides which accounts are checked and which Outboxes are sent, on request and periodically. All calls are
// made on the main thread and return at once.
class MailRounds {
public:
    // The periods start at construction.
    MailRounds(MailStore& store, MailCheckers& checkers, MailTransfer& transfer, UserPrompts& prompts,
               const platform::Clock& clock);

    // These carry out the user's request, and return true if anything was started. An account that combines
    // checking and sending does both.
    bool Check(TUser& account);
    bool Send(TUser& account);
    // Sends these messages, or all queued ones if `numbers` is empty. It does not check, so that an automatic
    // reply does not start another fetch.
    bool SendQueued(TUser& account, const std::vector<MessageNumber>& numbers = {});
    // These skip the accounts that are excluded from "all".
    bool CheckAll();
    bool SendAll();

    // Checks the accounts that are set to be checked at start-up.
    void CheckAtStart();
    // Checks the accounts whose period has elapsed, and those whose last check is to be tried again.
    void CheckDue();
    // Notes how a check has ended; see TransferContext::checked. One that has failed for want of a network is
    // tried again after 1, 2, 4 ... minutes, but not later than the account's period asks for. Without a
    // period, it is given up after the fifth failure. The period counts from the start of a check, but starts
    // again after a session that the user has opened.
    void NoteChecked(std::uint32_t account, CheckEnd end);
    // Returns when CheckDue() should be called next according to the current settings, or nothing if no
    // account is checked periodically.
    std::optional<platform::SteadyTime> NextDue();

    // Sends what waits only for a network. Called when the user asks for new mail. May be unset.
    std::function<void()> sendWaiting;
    // Calls the function, now or soon, if the account may be checked although the user did not ask. If unset,
    // it always may.
    std::function<void(const TUser& account, std::function<void()> check)> ifCanCheckAutomatically;

private:
    enum class Reason { Asked, Periodic };
    struct LastCheck {
        platform::Stopwatch since;
        bool wasAsked = false; // By the user, who sees its outcome.
        bool repeats = false;  // It is to be tried again.
        int failures = 0;      // How often it has failed for want of a network.
    };
    void Restart(const TUser& account, Reason reason);
    // `maySend` lets an account that combines both send, too.
    void CheckAutomatically(const Ref<TUser>& account, bool maySend);
    bool Fetch(TUser& account, Reason reason);
    std::optional<platform::SteadyTime> DueTime(const TUser& account);

    MailStore& store_;
    MailCheckers& checkers_;
    MailTransfer& transfer_;
    UserPrompts& prompts_;
    const platform::Clock& clock_;
    std::map<std::uint32_t, LastCheck> checked_; // By account number.
};

// Returns the accounts that a command line names, in that order and each once. Names are separated by ";",
// may be quoted and ignore case. A "*" at either end is a wildcard, and "\*" is a literal star. "*" alone
// means all accounts that are not excluded from "all".
std::vector<Ref<TUser>> FindAccounts(const AccountList& accounts, std::string_view names);

}
