#pragma once

#include <map>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "core/Ascii.h"
#include "core/DataContainer.h"
#include "core/base/Result.h"

namespace mailer {

struct NetworkAccess;
namespace crypto {
class SecretBox;
}

// What is known about the mail servers of a domain, as a text of "key=value" lines. The lines before the
// first one that begins with ":" are the head; ":name" begins a group. Keys and names ignore letter case.
//
//     ServerInfo=example.org      the domain
//     DefGroup=imap4              the group to use first
//     :imap4                      or pop3, mapi
//     Protocol=Imap4              or Pop3, mapi
//     MailServer=imap.example.org
//     SMTP=smtp.example.org
//     SMTPAuth=TRUE
//     UserName=&FromAddr          the e-mail address
//     values=('','','SendConnection,PortSmtpTLS','STARTTLS,587')
class ServerInfo {
public:
    // Returns nothing if the text is for another domain or lacks its default group.
    static std::optional<ServerInfo> Parse(std::string_view text, std::string_view domain);

    std::string DefaultGroup() const { return Get({}, "DefGroup"); }
    // Returns an empty text for an unknown group or key. The head is the group without a name.
    std::string Get(std::string_view group, std::string_view key) const;

private:
    std::map<std::string, std::map<std::string, std::string, LessNoCase>, LessNoCase> groups_;
};

struct AccountLogin {
    std::string address, password;
};

// Applies a group's "values" to the settings of an account. It does nothing if there are not as many keys as
// values, and never chooses a connection without encryption.
void ApplyServerValues(std::string_view values, const AccountLogin& login, const crypto::SecretBox& secrets,
                       TDataContainer& settings);

// The servers of one domain. One without a host is not offered.
struct ProviderServers {
    struct Server {
        std::string host;
        bool startTls = false; // Otherwise TLS from the start.
        int port = 0;          // 0 for the usual one.
    };
    Server imap, pop3, smtp;
    bool loginIsAddress = true; // Otherwise the part before the "@".
    bool needsAppPassword = false;
};
std::string WriteServerInfo(std::string_view domain, const ProviderServers& servers);

// Returns the text for a large provider, or nothing.
std::optional<std::string> FindKnownServers(std::string_view domain);

// Returns whether both servers belong to a known provider that puts a copy of what it sends into Sent by
// itself.
bool FilesSentMail(std::string_view smtpServer, std::string_view mailServer);

// Where a domain publishes its servers for mail programs. "%s" stands for the domain.
inline constexpr std::string_view kPublishedServers = "https://autoconfig.%s/mail/config-v1.1.xml";

// Fetches and converts what a domain has published. The request contains only the domain, and the server must
// have a valid certificate. Not for the main thread.
Result<std::string> FetchPublishedServers(std::string_view addressPattern, std::string_view domain,
                                          const NetworkAccess& network, std::stop_token stop);

}
