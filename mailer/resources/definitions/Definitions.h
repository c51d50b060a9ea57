#pragma once

#include <map>
#include <string_view>

#include "ui/definitions/PropertyManager.h"

namespace mailer {

// The built-in sources by their file names, and "unbuilt-commands.txt".
extern const std::map<std::string_view, std::string_view> kDefinitionTexts;

// For TPropertyManager::CompileBuiltIn("kvmain.def", ...), by which tests see everything.
std::optional<std::string> ReadBuiltInSource(std::string_view name);

// Compiles the menus, toolbars and commands of all windows; the program can't start when that fails. Commands
// whose window isn't built yet are hidden.
Status LoadBuiltInDefinitions(TPropertyManager& manager);

// What is wrong with the commands of a collection, given those that its window carries out: each must be
// declared, and each that is declared must be carried out or stand in unbuilt-commands.txt, which names none
// that is. Empty when all is well.
std::vector<std::string> CheckCommands(const TPropertyManager& manager, NameId collection,
                                       const std::vector<NameId>& handled);

}
