#pragma once

#include <optional>
#include <string>
#include <vector>

#include "addrbook/AddressBook.h"

class QWidget;

// The modal dialogs for choosing address books or groups. They return nothing if the user cancels.
namespace mailer::addrbook {

// Runs the book selector and returns the checked books in the order of `books`.
std::optional<std::vector<BookPtr>> SelectBooks(QWidget* owner, const std::vector<BookPtr>& books,
                                                const std::vector<BookPtr>& checked);

// Runs the group selector over the groups of the books. `groups` and the result are handles joined by "+".
// With a single book, `createGroup` enables the New button; it returns null if the user cancels.
std::optional<std::string> SelectGroups(QWidget* owner, const std::vector<BookPtr>& books,
                                        const std::string& groups,
                                        const std::function<GroupPtr(QWidget* owner)>& createGroup = {});

}
