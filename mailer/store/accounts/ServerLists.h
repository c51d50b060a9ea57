#pragma once

#include <chrono>
#include <string>

#include "core/DataContainer.h"
#include "core/base/Result.h"

// Many servers number their messages alike, so an identifier means nothing on another server. These functions
// tell which server and user the stored identifiers belong to.
namespace mailer {

class TUser;

// Returns a digest of the server's name and the user name in these settings of the account.
std::string GetServerKey(const TUser& account, const TDataContainer& settings);
std::string GetServerKey(const TUser& account);

// Call this after logging in, before TUser::Retrieved() and DeleteFromServer() are used. It empties both if
// they belong to another server or user, and returns whether it did.
Result<bool> NoteServer(TUser& account);
// Returns true if the server that the account uses now may know a message by its stored identifier.
bool IsFromThisServer(const TUser& account, std::chrono::sys_seconds received);

}
