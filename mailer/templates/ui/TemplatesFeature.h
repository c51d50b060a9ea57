#pragma once

#include "core/AccountEvents.h"
#include "templates/TemplateHelp.h"
#include "ui/shell/Feature.h"
#include "ui/shell/Services.h"

namespace mailer::templates {

// Connects templates and automatic messages to the running program, and has split messages joined. Other
// features find the TemplateHelp through Services::interfaces and may fill in its members while they start.
class TemplatesFeature final : public Feature {
public:
    explicit TemplatesFeature(Services& services);

private:
    void ApplyTextSettings();
    void JoinPartsInSelectedFolder();

    Services& services_;
    TemplateHelp help_;
    Interfaces::Offer offer_;
    EventWatcher settingsWatcher_, folderWatcher_;
};

}
