// memory_growth [MINUTES [MESSAGES [COMMAND...]]]
//
// Prints the program's memory every minute while it watches an IMAP folder that receives MESSAGES (30) a
// minute, with the mail ticker and the tray icon shown. COMMAND runs the program, for example under
// heaptrack. Run it under a display of its own.

#include <unistd.h>

#include <QCoreApplication>
#include <QElapsedTimer>
#include <QFile>
#include <QProcess>
#include <QRegularExpression>
#include <cstdio>

#include "core/platform/File.h"
#include "support/net/ImapServer.h"

namespace {

using namespace mailer;

constexpr int kMinutes = 12, kMessages = 30;

// Returns the megabytes of memory that belong to this process alone, or -1 if it has ended.
double PrivateMemory(qint64 process) {
    QFile file("/proc/" + QString::number(process) + "/status");
    if (!file.open(QIODevice::ReadOnly)) return -1;
    const auto found = QRegularExpression("\nRssAnon:\\s*(\\d+)").match(QString::fromUtf8(file.readAll()));
    return found.hasMatch() ? found.captured(1).toDouble() / 1024 : -1;
}

}

int main(int argc, char** argv) {
    const QCoreApplication application(argc, argv);
    const int minutes = argc > 1 ? std::atoi(argv[1]) : kMinutes;
    const int messages = argc > 2 ? std::atoi(argv[2]) : kMessages;
    QStringList command = QCoreApplication::arguments().mid(3);
    command += {QCoreApplication::applicationDirPath() + "/../velora", "/PASSWORD_FD:0", "/NOLOGO"};

    const auto home = platform::PrivateFolder::Make("velora-bench");
    if (!home) return 1;
    qputenv("XDG_DATA_HOME", (home->Path() / "data").c_str());
    qputenv("XDG_CONFIG_HOME", (home->Path() / "config").c_str());
    const net::testing::ImapServer server("dovecot");
    const auto start = [](QProcess& process, const QString& program, const QStringList& parameters) {
        process.setProcessChannelMode(QProcess::ForwardedChannels);
        process.start(program, parameters);
        process.write("benchmark\n");
        return process.waitForBytesWritten();
    };
    QProcess fill, program;
    if (!start(fill, QCoreApplication::applicationDirPath() + "/idle",
               {"--fill", "unread", QString::number(server.Port())}) ||
        !fill.waitForFinished(-1) || fill.exitCode() != 0 || !start(program, command.front(), command.mid(1)))
        return 1;

    QElapsedTimer clock;
    clock.start();
    int sent = 0;
    for (int minute = 1; minute <= minutes; ++minute) {
        for (; clock.elapsed() < minute * 60'000LL; ::usleep(50'000)) {
            if (sent >= clock.elapsed() * messages / 60'000) continue;
            server.Python("add('INBOX', 'Report " + std::to_string(sent++) + "')");
        }
        const double memory = PrivateMemory(program.processId());
        if (memory < 0) return 1;
        std::printf("after %3d minutes and %5d messages: %6.1f MB\n", minute, sent, memory);
        std::fflush(stdout);
    }
    program.terminate();
    return program.waitForFinished() ? 0 : 1;
}
