#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "backup/archive/Archive.h"
#include "store/config/BackupSources.h"
#include "store/folders/MailStore.h"

namespace mailer {
class TConfigDB;
}
namespace mailer::addrbook {
class AddressBooks;
}

// Finds what a restored archive could use to send away files and mail, or to have forged mail trusted.
namespace mailer::backup {

// The guards for the templates and folders in the files of an account, and for the configuration.
std::vector<RestoreGuard> SettingGuards(MailStore& store, const TConfigDB& config);

// Returns a line if a present account would use other servers with these settings: the user would be asked
// for the password again, and it would go there.
std::vector<std::string> FindOtherServers(MailStore& store, const std::string& account,
                                          std::string_view entry, std::string_view bytes);

// Returns a line about each authority in an archived address book that is not trusted here, and about each
// switched-on template that reads files.
Result<std::vector<std::string>> FindUnknownTrust(const Archive& archive, const Node& section,
                                                  addrbook::AddressBooks& books, const StoreContext& context);

}
