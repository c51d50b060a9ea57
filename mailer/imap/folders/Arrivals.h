#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <span>

#include "core/platform/Clock.h"
#include "imap/folders/ImapFolder.h"
#include "imap/folders/KnownMessages.h"

namespace mailer::imap {

// The new mail of this run, by what all copies of a message on a server have in common.
//
// A server can put a message into several folders at once: labels, virtual folders, and copies that its own
// filters make. It must meet the rules and be announced only once, whichever folder is listed first. Safe
// from any thread.
class Arrivals {
public:
    using Key = KnownMessages::Key;
    using Time = platform::SteadyTime;

    // A folder in which these messages meet no rules has shown them. They may still be new mail in a folder
    // that has not been listed since.
    void AddUnfiltered(std::span<const Key> keys, Time listed);
    // The same for a folder that shows the mail of others, such as "All Mail". The program may end before the
    // Inbox is listed, so these messages must not be added to KnownMessages before that.
    void AddUnsettled(std::span<const Key> keys, Time listed);
    // Returns the unsettled messages that were in no folder with rules when the Inbox was listed.
    std::vector<Key> TakeSettled(Time inboxListed);
    // The folder has been listed completely. The listing began at that time.
    void OnListed(const FolderHandle& folder, Time begin);
    // Returns whether a message that another folder has shown before may have arrived in this one as new
    // mail.
    bool MayBeNewIn(const FolderHandle& folder, Key key) const;
    // These messages are no new mail in any other folder.
    void Settle(std::span<const Key> keys);

    // A folder has shown a message that will meet its rules.
    void AwaitRules(const FolderHandle& folder, Uid uid, Key key);
    // Returns the key with which AwaitRules was called. Some servers report a wrong size, so the key can no
    // longer be found from the message once its text is here.
    std::optional<Key> FindKey(const FolderHandle& folder, Uid uid) const;
    // Returns whether the message meets the rules in another folder, or has done so.
    bool MeetsRulesElsewhere(const FolderHandle& folder, Key key) const;
    // Call it before the rules run. Returns false if the message meets them in another folder, or has done
    // so.
    bool BeginRules(const FolderHandle& folder, Key key);
    // The rules could not run, so another folder may run them first.
    void PostponeRules(Key key);

    // Returns how many of these messages have not been announced yet, and notes them as announced.
    int Announce(std::span<const Key> keys);

private:
    struct Arrival {
        std::optional<Time> unfiltered; // See AddUnfiltered.
        std::uint32_t filteredIn = 0;   // The folder whose rules it meets.
        bool isAnnounced = false;
    };

    mutable std::mutex mutex_; // Guards everything below.
    std::map<Key, Arrival> arrivals_;
    std::map<Key, Time> unsettled_;
    std::map<std::uint32_t, Time> listed_; // By folder.
    std::map<std::pair<std::uint32_t, Uid>, Key> awaiting_;
};

}
