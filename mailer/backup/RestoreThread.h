#pragma once

#include <map>
#include <set>

#include "addrbook/Import.h"
#include "backup/AccountData.h"
#include "backup/CheckedArchive.h"
#include "backup/FolderMerge.h"
#include "backup/ReceivedMail.h"
#include "backup/RestoreRequest.h"

namespace mailer::backup {

// Checks the archives completely and then restores them. If one is damaged, the intact rest is restored only
// if the user agrees. Messages are merged into the folders; none is ever removed.
//
// An archive that was made with this data folder's key is restored whole. Of any other, only what can do no
// harm is taken, unless the user confirms that it is an own backup: messages, the tree of folders, contacts,
// and the data of those sources that accept them from anybody.
class TRestoreThread final : public TBckProcessThread {
public:
    TRestoreThread(JobContext context, RestoreRequest request);
    ~TRestoreThread() override { Stop(); }

private:
    Status Run() override;
    // A check that stores mail while folders are merged would store some of it twice.
    Status EndChecks() const;
    // Has the IMAP folders listed that may get mail; see ServerListing. If a server does not answer, the user
    // decides.
    Status ListServerFolders();
    Status RestoreAll();
    // Asks whose the archives without proof are, if they hold more than anybody may bring, and then about the
    // damage.
    Status Confirm(const std::string& damage);
    // Asks before accounts are created that seemed to be here, by ids that prove nothing now.
    Status ConfirmNewAccounts();
    // Asks for the master passwords with which the secrets in archives of other data folders are sealed.
    Status OpenOtherSecrets();
    // Asks whether the accounts here get back the servers, logins and rules that they had.
    Status ConfirmOldSettings();
    // Returns whether a chosen section holds anything that is only taken from the user's own archives.
    bool NeedsProof(const CheckedArchive& archive) const;
    // Returns the source that restores an entry, or null.
    const BackupSource* FindSource(const Node& entry) const;
    // Prepares `merge_` for the folders of the archive.
    Status BeginMerging(const CheckedArchive& archive);
    Status RestoreSection(CheckedArchive& archive, const Node& section);
    Status RestoreAccount(CheckedArchive& archive, const Node& section);
    struct AccountLists {
        ArchivedLists lists;
        std::string mailbox; // to which they belong; see DescribeMailbox
    };
    Result<AccountLists> ReadLists(const CheckedArchive& archive, const Node& section);
    // Keeps the mail that was deleted before the newest archive from being fetched if the restore is killed.
    Status NoteDeletedMail(TUser& account, const std::vector<Ref<FolderHandle>>& folders,
                           const CheckedArchive& archive);
    // Makes the ids in another user's archive count where its names alone would mix up accounts, or create
    // one without a question. Main thread.
    void FollowRenamed(CheckedArchive& archive);
    // Returns which ids of an archived account are valid in the one here to which it belongs.
    SharedIds FindSharedIds(const CheckedArchive& archive, const Node& section, const TUser& account) const;
    // Removes the lines of an archived account's lists whose ids may be those of other messages here.
    void DropInvalidIds(ArchivedLists& lists, const CheckedArchive& archive, const Node& section,
                        const TUser& account) const;
    // Returns the name for an account that is not here: its newest in the user's own archives, if it is free.
    std::string ChooseName(const CheckedArchive& archive, const std::string& archivedName) const;
    // Returns the accounts that have other names here, as AccountRestorer::renamed. Main thread.
    std::vector<std::pair<std::string, std::string>> FindRenamed(const CheckedArchive& archive) const;
    // Main thread. Sets `usedFiles` if the account had to be created with them.
    Result<Ref<TUser>> FindOrCreateAccount(CheckedArchive& archive, const Node& section,
                                           const AccountFiles& files, bool& usedFiles);
    Status RestoreFolder(CheckedArchive& archive, const Node& section, const Node& folder);
    // Chooses the folder here that gets the messages, and merges them into it.
    Status MergeBase(CheckedArchive& archive, const Node& section, const Node& folder,
                     UnpackedFolder& unpacked);
    // Returns what the partner has received for the account, as UnpackedFolder::received.
    const std::string* FindPartnerList(const TUser& account) const;
    Result<Ref<FolderHandle>> MakeFolder(const std::string& path, TUser& account);
    Status RestoreBook(const CheckedArchive& archive, const Node& section);
    Status RestoreEntry(const CheckedArchive& archive, const Node& section, const Node& entry);
    // Returns the chosen accounts that remember which mail they have received. Main thread.
    std::vector<Ref<TUser>> ReceivingAccounts() const;
    // Makes the next checks recognise the mail that they fetch although it is here. The list of what has been
    // received is only written at the end, so this must be noted before anything changes. Main thread.
    void ExpectRepeatedMail();
    // Returns whether folders of the account are among what is restored.
    bool GetsFolders(const TUser& account) const;
    // Returns whether any of these folders was not empty. Nobody has to wait for a server without a reason.
    // Main thread.
    bool GetsMail(const TUser& account) const;
    Status SettleReceivedMail();
    // Returns whether the archive's lists of received mail may name messages that are not here because they
    // were deleted: it has all accounts of its time, everything in it was chosen, and nothing has failed so
    // far.
    bool IsWhole(const CheckedArchive& archive) const;

    RestoreRequest request_;
    std::vector<CheckedArchive> archives_; // in the order of their times
    AccountRestorer accounts_;
    FolderMerge merge_;
    bool lacksBase_ = false; // An update lists messages that are not here.
    std::map<std::string, addrbook::MembersBefore> membersBefore_; // by book id
    struct ReceivedLists {
        const CheckedArchive* archive = nullptr;
        std::string account; // in the archive, without regard to case
        std::uint32_t number = 0;
        ArchivedLists lists;
    };
    std::vector<ReceivedLists> receivedLists_;
    std::set<std::string> restoredInboxes_; // the archived accounts whose whole Inbox has been restored
    std::set<std::string> partAccounts_;    // the archived accounts with mail that was not chosen
    std::set<std::uint32_t> keptSettings_;  // the numbers of the accounts that keep their settings and rules
    std::set<std::uint32_t> newAccounts_;   // the numbers of those that were created with the archive's tree
};

}
