#pragma once

#include <map>
#include <set>

#include "addrbook/Import.h"
#include "backup/AccountData.h"
#include "backup/Job.h"
#include "backup/archive/Archive.h"
#include "store/msgbase/BaseBackup.h"

namespace mailer::backup {

struct RestoreRequest {
    std::vector<Archive> archives; // They are restored from the oldest to the newest.
    unsigned options = Option::All;
    // The archived accounts to restore. Those that do not exist are created.
    std::vector<std::string> accounts = {};
    std::optional<std::set<std::string>> folders = {}; // by FolderKey; all if it is not set
    bool isSync = false; // Only what is missing is added, and no message's flags change.
};

// Checks the archives completely and then restores them. If one is damaged, the intact rest is restored only
// if the user agrees. Messages are merged into the folders; none is ever removed.
class TRestoreThread final : public TBckProcessThread {
public:
    TRestoreThread(JobContext context, RestoreRequest request);
    ~TRestoreThread() override { Stop(); }

private:
    Status Run() override;
    Status RestoreAll();
    // Asks for the master passwords with which the secrets in archives of other data folders are sealed.
    Status OpenOtherSecrets();
    // Asks whether what acts outside the program may be restored.
    Status ConfirmPrograms();
    // Applies the guard of a file, if there is one. Empties `bytes` if the file must be left out.
    Result<std::vector<std::string>> SwitchOffPrograms(const Node& section, std::string_view name,
                                                       std::string& bytes);
    Status FindOwnAccounts();
    bool IsGuarded(const Node& section, const Node& entry) const;
    // Reads an entry. After the question, what it was about must not have changed.
    Result<std::string> Read(const Archive& archive, const Node& section, const Node& entry);
    // Keeps restored messages from sending files of this computer that they only name.
    Status DropLinkedFiles(TUnixMsgBase& restored, bool isOutbox);
    bool IsWanted(const Node& section) const;
    bool IsWantedFolder(const Node& section, const Node& folder) const;
    Status Check(const Archive& archive, std::vector<std::string>& damaged);
    Status Extract(const Archive& archive, const Node& entry, OutputStream& target) const;
    Status RestoreSection(const Archive& archive, const Node& section);
    Status RestoreAccount(const Archive& archive, const Node& section);
    // Main thread. Sets `usedFiles` if the account had to be created with them.
    Result<Ref<TUser>> FindOrCreateAccount(const Node& section, const AccountFiles& files, bool& usedFiles);
    Status RestoreFolder(const Archive& archive, const Node& section, const Node& folder);
    Status MergeBase(const Node& section, const std::string& path, TUnixMsgBase* restored,
                     const std::vector<std::string>& states);
    // `onServer` is set for a local stand-in of an IMAP folder, and holds the state lines of that folder.
    Status MergeInto(FolderHandle& target, TUnixMsgBase* restored, const std::vector<std::string>& states,
                     std::optional<std::vector<std::string>> onServer);
    Result<Ref<FolderHandle>> MakeFolder(const std::string& path, TUser& account);
    Status RestoreBook(const Archive& archive, const Node& section);
    Status RestoreEntry(const Archive& archive, const Node& section, const Node& entry);
    // Main thread. Marks the mail on the servers as received that the archives have brought.
    Status AddReceivedLists();
    void AddNote(const std::string& text);

    RestoreRequest request_;
    AccountRestorer accounts_;
    bool keepsPrograms_ = false;
    bool isConfirmed_ = false; // ConfirmPrograms has read all that it asks about.
    std::map<std::pair<const Archive*, std::uint64_t>, std::string> confirmed_; // digests by offset
    std::vector<std::string> ownAccounts_, ownAddresses_;                       // see RestoredAccount
    bool isNewComputer_ = false;
    std::map<std::uint32_t, MarksBefore> marksBefore_;             // by folder number
    std::map<std::string, addrbook::MembersBefore> membersBefore_; // by book id
    struct ReceivedList {
        std::string account; // in the archive, without regard to case
        std::uint32_t number = 0;
        std::string bytes, deletions;
    };
    std::vector<ReceivedList> receivedLists_;
    std::set<std::string> restoredInboxes_; // the archived accounts whose whole Inbox has been restored
    std::set<std::string> partAccounts_;    // the archived accounts with mail that was not chosen
    std::set<std::uint32_t> newAccounts_;   // the numbers of those that were created with the archive's tree
    std::set<std::pair<const Archive*, std::uint64_t>> damaged_; // the offsets of children that Check found
};

// Returns the distinct account names in the archives.
std::vector<std::string> ArchivedAccounts(const std::vector<Archive>& archives);

// Returns the account name and the path of every folder in the archives.
std::vector<std::pair<std::string, std::string>> ArchivedFolders(const std::vector<Archive>& archives);

}
