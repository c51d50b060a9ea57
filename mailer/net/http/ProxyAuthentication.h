#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace mailer::net {

// Answers the challenges of an HTTP proxy in one scheme: Basic, Digest or NTLM.
class TProxyAuthenticateAbstract {
public:
    struct Request {
        std::string_view user, password, method, target, body;
    };

    virtual ~TProxyAuthenticateAbstract() = default;
    virtual std::string_view Scheme() const = 0;
    // Reads a challenge. Returns false if it cannot be answered.
    virtual bool SetParams(std::string_view parameters) = 0;
    // Returns the value of the Proxy-Authorization field.
    virtual std::string Authorize(const Request& request) = 0;
};

// Passes the first challenge of a known scheme to `authenticator`, which is created if it is null and keeps
// its scheme afterwards. Returns whether the request can be repeated with its answer.
bool HandleProxyAuthenticate(const std::vector<std::string>& challenges,
                             std::unique_ptr<TProxyAuthenticateAbstract>& authenticator);

}
