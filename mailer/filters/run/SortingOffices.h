#pragma once

#include <array>
#include <map>
#include <memory>
#include <set>

#include "addrbook/AddressBook.h"
#include "filters/rules/FilterStorage.h"
#include "store/folders/MailStore.h"

namespace mailer::filters {

// The rules that apply to the messages of one folder, as they were at one moment. It never changes, so mail
// threads use it without a lock.
struct RuleSnapshot {
    struct Sets {
        TMsgFilterList shared, own;
    };
    const Sets& SetsOf(RuleSetKind kind) const { return sets[static_cast<std::size_t>(kind) - 1]; }
    // Calls `visit` with each rule that a run starts, until it returns false: first the shared rules that the
    // account has taken over, then its own top-level rules.
    void ForEachRule(RuleSetKind kind,
                     const std::function<bool(const TMsgFilterList& set, std::size_t index)>& visit) const;
    // The ConditionFlag bits of all active incoming rules that apply to new mail in the folder; nothing if
    // there are no such rules. The IMAP client chooses by them what to fetch.
    std::optional<unsigned> GetServerSearchFlags() const;

    std::array<Sets, std::size(kRuleSetKinds)> sets;
    std::set<std::string> takenOver;          // ids of shared rules
    std::set<const TMessageFilter*> excluded; // rules that are restricted to other folders
    // Rules that do not run on new mail, because the folder has a special use and they do not name it.
    std::set<const TMessageFilter*> notForNewMail;
    std::string folderPath;
    // Where messages go that are deleted in a server folder. Null if they are only marked.
    Ref<FolderHandle> trash;
};

// The rules of all accounts and the shared rules of the root user. The files are read on first use, and again
// when another program has changed them. Rules follow folders and accounts that are renamed or moved.
//
// Main thread only.
class SortingOffices {
public:
    explicit SortingOffices(MailStore& store);

    MailStore& Store() const { return store_; }
    RuleTextContext& TextContext() { return textContext_; }

    // Returns a copy to be read or edited.
    TMsgFilterList GetFilterList(TUser& account, RuleSetKind kind);
    // Saves a set; runs that start afterwards use it. Deleted shared rules are dropped from all accounts.
    Status SetFilterList(TUser& account, RuleSetKind kind, const TMsgFilterList& list);
    // Returns the rules for a run in the folder: those of `ruleAccount`, or else of the folder's account.
    std::shared_ptr<const RuleSnapshot> GetSnapshot(const TMailFolder& folder, TUser* ruleAccount = nullptr);

    // Returns the stored rules that are in no set.
    TMsgFilterList GetOrphans(TUser& account);

    // These return null if the account has no such rule.
    RuleRef FindRuleByUid(TUser& account, std::string_view uid);
    RuleRef GetRuleByShortcut(TUser& account, std::uint16_t key);

    // Returns the names of the rules that name the folder, or one below it, in an action or a condition.
    std::vector<std::string> FindRulesFor(const TMailFolder& folder);
    // Returns the names of the rules that ask the book, perhaps among others.
    std::vector<std::string> FindRulesFor(const addrbook::TAddressBook& book);
    // Rules follow address books and groups that are renamed. With `isStillUsed`, another book or group still
    // has the old name.
    void FollowBookName(const addrbook::TAddressBook::Renaming& renaming, bool isStillUsed);

    // An account runs only those shared rules that it has taken over.
    static bool IsRuleTakenOver(const TUser& account, const std::string& uid);
    void TakeOverRule(TUser& account, const std::string& uid);
    static void DropTakenOverRule(TUser& account, const std::string& uid);

    // Converts the rule files of older versions. They name folders by path, so this must not wait until one
    // has been renamed.
    void ConvertOldFiles();
    // Writes the counters of the rules that have been read.
    void SaveCounters();

private:
    // `uses` gets a copy of each rule and the account whose file has it.
    std::vector<std::string> FindNames(const std::function<bool(TMessageFilter&, const TUser&)>& uses);
    struct Office {
        std::unique_ptr<TFilterStorage> storage;
        std::filesystem::file_time_type writeTime;
    };

    std::vector<Ref<TUser>> AllUsers() const;
    // Null for an account that is not available.
    TFilterStorage* GetFilterDB(TUser& account);
    TFilterStorage* LoadFilters(TUser& account);
    void NoteWritten(const TUser& account);
    Status ConvertOldRules(TUser& account, const std::filesystem::path& newFile);
    void CheckupFilters();
    RuleRef FindRule(TUser& account, const std::function<bool(const TMessageFilter&)>& accept);
    // `change` returns whether it has changed the copy that it is given.
    void ChangeRules(TUser& account, const std::function<bool(TMessageFilter&)>& change);
    void FollowPath(std::string_view oldPath, std::string_view newPath);

    MailStore& store_;
    RuleTextContext textContext_;
    std::map<std::uint32_t, Office> offices_; // by account number
    bool areIdsChecked_ = false;
    EventWatcher pathWatcher_;
};

}
