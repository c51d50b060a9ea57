#pragma once

#include "imap/folders/Mirror.h"

namespace mailer::imap {

class ImapAccount;

// Another program moves a message on the server, and the user changes it at its old place before this program
// knows. Such changes are brought to the new place here, whichever of the two folders is listed first. Safe
// from any thread but the main one.
class MovedMessages {
public:
    using Key = KnownMessages::Key; // See KnownMessages::NotesKeyOf.

    explicit MovedMessages(ImapAccount& account) : account_(account) {}

    // Orders what is reported here.
    using Moment = std::uint64_t;
    Moment Now();
    // The server has just reported everything that a folder holds. It was asked at that moment.
    void OnComplete(const FolderHandle& folder, Moment asked);

    // A listing has added these messages, which the account has had before. Each comes with both its keys.
    void OnListed(const Mirror& mirror, std::span<const std::pair<MessageNumber, Key>> messages);
    // Another program has removed these messages from a folder.
    void OnGone(const FolderHandle& folder, std::span<const TImapFolderWatcher::GoneMessage> messages);

private:
    // The user's notes, as hashes.
    struct Notes {
        explicit Notes(const TMailMessage& message);
        std::size_t memo, tags;
        std::int32_t priority;
    };
    struct Place {
        std::uint32_t folder;
        MessageNumber number;
        Notes notes; // Those that the message was listed with.
        Moment listed;
    };

    static MessageValues NewerNotes(const TMailMessage& old, const TMailMessage& present,
                                    const Notes& listed);
    void Change(const Mirror& mirror, const MessageRecord& message, MessageValues values);

    ImapAccount& account_;
    std::mutex mutex_; // Guards everything below.
    std::map<Key, Place> places_;
    std::map<Key, MessageValues> unsent_;      // Changes of messages whose new place is not known yet.
    std::map<std::uint32_t, Moment> complete_; // By folder.
    Moment latest_ = 0;
};

}
