#pragma once

#include <filesystem>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "addrbook/AddressBook.h"
#include "addrbook/Watchers.h"

namespace mailer {
class TUser;
}

namespace mailer::addrbook {

// The list of open address books, and the lookups that span them.
//
// Every function may be called from any thread. The books are loaded by the first call that needs them.
//
// A lookup with an `account` searches the account's book first, then the default book, then the others in
// their order; the account may be null. Lookups skip "Deleted items" and the books of certificate
// authorities. An `addressText` is a bare address or "Name <address>".
class AddressBooks {
public:
    // `defaultBook` is the file of the default book, absolute or relative to `folder`; empty for the usual
    // one.
    AddressBooks(StoredFiles& files, std::filesystem::path folder, const platform::Clock& clock,
                 std::filesystem::path defaultBook = {});
    ~AddressBooks();

    // ---- The books

    // Returns all open books. The first one is the default book, which is always there.
    std::vector<BookPtr> Books();
    BookPtr DefaultBook() { return Books().front(); }
    // Returns the book that the account's settings name, or else the default book.
    BookPtr ResolveAddressBook(const TUser* account);
    // Finds a book by its id, name or file name. Returns null if there is none.
    BookPtr FindBook(std::string_view name);

    // Creates a book and adds it to the list. Without a file name, the first free "AB#n" is taken.
    Result<BookPtr> CreateBook(TBookControl properties, std::filesystem::path file = {});
    // Adds an existing file to the list. A plain ".ABD" file is left as it is, and an enciphered copy is
    // opened.
    Result<BookPtr> OpenBook(const std::filesystem::path& file);
    // Takes a book off the list and keeps its file. The default book cannot be closed.
    Status CloseBook(const BookPtr& book);
    // Reads the changes that other instances have made.
    void Refresh();

    // Notified after a book or the list has changed.
    Watchers<>& Changes() { return listeners_->changed; }
    // Notified when a book's file turns out to need TAddressBook::Recover. Without a watcher the user is
    // told.
    Watchers<const BookPtr&>& Damage() { return listeners_->damaged; }

    // Notified when this program has given a book or a group another name.
    Watchers<const TAddressBook::Renaming&>& Renamings() { return listeners_->renamed; }

    // ---- Lookups

    // Returns why a search that is limited to a book and to one of the groups, joined with "+", may miss
    // contacts: because there is no such book or group, or a book cannot be read. An empty name means any.
    // Only a missing group is reported as NotFound.
    Status CheckLookup(std::string_view bookName, std::string_view groups);
    Contact FindItemByAddress(std::string_view addressText, const TUser* account = nullptr);
    // Returns all contacts with the address. A `bookName` that is not empty limits the search to the books
    // with that name or id.
    std::vector<Contact> FindItemByAddressInBook(std::string_view addressText,
                                                 std::string_view bookName = {});
    // Finds the contact of a "kvaddr:" link by its book and id. FindItemByURL falls back on the link's
    // address.
    Contact FindItemByLink(std::string_view link);
    Contact FindItemByURL(std::string_view link);
    // Finds a contact by its handle.
    Contact FindNickname(const TUser* account, std::string_view nickname);
    // Returns the contacts whose names, handle or addresses contain the text; all of them for an empty text.
    std::vector<Contact> ResolveName(std::string_view text);
    std::vector<Contact> Favourites();

    // Finds a group by its handle or display name, which may be followed by "@" and a book's name or id.
    Group FindGroup(std::string_view name, const TUser* account = nullptr);
    // Returns the recipients that "name <list>" stands for; none if there is no such group.
    std::vector<std::string> ExpandAddressBookList(std::string_view name, const TUser* account = nullptr);

    // These return what the first recipient in `to` has switched on: the contact's own, else that of one of
    // its groups, or the group's for a list recipient.
    std::optional<std::string> FindRecipientTemplate(const TUser* account, std::string_view to,
                                                     TemplateKind kind);
    std::optional<std::string> FindRecipientCharset(const TUser* account, std::string_view to);

    // ---- Completion

    enum class Scope { AllBooks, AccountBook };
    // Calls `found` with the recipient text of every address and group that has a word starting with `text`,
    // until it returns false.
    void SearchContacts(const TUser* account, std::string_view text, Scope scope,
                        const std::function<bool(const std::string&)>& found);

    struct Completion {
        std::string matched;   // replaces what was typed
        std::string remainder; // follows it, selected
    };
    // Returns the next (`step` 1) or previous (-1) recipient that starts with `token`, wrapping around.
    // `position` keeps the place between calls; start with -1. If any of the `preferred` recipients match,
    // the first of those is returned instead. If the full name of a preferred recipient has been typed, no
    // contact with a longer name is returned.
    std::optional<Completion> CompleteFromBooks(const TUser* account, std::string_view token, Scope scope,
                                                int step, int& position,
                                                const std::vector<std::string>& preferred = {});

    // ---- Adding and removing. `groups` are handles joined with "+"; both work on the account's book.

    // Returns the contact with that address, which is created if necessary, as are the groups.
    Result<Contact> AddAddressToBook(const TUser* account, std::string_view addressText,
                                     std::string_view groups = {});

    enum class Removal {
        Completely = 1,
        FromGroupsThenBook = 2, // the contact is deleted if it is left in no group
        FromGroupsOnly = 3,
    };
    // Returns the number of contacts that were deleted or taken out of a group.
    Result<int> RemoveAddressFromBook(const TUser* account, std::string_view addressText, Removal mode,
                                      std::string_view groups = {});

private:
    struct Listeners {
        Watchers<> changed;
        Watchers<const BookPtr&> damaged;
        Watchers<const TAddressBook::Renaming&> renamed;
    };

    std::vector<BookPtr> SearchOrder(const TUser* account, Scope scope = Scope::AllBooks);
    BookPtr MakeBook(const std::filesystem::path& file, TBookControl properties);
    void Load();
    Status ChangeList(const BookPtr& book, bool add);

    StoredFiles& files_;
    const std::filesystem::path folder_;
    const platform::Clock& clock_;
    const bool isDefaultElsewhere_;
    const std::filesystem::path defaultFile_;
    const std::shared_ptr<Listeners> listeners_; // shared with the books, which may outlive this list
    std::once_flag loaded_;
    std::mutex listFileMutex_; // held while the list file is changed; taken before mutex_
    std::mutex mutex_;         // guards books_
    std::vector<BookPtr> books_;
};

// Returns whether the typed text may be all of a person's name: a first and a last name. "Peter K" may still
// become Peter Klein, even if somebody is only known as Peter K.
bool IsFullName(std::string_view typed);

}
