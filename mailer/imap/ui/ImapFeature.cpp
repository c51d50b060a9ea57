#include "imap/ui/ImapFeature.h"

#include <QApplication>
#include <QMessageBox>
#include <QPushButton>
#include <QWindow>

#include "core/OneLine.h"
#include "filters/run/RuleServices.h"
#include "filters/run/SortingOffices.h"
#include "imap/folders/TextNames.h"
#include "imap/folders/TreeSync.h"
#include "imap/ui/Banner.h"
#include "imap/ui/FolderDialogs.h"
#include "imap/ui/FolderHolder.h"
#include "imap/ui/FolderManager.h"
#include "imap/ui/Monitor.h"
#include "message/charsets/ImapNames.h"
#include "net/ui/MailService.h"
#include "net/ui/ServerQuestions.h"
#include "ui/base/Lng.h"
#include "ui/controls/WindowInput.h"
#include "ui/dialogs/ProgressForm.h"
#include "ui/shell/CommandFolder.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/OpenLink.h"
#include "ui/shell/Selection.h"

namespace mailer::imap {

namespace {

using Trigger = TUser::ConnectTrigger;

ImapContext MakeContext(Services& services, FetchRegistry& fetching,
                        decltype(ImapContext::offerServerFolders) offerServerFolders,
                        decltype(ImapContext::reportUnsubscribed) reportUnsubscribed) {
    auto& offices = services.interfaces.Get<filters::SortingOffices>();
    const auto ruleFlags = [&offices, &queue = services.mainQueue](const FolderHandle& handle,
                                                                   std::stop_token stop) {
        const auto ask = [&offices, number = handle.FolderNumber()] {
            const TMailFolder* folder = offices.Store().FindFolderByNumber(number);
            return folder ? offices.GetSnapshot(*folder)->GetServerSearchFlags() : std::nullopt;
        };
        return queue.Call(ask, stop).value_or(std::nullopt);
    };
    return {services.interfaces.Get<MailService>().Context(),
            services.connections,
            &fetching,
            {},
            ruleFlags,
            std::move(offerServerFolders),
            std::move(reportUnsubscribed)};
}

bool HasVisibleWindow() {
    return std::ranges::any_of(QApplication::topLevelWidgets(), [](const QWidget* widget) {
        // An icon in the tray may be a window that no window manager sees.
        return widget->isVisible() && !widget->isMinimized() &&
               !widget->windowFlags().testFlag(Qt::X11BypassWindowManagerHint);
    });
}

// Shows a notice that must not take the keyboard from an editor. Some desktops give it to every new window,
// so the notice waits until the user is in the main window.
void ShowBesideWork(QWidget& notice, const QWidget& mainWindow) {
    if (QGuiApplication::focusWindow() == mainWindow.windowHandle()) return notice.show();
    QObject::connect(
        qApp, &QGuiApplication::focusWindowChanged, &notice,
        [&notice, &mainWindow] { ShowBesideWork(notice, mainWindow); }, Qt::SingleShotConnection);
}

}

const Command<ImapFeature> ImapFeature::kCommands[] = {
    {"AccountManageImapFolders"_id, &ImapFeature::ManageFolders, &ImapFeature::HasAccount},
    {"AccountRefreshFolders"_id, &ImapFeature::RefreshFolders, &ImapFeature::HasAccount},
    {"ImapConnect"_id, &ImapFeature::Connect, &ImapFeature::HasAccount},
    {"ImapDisconnect"_id, &ImapFeature::Disconnect, &ImapFeature::IsConnected},
};

ImapFeature::ImapFeature(Services& services)
    : services_(services),
      fetching_(services.store.Changes()),
      service_(MakeContext(services, fetching_, std::bind_front(&ImapFeature::OfferServerFolders, this),
                           std::bind_front(&ImapFeature::ShowUnsubscribedNotice, this)),
               services.store, services.actions, services.jobs,
               services.interfaces.Get<MailService>().Checkers()),
      remoteParts_(service_.GetRemoteParts()),
      runner_(*this, services.window.Commands(), kCommands) {
    Interfaces& interfaces = services.interfaces;
    offers_ = {interfaces.Provide(service_), interfaces.Provide(fetching_), interfaces.Provide(remoteParts_),
               interfaces.Provide<ServerMailboxes>(*this), interfaces.Provide<JobDetails>(*this)};
    interfaces.Get<filters::RuleServices>().makeServerFolder =
        std::bind_front(&ImapService::EnsureFolderForPath, &service_);
    SetServerFolderCommands(this);
    watchers_.push_back(services.selection.stateChanged.Watch([this] { UpdateCommands(); }));
    watchers_.push_back(services.connectionsChanged.Watch([this] { runner_.UpdateEnabled(); }));
    watchers_.push_back(services.settingsChanged.Watch([this] { service_.FollowProxy(); }));
    watchers_.push_back(services.accountRemoving.Watch([this](TUser& account) {
        if (const auto manager = managers_.extract(account.Number())) delete manager.mapped();
        service_.Disconnect(account);
    }));
    // A window that is minimised loses the keyboard first.
    visibilityCheck_.setSingleShot(true);
    visibilityCheck_.setInterval(std::chrono::seconds(1));
    visibilityCheck_.callOnTimeout([this] { service_.SetVisible(HasVisibleWindow()); });
    QObject::connect(qApp, &QGuiApplication::focusWindowChanged, &visibilityCheck_,
                     qOverload<>(&QTimer::start));
    UpdateCommands();
}

ImapFeature::~ImapFeature() {
    for (const auto& [number, manager] : managers_) delete manager;
    SetServerFolderCommands(nullptr);
}

void ImapFeature::Begin() {
    service_.Update(); // The first account may just have been created.
    RegisterFolderHolders(services_.interfaces);
    for (const Ref<TUser>& account : services_.store.Accounts().All())
        ConnectOnDemand(*account, Trigger::ProgramStart);
    const auto connectSelected = [this] {
        if (const Ref<TUser> account = SelectedAccount()) ConnectOnDemand(*account, Trigger::Selected);
    };
    watchers_.push_back(services_.selection.folderChanged.Watch(connectSelected));
    connectSelected();
}

// Older scripts pass this switch. The protocol log has taken its place.
bool ImapFeature::RunSwitch(std::string_view line) { return StartsWithNoCase(line, "/IMAPTRACE"); }

Ref<TUser> ImapFeature::SelectedAccount() const {
    Ref<TUser> account = CommandAccount(services_);
    return account && account->GetProtocol() == MailProtocol::Imap ? account : nullptr;
}

Ref<TUser> ImapFeature::UnlockedAccount() const {
    Ref<TUser> account = SelectedAccount();
    return account && UnlockAccount(*account, &services_.window.Widget()) ? account : nullptr;
}

void ImapFeature::ConnectOnDemand(TUser& account, Trigger trigger) {
    if (TProtocolHandler* checker =
            services_.interfaces.Get<MailService>().Checkers().GetMailChecker(account))
        checker->ConnectOnDemand(trigger);
}

bool ImapFeature::IsConnected(NameId) const {
    const Ref<TUser> account = SelectedAccount();
    return account && service_.IsConnected(*account);
}

void ImapFeature::UpdateCommands() {
    for (const auto& command : kCommands)
        services_.window.Commands().SetVisible({command.id}, HasAccount(command.id));
    runner_.UpdateEnabled();
}

bool ImapFeature::Check(const Status& outcome) const {
    if (!outcome) ShowError(ActiveOwner(), outcome.error());
    return bool(outcome);
}

// The main window reports a failed connection itself.
void ImapFeature::Connect(TProperty&) {
    auto& mail = services_.interfaces.Get<MailService>();
    mail.Questions().AskAgain();
    if (const Ref<TUser> account = UnlockedAccount()) mail.Checkers().CheckMail(*account, true);
}

void ImapFeature::Disconnect(TProperty&) {
    if (const Ref<TUser> account = SelectedAccount()) service_.Disconnect(*account);
}

void ImapFeature::RefreshFolders(TProperty&) {
    if (const Ref<TUser> account = UnlockedAccount()) ResetFolderList(*account);
}

void ImapFeature::ManageFolders(TProperty&) {
    if (const Ref<TUser> account = UnlockedAccount()) ShowManager(account);
}

void ImapFeature::ShowManager(const Ref<TUser>& account) {
    QPointer<TImapNewFolderManager>& manager = managers_[account->Number()];
    if (!manager || !manager->isVisible()) manager = new TImapNewFolderManager(services_, service_, account);
    manager->show();
    manager->raise();
    manager->activateWindow();
    PassKeysTo(*manager);
    manager->Refresh();
}

void ImapFeature::ShowUnsubscribedNotice(std::uint32_t accountNumber, std::size_t count) {
    const Ref<TUser> account = services_.store.Accounts().FindByNumber(accountNumber);
    if (!account) return;
    // The user may be writing already, so the notice neither blocks a window nor takes the keyboard.
    auto* notice = new QMessageBox(QMessageBox::Information, OwnerCaption(&services_.window.Widget()),
                                   Lng(count == 1 ? NamedText::ImapOneMoreFolder : NamedText::ImapMoreFolders,
                                       account->GetName(), count),
                                   QMessageBox::Close, &services_.window.Widget());
    notice->setObjectName("ImapMoreFolders");
    notice->setTextFormat(Qt::PlainText);
    notice->setAttribute(Qt::WA_DeleteOnClose);
    notice->setAttribute(Qt::WA_ShowWithoutActivating);
    notice->setModal(false);
    notice->setDefaultButton(QMessageBox::Close);
    const auto* choose = notice->addButton(Lng(NamedText::ImapChooseFolders), QMessageBox::ActionRole);
    QObject::connect(choose, &QPushButton::clicked, notice, [this, account] {
        if (!account->GetRemovalToken().stop_requested()) ShowManager(account);
    });
    ShowBesideWork(*notice, services_.window.Widget());
}

void ImapFeature::OfferServerFolders(std::uint32_t accountNumber,
                                     const std::vector<ServerFolderOffer>& offers) {
    const Ref<TUser> account = services_.store.Accounts().FindByNumber(accountNumber);
    if (!account) return;
    std::vector<std::string> names;
    for (const ServerFolderOffer& offer : offers)
        names.push_back('"' + OnOneLine(ImapUTF7Decode(offer.rawName)) + '"');
    const Prompt question{
        .text = FormatText(NamedText::ImapAskServerFolders, account->GetName(), Join(names, ", ")),
        .buttons = Buttons::YesNo,
        .icon = PromptIcon::Question,
        .preset = Answer::No};
    if (services_.prompts.Ask(question) != Answer::Yes || account->GetRemovalToken().stop_requested()) return;
    if (Check(AcceptServerFolders(services_.store.Folders(*account), offers))) service_.Update();
}

// With the server's delimiter in its name, the folder would get to another level.
bool ImapFeature::CheckName(const TMailFolder& neighbour, const std::string& name) const {
    const TMailFolder* listed = neighbour.IsRoot() ? neighbour.Tree().Inbox() : &neighbour;
    const std::string delimiter = listed ? listed->Get(ImapProperty::Delimiter) : std::string();
    return delimiter.empty() || name.find(delimiter) == std::string::npos ||
           Check(Error(ErrorKind::Invalid, FormatText(NamedText::ImapNameHasDelimiter, delimiter)));
}

void ImapFeature::Create(TMailFolder& parent, const std::string& name, Created done) {
    if (!CheckName(parent, name)) {
        if (done) done(nullptr);
        return;
    }
    const Ref<TUser> account(&parent.Account());
    // A parent that only groups folders may not be listed under its own name.
    const std::string delimiter = parent.Get(ImapProperty::Delimiter),
                      rawParent = parent.Get(FolderProperty::ImapName);
    const TreeTask task = MakeCreateFolderTask(
        {}, parent.IsRoot()     ? NewFolder{name, account->Get(AccountProperty::ImapRoot)}
            : delimiter.empty() ? NewFolder{name, rawParent}
                                : NewFolder{ImapUTF7Decode(rawParent) + delimiter + name});
    service_.Run(*account, task, [=, this](const Status& outcome) {
        const bool isMade = Check(outcome) && service_.FindAccount(*account);
        const TMailFolder* made =
            isMade ? FindImapFolder(services_.store.Folders(*account), task->created) : nullptr;
        if (done)
            done(made);
        else if (made)
            services_.selection.SelectFolder(made);
        if (isMade && !task->refusedSubscriptions.empty())
            Check(Error(Join(task->refusedSubscriptions, "\n")));
    });
}

void ImapFeature::Rename(TMailFolder& folder, const std::string& name) {
    const std::string delimiter = folder.Get(ImapProperty::Delimiter),
                      rawName = folder.Get(FolderProperty::ImapName);
    const std::string rawParent = SplitMailboxName(rawName, delimiter).first;
    const std::string newRawName = (rawParent.empty() ? "" : rawParent + delimiter) + ImapUTF7Encode(name);
    if (name.empty() || name == folder.GetName() || newRawName == rawName || !CheckName(folder, name)) return;
    service_.Run(folder.Account(), MakeRenameFolderTask({}, rawName, newRawName),
                 [this](const Status& outcome) { Check(outcome); });
}

void ImapFeature::CheckDeletion(TMailFolder& folder, std::function<void()> allowed) {
    std::vector<std::string> rawNames;
    for (const TMailFolder* each : folder.Tree().All()) {
        if (!each->IsSelfOrBelow(folder) || !each->IsImap() ||
            GetPresence(*each) != Mailbox::Presence::Selectable)
            continue;
        const std::string& rawName = rawNames.emplace_back(each->Get(FolderProperty::ImapName));
        // Its messages would leave the Inbox and the other folders that they are in.
        if (ShowsMailOfOtherFolders(each->GetSpecialUse())) {
            Check(
                Error(ErrorKind::Refused, FormatText(NamedText::ImapMayNotDelete, ImapUTF7Decode(rawName))));
            return;
        }
    }
    if (rawNames.empty()) return allowed(); // The server has none of them, so it need not be reached.
    const TreeTask task = MakeCheckDeletionTask(std::move(rawNames));
    TProgressForm* form =
        CreateProgressForm(&services_.window.Widget(), {}, {}, 0, TProgressForm::Cancel::Allowed);
    form->ShowLater(std::chrono::seconds(1));
    // A server that is away may answer minutes later. Then a cancelled deletion must not go on.
    QObject::connect(form, &TProgressForm::Cancelled, form, [form, task] {
        form->Finish();
        task->Withdraw();
    });
    service_.Run(folder.Account(), task,
                 [this, form = QPointer(form), allowed = std::move(allowed)](const Status& outcome) {
                     if (!form || form->IsCancelled()) return;
                     form->Finish();
                     if (Check(outcome)) allowed();
                 });
}

void ImapFeature::Delete(TMailFolder& folder) {
    service_.DeleteFolder(folder, [this](const Status& outcome) { Check(outcome); });
}

void ImapFeature::ResetFolderList(TUser& account) {
    const TreeTask task = MakeListFoldersTask({});
    service_.Run(account, task, [this, task, user = Ref(&account)](const Status& outcome) {
        if (Check(outcome))
            Check(OfferToRemoveObsoleteFolders(services_.store, *user, *task->listing, services_.prompts));
    });
}

Result<std::string> ImapFeature::EnsureMailbox(TUser& account, const std::string& mailbox, QWidget* owner) {
    const TreeTask task = MakeCreateFolderTask({}, {.name = mailbox, .mayExist = true});
    const Status created = TImapBanner::RunTask(service_, account, task, services_.mainQueue, owner);
    if (created) return task->created;
    // The caller's text already names the folder.
    const bool hasReply = created.error().kind == ErrorKind::Refused && !task->refusal.empty();
    return hasReply ? Error(ErrorKind::Refused, task->refusal) : created.error();
}

Result<std::string> ImapFeature::MakePath(TUser& account, const std::string& path, QWidget* owner) {
    const ImapService::MissingPath missing = service_.FindMissingPath(account, path);
    if (missing.levels.empty()) return missing.path;
    const TreeTask task = MakeCreateFolderBranchTask(missing.levels);
    const Status created = TImapBanner::RunTask(service_, *missing.account, task, services_.mainQueue, owner);
    return created ? Result<std::string>(service_.FindMadePath(missing, *task)) : created.error();
}

QWidget* ImapFeature::CreateJobPane(TMailConnectionCentreTask& job, QWidget* parent) {
    const auto session = std::dynamic_pointer_cast<ImapAccount::Session>(job.shared_from_this());
    const Ref<TUser> account = services_.store.Accounts().FindByNumber(job.Account());
    return session && account ? new TImapMonitorFrame(session, *account, services_.clock, parent) : nullptr;
}

}
