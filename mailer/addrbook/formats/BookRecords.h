#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "addrbook/formats/Entries.h"

// The layout of a book file: a header, an index, and a data area of entry records and blobs. All numbers are
// little-endian. Offsets in the index and blob ids count from the start of the data area.
namespace mailer::addrbook {

struct BookHeader {
    static constexpr std::size_t kSize = 68;
    static constexpr std::size_t kUsedSize = 24;    // the rest is reserved
    static constexpr std::int32_t kIndexStep = 256; // the capacity is a multiple of this

    std::int32_t size = kSize;
    EntryId nextId = 1;
    std::int32_t lastChange = 0;
    std::int32_t count = 0; // of used index records
    std::int32_t capacity = kIndexStep;

    std::uint64_t IndexOffset(std::int32_t position) const;
    std::uint64_t DataBase() const { return IndexOffset(capacity); }
    std::string ToBytes() const;
    // Returns nothing if the magic is wrong or the numbers contradict each other.
    static std::optional<BookHeader> FromBytes(std::string_view bytes);

    bool operator==(const BookHeader&) const = default;
};

enum class EntryKind : std::uint8_t { Contact = 0, Group = 1, Control = 3 };

struct IndexRecord {
    static constexpr std::size_t kSize = 13;
    static constexpr std::int32_t kDeleted = -1; // as the change number

    EntryId id = 0;
    std::int32_t changeNumber = 0;
    std::uint32_t offset = 0;
    EntryKind kind = EntryKind::Contact;

    bool IsDeleted() const { return changeNumber == kDeleted; }
    std::string ToBytes() const;
    static IndexRecord FromBytes(std::string_view bytes);

    bool operator==(const IndexRecord&) const = default;
};

struct RecordHeader {
    static constexpr std::size_t kSize = 28;
    static constexpr std::string_view kMagic = "\x91\x47\x74\x19";
    static constexpr std::int32_t kBlob = -1974; // as the change number

    EntryId id = 0;
    std::uint32_t time = 0; // seconds since 1970
    std::int32_t changeNumber = 0;
    std::uint32_t length = 0;
    std::uint32_t crc = 0;

    bool Matches(std::string_view data) const;
    static std::optional<RecordHeader> FromBytes(std::string_view bytes);
};

// These return a whole record: header, data and padding.
std::string MakeEntryRecord(EntryKind kind, const TBookEntry& entry, std::string_view data);
std::string MakeBlobRecord(std::string_view data);

std::string Serialize(const TAddressItem& contact);
std::string Serialize(const TAddressGroup& group);
std::string Serialize(const TBookControl& control);

// These never fail: they read up to the first field that does not fit. Text that is not UTF-8 is read in the
// legacy code page.
TAddressItem DeserializeContact(std::string_view data);
TAddressGroup DeserializeGroup(std::string_view data);
TBookControl DeserializeControl(std::string_view data);

// What the data of a record looks like, for recovery without an index.
struct KindGuess {
    EntryKind kind;
    bool isAmbiguous = false; // more data follows the end of the contact, so it might be a group
};
std::optional<KindGuess> GuessKind(std::string_view data);

}
