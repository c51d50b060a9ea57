#include "msglist/selector/FolderSelector.h"

#include <QInputDialog>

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
        WhenOpen([act](QWidget& dialog) { act(WindowHand(dialog), *dialog.findChild<FolderView*>()); });
        return SelectFolders(nullptr, store, request);
    }
};

TEST_F(FolderSelector, ChecksEveryOkAndTurnsAnAccountIntoItsInbox) {
    TMailFolder& common = **store.Folders(store.Root()).Add(store.Folders(store.Root()).Root(), "Common");
    const auto choice = Run({.initial = &common, .flags = sfRequireFolder | sfNoSharedFolders | sfNoOutbox},
                            [&](WindowHand hand, FolderView& tree) {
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
    EXPECT_EQ(Run(request, press(nullptr))->checked, List{&deep});
    EXPECT_EQ(Run(request, press("bUnselectAll"))->checked, List{inbox});
    EXPECT_TRUE(Run(request, press("bSelectAll"))->all);
    EXPECT_EQ(Run({.flags = sfCheckAll, .checked = List{}}, press(nullptr))->checked, Folders().All());
}

TEST_F(FolderSelector, SelectsTheFolderThatItCreates) {
    const auto choice = Run({.initial = &Folder("Work")}, [](WindowHand hand, FolderView&) {
        WhenOpen([](QWidget& question) {
            static_cast<QInputDialog&>(question).setTextValue("Fresh");
            static_cast<QDialog&>(question).accept();
        });
        hand.Click("bNew");
        hand.Click("bOK");
    });
    EXPECT_EQ(choice->folder->GetRelativePath(), "Work\\Fresh");
    for (const char* name : {"..", "a/b", "a\\b", "a\nb"}) EXPECT_FALSE(CheckFolderName(name)) << name;
}

}
}
