#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <stop_token>

#include "imap/folders/ImapAccount.h"

namespace mailer::imap {

// Finds out what other programs have changed on a server. Safe from any thread.
class ChangedFolders {
public:
    // Lists the folders of the account that have got messages since their last listing. It connects if the
    // account may do that to fetch a message. Returns false if not everything could be listed within a few
    // seconds; the rest is then listed later. Not for the main thread.
    bool List(ImapAccount& account, std::stop_token stop);

private:
    struct Search;
    class AskTask;

    std::mutex mutex_;
    std::map<std::uint32_t, std::weak_ptr<Search>> searches_; // The latest of each account, by its number.
};

}
