#pragma once

#include <vector>

#include "core/KeywordHash.h"
#include "resources/definitions/Definitions.h"

namespace mailer {

// Returns every menu, toolbar and pop-up menu of the built-in definitions.
inline std::vector<NameId> BuiltInLayouts() {
    constexpr std::string_view kStart = "\nproperty layout ";
    std::vector<NameId> ids;
    for (const auto& [file, text] : kDefinitionTexts)
        for (auto at = text.find(kStart); at != text.npos; at = text.find(kStart, at)) {
            at += kStart.size();
            ids.push_back(KeywordHash(text.substr(at, text.find(' ', at) - at)));
        }
    return ids;
}

}
