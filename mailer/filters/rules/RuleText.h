#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "core/DataFiles.h"
#include "filters/rules/MessageFilter.h"

// The text form of actions and rules, used in the rule file, on the clipboard and in backups. It is written
// in UTF-8; older text that is not valid UTF-8 is read in the legacy code page. Reading never fails: unknown
// words and lines are skipped.
namespace mailer::filters {

struct RuleTextContext {
    PathMacros macros;
    // Returns the template of the global print settings. May be unset.
    std::function<std::string()> getPrintTemplate;
};

// Returns one line, or a whole block for a nested list. `sendMode` is that of the enclosing list.
std::string GetActionText(const TFilterAction& action, SendMode sendMode, const RuleTextContext& context);
// `text` is the parameters, with or without the keyword before them.
TFilterAction ReadAction(ActionType type, std::string_view text, const RuleTextContext& context);

// Searches the action's line, with its escapes resolved and ignoring case.
bool ActionTextContains(const TFilterAction& action, std::string_view text, const RuleTextContext& context);

// Return a block from "beginActionList" to "endActionList", and from "beginFilter" to "endFilter".
std::string GetListText(const TFilterActionList& list, const RuleTextContext& context);
std::string GetRuleText(const TMessageFilter& rule, const RuleTextContext& context);

// Remove one block from the front of `text`. The flags and actions are replaced; the name, id, hot key and
// condition only if the block has them.
void ReadListText(TFilterActionList& list, std::string_view& text, const RuleTextContext& context);
void ReadRuleText(TMessageFilter& rule, std::string_view& text, const RuleTextContext& context);

// Reads and writes "hh:mm-hh:mm". A missing end is 24:00.
TimeRange ParseTimeRange(std::string_view text);
std::string FormatTimeRange(const TimeRange& range);

}
