#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/Result.h"
#include "core/platform/Clock.h"

// The lines of TUser::Retrieved(): what is not to be fetched again from a POP3 or Exchange server.
namespace mailer {

class TUser;

// A line holds the day on which the message was first seen, in 14 characters, then a space and the server's
// id for it (UIDL). Letters after the day's digits tell how many copies the account's folders hold: "d" for
// none, because the user has deleted or refused the message, and a "c" for each one after the first. "db"
// means that an archive or a partner has reported the deletion, and "u" that the user has undeleted the
// message since. An id may have two lines; then the one with "d" counts.
//
// A line whose id begins with a space names no received message, and earlier versions drop it. It is a
// HeaderNote, a note of SentByRules.h or, in an archive, that of a message with `isLeftOut`.
struct ReceivedEntry {
    // More copies are not counted. Such a message never counts as deleted.
    static constexpr int kMostCopies = 5;

    std::int64_t day = 0; // Days since 1 January 1970 in local time, or 0 if unknown.
    std::string uidl;
    int copies = 1;
    bool isBrought = false;   // Set only if there are no copies.
    bool isUndeleted = false; // Set only if there are copies.
    // Only in archives: the message was undeleted, and is in a folder that the archive lacks.
    bool isLeftOut = false;
    bool operator==(const ReceivedEntry&) const = default;
};

// A line with an invalid day keeps its id. Notes are skipped, and so are entries with `isLeftOut` unless the
// list is that of an archive.
std::vector<ReceivedEntry> ParseReceivedLines(std::string_view text, bool isArchived = false);
std::string LineOf(const ReceivedEntry& entry);

// Servers may give a short id to a new message after the old one has left. Beside the line of such an id, the
// list therefore has a note of the message's header. It has the form of an id: two spaces, "h", a digest of
// the header, a space and the id. Its day is 0.
//
// A note identifies a message, not an id, so several for one id do no harm.
struct HeaderNote {
    std::string_view digest; // Empty if the server varies the header, so that it proves nothing.
    std::string_view uidl;
};
// Returns an empty string for a long id, which needs no note.
std::string LineOf(const HeaderNote& note);
// Returns nothing for any other line.
std::optional<HeaderNote> ParseHeaderNote(std::string_view line);
// Returns the id of the message that a line or a HeaderNote is about. It is empty for other notes.
std::string_view GetIdOfLine(std::string_view line);

// Returns the day of a time as the lines have it.
std::int64_t GetDay(std::chrono::sys_seconds time);
std::int64_t GetToday(const platform::Clock& clock);

// Servers may give a short id to a new message after the old one has left. This tells them apart.
class PresentIds {
public:
    explicit PresentIds(TUser& account) : account_(account) {}
    // Returns false if the server first used the id for its present message after a message here was
    // received.
    bool MayBelongTo(std::string_view id, std::chrono::sys_seconds received);

private:
    TUser& account_;
    // By short id: the day on which the present message was first seen. Read when first needed.
    std::optional<std::map<std::string, std::int64_t, std::less<>>> days_;
};

// Returns whether the list names any message.
bool HasReceivedMail(TUser& account);

// Notes that the account's folders have one more copy of each of these messages (`change` is 1) or one less
// (-1). An id may occur several times. Mail in the Trash is deleted. What leaves the account stays a copy,
// because its end cannot be seen. Any thread.
void CountCopies(TUser& account, const std::vector<std::string>& ids, int change);

}
