/*
 * Packs names into one text and takes them apart again: a doubled separator stands for one inside
 * a name, and a single one ends the name.
 */
#include "core/NameList.h"

#include "core/Ascii.h"

namespace mailer {

std::string JoinNameList(std::span<const std::string> names, char separator) {
    std::vector<std::string> escaped;
    for (const std::string& name : names) {
        std::string& text =
            escaped.emplace_back(ReplaceAll(name, std::string(1, separator), std::string(2, separator)));
        // Without a space, the separator before this name would be taken for the end of the previous one.
        if (escaped.size() > 1 && text.starts_with(separator)) text.insert(0, 1, ' ');
    }
    return Join(escaped, std::string(1, separator));
}

std::vector<std::string> SplitNameList(std::string_view text, char separator) {
    std::vector<std::string> names(1);
    for (std::size_t i = 0; i < text.size(); ++i) {
        // Pairs are taken from the left, so with ';' the text a;;;b gives the names a; and b.
        const bool isDoubled = text[i] == separator && text.substr(i + 1).starts_with(separator);
        if (text[i] != separator || isDoubled)
            names.back() += text[i];
        else
            names.emplace_back();
        i += isDoubled;
    }
    // This also removes the space that JoinNameList puts before a name starting with the
    // separator.
    for (std::string& name : names) name = std::string(Trim(name));
    std::erase(names, "");
    return names;
}

}
