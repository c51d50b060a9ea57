#pragma once

#include <chrono>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "addrbook/BookContents.h"
#include "core/base/Result.h"

namespace mailer::addrbook {

class BookFile;

// The changes of one TAddressBook::Edit. They are made on the newest contents of the file and stored
// together.
//
// An operation that fails changes nothing, so the edit can go on. A handle that is taken is reported as
// ErrorKind::Exists, an entry that no longer exists as ErrorKind::NotFound.
class BookEdit {
public:
    // Returns the contents with the changes made so far.
    const BookContents& Contents() const { return contents_; }
    std::chrono::sys_seconds Now() const { return now_; }

    // Adds a copy under a new id, with blobs of its own. The copy loses its handle if that is taken. A
    // contact that is stored in a book must come through TAddressBook::Detach, which loads its blobs.
    Result<EntryId> AddItem(TAddressItem contact);

    struct Updated {
        // The codes of the fields that another writer has changed too. The edited value was stored.
        std::vector<int> conflicts;
    };
    // Applies the differences between `before` and `after` to the present version of the entry `before.id`,
    // field by field. Blobs change only if `after` has pending bytes. `modified` replaces the present time.
    Result<Updated> Update(const TAddressItem& before, const TAddressItem& after,
                           std::optional<std::chrono::sys_seconds> modified = {});
    Result<Updated> Update(const TAddressGroup& before, const TAddressGroup& after);

    // Makes a handle from the display name if none is given.
    Result<EntryId> CreateGroup(std::string_view displayName, std::string_view handle = {},
                                EntryId parent = kNoEntry);

    // Unknown ids are ignored by the remaining operations.
    void AddMembers(EntryId group, const std::vector<EntryId>& contacts);
    void RemoveMembers(EntryId group, const std::vector<EntryId>& contacts);
    // Makes the contact a member of exactly the groups in a text of Field::Groups.
    void SetGroupsText(EntryId contact, std::string_view text);

    // Deletes contacts and groups. The subgroups of a deleted group move up to its parent.
    void DeleteEntries(const std::vector<EntryId>& ids);
    // Deletes a group and its subgroups. With `deleteMembers`, members that are left in no group go too.
    void DeleteGroupTree(EntryId group, bool deleteMembers);

    void SetProperties(TBookControl properties);

    // Reads a blob of a contact in Contents(). Returns an empty string if the contact has none.
    Result<std::string> Read(const Blob& blob);

private:
    friend class TAddressBook;
    BookEdit(BookFile& file, BookContents contents, std::chrono::sys_seconds now);

    Result<EntryId> NewId();
    Status StoreBlobs(TAddressItem& contact);
    Status CheckHandle(const std::string& handle, const std::string& old) const;
    bool CanBeParent(EntryId parent, EntryId group) const;
    template <class Entry>
    void Changed(Entry entry, std::optional<std::chrono::sys_seconds> modified = {});

    BookFile& file_;
    BookContents contents_;
    const std::chrono::sys_seconds now_;
    EntryId nextId_;
    std::set<EntryId> changed_; // added, changed or deleted
    bool propertiesChanged_ = false;
};

}
