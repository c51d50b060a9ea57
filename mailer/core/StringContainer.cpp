/*
 * Keeps byte strings in one flat string of records and finds them by walking from the front.
 * Changes splice that string, so a lookup costs more the further back its key lies. The stored
 * form is the same string behind three numbers; reading it first checks that the records fill it
 * exactly, which all later walks rely on.
 */
#include "core/StringContainer.h"

#include "core/ByteReader.h"

namespace mailer {

namespace {

constexpr std::size_t kTextHead = 8;

std::uint32_t NumberAt(std::string_view bytes, std::size_t at) {
    return ByteReader(bytes.substr(at, 4)).U32();
}

}

// The size of records_ stands for an absent key. A record with a 3-byte value takes 8 + 3 = 11
// bytes, so the next one starts 11 further on.
std::size_t TStringContainer::FindRecord(std::uint32_t key) const {
    std::size_t at = 0;
    while (at < records_.size() && NumberAt(records_, at) != key)
        at += kTextHead + NumberAt(records_, at + 4);
    return at;
}

std::string_view TStringContainer::Get(std::uint32_t key) const {
    const std::size_t at = FindRecord(key);
    return at < records_.size()
               ? std::string_view(records_).substr(at + kTextHead, NumberAt(records_, at + 4))
               : std::string_view();
}

void TStringContainer::Set(std::uint32_t key, std::string_view value) {
    std::string record;
    if (!value.empty()) {
        ByteWriter out(record);
        out.U32(key);
        out.U32(static_cast<std::uint32_t>(value.size()));
        out.Bytes(value);
    }
    const std::size_t at = FindRecord(key);
    const std::size_t old = at < records_.size() ? kTextHead + NumberAt(records_, at + 4) : 0;
    // For an absent key this replaces nothing at the end, which appends; an empty record erases
    // the old one.
    records_.replace(at, old, record);
    if (key >= nextKey_ && !value.empty()) nextKey_ = key + 1;
}

void TStringContainer::Clear() {
    records_.clear();
    nextKey_ = 0;
}

std::string TStringContainer::ToBytes() const {
    std::string bytes;
    ByteWriter out(bytes);
    out.U32(static_cast<std::uint32_t>(records_.size()));
    out.U32(static_cast<std::uint32_t>(records_.size()));
    out.U32(nextKey_);
    out.Bytes(records_);
    return bytes;
}

bool TStringContainer::FromBytes(std::string_view& bytes) {
    // A failure leaves the container empty and `bytes` not advanced.
    Clear();
    ByteReader in(bytes);
    const std::uint32_t size = in.U32(), capacity = in.U32(), nextKey = in.U32();
    const std::string_view records = in.Bytes(size);
    if (!in.Ok() || size > capacity) return false;
    for (ByteReader check(records); check.Remaining() > 0;) {
        check.U32();
        check.Skip(check.U32());
        if (!check.Ok()) return false;
    }
    records_ = records;
    nextKey_ = nextKey;
    bytes.remove_prefix(in.Position());
    return true;
}

}
