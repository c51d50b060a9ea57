#include <algorithm>
#include <map>
#include <set>
#include <span>

#include "addrbook/AddressBooks.h"
#include "addrbook/TextNames.h"
#include "core/Ascii.h"
#include "core/MailAddress.h"
#include "core/NameList.h"
#include "core/SearchFolding.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "message/rfc822/AddressList.h"
#include "message/text/Url.h"

// The functions of AddressBooks that find, complete, add and remove entries.
namespace mailer::addrbook {

namespace {

bool IsList(const TRFCAddressItem& item) {
    return item.domain.empty() && EqualNoCase(item.localPart, "list");
}

// Returns the first address in the text, or an empty text if there is none.
std::string AddressIn(const TRFCAddressItem& item) {
    return item.localPart.empty() || IsList(item) ? "" : item.GetAddress();
}
std::string AddressIn(std::string_view text) { return AddressIn(TRFCAddressList(text)[0]); }

bool HasWordStartingWith(std::string_view text, std::string_view key) {
    for (std::size_t at = 0; (at = text.find(key, at)) != text.npos; ++at)
        if (at == 0 || std::string_view("\n @.-_(\"'").find(text[at - 1]) != text.npos) return true;
    return false;
}

// Returns the length of the beginning of `text` that equals `key` when case-folded.
std::optional<std::size_t> MatchedLength(std::string_view text, std::string_view key) {
    std::string_view rest = text;
    while (!key.empty()) {
        if (rest.empty()) return std::nullopt;
        const std::string_view before = rest;
        const bool isAscii = TakeCharacter(rest) < 0x80;
        const std::string_view character = before.substr(0, before.size() - rest.size());
        const std::string folded = isAscii ? ToLowerAscii(character) : FoldCase(character);
        if (!key.starts_with(folded)) return std::nullopt;
        key.remove_prefix(folded.size());
    }
    return text.size() - rest.size();
}

bool LooksLikeOtherAddress(std::string_view name, std::string_view address) {
    const std::size_t at = name.find('@');
    return at != name.npos && at > 0 && at + 1 < name.size() && !IsSpace(name[at - 1]) &&
           !IsSpace(name[at + 1]) && !EqualNoCase(Trim(name), address);
}

// Returns the recipient text of one address of a contact, if the typed text is how it begins.
std::optional<AddressBooks::Completion> Complete(const TAddressItem& contact, int index,
                                                 std::string_view key) {
    const std::string full = contact.GetQuotedNameAndAddress(index), address = contact.GetAddress(index);
    // An imported contact may have the address of somebody else as its name, and must not get their mail.
    const bool isByName = !LooksLikeOtherAddress(contact.DisplayName(), address);
    for (const std::string& text : {isByName ? full : address, address}) {
        const std::size_t quote = text.starts_with('"') && !key.starts_with('"');
        if (const auto length = MatchedLength(std::string_view(text).substr(quote), key))
            return AddressBooks::Completion{text.substr(0, quote + *length), text.substr(quote + *length)};
    }
    return std::nullopt;
}

// Returns the index of the match that comes first in `recipients`, or -1 if none of them matches.
int FindFirst(const std::vector<std::string>& recipients, std::span<const AddressBooks::Completion> matches) {
    const auto keyOf = [](std::string_view recipient) {
        const NameAndAddress parts = ExtractAddrInfo(recipient);
        // All groups have the address "list".
        return AddressKey(parts.address.find('@') == parts.address.npos ? parts.name : parts.address);
    };
    std::map<std::string, int> indexes;
    for (int i = 0; i < std::ssize(matches); ++i)
        indexes.emplace(keyOf(matches[i].matched + matches[i].remainder), i);
    for (const std::string& recipient : recipients)
        if (const auto found = indexes.find(keyOf(recipient)); found != indexes.end()) return found->second;
    return -1;
}

// Returns the indexes of a contact's addresses with the default one first.
std::vector<int> AddressOrder(const TAddressItem& contact) {
    std::vector<int> order;
    for (int i = 0; i < std::ssize(contact.Addresses()); ++i)
        order.insert(i == contact.GetDefaultIndex() ? order.begin() : order.end(), i);
    return order;
}

// Returns the first value that `of` gives for the first recipient, or else for one of its groups.
template <class Of>
std::optional<std::string> OfRecipient(AddressBooks& books, const TUser* account, std::string_view to,
                                       Of of) {
    const TRFCAddressList recipients(to);
    if (IsList(recipients[0])) {
        const Group group = books.FindGroup(recipients[0].GetDisplayName(), account);
        return group ? of(*group.group) : std::nullopt;
    }
    const Contact contact = books.FindItemByAddress(to, account);
    if (!contact) return std::nullopt;
    if (auto own = of(*contact.item)) return own;
    for (const GroupPtr& group : contact.Groups())
        if (auto shared = of(*group)) return shared;
    return std::nullopt;
}

std::optional<std::string> OwnCharset(const TAddressItem& contact) {
    const std::string& name = contact.Text(Field::Charset);
    return contact.HasFlag(ContactFlag::OwnCharset) && !name.empty() ? std::optional(name) : std::nullopt;
}

std::optional<std::string> OwnCharset(const TAddressGroup& group) {
    const std::string name = group.GetField(GroupField::Charset);
    return group.HasFlag(GroupFlag::OwnCharset) && !name.empty() ? std::optional(name) : std::nullopt;
}

template <class Predicate>
std::vector<Contact> ContactsWhere(const std::vector<BookPtr>& books, Predicate predicate) {
    std::vector<Contact> found;
    for (const BookPtr& book : books) {
        const auto contents = book->Contents();
        for (const ContactPtr& contact : contents->Contacts())
            if (predicate(*contact)) found.push_back({book, contact});
    }
    return found;
}

}

bool IsFullName(std::string_view typed) {
    constexpr char32_t kFirstWithoutSpaces = 0x3000; // Chinese, Japanese and Korean names need no space.
    const std::size_t space = typed.rfind(' ');
    std::string_view last = typed.substr(space + 1);
    const bool isComplete = TakeCharacter(last) >= kFirstWithoutSpaces || space != typed.npos;
    return isComplete && !last.empty();
}

std::vector<BookPtr> AddressBooks::SearchOrder(const TUser* account, Scope scope) {
    std::vector<BookPtr> order{ResolveAddressBook(account)};
    if (scope == Scope::AccountBook) return order;
    for (const BookPtr& book : Books())
        if (book != order[0] && book->Contents()->properties.HoldsContacts()) order.push_back(book);
    return order;
}

Contact AddressBooks::FindItemByAddress(std::string_view addressText, const TUser* account) {
    const std::string address = AddressIn(addressText);
    if (address.empty()) return {};
    for (const BookPtr& book : SearchOrder(account))
        if (const auto found = book->Contents()->FindByAddress(address); !found.empty())
            return {book, found[0]};
    return {};
}

std::vector<Contact> AddressBooks::FindItemByAddressInBook(std::string_view addressText,
                                                           std::string_view bookName) {
    const std::string address = AddressIn(addressText), key = MatchKey(bookName);
    std::vector<Contact> found;
    if (address.empty()) return found;
    for (const BookPtr& book : SearchOrder(nullptr)) {
        if (!key.empty() && MatchKey(book->Name()) != key && MatchKey(book->Id()) != key) continue;
        for (const ContactPtr& contact : book->Contents()->FindByAddress(address))
            found.push_back({book, contact});
    }
    return found;
}

Status AddressBooks::CheckLookup(std::string_view bookName, std::string_view groups) {
    const std::string key = MatchKey(bookName);
    std::vector<BookPtr> books = SearchOrder(nullptr);
    // A book that was never read is not known by its name. Its disk may have been mounted since the last
    // attempt.
    Status unread;
    for (const BookPtr& book : books)
        if (!book->CheckRead())
            if (auto read = book->Refresh(); !read) unread = Error(ErrorKind::NoAccess, read.error().text);
    std::erase_if(books, [&](const BookPtr& book) {
        return !key.empty() && MatchKey(book->Name()) != key && MatchKey(book->Id()) != key;
    });
    if (books.empty() && unread)
        return Error(ErrorKind::NoAccess, FormatText(NamedText::AddrbookNoSuchBook, Trim(bookName)));
    for (const BookPtr& book : books) {
        if (!book->CheckRead()) return unread;
        std::error_code ignored;
        if (isDefaultElsewhere_ && book == DefaultBook() && book->Contents()->Contacts().empty() &&
            !std::filesystem::exists(book->FileName(), ignored))
            return Error(ErrorKind::NoAccess,
                         FormatText(NamedText::AddrbookBookMissing, book->FileName().string()));
    }
    if (books.empty()) return unread;
    for (const std::string& name : SplitNameList(groups, '+'))
        if (std::ranges::none_of(books, [&](const BookPtr& book) {
                return book->Contents()->FindGroupByName(name) != nullptr;
            }))
            return Error(ErrorKind::NotFound, FormatText(NamedText::AddrbookNoSuchGroup, name));
    return {};
}

Contact AddressBooks::FindItemByLink(std::string_view link) {
    const auto parsed = ParseURL(link);
    const auto* url = dynamic_cast<const TURLAddrBook*>(parsed.get());
    const BookPtr book = url ? FindBook(url->book) : nullptr;
    return book ? Contact{book, book->Contents()->FindItem(ParseInteger<EntryId>(url->id).value_or(kNoEntry))}
                : Contact{};
}

Contact AddressBooks::FindItemByURL(std::string_view link) {
    if (Contact contact = FindItemByLink(link)) return contact;
    const auto parsed = ParseURL(link);
    const auto* url = dynamic_cast<const TURLAddrBook*>(parsed.get());
    return url ? FindItemByAddress(url->address) : Contact{};
}

Contact AddressBooks::FindNickname(const TUser* account, std::string_view nickname) {
    // An imported contact may have the address of somebody else as its nickname, and must not get their mail.
    if (const TRFCAddressItem typed = TRFCAddressList(nickname)[0];
        !typed.localPart.empty() && !typed.domain.empty())
        return {};
    for (const BookPtr& book : SearchOrder(account)) {
        const auto contents = book->Contents();
        if (ContactPtr contact = contents->FindItem(contents->FindByHandle(nickname))) return {book, contact};
    }
    return {};
}

std::vector<Contact> AddressBooks::ResolveName(std::string_view text) {
    const std::string key = FoldForSearch(Trim(text));
    return ContactsWhere(SearchOrder(nullptr),
                         [&](const StoredContact& c) { return c.searchText.find(key) != key.npos; });
}

std::vector<Contact> AddressBooks::Favourites() {
    return ContactsWhere(SearchOrder(nullptr),
                         [](const TAddressItem& c) { return c.HasFlag(ContactFlag::Favourite); });
}

Group AddressBooks::FindGroup(std::string_view name, const TUser* account) {
    const std::vector<BookPtr> books = SearchOrder(account);
    for (const auto find : {&BookContents::FindGroupByHandle, &BookContents::FindGroupByName})
        for (const BookPtr& book : books)
            if (GroupPtr group = (*book->Contents().*find)(name)) return {book, group};
    const std::size_t at = name.rfind('@');
    const BookPtr book = at == name.npos ? nullptr : FindBook(name.substr(at + 1));
    return book ? Group{book, book->Contents()->FindGroupByName(name.substr(0, at))} : Group{};
}

std::vector<std::string> AddressBooks::ExpandAddressBookList(std::string_view name, const TUser* account) {
    Refresh(); // Mail must not go to a member whom another instance has removed.
    const Group group = FindGroup(name, account);
    return group ? group.Recipients() : std::vector<std::string>();
}

std::optional<std::string> AddressBooks::FindRecipientTemplate(const TUser* account, std::string_view to,
                                                               TemplateKind kind) {
    return OfRecipient(*this, account, to, [&](const auto& entry) {
        return entry.UsesTemplate(kind) ? std::optional(entry.GetTemplate(kind)) : std::nullopt;
    });
}

std::optional<std::string> AddressBooks::FindRecipientCharset(const TUser* account, std::string_view to) {
    return OfRecipient(*this, account, to, [](const auto& entry) { return OwnCharset(entry); });
}

void AddressBooks::SearchContacts(const TUser* account, std::string_view text, Scope scope,
                                  const std::function<bool(const std::string&)>& found) {
    const std::string key = FoldForSearch(Trim(text));
    if (key.empty()) return;
    for (const BookPtr& book : SearchOrder(account, scope)) {
        const auto contents = book->Contents();
        for (const ContactPtr& contact : contents->Contacts()) {
            if (!HasWordStartingWith(contact->searchText, key)) continue;
            const bool byName =
                HasWordStartingWith(std::string_view(contact->searchText).substr(0, contact->namesSize), key);
            for (int i : AddressOrder(*contact))
                if ((byName || HasWordStartingWith(FoldForSearch(contact->GetAddress(i)), key)) &&
                    !found(contact->GetQuotedNameAndAddress(i)))
                    return;
        }
        for (const GroupPtr& group : contents->Groups())
            if (HasWordStartingWith(FoldForSearch(group->Handle() + "\n" + group->DisplayName()), key) &&
                !found(group->GetNameAndAddress()))
                return;
    }
}

std::optional<AddressBooks::Completion> AddressBooks::CompleteFromBooks(
    const TUser* account, std::string_view token, Scope scope, int step, int& position,
    const std::vector<std::string>& preferred) {
    const std::string key = FoldCase(token);
    // The name as it is stored: without the quote and the address that may have been typed around it.
    const std::string_view typed = std::string_view(key).substr(key.starts_with('"'));
    const std::string_view name = Trim(typed.substr(0, typed.find_first_of("\"<\\")));
    const std::string start = "\n" + FoldForSearch(name);
    if (start.size() == 1) return std::nullopt;

    std::vector<Completion> matches;
    for (const BookPtr& book : SearchOrder(account, scope)) {
        const auto contents = book->Contents();
        for (const ContactPtr& contact : contents->Contacts()) {
            if (contact->searchText.find(start) == start.npos) continue;
            for (int i : AddressOrder(*contact))
                if (auto match = Complete(*contact, i, key)) matches.push_back(std::move(*match));
        }
        for (const GroupPtr& group : contents->Groups()) {
            const std::string text = group->GetNameAndAddress();
            if (const auto length = MatchedLength(text, key))
                matches.push_back({text.substr(0, *length), text.substr(*length)});
        }
    }
    if (matches.empty()) return std::nullopt;
    // "Ann Lee" means her and not Ann Leeds, even if the user has written to Ann Leeds last. Ctrl+Plus still
    // goes on to Ann Leeds.
    std::span<const Completion> likely = matches;
    if (IsFullName(name)) {
        const auto isNamed = [&](const std::string& recipient) {
            return "\n" + FoldForSearch(ExtractAddrInfo(recipient).name) == start;
        };
        const auto others = std::ranges::stable_partition(
            matches, [&](const Completion& match) { return isNamed(match.matched + match.remainder); });
        if (others.size() < matches.size())
            likely = likely.first(matches.size() - others.size());
        else if (std::ranges::any_of(preferred, isNamed))
            return std::nullopt;
    }
    const int count = static_cast<int>(matches.size());
    const int first = FindFirst(preferred, likely);
    const int next = preferred.empty() ? position + (step < 0 ? -1 : 1) : 0;
    position = first >= 0 ? first : next < 0 ? count - 1 : next < count ? next : 0;
    return matches[position];
}

Result<Contact> AddressBooks::AddAddressToBook(const TUser* account, std::string_view addressText,
                                               std::string_view groups) {
    const TRFCAddressItem item = TRFCAddressList(addressText)[0];
    const std::string address = AddressIn(item);
    if (address.empty() || item.domain.empty())
        return Error(ErrorKind::Invalid, FormatText(NamedText::AddrbookNotAnAddress, addressText));
    const BookPtr book = ResolveAddressBook(account);
    EntryId id = kNoEntry;
    const Status done = book->Edit([&](BookEdit& edit) -> Status {
        if (const auto found = edit.Contents().FindByAddress(address); !found.empty()) {
            id = found[0]->id;
        } else {
            const auto added = edit.AddItem(TAddressItem(item.GetDisplayName(), address));
            if (!added) return added.error();
            id = *added;
        }
        for (const std::string& name : SplitNameList(groups, '+')) {
            const GroupPtr known = edit.Contents().FindGroupByName(name);
            const auto group = known ? known->id : edit.CreateGroup(name);
            if (!group) return group.error();
            edit.AddMembers(*group, {id});
        }
        return {};
    });
    return done ? Result<Contact>(Contact{book, book->Contents()->FindItem(id)}) : done.error();
}

Result<int> AddressBooks::RemoveAddressFromBook(const TUser* account, std::string_view addressText,
                                                Removal mode, std::string_view groups) {
    const std::string address = AddressIn(addressText);
    int count = 0;
    if (address.empty()) return count;
    const Status done = ResolveAddressBook(account)->Edit([&](BookEdit& edit) {
        for (const ContactPtr& contact : edit.Contents().FindByAddress(address)) {
            bool wasMember = false;
            for (const std::string& name : SplitNameList(groups, '+')) {
                const GroupPtr group = edit.Contents().FindGroupByName(name);
                if (!group || !group->HasMember(contact->id)) continue;
                edit.RemoveMembers(group->id, {contact->id});
                wasMember = true;
            }
            // A contact that the named groups never held is not theirs to delete.
            const bool isLeftOver =
                (wasMember || Trim(groups).empty()) && edit.Contents().GroupsOf(contact->id).empty();
            const bool deletes =
                mode == Removal::Completely || (mode == Removal::FromGroupsThenBook && isLeftOver);
            if (deletes) edit.DeleteEntries({contact->id});
            count += deletes || wasMember;
        }
        return Status();
    });
    return done ? Result<int>(count) : done.error();
}

}
