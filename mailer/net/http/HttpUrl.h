#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace mailer::net {

// An http or https address. Its fields can be put into a request as they are.
struct HttpUrl {
    bool isSecure = false;
    std::string host;       // lower case; an IPv6 address keeps its brackets
    std::uint16_t port = 0; // 0 for the scheme's own
    std::string path = "/"; // with the query, percent-encoded

    // Returns nothing for another scheme, an invalid host, or an address with a user name.
    static std::optional<HttpUrl> Parse(std::string_view text);
    // Resolves a reference, such as the target of a redirect, against this address.
    std::optional<HttpUrl> Resolve(std::string_view reference) const;

    std::uint16_t EffectivePort() const { return port ? port : isSecure ? 443 : 80; }
    // Returns the host with its port, if it has one.
    std::string Authority() const;
    std::string Origin() const { return (isSecure ? "https://" : "http://") + Authority(); }
    std::string ToText() const { return Origin() + path; }
};

}
