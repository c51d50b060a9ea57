#pragma once

#include <memory>

#include "settings/preferences/PageSection.h"
#include "settings/preferences/pages/TextNames.h"
#include "ui/base/Lng.h"
#include "ui/widgets/ChoiceButtons.h"

// What the files of this module share.
namespace mailer::preferences {

struct ProfileDraft;

// The working copies that several pages use. It lives for one opening of the dialog.
struct Session {
    explicit Session(Services& services);

    Services& services;
    FontChoice listFont;
    Notifier<> listFontChanged;
    std::shared_ptr<ProfileDraft> profiles; // created by the first page that needs it
};

using Section = std::unique_ptr<PreferenceSection>;

Section MakeGeneralPage(Session& session);
Section MakeSystemPage(Session& session);
Section MakeWarningsPage(Session& session);
Section MakeOtherPage(Session& session);
Section MakeConfirmationsPage(Session& session);
Section MakeOrganizerPage(Session& session);
Section MakeHintsPage(Session& session);
Section MakeHotKeysPage(Session& session);
Section MakeCharsetsPage(Session& session);

Section MakeMessageListPage(Session& session);
Section MakeDateTimePage(Session& session);
Section MakeColorGroupsPage(Session& session);
Section MakeViewModesPage(Session& session);
Section MakeTabsPage(Session& session);
Section MakeTickerPage(Session& session);
Section MakeTagsPage(Session& session);

Section MakeViewerEditorPage(Session& session);
Section MakeEditorPage(Session& session);
Section MakeHeadersPage(Session& session);
Section MakeHeaderLayoutPage(Session& session);
Section MakeProfilesPage(Session& session);
Section MakeProfileLayoutPage(Session& session);
Section MakeHtmlViewerPage(Session& session);
Section MakeSourceViewerPage(Session& session);

// Makes all open lists, viewers and editors read their settings and the configuration again.
void ApplyDisplaySettings(Services& services);

// A section whose settings need ApplyDisplaySettings.
class DisplaySection : public PageSection {
public:
    using PageSection::PageSection;
    void Applied() override {
        if (changedSettings_) ApplyDisplaySettings(services_);
    }
};

// Shows an error box and returns false, for the checks of dialogs. `offending` gets the focus.
bool Refuse(QWidget& offending, const QString& why);

inline QString ToQt(const std::string& text) { return QString::fromStdString(text); }
inline QString YesOrNo(bool isYes) { return Lng(isYes ? Text::Yes : Text::No); }

}
