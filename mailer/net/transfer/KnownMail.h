#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "net/pop3/Pop3Session.h"
#include "store/accounts/Account.h"
#include "store/folders/FolderHandle.h"

namespace mailer {

// The messages in an account's folders that have got an id from its present POP3 server.
class KnownMail {
public:
    // `folders` may contain those of other accounts, which are not searched. All arguments must outlive this
    // object.
    KnownMail(const TUser& account, const std::vector<Ref<FolderHandle>>& folders, net::ConnectionEvents& log)
        : account_(account), folders_(folders), log_(log) {}

    struct Copy {
        Ref<FolderHandle> folder;
        MessageNumber number = 0;
        std::int64_t day = 0; // on which it was received
        bool isDeleted = false;

        // Returns the beginning of the message, or nothing if it cannot be read.
        std::string ReadHeader() const;
    };
    using Copies = std::multimap<std::string, Copy, std::less<>>; // by id
    // Finds the messages that have these ids. Folders that cannot be read are left out.
    Copies Find(const RowSelection& selection,
                const std::function<bool(std::string_view id)>& isWanted) const;

    // Returns whether one of the messages is on the server, with the same long id and the same header. Then
    // an account whose server has another name still has the same mailbox.
    Result<bool> IsOnServer(net::TPopSession& session) const;

private:
    const TUser& account_;
    const std::vector<Ref<FolderHandle>>& folders_;
    net::ConnectionEvents& log_;
};

}
