#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>

#include "core/Property.h"
#include "store/msgbase/Selecting.h"

// Protects mail from being purged because the computer's clock is wrong, or because of a mistyped limit.
namespace mailer {

class MailStore;
class TMailFolder;
class TUser;

// Returns true if the clock is so far ahead of the last run that nothing should be deleted for its age unless
// the user asks for it.
bool IsClockFarAhead(const MailStore& store);
void NoteEndOfRun(MailStore& store);
// The same for messages on a POP3 server, compared with the last call for this account. Any thread.
bool IsClockFarAheadOfLastCheck(TUser& account);
// Returns nothing if no run has ended yet.
std::optional<std::chrono::sys_seconds> FindEndOfLastRun(const MailStore& store);

namespace FolderProperty {
inline constexpr Property<std::string> LastPurge{391, "LastPurge"}; // See PurgeNote.
// When the folder was moved into the Trash, perhaps with one above it. In seconds since 1970. Once it has
// come back, this is the time of its return as a negative number.
inline constexpr Property<std::int64_t> WhenDeleted{393, "WhenDeleted"};
}

// A folder's last purge. It tells whether the next one does what the user knows.
struct PurgeNote {
    std::string limits; // Empty if the folder was never purged.
    std::chrono::sys_seconds time;
    // The highest number of a message, or the highest UID in a server folder. 0 if the folder was deleted or
    // missing since. Then `time` is that of its return, unless it was missing only for a moment.
    std::uint32_t newest = 0;
};
// Call this when a deleted or missing folder is back. What is too old by now must not be purged at once,
// unless the folder was there less than a day ago, at its last purge or when its server last showed it. Then
// probably only the server was at fault.
void NoteReturn(TMailFolder& folder, std::chrono::sys_seconds lastSeen = {});
// Call this before a folder is moved below another one. What is in a folder that goes to the Trash counts as
// deleted now, and what comes back from there as moved now.
void NoteMove(TMailFolder& folder, const TMailFolder& newParent);
// Call this before an automatic purge. It notes when a folder has come into the Trash, or out of it, without
// being moved: the user may have chosen another Trash. Older versions did not store when a folder was
// deleted.
void NotePlace(TMailFolder& folder);
// Returns the limits in the form of PurgeNote::limits.
std::string LimitsForNote(const PurgeLimits& limits);
PurgeNote GetLastPurge(const TMailFolder& folder);
void NoteLastPurge(TMailFolder& folder, const PurgeNote& note);

// Keeps a line about a folder that was not purged, which the next start shows to the user.
void NoteNotPurged(TUser& account, const std::string& line);
void ReportNotPurged(TUser& account);

}
