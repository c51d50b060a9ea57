#pragma once

#include <QString>

#include "core/Ref.h"

class QWidget;

namespace mailer {

class MailStore;
class TUser;

// Asks for one account, starting at `initial`, and unlocks it. With `offersMailto` the user can also make it
// the account for "mailto:" links. `reason` is displayed above the choice. Returns null if the user cancels.
// Main thread only.
Ref<TUser> SelectUser(QWidget* owner, MailStore& store, const TUser* initial, bool offersMailto,
                      const QString& reason = {});

}
