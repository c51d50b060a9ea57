#include "filters/rules/RuleText.h"

#include <algorithm>
#include <utility>

#include "core/Texts.h"
#include "core/Unicode.h"
#include "filters/conditions/Escapes.h"
#include "filters/rules/TextNames.h"

namespace mailer::filters {

namespace {

using List = TFilterActionList;

constexpr std::string_view kBeginList = "beginActionList", kEndList = "endActionList";

// The flag lines that come before the download decision, in the order in which they are written.
constexpr std::pair<std::string_view, bool List::*> kFlagLines[] = {
    {"IsManual", &List::isManual}, {"IsContinue", &List::isContinue},   {"IsActive", &List::isActive},
    {"IsHotkey", &List::isHotkey}, {"IsCheckRule", &List::isCheckRule}, {"IsHotkeyOnly", &List::isHotkeyOnly},
};

// `rule` is the same object as `list`, or null for a plain list.
std::string WriteBlock(const List& list, const TMessageFilter* rule, const RuleTextContext& context) {
    std::vector<std::string> lines{std::string(rule ? "beginFilter" : kBeginList),
                                   "UID: " + EscapeValue(list.uid), "Name: " + EscapeValue(list.name)};
    if (rule) lines.push_back("Filter: " + EscapeValue(rule->GetFilterText()));
    if (rule && !rule->tag.empty()) lines.push_back("Tag: " + EscapeValue(rule->tag));
    for (const TFilterAction& action : list.actions)
        lines.push_back(GetActionText(action, list.sendMode, context));
    for (const auto& [keyword, flag] : kFlagLines)
        if (list.*flag) lines.emplace_back(keyword);
    if (list.download == DownloadDecision::Ignore) lines.push_back("Ignore");
    if (list.download == DownloadDecision::IgnoreAndRead) lines.push_back("IgnoreAndRead");
    if (list.useListFile) lines.push_back("UseListFile");
    if (list.sendMode == SendMode::Now) lines.push_back("IsSendNow");
    if (list.sendMode == SendMode::Queue) lines.push_back("IsSendQueue");
    if (list.useListFile) lines.insert(lines.end(), {"ListFile", list.listFile});
    lines.emplace_back(rule ? "endFilter" : kEndList);
    return Join(lines, "\r\n");
}

struct Line {
    std::string_view keyword, value;

    bool Is(std::string_view word) const { return EqualNoCase(keyword, word); }
    std::string Decoded() const { return TextOfBytes(UnescapeValue(value)); }
};

Line TakeLine(std::string_view& text) {
    const std::string_view line = Trim(ReadEscapedLine(text));
    const auto size = static_cast<std::size_t>(
        std::ranges::find_if_not(
            line, [](char c) { return IsAsciiLetter(c) || IsDigit(c) || c == '-' || c == '_'; }) -
        line.begin());
    return {line.substr(0, size), size < line.size() ? Trim(line.substr(size + 1)) : std::string_view()};
}

// Removes the lines up to the end of the list that has just been opened.
void SkipList(std::string_view& text) {
    for (std::size_t open = 1; open > 0 && !text.empty();) {
        const Line line = TakeLine(text);
        open += line.Is(kBeginList);
        open -= line.Is(kEndList);
    }
}

// Applies a key line or a flag line; any other line changes nothing.
void ReadSetting(const Line& line, List& list, TMessageFilter* rule) {
    if (line.Is("Name")) list.name = line.Decoded();
    if (line.Is("UID") && !line.value.empty()) list.uid = line.Decoded();
    if (line.Is("Hotkey"))
        list.hotkey = static_cast<std::uint16_t>(ParseInteger<int>(line.value).value_or(0));
    if (rule && line.Is("Tag")) rule->tag = line.Decoded();
    if (rule && line.Is("Filter")) rule->SetFilterText(line.Decoded());
    for (const auto& [keyword, flag] : kFlagLines) list.*flag |= line.Is(keyword);
    list.useListFile |= line.Is("UseListFile");
    if (line.Is("Ignore")) list.download = DownloadDecision::Ignore;
    if (line.Is("IgnoreAndRead")) list.download = DownloadDecision::IgnoreAndRead;
    if (line.Is("IsSendNow")) list.sendMode = SendMode::Now;
    if (line.Is("IsSendQueue")) list.sendMode = SendMode::Queue;
}

void ReadBlock(List& list, TMessageFilter* rule, std::string_view& text, const RuleTextContext& context,
               int depth) {
    list =
        List{.name = list.name, .uid = list.uid, .hotkey = list.hotkey, .download = DownloadDecision::Delete};
    if (rule) rule->tag.clear();
    // A nested list is entered after its opening line.
    for (bool isOpened = rule || depth > 0; !text.empty();) {
        const Line line = TakeLine(text);
        if (line.Is(rule ? "endFilter" : kEndList)) return;
        if (line.Is("ListFile")) {
            list.listFile = TextOfBytes(ReadEscapedLine(text));
        } else if (line.Is(kBeginList)) {
            if (!std::exchange(isOpened, true)) continue;
            auto nested = std::make_shared<List>();
            if (depth < List::kMaxDepth) {
                ReadBlock(*nested, nullptr, text, context, depth + 1);
            } else {
                SkipList(text);
                nested->name = GetLng(NamedText::RuleNestedTooDeeply);
            }
            list.actions.emplace_back(ActionType::ActionList, std::move(nested));
        } else {
            ReadSetting(line, list, rule);
            for (const FilterActionKind& kind : FilterActionClasses())
                if (line.Is(kind.keyword)) list.actions.push_back(ReadAction(kind.type, line.value, context));
        }
    }
}

}

std::string GetListText(const TFilterActionList& list, const RuleTextContext& context) {
    return WriteBlock(list, nullptr, context);
}

std::string GetRuleText(const TMessageFilter& rule, const RuleTextContext& context) {
    return WriteBlock(rule, &rule, context);
}

void ReadListText(TFilterActionList& list, std::string_view& text, const RuleTextContext& context) {
    ReadBlock(list, nullptr, text, context, 0);
}

void ReadRuleText(TMessageFilter& rule, std::string_view& text, const RuleTextContext& context) {
    ReadBlock(rule, &rule, text, context, 0);
}

}
