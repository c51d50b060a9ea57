/*
 * Keeps an address book in one file made of a header, an index of fixed-size records and a data
 * area, with offsets counted from the start of that area. ReadChanges loads header and index and
 * reuses entries that are still current. Append puts new records behind the committed end, and
 * Commit then makes the index point to them. header_ and index_ outlive Close, because the next
 * ReadChanges compares the file with them. A full index or a complete image goes through Replace,
 * which builds a second file and renames it.
 */
#include "addrbook/BookFile.h"

#include <algorithm>

#include "addrbook/Recovery.h"
#include "addrbook/TextNames.h"
#include "core/Log.h"
#include "core/Texts.h"

namespace mailer::addrbook {

namespace fs = std::filesystem;

namespace {

constexpr std::chrono::seconds kLockWait{6};
constexpr std::uint64_t kSector = 512;
constexpr std::uint64_t kCipherCell = 16;
constexpr std::size_t kFirstRead = 512; // enough for most contacts

// Rounds up to a whole number of steps. If the step were 64, 65 entries would get 128 slots, but
// 64 entries exactly 64, which leaves no spare slot.
std::int32_t CapacityFor(std::size_t count) {
    constexpr std::size_t kStep = BookHeader::kIndexStep;
    return static_cast<std::int32_t>((count + kStep - 1) / kStep * kStep);
}

// The resize fills the unused index slots with zero bytes, so that the data area starts exactly at
// DataBase(). The index must not exceed header.capacity, or its last records would be cut off
// here.
std::string HeaderAndIndex(const BookHeader& header, const std::vector<IndexRecord>& index) {
    std::string bytes = header.ToBytes();
    for (const IndexRecord& record : index) bytes += record.ToBytes();
    bytes.resize(header.DataBase());
    return bytes;
}

// The limit applies to the end of the record, so every offset fits a signed 32-bit number, the
// type of a blob id. It is checked before the write, so a full book leaves the output as it was.
Result<std::int32_t> AppendTo(FileOutput& output, const BookHeader& header, std::string_view record) {
    const std::uint64_t offset = output.Position() - header.DataBase();
    if (offset + record.size() > INT32_MAX)
        return Error(ErrorKind::NoSpace, GetLng(NamedText::AddrbookBookFull));
    if (auto written = output.Write(record); !written) return written.error();
    return static_cast<std::int32_t>(offset);
}

// The capacity must be settled first, because it decides where the data area starts. Header and
// index are written last, when all offsets and the final lastChange are known.
Status WriteImageTo(ByteFile& file, const BookFile::Image& image) {
    const BookContents& contents = image.contents;
    BookHeader header{.nextId = image.nextId, .lastChange = image.lastChange};
    header.count = static_cast<std::int32_t>(1 + contents.Groups().size() + contents.Contacts().size());
    header.capacity = CapacityFor(header.count);
    FileOutput output(file, header.DataBase());
    std::vector<IndexRecord> index;
    const auto add = [&](EntryKind kind, const TBookEntry& entry, const std::string& data) -> Status {
        const auto offset = AppendTo(output, header, MakeEntryRecord(kind, entry, data));
        if (!offset) return offset.error();
        index.push_back({entry.id, entry.changeNumber, static_cast<std::uint32_t>(*offset), kind});
        return {};
    };

    // As the first record, the control entry takes offset 0 of the data area. No blob can
    // therefore get the id 0, which means "no blob".
    Status done = add(EntryKind::Control, {0, header.lastChange}, Serialize(contents.properties));
    for (const GroupPtr& group : contents.Groups())
        if (done) done = add(EntryKind::Group, *group, Serialize(*group));
    for (const ContactPtr& stored : contents.Contacts()) {
        if (!done) return done;
        // Works on a copy, because the blob ids below become offsets in the new file, while the
        // stored contact still refers to the old one.
        TAddressItem contact = *stored;
        // New blob ids are a change that other instances must see.
        if ((contact.HasPhoto() || contact.HasCertificate()) && header.lastChange < INT32_MAX)
            contact.changeNumber = ++header.lastChange;
        for (Blob* blob : {&contact.photo, &contact.certificate}) {
            if (blob->id <= 0) continue;
            const auto bytes = image.readBlob(blob->id);
            if (!bytes) return bytes.error();
            // A blob without bytes gets the id 0, which removes the reference from the contact
            // that is serialized afterwards.
            const auto id = bytes->empty() ? 0 : AppendTo(output, header, MakeBlobRecord(*bytes));
            if (!id) return id.error();
            blob->id = *id;
        }
        done = add(EntryKind::Contact, contact, Serialize(contact));
    }
    if (done) done = output.Finish();
    return done ? file.WriteAt(0, HeaderAndIndex(header, index)) : done;
}

}

BookFile::BookFile(StoredFiles& files, fs::path path) : files_(files), path_(std::move(path)) {
    if (path_.empty()) file_ = std::make_unique<MemoryFile>();
}

Error BookFile::DamageError() const {
    return Error(ErrorKind::Damaged, FormatText(NamedText::AddrbookBookDamaged, path_.string()));
}

// A book in memory is not shared through a path, and a missing file offers nothing to read, so
// neither case takes the lock. A writer fails on any lock error, a reader only if the lock is
// still held by someone else.
Status BookFile::Lock(bool forWriting) {
    std::error_code error;
    if (path_.empty() || (!forWriting && !fs::exists(path_, error))) return {};
    auto lock = platform::FileLock::Take(path_.string() + ".lock", kLockWait);
    if (lock) lock_ = std::move(*lock);
    // A book in a read-only folder can be read without the lock.
    if (!lock && (forWriting || lock.error().kind == ErrorKind::Busy)) return lock.error();
    return {};
}

Result<bool> BookFile::Open(bool forWriting) {
    if (!path_.empty()) {
        std::error_code error;
        // Errors other than a missing file do not end here: file_size then returns a huge number,
        // and the code goes on to files_.Open.
        if (fs::file_size(path_, error) == 0 || error == std::errc::no_such_file_or_directory) return false;
        auto file = files_.Open(path_, forWriting ? platform::OpenMode::Write : platform::OpenMode::Read);
        if (!file) return file.error().kind == ErrorKind::Damaged ? DamageError() : file.error();
        file_ = std::move(*file);
    }
    const auto size = file_->Size();
    if (!size) return size.error();
    size_ = *size;
    return size_ > 0;
}

// appended_ is still set only if no commit took its records over, so cutting back to size_ removes
// just those. The cut needs the open file and must happen before the lock is released. A book in
// memory keeps its file_, which is its only storage.
void BookFile::Close() {
    if (appended_) {
        appended_.reset();
        // This gives the space back on a full disk. If it fails, the bytes are merely unused.
        if (auto cut = file_->Resize(size_); !cut) LogError("ABCGrid", cut.error().text);
    }
    if (!path_.empty()) file_.reset();
    lock_.reset();
}

// An empty index_ makes ReadChanges skip its "unchanged" shortcut and leaves it no old index
// records to match against `known`.
void BookFile::Forget() { index_.clear(); }

// One read of up to kFirstRead bytes usually fetches header and data together. A record with 2000
// bytes of data needs a second read for the data.
Result<BookFile::Record> BookFile::ReadRecord(std::uint64_t offset) const {
    const auto damaged = [&] {
        return Error(ErrorKind::Damaged, FormatText(NamedText::AddrbookRecordDamaged, path_.string()));
    };
    // While records are being appended, the limit is the end of the output, so that a blob can be
    // read back before it is committed.
    const std::uint64_t start = header_.DataBase() + offset, end = appended_ ? appended_->Position() : size_;
    if (start + RecordHeader::kSize > end) return damaged();
    auto bytes = file_->ReadExactly(start, std::min<std::uint64_t>(kFirstRead, end - start));
    if (!bytes) return bytes.error();
    const auto header = RecordHeader::FromBytes(*bytes);
    // The length comes from the file, so it is checked against the end before anything is read by
    // it.
    if (!header || start + RecordHeader::kSize + header->length > end) return damaged();
    if (RecordHeader::kSize + header->length <= bytes->size())
        bytes->erase(0, RecordHeader::kSize).resize(header->length);
    else
        bytes = file_->ReadExactly(start + RecordHeader::kSize, header->length);
    if (!bytes) return bytes.error();
    if (!header->Matches(*bytes)) return damaged();
    return Record{*header, std::move(*bytes)};
}

Result<BookFile::Record> BookFile::ReadEntry(const IndexRecord& entry, std::int32_t position) const {
    auto record = ReadRecord(entry.offset);
    // An intact record can still be the wrong one. A different id or a blob counts as damage,
    // which lets the search below find the right record.
    if (record && (record->header.id != entry.id || record->header.changeNumber == RecordHeader::kBlob))
        record = DamageError();
    if (record || record.error().kind != ErrorKind::Damaged) return record;

    // A power cut can leave an offset half switched if it spans two sectors. The record itself was synced.
    const std::uint64_t offsetField = header_.IndexOffset(position) + 8;
    // The offset field has four bytes. At position 508 it ends at 511, within one sector, so the
    // damage has another cause and is returned. At 510 it would reach 513 in the next sector, and
    // the whole file is scanned.
    if (offsetField / kSector == (offsetField + 3) / kSector) return record;
    const auto bytes = ReadWhole();
    if (!bytes) return bytes.error();
    for (const FoundRecord& found : ScanRecords(*bytes))
        if (found.kind == entry.kind && found.header.id == entry.id)
            record = Record{found.header, std::string(found.data)};
    return record;
}

Result<std::optional<BookContents>> BookFile::ReadChanges(const BookContents& known,
                                                          std::chrono::sys_seconds now) {
    const auto headerBytes = file_->ReadExactly(0, std::min<std::uint64_t>(BookHeader::kSize, size_));
    if (!headerBytes) return headerBytes.error();
    const auto header = BookHeader::FromBytes(*headerBytes);
    if (!header || header->DataBase() > size_) return DamageError();
    // Commit stores the new lastChange in the header, so an equal header means that the cached
    // index still holds.
    if (!index_.empty() && *header == header_) return std::optional<BookContents>();

    const auto indexBytes = file_->ReadExactly(header->IndexOffset(0), header->count * IndexRecord::kSize);
    if (!indexBytes) return indexBytes.error();
    // index_ stays empty until everything has been read. If an error returns early, the next call
    // therefore reads the whole book instead of trusting a half-loaded state.
    const std::vector<IndexRecord> old = std::exchange(index_, {});
    // This must precede the loop, because ReadEntry and ReadRecord compute positions from header_.
    header_ = *header;
    controlPosition_ = -1;

    BookContents contents;
    // If the control record turns out to be damaged, the properties known so far remain in force.
    contents.properties = known.properties;
    std::vector<IndexRecord> index;
    std::vector<ContactPtr> contacts;
    std::vector<GroupPtr> groups;
    std::size_t damaged = 0;
    for (std::int32_t i = 0; i < header->count; ++i) {
        // Deleted records are kept in `index` too, since an entry's position in it must equal its
        // slot in the file.
        const IndexRecord& entry = index.emplace_back(
            IndexRecord::FromBytes(std::string_view(*indexBytes).substr(i * IndexRecord::kSize)));
        if (entry.IsDeleted()) continue;
        if (entry.kind == EntryKind::Control) {
            controlPosition_ = i;
        } else if (i < std::ssize(old) && old[i] == entry) {
            // An equal index record means the same version of the entry, so the object is shared
            // instead of read. If `known` lacks it, for example because it was damaged last time,
            // it is read again.
            const ContactPtr contact = known.FindItem(entry.id);
            const GroupPtr group = known.FindGroup(entry.id);
            if (contact) contacts.push_back(contact);
            if (group) groups.push_back(group);
            if (contact || group) continue;
        }
        const auto record = ReadEntry(entry, i);
        // Damage costs only the entry concerned, while any other error ends the whole read.
        if (!record && record.error().kind != ErrorKind::Damaged) return record.error();
        if (!record)
            ++damaged;
        else if (entry.kind == EntryKind::Control)
            contents.properties = DeserializeControl(record->data);
        else if (entry.kind == EntryKind::Group)
            groups.push_back(std::make_shared<TAddressGroup>(
                Stamped(DeserializeGroup(record->data), record->header, i, now)));
        else
            contacts.push_back(std::make_shared<StoredContact>(
                Stamped(DeserializeContact(record->data), record->header, i, now)));
    }
    // The user is told only when the number rises: going from 0 to 2 gives a message, staying at 2
    // or falling to 1 does not.
    if (damaged > std::exchange(reportedDamage_, damaged))
        TellUser(FormatText(NamedText::AddrbookEntriesSkipped, damaged, path_.string()));
    contents.Assign(std::move(contacts), std::move(groups));
    index_ = std::move(index);
    return std::optional(std::move(contents));
}

Result<std::string> BookFile::ReadBlob(std::int32_t id) {
    if (id <= 0) return std::string();
    if (!file_) return Error(ErrorKind::NotFound, FormatText(NamedText::AddrbookBookMissing, path_.string()));
    // Appended bytes may still be in the output's buffer, and ReadRecord reads from the file
    // itself.
    if (appended_)
        if (auto flushed = appended_->Finish(); !flushed) return flushed.error();
    auto record = ReadRecord(static_cast<std::uint64_t>(id));
    if (!record) return record.error();
    if (record->header.changeNumber != RecordHeader::kBlob)
        return Error(ErrorKind::Damaged, FormatText(NamedText::AddrbookRecordDamaged, path_.string()));
    return std::move(record->data);
}

// Each record in use is charged 1024 bytes on top of its size. With 100 records, `used` exceeds
// 102,400 bytes, so the file must be larger than 204,800 bytes before the result can be true.
// Deleted index records are counted as well. One unreadable header is enough for false.
bool BookFile::IsMostlyOutdated(const BookContents& contents) const {
    constexpr std::uint64_t kMaxPadding = 1024;
    std::vector<std::uint64_t> offsets;
    for (const IndexRecord& record : index_) offsets.push_back(record.offset);
    for (const ContactPtr& contact : contents.Contacts())
        for (std::int32_t id : {contact->photo.id, contact->certificate.id})
            if (id > 0) offsets.push_back(id);
    std::uint64_t used = header_.DataBase();
    for (std::uint64_t offset : offsets) {
        const auto header = RecordHeader::FromBytes(
            file_->ReadExactly(header_.DataBase() + offset, RecordHeader::kSize).ValueOr({}));
        if (!header) return false;
        used += RecordHeader::kSize + header->length + kMaxPadding;
    }
    return reportedDamage_ == 0 && used < size_ / 2;
}

Result<std::int32_t> BookFile::Append(std::string_view record) {
    if (!appended_) {
        // A torn write to an enciphered file can cost the cell before it, so one cell stays free.
        const bool needsGap = files_.Enciphered() && !path_.empty();
        // With a size of 100, the last byte lies in the cell from 96 to 111. The cell from 112 to
        // 127 stays free, and the first record starts at (6 + 2) * 16 = 128.
        appended_.emplace(*file_, needsGap ? (size_ / kCipherCell + 2) * kCipherCell : size_);
    }
    return AppendTo(*appended_, header_, record);
}

// `index` must contain the records of index_ in their old positions, with new ones behind them.
// The appended records are flushed first, because the index must never refer to bytes that are not
// yet written.
Status BookFile::Commit(std::vector<IndexRecord> index, EntryId nextId, std::int32_t lastChange) {
    if (appended_)
        if (auto flushed = appended_->Finish(); !flushed) return flushed;
    const std::uint64_t size = appended_ ? appended_->Position() : size_;
    BookHeader header = header_;
    header.nextId = nextId;
    header.lastChange = lastChange;
    const auto writeHeader = [&] {
        return file_->WriteAt(0, header.ToBytes().substr(0, BookHeader::kUsedSize));
    };

    // With room left, growing from 10 to 12 records fills slots 10 and 11 while the stored count
    // is still 10. After the sync, the count becomes 12 and the changed ones among the first ten
    // are rewritten.
    if (std::ssize(index) > header.capacity) {
        if (auto grown = Grow(header, index); !grown) return grown;
    } else {
        // First everything that readers ignore so far. The new change number makes other instances read the
        // index again, even if this process is killed halfway through the second step.
        std::string added;
        for (std::size_t i = index_.size(); i < index.size(); ++i) added += index[i].ToBytes();
        Status done = file_->WriteAt(header.IndexOffset(header.count), added);
        if (done) done = writeHeader();
        if (done) done = file_->Sync();
        if (!done) return done;

        // From here on the index in the file may refer to the appended bytes. Close must not cut
        // them off, even if one of the next writes fails.
        appended_.reset();
        header.count = static_cast<std::int32_t>(index.size());
        done = writeHeader();
        for (std::int32_t i = 0; done && i < std::ssize(index_); ++i)
            if (index[i] != index_[i]) done = file_->WriteAt(header.IndexOffset(i), index[i].ToBytes());
        if (done) done = file_->Sync();
        if (!done) return done;
    }
    // Grow can move the data area. If it started at 1000 and now starts at 1600, a size of 5000
    // becomes 5600. header_ still has to be the old header here.
    size_ = size - header_.DataBase() + header.DataBase();
    header_ = header;
    index_ = std::move(index);
    for (std::int32_t i = 0; i < header.count; ++i)
        if (index_[i].kind == EntryKind::Control && !index_[i].IsDeleted()) controlPosition_ = i;
    return {};
}

// The data area is copied as it is, so offsets and blob ids stay valid.
Status BookFile::Grow(BookHeader& header, const std::vector<IndexRecord>& index) {
    header.size = BookHeader::kSize;
    header.count = static_cast<std::int32_t>(index.size());
    header.capacity = CapacityFor(index.size());
    const auto write = [&](ByteFile& fresh) -> Status {
        FileOutput output(fresh);
        if (auto written = output.Write(HeaderAndIndex(header, index)); !written) return written;
        // This shared_ptr owns nothing, so file_ is not deleted with it. file_ stays valid during
        // the copy, because Replace exchanges it only after `write` has returned. Commit has
        // already flushed the appended records, so they are copied too.
        FileInput data(std::shared_ptr<const ByteFile>(std::shared_ptr<void>(), file_.get()),
                       header_.DataBase());
        if (auto copied = CopyStream(data, output); !copied) return copied.error();
        return output.Finish();
    };
    return Replace(write, {});
}

// The cached index is dropped at once, since offsets and blob ids differ in the new file. header_
// stays, so ReadBlob can still serve image.readBlob from the old file. size_ is not updated here.
Status BookFile::WriteImage(const Image& image) {
    Forget();
    return Replace([&](ByteFile& fresh) { return WriteImageTo(fresh, image); }, image.beforeRename);
}

Status BookFile::Replace(const std::function<Status(ByteFile&)>& write,
                         const std::function<Status()>& beforeRename) {
    const fs::path freshPath = path_.string() + ".new";
    std::error_code ignored;
    std::unique_ptr<ByteFile> fresh = std::make_unique<MemoryFile>();
    if (!path_.empty()) {
        // A process that was killed may have left this file behind, and CreateNew is meant for a
        // name that is free.
        fs::remove(freshPath, ignored);
        auto opened = files_.Open(freshPath, platform::OpenMode::CreateNew);
        if (!opened) {
            fs::remove(freshPath, ignored); // A full disk may refuse the cipher's header.
            return opened.error();
        }
        fresh = std::move(*opened);
    }
    Status done = write(*fresh);
    // The bytes must be on the disk before the rename. Otherwise a power cut could leave the
    // book's name on an incomplete file.
    if (done) done = fresh->Sync();
    if (!path_.empty()) {
        if (done && beforeRename) done = beforeRename();
        if (done) done = platform::RenameReplacing(freshPath, path_);
        if (!done) fs::remove(freshPath, ignored);
    }
    if (!done) return done;
    // appended_ writes to the old file, so it has to go before that file does. If it stayed set,
    // Close would also cut the new file to the old size. After a failure neither is touched, and
    // the old book remains in use.
    appended_.reset();
    file_ = std::move(fresh);
    return {};
}

}
