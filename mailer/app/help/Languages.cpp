#include "app/help/Languages.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/DataFiles.h"
#include "core/Texts.h"

namespace mailer {
namespace {

namespace fs = std::filesystem;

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
static_assert(std::size(kNames) == kEnglishUS + 1);

int currentLanguage = kEnglishUS;

fs::path FileOf(int language, const fs::path& dataFolder) {
    return FindAddOn(dataFolder, "Languages/" + LanguageCaption(language) + ".lng");
}

}

fs::path FindAddOn(const fs::path& dataFolder, const fs::path& name) {
    for (const fs::path& folder : {dataFolder, PathMacros(dataFolder).Expand("%PROGRAMDIR%")})
        if (std::error_code ignored; fs::exists(folder / name, ignored)) return folder / name;
    return {};
}

std::vector<int> GetAvailableLanguages(const fs::path& dataFolder) {
    std::vector<int> languages;
    for (int language = kEnglishUK + 1; language < kEnglishUS; ++language)
        if (!FileOf(language, dataFolder).empty()) languages.push_back(language);
    std::ranges::sort(languages, {}, LanguageCaption);
    languages.insert(languages.begin(), {kEnglishUK, kEnglishUS});
    return languages;
}

std::string LanguageCaption(int language) {
    return std::string(language >= 0 && language <= kEnglishUS ? kNames[language] : "");
}

std::string LanguageCode(int language) { return ToUpperAscii(LanguageCaption(language).substr(0, 3)); }

Status SwitchLanguage(int language, const fs::path& dataFolder) {
    const fs::path file = FileOf(language, dataFolder);
    if (file.empty() && language != kEnglishUK && language != kEnglishUS)
        return Error(ErrorKind::Cancelled, {});
    const Status loaded = LoadLanguageFile(file);
    if (loaded) currentLanguage = language;
    return loaded;
}

int CurrentLanguage() { return currentLanguage; }

}
