#pragma once

#include <memory>

#include "ui/shell/Preferences.h"
#include "ui/shell/Services.h"

namespace mailer {

class ServerQuestions;

// The part of the preferences in which the user withdraws the trust in server certificates. It is hidden
// while none is accepted.
std::unique_ptr<PreferenceSection> MakeAcceptedCertificatesSection(Services& services,
                                                                   ServerQuestions& questions);

}
