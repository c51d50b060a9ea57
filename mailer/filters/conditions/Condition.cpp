/*
 * Reads message filters from their stored text, writes them back, tests messages against them and
 * turns them into search terms. A filter is a tree: a group holds single conditions, further
 * groups and lines that could not be read. Members are joined by "and" into runs, a member with an
 * "or" starts the next run, and a group matches if one of its runs does. Unread lines are written
 * back, but a group that contains one at any depth matches nothing. Tests that cannot be answered
 * leave their reason in the message source, so a match may be a mere possibility.
 */
#include "filters/conditions/Condition.h"

#include <algorithm>
#include <cstdio>
#include <utility>

#include "core/LocalTime.h"
#include "core/Unicode.h"
#include "filters/conditions/ConditionKinds.h"
#include "filters/conditions/Escapes.h"

namespace mailer::filters {

namespace {

using namespace std::chrono;
using Member = TMsgComplexFilter::Member;

std::optional<int> ReadNumber(std::string_view text) { return ParseInteger<int>(Trim(text)); }

// Reads "YYYYMMDD" or, failing that, "DDMMYYYY". A time may follow.
std::optional<sys_days> ReadDay(std::string_view text) {
    // The check for eight digits also makes it certain that each part below can be read as a
    // number.
    if (text.size() < 8 || !std::ranges::all_of(text.substr(0, 8), IsDigit)) return std::nullopt;
    const auto part = [&](std::size_t at, std::size_t size) { return *ReadNumber(text.substr(at, size)); };
    // 25122023 gives month 20 in the first order and so is read as 25 December 2023. The orders
    // cannot be confused: a day-first date after 1600 has at least 16 where the first order
    // expects the month.
    for (const year_month_day date :
         {year(part(0, 4)) / part(4, 2) / part(6, 2), year(part(4, 4)) / part(2, 2) / part(0, 2)})
        if (date.ok() && date.year() > year(1600)) return sys_days(date);
    return std::nullopt;
}

// Brings a field into its stored form and returns its number, if it has one.
std::int64_t Normalize(const ConditionField& field, std::string& text) {
    char digits[40];
    // A text that is not a number counts as the field's default before the form is looked at.
    int number = ReadNumber(text).value_or(field.defaultNumber);
    switch (field.form) {
        case FieldForm::Trimmed:
            text = std::string(Trim(text));
            [[fallthrough]];
        case FieldForm::Text:
        case FieldForm::Name:
            return 0;
        case FieldForm::Day: {
            text = std::string(Trim(text));
            // A readable day keeps its text, in either order and with any time behind it. Its
            // number is the count of days since 1 January 1970, so 19700111 gives 10.
            if (const auto day = ReadDay(text)) return day->time_since_epoch().count();
            // An unreadable day becomes today in local time, and the text is replaced too, so that
            // text and number agree.
            const year_month_day today = ToLocal(platform::SystemClock().NowSeconds()).date;
            std::snprintf(digits, sizeof digits, "%04d%02u%02u", int(today.year()), unsigned(today.month()),
                          unsigned(today.day()));
            text = digits;
            return sys_days(today).time_since_epoch().count();
        }
        case FieldForm::Clock:
            // Four digits are always stored: 930 becomes 0930 and -5 becomes 0000. The minutes are
            // not checked, so 1275 stays as it is.
            number = std::clamp(number, 0, 9999);
            std::snprintf(digits, sizeof digits, "%04d", number);
            text = digits;
            return number;
        case FieldForm::NegateOn1:
            number = Trim(text) == "1";
            break;
        case FieldForm::NegateOnAny:
            number = !text.empty() && Trim(text) != "0";
            break;
        case FieldForm::Choice:
            // A choice outside 0 to choices - 1 silently becomes the default here. ReadFields
            // rejects such a value beforehand, so a stored line does not change its meaning this
            // way.
            if (number < 0 || number >= field.choices) number = field.defaultNumber;
            break;
        case FieldForm::Number:
            break;
    }
    text = std::to_string(number);
    return number;
}

bool IsNegated(Connective connective) {
    return connective == Connective::AndNot || connective == Connective::OrNot;
}

bool StartsRun(Connective connective) {
    return connective == Connective::Or || connective == Connective::OrNot;
}

std::optional<Connective> ReadConnective(std::string_view text) {
    // An empty or non-numeric text counts as 0. Only a number out of range gives no result.
    const int number = ReadNumber(text).value_or(0);
    if (number < 0 || number > static_cast<int>(Connective::OrNot)) return std::nullopt;
    return static_cast<Connective>(number);
}

std::string TextOf(Connective connective) { return std::to_string(static_cast<int>(connective)); }

bool MatchMember(const Member& member, TMsgSource& source) {
    const auto* plain = std::get_if<TBasicMsgFilter>(&member.test);
    const bool isNegated = IsNegated(member.connective);
    // The source is told of the negation before the test and again after it, so the two calls must
    // stay paired. The member must not be an unread line, or std::get throws; Match and its
    // callers rule that out by returning early.
    if (isNegated) source.Negate();
    const bool matched =
        plain ? plain->Match(source) : std::get<TMsgComplexFilter::Group>(member.test)->Match(source);
    if (isNegated) source.Negate();
    return matched != isNegated;
}

// Leaves the most important of the reasons in the source: what is merely not found must not hide another one.
void NoteUnanswered(std::vector<Error> reasons, TMsgSource& source) {
    // The reasons that are not NotFound end up last, each part in its old order, and the last one
    // is taken. From X, NotFound, Y this leaves Y; from X, NotFound it leaves X. With no reasons
    // the source stays untouched.
    std::ranges::stable_partition(reasons, [](const Error& why) { return why.kind == ErrorKind::NotFound; });
    if (!reasons.empty()) source.SetUnanswered(std::move(reasons.back()));
}

// What has to be loaded to test a member.
enum class Cost { Index, Header, Body };

Cost CostOf(const Member& member) {
    const auto* plain = std::get_if<TBasicMsgFilter>(&member.test);
    const unsigned flags =
        plain ? plain->Kind().flags : std::get<TMsgComplexFilter::Group>(member.test)->GetFlags();
    if (flags & (ConditionFlag::Content | ConditionFlag::AttachmentNames)) return Cost::Body;
    // This relies on the order of ConditionType: the types up to Recipient are the ones that read
    // addresses. A group is judged by the combined flags of its members alone.
    const bool readsAddresses = plain && plain->Kind().type <= ConditionType::Recipient;
    return (flags & ConditionFlag::HeaderBlock) || readsAddresses ? Cost::Header : Cost::Index;
}

// A parameter condition may read the match text of the member before it, and a group may contain one.
bool CanTestEarly(const Member& member) {
    const auto* plain = std::get_if<TBasicMsgFilter>(&member.test);
    return plain && plain->Kind().type != ConditionType::UserParam;
}

// Removes the lines up to the end of the group that has just been opened.
void SkipGroup(std::string_view& text) {
    // The count starts at 1 for the opening line that the caller has already read. If the closing
    // line is missing, everything up to the end of the text is removed.
    for (std::size_t open = 1; open > 0 && !text.empty();) {
        const std::string_view line = ReadEscapedLine(text);
        open += line.starts_with('{');
        open -= line.starts_with('}');
    }
}

}

TBasicMsgFilter::TBasicMsgFilter(ConditionType type, std::vector<std::string> fields,
                                 std::span<const std::string> extraLines)
    : kind_(FindConditionClass(static_cast<int>(type))) {
    auto values = std::make_shared<ConditionValues>();
    values->texts = std::move(fields);
    // Missing fields become empty and then get their defaults from Normalize; surplus ones are
    // dropped. The type must have an entry among the condition kinds, since kind_ is used without
    // a test.
    values->texts.resize(kind_->fields.size());
    for (std::size_t i = 0; i < kind_->fields.size(); ++i)
        values->numbers[i] = Normalize(kind_->fields[i], values->texts[i]);
    // The last two fields of a text kind are its mode and its text.
    if (type <= ConditionType::Memo)
        values->matcher.emplace(static_cast<TextMode>(values->numbers[kind_->fields.size() - 2]),
                                values->texts.back(), extraLines);
    if (kind_->prepare) kind_->prepare(*values);
    values_ = std::move(values);
}

std::optional<TBasicMsgFilter> TBasicMsgFilter::ReadFields(const ConditionKind& kind, std::string_view line) {
    std::vector<std::string> fields;
    for (const ConditionField& field : kind.fields) {
        const std::string token = ReadToken(line);
        const int number = ReadNumber(token).value_or(0);
        // An unknown choice makes the whole line unreadable, so that it is kept word for word. A
        // missing one counts as 0 here and passes, and the constructor then puts in the default.
        if (field.form == FieldForm::Choice && (number < 0 || number >= field.choices)) return std::nullopt;
        fields.push_back(TextOfBytes(field.form == FieldForm::Name ? token : SlashUnescape(token)));
    }
    return TBasicMsgFilter(kind.type, std::move(fields));
}

std::string TBasicMsgFilter::WriteFields() const {
    std::vector<std::string> escaped;
    // The choice of escaping by form must agree with the one in ReadFields, or a filter would
    // change when it is saved and loaded.
    for (std::size_t i = 0; i < kind_->fields.size(); ++i)
        escaped.push_back(kind_->fields[i].form == FieldForm::Name ? BackslashEscape(Fields()[i])
                                                                   : SlashEscape(Fields()[i]));
    return Join(escaped, "`");
}

const std::vector<std::string>& TBasicMsgFilter::Fields() const { return values_->texts; }

bool TBasicMsgFilter::Match(TMsgSource& source) const { return kind_->match(*values_, source); }

unsigned TBasicMsgFilter::GetFlags() const {
    // Whether a text mode or a message state can be searched depends on the fields.
    const bool isLocal =
        values_->matcher ? !values_->matcher->IsSearchable()
                         : kind_->type == ConditionType::Attributes && !GetSearchTerm({}).GetCriteria().exact;
    return kind_->flags | (isLocal ? ConditionFlag::NotOnServer : 0);
}

SearchTerm TBasicMsgFilter::GetSearchTerm(sys_seconds now) const {
    return kind_->search ? kind_->search(*values_, now) : SearchTerm::Unknown();
}

TMsgComplexFilter TMsgComplexFilter::Parse(std::string_view text) {
    TMsgComplexFilter group;
    std::string_view rest = text, first = ReadEscapedLine(rest);
    // A missing opening line must not swallow the first condition.
    if (first.starts_with('{') || first.find('`') == first.npos) {
        if (first.starts_with('{')) first.remove_prefix(1);
        group.ownConnective_ = ReadConnective(first).value_or(Connective::And);
        if (!Trim(first).empty() && !ReadNumber(first) && !text.starts_with('{'))
            group.Add({Connective::And, UnreadLine{std::string(first)}});
        text = rest;
    }
    group.ReadMembers(text, 0);
    // A stray closing line must not hide the conditions after it.
    std::string_view after = Trim(text);
    if (after.ends_with('}')) after = Trim(after.substr(0, after.size() - 1));
    // ReadMembers stopped at a closing line, which is put back in front of the rest. The last
    // closing line is left out because Write adds one, so the saved text has the same structure as
    // before.
    if (!after.empty()) group.Add({Connective::And, UnreadLine{"}\r\n" + std::string(after)}});
    return group;
}

// The text is moved on by reference, so after a nested group the outer loop continues behind its
// closing line. A group without a closing line ends with the text.
void TMsgComplexFilter::ReadMembers(std::string_view& text, int depth) {
    while (!text.empty()) {
        const std::string_view start = text, line = ReadEscapedLine(text);
        if (Trim(line).empty()) continue;
        if (line.starts_with('}')) return;
        if (!line.starts_with('{')) {
            ReadCondition(line);
        } else if (const auto connective = ReadConnective(line.substr(1)); connective && depth < kMaxDepth) {
            TMsgComplexFilter group;
            group.ReadMembers(text, depth + 1);
            // An empty group is dropped, because Match lets a group without members match every
            // message.
            if (!group.members_.empty()) AddFilter(*connective, std::move(group));
        } else {
            // A group with an unknown connective or nested too deeply is kept as one piece of
            // text. The limit also bounds the recursion here and in the methods that walk the
            // tree.
            SkipGroup(text);
            Add({Connective::And,
                 UnreadLine{std::string(Trim(start.substr(0, start.size() - text.size())))}});
        }
    }
}

void TMsgComplexFilter::ReadCondition(std::string_view line) {
    std::string_view rest = line;
    // Each ReadToken shortens rest, so the connective, the kind and the fields must be read in
    // this order. If one of them fails, the whole line is kept, not just the part that failed.
    const std::optional<Connective> connective = ReadConnective(ReadToken(rest));
    const ConditionKind* kind = FindConditionClass(ReadNumber(ReadToken(rest)).value_or(-1));
    if (auto condition = kind && connective ? TBasicMsgFilter::ReadFields(*kind, rest) : std::nullopt)
        AddFilter(*connective, std::move(*condition));
    else
        Add({Connective::And, UnreadLine{std::string(line)}});
}

std::string TMsgComplexFilter::GetText() const {
    std::string text;
    Write(text, ownConnective_);
    return text;
}

// The connective is a parameter because that of a nested group is stored in the member that holds
// it. ownConnective_ counts only for the outermost group.
void TMsgComplexFilter::Write(std::string& text, Connective connective) const {
    text += "{" + TextOf(connective) + "\r\n";
    for (const Member& member : members_) {
        if (const auto* plain = std::get_if<TBasicMsgFilter>(&member.test))
            text += TextOf(member.connective) + "`" + std::to_string(static_cast<int>(plain->Kind().type)) +
                    "`" + plain->WriteFields();
        else if (const auto* group = std::get_if<Group>(&member.test))
            (*group)->Write(text, member.connective);
        else
            text += std::get<UnreadLine>(member.test).text;
        text += "\r\n";
    }
    text += "}";
}

void TMsgComplexFilter::AddFilter(Connective connective, TBasicMsgFilter condition) {
    Add({connective, std::move(condition)});
}

void TMsgComplexFilter::AddFilter(Connective connective, TMsgComplexFilter group) {
    // The nested group is shared as const, so copies of a filter can use the same one without
    // affecting each other.
    Add({connective, std::make_shared<const TMsgComplexFilter>(std::move(group))});
}

// Every member must come in through here, since this keeps flags_ and unreadLine_ up to date. Both
// are copied from a nested group at this moment, so it must be complete before it is added. The
// first unread line found is the one remembered.
void TMsgComplexFilter::Add(Member member) {
    if (const auto* plain = std::get_if<TBasicMsgFilter>(&member.test)) {
        flags_ |= plain->GetFlags();
    } else if (const auto* group = std::get_if<Group>(&member.test)) {
        flags_ |= (*group)->flags_;
        if (!unreadLine_) unreadLine_ = (*group)->unreadLine_;
    } else if (!unreadLine_) {
        unreadLine_ = std::get<UnreadLine>(member.test).text;
    }
    members_.push_back(std::move(member));
}

TMsgComplexFilter TMsgComplexFilter::Transform(
    const std::function<TBasicMsgFilter(const TBasicMsgFilter&)>& change) const {
    // The result is built anew through Add, because a changed condition may have other flags.
    // Unread lines are taken over as they are.
    TMsgComplexFilter result;
    result.ownConnective_ = ownConnective_;
    for (const Member& member : members_) {
        if (const auto* plain = std::get_if<TBasicMsgFilter>(&member.test))
            result.AddFilter(member.connective, change(*plain));
        else if (const auto* group = std::get_if<Group>(&member.test))
            result.AddFilter(member.connective, (*group)->Transform(change));
        else
            result.Add(member);
    }
    return result;
}

bool TMsgComplexFilter::Match(TMsgSource& source) const {
    if (unreadLine_) return false;
    // An earlier reason is set aside so that the ones taken below come from this filter alone. It
    // is added last at the end and thus wins over a new reason of equal weight.
    std::optional<Error> earlier = source.TakeUnanswered(true); // The caller may test several filters.
    std::vector<Error> unanswered;
    bool matched = members_.empty();
    for (std::size_t first = 0, end = 0; first < members_.size(); first = end) {
        // A run reaches up to the next member with an "or". A and B or C and D gives the runs 0 to
        // 1 and 2 to 3. The first member opens a run whatever its connective is.
        for (end = first + 1; end < members_.size() && !StartsRun(members_[end].connective);) ++end;
        const bool holds = MatchRun(first, end, source);
        matched |= holds;
        // A run that holds but left a reason is only a possible match, so the search goes on for a
        // certain one. A certain match makes the reasons of the other runs irrelevant and ends the
        // loop.
        if (std::optional<Error> why = source.TakeUnanswered(true)) {
            unanswered.push_back(std::move(*why));
        } else if (holds) {
            unanswered.clear();
            break;
        }
    }
    if (earlier) unanswered.push_back(std::move(*earlier));
    NoteUnanswered(std::move(unanswered), source);
    return matched;
}

bool TMsgComplexFilter::MatchRun(std::size_t first, std::size_t end, TMsgSource& source) const {
    const std::span<const Member> run(members_.data() + first, end - first);
    std::vector<Error> unanswered;
    // A member that cannot be answered leaves the decision to the others.
    const auto mayHold = [&](const Member& member) {
        const bool matched = MatchMember(member, source);
        std::optional<Error> why = source.TakeUnanswered(true);
        // A member rules the run out if it does not match and nothing worse than NotFound stood in
        // the way. The reasons collected before are then dropped: one certain "no" decides the
        // run, whatever the unanswered members would have said.
        const bool isRuledOut = !matched && (!why || why->kind == ErrorKind::NotFound);
        if (isRuledOut) unanswered.clear();
        if (why) unanswered.push_back(std::move(*why));
        return !isRuledOut;
    };
    // Members that come after a more expensive one are tried first. When they all hold, the run is tested
    // in its written order, which decides the match texts.
    bool matched = true;
    // With members of cost Body, Index, Header, the second is tried in the first pass and the
    // third in the second pass, so the body need not be loaded if either fails. In ascending order
    // nothing is tried early.
    for (const Cost cost : {Cost::Index, Cost::Header}) {
        Cost highest = Cost::Index;
        for (const Member& member : run) {
            const Cost own = CostOf(member);
            if (matched && own == cost && own < highest && CanTestEarly(member)) matched = mayHold(member);
            highest = std::max(highest, own);
        }
    }
    matched = matched && std::ranges::all_of(run, mayHold);
    NoteUnanswered(std::move(unanswered), source);
    return matched;
}

SearchTerm TMsgComplexFilter::GetSearchTerm(sys_seconds now) const {
    // This agrees with Match, which is false for a filter with an unread line. A group without
    // members gives All, just as it matches there.
    if (unreadLine_) return SearchTerm::None();
    SearchTerm earlierRuns = SearchTerm::None(), run = SearchTerm::All();
    for (const Member& member : members_) {
        // Without the test for the first member, a leading "or" would close a run that is still
        // empty. That run is All, so the whole term would cover every message.
        if (StartsRun(member.connective) && &member != &members_.front())
            earlierRuns = earlierRuns.Or(std::exchange(run, SearchTerm::All()));
        const auto* plain = std::get_if<TBasicMsgFilter>(&member.test);
        const SearchTerm term =
            plain ? plain->GetSearchTerm(now) : std::get<Group>(member.test)->GetSearchTerm(now);
        run = run.And(IsNegated(member.connective) ? term.Not() : term);
    }
    return earlierRuns.Or(run);
}

}
