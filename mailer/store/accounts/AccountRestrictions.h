#pragma once

#include "store/accounts/AccountProperty.h"

// What an administrator has forbidden the user of an account, in addition to
// AccountProperty::SendRestriction.
namespace mailer::AccountProperty {

inline constexpr Property<bool> NoFolders{33003, "NoFolders"};
inline constexpr Property<bool> NoEditor{33014, "NoEditor"};
inline constexpr Property<bool> NoHotKeys{33015, "NoHotKeys"};
inline constexpr Property<bool> NoMessageList{33016, "NoMessageList"};
inline constexpr Property<bool> NoShortcuts{33017, "NoShortcuts"};
inline constexpr Property<bool> NoCharsets{33018, "NoCharsets"};
inline constexpr Property<bool> NoSortingOffice{33019, "NoSortingOffice"};
inline constexpr Property<bool> NoTransport{33020, "NoTransport"};
inline constexpr Property<bool> NoPreferences{33069, "NoPreferences"};

}
