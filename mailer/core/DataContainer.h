#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "core/Property.h"

namespace mailer {

// The property bag that stored objects are: values by 32-bit number. What was never set reads as empty, 0 or
// false, or as its property's default. A bag is used by one thread at a time.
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

    // By number, where the table of properties is walked. Reading converts between the kinds: a text holding
    // a number gives that number, "1", "YES", "ON" and "OK" are true.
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
    // Keeps the kind that a present value has, converting the text to it.
    void SetFromText(std::uint32_t id, std::string_view text);

    bool HasProperty(std::uint32_t id) const { return Find(id) != nullptr; }
    const Value* Find(std::uint32_t id) const;
    void Remove(std::uint32_t id);
    void Clear();
    std::size_t Count() const { return entries_.size(); }

    // Every property of the source with first <= id <= last comes in under id + shift (shift may be
    // negative).
    void CopyRangeFrom(const TDataContainer& source, std::uint32_t first, std::uint32_t last,
                       std::int64_t shift);
    // All properties replaced by the source's.
    void AssignProperties(const TDataContainer& source);
    bool SameProperties(const TDataContainer& other) const { return entries_ == other.entries_; }

    // The stored form: stable, and skipping kinds that a later version may add. Reading takes all or nothing:
    // on any contradiction it answers false and leaves the bag empty.
    std::string ToBytes() const;
    bool FromBytes(std::string_view bytes);

    // Set by every change, cleared by whoever stores the bag.
    bool Modified() const { return modified_; }
    void SetModified(bool modified) { modified_ = modified; }

    struct Entry {
        std::uint32_t id;
        Value value;
        bool operator==(const Entry&) const = default;
    };
    // In the order of their numbers.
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
