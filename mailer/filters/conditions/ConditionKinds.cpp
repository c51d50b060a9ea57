#include "filters/conditions/ConditionKinds.h"

#include <algorithm>

#include "core/LocalTime.h"
#include "core/NameList.h"
#include "core/SearchFolding.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "filters/conditions/TextNames.h"
#include "store/config/Tags.h"

namespace mailer::filters {

namespace {

using namespace std::chrono;
using Values = const ConditionValues&;

enum Sign { Greater, Less, About };
enum DateSign { Before, After, On };
enum DateType { Reception, Creation, Current };
enum Interval { Today, Yesterday, ThisWeek, ThisMonth, ThisYear };
enum SignatureTest { Valid, Invalid, Exists, DoesNotExist };

// Records the match text when the condition holds.
bool Report(bool matched, TMsgSource& source, std::string_view text) {
    if (matched) source.SetResult(0, text);
    return matched;
}

// Text kinds.

template <TextKind kind>
bool MatchText(Values v, TMsgSource& source) {
    return v.matcher->Match({&source.GetSearchable(kind), 1}, source);
}

template <TextKind kind>
bool MatchAddresses(Values v, TMsgSource& source) {
    const bool matched = v.matcher->Match(source.GetAddressValues(kind), source);
    // A list of people is one value, so "Recipient is not" would match mail to that person and others.
    const bool isNegative = v.matcher->IsNegative(), spares = isNegative != source.IsNegated();
    return spares && matched == isNegative ? v.matcher->Match(source.GetPeople(kind), source) : matched;
}

bool MatchHeaderField(Values v, TMsgSource& source) {
    return v.matcher->Match(source.GetHeaderValues(Trim(v.texts[0])), source);
}

SearchTerm SearchIn(Values v, const std::vector<std::string>& keys) { return v.matcher->GetSearchTerm(keys); }

// Numbers and states.

bool MatchSize(Values v, TMsgSource& source) {
    const auto size = static_cast<std::int64_t>(source.GetSize());
    const std::int64_t limit = v.numbers[1] * 1024;
    const std::int64_t distance = std::abs(size - limit);
    const bool isNearest = distance < 512 || (distance == 512 && v.numbers[1] % 2 == 0);
    const bool matched = v.numbers[0] == Greater ? size > limit
                         : v.numbers[0] == Less  ? size < limit
                                                 : isNearest;
    return matched && Report(true, source, std::to_string(size / 1024));
}

SearchTerm SearchSize(Values v, sys_seconds) {
    const auto bytes = [&](std::int64_t offset) {
        return std::to_string(std::clamp<std::int64_t>(v.numbers[1] * 1024 + offset, 0, UINT32_MAX));
    };
    if (v.numbers[0] != About)
        return SearchTerm::Exactly((v.numbers[0] == Greater ? "LARGER " : "SMALLER ") + bytes(0));
    const int margin = v.numbers[1] % 2 == 0 ? 513 : 512; // An exact half rounds to the even number.
    return SearchTerm::Exactly("(LARGER " + bytes(-margin) + " SMALLER " + bytes(margin) + ")");
}

SearchTerm SearchState(Values v, sys_seconds) {
    constexpr std::string_view kKeys[] = {"SEEN", "FLAGGED", "", "", "ANSWERED", "DRAFT", ""};
    const std::string_view key = kKeys[v.numbers[1]];
    if (key.empty()) return SearchTerm::Unknown();
    return SearchTerm::Exactly((v.numbers[0] ? "UN" : "") + std::string(key));
}

bool MatchColour(Values v, TMsgSource& source) {
    const auto key = static_cast<std::int32_t>(v.numbers[1]);
    const std::int32_t own = source.GetColourGroup();
    const SourceContext& context = source.Context();
    // Without a list of colour groups, no key but 0 is known to mean the default group.
    const bool is = own == key || (own == 0 && context.findColourGroup && !context.findColourGroup(key));
    return is != (v.numbers[0] != 0) && Report(true, source, context.GetColourGroupCaption(key));
}

bool MatchSignature(Values v, TMsgSource& source) {
    const SignatureStatus signature = source.GetSignature();
    if (v.numbers[0] == Valid) return signature.isValid;
    if (v.numbers[0] == Invalid) return !signature.isValid && (signature.exists || source.IsNegated());
    return signature.exists == (v.numbers[0] == Exists);
}

bool MatchBook(TMsgSource& source, bool negated, std::int64_t choice, std::string_view groups,
               std::string_view book) {
    std::string name;
    const std::optional<bool> found =
        source.InAddressBook(static_cast<AddressChoice>(choice), groups, book, name);
    return found && Report(*found != negated, source, name);
}

bool MatchSourceFolder(Values v, TMsgSource& source) {
    if (v.list.empty()) {
        // "Not one of" would be every folder. "One of" is none, but a negated condition would be every one.
        source.SetUnanswered(Error(v.numbers[0] ? ErrorKind::Invalid : ErrorKind::NotFound,
                                   GetLng(NamedText::ConditionNamesNoFolder)));
        return false;
    }
    const std::string path = NormalizeFolderPath(source.GetFolderPath());
    return (std::ranges::find(v.list, path) != v.list.end()) != (v.numbers[0] != 0);
}

void PrepareFolders(ConditionValues& v) {
    for (const std::string& path : SplitFolderList(v.texts[1])) v.list.push_back(NormalizeFolderPath(path));
}

// Dates, all as local calendar days.

sys_days LocalDay(sys_seconds time) { return sys_days(ToLocal(time).date); }

sys_seconds ChosenTime(std::int64_t type, TMsgSource& source) {
    if (type == Current) return source.Context().clock->NowSeconds();
    return type == Reception ? source.GetReceivedDate() : source.GetDate();
}

bool MatchAge(Values v, TMsgSource& source) {
    const std::int64_t age = source.GetAgeDays(), limit = v.numbers[1];
    return v.numbers[0] == Greater ? age > limit
           : v.numbers[0] == Less  ? age >= 0 && age < limit
                                   : age == limit;
}

// An age counts periods of 24 hours and a server calendar days, so the criteria are never exact.
SearchTerm SearchAge(Values v, sys_seconds now) {
    constexpr std::int64_t kMaxAge = 36500;
    if (v.numbers[1] < 0 || v.numbers[1] > kMaxAge) return SearchTerm::Unknown();
    const sys_days day = LocalDay(now - days(v.numbers[1]));
    const auto date = [&](int offset) { return ImapDateArg(day + days(offset), '0'); };
    if (v.numbers[0] == About) return SearchTerm::AtMost("(OR ON " + date(0) + " ON " + date(-1) + ")");
    return SearchTerm::AtMost((v.numbers[0] == Greater ? "BEFORE " : "SINCE ") + date(0));
}

bool CompareDays(Values v, sys_days day) {
    const sys_days limit{days(v.numbers[2])};
    return v.numbers[1] == Before ? day < limit : v.numbers[1] == After ? day >= limit : day == limit;
}

bool MatchDate(Values v, TMsgSource& source) {
    if (!CompareDays(v, LocalDay(ChosenTime(v.numbers[0], source)))) return false;
    const sys_seconds noon = FromLocal(sys_days(days(v.numbers[2])), hours(12));
    return Report(true, source, FormatLocalTime(noon, DateStyle::Short, DateStyle::None));
}

SearchTerm SearchDate(Values v, sys_seconds now) {
    if (v.numbers[0] == Current)
        return CompareDays(v, LocalDay(now)) ? SearchTerm::All() : SearchTerm::None();
    constexpr const char* kKeys[] = {"BEFORE ", "SINCE ", "ON "};
    return SearchTerm::Exactly(std::string(v.numbers[0] == Creation ? "SENT" : "") + kKeys[v.numbers[1]] +
                               ImapDateArg(sys_days(days(v.numbers[2])), ' '));
}

bool MatchTimeOfDay(Values v, TMsgSource& source) {
    const auto minuteOf = [](std::int64_t clock) { return static_cast<int>(clock / 100 * 60 + clock % 100); };
    const auto time = floor<minutes>(ToLocal(ChosenTime(v.numbers[2], source)).sinceMidnight);
    return TimeInRange(minuteOf(v.numbers[0]), minuteOf(v.numbers[1]), static_cast<int>(time.count()));
}

// Returns the first day of the interval and the day after its last.
std::optional<std::pair<sys_days, sys_days>> BoundsOf(std::int64_t interval, sys_seconds now) {
    const year_month_day date = ToLocal(now).date;
    const sys_days today(date), monday = today - (weekday(today) - Monday);
    const year_month month = date.year() / date.month();
    switch (interval) {
        case Today:
            return {{today, today + days(1)}};
        case Yesterday:
            return {{today - days(1), today}};
        case ThisWeek:
            return {{monday, monday + days(7)}};
        case ThisMonth:
            return {{sys_days(month / 1), sys_days((month + months(1)) / 1)}};
        case ThisYear:
            return {{sys_days(date.year() / 1 / 1), sys_days((date.year() + years(1)) / 1 / 1)}};
        default:
            return std::nullopt;
    }
}

bool MatchInterval(Values v, TMsgSource& source) {
    const auto bounds = BoundsOf(v.numbers[0], source.Context().clock->NowSeconds());
    const sys_days day = LocalDay(ChosenTime(v.numbers[1], source));
    return !bounds || (day >= bounds->first && day < bounds->second);
}

SearchTerm SearchInterval(Values v, sys_seconds now) {
    const auto bounds = BoundsOf(v.numbers[0], now);
    if (!bounds) return SearchTerm::All();
    const std::string sent = v.numbers[1] == Creation ? "SENT" : "", first = ImapDateArg(bounds->first, ' ');
    if (v.numbers[0] <= Yesterday) return SearchTerm::Exactly(sent + "ON " + first);
    return SearchTerm::Exactly("(" + sent + "SINCE " + first + " " + sent + "BEFORE " +
                               ImapDateArg(bounds->second, ' ') + ")");
}

// The table.

using Form = FieldForm;
constexpr ConditionField kMode{"presence", Form::Choice, kTextModeCount}, kNegation{"match", Form::NegateOn1},
    kAddresses{"addr", Form::Choice, 5}, kSign{"sign", Form::Choice, 3};

constexpr ConditionField kTextFields[] = {kMode, {"text"}};
constexpr ConditionField kHeaderFields[] = {{"field", Form::Name}, kMode, {"text"}};
constexpr ConditionField kFileFields[] = {{"presence", Form::NegateOn1}, {"mask"}};
constexpr ConditionField kSizeFields[] = {kSign, {"size", Form::Number}};
constexpr ConditionField kAgeFields[] = {kSign, {"age", Form::Number}};
constexpr ConditionField kPriorityFields[] = {{"priority", Form::Choice, 3, 1}};
constexpr ConditionField kColourFields[] = {{"presence", Form::NegateOnAny}, {"group", Form::Number}};
constexpr ConditionField kStateFields[] = {{"presence", Form::NegateOnAny}, {"flags", Form::Choice, 7}};
constexpr ConditionField kTagFields[] = {{"match", Form::NegateOn1}, {"tags", Form::Trimmed}};
constexpr ConditionField kBookFields[] = {kNegation, kAddresses};
constexpr ConditionField kBookExFields[] = {kNegation, kAddresses, {"book", Form::Name}};
constexpr ConditionField kGroupFields[] = {{"group"}, kNegation, kAddresses};
constexpr ConditionField kFolderFields[] = {{"sign", Form::NegateOn1}, {"folder"}};
constexpr ConditionField kTimeFields[] = {
    {"start", Form::Clock}, {"end", Form::Clock}, {"type", Form::Choice, 3, Current}};
constexpr ConditionField kSaverFields[] = {{"sign", Form::NegateOn1}};
constexpr ConditionField kSignatureFields[] = {{"type", Form::Choice, 4}};
constexpr ConditionField kDateFields[] = {{"type", Form::Choice, 3}, kSign, {"date", Form::Day}};
constexpr ConditionField kIntervalFields[] = {{"type", Form::Number}, {"datetype", Form::Choice, 2}};
constexpr ConditionField kParamFields[] = {{"field", Form::Name}, {"presence", Form::NegateOn1}, {"text"}};

constexpr std::string_view kTextLayout = "presence:sc,text:e";
constexpr std::string_view kFolderLayout = R"(sign:d:"FltMsgIsOneOfNotOneOf",folder:fl)";

using Type = ConditionType;
using namespace ConditionFlag;

// clang-format off
constexpr ConditionKind kKinds[] = {
    {.type = Type::Sender, .caption = Text::SenderCondition, .fields = kTextFields,
     .layout = kTextLayout, .editors = 95, .match = MatchAddresses<TextKind::Senders>,
     .search = [](Values v, sys_seconds) { return SearchIn(v, {"FROM"}); }},
    {.type = Type::Recipient, .caption = Text::RecipientCondition, .fields = kTextFields,
     .layout = kTextLayout, .editors = 95, .match = MatchAddresses<TextKind::Recipients>,
     .search = [](Values v, sys_seconds) { return SearchIn(v, {"TO", "CC", "BCC"}); }},
    {.type = Type::Subject, .caption = Text::SubjectCondition, .fields = kTextFields,
     .layout = kTextLayout, .editors = 95, .match = MatchText<TextKind::Subject>,
     .search = [](Values v, sys_seconds) { return SearchIn(v, {"SUBJECT"}); }},
    {.type = Type::Comment, .caption = Text::Comment, .fields = kTextFields,
     .layout = kTextLayout, .editors = 63, .match = MatchText<TextKind::Comments>,
     .search = [](Values v, sys_seconds) { return SearchIn(v, {"HEADER \"COMMENTS\""}); }},
    {.type = Type::Body, .caption = Text::TextCondition, .fields = kTextFields,
     .layout = kTextLayout, .editors = 63, .flags = Content, .match = MatchText<TextKind::Body>,
     .search = [](Values v, sys_seconds) { return SearchIn(v, {"BODY"}); }},
    {.type = Type::Header, .caption = Text::Header, .fields = kTextFields,
     .layout = kTextLayout, .editors = 95, .flags = NotOnServer | HeaderBlock,
     .match = MatchText<TextKind::Header>},
    {.type = Type::EntireMessage, .caption = Text::MessageSource, .fields = kTextFields,
     .layout = kTextLayout, .editors = 31, .flags = Content, .match = MatchText<TextKind::Entire>,
     .search = [](Values v, sys_seconds) { return SearchIn(v, {"TEXT"}); }},
    {.type = Type::HeaderField, .caption = Text::HeaderField, .fields = kHeaderFields,
     .layout = "field:hfl,presence:sc,text:e", .editors = 93, .flags = HeaderBlock, .match = MatchHeaderField,
     .search = [](Values v, sys_seconds) { return SearchIn(v, {"HEADER " + ImapStringArg(Trim(v.texts[0]))}); }},
    {.type = Type::Memo, .caption = Text::MemoCondition, .fields = kTextFields,
     .layout = kTextLayout, .editors = 63, .flags = NotOnServer, .match = MatchText<TextKind::Memo>},

    {.type = Type::File, .caption = Text::File, .fields = kFileFields,
     .layout = R"(label:l:"FltMsgFileFmtLabel",mask:e,presence:d:"FltMsgFileFmtPresence")",
     .editors = 21, .flags = NotOnServer | AttachmentNames, .startsSection = true,
     .match = [](Values v, TMsgSource& s) { return s.MatchAttachmentName(v.texts[1]) == !v.numbers[0]; }},
    {.type = Type::Size, .caption = Text::MessageSize, .fields = kSizeFields,
     .layout = R"(sign:d:"FltMsgSizeFmtSign",size:n:"FltMsgSizeFmtSize",label:l:"FltMsgSizeFmtLabel")",
     .editors = 63, .match = MatchSize, .search = SearchSize},
    {.type = Type::Age, .caption = Text::Age, .fields = kAgeFields,
     .layout = R"(sign:d:"FltMsgAgeFmtSign",age:n:"FltMsgAgeFmtAge",label:l:"FltMsgAgeFmtLabel")",
     .editors = 95, .match = MatchAge, .search = SearchAge},
    {.type = Type::Priority, .caption = Text::PriorityIs, .fields = kPriorityFields,
     .layout = R"(priority:d:"FltMsgPtyNHL")", .editors = 127, .flags = NotOnServer,
     .match = [](Values v, TMsgSource& s) { return s.GetPriority() == Priority(v.numbers[0]); }},
    {.type = Type::Colour, .caption = Text::Colour, .fields = kColourFields,
     .layout = R"(presence:d:"FltMsgIsIsNot",group:cg)", .editors = 63, .flags = NotOnServer,
     .match = MatchColour},
    {.type = Type::Attributes, .caption = Text::MessageAttributes, .fields = kStateFields,
     .layout = R"(presence:d:"FltMsgIsIsNot",flags:d:"FltMsgFlagsList")", .editors = 63,
     .match = [](Values v, TMsgSource& s) { return s.TestState(MessageState(v.numbers[1])) == !v.numbers[0]; },
     .search = SearchState},
    {.type = Type::Tags, .caption = Text::TagsColumn, .fields = kTagFields,
     .layout = R"(match:d:"FltMsgTagsMatch",tags:te)", .editors = 95, .flags = NotOnServer,
     .match = [](Values v, TMsgSource& s) { return s.TestTags(v.list, v.numbers[0]); },
     .prepare = [](ConditionValues& v) { v.list = SplitTagNames(FoldForSearch(v.texts[1])); }},

    {.type = Type::AddressBook, .caption = Text::AddressBook, .fields = kBookFields,
     .layout = R"(match:d:"FltMsgContainsDoesNotContain",addr:af)", .editors = 95, .flags = NotOnServer,
     .startsSection = true,
     .match = [](Values v, TMsgSource& s) { return MatchBook(s, v.numbers[0], v.numbers[1], {}, {}); }},
    {.type = Type::AddressBookEx, .caption = Text::AddressBookExtended, .fields = kBookExFields,
     .layout = R"(book:ab,match:d:"FltMsgContainsDoesNotContain",addr:af)", .editors = 95, .flags = NotOnServer,
     .match = [](Values v, TMsgSource& s) { return MatchBook(s, v.numbers[0], v.numbers[1], {}, Trim(v.texts[2])); }},
    {.type = Type::AddressGroup, .caption = Text::AddressGroups, .fields = kGroupFields,
     .layout = R"(group:ag,match:d:"FltMsgContainDoNotContain",addr:af)", .editors = 31, .flags = NotOnServer,
     .match = [](Values v, TMsgSource& s) { return MatchBook(s, v.numbers[1], v.numbers[2], v.texts[0], {}); }},

    {.type = Type::SourceFolder, .caption = Text::SourceFolder, .fields = kFolderFields,
     .layout = kFolderLayout, .editors = 1, .flags = NotOnServer, .startsSection = true,
     .match = MatchSourceFolder, .prepare = PrepareFolders},
    {.type = Type::TargetFolder, .caption = Text::TargetFolder, .fields = kFolderFields,
     .layout = kFolderLayout, .editors = 16, .flags = NotOnServer,
     .match = [](Values v, TMsgSource&) { return !v.numbers[0]; }},
    {.type = Type::TimeOfDay, .caption = Text::TimeOf, .fields = kTimeFields,
     .layout = R"(type:d:"FltMsgRCEC",l1:l:"FltTimeOfFmtIsFrom",start:time,l2:l:"FltTimeOfFmtTo",end:time)",
     .editors = 93, .match = MatchTimeOfDay},
    {.type = Type::ScreenSaver, .caption = Text::ScreenSaverIs, .fields = kSaverFields,
     .layout = R"(sign:d:"FltMsgSS")", .editors = 9, .flags = NotOnServer,
     .match = [](Values v, TMsgSource& s) {
         const auto& isActive = s.Context().isScreenSaverActive;
         return (isActive && isActive()) == !v.numbers[0];
     }},
    {.type = Type::Signature, .caption = NamedText::DlAdvFltVerifySign, .fields = kSignatureFields,
     .layout = "type:vs", .editors = 61, .flags = NotOnServer | Content, .match = MatchSignature},
    {.type = Type::Date, .caption = Text::DateOf, .fields = kDateFields,
     .layout = R"(type:d:"FltMsgRCEC",sign:d:"FltDateOfFmtIBIAI",date:date)", .editors = 95,
     .match = MatchDate, .search = SearchDate},
    {.type = Type::TimeInterval, .caption = Text::TimeInterval, .fields = kIntervalFields,
     .layout = R"(datetype:d:"FltMsgORDOCD",type:ti)", .editors = 2,
     .match = MatchInterval, .search = SearchInterval},
    {.type = Type::UserParam, .caption = Text::AdditionalParams, .fields = kParamFields,
     .layout = R"(field:e,presence:d:"FltMsgIsETIsNotET",text:e)", .editors = 93, .flags = NotOnServer,
     .match = [](Values v, TMsgSource& s) {
         return Report((s.GetParam(v.texts[0]) == v.texts[2]) == !v.numbers[1], s, v.texts[2]);
     }},
    {.type = Type::AnyMessage, .caption = Text::AnyMessage, .editors = 127,
     .match = [](Values, TMsgSource&) { return true; },
     .search = [](Values, sys_seconds) { return SearchTerm::All(); }},
};
// clang-format on

}

std::span<const ConditionKind> ConditionKinds() { return kKinds; }

const ConditionKind* FindConditionClass(int typeId) {
    const auto found = std::ranges::find(kKinds, static_cast<ConditionType>(typeId), &ConditionKind::type);
    return found == std::end(kKinds) ? nullptr : found;
}

std::string NormalizeFolderPath(std::string_view path) {
    std::vector<std::string_view> names = Split(Trim(path), '\\');
    for (std::string_view& name : names) name = Trim(name);
    while (!names.empty() && names.back().empty()) names.pop_back();
    return FoldCase(Join(names, "\\"));
}

std::vector<std::string> SplitFolderList(std::string_view text) { return SplitNameList(text, ';'); }

std::string JoinFolderList(std::span<const std::string> paths) { return JoinNameList(paths, ';'); }

bool TimeInRange(int start, int end, int time) {
    if (start / 60 == end / 60) return time >= start && time <= end;
    return start < end ? time > start && time < end : time > start || time < end;
}

}
