#include "msglist/model/SearchWords.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/SearchFolding.h"

namespace mailer::msglist {

SearchWords::SearchWords(std::string_view typed) : folded_(FoldForFinding(Trim(typed))) {
    while (!(typed = Trim(typed)).empty()) {
        const bool isExcluded = typed.starts_with('-');
        if (isExcluded) typed.remove_prefix(1);
        const bool isPhrase = typed.starts_with('"');
        if (isPhrase) typed.remove_prefix(1);
        const std::string_view text = typed.substr(0, typed.find_first_of(isPhrase ? "\"" : " \t\r\n\""));
        typed.remove_prefix(std::min(typed.size(), text.size() + isPhrase));
        if (!text.empty()) words_.push_back({std::string(text), FoldForFinding(text), isExcluded});
    }
}

bool SearchWords::Match(std::string_view text) const {
    const auto holds = [text](const Word& word) {
        return (text.find(word.folded) == text.npos) == word.isExcluded;
    };
    return std::ranges::all_of(words_, holds) || text.find(folded_) != text.npos;
}

}
