#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <stop_token>
#include <string>
#include <string_view>

#include "net/Connection.h"

namespace mailer {

namespace crypto {
class SecretBox;
}
class Settings;
class TUser;

// What the connections of all protocols have in common. Features find the program's instance through
// Services::interfaces. Whatever the pointers refer to must outlive all connections.
struct NetworkAccess {
    // Null means no proxy and no limit on the rate of connections.
    const Settings* settings = nullptr;
    // Opens the proxy's password. Required if `settings` is set.
    const crypto::SecretBox* secrets = nullptr;
    // Null means that no protocol log is written.
    StoredFiles* files = nullptr;
    std::filesystem::path dataFolder = {};
    // Null means that unknown certificates are refused.
    std::shared_ptr<net::Trust> trust = {};
    // Replaces the system's authorities if set.
    std::filesystem::path authorityFile = {};
};

struct ConnectionTarget {
    std::string host;
    std::int32_t port = 0;
    // Supplies the time-out, the accepted TLS versions and the protocol log. May be null.
    const TUser* account = nullptr;
    // The section of the account's protocol log settings, such as "POP".
    std::string_view protocol = {};
};

// Returns the options for one connection according to the current settings. Every protocol client starts from
// this, so that none bypasses the proxy; it then sets `tls` and `events`. Any thread may call it.
net::ConnectionOptions MakeConnectionOptions(const NetworkAccess& access, const ConnectionTarget& target,
                                             std::stop_token stop);

}
