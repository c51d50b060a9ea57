#include "tools/SearchParams.h"

#include <algorithm>
#include <array>
#include <map>

#include "core/Ascii.h"
#include "core/LocalTime.h"
#include "core/Unicode.h"
#include "filters/conditions/ConditionKinds.h"
#include "filters/conditions/TextMatcher.h"
#include "filters/sources/MsgMsgSource.h"
#include "imap/protocol/UidSet.h"
#include "tools/VirtualFolder.h"

namespace mailer::tools {

namespace {

using namespace filters;
using namespace std::chrono;

constexpr std::size_t kLinePrefix = 3; // a digit for the part, one for the operator, and a colon

// Returns the lines of a simple search that have a text.
std::vector<std::string_view> ConditionLines(std::string_view searchText) {
    std::vector<std::string_view> lines;
    for (std::string_view line : Split(BodyOfSearchText(searchText), '\n')) {
        if (line.ends_with('\r')) line.remove_suffix(1);
        if (line.size() > kLinePrefix && line[kLinePrefix - 1] == ':') lines.push_back(line);
    }
    return lines;
}

SearchTerm TermOf(const ImapCriteria& criteria) {
    if (criteria.text.empty()) return criteria.exact ? SearchTerm::All() : SearchTerm::Unknown();
    if (criteria == SearchTerm::None().GetCriteria()) return SearchTerm::None();
    const std::string key = criteria.multi ? "(" + criteria.text + ")" : criteria.text;
    return criteria.exact ? SearchTerm::Exactly(key) : SearchTerm::AtMost(key);
}

std::string QuotePattern(std::string_view text) {
    std::string pattern;
    for (const char c : JoinSpaces(text))
        pattern +=
            c == ' ' ? "\\s+" : std::string(c > ' ' && !IsAsciiLetter(c) && !IsDigit(c) ? "\\" : "") + c;
    return pattern;
}

// A comma separates masks.
std::string FileMaskOf(std::string text) { return "*" + ReplaceAll(std::move(text), ",", "?") + "*"; }

// Adds a test whether one of the SearchField parts has the text. Attachments are tested by a file mask.
void AddTextTest(TMsgComplexFilter& group, Connective connective, unsigned fields, TextMode mode,
                 const std::string& text, const std::string& fileMask) {
    using enum ConditionType;
    constexpr std::pair<unsigned, ConditionType> kParts[] = {
        {SearchField::Senders, Sender},          {SearchField::Recipients, Recipient},
        {SearchField::Subject, Subject},         {SearchField::Memo, Memo},
        {SearchField::Header, Header},           {SearchField::Body, Body},
        {SearchField::Everything, EntireMessage}};
    if (fields & SearchField::Everything) fields &= ~(SearchField::Header | SearchField::Body);
    TMsgComplexFilter any;
    const auto add = [&](ConditionType type, std::vector<std::string> values) {
        any.AddFilter(any.Members().empty() ? Connective::And : Connective::Or,
                      TBasicMsgFilter(type, std::move(values)));
    };
    for (const auto& [field, type] : kParts)
        if (fields & field) add(type, {std::to_string(static_cast<int>(mode)), text});
    if (fields & SearchField::AttachmentNames) add(File, {"0", fileMask});
    if (fields & SearchField::Tags) add(Tags, {"0", text});
    // A single test needs no group, which the condition editor would show as a frame of its own.
    if (any.Members().size() == 1)
        group.Add({connective, any.Members().front().test});
    else
        group.AddFilter(connective, std::move(any));
}

Connective ConnectiveOf(bool startsRun, bool negates) {
    return startsRun ? (negates ? Connective::OrNot : Connective::Or)
                     : (negates ? Connective::AndNot : Connective::And);
}

TMsgComplexFilter ConditionOfLines(const TFindMsgParams& params) {
    TMsgComplexFilter group;
    for (const std::string_view line : ConditionLines(params.searchText)) {
        const unsigned part = static_cast<unsigned>(line[0] - '0'),
                       comparison = static_cast<unsigned>(line[1] - '0');
        bool isPattern = comparison >= 2;
        const bool isRefined = params.wholeWords || params.matchCase;
        // A file mask cannot express a pattern, a whole word or its case.
        const unsigned notTested =
            SearchField::Tags | (isPattern || isRefined ? SearchField::AttachmentNames : 0);
        const unsigned fields = part < 8 ? 1u << part : SearchField::All & ~notTested;
        std::string text(line.substr(kLinePrefix));
        const std::string fileMask = isPattern ? text : FileMaskOf(text);
        if (isRefined && !(fields == SearchField::Tags || fields == SearchField::AttachmentNames)) {
            if (!std::exchange(isPattern, true)) text = QuotePattern(text);
            if (params.wholeWords && comparison < 2) text = "\\b" + text + "\\b";
            if (params.matchCase) text.insert(0, "(?-i)");
        }
        AddTextTest(
            group,
            ConnectiveOf(params.searchText.starts_with('|') && !group.Members().empty(), comparison % 2),
            fields, isPattern ? TextMode::Matches : TextMode::Contains, text, fileMask);
    }
    return group;
}

TMsgComplexFilter ConditionOfWebQuery(const TFindMsgParams& params) {
    const auto query = TAdvWebLikeParams::FromStored(BodyOfSearchText(params.searchText), !params.matchCase);
    TMsgComplexFilter group;
    query.ForEachTerm([&](const std::string& text, bool isNegative, bool startsAlternative, bool isPattern) {
        AddTextTest(group, ConnectiveOf(startsAlternative && !group.Members().empty(), isNegative),
                    query.Fields(), isPattern ? TextMode::Matches : TextMode::Contains, text,
                    FileMaskOf(ReplaceAll(text, ".*", "*")));
    });
    return group;
}

std::string DayText(sys_days day) {
    const year_month_day date(day);
    return std::to_string(int(date.year()) * 10'000 + unsigned(date.month()) * 100 + unsigned(date.day())) +
           "T120000Z";
}

}

std::string_view BodyOfSearchText(std::string_view searchText) {
    const std::size_t end = searchText.find('\n');
    return end == searchText.npos ? std::string_view() : searchText.substr(end + 1);
}

MessageQuery::MessageQuery(const TFindMsgParams& params)
    : params_(params), before_(FromLocal(params.before, {})), after_(FromLocal(params.after, {})) {
    const std::string& text = params.searchText;
    if (text.starts_with('&') || text.starts_with('|')) {
        needsAll_ = text.starts_with('&');
        for (const std::string_view line : ConditionLines(text))
            lines_.emplace_back(line, params.wholeWords, !params.matchCase);
        std::ranges::stable_partition(
            lines_, [](const auto& line) { return !(line.GetSearchNeeds() & ConditionFlag::Content); });
    } else if (text.starts_with('@')) {
        webQuery_ = TAdvWebLikeParams::FromStored(BodyOfSearchText(text), !params.matchCase);
    } else if (!text.empty()) {
        condition_ = TMsgComplexFilter::Parse(text.starts_with('?') ? BodyOfSearchText(text) : text);
    }
}

bool MessageQuery::TestAttributes(const MessageRecord& record, bool isOnServer) const {
    const TFindMsgParams& p = params_;
    const std::int64_t size = record.size;
    const auto isInTime = [&](std::uint32_t time) {
        return (!p.testsBefore || TimeOf(time) < before_) && (!p.testsAfter || TimeOf(time) >= after_);
    };
    // All mail that a POP3 account had before it was set up was received here on that day.
    const bool hasOtherDate = !isOnServer && record.date != 0;
    return (!p.withAttachments || record.HasAttachments()) && (!p.parked || record.Is(MessageFlag::Parked)) &&
           (!p.unread || record.Unread()) && (!p.flagged || record.Is(MessageFlag::Flagged)) &&
           (!p.notReplied || !record.Is(MessageFlag::Replied)) &&
           (isInTime(record.received) || (hasOtherDate && isInTime(record.date))) &&
           (!p.testsLarger || size >= p.largerThanKB * 1024LL) &&
           (!p.testsSmaller || size < p.smallerThanKB * 1024LL) &&
           (!p.testsColour || record.colour == p.colour);
}

bool MessageQuery::TestText(TMsgSource& source, std::optional<bool> forMissingText) const {
    if (webQuery_) return webQuery_->Matches(source, forMissingText);
    if (condition_) return forMissingText ? *forMissingText : condition_->Match(source);
    const auto matches = [&](const TAdvSearchParam& line) { return line.Matches(source, forMissingText); };
    return needsAll_ ? std::ranges::all_of(lines_, matches) : std::ranges::any_of(lines_, matches);
}

unsigned MessageQuery::GetNeededParts() const {
    unsigned needs = webQuery_ ? webQuery_->GetSearchNeeds() : condition_ ? condition_->GetFlags() : 0;
    for (const TAdvSearchParam& line : lines_) needs |= line.GetSearchNeeds();
    return needs;
}

SearchTerm MessageQuery::GetImapTerm(sys_seconds now, TMsgSource* known) const {
    SearchTerm text = webQuery_    ? TermOf(webQuery_->GetImapSearch(known))
                      : condition_ ? TermOf(condition_->GetSearchText(now))
                      : needsAll_  ? SearchTerm::All()
                                   : SearchTerm::None();
    for (const TAdvSearchParam& line : lines_) {
        const SearchTerm term = line.GetSearchNeeds() & ConditionFlag::NotOnServer
                                    ? SearchTerm::Unknown()
                                    : TermOf(line.GetImapSearch(known));
        text = needsAll_ ? text.And(term) : text.Or(term);
    }
    // A server ignores case, knows no word boundaries, and cannot see into encrypted mail.
    if (params_.matchCase || params_.wholeWords || params_.inEncrypted) text = SearchTerm::Unknown();

    // A condition that needs no more than the index is tested here, as in rules and virtual folders. The
    // server's dates, sizes and senders may differ.
    constexpr unsigned kNotIndexed = ConditionFlag::Content | ConditionFlag::HeaderBlock;
    if (condition_ && !(condition_->GetFlags() & kNotIndexed)) text = SearchTerm::Unknown();

    // The same applies to the dates and sizes below.
    SearchTerm keys = SearchTerm::All();
    for (const auto& [isWanted, key] : {std::pair(params_.parked, "DRAFT"),
                                        {params_.unread, "UNSEEN"},
                                        {params_.flagged, "FLAGGED"},
                                        {params_.notReplied, "UNANSWERED"}})
        if (isWanted) keys = keys.And(SearchTerm::Exactly(key));
    return keys.And(text);
}

ImapCriteria MessageQuery::GetImapCriteria(sys_seconds now, FolderHandle& folder,
                                           const SourceContext& context) const {
    SearchTerm term = GetImapTerm(now);
    const std::string whole = term.GetCriteria().text;
    if (whole.empty() || condition_ || !(GetNeededParts() & ConditionFlag::Content))
        return term.GetCriteria();

    // The memo of a message may have one word and its text on the server another. So where the index has a
    // part of what is searched, and the server does not find it, the server is asked for the rest.
    std::map<std::string, std::vector<imap::Uid>> rests;
    TMsgMsgSource source(context, {.addressesFromIndex = true});
    const auto isOnServer = [](const MessageRecord& record) {
        return record.imapUid != 0 && !record.Complete();
    };
    // The search itself reports a folder that cannot be read.
    (void)folder.OpenBase()->ForEach({.accept = isOnServer}, [&](const MessageRow& row) {
        using enum MessageField;
        const auto isEmpty = [&](MessageField field) { return row.Text(field).empty(); };
        const auto isPlain = [&](MessageField field) { // It has one spelling.
            const std::string_view text = row.Text(field);
            return AsciiLength(text) == text.size() && text.find("=?") == text.npos &&
                   text.find("--") == text.npos;
        };
        if (std::ranges::all_of(std::array{Memo, Tags, AttachmentNames}, isEmpty) &&
            std::ranges::all_of(
                std::array{RawSubject, RawSenderName, SenderAddress, RawRecipientNames, RecipientAddresses},
                isPlain))
            return true;
        source.SetRow(Ref(&folder), row);
        const std::string rest = GetImapTerm(now, &source).GetCriteria().text;
        if (!rest.empty() && rest != whole) rests[rest].push_back(row.Record().imapUid);
        return true;
    });
    rests.erase(SearchTerm::None().GetCriteria().text);
    for (const auto& [rest, uids] : rests) {
        // Of very many, only the latest fit into the command.
        const auto sets = imap::UidSet(uids).Texts(imap::UidSet::kMaxText / rests.size());
        term = term.Or(SearchTerm::Exactly("(UID " + sets.back() + " " + rest + ")"));
    }
    return term.GetCriteria();
}

std::string ConditionOfSearch(const TFindMsgParams& params, bool hasLocalFolders) {
    const std::string& text = params.searchText;
    TMsgComplexFilter all, ofText = text.starts_with('?')   ? TMsgComplexFilter::Parse(BodyOfSearchText(text))
                                    : text.starts_with('@') ? ConditionOfWebQuery(params)
                                                            : ConditionOfLines(params);
    const auto add = [&](bool isWanted, bool negates, ConditionType type, std::vector<std::string> fields) {
        if (isWanted) all.AddFilter(ConnectiveOf(false, negates), TBasicMsgFilter(type, std::move(fields)));
    };
    add(params.testsColour, false, ConditionType::Colour, {"0", std::to_string(params.colour)});
    add(params.testsLarger, true, ConditionType::Size, {"1", std::to_string(params.largerThanKB)});
    add(params.testsSmaller, false, ConditionType::Size, {"1", std::to_string(params.smallerThanKB)});
    const auto join = [&](TMsgComplexFilter part) {
        const bool hasAlternatives = std::ranges::any_of(part.Members(), [](const auto& member) {
            return member.connective == Connective::Or || member.connective == Connective::OrNot;
        });
        if (hasAlternatives)
            all.AddFilter(Connective::And, std::move(part));
        else
            for (const TMsgComplexFilter::Member& member : part.Members()) all.Add(member);
    };
    TMsgComplexFilter dates;
    const auto addDates = [&](const char* type, Connective first) {
        const auto addDate = [&](bool isWanted, const char* sign, sys_days day) {
            if (!isWanted) return;
            dates.AddFilter(std::exchange(first, Connective::And),
                            TBasicMsgFilter(ConditionType::Date, {type, sign, DayText(day)}));
        };
        addDate(params.testsBefore, "0", params.before);
        addDate(params.testsAfter, "1", params.after);
    };
    addDates("0", Connective::And);
    if (hasLocalFolders) addDates("1", Connective::Or);
    join(std::move(dates));
    if (all.Members().empty()) return ofText.Members().empty() ? std::string() : ofText.GetText();
    join(std::move(ofText));
    return all.GetText();
}

std::int32_t FastSearchOf(const TFindMsgParams& params) {
    using namespace FastSearchFlag;
    return (params.unread ? Unread : 0) | (params.parked ? Parked : 0) | (params.flagged ? Flagged : 0) |
           (params.notReplied ? NotReplied : 0) | (params.withAttachments ? Attachments : 0);
}

}
