#pragma once

#include "editctl/spelling/SpellEngine.h"

namespace mailer::editctl {

// Returns the language code for the base name of a dictionary ("en_US"), or else that name.
std::string FindHunspellLanguage(std::string_view baseName);

// Returns the engine for pairs of "*.aff" and "*.dic" files. It looks in the folder "dictionaries" of the
// data folder and of the program, and then in the system's folders. The user's words for each pair are in a
// "*.udc" file in the first of these.
std::unique_ptr<IWMESpellEngine> MakeHunspellEngine();

}
