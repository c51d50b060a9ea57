#include <gtest/gtest.h>

#include "message/maker/HeaderMaker.h"
#include "support/TestStore.h"

namespace mailer {
namespace {

using HeaderMaker = TestStore;

TEST_F(HeaderMaker, HeadersHoldNoForeignLines) {
    ann->Set(AccountProperty::FromAddress, "ann@example.org");
    TMsgHeaderMaker maker(*ann, test.clock);
    maker.AddAddresses("From", "Ann <ann@example.org>");
    maker.AddText("Organization", "Büro\r\nBcc: eve@example.org");
    const std::string id = maker.AddMessageID();
    EXPECT_EQ(maker.AddMessageID(), id);
    maker.AddText("Subject", "Hi\nX-Evil: 1");
    maker.AddRaw("References", "<1@x>\r\nX-Evil: 1");
    const std::string header = maker.Take();
    EXPECT_TRUE(id.ends_with("@example.org>")) << id;
    EXPECT_TRUE(header.starts_with("From: Ann <ann@example.org>\r\n")) << header;
    for (const char* line : {"\nBcc:", "\nX-Evil:"})
        EXPECT_EQ(header.find(line), std::string::npos) << header;
}

}
}
