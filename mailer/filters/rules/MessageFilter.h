#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "filters/conditions/Condition.h"
#include "filters/rules/FilterAction.h"

namespace mailer::filters {

// What a selective-download rule does with a message that it matches. The numbers are stored.
enum class DownloadDecision { Delete = 0, Ignore = 1, IgnoreAndRead = 2 };

// A named list of actions: the base of a rule, and an action of its own inside another list.
struct TFilterActionList {
    // Lists nested more deeply are not read.
    static constexpr int kMaxDepth = 32;

    // Returns an id of the form "[xxxxxxxx.xxxxxxxx.xxxxxxxx.xxxxxxxx]".
    static std::string NewUID();

    std::string name;
    std::string uid = NewUID();
    std::vector<TFilterAction> actions;
    SendMode sendMode = SendMode::ByAccount;

    bool isActive = false;
    bool isManual = false;   // runs only when rules are started by hand
    bool isContinue = false; // later rules still run after this one has matched

    std::uint16_t hotkey = 0;
    bool isHotkey = false;     // can be started by its hot key
    bool isHotkeyOnly = false; // and by nothing else
    bool isCheckRule = false;  // the hot key still tests the condition

    DownloadDecision download = DownloadDecision::Ignore;
    bool useListFile = false; // the lines of `listFile` extend the lists of the text conditions
    std::string listFile;
};

// How often a rule and its sub-rules were tested and matched. Changed by every thread that runs the rule.
struct RuleCounters {
    std::atomic<std::int32_t> tested = 0, matched = 0, subRulesTested = 0, subRulesMatched = 0;
};

// One rule. Published rules are never changed: an editor works on a copy and publishes that.
struct TMessageFilter : TFilterActionList {
    enum FolderFlag : unsigned { OnlyListedFolders = 1, WithSubfolders = 2 };

    // The text is kept exactly as given.
    void SetFilterText(std::string text);
    const std::string& GetFilterText() const { return filterText_; }
    const TMsgComplexFilter& GetCondition() const { return condition_; }

    // Passes every folder path in the actions and in the source-folder conditions to `change`, which returns
    // the path to use from now on. Returns whether anything changed.
    bool RenameFolderRefs(const std::function<std::string(const std::string& path)>& change);
    // Replaces the name of an address book, or of an address group, in conditions and actions. If something
    // else still has the old name, the new one is added. Returns whether anything changed.
    bool RenameBookRefs(bool isGroup, std::string_view before, std::string_view after, bool keepsOld);

    std::string tag;
    unsigned folderFlags = 0;
    std::string folders; // in the text form of TFolderIDList
    // Shared by copies, so that counting goes on across edits. A duplicated rule needs new ones.
    std::shared_ptr<RuleCounters> counters = std::make_shared<RuleCounters>();

private:
    std::string filterText_;
    TMsgComplexFilter condition_;
};

// If `path` is `oldPath` or a folder below it, returns the same place under `newPath`, or an empty path when
// `newPath` is empty. Otherwise returns nothing. Whole names are compared, ignoring case.
std::optional<std::string> ReplaceFolderPath(std::string_view path, std::string_view oldPath,
                                             std::string_view newPath);

}
