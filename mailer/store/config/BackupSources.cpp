#include "store/config/BackupSources.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/Unicode.h"

namespace mailer {

bool RestoredAccount::IsOnOtherServer(std::string_view folderPath) const {
    if (!folderPath.starts_with("\\\\")) return false;
    folderPath.remove_prefix(2);
    const std::string account = FoldCase(Trim(folderPath.substr(0, folderPath.find('\\'))));
    const auto isMeant = [&](const std::string& other) { return FoldCase(other) == account; };
    // The folders common to all accounts have an empty name, or this one.
    const bool isCommon = account.empty() || account == "\x01";
    return !isCommon && !isMeant(name) && std::ranges::none_of(ownAccounts, isMeant);
}

}
