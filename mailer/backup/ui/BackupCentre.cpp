/*
 * Guides the user through a backup, a restore or a synchronization in one window whose pages
 * follow a state. OK and Cancel are dispatched by state and mode: the Leave methods check a page
 * and prepare the next one, and the Start methods build a request from the pages. Run wraps a
 * request into a job, and Start runs the job while a timer shows its progress. Its result reaches
 * Finish, which shows it, returns to the first page after an error, or reports to the caller of an
 * unattended run.
 */
#include "backup/ui/BackupCentre.h"

#include <QDialogButtonBox>
#include <QLabel>
#include <QPointer>
#include <QPushButton>
#include <QRadioButton>
#include <QStackedWidget>
#include <algorithm>

#include "addrbook/AddressBooks.h"
#include "addrbook/history/MailHistory.h"
#include "backup/ProgramData.h"
#include "backup/TextNames.h"
#include "backup/ui/AutoBackup.h"
#include "backup/ui/TextNames.h"
#include "core/DataFiles.h"
#include "core/Unicode.h"
#include "net/jobs/ConnectionCentre.h"
#include "net/ui/MailService.h"
#include "settings/preferences/PageSection.h"
#include "store/config/Settings.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/Confirm.h"
#include "ui/pages/TextNames.h"
#include "ui/shell/MainScreen.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/Selection.h"
#include "ui/shell/Services.h"
#include "ui/shell/UserRights.h"

namespace mailer::backup {
namespace {

namespace fs = std::filesystem;

// The kinds of jobs that store what they fetch in local folders. IMAP folders show what is on the server.
constexpr std::string_view kStoringJobs[] = {"pop3", "exchange"};

fs::path PathIn(const QLineEdit& field) { return field.text().trimmed().toStdString(); }

}

TBackupCentre::TBackupCentre(Services& services, Mode mode, QWidget* owner)
    : QDialog(owner), services_(services), mode_(mode) {
    setObjectName("BackupCentre");
    // Indexed by the mode, so the entries must keep the order of Mode. The same holds for the
    // texts in AskToCancel.
    const TextId captions[] = {Text::Backup, NamedText::RestoreCaption, NamedText::SyncHeading};
    setWindowTitle(Lng(captions[int(mode)]) + " - " + Lng(NamedText::CentreCaption));
    auto* layout = new QVBoxLayout(this);
    pages_ = Add<QStackedWidget>(layout, "Pages");
    if (mode == Mode::Restore) {
        firstPage_ = restorePage_ = new RestorePage(services);
        options_ = restorePage_->options;
    } else {
        firstPage_ = mode == Mode::Backup ? MakeBackupPage() : MakeSyncPage();
    }
    QVBoxLayout *foldersPage = NewPage("tsFolders"), *waitingPage = NewPage("tsWaiting");
    AddHeading(foldersPage, "lbFolders", Lng(NamedText::BackupFoldersPage));
    folders_ = Add<FolderChooser>(foldersPage, "gFolders", services, "cbIncludeSubFolders");
    AddHeading(waitingPage, "lbWaitingTitle", Lng(NamedText::SyncWaitingHeading));
    waiting_ = AddText(waitingPage, "lbWaiting");
    waitingPage->addStretch();
    // The members are assigned while the list is built, so selection_ and progress_ are valid from
    // here on. The stack becomes the parent of every page and deletes it.
    for (QWidget* page : std::initializer_list<QWidget*>{
             firstPage_, selection_ = new SelectionPage, foldersPage->parentWidget(),
                         progress_ = new ProgressPage, waitingPage->parentWidget()})
        pages_->addWidget(page);
    selection_->password->setVisible(mode == Mode::Backup);

    auto* buttons = Add<QDialogButtonBox>(layout, "Buttons", QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    (ok_ = buttons->button(QDialogButtonBox::Ok))->setObjectName("bOK");
    (cancel_ = buttons->button(QDialogButtonBox::Cancel))->setObjectName("bCancel");
    QPushButton* help = buttons->addButton(Lng(NamedText::PageHelp), QDialogButtonBox::HelpRole);
    help->setObjectName("bHelp");
    connect(help, &QPushButton::clicked, this, [this] { preferences::ShowHelp(services_); });
    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    // Uses job_ without a check. Start therefore runs this timer only after job_ is set and stops
    // it before job_ is released.
    connect(&updateTimer_, &QTimer::timeout, this, [this] { progress_->Show(job_->GetProgress()); });
    connect(&syncTimer_, &QTimer::timeout, this, [this] { WatchPartner(); });
    resize(620, 480);
    Show(State::First);
}

// The job goes first, while the other members still exist: the functions that MakeContext gives it
// refer to this window.
TBackupCentre::~TBackupCentre() {
    job_.reset();
    EndSync();
}

QWidget* TBackupCentre::MakeBackupPage() {
    QVBoxLayout* page = NewPage("tsBackup");
    AddHeading(page, "lbArchive", Lng(Text::Backup));
    method_ = Add<MethodBox>(page, "gMethod", services_.settings, Lng(NamedText::BackupStandard));
    comment_ = AddField(AddRow(page), "eBackComment", Lng(NamedText::BackupComment));
    AddHeading(page, "lbWhat", Lng(NamedText::BackupWhatHeading));
    options_ = Add<OptionBoxes>(page, "gBackup", services_, OptionBoxes::Use::Backup);
    page->addStretch();
    return page->parentWidget();
}

// The single place that sets the state, the visible page and the buttons. It also enables Cancel
// again after AskToCancel has disabled it, except on the final page, where only OK is left.
void TBackupCentre::Show(State state) {
    state_ = state;
    pages_->setCurrentWidget(state == State::First       ? firstPage_
                             : state == State::Selection ? selection_
                             : state == State::Folders   ? folders_->parentWidget()
                             : state == State::Running || state == State::Finished
                                 ? progress_
                                 : waiting_->parentWidget());
    // Restoring may start on its first page, if the archives contain no accounts.
    const bool isFollowed = state == State::First ? mode_ != Mode::Restore
                                                  : state == State::Selection && options_->ChoosesFolders();
    ok_->setText(Lng(isFollowed ? Text::Next : Text::OK));
    // Relies on the order of State: the pages that ask the user for something must come before the
    // running state.
    ok_->setEnabled(state <= State::Folders || state == State::Finished);
    cancel_->setEnabled(state != State::Finished);
    if (state == State::Finished) ok_->setFocus();
}

// The root user comes first and hidden accounts are left out. LeaveBackupPage compares this list
// with the one on show, so its order must stay the same from call to call.
std::vector<std::string> TBackupCentre::OfferedAccounts() const {
    std::vector<std::string> keys{services_.store.Root().GetKey()};
    for (const Ref<TUser>& account : services_.store.Accounts().All())
        if (account->GetAvailability() != TUser::Availability::Hidden) keys.push_back(account->GetKey());
    return keys;
}

// Keys for which no account is found are skipped, so the result may be shorter than the checked
// list.
std::vector<Ref<TUser>> TBackupCentre::CheckedAccounts() const {
    std::vector<Ref<TUser>> accounts;
    for (const std::string& key : selection_->Checked())
        if (Ref<TUser> account = services_.store.Accounts().FindUser(key))
            accounts.push_back(std::move(account));
    return accounts;
}

// Gathers what a job needs from the program. The sources of other features come first, then the
// standard ones, some of them wrapped to keep the window and the automatic backup in step. Many of
// the functions refer to this window, so a job must not outlive it.
JobContext TBackupCentre::MakeContext() {
    const Interfaces& interfaces = services_.interfaces;
    std::vector<BackupSource> sources = interfaces.Get<BackupSources>().All();
    for (BackupSource& source :
         StandardSources(services_.store, services_.workplace, services_.config, services_.tags,
                         interfaces.Get<addrbook::TMailHistory>(), MainScreen())) {
        if (source.accepts(kAllSettings)) {
            // The earlier function is copied into the new one before it is replaced. Calling
            // source.save from inside would call the wrapper itself, and a reference to source
            // would not outlast the loop.
            source.save = [this, save = source.save] {
                services_.window.StorePlace();
                return save();
            };
            // The places in the archive may not fit the screen. The window then stays as it is.
            source.restore = [this, restore = source.restore](const BackupEntry& entry) {
                services_.window.StorePlace();
                Status done = restore(entry);
                services_.window.ApplyPlace();
                return done;
            };
        }
        // A source that also met the condition above is wrapped a second time, around the first
        // wrapper. The renamed accounts are followed only after the configuration is back, since
        // the names to change are those in the restored settings. The first failure ends this and
        // is returned.
        if (source.accepts(DataFiles::Config.plain))
            source.restore = [this, restore = source.restore](const BackupEntry& entry) {
                Status done = restore(entry);
                for (const auto& [before, now] : entry.renamed)
                    if (done) done = AutoBackupSettings::FollowPath(services_, before, now);
                return done;
            };
        sources.push_back(std::move(source));
    }
    return {services_.store,
            interfaces.Get<addrbook::AddressBooks>(),
            services_.prompts,
            std::move(sources),
            [this](const std::string& text) { return AskMasterPassword(this, text); },
            std::bind_front(&TBackupCentre::AbortChecks, this),
            [this](TUser& account, const auto& done) {
                // done is called in either case. For an account without a checker there is nothing
                // to fetch, so it is called at once with an empty value.
                auto& checkers = services_.interfaces.Get<MailService>().Checkers();
                if (TProtocolHandler* const checker = checkers.GetMailChecker(account))
                    checker->UpdateFolders(done);
                else
                    done({});
            }};
}

// Asks the running mail checks to stop and returns true only if there were none. After false the
// caller has to ask again, as an aborted job may take a while to end. The accounts are noted for
// ResumeChecks; a set keeps an account from being checked twice, however often this is called.
bool TBackupCentre::AbortChecks() {
    bool areOver = true;
    // Loops over a copy, because disconnecting may change the list of jobs.
    for (const auto& job : std::vector(services_.connections.Jobs())) {
        if (job->HasEnded() || std::ranges::count(kStoringJobs, job->Kind()) == 0) continue;
        areOver = false;
        interrupted_.insert(job->Account());
        services_.connections.Disconnect(*job, DisconnectKind::Abort);
    }
    return areOver;
}

// The set is emptied before the first check starts, so nothing carries over to the next job.
// Accounts are looked up by number again, and one that has disappeared meanwhile is skipped.
void TBackupCentre::ResumeChecks() {
    for (const std::uint32_t number : std::exchange(interrupted_, {}))
        if (const Ref<TUser> account = services_.store.Accounts().FindByNumber(number))
            services_.interfaces.Get<MailService>().Checkers().CheckMail(*account, false);
}

// OK means "go on" until the job has finished; only then does it close the window. While a job
// runs or a partner is awaited, it does nothing.
void TBackupCentre::accept() {
    if (state_ == State::Finished) return QDialog::accept();
    if (state_ == State::Selection) return LeaveSelection();
    if (state_ == State::First)
        mode_ == Mode::Backup ? LeaveBackupPage() : mode_ == Mode::Restore ? LeaveRestorePage() : StartSync();
    else if (state_ == State::Folders)
        mode_ == Mode::Backup    ? StartBackup()
        : mode_ == Mode::Restore ? StartRestore()
                                 : ConfirmSyncFolders();
}

// Cancel and the Escape key go back rather than close, except on the first page. A finished job
// counts as accepted. During a synchronization, the folders page is left only if the partner can
// be told. From the remaining pages, the session ends and the first page returns.
void TBackupCentre::reject() {
    if (state_ == State::First) return QDialog::reject();
    if (state_ == State::Finished) return QDialog::accept();
    if (state_ == State::Running) return void(AskToCancel());
    if (state_ == State::Folders) {
        if (!session_ || Publish(SyncStep::None)) Show(State::Selection);
        return;
    }
    EndSync();
    Show(State::First);
}

// Returns false only if the user wants to go on. True means that the job is being cancelled or is
// already over. The job is not destroyed here: it ends by itself and reports through the function
// given to Start.
bool TBackupCentre::AskToCancel() {
    const struct {
        TextId question, title;
    } texts[] = {{NamedText::AskCancelBackup, NamedText::CancellingBackup},
                 {NamedText::AskCancelRestore, NamedText::CancellingRestore},
                 {NamedText::AskCancelSync, NamedText::CancellingSync}};
    if (isCancelling_) return true;
    const QPointer<QObject> alive(this);
    if (!AskToConfirm(this, GetLng(texts[int(mode_)].question), Buttons::YesNo, Answer::No)) return false;
    // The question lets events run, so the job may have ended or the window may have been
    // destroyed in the meantime. No member may be touched before this check.
    if (!alive || !job_) return true;
    isCancelling_ = true;
    job_->Cancel();
    progress_->heading->setText(Lng(texts[int(mode_)].title));
    cancel_->setEnabled(false);
    return true;
}

void TBackupCentre::LeaveBackupPage() {
    const auto refuse = [this](QLineEdit* field, const QString& text) {
        ShowMessage(this, text, PromptIcon::Error);
        field->setFocus();
    };
    // Kept as typed, since the next lines complete the field. It serves to notice later that the
    // name has changed, and to put it back.
    const QString entered = method_->file->text().trimmed();
    for (QLineEdit* field : {method_->file, method_->base})
        field->setText(ArchivePathIn(*field, services_.settings));
    const bool isUpdate = method_->update->isChecked();
    const fs::path base = PathIn(*method_->base);
    // An empty base is allowed here, and StartBackup then makes a backup without one. A name that
    // leads nowhere is refused.
    if (std::error_code ignored; isUpdate && !base.empty() && !fs::exists(base, ignored))
        return refuse(method_->base, Lng(NamedText::BackupBaseMissing, base.string()));
    if (PathIn(*method_->file).empty() &&
        !BrowseForArchive(*method_->file, ArchiveUse::Write, services_.settings))
        return refuse(method_->file, Lng(NamedText::EnterBackupFileName));
    // The dialog that chooses an archive to restore lists only files with this extension.
    if (const fs::path file = PathIn(*method_->file); file.has_filename() && !file.has_extension())
        method_->file->setText(QString::fromStdString(file.string() + ".kvk"));
    // If the target does not suit the base, the field gets the next numbered name derived from the
    // base before the error is shown, so the user can simply press the button again.
    if (const Status checked = isUpdate ? CheckUpdateTarget(PathIn(*method_->file), base) : Status();
        !checked) {
        method_->file->setText(QString::fromStdString(NextNumberedFileName(base).string()));
        return refuse(method_->file, QString::fromStdString(checked.error().text));
    }
    // A short name may stand for an archive that the user does not think of. The file dialog asks by itself.
    const fs::path target = PathIn(*method_->file);
    // Asks only if something was typed and the name was completed, as when "Work" has turned into
    // an existing "Work.kvk". After "No", the typed text returns and the page stays.
    if (std::error_code ignored;
        !entered.isEmpty() && entered != method_->file->text() && fs::exists(target, ignored) &&
        !AskToConfirm(this, FormatText(Text::TheFileAlreadyExistsDo, target.string()), Buttons::YesNo,
                      Answer::No)) {
        method_->file->setText(entered);
        return method_->file->setFocus();
    }
    // The account selected in the main window is the only one checked at first. If none is
    // selected, all are checked.
    const Ref<TUser> current = services_.selection.Account();
    // After a failure such as a full disk, the accounts that the user has checked stay checked.
    if (std::vector<std::string> accounts = OfferedAccounts(); accounts != selection_->Offered())
        selection_->Fill(std::move(accounts),
                         [&](const std::string& key) { return !current || key == current->GetKey(); });
    Show(State::Selection);
}

// Opens the file dialog if no archive is chosen yet, and stays on the page if that yields none.
// Archives without accounts need no selection, so their restore starts at once.
void TBackupCentre::LeaveRestorePage() {
    if (restorePage_->Archives().empty()) restorePage_->ChooseArchives();
    if (restorePage_->Archives().empty()) return;
    std::vector<std::string> names = ArchivedAccounts(restorePage_->Archives());
    std::ranges::sort(names, {}, FoldCase);
    const AccountList& accounts = services_.store.Accounts();
    const std::vector<std::string> missing = MissingAccounts(restorePage_->Archives(), accounts);
    // The list is filled only if it differs from the one on show, which keeps the user's choice
    // when coming back. Accounts that exist here start out checked and missing ones do not, unless
    // the program has no accounts at all; then everything is checked.
    if (names != selection_->Offered())
        selection_->Fill(names, [&](const std::string& key) {
            return accounts.All().empty() || std::ranges::count(missing, FoldCase(key), FoldCase) == 0;
        });
    // Left over from an earlier attempt, these two would limit a restore that skips the selection
    // page.
    restoredAccounts_.clear();
    usesFolderPage_ = false;
    names.empty() ? StartRestore() : Show(State::Selection);
}

// Decides whether the folders page follows. A synchronization takes its own path. Otherwise the
// password and, for a restore, the missing accounts are settled first, and then the job starts or
// the folders are offered.
void TBackupCentre::LeaveSelection() {
    if (mode_ == Mode::Sync) return ConfirmSyncAccounts();
    if (!selection_->password->Check(Lng(NamedText::PasswordNotProperlyConfirmed))) return;
    std::vector<std::string> checked = selection_->Checked();
    if (mode_ == Mode::Restore) {
        // Before the folders are chosen, because only those of the restored accounts are offered.
        if (!ConfirmMissingAccounts(checked)) return;
        restoredAccounts_ = checked;
        // If the restore fails after it has created an account, the next attempt must not leave that out.
        selection_->Fill(selection_->Offered(), [&](const std::string& key) {
            return std::ranges::count(checked, FoldCase(key), FoldCase) != 0;
        });
    }
    // StartBackup and StartRestore pass on a choice of folders only if this is set. Without it, a
    // choice from an earlier round would still take effect. With no account checked there are no
    // folders to show, so the user is asked whether to go on.
    usesFolderPage_ = options_->ChoosesFolders() && !checked.empty();
    if (!usesFolderPage_) {
        if (options_->ChoosesFolders() &&
            !AskToConfirm(this, GetLng(NamedText::AskNoAccountSelected), Buttons::YesNo, Answer::No))
            return;
        return mode_ == Mode::Backup ? StartBackup() : StartRestore();
    }
    if (mode_ == Mode::Backup) {
        folders_->ShowAccounts(CheckedAccounts());
    } else {
        // Each entry pairs an account name with a folder path. Folders of unchecked accounts are
        // dropped, and names are compared without regard to case, as everywhere in a restore.
        auto paths = ArchivedFolders(restorePage_->Archives());
        std::erase_if(paths, [&](const auto& path) {
            return std::ranges::count(checked, FoldCase(path.first), FoldCase) == 0;
        });
        std::ranges::sort(paths, {}, [](const auto& path) { return FolderKey(path.first, path.second); });
        // Maps the name of an account in the archives to the key of the account it matches here.
        // If several archives contain the same name, the first match stays.
        std::map<std::string, std::string> present;
        for (const Archive& archive : restorePage_->Archives()) {
            const AccountMatcher matcher(archive, true);
            for (const AccountMatcher::Account& each : matcher.Accounts())
                if (const Ref<TUser> account = matcher.Find(services_.store.Accounts(), each.name))
                    present.emplace(each.name, account->GetKey());
        }
        folders_->ShowPaths(std::move(paths), std::move(present));
    }
    Show(State::Folders);
}

// Builds the request from the pages. Each refusal returns before Run, so the current page stays
// with all its input.
void TBackupCentre::StartBackup() {
    // A folder set may consist of folders of other accounts.
    if (usesFolderPage_ && !folders_->IsEmpty() && folders_->GetFolders().empty())
        return ShowMessage(this, Lng(NamedText::BackupNoFolders), PromptIcon::Error);
    BackupRequest request{.target = PathIn(*method_->file),
                          .options = options_->Options(),
                          .accounts = CheckedAccounts(),
                          .books = options_->Books(),
                          .password = selection_->password->Password(),
                          .comment = comment_->text().toStdString()};
    if (usesFolderPage_) request.folders = folders_->GetFolders();
    // Without a base the request is the same as for a standard backup. An archive that cannot be
    // opened stops the start here, before any job exists.
    if (method_->update->isChecked() && !PathIn(*method_->base).empty()) {
        const auto base = OpenArchive(PathIn(*method_->base), this);
        if (!base) return ShowError(this, base.error());
        request.base = *base;
    }
    Run(std::move(request));
}

// Asks for each account that the archives contain but the program lacks, and changes the list to
// match: "Yes" adds the name and "No" removes it. False means that the user has cancelled. The
// list may then be half changed, so the caller must not use it.
bool TBackupCentre::ConfirmMissingAccounts(std::vector<std::string>& accounts) {
    const AccountList& present = services_.store.Accounts();
    // Otherwise, nothing is restored that belongs to an account.
    const bool needsAccounts = options_->Options() & (Option::Accounts | Option::Folders);
    if (present.All().empty() || !needsAccounts) return true;
    // A user who may not manage accounts is not asked: the preset "No" applies to every missing
    // account and removes it. Otherwise, the check box in the question sets this, and the last
    // answer holds for all names that follow.
    bool appliesToAll = IsRestricted(services_.interfaces, Restriction::User);
    Answer answer = Answer::No;
    for (const std::string& name : MissingAccounts(restorePage_->Archives(), present)) {
        if (!appliesToAll)
            answer = ShowConfirmation(this,
                                      {.text = FormatText(NamedText::AskCreateAccount, OnOneLine(name)),
                                       .buttons = Buttons::YesNoCancel,
                                       .icon = PromptIcon::Question,
                                       .preset = Answer::Yes,
                                       .checkText = GetLng(NamedText::ApplyAnswerFurther)},
                                      &appliesToAll);
        if (answer == Answer::Cancel) return false;
        // The name is removed before it may be added, so an account that was already checked does
        // not appear twice.
        std::erase_if(accounts, [&](const auto& each) { return FoldCase(each) == FoldCase(name); });
        if (answer == Answer::Yes) accounts.push_back(name);
    }
    return true;
}

// An empty list of accounts comes from archives without accounts or from a selection with nothing
// checked. The folders are given as keys, since they may belong to accounts that do not exist yet.
void TBackupCentre::StartRestore() {
    RestoreRequest request{
        .archives = restorePage_->Archives(), .options = options_->Options(), .accounts = restoredAccounts_};
    if (usesFolderPage_) request.folders = folders_->GetKeys();
    Run(std::move(request));
}

void TBackupCentre::Run(BackupRequest request, Done done) {
    unattended_ = std::move(done);
    // Taken before the request is moved into the job, after which its target can no longer be
    // relied on.
    const fs::path directory = request.target.parent_path();
    Start(std::make_unique<TBackupThread>(MakeContext(), std::move(request)), NamedText::BackupInProgress,
          directory);
}

// The place shown for the progress is the data folder, because a restore writes there and not next
// to the archive.
void TBackupCentre::Run(RestoreRequest request, Done done) {
    unattended_ = std::move(done);
    Start(std::make_unique<TRestoreThread>(MakeContext(), std::move(request)), NamedText::RestoreInProgress,
          services_.dataFolder);
}

// Runs one job and shows its progress. If succeeded is given, it is called instead of Finish after
// a job without an error, so several jobs can follow each other. An error ends such a chain at
// once.
void TBackupCentre::Start(std::unique_ptr<TBckProcessThread> job, TextId title, const fs::path& target,
                          std::function<void()> succeeded) {
    job_ = std::move(job);
    isCancelling_ = false;
    progress_->Begin(Lng(title), target, services_.dataFolder);
    Show(State::Running);
    updateTimer_.start(100);
    job_->Start([this, succeeded](JobResult result) {
        // The timer stops before the job is released, because its handler uses job_. Mail checks
        // resume only after that. jobEnded is emptied before it is called, so it runs once and may
        // set a new one.
        updateTimer_.stop();
        job_.reset();
        ResumeChecks();
        if (const auto ended = std::exchange(jobEnded, {})) ended();
        // Problems of the jobs before this one come first, in the order in which they arose. The
        // store is cleared, and filled again only if another job follows, so the last result lists
        // them all once.
        result.problems.insert(result.problems.begin(), earlierProblems_.begin(), earlierProblems_.end());
        earlierProblems_.clear();
        if (result.error || !succeeded) return Finish(std::move(result));
        earlierProblems_ = std::move(result.problems);
        succeeded();
    });
}

// The common end of all jobs. The steps depend on each other: the settings are applied before they
// are read for the lost password, and the session must still exist when the partner is told.
void TBackupCentre::Finish(JobResult result) {
    // This makes every feature look at the restored settings.
    if (mode_ != Mode::Backup) services_.settings.Apply({});
    // The partner hears of the end only after success. If telling it fails, the result here stays
    // the same.
    if (session_ && !result.error) (void)session_->Publish(SyncStep::Step3Done);
    EndSync();
    if (mode_ == Mode::Restore && AutoBackupSettings::Load(services_).LacksPassword(services_.secrets))
        result.notes.push_back(GetLng(NamedText::RestoredWithoutBackupPassword));
    // In an unattended run nothing is shown: the caller gets the result, errors included, and the
    // window closes. The function is taken out of the member before the call, so it cannot be
    // called twice.
    if (unattended_) {
        std::exchange(unattended_, {})(result);
        return done(result.error ? Rejected : Accepted);
    }
    // Returning to the first page lets the user correct something and try again. What was entered
    // on the pages is still there.
    if (result.error) {
        Show(State::First);
        return ShowError(this, *result.error);
    }
    // The place of the archive heads the notes, ahead of those that the job has made.
    if (mode_ == Mode::Backup)
        result.notes.insert(result.notes.begin(),
                            FormatText(NamedText::BackupArchivePlace, PathIn(*method_->file).string()));
    const bool whole = result.problems.empty();
    progress_->ShowResult(
        Lng(mode_ == Mode::Backup ? whole ? NamedText::BackupFinished : NamedText::BackupFinishedWithErrors
            : whole               ? NamedText::RestoreFinished
                                  : NamedText::RestoreFinishedWithErrors),
        result);
    Show(State::Finished);
}

}
