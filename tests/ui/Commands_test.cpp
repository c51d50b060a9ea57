#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/CheckCommands.h"
#include "support/Program.h"

namespace mailer {
namespace {

TEST(Commands, AreDeclaredAndCarriedOut) {
    const TestFolder home;
    Program program(home);
    ASSERT_TRUE(program.Started());
    TMailerForm& window = program.Window();
    for (const auto* commands : {&window.Commands(), &window.ListCommands(), &window.ViewerCommands()})
        EXPECT_THAT(CheckCommands(commands->Manager(), commands->Id(), commands->HandledCommands()),
                    ::testing::IsEmpty());
}

}
}
