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

// Replaces each run of white space by one space.
std::string JoinSpaces(std::string_view text);
// Returns the forms with references that the text may also have in HTML, whose source a server searches.
std::vector<std::string> FormsInHtml(std::string_view text);
// Returns the search term for fields that contain the text. `argument` is ImapStringArg or ImapValueArg.
SearchTerm TermOfText(std::span<const std::string> keys, std::string_view text,
                      std::string (*argument)(std::string_view));

// The text of a "contains" condition. White space in it stands for any other, because a phrase may continue
// on the next line of a message.
class SearchedText {
public:
    explicit SearchedText(std::string_view text = {}, bool ignoreCase = true);

    bool OccursIn(const SearchableText& text) const;
    // Compares without folding the text again.
    bool OccursIn(std::string_view text) const;
    bool IsBlank() const { return text_ == " "; }

private:
    std::string text_;
    bool ignoreCase_;
};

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
    TextMatcher(TextMode mode, std::string_view text, std::span<const std::string> extraLines);

    bool IsNegative() const;
    // A negative mode must hold for every value, any other for at least one. Sets the source's match texts.
    bool Match(std::span<const SearchableText> values, TMsgSource& source) const;

    bool IsSearchable() const;
    // `keys` are the IMAP search keys of the fields that the values come from.
    SearchTerm GetSearchTerm(std::span<const std::string> keys) const;

private:
    // Removes what a pasted text has at its ends without being seen: line ends, and spaces around an address.
    std::string_view WithoutPastedEnds(std::string_view text) const;
    bool Satisfies(const SearchableText& value, TMsgSource& source) const;
    bool MatchPatterns(std::string_view text, TMsgSource& source) const;

    TextMode mode_;
    std::string text_, folded_;
    SearchedText searched_;
    std::vector<std::string> lines_;
    std::vector<SearchedText> searchedLines_;
    std::vector<std::unique_ptr<const Pattern>> patterns_;
};

}
