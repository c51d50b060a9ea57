#pragma once

#include <functional>
#include <memory>

#include "core/base/Result.h"
#include "store/config/Settings.h"
#include "ui/definitions/Identifiers.h"

class QWidget;

namespace mailer {

class Interfaces;

// The pages of the preferences dialog. The numbers up to 26 are those by which commands ask for a page.
enum class PreferencePage {
    Last = 0, // the page that was shown when the dialog was closed
    MessageList = 1,
    Editor = 2,
    AntiSpam = 3,
    ColorGroups = 4,
    AntiVirus = 5,
    SourceViewer = 6,
    ProfileLayout = 7,
    Charsets = 8,
    HotKeys = 9,
    Headers = 10,
    PlugIns = 12,
    ViewModes = 13,
    Ticker = 14,
    HeaderLayout = 15,
    Organizer = 16,
    ViewerEditor = 17,
    SubmissionForms = 18,
    Tabs = 19,
    System = 20,
    AddressHistory = 21,
    Profiles = 22,
    Hints = 23,
    Other = 26,
    General = 100,
    Applications,
    DateTime,
    Tags,
    HtmlViewer,
    Warnings,
    Confirmations,
};

// Controls that a feature adds to a page, with their working copies. It is destroyed when the dialog closes,
// before its widget; whatever was not committed by then is discarded.
class PreferenceSection {
public:
    virtual ~PreferenceSection() = default;

    // Called once. The dialog takes ownership of the widget, which is usually a filled SettingsPage.
    virtual QWidget* Widget() = 0;
    // Called on OK, before anything is stored. Returning false, after telling the user why, keeps the dialog
    // open at this page.
    virtual bool Check() { return true; }
    // Called on OK. Stores what the user changed, and nothing else. `settings` is a fresh Settings::Copy(),
    // which the dialog applies after the last section. The dialog shows the error and goes on.
    virtual Status Commit(TDataContainer& settings) = 0;
    // Called after the settings were applied, for windows that do not follow them by themselves.
    virtual void Applied() {}
};

// Get it from Services::interfaces; every feature but the store starts after its provider. Main thread only.
class Preferences {
public:
    using SectionMaker = std::function<std::unique_ptr<PreferenceSection>()>;

    // Adds a section below those that the page has. `make` is called when the page is first shown, once for
    // each opening of the dialog. A page without sections is not listed. The section is offered for as long
    // as the returned object lives.
    [[nodiscard]] virtual std::shared_ptr<void> AddSection(PreferencePage page, SectionMaker make) = 0;

    // Runs the modal dialog, unless the user's rights forbid it. Returns true after OK.
    virtual bool ExecuteGlobalPrefs(PreferencePage page, QWidget* owner) = 0;

protected:
    ~Preferences() = default;
};

// For the commands of windows. The first returns false if the user's rights forbid the dialog.
bool MayOpenPreferences(const Interfaces& interfaces);
void OpenPreferences(const Interfaces& interfaces, PreferencePage page, QWidget* owner);
// Returns the page that a command such as "EditHeaders" is about; the last page for any other command.
PreferencePage PreferencePageOf(NameId command);

}
