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

}
