#include "filters/conditions/TextMatcher.h"

#include <algorithm>
#include <cstring>

#include "core/Log.h"
#include "core/Unicode.h"

namespace mailer::filters {

namespace {

// The value is the text, or has a line that ends with it.
bool IsText(std::string_view value, const std::string& text) {
    return value == text ||
           (value.find('\n') != value.npos &&
            (ContainsText(value, text + "\r\n") || (!text.empty() && ContainsText(value, text + "\n"))));
}

}

bool ContainsText(std::string_view text, std::string_view part) {
    return part.empty() || (!text.empty() && ::memmem(text.data(), text.size(), part.data(), part.size()));
}

Pattern::Pattern(std::string_view pattern, bool ignoreCase)
    : pcre_(pattern, TPcre::MultiLine | TPcre::Utf8 | (ignoreCase ? unsigned{TPcre::Caseless} : 0)) {}

std::vector<std::string_view> Pattern::Find(std::string_view text) const {
    auto groups = pcre_.Search(text);
    if (groups) return std::move(*groups);
    if (!isLogged_.exchange(true)) LogError("AdvFilters", "RegExp checking: " + groups.error().text);
    return {};
}

TextMatcher::TextMatcher(TextMode mode, std::string text, std::span<const std::string> extraLines)
    : mode_(mode), text_(std::move(text)), folded_(FoldCase(text_)) {
    using enum TextMode;
    const auto compile = [&](std::string_view pattern) {
        patterns_.push_back(std::make_unique<Pattern>(pattern, true));
    };
    if (mode == Matches || mode == DoesNotMatch) compile(text_);
    if (mode < ContainsAnyOf) return;

    for (const std::string_view line : SplitLines(text_)) lines_.emplace_back(line);
    lines_.insert(lines_.end(), extraLines.begin(), extraLines.end());
    std::erase(lines_, ""); // An empty item would be found in every message.
    if (mode == MatchesAnyOf && !lines_.empty()) compile(Join(lines_, "|"));
    for (const std::string& line : lines_) {
        if (mode == MatchesAll) compile(line);
        if (mode < MatchesAnyOf) foldedLines_.push_back(FoldCase(line));
    }
}

bool TextMatcher::IsNegative() const {
    using enum TextMode;
    return mode_ < ContainsAnyOf ? static_cast<int>(mode_) % 2 == 1
                                 : mode_ == ContainsNoneOf || mode_ == OneIsAbsent;
}

// True when all patterns match. An invalid one is skipped unless it is the first.
bool TextMatcher::MatchPatterns(std::string_view text, TMsgSource& source) const {
    for (const auto& pattern : patterns_) {
        if (pattern != patterns_.front() && !pattern->IsValid()) continue;
        const std::vector<std::string_view> groups = pattern->Find(text);
        if (groups.empty()) return false;
        for (std::size_t i = 0; i < groups.size(); ++i) source.SetResult(i, groups[i]);
    }
    return !patterns_.empty();
}

bool TextMatcher::Satisfies(const SearchableText& value, TMsgSource& source) const {
    using enum TextMode;
    const auto occurs = [&](const std::string& line) { return ContainsText(value.Folded(), line); };
    switch (mode_) {
        case Contains:
        case DoesNotContain:
            return occurs(folded_) == (mode_ == Contains);
        case Matches:
        case MatchesAll:
            return MatchPatterns(value.WithLineFeeds(), source);
        case DoesNotMatch:
            return patterns_.front()->Find(value.WithLineFeeds()).empty() && patterns_.front()->IsValid();
        case Is:
        case IsNot:
            return IsText(value.Folded(), folded_) == (mode_ == Is);
        case StartsWith:
        case DoesNotStartWith:
            return value.Folded().starts_with(folded_) == (mode_ == StartsWith);
        case EndsWith:
        case DoesNotEndWith:
            return Trim(value.Folded()).ends_with(folded_) == (mode_ == EndsWith);
        case ContainsAnyOf:
        case ContainsNoneOf:
            return std::ranges::any_of(foldedLines_, occurs) == (mode_ == ContainsAnyOf);
        case ContainsAll:
        case OneIsAbsent:
            return !lines_.empty() && std::ranges::all_of(foldedLines_, occurs) == (mode_ == ContainsAll);
        case MatchesAnyOf:
            return MatchPatterns(value.Text(), source);
    }
    return false;
}

bool TextMatcher::Match(std::span<const SearchableText> values, TMsgSource& source) const {
    const auto satisfies = [&](const SearchableText& value) { return Satisfies(value, source); };
    const bool matched =
        IsNegative() ? std::ranges::all_of(values, satisfies) : std::ranges::any_of(values, satisfies);
    if (matched && patterns_.empty()) source.SetResult(0, text_);
    return matched;
}

bool TextMatcher::IsSearchable() const {
    using enum TextMode;
    return mode_ <= DoesNotContain || (mode_ >= ContainsAnyOf && mode_ <= OneIsAbsent);
}

SearchTerm TextMatcher::GetSearchTerm(std::span<const std::string> keys) const {
    using enum TextMode;
    const bool isList = mode_ >= ContainsAnyOf;
    if (!IsSearchable() || keys.empty() || (isList && lines_.empty())) return SearchTerm::Unknown();
    const auto occurs = [&](std::string_view value) {
        return SearchTerm::InAnyOf(keys, ImapValueArg(value));
    };
    SearchTerm term = occurs(isList ? lines_.front() : text_);
    const bool isAny = mode_ == ContainsAnyOf || mode_ == ContainsNoneOf;
    for (std::size_t i = 1; i < lines_.size(); ++i)
        term = isAny ? term.Or(occurs(lines_[i])) : term.And(occurs(lines_[i]));
    return IsNegative() ? term.Not() : term;
}

}
