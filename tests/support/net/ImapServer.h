#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "support/net/ServerProcess.h"
#include "support/net/TestAuthority.h"

namespace mailer::net::testing {

// A real IMAP server on loopback with one empty account. It offers STARTTLS, and also accepts logins without.
class ImapServer {
public:
    static constexpr const char* kHost = "localhost";
    static constexpr const char* kUser = "ann";
    static constexpr const char* kPassword = "secret";

    // `name` is "dovecot", which separates folders with "/", or "cyrus", which uses ".". Throws if the server
    // does not start.
    // With `hasOtherNames`, Cyrus keeps all other folders below "INBOX.", and Dovecot accepts no dots in
    // names.
    explicit ImapServer(std::string name, bool hasOtherNames = false);
    ImapServer(const ImapServer&) = delete;
    ~ImapServer();

    std::uint16_t Port() const { return port_; }
    std::string Separator() const { return name_ == "cyrus" ? "." : "/"; }
    const std::filesystem::path& AuthorityFile() const { return authority_.File(); }
    // Dovecot's Inbox. Files that are put into its "cur" must be given to the server's account.
    std::filesystem::path Maildir() const { return folder_ / "mail"; }

    // Acts as another client: runs Python with `imap` logged in through imaplib, and returns the output. The
    // script may use the functions of imap_client.py. Throws if it fails.
    std::string Python(const std::string& script) const;

private:
    void Launch();
    void Write(const std::string& name, std::string text) const;

    const std::string name_;
    const bool hasOtherNames_;
    TestAuthority authority_;
    std::filesystem::path folder_;
    std::uint16_t port_ = 0;
    std::optional<ServerProcess> process_;
};

}
