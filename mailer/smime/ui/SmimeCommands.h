#pragma once

#include "smime/SmimeEngine.h"

class QWidget;

namespace mailer {
struct Services;
}

// Each function runs a modal dialog and reports its own errors.
namespace mailer::smime {

void EditSmimeSettings(Services& services, SmimeEngine& engine, QWidget* owner);
void EncryptOrSignFile(Services& services, SmimeEngine& engine, const TUser& account, QWidget* owner);
void DecryptOrVerifyFile(Services& services, SmimeEngine& engine, const TUser& account, QWidget* owner);

}
