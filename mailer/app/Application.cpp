#include "app/Application.h"

#include <unistd.h>

#include <cstdio>
#include <thread>

#include <QLocale>
#include <QScreen>

#include "app/Features.h"
#include "app/MailerForm.h"
#include "app/MainStatusBar.h"
#include "app/MasterPasswordDialog.h"
#include "app/TextNames.h"
#include "core/Ascii.h"
#include "core/FileNames.h"
#include "core/Log.h"
#include "core/Product.h"
#include "imap/folders/ImapFolder.h"
#include "message/charsets/CharsetNames.h"
#include "net/jobs/Resting.h"
#include "net/ui/MailService.h"
#include "resources/definitions/Definitions.h"
#include "settings/AccountWizard.h"
#include "settings/network/LoginFlow.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/base/ProgramIcon.h"
#include "ui/base/Themes.h"
#include "ui/dialogs/FormPlacement.h"

namespace mailer {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view kLogName = "ex_log.txt";
// The desktop raises a window only for the holder of this token. A second instance passes it to the running
// one.
constexpr char kActivationToken[] = "XDG_ACTIVATION_TOKEN";
constexpr std::string_view kTokenLine = "/ACTIVATION_TOKEN:";
constexpr char kDesktopName[] = "velora";
constexpr std::size_t kLongestPassword = 4096;
constexpr std::chrono::seconds kSaveDelay{1};

std::vector<std::string> ParametersOf(int argc, char** argv) {
    return {argv + std::min(argc, 1), argv + argc};
}

// Returns the location for a named instance: "MAIL-work" beside "MAIL", "global-work.ini" beside
// "global.ini". The suffix cannot redirect the path elsewhere.
fs::path WithSuffix(const fs::path& place, const std::string& suffix) {
    if (suffix.empty()) return place;
    return place.parent_path() /
           CleanFileName(place.stem().string() + "-" + CleanFileName(suffix) + place.extension().string());
}

Screen MainScreen() {
    const QScreen& screen = *QGuiApplication::primaryScreen();
    return {screen.size().width(), screen.size().height(), qRound(screen.logicalDotsPerInchX()),
            qRound(screen.logicalDotsPerInchY())};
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

}

Application::Application(int& argc, char** argv)
    : argc_(argc), argv_(argv), options_(ReadStartOptions(ParametersOf(argc, argv))) {
    AddSteps();
}

Application::~Application() { Stop(); }

int Application::Run() {
    std::this_thread::sleep_for(options_.delay);
    if (!options_.hashList.empty()) {
        for (const std::string& mask : WriteHashList(options_.hashList))
            std::fprintf(stderr, "%s: no such file\n", mask.c_str());
        return 0;
    }
    if (const Status started = Start(); !started)
        return started.error().kind == ErrorKind::Cancelled ? 0 : Fail(started.error());
    MainQueue().Post([this] { Begin(); });
    const int code = QApplication::exec();
    Stop();
    // Report anything that could not be saved during shutdown.
    const auto notices = TakeNotices();
    for (const std::string& notice : notices) std::fprintf(stderr, "%s\n", notice.c_str());
    return notices.empty() ? code : 1;
}

Status Application::Start() { return steps_.Start(); }
void Application::Stop() { steps_.Stop(); }

void Application::Begin() {
    const bool isFirstStart = store_->Accounts().All().empty();
    if (isFirstStart &&
        !ExecuteAccountWizard(*store_, window_.get(),
                              {.firstStart = true, .editor = services_->interfaces.Find<AccountEditor>()}))
        return End(); // The program is useless without an account.
    features_.Begin();
    if (isFirstStart) window_->Commands().FindProperty("AccountFetchAll"_id)->Fire();
    for (const std::string& line : options_.lines) features_.RunSwitch(line);
    for (const std::string& line : earlyLines_) features_.RunSwitch(line);
    endsWhenIdle_ = options_.exitWhenIdle && earlyLines_.empty();
    MainQueue().Post([this] { EndWhenIdle(); }); // Runs after the jobs just queued.
}

// When started only to fetch or send, the program exits once that is done, unless new mail arrived.
void Application::EndWhenIdle() {
    const auto& jobs = connections_->Jobs();
    const auto isWorking = [](const auto& job) { return !job->HasEnded() && !IsResting(*job); };
    if (!endsWhenIdle_ || std::ranges::any_of(jobs, isWorking)) return;
    endsWhenIdle_ = false;
    if (services_->interfaces.Find<MailService>()->ReceivedCount() > 0) return;
    window_->ShowConnections(); // A job may have failed since the last update.
    const std::string problem = window_->StatusBar().Problem().toStdString();
    if (!problem.empty()) std::fprintf(stderr, "%s\n", problem.c_str()); // The window is not being watched.
    End(problem.empty() ? 0 : 1);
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
    steps_.Add({"Display", [this] { return OpenDisplay(); },
                [this] {
                    instance_->Close(); // Stop accepting command lines from other instances.
                    endSignals_.reset();
                    SetNoticeWakeUp({});
                    prompts_.reset();
                    mainThread_.reset();
                }});
    steps_.Add({"Master key", [this] { return Unlock(); },
                [this] {
                    secrets_.reset();
                    files_.reset();
                }});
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
                    definitions_.reset();
                }});
    steps_.Add({"Main window", done([this] { CreateWindow(); }), [this] {
                    features_.Clear();
                    services_.reset();
                    window_.reset();
                    selection_.reset();
                }});
    steps_.Add({"Threads", {}, [this] { StopThreads(); }});
    steps_.Add({"Log on", [this] { return ExecuteLogin(*services_); }, {}});
    steps_.Add({"Features", done([this] { StartFeatures(*services_); }), {}});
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
    return workplace_->PrepareDataFolder();
}

Status Application::AcquireInstanceLock() {
    instance_ = std::make_unique<SingleInstance>(dataFolder_);
    std::vector<std::string> lines = options_.lines;
    if (const char* token = std::getenv(kActivationToken); token && *token)
        lines.push_back(std::string(kTokenLine) + token);
    const auto entered = instance_->Enter(lines);
    if (!entered) return entered.error();
    if (*entered == SingleInstance::Outcome::HandedOver) return Error(ErrorKind::Cancelled, "handed over");
    return {};
}

Status Application::OpenDisplay() {
    if (!qApp) windows_ = MakeWindowSystem(argc_, argv_);
    if (QApplication::desktopFileName() != QLatin1String(kDesktopName)) { // not a second run in one test
        QApplication::setDesktopFileName(QLatin1String(kDesktopName));
        QApplication::setApplicationName(QString::fromUtf8(kProductName.data(), kProductName.size()));
        FollowApplicationColors();
        QApplication::setWindowIcon(ProgramIcon());
    }
    LoadUserSkin(dataFolder_);
    ApplyTheme(GetSettings().Get<"Theme">());
    mainThread_ = std::make_unique<MainThread>();
    prompts_ = std::make_unique<WindowPrompts>(MainQueue());
    SetNoticeWakeUp([this] { MainQueue().Post([this] { ShowNotices(); }); });
    // Listen before the password prompt, so that a second start raises the prompt.
    const Status listens = instance_->Listen([this](std::vector<std::string> lines) {
        MainQueue().Post([this, lines = std::move(lines)] { TakeLines(lines); });
    });
    if (!listens) LogError("SingleInstance", listens.error().text);
    return {};
}

void Application::WatchSignals() {
    endSignals_ = std::make_unique<EndSignals>([this] { End(); });
}

Result<std::shared_ptr<const crypto::MasterKey>> Application::GetMasterKey() {
    if (options_.passwordDescriptor) {
        auto password = ReadPassword(*options_.passwordDescriptor); // a signal still ends the wait
        WatchSignals();
        if (!password) return password.error();
        auto key = token_->Exists() ? token_->Open(*password) : token_->Create(*password);
        Wipe(*password);
        if (!key && key.error().kind == ErrorKind::WrongKey)
            return Error(ErrorKind::WrongKey, GetLng(NamedText::MasterPasswordWrong));
        return key;
    }
    WatchSignals();
    MasterPasswordDialog dialog(*token_);
    if (dialog.exec() != QDialog::Accepted) return Error(ErrorKind::Cancelled, "no master password");
    return dialog.Key();
}

Status Application::Unlock() {
    token_.emplace(dataFolder_);
    if (const Status checked = token_->CheckNotLost(); !checked) return checked;
    const auto key = GetMasterKey();
    if (!key) return key.error();
    files_ = std::make_unique<crypto::EncipheredFiles>(*key);
    secrets_ = std::make_unique<crypto::SecretBox>(**key);
    return {};
}

Status Application::LoadSettings() {
    if (const Status loaded = workplace_->Load(*files_, MainScreen()); !loaded) TellUser(loaded.error().text);
    SetUserCharsets(workplace_->LoadUserCharsets());
    const auto applyLegacyCharset = [this] {
        ChooseLegacyCharset(GetSettings().Get<"XLT/Legacy code page">(),
                            QLocale::system().name().toStdString());
    };
    applyLegacyCharset();
    OpenFormSizes(*files_, dataFolder_);
    saveTimer_ = std::make_unique<QTimer>();
    saveTimer_->setSingleShot(true);
    QObject::connect(saveTimer_.get(), &QTimer::timeout, [this] {
        const Status stored = StoreSettings();
        if (!stored && !saveFailed_) TellUser(stored.error().text); // once, not after every change
        saveFailed_ = !stored;
    });
    GetSettings().SetChangeCallback([this, applyLegacyCharset] {
        MainQueue().Post([this, applyLegacyCharset] {
            applyLegacyCharset();
            ScheduleSave();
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
    mainThread_->Close(); // Releases every thread that waits for the main thread.
    connectionsTimer_.reset();
    connections_->SetWatcher({});
    connections_->DisconnectAll(DisconnectKind::Abort); // Releases every thread that waits for a server.
    features_.StopThreads();
    connections_->Shutdown();
    executor_->Shutdown();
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
    EndWhenIdle();
}

Status Application::LoadDefinitions() {
    definitions_ = std::make_unique<TPropertyManager>();
    if (const Status compiled = LoadBuiltInDefinitions(*definitions_); !compiled) return compiled;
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
    removalWatcher_ =
        services_->accountRemoving.Watch([this](TUser& account) { window_->ForgetProblems(account); });
}

void Application::ShowWindow() {
    window_->Open(options_.minimised);
    MainQueue().Post([this] { ShowNotices(); });
}

// Runs the parameters of another instance. Any that no feature takes raises the window.
void Application::TakeLines(const std::vector<std::string>& lines) {
    bool wantsWindow = false;
    for (const std::string& line : lines) {
        if (line.starts_with(kTokenLine))
            qputenv(kActivationToken, line.substr(kTokenLine.size()).c_str());
        else if (window_)
            wantsWindow |= !features_.RunSwitch(line);
        else {
            earlyLines_.push_back(line);
            wantsWindow = true;
        }
    }
    if (!wantsWindow) return;
    endsWhenIdle_ = false; // The user is now working with the program.
    if (window_) return window_->Activate();
    if (QWidget* question = QApplication::activeModalWidget()) {
        question->raise();
        question->activateWindow();
    }
}

// Notices wait until the window exists. Those that arrive while the box is open go into the next box.
void Application::ShowNotices() {
    if (!window_ || std::exchange(showingNotices_, true)) return;
    for (auto notices = TakeNotices(); !notices.empty(); notices = TakeNotices()) {
        QWidget* owner = QApplication::activeModalWidget();
        ShowMessage(owner ? owner : window_.get(), QString::fromStdString(Join(notices, "\n\n")),
                    PromptIcon::Warning);
    }
    showingNotices_ = false;
}

void Application::End(int code) {
    if (!std::exchange(isEnding_, true)) features_.PrepareExit(false);
    if (window_) window_->close();
    QCoreApplication::exit(code); // This also leaves any nested dialog loop.
}

int Application::Fail(const Error& reason) {
    std::string text = GetLng(NamedText::StartFailed) + ": " + reason.text;
    for (const std::string& notice : TakeNotices()) text += "\n" + notice;
    std::fprintf(stderr, "%s\n", text.c_str());
    // A script that supplies the password reads standard error.
    if (options_.passwordDescriptor) return 1;
    if (!qApp) windows_ = MakeWindowSystem(argc_, argv_);
    ShowMessage(nullptr, QString::fromStdString(text), PromptIcon::Error);
    return 1;
}

}
