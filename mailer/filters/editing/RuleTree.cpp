/*
 * Holds the rule sets of one account for editing and writes changes through SortingOffices at
 * once. A set is a flat list in which the level gives the depth, so the sub-rules of a rule are
 * the deeper entries right after it. Edits work on a copy of a list, which Save stores before it
 * reloads sets_; a place found earlier may then point to another rule. The functions at the end
 * bring back orphaned rules through a file and spot rules that act on all mail.
 */
#include "filters/editing/RuleTree.h"

#include <algorithm>

#include "core/FileNames.h"
#include "core/LocalTime.h"

namespace mailer::filters {

namespace {

using Entries = TMsgFilterList::Entries;

std::string UidOf(const TMsgFilterList& list, std::optional<std::size_t> index) {
    return index && list.GetEntries()[*index].rule ? list.GetEntries()[*index].rule->uid : std::string();
}

std::optional<std::size_t> ParentOf(const TMsgFilterList& list, std::size_t index) {
    for (std::size_t i = index; i-- > 0;)
        if (list.GetEntries()[i].level < list.GetEntries()[index].level) return i;
    return std::nullopt;
}

std::size_t AppendTo(TMsgFilterList& list, std::optional<std::size_t> parent, Entries added) {
    const std::size_t at = parent ? list.GetSubtreeEnd(*parent) : list.GetCount();
    if (parent) {
        list.InsertChildren(*parent, std::move(added), false);
    } else {
        added.insert(added.begin(), list.GetEntries().begin(), list.GetEntries().end());
        list = TMsgFilterList(std::move(added));
    }
    return at;
}

std::filesystem::path RestoredFileOf(const TUser& account) {
    return account.GetFile(DataFiles::AccountFilters).concat(".restored");
}

}

RuleTree::RuleTree(SortingOffices& offices, TUser& account) : offices_(offices), account_(&account) {
    Reload();
}

// Compares rules as pointers, so a rule that was read anew counts as a difference even if its
// content is the same.
bool RuleTree::Reload() {
    using enum RuleSetKind;
    std::map<RuleSetKind, TMsgFilterList> sets;
    for (const RuleSetKind kind : {Incoming, Outgoing, Read, Replied, SelectiveDownload})
        if (kind != SelectiveDownload || account_->GetProtocol() != MailProtocol::Imap)
            sets[kind] = offices_.GetFilterList(*account_, kind);
    // The key stays in the map once ShowOrphans has put it there, so the orphans are refreshed
    // from then on.
    if (sets_.contains(kOrphanSet)) sets[kOrphanSet] = offices_.GetOrphans(*account_);
    const bool isSame = std::ranges::equal(sets, sets_, [](const auto& a, const auto& b) {
        return std::ranges::equal(
            a.second.GetEntries(), b.second.GetEntries(),
            [](const auto& x, const auto& y) { return x.rule == y.rule && x.level == y.level; });
    });
    sets_ = std::move(sets);
    return !isSame;
}

void RuleTree::ShowOrphans() { sets_[kOrphanSet] = offices_.GetOrphans(*account_); }

RuleRef RuleTree::RuleAt(RulePlace place) const {
    if (place.set == kOrphanSet || !sets_.contains(place.set) || !place.index) return nullptr;
    return *place.index < List(place.set).GetCount() ? List(place.set).GetEntries()[*place.index].rule
                                                     : nullptr;
}

// Several sets can hold the same rule. The preferred one wins wherever it comes in the map;
// otherwise the first set with the rule does.
std::optional<RulePlace> RuleTree::Find(std::string_view uid, RuleSetKind preferred) const {
    std::optional<RulePlace> found;
    for (const auto& [set, list] : sets_)
        if (const auto index = list.IndexOfUID(uid); index && (!found || set == preferred))
            found = {set, index};
    return found;
}

int RuleTree::LevelOf(RulePlace place) const {
    return place.index ? List(place.set).GetEntries()[*place.index].level : -1;
}

// Passes over deeper entries and gives up at the first shallower one, which lies outside the
// parent's sub-rules. In a.b..c.de, where dots give the level, b with step 1 passes c and finds d,
// while d meets e and finds nothing.
std::optional<std::size_t> RuleTree::Sibling(RulePlace place, int step) const {
    if (!place.index || place.set == kOrphanSet) return std::nullopt;
    const Entries& entries = List(place.set).GetEntries();
    const int level = LevelOf(place);
    // Stepping back from 0 wraps around and ends the loop.
    for (std::size_t i = *place.index + step; i < entries.size() && entries[i].level >= level; i += step)
        if (entries[i].level == level) return i;
    return std::nullopt;
}

Entries RuleTree::Subtree(RulePlace place) const {
    return place.index ? List(place.set).GetSubtree(*place.index) : List(place.set).GetEntries();
}

Status RuleTree::Save(RuleSetKind set, const TMsgFilterList& list) {
    const Status saved = set == kOrphanSet ? Status() : offices_.SetFilterList(*account_, set, list);
    // Runs after a failure too, so that sets_ shows what is stored and not the change that was
    // refused.
    Reload();
    return saved;
}

// `change` gets a copy and returns the index of the rule in the changed list. It runs before Save,
// so LevelOf, Sibling and Subtree still answer for the old state inside it.
Result<RulePlace> RuleTree::Change(RuleSetKind set,
                                   const std::function<std::size_t(TMsgFilterList&)>& change) {
    TMsgFilterList list = List(set);
    const std::size_t index = change(list);
    if (const Status saved = Save(set, list); !saved) return saved.error();
    return RulePlace{set, index};
}

Status RuleTree::Store(std::string_view uid, RuleRef rule) {
    Reload();
    for (const RuleSetKind set : kRuleSetKinds) {
        // Asks offices_ and not sets_, which has no SelectiveDownload set for an IMAP account.
        TMsgFilterList list = offices_.GetFilterList(*account_, set);
        const auto index = list.IndexOfUID(uid);
        if (!index) continue;
        list.SetRule(*index, rule);
        if (const Status saved = Save(set, list); !saved) return saved;
    }
    return {};
}

Result<RulePlace> RuleTree::Append(RulePlace parent, Entries entries) {
    return Change(parent.set, [&](TMsgFilterList& list) { return AppendTo(list, parent.index, entries); });
}

Result<RemovedRule> RuleTree::Remove(RulePlace place) {
    TMsgFilterList list = List(place.set);
    // Notes the neighbours while the rule is still in the list. They are kept as uids because
    // indexes can shift before Restore runs.
    RemovedRule removed{place.set, Subtree(place), UidOf(list, ParentOf(list, *place.index)),
                        UidOf(list, Sibling(place, -1))};
    for (const Ref<TUser>& user : offices_.Store().Accounts().All())
        for (const auto& entry : removed.entries)
            if (entry.rule && SortingOffices::IsRuleTakenOver(*user, entry.rule->uid))
                removed.sharing.emplace_back(user->Number(), entry.rule->uid);
    list.Delete(*place.index, true);
    if (const Status saved = Save(place.set, list); !saved) return saved.error();
    // The file may give the number of a deleted rule to a new one.
    for (auto& entry : removed.entries)
        if (entry.owner == 0 && !(entry.rule && Find(entry.rule->uid))) entry.storageId = 0;
    return removed;
}

Result<RulePlace> RuleTree::Restore(const RemovedRule& removed) {
    auto place = Change(removed.set, [&](TMsgFilterList& list) {
        // The sibling above fixes the place exactly, so it is tried first. Without it the rule
        // becomes the first one below its parent, and without a parent the first one of the set.
        if (const auto previous = list.IndexOfUID(removed.previousUid))
            return list.InsertSubtree(*previous, removed.entries, true);
        const auto parent = list.IndexOfUID(removed.parentUid);
        if (!parent) return list.InsertSubtree(0, removed.entries, false);
        list.InsertChildren(*parent, removed.entries, true);
        return *parent + 1;
    });
    for (const auto& [number, uid] : removed.sharing)
        if (const Ref<TUser> user = offices_.Store().Accounts().FindByNumber(number))
            offices_.TakeOverRule(*user, uid);
    return place;
}

Result<RulePlace> RuleTree::MoveRuleBy(RulePlace place, int step) {
    return Change(place.set,
                  [&](TMsgFilterList& list) { return list.MoveRule(*place.index, *Sibling(place, step)); });
}

Result<RulePlace> RuleTree::MoveIn(RulePlace place) {
    return Change(place.set, [&](TMsgFilterList& list) {
        // The index stays the same: the sibling above and its sub-rules come right before the
        // rule, which becomes the last of them.
        list.SetLevel(*place.index, LevelOf(place) + 1);
        return *place.index;
    });
}

Result<RulePlace> RuleTree::MoveOut(RulePlace place) {
    return Change(place.set, [&](TMsgFilterList& list) {
        // The rule goes behind the rest of its old parent's subtree, which must be measured before
        // the level changes. Moving b out in a.b..c.de takes the end of a's subtree, 4, less the 2
        // entries b and c; this gives index 2, as in a.db.ce.
        const std::size_t index = list.GetSubtreeEnd(*ParentOf(list, *place.index)) - Subtree(place).size();
        list.SetLevel(*place.index, LevelOf(place) - 1);
        return index;
    });
}

bool RuleTree::CanDrop(RulePlace dragged, RulePlace target) const {
    if (!dragged.index || target.set == kOrphanSet) return false;
    if (dragged.set != target.set) // A set holds a rule only once.
        return std::ranges::none_of(Subtree(dragged), [&](const auto& entry) {
            return entry.rule && List(target.set).IndexOfUID(entry.rule->uid);
        });
    // Refuses the rule itself and its sub-rules as targets. For a in a.b..c.de the subtree ends at
    // 4, so e is allowed and c is not.
    return !target.index || target.index < dragged.index ||
           target.index >= List(dragged.set).GetSubtreeEnd(*dragged.index);
}

// A rule from above the target lands after it and its sub-rules, one from below lands before it.
// Between two sets the order of the RuleSetKind values decides, and orphans count as coming from
// below.
Result<RulePlace> RuleTree::Drop(RulePlace dragged, RulePlace target, bool withCtrl) {
    const Entries moved = Subtree(dragged);
    const bool staysInSet = dragged.set == target.set;
    const bool comesFromAbove =
        staysInSet ? dragged.index < target.index : dragged.set < target.set && dragged.set != kOrphanSet;
    // The target is written first, so that a crash leaves the rule in both sets and not in none.
    const auto place = Change(target.set, [&](TMsgFilterList& list) {
        if (staysInSet) list.Delete(*dragged.index, true);
        if (!target.index) return list.InsertSubtree(0, moved, false);
        // Deleting a rule above the target has moved the target up. When a is dropped on e in
        // a.b..c.de, 4 entries go and e moves from index 4 to 0.
        const std::size_t index = *target.index - (staysInSet && comesFromAbove ? moved.size() : 0);
        return withCtrl ? AppendTo(list, index, moved) : list.InsertSubtree(index, moved, comesFromAbove);
    });
    // The source set is left alone if the write failed, if the rule was already deleted from the
    // same list, if it was an orphan and so in no set, or if Ctrl asked for a copy.
    if (!place || staysInSet || dragged.set == kOrphanSet || (withCtrl && !target.index)) return place;
    TMsgFilterList source = List(dragged.set);
    source.Delete(*dragged.index, true);
    if (const Status saved = Save(dragged.set, source); !saved) return saved.error();
    return place;
}

Status WriteRestoredRules(SortingOffices& offices, TUser& account) {
    const std::filesystem::path file = RestoredFileOf(account);
    std::error_code ignored; // Opening reports a file that is still there and unusable.
    std::filesystem::remove(file, ignored);
    std::filesystem::remove(platform::PreviousName(file), ignored);
    TFilterStorage storage(offices.Store().Context().files, file, offices.TextContext());
    if (const Status opened = storage.Open(); !opened) return opened;
    TMsgFilterList incoming;
    const TMsgFilterList orphans = offices.GetOrphans(account);
    for (const auto& entry : orphans.GetEntries()) incoming.Add(entry.rule);
    return storage.SetFilterList(RuleSetKind::Incoming, incoming);
}

Status ReplaceByRestoredRules(SortingOffices& offices, TUser& account) {
    const auto& context = offices.Store().Context();
    const auto copy = [&](const std::filesystem::path& from, const std::filesystem::path& to) -> Status {
        const auto bytes = context.files.Read(from);
        return bytes ? context.files.Replace(to, *bytes) : bytes.error();
    };
    const std::filesystem::path file = account.GetFile(DataFiles::AccountFilters);
    const std::string now = FormatLocalTime(context.clock.NowSeconds(), DateStyle::Short, DateStyle::Medium);
    const std::string backup = file.filename().string() + ".backup" + ReplaceAll(now, "/", "_");
    // The backup comes first: if it fails, the rule file stays as it was. The restored file is
    // deleted last, so it is still there if the replacement fails.
    if (const Status kept = copy(file, FreshPathIn(file.parent_path(), backup)); !kept) return kept;
    if (const Status replaced = copy(RestoredFileOf(account), file); !replaced) return replaced;
    std::error_code ignored;
    std::filesystem::remove(RestoredFileOf(account), ignored);
    return {};
}

bool ActsOnEveryMessage(const TMessageFilter& rule, RuleSetKind set) {
    using enum ActionType;
    constexpr ActionType kGrave[] = {Delete, DeleteFromServer, Move,        CreateMessage, SendWireless,
                                     Reply,  Forward,          ConfirmRead, Redirect,      ActionList};
    if (!rule.isActive || rule.isHotkeyOnly || !rule.GetCondition().Members().empty()) return false;
    // In the SelectiveDownload set such a rule counts whatever its actions are. Elsewhere an
    // ActionList counts by its type alone, without a look at what the list does.
    return set == RuleSetKind::SelectiveDownload ||
           std::ranges::any_of(
               rule.actions, [&](const auto& action) { return std::ranges::count(kGrave, action.type) > 0; });
}

}
