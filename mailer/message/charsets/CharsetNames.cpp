#include "message/charsets/CharsetNames.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/NameTable.h"
#include "core/Unicode.h"

namespace mailer {

namespace {

// Where a name's number is not that of its charset in the catalogue.
constexpr auto kCodePages = MakeNameTable<std::uint32_t>({
    {"us-ascii", 20127},
    {"iso-8859-8", 1255},
    {"visual", 1255},
    {"iso_8859-8-i", 1255},
    {"euc-kr", 949},
    {"csEUCKR", 949},
    {"iso-2022-jp", 50222},
    {"_iso-2022-jp$SIO", 50222},
    {"csISO2022JP", 50221},
    {"_iso-2022-jp", 50221},
    {"latin5", 28599},
    {"iso-ir-148", 28599},
    {"csISO", 28605},
    {"ISO_8859-9", 28599},
    {"ISO_8859-9:1989", 28599},
});

struct PageName {
    std::uint32_t codePage;
    const char* name;
};

// Where a number's name is not that of its charset in the catalogue.
constexpr PageName kPageNames[] = {
    {862, "DOS-862"},          {10004, "x-mac-arabic"}, {10005, "x-mac-hebrew"},    {10006, "x-mac-greek"},
    {10007, "x-mac-cyrillic"}, {10029, "x-mac-ce"},     {10079, "x-mac-icelandic"}, {20127, "us-ascii"},
    {50221, "csISO2022JP"},    {50222, "iso-2022-jp"},
};

}

std::vector<CharsetMenuItem> BuildCharsetMenuList(std::string_view names) {
    std::vector<CharsetMenuItem> items;
    for (std::string_view name : Split(names, '\\'))
        if (const Charset* charset = FindCharset(name)) items.push_back({charset->DisplayText(), charset});
    std::sort(items.begin(), items.end(), [](const CharsetMenuItem& a, const CharsetMenuItem& b) {
        return CompareText(a.text, b.text) < 0;
    });
    return items;
}

const Charset& SuggestCharset(std::string_view text) {
    for (const char* name : {"us-ascii", "windows-1250", "windows-1251", "windows-1252", "windows-1253",
                             "windows-1254", "windows-1255", "windows-1256", "windows-1257", "windows-1258"})
        if (const Charset* charset = FindCharset(name); charset && charset->CanEncode(text)) return *charset;
    return Utf8Charset();
}

std::uint32_t CharsetNameToCodePage(std::string_view name) {
    if (const auto codePage = kCodePages.Find(Trim(name))) return *codePage;
    const Charset* charset = FindCharset(name);
    return charset ? charset->CodePage() : 0;
}

std::string CodePageToCharsetName(std::uint32_t codePage) {
    for (const PageName& page : kPageNames)
        if (page.codePage == codePage) return page.name;
    if (codePage >= 1250 && codePage <= 1258) return "Windows-" + std::to_string(codePage);
    const Charset* charset = FindCharsetByCodePage(codePage);
    return charset ? charset->Name() : "CP" + std::to_string(codePage);
}

}
