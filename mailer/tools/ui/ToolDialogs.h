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
