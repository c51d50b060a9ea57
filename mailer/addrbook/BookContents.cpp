#include "addrbook/BookContents.h"

#include <algorithm>
#include <unordered_set>

#include "core/Ascii.h"
#include "core/SearchFolding.h"

namespace mailer::addrbook {

namespace {

enum class KeyKind : std::size_t { Handle, Address, Name };

std::size_t HashOf(KeyKind kind, std::string_view key) {
    return std::hash<std::string_view>()(key) + static_cast<std::size_t>(kind);
}

template <class List>
auto PlaceOf(List& list, EntryId id) {
    return std::partition_point(list.begin(), list.end(), [&](const auto& entry) { return entry->id < id; });
}

template <class Pointer>
Pointer FindIn(const std::vector<Pointer>& list, EntryId id) {
    const auto at = PlaceOf(list, id);
    return at != list.end() && (*at)->id == id ? *at : nullptr;
}

}

StoredContact::StoredContact(TAddressItem contact) : TAddressItem(std::move(contact)) {
    for (int code : {Field::DisplayName, Field::Handle, Field::FirstName, Field::LastName})
        searchText.append("\n").append(FoldForSearch(Trim(Text(code))));
    namesSize = searchText.size();
    for (const std::string& address : Addresses())
        searchText.append("\n").append(FoldForSearch(Trim(address)));
}

std::vector<BookContents::Key> BookContents::KeysOf(const TAddressItem& contact) {
    std::vector<Key> keys{{HashOf(KeyKind::Name, contact.DisplayName()), contact.id}};
    if (!contact.Handle().empty())
        keys.emplace_back(HashOf(KeyKind::Handle, MatchKey(contact.Handle())), contact.id);
    for (int i = 0; i < contact.GetAddressCount(); ++i)
        keys.emplace_back(HashOf(KeyKind::Address, AddressMatchKey(contact.GetAddress(i))), contact.id);
    return keys;
}

std::vector<BookContents::Key> BookContents::KeysOf(const TAddressGroup& group) {
    return {{HashOf(KeyKind::Handle, MatchKey(group.Handle())), group.id}};
}

std::vector<EntryId> BookContents::Candidates(std::size_t hash) const {
    std::vector<EntryId> ids;
    for (auto at = std::ranges::lower_bound(index_, Key{hash, INT32_MIN});
         at != index_.end() && at->first == hash; ++at)
        if (ids.empty() || ids.back() != at->second) ids.push_back(at->second);
    return ids;
}

ContactPtr BookContents::FindItem(EntryId id) const { return FindIn(contacts_, id); }
GroupPtr BookContents::FindGroup(EntryId id) const { return FindIn(groups_, id); }

EntryId BookContents::FindByHandle(std::string_view handle) const {
    if (const GroupPtr group = FindGroupByHandle(handle)) return group->id;
    const std::string key = MatchKey(handle);
    if (key.empty()) return kNoEntry;
    for (EntryId id : Candidates(HashOf(KeyKind::Handle, key)))
        if (const ContactPtr contact = FindItem(id); contact && MatchKey(contact->Handle()) == key) return id;
    return kNoEntry;
}

GroupPtr BookContents::FindGroupByHandle(std::string_view handle) const {
    const std::string key = MatchKey(handle);
    if (key.empty()) return nullptr;
    for (EntryId id : Candidates(HashOf(KeyKind::Handle, key)))
        if (GroupPtr group = FindGroup(id); group && MatchKey(group->Handle()) == key) return group;
    return nullptr;
}

GroupPtr BookContents::FindGroupByName(std::string_view name) const {
    if (GroupPtr group = FindGroupByHandle(name)) return group;
    const std::string key = MatchKey(name);
    for (const GroupPtr& group : groups_)
        if (!key.empty() && MatchKey(group->DisplayName()) == key) return group;
    return nullptr;
}

std::vector<ContactPtr> BookContents::FindByAddress(std::string_view address) const {
    const std::string key = AddressMatchKey(address);
    std::vector<ContactPtr> found;
    for (EntryId id : Candidates(HashOf(KeyKind::Address, key))) {
        const ContactPtr contact = FindItem(id);
        for (int i = 0; contact && i < contact->GetAddressCount(); ++i) {
            if (AddressMatchKey(contact->GetAddress(i)) != key) continue;
            found.push_back(contact);
            break;
        }
    }
    return found;
}

std::vector<ContactPtr> BookContents::FindByName(std::string_view name) const {
    std::vector<ContactPtr> found;
    for (EntryId id : Candidates(HashOf(KeyKind::Name, name)))
        if (ContactPtr contact = FindItem(id); contact && contact->DisplayName() == name)
            found.push_back(contact);
    return found;
}

std::vector<ContactPtr> BookContents::MembersOf(const TAddressGroup& group) const {
    std::vector<ContactPtr> members;
    for (EntryId id : group.Members())
        if (ContactPtr contact = FindItem(id)) members.push_back(std::move(contact));
    return members;
}

std::vector<GroupPtr> BookContents::GroupsOf(EntryId contact) const {
    std::vector<GroupPtr> groups;
    for (const GroupPtr& group : groups_)
        if (group->HasMember(contact)) groups.push_back(group);
    return groups;
}

std::string BookContents::GroupsText(EntryId contact) const {
    std::vector<std::string> handles;
    for (const GroupPtr& group : GroupsOf(contact)) handles.push_back(group->Handle());
    return Join(handles, "+");
}

std::vector<GroupPtr> BookContents::ParseGroupList(std::string_view text,
                                                   std::vector<std::string>* unknown) const {
    std::vector<GroupPtr> groups;
    for (std::string_view piece : Split(text, '+')) {
        const GroupPtr group = FindGroupByHandle(piece);
        if (group && std::ranges::find(groups, group) == groups.end()) groups.push_back(group);
        if (!group && unknown && !Trim(piece).empty()) unknown->emplace_back(Trim(piece));
    }
    return groups;
}

std::vector<GroupPtr> BookContents::Ancestors(const TAddressGroup& group) const {
    std::vector<GroupPtr> ancestors;
    std::unordered_set<EntryId> seen{group.id};
    for (GroupPtr at = FindGroup(group.parent); at && seen.insert(at->id).second; at = FindGroup(at->parent))
        ancestors.push_back(at);
    return ancestors;
}

std::vector<GroupPtr> BookContents::CollectSubgroups(EntryId group) const {
    std::vector<GroupPtr> tree;
    if (GroupPtr root = FindGroup(group)) tree.push_back(std::move(root));
    // Each group has one parent, so a cycle can only lead back to the root.
    for (std::size_t i = 0; i < tree.size(); ++i)
        for (const GroupPtr& child : groups_)
            if (child->parent == tree[i]->id && child->id != group) tree.push_back(child);
    return tree;
}

std::string BookContents::GetPath(const TAddressGroup& group) const {
    std::string path = group.DisplayName();
    for (const GroupPtr& ancestor : Ancestors(group)) path = ancestor->DisplayName() + "/" + path;
    return "(" + properties.name + ") " + path;
}

std::string BookContents::MakeUniqueHandle(std::string_view displayName) const {
    const std::string base = SanitizeGroupHandle(displayName);
    std::string handle = base;
    for (int n = 1; handle.empty() || FindByHandle(handle) != kNoEntry; ++n)
        handle = base + "_" + std::to_string(n);
    return handle;
}

void BookContents::ReplaceKeys(const std::vector<Key>& old, const std::vector<Key>& fresh) {
    if (old == fresh) return;
    for (const Key& key : old) index_.erase(std::ranges::lower_bound(index_, key));
    for (const Key& key : fresh) index_.insert(std::ranges::lower_bound(index_, key), key);
}

template <class Pointer>
void BookContents::PutInto(std::vector<Pointer>& list, const Pointer& entry) {
    const auto at = PlaceOf(list, entry->id);
    if (at != list.end() && (*at)->id == entry->id) {
        ReplaceKeys(KeysOf(**at), KeysOf(*entry));
        *at = entry;
    } else {
        ReplaceKeys({}, KeysOf(*entry));
        list.insert(at, entry);
    }
}

ContactPtr BookContents::Put(TAddressItem contact) {
    const ContactPtr stored = std::make_shared<const StoredContact>(std::move(contact));
    PutInto(contacts_, stored);
    return stored;
}

GroupPtr BookContents::Put(TAddressGroup group) {
    const GroupPtr stored = std::make_shared<const TAddressGroup>(std::move(group));
    PutInto(groups_, stored);
    return stored;
}

void BookContents::Remove(EntryId id) {
    const auto remove = [&](auto& list) {
        if (const auto entry = FindIn(list, id)) {
            ReplaceKeys(KeysOf(*entry), {});
            list.erase(PlaceOf(list, id));
        }
    };
    remove(contacts_);
    remove(groups_);
}

void BookContents::Assign(std::vector<ContactPtr> contacts, std::vector<GroupPtr> groups) {
    index_.clear();
    const auto assign = [&](auto& list, auto entries) {
        // Of two entries with the same id, the newer one stays.
        std::ranges::sort(entries, [](const auto& a, const auto& b) {
            return std::pair(a->id, b->changeNumber) < std::pair(b->id, a->changeNumber);
        });
        const auto sameId = [](const auto& a, const auto& b) { return a->id == b->id; };
        entries.erase(std::unique(entries.begin(), entries.end(), sameId), entries.end());
        for (const auto& entry : entries)
            for (const Key& key : KeysOf(*entry)) index_.push_back(key);
        list = std::move(entries);
    };
    assign(contacts_, std::move(contacts));
    assign(groups_, std::move(groups));
    std::ranges::sort(index_);
}

}
