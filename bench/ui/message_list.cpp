// message_list [MESSAGES]
//
// Opens, sorts and filters a folder of 100,000 messages in the real main window, and then lets 20 messages
// arrive each second. Times are elapsed milliseconds up to the painted list, so run it on a quiet machine.

#include <malloc.h>
#include <unistd.h>

#include <QApplication>
#include <QElapsedTimer>
#include <cstdio>
#include <random>
#include <thread>

#include "app/Application.h"
#include "app/MailerForm.h"
#include "core/platform/File.h"
#include "msglist/list/ListTabs.h"
#include "msglist/list/MessageLists.h"
#include "store/folders/MailStore.h"
#include "support/PeakMemory.h"
#include "ui/definitions/Properties.h"
#include "ui/shell/Selection.h"
#include "ui/tree/XTreeView.h"

namespace {

using namespace mailer;
using namespace mailer::msglist;

// Two thirds of the messages reply to a recent one.
NewMessage MakeMessage(int number) {
    static const char* const kWords[] = {"report", "Übersicht", "meeting", "invoice",
                                         "build",  "plan",      "question"};
    // The number alone is the seed, so each run makes the same messages. The first values are
    // dropped because neighbouring seeds give similar ones with this simple generator.
    std::minstd_rand random(number * 7919u + 1);
    random.discard(2);
    const std::string person = std::to_string(random() % 3000);
    // 0 means no parent, as the numbers begin at 1. A draw of 120 makes message 500 reply to 379.
    // For message 50 the result would be negative, so it becomes 0 and the message starts a
    // thread.
    const int parent = random() % 3 == 0 ? 0 : std::max(0, number - 1 - int(random() % 200));
    std::string text =
        "From: Person " + person + " <person" + person + "@example.org>\r\nTo: Ann <ann@example.org>\r\n";
    // Made from the number, so a reply can name its parent without looking it up.
    text += "Message-ID: <" + std::to_string(number) + ".4f1c9a77be@mail.example.org>\r\n";
    if (parent) text += "In-Reply-To: <" + std::to_string(parent) + ".4f1c9a77be@mail.example.org>\r\n";
    text += parent ? "Subject: Re:" : "Subject:";
    for (int word = 0; word < 4; ++word) text += std::string(" ") + kWords[random() % std::size(kWords)];
    NewMessage message =
        NewMessage::FromBytes(text + " " + std::to_string(random() % 9999) + "\r\n\r\nText\r\n");
    // The messages are 100 seconds apart in the order of their numbers, so those that arrive later
    // are also the newest.
    message.received = std::chrono::sys_seconds(std::chrono::seconds(1'600'000'000 + number * 100));
    message.flags = MessageFlag::Read;
    return message;
}

// Sleeps until an event comes and tests the condition only between events. Whatever makes it true
// must therefore also wake the main thread.
void RunUntil(const std::function<bool()>& isDone) {
    while (!isDone()) QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
}

// `start` must either finish its work or have made the model busy when it returns, since the wait
// below ends as soon as the model isn't busy.
void Measure(TMessageListFrame& frame, const char* what, const std::function<void()>& start,
             bool showsFirst = false) {
    QElapsedTimer timer;
    timer.start();
    // Includes the other threads of the process, so this can be more than the elapsed time.
    const std::clock_t processorStart = std::clock();
    start();
    // The same timer goes on afterwards, so the complete time includes painting these first rows.
    if (showsFirst) {
        RunUntil([&] { return frame.Model().GetAcceptedCount() > 0; });
        frame.Tree().viewport()->repaint();
        std::printf("%-28s %5lld ms\n", "first rows", timer.elapsed());
    }
    RunUntil([&] { return !frame.Model().IsBusy(); });
    // Paints before the timer is read, so the time ends with a list that is on screen.
    frame.Tree().viewport()->repaint();
    std::printf("%-28s %5lld ms  (%4ld ms of processor time, %zu messages)\n", what, timer.elapsed(),
                (std::clock() - processorStart) * 1000 / CLOCKS_PER_SEC, frame.Model().GetAcceptedCount());
}

// Adds messages from another thread while the main thread handles events, and reports the longest
// stall. No filter may be active, because the wait below expects each new message to be accepted.
void MeasureArrivals(TMessageListFrame& frame, const Ref<FolderHandle>& folder, int count, const char* what) {
    constexpr int kArrivals = 60;
    TXTreeView& tree = frame.Tree();
    frame.SelectMessage({folder->FolderNumber(), count / 2});
    // Notes the top row by its key, not by its position, since new messages may move rows without
    // moving what the user sees.
    const auto place = [&] {
        return std::pair(frame.CurrentMessage(),
                         tree.Nodes().GetData(tree.Nodes().RowToNode(tree.TopRow())).Key());
    };
    const auto before = place();
    // The new numbers follow the present ones, so a second call doesn't repeat the message ids of
    // the first.
    const auto present = static_cast<int>(frame.Model().GetOfferedCount());
    // The thread uses the locals above by reference. It is declared after them, so it is joined
    // before they go.
    const std::jthread arrivals([&] {
        for (int number = 1; number <= kArrivals; ++number) {
            (void)folder->OpenBase()->AddMessage(MakeMessage(present + number));
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
        }
    });
    QElapsedTimer gap;
    qint64 longest = 0;
    QTimer pulse;
    // Should run about every millisecond. When the main thread is held up, the timer comes late,
    // and the interval since its last run is the stall.
    pulse.callOnTimeout([&] { longest = std::max(longest, gap.restart()); });
    gap.start();
    pulse.start(1);
    RunUntil([&] { return frame.Model().GetAcceptedCount() == std::size_t(present + kArrivals); });
    std::printf("%-28s %5lld ms  longest stall; selection and scroll position %s\n", what, longest,
                place() == before ? "stayed" : "MOVED");
}

}

int main(int argc, char** argv) {
    // At least two, so that the message that MeasureArrivals selects, count / 2, is never number
    // 0.
    const int count = argc > 1 ? std::max(2, std::atoi(argv[1])) : 100'000;
    const auto home = platform::PrivateFolder::Make("velora-bench");
    // Hands over the password through a pipe. The ten bytes fit its buffer, so writing doesn't
    // wait for a reader that doesn't exist yet.
    int password[2];
    if (!home || pipe(password) != 0 || write(password[1], "benchmark\n", 10) != 10) return 1;
    // Keeps a platform that the caller has chosen. This and the folders must be set before the
    // application object is made, which reads them.
    if (qEnvironmentVariableIsEmpty("QT_QPA_PLATFORM")) qputenv("QT_QPA_PLATFORM", "offscreen");
    qputenv("XDG_DATA_HOME", (home->Path() / "data").c_str());
    qputenv("XDG_CONFIG_HOME", (home->Path() / "config").c_str());
    std::string parameter = "/PASSWORD_FD:" + std::to_string(password[0]);
    char* parameters[] = {argv[0], parameter.data(), nullptr};
    int parameterCount = 2;
    Application application(parameterCount, parameters);
    if (!application.Start()) return 1;
    application.Window().resize(1400, 900);

    Services& services = application.GetServices();
    TMessageListFrame& frame = services.interfaces.Find<MessageLists>()->MainFrame();
    const Ref<TUser> account = *services.store.AddAccount("Ann");
    TMailFolder& folder = **services.store.MakeFolder("Large", *account);
    // The inner loop advances the number. 12,000 messages make batches of 5,000, 5,000 and 2,000,
    // so the texts are never all in memory together.
    for (int number = 1; number <= count;) {
        std::vector<NewMessage> batch;
        while (batch.size() < 5000 && number <= count) batch.push_back(MakeMessage(number++));
        if (!folder.Handle()->OpenBase()->AddMessages(batch)) return 1;
    }
    // Shows another folder first, so that selecting the large one below really opens it.
    services.selection.SelectFolder(services.store.Folders(*account).Inbox());
    QCoreApplication::processEvents();
    // Returns the memory freed after making the messages to the system. Otherwise the list could
    // reuse it, and the memory added would look too small.
    malloc_trim(0);

    const double memory = ResidentMegabytes();
    TPropertyCollection& commands = frame.Commands();
    Measure(frame, "open, sorted by date", [&] { services.selection.SelectFolder(&folder); }, true);
    std::printf("%-28s %5.0f MB\n", "memory added", ResidentMegabytes() - memory);
    if (getenv("STOP_AFTER_OPEN")) {
        // _exit() skips destructors and doesn't flush, so the lines printed so far must be written
        // first.
        std::fflush(stdout);
        _exit(0);
    }
    // Leaves 60 more messages in the folder, so the steps after it work on a slightly larger one.
    MeasureArrivals(frame, folder.Handle(), count, "arrivals");
    Measure(frame, "sort by subject", [&] { commands.SetInt("ViewSortBy"_id, ColumnKind::Subject); });
    Measure(frame, "quick filter", [&] { frame.Tabs().SelectSearch("person 12"); });
    // The filter has to go before the arrivals in threads, whose wait counts on all messages being
    // accepted.
    Measure(frame, "remove the filter", [&] { frame.Tabs().SelectAll(); });
    Measure(frame, "thread", [&] { commands.SetInt("ViewThreadBy"_id, int(Threading::References)); });
    MeasureArrivals(frame, folder.Handle(), count, "arrivals in threads");
    Measure(frame, "reload, threaded by subject",
            [&] { frame.SetSource(frame.Lists().Holders().AcquireFolderHolder(folder, true)); });
}
