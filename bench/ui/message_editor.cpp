// Opens message editors, leaves ten of them idle, and saves a draft with a file of 200 MB while typing.

#include <gtest/gtest.h>

#include <QElapsedTimer>
#include <QEventLoop>
#include <QTimer>
#include <algorithm>
#include <cstdio>
#include <ctime>
#include <fstream>

#include "editor/AttachmentPane.h"
#include "editor/EditorFeature.h"
#include "editor/EditorStoring.h"
#include "support/PeakMemory.h"
#include "support/Program.h"
#include "ui/shell/MessageWindows.h"

using namespace mailer;
using namespace mailer::editor;

namespace {

// Handles events during the wait, unlike a sleep, so timers and painting go on. The timer is bound
// to the loop and can't fire after it is gone.
void Idle(int milliseconds) {
    QEventLoop loop;
    QTimer::singleShot(milliseconds, &loop, &QEventLoop::quit);
    loop.exec();
}

// Counts the processor time of all threads of this process, not the elapsed time.
double CpuMilliseconds() { return 1000.0 * static_cast<double>(std::clock()) / CLOCKS_PER_SEC; }

}

int main(int argc, char** argv) {
    QApplication application(argc, argv);
    const TestFolder home;
    Program program(home);
    if (!program.Started()) return 1;
    Services& services = program.Run().GetServices();
    if (!services.store.AddAccount("Ann")) return 1;
    // A reference, so it shows each editor that is opened later. The newest one is at the back.
    const auto& editors = services.interfaces.Find<EditorFeature>()->OpenEditorList();
    Idle(500);

    QElapsedTimer timer;
    for (int i = 1; i <= 10; ++i) {
        const double before = CpuMilliseconds();
        timer.start();
        services.interfaces.Find<MessageEditors>()->Compose({.fields = {{"To", "bob@example.org"}}});
        editors.back().window->grab();
        // The first editor includes what is loaded only once. The tenth shows the cost of a
        // further one.
        if (i == 1 || i == 10)
            std::printf("editor %d on screen after %lld ms (%.0f ms of CPU)\n", i, timer.elapsed(),
                        CpuMilliseconds() - before);
        Idle(100);
    }
    Idle(1000);
    // Measured after a second of rest, so that opening the last editor isn't included. 30 ms in
    // these 3 s would be one percent of a processor.
    const double before = CpuMilliseconds();
    Idle(3000);
    std::printf("ten idle editors: %.1f ms of CPU in 3 s\n", CpuMilliseconds() - before);

    const std::filesystem::path file = home / "large.bin";
    // resize_file() needs an existing file, so an empty one is made first. It then grows to
    // 209,715,200 bytes that read as zeros, without their being written one by one.
    std::ofstream{file}.close();
    std::filesystem::resize_file(file, 200 << 20);
    TMsgEditor& editor = *editors.back().window;
    // The peak never falls, so the difference printed below is only what saving needed beyond the
    // highest use so far.
    const double peak = PeakMegabytes();
    qint64 longest = 0;
    timer.start();
    editor.Attachments().AttachFiles({file});
    editor.Commands().FindProperty("SaveMessage"_id)->Fire();
    // Types at least one key, even if saving is done at once. The first interval also includes
    // attaching the file and starting to save, as the timer began before them.
    do {
        QTest::keyClick(editor.focusWidget(), Qt::Key_A);
        Idle(10);
        // An undisturbed round takes about 10 ms. Whatever blocks the main thread for longer shows
        // up here.
        longest = std::max(longest, timer.restart());
    } while (editor.Storing().Session().IsBusy());
    std::printf("200 MB attached and saved: at most %lld ms between keys 10 ms apart, %.0f MB more memory\n",
                longest, PeakMegabytes() - peak);
    return editor.Storing().LastFailure().empty() ? 0 : 1;
}
