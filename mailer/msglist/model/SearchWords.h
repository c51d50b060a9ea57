#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace mailer::msglist {

// What the user types into the quick search. It finds the texts that contain every word and "phrase" and none
// of the -excluded ones, and those that contain the typed text as it stands.
class SearchWords {
public:
    struct Word {
        std::string text, folded;
        bool isExcluded = false;
    };

    SearchWords() = default;
    explicit SearchWords(std::string_view typed);

    // Without a word, every text matches.
    const std::vector<Word>& Words() const { return words_; }
    bool Match(std::string_view foldedText) const;

private:
    std::string folded_;
    std::vector<Word> words_;
};

}
