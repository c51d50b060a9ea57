/*
 * Checks that settings survive the way through a configuration file and that odd values in one are
 * dealt with. The tests with a file keep it in a temporary folder behind SettingsFile, fill it or
 * its storage, and then load into a fresh Settings object. The first test needs no file: it walks
 * the setting tables and compares the numbers under which values are kept. Passwords pass through
 * a SecretBox, and window places through calls of their own.
 */
#include <gtest/gtest.h>

#include <set>

#include "store/config/Settings.h"
#include "support/TestData.h"

namespace mailer {

using namespace SettingGroup;
namespace {

// WindowPlaces is masked out because Load and Store do not take it; LoadWindows and StoreWindows
// handle those values.
constexpr std::uint32_t kAllGroups = 0xFFFF & ~WindowPlaces;

// The folder must stay declared before the macros: members are initialised in this order, and the
// macros take its path.
struct SettingsFile {
    TestFolder folder;
    PlainFiles files;
    PathMacros macros{folder.Path()};

    TConfigStorageIni Open() { return {files, folder / "global.ini", macros}; }
    void Write(std::string_view text) {
        ASSERT_TRUE(files.Replace(folder / "global.ini", text, platform::Previous::Drop));
    }
};

// A setting with a count above 1 takes a run of numbers, from its hash plus `first` onwards, the
// same sum that Get forms from its argument. If two runs overlapped, two settings would share one
// value in the bag.
TEST(Settings, NoTwoSettingsShareANumber) {
    std::set<std::uint32_t> ids;
    for (const SettingBlock& block : setting_tables::kAll) {
        for (const Setting& setting : block.settings) {
            const std::string name = (block.section == "General" ? "" : std::string(block.section) + "/") +
                                     std::string(block.prefix) + std::string(setting.key);
            for (std::uint32_t i = 0; i < setting.count; ++i)
                EXPECT_TRUE(
                    ids.insert(KeywordHash(name) + (setting.count > 1 ? setting.first + i : 0)).second)
                    << name;
        }
    }
}

TEST(Settings, EveryKindComesBackFromTheFile) {
    SettingsFile file;
    const auto key = crypto::MasterKey::Random();
    const crypto::SecretBox box(*key);
    {
        // This object ends with the block, so the one below can have its values only from the file
        // or from the defaults.
        Settings settings;
        settings.Set<"Show Tips">(true);
        settings.Set<"Auto Hangup">(false);
        settings.Set<"Editor/Left margin">(-5);
        // Blanks at both ends and a thin space outside ASCII have to survive the file.
        settings.Set<"DTDateFormat">(" d. MMMM\u2009yyyy ");
        settings.Set<"Last save path">((file.folder / "Grüße" / "x").string());
        settings.Set<"CC Columns">(Binary{std::string(88, '\0')});
        // The empty line does not come back; "one\ntwo" is expected below.
        settings.Set<"LDAP Search/Advanced">("one\n\ntwo");
        settings.Set<"Mail Dispatcher/Header #%d">(77, 10);
        settings.Set<"Message Preview/#%d Font">("Serif", 12);
        settings.Set<"Headers/Finder.ShowSize">(true);
        settings.SetSecret<"SOCKS Proxy Password">(box, "swordfish");
        TConfigStorageIni storage = file.Open();
        settings.Store(storage, kAllGroups);
        settings.StoreWindows(storage, {1920, 1080});
        ASSERT_TRUE(storage.Store());
    }
    const std::string text = *file.files.Read(file.folder / "global.ini");
    EXPECT_EQ(text.find("swordfish"), std::string::npos);
    // A path inside the test folder is written with the %WDIR% macro, under a key that ends in
    // UTF8.
    EXPECT_NE(text.find("Last save path UTF8=%WDIR%\\"), std::string::npos) << text;

    Settings settings;
    TConfigStorageIni storage = file.Open();
    settings.Load(storage, kAllGroups);
    ASSERT_TRUE(settings.LoadWindows(storage, {1920, 1080}));
    EXPECT_TRUE(settings.Get<"Show Tips">());
    EXPECT_FALSE(settings.Get<"Auto Hangup">());
    EXPECT_EQ(settings.Get<"Editor/Left margin">(), -5);
    EXPECT_EQ(settings.Get<"DTDateFormat">(), " d. MMMM\u2009yyyy ");
    EXPECT_EQ(settings.Get<"Last save path">(), file.folder / "Grüße" / "x");
    EXPECT_EQ(settings.Get<"CC Columns">().bytes.size(), 88u);
    EXPECT_EQ(settings.Get<"LDAP Search/Advanced">(), "one\ntwo");
    EXPECT_EQ(settings.Get<"Mail Dispatcher/Header #%d">(10), 77);
    EXPECT_EQ(settings.Get<"Message Preview/#%d Font">(12), "Serif");
    EXPECT_TRUE(settings.Get<"Headers/Finder.ShowSize">());
    // Both names end in ShowSize, and setting the one for Finder must not show up here.
    EXPECT_FALSE(settings.Get<"Headers/Inplace.ShowSize">());
    EXPECT_EQ(*settings.GetSecret<"SOCKS Proxy Password">(box), "swordfish");
    EXPECT_EQ(settings.Get<"SOCKS Proxy Port">(), 1080);
}

TEST(Settings, ReadsOlderFormsAndLeavesOutWhatMakesNoSense) {
    SettingsFile file;
    file.Write(
        "[General]\nRedial delay=0\nDial Treshhold=3\nmsglisttabs=0\nLast save path=/home/x\nCC "
        "Columns=AAAA\n"
        "QuickSearchTabColor=4278190085\n[Hints]\nWaitBeforeShow=101\nTimeBeforeHide=20\n"
        "[Editor]\nReplayHtml=0\nLeft margin=wide\n"
        "[Hotkeys]\n1003=65\n1004=66\n1010=67\n");
    TConfigStorageIni storage = file.Open();
    Settings settings;
    settings.Load(storage, kAllGroups);
    EXPECT_EQ(settings.Get<"Redial delay">(), 180);
    EXPECT_FALSE(settings.Get<"MsgListTabs">());
    EXPECT_EQ(settings.Get<"Last save path">(), "/home/x");
    EXPECT_EQ(settings.Get<"CC Columns">().bytes, "");
    // 4278190085 is 0xFF000005, above the largest std::int32_t; the same 32 bits must come back as
    // a negative number.
    EXPECT_EQ(settings.Get<"QuickSearchTabColor">(), static_cast<std::int32_t>(0xFF000005));
    // The 101 in the file is not taken and 15 is read, while the 20 for the next setting is kept.
    EXPECT_EQ(settings.Get<"Hints/WaitBeforeShow">(), 15);
    EXPECT_EQ(settings.Get<"Hints/TimeBeforeHide">(), 20);
    // The file has this value under the older key ReplayHtml.
    EXPECT_FALSE(settings.Get<"Editor/ReplyHtml">());
    EXPECT_EQ(settings.Get<"Editor/Left margin">(), 70);
    EXPECT_EQ(settings.Get<"Hotkeys/%d">(1003), 65);
    EXPECT_EQ(settings.Get<"Hotkeys/%d">(1004), -1);
    EXPECT_EQ(settings.Get<"Hotkeys/%d">(1010), 67);
}

TEST(Settings, WindowsKeepTheirPlacesForEachScreen) {
    SettingsFile file;
    TConfigStorageIni storage = file.Open();
    Settings settings;
    settings.Set<"Viewer/Left">(1);
    // Each StoreWindows call keeps a set for its own screen and replaces the one common to all,
    // which ends up with 2.
    settings.StoreWindows(storage, {1280, 1024});
    settings.Set<"Viewer/Left">(2);
    settings.StoreWindows(storage, {1920, 1200});
    const struct {
        Screen screen;
        int left; // 0: none fits
    } cases[] = {
        {{1280, 1024}, 1},           // its own
        {{1600, 1200}, 2},           // smaller than the last one
        {{2560, 1440}, 0},           // larger
        {{1280, 1024, 120, 120}, 0}, // other dots
    };
    for (const auto& c : cases) {
        Settings loaded;
        // A load that fails must leave this 0 untouched.
        loaded.Set<"Viewer/Left">(0);
        EXPECT_EQ(loaded.LoadWindows(storage, c.screen), c.left != 0) << c.screen.width;
        EXPECT_EQ(loaded.Get<"Viewer/Left">(), c.left) << c.screen.width;
    }
}

}
}
