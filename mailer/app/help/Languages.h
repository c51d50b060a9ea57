#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "core/base/Result.h"

// The languages of the interface, by their stored numbers. English is built in. Any other is a file such as
// "Languages/German.lng" in the data folder or beside the program.
namespace mailer {

inline constexpr int kEnglishUK = 0, kEnglishUS = 41;

// Returns both kinds of English, and then the languages that have a file, by name.
std::vector<int> GetAvailableLanguages(const std::filesystem::path& dataFolder);
std::string LanguageCaption(int language);
// Returns three upper-case letters, such as "ENG".
std::string LanguageCode(int language);

// After a failure, the previous language stays.
Status SwitchLanguage(int language, const std::filesystem::path& dataFolder);
int CurrentLanguage();

// Returns the first of the data folder and the program's folder that has this entry; empty if neither has.
std::filesystem::path FindAddOn(const std::filesystem::path& dataFolder, const std::filesystem::path& name);

}
