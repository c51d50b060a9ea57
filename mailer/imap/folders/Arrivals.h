#pragma once

#include <map>
#include <mutex>
#include <span>

#include "imap/folders/MovedMessages.h"

namespace mailer::imap {

// The new mail of this run, by what all copies of a message on a server have in common.
//
// A server can put a message into several folders at once: labels, virtual folders, and copies that its own
// filters make. It must meet the rules and be announced only once, whichever folder is listed first. Safe
// from any thread.
class Arrivals {
public:
    using Key = KnownMessages::Key;
    using Moment = MovedMessages::Moment;

    // A folder in which these messages meet no rules has shown them at that moment. They may still be new
    // mail in a folder that has not been listed since.
    void AddUnfiltered(std::span<const Key> keys, Moment listed);
    // These messages are no new mail in any other folder.
    void Settle(std::span<const Key> keys);
    // The local copy of the folder holds everything that the server had there at that moment.
    void OnComplete(const FolderHandle& folder, Moment asked);
    // Returns whether a message that another folder has shown before may have arrived in this one as new
    // mail.
    bool MayBeNewIn(const FolderHandle& folder, Key key) const;

    // Call it before the rules run. Returns false if the message meets them in another folder, or has done
    // so.
    bool BeginRules(const FolderHandle& folder, Key key);
    // The rules could not run, so another folder may run them first.
    void PostponeRules(Key key);

    // Returns how many of these messages have not been announced yet, and notes them as announced.
    int Announce(std::span<const Key> keys);

private:
    struct Arrival {
        Moment unfiltered = 0;        // See AddUnfiltered. 0 if it was not called.
        std::uint32_t filteredIn = 0; // The folder whose rules it meets.
        bool isAnnounced = false;
    };

    mutable std::mutex mutex_; // Guards everything below.
    std::map<Key, Arrival> arrivals_;
    std::map<std::uint32_t, Moment> complete_; // By folder.
};

}
