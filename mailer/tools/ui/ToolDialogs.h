#pragma once

#include <optional>
#include <vector>

#include "ui/shell/FolderWindows.h"

namespace mailer {
struct Services;
}

// The dialogs of the folder tools. Main thread only.
namespace mailer::tools {

// Runs the Message Base Maintenance Centre with all folders checked.
void RunMaintenanceCentre(Services& services, QWidget* owner);
// Runs it with only this folder and the integrity check chosen.
void OpenForFolderRepair(Services& services, QWidget* owner, const TMailFolder& folder);

// What a scheduled maintenance does.
struct MaintenancePlan {
    std::string folders; // the text of a TFolderIDList
    bool check = false, removeDuplicates = false, purge = false, compact = false;
    bool isInBackground = false; // The window neither takes the focus nor blocks the others.
};
// Shows the plan in the Maintenance Centre without running it. Returns false if the user cancels.
bool EditMaintenancePlan(Services& services, QWidget* owner, MaintenancePlan& plan);
// Starts the work and returns its window, which deletes itself. Deleting it earlier stops the work.
QWidget* StartMaintenance(Services& services, const MaintenancePlan& plan);

enum class RefilterWindow { Hidden, ProgressBar, WithLog };
// Starts re-filtering with the rule sets, or else with the rules that have these ids. Returns the window,
// which deletes itself at the end. Deleting it earlier stops the work.
QWidget* StartRefilter(Services& services, const std::vector<TMailFolder*>& folders,
                       const FolderWindows::RuleSets& sets, std::vector<std::string> ruleIds,
                       RefilterWindow kind);

struct RefilterRequest {
    std::vector<TMailFolder*> folders;
    std::vector<MessageId> selected = {};
    std::optional<FolderWindows::RuleSets> sets = {}; // by default those that suit the first folder
    bool isTest = false;                              // only shows which rules match
};
void RunRefilterDialog(Services& services, QWidget* owner, const RefilterRequest& request);

// Returns the window, which deletes itself when it closes.
QWidget* OpenAttachmentExtractor(Services& services, QWidget* owner, std::vector<MessageId> messages,
                                 bool showOptions);

// Opens the user's reply to a received message, or the message that one of the user's own answers.
void FindReplyOrRepliedMessage(Services& services, QWidget& owner, MessageId message);

}
