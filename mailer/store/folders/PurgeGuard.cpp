#include "store/folders/PurgeGuard.h"

#include "core/Log.h"
#include "store/folders/MailStore.h"

namespace mailer {

namespace {

// Of the root user: in seconds since 1970.
constexpr Property<std::int64_t> kLastRunEnded{33306, "LastRunEnded"};
constexpr Property<std::string> kNotPurged{33307, "NotPurged"};
constexpr std::chrono::days kLongestPause{60};

}

bool IsClockFarAhead(const MailStore& store) {
    const std::chrono::sys_seconds ended(std::chrono::seconds(store.Root().Get(kLastRunEnded)));
    return ended != std::chrono::sys_seconds() && store.Context().clock.NowSeconds() > ended + kLongestPause;
}

void NoteEndOfRun(MailStore& store) {
    store.Root().Set(kLastRunEnded, store.Context().clock.NowSeconds().time_since_epoch().count());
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
