#include <gtest/gtest.h>

#include <QAbstractItemView>
#include <QApplication>
#include <QClipboard>
#include <QComboBox>
#include <QDropEvent>
#include <QLineEdit>
#include <QListWidget>
#include <QPlainTextEdit>
#include <QScrollArea>
#include <QScrollBar>
#include <QSignalSpy>
#include <QTest>

#include "ui/widgets/ButtonEdit.h"
#include "ui/widgets/ColorGroupLook.h"
#include "ui/widgets/DragAndDrop.h"
#include "ui/widgets/FingerScrolling.h"
#include "ui/widgets/Gauge.h"
#include "ui/widgets/HistoryCombo.h"
#include "ui/widgets/ShortcutEdit.h"
#include "ui/widgets/SpinEdit.h"
#include "ui/widgets/TypeAhead.h"

namespace mailer {
namespace {

void Activate(QWidget& window) {
    window.show();
    window.activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&window, 60'000));
}

TEST(SpinEdit, MarksAndCorrectsWhatIsOutOfRange) {
    const struct {
        int low, high;
        const char* typed;
        bool marked;
        int result;
    } cases[] = {{1, 10, "25", true, 10}, {1, 10, "7", false, 7}, {3, 10, "1", true, 3},
                 {0, 0, "-5x", false, 5}, {1, 10, "\b", true, 4}, {0, 0, "99999999999", true, INT_MAX}};
    for (const auto& c : cases) {
        TXSpinEdit spin;
        spin.SetLimits(c.low, c.high);
        spin.setValue(4);
        Activate(spin);
        const QLineEdit& field = *spin.findChild<QLineEdit*>();
        const auto isMarked = [&] { return field.palette().text() != spin.palette().text(); };
        spin.selectAll();
        QTest::keyClicks(&spin, c.typed);
        EXPECT_EQ(isMarked(), c.marked) << c.typed;
        EXPECT_EQ(spin.Value(), c.result) << c.typed;
        spin.clearFocus();
        EXPECT_EQ(spin.text(), QString::number(c.result)) << c.typed;
        EXPECT_FALSE(isMarked()) << c.typed;
    }
}

TEST(FingerScrolling, AFingerScrollsAndTaps) {
    ScrollByFinger();
    QPlainTextEdit text(QStringLiteral("one two\n").repeated(100));
    text.resize(200, 200);
    Activate(text);
    QPointingDevice* finger = QTest::createTouchDevice();
    const auto touch = [&](QPoint from, QPoint to) {
        QTest::touchEvent(&text, finger).press(0, from, &text);
        for (int step = 1; step <= 4; ++step)
            QTest::touchEvent(&text, finger).move(0, from + (to - from) * step / 4, &text);
        QTest::touchEvent(&text, finger).release(0, to, &text);
    };
    // The second movement would otherwise drag what the first one has selected.
    for (int scrolled = 0, swipe = 0; swipe < 2; ++swipe) {
        touch({50, 150}, {50, 50});
        EXPECT_GT(text.verticalScrollBar()->value(), scrolled);
        EXPECT_FALSE(text.textCursor().hasSelection());
        scrolled = text.verticalScrollBar()->value();
    }
    touch({50, 50}, {50, 50});
    EXPECT_GT(text.textCursor().blockNumber(), 0);
    EXPECT_EQ(text.toPlainText(), QStringLiteral("one two\n").repeated(100));

    // The page follows the finger, also from a control that has nothing to scroll.
    QScrollArea page;
    auto* memo = new QPlainTextEdit;
    memo->setMinimumSize(1000, 1000);
    page.setWidget(memo);
    page.resize(200, 200);
    Activate(page);
    QTest::touchEvent(&page, finger).press(0, {150, 150}, &page);
    QTest::touchEvent(&page, finger).move(0, {110, 90}, &page);
    QTest::touchEvent(&page, finger).release(0, {100, 50}, &page);
    EXPECT_EQ(memo->pos(), QPoint(-50, -100));

    // A finger is never quite still.
    QListWidget list;
    list.addItem(QStringLiteral("one"));
    list.item(0)->setCheckState(Qt::Unchecked);
    Activate(list);
    const QPoint check = list.visualItemRect(list.item(0)).topLeft() + QPoint(10, 8);
    QTest::touchEvent(&list, finger).press(0, check, list.viewport());
    QTest::touchEvent(&list, finger).move(0, check + QPoint(2, 1), list.viewport());
    QTest::touchEvent(&list, finger).release(0, check + QPoint(1, 1), list.viewport());
    EXPECT_EQ(list.item(0)->checkState(), Qt::Checked);

    // The hand rests on the screen.
    QTest::touchEvent(&list, finger).press(0, check, list.viewport());
    QTouchEvent cancel(QEvent::TouchCancel, finger);
    QCoreApplication::sendEvent(list.windowHandle(), &cancel);
    QTest::touchEvent(&list, finger).release(0, check, list.viewport());
    EXPECT_EQ(list.item(0)->checkState(), Qt::Checked);

    // A drop-down list that it has opened must not scroll.
    QComboBox box;
    for (int entry = 0; entry < 100; ++entry) box.addItem(QString::number(entry));
    Activate(box);
    const QPoint arrow = box.rect().center();
    QTest::touchEvent(&box, finger).press(0, arrow, &box);
    QTest::touchEvent(&box, finger).move(0, arrow + QPoint(1, 1), &box);
    EXPECT_TRUE(box.view()->isVisible());
    EXPECT_EQ(box.view()->verticalScrollBar()->value(), 0);
    QTest::touchEvent(&box, finger).release(0, arrow, &box);
}

TEST(ButtonEdit, OnlyItsShortcutClicksTheButton) {
    TXButtonEdit edit;
    const QSignalSpy clicks(&edit, &TXButtonEdit::ButtonClicked);
    QTest::keyClick(&edit, Qt::Key_Return);
    EXPECT_EQ(clicks.size(), 0);
    QTest::keyClick(&edit, Qt::Key_Enter, Qt::ControlModifier | Qt::KeypadModifier);
    EXPECT_EQ(clicks.size(), 1);
}

TEST(Gauge, ShowsLargeAmounts) {
    TJoxGauge gauge;
    ASSERT_TRUE(gauge.SetLimits(0, 1000));
    gauge.SetProgress(333.5);
    EXPECT_FALSE(gauge.SetLimits(5, 4));
    EXPECT_EQ(gauge.PercentDone(), 33);
    gauge.SetLimits(0, std::int64_t(5) << 40);
    gauge.SetProgress(double(std::int64_t(4) << 40));
    EXPECT_EQ(gauge.value() * 5, gauge.maximum() * 4);
    gauge.SetLimits(0, 5'242'880);
    EXPECT_EQ(gauge.text(), QLocale().toString(5.0, 'f', 1) + 'M');
    EXPECT_EQ(gauge.PercentDone(), 100);

    gauge.SetProgress(0);
    gauge.SetAnimated(true);
    gauge.SetProgress(1000);
    gauge.SetProgress(2000);
    EXPECT_LT(gauge.Progress(), 2000);
    EXPECT_TRUE(QTest::qWaitFor([&] { return gauge.Progress() == 2000; }, 60'000));
}

TEST(HistoryCombo, DeleteInTheOpenListForgetsAnEntry) {
    const auto history = std::make_shared<TInputHistory>();
    HistoryCombo combo;
    combo.FillCombo(history, "Find");
    for (const char* text : {"one", "two", "three"}) {
        combo.setEditText(text);
        combo.AddFromCombo();
    }
    Activate(combo);
    QTest::keyClick(&combo, Qt::Key_Delete); // The list is closed.
    combo.showPopup();
    combo.view()->setCurrentIndex(combo.model()->index(1, 0));
    QTest::keyClick(combo.view(), Qt::Key_Delete, Qt::ShiftModifier);
    QTest::keyClick(combo.view(), Qt::Key_Delete);
    EXPECT_EQ(history->GetHistory("Find"), (std::vector<std::string>{"three", "one"}));
    EXPECT_EQ(combo.view()->currentIndex().data(), "one");
}

TEST(ShortcutEditor, CapturesKeysAndHasACommandMode) {
    TXShortcutEditor editor;
    int commands = 0;
    editor.onCommandKey = [&](QKeyCombination key) { return key.key() == Qt::Key_Insert && ++commands; };
    QTest::keyClick(&editor, Qt::Key_Control);
    EXPECT_TRUE(editor.ShortCut().isEmpty());
    QTest::keyClick(&editor, Qt::Key_Tab, Qt::ControlModifier);
    for (const Qt::Key key : {Qt::Key_Escape, Qt::Key_Insert}) QTest::keyClick(&editor, key);
    EXPECT_EQ(commands, 1);
    EXPECT_EQ(CodeOfKey(editor.ShortCut()), 0x4009);
    for (const Qt::Key key : {Qt::Key_Escape, Qt::Key_Escape}) QTest::keyClick(&editor, key);
    EXPECT_EQ(editor.ShortCut(), QKeySequence(Qt::Key_Escape));

    for (const auto& [key, name] :
         {std::pair(Qt::Key_QuoteDbl, "Ctrl+Shift+2"), {Qt::Key_5, "Ctrl+Shift+5"}}) {
        QKeyEvent press(QEvent::KeyPress, key, Qt::ControlModifier | Qt::ShiftModifier, 11, 0, 0);
        QCoreApplication::sendEvent(&editor, &press);
        EXPECT_EQ(editor.ShortCut(), QKeySequence(name));
    }

    const std::pair<int, const char*> codes[] = {
        {0x6052, "Ctrl+Shift+R"}, {0x8073, "Alt+F4"},   {34, "PgDown"}, {40, "Down"}, {46, "Del"},
        {109, "Num+-"},           {180, "Launch Mail"}, {191, "/"},     {221, "]"}};
    for (const auto& [code, name] : codes) {
        EXPECT_EQ(KeyOfCode(code), QKeySequence(name)) << name;
        EXPECT_EQ(CodeOfKey(QKeySequence(name)), code) << name;
    }
}

TEST(TypeAhead, FallsBackToTheLastTextThatMatches) {
    QLineEdit field;
    auto* search =
        new TQSearching(field, [](const QString& text) { return QString("about").startsWith(text); });
    QTest::keyClicks(&field, "abxy");
    search->SearchNow();
    EXPECT_EQ(field.text(), "ab");
    QTest::keyClicks(&field, "oz");
    EXPECT_TRUE(QTest::qWaitFor([&] { return field.text() == "abo"; }, 60'000));
}

TEST(ColorGroupLook, UsesTheColoursOfTheRowsState) {
    TColorGroup group;
    group.colors[int(RowState::Normal)].text = 0x0000FF;
    group.colors[int(RowState::Inactive)].background = 0xFF0000;
    group.useCustomFontSize = true;
    group.customFontSize = 24; // too small to count
    const QFont base = QApplication::font();
    TreeLook look;
    ApplyColorGroup(group, true, base, look);
    EXPECT_EQ(look.color, QColor(Qt::red));
    EXPECT_EQ(look.selectedBackground, QColor(Qt::blue));
    EXPECT_TRUE(look.font->bold());
    look.states = xdsFocusOn;
    ApplyColorGroup(group, false, base, look);
    EXPECT_FALSE(look.selectedBackground.isValid());
    EXPECT_EQ(GetTextHeight(group, base), QFontMetrics(base).height());
    group.customFontSize = 200;
    EXPECT_GT(GetTextHeight(group, base), QFontMetrics(base).height() * 3 / 2);
}

TEST(DragAndDrop, KeysChooseAmongTheAllowedEffects) {
    const Qt::DropActions all = Qt::CopyAction | Qt::MoveAction | Qt::LinkAction;
    EXPECT_EQ(ChooseDropEffect({}, all, Qt::MoveAction), Qt::MoveAction);
    EXPECT_EQ(ChooseDropEffect({}, Qt::CopyAction, Qt::MoveAction), Qt::CopyAction);
    EXPECT_EQ(ChooseDropEffect(Qt::ShiftModifier, all, Qt::CopyAction), Qt::MoveAction);
    EXPECT_EQ(ChooseDropEffect(Qt::ShiftModifier | Qt::ControlModifier, all, Qt::CopyAction), Qt::LinkAction);
    EXPECT_EQ(ChooseDropEffect(Qt::ControlModifier, {}, Qt::CopyAction), Qt::IgnoreAction);
}

TEST(DragAndDrop, FilesAreWrittenOnlyAtTheDrop) {
    const QStringList paths = {"/tmp/a b#1.txt", "/tmp/ü\n.eml"};
    int written = 0;
    const TDropFileSource source([&] { return ++written, paths; });
    QListWidget list;
    for (int i = 0; i < 200; ++i) list.addItem("row");
    Activate(list);
    QStringList asked, dropped;
    auto* target = new TDropTarget(list);
    target->AddProcessor(FilesProcessor([&](const QStringList& files, const Drop&) { dropped = files; }), 5);
    for (const int priority : {5, -1})
        target->AddProcessor(
            {[](const QMimeData&) { return true; },
             [&, priority](const Drop&) { return asked << QString::number(priority), false; }},
            priority);

    const QPoint edge(20, list.viewport()->height() - 2);
    QDragEnterEvent enter(edge, Qt::CopyAction, &source, Qt::LeftButton, {});
    QApplication::sendEvent(list.viewport(), &enter);
    EXPECT_TRUE(enter.isAccepted());
    EXPECT_TRUE(QTest::qWaitFor([&] { return list.verticalScrollBar()->value() > 0; }, 60'000));
    EXPECT_EQ(written, 0);
    QDropEvent drop(edge, Qt::CopyAction, &source, Qt::LeftButton, {});
    QApplication::sendEvent(list.viewport(), &drop);
    EXPECT_EQ(dropped, paths);
    EXPECT_EQ(asked, QStringList{"-1"});
    EXPECT_EQ(DroppedFiles(source), paths);
    EXPECT_EQ(written, 1);

    auto* cut = new QMimeData;
    cut->setUrls({QUrl::fromLocalFile("/tmp/cut")});
    cut->setData("x-special/gnome-copied-files", "cut\nfile:///tmp/cut");
    QApplication::clipboard()->setMimeData(cut);
    EXPECT_EQ(target->PasteFromClipboard(), Qt::MoveAction);
    EXPECT_EQ(dropped, QStringList{"/tmp/cut"});
}

}
}
