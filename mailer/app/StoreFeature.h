#pragma once

#include <QTimer>

#include "core/AccountEvents.h"
#include "store/config/BackupSources.h"
#include "ui/shell/Feature.h"
#include "ui/shell/Services.h"

namespace mailer {

// What the mail store needs from the event loop: saving accounts and folder trees shortly after a change, and
// the beep for errors in account logs.
class StoreFeature final : public Feature {
public:
    explicit StoreFeature(Services& services);
    ~StoreFeature() override;

private:
    MailStore& store_;
    BackupSources backupSources_;
    QTimer saveTimer_;
    Interfaces::Offer backupOffer_;
    EventWatcher logWatcher_, warningWatcher_;
};

}
