/*
 * Keeps the records and texts of a folder's messages in one growing file, with decoded blocks and
 * a header mirrored in memory. A position leads through the block offsets to a record, and its
 * fieldsOffset leads to the sealed texts. Appended data becomes visible when a header with a
 * higher total is written last, so an interrupted append leaves the old index intact. Changes in
 * place instead mark the header on disk as uncounted until they finish. Readers share the cached
 * blocks under mutex_, and the writing methods rely on one writer at a time, since they read
 * header_ without that lock.
 */
#include "store/msgbase/IndexFile.h"

#include <algorithm>
#include <bit>
#include <climits>
#include <set>

#include "core/ByteReader.h"
#include "core/LocalTime.h"
#include "core/Texts.h"
#include "store/msgbase/StoredFields.h"
#include "store/msgbase/TextNames.h"
#include "store/msgbase/TextWindow.h"

namespace mailer {

namespace {

// Six 4-byte or 8-byte fields up to the bit counters take 24 bytes, the 64 counters 256, and the
// six after them 28, which makes 308.
constexpr std::size_t kUsedHeader = 308; // zeros follow
constexpr std::uint32_t kMaxBlockRecords = 10239;
// Besides refusing noise, this keeps the list of offsets that ReadDirectories loads at 8 MiB or
// less, and used * 8 within 32 bits.
constexpr std::uint32_t kMaxDirectoryCapacity = 1u << 20;
// Stored in place of the unread counter. A real count is never negative, so the mark cannot be
// mistaken for one.
constexpr std::int32_t kNotCounted = -1;
constexpr std::size_t kReadAhead = 64 * 1024;

// With the constants of the header this is 820 + 16 + 8 * 512 = 4932: the header, the head of the
// first directory, then its 512 offsets.
constexpr std::uint64_t kFirstBlock = IndexFile::kHeaderSize + 16 + 8 * IndexFile::kDirectoryCapacity;
constexpr std::uint64_t kLargestOffset = std::uint64_t{1} << 42;

Error Damaged(const char* detail) {
    return Error(ErrorKind::Damaged, GetLng(NamedText::MessageIndexDamaged), detail);
}

// Under the cipher, one changed bit turns 16 bytes into noise. These values, the order of the numbers and the
// seal of the texts together cover every 16 bytes of a record.
bool IsPlausible(const MessageRecord& record) {
    // A slot of zeros fails here because its number is 0. The number INT32_MAX is refused too, so
    // that the next number, one higher, still fits.
    return record.number > 0 && record.fieldsOffset < kLargestOffset && record.dataOffset < kLargestOffset &&
           IsPlausiblePriority(record.priority) && record.number < INT32_MAX;
}

// Rounds up and leaves multiples of 16 alone: 1001 becomes 1008, and 1008 stays 1008.
constexpr std::uint64_t Align16(std::uint64_t offset) { return (offset + 15) / 16 * 16; }

// Older versions shifted each time by the zone twice before they stored it.
std::uint32_t UtcOfOldTime(std::uint32_t stored) {
    // Zero stands for no time and must not be shifted into a date.
    if (stored == 0) return 0;
    std::chrono::sys_seconds time = TimeOf(stored);
    // Each pass reads the value as local time and turns it into UTC. In a zone one hour ahead,
    // 10000000 becomes 9996400 and then 9992800. The offset is looked up anew in each pass, as it
    // depends on the date.
    for (int i = 0; i < 2; ++i) {
        const auto day = std::chrono::floor<std::chrono::days>(time);
        time = FromLocal(std::chrono::year_month_day(day), time - day);
    }
    return static_cast<std::uint32_t>(time.time_since_epoch().count());
}

// Takes exactly 64 bytes, in the order in which WriteRecord puts them. Nothing is checked here, so
// callers must test the result with IsPlausible before they rely on it.
MessageRecord ReadRecord(ByteReader& in) {
    MessageRecord record;
    record.fieldsOffset = in.U64();
    record.dataOffset = in.U64();
    record.extendedFlags = in.U64();
    record.number = in.I32();
    record.flags = in.U32();
    record.charset = in.U32();
    record.colour = in.I32();
    record.priority = in.I32();
    record.size = in.U32();
    record.date = in.U32();
    record.received = in.U32();
    record.changed = in.U32();
    record.imapUid = in.U32();
    // Both values mean that there is no UID, and the rest of the program sees just the zero.
    if (record.imapUid == UINT32_MAX) record.imapUid = 0;
    // Records without the flag still hold old times. Slots with no valid number are left as they
    // are, since their times would be zeros or noise.
    if (!record.Is(MessageFlag::UtcTimes) && record.number > 0)
        for (std::uint32_t* time : {&record.date, &record.received, &record.changed})
            *time = UtcOfOldTime(*time);
    // The flag describes the form on disk, not the message, so it never reaches callers.
    // WriteRecord sets it again. Without that, times already converted would be shifted once more
    // at the next read.
    record.flags &= ~MessageFlag::UtcTimes;
    return record;
}

void WriteRecord(ByteWriter& out, const MessageRecord& record) {
    out.U64(record.fieldsOffset);
    out.U64(record.dataOffset);
    out.U64(record.extendedFlags);
    out.I32(record.number);
    out.U32(record.flags | MessageFlag::UtcTimes);
    out.U32(record.charset);
    out.I32(record.colour);
    out.I32(record.priority);
    out.U32(record.size);
    out.U32(record.date);
    out.U32(record.received);
    out.U32(record.changed);
    out.U32(record.imapUid);
}

std::string EncodeRecords(std::span<const MessageRecord> records) {
    std::string bytes;
    bytes.reserve(records.size() * IndexFile::kRecordSize);
    ByteWriter out(bytes);
    for (const MessageRecord& record : records) WriteRecord(out, record);
    return bytes;
}

}

Result<std::shared_ptr<IndexFile>> IndexFile::Create(std::unique_ptr<ByteFile> file) {
    std::shared_ptr<IndexFile> index(new IndexFile(std::move(file)));
    // The directory's single entry and the block itself must agree on this offset, because Open
    // finds the block through the entry.
    const std::uint64_t block = kFirstBlock;
    std::string bytes(kHeaderSize, '\0');
    ByteWriter out(bytes);
    out.U32(1);
    out.U32(kDirectoryCapacity);
    out.U64(0);
    out.U64(block);
    bytes.resize(block + kBlockRecords * kRecordSize, '\0');
    // The header area is still zeros at this point, and the real header follows as a second write.
    // A file cut off in between has no magic number, and Open refuses it.
    if (auto written = index->file_->WriteAt(0, bytes); !written) return written.error();
    if (auto written = index->WriteHeader(index->header_); !written) return written.error();
    // Sets up in memory what ReadDirectories would find in the new file. The block is put in ready
    // made, so the first Append need not read it back.
    index->directories_ = {{kHeaderSize, kDirectoryCapacity, 1}};
    index->blockOffsets_ = {block};
    index->blocks_.push_back(std::make_unique<Block>(kBlockRecords));
    return index;
}

Result<std::shared_ptr<IndexFile>> IndexFile::Open(std::unique_ptr<ByteFile> file) {
    std::shared_ptr<IndexFile> index(new IndexFile(std::move(file)));
    // The header must come first, because the walk through the directories needs its size, the
    // records per block and the total. No lock is needed while nobody else holds the index.
    if (auto read = index->ReadHeader(*index->file_); !read) return read.error();
    if (auto read = index->ReadDirectories(*index->file_); !read) return read.error();
    return index;
}

// Fills the members before it checks them, so after a failure they may hold noise and Salvage
// resets them. Negative counters are let through, because a writer that was killed leaves -1 as
// the unread count and the index must still open.
Status IndexFile::ReadHeader(const ByteFile& file) {
    char bytes[kUsedHeader];
    const auto got = file.ReadAt(0, bytes, sizeof bytes);
    if (!got) return got.error();
    ByteReader in({bytes, *got});
    const std::uint32_t magic = in.U32();
    headerSize_ = in.U32();
    header_.nextNumber = in.I32();
    header_.deletedBytes = in.U64();
    header_.blockRecords = in.U32();
    for (std::uint32_t& counter : header_.bitCounters) counter = in.U32();
    header_.total = in.I32();
    header_.lastDirectory = in.U64();
    header_.deleted = in.I32();
    header_.unread = in.I32();
    header_.parked = in.I32();
    header_.flagged = in.I32();
    if (!in.Ok() || magic != kMagic || headerSize_ < kUsedHeader || headerSize_ > 65536 ||
        header_.blockRecords < 1 || header_.blockRecords > kMaxBlockRecords || header_.total < 0)
        return Damaged("The header of a message index makes no sense");
    return {};
}

Status IndexFile::ReadDirectories(const ByteFile& file) {
    const auto size = file.Size();
    if (!size) return size.error();
    const std::uint64_t blockSize = header_.blockRecords * kRecordSize;
    for (std::uint64_t offset = headerSize_; offset != 0;) {
        const auto head = file.ReadExactly(offset, 16);
        if (!head) return head.error();
        ByteReader in(*head);
        const std::uint32_t used = in.U32(), capacity = in.U32();
        const std::uint64_t next = in.U64();
        if (used > capacity || capacity == 0 || capacity > kMaxDirectoryCapacity)
            return Damaged("A directory of a message index makes no sense");
        const auto offsets = file.ReadExactly(offset + 16, used * 8);
        if (!offsets) return offsets.error();
        ByteReader list(*offsets);
        for (std::uint32_t i = 0; i < used; ++i) {
            const std::uint64_t block = list.U64();
            // Blocks must lie in ascending order without overlap, the first one after the header.
            // AddBlock keeps to this by placing new blocks at the end of the file.
            const std::uint64_t end = blockOffsets_.empty() ? headerSize_ : blockOffsets_.back() + blockSize;
            if (block < end || block >= *size) return Damaged("A message index lacks records");
            // The offset is kept before the length is checked. Open fails either way, but Salvage
            // goes on with the offsets found so far and can still read the records in a block that
            // was cut short.
            blockOffsets_.push_back(block);
            if (*size - block < blockSize) return Damaged("A message index ends before its records");
        }
        directories_.push_back({offset, capacity, used});
        // Directories are only appended, so that one leading back is damage and no endless chain.
        if (used < capacity || next < offset + 16 + std::uint64_t{8} * capacity) break;
        offset = next;
    }
    // Rounds up: 1025 records at 512 a block need 3 blocks. More blocks than needed are fine,
    // since AddBlock may have finished before an Append that did not.
    const std::size_t needed =
        (static_cast<std::size_t>(header_.total) + header_.blockRecords - 1) / header_.blockRecords;
    if (needed > blockOffsets_.size()) return Damaged("A message index lacks records");
    // The empty pointers mean "not read yet", and Load fills them on demand.
    blocks_.resize(blockOffsets_.size());
    return {};
}

IndexFile::IndexFile(std::unique_ptr<ByteFile> file)
    : file_(std::move(file)), window_(std::make_unique<TextWindow>(*this, kReadAhead)) {}
// Defined here because the header only declares TextWindow, and unique_ptr needs the complete type
// to delete it.
IndexFile::~IndexFile() = default;

// Writes exclude reads for the length of one call. Sync takes no lock, so readers carry on while
// the disk works.
Status IndexFile::WriteAt(std::uint64_t offset, std::string_view bytes) {
    const std::lock_guard lock(fileMutex_);
    return file_->WriteAt(offset, bytes);
}

Result<std::size_t> IndexFile::ReadAt(std::uint64_t offset, char* data, std::size_t size) const {
    const std::shared_lock lock(fileMutex_);
    return file_->ReadAt(offset, data, size);
}

// The header fits in one disk sector, so it is written whole or not at all.
Status IndexFile::WriteHeader(const Header& header) {
    // The header to write is an argument, so that Append can put a new one on disk before readers
    // see it in header_, and Update can write one that is marked as uncounted.
    std::string bytes;
    ByteWriter out(bytes);
    out.U32(kMagic);
    out.U32(headerSize_);
    out.I32(header.nextNumber);
    out.U64(header.deletedBytes);
    out.U32(header.blockRecords);
    for (std::uint32_t counter : header.bitCounters) out.U32(counter);
    out.I32(header.total);
    out.U64(header.lastDirectory);
    out.I32(header.deleted);
    out.I32(header.unread);
    out.I32(header.parked);
    out.I32(header.flagged);
    return WriteAt(0, bytes);
}

int IndexFile::Count() const {
    const std::lock_guard lock(mutex_);
    return header_.total;
}

MessageNumber IndexFile::NextNumber() const {
    const std::lock_guard lock(mutex_);
    return header_.nextNumber;
}

MessageCounters IndexFile::Counters() const {
    const std::lock_guard lock(mutex_);
    // Never below zero, both for damaged counters and because std::clamp needs its upper limit to
    // be no lower than 0. With 10 records of which 12 are said to be deleted, this gives 0 live
    // and 10 deleted ones. An unread count of -1 shows as 0.
    const std::int32_t live = std::max(0, header_.total - header_.deleted);
    const auto capped = [live](std::int32_t value) { return std::clamp(value, 0, live); };
    return {live,
            capped(header_.unread),
            capped(header_.parked),
            capped(header_.flagged),
            header_.total - live,
            header_.deletedBytes};
}

bool IndexFile::WasInterrupted() const {
    const std::lock_guard lock(mutex_);
    // Update puts the mark only into the copy that it writes, so it turns up here after the file
    // has been opened again. Recount replaces it.
    return header_.unread == kNotCounted;
}

bool IndexFile::CountersArePlausible() const {
    const std::lock_guard lock(mutex_);
    // In 64 bits, since a damaged negative count could overflow the subtraction. If more are
    // deleted than exist, this is negative and the comparisons below fail: 5 records with 7
    // deleted give -2, which even 0 unread exceeds.
    const std::int64_t live = std::int64_t{header_.total} - header_.deleted;
    for (std::int32_t value : {header_.deleted, header_.unread, header_.parked, header_.flagged})
        if (value < 0) return false;
    return header_.unread <= live && header_.parked <= live && header_.flagged <= live;
}

std::uint64_t IndexFile::Size() const { return file_->Size().ValueOr(0); }

// Works without mutex_, which is why the offset and header are passed in and not taken from the
// members.
Result<IndexFile::Block> IndexFile::ReadBlock(std::size_t number, std::uint64_t offset,
                                              const Header& header) const {
    thread_local std::string bytes; // A walk reads thousands of blocks.
    bytes.resize(header.blockRecords * kRecordSize);
    const auto got = ReadAt(offset, bytes.data(), bytes.size());
    if (!got) return got.error();
    if (*got != bytes.size()) return Damaged("A message index ends before its records");
    Block block;
    block.reserve(header.blockRecords);
    for (ByteReader in(bytes); in.Remaining() > 0;) block.push_back(ReadRecord(in));
    MessageNumber last = 0;
    std::size_t position = number * header.blockRecords;
    for (const MessageRecord& record : block) {
        // Slots past the total may hold zeros or the rest of an interrupted Append, so they are
        // returned unchecked. With 512 records a block and a total of 1030, block 2 starts at
        // position 1024 and its first 6 slots are checked.
        if (position++ >= static_cast<std::size_t>(header.total)) break;
        // Find searches by halves and depends on ascending numbers. The order is checked within
        // the block, not against its neighbours.
        if (!IsPlausible(record) || record.number <= last || record.number >= header.nextNumber)
            return Damaged("a record holds noise");
        last = record.number;
    }
    return block;
}

// The number must be below the count of blocks. Blocks are not dropped once loaded, and each lives
// in its own allocation, so the pointer stays valid when AddBlock lets blocks_ grow. After a
// failed read the place stays empty and the next call tries again.
Result<IndexFile::Block*> IndexFile::Load(std::size_t number) const {
    std::unique_ptr<Block>& block = blocks_[number];
    if (block) return block.get();
    auto fresh = ReadBlock(number, blockOffsets_[number], header_);
    if (!fresh) return fresh.error();
    block = std::make_unique<Block>(std::move(*fresh));
    return block.get();
}

Result<MessageRecord> IndexFile::At(int position) const {
    const std::lock_guard lock(mutex_);
    if (position < 0 || position >= header_.total)
        return Error(ErrorKind::NotFound, GetLng(NamedText::NoSuchMessage));
    const auto block = Load(static_cast<std::size_t>(position) / header_.blockRecords);
    if (!block) return block.error();
    return (**block)[static_cast<std::size_t>(position) % header_.blockRecords];
}

Result<std::vector<MessageRecord>> IndexFile::Range(int first, int count) const {
    std::unique_lock lock(mutex_);
    std::vector<MessageRecord> records;
    // Summed in 64 bits, so a large count cannot overflow. A negative start shortens the range:
    // first -3 with count 5 gives the records 0 and 1.
    const std::size_t end =
        static_cast<std::size_t>(std::clamp<std::int64_t>(std::int64_t{first} + count, 0, header_.total));
    for (std::size_t at = static_cast<std::size_t>(std::max(first, 0)); at < end;) {
        const std::size_t number = at / header_.blockRecords, slot = at % header_.blockRecords;
        const std::size_t part = std::min(end - at, header_.blockRecords - slot);
        std::optional<Result<Block>> passing;
        // At 512 records a block, this applies above 65536 slots. The block is read without mutex_
        // and then thrown away, so a long walk neither fills the memory nor holds up others.
        if (!blocks_[number] && blocks_.size() > kMaxKeptBlocks) {
            const Header header = header_;
            const std::uint64_t offset = blockOffsets_[number];
            lock.unlock();
            passing = ReadBlock(number, offset, header);
            lock.lock();
        }
        // A writer keeps a block before it changes it, so one that is still not kept was read unchanged.
        const Block* block = nullptr;
        // If another thread has loaded the block meanwhile, that copy counts, and even an error of
        // the read above is ignored.
        if (passing && !blocks_[number]) {
            if (!*passing) return passing->error();
            // A whole block as the first part is moved out and not copied, which saves a copy for
            // walks that go block by block.
            if (records.empty() && part == (*passing)->size()) {
                records = std::move(**passing);
                at += part;
                continue;
            }
            block = &**passing;
        } else {
            const auto loaded = Load(number);
            if (!loaded) return loaded.error();
            block = *loaded;
        }
        records.insert(records.end(), block->begin() + static_cast<std::ptrdiff_t>(slot),
                       block->begin() + static_cast<std::ptrdiff_t>(slot + part));
        at += part;
    }
    return records;
}

// Halves the range by number, so the blocks it probes are loaded and kept, even in a large index.
// Among the numbers 3, 7 and 9 a search for 9 looks at 7, then 9, and returns 2. Deleted messages
// are found as well, as their records stay in place.
Result<int> IndexFile::Find(MessageNumber number) const {
    const std::lock_guard lock(mutex_);
    int low = 0, high = header_.total;
    while (low < high) {
        const int middle = low + (high - low) / 2;
        const auto block = Load(static_cast<std::size_t>(middle) / header_.blockRecords);
        if (!block) return block.error();
        const MessageNumber there = (**block)[static_cast<std::size_t>(middle) % header_.blockRecords].number;
        if (there == number) return middle;
        (there < number ? low : high) = there < number ? middle + 1 : middle;
    }
    return -1;
}

Result<std::string> IndexFile::ReadFields(const ByteFile& file, std::uint64_t offset) {
    // The first four of these 12 bytes tell how many bytes follow. The result includes the 12
    // bytes.
    const auto head = file.ReadExactly(offset, 12);
    if (!head) return head.error();
    const std::uint32_t used = ByteReader(*head).U32();
    const auto size = file.Size();
    if (!size) return size.error();
    // The length is checked before anything of that size is read, as it may be noise. The
    // subtraction cannot wrap, because the 12 bytes at the offset have just been read.
    if (used > kMaxFields || *size - offset - 12 < used)
        return Damaged("The index has lost the texts of a message");
    return file.ReadExactly(offset, 12 + used);
}

Result<std::string> IndexFile::Fields(const MessageRecord& record) const {
    {
        // The window serves texts that lie near those read before. If it has none with a seal, the
        // direct read below decides, after this lock is released.
        const std::lock_guard lock(windowMutex_);
        if (const auto fields = window_->Read(record); fields && fields->seal) return fields->ToBytes();
    }
    // Held over all reads of ReadFields, so no write comes in between. The file is used directly,
    // because ReadAt would lock the same mutex again on this thread.
    const std::shared_lock lock(fileMutex_);
    const auto bytes = ReadFields(*file_, record.fieldsOffset);
    if (!bytes) return bytes;
    const auto fields = UnsealFields(*bytes);
    if (!fields || !fields->BelongsTo(record)) return Damaged("the texts of a message fail their check");
    return fields->ToBytes();
}

IndexFile::Remains IndexFile::Salvage(const MemoryFile& file) {
    Remains remains;
    const std::string_view all = file.Bytes();
    std::set<std::uint64_t> sealed;
    // AddFields starts texts at multiples of 16, so no other offsets need a look.
    for (std::size_t at = 0; at < all.size(); at += 16) {
        // A memo or subject cannot pose as texts of its own, because the search skips what it has found.
        const auto fields = ReadSealedFields(all.substr(at));
        if (!fields) continue;
        // Texts are only ever appended, so the one found last is the latest and replaces earlier
        // ones.
        remains.sealedFields[fields->seal->number] = at;
        sealed.insert(at);
        // The loop adds another 16. After 100 bytes of entries the search goes on 96 + 16 = 112
        // bytes further.
        at += fields->entries.size() / 16 * 16;
    }

    // This index has no file of its own. Only the two methods that are given one may be called on
    // it.
    IndexFile index(nullptr);
    if (index.ReadHeader(file)) {
        remains.total = index.header_.total;
        remains.nextNumber = std::max(1, index.header_.nextNumber);
    } else {
        // Falls back to the layout that Create writes, and the total stays unset.
        index.header_ = {};
        index.headerSize_ = kHeaderSize;
    }
    // A failed walk still leaves the offsets found before the damage. If the total is lost, the
    // number of blocks cannot be checked against it, so the search below runs as well.
    const bool hasAllBlocks = index.ReadDirectories(file) && remains.total;
    if (index.blockOffsets_.empty()) index.blockOffsets_ = {kFirstBlock};

    std::int64_t position = 0;
    for (const std::uint64_t offset : index.blockOffsets_) {
        ByteReader in(all.substr(std::min<std::size_t>(offset, all.size())));
        for (std::uint32_t slot = 0; slot < index.header_.blockRecords && in.Remaining() >= kRecordSize;
             ++slot) {
            const MessageRecord record = ReadRecord(in);
            // Slots with noise take up a position too, so the count goes on before the record is
            // judged. With a total of 600, slot 599 is counted and slot 600 is not. Without a
            // total, all are.
            const bool counted = position++ < remains.total.value_or(INT_MAX);
            if (IsPlausible(record)) remains.records.push_back({record, counted});
        }
    }
    if (hasAllBlocks) return remains;

    // Records of blocks that no directory leads to are recognised by pointing at sealed texts.
    const std::uint64_t known = index.blockOffsets_.back() + index.header_.blockRecords * kRecordSize;
    // Steps by 16 and not by the record size, because a lost block may start at any multiple of 16
    // between texts.
    for (std::uint64_t at = Align16(known); at + kRecordSize <= all.size(); at += 16) {
        ByteReader in(all.substr(at, kRecordSize));
        // Reads the first field, the offset of the texts, through a copy of the reader, so that
        // ReadRecord still starts at the beginning.
        if (!sealed.contains(ByteReader(in).U64())) continue;
        if (const MessageRecord record = ReadRecord(in); IsPlausible(record))
            remains.records.push_back({record, true});
    }
    return remains;
}

// The limit is the number of blocks, not the total as in At. With two blocks of 512 and a total of
// 600, positions up to 1023 can be read. Those past the total are unchecked, so the caller has to
// judge them.
Result<MessageRecord> IndexFile::Slot(int position) const {
    const std::lock_guard lock(mutex_);
    const std::size_t block = static_cast<std::size_t>(position) / header_.blockRecords;
    if (block >= blockOffsets_.size()) return Error(ErrorKind::NotFound, GetLng(NamedText::NoSuchMessage));
    const auto loaded = Load(block);
    if (!loaded) return loaded.error();
    return (**loaded)[static_cast<std::size_t>(position) % header_.blockRecords];
}

// Adds a record's share to the counters with sign 1 and takes it away with -1. A deleted message
// counts only as deleted, whatever its other flags say. When the header is header_, mutex_ must be
// held.
void IndexFile::Count(Header& header, const MessageRecord& record, int sign) {
    if (!record.Live()) {
        header.deleted += sign;
        // Subtraction works by unsigned wrap-around: 5000 plus the negated 2000 gives 3000.
        header.deletedBytes += sign > 0 ? std::uint64_t{record.size} : -std::uint64_t{record.size};
        return;
    }
    if (record.Unread()) header.unread += sign;
    if (record.Is(MessageFlag::Parked)) header.parked += sign;
    if (record.Is(MessageFlag::Flagged)) header.flagged += sign;
    // Visits the set bits from the lowest up, clearing one each time: for binary 1010 the counters
    // 1 and 3 change. A sign of -1 wraps around and so subtracts 1.
    for (std::uint64_t bits = record.extendedFlags; bits != 0; bits &= bits - 1)
        header.bitCounters[std::countr_zero(bits)] += static_cast<std::uint32_t>(sign);
}

// The block of zeros first, then its place in the directory, then the directory's count, and a sync after
// either step: cut anywhere, the index is as it was.
Status IndexFile::AddBlock() {
    const auto size = file_->Size();
    if (!size) return size.error();
    const std::string zeros(header_.blockRecords * kRecordSize, '\0');
    const std::uint64_t end = Align16(*size);
    Directory& last = directories_.back();
    std::uint64_t block = end;
    const auto number = [](std::uint64_t value, int bytes) {
        std::string text;
        ByteWriter(text).U64(value);
        // Cutting to four bytes keeps small values whole because the low bytes are written first.
        text.resize(static_cast<std::size_t>(bytes));
        return text;
    };

    if (last.used < last.capacity) {
        if (auto written = WriteAt(block, zeros); !written) return written;
        if (auto synced = Sync(); !synced) return synced;
        // The entry lies beyond the count that ReadDirectories goes by, so it means nothing until
        // the next write raises that count. With one block in use, it goes to 16 + 8 = 24 bytes
        // after the directory's start.
        if (auto written = WriteAt(last.offset + 16 + 8 * last.used, number(block, 8)); !written)
            return written;
        if (auto written = WriteAt(last.offset, number(last.used + 1, 4)); !written) return written;
        const std::lock_guard lock(mutex_);
        ++last.used;
        blockOffsets_.push_back(block);
        blocks_.push_back(std::make_unique<Block>(header_.blockRecords));
    } else {
        // The new directory and its first block are written together, with the block 4112 bytes
        // after the directory's start. Nothing leads there until the full directory before it gets
        // the link.
        block = end + 16 + 8 * kDirectoryCapacity;
        std::string bytes = number(1, 4) + number(kDirectoryCapacity, 4) + number(0, 8) + number(block, 8);
        bytes.resize(block - end, '\0');
        if (auto written = WriteAt(end, bytes + zeros); !written) return written;
        if (auto synced = Sync(); !synced) return synced;
        if (auto written = WriteAt(last.offset + 8, number(end, 8)); !written) return written;
        const std::lock_guard lock(mutex_);
        // Reaches the disk with the next header. ReadDirectories follows the links and not this
        // value, so an old one there does no harm.
        header_.lastDirectory = end;
        // This may move the vector's contents, so `last` must not be used from here on.
        directories_.push_back({end, kDirectoryCapacity, 1});
        blockOffsets_.push_back(block);
        blocks_.push_back(std::make_unique<Block>(header_.blockRecords));
    }
    return Sync();
}

// The numbers must ascend and follow those already stored, which is not checked here. ReadBlock
// would later refuse the block, and Find would miss messages.
Status IndexFile::Append(std::span<IndexEntry> entries, bool lasting) {
    if (entries.empty()) return {};
    const std::size_t total = static_cast<std::size_t>(header_.total);
    if (entries.size() > static_cast<std::size_t>(INT_MAX) - total)
        return Error(ErrorKind::NoSpace, GetLng(NamedText::FolderIsFull));
    // With 1000 records, 100 new ones and blocks of 512, two blocks hold 1024, so a third is
    // added.
    while (blockOffsets_.size() * header_.blockRecords < total + entries.size())
        if (auto added = AddBlock(); !added) return added;

    // Must come before the records are copied, since it sets the offsets of their texts.
    if (auto written = AddFields(entries); !written) return written;

    std::vector<MessageRecord> records;
    for (const IndexEntry& entry : entries) records.push_back(entry.record);
    // Copied after AddBlock, which may have changed lastDirectory. Until this copy is published at
    // the end, readers see the old total, and a failure leaves slots that the next Append
    // overwrites.
    Header header = header_;
    for (std::size_t at = total; at < total + records.size();) {
        const std::size_t slot = at % header.blockRecords;
        // Splits at block borders: 100 records from position 1000 become 24 from slot 488 of block
        // 1 and 76 in block 2.
        const std::size_t part = std::min(total + records.size() - at, header.blockRecords - slot);
        const std::span<const MessageRecord> those(records.data() + (at - total), part);
        if (auto written =
                WriteAt(blockOffsets_[at / header.blockRecords] + slot * kRecordSize, EncodeRecords(those));
            !written)
            return written;
        const std::lock_guard lock(mutex_);
        const auto block = Load(at / header.blockRecords);
        if (!block) return block.error();
        std::copy(those.begin(), those.end(), (*block)->begin() + static_cast<std::ptrdiff_t>(slot));
        at += part;
    }

    // Without this, the disk might store the header first, and after a power cut it would count
    // records that are not there.
    if (lasting)
        if (auto synced = Sync(); !synced) return synced;
    for (const MessageRecord& record : records) {
        Count(header, record, 1);
        if (record.number >= header.nextNumber) header.nextNumber = record.number + 1;
    }
    header.total += static_cast<std::int32_t>(records.size());
    if (auto written = WriteHeader(header); !written) return written;
    const std::lock_guard lock(mutex_);
    header_ = header;
    return {};
}

// Positions must ascend, because updates are grouped by block and the first and last of a group
// are taken as its lowest and highest slot.
Status IndexFile::Update(std::span<const IndexUpdate> updates) {
    if (updates.empty()) return {};
    Header unknown = header_;
    unknown.unread = kNotCounted; // This stays on disk if the program is killed before the last step.
    if (auto written = WriteHeader(unknown); !written) return written;

    Status done;
    for (std::size_t i = 0; i < updates.size() && done;) {
        // All changes of one block; when many, the records between them are written along.
        const std::size_t number = static_cast<std::size_t>(updates[i].position) / header_.blockRecords;
        std::size_t next = i;
        while (next < updates.size() &&
               static_cast<std::size_t>(updates[next].position) / header_.blockRecords == number)
            ++next;
        std::vector<std::pair<std::uint64_t, std::string>> writes;
        {
            // Memory is changed and the bytes are encoded under the lock, but written after it is
            // released, so readers of records do not wait for the disk. Loading the block first is
            // what Range relies on.
            const std::lock_guard lock(mutex_);
            const auto loaded = Load(number);
            if (!loaded) return loaded.error();
            Block& block = **loaded;
            const auto slotOf = [&](const IndexUpdate& update) {
                return static_cast<std::size_t>(update.position) % header_.blockRecords;
            };
            for (std::size_t k = i; k < next; ++k) {
                MessageRecord& record = block[slotOf(updates[k])];
                // The old record's share goes out before the new one's comes in, so changes of
                // flags or size come out right, even if a position occurs twice.
                Count(header_, record, -1);
                record = updates[k].record;
                Count(header_, record, 1);
            }
            const std::size_t first = slotOf(updates[i]), last = slotOf(updates[next - 1]);
            // Ten changes between slots 20 and 300 become one write of 281 records, or 17984
            // bytes, in place of ten small ones.
            if (next - i > 8) {
                writes.emplace_back(blockOffsets_[number] + first * kRecordSize,
                                    EncodeRecords(std::span(block).subspan(first, last - first + 1)));
            } else {
                for (std::size_t k = i; k < next; ++k)
                    writes.emplace_back(blockOffsets_[number] + slotOf(updates[k]) * kRecordSize,
                                        EncodeRecords(std::span(block).subspan(slotOf(updates[k]), 1)));
            }
        }
        for (const auto& [offset, bytes] : writes)
            if (done) done = WriteAt(offset, bytes);
        i = next;
    }
    // The header on disk keeps its mark, so the next Open can tell that the counters need a
    // recount.
    if (!done) return done;
    return WriteHeader(header_);
}

// The old texts stay where they are, so a record on disk remains readable until Update writes its
// new offset.
Status IndexFile::AddFields(std::span<IndexEntry> entries) {
    const auto size = file_->Size();
    if (!size) return size.error();
    const std::uint64_t end = Align16(*size);
    std::string texts;
    for (IndexEntry& entry : entries) {
        entry.record.fieldsOffset = end + texts.size();
        texts += SealFields(entry.fields, entry.record);
        // Pads with zeros so that the next texts start at a multiple of 16, where Salvage looks.
        // If the end is 1008 and the first texts take 50 bytes, the second start at 1072.
        texts.resize(Align16(texts.size()), '\0');
    }
    return WriteAt(end, texts);
}

Status IndexFile::SetNextNumber(MessageNumber number) {
    {
        const std::lock_guard lock(mutex_);
        // The number can only rise, since a lower one could be given out twice and ReadBlock would
        // refuse records at or above it.
        header_.nextNumber = std::max(header_.nextNumber, number);
    }
    return WriteHeader(header_);
}

Result<IndexFile::Header> IndexFile::Recounted(const std::function<bool(const MessageRecord&)>& visit) const {
    std::unique_lock lock(mutex_);
    Header header = header_;
    // Range locks mutex_ itself, and a std::mutex must not be locked twice by one thread.
    lock.unlock();
    // Only the counters are cleared. The total, next number and layout stay, so that IsSound can
    // compare whole headers.
    header.deletedBytes = 0;
    std::fill(std::begin(header.bitCounters), std::end(header.bitCounters), 0u);
    header.deleted = header.unread = header.parked = header.flagged = 0;
    for (int first = 0; first < header.total; first += kBlockRecords) {
        const auto records = Range(first, kBlockRecords);
        if (!records) return records.error();
        for (const MessageRecord& record : *records) {
            if (visit && !visit(record)) return header;
            Count(header, record, 1);
        }
    }
    return header;
}

Result<bool> IndexFile::IsSound(const std::function<bool(const MessageRecord&)>& isSound) const {
    bool areSound = true;
    // The assignment both records the verdict and ends the walk at the first bad record. The
    // counters are then incomplete, which does not matter, as the result is false anyway.
    const auto header = Recounted([&](const MessageRecord& record) { return areSound = isSound(record); });
    if (!header) return header.error();
    const std::lock_guard lock(mutex_);
    return areSound && *header == header_;
}

Status IndexFile::Recount() {
    const auto header = Recounted();
    if (!header) return header.error();
    {
        // The records were read without holding the lock throughout, so no other writer may run
        // during a recount, or its changes to the header would be overwritten.
        const std::lock_guard lock(mutex_);
        header_ = *header;
    }
    return WriteHeader(*header);
}

}
