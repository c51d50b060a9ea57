#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "app/MailerForm.h"
#include "resources/definitions/Definitions.h"

namespace mailer {
namespace {

// The commands of each collection, as the window that owns it carries them out: IdsOf(MainWindow::kCommands).
// A window that is built adds its table here.
std::map<NameId, std::vector<NameId>> CommandsOfWindows() {
    return {{"MailerForm"_id, TMailerForm::CommandIds()}, {"MsgCtl"_id, {}}, {"ViewFrame"_id, {}}};
}

TEST(Commands, AreDeclaredAndCarriedOut) {
    TPropertyManager manager;
    ASSERT_TRUE(LoadBuiltInDefinitions(manager));
    for (const auto& [collection, handled] : CommandsOfWindows())
        EXPECT_THAT(CheckCommands(manager, collection, handled), ::testing::IsEmpty());
}

}
}
