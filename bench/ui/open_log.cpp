// open_log [MEGABYTES]
//
// Measures how long the log viewer takes to show the end of a large account log. Run it with
// QT_QPA_PLATFORM=offscreen where there is no display.

#include <QElapsedTimer>
#include <cstdio>
#include <cstdlib>
#include <ctime>

#include "support/Program.h"
#include "ui/shell/Selection.h"

using namespace mailer;

// Fills the log of a new account with copies of one block of lines, then fires the log command
// twice, first with the option for marked lines off and then on. Writing the log and selecting the
// Inbox come before the clocks start, so neither is in the figures. Each pass prints elapsed and
// CPU time and closes the log window before the next begins.
int main(int argc, char** argv) {
    const QApplication application(argc, argv);
    const int megabytes = argc > 1 ? std::atoi(argv[1]) : 200;
    const TestFolder home;
    Program program(home);
    MailStore& store = program.Run().Store();
    const Ref<TUser> account = *store.AddAccount("Ann");
    std::string block;
    while (block.size() < 1 << 20)
        block += ">04.05.2026 10:00:00: FETCH - Received message from bob@example.org (2345 bytes)\r\n";
    {
        const auto file =
            store.Context().files.Open(account->GetFile(DataFiles::AccountLog), platform::OpenMode::Create);
        // A block is 12,788 lines of 82 bytes, or 1,048,616 bytes, so i = 3 writes at offset
        // 3,145,848 and the blocks join without gaps.
        for (int i = 0; i < megabytes; ++i)
            if (!file || !(*file)->WriteAt(i * block.size(), block)) return 1;
    }
    program.Run().GetSelection().SelectFolder(store.Folders(*account).Inbox());
    QCoreApplication::processEvents();

    for (const bool markedOnly : {false, true}) {
        account->Set(AccountProperty::LogWindowOption, markedOnly);
        QElapsedTimer timer;
        timer.start();
        const std::clock_t before = std::clock();
        program.Window().ListCommands().FindProperty("AccountViewLog"_id)->Fire();
        QCoreApplication::processEvents();
        std::printf("%d MB, %s lines: %lld ms, %ld ms of CPU\n", megabytes, markedOnly ? "marked" : "all",
                    timer.elapsed(), (std::clock() - before) * 1000 / CLOCKS_PER_SEC);
        for (QWidget* window : QApplication::topLevelWidgets())
            if (window->objectName() == "TLogForm") window->close();
    }
}
