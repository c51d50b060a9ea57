#include "WinHtml/BrowserFeature.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <sched.h>
#include <sys/wait.h>
#include <unistd.h>

#include <QCoreApplication>
#include <QEvent>
#include <QFile>
#include <QFileInfo>
#include <QLibraryInfo>
#include <atomic>
#include <cerrno>
#include <stop_token>
#include <utility>

#include "WinHtml/WinHtmlViewer.h"
#include "core/platform/FileDescriptor.h"
#include "core/platform/Process.h"
#include "ui/shell/RunInBackground.h"

namespace mailer::winhtml {

namespace {

constexpr char kLibrary[] = "/libvelora-browser.so";
// Starting the engine blocks the main thread, mostly until its first process runs.
constexpr std::chrono::milliseconds kPause{1500};

// The sandbox makes a user namespace and, with the rights it has there, further namespaces.
bool CanMakeNamespaces() {
    const pid_t child = ::fork();
    if (child == 0)
        ::_exit(::unshare(CLONE_NEWUSER) == 0 && ::unshare(CLONE_NEWPID | CLONE_NEWNET) == 0 ? 0 : 1);
    int status = 1;
    while (child > 0 && ::waitpid(child, &status, 0) < 0 && errno == EINTR) {
    }
    return status == 0;
}

// The engine ends the whole program if its first process does not start. While the system is being upgraded,
// that process may already be there without the libraries that it needs. Without parameters, it only prints
// its version.
bool CanStartProcesses(std::stop_token stop) {
    const QString helper = QLibraryInfo::path(QLibraryInfo::LibraryExecutablesPath) + "/QtWebEngineProcess";
    const auto result = platform::RunProcess(helper.toStdString(), {}, {.stop = std::move(stop)});
    return result && result->exitCode == 0;
}

bool CanRunSandbox(std::stop_token stop) {
    return ::geteuid() != 0 && CanMakeNamespaces() && CanStartProcesses(std::move(stop));
}

// Has the system read a file into its cache, where it counts as no one's memory.
void ReadAhead(const QString& path) {
    const platform::FileDescriptor file(::open(QFile::encodeName(path).constData(), O_RDONLY | O_CLOEXEC));
    if (file) ::posix_fadvise(file.Get(), 0, 0, POSIX_FADV_WILLNEED);
}

// Returns whether an update has replaced the running program. The engine's library is then another version,
// which may expect other interfaces.
bool IsProgramReplaced() { return QFile::symLinkTarget("/proc/self/exe").endsWith(" (deleted)"); }

// Returns the folder of the engine's library, or an empty text if the engine cannot run here. This takes a
// while; the first start of the engine would take as long on the main thread.
QString FindEngine(const QString& programFolder, std::stop_token stop) {
    if (IsProgramReplaced() || !CanRunSandbox(std::move(stop))) return {};
    for (const char* place : {"", "/../lib/velora"}) {
        const QString folder = programFolder + place;
        if (!QFileInfo::exists(folder + kLibrary)) continue;
        ReadAhead(folder + kLibrary);
        ReadAhead(QLibraryInfo::path(QLibraryInfo::LibrariesPath) + "/libQt6WebEngineCore.so.6");
        return folder;
    }
    return {};
}

// The engine warns that it was loaded late and that it has no graphics card to draw with. Both are intended.
class EngineWarningFilter {
public:
    EngineWarningFilter() { next_ = qInstallMessageHandler(Handle); }
    ~EngineWarningFilter() { qInstallMessageHandler(next_); }

private:
    static void Handle(QtMsgType type, const QMessageLogContext& context, const QString& text) {
        if (!text.startsWith("Qt WebEngine seems to be initialized from a plugin") &&
            !text.startsWith("Attribute Qt::AA_ShareOpenGLContexts must be set before") &&
            !text.startsWith("No suitable graphics backend found"))
            if (const QtMessageHandler next = next_) next(type, context, text);
    }

    // Other threads may write messages while it is being installed.
    static inline std::atomic<QtMessageHandler> next_ = nullptr;
};

// Only the main thread may load the library: Qt 6.8 aborts the program on any other. It is never unloaded, so
// this takes no time once it is there.
void* LoadLibrary(const QString& folder) {
    const EngineWarningFilter filter;
    return ::dlopen(QFile::encodeName(folder + kLibrary).constData(), RTLD_LAZY);
}

}

std::unique_ptr<BrowserEngine> LoadBrowserEngine(const QString& folder) {
    void* library = LoadLibrary(folder);
    const EngineWarningFilter filter;
    auto* create =
        library ? reinterpret_cast<CreateBrowserEngineFunction*>(::dlsym(library, "CreateBrowserEngine"))
                : nullptr;
    return std::unique_ptr<BrowserEngine>(create ? create() : nullptr);
}

BrowserFeature::BrowserFeature(Services& services)
    : services_(services), offer_(services.interfaces.Provide<viewer::BrowserViewers>(*this)) {
    idleTimer_.setSingleShot(true);
    idleTimer_.callOnTimeout(this, &BrowserFeature::StartWhenIdle);
}

std::unique_ptr<viewer::TMsgPartViewer> BrowserFeature::CreateViewer(viewer::PartViewerHost& host) {
    if (engine_) return CreateWinHtmlViewer(*engine_, host);
    if (!std::exchange(hasTried_, true)) Prepare();
    return nullptr;
}

void BrowserFeature::Prepare() {
    const auto find = [folder = QCoreApplication::applicationDirPath()](std::stop_token stop) {
        return FindEngine(folder, std::move(stop));
    };
    RunInBackground(services_.executor, this, find, [this](const Result<QString>& folder) {
        if (!folder || folder->isEmpty()) return;
        folder_ = *folder;
        sinceInput_.start();
        QCoreApplication::instance()->installEventFilter(this);
        idleTimer_.start(kPause);
    });
}

bool BrowserFeature::eventFilter(QObject*, QEvent* event) {
    const QEvent::Type type = event->type();
    if (type == QEvent::KeyPress || type == QEvent::MouseButtonPress || type == QEvent::MouseMove ||
        type == QEvent::Wheel)
        sinceInput_.start();
    return false;
}

void BrowserFeature::StartWhenIdle() {
    const std::chrono::milliseconds pause(sinceInput_.elapsed());
    if (pause < kPause) return idleTimer_.start(kPause - pause);
    if (!std::exchange(isLoaded_, true)) {
        // Settings that were meant for another program must not open the engine up.
        for (const char* name :
             {"QTWEBENGINE_DISABLE_SANDBOX", "QTWEBENGINE_REMOTE_DEBUGGING", "QTWEBENGINEPROCESS_PATH"})
            qunsetenv(name);
        LoadLibrary(folder_);
        return idleTimer_.start(0); // Input that came meanwhile is handled before the engine starts.
    }
    if (!engine_) {
        engine_ = LoadBrowserEngine(folder_);
        // Input that came meanwhile, such as a turn of the wheel, is meant for the view that is on display.
        if (engine_) return idleTimer_.start(0);
    }
    QCoreApplication::instance()->removeEventFilter(this);
    if (engine_) started.Notify();
}

}
