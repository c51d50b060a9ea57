#pragma once

#include <functional>

#include "addrbook/AddressBooks.h"
#include "backup/archive/Archive.h"
#include "store/accounts/StoreContext.h"

// Address books in an archive: their properties in the section's record, and their entries as LDIF.
namespace mailer::backup {

// The directory password is enciphered with the archive's password, or else with the data folder's key.
Record RecordOfBook(const addrbook::TAddressBook& book, const StoreContext& context,
                    const std::string& password);

// Private keys are included only with a password. `leftOut` counts the contacts whose certificates are
// missing.
Result<std::string> LdifOfBook(const addrbook::BookPtr& book, const std::string& password,
                               std::size_t& leftOut);

// Opens a secret that was sealed with a master key.
using OpenSecret = std::function<Result<std::string>(std::string_view sealed)>;

// Returns the book that the record describes, or null.
addrbook::BookPtr FindBook(addrbook::AddressBooks& books, const Record& record);
// Creates it if necessary.
Result<addrbook::BookPtr> FindOrCreateBook(addrbook::AddressBooks& books, const Record& record,
                                           const StoreContext& context, const std::string& password,
                                           const OpenSecret& openSecret);

}
