#pragma once

#include <chrono>
#include <string>
#include <string_view>

#include "store/accounts/Account.h"

namespace mailer {

// Of a message that the account finds too large, only the beginning is fetched. This is what stands in the
// Inbox for it: a notice with that beginning, and with a link to the whole message while the server keeps it.
struct LargeMessage {
    int number = 0; // on the server
    std::string uidl;
    bool deletedThere = false;
    std::string_view beginning; // its header and some lines

    std::string MakeNotice(const TUser& account, std::chrono::sys_seconds now) const;
};

}
