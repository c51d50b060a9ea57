#include "store/msgbase/StoredFields.h"

#include "core/ByteReader.h"
#include "core/KeywordHash.h"

namespace mailer {

namespace {

// The seal's entry: key, length, number, date, UID, and the CRC of everything before it.
constexpr std::uint32_t kSealKey = 102, kSealLength = 16;
constexpr std::size_t kSealSize = 8 + kSealLength, kCrcSize = 4;
constexpr std::uint32_t kLargestKey = 0xFFFF;

std::string WithHead(std::string_view entries, std::size_t extra) {
    std::string bytes;
    bytes.reserve(StoredFields::kHeadSize + entries.size() + extra);
    ByteWriter out(bytes);
    out.U32(static_cast<std::uint32_t>(entries.size() + extra)); // Size.
    out.U32(static_cast<std::uint32_t>(entries.size() + extra)); // Capacity.
    out.U32(0);
    out.Bytes(entries);
    return bytes;
}

// Returns the entries, or an empty view if the head is malformed.
std::string_view EntriesOf(std::string_view bytes) {
    ByteReader in(bytes);
    const std::uint32_t size = in.U32(), capacity = in.U32();
    in.U32();
    const std::string_view entries = in.Bytes(size);
    return in.Ok() && size <= capacity ? entries : std::string_view();
}

}

std::string StoredFields::ToBytes() const { return WithHead(entries, 0); }

std::string SealFields(std::string_view fields, const MessageRecord& record) {
    std::string bytes = WithHead(EntriesOf(fields), kSealSize);
    ByteWriter out(bytes);
    out.U32(kSealKey);
    out.U32(kSealLength);
    out.I32(record.number);
    out.U32(record.date);
    out.U32(record.imapUid);
    out.U32(BufCrc32(bytes));
    return bytes;
}

std::optional<StoredFields> ReadSealedFields(std::string_view bytes) {
    const std::string_view entries = EntriesOf(bytes);
    if (entries.size() < kSealSize) return std::nullopt;
    ByteReader in(entries.substr(entries.size() - kSealSize));
    if (in.U32() != kSealKey || in.U32() != kSealLength) return std::nullopt;
    const FieldsSeal seal{in.I32(), in.U32(), in.U32()};
    if (in.U32() != BufCrc32(bytes.substr(0, StoredFields::kHeadSize + entries.size() - kCrcSize)))
        return std::nullopt;
    return StoredFields{entries.substr(0, entries.size() - kSealSize), seal};
}

std::optional<StoredFields> UnsealFields(std::string_view bytes) {
    if (auto sealed = ReadSealedFields(bytes)) return sealed;
    const std::string_view entries = EntriesOf(bytes);
    if (entries.empty()) return std::nullopt;
    for (ByteReader in(entries); in.Remaining() > 0;) {
        const std::uint32_t key = in.U32();
        in.Skip(in.U32());
        if (!in.Ok() || key == kSealKey || key > kLargestKey) return std::nullopt;
    }
    return StoredFields{entries, std::nullopt};
}

}
