/*
 * Turns the text after a switch into items and these into keys with values; quotes are gone before
 * "=" is looked for.
 */
#include "core/SwitchParameters.h"

#include "core/Ascii.h"

namespace mailer {

std::vector<std::string> SplitSwitchList(std::string_view list) {
    std::vector<std::string> items(1);
    char quote = 0;
    for (const char c : list) {
        // Within quotes, ";" and the other kind of quote are plain text: a="x;'y";b gives the
        // items a=x;'y and b.
        if (quote == 0 && c == ';')
            items.emplace_back();
        else if (quote == 0 ? c == '"' || c == '\'' : c == quote)
            quote = quote == 0 ? c : 0;
        else
            items.back() += c;
    }
    return items;
}

std::vector<std::pair<std::string, std::string>> ParseSwitchParameters(std::string_view list) {
    std::vector<std::pair<std::string, std::string>> parameters;
    for (const std::string& item : SplitSwitchList(list)) {
        std::string_view value = Trim(item);
        if (value.empty()) continue;
        const std::string key = ToUpperAscii(Trim(CutToken(value, '=')));
        parameters.emplace_back(key, value);
    }
    return parameters;
}

}
