#pragma once

#include <chrono>
#include <functional>
#include <string>
#include <string_view>

#include "core/DataContainer.h"
#include "core/base/Result.h"

// Many servers number their messages alike, so an identifier means nothing on another server. These functions
// tell which server and user the stored identifiers belong to. If a mailbox has only got a new name, its long
// identifiers stay valid.
namespace mailer {

class TUser;

namespace AccountProperty {
// The last day on which messages may have been deleted without a note in the list of received ones, by a
// version that did not write any; -1 if there is none.
inline constexpr Property<std::int64_t> LastUnmarkedDay{33309, "LastUnmarkedDay"};
// A restore or synchronisation lets messages be fetched again that are here already. Until a check has
// fetched everything, each is therefore looked for in all folders.
inline constexpr Property<bool> ExpectsRepeatedMail{33310, "ExpectsRepeatedMail"};
// Files of a folder were missing or damaged, so that messages may have been lost that the list of received
// ones names. The next synchronisation or restore has them fetched again.
inline constexpr Property<bool> MayHaveLostMail{33315, "MayHaveLostMail"};
// When a loss of messages was last noticed, in seconds since 1970. A backup does not replace an archive that
// was made before it.
inline constexpr Property<std::int64_t> LastLossOfMail{33319, "LastLossOfMail"};
// A check of this server was complete, so the list of received messages named everything that was on it then.
inline constexpr Property<bool> HasCompleteList{33316, "HasCompleteList"};
// The server has given short identifiers of known messages to others, which may be here already. No check has
// fetched everything since.
inline constexpr Property<bool> HasReusedIds{33318, "HasReusedIds"};
// The day of the last check that has fetched everything and left no message waiting for its rules. If it was
// not the first one and has fetched mail, the day when the latest of that arrived. In days since 1 January
// 1970 in local time, or 0.
inline constexpr Property<std::int64_t> LastCompleteCheck{33322, "LastCompleteCheck"};
}

// A large message and the notice of it are different messages: the notice has the large one's identifier with
// this suffix.
inline constexpr std::string_view kNoticeSuffix = " notice";
// Returns the identifier by which the server knows a message, or the large message that a notice is about.
std::string GetIdOnServer(std::string_view id);
// Returns false for an identifier that may be a mere number, which the server uses again.
bool IsLongId(std::string_view id);

// Returns the first property, which is set if it was not.
std::int64_t GetLastUnmarkedDay(TUser& account);

// Returns a digest of the server's name and the user name in these settings of the account.
std::string GetServerKey(const TUser& account, const TDataContainer& settings);
std::string GetServerKey(const TUser& account);
// Returns whether these settings name the account's server, and its user or the same one with or without a
// domain. Some providers change what they want as user name.
bool NamesSameMailbox(const TUser& account, const TDataContainer& settings);
// Describes the mailbox that the account uses now, for CompareMailboxes.
std::string GetServerAndUserKey(const TUser& account);

// Returns whether the next NoteServer will find another server or user.
bool HasNewServer(const TUser& account);
// Call this after logging in, before TUser::Retrieved() and DeleteFromServer() are used. If they belong to
// another server or user, it removes what is not valid there and returns true. `isSameMailbox` must look for
// a message that is here and on the server, with the same long identifier and the same header. It is called
// only if the user name is the same, or has only got or lost its domain.
Result<bool> NoteServer(TUser& account, const std::function<Result<bool>()>& isSameMailbox);
// Prepares settings that are to replace those of the account. Its lists stay, so the settings must not claim
// them for another server, even if the program is killed before NoteReplacedSettings.
void KeepServerOfLists(TUser& account, TDataContainer& settings);
// Call this when other settings have replaced those that the lists belong to. It removes what cannot be valid
// with the new ones. The next NoteServer decides about the rest. The caller saves the settings.
Status NoteReplacedSettings(TUser& account, const TDataContainer& before);

// Describes the mailbox to which the account's lists belong, so that other computers can compare it with
// theirs. Empty if the account has no server yet.
std::string GetMailboxKey(const TUser& account);
// Which identifiers of one mailbox are valid in another. `Long` also means that it may be the same one under
// another name.
enum class SharedIds { None, Long, All };
// If either mailbox is unknown, only long identifiers are.
SharedIds CompareMailboxes(std::string_view key, std::string_view otherKey);
bool IsShared(SharedIds shared, std::string_view id);
// If the account has no server yet, the identifiers that it gets are those of this mailbox. The first
// NoteServer decides whether they stay valid.
Status ExpectMailbox(TUser& account, std::string_view otherKey);

// Returns true if the server that the account uses now may know a message by its stored identifier.
bool IsFromThisServer(const TUser& account, std::string_view id, std::chrono::sys_seconds received);

}
