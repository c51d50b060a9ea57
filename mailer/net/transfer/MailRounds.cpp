#include "net/transfer/MailRounds.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/SwitchParameters.h"
#include "core/Texts.h"
#include "core/Unicode.h"

namespace mailer {

using platform::SteadyTime;
using namespace AccountProperty;

namespace {

// After this many failures, an account that is only checked when the program starts is left alone.
constexpr int kMostFailures = 5;

bool IsPeriodic(const TUser& account) { return account.Get(PeriodicCheck) && account.Get(CheckPeriod) != 0; }

}

MailRounds::MailRounds(MailStore& store, MailCheckers& checkers, MailTransfer& transfer, UserPrompts& prompts,
                       const platform::Clock& clock)
    : store_(store), checkers_(checkers), transfer_(transfer), prompts_(prompts), clock_(clock) {
    for (const Ref<TUser>& account : store.Accounts().All())
        checked_.emplace(account->Number(), LastCheck{platform::Stopwatch(clock)});
}

void MailRounds::Restart(const TUser& account, Reason reason) {
    LastCheck& last =
        checked_.try_emplace(account.Number(), LastCheck{platform::Stopwatch(clock_)}).first->second;
    last = {platform::Stopwatch(clock_), reason == Reason::Asked, false, last.failures};
}

void MailRounds::NoteChecked(std::uint32_t account, CheckEnd end) {
    const auto last = checked_.find(account);
    if (last == checked_.end()) return;
    last->second.repeats = end == CheckEnd::NoServer;
    last->second.failures = last->second.repeats ? last->second.failures + 1 : 0;
    // If the user loses the connection while choosing what to fetch, a check that happens to be due would
    // fetch everything.
    if (end == CheckEnd::OpenedByUser) last->second.since = platform::Stopwatch(clock_);
}

bool MailRounds::Fetch(TUser& account, Reason reason) {
    Restart(account, reason);
    transfer_.FileSent(account);
    if (reason == Reason::Periodic && transfer_.WasLoginCancelled(account, LogCategory::Fetch)) return false;
    return checkers_.CheckMail(account, reason == Reason::Asked);
}

bool MailRounds::SendQueued(TUser& account, const std::vector<MessageNumber>& numbers) {
    // A backup of the account holds the messages up only until it ends.
    if (!account.IsUnlocked()) return account.IsAccessible() && transfer_.SendLater(account, numbers);
    if (MailTransfer::CountQueued(store_, account) == 0) return transfer_.FileSent(account);
    if (account.GetProtocol() != MailProtocol::Exchange && Trim(account.Get(SmtpHost)).empty()) {
        prompts_.Ask({.caption = FormatText(Text::NoServerSpecified, "SMTP"),
                      .text = FormatText(Text::YouHaventSpecifiedServerFor, "SMTP", account.GetName()),
                      .icon = PromptIcon::Error});
        return false;
    }
    return transfer_.Send(account, numbers);
}

bool MailRounds::Check(TUser& account) {
    if (sendWaiting) sendWaiting();
    const bool fetches = Fetch(account, Reason::Asked);
    return (account.Get(CombinedDelivery) && SendQueued(account)) || fetches;
}

bool MailRounds::Send(TUser& account) {
    if (!SendQueued(account)) return false;
    if (account.Get(CombinedDelivery)) Fetch(account, Reason::Asked);
    return true;
}

bool MailRounds::CheckAll() {
    if (sendWaiting) sendWaiting();
    bool started = false;
    for (const Ref<TUser>& account : store_.Accounts().All()) {
        if (!account->IsAccessible()) continue;
        if (account->Get(CombinedDelivery)) started |= SendQueued(*account);
        if (!account->Get(SkipInCheckAll)) started |= Fetch(*account, Reason::Asked);
    }
    return started;
}

bool MailRounds::SendAll() {
    bool started = false;
    for (const Ref<TUser>& account : store_.Accounts().All()) {
        if (!account->IsAccessible()) continue;
        started |= SendQueued(*account);
        if (account->Get(CombinedDelivery) && !account->Get(SkipInCheckAll))
            started |= Fetch(*account, Reason::Asked);
    }
    return started;
}

void MailRounds::CheckAutomatically(const Ref<TUser>& account, bool maySend) {
    Restart(*account, Reason::Periodic);
    const auto check = [this, account, maySend] {
        if (!store_.Accounts().FindByNumber(account->Number())) return;
        Fetch(*account, Reason::Periodic);
        if (maySend && account->Get(CombinedDelivery) &&
            !transfer_.WasLoginCancelled(*account, LogCategory::Send))
            SendQueued(*account);
    };
    ifCanCheckAutomatically ? ifCanCheckAutomatically(*account, check) : check();
}

void MailRounds::CheckAtStart() {
    for (const Ref<TUser>& account : store_.Accounts().All()) {
        if (!account->Get(CheckAtStartup) || !account->IsUnlocked()) continue;
        CheckAutomatically(account, true);
    }
}

// Stored periods are minutes, or seconds when they are negative.
std::optional<SteadyTime> MailRounds::DueTime(const TUser& account) {
    // A new account's first period begins when it is first seen.
    const LastCheck& last =
        checked_.try_emplace(account.Number(), LastCheck{platform::Stopwatch(clock_)}).first->second;
    const bool isPeriodic = IsPeriodic(account);
    const bool repeats = last.repeats && (isPeriodic || (!last.wasAsked && last.failures < kMostFailures));
    if ((!isPeriodic && !repeats) || !account.IsAvailable()) return std::nullopt;
    auto wait = std::chrono::seconds::max();
    const std::int64_t period = account.Get(CheckPeriod);
    if (isPeriodic) wait = std::chrono::seconds(period > 0 ? period * 60 : -period);
    if (repeats)
        wait =
            std::min<std::chrono::seconds>(wait, std::chrono::minutes(1 << std::min(last.failures - 1, 10)));
    return clock_.Steady() + wait - last.since.Elapsed(clock_);
}

void MailRounds::CheckDue() {
    const SteadyTime now = clock_.Steady();
    for (const Ref<TUser>& account : store_.Accounts().All()) {
        const auto due = DueTime(*account);
        if (!due || *due > now) continue;
        // One that is locked now is looked at again after another period. Without a period, this repeats the
        // check at the start, which has already sent what waited then. The rest waits for the user.
        CheckAutomatically(account, IsPeriodic(*account));
    }
}

std::optional<SteadyTime> MailRounds::NextDue() {
    std::optional<SteadyTime> next;
    for (const Ref<TUser>& account : store_.Accounts().All())
        if (const auto due = DueTime(*account); due && (!next || *due < *next)) next = due;
    return next;
}

namespace {

struct Pattern {
    std::string text; // in upper case
    bool openStart = false, openEnd = false;

    explicit Pattern(std::string_view written) {
        openStart = written.starts_with('*');
        if (openStart) written.remove_prefix(1);
        for (std::size_t i = 0; i < written.size(); ++i) {
            const bool escaped = written[i] == '\\' && i + 1 < written.size() &&
                                 (written[i + 1] == '*' || written[i + 1] == '\\');
            if (written[i] == '*' && i + 1 == written.size())
                openEnd = true;
            else
                text += written[escaped ? ++i : i];
        }
        text = UpperCase(text);
    }
    bool Matches(const TUser& account) const {
        const std::string name = UpperCase(account.GetName());
        if (openStart && openEnd) return name.find(text) != name.npos;
        return openStart ? name.ends_with(text) : openEnd ? name.starts_with(text) : name == text;
    }
};

}

std::vector<Ref<TUser>> FindAccounts(const AccountList& accounts, std::string_view names) {
    std::vector<Ref<TUser>> found;
    for (const std::string& item : SplitSwitchList(names)) {
        const std::string_view name = Trim(item);
        if (name.empty()) continue;
        const Pattern pattern(name);
        for (const Ref<TUser>& account : accounts.All()) {
            const bool wanted = name == "*" ? !account->Get(SkipInCheckAll) : pattern.Matches(*account);
            if (wanted && std::find(found.begin(), found.end(), account) == found.end())
                found.push_back(account);
        }
    }
    return found;
}

}
