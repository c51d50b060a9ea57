#pragma once

#include <string>
#include <vector>

namespace mailer::net {

// What checking a server's certificates came to.
enum class Verdict {
    Valid,
    RootNotTrusted, // the chain ends in an authority that nobody here trusts, or in the certificate itself
    IssuerNotFound, // the chain is incomplete
    PathTooLong,
    Expired, // or not yet valid
    Revoked,
    Unusable, // not made for a server, or its keys are too weak
    Invalid,
    WrongHost,
};

// A certificate that only a person can accept. The bytes are DER, the server's own certificate first.
struct TrustQuestion {
    std::string host;
    Verdict verdict = Verdict::RootNotTrusted;
    std::string reason;  // for people
    std::string summary; // serial number, key, validity and host names, for people
    std::vector<std::string> certificates;
};

enum class TrustAnswer {
    No,
    Once,
    CheckAgain, // an authority was added to TrustedAuthorities()
};

// What is trusted besides the system's authorities, and who is asked about unknown ones. This one trusts and
// accepts nothing more.
class Trust {
public:
    virtual ~Trust() = default;

    // Returns true if the user has accepted exactly this certificate (DER) for this host. Such a certificate
    // vouches for no other host and no other certificate. Called on the connection's thread.
    virtual bool IsAccepted(const std::string& /*host*/, const std::string& /*certificate*/) { return false; }

    // Returns the authorities (DER) that the user trusts to issue certificates for any server. Called on the
    // connection's thread.
    virtual std::vector<std::string> TrustedAuthorities() { return {}; }

    // Asked only when nothing but the missing trust stands against the certificate: never about a wrong host
    // name or one that has expired. Called on the connection's thread, which waits for the answer; whoever
    // shows a window goes to the main thread himself and ends the wait when the connection is aborted.
    virtual TrustAnswer Ask(const TrustQuestion& question) {
        (void)question;
        return TrustAnswer::No;
    }
};

}
