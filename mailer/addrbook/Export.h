#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <vector>

#include "addrbook/AddressBooks.h"
#include "core/base/Streams.h"
#include "message/text/Url.h"

// Exports for other programs. A photo or certificate that cannot be read from the book is an error. The
// output is not finished.
namespace mailer::addrbook {

// Writes the contacts, then each group with the cards of its members. See VCardWriter for the limit.
Status ExportVCards(OutputStream& output, const std::vector<Contact>& contacts,
                    const std::vector<Group>& groups = {}, std::optional<std::size_t> limit = {});

// Returns the card of the contact that a "kvaddr:" link leads to, or else the card that the link itself
// gives.
Result<std::string> VCardOfLink(AddressBooks& books, const TURLAddrBook& link);

// Writes the contacts as a table in UTF-8, with a byte order mark for spreadsheets.
Status ExportCsv(OutputStream& output, const std::vector<Contact>& contacts);

// Writes the contacts, then the groups. Private keys are included only if `keyPassword` is not empty, and are
// enciphered with it. Returns the number of certificate stores that were left out because they have a
// password of their own, so that their keys could not be removed.
Result<std::size_t> ExportLdif(OutputStream& output, const std::vector<Contact>& contacts,
                               const std::vector<Group>& groups = {}, const std::string& keyPassword = {});

}
