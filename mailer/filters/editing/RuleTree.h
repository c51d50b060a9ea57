#pragma once

#include <map>
#include <optional>

#include "filters/run/SortingOffices.h"

namespace mailer::filters {

// Stands for the rules that are in no set. They can only be moved out of it.
inline constexpr RuleSetKind kOrphanSet{0};

// A node of the editor's tree: a set, or one of its entries.
struct RulePlace {
    RuleSetKind set = RuleSetKind::Incoming;
    std::optional<std::size_t> index = {};
    bool operator==(const RulePlace&) const = default;
};

// A rule that was taken out with its sub-rules, and what is needed to put it back.
struct RemovedRule {
    RuleSetKind set;
    TMsgFilterList::Entries entries;
    std::string parentUid, previousUid;                              // empty for none
    std::vector<std::pair<std::uint32_t, std::string>> sharing = {}; // account numbers and the rules they ran
};

// The rule sets of one account as the editor changes them. Every change is saved at once; after an error
// nothing has changed. The functions return the place of the rule that they worked on. Main thread only.
class RuleTree {
public:
    RuleTree(SortingOffices& offices, TUser& account);

    TUser& Account() const { return *account_; }
    // The sets that the editor shows, as of the last change or Reload().
    const std::map<RuleSetKind, TMsgFilterList>& Sets() const { return sets_; }
    // Reads the sets again, and returns whether they differ.
    bool Reload();
    void ShowOrphans();

    // Returns null for a set, an orphan, and a rule of an account that is not available.
    RuleRef RuleAt(RulePlace place) const;
    std::optional<RulePlace> Find(std::string_view uid, RuleSetKind preferred = RuleSetKind::Incoming) const;
    std::optional<std::size_t> Sibling(RulePlace place, int step) const;
    int LevelOf(RulePlace place) const;
    // For a set, returns all of its entries.
    TMsgFilterList::Entries Subtree(RulePlace place) const;

    // Replaces the rule with this id in every set that has it.
    Status Store(std::string_view uid, RuleRef rule);
    // Adds entries as the last sub-rules of a rule, or at the end of a set.
    Result<RulePlace> Append(RulePlace parent, TMsgFilterList::Entries entries);
    Result<RemovedRule> Remove(RulePlace place);
    Result<RulePlace> Restore(const RemovedRule& removed);

    // The rule must have a sibling in that direction; MoveIn needs one above, MoveOut a parent.
    Result<RulePlace> MoveRuleBy(RulePlace place, int step);
    Result<RulePlace> MoveIn(RulePlace place);
    Result<RulePlace> MoveOut(RulePlace place);

    bool CanDrop(RulePlace dragged, RulePlace target) const;
    // With Ctrl, a rule that is dropped on a rule becomes its sub-rule, and one dropped on another set stays
    // in its own set too.
    Result<RulePlace> Drop(RulePlace dragged, RulePlace target, bool withCtrl);

private:
    const TMsgFilterList& List(RuleSetKind set) const { return sets_.at(set); }
    Status Save(RuleSetKind set, const TMsgFilterList& list);
    Result<RulePlace> Change(RuleSetKind set, const std::function<std::size_t(TMsgFilterList&)>& change);

    SortingOffices& offices_;
    const Ref<TUser> account_;
    std::map<RuleSetKind, TMsgFilterList> sets_;
};

// Writes the account's orphaned rules, as its incoming set, into a file beside its rule file.
Status WriteRestoredRules(SortingOffices& offices, TUser& account);
// Keeps a copy of the rule file and puts the restored one in its place.
Status ReplaceByRestoredRules(SortingOffices& offices, TUser& account);

// Returns true for an active rule without any condition that deletes, moves, sends or withholds mail.
bool ActsOnEveryMessage(const TMessageFilter& rule, RuleSetKind set);

}
