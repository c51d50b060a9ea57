#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "support/net/ServerProcess.h"
#include "support/net/TestAuthority.h"

// Starts every test that uses MailServers.
#define MAILER_NEEDS_MAIL_SERVERS() \
    MAILER_NEEDS_SERVER("dovecot"); \
    MAILER_NEEDS_SERVER("exim")

namespace mailer::net::testing {

// Real servers on free ports of loopback, with their own files in a temporary folder: Dovecot for POP3 and
// IMAP, Exim for SMTP. They never run as root, see nothing of the system's own mail, and end with this object
// or with the process.
//
// There is one mailbox, which receives the mail for all addresses at mail.test. Only unknown@mail.test is
// refused. A message may have 20 recipients, and further ones are refused temporarily. The plain ports offer
// STARTTLS, and sending needs a login.
class MailServers {
public:
    static constexpr const char* kHost = "localhost";
    static constexpr const char* kUser = "ann";
    static constexpr const char* kPassword = "correct horse";

    // How the POP3 server identifies its messages.
    enum class Ids {
        Unique,
        Numbers, // 1, 2, 3; an empty mailbox begins again with 1
    };

    // Throws an exception that quotes the servers' logs if they do not start.
    explicit MailServers(Ids ids = Ids::Unique);
    MailServers(const MailServers&) = delete;
    MailServers& operator=(const MailServers&) = delete;
    ~MailServers();

    struct Ports {
        std::uint16_t pop3, pop3s, imap, imaps, smtp, smtps;
    };
    const Ports& GetPorts() const { return ports_; }
    // The certificate that a client must trust, as PEM.
    const std::filesystem::path& AuthorityFile() const { return authority_.File(); }

    // Puts a message into the mailbox.
    void Deliver(std::string_view message);
    // Returns one file for each message in the mailbox.
    std::vector<std::filesystem::path> GetMailFiles() const;
    // Waits until the mailbox has this number of messages. Returns false after a time limit.
    bool WaitForMessages(std::size_t count) const;

private:
    void Launch();
    void StopAll();
    void WriteFile(const std::string& name, std::string_view text) const;

    const Ids ids_;
    TestAuthority authority_;
    std::filesystem::path folder_;
    Ports ports_{};
    std::optional<ServerProcess> dovecot_, exim_;
    int delivered_ = 0;
};

}
