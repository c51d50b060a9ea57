#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "message/charsets/Charset.h"

// Character sets as lists and as numbers.
namespace mailer {

// What charset menus show, in the order of their texts. `names` is the setting as it is stored, parted by
// "\"; names that mean nothing here are left out. Items that are not available are for showing, not for
// choosing.
struct CharsetMenuItem {
    std::string text;
    const Charset* charset;
};
std::vector<CharsetMenuItem> BuildCharsetMenuList(std::string_view names);

// The smallest charset that carries a whole text: ASCII, one of the Windows code pages, or UTF-8.
const Charset& SuggestCharset(std::string_view text);

// The Windows numbers of charsets, for files and programs that know them by those; 0 for a name without one,
// "CP" and the number for a number without a name.
std::uint32_t CharsetNameToCodePage(std::string_view name);
std::string CodePageToCharsetName(std::uint32_t codePage);

}
