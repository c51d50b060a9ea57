/*
 * Records the correspondents of incoming and outgoing mail in the address history. Register
 * installs a function that creates a Hook for an account, and its AfterStore gathers the senders
 * of the stored messages. MessageSent gathers the recipients. Both paths end in Add, which sifts
 * the addresses and saves them in one call.
 */
#include "addrbook/history/Collector.h"

#include "core/Log.h"
#include "store/accounts/Account.h"
#include "store/config/Settings.h"

namespace mailer::addrbook {

namespace {

// The division rounds down, so this lies strictly between the two stages only if their values are
// at least 2 apart.
constexpr ArrivalStage kStage{(int(ArrivalStage::AntiSpam) + int(ArrivalStage::Filters)) / 2};

}

class HistoryCollector::Hook final : public ArrivalHook {
public:
    explicit Hook(HistoryCollector& collector) : collector_(collector) {}

    void AfterStore(std::span<ArrivedMessage> messages) override {
        const std::chrono::sys_seconds now = collector_.clock_.NowSeconds();
        std::vector<TMailHistoryItem> senders;
        for (const ArrivedMessage& arrived : messages) {
            if (arrived.deleted || arrived.movedTo) continue; // a spam checker has taken it
            const auto message = arrived.folder->OpenBase()->GetMessage(arrived.number);
            if (!message) continue;
            // A date in the future would keep the record from ever being purged.
            const std::uint32_t date = (*message)->record.date;
            // A message without a date counts as received now.
            senders.push_back({.address = std::string((*message)->Get(MessageField::SenderAddress)),
                               .name = (*message)->SenderName(),
                               .lastFrom = date == 0 ? now : std::min(TimeOf(date), now)});
        }
        collector_.Add(std::move(senders));
    }

private:
    HistoryCollector& collector_;
};

void HistoryCollector::Register(ArrivalHooks& hooks) {
    hooks.Register(kStage, [this](TUser& account, std::stop_token) -> std::unique_ptr<ArrivalHook> {
        // Asked whenever a hook is requested, so a changed setting takes effect without a new
        // registration.
        if (!settings_.Get<"AddressHistoryTrackIn">() || !account.Get(kCollectAddresses)) return nullptr;
        return std::make_unique<Hook>(*this);
    });
}

void HistoryCollector::MessageSent(const TUser& account, std::span<const NameAndAddress> recipients) {
    if (!settings_.Get<"AddressHistoryTrackOut">() || !account.Get(kCollectAddresses)) return;
    std::vector<TMailHistoryItem> items;
    for (const NameAndAddress& recipient : recipients)
        items.push_back(
            {.address = recipient.address, .name = recipient.name, .lastTo = clock_.NowSeconds()});
    Add(std::move(items));
}

void HistoryCollector::Add(std::vector<TMailHistoryItem> items) {
    // Entries without an "@" are dropped before the do-not-track list is asked.
    std::erase_if(items, [&](const TMailHistoryItem& item) {
        return item.address.find('@') == item.address.npos || !history_.ShouldTrack(item.address);
    });
    if (items.empty()) return;
    if (auto added = history_.AddCollected(items); !added) LogError("AddrHist", added.error().text);
}

}
