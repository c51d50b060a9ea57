#include "filters/conditions/WebSearch.h"

#include <algorithm>
#include <charconv>

#include "core/MailAddress.h"
#include "core/SearchFolding.h"
#include "filters/conditions/Condition.h"
#include "filters/conditions/TextMatcher.h"

namespace mailer::filters {

namespace {

// The texts of a web-like query, those of the index first.
constexpr std::pair<unsigned, TextKind> kFieldTexts[] = {
    {SearchField::Subject, TextKind::Subject}, {SearchField::Memo, TextKind::Memo},
    {SearchField::Tags, TextKind::Tags},       {SearchField::AttachmentNames, TextKind::AttachmentNames},
    {SearchField::Senders, TextKind::Senders}, {SearchField::Recipients, TextKind::Recipients},
    {SearchField::Header, TextKind::Header},   {SearchField::Body, TextKind::Body},
};

bool IsSeparator(char c) { return std::string_view("\t\n\f\r +").find(c) != std::string_view::npos; }

struct ScannedTerm {
    std::string text;
    bool isNegative = false, isPhrase = false, isWildcard = false;
};

// Removes one term from the front of `query`, which does not start with a separator.
ScannedTerm ScanTerm(std::string_view& query) {
    ScannedTerm term;
    const auto skip = [&](char c) { return query.starts_with(c) && (query.remove_prefix(1), true); };
    term.isNegative = skip('-');
    term.isPhrase = skip('"');
    while (!query.empty()) {
        const char c = query.front();
        if (!term.isPhrase && (c == '"' || IsSeparator(c))) break;
        query.remove_prefix(1);
        if (c == '"') break;
        if (c == '*') {
            term.isWildcard = true;
            if (!term.text.empty()) term.text += ".*";
        } else if (c != '\\') {
            term.text += c;
        } else if (!query.empty()) {
            if (term.isWildcard) term.text += c;
            term.text += query.front();
            query.remove_prefix(1);
        }
    }
    return term;
}

// Returns whether a text of the message passes the test. Addresses are also tested as they are displayed.
template <class Test>
bool Passes(TMsgSource& source, TextKind kind, const Test& test) {
    const SearchableText& text = source.GetSearchable(kind);
    if (test(text)) return true;
    const bool hasAddresses = kind == TextKind::Senders || kind == TextKind::Recipients;
    if (!hasAddresses || text.Text().find("--") == std::string::npos) return false;
    return test(SearchableText(WithReadableDomains(text.Text())));
}

// Returns whether the message has a text where its server does not find it: in what is only stored here, or
// spelled in another way, such as "İzmir" for "izmir". `test` is for the text in any spelling.
template <class Test>
bool IsOnlyFoundHere(TMsgSource& source, TextKind kind, std::string_view text, const Test& test) {
    using enum TextKind;
    if (kind == Header || kind == Comments || kind == Body || kind == Entire) return false;
    if (!Passes(source, kind, test)) return false;
    return kind == Memo || kind == Tags || kind == AttachmentNames ||
           !ContainsText(ToLowerAscii(source.GetSearchable(kind).Text()), ToLowerAscii(text));
}

}

TAdvWebLikeParams::TAdvWebLikeParams(unsigned fields, std::string_view query, bool ignoreCase)
    : fields_(fields), ignoreCase_(ignoreCase), alternatives_(1) {
    while (!query.empty()) {
        if (const char c = query.front(); c == '|' || IsSeparator(c)) {
            if (c == '|') alternatives_.emplace_back();
            query.remove_prefix(1);
            continue;
        }
        const ScannedTerm term = ScanTerm(query);
        if (term.text == "OR" && !term.isPhrase && !term.isWildcard)
            alternatives_.emplace_back();
        else if (!term.text.empty())
            alternatives_.back().push_back(
                {.text = term.text,
                 .searched = SearchedText(term.text, ignoreCase),
                 .isNegative = term.isNegative,
                 .wildcard = term.isWildcard ? std::make_shared<Pattern>(term.text, ignoreCase) : nullptr});
    }
    std::erase_if(alternatives_, [](const Alternative& terms) { return terms.empty(); });
}

TAdvWebLikeParams TAdvWebLikeParams::FromStored(std::string_view stored, bool ignoreCase) {
    unsigned fields = SearchField::All;
    if (stored.find(':') != stored.npos) {
        const std::string_view digits = CutToken(stored, ':');
        const char* end = digits.data() + digits.size();
        if (std::from_chars(digits.data(), end, fields, 16).ptr != end) fields = SearchField::All;
    }
    return {fields, stored, ignoreCase};
}

bool TAdvWebLikeParams::Occurs(const Term& term, TMsgSource& source, bool onlyHere) const {
    const auto test = [&](const SearchableText& text) {
        return term.wildcard ? !term.wildcard->Find(text.WithLineFeeds()).empty()
                             : term.searched.OccursIn(text);
    };
    return std::ranges::any_of(kFieldTexts, [&](const auto& field) {
        if (!(fields_ & field.first)) return false;
        return onlyHere ? IsOnlyFoundHere(source, field.second, term.text, test)
                        : Passes(source, field.second, test);
    });
}

bool TAdvWebLikeParams::Matches(TMsgSource& source, std::optional<bool> forMissingText) const {
    const auto holds = [&](const Term& term) {
        return Occurs(term, source) ? !term.isNegative : forMissingText.value_or(term.isNegative);
    };
    return std::ranges::any_of(alternatives_,
                               [&](const Alternative& terms) { return std::ranges::all_of(terms, holds); });
}

unsigned TAdvWebLikeParams::GetSearchNeeds() const {
    using namespace ConditionFlag;
    if (alternatives_.empty()) return 0;
    if (fields_ & SearchField::Everything) return NotOnServer | Content;
    unsigned needs = fields_ & SearchField::Tags ? NotOnServer | HeaderBlock : 0;
    if (fields_ & SearchField::Body)
        needs |= Content;
    else if (fields_ & SearchField::Header)
        needs |= NotOnServer | HeaderBlock;
    if (!ignoreCase_ || (fields_ & (SearchField::Memo | SearchField::AttachmentNames))) needs |= NotOnServer;
    for (const Alternative& terms : alternatives_)
        for (const Term& term : terms)
            if (term.wildcard) needs |= NotOnServer;
    return needs;
}

ImapCriteria TAdvWebLikeParams::GetImapSearch(TMsgSource* known) const {
    std::vector<std::string> keys;
    if (fields_ & (SearchField::Header | SearchField::Everything))
        keys.push_back("TEXT");
    else if (fields_ & SearchField::Body)
        keys.push_back("BODY");
    if (fields_ & SearchField::Senders) keys.push_back("FROM");
    if (fields_ & SearchField::Recipients) keys.insert(keys.end(), {"TO", "CC", "BCC"});
    if (fields_ & SearchField::Subject) keys.push_back("SUBJECT");
    if (keys.empty()) keys.push_back("TEXT");

    SearchTerm whole = SearchTerm::None();
    for (auto terms = alternatives_.rbegin(); terms != alternatives_.rend(); ++terms) {
        SearchTerm all = SearchTerm::All();
        for (const Term& term : *terms) {
            if (known && Occurs(term, *known, true)) {
                if (term.isNegative) all = SearchTerm::None();
                continue;
            }
            // A server ignores case, so it would exclude too much for a case-sensitive query.
            if (term.wildcard || (term.isNegative && !ignoreCase_)) continue;
            const SearchTerm occurs = TermOfText(keys, term.text, ImapStringArg);
            all = all.And(term.isNegative ? occurs.Not() : occurs);
        }
        whole = all.Or(whole);
    }
    ImapCriteria criteria = whole.GetCriteria();
    criteria.multi |= alternatives_.size() > 1 && !criteria.text.empty();
    criteria.exact &= !(GetSearchNeeds() & ConditionFlag::NotOnServer);
    return criteria;
}

TAdvSearchParam::TAdvSearchParam(std::string_view line, bool wholeWords, bool ignoreCase)
    : ignoreCase_(ignoreCase) {
    if (line.find(':') != line.npos) {
        const std::string_view digits = CutToken(line, ':');
        if (!digits.empty()) field_ = digits[0] - '0';
        if (digits.size() > 1) mode_ = digits[1] - '0';
    }
    text_ = line;
    const std::string searched = ignoreCase ? FoldForFinding(text_) : text_;
    searched_ = SearchedText(searched, false);
    if (mode_ == MatchesPattern || mode_ == DoesNotMatch) {
        pattern_ = std::make_shared<Pattern>(text_, ignoreCase);
    } else if (wholeWords && !text_.empty()) {
        isPatternFolded_ = ignoreCase;
        std::string pattern = "(\\W|^)";
        for (const char c : JoinSpaces(searched)) {
            if (c == ' ') pattern += "\\s";
            if (std::string_view("$()*+.?[]\\^{}|").find(c) != std::string_view::npos) pattern += '\\';
            pattern += c == ' ' ? '+' : c;
        }
        pattern_ = std::make_shared<Pattern>(pattern + "(\\W|$)", ignoreCase);
        if (mode_ != Contains) mode_ = DoesNotContain;
    }
}

bool TAdvSearchParam::Test(const SearchableText& text) const {
    if (!pattern_) return searched_.OccursIn(ignoreCase_ ? text.FoldedForFinding() : text.Text());
    return !pattern_->Find(isPatternFolded_ ? text.FoldedForFinding() : text.WithLineFeeds()).empty();
}

std::span<const TextKind> TAdvSearchParam::Kinds() const {
    using Kind = TextKind;
    static constexpr Kind kOfField[] = {Kind::Body,   Kind::Senders, Kind::Recipients,      Kind::Subject,
                                        Kind::Header, Kind::Memo,    Kind::AttachmentNames, Kind::Tags};
    // The source names the attachments, too, but often in an encoded form.
    static constexpr Kind kAll[] = {Kind::Senders,  Kind::Recipients, Kind::Subject,
                                    Kind::Header,   Kind::Memo,       Kind::AttachmentNames,
                                    Kind::Comments, Kind::Body,       Kind::Entire};
    return field_ >= Body && field_ <= Tags ? std::span<const Kind>(&kOfField[field_], 1) : kAll;
}

bool TAdvSearchParam::Matches(TMsgSource& source, std::optional<bool> forMissingText) const {
    if (mode_ < Contains || mode_ > DoesNotMatch) return false;
    const bool isNegative = mode_ == DoesNotContain || mode_ == DoesNotMatch;
    if (field_ == AttachmentNames && mode_ >= MatchesPattern)
        return source.MatchAttachmentName(text_) != isNegative;

    const std::span<const TextKind> kinds = Kinds();
    const auto test = [&](const SearchableText& text) { return Test(text); };
    if (std::ranges::any_of(kinds, [&](TextKind kind) { return Passes(source, kind, test); }))
        return !isNegative;
    const bool needsText = field_ == Body || field_ == Header || kinds.size() > 1;
    return needsText ? forMissingText.value_or(isNegative) : isNegative;
}

unsigned TAdvSearchParam::GetSearchNeeds() const {
    using namespace ConditionFlag;
    const unsigned ofMode = pattern_ ? NotOnServer : 0;
    switch (field_) {
        case Senders:
        case Recipients:
        case Subject:
            return ofMode;
        case Header:
            return ofMode | HeaderBlock;
        case Memo:
            return NotOnServer;
        case AttachmentNames:
            return ofMode | ConditionFlag::AttachmentNames;
        case Tags:
            return NotOnServer | HeaderBlock;
        default:
            return ofMode | Content;
    }
}

ImapCriteria TAdvSearchParam::GetImapSearch(TMsgSource* known) const {
    const auto test = [&](const SearchableText& text) { return Test(text); };
    const auto isKnown = [&](TextKind kind) { return IsOnlyFoundHere(*known, kind, text_, test); };
    if (known && mode_ <= DoesNotContain && std::ranges::any_of(Kinds(), isKnown))
        return (mode_ == Contains ? SearchTerm::All() : SearchTerm::None()).GetCriteria();
    // A server finds a superset of the whole words, and of the occurrences in the right case.
    const bool isExact = !pattern_ && ignoreCase_;
    const bool hasKey = field_ < Header || field_ > Tags;
    if (text_.empty() || !hasKey || (mode_ != Contains && !(mode_ == DoesNotContain && isExact)))
        return {.exact = false};

    const std::string joined = JoinSpaces(text_);
    const bool hasSpaces = joined.find(' ') != joined.npos, searchesText = field_ == Body || field_ > Tags;
    if (hasSpaces || (searchesText && !FormsInHtml(text_).empty())) {
        if (hasSpaces && mode_ != Contains) return {.exact = false};
        const std::vector<std::string> keys = field_ == Body      ? std::vector<std::string>{"BODY"}
                                              : field_ == Senders ? std::vector<std::string>{"FROM"}
                                              : field_ == Subject ? std::vector<std::string>{"SUBJECT"}
                                              : field_ == Recipients
                                                  ? std::vector<std::string>{"TO", "CC", "BCC"}
                                                  : std::vector<std::string>{"BODY", "TEXT"};
        SearchTerm term = TermOfText(keys, text_, ImapStringArg);
        // Phones and word processors write typographic apostrophes. In what is listed, they are found here.
        if (searchesText && ignoreCase_ && text_.find('\'') != text_.npos)
            term = term.Or(TermOfText(keys, ReplaceAll(text_, "'", kApostrophe), ImapStringArg));
        ImapCriteria criteria = (mode_ == Contains ? term : term.Not()).GetCriteria();
        criteria.exact &= isExact;
        return criteria;
    }
    const std::string value = ImapStringArg(text_);
    ImapCriteria criteria{.exact = isExact};
    if (field_ == Body || field_ == Senders || field_ == Subject) {
        criteria.text = (field_ == Body ? "BODY " : field_ == Senders ? "FROM " : "SUBJECT ") + value;
    } else {
        criteria.multi = true;
        criteria.text = field_ == Recipients ? "OR TO " + value + " OR CC " + value + " BCC " + value
                                             : "OR BODY " + value + " TEXT " + value;
    }
    if (mode_ == DoesNotContain)
        criteria.text = criteria.multi ? "NOT (" + criteria.text + ")" : "NOT " + criteria.text;
    return criteria;
}

}
