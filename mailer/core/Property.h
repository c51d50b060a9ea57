#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>

namespace mailer {

// These values are stored in files.
enum class PropertyKind : std::uint8_t {
    None = 0,
    Text = 1,
    Integer = 2,
    Integer64 = 3,
    Boolean = 4,
    Binary = 5,
    Float = 6,
    Object = 7
};

// A binary value in a property bag, as distinct from text.
struct Binary {
    std::string bytes;
    bool operator==(const Binary&) const = default;
};

template <class T>
constexpr PropertyKind KindOf() {
    if constexpr (std::is_same_v<T, std::string>)
        return PropertyKind::Text;
    else if constexpr (std::is_same_v<T, bool>)
        return PropertyKind::Boolean;
    else if constexpr (std::is_same_v<T, std::int32_t>)
        return PropertyKind::Integer;
    else if constexpr (std::is_same_v<T, std::int64_t>)
        return PropertyKind::Integer64;
    else if constexpr (std::is_same_v<T, double>)
        return PropertyKind::Float;
    else if constexpr (std::is_same_v<T, Binary>)
        return PropertyKind::Binary;
    else
        static_assert(!sizeof(T), "no such kind of property");
}

// A typed name for a stored property number. An owner's properties are listed in a table that dialogs, backup
// and tests iterate over:
//
//     namespace AccountProperty {
//     inline constexpr Property<std::string> SmtpHost{33182, "SmtpHost"};
//     inline constexpr Property<std::int32_t> SmtpPort{33152, "SmtpPort", 25};
//     inline constexpr auto kAll = PropertyTable(SmtpHost, SmtpPort);
//     }
template <class T>
struct Property {
    using Type = T;
    using Default =
        std::conditional_t<std::is_same_v<T, std::string> || std::is_same_v<T, Binary>, std::string_view, T>;

    std::uint32_t number;
    std::string_view name;
    Default defaultValue{};
};

struct PropertyInfo {
    std::uint32_t number = 0;
    std::string_view name;
    PropertyKind kind = PropertyKind::None;
    std::int64_t defaultNumber = 0; // for integers and booleans
    std::string_view defaultText;   // for texts

    template <class T>
    constexpr explicit PropertyInfo(const Property<T>& property)
        : number(property.number), name(property.name), kind(KindOf<T>()) {
        if constexpr (std::is_integral_v<T>) defaultNumber = property.defaultValue;
        if constexpr (std::is_same_v<T, std::string>) defaultText = property.defaultValue;
    }
};

template <class... Types>
constexpr std::array<PropertyInfo, sizeof...(Types)> PropertyTable(const Property<Types>&... properties) {
    return {PropertyInfo(properties)...};
}

}
