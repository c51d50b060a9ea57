#pragma once

#include <QString>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

class QWidget;

// The modal dialog for choosing one folder or several. Main thread only.
namespace mailer {

class MailStore;
class TMailFolder;

enum FolderSelectorFlag : std::uint32_t {
    sfRequireFolder = 0x1, // OK needs a choosable folder; with nothing checked, that folder is the result
    sfNoNewButton = 0x2,
    sfNoImap = 0x4,
    sfImapOnly = 0x8,
    sfNoSharedFolders = 0x10,
    sfNoVirtual = 0x20,
    sfVirtualOnly = 0x40,
    sfFoldersOnly = 0x100, // always in effect: `checked` never lists accounts
    sfAccessibleOnly = 0x200,
    sfExpandAsTree = 0x400,
    sfViewModeColumn = 0x800,
    sfNoOutbox = 0x1000,
    sfCheckAll = 0x2000,
    sfAllAsNil = 0x4000, // if everything is checked, the result has `all` set and an empty list
    sfSubfoldersBox = 0x8000,
    sfClipboardButton = 0x10000,
    sfOneAccount = 0x20000,     // shows only the account of the initial folder
    sfMarkByViewMode = 0x40000, // checks the folders that use `viewMode`, instead of those in `checked`
    sfNoKind5 = 0x80000,        // hides accounts that have AccountProperty::FolderIconKind
    sfAccountAsRoot = 0x100000, // an account yields its root folder
};

struct FolderRequest {
    const TMailFolder* initial = nullptr; // an account is given as its root folder
    QString caption = {};
    std::uint32_t flags = sfRequireFolder;
    // If set, even to an empty list, folders get check boxes.
    std::optional<std::vector<TMailFolder*>> checked = {};
    bool subfolders = false;
    std::string viewMode = {};
};

struct FolderChoice {
    TMailFolder* folder = nullptr; // the selected one; an account yields its Inbox
    std::vector<TMailFolder*> checked = {};
    std::vector<TMailFolder*> accounts = {}; // the root folders of the checked accounts
    bool all = false, subfolders = false, toClipboard = false;
};

// Returns nothing if the user cancels.
std::optional<FolderChoice> SelectFolders(QWidget* owner, MailStore& store, const FolderRequest& request);
// Returns null if the user cancels.
TMailFolder* SelectFolder(QWidget* owner, MailStore& store, const TMailFolder* initial,
                          const QString& caption = {});

// Lets the user create a folder below `parent`. Returns null if the user cancels.
using NewFolderDialog = std::function<TMailFolder*(QWidget* owner, TMailFolder& parent)>;
// Sets what the button "New..." of every selector opens. Selectors lack that button while this is null.
void SetNewFolderDialog(NewFolderDialog dialog);

// The tests behind the flags, for dialogs that embed a FolderView.
bool IsFolderChoosable(const TMailFolder& folder, std::uint32_t flags);
bool IsFolderListed(const TMailFolder& folder, std::uint32_t flags);

}
