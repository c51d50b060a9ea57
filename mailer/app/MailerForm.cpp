#include "app/MailerForm.h"

#include <QCloseEvent>
#include <QMenu>
#include <QScopedValueRollback>
#include <QScreen>
#include <QVBoxLayout>
#include <QWindow>

#include "app/AboutWindow.h"
#include "app/Application.h"
#include "app/MainStatusBar.h"
#include "app/MasterPasswordDialog.h"
#include "app/MasterTokenSetup.h"
#include "app/PaneLayout.h"
#include "app/TextNames.h"
#include "app/desktop/TokenWatch.h"
#include "app/desktop/TrayFeature.h"
#include "core/LocalTime.h"
#include "core/Product.h"
#include "msglist/FolderFeature.h"
#include "net/jobs/Resting.h"
#include "store/sounds/Sounds.h"
#include "ui/base/EmptyPane.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/base/Themes.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/shell/Selection.h"

namespace mailer {
namespace {

constexpr QSize kSmallest(200, 150);
constexpr int kWideScreen = 1024; // has space for the folders beside list and message
constexpr int kWideWay = 2;
constexpr int kMargin = 20; // of a first window to the edges of the screen
constexpr QSize kLargestFirst(1480, 940);

// Qt closes a window without asking if it gets a second request during the first. Until the question appears,
// the user may click on the frame's button again.
class FurtherRequests final : public QObject {
public:
    explicit FurtherRequests(QWindow* window) {
        if (window) window->installEventFilter(this);
    }
    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() != QEvent::Close) return false;
        event->ignore();
        return true;
    }
};

// Returns a pane that holds the message list below a dock for toolbars.
QWidget* WithDockAbove(QWidget* list) {
    auto *pane = new QWidget, *dock = new QWidget;
    pane->setObjectName(QStringLiteral("pnMsg_List"));
    dock->setObjectName(QStringLiteral("MsgInDock"));
    auto* column = new QVBoxLayout(pane);
    column->setContentsMargins({});
    column->setSpacing(0);
    column->addWidget(dock);
    column->addWidget(list, 1);
    return pane;
}

}

TMailerForm::TMailerForm(Application& application)
    : application_(application),
      commands_(application.Definitions().CreateInstance("MailerForm"_id)),
      listCommands_(application.Definitions().CreateInstance("MsgCtl"_id)),
      viewerCommands_(application.Definitions().CreateInstance("ViewFrame"_id)),
      folders_(new EmptyPane("ffFolders", "view_list_tree", Lng(NamedText::EmptyFolders))),
      list_(new EmptyPane("LFrame", "mail_message", Lng(NamedText::EmptyList))),
      viewer_(new EmptyPane("VFrame", "mail_read", Lng(NamedText::EmptyViewer))),
      panes_(new PaneLayout(folders_, WithDockAbove(list_), viewer_)),
      statusBar_(new MainStatusBar) {
    setObjectName(QStringLiteral("MailerForm"));
    setWindowTitle(QString::fromUtf8(kProductName.data(), kProductName.size()));
    setMinimumSize(kSmallest);
    setCentralWidget(panes_);
    setStatusBar(statusBar_);

    const Settings& settings = application_.GetSettings();
    panes_->Arrange(settings.Get<"Split mode">());
    panes_->ShowViewer(settings.Get<"Show Autoview">());
    statusBar_->setVisible(settings.Get<"Show Log">());
    commands_->SetInt("WinSplitMode"_id, panes_->Arrangement());
    commands_->SetBool("ViewMsgAuto"_id, settings.Get<"Show Autoview">());
    commands_->SetBool("ViewStatusBar"_id, settings.Get<"Show Log">());
    commands_->AddDynamicProvider("QueryThemeList"_id, this);
    const auto& themes = ThemeNames();
    const auto theme = std::ranges::find(themes, application_.Definitions().User().theme);
    commands_->SetInt("ThemeSwitcher"_id, theme == themes.end() ? 0 : theme - themes.begin());
    runner_ = std::make_unique<CommandRunner<TMailerForm>>(*this, *commands_, kCommands);
    exitRunner_ = std::make_unique<CommandRunner<TMailerForm>>(*this, *commands_, kExitCommand);

    connect(statusBar_, &MainStatusBar::ProtectionClicked, this,
            [this] { commands_->FindProperty("ChangeMasterPassword"_id)->Fire(); });
    connect(statusBar_, &MainStatusBar::AccountClicked, this, [this] { ShowAccountMenu(QCursor::pos()); });
    connect(statusBar_, &MainStatusBar::FilterClicked, this, [this] {
        if (QMenu* popup = application_.Controller().PopupMenu(this, "MailerForm_FilterPopup"_id))
            popup->popup(QCursor::pos());
    });
    connect(statusBar_, &MainStatusBar::LogClicked, this, [this] {
        if (statusBar_->Problem().isEmpty()) return ShowRecentLog();
        const QString text = statusBar_->Problem();
        problems_.clear();
        ShowProblems();
        ShowMessage(this, text, PromptIcon::Warning);
    });
    connect(statusBar_, &MainStatusBar::WholeLogWanted, this, [this] {
        TProperty* log = listCommands_->FindProperty("AccountViewLog"_id);
        if (log->IsEnabled()) log->Fire();
    });
    selectionWatcher_ = application_.GetSelection().stateChanged.Watch([this] { ShowSelection(); });
    ShowSelection();
    folderWatcher_ = application_.GetSelection().folderChanged.Watch([this] {
        const Ref<TUser> account = application_.GetSelection().Account();
        const std::uint32_t number = account ? account->Number() : 0;
        if (std::exchange(loggedAccount_, number) != number) statusBar_->OfferLog(!RecentLog().empty());
    });
    logWatcher_ = application_.Store().Changes().Watch([this](const FolderChange& change) {
        const TMailFolder* folder = application_.GetSelection().Folder();
        if (change.log && folder && folder->Tree().Root().Number() == change.folder) ShowLastLogLine();
    });
}

TMailerForm::~TMailerForm() = default;

void TMailerForm::Open(bool minimised) {
    application_.Controller().ApplyLayoutCollection(
        "MailerForm"_id, this, {commands_.get(), listCommands_.get(), viewerCommands_.get()});
    OrderControls();
    RestorePlace();
    isOpen_ = true;
    const auto* tray = application_.GetServices().interfaces.Find<TrayFeature>();
    const bool startsInTray = minimised && tray && tray->HidesWindow();
    if (minimised && !startsInTray) setWindowState(windowState() | Qt::WindowMinimized);
    if (!startsInTray) show();
    if (QWidget* tree = folders_->Content()) tree->setFocus();
}

// The features fill the panes in another order. What shows the text is created later, and so comes last.
void TMailerForm::OrderControls() {
    std::vector<QWidget*> controls;
    for (QWidget* each = nextInFocusChain(); each != this; each = each->nextInFocusChain())
        if (each->focusPolicy() != Qt::NoFocus) controls.push_back(each);
    std::ranges::stable_sort(controls, {}, [this](const QWidget* control) {
        return folders_->isAncestorOf(control)  ? 1
               : list_->isAncestorOf(control)   ? 2
               : viewer_->isAncestorOf(control) ? 3
                                                : 0;
    });
    for (std::size_t i = 1; i < controls.size(); ++i) setTabOrder(controls[i - 1], controls[i]);
}

void TMailerForm::SetPane(Pane pane, QWidget* content) {
    (pane == Pane::Folders ? folders_ : pane == Pane::List ? list_ : viewer_)->SetContent(content);
}

void TMailerForm::ShowStatus(const QString& text) { statusBar_->ShowResult(text); }

void TMailerForm::ShowListCounters(int selected, int total, int shown) {
    statusBar_->SetCounters(selected, total, shown);
}

void TMailerForm::ShowSelection() {
    const TMailFolder* folder = application_.GetSelection().Folder();
    const Ref<TUser> account = application_.GetSelection().Account();
    statusBar_->SetAccount(account ? QString::fromStdString(account->GetName()) : QString());
    QString title = QString::fromUtf8(kProductName.data(), kProductName.size());
    if (folder) {
        const QString name =
            QString::fromStdString(folder->IsRoot() ? folder->Account().GetName() : folder->GetDisplayName());
        title = name + QStringLiteral(" \u2013 ") + title;
    }
    setWindowTitle(title);
}

std::vector<LogLine> TMailerForm::RecentLog() const {
    const Ref<TUser> account = application_.GetSelection().Account();
    if (!account || !account->IsAccessible()) return {};
    std::vector<LogLine> lines = application_.Store().Log().RecentLines(account->Number());
    // Today's lines show the time alone, as the message lists do.
    const std::string today =
        FormatLocalTime(application_.GetServices().clock.NowSeconds(), DateStyle::Short, DateStyle::None) +
        ' ';
    for (LogLine& line : lines)
        if (line.text.starts_with(today)) line.text.erase(0, today.size());
    return lines;
}

void TMailerForm::ShowLastLogLine() {
    const std::vector<LogLine> lines = RecentLog();
    lines.empty() ? statusBar_->OfferLog(false) : statusBar_->ShowLogLine(lines.back());
}

void TMailerForm::ShowRecentLog() { statusBar_->PopUpLog(RecentLog()); }

void TMailerForm::ShowAccountMenu(QPoint place) {
    const Ref<TUser> account = application_.GetSelection().Account();
    QMenu* popup = account ? application_.Controller().PopupMenu(this, AccountMenuOf(*account)) : nullptr;
    if (popup) popup->popup(place);
}

void TMailerForm::Activate() {
    setWindowState(windowState() & ~Qt::WindowMinimized);
    show();
    raise();
    activateWindow();
}

void TMailerForm::RestorePlace() {
    const Settings& settings = application_.GetSettings();
    const int left = settings.Get<"Left">(), top = settings.Get<"Top">();
    const int width = settings.Get<"Width">(), height = settings.Get<"Height">();
    const bool isPlaced = left != setting_tables::kUnset && top != setting_tables::kUnset;
    if (isPlaced && width > 0 && height > 0 && width <= QWIDGETSIZE_MAX && height <= QWIDGETSIZE_MAX) {
        if (!PlaceFormOnScreen(*this, {left, top, width, height})) // its monitor is gone
            resize(size().boundedTo(screen()->availableGeometry().size()));
        panes_->FromRecord(settings.Get<"Panel layout">().bytes);
        if (settings.Get<"Zoomed">()) setWindowState(windowState() | Qt::WindowMaximized);
        return;
    }
    const QRect desk = screen()->availableGeometry();
    QRect first(QPoint(), (desk.size() - QSize(2 * kMargin, 2 * kMargin)).boundedTo(kLargestFirst));
    first.moveCenter(desk.center());
    setGeometry(first);
    if (desk.width() > kWideScreen) commands_->SetInt("WinSplitMode"_id, kWideWay);
}

void TMailerForm::ApplyPlace() {
    const Settings& settings = application_.GetSettings();
    if (const int arrangement = settings.Get<"Split mode">(); arrangement != panes_->Arrangement()) {
        panes_->Arrange(arrangement);
        commands_->SetInt("WinSplitMode"_id, panes_->Arrangement(), runner_.get());
    }
    // Placing a maximised window would show it at its normal size for a moment.
    if (isMaximized() && settings.Get<"Zoomed">())
        return panes_->FromRecord(settings.Get<"Panel layout">().bytes);
    if (isMaximized()) setWindowState(windowState() & ~Qt::WindowMaximized);
    RestorePlace();
}

void TMailerForm::StorePlace() const {
    if (!isOpen_) return;
    Settings& settings = application_.GetSettings();
    settings.Set<"Zoomed">(isMaximized());
    settings.Set<"Panel layout">(Binary{panes_->ToRecord()});
    const QRect place = PlaceOfForm(*this);
    settings.Set<"Left">(place.x());
    settings.Set<"Top">(place.y());
    settings.Set<"Width">(place.width());
    settings.Set<"Height">(place.height());
}

bool TMailerForm::Quit() {
    const QScopedValueRollback quitting(isQuitting_, true);
    // What close() returns says nothing if the window is already closing, but still asks the user.
    return application_.MayClose() && close();
}

void TMailerForm::closeEvent(QCloseEvent* event) {
    if (!isQuitting_ && !qApp->isSavingSession() && application_.GetSettings().Get<"MinimizeOnClose">()) {
        event->ignore();
        auto* tray = application_.GetServices().interfaces.Find<TrayFeature>();
        return tray ? tray->PutAway() : showMinimized();
    }
    const FurtherRequests ignored(windowHandle());
    if (!application_.MayClose()) return event->ignore();
    StorePlace();
    event->accept();
    emit Closed();
}

void TMailerForm::ShowConnections() {
    std::uint64_t done = 0, total = 0;
    std::string text;
    bool isBusy = false;
    std::set<std::uint32_t> ended;
    const AccountList& accounts = application_.GetServices().store.Accounts();
    for (const auto& job : application_.Connections().Jobs()) {
        const auto status = job->GetStatus();
        // The account may have been renamed while the job was running.
        const auto account = accounts.FindByNumber(job->Account());
        const std::string name = account ? account->GetName() : job->AccountName();
        if (job->IsLasting() && job->IsBusy() && !status.error.empty()) { // It is trying to reconnect.
            problems_[{job->Account(), job->Kind()}] = name + ": " + status.error;
        } else if (IsResting(*job)) {
            problems_.erase({job->Account(), job->Kind()});
        } else if (job->IsBusy()) {
            if (!isBusy) text = name + (status.text.empty() ? "" : ": " + status.text);
            isBusy = true;
            done += status.done;
            total += status.total;
            problems_.erase({job->Account(), job->Kind()}); // perhaps it goes better this time
        } else if (status.state == JobState::EndedEarly) {
            ended.insert(job->Number());
            if (!ended_.contains(job->Number()) && !status.error.empty())
                problems_[{job->Account(), job->Kind()}] = name + ": " + status.error;
        }
    }
    ended_ = std::move(ended);
    if (isBusy) {
        statusBar_->ShowProgress(done, total);
        shownActivity_ = QString::fromStdString(text);
        statusBar_->ShowActivity(Glyph("network_connect"), shownActivity_);
    } else {
        statusBar_->EndActivity(shownActivity_);
        statusBar_->EndProgress();
    }
    ShowProblems();
}

void TMailerForm::ForgetProblems(const TUser& account) {
    std::erase_if(problems_, [&](const auto& each) { return each.first.first == account.Number(); });
    ShowProblems();
}

void TMailerForm::ShowProblems() {
    std::string text;
    for (const auto& [job, problem] : problems_) text += (text.empty() ? "" : "\n\n") + problem;
    statusBar_->SetProblem(QString::fromStdString(text));
}

std::vector<DynamicItem> TMailerForm::Items(NameId query) {
    std::vector<DynamicItem> items;
    constexpr TextId kCaptions[] = {NamedText::ThemeDesktop, NamedText::ThemeLight, NamedText::ThemeDark};
    if (query == "QueryThemeList"_id)
        for (std::size_t i = 0; i < std::size(kCaptions); ++i)
            items.push_back({.value = static_cast<PropertyValue>(i), .caption = GetLng(kCaptions[i])});
    return items;
}

// --- Commands

void TMailerForm::ChangeMasterPassword(TProperty&) {
    MasterPasswordDialog dialog(application_.Token(), MasterPasswordDialog::Purpose::Change, this);
    if (dialog.exec() == QDialog::Accepted) ShowMessage(this, Lng(NamedText::MasterPasswordChanged));
}

void TMailerForm::ChooseMasterToken(TProperty&) {
    SetUpMasterToken(this, application_.DataFolder(), application_.GetWorkplace(),
                     [this] { return application_.StoreSettings(); });
    auto* watch = application_.GetServices().interfaces.Find<TokenWatch>();
    if (watch && application_.GetWorkplace().GetInitialToken().empty()) watch->Stop();
}

void TMailerForm::ChooseTheme(TProperty& theme) {
    const auto chosen = static_cast<std::size_t>(theme.GetInt());
    std::string& kept = application_.Definitions().User().theme;
    kept = chosen < ThemeNames().size() ? ThemeNames()[chosen] : ThemeNames().front();
    ApplyTheme(kept);
    application_.GetSettings().Set<"Theme">(kept);
    application_.Controller().ScheduleSave();
}

void TMailerForm::ShowAbout(TProperty&) {
    if (auto* sounds = application_.GetServices().interfaces.Find<EventSounds>()) sounds->Play("AboutBox");
    AboutWindow(this).exec();
}

void TMailerForm::ShowStatusBar(TProperty& shown) {
    application_.GetSettings().Set<"Show Log">(shown.GetBool());
    statusBar_->setVisible(shown.GetBool());
}

void TMailerForm::ShowViewer(TProperty& shown) {
    application_.GetSettings().Set<"Show Autoview">(shown.GetBool());
    // Otherwise Qt would pass the focus on to the folders.
    if (const QWidget* focus = focusWidget(); !shown.GetBool() && focus && viewer_->isAncestorOf(focus))
        list_->setFocus();
    panes_->ShowViewer(shown.GetBool());
}

void TMailerForm::SplitWindow(TProperty& mode) {
    panes_->Arrange(static_cast<int>(mode.GetInt()));
    application_.GetSettings().Set<"Split mode">(panes_->Arrangement());
}

}
