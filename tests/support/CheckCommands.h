#pragma once

#include <algorithm>
#include <string>
#include <vector>

#include "ui/definitions/PropertyManager.h"

namespace mailer {

// Compares the commands that a collection declares with those that its window handles, and returns one line
// for each that is in only one of the two.
inline std::vector<std::string> CheckCommands(const TPropertyManager& manager, NameId collection,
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
