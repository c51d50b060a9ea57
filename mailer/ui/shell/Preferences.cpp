#include "ui/shell/Preferences.h"

#include "ui/shell/UserRights.h"

namespace mailer {

bool MayOpenPreferences(const Interfaces& interfaces) {
    return interfaces.Find<Preferences>() && !IsRestricted(interfaces, Restriction::Preferences);
}

void OpenPreferences(const Interfaces& interfaces, PreferencePage page, QWidget* owner) {
    if (auto* preferences = interfaces.Find<Preferences>()) preferences->ExecuteGlobalPrefs(page, owner);
}

PreferencePage PreferencePageOf(NameId command) {
    constexpr std::pair<NameId, PreferencePage> kPages[] = {
        {"EditColorGroups"_id, PreferencePage::ColorGroups},
        {"EditHeaderLayout"_id, PreferencePage::HeaderLayout},
        {"EditHeaders"_id, PreferencePage::Headers},
        {"EditViewerProfiles"_id, PreferencePage::Profiles},
        {"ManageMLTabs"_id, PreferencePage::Tabs},
        {"ManageViewModes"_id, PreferencePage::ViewModes},
        {"ViewerPrefs"_id, PreferencePage::ProfileLayout},
        {"mePrefs"_id, PreferencePage::Editor},
    };
    for (const auto& [id, page] : kPages)
        if (id == command) return page;
    return PreferencePage::Last;
}

}
