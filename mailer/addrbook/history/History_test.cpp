/*
 * Tests the address history and its do-not-track list on real files in a temporary context. Fill
 * stores five records whose addresses start with different letters, so a test can state which ones
 * are left as a short string. Stored reads them through a second TMailHistory, which shows what is
 * on disk and not what history_ holds in memory.
 */
#include <gmock/gmock.h>

#include "addrbook/history/MailHistory.h"
#include "core/Ascii.h"
#include "core/UserPrompts.h"
#include "store/config/Settings.h"
#include "support/TestContext.h"

namespace mailer::addrbook {
namespace {

using namespace std::chrono;

class History : public testing::Test {
protected:
    sys_seconds Ago(int count) const { return test_.clock.NowSeconds() - days(count); }
    // Returns the first letter of each address in the file.
    std::string Stored() {
        std::string letters;
        const auto items = TMailHistory(test_.files, test_.folder.Path()).GetItems();
        for (const TMailHistoryItem& item : *items) letters += item.address[0];
        return letters;
    }
    // By their later date, a is 10 days old, c 20, b 400 and k 900, while n has no date. Only k
    // has the keep flag. Update sets it in a second step because AddCollected does not take it
    // over.
    void Fill() {
        const TMailHistoryItem items[] = {{"a@x", "", Ago(400), Ago(10)},
                                          {"b@x", "", Ago(400)},
                                          {"c@x", "", {}, Ago(20)},
                                          {"k@x", "", Ago(900)},
                                          {"n@x"}};
        ASSERT_TRUE(history_.AddCollected(items));
        ASSERT_TRUE(history_.Update({.address = "k@x", .keep = true}));
    }

    TestContext test_;
    TMailHistory history_{test_.files, test_.folder.Path()};
    UserPrompts prompts_;
};

TEST_F(History, KeepsOneRecordForEachAddress) {
    // The first name equals the address, so the second one replaces it and loses its quotes and
    // spaces. The second item has the older lastFrom, which must not win, and the third is skipped
    // for its control character.
    const TMailHistoryItem items[] = {
        {"ann@x", "ann@x", Ago(5)}, {" ANN@x ", "\" Ann \"", Ago(9), Ago(2)}, {"bad\r@x"}};
    ASSERT_TRUE(history_.AddCollected(items));
    TMailHistoryItem ann = *history_.FindOrAdd("Ann@X", "Other");
    ann.virtualFolder = {1, 2};
    ASSERT_TRUE(history_.Update(ann));
    history_.Reopen();
    ann = history_.Find("ann@x").ValueOr({});
    EXPECT_EQ(Stored(), "a");
    EXPECT_EQ(ann.name, "Ann");
    EXPECT_EQ(ann.lastFrom, Ago(5));
    EXPECT_EQ(ann.lastTo, Ago(2));
    EXPECT_EQ(ann.virtualFolder.value().second, 2);
}

TEST_F(History, PurgesTheOldestFirst) {
    const struct {
        // Twelve months are 12 * 31 = 372 days, so only b goes. Two weeks take b and c, and nine
        // days take a as well. With a limit of 3 records, 5 - 3 = 2 must go: n, which has no date
        // and sorts first, and then b.
        bool enabled;
        int limit, unit;
        const char* left;
    } cases[] = {{false, 1, 0, "abckn"}, {true, 12, 2, "ackn"}, {true, 2, 1, "akn"},
                 {true, 9, 0, "kn"},     {true, 3, 3, "ack"},   {true, 0, 3, "abckn"}};
    for (const auto& each : cases) {
        // Adds back what the previous case removed; the records that are still there are merged
        // with equal dates.
        Fill();
        Settings settings;
        settings.Set<"LimitTrackAddressHistory">(each.enabled);
        settings.Set<"AddressHistoryLimit">(each.limit);
        settings.Set<"AddressHistoryLimitUnits">(each.unit);
        ASSERT_TRUE(history_.Purge(settings, Ago(0), prompts_));
        std::string left = Stored();
        std::ranges::sort(left);
        EXPECT_EQ(left, each.left);
    }
}

TEST_F(History, IsNotEmptiedByAWrongClock) {
    Fill();
    Settings settings;
    settings.Set<"LimitTrackAddressHistory">(true);
    const auto purge = [&](TMailHistory::Purging how) {
        // A negative count puts the time ten years ahead, so a, b and c all look old. They are 3
        // of 5 records, more than half.
        return *history_.Purge(settings, Ago(-3650), prompts_, how);
    };
    EXPECT_EQ(purge(TMailHistory::Purging::Unattended), 0u);
    EXPECT_EQ(purge(TMailHistory::Purging::ByUser), 3u);
    // The copy of that purge stays until there is something to purge again.
    const auto copy = test_.folder / "AddrHistory.~EDB";
    const auto bytes = *test_.files.Read(copy);
    EXPECT_EQ(purge(TMailHistory::Purging::ByUser), 0u);
    EXPECT_EQ(*test_.files.Read(copy), bytes);
}

TEST_F(History, IsEmptiedOnlyAfterABackupCopy) {
    Fill();
    EXPECT_EQ(*history_.RemoveMatching(MaskType::StartsWith, "B@"), 1);
    // A directory that is not empty stands where the copy should go, so the copy cannot be written
    // and the purge depends on the answer to the prompt.
    std::filesystem::create_directories(test_.folder / "AddrHistory.~EDB/in the way");
    EXPECT_FALSE(history_.PurgeAll(prompts_));
    EXPECT_EQ(Stored(), "ackn");
    std::filesystem::remove_all(test_.folder / "AddrHistory.~EDB");
    EXPECT_TRUE(history_.PurgeAll(prompts_));
    EXPECT_EQ(Stored(), "k");
    EXPECT_TRUE(std::filesystem::is_regular_file(test_.folder / "AddrHistory.~EDB"));
}

TEST_F(History, TheFirstMatchingLineDecidesWhatIsTracked) {
    ASSERT_TRUE(
        history_.WriteDoNotTrack("=boss@spam.org\n+friend\n\n*\n<spam.org\n > noreply\nul@xn--mller-kva.x"));
    for (MaskType type : {MaskType::Equals, MaskType::Contains})
        ASSERT_TRUE(history_.AddToDoNotTrack(type, type == MaskType::Equals ? "*a@x" : "*b"));
    // The line break would otherwise add a second line, "+@", an exception that matches nearly
    // every address.
    EXPECT_FALSE(history_.AddToDoNotTrack(MaskType::Equals, "a\n+@"));
    EXPECT_THAT(*history_.ReadDoNotTrack(), testing::HasSubstr("\r\n**A@X\r\n"));
    for (const char* address : {"Boss@spam.org", "myfriend@spam.org", "a@x", "x.noreply@x", "spam.org@x"})
        EXPECT_TRUE(history_.ShouldTrack(address)) << address;
    for (const char* address : {"x@SPAM.org", "noreply@x", "*a@x", "a*b@x", "ul@müller.x"})
        EXPECT_FALSE(history_.ShouldTrack(address)) << address;

    const auto file = test_.folder / "AddrDontTrack.ETX";
    // A list that cannot be read must not be replaced by one that holds only the new line.
    Harm(file, Damage::Noise);
    const std::string damaged = *PlainFiles().Read(file);
    history_.Reopen();
    EXPECT_FALSE(history_.AddToDoNotTrack(MaskType::Equals, "new@x"));
    EXPECT_EQ(*PlainFiles().Read(file), damaged);
}

}
}
