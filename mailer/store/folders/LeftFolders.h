#pragma once

#include <string_view>

namespace mailer {

// A data file in the directory of a message base whose folder the user removed on purpose. It holds the
// folder's former path, and keeps the recovery at start-up from bringing the folder back.
inline constexpr std::string_view kLeftFolderFile = "FOLDER.EFT";

}
