/*
 * Encodes and decodes the headers of the data file and its records, and finds records again when
 * the index cannot tell where they are. Reading a header only judges whether its fields are
 * plausible; whether the message is whole is decided by its checksum. Recovery walks from the end
 * of one record to the next and falls back on a search for the magic number, which accepts intact
 * records only.
 */
#include "store/msgbase/DataRecord.h"

#include <algorithm>
#include <vector>

#include "core/ByteReader.h"
#include "core/KeywordHash.h"
#include "core/Texts.h"
#include "store/msgbase/MessageRecord.h"
#include "store/msgbase/TextNames.h"

namespace mailer {

using namespace DataLayout;

namespace {

constexpr std::size_t kBlock = 256 * 1024;

struct RawHeader {
    DataRecord record;
    bool plausible = false;
};

// In an aligned record, the first 16-byte cell holds magic number, header size, checksum and time,
// the second number, flags, charset and colour, the third priority and body size. Damage can ruin
// one cell and spare the others, so the first and the last are judged separately, and implausible
// values are replaced without discarding the rest.
Result<RawHeader> ReadRaw(const ByteFile& file, std::uint64_t position) {
    char bytes[kSmallestRecordHeader];
    const auto got = file.ReadAt(position, bytes, sizeof bytes);
    if (!got) return got.error();
    ByteReader in({bytes, *got});
    const bool hasMagic = in.U32() == kRecordMagic;
    DataRecord record;
    record.headerSize = in.U32();
    record.bodyCrc = in.U32();
    record.stored = in.U32();
    record.number = in.I32();
    record.flags = in.U32();
    record.charset = in.U32();
    record.colour = in.I32();
    record.priority = in.I32();
    record.bodySize = in.U32();
    const bool startsWell =
        hasMagic && record.headerSize >= kSmallestRecordHeader && record.headerSize <= kLargestRecordHeader;
    // If the file ends within these 40 bytes, in.Ok() is false and the header is not plausible.
    const bool endsWell = in.Ok() && IsPlausiblePriority(record.priority);
    if (!startsWell) {
        record.headerSize = kRecordHeaderSize;
        record.stored = 0;
    }
    if (!endsWell) record.priority = 0;
    return RawHeader{record, startsWell && endsWell};
}

std::string Encode(const DataRecord& record, std::uint32_t headerSize) {
    std::string bytes;
    ByteWriter out(bytes);
    out.U32(kRecordMagic);
    out.U32(headerSize);
    out.U32(record.bodyCrc);
    out.U32(record.stored);
    out.I32(record.number);
    out.U32(record.flags);
    out.U32(record.charset);
    out.I32(record.colour);
    out.I32(record.priority);
    out.U32(record.bodySize);
    // A 48-byte header gets 8 zeros. The difference is unsigned, so a size below 40 would wrap to
    // a huge count.
    out.Zeros(headerSize - kSmallestRecordHeader);
    return bytes;
}

}

// The size must be at least 8, or resize() would cut off the fields just written.
std::string MakeDataFileHeader(std::uint32_t size) {
    std::string header;
    ByteWriter out(header);
    out.U32(kFileMagic);
    out.U32(size);
    header.resize(size, '\0');
    return header;
}

Result<std::optional<std::uint32_t>> ReadDataFileHeader(const ByteFile& file) {
    char bytes[8];
    const auto got = file.ReadAt(0, bytes, sizeof bytes);
    if (!got) return got.error();
    ByteReader in({bytes, *got});
    const std::uint32_t magic = in.U32(), size = in.U32();
    if (!in.Ok() || magic != kFileMagic || size < sizeof bytes || size > kLargestFileHeader)
        return std::optional<std::uint32_t>();
    return std::optional(size);
}

std::string EncodeDataRecord(const DataRecord& record) { return Encode(record, kRecordHeaderSize); }

Status WriteRecordHeader(ByteFile& file, std::uint64_t position, const DataRecord& record) {
    // Keeps the header's own size: 48 bytes written over an older header of 40 would destroy the
    // first 8 bytes of the message.
    return file.WriteAt(position, Encode(record, record.headerSize));
}

Result<std::optional<DataRecord>> ReadRecordHeader(const ByteFile& file, std::uint64_t position) {
    const auto raw = ReadRaw(file, position);
    if (!raw) return raw.error();
    return raw->plausible ? std::optional(raw->record) : std::nullopt;
}

Result<DataRecord> ReadDamagedRecordHeader(const ByteFile& file, std::uint64_t position) {
    const auto raw = ReadRaw(file, position);
    if (!raw) return raw.error();
    return raw->record;
}

Result<std::optional<DataRecord>> ReadDataRecord(const ByteFile& file, std::uint64_t position) {
    auto record = ReadRecordHeader(file, position);
    if (!record || !*record) return record;
    const auto size = file.Size();
    if (!size) return size.error();
    // The subtraction cannot wrap, because a header was just read in full at this position. In a
    // file of 1000 bytes, a record of 108 at 900 is refused, as only 100 are left.
    if (*size - position < (*record)->Size()) record->reset();
    return record;
}

Status WriteDataFlags(ByteFile& file, std::uint64_t position, std::uint32_t flags) {
    std::string word;
    ByteWriter(word).U32(flags);
    // The checksum covers only the message, so it stays valid when the flags change.
    return file.WriteAt(position + kFlagsAt, word);
}

Result<std::uint32_t> BodyCrc(const ByteFile& file, std::uint64_t offset, std::uint64_t size) {
    std::uint32_t crc = 0xFFFFFFFF;
    std::vector<char> block(static_cast<std::size_t>(std::min<std::uint64_t>(size, kBlock)));
    while (size > 0) {
        const std::size_t part = static_cast<std::size_t>(std::min<std::uint64_t>(size, kBlock));
        const auto got = file.ReadAt(offset, block.data(), part);
        if (!got) return got.error();
        if (*got != part) return Error(ErrorKind::Damaged, GetLng(NamedText::MessageTextDamaged));
        // Each result seeds the next block, so 600 KiB read as 256, 256 and 88 give the same value
        // as one call.
        crc = BufCrc32({block.data(), part}, crc);
        offset += part;
        size -= part;
    }
    return crc;
}

// A message that passes the end of the file gives an error here, not false, so NextDataRecord()
// and FindDataRecord() compare the length first.
Result<bool> IsIntact(const ByteFile& file, std::uint64_t position, const DataRecord& record) {
    const auto crc = BodyCrc(file, position + record.headerSize, record.bodySize);
    if (!crc) return crc.error();
    return *crc == record.bodyCrc;
}

std::vector<ByteRange> FindGaps(std::vector<ByteRange> used, std::uint64_t from, std::uint64_t to) {
    std::ranges::sort(used, {}, &ByteRange::from);
    // An empty range at the end makes the loop examine the space behind the last record as well.
    used.push_back({to, to});
    std::vector<ByteRange> gaps;
    for (const ByteRange& range : used) {
        // After an end at 100 the next record may start as late as 128 without leaving a gap; one
        // at 144 yields the gap from 100 to 144.
        if (range.from > NextStart(from)) gaps.push_back({from, range.from});
        // Overlapping ranges must not move the position back.
        from = std::max(from, range.to);
    }
    return gaps;
}

Result<std::optional<FoundRecord>> NextDataRecord(const ByteFile& file, std::uint64_t end) {
    const auto size = file.Size();
    if (!size) return size.error();
    // Older versions left no free cell, or no padding at all.
    for (const std::uint64_t position : {end, Align(end), NextStart(end)}) {
        const auto header = ReadRecordHeader(file, position);
        if (!header) return header.error();
        // For an end at 100, the places tried are 100, 112 and 128.
        if (!*header || (*header)->bodySize == 0) continue;
        FoundRecord found{position, **header};
        // Returned as not intact without computing the checksum, which would fail at the missing
        // bytes.
        if (found.End() > *size) return std::optional(found);
        const auto intact = IsIntact(file, position, found.record);
        if (!intact) return intact.error();
        found.intact = *intact;
        return std::optional(found);
    }
    return FindDataRecord(file, end);
}

Result<std::optional<FoundRecord>> FindDataRecord(const ByteFile& file, std::uint64_t from) {
    // The bytes of kRecordMagic as stored, lowest first. They are sought at every offset, because
    // records in older files are not aligned.
    constexpr std::string_view kMagicBytes("\x21\x09\x70\x19", 4);
    std::vector<char> block;
    for (;;) {
        const auto record = ReadDataRecord(file, from);
        if (!record) return record.error();
        if (*record && (*record)->bodySize > 0) {
            const auto intact = IsIntact(file, from, **record);
            if (!intact) return intact.error();
            if (*intact) return std::optional(FoundRecord{from, **record, true});
        }
        // Go on to the next occurrence of the magic number.
        for (++from;;) {
            block.resize(block.empty() ? 4096 : kBlock); // mostly a few zeros separate two records
            const auto got = file.ReadAt(from, block.data(), block.size());
            if (!got) return got.error();
            if (*got < kRecordHeaderSize) return std::optional<FoundRecord>();
            const std::size_t at = std::string_view(block.data(), *got).find(kMagicBytes);
            if (at != std::string_view::npos) {
                from += at;
                break;
            }
            // Keeps the last three bytes for the next read, so that a magic number split between
            // two blocks is found: a full block of 4096 advances by 4093.
            from += *got - kMagicBytes.size() + 1;
        }
    }
}

}
