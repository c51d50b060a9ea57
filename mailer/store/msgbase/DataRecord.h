#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "core/base/Result.h"
#include "core/base/Streams.h"

// The data file of a message base: a header, then one record after the other, each a short header and the
// message as it was received. Records start at multiples of 16, because that is what the enciphered layer
// keeps apart when a write is cut; the zeros between them belong to nobody. A free cell of 16 follows each
// record: a file that ends within a cell reads as one cell shorter. Older files have none.
namespace mailer {

namespace DataLayout {
inline constexpr std::uint32_t kFileMagic = 0x19790620;
inline constexpr std::uint32_t kFileHeaderSize = 3080;
inline constexpr std::uint32_t kRecordMagic = 0x19700921;
inline constexpr std::uint32_t kRecordHeaderSize = 48;
inline constexpr std::uint32_t kSmallestRecordHeader = 40; // of older versions
inline constexpr std::uint32_t kLargestRecordHeader = 4096;
inline constexpr std::uint64_t kNumberAt = 16, kFlagsAt = 20;
inline constexpr std::uint64_t kAlignment = 16;

constexpr std::uint64_t Align(std::uint64_t position) {
    return (position + kAlignment - 1) / kAlignment * kAlignment;
}
// Where the record after one that ends there begins.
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

// The header of a new data file.
std::string MakeDataFileHeader(std::uint32_t size = DataLayout::kFileHeaderSize);
// The size that the header says; nothing when there is no header.
Result<std::optional<std::uint32_t>> ReadDataFileHeader(const ByteFile& file);

std::string EncodeDataRecord(const DataRecord& record); // the 48 bytes before the message
// Nothing when no record starts there, or when it would pass the end of the file.
Result<std::optional<DataRecord>> ReadDataRecord(const ByteFile& file, std::uint64_t position);

// All that is ever changed of a stored record: recovery finds the flags there.
Status WriteDataFlags(ByteFile& file, std::uint64_t position, std::uint32_t flags);

// As BufCrc32, with the processor's help.
std::uint32_t BodyCrc(std::string_view bytes, std::uint32_t start = 0xFFFFFFFF);
Result<std::uint32_t> BodyCrc(const ByteFile& file, std::uint64_t offset, std::uint64_t size);
// Whether the message is what was stored.
Result<bool> IsIntact(const ByteFile& file, std::uint64_t position, const DataRecord& record);

struct FoundRecord {
    std::uint64_t position;
    DataRecord record;

    std::uint64_t End() const { return position + record.Size(); }
};
// The next whole record at or after a position; passes over anything else. Nothing when there is none.
Result<std::optional<FoundRecord>> FindDataRecord(const ByteFile& file, std::uint64_t from);

}
