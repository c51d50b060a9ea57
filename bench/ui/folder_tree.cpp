// Shows the folder pane with 20 accounts of 500 folders each, all expanded, and scrolls through it.

#include <QApplication>
#include <QElapsedTimer>
#include <cstdio>

#include "msglist/FoldersFrame.h"
#include "msglist/selector/FolderView.h"
#include "store/folders/MailStore.h"
#include "support/TestContext.h"
#include "ui/base/Glyphs.h"

using namespace mailer;

int main(int argc, char** argv) {
    QApplication application(argc, argv);
    FollowApplicationColors();
    TestContext test;
    MailStore store(test.context);
    if (!store.Load()) return 1;
    for (int a = 0; a < 20; ++a) {
        FolderTree& tree = store.Folders(**store.AddAccount("Account " + std::to_string(a)));
        // 31 parents with 15 folders each make 31 + 31 × 15 = 496 folders, besides those that the
        // account begins with.
        for (int top = 0; top < 31; ++top) {
            TMailFolder& parent = **tree.Add(tree.Root(), "Project " + std::to_string(top));
            // Without this the folders below would not be rows of the pane, and far fewer would be
            // shown.
            parent.Set(FolderProperty::Expanded, true);
            // The second count runs through 0, 1 and 2, so neighbouring rows differ.
            for (int below = 0; below < 15; ++below)
                (*tree.Add(parent, "Year " + std::to_string(2000 + below)))
                    ->Handle()
                    ->SetCounts({99, below % 3});
        }
    }
    // Finishes the work that the new folders and counts have queued, which would otherwise fall
    // into the measured time.
    test.mainQueue.Drain();
    TFoldersFrame(store).grab(); // creates the tabs' file and loads fonts, as an earlier start has done

    QElapsedTimer timer;
    timer.start();
    TFoldersFrame frame(store);
    frame.resize(340, 900);
    frame.show();
    QApplication::processEvents();
    // Paints at once, so that the time below includes a complete picture.
    frame.repaint();
    std::printf("%d rows on screen after %.1f ms\n", frame.Tree().Nodes().RowCount(),
                timer.nsecsElapsed() / 1e6);

    int pages = 0;
    timer.restart();
    // Moves on by as many rows as fit the pane: with 40 visible rows it stops at 0, 40, 80 and so
    // on. The pane must therefore have its size by now, since a step of 0 would never end.
    for (int row = 0; row < frame.Tree().Nodes().RowCount(); row += frame.Tree().VisibleRows(), ++pages) {
        frame.Tree().ScrollToRow(row);
        // update() could merge several requests into one painting. repaint() paints each page, so
        // dividing by `pages` is right.
        frame.Tree().viewport()->repaint();
    }
    std::printf("%.2f ms to paint a page while scrolling\n", timer.nsecsElapsed() / 1e6 / pages);
}
