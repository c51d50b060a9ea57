#pragma once

#include <cstdint>

#include "store/folders/MailFolder.h"

class QWidget;

namespace mailer {

// How to put accounts and folders into a new, stored order.
struct FolderSort {
    enum Key : std::int32_t { Name = 1, Total, Unread };
    enum Target : std::int32_t { CurrentLevel, SubItems, CurrentAccount, TopLevel, Accounts, CommonFolders };

    Key key = Name;
    Target target = CurrentLevel;
    bool isDescending = false, isRecursive = false;
};

// `current` is the selected row; an account is given as its root folder.
Status SortFolders(TMailFolder& current, const FolderSort& sort);

// Runs the dialog "Sort Folders and Accounts", and sorts after OK.
void RunFolderSorter(QWidget* owner, const TMailFolder& current, FolderSort::Key key);

}
