/*
 * Fills a search history past an account's limit of two and loads the store again: the two newest
 * entries come back, newest first, while the root user's history stays empty.
 */
#include "store/config/InputHistory.h"
#include "support/TestStore.h"

namespace mailer {
namespace {

using AccountHistory = TestStore;

TEST_F(AccountHistory, FollowsTheAccountsLimitAndSurvivesARestart) {
    ann->Set(AccountProperty::HistoryLength, 2);
    for (const char* text : {"a", "b", "c"}) store.History(*ann)->AddEntry("SearchText", text);
    store.Close();
    MailStore later(test.context);
    ASSERT_TRUE(later.Load());
    EXPECT_EQ(later.History(*later.Accounts().FindUser("Ann"))->GetHistory("SearchText"),
              (std::vector<std::string>{"c", "b"}));
    EXPECT_TRUE(later.History(later.Root())->GetHistory("SearchText").empty());
}

}
}
