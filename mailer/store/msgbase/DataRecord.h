#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/Result.h"
#include "core/base/Streams.h"

// The data file of a message base: a header, then the records, each a short header followed by the message as
// it was received. Records start at multiples of 16, because a torn write can damage a whole 16-byte cipher
// cell. A free cell follows each record, because a file that ends within a cell reads as one cell shorter.
// Older files have no padding.
namespace mailer {

namespace DataLayout {
inline constexpr std::uint32_t kFileMagic = 0x19790620;
inline constexpr std::uint32_t kFileHeaderSize = 3080;
inline constexpr std::uint32_t kLargestFileHeader = 65536; // A larger size is damage.
inline constexpr std::uint32_t kRecordMagic = 0x19700921;
inline constexpr std::uint32_t kRecordHeaderSize = 48;
inline constexpr std::uint32_t kSmallestRecordHeader = 40; // of older versions
inline constexpr std::uint32_t kLargestRecordHeader = 4096;
inline constexpr std::uint64_t kFlagsAt = 20; // Where a record header has its flags.
inline constexpr std::uint64_t kAlignment = 16;

constexpr std::uint64_t Align(std::uint64_t position) {
    return (position + kAlignment - 1) / kAlignment * kAlignment;
}
// Returns where the next record starts, given the end of the previous one.
constexpr std::uint64_t NextStart(std::uint64_t end) { return Align(end) + kAlignment; }
}

struct DataRecord {
    std::uint32_t headerSize = DataLayout::kRecordHeaderSize;
    std::uint32_t bodyCrc = 0; // BufCrc32
    std::uint32_t stored = 0;  // seconds since 1970
    std::int32_t number = 0;   // 0 in some records of older versions
    std::uint32_t flags = 0;
    std::uint32_t charset = 0;
    std::int32_t colour = 0;
    std::int32_t priority = 0;
    std::uint32_t bodySize = 0;

    std::uint64_t Size() const { return std::uint64_t{headerSize} + bodySize; }
};

// Returns the header of a new data file.
std::string MakeDataFileHeader(std::uint32_t size = DataLayout::kFileHeaderSize);
// Returns the header's size, or nothing if there is no header.
Result<std::optional<std::uint32_t>> ReadDataFileHeader(const ByteFile& file);

// Returns the 48 bytes that precede the message.
std::string EncodeDataRecord(const DataRecord& record);
// Overwrites a stored header with one of the same size.
Status WriteRecordHeader(ByteFile& file, std::uint64_t position, const DataRecord& record);
// Returns nothing unless a plausible header starts there. The record may pass the end of the file.
Result<std::optional<DataRecord>> ReadRecordHeader(const ByteFile& file, std::uint64_t position);
// The same, but also returns nothing if the record passes the end of the file.
Result<std::optional<DataRecord>> ReadDataRecord(const ByteFile& file, std::uint64_t position);
// Reads the bytes as a header, whatever they are. Only its size and priority are made plausible.
Result<DataRecord> ReadDamagedRecordHeader(const ByteFile& file, std::uint64_t position);

// The flags are all that normally changes in a stored record. Recovery takes them from there.
Status WriteDataFlags(ByteFile& file, std::uint64_t position, std::uint32_t flags);

// Returns BufCrc32 of a range of the file.
Result<std::uint32_t> BodyCrc(const ByteFile& file, std::uint64_t offset, std::uint64_t size);
// Returns whether the message matches its checksum.
Result<bool> IsIntact(const ByteFile& file, std::uint64_t position, const DataRecord& record);

struct FoundRecord {
    std::uint64_t position = 0;
    DataRecord record;
    bool intact = false;

    std::uint64_t TextOffset() const { return position + record.headerSize; }
    std::uint64_t End() const { return position + record.Size(); }
};
// Searches for the first intact record at or after a position.
Result<std::optional<FoundRecord>> FindDataRecord(const ByteFile& file, std::uint64_t from);
// Returns the record that follows one ending at `end`, even if it is damaged or passes the end of the file.
// It searches only if there is no header at that place, because a sender can put a record into a message's
// text.
Result<std::optional<FoundRecord>> NextDataRecord(const ByteFile& file, std::uint64_t end);

struct ByteRange {
    std::uint64_t from, to;
};
// Returns the ranges between `from` and `to` that are neither used nor the padding after a record.
std::vector<ByteRange> FindGaps(std::vector<ByteRange> used, std::uint64_t from, std::uint64_t to);

}
