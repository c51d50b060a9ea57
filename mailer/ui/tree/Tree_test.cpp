#include <gtest/gtest.h>

#include <QAccessible>
#include <QApplication>
#include <QDropEvent>
#include <QLineEdit>
#include <QMimeData>
#include <QMouseEvent>
#include <QScrollBar>
#include <QShortcut>
#include <QSignalSpy>
#include <QTest>
#include <QUrl>
#include <algorithm>
#include <chrono>

#include "ui/tree/CheckListBox.h"
#include "ui/tree/XTreeView.h"

namespace mailer {
namespace {

std::string Rows(const TXTVNodes& nodes) {
    std::string text;
    for (int row = 0; row < nodes.RowCount(); ++row) {
        const TreeNode node = nodes.RowToNode(row);
        text += std::string(nodes.GetLevel(node) - 1, '.') + char(nodes.GetData(node).Key());
        if (nodes.IsSelected(node)) text += '+';
        if (nodes.GetFocused() == node) text += '*';
    }
    return text;
}

// "a.b.c" as the rows: a with the children b and c; "ab" side by side.
void Fill(TXTVNodes& nodes, std::string_view tree) {
    TreeUpdate update(nodes);
    nodes.Clear();
    std::vector<TreeNode> parents{kNoNode};
    std::size_t level = 0;
    for (const char c : tree) {
        if (c == '.') {
            ++level;
            continue;
        }
        parents.resize(level + 1);
        parents.push_back(nodes.AddChild(parents[level], NodeData(std::uint64_t(c))));
        level = 0;
    }
    nodes.Expand(kNoNode);
}

TreeNode Node(const TXTVNodes& nodes, char name) {
    return nodes.FindNodeByData(NodeData(std::uint64_t(name)));
}

TEST(TreeNodes, ChangesKeepRowsLevelsFocusAndSelection) {
    using Change = void (*)(TXTVNodes&);
    const struct {
        const char* name;
        const char* before;
        char selected;
        Change change;
        const char* after;
    } cases[] = {
        {"insert in the middle", "a.bc", 'c',
         [](TXTVNodes& n) { n.InsertBefore(Node(n, 'c'), NodeData(std::uint64_t('x'))); }, "a.bxc+*"},
        {"delete the focused", "abc", 'b', [](TXTVNodes& n) { n.DeleteNode(Node(n, 'b')); }, "ac+*"},
        {"delete the last", "a.b.cd", 'd', [](TXTVNodes& n) { n.DeleteNode(Node(n, 'd')); }, "a.b.c+*"},
        {"delete around the focus", "a.b..cd", 'c', [](TXTVNodes& n) { n.DeleteNode(Node(n, 'a')); }, "d+*"},
        {"delete everything", "a", 'a', [](TXTVNodes& n) { n.DeleteNode(Node(n, 'a')); }, ""},
        {"collapse over the focus", "a.b..cd", 'c', [](TXTVNodes& n) { n.Collapse(Node(n, 'a')); }, "a+*d"},
        {"move under another", "a.bcd", 'b',
         [](TXTVNodes& n) {
             EXPECT_TRUE(n.MoveNode(Node(n, 'a'), Node(n, 'c'), TXTVNodes::MoveAs::Child));
             EXPECT_FALSE(n.MoveNode(Node(n, 'c'), Node(n, 'b'), TXTVNodes::MoveAs::Child));
         },
         "c.a..b+*d"},
        {"move up and down", "abcd", 'a',
         [](TXTVNodes& n) {
             n.MoveNode(Node(n, 'a'), Node(n, 'c'), TXTVNodes::MoveAs::Sibling);
             EXPECT_EQ(Rows(n), "bca+*d");
             n.MoveNode(Node(n, 'd'), Node(n, 'b'), TXTVNodes::MoveAs::Sibling);
         },
         "dbca+*"},
        {"sort all levels", "c.z.ya", 'z',
         [](TXTVNodes& n) {
             n.SortChildren(kNoNode, true, [](NodeData a, NodeData b) { return a.Key() < b.Key(); });
         },
         "ac.y.z+*"},
        {"assign a new list", "a.bcde", 'd',
         [](TXTVNodes& n) {
             std::vector<NodeData> list;
             for (const char c : {'d', 'x', 'a'}) list.push_back(NodeData(std::uint64_t(c)));
             n.AssignChildren(kNoNode, list);
         },
         "d+*xa.b"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        TXTVNodes nodes;
        Fill(nodes, c.before);
        nodes.SelectNode(Node(nodes, c.selected));
        c.change(nodes);
        EXPECT_EQ(Rows(nodes), c.after);
        std::size_t selected = 0;
        nodes.ForEachNode([&](TreeNode node) { return selected += nodes.IsSelected(node), true; });
        EXPECT_EQ(nodes.SelectedCount(), selected);
    }
}

TEST(TreeNodes, ARangeSelectsOnlyGroupsThatItCovers) {
    TXTVNodes nodes;
    Fill(nodes, "a.b.cd.e.f");
    for (const char heading : {'a', 'd'}) nodes.SetFullRow(Node(nodes, heading), true);
    nodes.SelectRow(2, TXTVNodes::Select::SelectAndFocus);
    for (const auto& [row, selected] : {std::pair(4, "a.b.c+d.e+*.f"),
                                        {5, "a.b.c+d+.e+.f+*"},
                                        {1, "a.b+*.c+d.e.f"},
                                        {0, "a+*.b+.c+d.e.f"}}) {
        nodes.SelectRow(row, TXTVNodes::Select::SelectAndFocus, Qt::ShiftModifier);
        EXPECT_EQ(Rows(nodes), selected);
    }
    nodes.SelectAll();
    nodes.SelectRow(4, TXTVNodes::Select::SelectAndFocus, Qt::ControlModifier);
    EXPECT_EQ(Rows(nodes), "a+.b+.c+d.e*.f+") << "The heading would still represent the row.";
    for (const auto& [from, to, selected] :
         {std::tuple(0, 3, "a+.b+.c+d+*.e.f"), {3, 0, "a+*.b+.c+d+.e.f"}, {3, 3, "a.b.cd+*.e.f"}}) {
        nodes.SelectRow(from, TXTVNodes::Select::SelectAndFocus);
        nodes.SelectRow(to, TXTVNodes::Select::SelectAndFocus, Qt::ShiftModifier);
        EXPECT_EQ(Rows(nodes), selected);
    }
}

TEST(TreeNodes, RefusedExpansionChangesNothing) {
    TXTVNodes nodes;
    Fill(nodes, "a.bc");
    nodes.Collapse(kNoNode);
    nodes.allowExpand = [](TreeNode, NodeData) { return false; };
    EXPECT_FALSE(nodes.Expand(Node(nodes, 'a')));
    EXPECT_EQ(Rows(nodes), "ac");
}

TEST(TreeNodes, SearchGoesOnceRound) {
    TXTVNodes nodes;
    Fill(nodes, "a.bcd");
    const auto order = [&](char start, bool backwards, bool skip) {
        std::string seen;
        nodes.SearchRows(Node(nodes, start), backwards, skip, [&](TreeNode node) {
            seen += char(nodes.GetData(node).Key());
            return false;
        });
        return seen;
    };
    EXPECT_EQ(order('c', false, false), "cdab");
    EXPECT_EQ(order('d', false, true), "abcd");
    EXPECT_EQ(order('b', true, true), "adcb");
    EXPECT_EQ(order('?', true, true), "dcba");
}

class WordColumns : public TXTVColumns {
public:
    explicit WordColumns(std::vector<QString>& words) : words_(words) {}
    QString GetText(TreeNode, NodeData data, int columnId) const override {
        return columnId == 1 ? words_[data.Key()] : QString::number(data.Key());
    }
    std::unique_ptr<TXTInplaceEditor> GetEditor(QWidget& parent, TreeNode, NodeData data,
                                                int columnId) override {
        if (columnId != 1) return nullptr;
        return std::make_unique<TXTInplaceTextEditor>(parent, words_[data.Key()],
                                                      [this, data](const QString& text) {
                                                          if (!text.isEmpty()) words_[data.Key()] = text;
                                                          return !text.isEmpty();
                                                      });
    }

private:
    std::vector<QString>& words_;
};

class TreeView : public testing::Test {
protected:
    void SetUp() override {
        view.setObjectName("words");
        view.SetColumns(std::make_unique<WordColumns>(words));
        view.Columns().AddColumn(1, 200, "Word");
        view.Columns().AddColumn(2, 80, "Number");
        view.resize(400, 200);
        view.show();
        view.activateWindow();
        view.setFocus();
        ASSERT_TRUE(QTest::qWaitForWindowActive(&view));
    }
    void Add(std::initializer_list<const char*> list) {
        TreeUpdate update(view.Nodes());
        for (const char* word : list) {
            words.push_back(word);
            view.Nodes().AddChild(kNoNode, NodeData(words.size() - 1));
        }
        view.SelectNode(view.Nodes().RowToNode(0));
    }
    QPoint At(int row, int column = 0) {
        return view.GetCellRect(view.Nodes().RowToNode(row), column).center();
    }
    void Click(int row, Qt::KeyboardModifiers keys = {}) {
        QTest::mouseClick(view.viewport(), Qt::LeftButton, keys, At(row));
    }
    std::string Selected() const {
        std::string rows;
        for (const TreeNode node : view.Nodes().GetSelected())
            rows += std::to_string(view.Nodes().NodeToRow(node));
        return rows;
    }

    std::vector<QString> words;
    TXTreeView view;
};

TEST_F(TreeView, KeysAndClicksSelect) {
    Add({"a", "b", "c", "d", "e"});
    const struct {
        Qt::Key key;
        Qt::KeyboardModifiers modifiers;
        const char* selected;
    } keys[] = {
        {Qt::Key_Down, {}, "1"},
        {Qt::Key_Down, Qt::ShiftModifier, "12"},
        {Qt::Key_Up, Qt::ShiftModifier, "1"},
        {Qt::Key_Up, Qt::ShiftModifier, "01"},
        {Qt::Key_Down, {}, "1"},
        {Qt::Key_Down, {}, "2"},
        {Qt::Key_Home, Qt::ControlModifier, "2"},
        {Qt::Key_Space, Qt::ControlModifier, "02"},
        {Qt::Key_A, Qt::ControlModifier, "01234"},
        {Qt::Key_End, {}, "4"},
    };
    for (const auto& k : keys) {
        QTest::keyClick(&view, k.key, k.modifiers);
        EXPECT_EQ(Selected(), k.selected) << k.key;
    }
    Click(1);
    Click(2, Qt::ControlModifier);
    EXPECT_EQ(Selected(), "12");
    Click(4, Qt::ShiftModifier);
    EXPECT_EQ(Selected(), "234");

    // A selected row may be dragged with the others, so a click on it counts when the button is released.
    struct PressedRow {
        Qt::KeyboardModifiers modifiers;
        int row;
        std::string released;
    };
    for (const PressedRow& each :
         {PressedRow{Qt::ControlModifier, 3, "24"}, {Qt::ShiftModifier, 4, "34"}, {{}, 4, "4"}}) {
        const auto before = Selected();
        QTest::mousePress(view.viewport(), Qt::LeftButton, each.modifiers, At(each.row));
        EXPECT_EQ(Selected(), before);
        QTest::mouseRelease(view.viewport(), Qt::LeftButton, each.modifiers, At(each.row));
        EXPECT_EQ(Selected(), each.released);
    }
}

TEST_F(TreeView, ARowThatHasJustBeenClickedCanBeDragged) {
    Add({"a", "b"});
    int drags = 0, opened = 0;
    view.SetDragAllowed(true);
    view.makeDragData = [&] { return ++drags, nullptr; };
    QObject::connect(&view, &TXTreeView::ItemActivated, [&] { ++opened; });
    const auto send = [&](QEvent::Type type, QPoint point, Qt::MouseButtons buttons) {
        QMouseEvent event(type, point, view.viewport()->mapToGlobal(point), Qt::LeftButton, buttons, {});
        QApplication::sendEvent(view.viewport(), &event);
    };
    for (const int distance : {1, 60}) {
        Click(1);
        send(QEvent::MouseButtonDblClick, At(1), Qt::LeftButton);
        send(QEvent::MouseMove, At(1) + QPoint(distance, 0), Qt::LeftButton);
        send(QEvent::MouseButtonRelease, At(1) + QPoint(distance, 0), {});
        EXPECT_EQ(opened, 1);
        EXPECT_EQ(drags, distance / 60);
    }
    // A hand that trembles makes the two clicks on different rows.
    Click(0);
    send(QEvent::MouseButtonDblClick, At(1), Qt::LeftButton);
    EXPECT_EQ(Selected(), "0");
    send(QEvent::MouseMove, At(1) + QPoint(60, 0), Qt::LeftButton);
    EXPECT_EQ(Selected(), "1");
    EXPECT_EQ(drags, 2);
    // Mail that arrives meanwhile may fill the list again.
    send(QEvent::MouseButtonDblClick, At(1), Qt::LeftButton);
    TXTVNodes filled;
    for (const std::uint64_t data : {1, 0}) filled.AddChild(kNoNode, NodeData(data));
    view.Nodes().Take(filled);
    send(QEvent::MouseMove, At(1) + QPoint(60, 0), Qt::LeftButton);
    EXPECT_EQ(Selected(), "0");
}

TEST_F(TreeView, AClickMeetsTheRowThatTheUserSaw) {
    words.assign(100, "row");
    for (std::size_t i = 0; i < words.size(); ++i) view.Nodes().AddChild(kNoNode, NodeData(i));
    view.viewport()->repaint();
    // The click is made now, but the program handles it later.
    const auto time = std::chrono::steady_clock::now().time_since_epoch();
    const QPoint first = At(0), third = At(2);
    const auto press = [&](QPoint point, Qt::KeyboardModifiers keys = {}) {
        view.viewport()->repaint();
        QMouseEvent event(QEvent::MouseButtonPress, point, view.viewport()->mapToGlobal(point),
                          Qt::LeftButton, Qt::LeftButton, keys);
        event.setTimestamp(std::chrono::floor<std::chrono::milliseconds>(time).count());
        QApplication::sendEvent(view.viewport(), &event);
    };
    view.ScrollToRow(1);
    press(third);
    EXPECT_EQ(Selected(), "2") << "The program has scrolled.";
    view.Nodes().DeleteNode(view.Nodes().RowToNode(0));
    press(third);
    EXPECT_EQ(Selected(), "1") << "Rows have moved.";
    press(first, Qt::ControlModifier);
    EXPECT_EQ(Selected(), "1") << "What was chosen before stays so.";
    press(first);
    EXPECT_EQ(Selected(), "") << "It has gone.";
    view.verticalScrollBar()->triggerAction(QAbstractSlider::SliderSingleStepAdd);
    press(third);
    EXPECT_EQ(Selected(), "3") << "The user has scrolled.";
    view.Nodes().AddChild(view.Nodes().RowToNode(view.TopRow()), NodeData(0));
    press({1, first.y()});
    press((first + third) / 2);
    EXPECT_EQ(Selected(), "2") << "The user has expanded the row above.";
}

TEST_F(TreeView, ReportsTheFocusedItemWhereTheMovementStops) {
    Add({"a", "b", "c"});
    view.FocusItemNow();
    std::vector<std::uint64_t> reported;
    QObject::connect(&view, &TXTreeView::FocusedItemChanged,
                     [&](NodeData data) { reported.push_back(data.Key()); });
    QTest::keyClick(&view, Qt::Key_Down);
    QTest::keyClick(&view, Qt::Key_Down);
    QTRY_VERIFY_WITH_TIMEOUT(!reported.empty(), 5000);
    EXPECT_EQ(reported, std::vector<std::uint64_t>{2});
}

TEST_F(TreeView, TypingSearches) {
    Add({"Alpha", "About", "Beta", "e-mail", "İzmir"});
    QTest::keyClicks(&view, "b");
    EXPECT_EQ(Selected(), "0"); // off until the option is set
    view.SetOption(xtoQuickSearch);
    QTest::keyClicks(&view, "a");
    EXPECT_EQ(Selected(), "0");
    QTest::keyClicks(&view, "bx"); // no word goes on with x
    EXPECT_EQ(Selected(), "1");
    QTest::keyClick(&view, Qt::Key_Backspace);
    QTest::keyClick(&view, Qt::Key_Backspace);
    QTest::keyClicks(&view, "E-M");
    EXPECT_EQ(Selected(), "3");
    for (int i = 0; i < 3; ++i) QTest::keyClick(&view, Qt::Key_Backspace);
    QTest::keyClicks(&view, "iz");
    EXPECT_EQ(Selected(), "4");
}

TEST_F(TreeView, TypingPrefersTheBranchOfTheFocusedRow) {
    Add({"Home", "Work"});
    for (const char* word : {"Inbox", "Trash", "Inbox", "Sent"}) words.push_back(word);
    const TreeNode home = view.Nodes().RowToNode(0), work = view.Nodes().RowToNode(1);
    for (const int key : {2, 3}) view.Nodes().AddChild(home, NodeData(key));
    for (const int key : {4, 5}) view.Nodes().AddChild(work, NodeData(key));
    view.Nodes().Expand(home);
    view.Nodes().Expand(work);
    view.SetOption(xtoQuickSearch);
    view.SelectNode(view.Nodes().RowToNode(2)); // Trash
    QTest::keyClicks(&view, "inb");
    EXPECT_EQ(Selected(), "1");
    for (int i = 0; i < 3; ++i) QTest::keyClick(&view, Qt::Key_Backspace);
    QTest::keyClicks(&view, "se"); // only the other branch has it
    EXPECT_EQ(Selected(), "5");
}

TEST_F(TreeView, CtrlRFindsTheNextMatchOnlyWhileSearching) {
    Add({"Alpha", "Beta", "About"});
    view.SetOption(xtoQuickSearch);
    int replies = 0;
    const QShortcut reply(QKeySequence("Ctrl+R"), &view);
    QObject::connect(&reply, &QShortcut::activated, &view, [&] { ++replies; });
    view.activateWindow();
    QTRY_VERIFY_WITH_TIMEOUT(view.isActiveWindow(), 5000);
    const auto press = [&] { QTest::keyClick(view.windowHandle(), Qt::Key_R, Qt::ControlModifier); };
    press();
    EXPECT_EQ(replies, 1);
    QTest::keyClicks(&view, "a");
    for (const char* next : {"2", "0"}) {
        press();
        EXPECT_EQ(Selected(), next);
    }
    EXPECT_EQ(replies, 1);
}

TEST_F(TreeView, TreeOpensByKeyAndButton) {
    Add({"parent", "other"});
    words.push_back("child");
    const TreeNode parent = view.Nodes().RowToNode(0);
    view.Nodes().AddChild(parent, NodeData(2));
    QTest::keyClick(&view, Qt::Key_Right);
    EXPECT_EQ(view.Nodes().RowCount(), 3);
    QTest::keyClick(&view, Qt::Key_Right);
    EXPECT_EQ(Selected(), "1");
    QTest::keyClick(&view, Qt::Key_Left);
    EXPECT_EQ(Selected(), "0");
    QTest::keyClick(&view, Qt::Key_Left);
    EXPECT_EQ(view.Nodes().RowCount(), 2);

    for (const auto direction : {Qt::LeftToRight, Qt::RightToLeft}) {
        view.setLayoutDirection(direction);
        QPoint point = view.GetCellRect(parent, 0).center();
        int parts = 0;
        for (point.setX(0); point.x() < view.viewport()->width(); ++point.rx())
            if (view.GetNodeAt(point).part == TreePart::Expander && parts++ == 3)
                QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, point);
        EXPECT_EQ(view.Nodes().IsExpanded(parent), direction == Qt::LeftToRight);
    }
}

TEST_F(TreeView, CheckBoxes) {
    Add({"a", "b"});
    view.SetCheckboxes(true);
    const TreeNode a = view.Nodes().RowToNode(0), b = view.Nodes().RowToNode(1);
    words.push_back("child");
    const TreeNode child = view.Nodes().AddChild(b, NodeData(2));
    for (const TreeNode node : {a, b, child}) view.Nodes().SetHasCheckBox(node, true);
    QTest::keyClick(&view, Qt::Key_Space);
    EXPECT_TRUE(view.Nodes().IsChecked(a));
    view.Nodes().allowCheck = [](TreeNode, NodeData, bool) { return false; };
    QTest::keyClick(&view, Qt::Key_Space);
    EXPECT_TRUE(view.Nodes().IsChecked(a));

    QPoint point = At(1);
    for (point.setX(0); view.GetNodeAt(point).part != TreePart::CheckBox && point.x() < 400;) ++point.rx();
    QTest::mouseClick(view.viewport(), Qt::LeftButton, Qt::ControlModifier, point + QPoint(3, 0));
    EXPECT_TRUE(view.Nodes().IsChecked(b) && view.Nodes().IsChecked(child));
    EXPECT_EQ(view.Nodes().GetCheckedList().size(), 3u);
}

TEST_F(TreeView, TabsAndLineBreaksLookLikeSpaces) {
    Add({"a b"});
    const QImage expected = view.grab().toImage();
    for (const char* text : {"a\tb", "a\rb", "a\nb"}) {
        words[0] = text;
        EXPECT_TRUE(view.grab().toImage() == expected) << text;
    }
}

TEST_F(TreeView, EditsInPlace) {
    Add({"a", "b"});
    const auto editor = [&] { return view.findChild<QLineEdit*>("cellEditor"); };
    const auto edit = [&](const char* text, Qt::Key end) {
        QTest::keyClick(&view, Qt::Key_F2);
        QLineEdit* line = editor();
        if (!line) return false;
        line->setText(text);
        QTest::keyClick(line, end);
        const bool open = view.Editor();
        view.EndEdit(true);
        QApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        return open;
    };
    EXPECT_FALSE(edit("x", Qt::Key_Return));
    EXPECT_EQ(words[0], "x");
    EXPECT_FALSE(edit("y", Qt::Key_Escape));
    EXPECT_EQ(words[0], "x");
    EXPECT_TRUE(edit("", Qt::Key_Return)) << "a refused text leaves the editor open";
    EXPECT_FALSE(view.EditCell(view.Nodes().RowToNode(0), 1));
}

TEST_F(TreeView, AnEditorClosesWithItsRow) {
    Add({"a", "b"});
    ASSERT_TRUE(view.EditCell(view.Nodes().RowToNode(1), 0));
    static_cast<QLineEdit&>(view.Editor()->Widget()).setText("x");
    view.Nodes().DeleteNode(view.Nodes().RowToNode(1));
    Add({"c"}); // This row may get the number of the deleted one.
    QCoreApplication::processEvents();
    EXPECT_FALSE(view.Editor());
    EXPECT_EQ(words, (decltype(words){"a", "b", "c"}));
}

TEST_F(TreeView, EditsRowByRow) {
    Add({"a", "b", "c"});
    view.SetEditsRowByRow(true);
    ASSERT_TRUE(view.EditCell(view.GetFocused(), 0));
    const auto line = [&] { return static_cast<QLineEdit*>(&view.Editor()->Widget()); };
    line()->setText("x");
    QTest::keyClick(line(), Qt::Key_Down);
    EXPECT_EQ(words[0], "x");
    EXPECT_EQ(line()->text(), "b");
    EXPECT_TRUE(line()->hasFocus());
    line()->clear(); // refused
    QTest::keyClick(line(), Qt::Key_Down);
    EXPECT_EQ(Selected(), "1");
    line()->setText("y");
    QTest::keyClick(line(), Qt::Key_Up);
    EXPECT_EQ(words[1], "y");
    QTest::keyClick(line(), Qt::Key_Up); // The first row has none above it.
    EXPECT_EQ(line()->text(), "x");
}

TEST_F(TreeView, RowsStayInPlaceWhenOthersArriveOrTheOrderChanges) {
    for (int i = 0; i < 100; ++i) Add({"word"});
    view.SelectNode(view.Nodes().RowToNode(40), true);
    const TreeNode focused = view.GetFocused();
    const QRect place = view.GetCellRect(focused, 0);
    for (int i = 0; i < 30; ++i)
        view.Nodes().InsertBefore(view.Nodes().GetFirstChild(kNoNode), NodeData(std::uint64_t(1)));
    EXPECT_EQ(view.GetCellRect(focused, 0), place);
    view.Nodes().SortChildren(kNoNode, false,
                              [](NodeData a, NodeData b) { return a.Key() % 7 < b.Key() % 7; });
    EXPECT_EQ(view.GetCellRect(focused, 0), place);
}

TEST_F(TreeView, SpareWidthIsSharedAndCaptionsFit) {
    view.Columns().SetStretchedColumn(1, 2);
    const int spare = view.viewport()->width() - 280;
    EXPECT_EQ(view.DisplayWidth(1), 80 + spare / 3);
    EXPECT_EQ(view.DisplayWidth(0) + view.DisplayWidth(1), view.viewport()->width());
    const QString caption = "A caption that is rather long";
    view.Columns().AddColumn(3, -1, caption);
    EXPECT_GT(view.DisplayWidth(2), view.fontMetrics().horizontalAdvance(caption));
}

TEST_F(TreeView, DraggedBorderFollowsTheMouseBesideSpareWidth) {
    view.Columns().AddColumn(3, 60, "Size");
    view.Columns().SetStretchedColumn(1);
    QWidget* header = view.findChild<QWidget*>("header");
    const auto borderOf = [&](int column) { return view.GetCellRect(kNoNode, column).right() + 1; };
    for (const int column : {0, 1}) {
        const int from = borderOf(column), end = view.viewport()->width();
        QTest::mousePress(header, Qt::LeftButton, {}, {from, 5});
        for (const int distance : {3, 10, 20, -15}) {
            QTest::mouseMove(header, {from + distance, 5});
            EXPECT_EQ(borderOf(column), from + distance) << column;
            EXPECT_EQ(borderOf(2), end);
        }
        QTest::mouseRelease(header, Qt::LeftButton, {}, {from - 15, 5});
    }
}

TEST_F(TreeView, HeaderSortsSizesAndHides) {
    QWidget* header = view.findChild<QWidget*>("header");
    const QPoint second(240, 5), border(200, 5);
    std::vector<std::vector<int>> orders;
    view.Columns().onSortChanged = [&](const std::vector<int>& keys) { orders.push_back(keys); };
    QTest::mouseClick(header, Qt::LeftButton, {}, {20, 5});
    QTest::mouseClick(header, Qt::LeftButton, {}, {20, 5});
    QTest::mouseClick(header, Qt::LeftButton, Qt::ControlModifier, second);
    QTest::mouseClick(header, Qt::LeftButton, Qt::ControlModifier, {20, 5});
    QTest::mouseClick(header, Qt::LeftButton, {}, second);
    EXPECT_EQ(orders, (std::vector<std::vector<int>>{{1}, {-1}, {-1, 2}, {1, 2}, {2}}));

    const auto drag = [&](QPoint from, QPoint to) {
        QTest::mousePress(header, Qt::LeftButton, {}, from);
        QTest::mouseMove(header, to);
        QTest::mouseRelease(header, Qt::LeftButton, {}, to);
    };
    drag(border, {120, 5});
    EXPECT_EQ(view.Columns().GetWidth(0), 120);
    drag({120, 5}, {4, 5});
    EXPECT_EQ(view.Columns().GetWidth(0), 0);
    drag({0, 5}, {90, 5}); // a hidden column can be dragged open
    EXPECT_EQ(view.Columns().GetWidth(0), 90);
    view.SetOption(xtoMoveColumns);
    drag({20, 5}, {160, 5});
    EXPECT_EQ(view.Columns().GetColumnKey(0), 2);
}

TEST_F(TreeView, ScrollsToWhatIsSelected) {
    words.assign(100'000, "row");
    const auto isSeen = [&] {
        const QRect rect = view.GetCellRect(view.GetFocused(), -1);
        return !rect.isEmpty() && view.viewport()->rect().contains(rect);
    };
    {
        TreeUpdate update(view.Nodes());
        for (std::size_t i = 0; i < words.size(); ++i) view.Nodes().AddChild(kNoNode, NodeData(i));
        view.SelectNode(view.Nodes().RowToNode(70'000));
    }
    EXPECT_TRUE(isSeen()) << "selected before the list was complete";
    for (const int row : {99'999, 50'000, 3, 0}) {
        view.SelectNode(view.Nodes().RowToNode(row));
        EXPECT_TRUE(isSeen()) << row;
    }
}

TEST_F(TreeView, TakesFilesAndRowsThatAreDropped) {
    Add({"a", "b", "c"});
    view.SetReordering(true);
    std::vector<TreeDrop> drops;
    const auto dropAt = [&](QPoint point, const QMimeData& data) {
        QDragEnterEvent enter(point, Qt::CopyAction, &data, Qt::LeftButton, {});
        QApplication::sendEvent(view.viewport(), &enter);
        QDropEvent event(point, Qt::CopyAction, &data, Qt::LeftButton, {});
        QApplication::sendEvent(view.viewport(), &event);
        return event.isAccepted();
    };
    QMimeData files;
    files.setUrls({QUrl("file:///tmp/one%20file.txt"), QUrl("https://example.org/other")});
    EXPECT_FALSE(dropAt(At(1), files)) << "nobody takes drops";

    view.acceptDrop = [](const TreeDrop& at) { return at.node ? at.proposed : Qt::IgnoreAction; };
    view.drop = [&](const TreeDrop& at, Qt::DropAction) { drops.push_back(at); };
    EXPECT_TRUE(dropAt(At(1), files));
    EXPECT_TRUE(dropAt(view.GetCellRect(view.Nodes().RowToNode(1), 0).topLeft(), files));
    EXPECT_FALSE(dropAt({10, view.viewport()->height() - 2}, files)) << "below the last row";
    ASSERT_EQ(drops.size(), 2u);
    EXPECT_EQ(drops[0].files, QStringList("/tmp/one file.txt"));
    EXPECT_EQ(drops[0].place, TreeDrop::Place::On);
    EXPECT_EQ(drops[1].place, TreeDrop::Place::Before);
    EXPECT_EQ(drops[1].node, view.Nodes().RowToNode(1));
}

TEST_F(TreeView, ADragThatRestsAtTheEdgeScrolls) {
    Add({"0", "1", "2", "3", "4", "5", "6", "7", "8", "9", "10", "11", "12", "13", "14", "15"});
    TreeNode target = kNoNode;
    view.acceptDrop = [&](const TreeDrop& at) { return target = at.node, Qt::IgnoreAction; };
    const QPoint edge(10, view.viewport()->height() - 1);
    const TreeNode node = view.GetNodeAt(edge).node;
    view.Nodes().AddChild(node, NodeData(0));
    const QMimeData data;
    QDragEnterEvent enter(edge, Qt::CopyAction, &data, Qt::LeftButton, {});
    QApplication::sendEvent(view.viewport(), &enter);
    ASSERT_TRUE(QTest::qWaitFor([&, trembling = 0]() mutable {
        if (view.TopRow() > 0) return true;
        QDragMoveEvent move(edge + QPoint(trembling ^= 1, 0), Qt::CopyAction, &data, Qt::LeftButton, {});
        QApplication::sendEvent(view.viewport(), &move);
        return false;
    }));
    EXPECT_TRUE(view.Nodes().IsExpanded(node)) << "scrolled before the mouse had rested there";
    EXPECT_EQ(target, view.GetNodeAt(edge).node);
    const QPoint aim = view.viewport()->rect().center();
    QDropEvent drop(aim, Qt::CopyAction, &data, Qt::LeftButton, {});
    QApplication::sendEvent(view.viewport(), &drop);
    EXPECT_EQ(target, view.GetNodeAt(aim).node) << "A quick drop on a row in view was ignored.";
}

TEST_F(TreeView, ScreenReadersReadAListWithoutASelectedRow) {
    view.SetEmptyState({}, "No messages");
    QAccessibleInterface* tree = QAccessible::queryAccessibleInterface(&view);
    EXPECT_FALSE(tree->focusChild()) << "not even a column's caption";
    EXPECT_EQ(tree->text(QAccessible::Description), "No messages");
    Add({"one"});
    view.Nodes().SetFocused(kNoNode);
    EXPECT_FALSE(tree->focusChild());
    EXPECT_EQ(tree->text(QAccessible::Description), "Nothing is selected");
}

TEST_F(TreeView, ScreenReadersFindCells) {
    Add({"parent", "other"});
    words.push_back("child");
    view.Nodes().AddChild(view.Nodes().RowToNode(0), NodeData(2));
    QAccessibleInterface* tree = QAccessible::queryAccessibleInterface(&view);
    ASSERT_TRUE(tree && tree->tableInterface());
    QAccessibleTableInterface* table = tree->tableInterface();
    EXPECT_EQ(table->rowCount(), 2);
    EXPECT_EQ(table->cellAt(0, 0)->text(QAccessible::Name), "parent, has children, collapsed");
    EXPECT_EQ(table->cellAt(1, 1)->text(QAccessible::Name), "1");
    EXPECT_EQ(table->columnDescription(1), "Number");
    EXPECT_TRUE(table->cellAt(0, 0)->state().expandable);
    for (int i = 0; i < tree->childCount(); ++i) EXPECT_EQ(tree->indexOfChild(tree->child(i)), i);

    const QPoint other = view.viewport()->mapToGlobal(At(1));
    EXPECT_EQ(tree->childAt(other.x(), other.y()), table->cellAt(1, 0));
    EXPECT_TRUE(table->selectRow(1));
    EXPECT_EQ(Selected(), "01") << "the first row was selected before";
    EXPECT_TRUE(table->unselectRow(0));
    EXPECT_EQ(Selected(), "1");
    table->cellAt(0, 1)->actionInterface()->doAction(QAccessibleActionInterface::setFocusAction());
    table->cellAt(1, 1)->actionInterface()->doAction(QAccessibleActionInterface::pressAction());
    EXPECT_EQ(Selected(), "1") << "a press acts on its own row";

    QAccessibleInterface* gone = table->cellAt(1, 0);
    const QAccessible::Id read = QAccessible::uniqueId(gone);
    const TreeNode node = view.Nodes().RowToNode(1);
    view.Nodes().DeleteNode(node);
    EXPECT_FALSE(gone->isValid());
    // Screen readers say nothing about a cell that they take for the one that they have just read.
    words.push_back("new");
    ASSERT_EQ(view.Nodes().AddChild(kNoNode, NodeData(3)), node);
    EXPECT_NE(QAccessible::uniqueId(table->cellAt(1, 0)), read);
}

TEST(CheckListBox, LinesKeepTextAndTickWhileTheyMove) {
    TXTVCheckListBox box;
    const auto lines = [&] {
        std::string text;
        for (int i = 0; i < box.Count(); ++i)
            text += box.GetItemText(i).toStdString() + (box.IsChecked(i) ? "+" : "") +
                    (i == box.ItemIndex() ? "*" : "");
        return text;
    };
    for (const char* text : {"a", "b", "c"}) box.AddItem(text, NodeData(std::uint64_t(*text)), *text == 'a');
    box.InsertItem(1, "x");
    EXPECT_EQ(lines(), "a+xbc");
    box.MoveLine(0, 2);
    EXPECT_EQ(lines(), "xba+*c");
    box.MoveDown();
    box.MoveDown(); // already the last
    box.RemoveItem(0);
    EXPECT_EQ(lines(), "bca+*");
    box.Nodes().CheckDataList(std::vector{NodeData(std::uint64_t('c'))}, true);
    EXPECT_EQ(lines(), "bc+a*");
    EXPECT_EQ(box.GetCheckedObjects(), std::vector{NodeData(std::uint64_t('c'))});
    box.Clear();
    EXPECT_EQ(box.ItemIndex(), -1);
}

}
}
