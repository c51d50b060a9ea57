#pragma once

#include <atomic>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "core/Pcre.h"
#include "filters/conditions/ImapCriteria.h"
#include "filters/conditions/MsgSource.h"

namespace mailer::filters {

// How a text condition compares. The numbers are stored.
enum class TextMode {
    Contains,
    DoesNotContain,
    Matches,
    DoesNotMatch,
    Is,
    IsNot,
    StartsWith,
    DoesNotStartWith,
    EndsWith,
    DoesNotEndWith,
    ContainsAnyOf, // from here on, each line of the text is one item of a list
    ContainsAll,
    ContainsNoneOf,
    OneIsAbsent,
    MatchesAnyOf,
    MatchesAll,
};
inline constexpr int kTextModeCount = 16;

// Substring search in linear time.
bool ContainsText(std::string_view text, std::string_view part);

// A compiled regular expression of a rule or a search. Safe from any thread.
class Pattern {
public:
    Pattern(std::string_view pattern, bool ignoreCase);

    bool IsValid() const { return static_cast<bool>(pcre_.GetStatus()); }
    // Returns the whole match and its groups, or an empty list. An invalid pattern, and one that exceeds the
    // limits on this text, do not match; that is logged once per pattern.
    std::vector<std::string_view> Find(std::string_view text) const;

private:
    TPcre pcre_;
    mutable std::atomic<bool> isLogged_ = false;
};

// The comparison of a text condition, with its text folded and its patterns compiled. Safe from any thread.
class TextMatcher {
public:
    // `extraLines` extend the list of the list modes.
    TextMatcher(TextMode mode, std::string text, std::span<const std::string> extraLines);

    // A negative mode must hold for every value, any other for at least one. Sets the source's match texts.
    bool Match(std::span<const SearchableText> values, TMsgSource& source) const;

    bool IsSearchable() const;
    // `keys` are the IMAP search keys of the fields that the values come from.
    SearchTerm GetSearchTerm(std::span<const std::string> keys) const;

private:
    bool IsNegative() const;
    bool Satisfies(const SearchableText& value, TMsgSource& source) const;
    bool MatchPatterns(std::string_view text, TMsgSource& source) const;

    TextMode mode_;
    std::string text_, folded_;
    std::vector<std::string> lines_, foldedLines_;
    std::vector<std::unique_ptr<const Pattern>> patterns_;
};

}
