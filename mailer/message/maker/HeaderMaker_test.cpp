#include <gtest/gtest.h>

#include "message/maker/HeaderMaker.h"
#include "support/TestStore.h"

namespace mailer {
namespace {

using HeaderMaker = TestStore;

TEST_F(HeaderMaker, HeadersHoldNoForeignLines) {
    ann->Set(AccountProperty::FromAddress, "ann@example.org");
    TMsgHeaderMaker maker(*ann, test.clock);
    maker.AddOriginator({.from = "Ann <ann@example.org>", .organization = "Büro\r\nBcc: eve@example.org"});
    const std::string id = maker.AddMessageID();
    EXPECT_EQ(maker.AddMessageID(), id);
    maker.AddRecipients(
        {.to = "Bob <bob@example.org>", .subject = "Hi\nX-Evil: 1", .references = "<1@x> <2@x>"});
    maker.AddConfirmationRequests("", false, true);
    const std::string header = maker.Take();
    EXPECT_TRUE(id.ends_with("@example.org>")) << id;
    for (const char* line :
         {"\r\nFrom: Ann <ann@example.org>\r\n", "\r\nTo: Bob <bob@example.org>\r\n",
          "\r\nIn-Reply-To: <2@x>\r\n", "\r\nDisposition-Notification-To: ann@example.org\r\n"})
        EXPECT_NE(header.find(line), std::string::npos) << line << header;
    for (const char* line : {"\nBcc:", "\nX-Evil:"})
        EXPECT_EQ(header.find(line), std::string::npos) << header;
}

}
}
