#include "addrbook/ui/AddressBookFeature.h"

#include "addrbook/ui/TextNames.h"
#include "core/DataFiles.h"
#include "core/Log.h"
#include "core/Texts.h"
#include "core/UserPrompts.h"
#include "core/platform/RequestQueue.h"
#include "store/actions/MailActions.h"
#include "store/config/Settings.h"
#include "store/folders/PurgeGuard.h"

namespace mailer::addrbook {

namespace {

std::filesystem::path DefaultBookFile(const Services& services) {
    const std::string stored = services.settings.Get<"Address Book file">();
    return stored.empty() ? std::filesystem::path() : PathMacros(services.dataFolder).Expand(stored);
}

}

AddressBookFeature::AddressBookFeature(Services& services)
    : services_(services),
      books_(services.files, services.dataFolder, services.clock, DefaultBookFile(services)),
      history_(services.files, services.dataFolder),
      collector_(history_, services.settings, services.clock),
      offers_{services.interfaces.Provide(books_), services.interfaces.Provide(history_),
              services.interfaces.Provide(collector_)} {
    collector_.Register(services.actions.Arrivals());
    books_.Damage().Watch(
        [this](const BookPtr& book) { services_.mainQueue.Post([this, book] { OfferRecovery(book); }); });
}

AddressBookFeature::~AddressBookFeature() {
    if (!services_.settings.Get<"AddressHistoryPurgeOnExit">() || IsClockFarAhead(services_.store)) return;
    const auto purged = history_.Purge(services_.settings, services_.clock.NowSeconds(), services_.prompts,
                                       addrbook::TMailHistory::Purging::Unattended);
    if (!purged) LogError("AddrHist", purged.error().text);
}

void AddressBookFeature::OfferRecovery(const BookPtr& book) {
    const Prompt question{.text = FormatText(NamedText::AddrbookOfferRecovery, book->FileName().string()),
                          .buttons = Buttons::YesNo,
                          .icon = PromptIcon::Warning,
                          .preset = Answer::Yes};
    if (services_.prompts.Ask(question) != Answer::Yes) return;
    recoveries_.emplace_back("Book recovery", [book](std::stop_token) {
        const auto keptAs = book->Recover();
        TellUser(keptAs ? FormatText(NamedText::AddrbookRecovered, book->Contents()->Contacts().size(),
                                     keptAs->string())
                        : keptAs.error().text);
    });
}

}
