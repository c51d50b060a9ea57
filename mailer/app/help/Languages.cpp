/*
 * Finds the language files, switches the interface to one of them and keeps the number of the
 * current one. A number leads through the table of names to a caption, and the caption to a file,
 * a three-letter code and a locale. SwitchLanguage() loads the texts first and changes the number
 * and the locale only if that worked, so the three stay in step. FindAddOn() serves other callers
 * too, such as the tip of the day.
 */
#include "app/help/Languages.h"

#include <QLocale>
#include <algorithm>

#include "core/Ascii.h"
#include "core/DataFiles.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "ui/base/InterfaceLanguage.h"

namespace mailer {
namespace {

namespace fs = std::filesystem;

// The index is the stored number of the language, so an entry must keep its place, and the empty
// one at 4 holds a number without a name. LocaleNameOf() compares the first word with Qt's English
// name, and FileOf() uses the whole caption as the file name.
constexpr std::string_view kNames[] = {"English (UK)",
                                       "Russian",
                                       "Russian (other)",
                                       "Romanian",
                                       "",
                                       "Ukrainian",
                                       "Bulgarian",
                                       "Polish",
                                       "German",
                                       "Dutch",
                                       "Spanish",
                                       "Swedish",
                                       "Finnish",
                                       "Italian",
                                       "Czech",
                                       "Hungarian",
                                       "Portuguese",
                                       "Lithuanian",
                                       "Chinese (Simplified)",
                                       "French",
                                       "Norwegian",
                                       "Turkish",
                                       "Belarusian",
                                       "Danish",
                                       "Serbian (Latin)",
                                       "Greek",
                                       "Serbian (Cyrillic)",
                                       "Slovak",
                                       "Croatian",
                                       "Chinese (Traditional)",
                                       "Catalan",
                                       "Hebrew",
                                       "Galician",
                                       "Estonian",
                                       "Indonesian",
                                       "Slovenian",
                                       "Uzbek",
                                       "Azeri",
                                       "Korean",
                                       "Japanese",
                                       "Armenian",
                                       "English (US)"};
// Stops the build if an entry is added or dropped without moving kEnglishUS, the last number.
static_assert(std::size(kNames) == kEnglishUS + 1);

int currentLanguage = kEnglishUS;

// Returns an empty name for the system's language, so that the region of the system is kept.
std::string LocaleNameOf(int language) {
    // Only first words are compared, so "Chinese (Simplified)" looks for "Chinese". Qt has another
    // spelling for Azeri.
    const QString name =
        QString::fromStdString(LanguageCaption(language)).section(u' ', 0, 0).replace("Azeri", "Azerbaijani");
    for (int each = QLocale::C + 1; each <= QLocale::LastLanguage; ++each)
        if (const auto found = QLocale::Language(each);
            QLocale::languageToString(found).section(u' ', 0, 0) == name)
            return found == QLocale::system().language() ? "" : QLocale::languageToCode(found).toStdString();
    // A language that Qt does not know is treated like the system's own.
    return {};
}

fs::path FileOf(int language, const fs::path& dataFolder) {
    return FindAddOn(dataFolder, "Languages/" + LanguageCaption(language) + ".lng");
}

}

fs::path FindAddOn(const fs::path& dataFolder, const fs::path& name) {
    // The data folder comes first, so its file hides one of the same name beside the program. An
    // error in the check counts as absence and does not throw.
    for (const fs::path& folder : {dataFolder, PathMacros(dataFolder).Expand("%PROGRAMDIR%")})
        if (std::error_code ignored; fs::exists(folder / name, ignored)) return folder / name;
    return {};
}

std::vector<int> GetAvailableLanguages(const fs::path& dataFolder) {
    std::vector<int> languages;
    for (int language = kEnglishUK + 1; language < kEnglishUS; ++language)
        if (!FileOf(language, dataFolder).empty()) languages.push_back(language);
    // English is put in front after the sort, so a German file alone gives 0, 41, 8.
    std::ranges::sort(languages, {}, LanguageCaption);
    languages.insert(languages.begin(), {kEnglishUK, kEnglishUS});
    return languages;
}

std::string LanguageCaption(int language) {
    return std::string(language >= 0 && language <= kEnglishUS ? kNames[language] : "");
}

// "German" gives "GER", both kinds of English give "ENG", and a number outside the table gives an
// empty code.
std::string LanguageCode(int language) { return ToUpperAscii(LanguageCaption(language).substr(0, 3)); }

Status SwitchLanguage(int language, const fs::path& dataFolder) {
    const fs::path file = FileOf(language, dataFolder);
    if (file.empty() && language != kEnglishUK && language != kEnglishUS)
        return Error(ErrorKind::Cancelled, {});
    // The path can be empty here only for English, which needs no file.
    const Status loaded = LoadLanguageFile(file);
    if (loaded) {
        currentLanguage = language;
        InterfaceLanguage() = LocaleNameOf(language);
        SetTextLanguage(InterfaceLanguage());
    }
    return loaded;
}

int CurrentLanguage() { return currentLanguage; }

}
