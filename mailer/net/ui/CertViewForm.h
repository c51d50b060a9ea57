#pragma once

#include <functional>
#include <string>
#include <vector>

#include "core/base/Result.h"

class QWidget;

namespace mailer {

// The authorities that the user trusts besides the system's. The certificates are DER.
class TrustedRoots {
public:
    virtual std::vector<std::string> TrustedAuthorities() = 0;
    virtual Status AddTrustedRoot(const std::string& certificate) = 0;
    virtual bool HasPrivateKey(const std::string& /*certificate*/) { return false; }
    // Returns a sentence that names the token with the private key, or an empty text if it is elsewhere.
    virtual std::string DescribeToken(const std::string& /*certificate*/) { return {}; }

    // Files a certificate without trusting it, and returns a report for the user. May be unset.
    std::function<Result<std::string>(const std::string& certificate)> addToAddressBook;

protected:
    ~TrustedRoots() = default;
};

// Shows the first certificate with its fields and its certification path; the others are candidates for its
// issuers. Returns true if the user added a root to `roots` and `owner` still exists.
bool ViewCertificate(const std::vector<std::string>& certificates, TrustedRoots& roots, QWidget* owner);

}
