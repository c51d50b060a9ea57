/*
 * Explains to the user why an account can't be used. CheckAccess turns the account's state into a
 * message and asks IsDirectoryLost which of two texts fits a missing folder, while CheckDisk looks
 * at the disk itself. None of them changes the account.
 */
#include "store/accounts/AccountAccess.h"

#include "core/MissingDisks.h"
#include "core/Texts.h"
#include "store/accounts/Account.h"
#include "store/accounts/AccountFiles.h"
#include "store/accounts/TextNames.h"

namespace mailer {

namespace fs = std::filesystem;

Status CheckDisk(const TUser& account) {
    const fs::path home = account.GetHomeDir();
    if (!IsDiskMissing(home)) return {};
    if (account.IsRoot())
        return Error(ErrorKind::NoAccess, FormatText(NamedText::DataFolderMissing, home.string()));
    return Error(ErrorKind::NoAccess,
                 FormatText(NamedText::AccountDiskMissing, account.GetName(), home.string()));
}

// An unreadable parent lists as empty and so counts as "may be away". The status is that of a link
// itself, so a link to an absent disk counts as present and not as lost.
bool IsDirectoryLost(const TUser& account) {
    const fs::path home = account.GetHomeDir();
    std::error_code ignored;
    return account.GetAvailability() == TUser::Availability::FolderMissing &&
           PlaceOf(account.Context().dataFolder, home) == Place::DataFolder &&
           fs::symlink_status(home, ignored).type() == fs::file_type::not_found &&
           !ListDirectory(home.parent_path()).empty();
}

Status CheckAccess(const TUser& account) {
    if (account.IsAccessible()) return {};
    const std::string name = account.GetName(), home = account.GetHomeDir().string();
    switch (account.GetAvailability()) {
        case TUser::Availability::FolderMissing:
            return Error(ErrorKind::NoAccess,
                         FormatText(IsDirectoryLost(account) ? NamedText::AccountDirectoryLost
                                                             : NamedText::AccountDirectoryMissing,
                                    name, home));
        case TUser::Availability::Unreadable:
            return Error(ErrorKind::NoAccess, FormatText(NamedText::AccountUnreadable, home));
        // Reached by an available account whose access password hasn't been given, and by a hidden
        // one.
        default:
            return Error(ErrorKind::NoAccess, FormatText(NamedText::AccountLocked, name));
    }
}

}
