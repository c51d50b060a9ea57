#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "html/parser/Tokenizer.h"

namespace mailer::html {

// One selector of a rule, such as "div.note > a[href]". It refers to the text that it was parsed from.
class Selector {
public:
    // Matching stops after this many ancestors.
    static constexpr int kMaxAncestorSteps = 50;
    static constexpr std::size_t kMaxLength = 1'000;

    struct Condition {
        enum class Kind : std::uint8_t { Present, Equals, HasWord, StartsWith, EndsWith, Contains };
        std::string_view attribute;
        Kind kind = Kind::Present;
        std::string_view value;
    };

    // The tests on one element.
    struct Part {
        enum class Combinator : std::uint8_t { Descendant, Child, Adjacent };
        Combinator combinator = Combinator::Descendant; // The relation to the previous part.
        const TagInfo* type = nullptr;                  // Null matches any element.
        std::vector<Condition> conditions;
    };

    // Returns nothing for a selector that is malformed, unsupported, or can never match.
    static std::optional<Selector> Parse(std::string_view text);

    // Adds the cost of the test to `work`.
    bool Matches(const TDTDtag& element, std::size_t& work) const;

    int Weight() const { return weight_; }
    // Returns the part that the styled element itself must match.
    const Part& KeyPart() const { return parts_.back(); }

private:
    bool MatchesFrom(std::size_t index, const TDTDtag& element, int& steps, std::size_t& work) const;

    std::vector<Part> parts_;
    int weight_ = 0;
};

// Removes the next word of a CLASS attribute from `words` and returns it. It is empty at the end.
std::string_view TakeClassWord(std::string_view& words);

}
