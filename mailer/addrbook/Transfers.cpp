/*
 * Copies, moves and discards contacts, using one copy step and one delete step. MoveContacts and
 * DiscardContacts call DeleteOriginals only after CopyContacts has succeeded. The deletion goes
 * book by book, so an error on the way leaves some contacts in both places.
 */
#include "addrbook/Transfers.h"

#include <map>

#include "core/Texts.h"

namespace mailer::addrbook {

namespace {

constexpr const char* kDeletedItemsFile = "Deleted.ABD";

// Collects the ids first, so that each book is asked to delete only once. Contacts without a book
// are passed over, and a null `except` spares no book.
Status DeleteOriginals(const std::vector<Contact>& contacts, const TAddressBook* except) {
    std::map<BookPtr, std::vector<EntryId>> ids;
    for (const Contact& contact : contacts)
        if (contact.book && contact.book.get() != except) ids[contact.book].push_back(contact->id);
    for (const auto& [book, ofBook] : ids)
        if (auto deleted = book->DeleteEntries(ofBook); !deleted) return deleted;
    return {};
}

Result<BookPtr> DeletedItemsBook(AddressBooks& books) {
    for (const BookPtr& book : books.Books())
        if (book->Contents()->properties.IsDeletedItems()) return book;
    auto made = books.CreateBook(
        {.name = GetLng(Text::DeletedItems), .id = std::string(TBookControl::kDeletedItemsId)},
        kDeletedItemsFile);
    // The file can exist although no listed book is marked as the one for deleted items. It is
    // opened then.
    return made || made.error().kind != ErrorKind::Exists ? made : books.OpenBook(kDeletedItemsFile);
}

}

Status CopyContacts(const std::vector<Contact>& contacts, TAddressBook& target, EntryId group) {
    // The sources are read first, so that no two books are ever locked at once.
    std::vector<TAddressItem> copies;
    std::vector<EntryId> members;
    for (const Contact& contact : contacts) {
        if (contact.book.get() == &target) {
            members.push_back(contact->id);
            continue;
        }
        // NotFound is skipped only if the contact itself is gone from its book. If it is still
        // listed, something else was missing, and the copy fails before the target is touched.
        auto copy = contact.book ? contact.book->Detach(contact->id) : TAddressItem(*contact.item);
        if (copy)
            copies.push_back(std::move(*copy));
        else if (copy.error().kind != ErrorKind::NotFound || contact.book->Contents()->FindItem(contact->id))
            return copy.error();
    }
    return target.Edit([&](BookEdit& edit) -> Status {
        for (TAddressItem& copy : copies) {
            const auto id = edit.AddItem(std::move(copy));
            if (!id) return id.error();
            members.push_back(*id);
        }
        edit.AddMembers(group, members);
        return {};
    });
}

Status MoveContacts(const std::vector<Contact>& contacts, TAddressBook& target, EntryId group) {
    const Status copied = CopyContacts(contacts, target, group);
    // Contacts that were in the target already have not been copied, so deleting them would lose
    // them.
    return copied ? DeleteOriginals(contacts, &target) : copied;
}

Status DiscardContacts(AddressBooks& books, const std::vector<Contact>& contacts) {
    const auto bin = DeletedItemsBook(books);
    if (!bin) return bin.error();
    const Status copied = CopyContacts(contacts, **bin);
    // Contacts already in the bin are not copied again, and the null pointer lets them be deleted
    // there.
    return copied ? DeleteOriginals(contacts, nullptr) : copied;
}

}
