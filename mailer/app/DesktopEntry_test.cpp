#include "app/DesktopEntry.h"

#include <gmock/gmock.h>

#include <cstdlib>

#include "core/StoredFiles.h"
#include "support/TestData.h"

namespace mailer {
namespace {

TEST(DesktopEntry, XfcePassesNoLinkAsSwitches) {
    const TestFolder home;
    ::setenv("XDG_DATA_HOME", (home / "data").c_str(), 1);
    ::setenv("XDG_CONFIG_HOME", (home / "config").c_str(), 1);
    const std::filesystem::path choices = home / "config/xfce4/helpers.rc";
    std::filesystem::create_directories(choices.parent_path());
    ASSERT_TRUE(PlainFiles().Replace(choices, "WebBrowser=firefox\nMailReader=other\n"));
    ASSERT_TRUE(InstallDesktopEntry());
    EXPECT_EQ(PlainFiles().Read(choices).ValueOr(""), "MailReader=velora\nWebBrowser=firefox\n");
    // At each ";" of this line, Xfce adds a link that starts with "-", without quotes.
    EXPECT_THAT(PlainFiles().Read(home / "data/xfce4/helpers/velora.desktop").ValueOr(""),
                testing::ContainsRegex("\nX-XFCE-Commands=[^;\n]+\n"));
}

}
}
