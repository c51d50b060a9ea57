#pragma once

#include <chrono>
#include <string>

#include "core/DataContainer.h"
#include "core/base/Result.h"

// Many servers number their messages alike, so an identifier means nothing on another server. These functions
// tell which server and user the stored identifiers belong to.
namespace mailer {

class TUser;

namespace AccountProperty {
// The last day on which messages may have been deleted without a note in the list of received ones, by a
// version that did not write any; -1 if there is none.
inline constexpr Property<std::int64_t> LastUnmarkedDay{33309, "LastUnmarkedDay"};
// A restore or synchronisation lets messages be fetched again that are here already. Until a check has
// fetched everything, each is therefore looked for in all folders.
inline constexpr Property<bool> ExpectsRepeatedMail{33310, "ExpectsRepeatedMail"};
}

// Returns the first property, which is set if it was not.
std::int64_t GetLastUnmarkedDay(TUser& account);

// Returns a digest of the server's name and the user name in these settings of the account.
std::string GetServerKey(const TUser& account, const TDataContainer& settings);
std::string GetServerKey(const TUser& account);

// Call this after logging in, before TUser::Retrieved() and DeleteFromServer() are used. It empties both if
// they belong to another server or user, and returns whether it did.
Result<bool> NoteServer(TUser& account);
// Empties both lists. Ids that messages have got so far say nothing from now on. The caller saves the
// settings.
Status ForgetServer(TUser& account);
// Returns true if the server that the account uses now may know a message by its stored identifier.
bool IsFromThisServer(const TUser& account, std::chrono::sys_seconds received);

}
