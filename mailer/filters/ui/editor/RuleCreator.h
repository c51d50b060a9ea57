#pragma once

#include <optional>

#include "core/UserPrompts.h"
#include "filters/rules/FilterList.h"
#include "store/accounts/Account.h"
#include "ui/shell/MessageId.h"

class QWidget;

namespace mailer {
struct Services;
}

namespace mailer::filters {

struct CreatedRule {
    Ref<TUser> owner;
    RuleSetKind set;
    std::string uid;
    bool opensEditor; // The user pressed Edit.
};

// Runs the dialog "Create Mail Filter", which makes a rule from a message and saves it. Returns nothing if
// the user cancels.
std::optional<CreatedRule> CreateRuleFromMessage(Services& services, QWidget* owner, MessageId message);

// Asks whether a rule that acts on every message may be active. Cancel means that it is not to be saved yet.
Answer AskAboutRuleWithoutCondition(QWidget* owner, const std::string& name);

}
