/*
 * Checks that well-formed folder names convert exactly in both directions, and that odd ones can
 * at least be read.
 */
#include "message/charsets/ImapNames.h"

#include <gtest/gtest.h>

namespace mailer {
namespace {

TEST(ImapNames, GoBothWays) {
    const struct {
        const char *name, *rawName;
    } cases[] = {
        {"A&B", "A&-B"},
        {"Entwürfe", "Entw&APw-rfe"},
        {"~peter/mail/台北/日本語", "~peter/mail/&U,BTFw-/&ZeVnLIqe-"},
        {"😀", "&2D3eAA-"},
        {"a\r\nb", "a&AA0ACg-b"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(ImapUTF7Encode(c.name), c.rawName);
        EXPECT_EQ(ImapUTF7Decode(c.rawName), c.name);
    }
    // These are only decoded, because encoding would not give the same spelling back: "Tom &
    // Jerry" would become "Tom &- Jerry".
    const struct {
        const char *rawName, *name;
    } odd[] = {{"Tom & Jerry", "Tom & Jerry"},
               {"end&", "end&"},
               {"Entw\xFCrfe", "Entwürfe"},
               {"Entwürfe", "Entwürfe"},
               {"&APw", "ü"}};
    for (const auto& c : odd) EXPECT_EQ(ImapUTF7Decode(c.rawName), c.name);
}

}
}
