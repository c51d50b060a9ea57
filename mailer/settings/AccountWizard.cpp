#include "settings/AccountWizard.h"

#include <QAbstractButton>
#include <QComboBox>
#include <QDialog>
#include <QDir>
#include <QEvent>
#include <QFileInfo>
#include <QFormLayout>
#include <QFrame>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QRegularExpression>
#include <QSpinBox>
#include <QStackedWidget>
#include <QUrl>
#include <QVBoxLayout>
#include <algorithm>
#include <tuple>

#include "backup/import/Processors.h"
#include "core/Ascii.h"
#include "core/FileNames.h"
#include "core/platform/ThreadGroup.h"
#include "net/ui/dialup/DialUpControls.h"
#include "settings/AccountWizardPages.h"
#include "settings/TextNames.h"
#include "store/accounts/ServerLists.h"
#include "ui/base/Lng.h"
#include "ui/base/ProgramIcon.h"
#include "ui/dialogs/Confirm.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/MessageBoxes.h"

namespace mailer {

namespace fs = std::filesystem;

namespace {

constexpr int kPictureSize = 64;

const Property<std::int32_t>& PortProperty(MailProtocol protocol, ConnectionSecurity security) {
    const bool tls = security == ConnectionSecurity::Tls;
    if (protocol == MailProtocol::Imap) return tls ? AccountProperty::ImapTlsPort : AccountProperty::ImapPort;
    return tls ? AccountProperty::Pop3TlsPort : AccountProperty::Pop3Port;
}

const Property<std::int32_t>& SmtpPortProperty(ConnectionSecurity security) {
    return security == ConnectionSecurity::Tls ? AccountProperty::SmtpTlsPort : AccountProperty::SmtpPort;
}

TextId DescriptionOf(ConnectionSecurity security) {
    return security == ConnectionSecurity::Tls        ? NamedText::WizardSummaryTls
           : security == ConnectionSecurity::StartTls ? NamedText::WizardSummaryStartTls
                                                      : NamedText::WizardSummaryPlain;
}

// The information pages that a server information may name.
constexpr std::pair<std::string_view, TextId> kInformation[] = {
    {"app-password", NamedText::WizardAppPassword}};

QStringList HostsIn(const QString& domain, std::initializer_list<const char*> names) {
    QStringList hosts;
    if (!domain.isEmpty())
        for (const char* name : names) hosts += QLatin1String(name) + domain;
    return hosts;
}

// Returns whether the user typed a host that was not proposed.
bool HasOwnHost(const QComboBox& box) {
    return !box.currentText().isEmpty() && box.findText(box.currentText(), Qt::MatchFixedString) < 0;
}

// An older program leaves only settings, rules and names of folders that this program reads.
bool HasOurMail(const TUser& kept) {
    std::error_code missing;
    return fs::exists(kept.GetFile(DataFiles::AccountFolders), missing);
}

// Offers the hosts, without replacing one that the user typed.
void ProposeHosts(QComboBox& box, const QStringList& hosts) {
    QStringList before;
    for (int i = 0; i < box.count(); ++i) before += box.itemText(i);
    if (hosts == before) return;
    const QString text = box.currentText();
    const bool isOwn = HasOwnHost(box);
    box.clear();
    box.addItems(hosts);
    box.setCurrentText(isOwn ? text : hosts.value(0));
}

class TAccountWizard final : public QDialog {
public:
    TAccountWizard(MailStore& store, const AccountWizardOptions& options, QWidget* owner);

    void reject() override;

protected:
    bool event(QEvent* event) override;

private:
    enum PageNumber {
        kInstallPage,
        kDefaultPage,
        kEmailPage,
        kServersPage,
        kLoginPage,
        kConnectionPage,
        kInfoPage,
        kFinishPage
    };

    SettingsPage& AddPage(const char* name, std::span<const PageRow> rows);
    void BuildFrame();
    void ConnectControls();
    void Show(PageNumber page);
    void DescribePage(QWidget& first);
    void Next();
    PageNumber Neighbour(int step) const;
    void FillConnectionPage();
    void StoreConnection() const;

    // These return whether the page may be left.
    bool LeaveInstall();
    bool LeaveDefault();
    bool LeaveEmail();

    void ChooseArchive();
    void ChooseHome();
    void SetHome(const fs::path& home);
    std::string NameOfUser() const;
    void FillPages(const fs::path& home);
    QString Domain() const;
    bool IsKept() const { return !home_.empty() && store_.Accounts().HoldsAccount(home_); }
    void LookUpServers();
    void TakeServerInfo(const std::string& domain, const std::string& text);
    void ProposeProtocol(MailProtocol protocol);
    std::string GetServerInfo(std::string_view key) const;
    std::optional<TextId> Information() const;
    void ApplyServerInfo();
    void ProposeServers();
    void ShowProtocol();
    void ShowPort(bool receive);
    void ShowWarning(bool receive);
    void ShowSummary();
    bool SettleKeptMail();
    bool Finish();
    void StoreSpecial(TDataContainer& settings) const;

    MailProtocol GetProtocol() const {
        if (servers_.Get<QAbstractButton>("rbMAPI").isChecked()) return MailProtocol::Exchange;
        return servers_.Get<QAbstractButton>("rbIMAP").isChecked() ? MailProtocol::Imap : MailProtocol::Pop3;
    }
    ConnectionSecurity GetSecurity(bool receive) const {
        return ConnectionSecurity(SecurityField(receive).currentIndex());
    }
    QComboBox& SecurityField(bool receive) const {
        return servers_.Get<QComboBox>(receive ? "cbReceiveConnection" : "cbSendConnection");
    }
    QSpinBox& PortField(bool receive) const {
        return servers_.Get<QSpinBox>(receive ? "eReceivePort" : "eSendPort");
    }

    MailStore& store_;
    const AccountWizardOptions options_;
    const PageNumber firstPage_;
    QStackedWidget* book_ = new QStackedWidget;
    QLabel *title_ = new QLabel, *hint_ = new QLabel;
    QPushButton *back_ = new QPushButton, *next_ = new QPushButton, *cancel_ = new QPushButton;
    SettingsPage &install_, &default_, &email_, &servers_, &login_, &connection_, &info_, &finish_;

    std::string name_;        // of the account
    fs::path chosenHome_;     // empty: where accounts usually are
    fs::path home_;           // the same, or where the account was kept
    TDataContainer settings_; // that the pages were filled from
    bool isFilled_ = false;
    QString proposedUser_;

    std::string lookedUpDomain_;
    std::optional<ServerInfo> serverInfo_; // of that domain
    TDataContainer proposed_;              // the connections and ports that it names
    bool hasChosenProtocol_ = false;
    platform::ThreadGroup lookups_; // Declared last, because its threads use the other members.
};

TAccountWizard::TAccountWizard(MailStore& store, const AccountWizardOptions& options, QWidget* owner)
    : QDialog(owner),
      store_(store),
      options_(options),
      firstPage_(options.firstStart && options.restore ? kInstallPage : kDefaultPage),
      install_(AddPage("InstallPage", wizard_pages::kInstall)),
      default_(AddPage("DefaultPage", wizard_pages::kDefault)),
      email_(AddPage("EmailPage", wizard_pages::kEmail)),
      servers_(AddPage("ServersPage", wizard_pages::kServers)),
      login_(AddPage("PopPage", wizard_pages::kLogin)),
      connection_(AddPage("ConnectionPage", wizard_pages::kConnection)),
      info_(AddPage("InfoPage", wizard_pages::kInfo)),
      finish_(AddPage("FinishPage", wizard_pages::kFinish)) {
    setObjectName("TAccountWizard");
    setWindowTitle(Lng(NamedText::WizardCaption));
    BuildFrame();
    ConnectControls();
    SetHome({});
    install_.Get<QAbstractButton>("rbCreate").setChecked(true);
    finish_.Get<QAbstractButton>("rbNo").setChecked(true);
    for (const char* name : {"lCheckSettings", "rbNo"}) finish_.SetShown(name, options.editor);
    // If a page were filled just before it appears, screen readers would read only the changed text.
    FillPages({});
    Show(firstPage_);
}

SettingsPage& TAccountWizard::AddPage(const char* name, std::span<const PageRow> rows) {
    auto* page = new SettingsPage(name, rows, store_.Context().secrets);
    book_->addWidget(page);
    return *page;
}

void TAccountWizard::BuildFrame() {
    book_->setObjectName("Book");
    title_->setObjectName("lTitle");
    QFont large = title_->font();
    large.setPointSizeF(large.pointSizeF() * 1.4);
    large.setBold(true);
    title_->setFont(large);
    hint_->setObjectName("lHint");
    hint_->setWordWrap(true);
    auto* picture = new QLabel;
    picture->setObjectName("vImage");
    picture->setPixmap(ProgramIcon().pixmap(kPictureSize, kPictureSize));

    auto* texts = new QVBoxLayout;
    texts->addWidget(title_);
    texts->addWidget(hint_);
    texts->addStretch();
    auto* head = new QHBoxLayout;
    head->setSpacing(16);
    head->addWidget(picture, 0, Qt::AlignTop);
    head->addLayout(texts, 1);

    back_->setObjectName("bBack");
    back_->setText(Lng(NamedText::WizardBack));
    next_->setObjectName("bNext");
    next_->setDefault(true);
    cancel_->setObjectName("bCancel");
    cancel_->setText(Lng(Text::Cancel));
    auto* buttons = new QHBoxLayout;
    buttons->addStretch();
    for (QPushButton* button : {back_, next_, cancel_}) buttons->addWidget(button);

    auto* line = new QFrame;
    line->setFrameShape(QFrame::HLine);
    line->setFrameShadow(QFrame::Sunken);
    auto* all = new QVBoxLayout(this);
    all->setSpacing(12);
    all->addLayout(head);
    all->addWidget(book_, 1);
    all->addWidget(line);
    all->addLayout(buttons);
    resize(620, 460);
}

// Texts that wrap may need more space than the page had before.
bool TAccountWizard::event(QEvent* event) {
    const bool done = QDialog::event(event);
    if (event->type() == QEvent::LayoutRequest || event->type() == QEvent::Show)
        resize(width(), std::max(height(), layout()->totalHeightForWidth(width())));
    return done;
}

// Without its first account, the program ends.
void TAccountWizard::reject() {
    if (!options_.firstStart ||
        AskToConfirm(this, GetLng(NamedText::WizardEndProgram), Buttons::YesNo, Answer::No))
        QDialog::reject();
}

void TAccountWizard::ConnectControls() {
    connect(next_, &QPushButton::clicked, this, &TAccountWizard::Next);
    connect(back_, &QPushButton::clicked, this, [this] { Show(Neighbour(-1)); });
    connect(cancel_, &QPushButton::clicked, this, &QDialog::reject);

    auto& restore = install_.Get<QAbstractButton>("rbRestore");
    for (const char* name : {"eRestoreFile", "bRestoreBrowse"}) {
        install_.Get<QWidget>(name).setEnabled(false);
        connect(&restore, &QAbstractButton::toggled, &install_.Get<QWidget>(name), &QWidget::setEnabled);
    }
    connect(&install_.Get<QPushButton>("bRestoreBrowse"), &QPushButton::clicked, this,
            &TAccountWizard::ChooseArchive);

    connect(&default_.Get<QPushButton>("bBrowse"), &QPushButton::clicked, this, &TAccountWizard::ChooseHome);
    connect(&default_.Get<QPushButton>("bClear"), &QPushButton::clicked, this, [this] { SetHome({}); });

    connect(&email_.Get<QLineEdit>("eAddress"), &QLineEdit::editingFinished, this,
            &TAccountWizard::LookUpServers);
    for (const char* name : {"rbPOP", "rbIMAP", "rbMAPI"})
        connect(&servers_.Get<QAbstractButton>(name), &QAbstractButton::clicked, this,
                [this] { hasChosenProtocol_ = true; });
    for (const char* name : {"rbIMAP", "rbMAPI"})
        connect(&servers_.Get<QAbstractButton>(name), &QAbstractButton::toggled, this,
                &TAccountWizard::ShowProtocol);
    for (const bool receive : {true, false})
        connect(&SecurityField(receive), &QComboBox::currentIndexChanged, this, [this, receive] {
            ShowPort(receive);
            ShowWarning(receive);
        });
    connect(&login_.Get<QAbstractButton>("cbShow"), &QAbstractButton::toggled, this, [this](bool plain) {
        login_.Get<QLineEdit>("ePassword").setEchoMode(plain ? QLineEdit::Normal : QLineEdit::Password);
    });
}

void TAccountWizard::Show(PageNumber page) {
    constexpr struct {
        TextId title, hint;
        const char* focus;
    } kHeads[] = {
        {NamedText::WizardWelcome, NamedText::WizardWelcomeHint, "rbCreate"},
        {NamedText::WizardName, NamedText::WizardNameHint, "eName"},
        {NamedText::WizardEmail, NamedText::WizardEmailHint, "eFrom"},
        {NamedText::WizardServers, NamedText::WizardServersHint, "ePOP"},
        {NamedText::WizardLogin, NamedText::WizardLoginHint, "ePassword"},
        {NamedText::WizardConnection, NamedText::WizardConnectionHint, "rbLAN"},
        {NamedText::WizardInformation, NamedText::WizardInformationHint, "bNext"},
        {NamedText::WizardFinish, NamedText::WizardFinishHint, "bNext"},
    };
    const bool isWelcome = page == kDefaultPage && page == firstPage_ && options_.firstStart;
    if (page == kFinishPage) ShowSummary();
    if (const auto text = Information(); page == kInfoPage && text)
        info_.Get<QLabel>("lInfo").setText(Lng(*text));
    title_->setText(Lng(isWelcome ? NamedText::WizardWelcome : kHeads[page].title));
    QString hint = Lng(isWelcome ? NamedText::WizardFirstNameHint : kHeads[page].hint);
    if (page == kFinishPage && backup::HasOtherMailProgram(QDir::homePath().toStdString()))
        hint += u'\n' + Lng(NamedText::WizardImportHint);
    hint_->setText(hint);
    back_->setEnabled(page != firstPage_);
    next_->setText(Lng(page == kFinishPage ? Text::Finish : Text::Next));
    book_->setCurrentIndex(page);
    auto* focus = findChild<QWidget*>(QLatin1String(kHeads[page].focus));
    DescribePage(*focus);
    focus->setFocus();
    // In an empty field, this would only report a caret, and screen readers would not read the page.
    if (auto* edit = qobject_cast<QLineEdit*>(focus); edit && !edit->text().isEmpty()) edit->selectAll();
}

// A screen reader reads only the control that gets the focus, so that one describes the whole page.
void TAccountWizard::DescribePage(QWidget& first) {
    QStringList texts{title_->text(), hint_->text()};
    const std::function<void(QLayoutItem*)> add = [&](QLayoutItem* item) {
        const auto* label = item ? qobject_cast<QLabel*>(item->widget()) : nullptr;
        if (label && label->isVisibleTo(book_->currentWidget()) && !label->buddy()) texts << label->text();
        QLayout* line = item ? item->layout() : nullptr;
        for (int i = 0; line && i < line->count(); ++i) add(line->itemAt(i));
    };
    const auto& rows = static_cast<const QFormLayout&>(*book_->currentWidget()->layout());
    for (int row = 0; row < rows.rowCount(); ++row)
        for (const auto part : {QFormLayout::LabelRole, QFormLayout::FieldRole}) add(rows.itemAt(row, part));
    texts.removeAll(QString());
    first.setAccessibleDescription(texts.join(u'\n'));
}

void TAccountWizard::Next() {
    const auto page = PageNumber(book_->currentIndex());
    if (page == kFinishPage) {
        if (Finish()) accept();
        return;
    }
    auto& current = static_cast<SettingsPage&>(*book_->currentWidget());
    if (!current.Check()) return;
    if (page == kInstallPage && !LeaveInstall()) return;
    if (page == kDefaultPage && !LeaveDefault()) return;
    if (page == kEmailPage && !LeaveEmail()) return;
    if (page == kLoginPage) FillConnectionPage();
    Show(Neighbour(1));
}

TAccountWizard::PageNumber TAccountWizard::Neighbour(int step) const {
    int page = book_->currentIndex() + step;
    const auto isSkipped = [&] {
        return (page == kConnectionPage && connection_.Get<QComboBox>("lDUN").count() == 0) ||
               (page == kInfoPage && !Information());
    };
    while (isSkipped()) page += step;
    return PageNumber(page);
}

void TAccountWizard::FillConnectionPage() {
    auto& entries = connection_.Get<QComboBox>("lDUN");
    if (!options_.settings || entries.count() > 0) return;
    entries.addItems(dialup::EntryNames());
    const bool dials = entries.count() > 0 && settings_.Get(AccountProperty::UseDialUp);
    entries.setCurrentText(QString::fromStdString(settings_.Get(AccountProperty::DialUpName)));
    connection_.Get<QAbstractButton>(dials ? "rbDUN" : "rbLAN").setChecked(true);
    connection_.Get<QAbstractButton>("cbAutoHangup")
        .setChecked(!dials || settings_.Get(AccountProperty::HangUpAfterCheck));
}

void TAccountWizard::StoreConnection() const {
    const auto& entries = connection_.Get<QComboBox>("lDUN");
    if (entries.count() == 0) return;
    options_.settings->Set<"InetConnectMode">(
        connection_.Get<QAbstractButton>("rbDUN").isChecked() ? dialup::kDialUpMode : 0);
    options_.settings->Set<"Auto Hangup">(connection_.Get<QAbstractButton>("cbAutoHangup").isChecked());
    options_.settings->Set<"RAS Dial Entry">(entries.currentText().toStdString());
}

void TAccountWizard::ChooseArchive() {
    TOpenDialog dialog;
    dialog.title = Lng(Text::ChooseBackupArchiveS);
    dialog.filter = Lng(Text::VeloraBackupFilesKvkKvk);
    dialog.defaultExtension = "KVK";
    if (dialog.Execute(this)) install_.Get<QLineEdit>("eRestoreFile").setText(dialog.fileName);
}

bool TAccountWizard::LeaveInstall() {
    if (install_.Get<QAbstractButton>("rbCreate").isChecked()) return true;
    auto& field = install_.Get<QLineEdit>("eRestoreFile");
    if (!QFileInfo(field.text().trimmed()).isFile()) {
        field.clear();
        ChooseArchive();
    }
    const QString archive = field.text().trimmed();
    if (!archive.isEmpty() && options_.restore(this, archive.toStdString())) accept();
    return false;
}

void TAccountWizard::ChooseHome() {
    const fs::path dataFolder = store_.Context().dataFolder;
    const QString start = QString::fromStdString((chosenHome_.empty() ? dataFolder : chosenHome_).string());
    const QString chosen = BrowseForFolder(Lng(Text::ChooseDirectory), start, this);
    if (chosen.isEmpty()) return;
    std::error_code ignored;
    const fs::path home = chosen.toStdString();
    SetHome(fs::equivalent(home, dataFolder, ignored) ? fs::path() : home);
}

void TAccountWizard::SetHome(const fs::path& home) {
    chosenHome_ = home;
    default_.Get<QLabel>("eDir").setText(home.empty() ? Lng(Text::Default)
                                                      : QString::fromStdString(home.string()));
    default_.Get<QPushButton>("bClear").setEnabled(!home.empty());
}

bool TAccountWizard::LeaveDefault() {
    auto& field = default_.Get<QLineEdit>("eName");
    const auto refuse = [&](const std::string& why) {
        ShowMessage(this, QString::fromStdString(why), PromptIcon::Error);
        field.setFocus();
        return false;
    };
    name_ = Trim(field.text().toStdString());
    if (name_.empty() || name_.find_first_of("\"*?/\\|<>:") != name_.npos)
        return refuse(GetLng(Text::YouMustSpecifyAValid));
    const AccountList& accounts = store_.Accounts();
    if (accounts.FindUser(name_)) return refuse(FormatText(Text::ThereIsAnAccountWith, name_));

    if (!chosenHome_.empty() && accounts.IsUsedByOthers(chosenHome_)) {
        fs::path other = chosenHome_ / name_;
        if (accounts.IsUsedByOthers(other)) other.clear();
        const std::string shown = other.empty() ? GetLng(Text::Default) : other.string();
        const std::string question = FormatText(Text::DirectoryIsProbablyUsedTo, chosenHome_.string(), shown);
        if (ShowConfirmation(this,
                             {.text = question, .buttons = Buttons::YesNo, .icon = PromptIcon::Question}) ==
            Answer::Yes)
            SetHome(other);
        return false;
    }
    // Among other files, the account's would be hard to tell apart, to move and to delete.
    std::error_code missing;
    if (!chosenHome_.empty() && !accounts.HoldsAccount(chosenHome_) && !fs::is_empty(chosenHome_, missing) &&
        !missing) {
        const fs::path own = FreshPathIn(chosenHome_, name_);
        const Answer answer = ShowConfirmation(
            this, {.text = FormatText(NamedText::WizardDirectoryNotEmpty, chosenHome_.string(), own.string()),
                   .buttons = Buttons::YesNoCancel,
                   .icon = PromptIcon::Question,
                   .preset = Answer::Yes});
        if (answer == Answer::Yes) SetHome(own);
        if (answer != Answer::Yes && answer != Answer::No) return false;
    }
    FillPages(chosenHome_.empty() ? accounts.FindKept(name_) : chosenHome_);
    return true;
}

// Returns the full name that an earlier account uses, because one person usually has several accounts.
std::string TAccountWizard::NameOfUser() const {
    for (const Ref<TUser>& account : store_.Accounts().All())
        if (std::string name = account->Get(AccountProperty::FromName); !name.empty()) return name;
    return {};
}

// Fills the pages from an account's files in that folder, or for a new account. This happens once, so that
// going back and forth loses nothing.
void TAccountWizard::FillPages(const fs::path& home) {
    if (isFilled_ && home == home_) return;
    const bool wasKept = isFilled_ && store_.Accounts().HoldsAccount(home_);
    const bool isKept = !home.empty() && store_.Accounts().HoldsAccount(home);
    home_ = home;
    if (isFilled_ && !wasKept && !isKept) return;
    isFilled_ = true;
    lookedUpDomain_.clear();
    serverInfo_.reset();
    proposed_.Clear();

    settings_.Clear();
    if (isKept) {
        const auto account = MakeRef<TUser>(store_.Context(), TUser::Role::Account, home);
        account->LoadSettings();
        settings_ = account->GetSettings();
        email_.Get<QLabel>("lKept").setText(
            Lng(HasOurMail(*account) ? NamedText::WizardKept : NamedText::WizardKeptByOlderProgram));
    } else {
        settings_.Set(AccountProperty::Protocol, static_cast<std::int32_t>(options_.protocols.front()));
        settings_.Set(AccountProperty::FromName, NameOfUser());
        settings_.Set(AccountProperty::SmtpAuth, true); // Public servers require it.
    }
    for (SettingsPage* page : {&email_, &servers_, &login_}) page->Fill(settings_);
    login_.Get<QAbstractButton>("cbImapNoTrash")
        .setChecked(settings_.Get(AccountProperty::DeleteMode) == std::int32_t(DeleteMode::MarkOnly));
    email_.SetShown("lKept", isKept);
    login_.SetShown("cbShow", !isKept); // A stored password is never revealed.
    if (isKept) login_.Get<QAbstractButton>("cbShow").setChecked(false);
    const bool choice = options_.protocols.size() > 1;
    servers_.SetShown("lProtocol", !choice);
    for (const char* name : {"rbPOP", "rbIMAP"}) {
        servers_.SetShown(name, choice);
        servers_.Get<QWidget>(name).setEnabled(!isKept);
    }
    servers_.SetShown("rbMAPI", std::ranges::count(options_.protocols, MailProtocol::Exchange) > 0);
    servers_.Get<QWidget>("rbMAPI").setEnabled(!isKept);
    ShowProtocol();
    ShowPort(false);
}

bool TAccountWizard::LeaveEmail() {
    static const QRegularExpression kAddress(R"re(^(".*"|[^\s@<>,;]+)@[^\s@<>,;]+$)re");
    auto& field = email_.Get<QLineEdit>("eAddress");
    if (!kAddress.match(field.text().trimmed()).hasMatch()) {
        field.setFocus();
        ShowMessage(this, Lng(NamedText::WizardBadAddress), PromptIcon::Warning);
        return false;
    }
    LookUpServers();
    ProposeServers();
    return true;
}

QString TAccountWizard::Domain() const {
    return email_.Get<QLineEdit>("eAddress").text().trimmed().section(u'@', 1).toLower();
}

// First among the known providers, then at the domain. Without an answer, the usual names are proposed.
void TAccountWizard::LookUpServers() {
    const std::string domain = QUrl::toAce(Domain()).toStdString();
    if (domain == lookedUpDomain_ || IsKept()) return;
    lookedUpDomain_ = domain;
    if (std::exchange(serverInfo_, std::nullopt)) {
        ProposeProtocol(options_.protocols.front());
        ApplyServerInfo();
    }
    if (const auto known = FindKnownServers(domain)) return TakeServerInfo(domain, *known);
    if (!options_.network || domain.find('.') == domain.npos) return;
    lookups_.Start("Servers", [this, domain](std::stop_token stop) {
        const auto text =
            FetchPublishedServers(options_.publishedServers, domain, *options_.network, std::move(stop));
        if (!text) return;
        QMetaObject::invokeMethod(this, [this, domain, text = *text] { TakeServerInfo(domain, text); });
    });
}

// An answer that comes after the user has seen and left the page with the servers is ignored.
void TAccountWizard::TakeServerInfo(const std::string& domain, const std::string& text) {
    if (domain != lookedUpDomain_ || book_->currentIndex() > kServersPage) return;
    serverInfo_ = ServerInfo::Parse(text, domain);
    if (!serverInfo_) return;
    constexpr std::pair<std::string_view, MailProtocol> kProtocols[] = {
        {"Pop3", MailProtocol::Pop3}, {"Imap4", MailProtocol::Imap}, {"mapi", MailProtocol::Exchange}};
    const std::string named = serverInfo_->Get(serverInfo_->DefaultGroup(), "Protocol");
    for (const auto& [name, protocol] : kProtocols)
        if (EqualNoCase(name, named)) ProposeProtocol(protocol);
    ApplyServerInfo();
}

// Keeps what the user has chosen, and the protocol of a server that the user typed.
void TAccountWizard::ProposeProtocol(MailProtocol protocol) {
    if (hasChosenProtocol_ || HasOwnHost(servers_.Get<QComboBox>("ePOP")) ||
        std::ranges::count(options_.protocols, protocol) == 0)
        return;
    const char* button = protocol == MailProtocol::Exchange ? "rbMAPI"
                         : protocol == MailProtocol::Imap   ? "rbIMAP"
                                                            : "rbPOP";
    servers_.Get<QAbstractButton>(button).setChecked(true);
}

// Returns a value for the chosen protocol; empty if there is none.
std::string TAccountWizard::GetServerInfo(std::string_view key) const {
    const std::string_view group = GetProtocol() == MailProtocol::Imap       ? "imap4"
                                   : GetProtocol() == MailProtocol::Exchange ? "mapi"
                                                                             : "pop3";
    return serverInfo_ ? serverInfo_->Get(group, key) : std::string();
}

std::optional<TextId> TAccountWizard::Information() const {
    // Many organisations have their mail there, in domains of their own.
    const std::string host = servers_.Get<QComboBox>("ePOP").currentText().trimmed().toStdString();
    for (const std::string_view owner : {".office365.com", ".outlook.com"})
        if (GetProtocol() != MailProtocol::Exchange && EndsWithNoCase(host, owner))
            return NamedText::WizardNoPassword;
    const std::string named = GetServerInfo("infotxt");
    for (const auto& [name, text] : kInformation)
        if (EqualNoCase(name, named)) return text;
    return std::nullopt;
}

// Shows what the information says about the chosen protocol. The connection to a host that the user typed
// stays as it is.
void TAccountWizard::ApplyServerInfo() {
    const TDataContainer before = std::exchange(proposed_, {});
    ApplyServerValues(GetServerInfo("values"), {}, store_.Context().secrets, proposed_);
    for (const bool receive : {true, false}) {
        const auto& property = receive ? AccountProperty::ReceiveConnection : AccountProperty::SendConnection;
        if (HasOwnHost(servers_.Get<QComboBox>(receive ? "ePOP" : "eSMTP"))) {
            proposed_.Remove(property.number);
            proposed_.Remove((receive ? AccountProperty::Pop3TlsPort : AccountProperty::SmtpPort).number);
            continue;
        }
        QComboBox& security = SecurityField(receive);
        if (security.currentIndex() == before.Get(property))
            security.setCurrentIndex(proposed_.Get(property));
        ShowPort(receive);
    }
    for (const auto& [key, page, box] :
         {std::tuple("SMTPAuth", &servers_, "cbSMTPAuth"), {"APOP", &login_, "cbAPOP"}})
        if (const std::string value = GetServerInfo(key); !value.empty())
            page->Get<QAbstractButton>(box).setChecked(EqualNoCase(value, "TRUE"));
    ProposeServers();
}

void TAccountWizard::ProposeServers() {
    const QString address = email_.Get<QLineEdit>("eAddress").text().trimmed(), domain = Domain();
    const auto propose = [&](const char* box, const char* key, const QStringList& usual) {
        const QString known = QString::fromStdString(GetServerInfo(key));
        ProposeHosts(servers_.Get<QComboBox>(box), known.isEmpty() ? usual : QStringList(known));
    };
    propose("ePOP", "MailServer",
            GetProtocol() == MailProtocol::Imap ? HostsIn(domain, {"imap.", "mail.", ""})
                                                : HostsIn(domain, {"pop.", "pop3.", "mail.", ""}));
    propose("eSMTP", "SMTP", HostsIn(domain, {"smtp.", "mail.", ""}));

    auto& user = login_.Get<QLineEdit>("ePOPuser");
    if (!user.text().isEmpty() && user.text() != proposedUser_) return;
    const QString known = QString::fromStdString(GetServerInfo("UserName"));
    // If nothing is known about the servers, they probably want the whole address.
    const bool isAddress =
        !serverInfo_ || known.compare(QLatin1String("&FromAddr"), Qt::CaseInsensitive) == 0;
    proposedUser_ = isAddress ? address : known.size() > 1 ? known : address.section(u'@', 0, 0);
    user.setText(proposedUser_);
}

void TAccountWizard::ShowProtocol() {
    const bool imap = GetProtocol() == MailProtocol::Imap, mapi = GetProtocol() == MailProtocol::Exchange;
    for (QLabel* label : {&servers_.Get<QLabel>("lProtocol"), &finish_.Get<QLabel>("lSummaryProtocol")})
        label->setText(Lng(mapi   ? NamedText::WizardMapi
                           : imap ? NamedText::WizardImap
                                  : NamedText::WizardPop)
                           .remove(u'&'));
    for (const char* name : {"cbReceiveConnection", "lSending", "eSMTP", "cbSendConnection", "cbSMTPAuth"})
        servers_.SetShown(name, !mapi);
    servers_.SetEnabled("eSMTP", !mapi);
    for (QLabel* label : servers_.findChildren<QLabel*>())
        if (label->buddy() == &servers_.Get<QWidget>("ePOP"))
            label->setText(Lng(mapi ? Text::ExchangeServerComputerName : NamedText::WizardMailServer));
    login_.SetShown("ePassword", !mapi);
    login_.SetShown("cbShow", !mapi && !IsKept());
    finish_.SetShown("lSend", !mapi);
    login_.SetShown("cbAPOP", !imap && !mapi);
    login_.SetShown("cbLeaveMail", !imap);
    login_.SetShown("cbImapNoTrash", imap);
    ApplyServerInfo();
    ShowPort(true);
    for (const bool receive : {true, false}) ShowWarning(receive);
}

// Shows the port for the chosen encryption.
void TAccountWizard::ShowPort(bool receive) {
    const ConnectionSecurity security = GetSecurity(receive);
    const auto& property = receive ? PortProperty(GetProtocol(), security) : SmtpPortProperty(security);
    // The property's default is the port between servers, not the one for submission.
    constexpr int kSubmissionPort = 587;
    const bool isSubmission = !receive && security == ConnectionSecurity::StartTls;
    const std::int32_t usual =
        isSubmission && !settings_.HasProperty(property.number) ? kSubmissionPort : settings_.Get(property);
    PortField(receive).setValue(proposed_.HasProperty(property.number) ? proposed_.Get(property) : usual);
}

// Warns if the chosen encryption is weak.
void TAccountWizard::ShowWarning(bool receive) {
    const ConnectionSecurity security = GetSecurity(receive);
    const QString warning = security == ConnectionSecurity::Tls        ? QString()
                            : security == ConnectionSecurity::StartTls ? Lng(NamedText::WizardStartTlsNote)
                                                                       : Lng(NamedText::WizardPlainWarning);
    const char* label = receive ? "lReceiveWarning" : "lSendWarning";
    servers_.Get<QLabel>(label).setText(warning);
    servers_.SetShown(label, !warning.isEmpty() && GetProtocol() != MailProtocol::Exchange);
    SecurityField(receive).setAccessibleDescription(warning);
}

void TAccountWizard::ShowSummary() {
    const auto show = [this](const char* name, const QString& text) {
        finish_.Get<QLabel>(name).setText(text);
    };
    const auto server = [this](const char* host, bool receive) {
        return QString::fromStdString(
            FormatText(NamedText::WizardSummaryServer,
                       servers_.Get<QComboBox>(host).currentText().trimmed().toStdString(),
                       PortField(receive).value(), GetLng(DescriptionOf(GetSecurity(receive)))));
    };
    show("lAccount", QString::fromStdString(name_));
    show("lFrom",
         QString::fromStdString(FullAddress(Trim(email_.Get<QLineEdit>("eFrom").text().toStdString()),
                                            Trim(email_.Get<QLineEdit>("eAddress").text().toStdString()))));
    show("lReceive", GetProtocol() == MailProtocol::Exchange ? servers_.Get<QComboBox>("ePOP").currentText()
                                                             : server("ePOP", true));
    show("lSend", server("eSMTP", false));
    show("lUser", login_.Get<QLineEdit>("ePOPuser").text());
}

void TAccountWizard::StoreSpecial(TDataContainer& settings) const {
    // The pages show the other values of the server information.
    TDataContainer values;
    ApplyServerValues(GetServerInfo("values"),
                      {email_.Get<QLineEdit>("eAddress").text().trimmed().toStdString(),
                       login_.Get<QLineEdit>("ePassword").text().toStdString()},
                      store_.Context().secrets, values);
    using namespace AccountProperty;
    for (const std::uint32_t number :
         {SmtpOwnLogin.number, SmtpKeyTokenAuth.number, SmtpUser.number, SmtpPassword.number})
        if (const auto* value = values.Find(number)) settings.SetValue(number, *value);

    settings.Set(PortProperty(GetProtocol(), GetSecurity(true)), PortField(true).value());
    settings.Set(SmtpPortProperty(GetSecurity(false)), PortField(false).value());
    // The user chose this after seeing the warning.
    const bool sendsLogin = servers_.Get<QAbstractButton>("cbSMTPAuth").isChecked();
    settings.Set(AccountProperty::PlainLoginAllowed,
                 GetSecurity(true) == ConnectionSecurity::None ||
                     (sendsLogin && GetSecurity(false) == ConnectionSecurity::None));
    if (GetProtocol() == MailProtocol::Imap) {
        const bool noTrash = login_.Get<QAbstractButton>("cbImapNoTrash").isChecked();
        const auto mark = std::int32_t(DeleteMode::MarkOnly), trash = std::int32_t(DeleteMode::ToTrash);
        // A kept account may delete into a folder of the user's choice.
        if (noTrash == (settings.Get(AccountProperty::DeleteMode) == mark)) return;
        settings.Set(AccountProperty::DeleteMode, noTrash ? mark : trash);
        settings.Set(AccountProperty::AltDeleteMode, noTrash ? trash : mark);
    }
}

// An IMAP folder forgets the mail of another server. If the kept account had one, its files stay as they are,
// and the new account gets a directory of its own. Returns false if the user wants to change something.
bool TAccountWizard::SettleKeptMail() {
    if (!IsKept() || GetProtocol() != MailProtocol::Imap) return true;
    const auto kept = MakeRef<TUser>(store_.Context(), TUser::Role::Account, home_);
    if (!HasOurMail(*kept)) return true;
    kept->LoadSettings();
    TDataContainer settings = kept->GetSettings();
    for (const SettingsPage* page : {&email_, &servers_, &login_}) page->Store(settings);
    // The user name of an older program is not taken over.
    if (kept->GetUserName().empty())
        kept->Set(AccountProperty::UserName, settings.Get(AccountProperty::UserName));
    if (NamesSameMailbox(*kept, settings)) return true;
    const Prompt question{.text = FormatText(NamedText::WizardOtherServer, home_.string(),
                                             kept->Get(AccountProperty::MailServer)),
                          .buttons = Buttons::OkCancel,
                          .icon = PromptIcon::Information,
                          .preset = Answer::Ok};
    if (ShowConfirmation(this, question) != Answer::Ok) return false;
    home_ = FreshPathIn(home_.parent_path(), home_.filename().string());
    return true;
}

// Creates the account, and removes it again if its settings cannot be saved.
bool TAccountWizard::Finish() {
    if (!SettleKeptMail()) return false;
    const bool isKept = IsKept();
    const auto tell = [this](const Error& error) {
        ShowMessage(this, QString::fromStdString(error.text), PromptIcon::Error);
        return false;
    };
    const auto added = store_.AddAccount(name_, GetProtocol(), home_);
    if (!added) return tell(added.error());
    TUser& account = **added;
    TDataContainer settings = account.GetSettings();
    for (const SettingsPage* page : {&email_, &servers_, &login_}) page->Store(settings);
    StoreSpecial(settings);
    if (!isKept) {
        // New mail is expected to appear without being asked for.
        settings.Set(AccountProperty::CheckAtStartup, true);
        settings.Set(AccountProperty::PeriodicCheck, true);
        settings.Set(AccountProperty::CheckPeriod, 10);
        // The whole message would go along, with what the user takes out of the quoted text.
        settings.Set(AccountProperty::ForwardAsAttachment, false);
        // A reading confirmation leaves like other mail. AccountList::Add has it ask first.
        constexpr std::int32_t kSendImmediately = 1;
        settings.Set(AccountProperty::ReadingConfirmationAction, kSendImmediately);
    }
    account.SetSettings(settings);
    const Status saved = account.SaveSettings();
    if (saved) StoreConnection();
    if (saved && options_.editor && finish_.Get<QAbstractButton>("rbYes").isChecked())
        options_.editor->EditAccountProperties(account, AccountEditor::Page::General, this);
    if (saved) return true;
    if (const Status removed =
            store_.RemoveAccount(account, isKept ? AccountList::Files::Keep : AccountList::Files::Delete);
        !removed)
        return tell(removed.error());
    return tell(saved.error());
}

}

bool ExecuteAccountWizard(MailStore& store, QWidget* owner, const AccountWizardOptions& options) {
    return TAccountWizard(store, options, owner).exec() == QDialog::Accepted;
}

}
