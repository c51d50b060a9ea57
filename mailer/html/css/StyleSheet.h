#pragma once

#include <cstddef>
#include <deque>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "html/css/Declarations.h"
#include "html/css/Selector.h"

namespace mailer::html {

// The style rules of one document, indexed by the id, class or tag that their last part asks for.
class StyleSheet {
public:
    // Sheets beyond this total size, and selectors beyond this number, are ignored.
    static constexpr std::size_t kMaxBytes = 8'000'000;
    static constexpr std::size_t kMaxRules = 50'000;
    // Rules stop matching after this much work in one document, which takes well under a second.
    static constexpr std::size_t kMaxWork = 40'000'000;

    // Adds the rules of a sheet. At-rules are skipped whole, and unusable selectors one by one.
    void AddRules(std::string_view css, bool isDefaultSheet = false);

    // Adds the declarations of all rules that match the element. They are valid as long as this object.
    void CollectRules(const TDTDtag& element, DeclarationSet& declarations);

    bool IsOverLimit() const { return isOverLimit_; }

private:
    struct Rule {
        Selector selector;
        int weight;
        const std::vector<Declaration>* declarations; // Their own weight is 0 or kImportantWeight.
    };

    void AddRule(std::string_view selectors, std::string_view block, bool isDefaultSheet);
    void AddCandidates(const std::string& key);

    std::deque<std::string> texts_;
    std::deque<std::vector<Declaration>> blocks_;
    std::vector<Rule> rules_;
    // Maps "#id", ".class", "tag" and "*", in lower case, to positions in `rules_`.
    std::unordered_map<std::string, std::vector<std::size_t>> index_;
    std::vector<std::size_t> candidates_;
    std::size_t bytes_ = 0, work_ = 0;
    bool isOverLimit_ = false;
};

}
