#pragma once

#include <functional>

#include "plugins/objects/Environment.h"

namespace mailer::smime {
class SmimeEngine;
}

namespace mailer::plugins {

// Returns the S/MIME functions for plug-ins. The engine must outlive all plug-ins.
Held<kvx::IKVXCrypto> MakeCrypto(Environment& environment, smime::SmimeEngine& engine);

// Adds a certificate (DER) to those that S/MIME knows. A root is added, and thereby trusted, only if
// `confirmRoot` agrees. Answers kFalse if it is known already.
Code ImportCertificate(Environment& environment, smime::SmimeEngine& engine, const std::string& certificate,
                       const std::function<bool()>& confirmRoot);

}
