#pragma once

#include <functional>
#include <string_view>
#include <vector>

#include "net/pop3/MessageList.h"
#include "store/folders/FolderHandle.h"

namespace mailer {

// The messages that are here already although the history does not tell so. When one of them is fetched
// again, it must not be stored twice. Servers reuse ids, so only equal bytes count.
class ForgottenMessages {
public:
    // Collects the recent messages of the Inbox that have no server id, or the id of a message that is about
    // to be fetched: a crashed check may have stored them. `others` are further folders to search as a whole,
    // also for deleted messages. Then short ids do not count, because some servers change them. What other
    // accounts have fetched themselves does not count.
    ForgottenMessages(Ref<FolderHandle> inbox, const net::TPopMsgList& list,
                      const std::vector<Ref<FolderHandle>>& others = {});

    struct Found {
        Ref<FolderHandle> folder; // null if there is none
        MessageNumber number = 0;
        bool isDeleted = false;
    };
    // Returns the message that holds exactly this text and fits the id. Each is returned only once. Common
    // folders and those of other accounts count only if `mayBeElsewhere`.
    Found Take(std::string_view uidl, const ByteFile& raw, bool mayBeElsewhere);

private:
    // A million of them must not take much memory.
    struct Candidate {
        std::uint64_t size;
        std::uint32_t id; // a hash of the unqualified server id, or 0 if the message has none
        std::uint32_t folder;
        MessageNumber number;
        bool isDeleted;
    };
    // Collects from the last folder.
    void Collect(const RowSelection& selection, const std::function<bool(std::string_view uidl)>& isWanted);

    const bool searchesAll_;
    std::vector<Ref<FolderHandle>> folders_;
    std::vector<Candidate> candidates_; // sorted by size; the deleted ones come last
};

}
