#pragma once

#include "core/Ref.h"

class QWidget;

namespace mailer {
struct Services;
class TUser;
}

namespace mailer::backup {

// Runs the wizard that copies the mail of another program into the account.
void ExecuteMailboxImporter(Services& services, Ref<TUser> account, QWidget* owner);

}
