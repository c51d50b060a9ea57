#include "msglist/model/FolderViews.h"

#include "store/config/ConfigDB.h"
#include "support/TestStore.h"

namespace mailer::msglist {
namespace {

struct FolderViews : TestStore {};

TEST_F(FolderViews, AnAccountsModeReachesItsLaterFolders) {
    TConfigDB config(test.context.files, test.context.dataFolder);
    ASSERT_TRUE(config.Open());
    TViewMode mode;
    mode.Set(TViewMode::kNewestOrdersThread, true);
    ASSERT_TRUE(SetAccountViewMode(*ann, mode));
    TMailFolder& later = Folder("Later");
    later.Set(FolderProperty::ViewSource, std::int32_t(ViewSource::Account));
    TMailFolder& fromServer = Folder("From the server");
    for (const ViewSlot slot : {ViewSlot::MainWindow, ViewSlot::OwnWindow})
        for (const TMailFolder* folder : {&later, &fromServer})
            EXPECT_TRUE(GetViewMode(*folder, slot, config)->Get(TViewMode::kNewestOrdersThread));

    // A change there does not reach the other folders.
    ASSERT_TRUE(SetViewMode(fromServer, ViewSlot::MainWindow, TViewMode(), config));
    EXPECT_FALSE(GetViewMode(fromServer, ViewSlot::MainWindow, config)->Get(TViewMode::kNewestOrdersThread));
    EXPECT_TRUE(GetViewMode(later, ViewSlot::MainWindow, config)->Get(TViewMode::kNewestOrdersThread));
}

}
}
