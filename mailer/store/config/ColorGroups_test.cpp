/*
 * Checks loading, saving, merging and sorting of colour groups on INI files in a test folder. One
 * text with deliberate defects serves both as the program's own file and as a restored one.
 */
#include "store/config/ColorGroups.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "core/KeywordHash.h"
#include "support/TestData.h"

namespace mailer {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// "RED" repeats "red" in other case, and the section of "wrong" names another handle, so two of
// the four groups remain. The red group has no name, an invalid background and the stored default
// as its unread colour.
constexpr char kFile[] = R"([Main]
Font=Serif
Count=4
Group #1=red
Group #2=RED
Group #3=wrong
Group #4=blue
[Group #red]
Handle=Red
Text Color=000000ff
Unread Text Color=ffffffff
Background Color=nonsense
Unread Text Style=3
[Group #wrong]
Handle=other
[Group #blue]
Handle=blue
Name=Friends
)";

// The list starts with the default group alone, because nothing is loaded until a test does so.
class ColorGroups : public testing::Test {
protected:
    std::vector<std::string> Captions() const {
        std::vector<std::string> captions;
        for (const TColorGroup& group : list_.Groups()) captions.push_back(group.GetCaption());
        return captions;
    }

    TestFolder folder_;
    PlainFiles files_;
    TColorGroupList list_{files_, folder_.Path()};
};

TEST_F(ColorGroups, LoadsWhatIsConsistentAndSavesIt) {
    ASSERT_TRUE(files_.Replace(folder_ / "COLORS.INI", kFile));
    ASSERT_TRUE(list_.LoadColorGroups());
    EXPECT_THAT(Captions(), ElementsAre("<Generic Group>", "Group 1", "Friends"));
    const TColorGroup red = list_.ColorGroupFor("RED"_id);
    // The unread colour is stored as the default, so the one of Normal applies.
    EXPECT_EQ(red.GetFontColor(RowState::Unread), 0xFF);
    // Selected is a read state and does not borrow from Normal.
    EXPECT_EQ(red.GetFontColor(RowState::Selected), kThemeColor);
    EXPECT_EQ(red.GetBackColor(RowState::Normal), kThemeColor);
    // The stored style 3 is 1 + 2; it holds for all unread states.
    EXPECT_EQ(red.GetFontStyle(RowState::InactiveUnread), FontStyle::Bold | FontStyle::Italic);
    EXPECT_EQ(list_.ColorGroupFor(12345).handle, "<>");

    ASSERT_TRUE(list_.SaveColorGroups());
    // This key is not in kFile: saving writes the colours of all states, with the theme colour as
    // ffffffff.
    EXPECT_THAT(*files_.Read(folder_ / "COLORS.INI"), HasSubstr("NASelUnread Background Color=ffffffff"));
    // A second list shows that the values come from the file and not from memory.
    TColorGroupList later(files_, folder_.Path());
    ASSERT_TRUE(later.LoadColorGroups());
    EXPECT_EQ(later.ColorGroupFor("RED"_id), red);
    EXPECT_EQ(later.GetListFont().name, "Serif");
}

TEST(ColorGroup, TheDefaultOneStaysFirstWhateverItsName) {
    std::vector<TColorGroup> groups(3);
    groups[0] = {.name = "Zebra"};
    groups[1] = {.name = "Alpha", .handle = "a"};
    groups[2] = {.name = "!VIP", .handle = "v"};
    SortGroupsByName(groups);
    EXPECT_EQ(groups[0].name + groups[1].name + groups[2].name, "Zebra!VIPAlpha");
}

TEST_F(ColorGroups, MergingAddsOnlyNewGroups) {
    TColorGroup own;
    // Has the same key as "blue" in the file, so "Mine" stays and "Friends" is not added.
    own.handle = "BLUE";
    own.name = "Mine";
    list_.SetGroups({own});
    ASSERT_TRUE(files_.Replace(folder_ / "restored", kFile));
    ASSERT_TRUE(list_.MergeColorGroups(files_, folder_ / "restored"));
    EXPECT_THAT(Captions(), ElementsAre("<Generic Group>", "Mine", "Group 1"));
    // The file names Serif, but merging leaves the font alone.
    EXPECT_EQ(list_.GetListFont().name, "");
}

}
}
