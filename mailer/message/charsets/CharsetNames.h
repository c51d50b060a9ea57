#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "message/charsets/Charset.h"

// Charset menus, defaults and code page numbers.
namespace mailer {

// An item of a charset menu. BuildCharsetMenuList takes the stored setting, names separated by "\", skips
// unknown names and sorts by text. Unavailable charsets are listed but must not be selectable.
struct CharsetMenuItem {
    std::string text;
    const Charset* charset;
};
std::vector<CharsetMenuItem> BuildCharsetMenuList(std::string_view names);

// Returns the first charset that can encode the whole text: ASCII, a Windows code page, or UTF-8.
const Charset& SuggestCharset(std::string_view text);

// Selects the charset in which 8-bit text without a label is read, unless it is valid UTF-8. If `name` is
// empty or unknown, the traditional code page of the language ("ru_RU") is used.
void ChooseLegacyCharset(std::string_view name, std::string_view language);
// Returns the number of the code page that was chosen.
std::uint32_t LegacyCodePage();
// Returns the DOS code page of the same languages, or LegacyCodePage() if there is none.
std::uint32_t DosCodePage();

// Returns the Windows code page that stands for the name in other programs' files, or 0.
std::uint32_t CharsetNameToCodePage(std::string_view name);

}
