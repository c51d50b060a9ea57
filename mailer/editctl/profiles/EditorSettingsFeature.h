#pragma once

#include "editctl/profiles/ViewProfiles.h"
#include "ui/shell/Feature.h"
#include "ui/shell/Services.h"

namespace mailer::editctl {

// Connects the text controls to the user's settings.
class EditorSettingsFeature final : public Feature {
public:
    explicit EditorSettingsFeature(Services& services) : source_(services.settings, services.config) {}

private:
    EditorSettingsSource source_;
};

}
