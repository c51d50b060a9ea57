/*
 * Fills the dial-up rows of a settings page and reads them back. SetUpDialUpRows lists the
 * system's entries, sets the radio buttons and connects the button that opens the login dialog.
 * The function that it returns is for the moment when the page's values are collected.
 */
#include "net/ui/dialup/DialUpControls.h"

#include <QAbstractButton>
#include <QComboBox>

#include "ui/base/Lng.h"
#include "ui/pages/PageDialog.h"

namespace mailer::dialup {

namespace {

// The rows are bound to properties of the same bag that the page uses, so nothing has to be
// carried over after the dialog. User, password and domain depend on the check box
// "cbLoginOverride".
void EditLogin(TDataContainer& bag, const DialUpProperties& p, const crypto::SecretBox& secrets,
               QWidget* owner) {
    using namespace rows;
    const PageRow login[] = {
        Check("cbLoginOverride", NamedText::DialOverride, p.overridesLogin),
        Heading("gSpecialLogin", NamedText::DialSpecialLogin),
        Under("cbLoginOverride", Edit("eUserName", NamedText::DialUser, p.user)),
        Under("cbLoginOverride", Bound(PageRow::Password, "ePassword", NamedText::DialPassword, p.password)),
        Under("cbLoginOverride", Edit("eDomain", NamedText::DialDomain, p.domain)),
        Plain(PageRow::Note, "lStoredPassword", NamedText::DialStoredPassword),
    };
    PageDialog dialog("TAdvancedRASDlg", Lng(NamedText::DialAdvanced), bag, secrets, owner);
    dialog.AddPage("tsAuthentication", login);
    dialog.Run();
}

}

QStringList EntryNames() {
    QStringList names;
    // A failed request gives an empty list, just like a system without entries.
    for (const Entry& entry : NetworkManager().EnumEntries().value_or(std::vector<Entry>()))
        names += QString::fromStdString(entry.name);
    return names;
}

std::function<bool()> SetUpDialUpRows(SettingsPage& page, TDataContainer& bag,
                                      const DialUpProperties& properties, bool usesDialUp,
                                      const crypto::SecretBox& secrets) {
    auto& entries = page.Get<QComboBox>("lDUN");
    entries.addItems(EntryNames());
    // An entry that is no longer in the system gives -1, which becomes 0, the first entry. The
    // comparison ignores case.
    entries.setCurrentIndex(std::max(
        0, entries.findText(QString::fromStdString(bag.Get(properties.entry)), Qt::MatchFixedString)));
    const bool hasEntries = entries.count() > 0;
    // Without entries the page falls back to "rbLAN", even if the settings say dial-up, because
    // "rbDUN" is then disabled.
    page.Get<QAbstractButton>(usesDialUp && hasEntries ? "rbDUN" : "rbLAN").setChecked(true);
    page.SetEnabled("rbDUN", hasEntries);
    for (const char* name :
         {"lDUN", "cbAutoDisconnect", "cbUseExistingDUN", "cbNoAutoDial", "eDialHold", "eRetries"})
        page.SetShown(name, hasEntries);
    // The lambda holds references, so the properties and the secrets must live as long as the
    // page, like the bag.
    QObject::connect(&page.Get<QAbstractButton>("bMoreDial"), &QAbstractButton::clicked, &page,
                     [&] { EditLogin(bag, properties, secrets, &page); });
    return [&] {
        const bool isChosen = page.Get<QAbstractButton>("rbDUN").isChecked();
        // If dial-up is not chosen, the bag keeps its earlier entry, which is found again when the
        // user switches back.
        if (isChosen) bag.Set(properties.entry, entries.currentText().toStdString());
        return isChosen;
    };
}

}
