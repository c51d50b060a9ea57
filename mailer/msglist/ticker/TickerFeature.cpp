#include "msglist/ticker/TickerFeature.h"

#include "msglist/list/MessageLists.h"
#include "msglist/ticker/TickerDialogs.h"
#include "store/config/Settings.h"
#include "ui/shell/GlobalHotKeys.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/Preferences.h"

namespace mailer::msglist {

TickerFeature::TickerFeature(Services& services)
    : services_(services), runner_(*this, services.window.Commands(), kCommands) {
    if (auto* preferences = services.interfaces.Find<Preferences>())
        section_ = preferences->AddSection(PreferencePage::Ticker, [this] {
            return MakeTickerSection(services_, [this](bool on) {
                isPreview_ = on;
                if (ticker_) ticker_->SetPreview(on);
            });
        });
}

TickerFeature::~TickerFeature() {
    if (auto* keys = services_.interfaces.Find<GlobalHotKeys>()) keys->SetHandler(HotKeyCommand::Ticker, {});
}

void TickerFeature::Begin() {
    settingsWatcher_ = services_.settingsChanged.Watch([this] { FollowSettings(); });
    FollowSettings();
    if (auto* keys = services_.interfaces.Find<GlobalHotKeys>())
        keys->SetHandler(HotKeyCommand::Ticker, [this] {
            constexpr int kNearLeftEdge = 5;
            if (ticker_ && ticker_->isVisible()) ticker_->ActivateAt(kNearLeftEdge);
        });
}

void TickerFeature::FollowSettings() {
    const int mode = services_.settings.Get<"Ticker/ShowMode">();
    services_.window.Commands().SetInt("TickerMode"_id, mode, &runner_);
    if (ticker_ || static_cast<TickerMode>(mode) == TickerMode::Never) return;
    ticker_ = std::make_unique<TMessageTicker>(services_.interfaces.Get<MessageLists>());
    ticker_->SetPreview(isPreview_);
}

void TickerFeature::SetMode(TProperty& mode) {
    services_.settings.Set<"Ticker/ShowMode">(static_cast<int>(mode.GetInt()));
}

}
