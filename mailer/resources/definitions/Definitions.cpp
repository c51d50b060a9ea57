#include "resources/definitions/Definitions.h"

#include <algorithm>

namespace mailer {

std::optional<std::string> ReadBuiltInSource(std::string_view name) {
    const auto found = kDefinitionTexts.find(name);
    return found == kDefinitionTexts.end() ? std::nullopt : std::optional(std::string(found->second));
}

Status LoadBuiltInDefinitions(TPropertyManager& manager) {
    return manager.CompileBuiltIn("kvmain.def", ReadBuiltInSource);
}

std::vector<std::string> CheckCommands(const TPropertyManager& manager, NameId collection,
                                       const std::vector<NameId>& handled) {
    std::vector<std::string> wrong;
    const auto complain = [&](NameId name, const char* what) {
        wrong.push_back(manager.Names().NameOf(collection) + "." + manager.Names().NameOf(name) + what);
    };
    const auto isHandled = [&](NameId id) {
        return std::find(handled.begin(), handled.end(), id) != handled.end();
    };
    const CollectionDefinition* definition = manager.FindCollection(collection);
    for (const NameId id : handled)
        if (!definition || !definition->FindProperty(id)) complain(id, " is carried out but not declared");
    if (!definition) return wrong;
    for (const PropertyDefinition& property : definition->properties)
        if (!isHandled(property.id)) complain(property.id, " is declared but nobody carries it out");
    return wrong;
}

}
