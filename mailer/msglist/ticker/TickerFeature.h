#pragma once

#include <memory>

#include "msglist/ticker/MessageTicker.h"
#include "ui/controls/CommandTable.h"
#include "ui/shell/Feature.h"
#include "ui/shell/Services.h"

namespace mailer::msglist {

// Creates the ticker once it is wanted, and connects its command, its hot key and its preferences.
class TickerFeature final : public Feature {
public:
    explicit TickerFeature(Services& services);
    ~TickerFeature() override;
    void Begin() override;

private:
    void FollowSettings();
    void SetMode(TProperty& mode);
    static constexpr Command<TickerFeature> kCommands[] = {{"TickerMode"_id, &TickerFeature::SetMode}};

    Services& services_;
    CommandRunner<TickerFeature> runner_;
    std::unique_ptr<TMessageTicker> ticker_;
    bool isPreview_ = false; // See TMessageTicker::SetPreview.
    EventWatcher settingsWatcher_;
    std::shared_ptr<void> section_;
};

}
