/*
 * Connects the Dialler with the connection list, the settings, the automatic mail checks and a
 * panel that shows its state. Changes of the jobs, of the settings and of the Dialler itself all
 * end in changed_, upon which a ConnectionPanel reads everything afresh. The Dialler asks for a
 * login through a callback that opens a dialog here. MailService must be there before the
 * DialUpFeature is made, since the constructor hooks into its rounds.
 */
#include "net/ui/dialup/DialUpFeature.h"

#include <QCheckBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>

#include "net/ui/MailService.h"
#include "net/ui/dialup/TextNames.h"
#include "store/folders/MailStore.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/pages/PageDialog.h"
#include "ui/pages/Rows.h"

namespace mailer::dialup {

namespace {

using namespace rows;

// These rows are bound to no property, hence the unused bag in AskCredentials, which fills and
// reads the controls by these names.
constexpr PageRow kCredentials[] = {
    Plain(PageRow::Note, "lHint", NamedText::DialEnterLogin),
    Plain(PageRow::Text, "eName", NamedText::DialUser),
    Plain(PageRow::Password, "ePsw", NamedText::DialPassword),
    Plain(PageRow::Text, "eDomain", NamedText::DialDomain),
    Plain(PageRow::Check, "cbSave", NamedText::DialSavePassword),
};

// Returns nothing if the user cancels. Only the user name and the domain are filled in beforehand,
// and the password has to be typed.
std::optional<Dialler::Credentials> AskCredentials(const crypto::SecretBox& secrets, const std::string& entry,
                                                   const TRasLoginData& known) {
    TDataContainer unused;
    PageDialog dialog("TRAS_Params", Lng(NamedText::DialConnectTo, entry), unused, secrets, ActiveOwner());
    const SettingsPage& page = dialog.AddPage("Default", kCredentials);
    page.Get<QLineEdit>("eName").setText(QString::fromStdString(known.user));
    page.Get<QLineEdit>("eDomain").setText(QString::fromStdString(known.domain));
    if (!dialog.Run()) return std::nullopt;
    const auto text = [&](const char* name) { return page.Get<QLineEdit>(name).text().toStdString(); };
    // The controls belong to the dialog, so their contents are copied out before it goes out of
    // scope.
    return Dialler::Credentials{{true, text("eName"), text("ePsw"), text("eDomain")},
                                page.Get<QCheckBox>("cbSave").isChecked()};
}

// Ties the object name of a label to the member of State that it shows. The constructor and
// Refresh both go through this table, so a further line of text needs only a new row here.
constexpr struct StateRow {
    const char* name;
    TextId caption;
    std::string Dialler::State::* text;
} kStateRows[] = {{"lEntryName", NamedText::DialEntryLabel, &Dialler::State::entry},
                  {"lStatus", NamedText::DialStatusLabel, &Dialler::State::status},
                  {"lDevName", NamedText::DialDeviceLabel, &Dialler::State::device},
                  {"mError", NamedText::DialErrorLabel, &Dialler::State::error}};

// Keeps no copy of the state. Refresh fetches it from the Dialler and the settings at each notice,
// and the check boxes write straight back to them.
class ConnectionPanel final : public QWidget {
public:
    ConnectionPanel(Dialler& dialler, Settings& settings, Notifier<>& changed, QWidget* parent)
        : QWidget(parent),
          dialler_(dialler),
          settings_(settings),
          watcher_(changed.Watch([this] { Refresh(); })) {
        setObjectName("tsConnect");
        form_->setContentsMargins({});
        for (const StateRow& row : kStateRows) {
            QLabel* value = MakeLiteralLabel({});
            value->setObjectName(row.name);
            value->setWordWrap(true);
            form_->addRow(Lng(row.caption), value);
        }
        quiet_->setObjectName("cbInteractive");
        disconnects_->setObjectName("cbAutoDisconnect");
        for (QCheckBox* box : {quiet_, disconnects_}) form_->addRow(box);
        // The boxes use clicked, which setChecked does not emit, so Refresh can set them without
        // writing the values back.
        connect(quiet_, &QCheckBox::clicked, this,
                [this](bool isOn) { settings_.Set<"RAS Automatic">(isOn); });
        connect(disconnects_, &QCheckBox::clicked, this,
                [this](bool isOn) { dialler_.SetAutoDisconnect(isOn); });
        Refresh();
    }

private:
    void Refresh() {
        // isHidden looks at the panel's own state and not at its parents, so a panel in a window
        // that is not shown yet is filled all the same.
        setVisible(dialler_.IsDialUpInUse());
        if (isHidden()) return;
        for (const StateRow& row : kStateRows) {
            auto* value = findChild<QLabel*>(row.name);
            value->setText(QString::fromStdString(dialler_.GetState().*row.text));
            // A row without text disappears together with its caption, so "mError" takes no room
            // while there is no error.
            form_->setRowVisible(value, !value->text().isEmpty());
        }
        quiet_->setChecked(settings_.Get<"RAS Automatic">());
        disconnects_->setChecked(dialler_.GetState().disconnectsAutomatically);
        // While the setting is on, the choice for the single connection is not offered.
        disconnects_->setVisible(!settings_.Get<"RAS Always Auto Disconnect">());
    }

    Dialler& dialler_;
    Settings& settings_;
    QFormLayout* const form_ = new QFormLayout(this);
    QCheckBox* const quiet_ = new QCheckBox(Lng(NamedText::DialQuiet));
    QCheckBox* const disconnects_ = new QCheckBox(Lng(NamedText::DialDisconnectWhenDone));
    // This is the last member, so the form and the boxes exist before a notice can reach Refresh,
    // and the notices end before the other members go.
    const EventWatcher watcher_;
};

}

DialUpFeature::DialUpFeature(Services& services)
    : services_(services),
      dialler_(services.connections, services.store.Accounts(), services.settings, services.prompts),
      offer_(services.interfaces.Provide(*this)),
      diallerOffer_(services.interfaces.Provide(dialler_)),
      jobsWatcher_(services.connectionsChanged.Watch([this] {
          // The Dialler is told first, so that the panels read a state that already takes the new
          // jobs into account.
          dialler_.JobsChanged();
          changed_.Notify();
      })),
      settingsWatcher_(services.settingsChanged.Watch([this] { changed_.Notify(); })) {
    // The secrets are held by reference and must outlive the Dialler.
    dialler_.askDialCredentials = std::bind_front(AskCredentials, std::cref(services.secrets));
    dialler_.stateChanged = [this] { changed_.Notify(); };
    // The rounds now hold a pointer to dialler_, so this feature must exist for as long as they
    // ask it whether they may check.
    services.interfaces.Get<MailService>().Rounds().ifCanCheckAutomatically =
        std::bind_front(&Dialler::IfCanCheckAutomatically, &dialler_);
}

QWidget* DialUpFeature::CreatePanel(QWidget* parent) {
    return new ConnectionPanel(dialler_, services_.settings, changed_, parent);
}

}
