#pragma once

#include <filesystem>

#include "backup/mapi/Mapi.h"

namespace mailer::mapi {

// Opens a ".pst" or ".ost" file as a read-only store. Its root is the top of the folders that the user sees.
// Objects keep the file open.
Result<std::shared_ptr<Store>> OpenPstStore(const std::filesystem::path& file);

}
