#pragma once

#include <atomic>
#include <filesystem>

#include "core/base/Result.h"
#include "core/platform/FileDescriptor.h"
#include "core/platform/ThreadGroup.h"

namespace mailer::plugins::mapi {

class MapiServer;

// Returns the socket for the Simple MAPI requests to the instance that uses this data folder.
std::filesystem::path MapiSocketOf(const std::filesystem::path& dataFolder);

// Takes requests from this user's processes. Each connection has a thread, so an open editor holds up no
// other caller. Destroying it ends all of them.
class MapiListener {
public:
    explicit MapiListener(MapiServer& server) : server_(server) {}
    ~MapiListener();

    // Call it once, while holding the lock of the data folder.
    Status Listen(const std::filesystem::path& socketFile);

private:
    void Accept(std::stop_token stop);
    void Serve(int socket, std::stop_token stop);

    MapiServer& server_;
    std::filesystem::path file_;
    platform::FileDescriptor socket_;
    std::atomic<int> connections_ = 0;
    platform::ThreadGroup threads_;
};

}
