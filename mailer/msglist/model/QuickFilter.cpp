#include "msglist/model/QuickFilter.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/IniFile.h"
#include "core/SearchFolding.h"
#include "core/Texts.h"
#include "filters/conditions/TextMatcher.h"
#include "filters/sources/MsgMsgSource.h"
#include "msglist/model/ListColumns.h"
#include "msglist/model/TextNames.h"
#include "store/folders/MailStore.h"
#include "store/msgbase/StoppableReads.h"

namespace mailer::msglist {
namespace {

using filters::ConditionType;
using filters::Connective;
using filters::MessageState;
using filters::TBasicMsgFilter;
using filters::TMsgComplexFilter;
using Type = TXTMLFilter::Type;

constexpr std::int64_t kKilobyte = 1024, kDay = 86'400;

// In the order of the groups.
constexpr struct StateFilter {
    Type type;
    int column;
    MessageState state;
} kStates[] = {
    {Type::Unread, ColumnKind::Status, MessageState::Read},
    {Type::Flagged, ColumnKind::Flag, MessageState::Flagged},
    {Type::Parked, ColumnKind::Parked, MessageState::Parked},
    {Type::Attachments, ColumnKind::Attachments, MessageState::WithAttachments},
};

// In the order of the bits of TXTMLFilter::Part.
constexpr struct TextFilter {
    Type type;
    int column;
    ConditionType condition;
    EntryTexts::Field first, last;
} kTexts[] = {
    {Type::Sender, ColumnKind::From, ConditionType::Sender, EntryTexts::SenderName,
     EntryTexts::SenderAddress},
    {Type::Recipients, ColumnKind::To, ConditionType::Recipient, EntryTexts::RecipientNames,
     EntryTexts::RecipientAddresses},
    {Type::Subject, ColumnKind::Subject, ConditionType::Subject, EntryTexts::Subject, EntryTexts::Subject},
    {Type::Memo, ColumnKind::Memo, ConditionType::Memo, EntryTexts::Memo, EntryTexts::Memo},
};

constexpr struct {
    std::string_view name;
    std::uint32_t required, forbidden;
    MessageState state;
} kFlagNames[] = {
    {"U", 0, MessageFlag::Read, MessageState::Read},
    {"F", MessageFlag::Flagged, 0, MessageState::Flagged},
    {"RP", MessageFlag::Replied, 0, MessageState::Replied},
    {"URP", 0, MessageFlag::Replied, MessageState::Replied},
    {"P", MessageFlag::Parked, 0, MessageState::Parked},
    {"A", MessageFlag::Attachments, MessageFlag::AttachmentsHidden, MessageState::WithAttachments},
    {"R", MessageFlag::Read, 0, MessageState::Read},
    {"UF", 0, MessageFlag::Flagged, MessageState::Flagged},
    {"UA", 0, MessageFlag::Attachments, MessageState::WithAttachments},
    {"UP", 0, MessageFlag::Parked, MessageState::Parked},
};

template <class Row, std::size_t size, class Value>
const Row* FindRow(const Row (&table)[size], Value Row::* member, Value value) {
    const Row* row = std::ranges::find(table, value, member);
    return row == std::end(table) ? nullptr : row;
}

bool StateOf(Type type, const ListEntry& entry) {
    if (type == Type::Unread) return entry.IsUnread();
    if (type == Type::Attachments) return entry.HasAttachments();
    return entry.Is(type == Type::Flagged ? MessageFlag::Flagged : MessageFlag::Parked);
}

std::string_view FirstLine(std::string_view text) {
    text = Trim(text);
    return Trim(text.substr(0, text.find_first_of("\r\n")));
}

std::string Hex(std::int64_t value) { return ToLowerAscii(FormatPattern("%8.8x", {value})); }

std::string DayText(std::int64_t seconds) {
    using namespace std::chrono;
    const year_month_day day(floor<days>(sys_seconds(std::chrono::seconds(seconds))));
    return std::to_string(int(day.year()) * 10'000 + unsigned(day.month()) * 100 + unsigned(day.day()));
}

TBasicMsgFilter StateCondition(MessageState state, bool isSet) {
    return {ConditionType::Attributes, {isSet ? "0" : "1", std::to_string(int(state))}};
}

// Returns the same condition with those alternatives last that read stored texts, first headers and then
// whole messages. A message whose text is missing then still passes by another alternative.
TMsgComplexFilter WithTextsLast(const TMsgComplexFilter& condition) {
    std::vector<TMsgComplexFilter> alternatives;
    for (TMsgComplexFilter::Member member : condition.Members()) {
        const bool isNext = member.connective == Connective::Or || member.connective == Connective::OrNot;
        if (alternatives.empty() || isNext) alternatives.emplace_back();
        if (auto* group = std::get_if<TMsgComplexFilter::Group>(&member.test))
            *group = std::make_shared<const TMsgComplexFilter>(WithTextsLast(**group));
        alternatives.back().Add(std::move(member));
    }
    std::ranges::stable_sort(alternatives, {}, [](const TMsgComplexFilter& each) {
        const auto needs = [&](unsigned flag) { return (each.GetFlags() & flag) != 0; };
        return std::pair(needs(filters::ConditionFlag::Content), needs(filters::ConditionFlag::HeaderBlock));
    });
    TMsgComplexFilter sorted;
    for (TMsgComplexFilter& each : alternatives) sorted.AddFilter(Connective::Or, std::move(each));
    return sorted;
}

}

void TXTMLFilter::SetText(std::string_view text) {
    text_ = text;
    folded_ = FoldForFinding(text);
}

TXTMLFilter TXTMLFilter::OfGroup(int group) {
    TXTMLFilter filter;
    filter.type = kStates[std::clamp(group - 1, 0, 7) / 2].type;
    filter.first_ = group % 2;
    return filter;
}

std::optional<TXTMLFilter> TXTMLFilter::FromMessage(int column, const TMailMessage& sample) {
    const Ref<const ListEntry> entry = ListEntry::From(sample);
    TXTMLFilter filter;
    filter.isForOneFolder = true;
    if (const auto* state = FindRow(kStates, &StateFilter::column, column)) {
        filter.type = state->type;
        filter.first_ = StateOf(state->type, *entry);
    } else if (const auto* text = FindRow(kTexts, &TextFilter::column, column)) {
        filter.type = text->type;
        filter.SetText(Trim(column == ColumnKind::From      ? sample.SenderName()
                            : column == ColumnKind::To      ? sample.RecipientNames()
                            : column == ColumnKind::Subject ? sample.SortSubject()
                                                            : sample.MemoFirstLine()));
        // What Match compares with: a long list is cut alike, and prefixes are removed after folding.
        const EntryTexts texts(sample);
        if (column == ColumnKind::To) filter.folded_ = texts.Recipients();
        if (column == ColumnKind::Subject) filter.folded_ = texts.ThreadSubject();
        if (column == ColumnKind::Memo) filter.folded_ = FirstLine(texts.Text(EntryTexts::Memo));
    } else if (column == ColumnKind::Size) {
        filter.type = Type::Size;
        filter.first_ = entry->size / kKilobyte * kKilobyte;
        filter.second_ = filter.first_ + kKilobyte;
    } else if (column == ColumnKind::Created || column == ColumnKind::Received) {
        filter.type = column == ColumnKind::Created ? Type::Created : Type::Received;
        filter.first_ = column == ColumnKind::Created ? entry->created : entry->received;
        filter.second_ = filter.first_ + kDay;
    } else if (column == ColumnKind::ColourGroup || column == ColumnKind::Priority) {
        filter.type = column == ColumnKind::Priority ? Type::Priority : Type::Colour;
        filter.first_ = column == ColumnKind::Priority ? entry->priority : entry->colour;
    } else {
        return std::nullopt;
    }
    return filter;
}

TXTMLFilter TXTMLFilter::OfSubText(std::string_view text, unsigned parts, FilterMode mode) {
    TXTMLFilter filter;
    filter.type = Type::SubText;
    filter.mode = mode;
    filter.first_ = parts;
    filter.SetText(text);
    if (parts == InAll) filter.words_ = SearchWords(text);
    return filter;
}

TXTMLFilter TXTMLFilter::OfCondition(std::string_view conditionText, FilterMode mode) {
    TXTMLFilter filter;
    filter.type = Type::Condition;
    filter.mode = mode;
    filter.text_ = conditionText;
    filter.condition_ = filters::TMsgComplexFilter::Parse(conditionText);
    return filter;
}

TXTMLFilter TXTMLFilter::OfFlags(std::uint32_t required, std::uint32_t forbidden, FilterMode mode) {
    TXTMLFilter filter;
    filter.type = Type::Flags;
    filter.mode = mode;
    filter.first_ = required;
    filter.second_ = forbidden;
    return filter;
}

std::optional<TXTMLFilter::Fields> TXTMLFilter::NeededTexts() const {
    if (type == Type::SubText) return Fields{EntryTexts::SenderName, EntryTexts::Memo};
    const auto* text = FindRow(kTexts, &TextFilter::type, type);
    return text ? std::optional(Fields{text->first, text->last}) : std::nullopt;
}

bool TXTMLFilter::Match(const ListEntry& entry, const EntryTexts& texts) const {
    const auto isInRange = [this](std::int64_t value) { return value >= first_ && value < second_; };
    const auto occursIn = [this](std::string_view text) { return text.find(folded_) != text.npos; };
    switch (type) {
        case Type::Sender:
            return texts.Sender() == folded_;
        case Type::Recipients:
            return texts.Recipients() == folded_;
        case Type::Subject:
            return texts.ThreadSubject() == folded_;
        case Type::Memo:
            return FirstLine(texts.Text(EntryTexts::Memo)) == folded_;
        case Type::SubText:
            if (first_ == InAll) return words_.Match(texts.Texts(EntryTexts::SenderName, EntryTexts::Memo));
            for (std::size_t i = 0; i < std::size(kTexts); ++i)
                if (first_ >> i & 1 && occursIn(texts.Texts(kTexts[i].first, kTexts[i].last))) return true;
            return false;
        case Type::Size:
            return isInRange(entry.size);
        case Type::Received:
            return isInRange(entry.received);
        case Type::Created:
            return isInRange(entry.created);
        case Type::Colour:
            return entry.colour == first_;
        case Type::Priority:
            return entry.priority == first_;
        case Type::Flags:
            return (entry.flags & first_) == first_ && (entry.flags & second_) == 0;
        case Type::Condition:
            return true;
        default:
            return StateOf(type, entry) == (first_ != 0);
    }
}

std::string TXTMLFilter::GetText() const {
    const std::string start = Hex(int(type)) + ":";
    if (type == Type::Flags) return Hex(first_) + "-" + Hex(second_);
    if (type == Type::SubText) return start + Hex(first_) + ":" + EscapeIniBytes(text_);
    if (type == Type::Size) return start + std::to_string(second_) + ":" + std::to_string(first_);
    if (type == Type::Received || type == Type::Created)
        return start + DayText(first_) + ":" + DayText(second_);
    if (type == Type::Condition || FindRow(kTexts, &TextFilter::type, type))
        return start + EscapeIniBytes(text_);
    return start + std::to_string(first_);
}

int TXTMLFilter::GetGroup() const {
    const auto* state = FindRow(kStates, &StateFilter::type, type);
    return state ? static_cast<int>(state - kStates) * 2 + (first_ ? 1 : 2) : kOtherGroup;
}

int TXTMLFilter::Order() const {
    if (type == Type::Flags || type == Type::Colour || type == Type::Priority) return 150;
    if (type == Type::Size) return 100;
    if (type == Type::Received || type == Type::Created) return 50;
    return type == Type::Condition ? -10 : type == Type::SubText ? -100 : 0;
}

void TXTMLFilter::AddToComplex(filters::TMsgComplexFilter& complex) const {
    const std::string contains = std::to_string(int(filters::TextMode::Contains));
    const auto add = [&](Connective connective, ConditionType kind, std::vector<std::string> fields) {
        complex.AddFilter(connective, TBasicMsgFilter(kind, std::move(fields)));
    };
    if (const auto* state = FindRow(kStates, &StateFilter::type, type)) {
        complex.AddFilter(Connective::And,
                          StateCondition(state->state, (first_ != 0) != (type == Type::Unread)));
    } else if (const auto* text = FindRow(kTexts, &TextFilter::type, type)) {
        add(Connective::And, text->condition, {contains, text_});
    } else if (type == Type::SubText) {
        const auto anyHas = [&](const std::string& wanted) {
            filters::TMsgComplexFilter any;
            for (std::size_t i = 0; i < std::size(kTexts); ++i)
                if (first_ >> i & 1)
                    any.AddFilter(any.Members().empty() ? Connective::And : Connective::Or,
                                  TBasicMsgFilter(kTexts[i].condition, {contains, wanted}));
            return any;
        };
        if (words_.Words().empty()) return complex.AddFilter(Connective::And, anyHas(text_));
        for (const SearchWords::Word& word : words_.Words())
            complex.AddFilter(word.isExcluded ? Connective::AndNot : Connective::And, anyHas(word.text));
    } else if (type == Type::Size) {
        const std::string less = "1";
        add(Connective::And, ConditionType::Size, {less, std::to_string(second_ / kKilobyte)});
        add(Connective::AndNot, ConditionType::Size, {less, std::to_string(first_ / kKilobyte)});
    } else if (type == Type::Received || type == Type::Created) {
        const std::string which = type == Type::Created ? "1" : "0", before = "0";
        add(Connective::AndNot, ConditionType::Date, {which, before, DayText(first_)});
        add(Connective::And, ConditionType::Date, {which, before, DayText(second_)});
    } else if (type == Type::Colour) {
        add(Connective::And, ConditionType::Colour, {"0", std::to_string(first_)});
    } else if (type == Type::Priority) {
        add(Connective::And, ConditionType::Priority, {first_ < 0 ? "2" : first_ > 0 ? "1" : "0"});
    } else if (type == Type::Flags) {
        for (const auto& flag : kFlagNames)
            if ((first_ & flag.required) == flag.required && (second_ & flag.forbidden) == flag.forbidden)
                complex.AddFilter(Connective::And, StateCondition(flag.state, flag.required != 0));
    } else {
        complex.AddFilter(Connective::And, condition_);
    }
}

void FilterChain::Insert(TXTMLFilter filter) {
    for (const TXTMLFilter& known : filters_)
        if (known.mode == filter.mode && known.GetText() == filter.GetText()) return;
    const auto at = std::ranges::upper_bound(filters_, filter.Order(), std::greater(), &TXTMLFilter::Order);
    filters_.insert(at, std::move(filter));
}

bool FilterChain::RemoveByModes(std::initializer_list<FilterMode> modes) {
    return std::erase_if(filters_,
                         [&](const TXTMLFilter& each) { return std::ranges::count(modes, each.mode); });
}

bool FilterChain::RemoveThoseOfFolder() { return std::erase_if(filters_, &TXTMLFilter::isForOneFolder); }

bool FilterChain::HasMode(FilterMode mode) const {
    return std::ranges::count(filters_, mode, &TXTMLFilter::mode);
}

bool FilterChain::HasCondition() const {
    return std::ranges::count(filters_, Type::Condition, &TXTMLFilter::type);
}

std::vector<TXTMLFilter> FilterChain::OfMode(FilterMode mode) const {
    std::vector<TXTMLFilter> filters;
    std::ranges::copy_if(filters_, std::back_inserter(filters),
                         [mode](const TXTMLFilter& each) { return each.mode == mode; });
    return filters;
}

int FilterChain::GetChainGroup() const {
    const int group = empty() ? 0 : filters_.front().GetGroup();
    const bool isCommon = std::ranges::count(filters_, group, &TXTMLFilter::GetGroup) == std::ssize(filters_);
    return isCommon ? group : TXTMLFilter::kOtherGroup;
}

filters::TMsgComplexFilter FilterChain::ToCondition() const {
    if (filters_.size() == 1 && HasCondition()) return filters_.front().condition_;
    filters::TMsgComplexFilter complex;
    for (const TXTMLFilter& filter : filters_) filter.AddToComplex(complex);
    return complex;
}

Entries FilterChain::Select(Entries entries, const MailStore& store, const filters::SourceContext& context,
                            std::stop_token stop, Unanswered* unanswered) const {
    if (empty()) return entries;
    const auto needsTexts = [](const TXTMLFilter& filter) { return filter.NeededTexts().has_value(); };
    const auto passesAll = [this](const ListEntry& entry, const EntryTexts& texts, auto isMeant) {
        return std::ranges::all_of(filters_, [&](const TXTMLFilter& filter) {
            return !isMeant(filter) || filter.Match(entry, texts);
        });
    };
    const EntryTexts none;
    std::erase_if(entries, [&](const auto& entry) {
        return !passesAll(*entry, none, [&](const TXTMLFilter& filter) { return !needsTexts(filter); });
    });
    if (std::ranges::any_of(filters_, needsTexts)) {
        auto first = EntryTexts::kFieldCount, last = EntryTexts::SenderName;
        for (const TXTMLFilter& filter : filters_)
            if (const auto fields = filter.NeededTexts()) {
                first = std::min(first, fields->first);
                last = std::max(last, fields->last);
            }
        std::vector<std::uint8_t> passes(entries.size()); // Threads must not share bits.
        FolderTexts(store).ReadAll(
            entries,
            [&](std::size_t, std::size_t index, const StoredTexts& stored) {
                thread_local EntryTexts texts;
                texts.Read(stored, first, last);
                passes[index] = passesAll(*entries[index], texts, needsTexts);
            },
            stop);
        auto end = entries.begin();
        for (std::size_t i = 0; i < passes.size(); ++i)
            if (passes[i]) *end++ = std::move(entries[i]);
        entries.erase(end, entries.end());
    }
    if (!HasCondition()) return entries;

    constexpr std::size_t kMaxSingleReads = 100;
    filters::TMsgMsgSource source(context);
    std::vector<TMsgComplexFilter> conditions;
    for (const TXTMLFilter& filter : filters_) conditions.push_back(WithTextsLast(filter.condition_));
    const auto passes = [&](const ListEntry& entry) {
        const bool matched = std::ranges::all_of(
            conditions, [&](const TMsgComplexFilter& each) { return each.Match(source); });
        // A missing group has no members, but the user wants to know why the list is empty.
        std::optional<Error> why = source.TakeUnanswered(true);
        // A missing text would pass for an empty one.
        if (!why && (source.HasReadFailed() || source.IsHeaderMissing()))
            why = Error(ErrorKind::NotFound, GetLng(NamedText::ListTextsMissing));
        if (why && unanswered) {
            unanswered->messages.insert(entry.Key());
            unanswered->why = why;
        }
        return matched && !why;
    };
    const StoppableReads stoppable(stop);
    Entries passed;
    for (auto next = entries.begin(); next != entries.end() && !stop.stop_requested();) {
        const auto part = std::ranges::equal_range(entries, (*next)->Folder(), {}, &ListEntry::Folder);
        const Ref<FolderHandle> folder = store.FindHandle((*next)->Folder());
        next = part.end();
        if (!folder) continue;
        FolderBase base = folder->OpenBase();
        if (part.size() <= kMaxSingleReads) {
            for (const auto& entry : part) {
                const auto message = base->GetMessage(entry->number);
                if (message) source.SetMessage(folder, *message);
                if (message && passes(*entry)) passed.push_back(entry);
            }
            continue;
        }
        // The holder reports a base that cannot be read.
        (void)base->ForEach(RowSelection::All(), [&](const MessageRow& row) {
            const auto at = std::ranges::lower_bound(part, row.Record().number, {}, &ListEntry::number);
            if (at == part.end() || (*at)->number != row.Record().number) return true;
            source.SetRow(folder, row);
            if (passes(**at)) passed.push_back(*at);
            return !stop.stop_requested();
        });
    }
    return passed;
}

std::vector<TXTMLFilter> ParseQuickFilterText(std::string_view text, FilterMode mode) {
    constexpr char kSeparator = '\1';
    std::uint32_t required = 0, forbidden = 0;
    if (text.starts_with(kSeparator)) {
        text.remove_prefix(1);
        for (std::string_view token; !(token = CutToken(text, kSeparator)).empty();)
            for (const auto& flag : kFlagNames) {
                if (!EqualNoCase(token.substr(0, 3), flag.name)) continue;
                required |= flag.required;
                forbidden |= flag.forbidden;
            }
        while (text.starts_with(kSeparator)) text.remove_prefix(1);
    }
    std::vector<TXTMLFilter> filters;
    if (required != forbidden) filters.push_back(TXTMLFilter::OfFlags(required, forbidden, mode));
    if (!text.empty()) filters.push_back(TXTMLFilter::OfCondition(text, mode));
    return filters;
}

}
