#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "core/Property.h"

namespace mailer {

// A property bag: values indexed by a 32-bit number. An unset value reads as its property's default, or as
// empty, 0 or false. Not thread-safe.
class TDataContainer {
public:
    using Object = std::shared_ptr<void>; // lives for this run only; never stored
    using Value = std::variant<std::string, std::int32_t, std::int64_t, bool, Binary, double, Object>;

    virtual ~TDataContainer() = default;

    template <class T>
    T Get(const Property<T>& property) const {
        if (const Value* value = Find(property.number)) return Convert<T>(*value);
        if constexpr (std::is_same_v<T, Binary>)
            return Binary{std::string(property.defaultValue)};
        else
            return T(property.defaultValue);
    }
    template <class T>
    void Set(const Property<T>& property, std::type_identity_t<T> value) {
        SetValue(property.number, std::move(value));
    }

    // Access by number, for code that iterates over a property table. Values are converted between kinds:
    // numeric text yields its number, and "1", "YES", "ON" and "OK" are true.
    std::string GetText(std::uint32_t id) const;
    std::int32_t GetInteger(std::uint32_t id) const;
    std::int64_t GetInteger64(std::uint32_t id) const;
    bool GetBoolean(std::uint32_t id) const;
    std::string GetBinary(std::uint32_t id) const;
    template <class T>
    std::shared_ptr<T> GetObject(std::uint32_t id) const {
        const Value* value = Find(id);
        const Object* object = value ? std::get_if<Object>(value) : nullptr;
        return object ? std::static_pointer_cast<T>(*object) : nullptr;
    }

    void SetValue(std::uint32_t id, Value value);
    // Sets a value from text, converted to the kind of the existing value.
    void SetFromText(std::uint32_t id, std::string_view text);

    bool HasProperty(std::uint32_t id) const { return Find(id) != nullptr; }
    const Value* Find(std::uint32_t id) const;
    void Remove(std::uint32_t id);
    void Clear();
    std::size_t Count() const { return entries_.size(); }

    // Copies each property with first <= id <= last to id + shift. The shift may be negative.
    void CopyRangeFrom(const TDataContainer& source, std::uint32_t first, std::uint32_t last,
                       std::int64_t shift);
    // Replaces all properties with those of the source.
    void AssignProperties(const TDataContainer& source);
    bool SameProperties(const TDataContainer& other) const { return entries_ == other.entries_; }

    // The serialised form. Reading skips kinds added by later versions; on malformed input it returns false
    // and leaves the bag empty.
    std::string ToBytes() const;
    bool FromBytes(std::string_view bytes);

    // Every change sets this flag; the code that stores the bag clears it.
    bool Modified() const { return modified_; }
    void SetModified(bool modified) { modified_ = modified; }

    struct Entry {
        std::uint32_t id;
        Value value;
        bool operator==(const Entry&) const = default;
    };
    // Returns the entries sorted by number.
    const std::vector<Entry>& Entries() const { return entries_; }

private:
    template <class T>
    static T Convert(const Value& value);
    std::vector<Entry>::iterator Place(std::uint32_t id);

    std::vector<Entry> entries_;
    bool modified_ = false;
};

template <>
std::string TDataContainer::Convert<std::string>(const Value& value);
template <>
std::int32_t TDataContainer::Convert<std::int32_t>(const Value& value);
template <>
std::int64_t TDataContainer::Convert<std::int64_t>(const Value& value);
template <>
bool TDataContainer::Convert<bool>(const Value& value);
template <>
double TDataContainer::Convert<double>(const Value& value);
template <>
Binary TDataContainer::Convert<Binary>(const Value& value);

}
