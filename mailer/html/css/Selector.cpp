/*
 * Turns the text of one CSS selector into a list of parts and tests elements against them. Parsing
 * runs from left to right, one part for each element the selector mentions, and adds up a weight
 * on the way; one unusable piece rejects the whole selector. Matching runs the other way, from the
 * last part to the first, and moves on to parents or previous siblings. The parts hold views, so
 * the parsed text must outlive the selector. Tests add their cost to a counter that the caller
 * owns, so the caller can limit the total.
 */
#include "html/css/Selector.h"

#include <algorithm>

#include "core/Ascii.h"
#include "html/css/Declarations.h"

namespace mailer::html {

namespace {

using Condition = Selector::Condition;
using Part = Selector::Part;

constexpr std::size_t kNone = std::string_view::npos;
constexpr int kIdWeight = 1000, kClassWeight = 100, kTypeWeight = 10;
// Comparing this many bytes counts as one unit of work.
constexpr std::size_t kBytesPerStep = 16;

bool IsNameCharacter(char c) {
    return IsAsciiLetter(c) || IsDigit(c) || c == '-' || c == '_' || static_cast<unsigned char>(c) >= 0x80;
}

// Leaves `text` at the first character that cannot be in a name. The name is empty if `text`
// starts with such a character. The second colon of "::before" is one, so TakeCondition rejects
// that selector.
std::string_view TakeName(std::string_view& text) {
    const std::string_view name(text.begin(), std::ranges::find_if_not(text, IsNameCharacter));
    text.remove_prefix(name.size());
    return name;
}

// `text` starts after the opening bracket.
std::optional<std::string_view> TakeBracketed(std::string_view& text, std::string_view closing) {
    const std::size_t end = FindUnquoted(text, closing);
    if (end == kNone) return std::nullopt;
    const std::string_view inside = Trim(text.substr(0, end));
    text.remove_prefix(end + 1);
    return inside;
}

// For `type="text"` the name is "type", the operator is "=" and the value is "text" without its
// quotes. A name alone tests for presence. Anything else after the name gives nothing, which
// rejects the selector.
std::optional<Condition> ParseAttributeCondition(std::string_view text) {
    using enum Condition::Kind;
    struct Operator {
        std::string_view text;
        Condition::Kind kind;
    };
    constexpr Operator kOperators[] = {{"=", Equals},      {"~=", HasWord},  {"|=", StartsWith},
                                       {"^=", StartsWith}, {"$=", EndsWith}, {"*=", Contains}};
    const std::string_view name = TakeName(text);
    text = Trim(text);
    if (text.empty()) return Condition{name};
    for (const Operator& candidate : kOperators) {
        if (!text.starts_with(candidate.text)) continue;
        std::string_view value = Trim(text.substr(candidate.text.size()));
        // The size check keeps a single quote character from counting as both the opening and the
        // closing one.
        if (value.size() >= 2 && (value.front() == '"' || value.front() == '\'') &&
            value.back() == value.front())
            value = value.substr(1, value.size() - 2);
        return Condition{name, candidate.kind, value};
    }
    return std::nullopt;
}

// Reads one id, class, attribute or pseudo-class test. Returns its weight, or 0 if it is unusable.
int TakeCondition(std::string_view& text, Part& part) {
    // `text` must not be empty; the loop in Selector::Parse checks this before each call.
    const char first = text.front();
    text.remove_prefix(1);
    if (first == '[') {
        const auto inside = TakeBracketed(text, "]");
        const auto condition = inside ? ParseAttributeCondition(*inside) : std::nullopt;
        if (!condition) return 0;
        part.conditions.push_back(*condition);
        return kClassWeight;
    }
    const std::string_view name = TakeName(text);
    if (name.empty()) return 0;
    if (first == '#') {
        part.conditions.push_back({"id", Condition::Kind::Equals, name});
        return kIdWeight;
    }
    if (first == '.') {
        part.conditions.push_back({"class", Condition::Kind::HasWord, name});
    } else if (first != ':') {
        return 0;
    } else if (EqualNoCase(name, "lang") && text.starts_with('(')) {
        text.remove_prefix(1);
        const auto language = TakeBracketed(text, ")");
        if (!language) return 0;
        part.conditions.push_back({"psc_lang", Condition::Kind::Equals, *language});
    } else if (!EqualNoCase(name, "link")) {
        part.conditions.push_back({name}); // ":checked" tests the attribute; ":hover" never matches.
    } else if (!part.type) {
        // A bare ":link" stands for A elements. In "a:link" the type is already set, so the test
        // only adds weight: 10 + 100 = 110.
        part.type = &InfoOf(Tag::A);
    }
    return kClassWeight;
}

bool Holds(const Condition& condition, std::string_view value) {
    switch (condition.kind) {
        case Condition::Kind::Present:
            return !value.empty();
        case Condition::Kind::Equals:
            return EqualNoCase(value, condition.value);
        case Condition::Kind::StartsWith:
            return StartsWithNoCase(value, condition.value);
        case Condition::Kind::EndsWith:
            return EndsWithNoCase(value, condition.value);
        case Condition::Kind::Contains:
            return FindNoCase(value, condition.value) != kNone;
        case Condition::Kind::HasWord:
            // `value` is a local view, so cutting words off it does not affect the caller.
            while (!value.empty())
                if (EqualNoCase(TakeClassWord(value), condition.value)) return true;
    }
    return false;
}

bool MatchesPart(const Part& part, const TDTDtag& element, std::size_t& work) {
    ++work;
    // Tags are compared by the address of their TagInfo, so both sides must point to the same
    // record.
    if (part.type && part.type != element.info) return false;
    return std::ranges::all_of(part.conditions, [&](const Condition& condition) {
        const auto value = element.FindAttr(condition.attribute);
        work += 1 + element.attributes.size() / kBytesPerStep;
        if (!value) return false;
        // A search may compare the wanted text at every position, so it is charged the product of
        // both lengths. Looking for 20 bytes in 800 adds 800 * 20 / 16 = 1000, while an equality
        // test on the same value adds 50.
        const std::size_t passes = condition.kind == Condition::Kind::Contains ? condition.value.size() : 1;
        work += value->size() * passes / kBytesPerStep;
        return Holds(condition, Trim(*value));
    });
}

}

// Separators before the word are skipped and those after it stay in `words`. So "a; " gives "a"
// and then an empty word, after which `words` is empty too.
std::string_view TakeClassWord(std::string_view& words) {
    const auto isSeparator = [](char c) { return IsSpace(c) || c == ';'; };
    const auto start = std::ranges::find_if_not(words, isSeparator);
    const std::string_view word(start, std::find_if(start, words.end(), isSeparator));
    words = {word.end(), words.end()};
    return word;
}

std::optional<Selector> Selector::Parse(std::string_view text) {
    text = Trim(text);
    if (text.empty() || text.size() > kMaxLength) return std::nullopt;
    Selector selector;
    while (!text.empty()) {
        Part part;
        if (text.front() == '>' || text.front() == '+') {
            part.combinator = text.front() == '>' ? Part::Combinator::Child : Part::Combinator::Adjacent;
            text = Trim(text.substr(1));
            // A combinator needs a part on both sides, so "> a" and "a >" are rejected.
            if (text.empty() || selector.parts_.empty()) return std::nullopt;
        }
        int weight = 0;
        if (text.front() == '*') {
            text.remove_prefix(1);
            weight = kTypeWeight;
        } else if (IsNameCharacter(text.front())) {
            part.type = FindTag(TakeName(text));
            if (!part.type) return std::nullopt;
            weight = kTypeWeight;
        }
        while (!text.empty() && !IsSpace(text.front()) && text.front() != '>' && text.front() != '+') {
            const int added = TakeCondition(text, part);
            if (added == 0) return std::nullopt;
            weight += added;
        }
        // The weight is still 0 only if another combinator follows directly, as in "a > > b".
        // Without this check an empty part would match any element.
        if (weight == 0) return std::nullopt;
        // The cap keeps every selector below kAttributeWeight. StyledDocument relies on this to
        // tell values of rules from those of attributes.
        selector.weight_ = std::min(selector.weight_ + weight, kAttributeWeight - 1);
        selector.parts_.push_back(std::move(part));
        text = Trim(text);
    }
    return selector;
}

bool Selector::Matches(const TDTDtag& element, std::size_t& work) const {
    // All levels of the recursion share this one budget. A separate one for each level would let
    // the attempts multiply with every descendant part.
    int steps = kMaxAncestorSteps;
    return MatchesFrom(parts_.size() - 1, element, steps, work);
}

// Tests part `index` on the element, then looks for an element that satisfies the parts before it.
// For "div p > a" the A is tested first, then its parent as P, then the ancestors of that P as
// DIV.
bool Selector::MatchesFrom(std::size_t index, const TDTDtag& element, int& steps, std::size_t& work) const {
    const Part& part = parts_[index];
    if (!MatchesPart(part, element, work)) return false;
    if (index == 0) return true;
    if (part.combinator != Part::Combinator::Descendant) {
        const TDTDtag* other =
            part.combinator == Part::Combinator::Child ? element.parent : element.previousElement;
        return other && MatchesFrom(index - 1, *other, steps, work);
    }
    // If the earlier parts fail from one ancestor, the next one up is tried, because a farther
    // match can succeed where the nearest does not.
    for (const TDTDtag* ancestor = element.parent; ancestor && steps-- > 0; ancestor = ancestor->parent)
        if (MatchesFrom(index - 1, *ancestor, steps, work)) return true;
    return false;
}

}
