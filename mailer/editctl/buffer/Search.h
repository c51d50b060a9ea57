#pragma once

#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "core/base/Result.h"
#include "editctl/buffer/Commands.h"

namespace mailer::editctl {

struct SearchQuery {
    std::u16string text;
    bool caseSensitive = false;
    bool regularExpression = false;
    bool wholeWords = false;
    bool selectionOnly = false;
    bool showAll = false;      // every match is highlighted, not only the current one
    bool keepPrevious = false; // the matches of earlier searches stay
    bool operator==(const SearchQuery&) const = default;
};

enum class FindStep { First, Last, Next, Previous };

// The matches of the last search. They follow the text, and the search runs again when the text has changed.
//
// A search fails, with a text for the user, when its regular expression is invalid or takes too long.
class TextSearch final : private TEditTextNotificator {
public:
    // `highlightsChanged` is called when other text is to be highlighted.
    TextSearch(const TStdTextProcessor& text, TMETextCaret& caret, std::function<void()> highlightsChanged)
        : TEditTextNotificator(text), caret_(caret), highlightsChanged_(std::move(highlightsChanged)) {}

    // Collects all matches and moves the caret to the start of one, which drops the selections unless the
    // search is limited to them. Returns whether there is any. Here FindStep::Next includes a match at the
    // caret. Steps wrap around at the ends of the text.
    Result<bool> FindAll(const SearchQuery& query, FindStep step = FindStep::Next);
    Result<bool> FindMatch(FindStep step);
    // Removes the matches. The query is kept, so that FindMatch can run it again.
    void ClearSearchResults();

    // Sets the query for the next FindMatch or replacement, without searching.
    void SetQuery(const SearchQuery& query);
    const SearchQuery& Query() const { return query_; }
    const std::vector<TextSpan>& Matches() const { return matches_; }
    // Returns the matches that are highlighted and touch a line, in text order.
    std::span<const TextSpan> HighlightsOnLine(int line) const;

    // Searches afresh, without overlaps, and returns what is to replace each match. For a regular expression
    // "$1" stands for a group and "$$" for a dollar sign.
    Result<std::vector<commands::Replacement>> PlanReplacements(std::u16string_view replacement) const;
    // Returns the same for the match that starts at the caret, if there is one.
    Result<std::optional<commands::Replacement>> PlanReplacementAtCaret(
        std::u16string_view replacement) const;

private:
    void TextReplaced(const TextChange& change) override;
    void TextReset() override;
    bool GoTo(FindStep step, bool includeCaret);
    std::vector<TextSpan> Scope() const;

    TMETextCaret& caret_;
    std::function<void()> highlightsChanged_;
    SearchQuery query_;
    std::vector<TextSpan> matches_; // sorted
    std::optional<std::size_t> current_;
    bool stale_ = false;
    std::size_t followCost_ = 0;
};

}
