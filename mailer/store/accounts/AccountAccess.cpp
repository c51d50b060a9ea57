#include "store/accounts/AccountAccess.h"

#include "core/MissingDisks.h"
#include "core/Texts.h"
#include "store/accounts/Account.h"
#include "store/accounts/TextNames.h"

namespace mailer {

Status CheckDisk(const TUser& account) {
    const std::filesystem::path home = account.GetHomeDir();
    if (!IsDiskMissing(home)) return {};
    if (account.IsRoot())
        return Error(ErrorKind::NoAccess, FormatText(NamedText::DataFolderMissing, home.string()));
    return Error(ErrorKind::NoAccess,
                 FormatText(NamedText::AccountDiskMissing, account.GetName(), home.string()));
}

Status CheckAccess(const TUser& account) {
    if (account.IsAccessible()) return {};
    const std::string name = account.GetName(), home = account.GetHomeDir().string();
    switch (account.GetAvailability()) {
        case TUser::Availability::FolderMissing:
            return Error(ErrorKind::NoAccess, FormatText(NamedText::AccountDirectoryMissing, name, home));
        case TUser::Availability::Unreadable:
            return Error(ErrorKind::NoAccess, FormatText(NamedText::AccountUnreadable, home));
        default:
            return Error(ErrorKind::NoAccess, FormatText(NamedText::AccountLocked, name));
    }
}

}
