#pragma once

#include <chrono>
#include <cstddef>
#include <functional>
#include <set>
#include <stop_token>
#include <string>
#include <unordered_map>
#include <vector>

#include "addrbook/history/MailHistory.h"
#include "store/folders/FolderHandle.h"
#include "store/msgbase/AddressLists.h"

namespace mailer::addrbook {

// Gathers the correspondents of stored messages. Used by one thread at a time.
class TAddrHistoryCollector {
public:
    // An address seen under this many different names counts as a mailing list.
    static constexpr std::size_t kNamesOfAList = 11;

    struct Counts {
        std::size_t messages = 0, correspondents = 0, lists = 0;
    };

    // Dates after `now` count as `now`.
    explicit TAddrHistoryCollector(std::chrono::sys_seconds now) : now_(now) {}

    void AddMessage(const AddressLists& lists, std::chrono::sys_seconds date, std::uint32_t charsetKey);
    // Adds the messages that are stored locally. `progress` is called with the number read in this folder.
    Status AddFolder(FolderHandle& folder, std::stop_token stop, const std::function<void(int)>& progress);

    Counts GetCounts() const { return {messages_, addresses_.size(), lists_}; }
    // Returns the correspondents, the least recent first.
    std::vector<TMailHistoryItem> Finish() const;

private:
    struct TCollectedAddr {
        TMailHistoryItem item;
        std::set<std::size_t> nameHashes;
        std::size_t lastMessage = 0; // the value of messages_ when it was last seen
    };

    const std::chrono::sys_seconds now_;
    std::unordered_map<std::string, TCollectedAddr> addresses_;
    std::size_t messages_ = 0, lists_ = 0;
};

}
