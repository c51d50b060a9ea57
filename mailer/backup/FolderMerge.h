#pragma once

#include <map>
#include <optional>
#include <unordered_map>
#include <unordered_set>

#include "backup/AccountData.h"
#include "backup/Job.h"
#include "store/accounts/ServerLists.h"
#include "store/msgbase/BaseBackup.h"

namespace mailer::backup {

// A folder of an archive after it has been unpacked.
struct UnpackedFolder {
    TUnixMsgBase* base = nullptr;    // null if the archive only lists the messages
    std::vector<std::string> states; // the state lines of all messages in the folder; see BaseBackup.h
    // Which ids of the archived account's server are valid in the account here.
    SharedIds sharedIds = SharedIds::None;
    // The partner's list of received mail for the account of the target folder; null if there is none.
    const std::string* received = nullptr;
};

// Merges the folders of archives into those that are here.
//
// An archive adds only mail that no folder has, because it may have been fetched or filed since. Nothing is
// removed, except a message that only an earlier archive of the same restore has brought, and that a later
// one has in another folder. No restored draft sends files of this computer that it only names, and what was
// waiting in an Outbox becomes a draft.
//
// For the job's thread.
class FolderMerge {
public:
    // Both must outlive this object.
    FolderMerge(TBckProcessThread& job, MailStore& store) : job_(job), store_(store) {}

    // Returns the state lines that the archive has for the folder with this number.
    using ReadStates = std::function<std::vector<std::string>(std::uint32_t folderNumber)>;
    // Call this before the folders of each archive. It notes the mail that is here.
    Status NoteMailBefore(Origin origin, const ReadStates& readStates);

    // `onServer` is set if the target is a local stand-in of an IMAP folder, and has the state lines of the
    // messages that are in that one.
    Status MergeInto(FolderHandle& target, const UnpackedFolder& folder,
                     std::optional<std::vector<std::string>> onServer = {});
    // The mirror of a mailbox must match the server, so it gets back only memos, tags and texts. Returns the
    // state lines of its messages. `mirror` is null if the account has no such folder.
    Result<std::vector<std::string>> MergeIntoMirror(FolderHandle* mirror, const UnpackedFolder& folder);
    // Returns whether the state lines list a message that is not in the folder, and was in no other one
    // before this archive.
    Result<bool> LacksMail(FolderHandle& folder, const std::vector<std::string>& states) const;

private:
    // The mail that was here before the archive that is being restored.
    struct MailBefore {
        struct Place {
            Ref<FolderHandle> folder;
            MessageNumber number = 0;
            bool isBrought = false;  // by an earlier archive of this restore
            bool isArchived = false; // The archive has the message in this folder, too.
        };
        std::unordered_multimap<std::uint64_t, Place> places; // by identity
        std::unordered_set<std::size_t> keys;                 // hashes of those that ForEachIdentity passes
    };

    bool IsSync() const { return origin_ == Origin::Partner; }
    // Keeps restored messages from sending files of this computer that they only name. From anybody but the
    // user, none counts as written by this program.
    Status DropLinkedFiles(TUnixMsgBase& restored, bool isOutbox);
    // Makes drafts of the messages that were waiting in the archive's Outbox.
    Status ParkWaiting(TUnixMsgBase& restored, const std::vector<MessageNumber>& added);

    TBckProcessThread& job_;
    MailStore& store_;
    Origin origin_ = Origin::Own; // of the present archive
    MailBefore mailBefore_;
    std::map<std::uint32_t, MarksBefore> marksBefore_; // by folder number
};

}
