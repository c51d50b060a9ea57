#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/DataContainer.h"
#include "core/Property.h"
#include "core/base/Result.h"

namespace mailer {

namespace FolderProperty {
// Set at the root folder of a new tree until it has the folders of an older program.
inline constexpr Property<bool> AwaitsOldFolders{392, "AwaitsOldFolders"};
}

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
// Adds the folders that an older program has left in the account's directory. Returns false if that has to be
// tried again.
bool TakeOverOldFolders(MailStore& store, TUser& account);

}
