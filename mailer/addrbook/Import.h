#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "addrbook/AddressBook.h"
#include "core/base/Streams.h"

// Imports from other programs' files. An import is stored as a whole or not at all; an entry that cannot be
// read is counted and skipped. Imported templates are never switched on, and no certificate is added to a
// book of authorities.
namespace mailer::addrbook {

// The members of each group before an import changed it.
using MembersBefore = std::map<EntryId, std::vector<EntryId>>;

struct ImportOptions {
    // Opens the certificate stores that were exported with their private keys.
    std::string password;
    // Called with the number of entries read so far, while the book's file is locked. False cancels.
    std::function<bool(std::size_t)> progress;
    // The input is the user's own backup: templates stay switched on, and authorities are accepted.
    bool isRestore = false;
    // Shared by the archives that are restored in order, so that a later one can remove the members that only
    // an earlier one has brought.
    MembersBefore* membersBefore = nullptr;
    // Contacts and groups that the book has already stay as they are.
    bool onlyAdds = false;
    // When the input was written. A card that names no time is as old as that.
    std::chrono::sys_seconds written = std::chrono::sys_seconds::max();
    // Nothing is stored.
    bool isTrial = false;
};

struct ImportReport {
    std::size_t read = 0;   // contacts and groups, including the failed ones
    std::size_t merged = 0; // found in the book already
    std::size_t newer = 0;  // of those, the ones for which the input has something new
    std::size_t failed = 0;
    std::size_t failedCertificates = 0;
    std::vector<EntryId> contacts; // added or merged
    std::vector<EntryId> groups;   // created

    // Returns the numbers as a sentence for the user.
    std::string ToText() const;
};

// A contact with the same default address and display name is updated if the imported one is newer. An older
// card, or a record that names no time, only adds what the contact lacks. Without an address, it is the
// contact that has the same content, or else the only one of that name that is left. A card that has been
// imported before is not newer, and belongs to the same contact as then, although the user has corrected its
// name or address, or the card has changed since. A contact that has got another first name may be somebody
// else by now, and takes nothing from the card. A card or a row of a table also completes a contact that has
// only its address, or none. Except in a restore, such a contact of an LDIF file does not replace a fuller
// one.
Result<ImportReport> ImportVCards(InputStream& input, TAddressBook& book, const ImportOptions& options = {});
Result<ImportReport> ImportLdif(InputStream& input, TAddressBook& book, const ImportOptions& options = {});
// Imports contacts that the caller has read, such as the rows of a table. Empty ones count as failed.
Result<ImportReport> ImportContacts(std::vector<TAddressItem> contacts, TAddressBook& book,
                                    const ImportOptions& options = {});

}
