#include <gtest/gtest.h>

#include "store/config/Tags.h"
#include "support/TestData.h"

namespace mailer {
namespace {

using Names = std::vector<std::string>;

struct Tags {
    TestFolder folder;
    PlainFiles files;
    platform::FakeClock clock{platform::SystemTime(std::chrono::hours(24 * 365 * 50))};
    TTagManager manager{files, folder.Path(), clock};

    Names Parse(std::string_view text) {
        Names names;
        const TTagList list(manager, text);
        for (const TagNumber tag : list.GetIds()) names.push_back(manager.GetTagName(tag));
        return names;
    }
};

TEST(Tags, ReadsEveryFormOfAList) {
    const struct {
        const char* text;
        Names names;
    } cases[] = {
        {"", {}},
        {" ;, ", {}},
        {"one;;two,,three", {"one", "two", "three"}},
        {"\"to do; now\" x", {"to do; now", "x"}},
        {"\"a \\\"b\\\" \\\\\"", {"a \"b\" \\"}},
        {"caf\\xC3\\xA9", {"café"}},
        {"a=b", {"a=b"}},
        {"x \"never closed", {"x"}},
        {"back\\", {"back\\"}},
    };
    for (const auto& c : cases) EXPECT_EQ(Tags().Parse(c.text), c.names) << c.text;
}

TEST(Tags, EveryNameSurvivesItsStoredForm) {
    Tags tags;
    const Names names = {"plain",          "to do",          "a;b,c", "\"quoted\"",
                         "back\\slash\\n", "a\r\nX-Evil: b", "a=b",   "Grüße"};
    TTagList list(tags.manager);
    for (const std::string& name : names) list.Add(tags.manager.GetTagNumber(name));
    const std::string text = list.GetText();
    EXPECT_EQ(text.find_first_of("\r\n"), std::string::npos) << text;
    EXPECT_EQ(tags.Parse(text), names) << text;
}

TEST(Tags, LetterCaseAndBlanksMakeNoNewTag) {
    Tags tags;
    const TagNumber first = tags.manager.GetTagNumber("Übung");
    EXPECT_EQ(tags.manager.GetTagNumber(" üBUNG "), first);
    EXPECT_EQ(tags.manager.GetTagName(first), "Übung");
    EXPECT_EQ(tags.manager.GetTagNumber("  "), kNoTag);
}

TEST(Tags, UsefulOnesComeFirstAlsoAfterARestart) {
    Tags tags;
    const auto use = [&](std::string_view name, int times) {
        for (int i = 0; i < times; ++i) {
            const TagNumber tag = tags.manager.GetTagNumber(name);
            tags.manager.NoteTagsUsed({&tag, 1});
            tags.clock.Advance(std::chrono::minutes(1));
        }
    };
    tags.manager.GetTagNumber("never");
    use("long ago", 9);
    tags.clock.Advance(std::chrono::hours(24 * 8));
    use("some times", 3);
    use("often", 30);
    ASSERT_TRUE(tags.manager.Store());
    const TTagManager again(tags.files, tags.folder.Path(), tags.clock);
    Names names;
    for (const TagNumber tag : again.GetRecentTags()) names.push_back(again.GetTagName(tag));
    EXPECT_EQ(names, (Names{"some times", "often", "long ago", "never"}));
}

TEST(Tags, LabelsGiveColoursAndGroups) {
    Tags tags;
    TConfigDB config(tags.files, tags.folder.Path());
    ASSERT_TRUE(config.Open());
    TTagLabel label;
    label.Set(TTagLabel::kName, "Red");
    label.Set(TTagLabel::kBackground, 255);
    label.Set(TTagLabel::kForceColorGroup, true);
    label.Set(TTagLabel::kColorGroup, 7);
    ASSERT_TRUE(config.StoreTagLabel("red", label));
    tags.manager.LoadLabels(config);
    const TTagList list(tags.manager, "other red");
    EXPECT_EQ(tags.manager.GetTagColors(list.GetIds()[1], 0).background, 255);
    EXPECT_EQ(tags.manager.GetTagColors(list.GetIds()[0], 1).background, 12639424);
    EXPECT_EQ(tags.manager.GetTagColors(list.GetIds()[1], 0).text, 0xffffff); // readable on red
    EXPECT_EQ(tags.manager.GetTagColors(list.GetIds()[0], 0).text, 0);        // and on light blue
    EXPECT_TRUE(tags.manager.GetColorGroup(list).force);
    EXPECT_EQ(tags.manager.GetMessageColorGroup("red", 0), 7);
    EXPECT_EQ(tags.manager.GetMessageColorGroup("red", 3), 3);
}

}
}
