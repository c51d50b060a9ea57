#pragma once

#include <QPointer>

#include "ui/controls/CommandTable.h"
#include "ui/shell/Feature.h"
#include "ui/shell/Services.h"

namespace mailer {

// The user guide, the tip of the day, and the menus of languages and wizards.
class HelpFeature final : public Feature, public IDynamicItemProvider {
public:
    explicit HelpFeature(Services& services);
    ~HelpFeature() override;

    void Begin() override;
    std::vector<DynamicItem> Items(NameId query) override;

private:
    void ShowGuide(TProperty&);
    void ShowTip(TProperty&);
    void SetLanguage(TProperty& language);
    // Wizard files are only listed; their bodies have no defined meaning.
    void ChooseWizard(TProperty&) {}
    static constexpr Command<HelpFeature> kCommands[] = {
        {"ActionHelpTopics"_id, &HelpFeature::ShowGuide},
        {"ActionTipOfTheDay"_id, &HelpFeature::ShowTip},
        {"SetLanguage"_id, &HelpFeature::SetLanguage},
        {"Wizards"_id, &HelpFeature::ChooseWizard},
    };

    Services& services_;
    TPropertyCollection& commands_;
    std::unique_ptr<CommandRunner<HelpFeature>> runner_;
    std::unique_ptr<QObject> helpKey_;
    QPointer<QWidget> guide_, tip_;
};

// Stores a greeting in the Inbox of the first account, unless that would upload it to a server.
void CreateWelcomeMessage(Services& services, TUser& account);

}
