#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "addrbook/formats/Entries.h"

namespace mailer::addrbook {

// A contact as a book holds it.
struct StoredContact : TAddressItem {
    explicit StoredContact(TAddressItem contact);

    // The folded display name, handle, first and last name and every address, each after a line feed.
    std::string searchText;
    std::size_t namesSize = 0; // of the part before the addresses
};

using ContactPtr = std::shared_ptr<const StoredContact>;
using GroupPtr = std::shared_ptr<const TAddressGroup>;

// The entries of a book at one moment, with their indexes.
//
// A book never changes contents that it has handed out, so any thread can read them without a lock. The
// Find functions return null when there is no such entry.
class BookContents {
public:
    TBookControl properties;

    // Both lists are in the order of ids.
    const std::vector<ContactPtr>& Contacts() const { return contacts_; }
    const std::vector<GroupPtr>& Groups() const { return groups_; }

    ContactPtr FindItem(EntryId id) const;
    GroupPtr FindGroup(EntryId id) const;
    // Handles and addresses are compared by their MatchKey. The empty address finds contacts without one.
    EntryId FindByHandle(std::string_view handle) const;
    GroupPtr FindGroupByHandle(std::string_view handle) const;
    std::vector<ContactPtr> FindByAddress(std::string_view address) const;
    // Returns the contacts with exactly this display name.
    std::vector<ContactPtr> FindByName(std::string_view name) const;
    // Finds a group by its handle or, failing that, by its display name.
    GroupPtr FindGroupByName(std::string_view name) const;

    std::vector<ContactPtr> MembersOf(const TAddressGroup& group) const;
    std::vector<GroupPtr> GroupsOf(EntryId contact) const;
    // Returns the text of Field::Groups.
    std::string GroupsText(EntryId contact) const;
    // Returns the groups named by handles joined with "+". Other names are appended to `unknown`.
    std::vector<GroupPtr> ParseGroupList(std::string_view text,
                                         std::vector<std::string>* unknown = nullptr) const;

    // Old files can hold cycles of parents, so these walks stop at a group that they have seen before.
    // Ancestors returns the parent first. CollectSubgroups returns the group and its tree, breadth first.
    std::vector<GroupPtr> Ancestors(const TAddressGroup& group) const;
    std::vector<GroupPtr> CollectSubgroups(EntryId group) const;
    bool HasSubgroups(EntryId group) const { return CollectSubgroups(group).size() > 1; }
    // Returns "(Book) Parent/Group".
    std::string GetPath(const TAddressGroup& group) const;

    // Returns a free handle made from a group's display name.
    std::string MakeUniqueHandle(std::string_view displayName) const;

    // These add an entry or replace the one with the same id. They check nothing; see BookEdit.
    ContactPtr Put(TAddressItem contact);
    GroupPtr Put(TAddressGroup group);
    void Remove(EntryId id);
    // Replaces all entries, which may come in any order.
    void Assign(std::vector<ContactPtr> contacts, std::vector<GroupPtr> groups);

private:
    // A hash of a handle, address or name, and the entry that has it. Candidates must be compared.
    using Key = std::pair<std::size_t, EntryId>;
    static std::vector<Key> KeysOf(const TAddressItem& contact);
    static std::vector<Key> KeysOf(const TAddressGroup& group);
    std::vector<EntryId> Candidates(std::size_t hash) const;
    template <class Pointer>
    void PutInto(std::vector<Pointer>& list, const Pointer& entry);
    void ReplaceKeys(const std::vector<Key>& old, const std::vector<Key>& fresh);

    std::vector<ContactPtr> contacts_;
    std::vector<GroupPtr> groups_;
    std::vector<Key> index_; // sorted
};

}
