#include "addrbook/ui/HistoryCondition.h"

#include <gtest/gtest.h>

namespace mailer::addrbook {
namespace {

TEST(HistoryCondition, AnAddressCannotChangeTheRule) {
    EXPECT_EQ(
        HistoryCondition("ann@x")->GetText(),
        filters::TMsgComplexFilter::Parse("{\r\n `0`2`/5Cbann@x/5Cb\r\n1`1`2`/5Cbann@x/5Cb\r\n}").GetText());
    const auto read = filters::TMsgComplexFilter::Parse(HistoryCondition("a`/|(.)}@x")->GetText());
    ASSERT_EQ(read.Members().size(), 2);
    EXPECT_EQ(std::get<filters::TBasicMsgFilter>(read.Members()[1].test).Fields().at(1),
              R"(\ba`/\|\(\.\)\}@x\b)");
    EXPECT_FALSE(HistoryCondition("a\r\n1`21`@x"));
}

}
}
