#include "app/Application.h"

#include <unistd.h>

#include <cstdio>
#include <thread>

#include <QScreen>

#include "app/MailerForm.h"
#include "app/MainStatusBar.h"
#include "app/MasterPasswordDialog.h"
#include "app/ProgramIcon.h"
#include "app/TextNames.h"
#include "core/Ascii.h"
#include "core/FileNames.h"
#include "core/Log.h"
#include "core/Product.h"
#include "net/ui/MailService.h"
#include "resources/definitions/Definitions.h"
#include "settings/AccountWizard.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/base/Themes.h"
#include "ui/dialogs/FormPlacement.h"

namespace mailer {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view kLogName = "ex_log.txt";
// The desktop lets a window come to the front only for whoever it gave this to: the later start hands it on,
// and Qt shows it.
constexpr char kActivationToken[] = "XDG_ACTIVATION_TOKEN";
constexpr std::string_view kTokenLine = "/ACTIVATION_TOKEN:";
constexpr char kDesktopName[] = "velora";
constexpr std::size_t kLongestPassword = 4096;

std::vector<std::string> ParametersOf(int argc, char** argv) {
    return {argv + std::min(argc, 1), argv + argc};
}

// The usual place for a program of its own name: "MAIL-work" beside "MAIL", "global-work.ini" beside
// "global.ini". A name from the command line never leads elsewhere.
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

// Qt explains at length that there is no display, and aborts. People get one line.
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
    password.reserve(kLongestPassword); // so that no copy of it stays behind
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
    // What could not be stored at the end is still said.
    const auto notices = TakeNotices();
    for (const std::string& notice : notices) std::fprintf(stderr, "%s\n", notice.c_str());
    return notices.empty() ? code : 1;
}

Status Application::Start() { return steps_.Start(); }
void Application::Stop() { steps_.Stop(); }

void Application::Begin() {
    if (store_->Accounts().All().empty() &&
        !ExecuteAccountWizard(*store_, window_.get(), {.firstStart = true}))
        return End(); // there is nothing to do without an account
    mail_->Begin();
    for (const std::string& line : options_.lines) mail_->RunLine(line);
    for (const std::string& line : earlyLines_) mail_->RunLine(line);
    endsWhenIdle_ = options_.exitWhenIdle && earlyLines_.empty();
    MainQueue().Post([this] { EndWhenIdle(); }); // behind the jobs that were just started
}

// Started by a clock to fetch or send, the program ends when that is done, unless there is new mail to show.
void Application::EndWhenIdle() {
    const auto& jobs = connections_->Jobs();
    if (!endsWhenIdle_ || std::ranges::any_of(jobs, [](const auto& job) { return !job->HasEnded(); })) return;
    endsWhenIdle_ = false;
    if (mail_->ReceivedCount() > 0) return;
    const std::string problem = window_->StatusBar().Problem().toStdString();
    if (!problem.empty()) std::fprintf(stderr, "%s\n", problem.c_str()); // nobody looks at the window
    End(problem.empty() ? 0 : 1);
}

// Whoever joins the program adds its step behind everything that it needs. Threads end in the stop of a step
// that stands behind all that they use.
void Application::AddSteps() {
    const auto done = [](auto body) {
        return [body]() -> Status {
            body();
            return {};
        };
    };
    steps_.Add({"Data folder", [this] { return FindDataFolder(); }, {}});
    steps_.Add({"Single instance", [this] { return EnterAlone(); }, [this] { instance_.reset(); }});
    steps_.Add({"Log", done([this] { SetLogFile(dataFolder_ / kLogName); }), {}});
    steps_.Add({"Display", [this] { return OpenDisplay(); },
                [this] {
                    instance_->Close(); // no other start's lines come any more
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
                    // Sweeps out what a run left that was ended by force.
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
    steps_.Add({"Main window", [this] { return ShowWindow(); }, [this] { window_.reset(); }});
    // From now on a new start waits until this one has ended, and is the first then.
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

Status Application::EnterAlone() {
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
    mainThread_ = std::make_unique<MainThread>();
    prompts_ = std::make_unique<WindowPrompts>(MainQueue());
    SetNoticeWakeUp([this] { MainQueue().Post([this] { ShowNotices(); }); });
    // Already while the password is asked for: another start brings the question to the front.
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
    const auto key = GetMasterKey();
    if (!key) return key.error();
    files_ = std::make_unique<crypto::EncipheredFiles>(*key);
    secrets_ = std::make_unique<crypto::SecretBox>(**key);
    return {};
}

Status Application::LoadSettings() {
    if (const Status loaded = workplace_->Load(*files_, MainScreen()); !loaded) TellUser(loaded.error().text);
    SetUserCharsets(workplace_->LoadUserCharsets());
    OpenFormSizes(*files_, dataFolder_);
    return {};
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
    const Status loaded = store_->Load();
    if (!loaded) store_.reset(); // before the files that it works with
    return loaded;
}

void Application::BeginJobs() {
    executor_ = std::make_unique<TaskExecutor>(MainQueue());
    connections_ = std::make_unique<ConnectionCentre>(MainQueue(), platform::SystemClock());
    actions_ = std::make_unique<MailActions>(*store_, *tags_, *executor_);
    jobs_ = std::make_unique<FolderJobs>(*store_, *actions_);
    store_->SetActions(actions_.get());
    mail_ = std::make_unique<MailService>(*store_, *connections_, *prompts_);
    connectionsTimer_ = std::make_unique<QTimer>();
    connectionsTimer_->setSingleShot(true);
    QObject::connect(connectionsTimer_.get(), &QTimer::timeout, [this] {
        connections_->Update();
        UpdateConnections();
    });
    connections_->SetWatcher([this] { UpdateConnections(); });
}

void Application::EndJobs() {
    mainThread_->Close(); // nobody waits for an answer any more
    connectionsTimer_.reset();
    connections_->SetWatcher({});
    connections_->Shutdown();
    executor_->Shutdown();
    mail_.reset();
    jobs_.reset();
    actions_.reset();
    connections_.reset();
    executor_.reset();
}

void Application::UpdateConnections() {
    if (window_) window_->ShowConnections();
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
    ApplyTheme(definitions_->User().theme);
    return {};
}

Status Application::ShowWindow() {
    window_ = std::make_unique<TMailerForm>(*this);
    QObject::connect(window_.get(), &TMailerForm::Closed, [] { QCoreApplication::exit(0); });
    window_->Open(options_.minimised);
    MainQueue().Post([this] { ShowNotices(); });
    return {};
}

// Whatever else a start wants, it wants the window.
void Application::TakeLines(const std::vector<std::string>& lines) {
    bool wantsWindow = false;
    for (const std::string& line : lines) {
        if (line.starts_with(kTokenLine))
            qputenv(kActivationToken, line.substr(kTokenLine.size()).c_str());
        else if (window_)
            wantsWindow |= !mail_->RunLine(line);
        else {
            earlyLines_.push_back(line);
            wantsWindow = true;
        }
    }
    if (!wantsWindow) return;
    endsWhenIdle_ = false; // a person works with it now
    if (window_) return window_->Activate();
    if (QWidget* question = QApplication::activeModalWidget()) {
        question->raise();
        question->activateWindow();
    }
}

// They wait until there is a window. What comes while the box is open follows in the next one.
void Application::ShowNotices() {
    if (!window_ || std::exchange(isTelling_, true)) return;
    for (auto notices = TakeNotices(); !notices.empty(); notices = TakeNotices()) {
        QWidget* owner = QApplication::activeModalWidget();
        ShowMessage(owner ? owner : window_.get(), QString::fromStdString(Join(notices, "\n\n")),
                    PromptIcon::Warning);
    }
    isTelling_ = false;
}

void Application::End(int code) {
    if (window_) window_->close();
    QCoreApplication::exit(code); // also out of a question that is open
}

int Application::Fail(const Error& reason) {
    std::string text = GetLng(NamedText::StartFailed) + ": " + reason.text;
    for (const std::string& notice : TakeNotices()) text += "\n" + notice;
    std::fprintf(stderr, "%s\n", text.c_str());
    // Whoever hands over the password by a script reads it there.
    if (options_.passwordDescriptor) return 1;
    if (!qApp) windows_ = MakeWindowSystem(argc_, argv_);
    ShowMessage(nullptr, QString::fromStdString(text), PromptIcon::Error);
    return 1;
}

}
