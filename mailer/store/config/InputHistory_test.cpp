#include "store/config/InputHistory.h"

#include <gtest/gtest.h>

#include "core/Ascii.h"

namespace mailer {
namespace {

using namespace std::string_literals;

std::string Listed(const TInputHistory& history, std::string_view name = "List") {
    std::vector<std::string> entries;
    for (const auto& entry : history.GetMarkedHistory(name))
        entries.push_back((entry.pinned ? "+" : "") + entry.text);
    return Join(entries, " ");
}

TEST(InputHistory, KeepsRecentAndPinnedEntries) {
    const struct {
        const char *pinned, *added, *expected;
    } cases[] = {{"", "ABC x abc", "abc x"},
                 {"", "Ä x ä", "ä x"},
                 {"c", "a b c d e", "e d +c"},
                 {"a b c", "a b c d e", "e +c +b +a"},
                 {"a", "a A", "+A"}};
    for (const auto& c : cases) {
        TInputHistory history;
        history.SetLimit(" list ", 3);
        for (const auto text : Split(c.pinned, ' ')) history.SetPinned("List", text, true);
        for (const auto text : Split(c.added, ' ')) history.AddEntry("LIST", text);
        EXPECT_EQ(Listed(history), c.expected);
    }
}

TEST(InputHistory, RemovesOnlyUnpinnedEntries) {
    TInputHistory history;
    for (const char* text : {"a", "b", ""}) history.AddEntry("List", text);
    history.SetPinned("List", "a", true);
    for (const char* text : {"a", "A", "B"}) history.RemoveEntry("List", text);
    EXPECT_EQ(Listed(history), "+a");
}

TEST(InputHistory, StoredForm) {
    TInputHistory history;
    history.AddEntry("To", "a");
    history.AddEntry("To", "é");
    history.SetPinned("To", "a", true);
    const std::string list = "\2\0\0\0TO\2\0\0\0\6\0\0\0:w8:é\1\0\0\0a\1\0\0\0\1\0\0\0a"s;
    const std::string image = "\1\0\0\0"s + list;
    EXPECT_EQ(history.ToBytes(), image);

    TInputHistory read;
    ASSERT_TRUE(read.FromBytes("\2\0\0\0"s + list + "\2\0\0\0to\0\0\0\0\0\0\0\0"s)); // the same name again
    EXPECT_EQ(Listed(read, "To"), "é +a");
    for (std::size_t size = 0; size < image.size(); ++size) {
        EXPECT_FALSE(read.FromBytes(image.substr(0, size))) << size;
        EXPECT_EQ(Listed(read, "To"), "");
    }
    EXPECT_FALSE(read.FromBytes("\xFF\xFF\xFF\x7F\0\0\0\0\xFF\xFF\xFF\x7F"s));
}

}
}
