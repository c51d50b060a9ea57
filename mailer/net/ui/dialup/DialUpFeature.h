#pragma once

#include "net/dialup/Dialler.h"
#include "ui/shell/Feature.h"
#include "ui/shell/Services.h"

class QWidget;

namespace mailer::dialup {

// Connects the Dialler to the program. It provides that and itself through Services::interfaces.
class DialUpFeature final : public Feature {
public:
    explicit DialUpFeature(Services& services);

    void StopThreads() override { dialler_.Shutdown(); }

    // Returns the connection centre's panel for the state of the line. It hides itself while dial-up is
    // unused.
    QWidget* CreatePanel(QWidget* parent);

private:
    Services& services_;
    Dialler dialler_;
    Notifier<> changed_;
    const Interfaces::Offer offer_, diallerOffer_;
    const EventWatcher jobsWatcher_, settingsWatcher_;
};

}
