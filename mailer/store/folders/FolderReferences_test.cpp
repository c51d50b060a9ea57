#include <gtest/gtest.h>

#include "store/folders/FolderIdList.h"
#include "support/TestStore.h"

namespace mailer {
namespace {

using FolderReferences = TestStore;

TEST_F(FolderReferences, FolderListsFindFoldersAgain) {
    TMailFolder& odd = Folder("a,b/c:d\\Below");
    TMailFolder& plain = Folder("Plain");
    TFolderIDList list;
    list.Add(odd);
    list.Add(plain);
    list.Add(odd);
    const std::string text = list.GetText(store);
    EXPECT_EQ(TFolderIDList(store, text).GetFolders(store).size(), 2u);
    EXPECT_EQ(TFolderIDList(store, text).GetText(store), text);

    // By its path when the ids belong to a folder that is gone.
    ASSERT_TRUE(Folders().Remove(odd));
    EXPECT_EQ(TFolderIDList(store, text).GetFolders(store), std::vector{&plain});
    TMailFolder& again = Folder("a,b/c:d\\Below");
    EXPECT_EQ(TFolderIDList(store, text).GetFolders(store).size(), 2u);

    TFolderIDList above;
    above.Add(*again.Parent());
    EXPECT_FALSE(above.Contains(again));
    above.includeSubfolders = true;
    EXPECT_TRUE(above.Contains(again));
    EXPECT_EQ(above.GetFoldersAndBelow(store), (std::vector{again.Parent(), &again}));
    for (const char* nonsense : {"", ",", "x:y:z", "0:5", "-1:-2:\\\\Ann\\Plain", ":::,,/"})
        EXPECT_TRUE(TFolderIDList(store, nonsense).empty()) << nonsense;
}

}
}
