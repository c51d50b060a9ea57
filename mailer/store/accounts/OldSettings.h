#pragma once

#include <string_view>

#include "core/DataContainer.h"
#include "core/DataFiles.h"

namespace mailer {

// The settings file "ACCOUNT.CFG" of older programs, where it is plain. Passwords and user names are not
// taken over: they were scrambled there, and the user enters them again.
inline constexpr std::string_view kOldSettingsFile = "ACCOUNT.CFG";
// The folder tree of such an account; see ReadOldFolders.
inline constexpr std::string_view kOldTreeFile = "ACCOUNT.FLX";
// The rules of such an account, which an earlier version may have enciphered.
inline constexpr DataFile kOldRuleFile{"ACCOUNT.SRX", "ACCOUNT.ERX"};

// Never fails; returns what can be read.
TDataContainer ReadOldSettings(std::string_view bytes);

}
