#pragma once

#include <map>
#include <string_view>

#include "ui/definitions/PropertyManager.h"

namespace mailer {

// The built-in sources by their file names.
extern const std::map<std::string_view, std::string_view> kDefinitionTexts;

// For TPropertyManager::CompileBuiltIn("kvmain.def", ...), by which tests see everything.
std::optional<std::string> ReadBuiltInSource(std::string_view name);

// Compiles the menus, toolbars and commands of all windows; the program can't start when that fails.
Status LoadBuiltInDefinitions(TPropertyManager& manager);

// Compares the commands that a collection declares with those that its window handles, and returns one line
// for each that is in only one of the two.
std::vector<std::string> CheckCommands(const TPropertyManager& manager, NameId collection,
                                       const std::vector<NameId>& handled);

}
