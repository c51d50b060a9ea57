#include "msglist/FoldersFrame.h"

#include <QAccessible>
#include <QTabBar>

#include "core/Ascii.h"
#include "msglist/selector/FolderView.h"
#include "store/config/ColorGroups.h"
#include "support/Modal.h"
#include "support/TestStore.h"
#include "support/WaitUntil.h"
#include "ui/tree/CheckListBox.h"

namespace mailer {
namespace {

struct FoldersFrame : TestStore {
    // Returns one line per row: a dot for each level, "*" before bold names, then unread/total.
    std::string Rows(TFoldersFrame& frame) {
        test.mainQueue.Drain();
        frame.Refresh();
        std::string text;
        const FolderView& tree = frame.Tree();
        for (int row = 0; row < tree.Nodes().RowCount(); ++row) {
            const TreeNode node = tree.Nodes().RowToNode(row);
            const NodeData data = tree.Nodes().GetData(node);
            const auto cell = [&](int column) {
                return tree.Columns().GetText(node, data, column).toStdString();
            };
            TreeLook look;
            tree.Columns().GetRowLook(node, data, look);
            text += std::string(tree.Nodes().GetLevel(node) - 1, '.') + (look.bold ? "*" : "") + cell(1);
            text += cell(3).empty() ? "\n" : " " + cell(2) + "/" + cell(3) + "\n";
        }
        return text;
    }
    std::string Tabs(TFoldersFrame& frame) {
        Rows(frame);
        QStringList captions;
        for (int i = 0; i < frame.Tabs().count(); ++i) captions += frame.Tabs().tabText(i);
        return captions.join(u',').toStdString();
    }
    TMailFolder& Common(const char* path) { return **store.MakeFolder(path, store.Root()); }
};

TEST_F(FoldersFrame, CountsTakeWidthThatTheNamesCanSpare) {
    TFoldersFrame frame(store);
    frame.resize(325, 400);
    frame.show();
    const auto show = [&](int inbox, int below) {
        Folder("Inbox").Handle()->SetCounts({.total = inbox, .unread = inbox});
        Folder("Inbox\\Friends").Handle()->SetCounts({.total = below, .unread = below});
        test.mainQueue.Drain();
    };
    const TXTVColumns& columns = frame.Tree().Columns();
    const auto fits = [&](const QString& text) {
        return columns.GetWidth(1) >= columns.WidthForText(text) &&
               columns.GetWidth(2) >= columns.WidthForText(text);
    };
    const QString usual = QLocale().toString(1508) + " (1)";
    EXPECT_FALSE(fits(usual));
    show(1508, 1);
    EXPECT_TRUE(QTest::qWaitFor([&] { return fits(usual); }, 60'000));
    show(123'456, 123'456);
    // The columns grow when the view's timer has run.
    ASSERT_TRUE(QTest::qWaitFor(
        [&] { return std::ranges::none_of(frame.Tree().findChildren<QTimer*>(), &QTimer::isActive); },
        60'000));
    EXPECT_GE(frame.Tree().DisplayWidth(0), columns.DefaultWidth(FolderColumn::Name));
}

TEST_F(FoldersFrame, ColumnsThatANarrowPaneHidesKeepTheirWidths) {
    TFoldersFrame frame(store);
    frame.resize(300, 400);
    frame.show();
    const TXTVColumns& columns = frame.Tree().Columns();
    const int unread = columns.GetWidth(1);
    ASSERT_GT(unread, 0);
    for (const int added : {int(FolderColumn::Size), int(FolderColumn::ViewMode), 0}) {
        WhenOpen([&](QWidget& dialog) {
            auto& list = *static_cast<TXTVCheckListBox*>(dialog.findChild<TXTreeView*>("lHeaders"));
            for (int line = 3; line < list.Count(); ++line)
                list.SetChecked(line, int(list.GetObject(line).Key()) == added);
            WindowHand(dialog).Click("bOK");
        });
        frame.ConfigureColumns();
    }
    EXPECT_EQ(columns.GetWidth(1), unread);
}

TEST_F(FoldersFrame, FollowsTheStoreAndOpensAsItWasLeft) {
    std::string rows;
    {
        TFoldersFrame frame(store);
        TMailFolder& friends = Folder("Inbox\\Friends");
        friends.Handle()->SetCounts({.total = 5, .unread = 2});
        EXPECT_EQ(Rows(frame), "*Ann 2/5\n.*Inbox (2)/(5)\n.Outbox\n.Sent Mail\n.Trash\n");
        frame.FocusObject(friends);
        const QString spoken = QAccessible::queryAccessibleInterface(&frame.Tree())
                                   ->tableInterface()
                                   ->cellAt(2, 0)
                                   ->text(QAccessible::Description);
        EXPECT_EQ(spoken.toStdString(), "Level 3, Friends, folder, 2 unread, 5 total");

        friends.Handle()->SetCounts({});
        ASSERT_TRUE(Folders().Rename(friends, "Family"));
        ASSERT_TRUE(Folders().Remove(Folder("Gone")));
        Common("Common");
        frame.FocusObject(store.Folders(**store.AddAccount("Bob")).Root());
        QTest::keyClick(&frame.Tree(), Qt::Key_Left);
        rows = Rows(frame);
        EXPECT_EQ(rows, "Ann\n.Inbox\n..Family\n.Outbox\n.Sent Mail\n.Trash\nBob\nCommon\n");
    }
    store.Close();
    MailStore later(test.context);
    ASSERT_TRUE(later.Load());
    TFoldersFrame frame(later);
    EXPECT_EQ(Rows(frame), rows);
    for (const char* path : {"\\\\Bob", "\\\\Ann\\Inbox\\Family", "\\\\\\Common"}) {
        ASSERT_TRUE(frame.FocusPath(path)) << path;
        EXPECT_TRUE(frame.Selected()->GetPath().starts_with(path));
    }
}

TEST_F(FoldersFrame, DropRules) {
    TMailFolder &a = Folder("A"), &inner = Folder("A\\Same"), &same = Folder("Same"), &common = Common("C");
    TMailFolder &root = Folders().Root(), &inbox = *Folders().Inbox();
    TMailFolder& bob = store.Folders(**store.AddAccount("Bob")).Root();
    using enum DropMode;
    const struct {
        TMailFolder &moved, &target;
        DropMode mode;
        bool allowed;
    } cases[] = {{a, inner, Into, false},     {same, a, Into, false},       {inner, root, Into, false},
                 {a, inbox, Into, true},      {inbox, a, Into, false},      {inbox, a, Beside, true},
                 {a, bob, Into, false},       {a, common, Into, false},     {a, root, Beside, false},
                 {common, bob, Beside, true}, {root, common, Beside, true}, {root, a, Beside, false}};
    for (const auto& c : cases)
        EXPECT_EQ(CanDrop(c.moved, {&c.target, c.mode}), c.allowed)
            << c.moved.GetPath() << " " << c.target.GetPath();
}

TEST_F(FoldersFrame, MovesRowsByCommand) {
    TMailFolder &b = (Folder("A"), Folder("B")), &below = Common("C\\D");
    TFoldersFrame frame(store);
    const auto move = [&](TMailFolder& folder, std::initializer_list<MoveDirection> steps) {
        frame.FocusObject(folder);
        for (const MoveDirection step : steps) frame.MoveSelected(step);
        EXPECT_EQ(frame.Selected(), &folder);
        return ReplaceAll(Rows(frame), ".Inbox\n.Outbox\n.Sent Mail\n.Trash\n", "");
    };
    using enum MoveDirection;
    EXPECT_EQ(move(b, {In}), "Ann\n.A\n..B\nC\n");
    EXPECT_EQ(move(b, {Out, Out}), "Ann\n.B\n.A\nC\n");
    EXPECT_EQ(move(b, {Down, Down}), "Ann\n.A\n.B\nC\n");
    EXPECT_EQ(move(below, {Out, Up}), "D\nAnn\n.A\n.B\nC\n");
    EXPECT_EQ(move(Folders().Root(), {Down}), "D\nC\nAnn\n.A\n.B\n");

    // A folder that is moved by other means stays selected too.
    frame.FocusObject(b);
    ASSERT_TRUE(Folders().Move(b, Folder("A"), FolderTree::kAtEnd));
    Rows(frame);
    EXPECT_EQ(frame.Selected(), &b);
}

TEST_F(FoldersFrame, SelectsAFolderOfTheSameAccountAfterADeletion) {
    TMailFolder &a = Folder("A"), &below = Folder("A\\Below"), &b = Folder("B");
    ASSERT_TRUE(store.AddAccount("Bob"));
    TFoldersFrame frame(store);
    for (TMailFolder* deleted : {&b, &below}) {
        frame.FocusObject(*deleted);
        frame.Tree().SelectNextTo(*deleted);
        ASSERT_TRUE(Folders().Remove(*deleted));
        Rows(frame);
        EXPECT_EQ(frame.Selected(), &a);
    }
}

// The list would show a message of the next folder, and mark it as read.
TEST_F(FoldersFrame, SelectsNothingWhenAFolderVanishes) {
    TMailFolder &a = Folder("A"), &below = Folder("A\\Below"), &b = Folder("B");
    const Ref<TUser> bob = *store.AddAccount("Bob");
    TFoldersFrame frame(store);
    const auto lose = [&](TMailFolder& selected, const Status& removed) {
        ASSERT_TRUE(removed);
        Rows(frame);
        EXPECT_EQ(frame.Selected(), nullptr);
        QTest::keyClick(&frame.Tree(), Qt::Key_Down);
        EXPECT_EQ(frame.Selected(), &selected);
    };
    frame.FocusObject(b);
    lose(a, Folders().Remove(b));
    frame.FocusObject(below);
    lose(a, Folders().Remove(below));
    frame.FocusObject(store.Folders(*bob).Root());
    lose(Folders().Root(), store.RemoveAccount(*bob, AccountList::Files::Delete));
}

TEST_F(FoldersFrame, AutomaticSetsKeepWhatTheUserIsLookingAt) {
    TColorGroup red{.name = "Red", .handle = "red"};
    store.ColorGroups().SetGroups({{}, red});
    TMailFolder &few = Folder("Few"), &many = Folder("Many");
    few.Handle()->SetCounts({.total = 1, .unread = 1});
    many.Handle()->SetCounts({.total = 9, .unread = 9});
    TFoldersFrame frame(store);
    EXPECT_EQ(Tabs(frame), "All,Unread");

    frame.SelectNextTab(false);
    for (const char* rows : {"*Few 1/1\n*Many 9/9\n", "*Many 9/9\n*Few 1/1\n", "*Few 1/1\n*Many 9/9\n"}) {
        frame.Tree().Columns().HeaderClickSort(FolderColumn::Unread, {}, false);
        EXPECT_EQ(Rows(frame), rows);
    }
    EXPECT_TRUE(frame.CurrentSet().GetSort().empty());
    few.Handle()->SetCounts({.total = 1});
    EXPECT_EQ(Rows(frame), "Few /1\n*Many 9/9\n");
    frame.FocusObject(*Folders().Trash());
    EXPECT_EQ(frame.CurrentSet().Kind(), FolderSetKind::All);
    EXPECT_EQ(frame.Selected(), Folders().Trash());
    frame.SelectNextTab(false);
    EXPECT_EQ(Rows(frame), "*Many 9/9\n");

    few.Set(FolderProperty::ColourGroup, static_cast<std::int32_t>(red.GetKey()));
    EXPECT_EQ(Tabs(frame), "All,Unread,Red");
    frame.SelectNextTab(false);
    EXPECT_EQ(Rows(frame), "Few /1\n");
    store.ColorGroups().SetGroups({{}});
    EXPECT_EQ(Tabs(frame), "All,Unread");
}

TEST_F(FoldersFrame, FavouritesAndTheirOrderSurviveARestart) {
    TMailFolder &a = Folder("A"), &b = Folder("B");
    {
        TFoldersFrame frame(store);
        WhenOpen([&](QWidget& dialog) {
            auto& tree = *dialog.findChild<FolderView*>();
            for (const TMailFolder* folder : {&a, &b, &Folder("Gone")}) {
                tree.SelectFolder(*folder);
                tree.Nodes().SetChecked(tree.GetFocused(), true);
            }
            WindowHand hand(dialog);
            hand.Type("eName", " all ");
            WhenOpen([](QWidget& error) { error.close(); });
            hand.Click("bOK");
            hand.Type("eName", "Favourites 3");
            hand.Click("bOK");
        });
        frame.CreateFavouriteSet();
        EXPECT_EQ(frame.Sets().ProposeFavouriteName(), "Favourites 4");
        frame.FocusObject(b);
        frame.MoveSelected(MoveDirection::Up);
        ASSERT_TRUE(Folders().Remove(Folder("Gone")));

        for (const char* button : {"bCancel", "bOK"}) {
            WhenOpen([button](QWidget& dialog) {
                auto& list = *static_cast<TXTVCheckListBox*>(dialog.findChild<TXTreeView*>("XTabs"));
                list.SetChecked(1, false);
                list.SetItemIndex(list.Count() - 1);
                if (button[1] == 'C') WindowHand(dialog).Click("bDelete");
                for (int i = 0; i < 3; ++i) WindowHand(dialog).Click("bMoveUP");
                WindowHand(dialog).Click(button);
            });
            frame.ConfigureSets();
        }
    }
    TFoldersFrame frame(store);
    EXPECT_EQ(Tabs(frame), "Favourites 3,All");
    frame.SelectNextTab(true);
    EXPECT_EQ(Rows(frame), "B\nA\n");
    WhenOpen([](QWidget& question) { WindowHand(question).Click("b1"); });
    frame.DeleteFavouriteSet();
    EXPECT_EQ(Tabs(frame), "All");
}

TEST_F(FoldersFrame, FavouritesHideButKeepTheFoldersOfHiddenAccounts) {
    const Ref<TUser> bob = *store.AddAccount("Bob");
    TMailFolder *secret = *store.MakeFolder("Secret", *bob), *a = &Folder("A"), *b = &Folder("B");
    bob->SetHidden(true);
    TFoldersFrame frame(store);
    auto set = std::make_unique<TFavouriteFolderHandler>(store);
    set->SetMembers({secret, a, b});
    frame.SwitchToSet(frame.Sets().AddSet(std::move(set)));
    frame.FocusObject(*b);
    frame.MoveSelected(MoveDirection::Up);
    EXPECT_EQ(Rows(frame), "B\nA\n");
    EXPECT_EQ(frame.CurrentFavourites()->GetMembers(), (std::vector{b, a, secret}));
}

TEST_F(FoldersFrame, AFolderWhoseFilesWereLeftReturnsOnlyOnRequest) {
    for (const char* path : {"Old", "Old\\Below"})
        ASSERT_TRUE(
            Folder(path).Handle()->OpenBase()->AddMessage(NewMessage::FromBytes("Subject: x\r\n\r\n")));
    ASSERT_TRUE(Folders().Remove(Folder("Old"), FolderTree::Files::Keep));
    store.Close();
    MailStore later(test.context);
    ASSERT_TRUE(later.Load());
    FolderTree& tree = later.Folders(*later.Accounts().All().front());
    EXPECT_EQ(tree.All().size(), 4u);

    EXPECT_EQ(*tree.RestoreLostFolders(), 2);
    for (const char* path : {"Old", "Old\\Below"}) {
        const TMailFolder* folder = tree.FindByPath(path);
        ASSERT_TRUE(folder) << path;
        EXPECT_TRUE(WaitUntil([&] { return folder->GetCounts().total == 1; }));
    }
    EXPECT_EQ(*tree.RestoreLostFolders(), 0);
}

}
}
