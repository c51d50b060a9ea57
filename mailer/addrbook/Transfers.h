#pragma once

#include <vector>

#include "addrbook/AddressBooks.h"

// Copying, moving and deleting contacts between books. Nothing is removed from a book before its copy is on
// disk. Any thread may call these functions.
namespace mailer::addrbook {

// Copies contacts with their photos and certificates, and makes them members of `group` if that is given.
// Contacts that are in the target book already only join the group; those that no longer exist are skipped.
Status CopyContacts(const std::vector<Contact>& contacts, TAddressBook& target, EntryId group = kNoEntry);

// The same, and then deletes the originals.
Status MoveContacts(const std::vector<Contact>& contacts, TAddressBook& target, EntryId group = kNoEntry);

// Moves contacts to the book "Deleted items", which is created on first use. Those that are in that book are
// deleted for good.
Status DiscardContacts(AddressBooks& books, const std::vector<Contact>& contacts);

}
