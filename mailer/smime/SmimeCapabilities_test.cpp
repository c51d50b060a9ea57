/*
 * Packs two entries, cuts the bytes at each shorter length and expects only unharmed entries from
 * the start of the list. The block of 300 characters has a length of two bytes, so one cut also
 * falls inside a length.
 */
#include <gtest/gtest.h>

#include "smime/SmimeCapabilities.h"

namespace mailer {
namespace {

TEST(SmimeCapabilities, AListCutAnywhereGivesItsWholeEntries) {
    const std::vector<TSCEmailCrAPI> list{{"ann@example.org", 3, std::string(300, 'k'), "x"},
                                          {"bob@example.org", 0, "", "y"}};
    const std::string bytes = PackSmimeCapabilities(list);
    EXPECT_EQ(UnpackSmimeCapabilities(bytes), list);
    for (std::size_t size = 0; size < bytes.size(); ++size) {
        const auto read = UnpackSmimeCapabilities(std::string_view(bytes).substr(0, size));
        ASSERT_LE(read.size(), list.size());
        EXPECT_TRUE(std::equal(read.begin(), read.end(), list.begin())) << size;
    }
}

}
}
