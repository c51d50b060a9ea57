#pragma once

#include <string>

#include "store/folders/MailFolder.h"

namespace mailer {

// What lists of folders show in a column. The numbers are stored with their view settings.
enum class FolderColumn : int {
    Name = 1,
    Unread = 2, // with those of the folders below in brackets, as the next one
    Total = 3,
    InTicker = 4,
    AccountColumns = 5,
    Deleted = 8,
    Size = 9,
    Path = 25,
    BaseFile = 26,
    OwnUnread = 29,
    OwnTotal = 30,
    Account = 62,
};

// "1,234 (12)": the second number only when it is above 0.
std::string FormatCounts(std::int32_t count, std::int32_t below);

// Empty while the folder was not counted, and for columns that nobody knows.
std::string FolderColumnText(const TMailFolder& folder, FolderColumn column);

}
