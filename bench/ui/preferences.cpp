// Opens the preferences for the first time, and then shows each of its pages.

#include <gtest/gtest.h>

#include <QElapsedTimer>
#include <QTreeWidget>
#include <cstdio>
#include <ctime>

#include "support/Modal.h"
#include "support/Program.h"
#include "ui/shell/Preferences.h"

using namespace mailer;

// Times the preferences dialog from the call that opens it to its first painting, and then each
// page in turn; the main window is painted beforehand so that its own first painting is not
// counted.
int main(int argc, char** argv) {
    QApplication application(argc, argv);
    const TestFolder home;
    Program program(home);
    if (!program.Started()) return 1;
    program.Window().grab();

    QElapsedTimer timer;
    timer.start();
    std::clock_t start = std::clock();
    // Both clocks restart here, so a line covers only the step since the previous report: grab()
    // paints, and then the report closes that span.
    const auto report = [&](const QString& what) {
        std::printf("%-28s %4lld ms, %4ld ms of CPU\n", qPrintable(what), timer.restart(),
                    (std::clock() - start) * 1000 / CLOCKS_PER_SEC);
        start = std::clock();
    };
    WhenOpen([&](QWidget& dialog) {
        dialog.grab();
        report("dialog on screen");
        auto* tree = dialog.findChild<QTreeWidget*>("tvTree");
        for (QTreeWidgetItemIterator node(tree); *node; ++node) {
            tree->setCurrentItem(*node);
            dialog.grab();
            report((*node)->text(0));
        }
        dialog.close();
    });
    OpenPreferences(program.Run().GetServices().interfaces, PreferencePage::General, &program.Window());
}
