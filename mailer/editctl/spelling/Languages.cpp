/*
 * Splits lists of language codes and finds names for them, treating the codes of one group in a
 * fixed table as the same language. A caption is looked up under the given code first and then
 * under its aliases, so one stored text can serve a whole group. The tokens are views into the
 * list, which must outlive them.
 */
#include "editctl/spelling/Languages.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/Texts.h"

namespace mailer::editctl {

std::vector<std::string_view> LanguageTokens(std::string_view list) {
    std::vector<std::string_view> tokens;
    while (!list.empty()) {
        const std::size_t length = std::min(list.find_first_of(" ,;"), list.size());
        if (length > 0) tokens.push_back(list.substr(0, length));
        list.remove_prefix(std::min(length + 1, list.size()));
    }
    return tokens;
}

bool ContainsWordToken(std::string_view word, std::string_view list) {
    return std::ranges::count(LanguageTokens(list), word) > 0;
}

std::vector<std::string_view> LanguageAliases(std::string_view code) {
    constexpr std::string_view kGroups[] = {"DE GE GN GO", "CS CZ", "DU NL", "NB NO",
                                            "PT PO",       "CT SC", "IW HE", "AU EA"};
    for (const std::string_view group : kGroups) {
        std::vector<std::string_view> codes = LanguageTokens(group);
        // The erase both finds the group and takes the code itself out of it: "GN" leaves DE, GE
        // and GO.
        if (std::erase_if(codes, [&](std::string_view each) { return EqualNoCase(each, code); }))
            return codes;
    }
    return {};
}

std::string LanguageCaption(std::string_view code) {
    std::vector<std::string_view> codes = LanguageAliases(code);
    codes.insert(codes.begin(), code);
    for (const std::string_view each : codes)
        if (auto name = FindNamedText("SpLng_" + std::string(each)); name && !name->empty()) return *name;
    return std::string(code);
}

}
