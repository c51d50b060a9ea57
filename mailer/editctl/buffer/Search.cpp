#include "editctl/buffer/Search.h"

#include "editctl/buffer/RegexScan.h"
#include "message/text/WordBreaks.h"

namespace mailer::editctl {

namespace {

using namespace std::chrono_literals;

// Finding runs while the user types. Replacing is asked for once and must see the whole text.
constexpr auto kFindTimeLimit = 250ms;
constexpr auto kReplaceTimeLimit = 3s;
// A long text gets a millisecond more for this many bytes.
constexpr std::size_t kBytesPerMillisecond = 10'000;
// Outdated matches are dropped once this many have been moved along with changes.
constexpr std::size_t kMaxFollowCost = 1'000'000;

using Groups = std::span<const std::string_view>;
using MatchSink = std::function<void(TextSpan, Groups)>;

bool IsSeparatorAt(std::u16string_view line, std::size_t column) {
    return column >= line.size() || !IsWordCharacter(CodePointAt(line, column));
}

bool IsWholeWord(const TStdTextProcessor& text, TextSpan span) {
    const std::u16string_view first = text.GetLine(span.start.line);
    return (span.start.column == 0 || IsSeparatorAt(first, PreviousCodePoint(first, span.start.column))) &&
           IsSeparatorAt(text.GetLine(span.end.line), span.end.column);
}

void FindPlain(const TStdTextProcessor& text, const SearchQuery& query, TextSpan scope, bool overlap,
               const MatchSink& sink) {
    const std::u16string wanted = query.caseSensitive ? query.text : ChangeCase(query.text, CaseChange::Fold);
    std::u16string folded;
    for (int index = scope.start.line; index <= scope.end.line; ++index) {
        std::u16string_view line = text.GetLine(index);
        if (index == scope.end.line) line = line.substr(0, scope.end.column);
        if (!query.caseSensitive) line = folded = ChangeCase(line, CaseChange::Fold);
        for (std::size_t at = index == scope.start.line ? scope.start.column : 0;
             (at = line.find(wanted, at)) != line.npos;) {
            const auto span =
                TextSpan::OnLine(index, static_cast<int>(at), static_cast<int>(at + wanted.size()));
            const bool counts = !query.wholeWords || IsWholeWord(text, span);
            if (counts) sink(span, {});
            at += counts && !overlap ? wanted.size() : 1;
        }
    }
}

// Turns places in the UTF-8 form of a text, which must come in ascending order, into positions.
struct Utf8Cursor {
    const char* at;
    TextPos position;

    TextPos AdvanceTo(const char* target) {
        for (; at < target; ++at) {
            if (*at == '\n')
                position = {position.line + 1, 0};
            else if (!IsTrailUnit(*at))
                position.column += static_cast<unsigned char>(*at) >= 0xF0 ? 2 : 1;
        }
        return position;
    }
};

Status Find(const TStdTextProcessor& text, const SearchQuery& query, const std::vector<TextSpan>& scopes,
            bool overlap, std::chrono::milliseconds timeLimit, const MatchSink& sink) {
    if (query.text.empty()) return {};
    if (!query.regularExpression) {
        for (const TextSpan& scope : scopes) FindPlain(text, query, scope, overlap, sink);
        return {};
    }
    if (query.text == u"\\b" || query.text == u"\\B") return {};
    std::vector<std::string> subjects;
    for (const TextSpan& scope : scopes) subjects.push_back(Utf8Of(text.GetTextRange(scope)));
    for (const std::string& subject : subjects)
        timeLimit += std::chrono::milliseconds(subject.size() / kBytesPerMillisecond);
    RegexScan scan(Utf8Of(query.text), query.caseSensitive, timeLimit);
    for (std::size_t i = 0; i < scopes.size(); ++i) {
        Utf8Cursor cursor{subjects[i].data(), scopes[i].start};
        const Status scanned = scan.Scan(subjects[i], [&](Groups groups) {
            const TextPos start = cursor.AdvanceTo(groups[0].data());
            const TextSpan span{start, Utf8Cursor(cursor).AdvanceTo(groups[0].data() + groups[0].size())};
            const bool counts = !query.wholeWords || IsWholeWord(text, span);
            if (counts) sink(span, groups);
            return counts;
        });
        if (!scanned) return scanned;
    }
    return {};
}

std::u16string ExpandGroups(std::u16string_view replacement, Groups groups) {
    if (groups.empty()) return std::u16string(replacement);
    const auto isDigitAt = [&](std::size_t i) {
        return i < replacement.size() && replacement[i] >= u'0' && replacement[i] <= u'9';
    };
    std::u16string expanded;
    for (std::size_t i = 0; i < replacement.size(); ++i) {
        if (replacement[i] != u'$' || !isDigitAt(i + 1)) {
            expanded += replacement[i];
            if (replacement.substr(i).starts_with(u"$$")) ++i;
            continue;
        }
        std::size_t number = 0;
        while (isDigitAt(i + 1)) number = std::min(number * 10 + (replacement[++i] - u'0'), groups.size());
        if (number > 0 && number < groups.size()) expanded += Utf16Of(groups[number]);
    }
    return expanded;
}

}

Result<bool> TextSearch::FindAll(const SearchQuery& query, FindStep step) {
    query_ = query;
    stale_ = false;
    followCost_ = 0;
    std::vector<TextSpan> earlier = std::exchange(matches_, {});
    const Status searched = Find(text_, query_, Scope(), true, kFindTimeLimit,
                                 [&](TextSpan span, Groups) { matches_.push_back(span); });
    if (!searched) {
        ClearSearchResults();
        return searched.error();
    }
    GoTo(step, true);
    if (query_.keepPrevious) {
        const TextSpan chosen = current_ ? matches_[*current_] : TextSpan{};
        matches_.insert(matches_.end(), earlier.begin(), earlier.end());
        std::ranges::sort(matches_);
        matches_.erase(std::unique(matches_.begin(), matches_.end()), matches_.end());
        if (current_) current_ = std::ranges::lower_bound(matches_, chosen) - matches_.begin();
    }
    return !matches_.empty();
}

Result<bool> TextSearch::FindMatch(FindStep step) {
    if (!stale_) return GoTo(step, false);
    query_.keepPrevious = false;
    return FindAll(query_, step);
}

bool TextSearch::GoTo(FindStep step, bool includeCaret) {
    const std::optional<std::size_t> shown = std::exchange(current_, std::nullopt);
    highlightsChanged_();
    if (matches_.empty()) return false;
    // The caret cannot be inside a visible character, but a match may start there.
    TextPos from = caret_.Position();
    if (!includeCaret && shown && caret_.Allowed(matches_[*shown].start) == from)
        from = matches_[*shown].start;
    const auto atCaret = std::ranges::equal_range(matches_, from, {}, &TextSpan::start);
    const std::size_t count = matches_.size();
    switch (step) {
        case FindStep::First:
            current_ = 0;
            break;
        case FindStep::Last:
            current_ = count - 1;
            break;
        case FindStep::Next:
            current_ = ((includeCaret ? atCaret.begin() : atCaret.end()) - matches_.begin()) % count;
            break;
        case FindStep::Previous:
            current_ = (atCaret.begin() - matches_.begin() + count - 1) % count;
            break;
    }
    // Typing at the match must not replace text that was selected elsewhere.
    caret_.GoTo(matches_[*current_].start, query_.selectionOnly ? MoveMode::Keep : MoveMode::Plain);
    return true;
}

void TextSearch::ClearSearchResults() {
    matches_ = {};
    current_.reset();
    stale_ = true;
    highlightsChanged_();
}

void TextSearch::SetQuery(const SearchQuery& query) {
    if (std::exchange(query_, query) != query) ClearSearchResults();
}

std::span<const TextSpan> TextSearch::HighlightsOnLine(int line) const {
    std::span<const TextSpan> shown = matches_;
    if (!query_.showAll) shown = current_ ? shown.subspan(*current_, 1) : shown.first(0);
    const auto end =
        std::ranges::partition_point(shown, [&](const TextSpan& match) { return match.start.line <= line; });
    auto begin = end;
    while (begin != shown.begin() && std::prev(begin)->end.line >= line) --begin;
    return {begin, end};
}

std::vector<TextSpan> TextSearch::Scope() const {
    return query_.selectionOnly ? SelectedSpans(caret_) : std::vector{TextSpan{{}, text_.End()}};
}

Result<std::vector<commands::Replacement>> TextSearch::PlanReplacements(
    std::u16string_view replacement) const {
    const std::u16string normal = NormaliseText(replacement);
    std::vector<commands::Replacement> plan;
    const Status searched =
        Find(text_, query_, Scope(), false, kReplaceTimeLimit,
             [&](TextSpan span, Groups groups) { plan.push_back({span, ExpandGroups(normal, groups)}); });
    if (!searched) return searched.error();
    return plan;
}

Result<std::optional<commands::Replacement>> TextSearch::PlanReplacementAtCaret(
    std::u16string_view replacement) const {
    std::optional<commands::Replacement> plan;
    const Status searched =
        Find(text_, query_, Scope(), true, kReplaceTimeLimit, [&](TextSpan span, Groups groups) {
            if (span.start == caret_.Position())
                plan = {span, ExpandGroups(NormaliseText(replacement), groups)};
        });
    if (!searched) return searched.error();
    return plan;
}

void TextSearch::TextReplaced(const TextChange& change) {
    stale_ = true;
    auto match =
        std::ranges::partition_point(matches_, [&](const TextSpan& span) { return span.end < change.start; });
    const bool movesLines = change.oldEnd.line != change.newEnd.line;
    for (; match != matches_.end() && (movesLines || match->start.line <= change.oldEnd.line); ++match) {
        const TextPos start = change.Follow(match->start);
        *match = {start, std::max(start, change.Follow(match->end, false))};
        ++followCost_;
    }
    if (followCost_ > kMaxFollowCost && !matches_.empty()) ClearSearchResults();
}

void TextSearch::TextReset() { ClearSearchResults(); }

}
