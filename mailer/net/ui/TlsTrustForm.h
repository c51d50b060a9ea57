#pragma once

#include <chrono>

#include "net/Trust.h"
#include "net/ui/CertViewForm.h"

namespace mailer {

enum class TrustChoice {
    Refuse,
    Continue,     // until the program ends
    AddToTrusted, // this certificate, for this host only
    RootAdded,    // in the certificate viewer
    NotAsked,     // because of another window
};

// Asks whether to connect to a server whose certificate is not trusted. Without an answer within `limit`
// the connection is refused, unless the user has opened the certificate. There is no question while another
// modal window is open that does not have the property kWaitsForServer. Main thread only.
TrustChoice ShowTlsTrust(const net::TrustQuestion& question, TrustedRoots& roots,
                         std::chrono::milliseconds limit = std::chrono::minutes(3));

// Asks whether a root certificate (DER) that a plug-in offers is to be trusted. The caller stores it. Without
// an answer within `limit` it is refused. Main thread only.
bool ShowTrustQuestion(const std::string& certificate, TrustedRoots& roots,
                       std::chrono::milliseconds limit = std::chrono::minutes(3));

}
