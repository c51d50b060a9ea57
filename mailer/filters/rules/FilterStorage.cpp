/*
 * Keeps an account's rules and rule sets as property bags in one storage file and as shared,
 * constant rule objects in memory. Open reads the rules into rules_ and then the sets, whose
 * entries refer to rules by storage id. SetFilterList and ChangeRules go the other way: they write
 * changed rules into their bags and let the base class write the file. A changed rule is a new
 * object and not an edited one, so comparing pointers is enough to tell whether an entry has to be
 * written.
 */
#include "filters/rules/FilterStorage.h"

#include <algorithm>
#include <set>
#include <utility>

#include "core/KeywordHash.h"
#include "core/Unicode.h"

namespace mailer::filters {

namespace {

// Only 512 is written for rules, but reading takes the whole range 512 to 767 as rules. The
// numbers are in stored files, so they must stay.
constexpr std::uint32_t kSetClass = 256, kRuleClass = 512, kLastRuleClass = 767;

namespace RuleProperty {
constexpr Property<std::string> Name{1, "Name"}, Uid{2, "UID"}, Filter{5, "Filter"}, Folders{17, "Folders"},
    ListFile{21, "ListFile"}, Tag{25, "Tag"};
constexpr Property<std::int32_t> Hotkey{6, "Hotkey"}, FolderFlags{16, "FolderFlags"},
    Download{22, "Download", 1}, ActionCount{999'999, "ActionCount"};
constexpr Property<bool> SendNow{12, "IsSendNow"}, SendQueue{13, "IsSendQueue"};
// The index of the action is added to these two.
constexpr std::uint32_t kActionText = 1'000'000, kActionHash = 2'000'000;

constexpr std::pair<std::uint32_t, bool TFilterActionList::*> kFlags[] = {
    {7, &TFilterActionList::isActive},    {8, &TFilterActionList::isManual},
    {9, &TFilterActionList::isHotkey},    {10, &TFilterActionList::isCheckRule},
    {11, &TFilterActionList::isContinue}, {18, &TFilterActionList::isHotkeyOnly},
    {20, &TFilterActionList::useListFile}};
constexpr std::pair<std::uint32_t, std::atomic<std::int32_t> RuleCounters::*> kCounters[] = {
    {23, &RuleCounters::tested},
    {24, &RuleCounters::matched},
    {26, &RuleCounters::subRulesTested},
    {27, &RuleCounters::subRulesMatched}};
}

namespace SetProperty {
constexpr Property<std::int32_t> Count{203, "Count"}, Kind{204, "Kind"};
// The index of the entry is added to these.
constexpr std::uint32_t kRuleId = 200'000, kLevel = 300'000, kState = 400'000, kOwner = 500'000;
}

class StoredObject final : public TStoredDC {
public:
    explicit StoredObject(std::uint32_t classId) : classId_(classId) {}
    std::uint32_t ClassId() const override { return classId_; }

private:
    const std::uint32_t classId_;
};

bool IsRule(const TStoredDC& object) {
    return object.ClassId() >= kRuleClass && object.ClassId() <= kLastRuleClass;
}

// A count from the file is not believed beyond the number of properties.
std::uint32_t CountOf(const TDataContainer& bag, const Property<std::int32_t>& count) {
    // A negative count becomes 0, and a count of 5000 in a bag with 40 properties becomes 40, so a
    // damaged number costs a few empty lookups and not a huge loop.
    return static_cast<std::uint32_t>(std::clamp<std::int64_t>(bag.Get(count), 0, std::ssize(bag.Entries())));
}

RuleRef ReadRule(const TDataContainer& bag, const RuleTextContext& context) {
    using namespace RuleProperty;
    auto rule = std::make_shared<TMessageFilter>();
    rule->name = TextOfBytes(bag.Get(Name));
    if (!bag.Get(Uid).empty()) rule->uid = bag.Get(Uid);
    rule->SetFilterText(bag.Get(Filter));
    rule->hotkey = static_cast<std::uint16_t>(bag.Get(Hotkey));
    // Two flags carry three modes: SendNow wins if both are set, and neither means ByAccount.
    rule->sendMode = bag.Get(SendNow)     ? SendMode::Now
                     : bag.Get(SendQueue) ? SendMode::Queue
                                          : SendMode::ByAccount;
    rule->folderFlags = static_cast<unsigned>(bag.Get(FolderFlags));
    rule->folders = bag.Get(Folders);
    rule->listFile = TextOfBytes(bag.Get(ListFile));
    rule->download = static_cast<DownloadDecision>(bag.Get(Download));
    rule->tag = TextOfBytes(bag.Get(Tag));
    for (const auto& [id, flag] : kFlags) (*rule).*flag = bag.GetBoolean(id);
    for (const auto& [id, counter] : kCounters) (*rule->counters).*counter = bag.GetInteger(id);
    for (std::uint32_t i = 0, count = CountOf(bag, ActionCount); i < count; ++i) {
        const std::string text = bag.GetText(kActionText + i);
        // The keyword hash picks the kind of action. It is stored as a signed number, and the cast
        // gives back the same 32 bits. An action with an unknown hash or an empty text is left
        // out, and the ones after it move up.
        const auto hash = static_cast<std::uint32_t>(bag.GetInteger(kActionHash + i));
        for (const FilterActionKind& kind : FilterActionClasses())
            if (KeywordHash(kind.keyword) == hash && !text.empty())
                rule->actions.push_back(ReadAction(kind.type, text, context));
    }
    return rule;
}

// Sets only what differs, so that an unchanged rule is not written again.
void WriteCounters(const TMessageFilter& rule, TDataContainer& bag) {
    for (const auto& [id, counter] : RuleProperty::kCounters)
        if (const std::int32_t value = (*rule.counters).*counter; value != bag.GetInteger(id))
            bag.SetValue(id, value);
}

void WriteRule(const TMessageFilter& rule, TDataContainer& bag, const RuleTextContext& context) {
    using namespace RuleProperty;
    bag.Set(Name, rule.name);
    bag.Set(Uid, rule.uid);
    bag.Set(Filter, rule.GetFilterText());
    bag.Set(Hotkey, rule.hotkey);
    bag.Set(SendNow, rule.sendMode == SendMode::Now);
    bag.Set(SendQueue, rule.sendMode == SendMode::Queue);
    bag.Set(FolderFlags, static_cast<std::int32_t>(rule.folderFlags));
    bag.Set(Folders, rule.folderFlags & TMessageFilter::OnlyListedFolders ? rule.folders : "");
    bag.Set(ListFile, rule.listFile);
    bag.Set(Download, static_cast<std::int32_t>(rule.download));
    bag.Set(Tag, rule.tag);
    for (const auto& [id, flag] : kFlags) bag.SetValue(id, rule.*flag);
    WriteCounters(rule, bag);
    // The old actions go before ActionCount is overwritten, since that count says how many there
    // are. If a rule shrinks from five actions to two, the texts and hashes 2 to 4 would otherwise
    // stay in the bag.
    for (std::uint32_t i = 0, count = CountOf(bag, ActionCount); i < count; ++i) {
        bag.Remove(kActionText + i);
        bag.Remove(kActionHash + i);
    }
    bag.Set(ActionCount, static_cast<std::int32_t>(rule.actions.size()));
    for (std::uint32_t i = 0; i < rule.actions.size(); ++i) {
        const TFilterAction& action = rule.actions[i];
        bag.SetValue(kActionText + i, GetActionText(action, rule.sendMode, context));
        bag.SetValue(kActionHash + i, static_cast<std::int32_t>(KeywordHash(KindOf(action.type).keyword)));
    }
}

}

TFilterStorage::TFilterStorage(StoredFiles& files, std::filesystem::path path, RuleTextContext context)
    : TDCStorageAbstract(files, std::move(path)), context_(std::move(context)) {}

std::unique_ptr<TStoredDC> TFilterStorage::CreateByClassId(std::uint32_t classId) {
    return std::make_unique<StoredObject>(classId);
}

Status TFilterStorage::Open() {
    if (Status loaded = Load(); !loaded) return loaded;
    // All rules are read before any set, because ReadSet looks them up in rules_ and a set may
    // come before its rules in the file.
    for (TStoredDC* object : Objects())
        if (IsRule(*object)) rules_[object->StorageId()] = ReadRule(*object, context_);
    // The first object with a given kind becomes that set, and later ones with the same kind are
    // ignored. A kind outside kRuleSetKinds matches nothing.
    for (TStoredDC* object : Objects())
        for (const RuleSetKind kind : kRuleSetKinds)
            if (!IsRule(*object) && object->Get(SetProperty::Kind) == static_cast<int>(kind) &&
                !SetOf(kind).stored)
                SetOf(kind) = {object, ReadSet(*object)};
    return {};
}

TMsgFilterList TFilterStorage::ReadSet(const TDataContainer& stored) const {
    using namespace SetProperty;
    TMsgFilterList::Entries entries;
    for (std::uint32_t i = 0, count = CountOf(stored, Count); i < count; ++i) {
        TMsgFilterList::Entry entry{.level = stored.GetInteger(kLevel + i),
                                    .state = stored.GetInteger(kState + i),
                                    .storageId = static_cast<std::uint32_t>(stored.GetInteger(kRuleId + i)),
                                    .owner = stored.GetInteger64(kOwner + i)};
        // The storage id of a foreign rule counts in its owner's file, so looking it up here could
        // find an unrelated rule.
        if (entry.owner == 0) entry.rule = FindRule(entry.storageId);
        entries.push_back(std::move(entry));
    }
    // The sub-rules of a lost rule must not run without its condition, so it keeps its place.
    TMsgFilterList list(std::move(entries));
    // Going backwards keeps the indices still to come valid, and lets a chain of lost rules vanish
    // whole: with levels 0 and 1 both lost, the child goes first and its parent, now childless,
    // goes next. Entries of other accounts stay although they have no rule.
    for (std::size_t i = list.GetCount(); i-- > 0;)
        if (const auto& entry = list.GetEntries()[i];
            !entry.rule && entry.owner == 0 && list.GetSubtreeEnd(i) == i + 1)
            list.Delete(i, false);
    return list;
}

RuleRef TFilterStorage::FindRule(std::uint32_t storageId) const {
    const auto found = rules_.find(storageId);
    return found == rules_.end() ? nullptr : found->second;
}

TMsgFilterList TFilterStorage::GetOrphans() const {
    // Rules are compared by uid and not by storage id, so a rule also counts as listed when
    // another object with the same uid is in a set.
    std::set<std::string> listed;
    for (const Set& set : sets_)
        for (const auto& entry : set.list.GetEntries())
            if (entry.rule) listed.insert(entry.rule->uid);
    TMsgFilterList::Entries orphans;
    for (const auto& [id, rule] : rules_)
        if (!listed.contains(rule->uid)) orphans.push_back({.rule = rule, .storageId = id});
    return TMsgFilterList(std::move(orphans));
}

void TFilterStorage::KeepHotkeysUnique(RuleSetKind kind, TMsgFilterList::Entries& entries) const {
    // 0 stands for no hot key, whether the rule is missing, has its key switched off or has none.
    const auto keyOf = [](const RuleRef& rule) {
        return rule && rule->isHotkey ? rule->hotkey : std::uint16_t{0};
    };
    // First come the keys that are not being changed; they cannot be taken away. Two rules of this
    // set that swap keys 65 and 66 are both left out here, so both changes pass below.
    std::set<std::uint16_t> taken;
    for (const RuleSetKind other : kRuleSetKinds)
        for (const auto& entry : other == kind ? entries : GetFilterList(other).GetEntries())
            if (keyOf(entry.rule) == keyOf(FindRule(entry.storageId))) taken.insert(keyOf(entry.rule));
    for (auto& entry : entries) {
        const std::uint16_t key = keyOf(entry.rule), old = keyOf(FindRule(entry.storageId));
        if (entry.owner != 0 || key == 0 || key == old || taken.insert(key).second) continue;
        auto copy = std::make_shared<TMessageFilter>(*entry.rule);
        // The old key is given back unless another rule holds it by now; then the rule gets 0. The
        // copy is needed because the rule object is shared and constant.
        copy->hotkey = taken.insert(old).second ? old : 0;
        entry.rule = std::move(copy);
    }
}

// Fills in the storage ids of new rules.
Status TFilterStorage::StoreRules(TMsgFilterList::Entries& entries) {
    std::vector<std::unique_ptr<TStoredDC>> added;
    std::vector<TMsgFilterList::Entry*> addedEntries;
    std::set<std::uint32_t> seen;
    for (auto& entry : entries) {
        if (entry.owner != 0 || !entry.rule) continue;
        // Only the first entry with a storage id may write to that object. A second one, such as a
        // pasted copy, finds no old rule and is stored as a new object with its own id.
        const RuleRef old = seen.insert(entry.storageId).second ? FindRule(entry.storageId) : nullptr;
        if (old == entry.rule) continue;
        if (!old) {
            added.push_back(CreateByClassId(kRuleClass));
            addedEntries.push_back(&entry);
        }
        WriteRule(*entry.rule, old ? *FindById(entry.storageId) : *added.back(), context_);
    }
    if (added.empty()) return {};
    const auto stored = AddAll(std::move(added));
    if (!stored) return stored.error();
    for (std::size_t i = 0; i < addedEntries.size(); ++i)
        addedEntries[i]->storageId = (*stored)[i]->StorageId();
    return {};
}

Status TFilterStorage::StoreSet(RuleSetKind kind, const TMsgFilterList::Entries& entries) {
    using namespace SetProperty;
    std::unique_ptr<TStoredDC> bag = CreateByClassId(kSetClass);
    bag->Set(Count, static_cast<std::int32_t>(entries.size()));
    bag->Set(Kind, static_cast<std::int32_t>(kind));
    for (std::uint32_t i = 0; i < entries.size(); ++i) {
        // Entry 5 has its rule id at 200'005 and its level at 300'005. The bases are 100'000
        // apart, so the ranges stay separate for sets of up to 100'000 entries.
        bag->SetValue(kRuleId + i, static_cast<std::int32_t>(entries[i].storageId));
        bag->SetValue(kLevel + i, entries[i].level);
        bag->SetValue(kState + i, entries[i].state);
        bag->SetValue(kOwner + i, entries[i].owner);
    }
    TStoredDC*& stored = SetOf(kind).stored;
    if (!stored) {
        const auto added = Add(std::move(bag));
        if (!added) return added.error();
        stored = *added;
    } else if (!stored->SameProperties(*bag)) {
        stored->AssignProperties(*bag);
        stored->SetModified(true);
    }
    // Runs also when the set itself is unchanged, because StoreRules may have altered rule bags.
    return WriteChanged();
}

Status TFilterStorage::DeleteDropped(const TMsgFilterList& old) {
    // Only ids from the old list can be dropped, so rules that were in no set are left alone.
    // sets_ must already hold the new list here: rule 7 taken out of one set survives if another
    // set still has it.
    std::set<std::uint32_t> dropped;
    for (const auto& entry : old.GetEntries())
        if (entry.owner == 0) dropped.insert(entry.storageId);
    for (const Set& set : sets_)
        for (const auto& entry : set.list.GetEntries())
            if (entry.owner == 0) dropped.erase(entry.storageId);
    if (dropped.empty()) return {};
    if (const auto deleted = DeleteAll({dropped.begin(), dropped.end()}); !deleted) return deleted.error();
    for (const std::uint32_t id : dropped) rules_.erase(id);
    return {};
}

// New rules are written before the set that names them, and dropped ones are deleted after it, so a crash
// never leaves a set that lacks a rule.
Status TFilterStorage::SetFilterList(RuleSetKind kind, const TMsgFilterList& list) {
    TMsgFilterList::Entries entries = list.GetEntries();
    KeepHotkeysUnique(kind, entries);
    Status stored = StoreRules(entries);
    if (stored) stored = StoreSet(kind, entries);
    if (!stored) {
        // The next successful write must not take the rejected changes along.
        for (const auto& [id, rule] : rules_)
            if (TStoredDC* bag = FindById(id); bag->Modified()) WriteRule(*rule, *bag, context_);
        // rules_ and the list in memory still hold the old state, so they can restore the bags.
        // The result of this second StoreSet is ignored, as the caller gets the first error.
        if (SetOf(kind).stored) (void)StoreSet(kind, GetFilterList(kind).GetEntries());
        return stored;
    }
    for (auto& entry : entries) {
        if (entry.owner != 0) entry.rule = nullptr;
        if (entry.rule) rules_[entry.storageId] = entry.rule;
    }
    const TMsgFilterList old = std::exchange(SetOf(kind).list, TMsgFilterList(std::move(entries)));
    if (Status deleted = DeleteDropped(old); !deleted) return deleted;
    return Compact();
}

Status TFilterStorage::ChangeRules(const std::function<bool(TMessageFilter&)>& change) {
    for (auto& [id, rule] : rules_) {
        auto copy = std::make_shared<TMessageFilter>(*rule);
        if (!change(*copy)) continue;
        WriteRule(*copy, *FindById(id), context_);
        rule = std::move(copy);
    }
    // Each entry has its own reference to a rule and would still show the old object, so the lists
    // are read again from their bags.
    for (Set& set : sets_)
        if (set.stored) set.list = ReadSet(*set.stored);
    const Status written = WriteChanged();
    return written ? Compact() : written;
}

Status TFilterStorage::SaveCounters() {
    // With no rules, also after a failed Open, the file is not touched.
    if (rules_.empty()) return {};
    for (const auto& [id, rule] : rules_) WriteCounters(*rule, *FindById(id));
    if (Status written = WriteChanged(); !written) return written;
    return Compact();
}

}
