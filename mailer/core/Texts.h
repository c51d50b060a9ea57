#pragma once

#include <filesystem>

#include "core/TextNames.h"
#include "core/base/Result.h"
#include "core/base/TextLookup.h"

// The texts that the user sees. A module's own texts are in its texts.tsv and declared in the generated
// "<module>/TextNames.h"; the ones shared by several modules are in mailer/resources/*.tsv and declared here.
// A language file replaces them at run time. All functions may be called from any thread.
namespace mailer {

// Loads a UTF-8 language file with lines "NUMBER=text" and "NAME=text"; "\n" is a line break and "#" starts a
// comment. Texts that the file does not list revert to the built-in ones, as do all if the path is empty.
Status LoadLanguageFile(const std::filesystem::path& file);

}
