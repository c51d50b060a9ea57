/*
 * Keeps the address history in memory for display, keyed by a hash of the address, and supplies
 * texts, sort keys, glyphs and photos for its records. Nothing is read until Items or Find is
 * first called. Load then reads on a thread, fills in missing names from the books and swaps the
 * finished map in on this object's thread, so `items_` needs no lock. Changes of the history or
 * the books come together in one timer, which loads again.
 */
#include "addrbook/ui/history/Correspondents.h"

#include "addrbook/ui/forms/Forms.h"
#include "core/LocalTime.h"
#include "core/Log.h"
#include "core/Unicode.h"
#include "core/platform/RequestQueue.h"
#include "msglist/selector/FolderColumns.h"
#include "store/folders/MailStore.h"
#include "ui/base/Counts.h"
#include "ui/base/Glyphs.h"
#include "ui/shell/Services.h"

namespace mailer::addrbook {

namespace {

using namespace std::chrono_literals;

// Gives the records without a name that of their contact.
Status NameFromBooks(AddressBooks& books, TMailHistory& history, std::vector<TMailHistoryItem>& items) {
    std::vector<TMailHistoryItem> named;
    for (TMailHistoryItem& item : items) {
        // A name that only repeats the address counts as missing.
        if (!item.name.empty() && MatchKey(item.name) != MatchKey(item.address)) continue;
        const Contact contact = books.FindItemByAddress(item.address);
        if (!contact || contact->DisplayName().empty() ||
            MatchKey(contact->DisplayName()) == MatchKey(item.address))
            continue;
        item.name = contact->DisplayName();
        named.push_back({item.address, item.name});
    }
    // Only the records that gained a name are written back to the history.
    return named.empty() ? Status() : history.AddCollected(named);
}

// Makes a text that sorts as the number does, by putting the count of digits first. 9 becomes the
// character 1 and "9", 10 the character 2 and "10", so 9 comes before 10. Negative numbers count
// as 0.
std::string NumberKey(std::int64_t number) {
    const std::string digits = std::to_string(std::max<std::int64_t>(number, 0));
    return static_cast<char>(digits.size()) + digits;
}

}

CorrespondentList::CorrespondentList(BookContext& context, TMailHistory& history)
    : context_(context), history_(history), photos_(kPhotoSize * 2, [this] { iconsChanged.Notify(); }) {
    // Before the first use there is nothing to reload, and watchers are only told. Afterwards a
    // running timer is not restarted, so a steady stream of changes cannot put off the load.
    const auto schedule = [this] {
        if (!isUsed_)
            changed.Notify();
        else if (!reloadTimer_.isActive())
            reloadTimer_.start(50ms);
    };
    // The main queue is closed before this object is destroyed.
    const auto post = [&queue = context.services.mainQueue, schedule](auto&&...) { queue.Post(schedule); };
    itemsWatch_ = history.onItemsChanged.Watch(post);
    itemWatch_ = history.onItemChanged.Watch(post);
    // This notice already comes through the main queue, so it needs no further posting.
    booksWatcher_ = context.changed.Watch(schedule);
    reloadTimer_.setSingleShot(true);
    reloadTimer_.callOnTimeout([this] { Load(); });
}

CorrespondentList::~CorrespondentList() {
    history_.onItemsChanged.Unwatch(itemsWatch_);
    history_.onItemChanged.Unwatch(itemWatch_);
}

void CorrespondentList::Load() {
    // One load runs at a time. A request during it tries again after 200 ms, so that a change
    // which the running load has missed is not lost.
    if (std::exchange(isLoading_, true)) return reloadTimer_.start(200ms);
    threads_.Start("Address history", [this](std::stop_token) {
        auto read = history_.GetItems();
        // The user is told of a failed read, and the list becomes empty. A failure to save the
        // names is only logged, since the names found are shown all the same.
        if (!read) TellUser(read.error().text);
        std::vector<TMailHistoryItem> list = std::move(read).ValueOr({});
        if (auto named = NameFromBooks(context_.books, history_, list); !named)
            LogError("AddrHist", named.error().text);
        auto items = std::make_shared<decltype(items_)>();
        // The key is computed before emplace moves the item, as std::move alone changes nothing.
        // Of two records with the same key the first stays.
        for (TMailHistoryItem& item : list) items->emplace(KeyOf(item.address), std::move(item));
        QMetaObject::invokeMethod(this, [this, items] {
            items_.swap(*items);
            isLoaded_ = true;
            isLoading_ = false;
            changed.Notify();
        });
    });
}

// Setting the lowest bit means that no key is 0; hashes 6 and 7 both give 7. The values of
// std::hash hold only for one run of the program, so keys must not be stored.
std::uint64_t CorrespondentList::KeyOf(std::string_view address) {
    return std::hash<std::string>()(AddressMatchKey(address)) | 1;
}

// The first call starts the load and returns a map that is still empty. `changed` reports when it
// is filled.
const std::unordered_map<std::uint64_t, TMailHistoryItem>& CorrespondentList::Items() {
    if (!std::exchange(isUsed_, true)) Load();
    return items_;
}

// The pointer lasts only until the next load replaces the map, so keep the key rather than the
// pointer.
const TMailHistoryItem* CorrespondentList::Find(std::uint64_t key) {
    const auto found = Items().find(key);
    return found == items_.end() ? nullptr : &found->second;
}

TMailFolder* CorrespondentList::GetVirtualFolder(const TMailHistoryItem& item) const {
    if (!item.virtualFolder) return nullptr;
    return context_.services.store.FindFolderByIds(item.virtualFolder->first, item.virtualFolder->second);
}

QString CorrespondentList::GetText(const TMailHistoryItem& item, int columnId) const {
    const TMailFolder* folder = GetVirtualFolder(item);
    switch (columnId) {
        case FolderColumn::Name:
            return ToQt(item.name.empty() ? item.address : item.name);
        case FolderColumn::Email:
            return ToQt(item.address);
        case FolderColumn::LastIn:
        case FolderColumn::LastOut:
            if (const auto date = columnId == FolderColumn::LastIn ? item.lastFrom : item.lastTo)
                return ToQt(FormatLocalTime(*date, DateStyle::Short, DateStyle::Short));
            return {};
        case FolderColumn::Unread:
        // No unread messages leave the cell empty, while a total of 0 is passed to CountText.
        case FolderColumn::OwnUnread:
            return folder && folder->GetCounts().unread > 0 ? CountText(folder->GetCounts().unread)
                                                            : QString();
        case FolderColumn::Total:
        case FolderColumn::OwnTotal:
            return folder ? CountText(folder->GetCounts().total) : QString();
        case FolderColumn::Keep:
        case FolderColumn::Linked:
            return (columnId == FolderColumn::Keep ? item.keep : folder != nullptr) ? QStringLiteral("\u2713")
                                                                                    : QString();
        default:
            return {};
    }
}

std::string CorrespondentList::GetSortKey(const TMailHistoryItem& item, int columnId) const {
    if (columnId == FolderColumn::LastIn || columnId == FolderColumn::LastOut) {
        const auto date = columnId == FolderColumn::LastIn ? item.lastFrom : item.lastTo;
        // A record without a date sorts as 0, the start of the clock's epoch.
        return NumberKey(date ? date->time_since_epoch().count() : 0);
    }
    if (columnId == FolderColumn::Unread || columnId == FolderColumn::Total) {
        const TMailFolder* folder = GetVirtualFolder(item);
        return NumberKey(!folder                           ? 0
                         : columnId == FolderColumn::Total ? folder->GetCounts().total
                                                           : folder->GetCounts().unread);
    }
    return SortKey(GetText(item, columnId).toStdString());
}

// Of several contacts with the address, one that has a photo or a gender is preferred.
Contact CorrespondentList::ContactOf(const std::string& address, bool wantsPhoto) const {
    // Until the first load has ended, addresses are treated as having no contact. GetPhoto then
    // returns a null image.
    if (!isLoaded_) return {};
    const std::vector<Contact> contacts = context_.books.FindItemByAddressInBook(address);
    for (const Contact& contact : contacts)
        if (wantsPhoto ? contact->HasPhoto() : contact->GetGender() != Gender::None) return contact;
    return contacts.empty() ? Contact() : contacts[0];
}

QIcon CorrespondentList::GetGlyph(const std::string& address) {
    const Contact contact = ContactOf(address, false);
    // A running scan of the address takes precedence over the contact's glyph.
    return Glyph(history_.IsAddressScanning(address) ? "msgArrowLoad"
                 : contact                           ? GlyphNameOf(*contact.item)
                                                     : "NotInABook",
                 GlyphTone::Grey);
}

QImage CorrespondentList::GetPhoto(const std::string& address) {
    return photos_.Find(ContactOf(address, true));
}

}
