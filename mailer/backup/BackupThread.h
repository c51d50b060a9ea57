#pragma once

#include <map>
#include <set>
#include <unordered_set>

#include "addrbook/AddressBook.h"
#include "backup/Job.h"
#include "backup/archive/Archive.h"
#include "store/folders/FolderIdList.h"

namespace mailer::backup {

struct BackupRequest {
    std::filesystem::path target;
    unsigned options = Option::All;
    std::vector<Ref<TUser>> accounts = {};
    std::vector<addrbook::BookPtr> books = {};
    std::optional<TFolderIDList> folders = {}; // all if it is not set
    std::string password = {}, comment = {};
    ArchiveKind kind = ArchiveKind::Backup;
    // The archive to update, or the partner's first file. The messages that it lists are left out.
    std::optional<Archive> base = {};
    std::vector<std::string> missingAccounts = {}; // a problem for each that was chosen and no longer exists
};

// Writes one archive. The target is replaced only by a complete file. If anything had to be left out, the
// previous archive is kept under a dated name, unless it lacks the same accounts, has the same damaged
// messages, and nothing else is missing.
// An archive from before an account lost mail is kept, too.
class TBackupThread final : public TBckProcessThread {
public:
    TBackupThread(JobContext context, BackupRequest request);
    ~TBackupThread() override { Stop(); }

private:
    struct Folder {
        Ref<FolderHandle> handle;
        std::string path;
        MessageNumber lastBefore = 0; // Later messages have come while the backup runs.
        MessageNumber last = 0;       // Later messages are not yet in the archive.
    };

    // What the archive holds of an account must fit together, although it may be renamed or its folders may
    // be arranged differently while the backup runs.
    struct Snapshot {
        std::string key;
        Result<std::string> tree = std::string(); // The bytes of its folder file.
    };

    Status Run() override;
    Status Collect();
    // Adds the folders that are not yet listed.
    void CollectFolders();
    Status ReadBase();
    Status WriteAll();
    Authenticator GetAuthenticator() const;
    // Returns whether the file is an archive that was not provably made from this data folder.
    bool MayBeOfOther(const std::filesystem::path& file) const;
    // Returns whether the file may be an archive with accounts that the new one lacks.
    bool MayHaveOtherAccounts(const std::filesystem::path& file) const;
    // Returns whether the file may be an archive with intact texts of messages that are damaged now.
    bool MayHaveIntactTexts(const std::filesystem::path& file) const;
    std::string DescribeDamage() const;
    // Returns whether an account has lost mail since the archive was made.
    bool IsFromBeforeLoss(const std::filesystem::path& file) const;
    // Keeps the previous archive if the new one has problems or may lack mail, or if nothing proves that the
    // previous one was made here.
    Status Publish(const std::filesystem::path& written);
    // Lists a failure of `write` and discards what it wrote, unless the archive itself has failed.
    Status Attempt(const std::string& subject, const std::function<Status()>& write);
    Status WriteBook(const addrbook::BookPtr& book);
    Status WriteAccount(TUser& account);
    // Returns the list of received messages without those in folders that are left out. Elsewhere, they would
    // count as received, although they are not there. Returns an empty list if these cannot be told. Messages
    // in folders that were moved into the Trash count as deleted.
    std::string ReceivedList(TUser& account) const;
    // Returns the account's key at the start of the backup.
    const std::string& KeyOf(const TUser& account) const { return snapshots_.at(account.Number()).key; }
    Record RecordOf(std::string_view type, const TUser& account) const;
    Record SectionRecordOf(std::string_view type, const TUser& account) const;
    Record FoldersRecordOf(const TUser& account) const;
    Status WriteFolders(const TUser& account);
    // Adds the messages that were moved out of a folder before it was written, into one that had already been
    // written or did not yet exist.
    Status WriteMovedMessages();
    Status WriteFolder(const TUser& account, Folder& folder);
    Status WritePreferences();

    BackupRequest request_;
    const std::chrono::sys_seconds now_;
    std::map<std::uint32_t, Snapshot> snapshots_;                     // by account number
    std::vector<std::string> allKeys_;                                // of all accounts, in their order
    std::map<std::uint32_t, std::vector<Folder>> folders_;            // by account number
    std::set<std::uint32_t> collected_;                               // their numbers
    std::map<std::uint32_t, std::vector<Ref<FolderHandle>>> leftOut_; // those with received mail
    std::map<std::uint32_t, std::vector<Ref<FolderHandle>>> deleted_; // those that were moved into the Trash
    // How many of the problems are missing accounts and folders with damaged messages. The previous archive
    // may have the same ones.
    std::size_t lastingProblems_ = 0;
    std::set<std::uint64_t> damagedTexts_; // see BaseImage::WriteData
    std::uint64_t folderCount_ = 0, foldersDone_ = 0, incompleteCount_ = 0;
    std::unordered_set<std::uint64_t> written_; // The identities of the messages in the folders so far.
    std::int64_t created_ = 0;                  // The archive's time, in seconds since 1970.
    std::vector<BackupEntry> entries_;          // of the sources
    bool writesAdditions_ = false;              // Every folder has been written once.
    std::multimap<std::string, Node> known_;    // the lists of the base archive, by FolderKey
    std::optional<ArchiveWriter> writer_;
};

// Returns "\\Account\Path" in folded case.
std::string FolderKey(std::string_view account, std::string_view path);

// Returns whether mail that an account has received, and still needs, may be in the folder with this path.
bool MayHoldReceivedMail(std::string_view path);

// Returns the first unused name with a higher number: "mail001.kvk" after "mail000.kvk" or "mail.kvk".
std::filesystem::path NextNumberedFileName(const std::filesystem::path& file);

// Refuses a target that is the archive to update.
Status CheckUpdateTarget(const std::filesystem::path& target, const std::filesystem::path& base);

}
