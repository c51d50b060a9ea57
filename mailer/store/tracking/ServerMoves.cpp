/*
 * Holds one function for the whole process, which SetServerMoves replaces and ListServerMoves
 * calls.
 */
#include "store/tracking/ServerMoves.h"

#include <mutex>
#include <utility>

namespace mailer {

namespace {

struct Installed {
    std::mutex mutex; // Guards the next member.
    ServerMoves list;
};

Installed& TheInstalled() {
    static Installed installed;
    return installed;
}

}

void SetServerMoves(ServerMoves list) {
    const std::lock_guard lock(TheInstalled().mutex);
    TheInstalled().list = std::move(list);
}

Status ListServerMoves(const TUser& account, std::stop_token stop, const FolderHandle* folder) {
    std::unique_lock lock(TheInstalled().mutex);
    // Calls a copy after unlocking, so that a slow server does not hold up SetServerMoves. Without
    // a function, the result is a default Status.
    const ServerMoves list = TheInstalled().list;
    lock.unlock();
    return list ? list(account, folder, std::move(stop)) : Status();
}

}
