/*
 * Turns a rule of the older record format into a TMessageFilter. ConvertLegacyRule copies the
 * plain settings and then takes one of three ways: a fixed rule for known senders, a download rule
 * with a condition and a decision but no actions, or the full translation by ConvertConditions and
 * ConvertActions. Option bits switch conditions and actions on, and the other fields of the record
 * supply their values. The conditions are built as a tree and handed over as text at the end.
 */
#include "filters/rules/LegacyRule.h"

#include <utility>

#include "core/Texts.h"
#include "filters/conditions/TextMatcher.h"

namespace mailer::filters {

namespace {

// The option bits of the older record.
// clang-format off
enum Bit {
    // The numbers are positions in old.options and must not change. Gaps such as 15 and 38 are
    // positions without a name here.
    MarkRead = 0, Delete = 1, AddToBook = 2, DeleteFromBook = 3, Reply = 4, Forward = 5, Redirect = 6,
    NewMessage = 7, Export = 8, RunProgram = 9, Copy = 10, Confirm = 11, DeleteFromGroupsOnly = 12,
    ExportOverwrite = 13, ExportHeaders = 14, CopyRead = 16, RunHidden = 17, SendNow = 18, ForwardHeaders = 19,
    ForwardNoAttach = 20, RedirectNoAttach = 21, ForwardMime = 22, DownloadBySubject = 23, DownloadByRoute = 24,
    Manual = 25, DeleteGroupless = 26, RunWait = 27, Continue = 28, Print = 29, DeleteFromServer = 30,
    RegExp = 31, Flag = 32, Extract = 33, ExtractOverwrite = 34, ExtractIgnore = 35, IfSaver = 36,
    IfNoSaver = 37, Park = 39, Unflag = 40, ToggleFlag = 41, SetPriority = 42, SetHigh = 43, SetLow = 44,
    SetColour = 45, Hotkey = 46, CheckRule = 47, IfFlagged = 48, IfUnflagged = 49, IfParked = 50,
    IfUnparked = 51, IfAttachments = 52, IfNoAttachments = 53, IfColour = 54, IfOlder = 55, IfNewer = 56,
    IfLarger = 57, IfSmaller = 58, IfHigh = 59, IfLow = 60, IfNormal = 61, IfKnown = 62, IfUnknown = 63,
    KnownInGroup = 64, UseListFile = 65, DownloadIgnore = 66, DownloadByRecipient = 67, DownloadByHeader = 68,
    ExportRfc822 = 69, ExportUnix = 70, Sound = 71, SoundFile = 72, SoundInRange = 73, IfTime = 74,
    UnknownInGroup = 75, HotkeyOnly = 77, ExportCsv = 80,
};
// clang-format on

constexpr std::size_t kReadList = 2, kRepliedList = 3, kDownloadList = 4;

template <class Number>
std::string Field(Number number) {
    return std::to_string(static_cast<int>(number));
}

// Translates the older pattern syntax: "case-sensitive", 'literal', [whole word] and | between alternatives.
std::string TranslatePattern(std::string_view pattern) {
    std::string result;
    // Two levels are enough, because the only nesting is a quoted part inside brackets.
    char closer = 0, outer = 0; // what ends the present and the enclosing state; 0 for none
    const auto appendLiteral = [&](char c) {
        // Quoted and bracketed text is literal, so a.b in it becomes a\.b.
        if (std::string_view("$()*+-.?[]\\^{}|").find(c) != std::string_view::npos) result += '\\';
        result += c;
    };
    for (std::size_t i = 0; i < pattern.size(); ++i) {
        const char c = pattern[i];
        const bool isLast = i + 1 == pattern.size(), isQuote = c == '"' || c == '\'';
        // A doubled closing character stands for itself: 'it''s' gives it's. isLast is tested
        // first, so pattern[i + 1] exists.
        if (closer != 0 && c == closer && !isLast && pattern[i + 1] == c) {
            appendLiteral(pattern[++i]);
        } else if (closer != 0 && c == closer) {
            result += c == '"' ? "(?-i)" : c == ']' ? "(\\W|$)" : "";
            closer = std::exchange(outer, 0);
        } else if (isQuote && (closer == 0 || closer == ']')) {
            if (c == '"') result += closer == 0 ? "(?-i)" : "(?i)";
            // The bracket state waits in outer while a quote is open, and closing the quote brings
            // it back.
            outer = std::exchange(closer, c);
        } else if (closer != 0) {
            appendLiteral(c);
        } else if (c == '[') {
            // [ab] becomes (\W|^)ab(\W|$), so a match includes the character next to the word, if
            // there is one.
            result += "(\\W|^)";
            closer = ']';
        } else if (c != '|' || !(isLast || result.empty() || result.ends_with('|'))) {
            // A bar at the start, at the end or after another bar does not get here, since an
            // empty alternative would match every text: a||b| becomes a|b.
            result += c;
        }
    }
    return result;
}

// The first character of a line selects the part of the message, the second is 0 for a positive
// test, and the rest is the text: 20offer gives Subject with Contains and offer, and 21offer gives
// DoesNotContain. The caller skips lines of up to two characters, so both positions exist.
TBasicMsgFilter ConvertLine(const std::string& line, bool isRegExp) {
    using enum ConditionType;
    constexpr ConditionType kTypes[] = {Sender, Recipient, Subject, Body, Header};
    const ConditionType type = line[0] >= '0' && line[0] <= '4' ? kTypes[line[0] - '0'] : EntireMessage;
    const bool isPositive = line[1] == '0';
    const std::string text = line.substr(2);
    // Only a quote, an opening bracket or a bar marks the older pattern syntax, so lines without
    // them become simple Contains tests.
    if (!isRegExp && text.find_first_of("\"'[|") == text.npos)
        return {type, {Field(isPositive ? TextMode::Contains : TextMode::DoesNotContain), text}};
    return {type,
            {Field(isPositive ? TextMode::Matches : TextMode::DoesNotMatch),
             isRegExp ? text : TranslatePattern(text)}};
}

TBasicMsgFilter ConvertDownloadCondition(const TMsgFilter& old) {
    // Modes 0 to 5 are offsets from ContainsAnyOf, so the six enumerators from there on must keep
    // their order; 2 gives the third of them. Another value falls back to mode 0.
    const bool isListMode = old.comparisonMode >= 0 && old.comparisonMode <= 5;
    const std::string mode =
        Field(isListMode ? static_cast<int>(TextMode::ContainsAnyOf) + old.comparisonMode : 0);
    const std::string lines = old.conditions.empty() ? "" : Join(old.conditions.front(), "\r\n");
    const std::string text(Trim(lines));
    if (old.options[DownloadBySubject]) return {ConditionType::Subject, {mode, text}};
    if (old.options[DownloadByRoute]) return {ConditionType::HeaderField, {"Received", mode, text}};
    if (old.options[DownloadByRecipient]) return {ConditionType::Recipient, {mode, text}};
    return {old.options[DownloadByHeader] ? ConditionType::Header : ConditionType::Sender, {mode, text}};
}

// Returns the conditions that are not text conditions. They are all joined by AND.
TMsgComplexFilter ConvertOtherConditions(const TMsgFilter& old) {
    using Type = ConditionType;
    const auto& is = old.options;
    TMsgComplexFilter all;
    const auto add = [&](bool wanted, Type type, std::vector<std::string> fields) {
        if (wanted) all.AddFilter(Connective::And, TBasicMsgFilter(type, std::move(fields)));
    };
    // The field is 0 for IfSaver and 1 for IfNoSaver alone; with both bits set IfSaver wins.
    // addState below works alike.
    add(is[IfSaver] || is[IfNoSaver], Type::ScreenSaver, {Field(!is[IfSaver])});

    TMsgComplexFilter priorities;
    // A message has one priority, so several wanted ones must be joined by OR in a group of their
    // own: IfHigh and IfLow give one member, High OR Low. For a single one priorities stays empty,
    // which makes its connective And.
    const bool hasSeveral = is[IfHigh] + is[IfLow] + is[IfNormal] > 1;
    for (const auto& [bit, priority] :
         {std::pair{IfHigh, Priority::High}, {IfLow, Priority::Low}, {IfNormal, Priority::Normal}})
        if (is[bit])
            (hasSeveral ? priorities : all)
                .AddFilter(priorities.Members().empty() ? Connective::And : Connective::Or,
                           TBasicMsgFilter(Type::Priority, {Field(priority)}));
    if (hasSeveral) all.AddFilter(Connective::And, std::move(priorities));

    const auto addState = [&](Bit set, Bit clear, MessageState state) {
        add(is[set] || is[clear], Type::Attributes, {Field(!is[set]), Field(state)});
    };
    addState(IfFlagged, IfUnflagged, MessageState::Flagged);
    addState(IfParked, IfUnparked, MessageState::Parked);
    addState(IfAttachments, IfNoAttachments, MessageState::WithAttachments);
    add(is[IfColour], Type::Colour, {"0", Field(old.conditionColour)});
    // The first field tells the lower limit, 0, from the upper limit, 1. With both bits set,
    // limits of 100 and 500 give two conditions joined by AND.
    add(is[IfLarger], Type::Size, {"0", Field(old.minSize)});
    add(is[IfSmaller], Type::Size, {"1", Field(old.maxSize)});
    add(is[IfOlder], Type::Age, {"0", Field(old.minAge)});
    add(is[IfNewer], Type::Age, {"1", Field(old.maxAge)});

    const auto addBook = [&](Bit wanted, Bit inGroup, const std::string& group, std::int32_t addresses) {
        const std::string negated = Field(wanted == IfUnknown);
        if (is[inGroup] && !Trim(group).empty())
            add(is[wanted], Type::AddressGroup, {group, negated, Field(addresses)});
        else
            add(is[wanted], Type::AddressBook, {negated, Field(addresses)});
    };
    addBook(IfKnown, KnownInGroup, old.knownGroup, old.knownAddresses);
    addBook(IfUnknown, UnknownInGroup, old.unknownGroup, old.unknownAddresses);
    const TimeRange& range = old.conditionRange;
    // A time is written as one number, hours times 100 plus minutes: 8:05 gives 805 and 22:30
    // gives 2230.
    add(is[IfTime], Type::TimeOfDay,
        {Field(range.startHour * 100 + range.startMinute), Field(range.endHour * 100 + range.endMinute)});
    return all;
}

TMsgComplexFilter ConvertConditions(const TMsgFilter& old) {
    TMsgComplexFilter texts;
    bool hasChoice = false;
    for (const std::vector<std::string>& lines : old.conditions) {
        // Lines of a group are joined by AND and groups by OR, so {a, b}, {c} gives a AND b OR c.
        // The first line taken from a later group carries the Or, and std::exchange sets And for
        // those after it. While texts is empty there is nothing to join, so the connective is And.
        Connective connective = texts.Members().empty() ? Connective::And : Connective::Or;
        for (const std::string& line : lines) {
            if (line.size() <= 2) continue;
            hasChoice |= connective == Connective::Or;
            texts.AddFilter(std::exchange(connective, Connective::And),
                            ConvertLine(line, old.options[RegExp]));
        }
    }
    const TMsgComplexFilter others = ConvertOtherConditions(old);
    // With alternatives, the texts go in as one nested member; otherwise a OR b followed by a size
    // condition would read as a OR (b AND size), and a alone would match.
    TMsgComplexFilter all;
    if (hasChoice && !others.Members().empty())
        all.AddFilter(Connective::And, std::move(texts));
    else
        all = std::move(texts);
    for (const TMsgComplexFilter::Member& member : others.Members()) all.Add(member);
    return all;
}

// The older order is To, Cc, Bcc, From, Reply-To.
unsigned ConvertFields(std::int32_t old) { return static_cast<unsigned>((old & 7) << 2 | (old >> 3 & 3)); }

unsigned ConvertSoundOptions(const TMsgFilter& old) {
    using S = SoundSettings;
    const unsigned range = old.options[SoundInRange] ? unsigned{S::OnlyInRange} : 0;
    // With a sound file only the range option counts; otherwise an unlisted soundType falls back
    // to Beep.
    if (old.options[SoundFile]) return range;
    for (const auto& [type, sound] :
         {std::pair{0, S::Default}, {0x20, S::Question}, {0x30, S::Exclamation}, {0x40, S::Asterisk}})
        if (old.soundType == type) return range | S::SystemSound | sound;
    return range | S::SystemSound | S::Beep;
}

std::vector<TFilterAction> ConvertActions(const TMsgFilter& old) {
    using Type = ActionType;
    const auto& is = old.options;
    std::vector<TFilterAction> actions;
    // The order of the calls below is the order of the rule's actions, so moving a line changes
    // the converted rules.
    const auto add = [&](bool wanted, Type type, ActionSettings settings = {}) {
        if (wanted) actions.emplace_back(type, std::move(settings));
    };
    const auto when = [&](Bit bit, unsigned option) { return is[bit] ? option : 0; };

    add(!old.destinationFolder.empty() && old.destinationFolder != old.sourceFolder, Type::Move,
        StoreSettings{old.destinationFolder});
    add(is[MarkRead], Type::MarkRead);
    add(is[Print], Type::Print, PrintSettings{});
    add(is[Flag], Type::Flag);
    add(is[Unflag], Type::Unflag);
    add(is[ToggleFlag], Type::ToggleFlagged);
    add(is[Park], Type::Park);
    add(is[SetPriority], Type::SetPriority,
        PrioritySettings{is[SetHigh]  ? Priority::High
                         : is[SetLow] ? Priority::Low
                                      : Priority::Normal});
    add(is[SetColour], Type::SetColour, ColourSettings{old.actionColour});
    // ConvertFields puts the three recipient bits above the two sender bits: 9, which is To and
    // From, becomes 5.
    add(is[AddToBook], Type::AddToBook, BookSettings{ConvertFields(old.addFields), old.addGroups});
    // DeleteFromGroupsOnly fills groups and clears complete; DeleteGroupless counts only together
    // with it.
    add(is[DeleteFromBook], Type::DeleteFromBook,
        BookSettings{.fields = ConvertFields(old.deleteFields),
                     .groups = is[DeleteFromGroupsOnly] ? old.deleteGroups : "",
                     .complete = !is[DeleteFromGroupsOnly],
                     .groupComplete = is[DeleteFromGroupsOnly] && is[DeleteGroupless]});

    using M = MailSettings;
    add(is[Reply], Type::Reply, M{.templateText = old.replyTemplate});
    add(is[Confirm], Type::ConfirmRead, M{.templateText = old.confirmationTemplate});
    add(is[Forward], Type::Forward,
        M{old.forwardAddress, old.forwardTemplate,
          when(ForwardHeaders, M::WithHeaders) | when(ForwardNoAttach, M::NoAttach) |
              when(ForwardMime, M::Mime)});
    add(is[Redirect], Type::Redirect, M{old.redirectAddress, "", when(RedirectNoAttach, M::NoAttach)});
    add(is[NewMessage], Type::CreateMessage, M{old.newMessageAddress, old.newMessageTemplate});

    using X = ExportSettings;
    const unsigned format = is[ExportRfc822] ? X::FormatRfc822
                            : is[ExportUnix] ? X::FormatUnix
                            : is[ExportCsv]  ? X::FormatCsv
                                             : X::FormatText;
    add(is[Export], Type::Export,
        X{old.exportFile, old.exportTemplate,
          format | when(ExportHeaders, X::WithHeaders) | when(ExportOverwrite, X::Overwrite)});
    add(is[RunProgram], Type::RunExternal,
        ProgramSettings{old.commandLine,
                        when(RunHidden, ProgramSettings::Hidden) | when(RunWait, ProgramSettings::Wait)});
    using IfExists = ExtractSettings::IfExists;
    add(is[Extract], Type::ExtractFiles,
        ExtractSettings{old.extractDirectory, is[ExtractOverwrite] ? IfExists::Overwrite
                                              : is[ExtractIgnore]  ? IfExists::Ignore
                                                                   : IfExists::Increment});
    add(is[Copy] && !old.copyFolder.empty(), Type::Copy,
        StoreSettings{old.copyFolder, when(CopyRead, StoreSettings::MarkRead)});
    add(is[Sound], Type::PlaySound, SoundSettings{old.soundFile, ConvertSoundOptions(old), old.soundRange});
    add(is[DeleteFromServer], Type::DeleteFromServer);
    add(is[Delete], Type::Delete);
    return actions;
}

}

TMessageFilter ConvertLegacyRule(const TMsgFilter& old, std::size_t list, std::string sourceFolderIds) {
    const auto& is = old.options;
    TMessageFilter rule;
    rule.name = old.name;
    rule.isActive = old.isActive;
    rule.isContinue = is[Continue];
    rule.isManual = is[Manual];
    rule.isHotkey = is[Hotkey];
    rule.isCheckRule = is[CheckRule];
    // The older option bit knows only two modes, so ByAccount does not come out of a conversion.
    rule.sendMode = is[SendNow] ? SendMode::Now : SendMode::Queue;
    rule.hotkey = old.hotkey;

    TMsgComplexFilter condition;
    // This bit goes before the list: the rule gets one address book condition and one Move, and
    // the record's own conditions and other actions are ignored.
    if (is[TMsgFilter::kKnownSendersBit]) {
        condition.AddFilter(Connective::And, TBasicMsgFilter(ConditionType::AddressBook));
        rule.actions.emplace_back(ActionType::Move, StoreSettings{old.destinationFolder});
    } else if (list == kDownloadList) {
        condition.AddFilter(Connective::And, ConvertDownloadCondition(old));
        rule.download = is[DownloadIgnore] ? DownloadDecision::Ignore : DownloadDecision::Delete;
        rule.useListFile = is[UseListFile];
        if (rule.useListFile) rule.listFile = old.listFile;
    } else {
        condition = ConvertConditions(old);
        rule.actions = ConvertActions(old);
        rule.isHotkeyOnly = is[HotkeyOnly];
        // The list number counts from 0 and is one less than the RuleSetKind number, so Read is 2
        // here and 3 there. Only these two sets are limited to the source folders.
        if (list == kReadList || list == kRepliedList) {
            rule.folderFlags = TMessageFilter::OnlyListedFolders;
            rule.folders = std::move(sourceFolderIds);
        }
    }
    rule.SetFilterText(condition.GetText());
    return rule;
}

}
