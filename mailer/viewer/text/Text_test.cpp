#include <gmock/gmock.h>

#include <fstream>

#include "html/text/HtmlToText.h"
#include "support/TestData.h"
#include "viewer/text/Enriched.h"
#include "viewer/text/MessageSource.h"
#include "viewer/text/RtfReader.h"
#include "viewer/text/Smileys.h"

namespace mailer::viewer {
namespace {

using ::testing::EndsWith;
using ::testing::HasSubstr;

TEST(Enriched, OnlyItsOwnTagsBecomeMarkup) {
    const std::pair<const char*, const char*> cases[] = {
        {"<BOLD>x</bold>", "<B>x</B>"},
        {"<<img src=x> <fixed>y</fixed>", "&lt;img src=x&gt; y"},
        {"a\r\nb\r\n\r\nc", "a b <BR>\r\nc"},
        {"a<param>red</param>b", "\nab"},
    };
    for (const auto& [text, html] : cases) EXPECT_THAT(EnrichedToHtml(text, {}), EndsWith(html));
    EXPECT_EQ(EnrichedToHtml("", {}), "");
}

TEST(Rtf, ReadsTextAndSkipsObjects) {
    const std::pair<std::string, const char*> cases[] = {
        {R"({\rtf1\ansicpg1251 \'c4\'e0\par b})", "Да\r\nb"},
        {R"({\rtf1{\fonttbl{\f1\fcharset161 Sym;}}\f1 \'e1})", "α"},
        {R"({\rtf1 \u8364?\u-10179?\u-8704? \{<b>\}})", "€😀 {<b>}"},
        {R"({\rtf1 a\u8212\emdash b\u233\~c})", "a—béc"},
        {R"({\rtf1\ansicpg1251\deff0{\fonttbl{\f0\fcharset0 A;}{\f1\fcharset204 B;}}\f1\'e9\plain\'e9})",
         "йé"},
        {R"({\rtf1 a{\*\x y}{\object{\pict \bin3 }}}}}{\v z}b})", "ab"},
        {std::string(100'000, '{') + "deep\\bin999999999", "deep"},
    };
    for (const auto& [rtf, text] : cases) EXPECT_EQ(Trim(html::HtmlToPlainText(RtfToHtml(rtf))), text);
    EXPECT_THAT(RtfToHtml(R"({\rtf1{\colortbl;\red255\green0\blue0;}{\b\cf1 x}y})"),
                HasSubstr("font-weight:bold;color:#FF0000;\">x</SPAN><SPAN style=\"\">y"));
    EXPECT_THAT(RtfToHtml(R"({\rtf1{\colortbl;\red0\green0\blue0;}\qc\super\highlight1 x})"),
                HasSubstr("center><SPAN style=\"vertical-align:super;background-color:#000000;\">x"));
}

TEST(Smileys, ReplaceOnlyWholeWordsOfTheText) {
    const TestFolder folder;
    std::ofstream(folder / "a.gif") << "GIF8";
    TTextToImageDescrList list;
    list.AddSet(
        "Smiley = \"a.gif\", 0, \":) <3\", x\nSmiley = missing.gif, 0, :(\nType = \"rogues\"\nSmiley = "
        "a.gif, 0 ann",
        folder / "");
    EXPECT_EQ(list.Entries().size(), 3u);
    const std::string kept = "<body><a title=' :) '>f(x:) ann :(</a><style> :) </style>";
    EXPECT_EQ(list.ReplaceInHtml(kept), kept);

    const std::string page = list.ReplaceInHtml("<p>&lt;3</p>");
    const std::string address(Split(page, '"').at(1));
    ASSERT_TRUE(list.FindByAddress(address));
    EXPECT_EQ(list.FindByAddress(address)->text, "<3");
    EXPECT_FALSE(TTextToImageDescrList().FindByAddress(address));
    EXPECT_EQ(ApplyRewriteRules("bug (\\d+)=#\\1\n#=no.\n(=broken", "Bug 12, bug 3"), "no.12, no.3");
    EXPECT_EQ(ApplyRewriteRules("$=!", "a\nb"), "a!\nb");
}

TEST(MessageSource, CutsPartsAndEscapesText) {
    const auto mixed = [](std::string_view parts) {
        std::string raw = "Content-Type: multipart/mixed; boundary=b\r\n\r\n";
        for (const char part : parts) raw += "--b\r\nX: 1\r\n\r\n<" + std::string(1, part) + ">\r\n";
        return raw + "--b--\r\n";
    };
    const TRFCMessage message = ParseRFCMessage(mixed("012"));
    for (const std::string_view kept : {"12", "02", "01", "0", "1", "2"}) {
        std::vector<TRFCMessagePart> removed;
        for (const char part : {'0', '1', '2'})
            if (kept.find(part) == kept.npos) removed.push_back(message.Root().GetPart(part - '0'));
        std::string written;
        StringOutput output(written);
        ASSERT_TRUE(WriteWithoutParts(message, removed, output));
        EXPECT_EQ(written, mixed(kept));
    }
    const std::string page = SourceToHtml(mixed("i"), {0, 1, 2, 3, 4, 5, 6, 7, 8});
    EXPECT_THAT(page, HasSubstr("#070000\">--b--"));
    EXPECT_THAT(page, HasSubstr("#030000\">&lt;i&gt;"));
}

}
}
