#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "filters/conditions/ImapCriteria.h"
#include "filters/conditions/MsgSource.h"
#include "filters/conditions/TextMatcher.h"

// The query languages of the message finder and the quick search. Queries are values; any number of threads
// may test one at the same time.
namespace mailer::filters {

// The texts that a query searches. The bits are stored with saved searches.
namespace SearchField {
inline constexpr unsigned Body = 1u << 0;
inline constexpr unsigned Senders = 1u << 1;
inline constexpr unsigned Recipients = 1u << 2;
inline constexpr unsigned Subject = 1u << 3;
inline constexpr unsigned Header = 1u << 4;
inline constexpr unsigned Memo = 1u << 5;
inline constexpr unsigned AttachmentNames = 1u << 6;
inline constexpr unsigned Tags = 1u << 7;
inline constexpr unsigned Everything = 1u << 8; // has no text of its own
inline constexpr unsigned All = 0xFFFF;
}

// A query as web search engines take it: words, "phrases", -excluded, wild*cards, and alternatives separated
// by | or OR.
class TAdvWebLikeParams {
public:
    // `query` is what the user typed; a colon in it has no special meaning.
    TAdvWebLikeParams(unsigned fields, std::string_view query, bool ignoreCase);
    // Reads the stored form: the SearchField bits in hexadecimal, a colon and the query.
    static TAdvWebLikeParams FromStored(std::string_view stored, bool ignoreCase);

    // An empty query matches nothing. If the source lacks the message's header or body, a server may know
    // whether their part of the query holds. `forMissingText` is its answer; without one, they are empty.
    bool Matches(TMsgSource& source, std::optional<bool> forMissingText = {}) const;
    // ConditionFlag bits.
    unsigned GetSearchNeeds() const;
    // Covers the header and the body only: a server cannot search memos, tags and the names of files. Leaves
    // out the terms that are known to occur in the message `known`, although its server does not find them.
    ImapCriteria GetImapSearch(TMsgSource* known = nullptr) const;

    unsigned Fields() const { return fields_; }
    // Calls visit(text, isNegative, startsAlternative, isPattern) for each word or phrase. The text of a term
    // with wildcards is a regular expression.
    template <class Visit>
    void ForEachTerm(Visit visit) const {
        for (const Alternative& terms : alternatives_)
            for (const Term& term : terms)
                visit(term.text, term.isNegative, &term == &terms.front(), term.wildcard != nullptr);
    }

private:
    struct Term {
        std::string text;
        SearchedText searched;
        bool isNegative = false;
        std::shared_ptr<const Pattern> wildcard;
    };
    using Alternative = std::vector<Term>; // all terms must hold

    // With `onlyHere`, ignores what the message's server finds as well.
    bool Occurs(const Term& term, TMsgSource& source, bool onlyHere = false) const;

    unsigned fields_;
    bool ignoreCase_;
    std::vector<Alternative> alternatives_;
};

// One line of an advanced search: a digit for the field, a digit for the mode, a colon and the pattern.
class TAdvSearchParam {
public:
    TAdvSearchParam(std::string_view line, bool wholeWords, bool ignoreCase);

    // `forMissingText` is explained at TAdvWebLikeParams::Matches.
    bool Matches(TMsgSource& source, std::optional<bool> forMissingText = {}) const;
    // ConditionFlag bits.
    unsigned GetSearchNeeds() const;
    // `known` is explained at TAdvWebLikeParams::GetImapSearch.
    ImapCriteria GetImapSearch(TMsgSource* known = nullptr) const;

private:
    enum Field { Body, Senders, Recipients, Subject, Header, Memo, AttachmentNames, Tags }; // others: all
    enum Mode { Contains, DoesNotContain, MatchesPattern, DoesNotMatch };

    std::span<const TextKind> Kinds() const;
    bool Test(const SearchableText& text) const;

    int field_ = Body;
    int mode_ = Contains;
    bool ignoreCase_;
    std::string text_;
    SearchedText searched_;
    std::shared_ptr<const Pattern> pattern_;
    bool isPatternFolded_ = false; // It is for SearchableText::FoldedForFinding.
};

}
