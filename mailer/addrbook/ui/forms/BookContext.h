#pragma once

#include <QPointer>
#include <QWidget>
#include <memory>
#include <string>
#include <vector>

#include "addrbook/AddressBooks.h"
#include "ui/shell/Interfaces.h"
#include "ui/shell/Notifier.h"

class QComboBox;

namespace mailer {
struct Services;
}

namespace mailer::addrbook {

// What the windows of the address books share. It is found through Services::interfaces. Main thread only.
class BookContext {
public:
    explicit BookContext(Services& services);
    // Destroys the windows that Show has opened.
    ~BookContext();

    // Returns the book selected in the address book window if it takes contacts, else the default book.
    BookPtr CurrentBook();
    void SetCurrentBook(const BookPtr& book) { current_ = book; }
    // Returns the book that the account names, or else the current book.
    BookPtr BookFor(const TUser* account);
    // Returns the books in which the sender of a message is looked for: the one that the account names, or
    // else all ordinary books.
    std::vector<BookPtr> BooksToSearch(const TUser* account);
    // Returns the open books without "Deleted items" and those of certificate authorities.
    std::vector<BookPtr> OrdinaryBooks();

    // Shows a window that is deleted when it closes.
    void Show(QWidget* window);
    // Returns "handle <list>". Where books share the handle, it is followed by "@" and the book's id.
    std::string RecipientOf(const Group& group);
    // Opens a new message to these recipients. They may stem from received mail, so the editor drops all but
    // real addresses, unless `isGroup` vouches for a result of RecipientOf.
    void WriteTo(const std::vector<std::string>& recipients, bool isGroup = false);
    // Moves contacts to "Deleted items" and closes their editors. Errors are shown.
    bool Discard(QWidget* owner, const std::vector<Contact>& contacts);
    // Call this after the user has edited a contact. The message editor proposes recent recipients first, and
    // would go on with an address that is gone.
    void RenewRecentRecipients(const TAddressItem& before, const TAddressItem& after);

    Services& services;
    AddressBooks& books;
    // A book or the list of books has changed. A burst of changes is reported once.
    Notifier<> changed;
    Notifier<const std::vector<Contact>&> contactsDeleted;

private:
    Watchers<>::Id watch_;
    std::weak_ptr<TAddressBook> current_;
    std::vector<QPointer<QWidget>> windows_;
    const std::shared_ptr<BookContext*> self_; // Posted notices hold it weakly.
};

// Lists the books' names and selects `current`.
void FillBookCombo(QComboBox& combo, const std::vector<BookPtr>& books, const BookPtr& current);

// Returns the members of a group, or all contacts of the book for kNoEntry.
std::vector<Contact> ContactsOf(const BookPtr& book, EntryId group = kNoEntry);
std::vector<Group> GroupsOf(const BookPtr& book);
// Returns "Name <address>" for each contact that has an address.
std::vector<std::string> RecipientsOf(const std::vector<Contact>& contacts);

// Refuses a text of Field::Groups that names a group which the book lacks.
Status CheckGroupList(const BookContents& contents, std::string_view groups);

// Returns the name of the glyph for the contact's gender.
const char* GlyphNameOf(const TAddressItem& contact);

}
