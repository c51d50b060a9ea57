#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "core/platform/Thread.h"
#include "store/accounts/AccountList.h"
#include "store/config/AccountLog.h"
#include "store/config/QuickTemplates.h"
#include "store/folders/FolderChanges.h"
#include "store/folders/FolderTree.h"

namespace mailer {

class TColorGroupList;
class TInputHistory;

// All accounts and their folders, for one run of the program.
//
// It belongs to the main thread, which serves its queue. Other threads may use accounts (TUser), folder
// handles, and the functions that say so.
class MailStore {
public:
    explicit MailStore(const StoreContext& context);
    // Destroying it without Close() is like a crash: what was reported as stored is there at the next start.
    ~MailStore();

    const StoreContext& Context() const { return context_; }
    // Before Load: the classes of special folders.
    TFolderCreator& Creator() { return creator_; }
    FolderChanges& Changes() { return changes_; }

    // Reads everything. If the list of accounts cannot be read, it fails, and the list is never written.
    Status Load();
    // Writes what has changed. A problem is reported to the user once, not at every attempt.
    void Save();
    // Sets the callback that runs on the main thread after settings of accounts or folders have changed. It
    // should arrange for Save to be called soon.
    void SetChangeCallback(std::function<void()> callback) { onUnsaved_ = std::move(callback); }
    // Reads the account's settings and folder tree again if another program has changed their files. Returns
    // true if the tree was read. All its folders are then new objects with new numbers, and jobs on the old
    // ones stop.
    bool ReloadIfChanged(TUser& account);
    // The last call, when all threads that use the store have ended.
    void Close();

    // Accounts. Looking things up in the list is open to every thread; it is changed through the store.
    const AccountList& Accounts() const { return accounts_; }
    TUser& Root() const { return accounts_.Root(); }
    FolderTree& Folders(const TUser& account) const;
    // Its own; those of the root user are common to all.
    TQTStorage& QuickTemplates(const TUser& account) const;
    // Returns the account's input history, which is loaded on first use and written by Save().
    std::shared_ptr<TInputHistory> History(const TUser& account);
    // Loaded by Load(). The caller saves them after a change.
    TColorGroupList& ColorGroups() const { return *colorGroups_; }
    // Returns the quick template with this handle: the account's own, a common one, or one that another
    // account shares.
    std::optional<std::string> FindQuickTemplate(const TUser& account, std::string_view handle) const;
    // What happened on the accounts, as PostLogEvent() was told. Between Load and Close.
    TLogThread& Log() const { return *log_; }
    // See AccountList::Add.
    Result<Ref<TUser>> AddAccount(std::string_view name, MailProtocol protocol = MailProtocol::Pop3,
                                  const std::filesystem::path& home = {});
    // See AccountList::Revive.
    Status ReviveAccount(TUser& account);
    Status RenameAccount(TUser& account, std::string_view name);
    Status RemoveAccount(TUser& account, AccountList::Files files);
    // Moves all files of an account to another folder. Its jobs must have ended.
    Status MoveAccount(TUser& account, const std::filesystem::path& newHome);
    void SetDefaultAccount(TUser& account) { accounts_.SetDefault(account); }

    // The top of the folder tree: accounts, and folders of the root user, in the user's order.
    using TopEntry = std::variant<Ref<TUser>, TMailFolder*>;
    std::vector<TopEntry> GetOrder() const;
    Status SetOrder(const std::vector<TopEntry>& order);

    // Folders of all accounts; null when there is none.
    TMailFolder* FindFolder(std::string_view path) const;
    TMailFolder* FindFolderByIds(std::int64_t folderId, std::int64_t uniqueId) const;
    TMailFolder* FindFolderByLink(std::string_view idText) const;
    TMailFolder* FindFolderByNumber(std::uint32_t number) const;
    // Creates the missing parts of the path. A path without an account starts at `account`.
    Result<TMailFolder*> MakeFolder(std::string_view path, TUser& account);
    // Calls `watcher` after a folder or an account ("\\Name") has got another path. The new path of a deleted
    // one is empty.
    using PathWatcher = std::function<void(std::string_view oldPath, std::string_view newPath)>;
    [[nodiscard]] EventWatcher WatchPaths(PathWatcher watcher);
    // Any thread.
    Ref<FolderHandle> FindHandle(std::uint32_t number) const;

private:
    friend class FolderTree;
    friend class TTmpMailFolder;
    void ApplyCounts(std::vector<FolderChange>& changes);
    void LoadAccount(const Ref<TUser>& account);
    void LoadFolders(const Ref<TUser>& account);
    void StartLog(const TUser& account);
    void Register(TMailFolder& folder);
    void Forget(std::uint32_t number);
    // Settings that name a folder by its path follow it.
    void PathChanged(std::string_view oldPath, std::string_view newPath);
    // In the background: all folders, or those that were never counted.
    void CountAgain(bool all);
    static std::string LineOf(const TopEntry& entry);

    const StoreContext context_;
    TFolderCreator creator_;
    FolderChanges changes_;
    AccountList accounts_;
    std::map<std::uint32_t, std::unique_ptr<FolderTree>> trees_; // by account number
    std::map<std::uint32_t, std::unique_ptr<TQTStorage>> templates_;
    std::map<Ref<const TUser>, std::shared_ptr<TInputHistory>> histories_;
    const std::unique_ptr<TColorGroupList> colorGroups_;
    std::unique_ptr<TLogThread> log_;
    std::vector<std::string> order_; // the lines of the order file
    std::vector<std::weak_ptr<PathWatcher>> pathWatchers_;
    bool loaded_ = false;
    std::function<void()> onUnsaved_;
    std::set<std::string> saveProblems_;            // Those of the last Save.
    std::map<std::uint32_t, TMailFolder*> folders_; // by number
    mutable std::mutex mutex_;                      // guards the next two
    std::map<std::uint32_t, Ref<FolderHandle>> handles_;
    std::map<std::uint32_t, std::uint32_t> rootFolders_; // their numbers by those of their accounts
    platform::Thread counter_;                           // Recounts the folders after a crash.
};

}
