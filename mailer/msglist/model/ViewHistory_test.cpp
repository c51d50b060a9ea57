/*
 * Fills the history past its limit, then checks stepping back, viewing the current message again
 * and stopping at the oldest one left.
 */
#include <gtest/gtest.h>

#include "msglist/model/ViewHistory.h"

namespace mailer {
namespace {

TEST(ViewHistory, MovesAndForgetsTheOldest) {
    TMsgViewHistory history;
    const auto view = [&](MessageNumber number) {
        history.AddViewed(TMailMessage(1, {.number = number}, {}));
    };
    for (MessageNumber number = 1; number <= 101; ++number) view(number);
    EXPECT_EQ(history.Messages().size(), 100u);
    EXPECT_FALSE(history.CanMove(1));
    EXPECT_EQ(history.Move(-2)->record.number, 99);
    view(99); // the same again: the way forward stays
    EXPECT_TRUE(history.CanMove(2));
    // 50 is still in the history, so it moves to the end instead of adding an entry.
    view(50);
    EXPECT_EQ(history.Messages().size(), 100u);
    EXPECT_EQ(history.Move(-1000)->record.number, 2);
}

}
}
