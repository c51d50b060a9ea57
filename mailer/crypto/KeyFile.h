#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "core/base/Result.h"

namespace mailer::crypto {

// The file of the wrapped master key in a data folder, and its copy; see PasswordToken.
inline constexpr std::string_view kMasterKeyFile = "master.key", kMasterKeyCopy = "master.key.copy";
// The same key, wrapped for a smart card or a USB key; see tokens::MasterToken.
inline constexpr std::string_view kMasterTokenFile = "master.token";

// Returns the bytes of the master key, for wrapping it in another way. The caller wipes them. The errors are
// those of PasswordToken::Open.
Result<std::string> UnwrapMasterKey(const std::filesystem::path& dataFolder, std::string_view password);

}
