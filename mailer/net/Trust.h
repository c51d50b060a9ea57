#pragma once

#include <string>
#include <vector>

namespace mailer::net {

// The result of checking a server's certificate chain.
enum class Verdict {
    Valid,
    RootNotTrusted, // The chain ends in an untrusted root, or the certificate is self-signed.
    IssuerNotFound, // The chain is incomplete.
    PathTooLong,
    Expired, // Or not yet valid.
    Revoked,
    Unusable, // Not issued for a server, or its keys are too weak.
    Invalid,
    WrongHost,
};

// A certificate chain that only the user can accept. The certificates are DER, with the server's own first.
struct TrustQuestion {
    std::string host;
    Verdict verdict = Verdict::RootNotTrusted;
    bool isForOtherHost = false; // None of the certificate's names is `host`.
    std::vector<std::string> certificates;
    bool wasValidBefore = false; // An earlier certificate of this host passed the check. Set by Trust.
};

enum class TrustAnswer {
    No,
    Once,
    CheckAgain, // An authority was added to TrustedAuthorities().
};

// Decides about certificates that the system's authorities do not cover. The base class accepts none.
class Trust {
public:
    virtual ~Trust() = default;

    // Returns true if the user has accepted exactly this certificate (DER) for this host. Such a certificate
    // vouches for no other host and no other certificate. Called on the connection's thread.
    virtual bool IsAccepted(const std::string& /*host*/, const std::string& /*certificate*/) { return false; }

    // Returns the authorities (DER) that the user trusts to issue certificates for any server. Called on the
    // connection's thread.
    virtual std::vector<std::string> TrustedAuthorities() { return {}; }

    // Called on the connection's thread when the certificate of this host has passed the check.
    virtual void NoteValid(const std::string& /*host*/) {}

    // Called only if no trusted authority has issued the certificate and it is sound otherwise. It may then
    // have another host's name, as many have that servers make for themselves: the name proves nothing
    // without an authority, and the user accepts this one certificate for this host. It runs on the
    // connection's thread. An implementation that shows a window must switch to the main thread itself.
    virtual TrustAnswer Ask(const TrustQuestion& question) {
        (void)question;
        return TrustAnswer::No;
    }
};

}
