#include "backup/ui/BackupFeature.h"

#include <sys/stat.h>
#include <unistd.h>

#include <QDir>
#include <QFileInfo>
#include <condition_variable>

#include "backup/import/OldBases.h"
#include "backup/import/UnixMailbox.h"
#include "backup/ui/AutoBackup.h"
#include "backup/ui/AutoBackupDialogs.h"
#include "backup/ui/BackupCentre.h"
#include "backup/ui/MailboxImporter.h"
#include "backup/ui/TextNames.h"
#include "core/CountText.h"
#include "core/LocalTime.h"
#include "core/Log.h"
#include "core/platform/CallBorrowing.h"
#include "core/startup/StartOptions.h"
#include "msglist/selector/TextNames.h"
#include "organizer/ui/Scheduler.h"
#include "store/actions/MailActions.h"
#include "store/config/Settings.h"
#include "templates/AccountTemplate.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/ProgressForm.h"
#include "ui/shell/CommandLine.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/Selection.h"

namespace mailer::backup {
namespace {

namespace fs = std::filesystem;
using Mode = TBackupCentre::Mode;

constexpr std::string_view kRestoreSwitch = "/RKVK:";
constexpr int kDaysBeforeReminder = 7;

bool IsOnlyTheUsers(const fs::path& path) {
    struct stat status;
    return ::lstat(path.c_str(), &status) == 0 && status.st_uid == ::geteuid() && !S_ISLNK(status.st_mode) &&
           !(status.st_mode & S_IWOTH);
}

// Every user can write to the usual temporary folder, so a file there does not count.
fs::path FindInstallArchive(const fs::path& dataFolder) {
    for (const fs::path& folder : {dataFolder, fs::path(QDir::tempPath().toStdString())})
        if (IsOnlyTheUsers(folder) && IsOnlyTheUsers(folder / "install.kvk")) return folder / "install.kvk";
    return {};
}

// Returns what the user has to know about an unattended job.
Status StatusOf(const JobResult& result, TextId failed, TextId withErrors) {
    if (result.error && result.error->kind == ErrorKind::Cancelled) return {};
    if (result.error) return Error(result.error->kind, GetLng(failed) + "\n\n" + result.error->text);
    if (result.problems.empty()) return {};
    std::vector<std::string> lines{GetLng(withErrors)};
    lines.insert(lines.end(), result.problems.begin(),
                 result.problems.begin() + std::min<std::size_t>(result.problems.size(), 10));
    lines.insert(lines.end(), result.notes.begin(), result.notes.end());
    return Error(Join(lines, "\n\n"));
}

// A leading path macro such as "%WDIR%" is not a template's.
std::string ExpandFileName(const std::string& name, const templates::TemplateHelp& help,
                           std::stop_token stop) {
    const std::size_t end = name.find_first_of("\\/");
    const std::size_t start = end != name.npos && end > 1 && name[0] == '%' && name[end - 1] == '%' ? end : 0;
    if (name.find('%', start) == name.npos) return name;
    const std::string expanded =
        name.substr(0, start) + templates::TAccountTemplate(help, std::move(stop))
                                    .Process(name.substr(start), templates::SafePathElement);
    // Macros must not lead out of the folder.
    const auto countUps = [](const std::string& text) {
        const fs::path path = ReplaceAll(text, "\\", "/");
        return std::count(path.begin(), path.end(), "..");
    };
    return countUps(expanded) > countUps(name) ? name : expanded;
}

}

const Command<BackupFeature> BackupFeature::kCommands[] = {
    {"BackupCenter"_id, &BackupFeature::OpenCentre},
    {"MessageImport"_id, &BackupFeature::ImportFiles},
    {"MessageWizardImport"_id, &BackupFeature::OpenImporter, &BackupFeature::HasAccount},
};

BackupFeature::BackupFeature(Services& services)
    : services_(services), runner_(*this, services.window.Commands(), kCommands) {
    offers_.push_back(services.interfaces.Provide(*this));
    if (auto* preferences = services.interfaces.Find<Preferences>())
        offers_.push_back(preferences->AddSection(PreferencePage::System,
                                                  [&services] { return CreateAutoBackupSection(services); }));
    if (auto* scheduler = services.interfaces.Find<organizer::Scheduler>())
        scheduler->RegisterActionClass(
            [this] {
                return std::make_unique<TBackupAction>(
                    std::bind_front(&BackupFeature::RunAutomaticBackup, this));
            },
            [&services](organizer::TTimeAction& action, QWidget* owner) {
                return EditBackupOptions(services, action, owner);
            });
    stateWatcher_ = services.selection.stateChanged.Watch([this] { runner_.UpdateEnabled(); });
    runner_.UpdateEnabled();
    pathWatcher_ = services.store.WatchPaths([&services](std::string_view oldPath, std::string_view newPath) {
        if (Status followed = AutoBackupSettings::FollowPath(services, oldPath, newPath); !followed)
            TellUser(followed.error().text);
    });
    QObject::connect(&closingTimer_, &QTimer::timeout, [this] { CloseSessions(); });
}

BackupFeature::~BackupFeature() {
    delete query_;
    delete centre_;
    delete automatic_;
}

void BackupFeature::Begin() {
    SyncSession::RemoveLeftovers(services_.dataFolder);
    // The setting counts days since 30 December 1899.
    using namespace std::chrono;
    const auto today = std::int32_t(
        (sys_days(ToLocal(services_.clock.NowSeconds()).date) - sys_days(1899y / 12 / 30)).count());
    Settings& settings = services_.settings;
    const std::int32_t first = settings.Get<"FirstStartDate">();
    if (first == 0) return settings.Set<"FirstStartDate">(today);
    if (!settings.Get<"Confirm autobackup">() || today - first < kDaysBeforeReminder) return;
    if (const AutoBackupSettings present = AutoBackupSettings::Load(services_);
        present.enabled && present.hasEvent)
        return;
    // It is not modal, so that it cannot delay an unattended start.
    query_ = CreateAutoBackupQuery(services_, &services_.window.Widget());
    query_->setModal(false);
    query_->show();
}

bool BackupFeature::RunSwitch(std::string_view line) {
    if (!StartsWithNoCase(line, kRestoreSwitch)) return false;
    if (std::exchange(hasRestoredAtStart_, false)) return true;
    auto& commandLine = services_.interfaces.Get<CommandLine>();
    const Status restored = RestoreAfterQuestion(commandLine.ResolvePath(line.substr(kRestoreSwitch.size())));
    if (!restored) commandLine.Fail(restored.error());
    return true;
}

Status BackupFeature::RestoreAfterQuestion(const fs::path& file) {
    if (centre_ || automatic_) return Error(ErrorKind::Busy, GetLng(NamedText::RestoreBusy));
    QWidget* const owner = &services_.window.Widget();
    const auto archive = OpenArchive(file, owner);
    if (!archive) return archive.error().kind == ErrorKind::Cancelled ? Status() : archive.error();
    std::vector<std::string> replaced;
    const AccountMatcher matcher(*archive, true);
    for (const AccountMatcher::Account& each : matcher.Accounts())
        if (const Ref<TUser> account = matcher.Find(services_.store.Accounts(), each.name))
            replaced.push_back(DisplayNameOf(account->GetKey()));
    std::string question = FormatText(NamedText::RestoreQuestion, OnOneLine(file.string(), kMostPathBytes));
    if (!replaced.empty())
        question += "\n\n" + FormatText(NamedText::RestoreReplacesAccounts, Join(replaced, ", "));
    if (ShowConfirmation(owner, {.text = question,
                                 .buttons = Buttons::OkCancel,
                                 .icon = PromptIcon::Question,
                                 .preset = Answer::Cancel}) != Answer::Ok)
        return {};
    Status restored;
    RestoreAll({.archives = {*archive}}, [&](const JobResult& result) {
        restored = StatusOf(result, NamedText::RestoreFailed, NamedText::RestoreFinishedWithErrors);
        if (restored)
            for (const std::string& note : result.notes) TellUser(note);
    });
    return restored;
}

bool BackupFeature::PrepareExit(bool mayAsk) {
    for (const QPointer<TBackupCentre>& centre : {centre_, automatic_})
        if (mayAsk && centre && centre->IsRunning() && !centre->AskToCancel()) return false;
    return true;
}

void BackupFeature::StopThreads() {
    delete centre_;
    delete automatic_;
    imports_.Stop();
}

bool BackupFeature::HasAccount(NameId) const { return bool(services_.selection.Account()); }

bool BackupFeature::ConfirmArchiveFormat() {
    if (!services_.settings.Get<"BackupVersionWarning">()) return true;
    bool never = false;
    const Answer answer = ShowConfirmation(&services_.window.Widget(),
                                           {.text = GetLng(NamedText::BackupFormatWarning),
                                            .buttons = Buttons::OkCancel,
                                            .checkText = GetLng(NamedText::BackupNoMoreWarning)},
                                           &never);
    if (never) services_.settings.Set<"BackupVersionWarning">(false);
    return answer == Answer::Ok;
}

void BackupFeature::OpenCentre(TProperty& value) {
    const auto id = static_cast<NameId>(value.GetInt());
    const Mode mode = id == "BackupRestore"_id       ? Mode::Restore
                      : id == "BackupSynchronize"_id ? Mode::Sync
                                                     : Mode::Backup;
    TBackupCentre* const open = automatic_ && automatic_->IsRunning() ? automatic_ : centre_;
    if (!open && mode == Mode::Backup && !ConfirmArchiveFormat()) return;
    if (open) {
        open->raise();
        return open->activateWindow();
    }
    TBackupCentre centre(services_, mode, &services_.window.Widget());
    centre_ = &centre;
    centre.releaseSession = [this](SyncSession session) {
        closingSessions_.push_back(std::move(session));
        CloseSessions();
    };
    centre.exec();
}

void BackupFeature::CloseSessions() {
    closingSessions_.remove_if([](SyncSession& session) { return session.Close(); });
    closingSessions_.empty() ? closingTimer_.stop() : closingTimer_.start(1000);
}

bool BackupFeature::RestoreInteractively(QWidget* owner, const fs::path& archive) {
    for (;;) {
        TBackupCentre centre(services_, Mode::Restore, owner);
        centre_ = &centre;
        if (!centre.AddArchive(archive)) return false;
        const bool finished = centre.exec() == QDialog::Accepted;
        if (!services_.store.Accounts().All().empty()) return true;
        if (!finished) return false;
    }
}

void BackupFeature::RestoreAtFirstStart() {
    fs::path named;
    for (const std::string& line : services_.options.lines)
        if (named.empty() && StartsWithNoCase(line, kRestoreSwitch))
            named = line.substr(kRestoreSwitch.size());
    const fs::path file = named.empty() ? FindInstallArchive(services_.dataFolder) : named;
    hasRestoredAtStart_ = !named.empty();
    if (file.empty()) return;
    QWidget* const owner = &services_.window.Widget();
    const auto archive = OpenArchive(file, owner);
    if (!archive) return ShowError(owner, archive.error());

    // There is nothing here yet that somebody else's backup could harm.
    RestoreAll({.archives = {*archive}, .isOwn = true}, [&](const JobResult& result) {
        const Status restored =
            StatusOf(result, NamedText::RestoreFailed, NamedText::RestoreFinishedWithErrors);
        if (!restored) return TellUser(restored.error().text);
        for (const std::string& note : result.notes) TellUser(note);
        if (std::error_code ignored; named.empty() && !result.error) fs::remove(file, ignored);
    });
}

void BackupFeature::RestoreAll(RestoreRequest request, const std::function<void(const JobResult&)>& done) {
    TBackupCentre centre(services_, Mode::Restore, &services_.window.Widget());
    centre_ = &centre;
    request.accounts = ArchivedAccounts(request.archives);
    centre.Run(std::move(request), done);
    centre.exec();
}

Status BackupFeature::StartAutomaticBackup(const TDataContainer& options, std::function<void(Status)> done) {
    if (centre_ && centre_->IsRunning()) {
        centre_->jobEnded = [this, options, done] {
            if (const Status started = StartAutomaticBackup(options, done); !started) done(started);
        };
        return {};
    }
    const TextId failed = NamedText::AutoBackupFailed;
    auto request = MakeRequest(services_, options);
    if (!request) return StatusOf({.error = request.error()}, failed, {});
    // The user may be typing in another window.
    automatic_ = new TBackupCentre(services_, Mode::Backup, &services_.window.Widget());
    automatic_->setAttribute(Qt::WA_DeleteOnClose);
    automatic_->setAttribute(Qt::WA_ShowWithoutActivating);
    if (centre_) centre_->setEnabled(false);
    automatic_->Run(std::move(*request), [this, done, failed](const JobResult& result) {
        if (centre_) centre_->setEnabled(true);
        const Status status = StatusOf(result, failed, NamedText::BackupFinishedWithErrors);
        // The new archive is complete, so the action has not failed.
        if (status && result.keepsOther) TellUser(Join(result.notes, "\n\n"));
        done(status);
    });
    automatic_->show();
    return {};
}

Status BackupFeature::RunAutomaticBackup(const TDataContainer& stored, std::stop_token stop) {
    const std::shared_ptr<void> turn = automaticTurns_.Wait(stored, stop);
    if (!turn) return {};
    const auto help = services_.mainQueue.Call(
        [this] { return services_.interfaces.Find<templates::TemplateHelp>(); }, stop);
    TDataContainer options;
    options.AssignProperties(stored);
    if (help && *help)
        options.Set(ActionProperty::File, ExpandFileName(options.Get(ActionProperty::File), **help, stop));

    struct Outcome {
        std::mutex mutex; // guards status
        std::condition_variable_any arrived;
        std::optional<Status> status;
    };
    const auto outcome = std::make_shared<Outcome>();
    const auto start = [&] {
        return StartAutomaticBackup(options, [outcome](Status status) {
            const std::lock_guard lock(outcome->mutex);
            outcome->status = std::move(status);
            outcome->arrived.notify_all();
        });
    };
    const auto started = CallBorrowing(services_.mainQueue, start, stop);
    if (!started || !*started) return started.value_or(Status());
    std::unique_lock lock(outcome->mutex);
    outcome->arrived.wait(lock, stop, [&] { return outcome->status.has_value(); });
    return outcome->status.value_or(Status());
}

void BackupFeature::OpenImporter(TProperty&) {
    if (const Ref<TUser> account = services_.selection.Account())
        ExecuteMailboxImporter(services_, account, &services_.window.Widget());
}

// Single message files are imported by the folder pane.
void BackupFeature::ImportFiles(TProperty& value) {
    const struct Kind {
        NameId id;
        TextId filter;
        Status (*read)(const fs::path&, ImportSink&);
    } kinds[] = {
        {"ImportUNIX"_id,
         {},
         [](const fs::path& file, ImportSink& sink) { return ImportUnixMailbox(file, false, sink); }},
        {"ImportVelora"_id, NamedText::MessageBaseFilter, CopyMessageBase},
        {"ImportMSB"_id, NamedText::OldMessageBaseFilter, ImportOldMessageBase}};
    const Kind* kind = std::ranges::find(kinds, static_cast<NameId>(value.GetInt()), &Kind::id);
    const TMailFolder* folder = services_.selection.Folder();
    if (folder && folder->IsRoot()) folder = folder->Tree().Inbox();
    if (kind == std::end(kinds) || !folder) return;
    QWidget* const owner = &services_.window.Widget();
    if (folder->IsVirtual())
        return ShowMessage(owner, Lng(NamedText::VirtualFolderImportNotSupported), PromptIcon::Error);
    services_.selection.SelectFolder(folder);
    const Ref<FolderHandle> target = folder->Handle();

    TOpenDialog dialog;
    dialog.title = Lng(Text::ImportMessages);
    dialog.filter = Lng(kind->filter);
    dialog.filter += (dialog.filter.isEmpty() ? "" : "|") + Lng(Text::AllFiles);
    dialog.initialDir = QString::fromStdString(services_.settings.Get<"Last import path">());
    dialog.allowMultiSelect = true;
    if (!dialog.Execute(owner)) return;
    services_.settings.Set<"Last import path">(QFileInfo(dialog.fileName).path().toStdString());

    TProgressForm* form = CreateProgressForm(owner, dialog.title, Lng(Text::ImportingMessages), 0,
                                             TProgressForm::Cancel::Allowed);
    form->setWindowModality(Qt::WindowModal);
    form->ShowLater();
    std::stop_source cancel;
    QObject::connect(form, &TProgressForm::Cancelled, [cancel]() mutable { cancel.request_stop(); });
    imports_.Start("import", [this, target, cancel, read = kind->read, files = dialog.files,
                              updater = form->Updater(),
                              form = QPointer(form)](std::stop_token stop) mutable {
        const std::stop_callback link(stop, [&] { cancel.request_stop(); });
        ImportReport report;
        for (const QString& name : files) {
            const fs::path file = name.toStdString();
            ImportSink sink(services_.actions, target, file.filename().string(), report, cancel.get_token());
            sink.onProgress = [&](std::uint64_t position, std::uint64_t maximum) {
                updater->NotifyText(Progress::Text, file.filename().string() + "\n" +
                                                        FormatText(Text::MessageSConverted,
                                                                   FormatCount(report.stored.size())));
                updater->Notify(Progress::Maximum, std::int64_t(maximum));
                updater->Notify(Progress::Position, std::int64_t(position));
            };
            if (!sink.Run(std::bind_front(read, file))) break;
        }
        services_.mainQueue.Post([this, form, text = report.ToText(), isWhole = report.problems.empty()] {
            if (form) form->Finish();
            ShowMessage(&services_.window.Widget(), QString::fromStdString(text),
                        isWhole ? PromptIcon::Information : PromptIcon::Warning);
        });
    });
}

}
