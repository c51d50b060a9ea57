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
    for (const ViewSlot slot : {ViewSlot::MainWindow, ViewSlot::OwnWindow})
        EXPECT_TRUE(GetViewMode(later, slot, config)->Get(TViewMode::kNewestOrdersThread));
}

}
}
