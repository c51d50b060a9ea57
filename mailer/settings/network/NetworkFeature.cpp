#include "settings/network/NetworkFeature.h"

#include "settings/network/NetworkCfg.h"
#include "store/folders/MailStore.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/UserRights.h"

namespace mailer {

const Command<NetworkFeature> NetworkFeature::kCommands[] = {
    {"ActionEditNetCfg"_id, &NetworkFeature::Edit, &NetworkFeature::IsAdministrator}};

NetworkFeature::NetworkFeature(Services& services)
    : services_(services),
      runner_(new CommandRunner<NetworkFeature>(*this, services.window.Commands(), kCommands)) {
    runner_->UpdateEnabled();
}

bool NetworkFeature::IsAdministrator(NameId) const {
    const auto* rights = services_.interfaces.Find<UserRights>();
    return !rights || !rights->Has(Restriction::User);
}

void NetworkFeature::Edit(TProperty& command) {
    if (IsAdministrator(command.Id()))
        ExecuteNetworkCfg(services_.settings, services_.store.Accounts(), &services_.window.Widget());
}

}
