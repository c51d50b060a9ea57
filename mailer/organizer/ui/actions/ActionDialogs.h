#pragma once

#include "organizer/ui/OrganizerContext.h"
#include "tools/ui/ToolDialogs.h"

namespace mailer::organizer {

// Enters the settings dialogs of all built-in actions into the context.
void RegisterActionDialogs(OrganizerContext& context);

// Converts the settings of a TTimeMntAction.
tools::MaintenancePlan ReadMaintenancePlan(const TDataContainer& settings);

// Each runs a modal dialog, and returns true after it has stored the user's choices in the action.
bool SetUpNewMessage(Services& services, TTimeAction& action, QWidget* owner);
bool SetUpReply(Services& services, TTimeAction& action, QWidget* owner);
bool SetUpSendFiles(Services& services, TTimeAction& action, QWidget* owner);
// For the TOpenLinkAction of a reminder about messages.
bool SetUpReminder(Services& services, TTimeAction& action, QWidget* owner);

}
