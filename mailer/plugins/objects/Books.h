#pragma once

#include "addrbook/AddressBook.h"
#include "plugins/objects/Environment.h"

// Address books for plug-ins. A group or contact is used by one thread at a time. Windows follow the changes
// by watching the books.
namespace mailer::plugins {

// These return null for null.
Held<kvx::IKVXAddressBook> WrapBook(Environment& environment, const addrbook::BookPtr& book);
Held<kvx::IKVXAddrBookContact> WrapContact(Environment& environment, const addrbook::Contact& contact);
// Returns a contact that belongs to no book.
Held<kvx::IKVXAddrBookContact> WrapCard(Environment& environment, addrbook::TAddressItem card);

}
