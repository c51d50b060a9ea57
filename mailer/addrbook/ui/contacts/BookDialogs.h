#pragma once

#include <optional>
#include <string>

#include "addrbook/ui/forms/BookContext.h"

// The modal dialogs for books and groups. They close with OK only after the change is on disk.
namespace mailer::addrbook {

// Edits the name and the directory settings of a book, or creates one if `book` is null. Returns null if the
// user cancels.
BookPtr EditBook(BookContext& context, QWidget* owner, BookPtr book);

// Edits a group with its members and templates, or creates one if its id is kNoEntry. Returns null if the
// user cancels.
GroupPtr EditGroup(BookContext& context, QWidget* owner, const BookPtr& book, const TAddressGroup& group);

// Runs the group selector on one book. The texts are handles joined with "+".
std::optional<std::string> ChooseGroupsOf(BookContext& context, QWidget* owner, const BookPtr& book,
                                          const std::string& groups);

}
