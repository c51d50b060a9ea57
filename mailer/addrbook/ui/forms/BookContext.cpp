/*
 * Chooses address books, turns contacts and groups into recipients, and passes on changes of the
 * books. OrdinaryBooks is the base of the choice: CurrentBook looks for the selected book in it,
 * and BooksToSearch returns it when the account names no book. Changes reach `changed` through the
 * main queue, so its watchers run there and not inside the notice of the books. The functions at
 * the end need no context: they read a book's contents, and ContactsOf and GroupsOf pair what they
 * find with the book.
 */
#include "addrbook/ui/forms/BookContext.h"

#include <QComboBox>
#include <algorithm>
#include <atomic>

#include "addrbook/Transfers.h"
#include "addrbook/ui/forms/Forms.h"
#include "core/Ascii.h"
#include "core/MailAddress.h"
#include "core/platform/RequestQueue.h"
#include "message/rfc822/AddressList.h"
#include "message/rfc822/Tokens.h"
#include "store/accounts/Account.h"
#include "store/config/InputHistory.h"
#include "store/folders/MailStore.h"
#include "ui/shell/MessageWindows.h"
#include "ui/shell/Selection.h"
#include "ui/shell/Services.h"

namespace mailer::addrbook {

namespace {

// Either property is enough to name a book. Only without an account, or with both properties
// empty, do the callers fall back on their own choice.
bool NamesBook(const TUser* account) {
    return account && !(account->Get(AccountProperty::AddressBookId).empty() &&
                        account->Get(AccountProperty::OldAddressBookName).empty());
}

bool HasAddress(const TAddressItem& contact, std::string_view address) {
    return std::ranges::any_of(contact.Addresses(),
                               [&](const std::string& each) { return IsSameAddress(each, address); });
}

// Returns the first address of the contact among these lists of recipients, or an empty text.
std::string LatestAddressOf(const TAddressItem& contact, const std::vector<std::string>& recent) {
    for (const std::string& recipients : recent)
        for (const std::string& recipient : SplitAddressList(recipients))
            if (std::string address = ExtractAddress(recipient); HasAddress(contact, address)) return address;
    return {};
}

}

BookContext::BookContext(Services& itsServices)
    : services(itsServices),
      books(services.interfaces.Get<AddressBooks>()),
      self_(std::make_shared<BookContext*>(this)) {
    // The callback captures no plain pointer to this object. A notice may still wait in the queue
    // when the context is destroyed; `self` then cannot be locked, and the notice does nothing.
    watch_ = books.Changes().Watch([&queue = services.mainQueue, self = std::weak_ptr(self_),
                                    isPosted = std::make_shared<std::atomic<bool>>()] {
        // Only the change that turns the flag from false to true posts, so five changes before the
        // queue runs give one notice. The flag is cleared before Notify, so that a change made
        // during it is posted again.
        if (isPosted->exchange(true)) return;
        queue.Post([self, isPosted] {
            *isPosted = false;
            if (const auto context = self.lock()) (*context)->changed.Notify();
        });
    });
}

BookContext::~BookContext() {
    books.Changes().Unwatch(watch_);
    // Windows that were closed earlier have left null pointers, which delete ignores. The others
    // go while the context's members still exist.
    for (const QPointer<QWidget>& window : windows_) delete window;
}

std::vector<BookPtr> BookContext::OrdinaryBooks() {
    std::vector<BookPtr> list = books.Books();
    std::erase_if(list, [](const BookPtr& book) { return !book->Contents()->properties.HoldsContacts(); });
    return list;
}

BookPtr BookContext::CurrentBook() {
    // The selected book is held weakly. Once it is gone, lock() gives null, which equals no listed
    // book, and the default book is returned. The same happens when the selected book does not
    // hold contacts.
    for (const BookPtr& book : OrdinaryBooks())
        if (book == current_.lock()) return book;
    return books.DefaultBook();
}

BookPtr BookContext::BookFor(const TUser* account) {
    return NamesBook(account) ? books.ResolveAddressBook(account) : CurrentBook();
}

std::vector<BookPtr> BookContext::BooksToSearch(const TUser* account) {
    if (NamesBook(account)) return {books.ResolveAddressBook(account)};
    return OrdinaryBooks();
}

void BookContext::Show(QWidget* window) {
    // Drops the entries of windows that have closed since, so that the list does not grow with
    // each window shown.
    std::erase(windows_, nullptr);
    windows_.emplace_back(window);
    window->setAttribute(Qt::WA_DeleteOnClose);
    window->show();
    window->activateWindow();
}

std::string BookContext::RecipientOf(const Group& group) {
    // The group's own book is passed over, as it would always match. One other ordinary book with
    // the handle is enough to add the id.
    for (const BookPtr& book : OrdinaryBooks())
        if (book != group.book && book->Contents()->FindGroupByHandle(group->Handle()))
            return QuotePhraseIfNeeded(group->Handle() + "@" + group.book->Id()) + " <list>";
    return group->GetNameAndAddress();
}

void BookContext::WriteTo(const std::vector<std::string>& recipients, bool isGroup) {
    auto* editors = services.interfaces.Find<MessageEditors>();
    const Ref<TUser> account = services.selection.Account();
    // Without an editor service or recipients nothing opens. With no account selected, the number
    // 0 is passed.
    if (editors && !recipients.empty())
        editors->Compose({.account = account ? account->Number() : 0,
                          .fields = {{"To", Join(recipients, ", ")}},
                          .recipientsChosenByUser = isGroup});
}

bool BookContext::Discard(QWidget* owner, const std::vector<Contact>& contacts) {
    const Status done = RunWithProgress(owner, Text::DeleteAddressesCaption,
                                        [&](const WorkControl&) { return DiscardContacts(books, contacts); });
    // The work has ended by now, so watchers are told on the caller's thread, and only if the
    // contacts were really discarded.
    if (done) contactsDeleted.Notify(contacts);
    return Succeeded(owner, done);
}

void BookContext::RenewRecentRecipients(const TAddressItem& before, const TAddressItem& after) {
    constexpr char kRecent[] = "TO History";
    if (after.Addresses().empty()) return;
    for (const Ref<TUser>& account : services.store.Accounts().All()) {
        const auto history = services.store.History(*account);
        const std::string latest = LatestAddressOf(before, history->GetHistory(kRecent));
        if (!latest.empty() && !HasAddress(after, latest))
            history->AddEntry(kRecent, after.GetQuotedNameAndAddress());
    }
}

void FillBookCombo(QComboBox& combo, const std::vector<BookPtr>& books, const BookPtr& current) {
    for (const BookPtr& book : books) {
        combo.addItem(ToQt(book->Name()));
        // The book just added is the last item, whatever the combo held before. If `current` is
        // not among the books, no item is selected here.
        if (book == current) combo.setCurrentIndex(combo.count() - 1);
    }
}

std::vector<Contact> ContactsOf(const BookPtr& book, EntryId group) {
    const auto contents = book->Contents();
    const GroupPtr found = contents->FindGroup(group);
    std::vector<Contact> contacts;
    for (const ContactPtr& contact : found ? contents->MembersOf(*found) : contents->Contacts())
        contacts.push_back({book, contact});
    return contacts;
}

std::vector<Group> GroupsOf(const BookPtr& book) {
    const auto contents = book->Contents();
    std::vector<Group> groups;
    for (const GroupPtr& group : contents->Groups()) groups.push_back({book, group});
    return groups;
}

std::vector<std::string> RecipientsOf(const std::vector<Contact>& contacts) {
    std::vector<std::string> recipients;
    for (const Contact& contact : contacts)
        if (!contact->GetDefaultAddress().empty()) recipients.push_back(contact->GetQuotedNameAndAddress());
    return recipients;
}

Status CheckGroupList(const BookContents& contents, std::string_view groups) {
    std::vector<std::string> unknown;
    contents.ParseGroupList(groups, &unknown);
    return unknown.empty() ? Status() : Error(FormatText(Text::InvalidGroupSDetected, Join(unknown, ", ")));
}

const char* GlyphNameOf(const TAddressItem& contact) {
    // The gender's number is the index: 0 gives "acUnspec", 1 "acMale" and 2 "acFemale". The names
    // must keep the order of the enumeration, and a further gender needs a name here.
    return std::array{"acUnspec", "acMale", "acFemale"}[int(contact.GetGender())];
}

}
