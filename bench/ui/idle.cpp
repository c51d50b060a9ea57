// idle [SECONDS [OTHER PROGRAM...]]
//
// Counts the wake-ups of the idle program: the voluntary context switches of all threads of all its processes
// in SECONDS (20), after as long a pause. The mail ticker and the tray icon are shown. If another program is
// named, it runs in turn with this one, and each line ends with this program's share of its wake-ups. Run it
// under a display of its own.

#include <unistd.h>

#include <QCoreApplication>
#include <QDir>
#include <QFile>
#include <QProcess>
#include <QRegularExpression>
#include <algorithm>
#include <cstdio>
#include <map>

#include "app/Application.h"
#include "core/platform/File.h"
#include "store/folders/MailStore.h"
#include "support/UseServers.h"
#include "support/net/ImapServer.h"
#include "ui/shell/Selection.h"

namespace {

using namespace mailer;
using net::testing::ImapServer;

// The number of messages is the same in the local folder and on the IMAP server. The rounds apply
// only when another program is compared.
constexpr int kMessages = 2000, kRounds = 3;

// A thread may end between being listed and being read. Its file then gives an empty text, which
// counts as 0 below.
QString Read(const QString& path) {
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? QString::fromUtf8(file.readAll()) : QString();
}

// The line break in front ties the label to the start of a line. Without it,
// "voluntary_ctxt_switches" would also be found inside "nonvoluntary_ctxt_switches". If nothing
// matches, the result is 0.
long NumberAfter(const QString& text, const QString& label) {
    return QRegularExpression("\n" + label + ":\\s*(\\d+)").match(text).captured(1).toLong();
}

// By thread. Includes the processes that it has started.
std::map<QString, long> CountWakeUps(qint64 process) {
    const QString folder = "/proc/" + QString::number(process);
    std::map<QString, long> counts;
    for (const QString& thread : QDir(folder + "/task").entryList(QDir::Dirs | QDir::NoDotAndDotDot)) {
        const QString task = folder + "/task/" + thread;
        counts[thread] = NumberAfter(Read(task + "/status"), "voluntary_ctxt_switches");
        // Names the processes that this thread has started, separated by blanks. Their threads go
        // into the same map, which works because thread numbers are unique across processes.
        for (const QString& child : Read(task + "/children").split(u' ', Qt::SkipEmptyParts))
            counts.merge(CountWakeUps(child.toLongLong()));
    }
    return counts;
}

// Runs in a process of its own, with the password on standard input.
int Fill(char* program, bool isUnread, int imapPort) {
    char password[] = "/PASSWORD_FD:0";
    char* parameters[] = {program, password, nullptr};
    int count = 2;
    Application application(count, parameters);
    if (!application.Start()) return 1;
    Services& services = application.GetServices();
    // The settings and the mail outlive this process: the measured program starts later on the
    // same data and configuration folders.
    services.settings.Set<"Ticker/ShowMode">(1);
    services.settings.Set<"AlwaysInTray">(true);
    const Ref<TUser> account = *services.store.AddAccount("Ann");
    // Port 0 stands for no IMAP. With a port, only the account is set up here, as its messages are
    // on the server.
    if (imapPort > 0) {
        account->Set(AccountProperty::Protocol, static_cast<int>(MailProtocol::Imap));
        account->Set(AccountProperty::MailServer, ImapServer::kHost);
        account->Set(AccountProperty::ImapPort, imapPort);
        account->Set(AccountProperty::ReceiveConnection, 0);
        account->Set(AccountProperty::PlainLoginAllowed, true);
        account->SetUserName(ImapServer::kUser);
        account->SetPassword(ImapServer::kPassword);
        return account->SaveSettings() ? 0 : 1;
    }
    TMailFolder* inbox = services.store.Folders(*account).Inbox();
    std::vector<NewMessage> messages(kMessages);
    for (int i = 0; NewMessage & message : messages) {
        message = NewMessage::FromBytes("From: Bob <bob@example.org>\r\nSubject: Report " +
                                        std::to_string(++i) + "\r\n\r\nText\r\n");
        // Must follow the assignment above, which replaces the whole message with its flags.
        message.flags = isUnread ? 0 : MessageFlag::Read;
    }
    services.selection.SelectFolder(inbox);
    return inbox->Handle()->OpenBase()->AddMessages(messages) ? 0 : 1;
}

// Keeps a program running for as long as the object lives. The constructor starts it and hands it
// the password, WakeUps() measures it, and the destructor ends it.
class Program {
public:
    Program(const QString& path, const QStringList& parameters, int seconds) : seconds_(seconds) {
        process_.setProcessChannelMode(QProcess::ForwardedErrorChannel);
        process_.start(path, parameters);
        process_.write("benchmark\n");
        // QProcess only buffers what is written. As no event loop runs here, this call is what
        // sends the password.
        process_.waitForBytesWritten();
    }
    ~Program() {
        // Asks the program to end and kills it if it doesn't in time. The last wait makes sure
        // that it is gone before another one is started and measured.
        process_.terminate();
        if (!process_.waitForFinished()) process_.kill();
        process_.waitForFinished();
    }
    // Returns -1 if it has ended.
    long WakeUps() {
        ::sleep(seconds_);
        // The first pause lets the start settle. The second lies between the two counts, so their
        // difference covers `seconds_` seconds.
        std::map<QString, long> before = CountWakeUps(process_.processId());
        ::sleep(seconds_);
        long count = 0;
        // A thread that began in between has no earlier count, and before[thread] makes that 0. If
        // one thread goes from 100 to 130 and a new one has 5, the sum is 35. A thread that has
        // ended adds nothing.
        for (const auto& [thread, wakeUps] : CountWakeUps(process_.processId()))
            count += wakeUps - before[thread];
        // Waits for no time at all, but lets QProcess notice that the program has ended, which it
        // can't do by itself without an event loop.
        return process_.waitForFinished(0) ? -1 : count;
    }

private:
    QProcess process_;
    const int seconds_;
};

// Takes a copy, as it sorts the values, and needs at least one. Three values give the second
// smallest, a single one gives itself.
long MedianOf(std::vector<long> values) {
    std::ranges::sort(values);
    return values[values.size() / 2];
}

}

int main(int argc, char** argv) {
    // The benchmark starts itself with these parameters to fill a data folder. This comes before
    // the application object below, because Fill makes its own.
    if (argc == 4 && argv[1] == std::string_view("--fill"))
        return Fill(argv[0], argv[2] == std::string_view("unread"), std::atoi(argv[3]));
    // Text that isn't a number gives 0, which becomes 1 second.
    const int seconds = argc > 1 ? std::max(1, std::atoi(argv[1])) : 20;
    const QCoreApplication application(argc, argv);
    // What follows the seconds is the other program and its parameters. The list is empty if there
    // is none.
    const QStringList other = QCoreApplication::arguments().mid(2);
    const QString own = QCoreApplication::applicationDirPath() + "/../velora";
    ImapServer server("dovecot");
    server.Python("add('INBOX', *map(str, range(" + std::to_string(kMessages) + ")))");

    const struct {
        const char *name, *mail;
        bool usesImap = false, isHidden = false, isLocked = false;
    } cases[] = {
        {"all read", "read"},
        {"unread mail", "unread"},
        {"IMAP, unread mail", "unread", true},
        {"window put away", "unread", false, true},
        {"screen saver on", "unread", false, false, true},
    };
    for (const auto& each : cases) {
        // Each case begins with an empty home. The variables are inherited by the process that
        // fills it and by the programs measured afterwards.
        const auto home = platform::PrivateFolder::Make("velora-bench");
        if (!home) return 1;
        qputenv("XDG_DATA_HOME", (home->Path() / "data").c_str());
        qputenv("XDG_CONFIG_HOME", (home->Path() / "config").c_str());
        QProcess fill;
        fill.setProcessChannelMode(QProcess::ForwardedChannels);
        fill.start(QCoreApplication::applicationFilePath(),
                   {"--fill", each.mail, QString::number(each.usesImap ? server.Port() : 0)});
        fill.write("benchmark\n");
        // Waits without a limit, since the usual 30 seconds might not be enough for filling. This
        // also sends the password written above.
        if (!fill.waitForFinished(-1) || fill.exitCode() != 0) return 1;

        std::vector<long> ours, theirs;
        // The two programs take turns, so that a change in the machine's load affects both alike.
        for (int round = 0; round < (other.isEmpty() ? 1 : kRounds); ++round) {
            const auto count = [&](const QString& path, const QStringList& parameters) {
                // The object ends with this call and takes its program with it, so two measured
                // programs never run at the same time.
                Program program(path, parameters, seconds);
                // Comes after the start, and again for each run. The pause at the beginning of
                // WakeUps() keeps the switch itself out of the count.
                if (each.isLocked) QProcess::execute("xset", {"s", "activate"});
                return program.WakeUps();
            };
            ours.push_back(count(own, QStringList{"/PASSWORD_FD:0", "/NOLOGO"} +
                                          (each.isHidden ? QStringList{"/MIN"} : QStringList())));
            if (!other.isEmpty()) theirs.push_back(count(other.front(), other.mid(1)));
        }
        // The ratio below divides by at least 1, so another program without any wake-ups does no
        // harm: 40 against 0 gives 40.00.
        std::printf("%-18s %6ld wake-ups in %d s", each.name, MedianOf(ours), seconds);
        if (!theirs.empty())
            std::printf(", the other program %ld (ratio %.2f)", MedianOf(theirs),
                        double(MedianOf(ours)) / double(std::max(1L, MedianOf(theirs))));
        std::printf("\n");
        // A case takes a while, and output to a file or pipe would otherwise be held back until
        // the end.
        std::fflush(stdout);
    }
}
