#pragma once

#include <vector>

#include "addrbook/ui/forms/BookContext.h"
#include "core/base/TextId.h"
#include "ui/tree/XTreeView.h"

namespace mailer::addrbook {

// A book, or a group in it.
struct BookPlace {
    BookPtr book;
    EntryId group = kNoEntry;

    bool operator==(const BookPlace&) const = default;
};

// A tree of books and their groups.
class BookTree final : public TXTreeView {
public:
    BookTree();

    // Keeps the selection if it still exists, and otherwise selects its book or the first one.
    void FillBookTree(const std::vector<BookPtr>& books, bool withGroups = true);
    BookPlace PlaceOf(NodeData data) const;
    BookPlace Current() const { return PlaceOf(Nodes().GetData(GetFocused())); }
    bool Select(const BookPlace& place);

private:
    class NameColumn;

    NodeData KeyOf(const BookPlace& place);
    void FillGroups(TreeNode node, const BookContents& contents, const std::vector<GroupPtr>& sorted);

    std::vector<BookPtr> books_; // A book's position is part of its rows' keys.
};

// Asks for a book that takes contacts, or for one of its groups. The book is null if the user cancels.
BookPlace AskForPlace(BookContext& context, QWidget* owner, TextId caption, bool withGroups);

}
