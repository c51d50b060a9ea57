/*
 * Checks the folder pane against a real store, comparing the whole tree as text. The store's
 * changes reach the pane through the main queue, so a test has to drain that queue, directly or
 * through Rows, before it looks at or selects a new row. Selection is told with a delay, which the
 * tests either wait for or cut short with FocusItemNow.
 */
#include "msglist/FolderPane.h"

#include <gtest/gtest.h>

#include <QSignalSpy>
#include <QTest>

#include "support/TestContext.h"

namespace mailer {
namespace {

class FolderPaneTest : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(store.Load());
        const auto added = store.AddAccount("Ann");
        ASSERT_TRUE(added);
        ann = *added;
        test.mainQueue.Drain();
    }
    // Gives null on failure, so that a test can assert on the result before using it.
    TMailFolder* AddFolder(TMailFolder& parent, const char* name) {
        const auto folder = store.Folders(parent.Account()).Add(parent, name);
        return folder ? *folder : nullptr;
    }
    TMailFolder& Inbox() const { return *store.Folders(*ann).Inbox(); }

    // What a person sees: one line for each row, a dot for each level, "*" before bold names.
    std::string Rows(FolderPane& pane) {
        test.mainQueue.Drain();
        std::string text;
        const TXTVNodes& nodes = pane.Nodes();
        for (int row = 0; row < nodes.RowCount(); ++row) {
            const TreeNode node = nodes.RowToNode(row);
            const auto cell = [&](int column) {
                return pane.Columns().GetText(node, nodes.GetData(node), column).toStdString();
            };
            TreeLook look;
            pane.Columns().GetRowLook(node, nodes.GetData(node), look);
            // Top rows have level 1 and get no dot.
            text += std::string(nodes.GetLevel(node) - 1, '.') + (look.bold ? "*" : "") + cell(1);
            // The total decides whether counts are printed. With nothing unread the first number
            // is empty, which gives "Inbox /3".
            if (!cell(3).empty()) text += " " + cell(2) + "/" + cell(3);
            text += '\n';
        }
        return text;
    }

    // The store is built from this context, so the context must come first and is destroyed last.
    TestContext test;
    MailStore store{test.context};
    Ref<TUser> ann;
};

TEST_F(FolderPaneTest, FollowsTheStore) {
    FolderPane pane(store);
    EXPECT_EQ(Rows(pane), "Ann\n.Inbox\n.Outbox\n.Sent Mail\n.Trash\n");

    TMailFolder* friends = AddFolder(Inbox(), "Friends");
    ASSERT_TRUE(friends);
    friends->Handle()->SetCounts({.total = 5, .unread = 2});
    Inbox().Handle()->SetCounts({.total = 3, .unread = 0});
    // The closed Inbox is bold for what it hides.
    EXPECT_EQ(Rows(pane), "*Ann 2/8\n.*Inbox /3\n.Outbox\n.Sent Mail\n.Trash\n");
    // Selecting a folder inside the closed Inbox opens it. Friends then shows its own 2 unread,
    // and Inbox, with none, is no longer bold.
    pane.SelectFolder(*friends);
    EXPECT_EQ(Rows(pane), "*Ann 2/8\n.Inbox /3\n..*Friends 2/5\n.Outbox\n.Sent Mail\n.Trash\n");

    FolderTree& tree = store.Folders(*ann);
    // Moving, renaming and adding are all done before the queue is drained, so the pane has to get
    // from the old tree to the new one in one go.
    ASSERT_TRUE(tree.Move(*friends, tree.Root(), 0));
    ASSERT_TRUE(tree.Rename(*tree.FindByPath("Friends"), "Family"));
    ASSERT_TRUE(store.RenameAccount(*ann, "Anna"));
    ASSERT_TRUE(AddFolder(store.Folders(store.Root()).Root(), "Common"));
    EXPECT_EQ(Rows(pane), "*Anna 2/8\n.*Family 2/5\n.Inbox /3\n.Outbox\n.Sent Mail\n.Trash\nCommon\n");

    auto order = store.GetOrder();
    std::ranges::reverse(order);
    ASSERT_TRUE(store.SetOrder(order));
    pane.Nodes().Collapse(kNoNode);
    EXPECT_EQ(Rows(pane), "Common\n*Anna 2/8\n");
    ASSERT_TRUE(store.RemoveAccount(*ann, AccountList::Files::Delete));
    EXPECT_EQ(Rows(pane), "Common\n");
}

TEST_F(FolderPaneTest, TellsWhatIsSelected) {
    FolderPane pane(store);
    pane.show();
    // Settles the first selection before the spy exists, so it is not counted below.
    pane.FocusItemNow();
    EXPECT_EQ(pane.CurrentFolder(), &Inbox());
    QSignalSpy changes(&pane, &FolderPane::CurrentChanged);

    QTest::keyClick(&pane, Qt::Key_Up);
    ASSERT_TRUE(changes.wait());
    EXPECT_EQ(pane.CurrentAccount(), ann);
    EXPECT_EQ(pane.CurrentFolder(), nullptr);

    TMailFolder* letters = AddFolder(store.Folders(*ann).Root(), "Letters");
    ASSERT_TRUE(letters);
    // Without this, Letters would have no row yet and could not be selected.
    test.mainQueue.Drain();
    pane.SelectFolder(*letters);
    pane.FocusItemNow();
    EXPECT_EQ(pane.CurrentFolder(), letters);
    ASSERT_TRUE(store.Folders(*ann).Remove(*letters));
    test.mainQueue.Drain();
    pane.FocusItemNow();
    // One for the step up to the account, one for Letters and one for its deletion, after which
    // the selection falls on Trash.
    EXPECT_EQ(changes.size(), 3);
    EXPECT_EQ(pane.CurrentFolder(), store.Folders(*ann).Trash());
}

TEST_F(FolderPaneTest, OpensAsItWasLeft) {
    ASSERT_TRUE(AddFolder(Inbox(), "Friends"));
    ASSERT_TRUE(store.AddAccount("Bob"));
    std::string rows;
    {
        FolderPane pane(store);
        pane.SelectFolder(Inbox());
        QTest::keyClick(&pane, Qt::Key_Right);
        pane.SelectAccount(*store.Accounts().FindUser("Bob"));
        // Accounts are open by default, so Bob's closed row shows that a stored "closed" wins over
        // the default; Inbox shows the opposite case.
        QTest::keyClick(&pane, Qt::Key_Left);
        rows = Rows(pane);
        EXPECT_EQ(rows, "Ann\n.Inbox\n..Friends\n.Outbox\n.Sent Mail\n.Trash\nBob\n");
    }
    // The first store is closed before another one loads from the same context, so the rows can
    // match only through what was stored.
    store.Close();
    MailStore later(test.context);
    ASSERT_TRUE(later.Load());
    FolderPane pane(later);
    EXPECT_EQ(Rows(pane), rows);
}

}
}
