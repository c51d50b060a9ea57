#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/Result.h"
#include "core/base/Streams.h"
#include "store/msgbase/MessageRecord.h"

namespace mailer {

struct IndexEntry {
    MessageRecord record;
    std::string fields; // stored form of its texts
};

struct IndexUpdate {
    int position;
    MessageRecord record;
};

// The index beside a data file: a header with counters, blocks of fixed records found through a chain of
// directories, and between them the texts of the messages. Positions never change while the file exists.
//
// Blocks are read when they are needed and stay in memory. Any thread may read; one at a time writes, and a
// reader never waits for a sync.
class IndexFile {
public:
    static constexpr std::uint32_t kMagic = 0x204201FF;
    static constexpr std::uint32_t kHeaderSize = 820;
    static constexpr std::uint32_t kBlockRecords = 512;
    static constexpr std::uint32_t kDirectoryCapacity = 512;
    static constexpr std::size_t kRecordSize = 64;
    // No honest message has more text in its index.
    static constexpr std::uint32_t kMaxFields = 64u << 20;

    // Writes an empty index into an empty file.
    static Result<std::shared_ptr<IndexFile>> Create(std::unique_ptr<ByteFile> file);
    // An error of kind Damaged when header, directories or blocks contradict each other.
    static Result<std::shared_ptr<IndexFile>> Open(std::unique_ptr<ByteFile> file);

    // What can still be read of a damaged index.
    struct Remains {
        struct Entry {
            MessageRecord record; // It is plausible, but may still hold noise.
            bool counted;         // False if the header says that it was never completely written.
        };
        std::vector<Entry> records;
        std::map<MessageNumber, std::uint64_t>
            sealedFields;         // The offset of the latest texts of each message.
        std::optional<int> total; // Not set if the header is lost.
        MessageNumber nextNumber = 1;
    };
    static Remains Salvage(const std::string& bytes);
    static Result<std::string> ReadFields(const ByteFile& file, std::uint64_t offset);

    int Count() const;
    MessageNumber NextNumber() const;
    MessageCounters Counters() const;
    // Returns true if a writer was killed before it could update the counters.
    bool WasInterrupted() const;
    // Returns false if the counters cannot be right, whatever the records say.
    bool CountersArePlausible() const;
    // Compares the counters with the records. While a writer is at work, they may differ.
    Result<bool> CountersAreRight() const;
    std::uint64_t Size() const;

    // Reading records fails with Damaged if their block holds noise.
    Result<MessageRecord> At(int position) const;
    // The records from `first` on, as many as there are up to `count`.
    Result<std::vector<MessageRecord>> Range(int first, int count) const;
    // Its position; -1 when there is none.
    Result<int> Find(MessageNumber number) const;
    // Returns the texts in the form of TStringContainer::ToBytes. Fails with Damaged if they do not match
    // their checksum or the record.
    Result<std::string> Fields(const MessageRecord& record) const;
    Result<std::size_t> ReadAt(std::uint64_t offset, char* data, std::size_t size) const;
    // What stands behind the last record: what was written before its header could say so.
    Result<MessageRecord> Slot(int position) const;

    // Writes at the end: texts, records, then the header. The first two are synced before the third when
    // `lasting` is asked for.
    Status Append(std::span<IndexEntry> entries, bool lasting = false);
    // Writes records in place, in the order of their positions.
    Status Update(std::span<const IndexUpdate> updates);
    // Appends the texts and sets each entry's fieldsOffset, for records that Update then writes.
    Status AddFields(std::span<IndexEntry> entries);
    Status SetNextNumber(MessageNumber number);
    // Counts anew from the records.
    Status Recount();
    Status Sync() { return file_->Sync(); }

private:
    struct Header {
        MessageNumber nextNumber = 1;
        std::uint64_t deletedBytes = 0;
        std::uint32_t blockRecords = kBlockRecords;
        std::uint32_t bitCounters[64] = {};
        std::int32_t total = 0;
        std::uint64_t lastDirectory = kHeaderSize;
        std::int32_t deleted = 0, unread = 0, parked = 0, flagged = 0;
        bool operator==(const Header&) const = default;
    };
    struct Directory {
        std::uint64_t offset;
        std::uint32_t capacity, used;
    };
    using Block = std::vector<MessageRecord>;

    explicit IndexFile(std::unique_ptr<ByteFile> file) : file_(std::move(file)) {}
    Status ReadHeader(const ByteFile& file);
    Status ReadDirectories(const ByteFile& file);
    Status WriteHeader(const Header& header);
    Status WriteAt(std::uint64_t offset, std::string_view bytes);
    Status AddBlock();
    Result<Block*> Load(std::size_t block) const; // with mutex_ held
    Result<Header> Recounted() const;
    static void Count(Header& header, const MessageRecord& record, int sign);

    std::unique_ptr<ByteFile> file_;
    // Keeps a reader from seeing half of a write. Taken after mutex_.
    mutable std::shared_mutex fileMutex_;

    mutable std::mutex mutex_; // guards everything below
    Header header_;
    std::uint32_t headerSize_ = kHeaderSize;
    std::vector<Directory> directories_;
    std::vector<std::uint64_t> blockOffsets_;
    mutable std::vector<std::unique_ptr<Block>> blocks_;
};

}
