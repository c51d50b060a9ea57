#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/DataContainer.h"

namespace mailer::backup {

struct OldFolder {
    std::string path; // within the account
    TDataContainer properties;
};

// Reads "ACCOUNT.FLX", the folder tree of older versions. A folder precedes its subfolders. The location of
// its messages, its print settings and its view modes are left out. Returns nothing if the file is damaged.
std::optional<std::vector<OldFolder>> ReadOldFolders(std::string_view bytes);

}
