#pragma once

#include "msglist/list/ListDialogs.h"
#include "ui/shell/Feature.h"
#include "ui/shell/Services.h"

namespace mailer::msglist {

// Provides the message list's dialogs for conditions, view modes and tabs. It starts before the list.
class ListSetupFeature final : public Feature, private ListDialogs {
public:
    explicit ListSetupFeature(Services& services)
        : services_(services), offer_(services.interfaces.Provide<ListDialogs>(*this)) {}

private:
    bool EditDisplayCondition(std::string& conditionText, QWidget* owner) override;
    bool EditViewMode(TDataContainer& mode, QWidget* owner) override;
    bool EditTab(TMessageListTab& tab, QWidget* owner) override;

    Services& services_;
    const Interfaces::Offer offer_;
};

}
