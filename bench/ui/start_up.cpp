// start_up [MESSAGES [LAST]]
//
// Stores a million messages in 100 folders, with LAST (10,000) in the folder that was open last. Then shows
// the time from the master key to the painted message list, for five starts in processes of their own, and
// the memory and wake-ups of the idle program with an empty folder. Run it on a quiet machine.

#include <unistd.h>

#include <QApplication>
#include <QDir>
#include <QFile>
#include <QProcess>
#include <QRegularExpression>
#include <QTime>
#include <cstdio>

#include "app/Application.h"
#include "app/MailerForm.h"
#include "core/Log.h"
#include "core/platform/File.h"
#include "msglist/list/MessageListFrame.h"
#include "msglist/list/MessageLists.h"
#include "store/folders/MailStore.h"
#include "ui/shell/Selection.h"
#include "ui/tree/XTreeView.h"

namespace {

using namespace mailer;

// Starts itself as child processes, each with one role: one fills the data folder, five show the
// list and one leaves an empty folder selected. Then it starts the real program and samples it
// under /proc while it idles. The children share their data through the environment, so the roles
// must run in that order, and each reads the password from standard input.
constexpr int kFolders = 100, kStarts = 5, kIdleSeconds = 10;

// A file that cannot be opened reads as empty text, which NumberAfter turns into 0.
QString Read(const QString& path) {
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? QString::fromUtf8(file.readAll()) : QString();
}

// The label must follow a line break; otherwise "voluntary_ctxt_switches" would also match inside
// "nonvoluntary_ctxt_switches". A missing label gives 0.
long NumberAfter(const QString& text, const QString& label) {
    return QRegularExpression("\n" + label + ":\\s*(\\d+)").match(text).captured(1).toLong();
}

bool Fill(Services& services, int count, int last) {
    const Ref<TUser> account = *services.store.AddAccount("Ann");
    for (int number = 0; number < kFolders; ++number) {
        TMailFolder& folder = **services.store.MakeFolder("Folder " + std::to_string(number), *account);
        // The first folder gets `last` messages and the other 99 share the rest, rounded down:
        // (1,000,000 - 10,000) / 99 is 10,000 each.
        std::vector<NewMessage> batch(number == 0 ? last : (count - last) / (kFolders - 1));
        for (int i = 0; NewMessage & message : batch) {
            const std::string id = std::to_string(++i);
            message = NewMessage::FromBytes("From: Person " + id + " <p" + id +
                                            "@example.org>\r\nSubject: Report " + id + "\r\n\r\nText\r\n");
            message.flags = MessageFlag::Read;
        }
        if (!folder.Handle()->OpenBase()->AddMessages(batch)) return false;
        QCoreApplication::processEvents();
        // Makes the first folder the selected one when this process ends, for the "show" starts to
        // open.
        if (number == 0) services.selection.SelectFolder(&folder);
    }
    return true;
}

// `count` must not exceed what the folder holds, or the wait below never ends.
void ShowList(Application& application, std::size_t count) {
    auto& frame = application.GetServices().interfaces.Find<msglist::MessageLists>()->MainFrame();
    application.Begin();
    while (frame.Model().IsBusy() || frame.Model().GetAcceptedCount() < count)
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    // repaint() paints before it returns, so the log entry after it marks a finished painting.
    application.Window().repaint();
    LogStartupTiming("List painted");

    const QString log = Read(QString::fromStdString(application.DataFolder() / "ex_log.txt"));
    QTime before, key;
    // Earlier starts may have written to the same log, so reading begins at the line with the last
    // "Master key".
    for (const QString& line :
         log.mid(log.lastIndexOf(u'\n', log.lastIndexOf("Master key")) + 1).split(u'\n')) {
        const auto step = QRegularExpression(R"((\d\d:\d\d:\d\d\.\d+) <debug \d+>:(.*\S))").match(line);
        if (!step.hasMatch()) continue;
        const QTime now = QTime::fromString(step.captured(1), Qt::ISODateWithMs);
        if (key.isNull()) key = now;
        // Steps under 5 ms are not printed but still count in the total: times of .100, .103 and
        // .120 print only 17, and 20 in all. At the first line `before` is null, which gives 0.
        if (before.msecsTo(now) >= 5)
            std::printf("%s %d, ", qPrintable(step.captured(2)), before.msecsTo(now));
        before = now;
    }
    std::printf("in all %d ms\n", key.msecsTo(before));
}

// Runs one role in this process. The password comes on standard input.
int RunRole(char* program, std::string_view role, int count, int last) {
    // Arrays, because the parameters are passed as char*, which may not point to string literals.
    char password[] = "/PASSWORD_FD:0", trace[] = "/STARTUP_TIMING_LOG";
    char* parameters[] = {program, password, trace, nullptr};
    int parameterCount = 3;
    Application application(parameterCount, parameters);
    if (!application.Start()) return 1;
    Services& services = application.GetServices();
    if (role == "fill") return Fill(services, count, last) ? 0 : 1;
    if (role == "show") ShowList(application, last);
    // Fill puts nothing into the Inbox, so the idle measurement begins with an empty folder.
    if (role == "leave")
        services.selection.SelectFolder(
            services.store.Folders(*services.store.Accounts().All().front()).Inbox());
    return 0;
}

// The status file of a process covers only its main thread, so the threads are added up one by
// one.
long CountWakeUps(const QString& process) {
    long count = 0;
    for (const QString& thread : QDir(process + "/task").entryList(QDir::Dirs | QDir::NoDotAndDotDot))
        count += NumberAfter(Read(process + "/task/" + thread + "/status"), "voluntary_ctxt_switches");
    return count;
}

}

int main(int argc, char** argv) {
    // Users give at most two parameters, so three mark a child with a role. This comes first,
    // before a new private folder is made.
    if (argc == 4) return RunRole(argv[0], argv[3], std::atoi(argv[1]), std::atoi(argv[2]));
    const auto home = platform::PrivateFolder::Make("velora-bench");
    if (!home) return 1;
    if (qEnvironmentVariableIsEmpty("QT_QPA_PLATFORM")) qputenv("QT_QPA_PLATFORM", "offscreen");
    qputenv("XDG_DATA_HOME", (home->Path() / "data").c_str());
    qputenv("XDG_CONFIG_HOME", (home->Path() / "config").c_str());
    const QCoreApplication application(argc, argv);
    QProcess child;
    child.setProcessChannelMode(QProcess::ForwardedOutputChannel);
    const auto start = [&](const QString& program, const QStringList& parameters) {
        child.start(program, parameters);
        child.write("benchmark\n");
        // No event loop runs here, so the password has to be pushed out by waiting.
        return child.waitForBytesWritten();
    };
    const auto run = [&](const char* role) {
        // -1 lifts the default limit of 30 seconds, which filling may exceed.
        return start(QCoreApplication::applicationFilePath(),
                     {argc > 1 ? argv[1] : "1000000", argc > 2 ? argv[2] : "10000", role}) &&
               child.waitForFinished(-1) && child.exitCode() == 0;
    };
    if (!run("fill")) return 1;
    for (int i = 0; i < kStarts; ++i)
        if (!run("show")) return 1;

    if (!run("leave") ||
        !start(QCoreApplication::applicationDirPath() + "/../velora", {"/PASSWORD_FD:0", "/NOLOGO"}))
        return 1;
    const QString process = "/proc/" + QString::number(child.processId());
    ::sleep(kIdleSeconds);
    // The sleep before this keeps the work of starting up out of the count; the one after it is
    // the measured span.
    const long before = CountWakeUps(process);
    ::sleep(kIdleSeconds);
    const QString status = Read(process + "/status");
    std::printf("idle: %ld wake-ups in %d s; %ld MB resident, %ld MB of that private\n",
                CountWakeUps(process) - before, kIdleSeconds, NumberAfter(status, "VmRSS") / 1024,
                NumberAfter(status, "RssAnon") / 1024);
    child.terminate();
    return child.waitForFinished() ? 0 : 1;
}
