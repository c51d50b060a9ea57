#pragma once

#include <cstdint>
#include <functional>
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
    std::string fields; // From TStringContainer::ToBytes.
};

class TextWindow;

struct IndexUpdate {
    int position;
    MessageRecord record;
};

// The index of a data file: a header with counters, blocks of fixed-size records reached through a chain of
// directories, and the messages' texts in between. Positions never change while the file exists.
//
// Blocks are read on demand. They stay in memory, unless a large index is only walked over. Any thread may
// read, one at a time may write, and a reader never waits for a sync.
class IndexFile {
public:
    static constexpr std::uint32_t kMagic = 0x204201FF;
    static constexpr std::uint32_t kHeaderSize = 820;
    static constexpr std::uint32_t kBlockRecords = 512;
    static constexpr std::uint32_t kDirectoryCapacity = 512;
    static constexpr std::size_t kRecordSize = 64;
    // The limit for one message's texts.
    static constexpr std::uint32_t kMaxFields = 64u << 20;

    // Writes an empty index into an empty file.
    static Result<std::shared_ptr<IndexFile>> Create(std::unique_ptr<ByteFile> file);
    // Fails with Damaged if the header, directories and blocks contradict each other.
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
    static Remains Salvage(const MemoryFile& file);
    static Result<std::string> ReadFields(const ByteFile& file, std::uint64_t offset);

    int Count() const;
    MessageNumber NextNumber() const;
    MessageCounters Counters() const;
    // Returns true if a writer was killed before it could update the counters.
    bool WasInterrupted() const;
    // Returns false if the counters cannot be right, whatever the records say.
    bool CountersArePlausible() const;
    // Compares the counters with the records, and passes each record to `isSound`. While a writer is at work,
    // the counters may differ.
    Result<bool> IsSound(const std::function<bool(const MessageRecord&)>& isSound) const;
    std::uint64_t Size() const;

    // Reading records fails with Damaged if their block holds noise.
    Result<MessageRecord> At(int position) const;
    // Returns up to `count` records, starting at `first`.
    Result<std::vector<MessageRecord>> Range(int first, int count) const;
    // Returns the message's position, or -1.
    Result<int> Find(MessageNumber number) const;
    // Returns the texts in the form of TStringContainer::ToBytes. Fails with Damaged if they do not match
    // their checksum or the record.
    Result<std::string> Fields(const MessageRecord& record) const;
    Result<std::size_t> ReadAt(std::uint64_t offset, char* data, std::size_t size) const;
    // Reads a slot after the last counted record, where an interrupted Append may have left one.
    Result<MessageRecord> Slot(int position) const;

    // Appends the texts and records, then writes the header. With `lasting`, it syncs before the header.
    Status Append(std::span<IndexEntry> entries, bool lasting = false);
    // Writes records in place, in the order of their positions.
    Status Update(std::span<const IndexUpdate> updates);
    // Appends the texts and sets each entry's fieldsOffset, for records that Update then writes.
    Status AddFields(std::span<IndexEntry> entries);
    Status SetNextNumber(MessageNumber number);
    // Recomputes the counters from the records.
    Status Recount();
    Status Sync() { return file_->Sync(); }
    ~IndexFile();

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
    // The blocks of a larger index, 36 KB each, are not kept for reading alone.
    static constexpr std::size_t kMaxKeptBlocks = 128;

    explicit IndexFile(std::unique_ptr<ByteFile> file);
    Status ReadHeader(const ByteFile& file);
    Status ReadDirectories(const ByteFile& file);
    Status WriteHeader(const Header& header);
    Status WriteAt(std::uint64_t offset, std::string_view bytes);
    Status AddBlock();
    Result<Block*> Load(std::size_t block) const; // with mutex_ held
    // Reads a block from the file. `header` tells how many of its records count.
    Result<Block> ReadBlock(std::size_t number, std::uint64_t offset, const Header& header) const;
    // Stops, with incomplete counters, when `visit` returns false.
    Result<Header> Recounted(const std::function<bool(const MessageRecord&)>& visit = {}) const;
    static void Count(Header& header, const MessageRecord& record, int sign);

    std::unique_ptr<ByteFile> file_;
    // Keeps a reader from seeing half of a write. Taken after mutex_.
    mutable std::shared_mutex fileMutex_;

    // For those who read the texts of many messages one by one. Taken before the other mutexes.
    mutable std::mutex windowMutex_; // Guards window_.
    const std::unique_ptr<TextWindow> window_;

    mutable std::mutex mutex_; // guards everything below
    Header header_;
    std::uint32_t headerSize_ = kHeaderSize;
    std::vector<Directory> directories_;
    std::vector<std::uint64_t> blockOffsets_;
    mutable std::vector<std::unique_ptr<Block>> blocks_;
};

}
