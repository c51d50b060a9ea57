#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "net/Connection.h"
#include "net/ldap/LdapMessage.h"

namespace mailer::net {

struct LdapOptions {
    static constexpr std::uint16_t kPort = 389, kTlsPort = 636;
    static constexpr std::chrono::seconds kTimeout{30};

    // The `tls` member is set from `security`. A stop request on its token ends every wait at once.
    ConnectionOptions connection = {.port = kPort, .silence = kTimeout};
    Security security = Security::Plain;

    bool login = false; // otherwise the bind is anonymous
    std::string user;   // a distinguished name
    std::string password;
    // Unless this is set, a login on a plain connection starts TLS first, and fails if the server has none.
    bool allowPlainPassword = false;
};

// One conversation with a directory server. Every call waits for its answer, so it belongs on a worker
// thread. A refusal by the server is ErrorKind::Refused and leaves the connection usable. Referrals are not
// followed.
class TLDAPClient {
public:
    // A longer message ends the conversation.
    static constexpr std::size_t kMaxMessage = 1'024'000;

    explicit TLDAPClient(LdapOptions options);
    ~TLDAPClient();

    // Connects, secures the connection and binds. The certificate is checked before the password is sent.
    Status Connect();

    struct SearchOutcome {
        bool hasMore = false; // the server has stopped at a limit, or the search was abandoned
    };
    // Calls `found` for each entry. When it returns false, the search is abandoned.
    Result<SearchOutcome> Search(TLdapSearchRequest request,
                                 const std::function<bool(TLdapSearchResultEntry&&)>& found);

    // Sends the unbind and closes the connection.
    void Disconnect();

private:
    Status StartTls();
    Status Bind();
    // Returns the id of the message.
    Result<std::int32_t> Send(TLdapOperation operation);
    // Returns the next response to the request with this id.
    Result<TLdapOperation> Receive(std::int32_t id);
    Result<TLdapResult> Ask(TLdapOperation request, TLdapResult::Kind expected);
    Result<std::string> ReadMessage();

    LdapOptions options_;
    std::unique_ptr<Connection> connection_;
    std::int32_t nextMessageId_ = 1;
};

}
