/*
 * Checks how hint page files are found, renewed, backed up and refused, and how the links of a
 * page are marked and parsed. The fixture puts files into a test folder and asks HintFiles for a
 * template by name. The tests then compare the returned text and what is left on the disk.
 */
#include <gmock/gmock.h>

#include "core/StoredFiles.h"
#include "html/hints/HintFiles.h"
#include "html/hints/HintLink.h"
#include "store/config/Settings.h"
#include "support/TestData.h"

namespace mailer::html {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::Not;
using testing::Optional;

class HintTemplates : public testing::Test {
protected:
    void Write(const std::string& name, std::string_view bytes) {
        fs::create_directories((data_ / name).parent_path());
        ASSERT_TRUE(PlainFiles().Replace(data_ / name, bytes, platform::Previous::Drop));
    }
    std::string Read(const std::string& name) { return PlainFiles().Read(data_ / name).ValueOr("missing"); }
    // Each call is a new run of the program.
    std::optional<std::string> Locate(std::string_view name) {
        return HintFiles(data_.Path(), settings_).ReadHintTemplateText(name);
    }

    const TestFolder data_;
    Settings settings_;
};

TEST_F(HintTemplates, OnlyOutdatedUneditedPagesAreRetiredAndNoBackupIsLost) {
    const std::string page = "hints/ENG/FolderHint.html";
    const std::string old = "a\r\n%hintver='2012.02.01.15.59' %hintfilecrc='3403398717' %hintgroup='-'\r\nbc";
    // The added text no longer fits the checksum in the stamp, so the page counts as edited: it is
    // served, only without its stamp line.
    Write(page, old + " edited");
    EXPECT_EQ(Locate("folderhint.HTML"), "a\r\nbc edited");

    // Neither page counts as edited: the first fits its checksum, the second has no stamp. Both
    // are replaced, and each old text must go to a backup name that is still free.
    for (const std::string& outdated : {old, std::string("no\nstamp")}) {
        Write(page, outdated);
        EXPECT_THAT(Locate("FolderHint.html"), Optional(HasSubstr("%FolderName")));
    }
    EXPECT_EQ(Read("hints/ENG/FolderHint.bak"), old);
    EXPECT_EQ(Read("hints/ENG/FolderHint.2.bak"), "no\nstamp");

    EXPECT_THAT(Read(page), HasSubstr("%hintfilecrc='" + std::to_string(HintChecksum(Read(page))) + "'"));
    EXPECT_THAT(Locate("FolderHint.html"), Optional(Not(HasSubstr("%hintver"))));
    EXPECT_EQ(Read("hints/ENG/FolderHint.3.bak"), "missing");
}

TEST_F(HintTemplates, FollowTheLanguageAndTheUsersChoice) {
    // The length is given because the last byte is zero. The bytes are a UTF-16 byte order mark
    // and one letter.
    Write("hints/GER/FolderHint.html", std::string_view("\xFF\xFE\xFC\0", 4));
    HintFiles files(data_.Path(), settings_);
    files.SetLanguage("GER");
    EXPECT_EQ(files.ReadHintTemplateText("FolderHint.html"), "ü");
    EXPECT_TRUE(files.ReadHintTemplateText("AccountHint.html"));
    // Case and empty entries do not matter, but a name must match in full: MSGHINT leaves
    // MsgHintFrom.html on.
    settings_.Set<"Hints/HtmlHintNotSelectedHints">(";;MSGHINT;;;FOLDERHINT;;");
    EXPECT_FALSE(files.ReadHintTemplateText("FolderHint.html"));
    EXPECT_TRUE(files.ReadHintTemplateText("MsgHintFrom.html"));
}

TEST_F(HintTemplates, NamesNeverLeaveTheFolder) {
    Write("secret.html", "secret");
    Write("hints/ENG/own.png", "picture");
    fs::create_symlink(data_ / "secret.html", data_ / "hints/ENG/link.html");
    EXPECT_EQ(Locate("own.png"), "picture");
    // The absolute path is among the names because joining it to a folder with the / operator
    // would discard the folder.
    for (const std::string& name :
         {std::string("../../secret.html"), std::string("..\\..\\secret.html"), std::string("link.html"),
          std::string(".."), (data_ / "secret.html").string()})
        EXPECT_FALSE(Locate(name)) << name;
}

TEST(HintLinks, OnlyTheTemplateSeparatesFields) {
    EXPECT_FALSE(ParseHintLink("folder;Inbox;purgecompact"));
    std::string marked = MarkHintLinks("HREF = 'folder;VALUE;property; a&amp;b '");
    // The value goes in only after marking, so its semicolons stay text. The cut drops the 8
    // characters up to the opening quote, and the closing quote.
    marked = ReplaceAll(marked.substr(8, marked.size() - 9), "VALUE", "x;purgecompact;");
    const std::optional<HintLink> link = ParseHintLink(marked);
    ASSERT_TRUE(link);
    EXPECT_EQ(link->argument, "x;purgecompact;");
    EXPECT_EQ(link->action, "property");
    EXPECT_EQ(link->extra1, "a&amp;b");
    EXPECT_EQ(MarkHintLinks("<p style='a;b;c'>&lt;"), "<p style='a;b;c'>&lt;");
}

}
}
