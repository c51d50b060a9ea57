#pragma once

#include <string>
#include <vector>

#include "core/Ascii.h"
#include "core/OneLine.h"

namespace mailer {

// Returns the first few names in quotes, for a sentence.
inline std::string NameSome(std::vector<std::string> names) {
    constexpr std::size_t kMostNames = 5;
    const bool isCut = names.size() > kMostNames;
    if (isCut) names.resize(kMostNames);
    for (std::string& name : names) name = '"' + OnOneLine(name) + '"';
    return Join(names, ", ") + (isCut ? ", ..." : "");
}

}
