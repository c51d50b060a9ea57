/*
 * Holds typed values in one vector sorted by number, so that lookups can use binary search and
 * bags can be compared entry by entry. Reads go through Find and then Convert, which turns the
 * stored kind into the one asked for. Changes go through Place, which keeps the order, and leave
 * modified_ alone when they find nothing to change. ToBytes and FromBytes rely on the same order
 * and on the numeric values of the kinds.
 */
#include "core/DataContainer.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cstdio>

#include "core/Ascii.h"
#include "core/ByteReader.h"

namespace mailer {

namespace {

// Stored form: this mark, the number of entries, then for each its number, kind, length and bytes.
constexpr std::uint32_t kMark = 0x31474142; // "BAG1"

// Tries an integer first, because a double loses digits above 2^53, then a real number cut towards
// zero: "12.7" gives 12 and "1e3" gives 1000. The whole trimmed text must be a number, so "12 kg"
// and empty text give 0.
std::int64_t NumberOf(std::string_view text) {
    text = Trim(text);
    std::int64_t number = 0;
    const auto [end, failure] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (failure == std::errc() && end == text.data() + text.size()) return number;
    double real = 0;
    const auto parsed = std::from_chars(text.data(), text.data() + text.size(), real);
    const bool whole = parsed.ec == std::errc() && parsed.ptr == text.data() + text.size();
    // The bounds lie just inside the 64-bit range of about 9.22e18, because casting a double
    // outside that range is undefined. NaN fails both comparisons and gives 0.
    return whole && real > -9e18 && real < 9e18 ? static_cast<std::int64_t>(real) : 0;
}

bool IsTrue(std::string_view text) {
    for (const std::string_view yes : {"1", "YES", "ON", "OK", "TRUE"})
        if (EqualNoCase(text, yes)) return true;
    return false;
}

// Merges lambdas into one visitor for std::visit. Each one takes its alternative by exact type, so
// that bool, the integers and double do not compete through implicit conversions.
template <class... Functions>
struct Overloaded : Functions... {
    using Functions::operator()...;
};
template <class... Functions>
Overloaded(Functions...) -> Overloaded<Functions...>;

// The alternatives of Value must stand in the order of PropertyKind, which counts from 1:
// std::string has index 0 and gives kind 1. ToBytes stores this number, so reordering would change
// how existing data is read.
PropertyKind KindOfValue(const TDataContainer::Value& value) {
    return static_cast<PropertyKind>(value.index() + 1);
}

}

template <>
std::string TDataContainer::Convert<std::string>(const Value& value) {
    return std::visit(Overloaded{[](const std::string& text) { return text; },
                                 [](std::int32_t number) { return std::to_string(number); },
                                 [](std::int64_t number) { return std::to_string(number); },
                                 [](bool yes) { return std::string(yes ? "1" : "0"); },
                                 [](const Binary& binary) { return binary.bytes; },
                                 [](double number) {
                                     char text[32];
                                     // Fifteen digits show 0.1 as "0.1", where 17 would show
                                     // 0.10000000000000001. A long result such as
                                     // -1.23456789012345e-300 has 22 characters and fits.
                                     std::snprintf(text, sizeof text, "%.15g", number);
                                     return std::string(text);
                                 },
                                 [](const Object&) { return std::string(); }},
                      value);
}

template <>
std::int64_t TDataContainer::Convert<std::int64_t>(const Value& value) {
    return std::visit(
        Overloaded{[](const std::string& text) { return NumberOf(text); },
                   [](std::int32_t number) { return std::int64_t{number}; },
                   [](std::int64_t number) { return number; }, [](bool yes) { return std::int64_t{yes}; },
                   [](const Binary&) { return std::int64_t{0}; },
                   [](double number) {
                       return number > -9e18 && number < 9e18 ? static_cast<std::int64_t>(number) : 0;
                   },
                   [](const Object&) { return std::int64_t{0}; }},
        value);
}

template <>
std::int32_t TDataContainer::Convert<std::int32_t>(const Value& value) {
    // Keeps the low 32 bits without clamping, so 4294967297 becomes 1.
    return static_cast<std::int32_t>(Convert<std::int64_t>(value));
}

template <>
bool TDataContainer::Convert<bool>(const Value& value) {
    if (const auto* text = std::get_if<std::string>(&value)) return IsTrue(*text);
    if (const auto* object = std::get_if<Object>(&value)) return *object != nullptr;
    return Convert<std::int64_t>(value) != 0;
}

template <>
double TDataContainer::Convert<double>(const Value& value) {
    if (const auto* number = std::get_if<double>(&value)) return *number;
    if (const auto* text = std::get_if<std::string>(&value)) {
        double number = 0;
        // Unlike NumberOf, this accepts a leading number and ignores what follows, so "1.5 kg"
        // gives 1.5. Without a number at the start, from_chars leaves the 0 untouched.
        std::from_chars(text->data(), text->data() + text->size(), number);
        return number;
    }
    return static_cast<double>(Convert<std::int64_t>(value));
}

template <>
Binary TDataContainer::Convert<Binary>(const Value& value) {
    return Binary{Convert<std::string>(value)};
}

// Returns the entry with this number or, if there is none, the position where it belongs. Callers
// must therefore check for the end and compare the id themselves.
std::vector<TDataContainer::Entry>::iterator TDataContainer::Place(std::uint32_t id) {
    if (entries_.empty() || entries_.back().id < id) return entries_.end();
    return std::lower_bound(entries_.begin(), entries_.end(), id,
                            [](const Entry& entry, std::uint32_t wanted) { return entry.id < wanted; });
}

const TDataContainer::Value* TDataContainer::Find(std::uint32_t id) const {
    // Place changes nothing; the cast only lets the const lookup share it. The returned pointer is
    // valid until the bag next changes.
    const auto place = const_cast<TDataContainer*>(this)->Place(id);
    return place != entries_.end() && place->id == id ? &place->value : nullptr;
}

std::string TDataContainer::GetText(std::uint32_t id) const { return Get(Property<std::string>{id, {}}); }
std::int32_t TDataContainer::GetInteger(std::uint32_t id) const {
    return Get(Property<std::int32_t>{id, {}});
}
std::int64_t TDataContainer::GetInteger64(std::uint32_t id) const {
    return Get(Property<std::int64_t>{id, {}});
}
bool TDataContainer::GetBoolean(std::uint32_t id) const { return Get(Property<bool>{id, {}}); }
std::string TDataContainer::GetBinary(std::uint32_t id) const { return GetText(id); }

// Inserts at the position that Place found, which keeps the order the binary search needs. A value
// of another kind counts as a change, even if it stands for the same number.
void TDataContainer::SetValue(std::uint32_t id, Value value) {
    const auto place = Place(id);
    if (place == entries_.end() || place->id != id)
        entries_.insert(place, {id, std::move(value)});
    else if (place->value == value)
        return;
    else
        place->value = std::move(value);
    modified_ = true;
}

void TDataContainer::SetFromText(std::uint32_t id, std::string_view text) {
    // The existing kind decides the conversion: "12" becomes 12 over an Integer but false over a
    // Boolean. A missing entry, or one that holds an object, becomes text.
    const Value* present = Find(id);
    switch (present ? KindOfValue(*present) : PropertyKind::Text) {
        case PropertyKind::Integer:
            return SetValue(id, static_cast<std::int32_t>(NumberOf(text)));
        case PropertyKind::Integer64:
            return SetValue(id, NumberOf(text));
        case PropertyKind::Boolean:
            return SetValue(id, IsTrue(text));
        case PropertyKind::Float:
            return SetValue(id, Convert<double>(Value(std::string(text))));
        case PropertyKind::Binary:
            return SetValue(id, Binary{std::string(text)});
        default:
            return SetValue(id, std::string(text));
    }
}

void TDataContainer::Remove(std::uint32_t id) {
    const auto place = Place(id);
    if (place == entries_.end() || place->id != id) return;
    entries_.erase(place);
    modified_ = true;
}

void TDataContainer::Clear() {
    modified_ |= !entries_.empty();
    entries_.clear();
}

// With the range 100 to 199 and a shift of 1000, entry 105 lands on 1105. Values at the target
// numbers are overwritten and other entries stay.
void TDataContainer::CopyRangeFrom(const TDataContainer& source, std::uint32_t first, std::uint32_t last,
                                   std::int64_t shift) {
    const std::vector<Entry> copied = source.entries_; // the source may be this bag
    for (const Entry& entry : copied)
        if (entry.id >= first && entry.id <= last)
            SetValue(static_cast<std::uint32_t>(entry.id + shift), entry.value);
}

void TDataContainer::AssignProperties(const TDataContainer& source) {
    if (entries_ == source.entries_) return;
    entries_ = source.entries_;
    modified_ = true;
}

std::string TDataContainer::ToBytes() const {
    std::string bytes;
    bytes.reserve(8 + entries_.size() * 24);
    ByteWriter out(bytes);
    out.U32(kMark);
    // Objects must be left out of the count as they are out of the loop below, or FromBytes would
    // look for entries that were not written.
    out.U32(static_cast<std::uint32_t>(std::count_if(entries_.begin(), entries_.end(), [](const Entry& e) {
        return KindOfValue(e.value) != PropertyKind::Object;
    })));
    for (const Entry& entry : entries_) {
        const PropertyKind kind = KindOfValue(entry.value);
        if (kind == PropertyKind::Object) continue;
        out.U32(entry.id);
        out.U8(static_cast<std::uint8_t>(kind));
        const auto sized = [&](std::string_view content) {
            out.U32(static_cast<std::uint32_t>(content.size()));
            out.Bytes(content);
        };
        std::visit(
            Overloaded{sized, [&](const Binary& binary) { sized(binary.bytes); },
                       [&](std::int32_t number) { out.U32(4), out.I32(number); },
                       [&](std::int64_t number) { out.U32(8), out.I64(number); },
                       [&](bool yes) { out.U32(1), out.U8(yes); },
                       [&](double number) { out.U32(8), out.U64(std::bit_cast<std::uint64_t>(number)); },
                       [](const Object&) {}},
            entry.value);
    }
    return bytes;
}

bool TDataContainer::FromBytes(std::string_view bytes) {
    entries_.clear();
    modified_ = false;
    ByteReader in(bytes);
    if (in.U32() != kMark) return false;
    const std::uint32_t count = in.U32();
    std::vector<Entry> entries;
    // An entry takes at least 9 bytes: 4 for its number, 1 for its kind and 4 for its length. With
    // 90 bytes left, at most 10 entries are reserved, however large a damaged count is.
    entries.reserve(std::min<std::size_t>(count, in.Remaining() / 9));
    for (std::uint32_t i = 0; i < count && in.Ok(); ++i) {
        const std::uint32_t id = in.U32();
        const auto kind = static_cast<PropertyKind>(in.U8());
        const std::string_view content = in.Bytes(in.U32());
        ByteReader value(content);
        // Numbers must rise strictly, because Place searches without checking the order. This also
        // rejects duplicates.
        if (!in.Ok() || (!entries.empty() && entries.back().id >= id)) return false;
        switch (kind) {
            case PropertyKind::Text:
                entries.push_back({id, std::string(content)});
                break;
            case PropertyKind::Integer:
                entries.push_back({id, value.I32()});
                break;
            case PropertyKind::Integer64:
                entries.push_back({id, value.I64()});
                break;
            case PropertyKind::Boolean:
                entries.push_back({id, value.U8() != 0});
                break;
            case PropertyKind::Binary:
                entries.push_back({id, Binary{std::string(content)}});
                break;
            case PropertyKind::Float:
                entries.push_back({id, std::bit_cast<double>(value.U64())});
                break;
            default:
                break; // from a later version
        }
        // Each content has its own reader, so a length too short for its kind fails here, and one
        // too long cannot shift the next entry.
        if (!value.Ok()) return false;
    }
    if (!in.Ok() || in.Remaining() != 0) return false;
    entries_ = std::move(entries);
    return true;
}

}
