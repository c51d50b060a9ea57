/*
 * Gives plug-ins objects for address books, groups and contacts. Group and contact objects hold a
 * working copy: reads refresh it from the book until a plug-in writes to it, and later writes stay
 * in the object until Update stores them. The book object keeps no such copy, so its text and
 * membership changes enter the book directly through Edit. Objects passed in by a plug-in are
 * first turned back into host objects and checked against the book, because entry ids mean
 * something only within one book.
 */
#include "plugins/objects/Books.h"

#include "addrbook/AddressBooks.h"
#include "addrbook/formats/CertificateStore.h"
#include "core/Ascii.h"
#include "plugins/library/Streams.h"
#include "plugins/objects/Providers.h"

namespace mailer::plugins {

namespace {

using namespace addrbook;

constexpr Int kTrue = -1;

// The callback itself reports success in all cases, so an error code comes from the book's own
// Edit or from Guard, not from `change`.
template <class Change>
Code Edit(TAddressBook& book, Change change) {
    return Guard([&] {
        return CodeOf(book.Edit([&](BookEdit& edit) {
            change(edit);
            return Status();
        }));
    });
}

// An entry as a plug-in sees it: it follows the book until it is changed, and then until it is stored.
template <class Entry>
class WorkingCopy {
public:
    // Both copies start with the given data, so a card, or an entry that has since left the book,
    // still has something to read.
    WorkingCopy(BookPtr itsBook, const Entry& entry)
        : book(std::move(itsBook)), before_(entry), edited_(entry) {}

    const BookPtr book; // null for a card

    EntryId Id() const { return before_.id; }
    // False for a card, and for an entry that has been deleted from the book.
    bool IsStored() const { return Find() != nullptr; }
    // While unchanged, the copy is replaced by the stored entry at each call; if the book no
    // longer has it, the last known data stays. The reference is to edited_, so a later Read can
    // change what it shows.
    const Entry& Read() {
        if (const auto stored = isChanged_ ? nullptr : Find()) before_ = edited_ = *stored;
        return edited_;
    }
    // Reads first, so that the change starts from the newest stored data. From then on before_
    // stays as it was at the first write, and Store can hand both states to the book.
    Entry& Write() {
        Read();
        isChanged_ = true;
        return edited_;
    }
    // Needs a book. If the edit fails, isChanged_ stays set, so the changes survive and can be
    // stored again; after a success the next Read takes the book's version.
    Status Store() {
        Read();
        const Status stored = book->Edit([&](BookEdit& edit) {
            const auto updated = edit.Update(before_, edited_);
            return updated ? Status() : updated.error();
        });
        if (stored) isChanged_ = false;
        return stored;
    }
    // Id() comes from before_, so this also makes the object stand for the entry it is given.
    void Reset(const Entry& entry) {
        before_ = edited_ = entry;
        isChanged_ = false;
    }

private:
    // Asks for the current contents each time. The shared pointer keeps the entry alive while the
    // caller copies it, even if the book moves on.
    std::shared_ptr<const Entry> Find() const {
        if (!book) return nullptr;
        if constexpr (std::is_same_v<Entry, TAddressGroup>)
            return book->Contents()->FindGroup(Id());
        else
            return book->Contents()->FindItem(Id());
    }

    // Edits go to edited_ alone, so they can't alter which entry Id() names.
    Entry before_, edited_;
    bool isChanged_ = false;
};

// Stands for a contact of a book or for a free card. Text, photo and certificates work for both,
// but a card has no book to give, and its Update and Delete fail.
class TKVXAddrBookContact final : public StringProvider<kvx::IKVXAddrBookContact> {
public:
    TKVXAddrBookContact(Environment& environment, BookPtr book, const TAddressItem& item)
        : copy(std::move(book), item), environment_(environment) {}

    // Public because group and book objects compare the book and id of a contact that a plug-in
    // passes to them.
    WorkingCopy<TAddressItem> copy;

    std::optional<std::string> ReadText(Int id, TextForm) override {
        if (id > Field::LastStored) return std::nullopt;
        // In a book, the groups are worked out from the book's contents, so they are current even
        // while other fields hold unsaved edits. A card falls back on its own field.
        return id == Field::Groups && copy.book ? copy.book->Contents()->GroupsText(copy.Id())
                                                : copy.Read().GetField(id);
    }
    Code WriteText(Int id, std::string text, TextForm) override {
        if (id > Field::LastStored) return kvx::kInvalidArgument;
        TAddressItem& item = copy.Write();
        item.SetField(id, TextOfBytes(text));
        // Changing any part of the name rebuilds the display name and replaces one written before.
        // A plug-in that wants its own display name must therefore write it last. The range test
        // needs the fields from MiddleName to FirstName to have consecutive numbers.
        if (id == Field::NamePrefix || id == Field::NameSuffix ||
            (id >= Field::MiddleName && id <= Field::FirstName))
            item.SetField(Field::DisplayName, item.GetFullName());
        return kvx::kOk;
    }
    Code Assign(kvx::IUnknown* source) override {
        return Guard([&] {
            auto* other = HostObjectOf<TKVXAddrBookContact>(source);
            if (!other) return kvx::kInvalidArgument;
            // Loaded before Write is called, so a photo or certificate that can't be read leaves
            // this contact unchanged. The source may be in another book, or a card.
            Result<TAddressItem> from = other->Detached();
            if (!from) return kvx::kFail;
            TAddressItem& item = copy.Write();
            // The source's data is fitted with this contact's identity before it replaces the
            // copy: first the TBookEntry part, then the handle and the blob ids. The loaded bytes
            // travel along as pending.
            static_cast<TBookEntry&>(*from) = item;
            from->SetField(Field::Handle, item.Handle()); // A handle is unique in its book.
            from->photo.id = item.photo.id;
            from->certificate.id = item.certificate.id;
            item = *from;
            return kvx::kOk;
        });
    }

    Code GetAddressBook(kvx::IKVXAddressBook** book) override {
        return Give(book, [&] { return WrapBook(environment_, copy.book); });
    }
    Code Update() override {
        // Checked here because Store uses the book without a test.
        return copy.book ? Guard([&] { return CodeOf(copy.Store()); }) : kvx::kFail;
    }
    // The object keeps the contact's data, so that Restore can bring it back.
    Code Delete() override {
        return Guard([&] {
            // Must come before the deletion: unedited photos and certificates are read from the
            // stored entry, which is gone afterwards.
            const Result<TAddressItem> kept = Detached();
            if (!kept || !copy.IsStored() || !copy.book->DeleteEntries({copy.Id()})) return kvx::kFail;
            copy.Write() = *kept;
            return kvx::kOk;
        });
    }
    // Adds the contact as a new entry and takes over what the book made of it, including the id,
    // so that later reads and updates refer to that entry. Needs a book; AddToGroup gets here only
    // after IsMember has refused cards.
    Code Restore() {
        const Result<ContactPtr> added = copy.book->AddItem(copy.Read());
        if (added) copy.Reset(**added);
        return CodeOf(added);
    }

    Int HasPhoto() override {
        return Guard([&] { return copy.Read().HasPhoto() ? kTrue : 0; }, 0);
    }
    Code GetPhoto(kvx::IStream** stream) override {
        return Give(stream, [&] { return StreamOf(Photo()); });
    }
    Code SetPhoto(kvx::IStream* stream) override {
        return Guard([&] {
            const Result<std::string> bytes = stream ? ReadRest(stream) : std::string();
            // A null stream counts as empty data. An empty pending value still differs from none:
            // ReadBlob returns it instead of asking the book, so the photo is gone for readers
            // before Update.
            if (bytes) copy.Write().photo.pending = *bytes;
            return CodeOf(bytes);
        });
    }
    Int HasCertificateData() override {
        return Guard([&] { return copy.Read().HasCertificate() ? kTrue : 0; }, 0);
    }
    Code GetCertificateData(kvx::IStream** stream) override {
        return Give(stream, [&] { return StreamOf(Certificates()); });
    }
    Code SetCertificateData(kvx::IStream* stream) override {
        return Guard([&] {
            const Result<std::string> bytes = stream ? ReadRest(stream) : std::string();
            if (!bytes) return kvx::kFail;
            // Both also renew the fields that describe the certificates.
            const bool isSet = bytes->empty() ? CertificateStore().AssignTo(copy.Write())
                                              : AttachCertificate(copy.Write(), {}, *bytes);
            // Set after AssignTo, so that ReadBlob finds an empty pending value and doesn't return
            // the certificates still stored in the book.
            if (bytes->empty()) copy.Write().certificate.pending = "";
            // Clearing succeeds whatever AssignTo answers; for real data, the answer of
            // AttachCertificate decides.
            return isSet || bytes->empty() ? kvx::kOk : kvx::kFail;
        });
    }

private:
    // Null stands for a failed read as well as for no data.
    static Held<kvx::IStream> StreamOf(const Result<std::string>& bytes) {
        return bytes && !bytes->empty() ? ReadingStream(std::make_shared<MemoryFile>(*bytes)) : nullptr;
    }
    // Pending bytes win over those in the book. Without them, a card or a deleted entry gives an
    // empty string, not an error, as there is no stored entry to ask.
    Result<std::string> ReadBlob(const Blob& blob, Result<std::string> (TAddressBook::*read)(EntryId)) {
        if (blob.pending || !copy.IsStored()) return blob.pending.value_or("");
        return (*copy.book.*read)(copy.Id());
    }
    Result<std::string> Photo() { return ReadBlob(copy.Read().photo, &TAddressBook::GetPhoto); }
    Result<std::string> Certificates() {
        return ReadBlob(copy.Read().certificate, &TAddressBook::GetCertificate);
    }

    // Returns the contact with its photo and certificates loaded.
    Result<TAddressItem> Detached() {
        const Result<std::string> photo = Photo(), certificates = Certificates();
        if (!photo || !certificates) return (photo ? certificates : photo).error();
        TAddressItem item = copy.Read();
        // Assigning a new blob drops the old id, which refers to the source's book, and leaves
        // just the bytes.
        item.photo = {.pending = *photo};
        item.certificate = {.pending = *certificates};
        return item;
    }

    Environment& environment_;
};

// Serves both a group's members and a book's whole list. An index outside the list makes the
// callback return null, which becomes kInvalidArgument: with three contacts, 2 is the last that
// works.
Code GiveContact(Environment& environment, const BookPtr& book, const std::vector<ContactPtr>& contacts,
                 Int index, kvx::IKVXAddrBookContact** out) {
    const auto wrap = [&] {
        return IsIndexOf(index, contacts) ? WrapContact(environment, {book, contacts[index]}) : nullptr;
    };
    return Give(out, wrap, kvx::kInvalidArgument);
}

// Declared ahead because GetParent calls it, while its body needs the complete class.
Held<kvx::IKVXAddrBookGroup> WrapGroup(Environment& environment, const BookPtr& book, const GroupPtr& group);

// Unlike a contact, a group comes with a book each time, so the methods use copy.book without a
// check.
class TKVXAddrBookGroup final : public StringProvider<kvx::IKVXAddrBookGroup> {
public:
    TKVXAddrBookGroup(Environment& environment, BookPtr book, const TAddressGroup& group)
        : copy(std::move(book), group), environment_(environment) {}

    WorkingCopy<TAddressGroup> copy;

    std::optional<std::string> ReadText(Int id, TextForm) override {
        return IsField(id) ? std::optional(copy.Read().GetField(id)) : std::nullopt;
    }
    Code WriteText(Int id, std::string text, TextForm) override {
        if (IsField(id)) copy.Write().SetField(id, TextOfBytes(text));
        return IsField(id) ? kvx::kOk : kvx::kInvalidArgument;
    }
    Code Assign(kvx::IUnknown* source) override {
        return Guard([&] {
            // With a foreign or null source the loop doesn't run, and the copy isn't marked as
            // changed.
            auto* other = HostObjectOf<TKVXAddrBookGroup>(source);
            // The handle and the parent give a group its place in the book.
            for (Int id = 0; other && IsField(id); ++id)
                if (id != GroupField::Handle && id != GroupField::Parent)
                    copy.Write().SetField(id, other->copy.Read().GetField(id));
            return other ? kvx::kOk : kvx::kInvalidArgument;
        });
    }

    Int GetContactCount() override {
        return Guard([&] { return Int(Members().size()); }, 0);
    }
    Code GetContact(Int index, kvx::IKVXAddrBookContact** contact) override {
        // The member list is made anew for each call, so after a change the same index may mean
        // another contact.
        return Guard([&] { return GiveContact(environment_, copy.book, Members(), index, contact); });
    }
    Code GetAddressBook(kvx::IKVXAddressBook** book) override {
        return Give(book, [&] { return WrapBook(environment_, copy.book); });
    }
    Code GetParent(kvx::IKVXAddrBookGroup** group) override {
        // A parent id that leads to no group, as at the top level, is an ordinary answer and gives
        // kFalse.
        return Give(
            group,
            [&] { return WrapGroup(environment_, copy.book, Contents()->FindGroup(copy.Read().parent)); },
            kvx::kFalse);
    }
    // Null moves the group to the top level. A parent from another book is refused, since its id
    // could name a different group here.
    Code SetParent(kvx::IKVXAddrBookGroup* group) override {
        return Guard([&] {
            const auto* parent = HostObjectOf<TKVXAddrBookGroup>(group);
            if (group && (!parent || parent->copy.book != copy.book)) return kvx::kInvalidArgument;
            // Prevents a cycle. If B lies in A, making B the parent of A finds B among the
            // subgroups of A and is refused.
            for (const GroupPtr& below : Contents()->CollectSubgroups(copy.Id()))
                if (parent && below->id == parent->copy.Id()) return kvx::kInvalidArgument;
            copy.Write().parent = parent ? parent->copy.Id() : kNoEntry;
            // The move is stored at once, and takes any other unsaved edits of this group with it.
            return Update();
        });
    }
    Code Update() override {
        return Guard([&] { return CodeOf(copy.Store()); });
    }
    Code Delete() override {
        return Edit(*copy.book, [&](BookEdit& edit) { edit.DeleteGroupTree(copy.Id(), false); });
    }
    Int HasSubgroups() override {
        return Guard([&] { return Int(Contents()->HasSubgroups(copy.Id())); }, 0);
    }

private:
    static bool IsField(Int id) { return id >= 0 && id <= GroupField::LastStored; }
    std::shared_ptr<const BookContents> Contents() const { return copy.book->Contents(); }
    // Membership comes from the book, not from the working copy, so a deleted group has no
    // members. One `contents` serves both look-ups, so they see the same state.
    std::vector<ContactPtr> Members() const {
        const auto contents = Contents();
        const GroupPtr group = contents->FindGroup(copy.Id());
        return group ? contents->MembersOf(*group) : std::vector<ContactPtr>();
    }

    Environment& environment_;
};

Held<kvx::IKVXAddrBookGroup> WrapGroup(Environment& environment, const BookPtr& book, const GroupPtr& group) {
    if (!group) return nullptr;
    return WrapperOf<TKVXAddrBookGroup>(book.get(), group->id, environment, book, *group);
}

class TKVXAddressBook final : public StringProvider<kvx::IKVXAddressBook> {
public:
    TKVXAddressBook(Environment& environment, BookPtr book)
        : environment_(environment), book_(std::move(book)) {}

    std::optional<std::string> ReadText(Int id, TextForm) override {
        switch (id) {
            case kvx::kBookName:
                return book_->Name();
            case kvx::kBookNotes:
                return book_->Contents()->properties.notes;
            case kvx::kBookFile:
                return book_->FileName();
        }
        return std::nullopt;
    }
    Code WriteText(Int id, std::string text, TextForm) override {
        if (id != kvx::kBookName && id != kvx::kBookNotes)
            return id == kvx::kBookFile ? kvx::kAccessDenied : kvx::kInvalidArgument;
        return Edit(*book_, [&](BookEdit& edit) {
            // Copied inside the edit, so that writing the name keeps the current notes, and the
            // reverse.
            TBookControl properties = edit.Contents().properties;
            (id == kvx::kBookName ? properties.name : properties.notes) = TextOfBytes(text);
            edit.SetProperties(properties);
        });
    }

    Int GetGroupCount() override { return Int(book_->Contents()->Groups().size()); }
    Code GetGroup(Int index, kvx::IKVXAddrBookGroup** group) override {
        // Held for the whole call, so that the index is checked against the same list it is then
        // used on, even if another thread changes the book.
        const auto contents = book_->Contents();
        const auto wrap = [&] {
            return IsIndexOf(index, contents->Groups())
                       ? WrapGroup(environment_, book_, contents->Groups()[index])
                       : nullptr;
        };
        return Give(group, wrap, kvx::kInvalidArgument);
    }
    Int GetContactCount() override { return Int(book_->Contents()->Contacts().size()); }
    Code GetContact(Int index, kvx::IKVXAddrBookContact** contact) override {
        return GiveContact(environment_, book_, book_->Contents()->Contacts(), index, contact);
    }

    // A null group means the book as a whole. AddToGroup and RemoveFromGroup call this first, and
    // rely on its kInvalidArgument to stop null, foreign or other books' objects before they use
    // them unchecked. A card has a null book and is refused too.
    Code IsMember(kvx::IKVXAddrBookGroup* group, kvx::IKVXAddrBookContact* contact) override {
        return Guard([&] {
            const auto* ownGroup = HostObjectOf<TKVXAddrBookGroup>(group);
            const auto* own = HostObjectOf<TKVXAddrBookContact>(contact);
            if (!own || own->copy.book != book_ || (group && (!ownGroup || ownGroup->copy.book != book_)))
                return kvx::kInvalidArgument;
            const GroupPtr stored = group ? book_->Contents()->FindGroup(ownGroup->copy.Id()) : nullptr;
            return own->copy.IsStored() && (!group || (stored && stored->HasMember(own->copy.Id())))
                       ? kvx::kOk
                       : kvx::kFalse;
        });
    }
    // Returns kFalse if the contact is already there. Without a group, it puts a deleted contact
    // back into the book.
    Code AddToGroup(kvx::IKVXAddrBookGroup* group, kvx::IKVXAddrBookContact* contact) override {
        if (const Code member = IsMember(group, contact); member != kvx::kFalse)
            return member == kvx::kOk ? kvx::kFalse : member;
        if (!group) return Guard([&] { return HostObjectOf<TKVXAddrBookContact>(contact)->Restore(); });
        ChangeMembers(&BookEdit::AddMembers, group, contact);
        // AddMembers returns nothing, so the membership is looked up again. If the group has been
        // deleted, for example, this gives kFail.
        return IsMember(group, contact) == kvx::kOk ? kvx::kOk : kvx::kFail;
    }
    Code RemoveFromGroup(kvx::IKVXAddrBookGroup* group, kvx::IKVXAddrBookContact* contact) override {
        if (const Code member = IsMember(group, contact); member != kvx::kOk) return member;
        // Without a group, leaving the book means deleting the contact.
        return group ? ChangeMembers(&BookEdit::RemoveMembers, group, contact) : contact->Delete();
    }

    Code CreateGroup(const Wide* name, const Wide* parentPath, kvx::IKVXAddrBookGroup** group) override {
        // Give answers kFail for any null result, so this records the reason. A missing parent or
        // a name already taken leaves kInvalidArgument; once both checks have passed, it becomes
        // kFail.
        Code refusal = kvx::kInvalidArgument;
        const Code code = Give(group, [&]() -> Held<kvx::IKVXAddrBookGroup> {
            const std::optional<EntryId> parent = FindParent(TextOf(parentPath));
            if (!parent || FindChild(*parent, TextOf(name))) return nullptr;
            refusal = kvx::kFail;
            return WrapGroup(environment_, book_, book_->CreateGroup(TextOf(name), {}, *parent).ValueOr({}));
        });
        return code == kvx::kFail ? refusal : code;
    }
    Code CreateContact(kvx::IKVXAddrBookContact** contact) override {
        // The empty contact is in the book at once, whereas the fields written to it later wait
        // for Update.
        return Give(contact,
                    [&] { return WrapContact(environment_, {book_, book_->AddItem({}).ValueOr({})}); });
    }

    Code Remove(Int deleteFile) override {
        return Guard([&] {
            // The file is deleted only once the book is closed; if closing fails, it stays. A file
            // that is already missing isn't an error for `remove`.
            if (!environment_.books.CloseBook(book_)) return kvx::kFail;
            std::error_code error;
            if (deleteFile) std::filesystem::remove(book_->FileName(), error);
            return error ? kvx::kFail : kvx::kOk;
        });
    }
    // Every change is on disk already; this only finds out whether the file is still sound.
    Code Save() override {
        return Guard([&] { return CodeOf(book_->Refresh()); });
    }
    Int BeginUpdate() override { return ++depth_; }
    Code EndUpdate() override {
        if (depth_ > 0) --depth_;
        return kvx::kOk;
    }

private:
    // Both objects must have passed IsMember, since the results of HostObjectOf are used without a
    // test.
    Code ChangeMembers(void (BookEdit::*change)(EntryId, const std::vector<EntryId>&), kvx::IUnknown* group,
                       kvx::IUnknown* contact) {
        return Edit(*book_, [&](BookEdit& edit) {
            (edit.*change)(HostObjectOf<TKVXAddrBookGroup>(group)->copy.Id(),
                           {HostObjectOf<TKVXAddrBookContact>(contact)->copy.Id()});
        });
    }

    // Looks only at direct children, and matches the display name or the handle. CreateGroup
    // therefore also refuses a name that equals a sibling's handle.
    GroupPtr FindChild(EntryId parent, std::string_view name) const {
        const auto contents = book_->Contents();
        for (const GroupPtr& group : contents->Groups())
            if (group->parent == parent && (MatchKey(group->DisplayName()) == MatchKey(name) ||
                                            MatchKey(group->Handle()) == MatchKey(name)))
                return group;
        return nullptr;
    }

    // The path has the names of groups, joined with either kind of slash.
    std::optional<EntryId> FindParent(const std::string& path) const {
        // An empty path stays at the top level. Empty parts are skipped, so \Work\\Team/ leads to
        // Team within Work.
        EntryId parent = kNoEntry;
        const std::string names = ReplaceAll(path, "\\", "/");
        for (const std::string_view name : Split(names, '/')) {
            if (name.empty()) continue;
            const GroupPtr group = FindChild(parent, name);
            if (!group) return std::nullopt;
            parent = group->id;
        }
        return parent;
    }

    Environment& environment_;
    const BookPtr book_;
    std::atomic<Int> depth_ = 0;
};

}

Held<kvx::IKVXAddressBook> WrapBook(Environment& environment, const BookPtr& book) {
    if (!book) return nullptr;
    // The 0 stands where groups and contacts give their entry id.
    return WrapperOf<TKVXAddressBook>(book.get(), 0, environment, book);
}

Held<kvx::IKVXAddrBookContact> WrapContact(Environment& environment, const Contact& contact) {
    if (!contact) return nullptr;
    return WrapperOf<TKVXAddrBookContact>(contact.book.get(), contact->id, environment, contact.book,
                                          *contact.item);
}

// A card has no book or stored id to be found by, so it gets an object of its own.
Held<kvx::IKVXAddrBookContact> WrapCard(Environment& environment, TAddressItem card) {
    return MakeObject<TKVXAddrBookContact>(environment, nullptr, card);
}

}
