#pragma once

#include <optional>
#include <string>
#include <vector>

#include "core/base/Result.h"
#include "filters/rules/FilterAction.h"

class QWidget;

namespace mailer {
struct Services;
class MailStore;
class TUser;
}

// The dialogs for the settings of a rule's actions. `account` owns the rule; it is the root user for a shared
// rule.
namespace mailer::filters {

// Provided by the scheduler through Services::interfaces. The Edit functions return false if the user
// cancels.
class SchedulerActionWindows {
public:
    virtual std::vector<std::string> GetReminderCaptions() = 0;
    virtual bool EditReminderLink(QWidget* owner, TUser& account, ReminderSettings& settings) = 0;
    virtual bool EditEvent(QWidget* owner, TUser& account, EventSettings& settings) = 0;

protected:
    ~SchedulerActionWindows() = default;
};

// Returns whether EditAction has a dialog for this kind.
bool HasSettingsDialog(Services& services, ActionType type);
// Returns false, and leaves the action unchanged, if the user cancels.
bool EditAction(Services& services, QWidget* owner, TUser& account, TFilterAction& action);
// Makes an action with the account's defaults and lets the user edit it, if it has settings.
std::optional<TFilterAction> CreateAction(Services& services, QWidget* owner, TUser& account,
                                          ActionType type);

// Checks the form of a destination path. The folder need not exist.
Status CheckFolderPath(const MailStore& store, std::string_view path);

}
