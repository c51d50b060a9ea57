/*
 * Registers a maker for each built-in preference page and holds the state those pages share while
 * the dialog is open. The callbacks given to Preferences have one weak pointer to a Session in
 * common: the first one to run creates the session, and later ones join it as long as a section
 * still holds it. Once the last section is gone, the next opening starts with fresh working
 * copies. Two helpers for the pages follow, one to refresh open views and one to reject input.
 */
#include "settings/preferences/pages/PagesFeature.h"

#include "core/platform/RequestQueue.h"
#include "editctl/profiles/ViewProfiles.h"
#include "settings/preferences/pages/Pages.h"
#include "store/config/ColorGroups.h"
#include "store/folders/MailStore.h"
#include "ui/controls/GuiController.h"
#include "ui/definitions/PropertyManager.h"
#include "ui/dialogs/MessageBoxes.h"
#include "viewer/ViewerEnvironment.h"

namespace mailer::preferences {
namespace {

using P = PreferencePage;
// The callbacks in PagesFeature keep references to these entries, so the table needs static
// storage.
constexpr std::pair<PreferencePage, Section (*)(Session&)> kMakers[] = {
    {P::General, MakeGeneralPage},
    {P::System, MakeSystemPage},
    {P::MessageList, MakeMessageListPage},
    {P::DateTime, MakeDateTimePage},
    {P::ColorGroups, MakeColorGroupsPage},
    {P::ViewModes, MakeViewModesPage},
    {P::Tabs, MakeTabsPage},
    {P::Ticker, MakeTickerPage},
    {P::Tags, MakeTagsPage},
    {P::ViewerEditor, MakeViewerEditorPage},
    {P::Editor, MakeEditorPage},
    {P::Headers, MakeHeadersPage},
    {P::HeaderLayout, MakeHeaderLayoutPage},
    {P::Profiles, MakeProfilesPage},
    {P::ProfileLayout, MakeProfileLayoutPage},
    {P::HtmlViewer, MakeHtmlViewerPage},
    {P::SourceViewer, MakeSourceViewerPage},
    {P::Warnings, MakeWarningsPage},
    {P::Other, MakeOtherPage},
    {P::Charsets, MakeCharsetsPage},
    {P::Confirmations, MakeConfirmationsPage},
    {P::HotKeys, MakeHotKeysPage},
    {P::Organizer, MakeOrganizerPage},
    {P::Hints, MakeHintsPage},
};

// Keeps the session for as long as one of its sections exists.
class SessionSection final : public PreferenceSection {
public:
    // The parameter has been moved from by the time the page is made, so make gets the member.
    SessionSection(std::shared_ptr<Session> session, Section (*make)(Session&))
        : session_(std::move(session)), section_(make(*session_)) {}

    QWidget* Widget() override { return section_->Widget(); }
    bool Check() override { return section_->Check(); }
    Status Commit(TDataContainer& settings) override { return section_->Commit(settings); }
    void Applied() override { section_->Applied(); }

private:
    // Declared before section_, so it is destroyed after it; pages keep references into the
    // session.
    const std::shared_ptr<Session> session_;
    const Section section_;
};

}

Session::Session(Services& itsServices) : services(itsServices) {
    const MessageListFont font = services.store.ColorGroups().GetListFont();
    listFont = {ToQt(font.name), font.size};
}

PagesFeature::PagesFeature(Services& services) {
    const auto current = std::make_shared<std::weak_ptr<Session>>();
    for (const auto& maker : kMakers)
        offers_.push_back(services.interfaces.Get<Preferences>().AddSection(maker.first, [&, current] {
            // The weak pointer does not keep the session alive by itself; the SessionSection
            // returned below does.
            const auto session = current->expired() ? std::make_shared<Session>(services) : current->lock();
            *current = session;
            return std::make_unique<SessionSection>(session, maker.second);
        }));
}

// This is posted, so that it runs after the program has taken up the changed settings.
void ApplyDisplaySettings(Services& services) {
    services.mainQueue.Post([&services] {
        services.settingsChanged.Notify();
        editctl::RefreshEditorControls();
        for (const NameId query : {"GetCharsets"_id, "EditorCharsets"_id, "ViewerProfile"_id,
                                   "EditorProfiles"_id, "ViewMsgHeaders"_id, "HeadersView"_id})
            services.controller.Manager().RefreshDynamic(query);
        // Find can come back empty, in which case there are no viewers to reload.
        if (auto* viewers = services.interfaces.Find<viewer::ViewerEnvironment>()) viewers->ReloadAll();
    });
}

// Returns false in every case, so a check can end with "return Refuse(...)".
bool Refuse(QWidget& offending, const QString& why) {
    ShowMessage(offending.window(), QString(why).replace(u'\r', u'\n'), PromptIcon::Error);
    offending.setFocus();
    return false;
}

}
