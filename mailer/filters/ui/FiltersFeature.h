#pragma once

#include <vector>

#include "addrbook/AddressBooks.h"
#include "filters/run/RuleRunner.h"
#include "filters/run/SortingOffices.h"
#include "filters/ui/ScreenSaver.h"
#include "ui/shell/Feature.h"
#include "ui/shell/Services.h"

namespace mailer::filters {

// The feature that runs the sorting offices on fetched, sent and replied mail.
//
// Through Services::interfaces it provides SortingOffices (the rules), RuleRunner (to run them),
// SourceContext (to test conditions) and RuleServices, in which later features enter printing, the scheduler,
// secure mail and plug-ins while they start.
class FiltersFeature final : public Feature {
public:
    explicit FiltersFeature(Services& services);
    ~FiltersFeature() override;

    void Begin() override;
    void StopThreads() override { runner_.StopThreads(); }

private:
    MailActions& actions_;
    ScreenSaver screenSaver_;
    SortingOffices offices_;
    RuleServices ruleServices_;
    RuleRunner runner_;
    std::vector<Interfaces::Offer> offers_;
    addrbook::AddressBooks* const books_; // may be null
    addrbook::Watchers<const addrbook::TAddressBook::Renaming&>::Id bookWatcher_ = 0;
    const std::shared_ptr<bool> isAlive_ = std::make_shared<bool>(true); // main thread
};

}
