#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/DataContainer.h"
#include "core/base/Result.h"

namespace mailer {

class MailStore;
class TUser;

struct OldFolder {
    std::string path; // within the account
    TDataContainer properties;
};

// A folder precedes its subfolders. The location of its messages, its print settings and its view modes are
// left out. Returns nothing if the file is damaged.
std::optional<std::vector<OldFolder>> ReadOldFolders(std::string_view bytes);
// Adds the folders of such a file to the account, and gives those that it has the properties read.
Status AddOldFolders(MailStore& store, TUser& account, std::string_view bytes);

}
