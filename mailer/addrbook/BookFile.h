#pragma once

#include <chrono>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "addrbook/BookContents.h"
#include "addrbook/formats/BookRecords.h"
#include "core/StoredFiles.h"

namespace mailer::addrbook {

// The file behind a TAddressBook, used by one thread at a time.
//
// Records are never overwritten: a change appends the new record, syncs, and then switches the index record
// to it. Whatever would move existing bytes writes a new file and renames it. Instances exclude each other
// through a separate lock file, which a rename does not affect.
class BookFile {
public:
    // With an empty path the bytes are kept in memory.
    BookFile(StoredFiles& files, std::filesystem::path path);

    const std::filesystem::path& Path() const { return path_; }

    // Every use begins with Lock and Open and ends with Close, which also drops what was appended but not
    // committed. Open returns false if the file is missing or empty.
    Status Lock(bool forWriting);
    Result<bool> Open(bool forWriting);
    void Close();

    // Returns the contents of the file, or nothing if it is unchanged since the last call or commit. Entries
    // that are still current are taken from `known`.
    Result<std::optional<BookContents>> ReadChanges(const BookContents& known, std::chrono::sys_seconds now);
    // Makes the next ReadChanges read everything.
    void Forget();
    EntryId NextId() const { return header_.nextId; }
    std::int32_t LastChange() const { return header_.lastChange; }
    std::int32_t ControlPosition() const { return controlPosition_; }
    const std::vector<IndexRecord>& Index() const { return index_; }

    Result<std::string> ReadBlob(std::int32_t id);
    // Appends a whole record and returns its offset in the data area.
    Result<std::int32_t> Append(std::string_view record);
    // Makes the appended records part of the book. `index` may change records and add new ones at the end.
    Status Commit(std::vector<IndexRecord> index, EntryId nextId, std::int32_t lastChange);

    std::uint64_t Size() const { return size_; }
    // Returns true if outdated records take more than half of the file, and no damaged record would be lost
    // with them. It reads the header of every record in use.
    bool IsMostlyOutdated(const BookContents& contents) const;

    Result<std::string> ReadWhole() const { return file_->ReadWhole(); }

    struct Image {
        const BookContents& contents;
        EntryId nextId;
        std::int32_t lastChange;
        // Returns the bytes of a blob that a contact refers to. An empty string drops the reference.
        std::function<Result<std::string>(std::int32_t id)> readBlob;
        // Called when the new file is complete, just before it takes the place of the old one.
        std::function<Status()> beforeRename = {};
    };
    // Replaces the file with a complete new one. Open and ReadChanges must follow.
    Status WriteImage(const Image& image);

    // Returns the error that reports a damaged header or index to the user.
    Error DamageError() const;

private:
    struct Record {
        RecordHeader header;
        std::string data;
    };
    // Returns ErrorKind::Damaged unless an intact record starts at the offset.
    Result<Record> ReadRecord(std::uint64_t offset) const;
    Result<Record> ReadEntry(const IndexRecord& entry, std::int32_t position) const;
    Status Replace(const std::function<Status(ByteFile&)>& write,
                   const std::function<Status()>& beforeRename);
    Status Grow(BookHeader& header, const std::vector<IndexRecord>& index);

    StoredFiles& files_;
    const std::filesystem::path path_;
    std::optional<platform::FileLock> lock_;
    std::unique_ptr<ByteFile> file_;
    std::uint64_t size_ = 0;             // of the file, without what is not committed
    std::optional<FileOutput> appended_; // set from the first Append to the commit

    // The file as it was last read or written. The index is empty before the first read.
    BookHeader header_;
    std::vector<IndexRecord> index_;
    std::int32_t controlPosition_ = -1;
    std::size_t reportedDamage_ = 0; // the number of damaged records that the user has heard of
};

// Gives an entry the values of its record header.
template <class Entry>
Entry Stamped(Entry entry, const RecordHeader& header, std::int32_t position, std::chrono::sys_seconds now) {
    entry.id = header.id;
    entry.changeNumber = header.changeNumber;
    entry.indexPosition = position;
    entry.modified = header.time != 0 ? std::chrono::sys_seconds(std::chrono::seconds(header.time)) : now;
    return entry;
}

}
