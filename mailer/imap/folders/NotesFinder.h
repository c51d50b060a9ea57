#pragma once

#include <functional>
#include <map>

#include "imap/folders/ImapAccount.h"

namespace mailer::imap {

// Finds the notes on messages that appear in a folder although they are not new. After the account's stop, it
// may miss some.
class NotesFinder {
public:
    // What the user has added to a message and no server keeps.
    struct Notes {
        std::string memo, tags;
        std::int32_t priority = 0;
        std::uint32_t flags = 0, changed = 0;
        std::uint64_t extendedFlags = 0;
    };

    // `mirror` is the folder that is being listed.
    NotesFinder(ImapAccount& account, const Mirror& mirror);

    // `isKnown`: the account has had this message, here or in another folder. Null if there are no notes.
    // They stay valid as long as this object.
    const Notes* Find(KnownMessages::Key key, KnownMessages::Key looseKey, bool isKnown,
                      std::string_view messageId);

private:
    using Take = std::function<void(const MessageRow&, Notes)>;

    void Read(TImapFolderWatcher& mirror, std::uint32_t require, const Take& take) const;
    void ReadAll();

    ImapAccount& account_;
    std::map<std::string, Notes, std::less<>> lost_; // Of this folder, by Message-ID.
    std::map<KnownMessages::Key, Notes> known_;      // Of all folders, read when it is first needed.
    bool isComplete_ = false;
};

}
