// delete_folder [COUNT]
//
// Moves a folder of received mail into the Trash and out again, and deletes it, while the folder pane is on
// screen. Shows how long each keeps the main thread busy, and how long the deletion then takes in the
// background.

#include <QApplication>
#include <chrono>
#include <cstdio>

#include "msglist/FoldersFrame.h"
#include "store/accounts/ReceivedList.h"
#include "store/folders/DeletedBases.h"
#include "store/folders/MailStore.h"
#include "support/TestContext.h"
#include "ui/base/Glyphs.h"

using namespace mailer;

int main(int argc, char** argv) {
    QApplication application(argc, argv);
    FollowApplicationColors();
    // A word that isn't a number gives 0, and the folder then stays empty.
    const int count = argc > 1 ? std::atoi(argv[1]) : 100'000;
    TestContext test;
    MailStore store(test.context);
    if (!store.Load()) return 1;
    const Ref<TUser> account = *store.AddAccount("Ann");
    TMailFolder& folder = **store.MakeFolder("Club", *account);
    // Dividing one duration by another gives a plain number, here the whole days since 1970.
    const std::int64_t today = test.clock.NowSeconds().time_since_epoch() / std::chrono::days(1);
    std::vector<std::string> lines;
    // Adds the mail in batches, so that only one batch of about 20 MB is in memory at a time. With
    // 25,000 messages the batches begin at 0, 10,000 and 20,000, and min() cuts the last one to
    // 5,000.
    for (int begun = 0; begun < count; begun += 10'000) {
        std::vector<NewMessage> messages;
        for (int i = begun; i < std::min(count, begun + 10'000); ++i) {
            messages.push_back(NewMessage::FromBytes("From: Ann <ann@example.org>\r\nSubject: Message " +
                                                     std::to_string(i) + "\r\n\r\n" +
                                                     std::string(2000, 'x')));
            messages.back().serverId = "0000" + std::to_string(i) + "5e6f7a8b";
            messages.back().received = test.clock.NowSeconds();
            // The account's list of retrieved mail gets the same server id as the message, so the
            // two can be matched.
            lines.push_back(LineOf({.day = today, .uidl = messages.back().serverId}));
        }
        if (!folder.Handle()->OpenBase()->AddMessages(messages)) return 1;
    }
    if (!account->Retrieved().Add(lines)) return 1;

    TFoldersFrame frame(store);
    frame.resize(340, 900);
    frame.show();
    // Runs the work queued for the main thread first, then the events that this caused, and paints
    // last, so that the pane shows the final state. repaint() paints before it returns.
    const auto update = [&] {
        test.mainQueue.Drain();
        QApplication::processEvents();
        frame.repaint();
    };
    // Gets the first display out of the way, so that it doesn't count towards the first
    // measurement.
    update();
    const auto measure = [&](const char* what, auto&& work) {
        const auto start = std::chrono::steady_clock::now();
        // The braces also accept a result that converts to bool only explicitly, such as a Status.
        const bool done{work()};
        // Belongs to the measured time: the user waits for the repainted pane too.
        update();
        const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
        std::printf("%-22s %6.1f ms%s\n", what, time.count(), done ? "" : " (failed)");
    };
    FolderTree& tree = folder.Tree();
    // The order matters. Each step begins where the one before left the folder, and after Remove()
    // nothing may use `folder` any more.
    measure("into the Trash", [&] { return tree.Move(folder, *tree.Trash()); });
    measure("out of the Trash", [&] { return tree.Move(folder, tree.Root()); });
    measure("deletion", [&] { return tree.Remove(folder); });
    // Waits for what the deletion left to do. The comma makes the result true, so this line never
    // says that it failed.
    measure("in the background", [] { return AwaitDeletedBases(), true; });
}
