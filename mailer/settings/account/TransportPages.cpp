// The pages under "Transport".
#include <QAbstractButton>
#include <QAction>
#include <QComboBox>
#include <QLabel>
#include <QLayout>
#include <QLineEdit>
#include <QSpinBox>
#include <QTreeWidget>

#include "backup/exchange/MapiSession.h"
#include "editor/dialogs/DelayDialog.h"
#include "net/auth/Sasl.h"
#include "net/ui/dialup/DialUpControls.h"
#include "settings/account/AccountPages.h"
#include "settings/account/TextNames.h"
#include "settings/account/TransportDialogs.h"
#include "settings/preferences/PageSection.h"
#include "ui/base/ActionsMenu.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/pages/Rows.h"

namespace mailer {

using namespace AccountProperty;
using namespace rows;

namespace {

// Both connection boxes of the Transport page use these captions, so a change in their order
// reaches receiving and sending alike.
constexpr TextId kConnections[] = {NamedText::AcctRegularConnection, NamedText::AcctSecureRegularPort,
                                   NamedText::AcctSecureDedicatedPort};
constexpr TextId kDeliveries[] = {NamedText::AcctImmediate, NamedText::AcctDeferred};
constexpr PageRow kProtocolName = Plain(PageRow::Value, "lbProtoName", NamedText::AcctProtocol),
                  kChangeProtocol = SameLine(Button("bChangeProto", NamedText::AcctChange));

// The two port rows name no property, because the one they edit depends on the chosen connection;
// SetUpTransport ties them to it through BindPort. eSMTP and cbSMTP are alternatives, and
// SetUpTransport hides one of them.
constexpr PageRow kTransport[] = {
    Heading("lReceive", NamedText::AcctReceiveMail),
    kProtocolName,
    kChangeProtocol,
    Edit("ePop", NamedText::AcctMailServer, MailServer),
    Combo("cbReceConnection", NamedText::AcctConnection, ReceiveConnection, kConnections),
    SameLine(Number("eRecePort", NamedText::AcctPort, {0, 65535})),
    Bound(PageRow::Sealed, "ePopUser", NamedText::AcctUser, UserName),
    SameLine(Button("bReceiveAuth", NamedText::AcctAuthenticationButton)),
    Bound(PageRow::Password, "ePopPsw", NamedText::AcctPassword, Password),
    Heading("lSend", NamedText::AcctSendMail),
    Edit("eSMTP", NamedText::AcctSmtpServer, SmtpHost),
    Plain(PageRow::Combo, "cbSMTP", NamedText::AcctSmtpServer),
    SameLine(Button("bMultiSmtp", NamedText::AcctConfigure)),
    Combo("cbSendConnection", NamedText::AcctConnection, SendConnection, kConnections),
    SameLine(Number("eSendPort", NamedText::AcctPort, {0, 65535})),
    Combo("cbDelivery", NamedText::AcctDeliveryType, DeferredDelivery, kDeliveries),
    SameLine(Button("bSendAuth", NamedText::AcctAuthenticationButton)),
    Heading("lBoth", NamedText::AcctReceiveAndSend),
    Number("eTimeout", NamedText::AcctServerTimeout, Timeout, {0, 3'600'000}, NamedText::AcctSec),
    Check("cbFullFetch", NamedText::AcctCombinedDeliverySend, CombinedDelivery),
    Check("cbPlainLogin", NamedText::AcctAllowPasswordTravel, PlainLoginAllowed),
    Check("cbOldTls", NamedText::AcctAllowOutdatedTls, OldTlsAllowed),
};

void SetUpProtocol(PageContext& context, SettingsPage& page) {
    // The position in this table is the numeric value of MailProtocol, so the order must follow
    // the enumeration. Value 0 shows POP3 and 6 shows SocialNetwork; from 7 on, a question mark
    // appears.
    constexpr const char* kNames[] = {"POP3", "IMAP4",     "Exchange",     "NNTP",
                                      "RSS",  "ImapToPOP", "SocialNetwork"};
    const auto protocol = std::size_t(context.draft.GetProtocol());
    page.Get<QLabel>("lbProtoName").setText(protocol < std::size(kNames) ? kNames[protocol] : "?");
    if (context.draft.GetProtocol() == MailProtocol::Imap) page.Get<QWidget>("bChangeProto").hide();
    OnClick(page, "bChangeProto", [&] {
        // Another protocol can need other rows and ports, so the pages are made anew after OK.
        // TUserDialog defers this, since it deletes the page whose button is being handled here.
        if (ChangeProtocol(context.draft.settings, context.draft.store.Context().secrets, &page,
                           context.interfaces.Find<mapi::TMapiInterface>() != nullptr))
            context.rebuild();
    });
}

// The list of SMTP servers of an account that has several. The chosen one is edited through the account's own
// settings.
class ServerChoice {
public:
    // Fills the page at once through Choose. An index outside the list falls back to the first
    // server: with two servers, a stored 5 becomes 0, and so does -1, which the cast turns into a
    // huge number.
    ServerChoice(AccountDraft& draft, SettingsPage& page)
        : draft_(draft),
          page_(page),
          secrets_(draft.store.Context().secrets),
          servers_(GetSmtpServers(*Scratch())),
          current_(std::size_t(draft.settings.Get(ChosenSmtpServer))) {
        Choose(current_ < servers_.size() ? current_ : 0);
    }

    // Store has to come first: it writes the page into servers_[current_], and current_ still
    // means the server being left. Choose then overwrites both the fields and current_, so edits
    // not yet stored would be lost.
    void Switch(int index) {
        Store();
        Choose(std::size_t(index));
    }

    // Stores the page first, so that the dialog starts from what the user has typed. The edited
    // copy replaces servers_ after OK and reaches the draft's list with the next Store.
    void Configure(Services* services) {
        Store();
        const std::string host = servers_[current_].Get(TSmtpServer::kHost);
        std::vector<TSmtpServer> edited = servers_;
        if (!EditSmtpServers(edited, secrets_, services, &page_)) return;
        if (edited.empty()) edited = {servers_[current_]}; // The account's own settings stand in.
        servers_ = std::move(edited);
        // The choice follows the host name, as positions can shift. With a, b, c and b chosen,
        // deleting a leaves b chosen at index 0, while deleting b chooses the first of the rest.
        const auto same =
            std::ranges::find(servers_, host, [](const auto& each) { return each.Get(TSmtpServer::kHost); });
        Choose(same == servers_.end() ? 0 : std::size_t(same - servers_.begin()));
    }

    // Values travel from the page to the draft, from there to the chosen server, and with the
    // whole list back to the draft. TakeOwnSettings reads the draft, so the page must be stored
    // before it.
    void Store() {
        page_.Store(draft_.settings);
        TakeOwnSettings(servers_[current_], draft_.settings, secrets_);
        const Ref<TUser> scratch = Scratch();
        SetSmtpServers(*scratch, servers_);
        draft_.settings = scratch->GetSettings();
    }

private:
    // Returns an account outside the store that holds the draft's settings. It is never saved.
    Ref<TUser> Scratch() const {
        // The functions that read and write the server list take an account, not a bag. What
        // SetSmtpServers changes here must be fetched with GetSettings, as Store does.
        auto account = MakeRef<TUser>(draft_.store.Context(), TUser::Role::Account, std::filesystem::path());
        account->SetSettings(draft_.settings);
        return account;
    }

    // Writes a server over the account's own SMTP settings and fills the page from them. The index
    // must lie within servers_. Unstored input is overwritten, which is why Switch and Configure
    // call Store first.
    void Choose(std::size_t index) {
        current_ = index;
        servers_[index].StoreTo(draft_.settings, TSmtpServer::kAccountsOwn);
        draft_.Set(ChosenSmtpServer, std::int32_t(index));
        page_.Fill(draft_.settings);
        // The row of eSendPort names no property, so its value is set here. The TLS kind has a
        // port of its own; the other kinds share SmtpPort.
        const bool isTls = ConnectionSecurity(draft_.settings.Get(SendConnection)) == ConnectionSecurity::Tls;
        page_.Get<QSpinBox>("eSendPort").setValue(draft_.settings.Get(isTls ? SmtpTlsPort : SmtpPort));
        auto& box = page_.Get<QComboBox>("cbSMTP");
        box.clear();
        for (const TSmtpServer& server : servers_)
            box.addItem(
                QString::fromStdString(server.Get(TSmtpServer::kHost) + "/" + server.DescribeLogin()));
        box.setCurrentIndex(int(index));
    }

    // Members are initialised in the order of these declarations. servers_ comes from Scratch(),
    // which uses draft_, so draft_ must stay above it.
    AccountDraft& draft_;
    SettingsPage& page_;
    const crypto::SecretBox& secrets_;
    std::vector<TSmtpServer> servers_; // never empty
    std::size_t current_;
};

PageHooks SetUpTransport(PageContext& context, SettingsPage& page) {
    constexpr auto kTokenMethod = std::int32_t(net::LoginMethod::TokenCramMd5);
    AccountDraft& draft = context.draft;
    TDataContainer& settings = draft.settings;
    SetUpProtocol(context, page);
    page.Get<QSpinBox>("eTimeout").setSingleStep(10);
    BindPort(page, {"cbSendConnection", "eSendPort", SmtpPort, SmtpTlsPort}, settings);
    // The port properties belong to the protocol at the time of set-up; a change of protocol leads
    // here again through the rebuild. For protocols other than POP3 and IMAP the field is
    // disabled.
    if (draft.GetProtocol() == MailProtocol::Pop3)
        BindPort(page, {"cbReceConnection", "eRecePort", Pop3Port, Pop3TlsPort}, settings);
    else if (draft.GetProtocol() == MailProtocol::Imap)
        BindPort(page, {"cbReceConnection", "eRecePort", ImapPort, ImapTlsPort}, settings);
    else
        page.SetEnabled("eRecePort", false);

    // Hides the password if the user is to be asked for it or if the token method is chosen; in
    // the first case the field is also emptied. The click handler holds a copy, because this local
    // ends with the function.
    const auto showPassword = [&] {
        page.SetShown("ePopPsw", !settings.Get(AskPassword) && settings.Get(AuthMethod) != kTokenMethod);
        if (settings.Get(AskPassword)) page.Get<QLineEdit>("ePopPsw").clear();
    };
    showPassword();
    // Both dialogs depend on the user and the server.
    OnClick(page, "bReceiveAuth", [&, showPassword] {
        page.Store(settings);
        if (EditReceiveAuthentication(settings, draft.store.Context().secrets, &page)) showPassword();
    });
    OnClick(page, "bSendAuth", [&] {
        page.Store(settings);
        // With several servers this changes the account's own settings, and the next
        // ServerChoice::Store copies them into the chosen server.
        EditSmtpAuthentication(settings, draft.store.Context().secrets, &page);
    });

    const bool hasSeveral = settings.Get(SeveralSmtpServers);
    page.SetShown(hasSeveral ? "eSMTP" : "cbSMTP", false);
    if (!hasSeveral) return {};
    // The two handlers and the store hook share this object, which lives until the last of them is
    // gone.
    const auto choice = std::make_shared<ServerChoice>(draft, page);
    // The signal reports a choice by the user, not a change by code. Choose refills the box, and
    // with currentIndexChanged that would call Switch again from within.
    QObject::connect(&page.Get<QComboBox>("cbSMTP"), &QComboBox::activated, &page,
                     [choice](int index) { choice->Switch(index); });
    OnClick(page, "bMultiSmtp", [choice, services = context.services] { choice->Configure(services); });
    return {.store = [choice] { choice->Store(); }};
}

constexpr PageRow kExchange[] = {
    kProtocolName,
    kChangeProtocol,
    Plain(PageRow::Note, "lAbsent", NamedText::AcctNoExchangeClient),
    Plain(PageRow::Radio, "rbExistingProfile", NamedText::AcctExistingProfile),
    Beside("rbExistingProfile", Plain(PageRow::Combo, "cbExistingProfile")),
    Plain(PageRow::Radio, "rbSpecificSettings", NamedText::AcctSpecificSettings),
    Under("rbSpecificSettings", Edit("eExchangeComputer", NamedText::AcctComputerName, MailServer)),
    Under("rbSpecificSettings", Bound(PageRow::Sealed, "eExchangeUser", NamedText::AcctUser, UserName)),
    Check("cbLogExchange", NamedText::AcctLogTransportDetails, ExchangeLog),
};

// An empty ExchangeProfile means specific settings, and a name means an existing profile. The
// radio buttons and the box are bound to no property, so their state is derived from it here and
// written back in the store hook.
PageHooks SetUpExchange(PageContext& context, SettingsPage& page) {
    SetUpProtocol(context, page);
    const std::string profile = context.draft.settings.Get(ExchangeProfile);
    auto* provider = context.interfaces.Find<mapi::TMapiInterface>();
    page.SetShown("lAbsent", !provider);
    std::vector<std::string> names =
        provider ? exchange::GetMapiProfileNames(*provider) : std::vector<std::string>();
    // A stored profile that is not listed, or cannot be looked up without a client, is added so
    // that it can be shown and kept. With Home listed and Work stored, the box holds both, and
    // Work is selected.
    if (!profile.empty() && std::ranges::count(names, profile) == 0) names.push_back(profile);
    auto& profiles = page.Get<QComboBox>("cbExistingProfile");
    for (const std::string& name : names) profiles.addItem(QString::fromStdString(name));
    profiles.setCurrentText(QString::fromStdString(profile));
    page.Get<QAbstractButton>(profile.empty() ? "rbSpecificSettings" : "rbExistingProfile").setChecked(true);
    return {.store = [&] {
        context.draft.Set(ExchangeProfile, page.Get<QAbstractButton>("rbExistingProfile").isChecked()
                                               ? profiles.currentText().toStdString()
                                               : "");
    }};
}

constexpr PageRow kPostponed[] = {
    Plain(PageRow::Custom, "pnList"),
    Button("bAdd", NamedText::AcctAdd),
    SameLine(Button("bEdit", NamedText::AcctEditButton)),
    SameLine(Button("bDelete", NamedText::AcctDelete)),
};

// Returns false if the user cancelled or left both the description and the delay empty.
bool EditPreset(QTreeWidgetItem& row, const platform::Clock& clock, QWidget* owner) {
    editor::TFmMessageDelay dialog(owner, clock);
    QLineEdit& description = dialog.AddDescription(Lng(NamedText::AcctDescription));
    description.setText(row.text(0));
    dialog.SetValue(row.text(1).toStdString());
    if (dialog.exec() != QDialog::Accepted) return false;
    // Character 1 separates the fields in the stored text, so one inside a description would shift
    // the fields after it.
    const QString caption = description.text().remove(QChar(1)).trimmed();
    const QString delay = QString::fromStdString(dialog.GetValue());
    if (caption.isEmpty() && delay.isEmpty()) return false;
    row.setText(0, caption);
    row.setText(1, delay);
    return true;
}

// The whole list goes to the draft after each change, so this page needs no store hook.
PageHooks SetUpPostponed(PageContext& context, SettingsPage& page) {
    AccountDraft& draft = context.draft;
    const platform::Clock& clock = draft.store.Context().clock;
    QTreeWidget& list = *preferences::MakeTree("lPostponedSending", Text::PostponedSending);
    list.setHeaderHidden(false);
    list.setRootIsDecorated(false);
    list.setHeaderLabels({Lng(NamedText::AcctDescription), Lng(NamedText::AcctParameter)});
    list.setColumnWidth(0, 220);
    page.Get<QWidget>("pnList").layout()->addWidget(&list);
    for (const auto& [caption, code] : draft.account->GetPostponedSendingChoices())
        new QTreeWidgetItem(&list, {QString::fromStdString(caption), QString::fromStdString(code)});
    list.setCurrentItem(list.topLevelItem(0));

    // A separator follows each field, the last one too: the rows (A, x) and (B, y) become A, x, B,
    // y with a character 1 after each of the four. An empty list gives an empty text.
    const auto store = [&] {
        std::string text;
        for (int row = 0; row < list.topLevelItemCount(); ++row)
            for (const int column : {0, 1})
                text += list.topLevelItem(row)->text(column).toStdString() + '\x01';
        draft.Set(PostponedSendingChoices, text);
    };
    // The dialog edits a row outside the tree, so cancelling leaves no trace; after OK its texts
    // are copied into an item that the tree owns.
    const auto add = [&, store] {
        QTreeWidgetItem row;
        if (!EditPreset(row, clock, &page)) return;
        list.setCurrentItem(new QTreeWidgetItem(&list, {row.text(0), row.text(1)}));
        store();
    };
    // The key and the double click do not go through the button, so its disabled state does not
    // stop them; hence the test for a current item.
    const auto edit = [&, store] {
        if (list.currentItem() && EditPreset(*list.currentItem(), clock, &page)) store();
    };
    const auto remove = [&, store] {
        const Prompt question{.text = GetLng(Text::AskDeleteRow),
                              .buttons = Buttons::YesNo,
                              .icon = PromptIcon::Question,
                              .preset = Answer::No};
        if (!list.currentItem() || ShowConfirmation(&page, question) != Answer::Yes) return;
        delete list.currentItem();
        store();
    };
    // Gives one action a button and a key. The key works while the list itself has the focus, so
    // Return and Delete keep their meaning elsewhere in the dialog.
    const auto offer = [&](const char* button, Qt::Key key, const std::function<void()>& action) {
        OnClick(page, button, action);
        list.addAction(page.Get<QAbstractButton>(button).text(), key, &list, action)
            ->setShortcutContext(Qt::WidgetShortcut);
    };
    offer("bAdd", Qt::Key_Insert, add);
    offer("bEdit", Qt::Key_Return, edit);
    offer("bDelete", Qt::Key_Delete, remove);
    OfferActionsInMenu(list);
    QObject::connect(&list, &QTreeWidget::itemDoubleClicked, &page, edit);
    const auto enable = [&] {
        for (const char* name : {"bEdit", "bDelete"}) page.SetEnabled(name, list.currentItem());
    };
    QObject::connect(&list, &QTreeWidget::currentItemChanged, &page.Get<QWidget>("bEdit"), enable);
    // The first row was selected before the connection was made, so the buttons need this first
    // call.
    enable();
    return {};
}

constexpr auto kNetwork = dialup::WithDialUpRows(
    std::array{Check("cbOwnConnection", NamedText::AcctUseAccountSpecific, OwnConnection),
               Under("cbOwnConnection", Plain(PageRow::Radio, "rbLAN", NamedText::AcctLocalAreaNetwork)),
               Under("cbOwnConnection", Plain(PageRow::Radio, "rbDUN", NamedText::AcctDialUpNetworking))},
    dialup::kOfAccount);

PageHooks SetUpNetwork(PageContext& context, SettingsPage& page) {
    AccountDraft& draft = context.draft;
    const auto storeEntry =
        dialup::SetUpDialUpRows(page, draft.settings, dialup::kOfAccount, draft.settings.Get(UseDialUp),
                                draft.store.Context().secrets);
    // The value for UseDialUp is whatever storeEntry returns at the time of storing, not the state
    // passed to the set-up above.
    return {.store = [&draft, storeEntry] { draft.Set(UseDialUp, storeEntry()); }};
}

constexpr PageRow LogFile(const char* name, const char* master) {
    return {.kind = PageRow::File,
            .name = name,
            .caption = NamedText::AcctFile,
            .missing = NamedText::AcctLogNameMissing,
            .filter = NamedText::AcctLogFilesLog,
            .dependsOn = master};
}
// The check boxes and file fields are unbound, because their values live in the draft's logs and
// not in its settings.
constexpr PageRow kProtocolLog[] = {
    Heading("lReceive", NamedText::AcctReceiveMail),
    Plain(PageRow::Check, "cbRetrievalLogging", NamedText::AcctEnableLogging),
    LogFile("eRetrieveLogFile", "cbRetrievalLogging"),
    Heading("lSend", NamedText::AcctSendMail),
    Plain(PageRow::Check, "cbSendLogging", NamedText::AcctEnableSendLogging),
    LogFile("eSendLogFile", "cbSendLogging"),
    Plain(PageRow::Note, "lPlainText", NamedText::AcctLogIsPlainText),
};

PageHooks SetUpProtocolLog(PageContext& context, SettingsPage& page) {
    // Fills both controls before it connects, so that filling writes nothing back. Afterwards a
    // change on the page copies them into the log, which is why the page needs no store hook.
    const auto bind = [&](TProtocolLogging& log, QAbstractButton& enabled, QLineEdit& file) {
        enabled.setChecked(log.enabled);
        file.setText(QString::fromStdString(log.file.string()));
        QObject::connect(&page, &SettingsPage::Changed, [&] {
            log.enabled = enabled.isChecked();
            // A relative name lands in the account's home folder; an absolute path replaces the
            // folder, as the path operator defines it.
            log.file = context.draft.account->GetHomeDir() / file.text().trimmed().toStdString();
        });
    };
    bind(context.draft.logs[0], page.Get<QAbstractButton>("cbRetrievalLogging"),
         page.Get<QLineEdit>("eRetrieveLogFile"));
    bind(context.draft.logs[1], page.Get<QAbstractButton>("cbSendLogging"),
         page.Get<QLineEdit>("eSendLogFile"));
    return {};
}

}

std::vector<AccountPage> GetTransportPages(const PageContext& context) {
    using Page = AccountEditor::Page;
    const bool isExchange = context.draft.GetProtocol() == MailProtocol::Exchange;
    // The page titled Transport must come first: the others name it as parent, and FillTree looks
    // for parents among entries that have a node already. Both variants carry that title, so the
    // children find either one.
    std::vector<AccountPage> pages = {
        {.name = isExchange ? "tsExchange" : "tsTransport",
         .title = Text::Transport,
         .glyph = "mail_receive",
         .rows = isExchange ? std::span<const PageRow>(kExchange) : kTransport,
         .setUp = isExchange ? SetUpExchange : SetUpTransport,
         .id = Page::Transport},
        {"tsPostponedSending", Text::PostponedSending, "chronometer", kPostponed, SetUpPostponed,
         Text::Transport, Page::PostponedSending},
        {"tsNetwork", Text::Network, "network_connect", kNetwork, SetUpNetwork, Text::Transport},
    };
    if (!isExchange)
        pages.push_back({"tsProtoLog", Text::ProtocolLogging, "viewlog", kProtocolLog, SetUpProtocolLog,
                         Text::Transport});
    return pages;
}

}
