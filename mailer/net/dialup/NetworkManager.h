#pragma once

#include <filesystem>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "core/Ascii.h"
#include "core/base/Result.h"

namespace mailer::dialup {

// A login that takes the place of the one that the system has for an entry.
struct TRasLoginData {
    bool overrides = false;
    std::string user = {}, password = {}, domain = {};

    ~TRasLoginData() { Wipe(password); }
};

// One of NetworkManager's connections.
struct Entry {
    std::string name, uuid, type, device;
    bool isUp = false;
    bool isInUse = false; // It is up, or on its way up or down.
};

// Runs `nmcli`. Every call waits for it; any thread may call.
class NetworkManager {
public:
    explicit NetworkManager(std::filesystem::path program = "nmcli") : program_(std::move(program)) {}

    // Returns the connections that can lead to a server, sorted by name; nothing if NetworkManager is absent.
    std::optional<std::vector<Entry>> EnumEntries(std::stop_token stop = {}) const;
    // An error of the kind WrongKey means that a password is needed. The password never appears in arguments.
    Status Connect(const Entry& entry, const TRasLoginData& login, std::stop_token stop) const;
    Status HangUp(const Entry& entry) const;

private:
    const std::filesystem::path program_;
};

}
