#pragma once

#include <memory>

namespace mailer {
class PreferenceSection;
struct Services;
}

namespace mailer::msglist {

// Returns the button of the preferences that opens "Hint setup", the dialog for the times and sizes of hints.
std::unique_ptr<PreferenceSection> MakeHintSetupSection(Services& services);

}
