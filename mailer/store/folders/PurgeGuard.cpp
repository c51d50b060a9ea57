#include "store/folders/PurgeGuard.h"

#include "core/Log.h"
#include "store/folders/MailStore.h"

namespace mailer {

namespace {

// Of the root user: in seconds since 1970. The second one is when a run ended far ahead of the one before it.
constexpr Property<std::int64_t> kLastRunEnded{33306, "LastRunEnded"};
constexpr Property<std::int64_t> kFarAheadSince{33308, "FarAheadSince"};
constexpr Property<std::string> kNotPurged{33307, "NotPurged"};
constexpr std::chrono::days kLongestPause{60};
// A user whose clock is wrong may start the program several times before noticing it.
constexpr std::chrono::days kProbation{3};

}

bool IsClockFarAhead(const MailStore& store) {
    const std::chrono::sys_seconds now = store.Context().clock.NowSeconds();
    const std::chrono::sys_seconds ended(std::chrono::seconds(store.Root().Get(kLastRunEnded)));
    const std::chrono::sys_seconds since(std::chrono::seconds(store.Root().Get(kFarAheadSince)));
    return (ended != std::chrono::sys_seconds() && now > ended + kLongestPause) ||
           (now >= since && now < since + kProbation);
}

void NoteEndOfRun(MailStore& store) {
    TUser& root = store.Root();
    const std::int64_t now = store.Context().clock.NowSeconds().time_since_epoch().count();
    if (!IsClockFarAhead(store))
        root.Set(kFarAheadSince, std::int64_t{0});
    else if (const std::int64_t since = root.Get(kFarAheadSince);
             now < since || now >= since + std::chrono::seconds(kProbation).count())
        root.Set(kFarAheadSince, now);
    root.Set(kLastRunEnded, now);
}

void NoteNotPurged(TUser& account, const std::string& line) {
    const std::string lines = account.Get(kNotPurged);
    account.Set(kNotPurged, lines.empty() ? line : lines + "\n" + line);
}

void TellNotPurged(TUser& account) {
    const std::string lines = account.Get(kNotPurged);
    if (lines.empty()) return;
    TellUser(lines);
    account.Set(kNotPurged, {});
}

}
