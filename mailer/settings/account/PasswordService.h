#pragma once

#include <functional>
#include <string>

#include "core/base/TextId.h"
#include "net/Connection.h"

namespace mailer {

inline constexpr std::int32_t kPasswordServicePort = 106;

struct PasswordChange {
    std::string authUser, password; // The login to the service.
    std::string user, newPassword;  // The mailbox whose password changes.
};

// Changes a mailbox password through the server's password service. No secret is sent before the server's
// certificate is verified. It blocks, and calls `onStatus` on the same thread.
Status ChangeServerPassword(net::ConnectionOptions options, const PasswordChange& change,
                            const std::function<void(TextId)>& onStatus);

}
