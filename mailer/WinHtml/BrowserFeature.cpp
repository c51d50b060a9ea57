#include "WinHtml/BrowserFeature.h"

#include <dlfcn.h>
#include <sched.h>
#include <sys/wait.h>
#include <unistd.h>

#include <QCoreApplication>
#include <QFile>
#include <QFileInfo>
#include <QLibraryInfo>
#include <cerrno>
#include <utility>

#include "WinHtml/WinHtmlViewer.h"

namespace mailer::winhtml {

namespace {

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

bool CanRunSandbox() {
    const QString helper = QLibraryInfo::path(QLibraryInfo::LibraryExecutablesPath) + "/QtWebEngineProcess";
    return ::geteuid() != 0 && QFileInfo(helper).isExecutable() && CanMakeNamespaces();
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
            next_(type, context, text);
    }

    static inline QtMessageHandler next_ = nullptr;
};

}

std::unique_ptr<BrowserEngine> LoadBrowserEngine(const QString& folder) {
    const EngineWarningFilter filter;
    void* library = ::dlopen(QFile::encodeName(folder + "/libvelora-browser.so").constData(), RTLD_LAZY);
    auto* create =
        library ? reinterpret_cast<CreateBrowserEngineFunction*>(::dlsym(library, "CreateBrowserEngine"))
                : nullptr;
    return std::unique_ptr<BrowserEngine>(create ? create() : nullptr);
}

std::unique_ptr<viewer::TMsgPartViewer> BrowserFeature::CreateViewer(viewer::PartViewerHost& host) {
    if (!std::exchange(hasTried_, true) && CanRunSandbox()) {
        // Settings that were meant for another program must not open the engine up.
        for (const char* name :
             {"QTWEBENGINE_DISABLE_SANDBOX", "QTWEBENGINE_REMOTE_DEBUGGING", "QTWEBENGINEPROCESS_PATH"})
            qunsetenv(name);
        for (const char* place : {"", "/../lib/velora"})
            if (!engine_) engine_ = LoadBrowserEngine(QCoreApplication::applicationDirPath() + place);
    }
    return engine_ ? CreateWinHtmlViewer(*engine_, host) : nullptr;
}

}
