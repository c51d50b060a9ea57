#pragma once

#include <filesystem>
#include <string_view>
#include <vector>

#include "addrbook/ui/forms/BookContext.h"

// Imports and exports as the user runs them, with their dialogs, progress and reports.
namespace mailer::addrbook {

// The numbers are the values of the commands.
enum class ContactFormat { VCard = 0, Ldif = 1, Csv = 2 };

// The imported contacts also join `group`, unless that is kNoEntry.
void ChooseAndImport(BookContext& context, QWidget* owner, ContactFormat format, const BookPtr& book,
                     EntryId group);
void ImportFile(QWidget* owner, ContactFormat format, const std::filesystem::path& file, const BookPtr& book,
                EntryId group);

// Only LDIF holds the groups.
void ChooseAndExport(BookContext& context, QWidget* owner, ContactFormat format,
                     const std::vector<Contact>& contacts, const std::vector<Group>& groups);

// Puts the contacts on the clipboard as LDIF, without private keys, and as text that an address field takes.
void CopyToClipboard(QWidget* owner, const std::vector<Contact>& contacts);
// Adds the contacts on the clipboard to the book, and to `group` unless that is kNoEntry.
void PasteFromClipboard(QWidget* owner, const BookPtr& book, EntryId group);

// Runs "/LDIFIMPORT" or "/LDIFEXPORT", or "/IMPORT" or "/EXPORT" with the key LDIF. Returns false for any
// other parameter.
bool RunLdifSwitch(BookContext& context, std::string_view line);

}
