// The index of older versions: a header, records of 32 bytes, then the texts of the messages. It is read
// once, when a base that has no other index is opened; nothing writes it any more.

#include <algorithm>
#include <vector>

#include "core/ByteReader.h"
#include "core/Log.h"
#include "core/StringContainer.h"
#include "store/msgbase/DataRecord.h"
#include "store/msgbase/MessageTexts.h"
#include "store/msgbase/SharedBase.h"

namespace mailer {

namespace {

// Converts an old index entry by entry. A fixed-size record gives the numbers and points to a
// block with times and texts, and Complete adds what the new index also needs, if necessary from
// the message itself. The entries go in batches into new files, which take the place of the
// present ones only after the last batch and the next number are written. A header or entry that
// cannot be used ends the conversion with false, while a failure to write is returned as an error.
// The header must be read first, since the places of records and texts are computed from it.
constexpr std::uint32_t kMagic = 0x19470101;
constexpr std::uint32_t kSmallestHeader = 40;
constexpr std::size_t kRecordSize = 32;
constexpr int kMaxTimes = 10;
constexpr std::size_t kBatch = 4096;

class OldIndex {
public:
    explicit OldIndex(std::unique_ptr<ByteFile> file) : file_(std::move(file)) {}

    Status ReadHeader() {
        const auto bytes = file_->ReadExactly(0, kSmallestHeader);
        if (!bytes) return bytes.error();
        ByteReader in(*bytes);
        const std::uint32_t magic = in.U32();
        headerSize_ = in.U32();
        in.U32();
        total_ = in.I32();
        in.Skip(12); // counters
        nextNumber_ = in.I32();
        const std::int32_t capacity = in.I32();
        if (magic != kMagic || headerSize_ < kSmallestHeader || total_ < 0 || capacity < total_)
            return Error(ErrorKind::Damaged, "The header of an old message index makes no sense");
        // The texts begin after the room for `capacity` records, whether used or not. With a
        // header of 40 bytes and room for 100 records they start at 40 + 32 * 100 = 3240, even if
        // total_ is only 7.
        texts_ = headerSize_ + kRecordSize * static_cast<std::uint64_t>(capacity);
        return {};
    }

    int Count() const { return total_; }
    MessageNumber NextNumber() const { return nextNumber_; }

    // The position counts from 0 and must be below Count(); it is not checked here. Record 3 after
    // a header of 40 bytes lies at 40 + 32 * 3 = 136. The values must be read in exactly this
    // order, because the reader only moves forward.
    Result<IndexEntry> Read(int position) const {
        const auto bytes =
            file_->ReadExactly(headerSize_ + kRecordSize * static_cast<std::uint64_t>(position), kRecordSize);
        if (!bytes) return bytes.error();
        ByteReader in(*bytes);
        IndexEntry entry;
        const std::uint32_t texts = in.U32();
        entry.record.dataOffset = in.U32();
        entry.record.number = in.I32();
        entry.record.flags = in.U32() & ~MessageFlag::UtcTimes;
        entry.record.charset = in.U32();
        entry.record.colour = in.I32();
        entry.record.priority = in.I32();
        entry.record.size = in.U32();
        if (auto read = ReadTexts(texts_ + texts, entry); !read) return read.error();
        return entry;
    }

private:
    Status ReadTexts(std::uint64_t at, IndexEntry& entry) const {
        const auto head = file_->ReadExactly(at, 4);
        if (!head) return head.error();
        const std::int32_t count = ByteReader(*head).I32();
        // The count determines the length of the next read, so it is limited first. Otherwise a
        // damaged count could ask for gigabytes.
        if (count < 0 || count > kMaxTimes) return Error(ErrorKind::Damaged, "An old index has lost texts");
        const auto times = file_->ReadExactly(at + 4, static_cast<std::size_t>(count) * 4);
        if (!times) return times.error();
        ByteReader in(*times);
        entry.record.received = in.U32();
        entry.record.date = in.U32();
        entry.record.changed = entry.record.received;
        // The fields follow the times directly: with 3 times they begin 4 + 3 * 4 = 16 bytes after
        // `at`.
        auto fields = IndexFile::ReadFields(*file_, at + 4 + times->size());
        if (!fields) return fields.error();
        entry.fields = std::move(*fields);
        return {};
    }

    std::unique_ptr<ByteFile> file_;
    std::uint32_t headerSize_ = 0;
    std::int32_t total_ = 0;
    MessageNumber nextNumber_ = 1;
    std::uint64_t texts_ = 0;
};

// What older versions looked up in the message each time.
Status Complete(const OpenFiles& files, IndexEntry& entry) {
    TStringContainer fields;
    std::string_view bytes = entry.fields;
    if (!fields.FromBytes(bytes)) return Error(ErrorKind::Damaged, "An old index has lost texts");
    const auto names = static_cast<std::uint32_t>(MessageField::AttachmentNames);
    const std::string_view serverId = fields.Get(static_cast<std::uint32_t>(MessageField::ServerId));
    entry.record.imapUid = UidOfText(serverId);
    // The message is parsed only if it has attachments, is completely stored and the old index has
    // no names for them. This spares a read of the data file for the other entries.
    if (entry.record.HasAttachments() && entry.record.Complete() && fields.Get(names).empty()) {
        const std::uint64_t position = files.PositionOf(entry.record);
        const auto stored = ReadDataRecord(*files.data, position);
        if (!stored) return stored.error();
        // If there is no data record at this place, the entry is kept without attachment names.
        // Only a failed read ends the conversion.
        if (*stored) {
            const auto filed = FileMessage(files.data, position + (*stored)->headerSize, (*stored)->bodySize);
            if (!filed) return filed.error();
            fields.Set(names, filed->fields.Get(names));
        }
    }
    entry.fields = fields.ToBytes();
    return {};
}

}

// Returns true if files.index is now the converted index, and false if there is no usable old one,
// so that the caller has to get an index in another way.
Result<bool> ConvertOldIndex(SharedBase& base, OpenFiles& files) {
    auto file = base.Files().Open(base.Paths().oldIndex, platform::OpenMode::Read);
    if (!file) return false;
    OldIndex old(std::move(*file));
    Status done = old.ReadHeader();
    if (!done) {
        LogError("MBase", "old index: " + done.error().text);
        return false; // it stays where it is, and the new one is made from the messages
    }
    const auto fresh = base.MakeNewFiles(false);
    if (!fresh) return fresh.error();
    std::vector<IndexEntry> batch;
    for (int i = 0; i < old.Count(); ++i) {
        auto entry = old.Read(i);
        done = entry ? Complete(files, *entry) : Status(entry.error());
        if (!done) {
            LogError("MBase", "old index: " + done.error().text);
            // One bad entry discards the whole conversion, so that no index with a gap in it is
            // put in place.
            base.DropNewFiles();
            return false;
        }
        batch.push_back(std::move(*entry));
        // The second condition writes the last, partly filled batch: 5000 messages are appended as
        // 4096 and 904. An old index without messages skips the loop, but its next number is still
        // carried over.
        if (batch.size() < kBatch && i + 1 < old.Count()) continue;
        if (auto written = fresh->index->Append(batch); !written) return written.error();
        batch.clear();
    }
    if (auto written = fresh->index->SetNextNumber(old.NextNumber()); !written) return written.error();
    if (auto swapped = base.Swap(*fresh); !swapped) return swapped.error();
    files.index = fresh->index;
    return true;
}

}
