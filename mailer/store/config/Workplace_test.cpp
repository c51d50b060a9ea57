#include <gtest/gtest.h>

#include "core/Log.h"
#include "store/config/Workplace.h"
#include "support/TestData.h"

namespace mailer {
namespace {

struct Place {
    TestFolder folder;
    PlainFiles files;
    std::filesystem::path ini = folder / "config" / "global.ini";
    std::filesystem::path data = folder / "data";

    // As the program starts.
    std::unique_ptr<Workplace> Start() {
        auto workplace = std::make_unique<Workplace>(files, ini);
        (void)workplace->LoadStartup();
        workplace->GetSettings().Set<"Working Directory">(data.string());
        EXPECT_TRUE(workplace->PrepareDataFolder());
        (void)workplace->Load(files, {1920, 1080});
        return workplace;
    }
};

TEST(Workplace, SettingsSurviveARestart) {
    Place place;
    {
        auto workplace = place.Start();
        workplace->GetSettings().Set<"Max tasks">(3);
        workplace->GetSettings().Set<"S/MIME/Use timestamp server">(true);
        workplace->GetSettings().Set<"Viewer/Left">(17);
        UserCharset charset;
        charset.name = "mine";
        charset.description = "My own";
        charset.decode.emplace().fill(7);
        UserCharset leftBehind = charset;
        leftBehind.name = "MINE";
        leftBehind.description = "Before it was renamed";
        ASSERT_TRUE(workplace->StoreUserCharsets({leftBehind, charset}));
        ASSERT_TRUE(workplace->Store(place.files, {1920, 1080}));
    }
    auto workplace = place.Start();
    EXPECT_EQ(workplace->GetSettings().Get<"Max tasks">(), 3);
    EXPECT_TRUE(workplace->GetSettings().Get<"S/MIME/Use timestamp server">());
    EXPECT_EQ(workplace->GetSettings().Get<"Viewer/Left">(), 17);
    const auto charsets = workplace->LoadUserCharsets();
    ASSERT_EQ(charsets.size(), 1u);
    EXPECT_EQ(charsets[0].description, "My own");
    EXPECT_EQ(charsets[0].decode->at(255), 7);
    EXPECT_FALSE(charsets[0].encode);
}

TEST(Workplace, SavesTypedTextUnlessTheUserHasSwitchedThatOff) {
    for (const auto& [stored, period] : {std::pair("", 60),
                                         {"[General]\nVersion=1.0.0\n", 60},
                                         {"[General]\nVersion=1.0.0\n[Editor]\nAutosave=5\n", 5}}) {
        Place place;
        std::filesystem::create_directory(place.ini.parent_path());
        std::ofstream(place.ini) << stored;
        const auto workplace = place.Start();
        EXPECT_EQ(workplace->GetSettings().Get<"Editor/Autosave">(), period) << stored;
        workplace->GetSettings().Set<"Editor/Autosave">(0);
        ASSERT_TRUE(workplace->Store(place.files, {1920, 1080}));
        EXPECT_EQ(place.Start()->GetSettings().Get<"Editor/Autosave">(), 0) << stored;
    }
}

TEST(Workplace, ADamagedFileIsPutAsideAndCostsOnlyTheLastChange) {
    Place place;
    for (const int tasks : {3, 4}) {
        auto workplace = place.Start();
        workplace->GetSettings().Set<"Max tasks">(tasks);
        workplace->GetSettings().Set<"PGP/Minutes Dec">(tasks);
        ASSERT_TRUE(workplace->Store(place.files, {1920, 1080}));
    }
    std::ofstream(place.ini, std::ios::binary) << std::string(4000, '\0');
    TakeNotices();
    auto workplace = place.Start();
    EXPECT_EQ(workplace->GetSettings().Get<"Max tasks">(), 3);
    EXPECT_EQ(workplace->GetSettings().Get<"PGP/Minutes Dec">(), 4);
    EXPECT_FALSE(TakeNotices().empty());
}

TEST(Workplace, SaysWhenTheDataFolderCantBeUsed) {
    Place place;
    std::ofstream(place.data) << "a file stands here";
    Workplace workplace(place.files, place.ini);
    workplace.GetSettings().Set<"Working Directory">((place.data / "MAIL").string());
    EXPECT_FALSE(workplace.PrepareDataFolder());
}

}
}
