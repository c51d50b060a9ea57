// step_messages [MESSAGES]
//
// Shows 10,000 varied messages, a fifth of them damaged, in the real main window, and then some hostile ones.
// A stall is the longest time for which the main thread served no events. Times are elapsed milliseconds, so
// run it on a quiet machine. Under strace, "leak" must appear in no opened path, and nothing may connect.

#include <unistd.h>

#include <QApplication>
#include <QBuffer>
#include <QDeadlineTimer>
#include <QElapsedTimer>
#include <QTimer>
#include <algorithm>
#include <cstdio>
#include <fstream>
#include <random>

#include "app/Application.h"
#include "app/MailerForm.h"
#include "core/platform/File.h"
#include "crypto/Hash.h"
#include "crypto/TemporaryFile.h"
#include "store/folders/MailStore.h"
#include "ui/shell/Selection.h"
#include "viewer/ViewFrame.h"

namespace {

using namespace mailer;

// Stores generated messages in a new account and steps the real viewer through them, timing each
// from the request to the painted result. It then switches messages faster than it waits for them,
// saves a 200 MB attachment while watching memory, and loads the hostile messages. The waiting
// goes through one helper that serves events and returns the longest stall. Messages are made from
// their number, so a run can be repeated.
std::string Repeat(std::string_view text, std::size_t times) {
    std::string repeated;
    while (times--) repeated += text;
    return repeated;
}

// Starts with header lines, so the result can finish the headers of a message or serve as a part
// inside a multipart one.
std::string Png() {
    QImage picture(800, 600, QImage::Format_RGB32);
    picture.fill(Qt::darkCyan);
    QBuffer file;
    picture.save(&file, "PNG");
    return "Content-Type: image/png; name=a.png\r\nContent-Transfer-Encoding: base64\r\n\r\n" +
           crypto::Base64(file.data().toStdString());
}

// Picks one of eight bodies, two of them plain text. The bodies begin with either the blank line
// that ends the headers or more header lines, so they can follow the subject directly. They are
// static because building them for each message would be slow.
std::string MakeMessage(int number) {
    static const std::string text =
        "\r\n" +
        Repeat("> A quoted line of ordinary length, https://example.org/page\r\nAn answer :-)\r\n", 30);
    static const std::string mixed = "Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n";
    static const std::string bodies[] = {
        text,
        text,
        "Content-Type: text/html\r\n\r\n<link rel=stylesheet href=file:///leak.css><meta http-equiv=refresh "
        "content='0;url=http://127.0.0.1:9/leak'><style>@import "
        "'http://127.0.0.1:9/leak';@font-face{font-family:f;src:url(file:///leak.ttf)}</style>"
        "<iframe src=file:///leak.html></iframe><img src=file:///leak.png><img src=/leak.png><table "
        "background=http://127.0.0.1:9/leak.png>" +
            Repeat("<tr><td><img src=http://127.0.0.1:9/leak.gif><td><h2>News</h2>Some <b>words</b> about it",
                   30),
        mixed + text + "\r\n--b\r\n" + Png() +
            "\r\n--b\r\nContent-Type: application/pdf; name=a.pdf\r\n\r\n%PDF\r\n--b--",
        Png(),
        "Content-Type: text/rtf\r\n\r\n{\\rtf1 " + Repeat("{\\b bold} text\\par ", 50) + "}",
        "Content-Type: text/enriched\r\n\r\n" + Repeat("<bold>bold</bold> text\r\n\r\n", 50),
        "Content-Type: message/rfc822\r\n\r\nSubject: inner\r\n" + text,
    };
    // The seed depends only on the number. The first values of this generator follow the seed
    // closely, so two are thrown away.
    std::minstd_rand random(number * 7919u + 1);
    random.discard(2);
    std::string raw = "From: Person <p" + std::to_string(number) +
                      "@example.org>\r\nTo: " + Repeat("Ann <ann@example.org>, ", 1 + random() % 12) +
                      "\r\nSubject: Message " + std::to_string(number) + "\r\n" +
                      bodies[random() % std::size(bodies)];
    // Numbers 0, 5, 10 and so on get 20 random bytes at random places, headers included. A place
    // can be hit twice.
    for (int faults = number % 5 ? 0 : 20; faults > 0; --faults)
        raw[random() % raw.size()] = static_cast<char>(random());
    return raw;
}

// `field` is "VmRSS:" for the present size or "VmHWM:" for the peak.
double Megabytes(std::string_view field) {
    std::ifstream status("/proc/self/status");
    double kilobytes = 0;
    for (std::string word; status >> word;)
        if (word == field) status >> kilobytes;
    return kilobytes / 1000;
}

// Serves events until the condition holds, and returns the longest stall.
double RunUntil(const std::function<bool()>& isDone) {
    // The tick wakes the loop about every millisecond, so the condition is checked often and
    // waiting in a quiet loop does not pass for a stall.
    QTimer tick;
    tick.start(1);
    double stall = 0;
    for (QElapsedTimer timer; !isDone(); stall = std::max(stall, timer.nsecsElapsed() / 1e6)) {
        timer.start();
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
        // processEvents() leaves deleteLater() objects alone when no event loop runs, so without
        // this they would pile up. Their deletion counts towards the stall.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
    return stall;
}

double RunFor(int milliseconds) {
    const QDeadlineTimer end(milliseconds);
    return RunUntil([&] { return end.hasExpired(); });
}

}

int main(int argc, char** argv) {
    // At least 10 are needed: count / 5 is a divisor below, and messages[1] is used at the end.
    const int count = argc > 1 ? std::atoi(argv[1]) : 10'000;
    const auto home = platform::PrivateFolder::Make("step-messages");
    int ends[2];
    // Six bytes fit into the pipe, so writing does not block although nobody reads yet. The write
    // end is closed next, so the reader meets the end of input after the password.
    if (!home || count < 10 || ::pipe(ends) != 0 || ::write(ends[1], "bench\n", 6) < 0) return 1;
    ::close(ends[1]);
    qputenv("XDG_DATA_HOME", home->Path().c_str());
    qputenv("XDG_CONFIG_HOME", home->Path().c_str());
    std::string password = "/PASSWORD_FD:" + std::to_string(ends[0]);
    char* parameters[] = {argv[0], password.data(), nullptr};
    int parameterCount = 2;
    Application application(parameterCount, parameters);
    if (!application.Start()) return 1;
    application.Window().resize(1280, 900);
    Services& services = application.GetServices();
    services.settings.Set<"Viewer/UseVeloraHtmlViewer">(true);
    viewer::TMsgViewFrame& frame = *services.interfaces.Find<viewer::ViewerEnvironment>()->frames.front();
    const Ref<FolderHandle> folder =
        services.store.Folders(**services.store.AddAccount("Ann")).Inbox()->Handle();
    const auto store = [&](const NewMessage& message) {
        return MessageId{folder->FolderNumber(), *folder->OpenBase()->AddMessage(message)};
    };
    // Waits until the viewer names this message as the shown one. The result is the longest stall,
    // not the loading time.
    const auto show = [&](MessageId message) {
        frame.LoadMessage(message);
        return RunUntil([&] { return frame.ShownMessage() == message; });
    };

    std::vector<MessageId> messages;
    for (int number = 0; number < count; ++number)
        messages.push_back(store(NewMessage::FromBytes(MakeMessage(number))));
    std::vector<double> times;
    for (const MessageId message : messages) {
        QElapsedTimer timer;
        timer.start();
        show(message);
        frame.repaint();
        times.push_back(timer.nsecsElapsed() / 1e6);
        // For 10,000 messages this prints after every 2,000, so growth in memory shows.
        if (times.size() % (count / 5) == 0)
            std::printf("%6zu shown: %.0f MB\n", times.size(), Megabytes("VmRSS:"));
    }
    std::ranges::sort(times);
    // With 10,000 sorted times these are entries 5,000, 9,900 and the last.
    std::printf("to the screen: median %.1f ms, 99%% %.1f ms, worst %.1f ms\n", times[count / 2],
                times[count * 99 / 100], times.back());

    double stall = 0;
    for (int step = 0; step < 100; ++step) {
        // Unlike show(), this does not wait for the message, so a new selection can arrive while
        // the previous one is still loading.
        services.selection.SetMessages(messages[step % count], 1, {});
        stall = std::max(stall, RunFor(30));
    }
    // The last 200 ms catch stalls from loads that are still under way.
    std::printf("held key: stall %.0f ms\n", std::max(stall, RunFor(200)));

    const auto big = crypto::WriteTemporaryFile([](OutputStream& output) {
        Status status = output.Write(
            "Content-Type: application/zip; name=big.zip\r\nContent-Transfer-Encoding: base64\r\n\r\n");
        // 17,544 lines of 76 characters are 1,333,344, which decode to 1,000,008 bytes, so 200
        // blocks make about 200 MB. Writing them one at a time keeps the whole out of memory.
        const std::string block = Repeat(std::string(76, 'A') + "\r\n", 17'544);
        for (int megabyte = 0; status && megabyte < 200; ++megabyte) status = output.Write(block);
        return status;
    });
    const MessageId large = store({.raw = *big});
    // Writing 5 resets the peak that VmHWM reports to the present size, so the figure below leaves
    // out earlier peaks.
    std::ofstream("/proc/self/clear_refs") << "5";
    const double before = Megabytes("VmRSS:");
    show(large);
    const auto saved = SaveAttachment(*frame.Attachments().at(0), home->Path(), IfExists::Number);
    std::printf("showing and saving %.0f MB: %.1f MB more memory\n", std::filesystem::file_size(*saved) / 1e6,
                Megabytes("VmHWM:") - before);

    std::string nested;
    // The closing x keeps one boundary from being the start of another, as b1 would be of b10. No
    // part is ever closed.
    for (int level = 0; level < 10'000; ++level)
        nested += "Content-Type: multipart/mixed; boundary=b" + std::to_string(level) + "x\r\n\r\n--b" +
                  std::to_string(level) + "x\r\n";
    const std::pair<const char*, std::string> hostile[] = {
        {"10,000 nested parts", nested},
        {"10,000 nested messages", Repeat("Content-Type: message/rfc822\r\n\r\n", 10'000)},
        {"10,000 attachments",
         "Content-Type: multipart/mixed; boundary=b\r\n\r\n" +
             Repeat("--b\r\nContent-Type: text/plain; name=a.txt\r\n\r\nx\r\n", 10'000)},
        {"50,000 recipients",
         Repeat("To: " + Repeat("Ann <ann@example.org>, ", 1000) + "\r\n", 50) + "\r\ntext"},
        {"60,000 x 60,000 picture",
         "Content-Type: image/gif\r\nContent-Transfer-Encoding: "
         "base64\r\n\r\nR0lGODlhYOpg6gAAACwAAAAAYOpg6gACADs="},
        {"50 MB of text", "\r\n" + Repeat("A line of fifty characters, more or less, here.\r\n", 1'000'000)},
        {"50 MB of HTML", "Content-Type: text/html\r\n\r\n" +
                              Repeat("<p>A paragraph of <b>fifty</b> characters.</p>\r\n", 1'050'000)},
    };
    for (const auto& [name, raw] : hostile) {
        stall = show(store(NewMessage::FromBytes(raw)));
        // Work can go on after the message counts as shown, so events are served for longer: five
        // seconds for the two 50 MB texts and one for the others.
        stall = std::max(stall, RunFor(raw.size() > 10'000'000 ? 5000 : 1000));
        // Message 1 is undamaged, so the second figure is the cost of getting rid of the hostile
        // one.
        std::printf("%-26s stall %4.0f ms, leaving it %4.0f ms\n", name, stall, show(messages[1]));
    }
}
