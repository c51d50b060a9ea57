/*
 * Converts the parts of a book file to bytes and back. For writing, a Serialize function produces
 * an entry's data and MakeEntryRecord adds the header, checksum and padding. For reading,
 * RecordHeader::FromBytes and Matches check that frame before a Deserialize function reads the
 * data. Data is a run of fields, each with a code and a length, closed by an end code that depends
 * on the kind of entry, which is also how GuessKind tells the kinds apart.
 */
#include "addrbook/formats/BookRecords.h"

#include <zlib.h>

#include <algorithm>
#include <type_traits>

#include "core/ByteReader.h"
#include "core/Unicode.h"

namespace mailer::addrbook {

namespace {

constexpr std::uint32_t kFileMagic = 0x19988991;
constexpr std::size_t kSmallBlock = 128, kLargeBlock = 1024;
// The value -1 opens the member list in a group but ends a control record, so it can only be read
// with the kind in mind.
constexpr std::int32_t kContactEnd = -90, kGroupMembers = -1, kGroupEnd = -10, kControlEnd = -1;

// The CRC-32 register without the final inversion.
std::uint32_t RecordCrc(std::string_view data) {
    // zlib inverts its result at the end, and this inversion undoes that. Empty data gives
    // 0xFFFFFFFF.
    return ~static_cast<std::uint32_t>(crc32_z(0, reinterpret_cast<const Bytef*>(data.data()), data.size()));
}

std::string MakeRecord(EntryId id, std::uint32_t time, std::int32_t changeNumber, std::string_view data,
                       std::size_t block) {
    // There is always at least one byte of padding: with blocks of 128, 100 bytes become 128, and
    // 128 bytes become 256.
    const std::size_t padded = (data.size() / block + 1) * block;
    std::string bytes;
    bytes.reserve(RecordHeader::kSize + padded);
    ByteWriter writer(bytes);
    // Seven fields of four bytes make up RecordHeader::kSize, and RecordHeader::FromBytes reads
    // them in this order. The checksum covers the data only, not the header or the padding.
    writer.Bytes(RecordHeader::kMagic);
    writer.I32(id);
    writer.U32(time);
    writer.I32(changeNumber);
    writer.U32(static_cast<std::uint32_t>(padded));
    writer.U32(static_cast<std::uint32_t>(data.size()));
    writer.U32(RecordCrc(data));
    writer.Bytes(data);
    writer.Zeros(padded - data.size());
    return bytes;
}

void WriteField(ByteWriter& writer, std::int32_t code, std::string_view text) {
    writer.I32(code);
    writer.U32(static_cast<std::uint32_t>(text.size()));
    writer.Bytes(text);
}

// Calls `visit(code, property)` for the properties of a book in their stored order.
template <class Control, class Visit>
void ForEachProperty(Control& book, Visit visit) {
    // `Control` is const for Serialize and mutable for DeserializeControl. Sharing one list keeps
    // the codes of both the same.
    auto& directory = book.directory;
    visit(0, book.name);
    visit(1, book.notes);
    visit(2, directory.inUse);
    visit(3, directory.host);
    visit(4, directory.login);
    visit(5, directory.user);
    visit(6, directory.password);
    visit(7, book.option);
    visit(8, directory.port);
    visit(9, directory.resultLimit);
    visit(10, directory.base);
    visit(11, directory.timeoutSeconds);
    // Code 13 comes before 12 in the file. Reading goes by code and does not depend on the order,
    // but sorting the list would change the bytes written.
    visit(13, directory.unicode);
    visit(12, book.kind);
    visit(14, book.id);
    visit(15, book.revision);
    visit(16, directory.security);
    visit(17, directory.allowPlainPassword);
}

// Walks {code, length} pairs and returns the number of bytes after `endCode`, if it is reached.
std::optional<std::size_t> WalkTo(std::string_view data, std::int32_t endCode) {
    ByteReader reader(data);
    while (reader.Remaining() >= 4) {
        const std::int32_t code = reader.I32();
        if (code == endCode) return reader.Remaining();
        // In a group the number after -1 counts members of four bytes, not bytes. It is held in 64
        // bits because 0x40000001 * 4 would wrap to 4 in 32 bits.
        const std::uint64_t length = reader.U32();
        reader.Skip(endCode == kGroupEnd && code == kGroupMembers ? length * 4 : length);
    }
    return std::nullopt;
}

}

std::uint64_t BookHeader::IndexOffset(std::int32_t position) const {
    // Both operands are widened before the multiplication, so that large capacities do not
    // overflow. The default header puts the data area at 68 + 256 * 13 = 3396.
    return static_cast<std::uint64_t>(size) + static_cast<std::uint64_t>(position) * IndexRecord::kSize;
}

std::string BookHeader::ToBytes() const {
    std::string bytes;
    ByteWriter writer(bytes);
    writer.U32(kFileMagic);
    for (std::int32_t number : {size, nextId, lastChange, count, capacity}) writer.I32(number);
    // The magic and five numbers take 24 bytes, and 44 zeros fill the header up to 68.
    writer.Zeros(kSize - kUsedSize);
    return bytes;
}

std::optional<BookHeader> BookHeader::FromBytes(std::string_view bytes) {
    ByteReader reader(bytes);
    if (reader.U32() != kFileMagic) return std::nullopt;
    BookHeader header;
    for (std::int32_t* number :
         {&header.size, &header.nextId, &header.lastChange, &header.count, &header.capacity})
        *number = reader.I32();
    // The numbers are checked only after all reads, so Ok() covers a short input as well. The
    // capacity needs no sign check of its own: it is at least the count, which is not negative.
    if (!reader.Ok() || header.size < std::int32_t{kUsedSize} || header.count < 0 ||
        header.count > header.capacity || header.nextId < 0 || header.lastChange < 0)
        return std::nullopt;
    return header;
}

std::string IndexRecord::ToBytes() const {
    std::string bytes;
    ByteWriter writer(bytes);
    writer.I32(id);
    writer.I32(changeNumber);
    writer.U32(offset);
    writer.U8(static_cast<std::uint8_t>(kind));
    return bytes;
}

IndexRecord IndexRecord::FromBytes(std::string_view bytes) {
    // A short input is not reported here, so the caller must pass at least kSize bytes.
    ByteReader reader(bytes);
    IndexRecord record;
    record.id = reader.I32();
    record.changeNumber = reader.I32();
    record.offset = reader.U32();
    const auto kind = EntryKind{reader.U8()};
    // Any other kind byte, such as 2, is read as a contact.
    record.kind = kind == EntryKind::Group || kind == EntryKind::Control ? kind : EntryKind::Contact;
    return record;
}

// `data` must be exactly `length` bytes, without the padding.
bool RecordHeader::Matches(std::string_view data) const { return RecordCrc(data) == crc; }

std::optional<RecordHeader> RecordHeader::FromBytes(std::string_view bytes) {
    ByteReader reader(bytes);
    if (reader.Bytes(kMagic.size()) != kMagic) return std::nullopt;
    RecordHeader header;
    header.id = reader.I32();
    header.time = reader.U32();
    header.changeNumber = reader.I32();
    // The header does not keep this size, so a reader cannot step from record to record with it.
    // ScanRecords searches for the next magic instead.
    reader.Skip(4); // the padded size
    header.length = reader.U32();
    header.crc = reader.U32();
    return reader.Ok() ? std::optional(header) : std::nullopt;
}

std::string MakeEntryRecord(EntryKind kind, const TBookEntry& entry, std::string_view data) {
    // The file has 32 unsigned bits for the time: moments before 1970 become 0, and those too late
    // for the field become its largest value.
    const auto time = std::clamp<std::int64_t>(entry.modified.time_since_epoch().count(), 0, UINT32_MAX);
    return MakeRecord(entry.id, static_cast<std::uint32_t>(time), entry.changeNumber, data,
                      kind == EntryKind::Group ? kLargeBlock : kSmallBlock);
}

std::string MakeBlobRecord(std::string_view data) {
    // The header carries no id, because a blob is known by its offset in the data area. The change
    // number alone marks it as a blob.
    return MakeRecord(0, 0, RecordHeader::kBlob, data, kLargeBlock);
}

std::string Serialize(const TAddressItem& contact) {
    std::string data;
    ByteWriter writer(data);
    const auto write = [&](int code) {
        // Empty fields are left out, so a reader cannot tell an empty field from one that was
        // never stored.
        if (const std::string text = contact.GetField(code); !text.empty()) WriteField(writer, code, text);
    };
    for (int code = Field::FirstStored; code <= Field::LastStored; ++code) write(code);
    for (int code : {Field::Addresses, Field::Photo, Field::Certificate}) write(code);
    writer.I32(kContactEnd);
    return data;
}

TAddressItem DeserializeContact(std::string_view data) {
    TAddressItem contact;
    contact.SetFlag(ContactFlag::Option, false);
    contact.SetFlag(ContactFlag::NoNameSplitting, true);
    std::string_view defaultIndex; // It is stored before the addresses that it refers to.
    ByteReader reader(data);
    // Data without an end code also ends the loop, as reading beyond it makes Ok() false. A field
    // that is cut short is dropped, and one with an unknown code is read past.
    for (std::int32_t code; (code = reader.I32()) != kContactEnd;) {
        const std::string_view rawText = reader.Bytes(reader.U32());
        if (!reader.Ok()) break;
        if (code == Field::DefaultIndex)
            defaultIndex = rawText;
        else if ((code >= Field::FirstStored && code <= Field::LastStored) || code == Field::Addresses ||
                 code == Field::Photo || code == Field::Certificate)
            contact.SetField(code, TextOfBytes(rawText));
    }
    // Set after the loop, when the addresses are in place.
    contact.SetField(Field::DefaultIndex, defaultIndex);
    contact.SetFlag(ContactFlag::NoNameSplitting, false);
    contact.SetFullName(contact.DisplayName());
    return contact;
}

std::string Serialize(const TAddressGroup& group) {
    std::string data;
    ByteWriter writer(data);
    for (int code = 0; code <= GroupField::LastStored; ++code)
        if (const std::string text = group.GetField(code); !text.empty()) WriteField(writer, code, text);
    // The list is written even if it is empty. Three members give -1, 3 and then 12 bytes of ids.
    writer.I32(kGroupMembers);
    writer.U32(static_cast<std::uint32_t>(group.Members().size()));
    for (EntryId member : group.Members()) writer.I32(member);
    writer.I32(kGroupEnd);
    return data;
}

TAddressGroup DeserializeGroup(std::string_view data) {
    TAddressGroup group;
    group.flags = 0;
    std::vector<EntryId> members;
    ByteReader reader(data);
    for (std::int32_t code; (code = reader.I32()) != kGroupEnd && reader.Ok();) {
        if (code == kGroupMembers) {
            // A later list replaces an earlier one. The loop also stops when the bytes run out, so
            // a count of a million with 12 bytes left gives three members.
            members.clear();
            for (std::int32_t n = reader.I32(); n > 0 && reader.Remaining() >= 4; --n)
                members.push_back(reader.I32());
        } else if (code >= 0 && code <= GroupField::LastStored) {
            const std::string_view rawText = reader.Bytes(reader.U32());
            if (reader.Ok()) group.SetField(code, TextOfBytes(rawText));
        }
    }
    group.SetMembers(std::move(members));
    return group;
}

std::string Serialize(const TBookControl& control) {
    std::string data;
    ByteWriter writer(data);
    const auto write = [&]<class T>(std::int32_t code, const T& value) {
        // Texts are written even when empty, unlike those of contacts and groups. Everything else
        // becomes a 32-bit number: port 389 is stored as 8, 4, 389.
        if constexpr (std::is_same_v<T, std::string>) {
            WriteField(writer, code, value);
        } else {
            for (std::int32_t number : {code, 4, static_cast<std::int32_t>(value)}) writer.I32(number);
        }
    };
    ForEachProperty(control, write);
    // This end code is followed by a length and a value like any other number, so it takes 12
    // bytes.
    write(kControlEnd, 0);
    return data;
}

TBookControl DeserializeControl(std::string_view data) {
    TBookControl control;
    ByteReader reader(data);
    while (reader.Remaining() >= 8) {
        const std::int32_t code = reader.I32(), length = reader.I32();
        // A negative code covers the end code too.
        if (code < 0 || length < 0) break;
        // A last text that is cut short is kept as far as it goes.
        const std::size_t available = std::min<std::size_t>(length, reader.Remaining());
        bool isKnown = false;
        ForEachProperty(control, [&]<class T>(std::int32_t at, T& value) {
            if (at != code) return;
            isKnown = true;
            if constexpr (std::is_same_v<T, std::string>)
                value = TextOfBytes(reader.Bytes(available));
            else
                value = static_cast<T>(reader.I32());
        });
        if (!isKnown) reader.Skip(available);
    }
    return control;
}

std::optional<KindGuess> GuessKind(std::string_view data) {
    // The walk for a contact takes a group's member count for a length in bytes, so it can land
    // among the ids and meet -90 by chance. Data left after the end is the sign of that.
    if (const auto rest = WalkTo(data, kContactEnd)) return KindGuess{EntryKind::Contact, *rest > 0};
    // Must be tried before the control record: the -1 that opens a member list would pass for the
    // end of one.
    if (WalkTo(data, kGroupEnd)) return KindGuess{EntryKind::Group};
    if (WalkTo(data, kControlEnd)) return KindGuess{EntryKind::Control};
    return std::nullopt;
}

}
