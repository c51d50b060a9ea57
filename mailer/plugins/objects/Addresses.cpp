/*
 * Gives plugins mail addresses and lists of them as objects that can be read, edited, sorted and
 * stored in streams. A list owns shared entries, and an address object is a view of one entry, so
 * an edit through the view shows in the list. A list made for a message structure is read-only,
 * and so are its addresses; a free list has no structure and may change. The functions at the end
 * make lists, bring a structure's list up to date, and turn free lists into text and back.
 */
#include "plugins/objects/Addresses.h"

#include "addrbook/AddressBooks.h"
#include "core/ByteReader.h"
#include "message/charsets/Charset.h"
#include "message/charsets/HeaderText.h"
#include "plugins/library/Streams.h"
#include "plugins/objects/Books.h"
#include "plugins/objects/ListEdits.h"
#include "plugins/objects/Providers.h"

namespace mailer::plugins {

namespace {

// The fields count from 1 and kFullAddress is the last, so its number is also how many string ids
// each address takes up in a list.
constexpr Int kFieldCount = kvx::kFullAddress;

// The fields 1 to 5, which are also the keys of the stream form.
constexpr std::array kStoredFields{&TRFCAddressItem::name, &TRFCAddressItem::route,
                                   &TRFCAddressItem::localPart, &TRFCAddressItem::domain,
                                   &TRFCAddressItem::comment};

// What an address object and its list share. The contact is only attached in memory: the stream
// form leaves it out, while copying an entry takes it along.
struct Entry {
    TRFCAddressItem item;
    Held<kvx::IKVXAddrBookContact> contact = {};

    // The raw fields come straight from the item and the others are derived from it. An unknown
    // field gives nullopt, which differs from an empty text.
    std::optional<std::string> Read(Int field) const {
        if (field >= kvx::kRawName && field <= kvx::kRawComment) return item.*kStoredFields[field - 1];
        switch (field) {
            case kvx::kName:
                return item.name.empty() ? "" : item.GetDisplayName();
            case kvx::kComment:
                return item.GetCommentText();
            case kvx::kAddress:
                return item.GetAddress();
            case kvx::kFullAddress:
                return item.GetFullText();
        }
        return std::nullopt;
    }

    // Wide text is what a person would read, so names and comments are encoded for a header first.
    // Other text is stored in the raw field as it comes. The derived fields for the address and
    // the full text cannot be written in either form, and kName and kComment only as wide text.
    Code Write(Int field, const std::string& text, TextForm form) {
        const bool isWide = form == TextForm::Wide;
        if (isWide && (field == kvx::kRawName || field == kvx::kName)) {
            item.SetDisplayName(text);
        } else if (isWide && (field == kvx::kRawComment || field == kvx::kComment)) {
            std::string escaped;
            // Parentheses and backslashes have a meaning inside a header comment, so each gets a
            // backslash. If the encoder leaves a(b) as it is, the stored comment becomes (a\(b\)).
            for (const char c : EncodeHeaderText(text, Utf8Charset(), {.separator = " "}))
                escaped += c == '(' || c == ')' || c == '\\' ? std::string{'\\', c} : std::string{c};
            item.comment = text.empty() ? "" : "(" + escaped + ")";
        } else if (field >= kvx::kRawName && field <= kvx::kRawComment) {
            item.*kStoredFields[field - 1] = text;
        } else {
            return kvx::kInvalidArgument;
        }
        return kvx::kOk;
    }
};

using Entries = std::vector<std::shared_ptr<Entry>>;

Entries EntriesOf(const TRFCAddressList& addresses) {
    Entries entries;
    for (const TRFCAddressItem& item : addresses) entries.push_back(std::make_shared<Entry>(Entry{item}));
    return entries;
}

// Stores the five raw fields under the keys 1 to 5. The order of kStoredFields is thus part of the
// format, and ReadItem relies on the same order.
std::string StreamFormOf(const TRFCAddressItem& item) {
    TStringContainer fields;
    for (std::uint32_t key = 0; const auto field : kStoredFields) fields.Set(++key, item.*field);
    return fields.ToBytes();
}

// A view of one entry. It holds the entry and the list, so both outlive their other owners; the
// list holds entries but no address objects, which avoids a cycle between the two.
class TKVXAddress final : public StringProvider<kvx::IKVXAddress> {
public:
    TKVXAddress(std::shared_ptr<Entry> itsEntry, Held<kvx::IKVXAddressList> list, bool isReadOnly)
        : entry(std::move(itsEntry)), list_(std::move(list)), isReadOnly_(isReadOnly) {}

    const std::shared_ptr<Entry> entry;

    std::optional<std::string> ReadText(Int id, TextForm) override { return entry->Read(id); }
    Code WriteText(Int id, std::string text, TextForm form) override {
        return isReadOnly_ ? kvx::kAccessDenied : entry->Write(id, text, form);
    }
    Code Assign(kvx::IUnknown* source) override {
        if (isReadOnly_) return kvx::kAccessDenied;
        return Guard([&] {
            const auto* other = HostObjectOf<TKVXAddress>(source);
            // Copies the whole entry, contact included, into the shared one. The list sees the new
            // value, and later changes to the source do not arrive here.
            if (other) *entry = *other->entry;
            return other ? kvx::kOk : kvx::kInvalidArgument;
        });
    }
    Code LoadFromStream(kvx::IStream* stream) override {
        if (isReadOnly_) return kvx::kAccessDenied;
        return Guard([&] {
            // A stream that cannot be read counts as empty bytes here, which go to ReadItem like
            // any others.
            const std::string bytes = ReadRest(stream).ValueOr({});
            std::string_view rest = bytes;
            return ReadItem(rest, entry->item) ? kvx::kOk : kvx::kFail;
        });
    }
    Code SaveToStream(kvx::IStream* stream) override {
        return Guard([&] { return WriteAll(stream, StreamFormOf(entry->item)); });
    }

    Code GetAddressList(kvx::IKVXAddressList** list) override {
        return Give(list, [&] { return list_; });
    }
    Code GetContact(kvx::IKVXAddrBookContact** contact) override {
        // An address without a contact is no error, hence kOk for null.
        return Give(contact, [&] { return entry->contact; }, kvx::kOk);
    }
    Code SetContact(kvx::IKVXAddrBookContact* contact) override {
        // Null is allowed and removes the contact.
        if (contact && !TKVXObject::Of(contact)) return kvx::kInvalidArgument;
        entry->contact = Held(contact);
        return kvx::kOk;
    }

    // Changes the item only once the bytes have parsed, so a failure leaves it as it was. It takes
    // the view by reference because a list's items follow each other without lengths, and the next
    // call must start where this one ended.
    static bool ReadItem(std::string_view& bytes, TRFCAddressItem& item) {
        TStringContainer fields;
        if (!fields.FromBytes(bytes)) return false;
        for (std::uint32_t key = 0; const auto field : kStoredFields) item.*field = fields.Get(++key);
        return true;
    }

private:
    const Held<kvx::IKVXAddressList> list_;
    const bool isReadOnly_;
};

// Methods that edit go through Change, which refuses if there is a structure. The string ids
// number the fields of all entries in one row, as MakeStringId lays out.
class TKVXAddressList final : public StringProvider<kvx::IKVXAddressList> {
public:
    explicit TKVXAddressList(Held<kvx::IKVXMessageStructure> itsStructure = {}, Entries itsEntries = {})
        : structure(std::move(itsStructure)), entries(std::move(itsEntries)) {}

    const Held<kvx::IKVXMessageStructure> structure; // null for a free list
    Entries entries;

    std::optional<std::string> ReadText(Int id, TextForm) override {
        return id >= 0 && IsIndexOf(id / kFieldCount, entries)
                   ? entries[id / kFieldCount]->Read(id % kFieldCount + 1)
                   : std::nullopt;
    }
    Code WriteText(Int id, std::string text, TextForm form) override {
        return Change([&] {
            if (id < 0 || !IsIndexOf(id / kFieldCount, entries)) return kvx::kInvalidArgument;
            return entries[id / kFieldCount]->Write(id % kFieldCount + 1, text, form);
        });
    }
    Int MakeStringId(Int index, Int field) override {
        // Field 3 of entry 2 gets the id 2 * kFieldCount + 2. ReadText and WriteText divide to get
        // entry 2 back, and add 1 to the remainder 2 to get field 3. The product is made in 64
        // bits because it could overflow an Int.
        return Int(std::int64_t{index} * kFieldCount + field - 1);
    }

    Code Assign(kvx::IUnknown* source) override {
        return Change([&] {
            const auto* other = HostObjectOf<TKVXAddressList>(source);
            if (!other) return kvx::kInvalidArgument;
            // The copies are complete before the old entries go, so a list can be assigned to
            // itself. Address objects handed out earlier keep the old entries and no longer affect
            // this list.
            Entries copies;
            for (const auto& entry : other->entries) copies.push_back(std::make_shared<Entry>(*entry));
            entries = std::move(copies);
            return kvx::kOk;
        });
    }
    Code LoadFromStream(kvx::IStream* stream) override {
        return Change([&] {
            const Result<std::string> bytes = ReadRest(stream);
            if (!bytes) return kvx::kFail;
            ByteReader in(*bytes);
            // The count comes first and the items follow directly. A count of zero or less gives
            // an empty list. The old entries go only after the stream has been read, but an item
            // that does not parse leaves the list with those before it.
            Int count = in.I32();
            entries.clear();
            for (std::string_view rest = in.Bytes(in.Remaining()); count > 0; --count) {
                Entry entry;
                if (!TKVXAddress::ReadItem(rest, entry.item)) return kvx::kFail;
                entries.push_back(std::make_shared<Entry>(entry));
            }
            return kvx::kOk;
        });
    }
    Code SaveToStream(kvx::IStream* stream) override {
        return Guard([&] {
            std::string bytes;
            ByteWriter(bytes).I32(GetCount());
            for (const auto& entry : entries) bytes += StreamFormOf(entry->item);
            return WriteAll(stream, bytes);
        });
    }

    Int GetCount() override { return Int(entries.size()); }
    Code GetItem(Int index, kvx::IKVXAddress** address) override {
        return Give(
            address, [&] { return IsIndexOf(index, entries) ? Wrap(entries[index]) : nullptr; },
            kvx::kInvalidArgument);
    }
    Code SetItem(Int index, kvx::IKVXAddress* address) override {
        return Change([&] {
            // Assigns into the existing entry instead of replacing it, so address objects already
            // given out for this place show the new value.
            return IsIndexOf(index, entries) ? Wrap(entries[index])->Assign(address) : kvx::kInvalidArgument;
        });
    }
    Code Clear() override {
        return Change([&] { return entries.clear(), kvx::kOk; });
    }
    Code Add(kvx::IKVXAddress* address) override { return Insert(GetCount(), address); }
    Code AddText(const char* text) override { return InsertText(GetCount(), text); }
    Code AddTextW(const Wide* text) override { return InsertTextW(GetCount(), text); }
    Code Insert(Int index, kvx::IKVXAddress* address) override {
        return Change([&] {
            const auto* own = HostObjectOf<TKVXAddress>(address);
            // Inserts a copy, so the same address can be added to several lists, or twice to one,
            // and edited separately.
            return own ? InsertItems(entries, index, {std::make_shared<Entry>(*own->entry)})
                       : kvx::kInvalidArgument;
        });
    }
    Code InsertText(Int index, const char* text) override {
        // The text is parsed as an address list, so one call may insert several entries.
        return Change([&] { return InsertItems(entries, index, EntriesOf(TRFCAddressList(TextOf(text)))); });
    }
    Code InsertTextW(Int index, const Wide* text) override {
        return Change([&] { return InsertText(index, TextOf(text).c_str()); });
    }
    Code Delete(Int index) override {
        return Change([&] { return DeleteItem(entries, index); });
    }
    Code Exchange(Int first, Int second) override {
        return Change([&] { return ExchangeItems(entries, first, second); });
    }
    Code Move(Int from, Int to) override {
        return Change([&] { return MoveItem(entries, from, to); });
    }
    Code Sort(kvx::IKVXComparer* comparer) override {
        return Change(
            [&] { return SortItems(entries, comparer, [&](const auto& entry) { return Wrap(entry); }); });
    }

    Code RemoveDuplicates() override {
        return Change([&] {
            // Two entries are duplicates if route, local part and domain are equal; name and
            // comment do not count.
            const auto keyOf = [](const auto& entry) {
                return std::tuple(entry->item.route, entry->item.localPart, entry->item.domain);
            };
            std::map<decltype(keyOf(entries.front())), std::shared_ptr<Entry>> fullest;
            // Keeps the entry with the longest stream form for each key, and the earlier one on a
            // tie. With the names "", "Ann" and "Bob" on one address, Ann replaces the empty name
            // and Bob, being no longer, does not replace Ann.
            for (const auto& entry : entries)
                if (auto& known = fullest[keyOf(entry)];
                    !known || StreamFormOf(known->item).size() < StreamFormOf(entry->item).size())
                    known = entry;
            // Compares pointers, not contents, so just one of several equal entries stays, in its
            // own place. The key is present for each entry, as the loop above has visited them
            // all.
            std::erase_if(entries, [&](const auto& entry) { return fullest[keyOf(entry)] != entry; });
            return kvx::kOk;
        });
    }

    Code GetStructure(kvx::IKVXMessageStructure** out) override {
        return Give(out, [&] { return structure; }, kvx::kFalse);
    }

private:
    template <class Body>
    Code Change(Body body) {
        // The structure is checked before the body runs, so a read-only list answers kAccessDenied
        // even if the arguments are wrong too.
        return structure ? kvx::kAccessDenied : Guard(body);
    }

    Held<kvx::IKVXAddress> Wrap(const std::shared_ptr<Entry>& entry) {
        // The entry's own address is the key, so an address object stays tied to its entry when
        // sorting or moving changes the index.
        return WrapperOf<TKVXAddress>(entry.get(), 0, entry, Held<kvx::IKVXAddressList>(this),
                                      bool(structure));
    }
};

}

Held<kvx::IKVXAddressList> MakeAddressList() { return MakeObject<TKVXAddressList>(); }

Held<kvx::IKVXAddressList> WrapAddressList(Held<kvx::IKVXMessageStructure> structure, Int index,
                                           const TRFCAddressList& addresses) {
    const auto list = WrapperOf<TKVXAddressList>(structure.get(), index, structure);
    // The structure may have been given another message since the list was made.
    if (!std::ranges::equal(list->entries, addresses, {}, &Entry::item)) list->entries = EntriesOf(addresses);
    return list;
}

std::optional<std::string> TextOfFreeList(kvx::IKVXAddressList* list) {
    const auto* own = HostObjectOf<TKVXAddressList>(list);
    // Gives nullopt for an object that is not the host's own list, and for a list that belongs to
    // a structure.
    if (!own || own->structure) return std::nullopt;
    TRFCAddressList addresses;
    for (const auto& entry : own->entries) addresses.Add(entry->item);
    return addresses.ToText();
}

void RefillFreeList(Environment& environment, kvx::IKVXAddressList* list, std::string_view text) {
    // The list must be one of the host's own, as the result of the cast is used unchecked. All
    // former entries are replaced, and their contacts are looked up anew by address.
    Entries& entries = HostObjectOf<TKVXAddressList>(list)->entries = EntriesOf(TRFCAddressList(text));
    for (const auto& entry : entries)
        entry->contact =
            WrapContact(environment, environment.books.FindItemByAddress(entry->item.GetAddress()));
}

}
