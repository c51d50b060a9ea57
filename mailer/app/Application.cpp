#include "app/Application.h"
#include "app/IndexConversion.h"

#include <sys/resource.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>
#include <thread>

#include <QAccessible>
#include <QLabel>
#include <QLineEdit>
#include <QLocale>
#include <QMessageBox>
#include <QPointer>
#include <QPushButton>
#include <QScopedValueRollback>
#include <QSessionManager>

#include "app/DesktopEntry.h"
#include "app/Features.h"
#include "app/MailerForm.h"
#include "app/MainStatusBar.h"
#include "app/MasterPasswordDialog.h"
#include "app/SelfTests.h"
#include "app/TextNames.h"
#include "app/UnattendedPrompts.h"
#include "app/desktop/SplashWindow.h"
#include "app/desktop/TokenWatch.h"
#include "app/help/HelpFeature.h"
#include "app/help/Languages.h"
#include "app/startup/SessionBus.h"
#include "backup/WorkFolder.h"
#include "backup/ui/BackupFeature.h"
#include "core/Ascii.h"
#include "core/FileNames.h"
#include "core/LocalTime.h"
#include "core/Log.h"
#include "core/MissingDisks.h"
#include "core/OneLine.h"
#include "core/Product.h"
#include "core/platform/Memory.h"
#include "core/platform/Thread.h"
#include "core/platform/TimeLimit.h"
#include "crypto/Hash.h"
#include "crypto/KeyFile.h"
#include "crypto/KeyMemory.h"
#include "crypto/tokens/MasterToken.h"
#include "crypto/tokens/TextNames.h"
#include "crypto/tokens/ui/TextNames.h"
#include "crypto/tokens/ui/TokenQuestions.h"
#include "editctl/spelling/HunspellEngine.h"
#include "editctl/spelling/SpellCentre.h"
#include "filters/run/RuleRunner.h"
#include "imap/folders/ImapFolder.h"
#include "imap/folders/ImapService.h"
#include "message/charsets/CharsetNames.h"
#include "net/options/NetworkAccess.h"
#include "organizer/ui/Scheduler.h"
#include "resources/definitions/Definitions.h"
#include "settings/AccountWizard.h"
#include "settings/network/LoginFlow.h"
#include "store/accounts/AccountAccess.h"
#include "tools/VirtualFolder.h"
#include "ui/base/DateFields.h"
#include "ui/base/Desktop.h"
#include "ui/base/FocusReports.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/base/ProgramIcon.h"
#include "ui/base/TextMemo.h"
#include "ui/base/Themes.h"
#include "ui/controls/TypingGuard.h"
#include "ui/controls/WindowInput.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/SmallScreens.h"
#include "ui/dialogs/Unanswered.h"
#include "ui/shell/MainScreen.h"
#include "ui/shell/MessageWindows.h"
#include "ui/shell/RunInBackground.h"
#include "ui/widgets/FingerScrolling.h"

namespace mailer {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view kLogName = "ex_log.txt";
// Notices that came too late in a run to be shown. The next one shows them.
constexpr DataFile kLateNotices{"Notices.TXT", "Notices.ETX"};
// The desktop raises a window only for the holder of this token. A second instance passes it to the running
// one.
constexpr char kActivationToken[] = "XDG_ACTIVATION_TOKEN";
// Older launchers pass the same token under this name only.
constexpr char kStartupId[] = "DESKTOP_STARTUP_ID";
constexpr std::string_view kTokenLine = "/ACTIVATION_TOKEN:";
constexpr std::string_view kWorkingFolderLine = "/WORKING_FOLDER:";
constexpr char kDesktopName[] = "velora";
constexpr std::size_t kLongestPassword = 4096;
constexpr std::chrono::seconds kSaveDelay{1};
constexpr std::chrono::milliseconds kPreparingPause{50};
constexpr std::chrono::minutes kLongestUnanswered{10}; // during a start that exits by itself
const auto kProcessStart = std::chrono::steady_clock::now();

// The preset is American English.
void ChooseSpellingLanguage(Settings& settings) {
    if (settings.Get<"Editor/Languages">() != kSetting<"Editor/Languages">.defaultValue) return;
    const auto centre = editctl::SpellCentre();
    const std::string locale = QLocale::system().name().toStdString();
    for (const std::string& language : {locale, editctl::FindHunspellLanguage(locale)})
        if (centre && !centre->ParseLanguageList(language).empty())
            return settings.Set<"Editor/Languages">(language);
}

std::vector<std::string> ParametersOf(int argc, char** argv) {
    return {argv + std::min(argc, 1), argv + argc};
}

// Any item of a switch may be a password, and other users can list the parameters of a process.
void WipeSwitchItems(int argc, char** argv) {
    for (int i = 1; i < argc; ++i)
        if (char* items = std::strpbrk(argv[i], "=("); items && argv[i][0] != '-')
            std::memset(items + 1, 0, std::strlen(items + 1));
}

// A dump after a crash would put the master key and the mail that was open on the disk in the clear.
void ForbidCoreDumps() {
    rlimit size{};
    if (::getrlimit(RLIMIT_CORE, &size) != 0) return;
    size.rlim_cur = 0;
    ::setrlimit(RLIMIT_CORE, &size);
}

void KeepNotices(StoredFiles& files, const fs::path& dataFolder) {
    std::vector<std::string> notices = TakeNotices();
    if (notices.empty()) return;
    for (const std::string& notice : notices) TellUser(notice); // They also go to standard error.
    const fs::path file = dataFolder / kLateNotices.Name(files.Enciphered());
    // A start that runs a script repeats none.
    if (auto earlier = files.Read(file)) notices.insert(notices.begin(), std::move(*earlier));
    if (const Status kept = files.Replace(file, Join(notices, "\n\n"), platform::Previous::Drop); !kept)
        LogError("Notices", kept.error().text);
}

void RepeatNotices(StoredFiles& files, const fs::path& dataFolder) {
    const fs::path file = dataFolder / kLateNotices.Name(files.Enciphered());
    const auto text = files.Read(file);
    if (!text) return;
    TellUser(*text);
    std::error_code ignored;
    fs::remove(file, ignored);
}

fs::path WorkingFolder() {
    std::error_code ignored;
    return fs::current_path(ignored);
}

[[noreturn]] void LogAndAbort() {
    try {
        if (const auto current = std::current_exception()) std::rethrow_exception(current);
    } catch (const std::exception& exception) {
        LogError("Application", "Uncaught exception", &exception);
    } catch (...) {
        LogError("Application", "Uncaught exception of an unknown type");
    }
    std::abort();
}

// Returns the location for a named instance: "MAIL-work" beside "MAIL", "global-work.ini" beside
// "global.ini". The suffix cannot redirect the path elsewhere.
fs::path WithSuffix(const fs::path& place, const std::string& suffix) {
    if (suffix.empty()) return place;
    return place.parent_path() /
           CleanFileName(place.stem().string() + "-" + CleanFileName(suffix) + place.extension().string());
}

// Without a display Qt prints a long explanation and aborts. This prints one line instead.
std::unique_ptr<QApplication> MakeWindowSystem(int& argc, char** argv) {
    const auto before = qInstallMessageHandler([](QtMsgType type, const QMessageLogContext&, const QString&) {
        if (type != QtFatalMsg) return;
        std::fprintf(stderr, "%s\n", GetLng(NamedText::NoDisplay).c_str());
        std::_Exit(1);
    });
    auto made = std::make_unique<QApplication>(argc, argv);
    qInstallMessageHandler(before);
    return made;
}

// Writes into the error log why JPEG pictures could not be read. Only their decoder reports the details.
void ReportJpegErrors() {
    static QtMessageHandler next = nullptr;
    next = qInstallMessageHandler([](QtMsgType type, const QMessageLogContext& context, const QString& text) {
        if (context.category && context.category == std::string_view("qt.gui.imageio.jpeg"))
            LogError("JPEG", text.toStdString());
        else if (next)
            next(type, context, text);
    });
}

// Ends the process if stopping the threads takes too long, because a plug-in or a driver hangs in one of
// them. A process that never ends would keep the program from being started again. The folder with the opened
// attachments is removed, as at every other exit, because they are not enciphered.
platform::Thread LimitStopping(std::filesystem::path openedAttachments) {
    return {"exit limit", [openedAttachments = std::move(openedAttachments)](std::stop_token stopped) {
                constexpr std::chrono::seconds kLongest{20};
                if (!platform::PauseFor(kLongest, stopped)) return;
                LogError("Exit", "A thread did not stop");
                if (!openedAttachments.empty()) TemporaryCopies::RemoveFolder(openedAttachments);
                std::_Exit(1);
            }};
}

Result<std::string> ReadPassword(int descriptor) {
    std::string password;
    password.reserve(kLongestPassword); // Avoids reallocation, which would leave copies in memory.
    for (char c; password.size() < kLongestPassword;) {
        const ssize_t got = ::read(descriptor, &c, 1);
        if (got < 0 && errno == EINTR) continue;
        if (got < 0) return Error(GetLng(NamedText::PasswordNotRead));
        if (got == 0 || c == '\n') break;
        password += c;
    }
    ::close(descriptor);
    if (password.empty()) return Error(GetLng(NamedText::PasswordNotRead));
    return password;
}

// Returns whether the start gets or sends mail, and exits by itself after it without other work.
bool OnlyTransfersMail(const StartOptions& options) {
    std::vector<std::string> others{"/EXIT"};
    std::ranges::copy_if(options.lines, std::back_inserter(others), [](const std::string& line) {
        return !StartsWithNoCase(line, "/CHECK") && !StartsWithNoCase(line, "/SEND");
    });
    return options.exitWhenIdle && others.size() <= options.lines.size() && OnlyExits(others);
}

// The desktop's own file dialog runs a loop that QCoreApplication::exit does not leave.
void CloseNativeDialogs() {
    for (QWidget* window : QApplication::topLevelWidgets())
        if (auto* dialog = qobject_cast<QDialog*>(window);
            dialog && dialog->isVisible() && dialog->testAttribute(Qt::WA_DontShowOnScreen))
            dialog->reject();
}

}

Application::Application(int& argc, char** argv)
    : argc_(argc), argv_(argv), options_(ReadStartOptions(ParametersOf(argc, argv))) {
    WipeSwitchItems(argc, argv);
    ForbidCoreDumps();
    platform::LimitFreedMemory();
    crypto::UseLargePagesForKeys();
    AddSteps();
}

Application::~Application() { Stop(); }

int Application::Run() {
    std::set_terminate(LogAndAbort);
    if (EqualNoCase(options_.lines.front(), "/INSTALLDESKTOP")) {
        const Status installed = InstallDesktopEntry();
        if (!installed) std::fprintf(stderr, "%s\n", installed.error().text.c_str());
        return installed ? 0 : 1;
    }
    std::this_thread::sleep_for(options_.delay);
    if (!options_.hashList.empty()) {
        for (const std::string& mask : WriteHashList(options_.hashList))
            std::fprintf(stderr, "%s: no such file\n", mask.c_str());
        return 0;
    }
    if (const Status started = Start(); !started)
        return started.error().kind == ErrorKind::Cancelled ? endCode_.value_or(0) : Fail(started.error());
    if (!options_.noLogo && !options_.minimised && !options_.removeAllPlugins) {
        const auto isBehind = [](const std::string& line) {
            return StartsWithNoCase(line, "/DONTSTAYONTOPLOGO");
        };
        (new TfrmSplash3(window_.get(), dataFolder_, std::ranges::none_of(options_.lines, isBehind)))->show();
    }
    MainQueue().Post([this] { Begin(); });
    // Showing the splash window runs events, and a signal that ends the program may be one of them.
    // QApplication::exit() has no effect before exec().
    const int code = endCode_ ? *endCode_ : QApplication::exec();
    Stop();
    // Report anything that could not be saved during shutdown.
    const auto notices = TakeNotices();
    for (const std::string& notice : notices) std::fprintf(stderr, "%s\n", notice.c_str());
    return notices.empty() ? code : 1;
}

Status Application::Start() { return steps_.Start(); }
void Application::Stop() { steps_.Stop(); }

void Application::Begin() {
    auto& backups = services_->interfaces.Get<backup::BackupFeature>();
    if (store_->Accounts().All().empty()) backups.RestoreAtFirstStart();
    // A script may create the first account, or exit, so the wizard must not wait for an answer.
    const bool isScript =
        options_.exitWhenIdle || std::ranges::any_of(options_.lines, [](const std::string& line) {
            return StartsWithNoCase(line, "/ADD") || StartsWithNoCase(line, "/BATCH");
        });
    bool isFirstStart = store_->Accounts().All().empty() && !isScript;
    const auto restore = [&](QWidget* owner, const fs::path& archive) {
        isFirstStart = !backups.RestoreInteractively(owner, archive);
        return !isFirstStart;
    };
    if (isFirstStart && !ExecuteAccountWizard(*store_, window_.get(),
                                              {.firstStart = true,
                                               .restore = restore,
                                               .editor = services_->interfaces.Find<AccountEditor>(),
                                               .settings = &services_->settings,
                                               .network = services_->interfaces.Find<NetworkAccess>()}))
        return End(); // The program is useless without an account.
    if (!options_.exitWhenIdle) {
        RepeatNotices(*files_, dataFolder_);
        for (const Ref<TUser>& account : store_->Accounts().All())
            if (account->GetAvailability() == TUser::Availability::FolderMissing)
                TellUser(CheckAccess(*account).error().text);
        OfferIndexConversion(*services_);
    }
    features_.Begin();
    if (isFirstStart) {
        ChooseSpellingLanguage(services_->settings);
        if (const Ref<TUser> account = store_->Accounts().Default())
            CreateWelcomeMessage(*services_, *account);
        window_->Commands().FindProperty("AccountFetchAll"_id)->Fire();
    }
    StartSelfTests();
    CompactOutboxes(*services_); // Reopened editors have found their stored versions by now.
    commandLine_->Start({.runSwitch = [this](std::string_view line) { RunSwitch(line); },
                         .takeFiles =
                             [this](const std::vector<fs::path>& files) {
                                 MainQueue().Post([this, files] {
                                     if (auto* editors = services_->interfaces.Find<MessageEditors>())
                                         editors->Compose({.files = files, .isForProgram = true});
                                 });
                             },
                         .failed = [this](const Error& error) { ReportSwitchFailure(error); },
                         .emptied =
                             [this] {
                                 exit_->CheckIdle();
                                 MainQueue().Post([this] { ShowNotices(); });
                             }});
}

void Application::StartSelfTests() {
    RunInBackground(*executor_, window_.get(), RunSelfTests, [this](const Result<std::string_view>& failed) {
        if (failed ? failed->empty() : failed.error().kind == ErrorKind::Cancelled) return;
        const std::string_view what = failed ? *failed : failed.error().text;
        LogError("SelfTest", what);
        End(Fail(Error(FormatText(NamedText::SelfTestFailed, what))));
    });
}

void Application::RunSwitch(std::string_view line) {
    using When = ExitControl::When;
    const auto is = [&](std::string_view name) { return StartsWithNoCase(line, name); };
    const bool isOwn = commandLine_->IsFromThisStart();
    const auto exitWhen = [&](When when) {
        startedToExit_ |= isOwn;
        exit_->ExitWhen(std::max(when, exit_->Pending()));
    };
    if (is("/TERMINATE")) {
        const int code = isOwn && !switchFailures_.empty() ? 1 : 0;
        endCode_ = code;
        exit_->Force();
        // This line counts as a task until it has returned.
        MainQueue().Post([this, code] {
            exit_->EndTasks();
            End(code);
        });
        return;
    }
    if (is("/BENCHMARK_STARTUP_TIME") && isOwn) {
        const auto taken = (std::chrono::steady_clock::now() - kProcessStart) / std::chrono::milliseconds(1);
        return ShowMessage(window_.get(), QString::number(taken), PromptIcon::Information);
    }
    if (is("/EXIT")) return exitWhen(When::Idle);
    if (is("/SMARTEXIT")) return exitWhen(When::IdleWithoutNewMail);
    // A check that a timer hands over must not close the program that the user is working with.
    if (isOwn && !isWantedByUser_ && (is("/CHECKALL") || is("/SENDALL"))) exitWhen(When::IdleWithoutNewMail);
    if (!features_.RunSwitch(line) && (!isOwn || is("/ACTIVATE"))) window_->Activate();
}

void Application::ReportSwitchFailure(const Error& error) {
    LogError("CmdLine", "A switch failed"); // The text may name accounts and folders.
    const std::string text = GetLng(NamedText::CommandLineFailed) + "\n\n" + error.text;
    if (!commandLine_->IsFromThisStart()) return TellUser(text);
    std::fprintf(stderr, "%s\n", error.text.c_str());
    switchFailures_.push_back(text);
}

bool Application::IsUnattended() const {
    return commandLine_->IsBusyWithThisStart() ||
           (startedToExit_ && exit_->Pending() != ExitControl::When::Never);
}

void Application::CloseWhenIdle() {
    window_->ShowConnections(); // A job may have failed since the last update.
    const std::string problem = window_->StatusBar().Problem().toStdString();
    if (!window_->Quit() || !startedToExit_) return;
    if (!problem.empty()) std::fprintf(stderr, "%s\n", problem.c_str()); // The window is not being watched.
    QCoreApplication::exit(problem.empty() && switchFailures_.empty() ? 0 : 1);
}

// The process may be killed after this request, so everything is stored. The logout may also be cancelled.
void Application::WatchSession() {
    QObject::connect(qApp, &QGuiApplication::commitDataRequest, window_.get(), [this](QSessionManager&) {
        exit_->SaveOpenWork();
        window_->StorePlace();
        store_->Save();
        if (const Status stored = StoreSettings(); !stored) TellUser(stored.error().text);
        MainQueue().Post([this] { ShowNotices(); }); // The logout may be cancelled.
    });
    QObject::connect(
        qApp, &QGuiApplication::saveStateRequest, window_.get(), [this](QSessionManager& session) {
            session.setRestartHint(GetSettings().Get<"Restore session">() ? QSessionManager::RestartIfRunning
                                                                          : QSessionManager::RestartNever);
        });
}

// Add a step after the steps it depends on. Threads are stopped by a step that comes after everything they
// use.
void Application::AddSteps() {
    const auto done = [](auto body) {
        return [body]() -> Status {
            body();
            return {};
        };
    };
    steps_.Add({"Data folder", [this] { return FindDataFolder(); }, {}});
    steps_.Add({"Single instance", [this] { return AcquireInstanceLock(); }, [this] { instance_.reset(); }});
    steps_.Add({"Log", done([this] { SetLogFile(dataFolder_ / kLogName); }), {}});
    steps_.Add({"Tokens", done([this] { tokens::WatchDrivers(dataFolder_); }), tokens::StopWatchingDrivers});
    steps_.Add({"Password", done([this] { BeginOpeningKey(); }), [this] { openedKey_ = {}; }});
    steps_.Add({"Display", [this] { return OpenDisplay(); },
                [this] {
                    instance_->Close(); // Stop accepting command lines from other instances.
                    endSignals_.reset();
                    SetNoticeWakeUp({});
                    SetAnswerLimit({});
                    commandLine_.reset();
                    prompts_.reset();
                    mainThread_.reset();
                }});
    steps_.Add({"Other computer", [this] { return AskAboutOtherComputer(); }, {}});
    steps_.Add({"Prepared parts", {}, [this] {
                    definitions_.reset();
                    preparedParts_ = 0;
                }});
    steps_.Add({"Master key", [this] { return Unlock(); },
                [this] {
                    if (!startedToExit_) KeepNotices(*files_, dataFolder_);
                    secrets_.reset();
                    files_.reset();
                    ForgetDirectory(dataFolder_);
                }});
    steps_.Add({"Interrupted restore", done([this] { backup::FinishInterruptedWork(dataFolder_); }), {}});
    steps_.Add({"Settings", [this] { return LoadSettings(); },
                [this] {
                    GetSettings().SetChangeCallback({});
                    saveTimer_.reset();
                    if (const Status stored = StoreSettings(); !stored) TellUser(stored.error().text);
                    CloseFormSizes();
                }});
    steps_.Add({"Configuration", [this] { return LoadConfiguration(); },
                [this] {
                    if (const Status stored = tags_->Store(); !stored) TellUser(stored.error().text);
                    tags_.reset();
                    config_.reset();
                }});
    steps_.Add({"Accounts and folders", [this] { return LoadMail(); },
                [this] {
                    store_->Close();
                    store_.reset();
                }});
    steps_.Add({"Opened attachments", done([this] {
                    // This also removes files left by a crashed run.
                    auto made = TemporaryCopies::Make();
                    if (made)
                        copies_ = std::move(*made);
                    else
                        LogError("Start", made.error().text);
                }),
                [this] { copies_.reset(); }});
    steps_.Add({"Jobs", done([this] { BeginJobs(); }), [this] { EndJobs(); }});
    steps_.Add({"Menus", [this] { return LoadDefinitions(); },
                [this] {
                    controller_.reset(); // writes the last changes
                    userDefinitions_.reset();
                }});
    steps_.Add({"Main window", done([this] { CreateWindow(); }), [this] {
                    exit_.reset();
                    features_.Clear();
                    services_.reset();
                    window_.reset();
                    selection_.reset();
                }});
    steps_.Add({"Threads", {}, [this] { StopThreads(); }});
    steps_.Add({"Log on", [this] { return ExecuteLogin(*services_); }, {}});
    steps_.Add({"Features",
                done([this] {
                    StartFeatures(*services_);
                    actions_->SettleInterruptedMoves();
                }),
                {}});
    steps_.Add({"Show window", done([this] { ShowWindow(); }), {}});
    // During shutdown a new instance waits for this one to exit and then takes over.
    steps_.Add({"Running", {}, [this] { instance_->Close(); }});
}

Status Application::FindDataFolder() {
    if (options_.traceStart) EnableStartupTrace();
    workplace_.emplace(plainFiles_, WithSuffix(DefaultGlobalIni(), options_.instanceSuffix),
                       WithSuffix(DefaultDataFolder(), options_.instanceSuffix));
    if (const Status loaded = workplace_->LoadStartup(); !loaded) return loaded;
    dataFolder_ = workplace_->GetDataFolder();
    const int stored = GetSettings().Get<"Language">();
    const int language = options_.language.value_or(
        stored >= 0 ? stored : LanguageNumber(QLocale::system().name().toStdString()));
    if (const Status switched = SwitchLanguage(language, dataFolder_);
        !switched && !switched.error().text.empty())
        TellUser(switched.error().text);
    return workplace_->PrepareDataFolder();
}

Status Application::AcquireInstanceLock() {
    instance_ = std::make_unique<SingleInstance>(dataFolder_);
    std::vector<std::string> lines = options_.lines;
    lines.push_back(std::string(kWorkingFolderLine) + WorkingFolder().string());
    for (const char* name : {kActivationToken, kStartupId}) {
        const char* token = std::getenv(name);
        if (!token || !*token) continue;
        lines.push_back(std::string(kTokenLine) + token);
        break;
    }
    const auto entered = instance_->Enter(lines);
    if (!entered) return entered.error();
    if (*entered == SingleInstance::Outcome::Failed) {
        std::fprintf(stderr, "%s\n",
                     FormatText(NamedText::StartNotCarriedOut, SingleInstance::kLongestWait.count()).c_str());
        endCode_ = 1;
    }
    if (*entered != SingleInstance::Outcome::First) return Error(ErrorKind::Cancelled, "handed over");
    if (OnlyExits(options_.lines) && !options_.passwordDescriptor)
        return Error(ErrorKind::Cancelled, "nothing to end"); // without asking for the master password
    return {};
}

Status Application::OpenDisplay() {
    if (!qApp) {
        AvoidFrozenSessionBus();
        windows_ = MakeWindowSystem(argc_, argv_);
        if (options_.reportJpegErrors) ReportJpegErrors();
    }
    // On Wayland those of the GTK theme have no owner, and disappear behind the window that they block.
    const QByteArray desktop = qgetenv("XDG_CURRENT_DESKTOP").toUpper();
    QCoreApplication::setAttribute(Qt::AA_DontUseNativeDialogs,
                                   !WindowsMayChoosePlace() && !desktop.contains("KDE"));
    if (QApplication::desktopFileName() != QLatin1String(kDesktopName)) { // not a second run in one test
        QApplication::setDesktopFileName(QLatin1String(kDesktopName));
        QApplication::setApplicationName(QString::fromUtf8(kProductName.data(), kProductName.size()));
        FollowApplicationColors();
        QApplication::setWindowIcon(ProgramIcon());
        ReportFocusToScreenReaders();
        ScrollByFinger();
    }
    WatchTextFields();
    WatchDateFields();
    QApplication::setQuitOnLastWindowClosed(false); // The main window may be hidden in the tray.
    LoadUserSkin(dataFolder_);
    ApplyTheme(GetSettings().Get<"Theme">());
    mainThread_ = std::make_unique<MainThread>();
    WindowInput::Install();
    SmallScreens::Install();
    TypingGuard::Install();
    commandLine_ = std::make_unique<CommandLineQueue>(MainQueue());
    if (options_.lines != std::vector<std::string>{"/ACTIVATE"})
        commandLine_->Add(options_.lines, WorkingFolder(), CommandLineQueue::Origin::ThisStart);
    prompts_ = std::make_unique<UnattendedPrompts>(MainQueue(), [this](const std::string& text) {
        const bool isUnattended = IsUnattended();
        if (isUnattended) ReportSwitchFailure(Error(text));
        return isUnattended;
    });
    SetAnswerLimit([this]() -> std::optional<std::chrono::milliseconds> {
        return window_ && IsUnattended() ? std::optional(kLongestUnanswered) : std::nullopt;
    });
    SetNoticeWakeUp([this] { MainQueue().Post([this] { ShowNotices(); }); });
    // Listen before the password prompt, so that a second start raises the prompt.
    const Status listens =
        instance_->Listen([this](std::vector<std::string> lines, std::shared_ptr<Caller> caller) {
            MainQueue().Post(
                [this, lines = std::move(lines), caller = std::move(caller)] { TakeLines(lines, caller); });
        });
    if (!listens) LogError("SingleInstance", listens.error().text);
    return {};
}

Status Application::AskAboutOtherComputer() {
    const std::string computer = instance_->OtherComputer();
    if (computer.empty()) return {};
    const std::string question =
        FormatText(NamedText::OpenOnOtherComputer, dataFolder_.string(), OnOneLine(computer));
    if (options_.exitWhenIdle) return Error(ErrorKind::Busy, question); // Nobody may be at the screen.
    if (ShowConfirmation(nullptr, {.text = question,
                                   .buttons = Buttons::OkCancel,
                                   .icon = PromptIcon::Warning,
                                   .preset = Answer::Cancel}) != Answer::Ok)
        return Error(ErrorKind::Cancelled, "in use on another computer");
    instance_->TakeOver();
    return {};
}

void Application::WatchSignals() {
    crashReport_ = std::make_unique<CrashReport>(dataFolder_);
    endSignals_ = std::make_unique<EndSignals>([this] { End(); });
}

// Opening the display and deriving the key both take long, so they run at the same time.
void Application::BeginOpeningKey() {
    token_.emplace(dataFolder_);
    if (!options_.passwordDescriptor || !token_->Exists()) return;
    // OpenSSL reads the environment when it is first used. Opening the display changes the environment.
    (void)crypto::Hash(crypto::HashKind::Sha256, {});
    std::promise<void> passwordRead;
    passwordRead_ = passwordRead.get_future();
    openedKey_ = std::async(std::launch::async,
                            [this, passwordRead = std::move(passwordRead)]() mutable -> Result<Key> {
                                auto password = ReadPassword(*options_.passwordDescriptor);
                                passwordRead.set_value();
                                if (!password) return password.error();
                                auto key = token_->Open(*password);
                                Wipe(*password);
                                return key;
                            });
}

Result<Application::Key> Application::GetMasterKey() {
    if (openedKey_.valid()) {
        passwordRead_.wait(); // A signal still ends this wait.
        WatchSignals();
        while (PreparePart()) {
        }
        auto key = openedKey_.get();
        if (!key && key.error().kind == ErrorKind::WrongKey)
            return Error(ErrorKind::WrongKey, GetLng(NamedText::MasterPasswordWrong));
        return key;
    }
    if (options_.passwordDescriptor) {
        auto password = ReadPassword(*options_.passwordDescriptor); // A signal still ends this wait.
        WatchSignals();
        if (!password) return password.error();
        auto key = token_->Create(*password);
        Wipe(*password);
        return key;
    }
    WatchSignals();
    QTimer unanswered; // A start that exits by itself may have nobody at the screen.
    unanswered.callOnTimeout([this] {
        const auto* field = qobject_cast<const QLineEdit*>(QApplication::focusWidget());
        if (!isWantedByUser_ && !(field && !field->text().isEmpty())) End(1);
    });
    if (options_.exitWhenIdle) unanswered.start(kLongestUnanswered);
    const auto ended = [this] {
        return *endCode_ == 0 ? Error(ErrorKind::Cancelled, "ended by a signal")
                              : Error(ErrorKind::Refused, GetLng(NamedText::MasterPasswordNotEntered));
    };
    QTimer preparing; // while the user types
    preparing.callOnTimeout([&] {
        if (!PreparePart()) preparing.stop();
    });
    preparing.start(kPreparingPause);
    for (;;) {
        auto byToken = OpenWithToken();
        if (byToken) return byToken;
        if (endCode_) return ended();
        MasterPasswordDialog dialog(*token_);
        if (!byToken.error().text.empty()) dialog.Warn(QString::fromStdString(byToken.error().text));
        if (!workplace_->GetInitialToken().empty() && tokens::AreDriversLeftAlone()) dialog.OfferToken();
        if (!token_->Exists() && !GetSettings().Get<"Version">().empty())
            dialog.Warn(Lng(NamedText::MasterPasswordEmptyFolder, dataFolder_.string()));
        const int answer = dialog.exec();
        if (endCode_) return ended();
        if (answer == QDialog::Accepted) return dialog.Key();
        if (answer != MasterPasswordDialog::kUseToken)
            return Error(ErrorKind::Cancelled, "no master password");
        tokens::UseDriversAgain();
    }
}

Result<Application::Key> Application::OpenWithToken() {
    const std::string serial = workplace_->GetInitialToken();
    if (serial.empty()) return Error(ErrorKind::NotFound, {});
    if (tokens::AreDriversLeftAlone()) return Error(GetLng(NamedText::TokenLeftAlone));
    const std::string usePassword = GetLng(NamedText::MasterTokenUsePassword);
    const tokens::TokenQuestions questions(MainQueue(), [] { return std::optional<int>(); }, usePassword);
    const std::shared_ptr<QEventLoop> events(new QEventLoop, [](QEventLoop* loop) { loop->deleteLater(); });
    std::stop_source stop;
    std::packaged_task<Result<Key>()> task(
        [serial, master = tokens::MasterToken(dataFolder_), stopped = stop.get_token()] {
            tokens::TokenUse use(stopped);
            return master.Open(serial, use);
        });
    std::future<Result<Key>> opened = task.get_future();
    // A driver that hangs must not keep the user from entering the password, so nothing joins this thread.
    std::thread([events, task = std::move(task)]() mutable {
        task();
        QMetaObject::invokeMethod(events.get(), &QEventLoop::quit, Qt::QueuedConnection);
    }).detach();

    constexpr std::chrono::seconds kPatience{3}, kLongestStop{1};
    QMessageBox waiting(QMessageBox::Information, OwnerCaption(nullptr), Lng(NamedText::TokenWaiting));
    waiting.setObjectName("TokenWaiting");
    waiting.setWindowModality(Qt::ApplicationModal);
    waiting.addButton(QString::fromStdString(usePassword), QMessageBox::RejectRole)->setObjectName("b1");
    QObject::connect(&waiting, &QDialog::finished, events.get(), &QEventLoop::quit);
    QTimer silence;
    silence.callOnTimeout([&] {
        if (!QApplication::activeModalWidget()) waiting.show();
    });
    silence.start(kPatience);
    events->exec();
    stop.request_stop(); // The user or a signal may have ended the loop.
    if (opened.wait_for(kLongestStop) != std::future_status::ready) return Error(ErrorKind::Cancelled, {});
    Result<Key> key = opened.get();
    isOpenedByToken_ = bool(key);
    return key;
}

bool Application::PreparePart() {
    switch (preparedParts_++) {
        case 0:
            (void)QAccessible::isActive(); // connects to the session bus, which may have to start first
            return true;
        case 1:
            definitions_ = std::make_unique<TPropertyManager>();
            builtInDefinitions_ = LoadBuiltInDefinitions(*definitions_);
            return true;
        case 2:
            (void)QLabel(QStringLiteral("x")).sizeHint(); // loads the font and the style
            return true;
        case 3:
            (void)Glyph("mlvNormalEnvelope", GlyphTone::Accent).pixmap(16);
            return true;
        default:
            return false;
    }
}

Status Application::Unlock() {
    if (const Status checked = token_->CheckNotLost(); !checked) return checked;
    // The disk with the data folder may be missing. Making a key would start a new one in its mount point.
    if (!token_->Exists() && OnlyTransfersMail(options_))
        return Error(ErrorKind::NotFound, FormatText(NamedText::NoMailToTransfer, dataFolder_.string()));
    if (!token_->Exists() && options_.passwordDescriptor && !GetSettings().Get<"Version">().empty())
        return Error(ErrorKind::NotFound, FormatText(NamedText::EmptyFolderForScript, dataFolder_.string()));
    const auto key = GetMasterKey();
    if (!key) return key.error();
    files_ = std::make_unique<crypto::EncipheredFiles>(*key);
    secrets_ = std::make_unique<crypto::SecretBox>(**key);
    ExpectDirectoryOf(dataFolder_ / crypto::kMasterKeyFile);
    return {};
}

Status Application::LoadSettings() {
    if (const Status loaded = workplace_->Load(*files_, MainScreen()); !loaded) TellUser(loaded.error().text);
    SetUserCharsets(workplace_->LoadUserCharsets());
    const auto applyFormats = [this] {
        ChooseLegacyCharset(GetSettings().Get<"XLT/Legacy code page">(),
                            QLocale::system().name().toStdString());
        // All times follow the clock of the message lists.
        Use24Hours(GetSettings().Get<"DTTimeFormatKind">() == 0
                       ? GetSettings().Get<"DTForce24HourTime">()
                       : GetSettings().Get<"DTCustomTimeFormat">().find('H') != std::string::npos);
    };
    applyFormats();
    OpenFormSizes(*files_, dataFolder_);
    saveTimer_ = std::make_unique<QTimer>();
    saveTimer_->setSingleShot(true);
    QObject::connect(saveTimer_.get(), &QTimer::timeout, [this] {
        const Status stored = StoreSettings();
        if (!stored && !saveFailed_) TellUser(stored.error().text); // once, not after every change
        saveFailed_ = !stored;
    });
    GetSettings().SetChangeCallback([this, applyFormats] {
        MainQueue().Post([this, applyFormats] {
            applyFormats();
            ScheduleSave();
            if (controller_) controller_->SetMenuNavigatorOffered(GetSettings().Get<"Menu Navigator">());
            if (services_) services_->settingsChanged.Notify();
        });
    });
    return {};
}

void Application::ScheduleSave() {
    if (saveTimer_ && !saveTimer_->isActive()) saveTimer_->start(kSaveDelay);
}

Status Application::StoreSettings() { return workplace_->Store(*files_, MainScreen()); }

Status Application::LoadConfiguration() {
    config_ = std::make_unique<TConfigDB>(*files_, dataFolder_);
    if (const Status opened = config_->Open(); !opened) TellUser(opened.error().text);
    tags_ = std::make_unique<TTagManager>(*files_, dataFolder_);
    tags_->LoadLabels(*config_);
    return {};
}

Status Application::LoadMail() {
    store_ = std::make_unique<MailStore>(
        StoreContext{dataFolder_, *files_, *secrets_, platform::SystemClock(), MainQueue()});
    imap::InitImapMailFolders(store_->Creator());
    tools::RegisterVirtualFolderClasses(store_->Creator());
    const Status loaded = store_->Load();
    if (!loaded) store_.reset(); // before the files that it works with
    return loaded;
}

void Application::BeginJobs() {
    executor_ = std::make_unique<TaskExecutor>(MainQueue());
    connections_ = std::make_unique<ConnectionCentre>(MainQueue(), platform::SystemClock());
    connections_->SetLimit([this] {
        const Settings& settings = GetSettings();
        return settings.Get<"Limit tasks">()
                   ? static_cast<std::size_t>(std::max(0, settings.Get<"Max tasks">()))
                   : 0;
    });
    actions_ = std::make_unique<MailActions>(*store_, *tags_, *executor_);
    jobs_ = std::make_unique<FolderJobs>(*store_, *actions_);
    actions_->SetCopyToOutboxProhibited(GetSettings().Get<"CopyToOutboxProhibited">());
    jobs_->SetDuplicateRules(DuplicateRules::FromCommandLine(options_.lines));
    connectionsTimer_ = std::make_unique<QTimer>();
    connectionsTimer_->setSingleShot(true);
    QObject::connect(connectionsTimer_.get(), &QTimer::timeout, [this] {
        connections_->Update();
        UpdateConnections();
    });
    connections_->SetWatcher([this] { UpdateConnections(); });
}

void Application::StopThreads() {
    if (services_) {
        store_->Save();
        for (const Status& stored : {StoreSettings(), tags_->Store()})
            if (!stored) LogError("Exit", stored.error().text);
    }
    const platform::Thread limit = LimitStopping(copies_ ? copies_->Folder() : std::filesystem::path());
    // What fails from now on must not count as done.
    if (auto* rules = services_ ? services_->interfaces.Find<filters::RuleRunner>() : nullptr)
        rules->RequestStop();
    if (auto* imap = services_ ? services_->interfaces.Find<imap::ImapService>() : nullptr)
        imap->RequestStop();
    mainThread_->Close(); // Releases every thread that waits for the main thread.
    tokenWatch_.reset();
    connectionsTimer_.reset();
    connections_->SetWatcher({});
    connections_->DisconnectAll(DisconnectKind::Abort); // Releases every thread that waits for a server.
    commandLine_->StopThreads();
    features_.StopThreads();
    connections_->Shutdown();
    executor_->Shutdown();
    const auto* scheduler = services_ ? services_->interfaces.Find<organizer::Scheduler>() : nullptr;
    if (scheduler && scheduler->HasRunningActions()) ExitWithoutFreeing();
}

// A blocked thread still uses the program's objects, so they are saved but not destroyed.
void Application::ExitWithoutFreeing() {
    LogError("Exit", "A scheduled action did not stop");
    store_->Save();
    for (const Status& stored : {StoreSettings(), tags_->Store(), userDefinitions_->Store()})
        if (!stored) LogError("Exit", stored.error().text);
    CloseFormSizes();
    copies_.reset();
    std::_Exit(1);
}

void Application::EndJobs() {
    StopThreads(); // Needed when the start failed before the window existed.
    jobs_.reset();
    actions_.reset();
    connections_.reset();
    executor_.reset();
}

void Application::UpdateConnections() {
    if (window_) window_->ShowConnections();
    if (services_) services_->connectionsChanged.Notify();
    if (const auto next = connections_->NextUpdate()) {
        const auto wait =
            std::chrono::ceil<std::chrono::milliseconds>(*next - platform::SystemClock().Steady());
        connectionsTimer_->start(std::max(wait, std::chrono::milliseconds(0)));
    }
    if (exit_) exit_->CheckIdle();
}

Status Application::LoadDefinitions() {
    while (PreparePart()) {
    }
    if (!builtInDefinitions_) return builtInDefinitions_;
    userDefinitions_ = std::make_unique<UserDefinitionsFile>(*definitions_, *files_, dataFolder_);
    if (const Status loaded = userDefinitions_->Load(); !loaded) TellUser(loaded.error().text);
    controller_ = std::make_unique<TGUIController>(*definitions_, [this] {
        const Status stored = userDefinitions_->Store();
        if (!stored) TellUser(stored.error().text);
        return bool(stored);
    });
    controller_->SetMenuNavigatorOffered(GetSettings().Get<"Menu Navigator">());
    if (const std::string& theme = definitions_->User().theme; theme != GetSettings().Get<"Theme">()) {
        GetSettings().Set<"Theme">(theme);
        ApplyTheme(theme);
    }
    return {};
}

void Application::CreateWindow() {
    selection_ = std::make_unique<Selection>(*store_);
    window_ = std::make_unique<TMailerForm>(*this);
    QObject::connect(window_.get(), &TMailerForm::Closed, [] { QCoreApplication::exit(0); });
    services_.reset(new Services{.options = options_,
                                 .dataFolder = dataFolder_,
                                 .files = *files_,
                                 .secrets = *secrets_,
                                 .clock = platform::SystemClock(),
                                 .mainQueue = MainQueue(),
                                 .prompts = *prompts_,
                                 .workplace = *workplace_,
                                 .settings = GetSettings(),
                                 .config = *config_,
                                 .tags = *tags_,
                                 .store = *store_,
                                 .copies = copies_.get(),
                                 .executor = *executor_,
                                 .connections = *connections_,
                                 .actions = *actions_,
                                 .jobs = *jobs_,
                                 .controller = *controller_,
                                 .window = *window_,
                                 .selection = *selection_,
                                 .features = features_});
    commandLineOffer_ = services_->interfaces.Provide<CommandLine>(*commandLine_);
    exit_ = std::make_unique<ExitControl>(
        *services_, *commandLine_,
        ExitControl::Handlers{.closeWindow = [this] { CloseWhenIdle(); },
                              .stays =
                                  [this] {
                                      startedToExit_ = false;
                                      MainQueue().Post([this] { ShowNotices(); });
                                  },
                              .stopListening = [this] { instance_->Close(); }});
    WatchSession();
    removalWatcher_ =
        services_->accountRemoving.Watch([this](TUser& account) { window_->ForgetProblems(account); });
}

void Application::ShowWindow() {
    window_->Open(options_.minimised && !isWantedByUser_);
    if (isOpenedByToken_ && !options_.noTokenWatch)
        tokenWatch_ =
            std::make_unique<TokenWatch>(*services_, workplace_->GetInitialToken(), [this] { End(); });
    MainQueue().Post([this] { ShowNotices(); });
}

// Takes the parameters of another instance, which ends them with its working folder and activation token.
void Application::TakeLines(std::vector<std::string> lines, const std::shared_ptr<Caller>& caller) {
    const auto takeLast = [&](std::string_view name) {
        if (lines.empty() || !lines.back().starts_with(name)) return std::string();
        std::string value = lines.back().substr(name.size());
        lines.pop_back();
        return value;
    };
    const std::string token = takeLast(kTokenLine);
    if (!token.empty()) {
        qputenv(kActivationToken, token.c_str());
        EndStartupNotice(window_.get(), token);
    }
    const fs::path folder = takeLast(kWorkingFolderLine);
    // Do not wait for the master password if there is no work.
    if (!files_ && !commandLine_->IsBusy() && OnlyExits(lines)) return End();
    // An earlier switch that shows a dialog would hold up the queue until the user answers.
    if (lines.size() == 1 && EqualNoCase(lines[0], "/TERMINATE") && exit_ && commandLine_->IsBusy() &&
        QApplication::activeModalWidget())
        return RunSwitch(lines[0]);
    // A plain start raises the window at once, whatever the queue is waiting for.
    const bool isPlain = lines.size() == 1 && (EqualNoCase(lines[0], "/ACTIVATE") || lines[0] == "/OPEN:");
    if (!isPlain) commandLine_->Add(lines, folder, CommandLineQueue::Origin::OtherStart, caller);
    if (window_ && !isPlain) return;
    if (window_) {
        if (exit_->Pending() == ExitControl::When::IdleWithoutNewMail)
            exit_->ExitWhen(ExitControl::When::Never);
        window_->Activate();
        ActivateForStart(*window_, token);
    }
    isWantedByUser_ |= isPlain && !window_;
    if (QWidget* question = QApplication::activeModalWidget()) {
        question->raise();
        question->activateWindow();
        ActivateForStart(*question, token);
    }
}

// Notices wait until the window exists. Those that arrive while the box is open go into the next box. At the
// end of the session, a box would hold up the exit until somebody closes it, so they go to standard error.
void Application::ShowNotices() {
    if (!window_ || endCode_ || qApp->isSavingSession() || IsUnattended()) return;
    if (std::exchange(showingNotices_, true)) return;
    for (std::string& failure : std::exchange(switchFailures_, {})) TellUser(std::move(failure));
    for (auto notices = TakeNotices(); !notices.empty(); notices = TakeNotices()) {
        // A box of the main window would bring that to the front, and hide a reminder. The window in use may
        // close while its box is open; then the notice is shown again.
        QPointer<QWidget> owner;
        while (!owner && !endCode_) {
            owner = ActiveOwner() ? ActiveOwner() : window_.get();
            ShowMessage(owner, QString::fromStdString(Join(notices, "\n\n")), PromptIcon::Warning);
        }
        // The end of the program has closed the box, perhaps before the user has read it. The next start
        // repeats it.
        if (!endCode_) continue;
        for (std::string& notice : notices) TellUser(std::move(notice));
        break;
    }
    showingNotices_ = false;
}

void Application::End(int code) {
    if (isEnding_) return; // A second signal would cut off what the first one is saving.
    const QScopedValueRollback ending(isEnding_, true);
    endCode_ = code;
    if (exit_) exit_->Force();
    if (window_) window_->StorePlace();
    CloseNativeDialogs();
    QCoreApplication::exit(code); // This also leaves any nested dialog loop.
}

int Application::Fail(const Error& reason) {
    std::string text = GetLng(NamedText::StartFailed) + ": " + reason.text;
    for (const std::string& notice : TakeNotices()) text += "\n" + notice;
    std::fprintf(stderr, "%s\n", text.c_str());
    // A script reads standard error, and nobody may see a box.
    if (options_.passwordDescriptor || options_.exitWhenIdle) return 1;
    if (!qApp) {
        AvoidFrozenSessionBus();
        windows_ = MakeWindowSystem(argc_, argv_);
    }
    ShowMessage(nullptr, QString::fromStdString(text), PromptIcon::Error);
    return 1;
}

}
