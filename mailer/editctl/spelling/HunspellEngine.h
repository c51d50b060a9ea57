#pragma once

#include "editctl/spelling/SpellEngine.h"

namespace mailer::editctl {

// Returns the language code for the base name of a dictionary ("en_US"), or else that name.
std::string FindHunspellLanguage(std::string_view baseName);

// Returns the engine for pairs of "*.aff" and "*.dic" files. It looks in the folder "dictionaries" of the
// data folder and of the program, and then in the system's folders. The user's words for each pair are in a
// "*.udc" file in the first of these.
std::unique_ptr<IWMESpellEngine> MakeHunspellEngine();

// Returns the "*.udc" files of a data folder, also those whose dictionary is not installed.
std::vector<std::filesystem::path> UserWordFiles(const std::filesystem::path& dataFolder);
// Adds the words of another copy to the "*.udc" file with this name, which need not exist.
Status MergeUserWordFile(const std::filesystem::path& dataFolder, const std::string& name,
                         std::string_view rawCopy);

}
