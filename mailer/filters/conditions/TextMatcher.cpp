#include "filters/conditions/TextMatcher.h"

#include <algorithm>
#include <cstring>
#include <ranges>

#include "core/Log.h"
#include "core/SearchFolding.h"
#include "html/parser/Entities.h"

namespace mailer::filters {

namespace {

// Substring search in linear time.
std::size_t FindText(std::string_view text, std::string_view part, std::size_t from) {
    if (part.empty()) return from <= text.size() ? from : text.npos;
    const void* found = from < text.size()
                            ? ::memmem(text.data() + from, text.size() - from, part.data(), part.size())
                            : nullptr;
    return found ? static_cast<std::size_t>(static_cast<const char*>(found) - text.data()) : text.npos;
}

// Returns the end of the white space at `at`. HTML often has no-break spaces.
std::size_t SkipSpaces(std::string_view text, std::size_t at) {
    constexpr std::string_view kNoBreakSpace = "\xC2\xA0";
    while (at < text.size())
        if (IsSpace(text[at]))
            ++at;
        else if (text.substr(at, kNoBreakSpace.size()) == kNoBreakSpace)
            at += kNoBreakSpace.size();
        else
            break;
    return at;
}

// Each space of the phrase stands for any white space.
bool StartsWithPhrase(std::string_view text, std::string_view phrase) {
    std::size_t at = 0;
    for (const char c : phrase) {
        const std::size_t next = c == ' ' ? SkipSpaces(text, at) : at + (at < text.size() && text[at] == c);
        if (next == at) return false;
        at = next;
    }
    return true;
}

// The value is the text, or has a line that ends with it. Neither an empty line of a text nor the end of a
// longer address is enough if the text must be there `whole`: joanna@x.org is not anna@x.org.
bool IsText(std::string_view value, std::string_view text, bool whole) {
    if (value == text) return true;
    if (whole && Trim(text).empty() && !Trim(value).empty()) return false;
    const auto isAroundAddress = [](char c) {
        return IsSpace(c) || std::string_view("@,;:<>()\"").find(c) != std::string_view::npos;
    };
    const bool needsStart = whole && text.find('@') != text.npos && !isAroundAddress(text.front());
    for (std::size_t at = 0; (at = FindText(value, text, at)) != value.npos; ++at) {
        const std::string_view rest = value.substr(at + text.size());
        const bool endsLine = rest.starts_with("\r\n") || (!text.empty() && rest.starts_with('\n'));
        if (endsLine && (!needsStart || at == 0 || isAroundAddress(value[at - 1]))) return true;
    }
    return false;
}

}

bool ContainsText(std::string_view text, std::string_view part) {
    return FindText(text, part, 0) != text.npos;
}

std::string JoinSpaces(std::string_view text) {
    std::string joined;
    for (std::size_t at = 0; at < text.size();) {
        const std::size_t next = SkipSpaces(text, at);
        joined += next > at ? ' ' : text[at];
        at = std::max(next, at + 1);
    }
    return joined;
}

std::vector<std::string> FormsInHtml(std::string_view text) {
    std::vector<std::string> forms{html::EncodeEntities(text),
                                   ReplaceAll(html::EncodeEntities(text, false), "'", "&#39;")};
    std::erase(forms, text);
    if (forms.size() > 1 && forms.front() == forms.back()) forms.pop_back();
    return forms;
}

static SearchTerm TermOfWord(std::span<const std::string> keys, std::string_view word,
                             std::string (*argument)(std::string_view)) {
    SearchTerm term = SearchTerm::InAnyOf(keys, argument(word));
    std::vector<std::string> ofText;
    for (const std::string& key : keys)
        if (key == "BODY" || key == "TEXT") ofText.push_back(key);
    if (ofText.empty()) return term;
    for (const std::string& form : FormsInHtml(word))
        term = term.Or(SearchTerm::InAnyOf(ofText, argument(form)));
    return term;
}

SearchTerm TermOfText(std::span<const std::string> keys, std::string_view text,
                      std::string (*argument)(std::string_view)) {
    const std::string joined = JoinSpaces(text);
    if (joined.find(' ') == joined.npos) return TermOfWord(keys, text, argument);
    // A server may not find a phrase that continues on the next line, so it looks for the words.
    SearchTerm all = SearchTerm::Unknown();
    for (const std::string_view word : Split(joined, ' '))
        if (!word.empty()) all = all.And(TermOfWord(keys, word, argument));
    return all;
}

SearchedText::SearchedText(std::string_view text, bool ignoreCase)
    : text_(JoinSpaces(ignoreCase ? FoldForSearch(text) : text)), ignoreCase_(ignoreCase) {}

bool SearchedText::OccursIn(const SearchableText& value) const {
    return OccursIn(ignoreCase_ ? value.Folded() : value.Text());
}

bool SearchedText::OccursIn(std::string_view text) const {
    const std::size_t space = text_.find(' ');
    if (space == text_.npos) return ContainsText(text, text_);
    // A text that starts with a space is found by its first word.
    const std::size_t first = space == 0 ? 1 : 0;
    const std::string_view words = std::string_view(text_).substr(first);
    const std::string_view firstWord = words.substr(0, words.find(' '));
    for (std::size_t at = 0; (at = FindText(text, firstWord, at)) != text.npos; ++at)
        if ((first == 0 || (at > 0 && SkipSpaces(text, at - 1) == at)) &&
            StartsWithPhrase(text.substr(at), words))
            return true;
    return false;
}

Pattern::Pattern(std::string_view pattern, bool ignoreCase)
    : pcre_(pattern, TPcre::MultiLine | TPcre::Utf8 | (ignoreCase ? unsigned{TPcre::Caseless} : 0)) {}

std::vector<std::string_view> Pattern::Find(std::string_view text) const {
    auto groups = pcre_.Search(text);
    if (groups) return std::move(*groups);
    if (!isLogged_.exchange(true)) LogError("AdvFilters", "RegExp checking: " + groups.error().text);
    return {};
}

TextMatcher::TextMatcher(TextMode mode, std::string_view text, std::span<const std::string> extraLines)
    : mode_(mode),
      text_(mode < TextMode::ContainsAnyOf ? WithoutPastedEnds(text) : text),
      folded_(FoldForSearch(text_)),
      searched_(text_) {
    using enum TextMode;
    const auto compile = [&](std::string_view pattern) {
        patterns_.push_back(std::make_unique<Pattern>(pattern, true));
    };
    if (mode == Matches || mode == DoesNotMatch) compile(text_);
    if (mode < ContainsAnyOf) return;

    const bool skipsBlank = mode == OneIsAbsent || mode == MatchesAnyOf; // One such item would decide alone.
    const auto add = [&](std::string_view line) {
        if (!(skipsBlank ? Trim(JoinSpaces(line)) : line).empty())
            lines_.emplace_back(WithoutPastedEnds(line));
    };
    std::ranges::for_each(SplitLines(text_), add);
    std::ranges::for_each(extraLines, add);
    if (mode == MatchesAnyOf && !lines_.empty()) compile(Join(lines_, "|"));
    for (const std::string& line : lines_) {
        if (mode == MatchesAll) compile(line);
        if (mode < MatchesAnyOf) searchedLines_.emplace_back(line);
    }
}

std::string_view TextMatcher::WithoutPastedEnds(std::string_view text) const {
    using enum TextMode;
    const bool isPattern = mode_ == Matches || mode_ == DoesNotMatch || mode_ >= MatchesAnyOf;
    const bool hasAddress = text.find('.', text.find('@')) != text.npos; // "@ann " may be meant as it is.
    if (hasAddress && !isPattern) return Trim(text);
    // A rule for "cat" and a line end has always spared "category".
    if (!IsNegative() || Trim(text).empty()) return text;
    while (text.ends_with('\n') || text.ends_with('\r')) text.remove_suffix(1);
    return text;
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
    const auto occurs = [&](const SearchedText& text) { return text.OccursIn(value); };
    // What "is not" and a negated "is" have always spared stays spared.
    const bool spares = IsNegative() != source.IsNegated();
    switch (mode_) {
        case Contains:
        case DoesNotContain:
            return occurs(searched_) == (mode_ == Contains);
        case Matches:
        case MatchesAll:
            return MatchPatterns(value.WithLineFeeds(), source);
        case DoesNotMatch:
            return patterns_.front()->Find(value.WithLineFeeds()).empty() && patterns_.front()->IsValid();
        case Is:
        case IsNot:
            return IsText(value.Folded(), folded_, !spares) == (mode_ == Is);
        case StartsWith:
        case DoesNotStartWith:
            return value.Folded().starts_with(folded_) == (mode_ == StartsWith);
        case EndsWith:
        case DoesNotEndWith:
            return Trim(value.Folded()).ends_with(folded_) == (mode_ == EndsWith);
        case ContainsAnyOf:
        case ContainsNoneOf: {
            // A blank item is found in nearly every message.
            const auto counts = [&](const SearchedText& text) { return spares || !text.IsBlank(); };
            return std::ranges::any_of(searchedLines_ | std::views::filter(counts), occurs) ==
                   (mode_ == ContainsAnyOf);
        }
        case ContainsAll:
        case OneIsAbsent:
            return !lines_.empty() && std::ranges::all_of(searchedLines_, occurs) == (mode_ == ContainsAll);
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
    const auto occurs = [&](std::string_view value) { return TermOfText(keys, value, ImapValueArg); };
    SearchTerm term = occurs(isList ? lines_.front() : text_);
    const bool isAny = mode_ == ContainsAnyOf || mode_ == ContainsNoneOf;
    for (std::size_t i = 1; i < lines_.size(); ++i)
        term = isAny ? term.Or(occurs(lines_[i])) : term.And(occurs(lines_[i]));
    return IsNegative() ? term.Not() : term;
}

}
