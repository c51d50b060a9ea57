#pragma once

#include <array>
#include <map>

#include "core/StoredObjects.h"
#include "filters/rules/FilterList.h"
#include "filters/rules/RuleText.h"

namespace mailer::filters {

// The rule file of one account, or of the root user for the shared rules. Used by one thread at a time.
class TFilterStorage final : private TDCStorageAbstract {
public:
    TFilterStorage(StoredFiles& files, std::filesystem::path path, RuleTextContext context);

    // Reads the file. A damaged one is set aside and the user is told. After an error the sets are empty and
    // cannot be saved, so that a file that may be intact is never overwritten.
    Status Open();
    using TDCStorageAbstract::Path;

    // Entries whose rule belongs to another account have no rule here; see FindRule.
    const TMsgFilterList& GetFilterList(RuleSetKind kind) const { return SetOf(kind).list; }
    // Null when the file has no such rule.
    RuleRef FindRule(std::uint32_t storageId) const;
    // Returns the rules of the file that are in no set, in storage order.
    TMsgFilterList GetOrphans() const;

    // Stores a whole set: new rules are added, changed ones written, and those that no set has any more are
    // deleted. A rule that asks for the hot key of another rule keeps its old key.
    Status SetFilterList(RuleSetKind kind, const TMsgFilterList& list);
    // Passes a copy of every rule, also of those in no set, to `change`, and stores those for which it
    // returns true.
    Status ChangeRules(const std::function<bool(TMessageFilter&)>& change);
    // Writes the rules whose counters have changed.
    Status SaveCounters();

protected:
    std::unique_ptr<TStoredDC> CreateByClassId(std::uint32_t classId) override;

private:
    struct Set {
        TStoredDC* stored = nullptr;
        TMsgFilterList list;
    };
    const Set& SetOf(RuleSetKind kind) const { return sets_[static_cast<std::size_t>(kind) - 1]; }
    Set& SetOf(RuleSetKind kind) { return sets_[static_cast<std::size_t>(kind) - 1]; }
    TMsgFilterList ReadSet(const TDataContainer& stored) const;
    void KeepHotkeysUnique(RuleSetKind kind, TMsgFilterList::Entries& entries) const;
    Status StoreRules(TMsgFilterList::Entries& entries);
    Status StoreSet(RuleSetKind kind, const TMsgFilterList::Entries& entries);
    Status DeleteDropped(const TMsgFilterList& old);

    const RuleTextContext context_;
    std::array<Set, std::size(kRuleSetKinds)> sets_;
    std::map<std::uint32_t, RuleRef> rules_; // by storage id
};

}
