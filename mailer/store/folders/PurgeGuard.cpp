/*
 * Stores times and notes as properties of users and folders, so that a purge can compare the
 * present with what was seen before. For a user, a long gap since the last noted time starts a
 * probation, during which the clock stays under suspicion although the noted time has moved on.
 * For a folder, the last purge is kept as a line of text, and the sign of WhenDeleted tells on
 * which side of the Trash it was last noted. Coming back from the Trash also rewrites the purge
 * note.
 */
#include "store/folders/PurgeGuard.h"

#include "core/Ascii.h"
#include "core/Log.h"
#include "store/folders/MailStore.h"

namespace mailer {

namespace {

// In seconds since 1970. The root user notes when a run ended, and a POP3 account when it was last checked.
constexpr Property<std::int64_t> kLastRunEnded{33306, "LastRunEnded"};
// When the clock was first seen far ahead of the time above.
constexpr Property<std::int64_t> kFarAheadSince{33308, "FarAheadSince"};
constexpr Property<std::string> kNotPurged{33307, "NotPurged"};
constexpr std::chrono::days kLongestPause{60};
// A user whose clock is wrong may start the program several times before noticing it.
constexpr std::chrono::days kProbation{3};

// The first condition finds the jump, the second keeps the answer true during the probation. If
// the last run was on day 0 and the next is on day 61, the answer is true then and, once NoteTime
// has stored day 61 in both properties, until just before day 64. A user without a noted time is
// not suspected.
bool IsFarAhead(const TUser& user, std::chrono::sys_seconds now) {
    const std::chrono::sys_seconds ended(std::chrono::seconds(user.Get(kLastRunEnded)));
    const std::chrono::sys_seconds since(std::chrono::seconds(user.Get(kFarAheadSince)));
    return (ended != std::chrono::sys_seconds() && now > ended + kLongestPause) ||
           (now >= since && now < since + kProbation);
}

void NoteTime(TUser& user, std::chrono::sys_seconds time) {
    const std::int64_t now = time.time_since_epoch().count();
    if (!IsFarAhead(user, time))
        user.Set(kFarAheadSince, std::int64_t{0});
    else if (const std::int64_t since = user.Get(kFarAheadSince);
             now < since || now >= since + std::chrono::seconds(kProbation).count())
        user.Set(kFarAheadSince, now);
    // This has to come after the call of IsFarAhead, which needs the previous time to find a jump.
    user.Set(kLastRunEnded, now);
}

void NoteWhetherDeleted(TMailFolder& folder, bool isDeleted) {
    const std::int64_t now = folder.Store().Context().clock.NowSeconds().time_since_epoch().count();
    folder.Set(FolderProperty::WhenDeleted, isDeleted ? now : -now);
    if (!isDeleted) NoteReturn(folder);
}

}

bool IsClockFarAhead(const MailStore& store) {
    return IsFarAhead(store.Root(), store.Context().clock.NowSeconds());
}

void NoteEndOfRun(MailStore& store) { NoteTime(store.Root(), store.Context().clock.NowSeconds()); }

std::optional<std::chrono::sys_seconds> FindEndOfLastRun(const MailStore& store) {
    const std::int64_t ended = store.Root().Get(kLastRunEnded);
    return ended == 0 ? std::nullopt : std::optional(std::chrono::sys_seconds(std::chrono::seconds(ended)));
}

// A clock that was set back is noted at once. Otherwise the later time would stand until the clock
// had caught up with it.
bool IsClockFarAheadOfLastCheck(TUser& account) {
    const std::chrono::sys_seconds now = account.Context().clock.NowSeconds();
    const std::chrono::sys_seconds last(std::chrono::seconds(account.Get(kLastRunEnded)));
    const bool isFarAhead = IsFarAhead(account, now);
    // Each note writes the settings, so there is one a day.
    if (now < last || now >= last + std::chrono::days(1)) NoteTime(account, now);
    return isFarAhead;
}

// A limit that is not set is written as 0: 30 days without a number of messages, unread ones too,
// gives "30/0/unread". The text must not contain a space, because GetLastPurge splits the note
// there.
std::string LimitsForNote(const PurgeLimits& limits) {
    return std::to_string(limits.keepDays.value_or(0)) + "/" +
           std::to_string(limits.keepMessages.value_or(0)) + (limits.unreadToo ? "/unread" : "");
}

// The note looks like "30/500 1700000000 1234": limits, time and newest message. With any other
// number of parts the folder counts as never purged.
PurgeNote GetLastPurge(const TMailFolder& folder) {
    const std::string text = folder.Get(FolderProperty::LastPurge);
    const auto parts = Split(text, ' ');
    if (parts.size() != 3) return {};
    const std::chrono::seconds time(ParseInteger<std::int64_t>(parts[1]).value_or(0));
    return {std::string(parts[0]), std::chrono::sys_seconds(time),
            ParseInteger<std::uint32_t>(parts[2]).value_or(0)};
}

void NoteLastPurge(TMailFolder& folder, const PurgeNote& note) {
    folder.Set(FolderProperty::LastPurge, note.limits + " " +
                                              std::to_string(note.time.time_since_epoch().count()) + " " +
                                              std::to_string(note.newest));
}

void NoteReturn(TMailFolder& folder, std::chrono::sys_seconds lastSeen) {
    constexpr std::chrono::days kLongestFault(1);
    const PurgeNote last = GetLastPurge(folder);
    const auto now = folder.Store().Context().clock.NowSeconds();
    // A time later than now does not count as recent, nor does one exactly a day ago.
    const auto isRecent = [&](std::chrono::sys_seconds time) {
        return time <= now && now < time + kLongestFault;
    };
    const bool wasFault = isRecent(lastSeen) || isRecent(last.time);
    // A folder that was never purged gets no note. Otherwise the limits stay and the newest number
    // becomes 0 in both cases; only the time depends on how long the folder was away.
    if (!last.limits.empty()) NoteLastPurge(folder, {last.limits, wasFault ? last.time : now, 0});
}

void NoteMove(TMailFolder& folder, const TMailFolder& newParent) {
    const bool isDeleted = newParent.HoldsDeletedMail();
    // A move within the Trash, or outside it, keeps the times already noted. The folder must still
    // have its old parent here, and that must not be null.
    if (folder.Parent()->HoldsDeletedMail() == isDeleted) return;
    // Each folder has its own time, so all those below are noted too. The lambda gets itself as an
    // argument in order to call itself.
    const auto note = [&](TMailFolder& moved, const auto& self) -> void {
        NoteWhetherDeleted(moved, isDeleted);
        for (TMailFolder* below : moved.Subfolders()) self(*below, self);
    };
    note(folder, note);
}

void NotePlace(TMailFolder& folder) {
    const bool isDeleted = folder.Parent() && folder.Parent()->HoldsDeletedMail();
    // Only a change is noted, so repeated calls do not renew the time of deletion. A value of 0 or
    // less means that the folder was not in the Trash.
    if ((folder.Get(FolderProperty::WhenDeleted) > 0) != isDeleted) NoteWhetherDeleted(folder, isDeleted);
}

void NoteNotPurged(TUser& account, const std::string& line) {
    const std::string lines = account.Get(kNotPurged);
    account.Set(kNotPurged, lines.empty() ? line : lines + "\n" + line);
}

void ReportNotPurged(TUser& account) {
    const std::string lines = account.Get(kNotPurged);
    if (lines.empty()) return;
    TellUser(lines);
    // Cleared once they have been passed to the user, so that the same lines are not shown again.
    account.Set(kNotPurged, {});
}

}
