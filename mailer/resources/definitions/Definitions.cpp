/*
 * Looks up built-in definition sources by file name and hands that lookup to the property manager,
 * which starts at kvmain.def.
 */
#include "resources/definitions/Definitions.h"

namespace mailer {

std::optional<std::string> ReadBuiltInSource(std::string_view name) {
    const auto found = kDefinitionTexts.find(name);
    return found == kDefinitionTexts.end() ? std::nullopt : std::optional(std::string(found->second));
}

Status LoadBuiltInDefinitions(TPropertyManager& manager) {
    return manager.CompileBuiltIn("kvmain.def", ReadBuiltInSource);
}

}
