#pragma once

#include <functional>
#include <stop_token>

#include "core/base/Result.h"

namespace mailer {

class FolderHandle;
class TUser;

// Other programs move messages on a server, and most folders there are listed only now and then. The IMAP
// client installs a function that lists what has changed in an account, or in one folder if that is not null.
// It fails if the server could not be asked or does not answer in time. With ErrorKind::NotFound or Refused,
// the server has answered, and only this folder cannot be listed. An empty function removes it.
using ServerMoves =
    std::function<Status(const TUser& account, const FolderHandle* folder, std::stop_token stop)>;
void SetServerMoves(ServerMoves list);

// Calls the installed function. Not for the main thread, which must not wait for a server.
Status ListServerMoves(const TUser& account, std::stop_token stop, const FolderHandle* folder = nullptr);

}
