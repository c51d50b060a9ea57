#pragma once

#include <string_view>

namespace mailer::crypto {

// The file of the wrapped master key in a data folder, and its copy; see PasswordToken.
inline constexpr std::string_view kMasterKeyFile = "master.key", kMasterKeyCopy = "master.key.copy";

}
