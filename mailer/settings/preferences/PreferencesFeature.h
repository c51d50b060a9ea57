#pragma once

#include <memory>
#include <vector>

#include "settings/preferences/GlobalPrefDlg.h"
#include "ui/controls/CommandTable.h"
#include "ui/shell/Feature.h"
#include "ui/shell/Services.h"

namespace mailer::preferences {

// Provides Preferences, and carries out the main window's commands that open the dialog.
class PreferencesFeature final : public Feature, private Preferences {
public:
    explicit PreferencesFeature(Services& services);
    ~PreferencesFeature() override;

    void Begin() override { runner_.UpdateEnabled(); }
    bool PrepareExit(bool mayAsk) override;

private:
    static const Command<PreferencesFeature> kCommands[];

    std::shared_ptr<void> AddSection(PreferencePage page, SectionMaker make) override;
    bool ExecuteGlobalPrefs(PreferencePage page, QWidget* owner) override;
    bool IsAllowed(NameId) const { return MayOpenPreferences(services_.interfaces); }
    void Open(TProperty& command);

    Services& services_;
    std::vector<std::weak_ptr<const SectionSource>> sources_;
    int lastPosition_; // Stored only on exit, so that looking through the pages writes no file.
    bool isOpen_ = false;
    CommandRunner<PreferencesFeature> runner_;
    const Interfaces::Offer offer_;
};

}
