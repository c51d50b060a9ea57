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
};

// Asks whether to connect to a server whose certificate nobody vouches for. Without an answer within `limit`
// the connection is refused, unless the user has opened the certificate. It is also refused, without a
// question, while another modal window is open that does not have the property kWaitsForServer. Main thread
// only.
TrustChoice ShowTlsTrust(const net::TrustQuestion& question, TrustedRoots& roots,
                         std::chrono::milliseconds limit = std::chrono::minutes(3));

}
