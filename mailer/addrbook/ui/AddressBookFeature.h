#pragma once

#include <vector>

#include "addrbook/AddressBooks.h"
#include "addrbook/history/Collector.h"
#include "addrbook/history/MailHistory.h"
#include "core/platform/Thread.h"
#include "ui/shell/Feature.h"
#include "ui/shell/Services.h"

namespace mailer::addrbook {

// Owns the address books and the address history; no file is read before its first use. Other features find
// AddressBooks, TMailHistory and HistoryCollector through Services::interfaces.
class AddressBookFeature final : public Feature {
public:
    explicit AddressBookFeature(Services& services);
    // Purges the history if the settings ask for that.
    ~AddressBookFeature() override;

    void StopThreads() override { recoveries_.clear(); }

private:
    void OfferRecovery(const BookPtr& book);

    Services& services_;
    AddressBooks books_;
    TMailHistory history_;
    HistoryCollector collector_;
    std::vector<Interfaces::Offer> offers_;
    std::vector<platform::Thread> recoveries_;
};

}
