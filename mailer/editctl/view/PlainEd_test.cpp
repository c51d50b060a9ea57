#include "editctl/view/PlainEd.h"

#include <gtest/gtest.h>

#include <QAccessible>
#include <QApplication>
#include <QClipboard>
#include <QMenu>
#include <QMimeData>
#include <QScrollBar>
#include <QShortcut>
#include <QSignalSpy>
#include <QTest>

#include "ui/widgets/DragAndDrop.h"

namespace mailer::editctl {
namespace {

struct PlainEd : testing::Test {
    TPlainEdW editor;
    quint64 time = 0;

    void SetUp() override {
        editor.resize(400, 200);
        editor.show();
        QApplication::clipboard()->setText("before");
    }
    void Keys(const char* sequence) {
        for (const QString& key : QString(sequence).split(u' '))
            QTest::keySequence(&editor, QKeySequence(key));
    }
    QPoint At(TextPos position) {
        const QRect cell = editor.View().PositionToRect(position).value();
        return {cell.left() + 1, cell.center().y()};
    }
    void Mouse(QEvent::Type type, TextPos position, Qt::KeyboardModifiers keys = {}) {
        QMouseEvent event(type, At(position), At(position),
                          type == QEvent::MouseMove ? Qt::NoButton : Qt::LeftButton, Qt::LeftButton, keys);
        event.setTimestamp(time += 10);
        QApplication::sendEvent(editor.viewport(), &event);
    }
    void Drag(TextPos from, TextPos to, Qt::KeyboardModifiers keys = {},
              QEvent::Type press = QEvent::MouseButtonPress) {
        Mouse(press, from, keys);
        Mouse(QEvent::MouseMove, to, keys);
        Mouse(QEvent::MouseButtonRelease, to, keys);
    }
    void Click(TextPos position, Qt::KeyboardModifiers keys = {}) { Drag(position, position, keys); }
    Qt::DropAction DropAt(TextPos position, const QMimeData& data) {
        const Qt::DropActions allowed = Qt::CopyAction | Qt::MoveAction;
        QDragEnterEvent enter(At(position), allowed, &data, Qt::LeftButton, {});
        QDropEvent drop(At(position), allowed, &data, Qt::LeftButton, {});
        QApplication::sendEvent(editor.viewport(), &enter);
        QApplication::sendEvent(editor.viewport(), &drop);
        return drop.isAccepted() ? drop.dropAction() : Qt::IgnoreAction;
    }
    std::string Text() { return editor.GetText().remove(u'\r').toStdString(); }
    std::string Selected() { return editor.GetSelText().remove(u'\r').toStdString(); }
};

TEST_F(PlainEd, KeysRunTheirCommands) {
    const std::pair<const char*, const char*> cases[] = {
        {"Ctrl+Shift+Right Ctrl+X End Ctrl+V", "twoone \nthree"},
        {"Ctrl+K B Right Right Ctrl+K Ctrl+K Ctrl+K Y", "e two\nthree"},
        {"Ctrl+K X Del", "ne two\nthree"},
        {"Alt+Shift+Right Alt+Shift+Down Ctrl+X Right Right Ctrl+V", "neo two\nhrtee"},
        {"Ctrl+Y Ctrl+Z Ctrl+Shift+Z", "three"},
        {"1 Ctrl+Z Ctrl+Y Ctrl+Y", "1one two\nthree"},
        {"1 Down Ctrl+Z Ctrl+Y", "1one two\nthree"},
        {"Ins 1 Ins 2 Tab", "12      ne two\nthree"},
        {"Right Shift+Return", "o\nne two\nthree"},
        {"Ctrl+A Ctrl+[", "ONE TWO\nTHREE"},
    };
    for (const auto& [keys, expected] : cases) {
        editor.SetText(u"one two\r\nthree");
        editor.Caret().SetSelectionKind(SelectionKind::Stream);
        Keys(keys);
        EXPECT_EQ(Text(), expected) << keys;
    }
}

TEST_F(PlainEd, LettersOfARussianLayoutRunTheSameCommands) {
    editor.SetText(u"one two");
    const auto press = [&](int key, quint32 place, Qt::KeyboardModifiers keys) {
        QKeyEvent event(QEvent::KeyPress, key, keys, place, 0, 0, QString(QChar(key)));
        QApplication::sendEvent(&editor, &event);
    };
    press(Qt::Key_K, 45, Qt::ControlModifier); // Qt translates it.
    press(0x0415, 28, {});                     // T
    EXPECT_EQ(Selected(), "one");
    press(0x041A, 27, Qt::AltModifier); // R
    EXPECT_EQ(Text().front(), ' ');
}

TEST_F(PlainEd, AReadOnlyControlChangesNothingAndLeavesKeysToItsWindow) {
    editor.SetText(u"text");
    editor.activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&editor, 60'000));
    const QSignalSpy windowDelete(new QShortcut(QKeySequence("Del"), &editor), &QShortcut::activated);
    const QSignalSpy tabs(&editor, &TPlainEdW::TabPressed);
    Keys("Del");
    editor.SetReadOnly(true);
    Keys("1 Del Ctrl+Z Tab Ctrl+A Ctrl+X Ctrl+V");
    EXPECT_TRUE(editor.ExecCommand("DeleteLine"));
    EXPECT_EQ(Text(), "ext");
    EXPECT_EQ(windowDelete.count(), 1);
    EXPECT_EQ(tabs.count(), 1);
}

TEST_F(PlainEd, ReadingGoesOnFromTheRowsInView) {
    editor.SetText(QString("line\n").repeated(100));
    editor.SetReadOnly(true);
    struct {
        const char* key;
        int least, most;
    } const cases[] = {{"Down", 50, 52}, {"Up", 48, 49}, {"PgDown", 55, 70}, {"PgUp", 30, 45}};
    for (const auto& [key, least, most] : cases) {
        editor.Caret().SetPosition({0, 0});
        editor.View().SetTopLine(50);
        Keys(key);
        EXPECT_GE(editor.View().TopLine(), least) << key;
        EXPECT_LE(editor.View().TopLine(), most) << key;
    }
}

TEST_F(PlainEd, EscapeRemovesTheMarksOfASearchBeforeItClosesTheWindow) {
    editor.SetText(u"one");
    editor.activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&editor, 60'000));
    const QSignalSpy closes(new QShortcut(QKeySequence("Esc"), &editor), &QShortcut::activated);
    ASSERT_TRUE(editor.Search().FindAll({.text = u"one"}).ValueOr(false));
    Keys("Esc");
    EXPECT_TRUE(editor.Search().Matches().empty());
    EXPECT_EQ(closes.count(), 0);
    Keys("Esc");
    EXPECT_EQ(closes.count(), 1);
}

TEST_F(PlainEd, AClickThatSlipsMovesNoSelectedText) {
    const int usual = QApplication::startDragDistance();
    QApplication::setStartDragDistance(20); // as a trembling hand may need it
    editor.SetText(u"one two");
    Click({0, 5});
    Drag({0, 5}, {0, 5}, {}, QEvent::MouseButtonDblClick);
    EXPECT_EQ(Selected(), "two");
    time += 10'000;
    Drag({0, 5}, {0, 6});
    EXPECT_EQ(Selected(), "");
    QApplication::setStartDragDistance(usual);
}

TEST_F(PlainEd, TheMouseSelectsStretchesWordsLinesAndRectangles) {
    editor.SetText(u"one two three\nfour five six\nseven");
    Drag({0, 1}, {1, 2});
    EXPECT_EQ(Selected(), "ne two three\nfo");
    Drag({2, 0}, {2, 3}, Qt::ControlModifier);
    EXPECT_EQ(Selected(), "ne two three\nfosev");
    Click({0, 5});
    EXPECT_EQ(Selected(), "");
    Drag({0, 5}, {0, 9}, {}, QEvent::MouseButtonDblClick);
    EXPECT_EQ(Selected(), "two three");
    Click({0, 5});
    EXPECT_EQ(Selected(), "one two three\n");
    Drag({1, 1}, {2, 3}, Qt::AltModifier);
    EXPECT_EQ(Selected(), "ou\nev\n");
    // After a pause, the third press may begin to drag the word.
    Click({1, 5});
    Mouse(QEvent::MouseButtonDblClick, {1, 5});
    Mouse(QEvent::MouseButtonRelease, {1, 5});
    time += QApplication::doubleClickInterval();
    Mouse(QEvent::MouseButtonPress, {1, 5});
    EXPECT_EQ(Selected(), "five");
    Mouse(QEvent::MouseButtonRelease, {1, 5});
    EXPECT_EQ(Selected(), "four five six\n");
}

TEST_F(PlainEd, AClickThatOnlyFocusesStillChoosesAPlaceInTheText) {
    editor.SetText(u"one\n\ntwo");
    editor.SetOption(EditOption::FocusClickMovesCaret, false);
    const std::pair<QPoint, TextPos> clicks[] = {
        {At({0, 2}), {0, 2}},
        {{200, At({1, 0}).y()}, {1, 0}},
        {{2, At({2, 0}).y()}, {2, 0}},                     // in the margin
        {{200, editor.viewport()->height() - 5}, {2, 0}}}; // below the text
    const auto focusByClick = [this](QPoint place, Qt::FocusReason reason = Qt::MouseFocusReason,
                                     Qt::KeyboardModifiers keys = {}) {
        QFocusEvent focus(QEvent::FocusIn, reason);
        QApplication::sendEvent(&editor, &focus);
        QTest::mouseClick(editor.viewport(), Qt::LeftButton, keys, place);
    };
    for (const auto& [place, caret] : clicks) {
        focusByClick(place);
        EXPECT_EQ(editor.Caret().Position(), caret);
    }
    editor.Caret().SetPosition({0, 0});
    editor.ExecCommand("SelectLine");
    focusByClick(clicks[3].first, Qt::ActiveWindowFocusReason);
    QTest::mouseDClick(editor.viewport(), Qt::LeftButton, {}, clicks[3].first);
    EXPECT_EQ(Selected(), "");
    EXPECT_EQ(editor.Caret().Position(), TextPos(0, 0));
    focusByClick(clicks[3].first, Qt::ActiveWindowFocusReason, Qt::ShiftModifier);
    EXPECT_EQ(Selected(), "one\n\ntwo");

    // A finger gives the focus at once, but presses only when it leaves the screen. With a mouse, a later
    // press is another click.
    QFocusEvent focus(QEvent::FocusIn, Qt::MouseFocusReason);
    QPointingDevice* finger = QTest::createTouchDevice();
    const auto focusAndPress = [&](const auto& press) {
        editor.Caret().SetPosition({0, 0});
        QApplication::sendEvent(&editor, &focus);
        QCoreApplication::processEvents();
        press();
        return editor.Caret().Position();
    };
    EXPECT_EQ(focusAndPress([&] {
                  QTest::touchEvent(&editor, finger).press(0, clicks[3].first, editor.viewport());
                  QTest::touchEvent(&editor, finger).release(0, clicks[3].first, editor.viewport());
              }),
              TextPos(0, 0));
    EXPECT_EQ(
        focusAndPress([&] { QTest::mouseClick(editor.viewport(), Qt::LeftButton, {}, clicks[3].first); }),
        TextPos(2, 3));

    QApplication::sendEvent(&editor, &focus);
    QTest::mousePress(editor.viewport(), Qt::LeftButton, {}, clicks[3].first);
    Mouse(QEvent::MouseMove, {2, 0});
    EXPECT_EQ(Selected(), "two");
}

TEST_F(PlainEd, ARightClickChoosesThePlaceForPasting) {
    editor.SetText(u"one two\n\nlast");
    Click({0, 0});
    Drag({0, 0}, {0, 0}, {}, QEvent::MouseButtonDblClick);
    Keys("Ctrl+C");
    const int right = editor.viewport()->width() - 20;
    const std::pair<QPoint, const char*> places[] = {
        {{right, At({1, 0}).y()}, "one two\none\nlast"},
        {{right, At({2, 0}).y()}, "one two\none\nlastone"},
        {At({0, 4}), "one onetwo\none\nlastone"},
        {{right, editor.viewport()->height() - 5}, "one oneonetwo\none\nlastone"}}; // below the text
    for (const auto& [place, text] : places) {
        QTest::mouseClick(editor.viewport(), Qt::RightButton, {}, place);
        editor.ExecCommand("Paste");
        EXPECT_EQ(Text(), text);
    }
}

TEST_F(PlainEd, ARightClickChoosesThePlaceForTyping) {
    for (const auto& [key, text] :
         {std::pair("1", "one t1wo"), {"Backspace", "one wo"}, {"Del", "one to"}, {"Shift+Del", " two"}}) {
        editor.SetText(u"one two");
        editor.Caret().Select(TextSpan::OnLine(0, 0, 3));
        QTest::mouseClick(editor.viewport(), Qt::RightButton, {}, At({0, 5}));
        Keys(key);
        EXPECT_EQ(Text(), text);
    }
}

TEST_F(PlainEd, APersistentSelectionStaysWhileTheUserTypesElsewhere) {
    editor.SetOption(EditOption::PersistentSelection, true);
    editor.SetOption(EditOption::OverwriteSelection, false);
    editor.SetText(u"one two");
    editor.Caret().Select(TextSpan::OnLine(0, 0, 3));
    Keys("End 1 Backspace 2");
    EXPECT_EQ(Text(), "one two2");
    EXPECT_EQ(editor.GetSelText(), "one");
}

TEST_F(PlainEd, LinksOpenWithCtrlOrInAReadOnlyControl) {
    editor.SetText(u"see https://example.org/a, now");
    const QSignalSpy clicks(&editor, &TPlainEdW::LinkClicked);
    Click({0, 8});
    EXPECT_EQ(clicks.count(), 0);
    Click({0, 8}, Qt::ControlModifier);
    editor.SetReadOnly(true);
    for (const int column : {3, 24, 25}) Click({0, column});
    ASSERT_EQ(clicks.count(), 2);
    EXPECT_EQ(clicks[1][0].toString(), "https://example.org/a");
}

TEST_F(PlainEd, DroppedTextKeepsTheSelectedTextAndDroppedFilesGoToTheOwner) {
    editor.SetText(u"one two");
    editor.Caret().Select(TextSpan::OnLine(0, 0, 3));
    QStringList files;
    editor.GetTextTarget().AddProcessor(
        FilesProcessor([&](const QStringList& dropped, const Drop&) { files = dropped; }), 10);
    QMimeData data;
    data.setText("new ");
    EXPECT_EQ(DropAt({0, 4}, data), Qt::CopyAction);
    data.setUrls({QUrl::fromLocalFile("/a.txt")});
    EXPECT_EQ(DropAt({0, 0}, data), Qt::CopyAction);
    EXPECT_EQ(Text(), "one new two");
    EXPECT_EQ(files, QStringList{"/a.txt"});
}

TEST_F(PlainEd, AnInputMethodShowsItsTextBeforeCommittingIt) {
    editor.SetText(u"ab");
    Keys("Right");
    const QImage before = editor.grab().toImage();
    QInputMethodEvent composing("にほ", {});
    QApplication::sendEvent(&editor, &composing);
    EXPECT_EQ(Text(), "ab");
    EXPECT_NE(editor.grab().toImage(), before);
    QInputMethodEvent commit, correction;
    commit.setCommitString("日本");
    correction.setCommitString("記", -1, 1);
    QApplication::sendEvent(&editor, &commit);
    QApplication::sendEvent(&editor, &correction);
    EXPECT_EQ(Text(), "a日記b");
    EXPECT_EQ(editor.inputMethodQuery(Qt::ImCursorPosition).toInt(), 3);
}

TEST_F(PlainEd, ComposedTextThatFillsAnotherRowMovesTheNextLine) {
    editor.SetWordWrap(true);
    editor.SetReadOnly(false);
    const QString word(40, u'w');
    editor.SetText(QString(word + "\nnext"));
    Keys("End");
    QInputMethodEvent composing(u' ' + word, {}), commit;
    commit.setCommitString(u' ' + word);
    QApplication::sendEvent(&editor, &composing);
    const QImage composed = editor.grab().toImage();
    const QVariant place = editor.inputMethodQuery(Qt::ImCursorRectangle);
    QApplication::sendEvent(&editor, &commit);
    EXPECT_EQ(editor.Caret().Position(), (TextPos{0, 81}));
    EXPECT_EQ(editor.inputMethodQuery(Qt::ImCursorRectangle), place);
    const QRect next = editor.View().PositionToRect({1, 0}).value();
    EXPECT_EQ(composed.copy(next), editor.grab().toImage().copy(next));
}

TEST_F(PlainEd, PointsAndPositionsAgreeInEveryKindOfLine) {
    editor.SetText(QString("a😀e\u0301b\nשלום עולם\n") + QString("0123456789").repeated(20'000));
    editor.Caret().SetVirtualSpace(true);
    for (const TextPos position :
         {TextPos{0, 1}, {0, 3}, {0, 5}, {0, 12}, {1, 2}, {1, 6}, {2, 4096}, {2, 123'456}, {2, 200'000}}) {
        editor.Caret().SetPosition(position);
        EXPECT_TRUE(editor.View().GetTextRect().contains(At(position))) << position.column;
        EXPECT_EQ(editor.View().PointToPosition(At(position)).nearest, position) << position.column;
    }
    editor.Caret().SetPosition({});
    EXPECT_GT(At({1, 2}).x(), At({1, 6}).x());
}

TEST_F(PlainEd, WrappingChangesRowsButNotTextOrPositions) {
    editor.UseEmailText();
    editor.SetWordWrap(true);
    const QString text = "> " + QString("word ").repeated(40) + "\r\n" + QString(300, u'a');
    editor.SetText(text);
    Keys("Shift+Down");
    const TextPos secondRow = editor.Caret().Position();
    EXPECT_TRUE(secondRow.line == 0 && secondRow.column > 2 && secondRow.column % 5 == 2);
    EXPECT_NEAR(At(secondRow).x(), At({0, 2}).x(), 1);
    EXPECT_EQ(editor.View().RowAt({1, 0}).end.column, 300);
    editor.View().ScrollTo({1, 0});
    EXPECT_GT(editor.horizontalScrollBar()->maximum(), 0);

    editor.resize(700, 200);
    EXPECT_EQ(editor.GetSelText(), text.left(secondRow.column));
    EXPECT_GT(editor.View().RowAt({0, 0}).end.column, secondRow.column);
    Keys("Del Ctrl+A");
    EXPECT_EQ(editor.GetSelText(), text);
}

TEST_F(PlainEd, ScrollingReachesBothEndsOfATextWithEstimatedHeights) {
    editor.SetWordWrap(true);
    editor.SetText((QString("wwwwwwwwwwwwwwwwwwwwwwwwwwwwwwww ").repeated(5) + "\n").repeated(5000) + "end");
    QScrollBar& bar = *editor.verticalScrollBar();
    bar.setValue(bar.maximum());
    EXPECT_TRUE(editor.View().GetTextRect().contains(At({5000, 0})));
    EXPECT_FALSE(editor.View().ScrollPages(1));
    editor.AppendText(u"\nmore\nand more");
    EXPECT_TRUE(editor.View().GetTextRect().contains(At({5002, 0})));
    bar.setValue(bar.maximum() / 2);
    const int middle = editor.View().TopLine();
    EXPECT_NEAR(middle, 2500, 50);
    editor.AppendText(u"\nlast");
    EXPECT_EQ(editor.View().TopLine(), middle);
    Keys("Ctrl+Home");
    EXPECT_FALSE(editor.View().ScrollRows(-1));
}

TEST_F(PlainEd, TheContextMenuOffersWhatCanBeDone) {
    const auto enabledItems = [&] {
        QContextMenuEvent event(QContextMenuEvent::Keyboard, {}, {});
        QApplication::sendEvent(&editor, &event);
        const std::unique_ptr<QMenu> menu(editor.findChild<QMenu*>());
        QStringList names;
        for (const QAction* action : menu->actions())
            if (action->isEnabled() && !action->isSeparator()) names << action->objectName();
        return names.join(u' ').toStdString();
    };
    Keys("1 Ctrl+A");
    EXPECT_EQ(enabledItems(), "undo cut copy paste delete selectall");
    editor.SetReadOnly(true);
    EXPECT_EQ(enabledItems(), "copy selectall");
}

TEST_F(PlainEd, ScreenReadersGetTheText) {
    editor.SetText(u"one 😀\ntwo words");
    QAccessibleInterface& accessible = *QAccessible::queryAccessibleInterface(&editor);
    QAccessibleTextInterface& text = *accessible.textInterface();
    int start = 0, end = 0;
    EXPECT_EQ(text.textAtOffset(4, QAccessible::CharBoundary, &start, &end), "😀");
    EXPECT_EQ(text.textAfterOffset(0, QAccessible::LineBoundary, &start, &end), "two words");
    EXPECT_EQ(text.textAtOffset(12, QAccessible::WordBoundary, &start, &end), "words");
    text.addSelection(start, end);
    EXPECT_EQ(Selected(), "words");
    Keys("x");
    EXPECT_EQ(Text(), "one 😀\ntwo x");
    EXPECT_EQ(text.offsetAtPoint(text.characterRect(8).center()), 8);
    accessible.editableTextInterface()->deleteText(0, 7);
    EXPECT_EQ(accessible.text(QAccessible::Value), "two x");
}

}
}
