#pragma once

#include <chrono>
#include <string>
#include <string_view>

#include "store/accounts/Account.h"

namespace mailer {

// A message above the account's size limit, of which only the beginning is fetched. The Inbox gets a notice
// with that beginning, and with a link to the whole message if the server keeps it.
struct LargeMessage {
    int number = 0; // On the server.
    std::string uidl;
    bool deletedThere = false;
    std::string_view beginning; // The header and the first lines.

    std::string MakeNotice(const TUser& account, std::chrono::sys_seconds now) const;
};

}
