#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/DataContainer.h"
#include "core/Property.h"

namespace mailer {

// A user-defined character set: a byte map onto a Windows code page.
struct UserCharset {
    using Map = std::array<unsigned char, 256>;

    std::string name;
    std::string description; // shown in menus; a table without one is not used
    std::uint32_t id = 0;    // also accepted as a stored key
    std::int32_t fontCharset = 0;
    std::uint32_t codePage = 0; // 0 means that of the font charset
    std::optional<Map> decode;  // Charset to code page. If unset, bytes are unchanged.
    std::optional<Map> encode;  // Code page to charset. If unset, it is derived from `decode`.
};

// The stored form, one bag for each table.
namespace UserCharsetProperty {
inline constexpr Property<std::string> Name{1, "Name"};
inline constexpr Property<std::int32_t> FontCharset{2, "FontCharset"};
inline constexpr Property<std::int32_t> CodePage{3, "CodePage"};
inline constexpr Property<std::string> Description{4, "Description"};
inline constexpr Property<std::int32_t> Id{5, "Id"};
inline constexpr Property<Binary> Decode{6, "Decode"};
inline constexpr Property<Binary> Encode{7, "Encode"};
inline constexpr Property<bool> HasDecode{8, "HasDecode"};
inline constexpr Property<bool> HasEncode{9, "HasEncode"};
}

UserCharset UserCharsetFrom(const TDataContainer& bag);
void StoreUserCharset(const UserCharset& table, TDataContainer& bag);

// Replaces the user's tables for all threads. Tables with the name of a built-in charset are ignored.
void SetUserCharsets(std::vector<UserCharset> tables);

// Returns the code page of a Windows font character set, or 0.
std::uint32_t FontCharsetToCodePage(std::int32_t fontCharset);

}
