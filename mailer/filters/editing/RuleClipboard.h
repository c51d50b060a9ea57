#pragma once

#include "filters/rules/FilterList.h"
#include "filters/rules/RuleText.h"

// The texts in which rules and actions travel through the clipboard: a marker line, then rule text.
namespace mailer::filters {

enum class ClipboardKind { None, Rules, Action };
ClipboardKind GetClipboardKind(std::string_view text);

std::string WriteRuleClipboardText(const TMessageFilter& rule, const RuleTextContext& context);
// Writes one block for each entry of level 0, with its sub-rules. No entries give an empty text.
std::string WriteRuleClipboardText(const TMsgFilterList::Entries& entries, const RuleTextContext& context);
std::string WriteActionClipboardText(const TFilterAction& action, const RuleTextContext& context);

// Returns the rules with their levels. They get new ids.
TMsgFilterList::Entries ReadClipboardRules(std::string_view text, const RuleTextContext& context);
std::vector<TFilterAction> ReadClipboardActions(std::string_view text, const RuleTextContext& context);

}
