#pragma once

#include <QObject>
#include <vector>

#include "settings/network/UserGroups.h"
#include "ui/pages/PageDialog.h"

namespace mailer {

class TXTVCheckListBox;

// The pages "Privileges" and "Groups". They edit copies, which only Store() hands to the program.
class AdministrationPages final : public QObject {
public:
    // Adds the pages to the dialog, which must outlive this object.
    AdministrationPages(PageDialog& dialog, const AccountList& accounts);

    // Stores what has changed. It changes nothing if an account that must change is unavailable.
    Status Store();

private:
    struct Rights {
        Ref<TUser> account;
        UserRights rights;
    };

    void ShowAccount();
    void ChooseAccess(bool isUser);
    void TakeActions();
    void ShowGroup();
    void TakeMembers();
    void AskGroupName(bool renames);
    void DeleteGroup();
    Rights& CurrentAccount();
    TUserGroup* CurrentGroup();

    const AccountList& accounts_;
    SettingsPage &privileges_, &groupsPage_;
    TXTVCheckListBox *actions_, *members_;
    std::vector<Rights> rights_;
    const Result<UserGroups> stored_;
    UserGroups groups_;
};

}
