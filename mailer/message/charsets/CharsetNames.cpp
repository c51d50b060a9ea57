/*
 * Works out which charset or code page fits a name, a language or a text, and keeps the legacy
 * code page of the whole program. ChooseLegacyCharset sets that page from a usable charset or else
 * from the language; LegacyCodePage and DosCodePage read it. Names are resolved by FindCharset,
 * but CharsetNameToCodePage asks its own table of exceptions first.
 */
#include "message/charsets/CharsetNames.h"

#include <algorithm>
#include <atomic>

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

struct LegacyCharset {
    std::string_view name;
    std::string_view languages; // Separated by spaces. The first row that matches is used.
};

// The row with zh_TW must stay above the one with zh, which would match it as well: the character
// after "zh" is "_" and not a letter.
constexpr LegacyCharset kLegacyCharsets[] = {
    {"windows-1250", "bs cs hr hu pl ro sk sl sq"},
    {"windows-1251", "be bg kk ky mk mn ru sr tt uk"},
    {"windows-1253", "el"},
    {"windows-1254", "az tr uz"},
    {"windows-1255", "he yi"},
    {"windows-1256", "ar fa ur"},
    {"windows-1257", "et lt lv"},
    {"windows-1258", "vi"},
    {"windows-874", "th"},
    {"windows-31j", "ja"},
    {"windows-949", "ko"},
    {"windows-950", "zh_TW zh_HK zh_MO"},
    {"gb18030", "zh"},
};

// Atomic, so that it can be read while another thread chooses a new one.
std::atomic<std::uint32_t> legacyCodePage = 1252;

std::string_view LegacyCharsetOf(std::string_view language) {
    for (const LegacyCharset& row : kLegacyCharsets)
        for (std::string_view code : Split(row.languages, ' '))
            if (StartsWithNoCase(language, code) &&
                (language.size() == code.size() || !IsAsciiLetter(language[code.size()])))
                return row.name;
    return "windows-1252";
}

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

// Returns the first charset that can encode the whole text. Plain ASCII stops at us-ascii; Russian
// text fails there and in windows-1250 and gets windows-1251.
const Charset& SuggestCharset(std::string_view text) {
    for (const char* name : {"us-ascii", "windows-1250", "windows-1251", "windows-1252", "windows-1253",
                             "windows-1254", "windows-1255", "windows-1256", "windows-1257", "windows-1258"})
        if (const Charset* charset = FindCharset(name); charset && charset->CanEncode(text)) return *charset;
    return Utf8Charset();
}

void ChooseLegacyCharset(std::string_view name, std::string_view language) {
    const Charset* chosen = FindCharset(name);
    // SetLegacyCodePage comes last because it has an effect: it is called only for a charset that
    // keeps ASCII bytes as they are.
    const bool isUsable = chosen && chosen->IsAsciiCompatible() && SetLegacyCodePage(chosen->Name());
    if (!isUsable) SetLegacyCodePage(LegacyCharsetOf(language));
    legacyCodePage = CharsetNameToCodePage(isUsable ? chosen->Name() : LegacyCharsetOf(language));
}

std::uint32_t LegacyCodePage() { return legacyCodePage; }

std::uint32_t DosCodePage() {
    constexpr std::pair<std::uint32_t, std::uint32_t> kDosPages[] = {{1250, 852}, {1251, 866}, {1252, 850},
                                                                     {1253, 737}, {1254, 857}, {1255, 862},
                                                                     {1256, 720}, {1257, 775}};
    // 1251 gives 866, for example, while 874 is not in the table and is returned unchanged.
    const std::uint32_t legacy = LegacyCodePage();
    for (const auto& [windows, dos] : kDosPages)
        if (windows == legacy) return dos;
    return legacy;
}

std::uint32_t CharsetNameToCodePage(std::string_view name) {
    // The exceptions must come first, since FindCharset knows these names too: "visual" gives 1255
    // here, but its catalogue row has 28598. Unknown names give 0.
    if (const auto codePage = kCodePages.Find(Trim(name))) return *codePage;
    const Charset* charset = FindCharset(name);
    return charset ? charset->CodePage() : 0;
}

}
