/*
 * Turns rules and actions into clipboard text and back. The first line is a marker that tells the
 * kind of the text; rule text follows, and a line with a number gives the level of the sub-rule
 * after it. Reading rules does not check the marker, as it looks for the lines that begin a rule.
 */
#include "filters/editing/RuleClipboard.h"

#include <utility>

#include "core/Ascii.h"
#include "filters/conditions/Escapes.h"

namespace mailer::filters {

namespace {

// The download and list markers are only recognised on reading; the writers below use the other
// two.
constexpr std::string_view kRuleMarker = "$$$$ KV! Message Filter $$$$",
                           kDownloadMarker = "$$$$ KV! Selective Download Filter $$$$",
                           kListMarker = "$$$$ KV! Action List $$$$", kActionMarker = "$$$$ KV! Action $$$$";

std::string Line(std::string_view text) { return std::string(text) + "\r\n"; }

}

ClipboardKind GetClipboardKind(std::string_view text) {
    const std::string_view marker = ReadEscapedLine(text);
    if (marker == kRuleMarker || marker == kDownloadMarker) return ClipboardKind::Rules;
    return marker == kListMarker || marker == kActionMarker ? ClipboardKind::Action : ClipboardKind::None;
}

std::string WriteRuleClipboardText(const TMessageFilter& rule, const RuleTextContext& context) {
    return Line(kRuleMarker) + GetRuleText(rule, context);
}

// One rule a with a sub-rule b becomes the marker, the text of a, a line with 1 and the text of b.
std::string WriteRuleClipboardText(const TMsgFilterList::Entries& entries, const RuleTextContext& context) {
    const TMsgFilterList list(entries);
    std::string text;
    for (std::size_t i = 0; i < entries.size();) {
        if (!entries[i].rule) { // Its sub-rules must not travel without its condition.
            i = list.GetSubtreeEnd(i);
            continue;
        }
        text += entries[i].level == 0 ? Line(kRuleMarker) : Line(std::to_string(entries[i].level));
        text += Line(GetRuleText(*entries[i++].rule, context));
    }
    return text;
}

std::string WriteActionClipboardText(const TFilterAction& action, const RuleTextContext& context) {
    return Line(kActionMarker) + GetActionText(action, SendMode::ByAccount, context);
}

TMsgFilterList::Entries ReadClipboardRules(std::string_view text, const RuleTextContext& context) {
    TMsgFilterList::Entries entries;
    int level = 0;
    while (!text.empty()) {
        const std::string_view line = Trim(ReadEscapedLine(text));
        if (!EqualNoCase(line, "beginFilter")) {
            // Any text that is not a number, the marker included, sets the level to 0. An empty
            // line leaves the level alone, so one may stand between the number and its rule.
            if (!line.empty()) level = ParseInteger<int>(line).value_or(0);
            continue;
        }
        auto rule = std::make_shared<TMessageFilter>();
        ReadRuleText(*rule, text, context);
        // The copied rule may still be in the set, and a lookup by uid could not tell the two
        // apart.
        rule->uid = TMessageFilter::NewUID();
        entries.push_back({.rule = std::move(rule), .level = std::exchange(level, 0)});
    }
    return TMsgFilterList(std::move(entries)).GetEntries();
}

std::vector<TFilterAction> ReadClipboardActions(std::string_view text, const RuleTextContext& context) {
    // Only a rule takes an opening "beginActionList" as an action of its own.
    TMessageFilter holder;
    if (const std::string_view marker = ReadEscapedLine(text); marker == kActionMarker)
        ReadRuleText(holder, text, context);
    else if (marker == kListMarker)
        ReadListText(holder, text, context);
    return holder.actions;
}

}
