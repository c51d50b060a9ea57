/*
 * Drives the real dialog from inside its own event loop and checks what comes back. Run() sets up
 * an action for the moment the dialog opens, then blocks in SelectFolders() until that action has
 * closed it. Folders come from the test store, and requests that name no flags get sfRequireFolder
 * by default.
 */
#include "msglist/selector/FolderSelector.h"

#include "msglist/selector/FolderView.h"
#include "msglist/selector/NewFolder.h"
#include "support/Modal.h"
#include "support/TestStore.h"

namespace mailer {
namespace {

struct FolderSelector : TestStore {
    using List = std::vector<TMailFolder*>;

    template <class Act>
    std::optional<FolderChoice> Run(const FolderRequest& request, Act act) {
        // Registered first, since SelectFolders() returns only after the dialog closes.
        WhenOpen([act](QWidget& dialog) { act(WindowHand(dialog), *dialog.findChild<FolderView*>()); });
        return SelectFolders(nullptr, store, request);
    }
};

TEST_F(FolderSelector, ChecksEveryOkAndTurnsAnAccountIntoItsInbox) {
    TMailFolder& common = **store.Folders(store.Root()).Add(store.Folders(store.Root()).Root(), "Common");
    // Common belongs to the store's root account, so sfNoSharedFolders leaves it listed but not
    // choosable.
    const auto choice = Run({.initial = &common, .flags = sfRequireFolder | sfNoSharedFolders | sfNoOutbox},
                            [&](WindowHand hand, FolderView& tree) {
                                // sfNoOutbox takes the row away, so there is nothing to select.
                                EXPECT_FALSE(tree.SelectFolder(*Folders().Outbox()));
                                for (int attempt = 0; attempt < 2; ++attempt) {
                                    static_cast<QDialog&>(hand.window).accept();
                                    EXPECT_TRUE(hand.window.isVisible());
                                }
                                tree.SelectFolder(Folders().Root());
                                hand.Click("bOK");
                            });
    ASSERT_TRUE(choice);
    EXPECT_EQ(choice->folder, Folders().Inbox());
    EXPECT_FALSE(Run({.initial = &common}, [](WindowHand hand, FolderView&) { hand.Click("bCancel"); }));
}

TEST_F(FolderSelector, EnterChoosesAFolderThatHasOthersBelow) {
    TMailFolder& work = Folder("Work");
    Folder("Work\\Deep");
    const auto choice = Run({.initial = &work, .flags = sfRequireFolder},
                            [](WindowHand, FolderView& tree) { QTest::keyClick(&tree, Qt::Key_Return); });
    ASSERT_TRUE(choice);
    EXPECT_EQ(choice->folder, &work);
}

TEST_F(FolderSelector, ReturnsCheckedFolders) {
    TMailFolder &deep = Folder("Work\\Deep"), *inbox = Folders().Inbox();
    const auto press = [](const char* button) {
        return [button](WindowHand hand, FolderView&) {
            if (button) hand.Click(button);
            hand.Click("bOK");
        };
    };
    const FolderRequest request{
        .initial = inbox, .flags = sfRequireFolder | sfAllAsNil, .checked = List{&deep}};
    // One checked folder leaves other boxes empty, so sfAllAsNil doesn't apply and the list comes
    // back.
    EXPECT_EQ(Run(request, press(nullptr))->checked, List{&deep});
    // With no box checked, sfRequireFolder puts the selected Inbox in the list.
    EXPECT_EQ(Run(request, press("bUnselectAll"))->checked, List{inbox});
    EXPECT_TRUE(Run(request, press("bSelectAll"))->all);
    EXPECT_EQ(Run({.flags = sfCheckAll, .checked = List{}}, press(nullptr))->checked, Folders().All());
}

TEST_F(FolderSelector, ReturnsCheckedAccountsBesideTheirFolders) {
    const auto choice = Run({.checked = List{}}, [&](WindowHand hand, FolderView& tree) {
        tree.SelectFolder(Folders().Root());
        // Space checks the account's box, and the dialog passes the mark on to the folders below.
        QTest::keyClick(&tree, Qt::Key_Space);
        hand.Click("bOK");
    });
    ASSERT_TRUE(choice);
    EXPECT_EQ(choice->checked, Folders().All());
    EXPECT_EQ(choice->accounts, List{&Folders().Root()});
}

TEST_F(FolderSelector, SelectsTheFolderThatItsDialogCreates) {
    const auto run = [this] {
        return Run({.initial = &Folder("Work"), .checked = List{}}, [](WindowHand hand, FolderView&) {
            if (hand.window.findChild<QWidget*>("bNew")) hand.Click("bNew");
            hand.Click("bOK");
        });
    };
    // No dialog is set yet, so bNew is missing and the selected Work is the fallback result.
    EXPECT_EQ(run()->checked, List{&Folder("Work")});
    SetNewFolderDialog([](QWidget*, TMailFolder& parent) { return *parent.Tree().Add(parent, "Fresh"); });
    const auto choice = run();
    ASSERT_EQ(choice->checked.size(), 1u);
    // Fresh was made below the selected Work and then selected itself; with nothing checked, the
    // selected folder is what comes back.
    EXPECT_EQ(choice->checked[0]->GetRelativePath(), "Work\\Fresh");
    // The dialog is global and would otherwise outlast this test.
    SetNewFolderDialog({});
    for (const char* name : {"..", "a/b", "a\\b", "a\nb"}) EXPECT_FALSE(CheckFolderName(name)) << name;
}

}
}
