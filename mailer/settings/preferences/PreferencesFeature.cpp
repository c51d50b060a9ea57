/*
 * Opens the preferences dialog for commands and for other code, and collects the sections that it
 * shows. Sections are registered beforehand through AddSection() and gathered anew for each
 * dialog. The last position is kept in memory between dialogs and written to the settings by
 * PrepareExit().
 */
#include "settings/preferences/PreferencesFeature.h"

#include <QScopedValueRollback>

#include "settings/preferences/PageSection.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/pages/PageDialog.h"
#include "ui/shell/MainWindow.h"

namespace mailer::preferences {

// All commands share one method; Open() derives the page from the command's id.
const Command<PreferencesFeature> PreferencesFeature::kCommands[] = {
    {"ActionGlobalPreferences"_id, &PreferencesFeature::Open, &PreferencesFeature::IsAllowed},
    {"EditColorGroups"_id, &PreferencesFeature::Open, &PreferencesFeature::IsAllowed},
    {"EditHeaders"_id, &PreferencesFeature::Open, &PreferencesFeature::IsAllowed},
    {"ManageMLTabs"_id, &PreferencesFeature::Open, &PreferencesFeature::IsAllowed},
    {"ManageViewModes"_id, &PreferencesFeature::Open, &PreferencesFeature::IsAllowed},
};

PreferencesFeature::PreferencesFeature(Services& services)
    : services_(services),
      lastPosition_(services.settings.Get<"Editor/Preference Index">()),
      runner_(*this, services.window.ListCommands(), kCommands),
      offer_(services.interfaces.Provide<Preferences>(*this)) {
    SetPageHelp([&services] { ShowHelp(services); });
}

// The help callback refers to the services, so it is removed along with this object.
PreferencesFeature::~PreferencesFeature() { SetPageHelp({}); }

bool PreferencesFeature::PrepareExit(bool) {
    services_.settings.Set<"Editor/Preference Index">(lastPosition_);
    return true;
}

// The returned pointer is the sole owner. Once the caller drops it, the section is missing from
// the next dialog.
std::shared_ptr<void> PreferencesFeature::AddSection(PreferencePage page, SectionMaker make) {
    const auto source = std::make_shared<SectionSource>(SectionSource{page, std::move(make)});
    sources_.push_back(source);
    return source;
}

bool PreferencesFeature::ExecuteGlobalPrefs(PreferencePage page, QWidget* owner) {
    if (isOpen_ || !MayOpenPreferences(services_.interfaces)) return false;
    // exec() runs an event loop in which commands can arrive again; the flag turns them away and
    // is reset on every way out.
    const QScopedValueRollback open(isOpen_, true);
    std::vector<SectionSource> sources;
    for (const auto& each : sources_)
        if (const auto source = each.lock()) sources.push_back(*source);
    TGlobalPrefDlg dialog(services_, std::move(sources), owner);
    if (!dialog.ShowPage(page)) dialog.ShowPosition(lastPosition_);
    const bool isAccepted = dialog.exec() == QDialog::Accepted;
    // Remembered after Cancel too.
    lastPosition_ = dialog.Position();
    return isAccepted;
}

void PreferencesFeature::Open(TProperty& command) {
    QWidget* owner = ActiveOwner();
    ExecuteGlobalPrefs(PreferencePageOf(command.Id()), owner ? owner : &services_.window.Widget());
}

}
