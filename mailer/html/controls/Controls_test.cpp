/*
 * Tests the form grid and the printed pictures of form controls. The grid tests call THtmlGrid
 * directly and also send it keys and clicks, then compare the current cell, the values and the
 * signals. Calls inherited from QTableWidget, such as setCurrentCell, count the marker and number
 * columns too, so the first data column is 2 there. The last test paints each kind of control onto
 * an image and compares pixels.
 */
#include <gtest/gtest.h>

#include <QHeaderView>
#include <QLineEdit>
#include <QPainter>
#include <QTest>

#include "html/controls/Drawing.h"
#include "html/controls/HtmlGrid.h"

namespace mailer::html {
namespace {

const QList<THtmlGrid::Column> kColumns = {{"item", "Item"}, {"price", "Price"}};

TEST(HtmlGrid, LoadsAndListsValues) {
    THtmlGrid grid(kColumns, 5);
    // Fills row 0 with "" and " ", leaves row 1 empty and puts "a" into row 2. Rows 3 and 4 get
    // nothing.
    grid.LoadValues({"", " ", "", "", "a"});
    EXPECT_EQ(grid.GetValues(THtmlGrid::Rows::All).size(), 10);
    // Row 0 is listed although it is blank, row 1 is left out, and row 2 gives "a" and "".
    EXPECT_EQ(grid.GetValues(THtmlGrid::Rows::FirstAndFilled), (QStringList{"", " ", "a", ""}));
    grid.TrimEmptyRows();
    // Rows 4 and 3 go. Row 2 holds "a" and ends the trimming, which also keeps the empty row 1.
    EXPECT_EQ(grid.DataRowCount(), 3);
    grid.setCurrentCell(2, 2);
    grid.SetCurrentCell("b");
    EXPECT_TRUE(grid.SetCellByName("PRICE", "1"));
    EXPECT_FALSE(grid.SetCellByName("other", "2"));
    EXPECT_EQ(grid.GetValues(THtmlGrid::Rows::Filled), (QStringList{"b", "1"}));
}

TEST(HtmlGrid, KeysStayAmongTheDataCells) {
    THtmlGrid grid(kColumns, 2);
    grid.show();
    grid.setCurrentCell(0, 2);
    // The first Tab leads to column 3, the second past the two fixed columns of row 1 to its
    // column 2.
    for (int i = 0; i < 2; ++i) QTest::keyClick(&grid, Qt::Key_Tab);
    EXPECT_EQ(grid.currentRow(), 1);
    EXPECT_EQ(grid.currentColumn(), 2);
    QTest::keyClick(&grid, Qt::Key_Backtab);
    EXPECT_EQ(grid.currentRow(), 0);
    EXPECT_EQ(grid.currentColumn(), 3);

    grid.setCurrentCell(1, 3);
    QTest::keyClick(&grid, '7');
    QTest::keyClick(grid.viewport()->findChild<QLineEdit*>(), Qt::Key_Tab);
    EXPECT_EQ(grid.currentRow(), 1); // What is typed next must not replace the first cell.
    EXPECT_EQ(grid.GetValues(THtmlGrid::Rows::Filled).back(), "7");
}

TEST(HtmlGrid, ReportsWhatTheUserDoes) {
    THtmlGrid grid(kColumns, 2);
    QStringList events;
    QObject::connect(&grid, &THtmlGrid::RowAdded, [&] { events << "added"; });
    QObject::connect(&grid, &THtmlGrid::RowDeleted,
                     [&](int row) { events << QString("deleted %1").arg(row); });
    QObject::connect(&grid, &THtmlGrid::CellEdited, [&](const QString& text, int row, const QString& name) {
        events << QString("%1 %2=%3").arg(name).arg(row).arg(text);
    });
    grid.LoadValues({"a", "1", "b", "2"});
    grid.show();

    // The plain click goes first, as it does when a user double-clicks.
    const auto doubleClick = [](QWidget* widget, QPoint point) {
        QTest::mouseClick(widget, Qt::LeftButton, {}, point);
        QTest::mouseDClick(widget, Qt::LeftButton, {}, point);
    };
    const QPoint marker = grid.visualItemRect(grid.item(0, 0)).center();
    doubleClick(grid.horizontalHeader()->viewport(), marker);
    doubleClick(grid.viewport(), marker);
    // Row 0 has been deleted by now, so this is the price of "b".
    grid.setCurrentCell(0, 3);
    QTest::keyClick(&grid, '7');
    // Moving the current cell closes the editor and commits the 7, which is what causes the last
    // event.
    grid.setCurrentCell(1, 2);

    // The values from LoadValues are missing here because the grid does not report its own writes.
    EXPECT_EQ(events.join(", ").toStdString(), "added, deleted 0, price 0=7");
    EXPECT_EQ(grid.GetValues(THtmlGrid::Rows::All), (QStringList{"b", "7", "", ""}));
    EXPECT_EQ(grid.item(1, 1)->text(), "2");
}

TEST(HtmlGrid, OpensNoEditorBehindAList) {
    THtmlGrid grid(kColumns, 2);
    grid.show();
    QWidget list(&grid, Qt::Popup);
    QObject::connect(&grid, &THtmlGrid::CellDoubleClicked, &list, &QWidget::show);
    const QPoint cell = grid.visualRect(grid.model()->index(0, 2)).center();
    QTest::mouseClick(grid.viewport(), Qt::LeftButton, {}, cell);
    QTest::mouseDClick(grid.viewport(), Qt::LeftButton, {}, cell);
    EXPECT_TRUE(list.isVisible());
    EXPECT_FALSE(grid.viewport()->findChild<QLineEdit*>());
}

TEST(PrintedControls, ShowTheirStateInsideTheTarget) {
    using enum PrintedControl::Kind;
    // Twice the control size used below, so the scaled control fills the target exactly. It covers
    // x from 10 to 169 and y from 10 to 69, and the strips compared last lie outside that.
    const QRect target(10, 10, 160, 60);
    const auto print = [&](const PrintedControl& control) {
        QImage page(200, 100, QImage::Format_RGB32);
        page.fill(Qt::green);
        QPainter painter(&page);
        DrawPrintedControl(painter, target, control);
        return page;
    };
    for (const auto kind : {Edit, Memo, Button, ComboBox, CheckBox, RadioButton, ListBox}) {
        const QImage empty = print({.kind = kind, .size = {80, 30}});
        // The text has more lines than fit, so it would show below the target if it were not
        // clipped.
        const QImage filled = print(
            {.kind = kind, .text = QString("many words\n").repeated(9), .isChecked = true, .size = {80, 30}});
        EXPECT_NE(empty.copy(target), filled.copy(target)) << static_cast<int>(kind);
        EXPECT_EQ(empty.copy(171, 0, 29, 100), filled.copy(171, 0, 29, 100));
        EXPECT_EQ(empty.copy(0, 71, 200, 29), filled.copy(0, 71, 200, 29));
    }
}

}
}
