#pragma once

#include <map>
#include <mutex>
#include <span>

#include "core/platform/Clock.h"
#include "imap/protocol/UidSet.h"
#include "store/folders/FolderHandle.h"

namespace mailer::imap {

// The messages of a mailbox that the server cannot read. They are left out, so that they do not block the
// rest of the folder. Safe from any thread.
class UnreadableMessages {
public:
    // `folder` names the mailbox in notices.
    explicit UnreadableMessages(const FolderHandle& folder) : folder_(folder) {}

    // Some servers hang up when they are asked for a message that they cannot read. After the second time the
    // message counts as unreadable, and the user is told about the first one.
    void NoteHangUp(Uid uid);
    // The server puts this message off, but sends others. Such a fault may pass, so the message counts as
    // unreadable only for some minutes.
    void NotePutOff(Uid uid);
    // Used instead of a UID for the messages that are compared when the mailbox is selected. The user is not
    // told about these.
    static constexpr Uid kComparison = 0;
    // These messages exist, but the server does not list them. The user is told once.
    void NoteOmitted(std::span<const Uid> uids);
    bool Contains(Uid uid) const;
    // Forgets them all, so that the server is asked for them again.
    void Clear();

private:
    platform::SteadyTime Now() const;

    const FolderHandle& folder_;
    mutable std::mutex mutex_; // Guards everything below.
    std::map<Uid, int> hangUps_;
    std::map<Uid, platform::SteadyTime> putOff_; // since when
    bool hasNotified_ = false;                   // The user knows that messages are left out.
};

}
