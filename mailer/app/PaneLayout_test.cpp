/*
 * Checks in all seven layouts that dragged splitters keep their positions when the viewer is
 * hidden and shown again, and when a record carries them to a second window of the same size.
 */
#include "app/PaneLayout.h"

#include <gtest/gtest.h>

#include <QSplitter>

namespace mailer {
namespace {

struct Window {
    Window() {
        layout.resize(1000, 700);
        layout.show();
    }
    std::array<QRect, 3> Places() const {
        std::array<QRect, 3> places;
        // A pane in the inner splitter has a position relative to that splitter, so it is mapped
        // to the layout.
        for (int i = 0; i < 3; ++i) places[i] = {panes[i]->mapTo(&layout, QPoint()), panes[i]->size()};
        return places;
    }
    QWidget* panes[3] = {new QWidget, new QWidget, new QWidget}; // folders, list, viewer
    PaneLayout layout{panes[0], panes[1], panes[2]};
};

TEST(PaneLayout, SplittersStayWhereTheyWereDragged) {
    for (int way = 0; way < 7; ++way) {
        SCOPED_TRACE(way);
        Window window;
        window.layout.Arrange(way);
        const auto usual = window.Places();
        for (auto* splitter : window.layout.findChildren<QSplitter*>()) {
            const QList<int> sizes = splitter->sizes();
            splitter->setSizes({sizes[0] + 40, sizes[1] - 40});
        }
        const auto dragged = window.Places();
        EXPECT_NE(dragged, usual);

        window.layout.ShowViewer(false);
        // Taken while the viewer is hidden, so it must hold the size the viewer would return to.
        const std::string record = window.layout.ToRecord();
        EXPECT_EQ(record.size(), 116u);
        window.layout.ShowViewer(true);
        EXPECT_EQ(window.Places(), dragged);

        Window later;
        later.layout.Arrange(way);
        // A changed first byte spoils the mark, and the record must then have no effect.
        later.layout.FromRecord(std::string(record).replace(0, 1, "x"));
        EXPECT_EQ(later.Places(), usual);
        later.layout.FromRecord(record);
        EXPECT_EQ(later.Places(), dragged);
    }
}

}
}
