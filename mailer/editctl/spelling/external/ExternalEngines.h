#pragma once

#include "editctl/spelling/SpellEngine.h"

namespace mailer::editctl {

// Returns the engine over the library "ssce5532.so" beside the program. Its main lexicons ("*.clx") are in
// the program's folder "Speller", and the user's ("*.tlx") in that of the data folder.
std::unique_ptr<IWMESpellEngine> MakeSsceEngine();

// Returns the engine over Common Speller API libraries. They are listed in "proofing.ini" beside the program:
//
//     [\Software\Microsoft\Shared Tools\Proofing Tools\Spelling\1031\Normal]
//     Engine=/opt/proof/speller.so
//     Dictionary=/opt/proof/german.lex
//     [Software\Microsoft\Shared Tools\Proofing Tools\Custom Dictionaries]
//     1=custom.dic
//
// Custom dictionaries are relative to the data folder's "Proof".
std::unique_ptr<IWMESpellEngine> MakeCsapiEngine();

// Returns the codes of the languages that the same file lists for ORFO.
std::vector<std::string> GetOrfoLanguages(const std::filesystem::path& programFolder);

}
