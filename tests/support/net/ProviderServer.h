#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "support/net/ServerProcess.h"

namespace mailer::net::testing {

// A stand-in for the servers of a large mail provider, with the habits that its users meet. The profiles, and
// the functions for scripts, are in tests/servers/providers.py. It has no encryption and accepts any login.
class ProviderServer {
public:
    static constexpr const char* kHost = "127.0.0.1";
    static constexpr const char* kProfiles[] = {"gmail", "exchange", "yahoo", "icloud", "zoho", "small"};

    // Throws if the server does not start.
    explicit ProviderServer(const std::string& profile);
    ProviderServer(const ProviderServer&) = delete;
    ~ProviderServer();

    std::uint16_t ImapPort() const { return imapPort_; }
    std::uint16_t SmtpPort() const { return smtpPort_; }

    // Acts as the user's phone or changes what the server does, and returns what the script prints. Throws if
    // it fails.
    std::string Python(const std::string& script) const;

private:
    const std::filesystem::path folder_ = MakeServerFolder();
    const std::uint16_t imapPort_ = FreePort(), smtpPort_ = FreePort(), controlPort_ = FreePort();
    std::optional<ServerProcess> process_;
};

}
