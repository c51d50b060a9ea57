#include "addrbook/AddressBook.h"

#include <algorithm>

#include "addrbook/BookFile.h"
#include "addrbook/Recovery.h"
#include "addrbook/TextNames.h"
#include "core/Ascii.h"
#include "core/Log.h"
#include "core/Texts.h"
#include "message/text/Url.h"

namespace mailer::addrbook {

namespace fs = std::filesystem;

namespace {

// The file is checked for outdated records each time it has grown by this much.
constexpr std::uint64_t kCompactionCheck = 8 << 20;

class Closer {
public:
    explicit Closer(BookFile& file) : file_(file) {}
    ~Closer() { file_.Close(); }

private:
    BookFile& file_;
};

Result<std::string> NoBlob(std::int32_t) { return std::string(); }

std::int32_t After(std::int32_t changeNumber) { return changeNumber + (changeNumber < INT32_MAX); }

// Runs an edit whose one step has a result.
template <class T>
Result<T> EditFor(TAddressBook& book, const std::function<Result<T>(BookEdit&)>& step) {
    std::optional<T> value;
    const Status done = book.Edit([&](BookEdit& edit) -> Status {
        auto result = step(edit);
        if (!result) return result.error();
        value = std::move(*result);
        return {};
    });
    return done ? Result<T>(std::move(*value)) : done.error();
}

template <class Pointer>
Result<Pointer> Existing(Pointer entry) {
    if (!entry) return Error(ErrorKind::NotFound, GetLng(NamedText::AddrbookEntryGone));
    return entry;
}

std::string LinkTo(const TAddressBook& book, EntryId id, std::string name, std::string address,
                   std::string group) {
    TURLAddrBook url;
    url.address = std::move(address);
    url.name = std::move(name);
    url.book = book.Id();
    url.id = std::to_string(id);
    url.group = std::move(group);
    return url.GetURL();
}

}

TAddressBook::TAddressBook(StoredFiles& files, fs::path file, const platform::Clock& clock,
                           TBookControl properties)
    : clock_(clock), file_(std::make_unique<BookFile>(files, file)), path_(std::move(file)) {
    BookContents contents;
    contents.properties = std::move(properties);
    Publish(std::move(contents));
}

TAddressBook::~TAddressBook() = default;

std::shared_ptr<const BookContents> TAddressBook::Contents() const {
    const std::lock_guard lock(mutex_);
    return contents_;
}

fs::path TAddressBook::FileName() const {
    const std::lock_guard lock(mutex_);
    return path_;
}

std::string TAddressBook::Id() const {
    const std::string id = Contents()->properties.id;
    return id.empty() ? FileName().stem().string() : id;
}

void TAddressBook::SetListeners(Listeners listeners) {
    const std::lock_guard lock(mutex_);
    listeners_ = std::move(listeners);
}

void TAddressBook::Publish(BookContents contents) {
    auto fresh = std::make_shared<const BookContents>(std::move(contents));
    const std::lock_guard lock(mutex_);
    contents_.swap(fresh);
}

Status TAddressBook::Guarded(const std::function<Status()>& work) {
    std::unique_lock fileLock(fileMutex_);
    const auto before = Contents();
    const bool wasDamaged = isDamaged_;
    const Status done = work();
    const bool changed = Contents() != before, damaged = isDamaged_ && !wasDamaged;
    fileLock.unlock();

    std::unique_lock lock(mutex_);
    const Listeners listeners = listeners_;
    lock.unlock();
    if (changed && listeners.changed) listeners.changed();
    if (damaged && listeners.damaged) listeners.damaged();
    return done;
}

Status TAddressBook::WithFile(bool forWriting, const std::function<Status()>& work) {
    return Guarded([&]() -> Status {
        const Closer closer(*file_);
        Status done = file_->Lock(forWriting);
        if (done) done = Merge(forWriting);
        {
            const std::lock_guard lock(mutex_);
            readStatus_ = done;
        }
        return done ? work() : done;
    });
}

Status TAddressBook::Merge(bool forWriting) {
    auto exists = file_->Open(forWriting);
    if (exists && !*exists && isExpected_ && !isRead_)
        return Error(ErrorKind::NotFound, FormatText(NamedText::AddrbookBookMissing, FileName().string()));
    if (exists && !*exists) {
        if (!forWriting) return {};
        const Status written = file_->WriteImage({*Contents(), file_->NextId(), file_->LastChange(), NoBlob});
        exists = written ? file_->Open(true) : written.error();
    }
    auto changes = exists ? file_->ReadChanges(*Contents(), clock_.NowSeconds()) : exists.error();
    isDamaged_ = !changes && changes.error().kind == ErrorKind::Damaged;
    if (!changes) return changes.error();
    if (*changes) Publish(std::move(**changes));
    isRead_ = true;
    return {};
}

Status TAddressBook::Refresh() {
    return WithFile(false, [] { return Status(); });
}

Status TAddressBook::CheckRead() const {
    const std::lock_guard lock(mutex_);
    return isRead_ ? Status() : readStatus_;
}

Status TAddressBook::Edit(const std::function<Status(BookEdit&)>& change) {
    std::shared_ptr<const BookContents> before;
    const Status edited = WithFile(true, [&] {
        before = Contents();
        BookEdit edit(*file_, *before, clock_.NowSeconds());
        const std::uint64_t oldSize = file_->Size();
        Status done = change(edit);
        if (done) done = Commit(edit);
        // Every change appends, so a large group that changes often would fill the file.
        if (done && file_->Size() / kCompactionCheck > oldSize / kCompactionCheck &&
            file_->IsMostlyOutdated(*Contents()))
            if (auto compacted = Rewrite(*Contents()); !compacted)
                LogError("ABCGrid", compacted.error().text);
        return done;
    });
    if (edited) ReportRenames(*before, *Contents());
    return edited;
}

void TAddressBook::ReportRenames(const BookContents& before, const BookContents& after) {
    std::unique_lock lock(mutex_);
    const auto tell = listeners_.renamed;
    lock.unlock();
    if (!tell || &before == &after) return;
    const auto compare = [&](bool isGroup, const std::string& old, const std::string& now) {
        if (!old.empty() && !now.empty() && MatchKey(old) != MatchKey(now)) tell({isGroup, old, now});
    };
    compare(false, before.properties.name, after.properties.name);
    for (const GroupPtr& old : before.Groups())
        if (const GroupPtr now = after.FindGroup(old->id); now && now != old) {
            compare(true, old->Handle(), now->Handle());
            compare(true, old->DisplayName(), now->DisplayName());
        }
}

Status TAddressBook::Commit(BookEdit& edit) {
    if (edit.changed_.empty() && !edit.propertiesChanged_) return {};
    std::int32_t change = file_->LastChange();
    if (std::int64_t{change} + std::ssize(edit.changed_) >= INT32_MAX)
        return Error(ErrorKind::NoSpace, GetLng(NamedText::AddrbookBookFull));
    std::vector<IndexRecord> index = file_->Index();
    const auto append = [&](EntryKind kind, TBookEntry& entry, const std::string& data) -> Status {
        entry.changeNumber = ++change;
        const auto offset = file_->Append(MakeEntryRecord(kind, entry, data));
        if (!offset) return offset.error();
        if (entry.indexPosition < 0) {
            entry.indexPosition = static_cast<std::int32_t>(index.size());
            index.emplace_back();
        }
        index.at(entry.indexPosition) = {entry.id, change, static_cast<std::uint32_t>(*offset), kind};
        return {};
    };

    BookContents& contents = edit.contents_;
    for (IndexRecord& record : index) {
        if (record.kind == EntryKind::Control || !edit.changed_.contains(record.id)) continue;
        if (!contents.FindItem(record.id) && !contents.FindGroup(record.id))
            record.changeNumber = IndexRecord::kDeleted;
    }
    Status done;
    const auto write = [&](EntryKind kind, auto entry) {
        done = append(kind, entry, Serialize(entry));
        contents.Put(std::move(entry));
    };
    for (EntryId id : edit.changed_) {
        if (const ContactPtr contact = contents.FindItem(id))
            write(EntryKind::Contact, TAddressItem(*contact));
        else if (const GroupPtr group = contents.FindGroup(id))
            write(EntryKind::Group, *group);
        else
            ++change;
        if (!done) return done;
    }
    if (edit.propertiesChanged_) {
        TBookEntry control{.id = 0, .indexPosition = file_->ControlPosition(), .modified = edit.now_};
        done = append(EntryKind::Control, control, Serialize(contents.properties));
    }
    if (done) done = file_->Commit(std::move(index), edit.nextId_, change);
    if (done) Publish(std::move(contents));
    return done;
}

Result<ContactPtr> TAddressBook::AddItem(TAddressItem contact) {
    const auto id = EditFor<EntryId>(*this, [&](BookEdit& edit) { return edit.AddItem(std::move(contact)); });
    return id ? Existing(Contents()->FindItem(*id)) : id.error();
}

Result<BookEdit::Updated> TAddressBook::Update(const TAddressItem& before, const TAddressItem& after) {
    auto updated =
        EditFor<BookEdit::Updated>(*this, [&](BookEdit& edit) { return edit.Update(before, after); });
    if (updated && !updated->conflicts.empty())
        TellUser(FormatText(NamedText::AddrbookEditConflict, after.DisplayName()));
    return updated;
}

Result<GroupPtr> TAddressBook::CreateGroup(std::string_view displayName, std::string_view handle,
                                           EntryId parent) {
    const auto id = EditFor<EntryId>(
        *this, [&](BookEdit& edit) { return edit.CreateGroup(displayName, handle, parent); });
    return id ? Existing(Contents()->FindGroup(*id)) : id.error();
}

Status TAddressBook::DeleteEntries(const std::vector<EntryId>& ids) {
    return Edit([&](BookEdit& edit) {
        edit.DeleteEntries(ids);
        return Status();
    });
}

Result<TAddressItem> TAddressBook::Load(EntryId id, std::initializer_list<Blob TAddressItem::*> blobs) {
    TAddressItem contact;
    const Status done = WithFile(false, [&]() -> Status {
        const auto stored = Existing(Contents()->FindItem(id));
        if (!stored) return stored.error();
        contact = **stored;
        for (const auto blob : blobs) {
            auto bytes = file_->ReadBlob((contact.*blob).id);
            if (!bytes) return bytes.error();
            contact.*blob = {0, std::move(*bytes)};
        }
        return {};
    });
    return done ? Result<TAddressItem>(std::move(contact)) : done.error();
}

Result<std::string> TAddressBook::GetPhoto(EntryId id) {
    auto contact = Load(id, {&TAddressItem::photo});
    return contact ? Result<std::string>(std::move(*contact->photo.pending)) : contact.error();
}

Result<std::string> TAddressBook::GetCertificate(EntryId id) {
    auto contact = Load(id, {&TAddressItem::certificate});
    return contact ? Result<std::string>(std::move(*contact->certificate.pending)) : contact.error();
}

Result<TAddressItem> TAddressBook::Detach(EntryId id) {
    return Load(id, {&TAddressItem::photo, &TAddressItem::certificate});
}

Status TAddressBook::Rewrite(const BookContents& contents) {
    const Status written = file_->WriteImage({contents, file_->NextId(), After(file_->LastChange()),
                                              [&](std::int32_t id) { return file_->ReadBlob(id); }});
    return written ? Merge(true) : written;
}

Status TAddressBook::SaveToFile(StoredFiles& files, const fs::path& path) {
    if (path == FileName()) return WithFile(true, [&] { return Rewrite(*Contents()); });
    if (auto made = platform::MakeFolders(path.parent_path()); !made)
        return Error(made.error().kind,
                     FormatText(NamedText::AddrbookCannotCreateFolder, path.parent_path().string()));
    return Guarded([&]() -> Status {
        auto target = std::make_unique<BookFile>(files, path);
        const Closer closeSource(*file_), closeTarget(*target);
        Status done = file_->Lock(false);
        if (done) done = Merge(false);
        if (done) done = target->Lock(true);
        if (!done) return done;
        if (std::error_code error; fs::exists(path, error) || error)
            return Error(ErrorKind::Exists, FormatText(NamedText::AddrbookBookExists, path.string()));
        done = target->WriteImage({*Contents(), file_->NextId(), file_->LastChange(),
                                   [&](std::int32_t id) { return file_->ReadBlob(id); }});
        if (!done) return done;
        file_.swap(target);
        done = Merge(false);
        const std::lock_guard lock(mutex_);
        path_ = path;
        return done;
    });
}

Result<fs::path> TAddressBook::Recover(bool undelete) {
    fs::path keptAs;
    const Status done = Guarded([&]() -> Status {
        const Closer closer(*file_);
        if (auto locked = file_->Lock(true); !locked) return locked;
        const auto exists = file_->Open(false);
        if (exists && !*exists) return Merge(true);
        if (!exists && exists.error().kind != ErrorKind::Damaged) return exists.error();
        const Result<std::string> bytes = exists ? file_->ReadWhole() : std::string();
        if (!bytes) return bytes.error();

        RecoveredBook book = RecoverBook(*bytes, undelete, Contents()->properties, clock_.NowSeconds());
        if (book.hasAmbiguousRecords) TellUser(GetLng(Text::RareCaseWhenRecordCan));
        if (book.contents.Contacts().empty() && book.contents.Groups().empty()) book.contents = *Contents();
        const Status written = file_->WriteImage({
            .contents = book.contents,
            .nextId = std::max(book.nextId, file_->NextId()),
            .lastChange = After(std::max(book.lastChange, file_->LastChange())),
            .readBlob = [&](std::int32_t id) { return std::string(book.blobs[id]); },
            .beforeRename = [&]() -> Status {
                auto aside = platform::SetAside(file_->Path());
                if (!aside) return aside.error();
                keptAs = *aside;
                return {};
            },
        });
        return written ? Merge(true) : written;
    });
    return done ? Result<fs::path>(keptAs) : done.error();
}

std::string Contact::GetField(int code) const {
    return code == Field::Groups ? book->Contents()->GroupsText(item->id) : item->GetField(code);
}

std::string Contact::GetEntryUrl() const {
    return LinkTo(*book, item->id, item->DisplayName(), item->GetDefaultAddress(), {});
}

std::vector<std::string> Group::Recipients() const {
    std::vector<std::string> recipients;
    for (const ContactPtr& member : book->Contents()->MembersOf(*group))
        if (!member->GetDefaultAddress().empty()) recipients.push_back(member->GetQuotedNameAndAddress());
    return recipients;
}

std::string Group::GetEntryUrl() const {
    return LinkTo(*book, group->id, group->DisplayName(), "list", group->Handle());
}

fs::path GetBookFileName(const StoredFiles& files, fs::path file) {
    if (files.Enciphered() && EqualNoCase(file.extension().string(), ".ABD")) file.replace_extension(".EBD");
    return file;
}

}
