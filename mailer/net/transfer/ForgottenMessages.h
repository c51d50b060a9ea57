#pragma once

#include <map>
#include <string>
#include <string_view>

#include "net/pop3/MessageList.h"
#include "store/folders/FolderHandle.h"

namespace mailer {

// The messages in a folder that a crashed check may have stored without recording them in the history. When
// one of them is fetched again, it must not be stored twice. Servers reuse ids, so only equal bytes count.
class ForgottenMessages {
public:
    // Collects the recent messages that have no server id, or the id of a message that is about to be
    // fetched.
    ForgottenMessages(Ref<FolderHandle> folder, const net::TPopMsgList& list);

    // Returns the message that holds exactly this text and fits the id, or 0. Each is returned only once.
    MessageNumber Take(std::string_view uidl, const ByteFile& raw);

private:
    const Ref<FolderHandle> folder_;
    // The key is the unqualified server id and the size.
    std::multimap<std::pair<std::string, std::uint64_t>, MessageNumber> candidates_;
};

}
