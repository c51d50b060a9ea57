#pragma once

#include <memory>

#include "ui/shell/Preferences.h"

namespace mailer {
struct Services;
}

namespace mailer::cardfile {

// Creates the preferences page "Submission Forms". Only with `allowsDesign` can forms and lists be edited.
std::unique_ptr<PreferenceSection> MakeFormsPage(Services& services, bool allowsDesign);

}
