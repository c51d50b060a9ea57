/*
 * Runs the dialogs for an account's receiving login, SMTP login, mail protocol and list of SMTP
 * servers. Each one builds a PageDialog from constant row tables and then adds by code what a row
 * cannot express, such as the token panel, the biometric readers, the port and the server filter.
 * Those extras are mostly copied to the account after Run() returns true, while the dialog and its
 * pages still exist. A single SMTP server is turned into account settings, edited with the same
 * login page as an account, and turned back.
 */
#include "settings/account/TransportDialogs.h"

#include <QAbstractButton>
#include <QAction>
#include <QComboBox>
#include <QLayout>
#include <QLineEdit>
#include <QShortcut>
#include <QSpinBox>
#include <QTabWidget>
#include <QTreeWidget>

#include "filters/ui/conditions/ConditionFrame.h"
#include "net/auth/Sasl.h"
#include "net/biometrics/BioApi.h"
#include "net/transfer/TokenLogin.h"
#include "settings/account/AccountPages.h"
#include "settings/account/TextNames.h"
#include "settings/account/TokenPanel.h"
#include "store/accounts/TokenNames.h"
#include "ui/base/ActionsMenu.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/pages/PageDialog.h"
#include "ui/pages/Rows.h"

namespace mailer {

using namespace AccountProperty;
using namespace rows;

namespace {

constexpr TextId kNtlmKinds[] = {NamedText::AcctNtlmv2OnlyRecommended, NamedText::AcctNtlmv1WithSession,
                                 NamedText::AcctLmAndNtlmv1};
// Runs parallel to kNtlmKinds, because the stored level is not the position in the list: the first
// caption stands for 3, the second for 2 and the third for 0. Both arrays must change together.
constexpr std::int32_t kNtlmLevels[] = {3, 2, 0};

// The login radios share the AuthMethod property, and each one carries the value it stands for.
// The names "rbIKEY", "pgIKEY", "cbEnableBIO", "cbBioReader", "cbCacheBIO" and "eCacheBIO" come
// back in kSmtpAuth on purpose: AddTokenPanel, SetUpDevices and StoreBioSettings look them up on
// either page.
constexpr PageRow kReceiveAuth[] = {
    Radio("rbRegular", NamedText::AcctRegular, AuthMethod, int(net::LoginMethod::Password)),
    Radio("rbAPOP", NamedText::AcctMd5ApopChallenge, AuthMethod, int(net::LoginMethod::Apop)),
    Radio("rbCRAM", NamedText::AcctMd5Cram, AuthMethod, int(net::LoginMethod::CramMd5)),
    Radio("rbIKEY", NamedText::AcctTokenMd5, AuthMethod, int(net::LoginMethod::TokenCramMd5)),
    Under("rbIKEY", Plain(PageRow::Custom, "pgIKEY")),
    Radio("rbMSN", NamedText::AcctMsnNtlm, AuthMethod, int(net::LoginMethod::Ntlm)),
    Beside("rbMSN", Combo("cbNtlmLevel", {}, NtlmLevel, kNtlmKinds, kNtlmLevels)),
    Radio("rbRPA", NamedText::AcctCompuserveRpa, AuthMethod, int(net::LoginMethod::Rpa)),
    Heading("lPassword", NamedText::AcctPasswordHeading),
    Check("cbPromptPwd", NamedText::AcctDoNotStore, AskPassword),
    Under("cbPromptPwd", Check("cbCache", NamedText::AcctCacheFor, CachePassword)),
    Beside("cbCache", Number("spCacheMin", {}, PasswordCacheTime, {1, 9999}, NamedText::AcctCacheMinutes)),
    Check("cbEnableBIO", NamedText::AcctEnableBiometricAuthentication, ReceiveBioLogin),
    Under("cbEnableBIO", Plain(PageRow::Combo, "cbBioReader", NamedText::AcctBioReader)),
    Under("cbEnableBIO", Check("cbCacheBIO", NamedText::AcctCacheBio, ReceiveBioCache)),
    Beside("cbCacheBIO",
           Number("eCacheBIO", {}, ReceiveBioCacheTime, {1, 9999}, NamedText::AcctCacheMinutes)),
};

// The three login radios have no property of their own, because the choice is spread over two
// flags, SmtpOwnLogin and SmtpKeyTokenAuth. AddSmtpAuthPage checks the right radio from them, and
// StoreLoginKind writes them back.
constexpr PageRow kSmtpAuth[] = {
    Check("cbSMTPAuth", NamedText::AcctPerformSmtpAuthentication, SmtpAuth),
    Under("cbSMTPAuth", Plain(PageRow::Radio, "rbMailRetrievalSettings", NamedText::AcctSameUserPassword)),
    Under("rbMailRetrievalSettings",
          Check("cbMailRetrMD5", NamedText::AcctRequireSecureAuthentication, SmtpSecureAuthMailbox)),
    Under("cbSMTPAuth", Plain(PageRow::Radio, "rbSpecificSettings", NamedText::AcctUseSpecificSettings)),
    Under("rbSpecificSettings", Edit("eSpecUser", NamedText::AcctUser, SmtpUser)),
    Under("rbSpecificSettings",
          Bound(PageRow::Password, "eSpecPwd", NamedText::AcctSmtpPassword, SmtpPassword)),
    Under("rbSpecificSettings",
          Check("cbSpecMD5", NamedText::AcctRequireSecureAuthentication, SmtpSecureAuthOwn)),
    Under("cbSMTPAuth", Plain(PageRow::Radio, "rbIKEY", NamedText::AcctStorePasswordOn)),
    Under("rbIKEY", Edit("eUserIKEY", NamedText::AcctUser, SmtpTokenUser)),
    Under("rbIKEY", Plain(PageRow::Custom, "pgIKEY")),
    Under("cbSMTPAuth", Check("cbEnableBIO", NamedText::AcctEnableBiometricAuthentication, SmtpBioOption)),
    Under("cbEnableBIO", Plain(PageRow::Combo, "cbBioReader", NamedText::AcctBioReader)),
    Under("cbEnableBIO", Check("cbCacheBIO", NamedText::AcctCacheBio, SmtpBio)),
    Beside("cbCacheBIO", Number("eCacheBIO", {}, SmtpBioCacheTime, {1, 9999}, NamedText::AcctCacheMinutes)),
    Check("cbPOPbeforeSMTP", NamedText::AcctUsePopBefore, PopBeforeSmtp),
};

bool IsChecked(const SettingsPage& page, const char* name) {
    return page.Get<QAbstractButton>(name).isChecked();
}

void FillBioReaderList(QComboBox& box, const std::string& stored) {
    for (const std::string& name : net::GetBioReaders()) box.addItem(QString::fromStdString(name));
    // A stored reader that is not in the list gives -1, which becomes 0, the first reader. If
    // there are no readers at all, the box keeps no current entry and its text stays empty, which
    // StoreBioSettings checks for.
    box.setCurrentIndex(std::max(0, box.findText(QString::fromStdString(stored))));
}

// The token is looked for as soon as its login is chosen.
TokenPanel& AddTokenPanel(SettingsPage& page, const TokenLogin& login, std::function<std::string()> getName) {
    auto* panel = new TokenPanel(login.token, std::move(getName));
    auto& place = page.Get<QWidget>("pgIKEY");
    place.layout()->addWidget(panel);
    // The panel arrives after the page was laid out, so the size hints are renewed from the inside
    // outwards before the tab widget is measured. The page must already sit in a window with a
    // QTabWidget. The minimum width can only grow here: with 400 set and 520 needed it becomes
    // 520, and a need of 380 changes nothing.
    place.updateGeometry();
    page.layout()->activate();
    page.updateGeometry();
    auto& book = *page.window()->findChild<QTabWidget*>();
    book.setMinimumWidth(std::max(book.minimumWidth(), book.minimumSizeHint().width()));
    auto& choice = page.Get<QAbstractButton>("rbIKEY");
    QObject::connect(&choice, &QAbstractButton::toggled, panel, [panel](bool isOn) {
        if (isOn) panel->Refresh(false);
    });
    // The signal `toggled` reports changes only, so a login that was already chosen when the page
    // opened needs this call. It runs getName at once, so whatever getName reads must be filled in
    // before AddTokenPanel is called.
    if (choice.isChecked()) panel->Refresh(false);
    return *panel;
}

void StoreToken(const TokenPanel& panel, TDataContainer& account, const Property<std::string>& serial,
                const Property<std::string>& name) {
    const tokens::Token& chosen = panel.Chosen();
    // Equal values are skipped, so accepting the dialog with the same token does not write to the
    // account.
    for (const auto& [property, value] : {std::pair(&serial, &chosen.serial), {&name, &chosen.label}})
        if (account.Get(*property) != *value) account.Set(*property, *value);
}

// Without the biometric library, a stored choice can still be switched off.
void SetUpDevices(SettingsPage& page, const std::string& reader) {
    const bool hasLibrary = net::LoadBioApi();
    // Reads the stored choice from the check box, so the page must already show the account's
    // values when this runs.
    page.SetEnabled("cbEnableBIO", hasLibrary || IsChecked(page, "cbEnableBIO"));
    for (const char* name : {"cbBioReader", "cbCacheBIO"}) page.SetShown(name, hasLibrary);
    FillBioReaderList(page.Get<QComboBox>("cbBioReader"), reader);
}

void StoreBioSettings(const SettingsPage& page, TDataContainer& account, const Property<std::string>& reader,
                      const Property<std::int32_t>& minutes) {
    const QString name = page.Get<QComboBox>("cbBioReader").currentText();
    // With the option off or no reader to choose from, the account keeps the reader and the time
    // it had. Otherwise the minutes are written even if the caching box is not checked.
    if (name.isEmpty() || !IsChecked(page, "cbEnableBIO")) return;
    account.Set(reader, name.toStdString());
    account.Set(minutes, page.Get<QSpinBox>("eCacheBIO").value());
}

// `panel` is set to the page's token, and `general` is the page with the server's name, if there is one.
SettingsPage& AddSmtpAuthPage(PageDialog& dialog, const TDataContainer& account,
                              const crypto::SecretBox& secrets, TokenPanel*& panel,
                              const SettingsPage* general = nullptr) {
    SettingsPage& page = dialog.AddPage("tsAuthentication", kSmtpAuth, NamedText::AcctAuthentication);
    // If both flags are set, the account's own SMTP login wins over the token. With neither set,
    // the login of the mailbox is used.
    page.Get<QAbstractButton>(account.Get(SmtpOwnLogin)       ? "rbSpecificSettings"
                              : account.Get(SmtpKeyTokenAuth) ? "rbIKEY"
                                                              : "rbMailRetrievalSettings")
        .setChecked(true);
    // An empty SMTP user is offered the user name for receiving mail. That name is stored sealed;
    // if it cannot be opened, the field stays blank.
    for (const auto& [name, user] : {std::pair("eSpecUser", SmtpUser), {"eUserIKEY", SmtpTokenUser}})
        if (account.Get(user).empty())
            page.Get<QLineEdit>(name).setText(
                QString::fromStdString(secrets.Open(account.Get(UserName)).ValueOr({})));
    // The password's name on the token depends on the login, so it is worked out from a copy of
    // the account into which the pages are stored first. Edits not yet accepted count that way,
    // and the real account stays untouched. This call must follow the radio and user fields above,
    // because a checked "rbIKEY" makes the panel ask for the name immediately.
    panel = &AddTokenPanel(page, TokenLogin::Sending(account), [&page, &account, general] {
        TDataContainer edited = account;
        for (const SettingsPage* each : {general, static_cast<const SettingsPage*>(&page)})
            if (each) each->Store(edited);
        return TokenLogin::Sending(edited).secret;
    });
    SetUpDevices(page, account.Get(SmtpBioReaderName));
    return page;
}

void StoreLoginKind(const SettingsPage& page, const TokenPanel& panel, TDataContainer& account) {
    StoreToken(panel, account, SmtpTokenSerial, SmtpTokenName);
    StoreBioSettings(page, account, SmtpBioReaderName, SmtpBioCacheTime);
    // Two flags hold three choices: "rbIKEY" gives false and true, "rbSpecificSettings" gives true
    // and false, and the mailbox login leaves both false. The token and reader above are stored
    // apart from this choice.
    for (const auto& [name, property] :
         {std::pair("rbSpecificSettings", SmtpOwnLogin), std::pair("rbIKEY", SmtpKeyTokenAuth)})
        if (account.Get(property) != IsChecked(page, name)) account.Set(property, IsChecked(page, name));
}

constexpr PageRow kProtocols[] = {
    Heading("rgMailProtocol", NamedText::AcctAccessMailServer),
    Radio("rbPOP3", NamedText::AcctPop3, Protocol, std::int32_t(MailProtocol::Pop3)),
    Radio("rbIMAP4", NamedText::AcctImap4, Protocol, std::int32_t(MailProtocol::Imap)),
    Radio("rbExchange", NamedText::AcctExchange, Protocol, std::int32_t(MailProtocol::Exchange)),
};

// The order must follow ConnectionSecurity, because BindPort casts the index of the chosen entry
// to that type.
constexpr TextId kServerConnections[] = {NamedText::AcctNormal, NamedText::AcctSecureRegularPort,
                                         NamedText::AcctSecureDedicatedPort};
// "ePort" has no property, as it shows one of two stored ports; BindPort connects it. "cbActive"
// has none either, because that flag belongs to the server and not to the account settings being
// edited.
constexpr PageRow kServer[] = {
    {.kind = PageRow::Text,
     .name = "eServer",
     .caption = NamedText::AcctSmtpServer,
     .property = PropertyInfo(SmtpHost),
     .missing = NamedText::AcctServerNameMissing},
    Combo("cbConnection", NamedText::AcctConnection, SendConnection, kServerConnections),
    SameLine(Number("ePort", NamedText::AcctPort, {0, 65535})),
    Plain(PageRow::Check, "cbActive", NamedText::AcctThisServerActive),
};

constexpr PageRow kServerFilter[] = {
    Plain(PageRow::Check, "cbFilter", NamedText::AcctEnableServerFilter),
    Under("cbFilter", Plain(PageRow::Custom, "pnFilter")),
};

// Returns a function that copies the page into the server.
std::function<void()> AddFilterPage(PageDialog& dialog, TSmtpServer& server, Services& services) {
    SettingsPage& page = dialog.AddPage("tsFilter", kServerFilter, NamedText::AcctServerFilter);
    auto* frame = new filters::TConditionFrame(services, filters::ConditionEditor::Search);
    page.Get<QWidget>("pnFilter").layout()->addWidget(frame);
    dialog.resize(680, dialog.sizeHint().height());
    frame->SetConditionText(server.Get(TSmtpServer::kFilter));
    page.Get<QAbstractButton>("cbFilter").setChecked(server.Get(TSmtpServer::kFilterOn));
    // The function refers to the page, the frame and the server, so it must be called while the
    // dialog still exists, and only after the user accepted it. An untouched condition is not
    // written back, so its stored text stays exactly as it was.
    return [&page, &server, frame] {
        const bool isOn = IsChecked(page, "cbFilter");
        if (isOn != server.Get(TSmtpServer::kFilterOn)) server.Set(TSmtpServer::kFilterOn, isOn);
        if (frame->IsModified()) server.Set(TSmtpServer::kFilter, frame->GetConditionText());
    };
}

// The server is edited in the form of an account's own settings, so that both share their rows.
bool EditSmtpServer(TSmtpServer& server, const crypto::SecretBox& secrets, Services* services,
                    QWidget* owner) {
    TDataContainer account;
    // A server without entries is a new one: the account keeps its defaults, and the active box
    // below starts checked.
    if (server.Count() != 0) server.StoreTo(account, TSmtpServer::kAccountsOwn);
    PageDialog dialog("TSmtpCfgForm", Lng(NamedText::AcctOutgoingMailSmtp), account, secrets, owner);
    SettingsPage& general = dialog.AddPage("tsGeneral", kServer, Text::General);
    // BindPort writes each port change straight into `account`. That is a local copy here, so a
    // cancel drops the change.
    BindPort(general, {"cbConnection", "ePort", SmtpPort, SmtpTlsPort}, account);
    general.Get<QAbstractButton>("cbActive")
        .setChecked(server.Count() == 0 || server.Get(TSmtpServer::kActive));
    TokenPanel* panel = nullptr;
    // The general page is passed along so that the name of the password on the token follows a
    // server name edited in this dialog.
    const SettingsPage& login = AddSmtpAuthPage(dialog, account, secrets, panel, &general);
    const auto storeFilter = services ? AddFilterPage(dialog, server, *services) : nullptr;
    if (!dialog.Run()) return false;
    if (storeFilter) storeFilter();
    // The order matters from here on. The login must be in `account` before TakeOwnSettings copies
    // it to the server, and the active flag is set last because TakeOwnSettings leaves it out.
    StoreLoginKind(login, *panel, account);
    TakeOwnSettings(server, account, secrets);
    server.Set(TSmtpServer::kActive, IsChecked(general, "cbActive"));
    return true;
}

constexpr PageRow kServerList[] = {
    Plain(PageRow::Custom, "pnList"),
    Button("bAdd", NamedText::AcctAdd),
    SameLine(Button("bEdit", NamedText::AcctEditButton)),
    SameLine(Button("bRemove", NamedText::AcctRemove)),
};

// Columns of the server list.
constexpr int kHostColumn = 0, kSharedColumn = 3;

void ShowServer(QTreeWidgetItem& row, const TSmtpServer& server) {
    const auto security = ConnectionSecurity(server.Get(TSmtpServer::kSecurity));
    const bool isTls = security == ConnectionSecurity::Tls;
    const std::int32_t login = server.Get(TSmtpServer::kLogin);
    // The biometric option comes first: if it is on, the column shows the reader whatever the
    // login kind is. A kind that matches none of these gives an empty text.
    const std::string user = server.Get(TSmtpServer::kBio)    ? server.Get(TSmtpServer::kBioReader)
                             : login == TSmtpServer::Own      ? server.Get(TSmtpServer::kUser)
                             : login == TSmtpServer::Mailbox  ? GetLng(Text::Default)
                             : login == TSmtpServer::KeyToken ? server.Get(TSmtpServer::kTokenUser)
                                                              : "";
    row.setText(kHostColumn, QString::fromStdString(server.Get(TSmtpServer::kHost)));
    row.setCheckState(kHostColumn, server.Get(TSmtpServer::kActive) ? Qt::Checked : Qt::Unchecked);
    row.setText(1, Lng(isTls                                      ? NamedText::AcctTlsDedicated
                       : security == ConnectionSecurity::StartTls ? NamedText::AcctStartTls
                                                                  : NamedText::AcctNormal));
    // The dedicated TLS port is kept apart from the regular one, which plain and StartTls
    // connections share.
    row.setText(2, QString::number(server.Get(isTls ? TSmtpServer::kTlsPort : TSmtpServer::kPort)));
    row.setCheckState(kSharedColumn, server.Get(TSmtpServer::kShared) ? Qt::Checked : Qt::Unchecked);
    row.setText(4, Lng(server.Get(TSmtpServer::kAuth) ? Text::Yes : Text::No));
    row.setText(5, QString::fromStdString(user));
}

}

// Lets one spin box edit two stored ports, with the connection type deciding which. With 25 as the
// regular and 465 as the dedicated port, choosing Tls shows 465; typing 466 then changes only the
// dedicated port, and going back shows 25 again. The account must outlive the page, as the
// handlers keep a reference to it.
void BindPort(SettingsPage& page, const PortControls& controls, TDataContainer& account) {
    auto& connection = page.Get<QComboBox>(controls.connection);
    auto& port = page.Get<QSpinBox>(controls.port);
    const auto slot = [&connection, controls] {
        return ConnectionSecurity(connection.currentIndex()) == ConnectionSecurity::Tls ? controls.dedicated
                                                                                        : controls.regular;
    };
    const auto show = [&port, &account, slot] {
        // Without the blocker, merely showing a port would count as an edit and write it to the
        // account.
        const QSignalBlocker quiet(port);
        port.setValue(account.Get(slot()));
    };
    show();
    QObject::connect(&connection, &QComboBox::currentIndexChanged, &port, show);
    QObject::connect(&port, &QSpinBox::valueChanged, &page,
                     [&account, slot](int number) { account.Set(slot(), number); });
}

// Copies the settings that come from the account over those of the server, through a temporary
// server. Entries that `own` does not hold stay in `server` as they were. The active flag is taken
// out first, so that loading cannot overwrite the server's own.
void TakeOwnSettings(TSmtpServer& server, TDataContainer& account, const crypto::SecretBox& secrets) {
    TSmtpServer own;
    own.LoadFrom(account, TSmtpServer::kAccountsOwn, secrets);
    own.Remove(TSmtpServer::kActive.number);
    for (const auto& [id, value] : own.Entries()) server.SetValue(id, value);
}

bool EditReceiveAuthentication(TDataContainer& account, const crypto::SecretBox& secrets, QWidget* owner) {
    PageDialog dialog("TReceAuthForm", Lng(NamedText::AcctMailRetrievalPop3), account, secrets, owner);
    SettingsPage& page = dialog.AddPage("Default", kReceiveAuth);
    SetUpDevices(page, account.Get(ReceiveBioReaderName));
    TokenPanel& panel = AddTokenPanel(page, TokenLogin::Receiving(account, secrets),
                                      [&] { return TokenLogin::Receiving(account, secrets).secret; });
    // Must come before followReader runs, which looks at whether "rbIKEY" is enabled to decide if
    // the token can be used.
    if (MailProtocol(account.Get(Protocol)) == MailProtocol::Imap) page.SetEnabled("rbIKEY", false);
    // With the reader on, these three logins are not available. If one of them is checked, the
    // choice moves to the token when one is chosen and allowed, otherwise to CRAM: "rbRegular"
    // without a token serial becomes "rbCRAM". It must move before the radio is disabled. Turning
    // the reader off enables the three again but does not bring the old choice back.
    const auto followReader = [&page, &panel](bool usesReader) {
        for (const char* name : {"rbRegular", "rbAPOP", "rbMSN"}) {
            const bool hasToken = !panel.Chosen().serial.empty() && page.Get<QWidget>("rbIKEY").isEnabled();
            if (usesReader && IsChecked(page, name))
                page.Get<QAbstractButton>(hasToken ? "rbIKEY" : "rbCRAM").setChecked(true);
            page.SetEnabled(name, !usesReader);
        }
    };
    // Called once by hand for the stored state, since `toggled` fires only on later changes.
    followReader(IsChecked(page, "cbEnableBIO"));
    QObject::connect(&page.Get<QAbstractButton>("cbEnableBIO"), &QAbstractButton::toggled, &page,
                     followReader);
    if (!dialog.Run()) return false;
    StoreBioSettings(page, account, ReceiveBioReaderName, ReceiveBioCacheTime);
    StoreToken(panel, account, ReceiveTokenSerial, ReceiveTokenName);
    // Caching that is switched on needs at least one minute, so a stored 0 is raised to 1.
    if (account.Get(CachePassword) && account.Get(PasswordCacheTime) < 1) account.Set(PasswordCacheTime, 1);
    return true;
}

bool EditSmtpAuthentication(TDataContainer& account, const crypto::SecretBox& secrets, QWidget* owner) {
    PageDialog dialog("TSMTPAdvancedOptions", Lng(NamedText::AcctMailTransmissionSmtp), account, secrets,
                      owner);
    TokenPanel* panel = nullptr;
    const SettingsPage& page = AddSmtpAuthPage(dialog, account, secrets, panel);
    if (!dialog.Run()) return false;
    StoreLoginKind(page, *panel, account);
    return true;
}

bool ChangeProtocol(TDataContainer& account, const crypto::SecretBox& secrets, QWidget* owner,
                    bool offersExchange) {
    PageDialog dialog("TChangeProtocolForm", Lng(NamedText::AcctChangeMailProtocol), account, secrets, owner);
    SettingsPage& page = dialog.AddPage("Default", kProtocols);
    // An account that already uses Exchange can keep it even where it is not offered for new
    // choices.
    page.SetEnabled("rbExchange", offersExchange || IsChecked(page, "rbExchange"));
    // Other protocols can be accepted directly. With "rbIMAP4" checked, the answer comes from
    // Refuse, which gets the message and the row it concerns.
    dialog.canAccept = [&] {
        return !IsChecked(page, "rbIMAP4") || Refuse(page, "rbIMAP4", Lng(Text::CannotChangeProtocolToIMAP));
    };
    return dialog.Run();
}

bool EditSmtpServers(std::vector<TSmtpServer>& servers, const crypto::SecretBox& secrets, Services* services,
                     QWidget* owner) {
    // All changes go to this copy, and the caller's servers are replaced only after the dialog is
    // accepted. `unused` is there because a PageDialog takes an account, while these rows are
    // bound to no property.
    std::vector<TSmtpServer> edited = servers;
    TDataContainer unused;
    PageDialog dialog("TMultiSmtpForm", Lng(NamedText::AcctSmtpServersOn), unused, secrets, owner);
    SettingsPage& page = dialog.AddPage("Default", kServerList);
    auto* list = new QTreeWidget;
    list->setObjectName("xtList");
    list->setRootIsDecorated(false);
    dialog.resize(740, 320);
    list->setHeaderLabels({Lng(NamedText::AcctServerColumn), Lng(NamedText::AcctConnection),
                           Lng(NamedText::AcctPort), Lng(NamedText::AcctShared),
                           Lng(NamedText::AcctAuthenticate), Lng(NamedText::AcctUserColumn)});
    list->setColumnWidth(kHostColumn, 170);
    page.Get<QWidget>("pnList").layout()->addWidget(list);

    const auto current = [&] { return list->indexOfTopLevelItem(list->currentItem()); };
    // Rebuilds the rows in the order of `edited`; the other handlers use a row's index as the
    // server's index, so the list must not be sorted. Signals are blocked because filling in the
    // check boxes would otherwise run the itemChanged handler. The selection is cut to the last
    // row: after removing row 2 of three it becomes 1, and an empty list gets none.
    const auto show = [&](int selected) {
        const QSignalBlocker quiet(list);
        list->clear();
        for (const TSmtpServer& server : edited) ShowServer(*new QTreeWidgetItem(list), server);
        list->setCurrentItem(list->topLevelItem(std::min(selected, list->topLevelItemCount() - 1)));
        for (const char* name : {"bEdit", "bRemove"}) page.SetEnabled(name, !edited.empty());
    };
    const auto edit = [&] {
        // The row is filled from a copy, because signals are not blocked here. Setting the host
        // text runs the itemChanged handler, which writes the row's old check state into `edited`.
        // If the user just switched the server off, the copy still says so, and setting the check
        // box then stores the right state again.
        if (current() >= 0 && EditSmtpServer(edited[current()], secrets, services, &dialog))
            ShowServer(*list->currentItem(), TSmtpServer(edited[current()]));
    };
    const auto remove = [&] {
        const int row = current();
        if (row < 0) return;
        const Prompt question{
            .text = FormatText(NamedText::AcctOkDeleteServer, edited[row].Get(TSmtpServer::kHost)),
            .buttons = Buttons::YesNo,
            .icon = PromptIcon::Question,
            .preset = Answer::No};
        if (ShowConfirmation(&dialog, question) != Answer::Yes) return;
        edited.erase(edited.begin() + row);
        // The same index now belongs to the server that followed the removed one, so that one gets
        // selected.
        show(row);
    };
    show(0);
    const auto add = [&] {
        TSmtpServer server;
        if (!EditSmtpServer(server, secrets, services, &dialog)) return;
        edited.push_back(server);
        // The size is one past the last row, which `show` cuts back to the new server.
        show(int(edited.size()));
    };
    // Changes just the check box; the itemChanged handler stores the flag, as it does after a
    // click with the mouse.
    const auto toggle = [&](int column) {
        if (QTreeWidgetItem* row = list->currentItem())
            row->setCheckState(column, row->checkState(column) == Qt::Checked ? Qt::Unchecked : Qt::Checked);
    };
    const auto offer = [&](TextId caption, std::function<void()> run) {
        QObject::connect(list->addAction(Lng(caption)), &QAction::triggered, list, std::move(run));
    };
    OfferActionsInMenu(*list);
    offer(NamedText::AcctAdd, add);
    offer(NamedText::AcctEditButton, edit);
    offer(NamedText::AcctRemove, remove);
    offer(NamedText::AcctServerActive, [&] { toggle(kHostColumn); });
    offer(NamedText::AcctShared, [&] { toggle(kSharedColumn); });
    OnClick(page, "bAdd", add);
    OnClick(page, "bEdit", edit);
    OnClick(page, "bRemove", remove);
    QObject::connect(new QShortcut(QKeySequence::Delete, list), &QShortcut::activated, remove);
    QObject::connect(list, &QTreeWidget::itemDoubleClicked, edit);
    // Only the two columns with check boxes carry state back to the servers; changes to the other
    // texts are ignored.
    QObject::connect(list, &QTreeWidget::itemChanged, [&](QTreeWidgetItem* row, int column) {
        if (column != kHostColumn && column != kSharedColumn) return;
        edited[list->indexOfTopLevelItem(row)].Set(
            column == kHostColumn ? TSmtpServer::kActive : TSmtpServer::kShared,
            row->checkState(column) == Qt::Checked);
    });
    if (!dialog.Run()) return false;
    servers = std::move(edited);
    return true;
}

}
