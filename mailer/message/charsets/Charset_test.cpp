#include "message/charsets/Charset.h"

#include <gtest/gtest.h>

#include <thread>

#include "core/KeywordHash.h"
#include "message/charsets/CharsetNames.h"
#include "message/charsets/UserCharsets.h"

namespace mailer {
namespace {

TEST(Charset, IsFoundByEveryNameNumberAndKey) {
    const struct {
        const char *name, *expected;
    } cases[] = {
        {" Latin1 ", "iso-8859-1"},   {"latin5", "windows-1254"}, {"l5", "iso-8859-9"},
        {"iso-8859-9", "iso-8859-9"}, {"\"KOI8-R\"", "koi8-r"},   {"UTF8", "utf-8"},
        {"x-gbk", "gb2312"},          {"GB18030", "gb18030"},     {"iso8859-15", "iso-8859-15"},
    };
    for (const auto& c : cases) {
        const Charset* charset = FindCharset(c.name);
        ASSERT_TRUE(charset) << c.name;
        EXPECT_EQ(charset->Name(), c.expected);
        EXPECT_EQ(FindCharsetByKey(CharsetKey(c.expected)), charset);
    }
    for (const Charset* charset : AllCharsets()) {
        EXPECT_TRUE(FindCharset(charset->Name())) << charset->Name();
        EXPECT_FALSE(charset->DisplayText().empty()) << charset->Name();
        EXPECT_TRUE(FindCharsetByKey(charset->Key())) << charset->Name();
        if (charset->CodePage() != 0) {
            EXPECT_EQ(FindCharsetByCodePage(charset->CodePage()), charset);
        }
        const std::string text = "Text 1 <a=b?>";
        const auto encoded = charset->Encode(text);
        ASSERT_EQ(encoded.has_value(), charset->IsAvailable()) << charset->Name();
        if (encoded) {
            EXPECT_EQ(charset->Decode(*encoded), text) << charset->Name();
        }
    }
    EXPECT_FALSE(FindCharset("../../etc/passwd"));
    EXPECT_FALSE(FindCharset("x-unknown"));
    EXPECT_EQ(CharsetOf("x-unknown").Key(), 0u);
}

TEST(Charset, ReadsNamesAsSendersMeanThem) {
    const struct {
        const char* name;
        std::string_view raw;
        const char* expected;
    } cases[] = {
        {"koi8-r", "\xD4\xC5\xD3\xD4", "тест"},
        {"gb2312", "\xB2\xE2\x94\x39\xFC\x36", "测😀"},
        {"gb2312", "\xE9\x46", "镕"},         // not in GB 2312 itself
        {"ks_c_5601-1987", "\x8C\x63", "똠"}, // only in code page 949
        {"euc-kr", "\x8C\x63", "똠"},
        {"iso-8859-1", "\x80\x93", "€“"},
        {"us-ascii", "\xC3\xA4", "ä"},
        {"us-ascii", "\x1B$BF|K\\\x1B(B", "日本"},
        {"ANSI_X3.4-1968", "\xE4", "ä"},
        {"shift_jis", "\x87\x40", "①"},
        {"iso-2022-jp", "\x1B$B-!%F\x1B(Ba", "①テa"},
        {"iso-2022-jp", "\x1B$B%F", "テ"},
        {"big5", "\xB4\xFA", "測"},
        {"utf-16",
         std::string_view("\xFF\xFE"
                          "a\0",
                          4),
         "a"},
        {"utf-8",
         "\xEF\xBB\xBF"
         "a\xE4",
         "aä"},
        {"utf-8", "\xC3\xA4\xE4", "ä\uFFFD"},
        {"utf-16", std::string_view("\xFE\xFF\0a", 4), "a"},
        {"utf-16", std::string_view("\0a\0b", 4), "ab"},
        {"utf-16be", std::string_view("\x30\xC6", 2), "テ"},
        {"iso-2022-jp", "\x1B$(D0\"\x1B(B", "丄"},
        {"utf-7", "a+AOQ-", "aä"},
        {"x-Europa", "a\xE4", "a\uFFFD"},
        {"Johab", "\x90\x61\x88\x61 a\xFF!", "나가 a\uFFFD!"},
        {"x-Chinese-CNS", "\xC4\xA1\xC4", "一\uFFFD"},
        {"x-IA5-German", "K|che {[", "Köche äÄ"},
        {"x-EBCDIC-Turkish", "\xC9\x5B\x42", "Iİâ"},
        {"x-mac-icelandic", "\xDE\xE0\x8A", "Þýä"},
    };
    for (const auto& c : cases) EXPECT_EQ(CharsetOf(c.name).Decode(c.raw), c.expected) << c.name;
}

// The bytes were written by Perl.
TEST(Charset, HasTheTablesThatTheSystemLacks) {
    const struct {
        const char* name;
        std::string_view raw;
        const char* text;
    } cases[] = {
        {"x-mac-arabic", "\xE5\xD1\xCD\xC8\xC7\xAC \xD9\xC7\xE4\xE5", "مرحبا، عالم"},
        {"x-mac-hebrew", "\xF9\xEC\xE5\xED, \xF2\xE5\xEC\xED", "שלום, עולם"},
        {"x-mac-japanese", "\x93\xFA\x96\x7B\x8C\xEA\x82\xCC\x83\x65\x83\x58\x83\x67\x5C", "日本語のテスト¥"},
        {"x-mac-korean", "\xBE\xC8\xB3\xE7\xC7\xCF\xBC\xBC\xBF\xE4, \xBC\xBC\xB0\xE8", "안녕하세요, 세계"},
        {"x-mac-chinesesimp", "\xC4\xE3\xBA\xC3\xA3\xAC\xCA\xC0\xBD\xE7\r\n", "你好，世界\r\n"},
        {"x-mac-chinesetrad", "\xA7\x41\xA6\x6E\xA1\x41\xA5\x40\xAC\xC9", "你好，世界"},
        {"x-Chinese-Eten", "\xF9\xD6\xF9\xD7\xF9\xD8\xA1\x41\xC6\xA1\xC8\x54", "碁銹裏，①Я"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(CharsetOf(c.name).Decode(c.raw), c.text) << c.name;
        EXPECT_EQ(CharsetOf(c.name).Encode(c.text), c.raw) << c.name;
        EXPECT_EQ(CharsetOf(c.name).EncodeLossy("a😀b"), "a?b") << c.name;
    }
    // Some codes stand for several characters, or for a variant of one that has a code of its own.
    const Charset& korean = CharsetOf("x-mac-korean");
    EXPECT_EQ(korean.Decode("\xA3\x69\xA1\x41\xFE"), "(A)「\uFFFD");
    EXPECT_EQ(korean.Encode("(A)「"), "(A)\xA1\xB8");
}

TEST(Charset, TellsWhatItsTextIsNot) {
    const struct {
        const char* name;
        std::string_view raw;
        bool expected;
    } cases[] = {
        {"utf-8", "\xC3\xA4", true},     {"utf-8", "\xE4", false},        {"us-ascii", "a", true},
        {"us-ascii", "\xE4", false},     {"shift_jis", "\x83\x65", true}, {"shift_jis", "\x83\x20", false},
        {"windows-1253", "\xD2", false},
    };
    for (const auto& c : cases) EXPECT_EQ(CharsetOf(c.name).IsValid(c.raw), c.expected) << c.name;
}

TEST(Charset, WritesOnlyWhatTheNameAllows) {
    EXPECT_EQ(CharsetOf("iso-8859-1").Encode("ä"), "\xE4");
    EXPECT_EQ(CharsetOf("iso-8859-1").Encode("€"), std::nullopt);
    EXPECT_EQ(CharsetOf("iso-8859-1").EncodeLossy("a€b"), "a?b");
    EXPECT_EQ(CharsetOf("us-ascii").Encode("ä"), std::nullopt);
    EXPECT_EQ(CharsetOf("gb2312").Encode("😀"), std::nullopt);
    EXPECT_EQ(CharsetOf("gb2312").Encode("メール"), std::nullopt); // "ー" is only a vendor's extension
    EXPECT_EQ(CharsetOf("iso-2022-jp").Encode("テa"), "\x1B$B%F\x1B(Ba");
    EXPECT_EQ(CharsetOf("iso-2022-jp").EncodeLossy("テ😀"), "\x1B$B%F\x1B(B?");
    EXPECT_EQ(CharsetOf("Johab").EncodeLossy("a😀가b"),
              "a?\x88\x61"
              "b");
    EXPECT_EQ(CharsetOf("Johab").Encode("😀"), std::nullopt);
}

TEST(CharsetNames, ListCharsetsForMenusAndOtherPrograms) {
    const auto items = BuildCharsetMenuList("utf-8\\iso-8859-1\\x-nobody\\big5\\x-Europa\\");
    std::string texts;
    for (const CharsetMenuItem& item : items)
        texts += item.text + (item.charset->IsAvailable() ? "\n" : " -\n");
    EXPECT_EQ(texts, "Chinese Traditional (Big5)\nEuropa -\nUnicode (UTF-8)\nWestern European (ISO)\n");

    EXPECT_EQ(SuggestCharset("plain").Name(), "us-ascii");
    EXPECT_EQ(SuggestCharset("Привет").Name(), "windows-1251");
    EXPECT_EQ(SuggestCharset("Привет, Ωμέγα").Name(), "utf-8");

    const std::pair<const char*, std::uint32_t> codePages[] = {
        {"KOI8-R", 20866}, {"ISO8859-1", 28591},   {"iso-8859-8", 1255}, {"euc-kr", 949},
        {"ascii", 20127},  {"iso-2022-jp", 50222}, {"x-nobody", 0},
    };
    for (const auto& [name, codePage] : codePages) EXPECT_EQ(CharsetNameToCodePage(name), codePage) << name;
}

TEST(Charset, ConvertsLongTextOnManyThreads) {
    std::string text;
    for (int i = 0; i < 3000; ++i) text += "日本語😀 ";
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            const Charset& charset = CharsetOf("gb18030");
            for (int round = 0; round < 5; ++round) EXPECT_EQ(charset.Decode(*charset.Encode(text)), text);
        });
    for (std::thread& thread : threads) thread.join();
}

TEST(Charset, TakesTheUsersTables) {
    UserCharset table{.name = "x-mine", .description = "Mine", .id = 77, .codePage = 1251};
    table.decode.emplace();
    for (unsigned i = 0; i < 256; ++i) (*table.decode)[i] = static_cast<unsigned char>(i);
    std::swap((*table.decode)[0xC0], (*table.decode)[0xE0]);
    TDataContainer bag;
    StoreUserCharset(table, bag);
    SetUserCharsets({UserCharsetFrom(bag), {.name = "utf-8", .description = "no"}, {.name = "x-silent"}});
    const Charset* charset = FindCharset("X-Mine");
    ASSERT_TRUE(charset);
    EXPECT_EQ(charset->Decode("\xC0"), "а");
    EXPECT_EQ(charset->Encode("а"), "\xC0");
    EXPECT_EQ(charset->Encode("日"), std::nullopt);
    EXPECT_EQ(FindCharsetByKey(77), charset);
    EXPECT_EQ(FindCharsetByKey(charset->Key()), charset);
    EXPECT_FALSE(FindCharset("utf-8")->IsUserTable());
    EXPECT_FALSE(FindCharset("x-silent"));
    SetUserCharsets({});
    EXPECT_FALSE(FindCharset("x-mine"));
    EXPECT_EQ(charset->Decode("\xC0"), "а"); // it can still be used
}

TEST(LegacyCharset, FollowsTheLanguageUnlessOneIsChosen) {
    const struct {
        const char *name, *language, *text;
    } cases[] = {{"", "ru_RU", "Да"}, {"koi8-r", "ru_RU", "дЮ"}, {"unknown", "pl", "Äŕ"}, {"", "C", "Äà"}};
    for (const auto& c : cases) {
        ChooseLegacyCharset(c.name, c.language);
        EXPECT_EQ(DefaultCharset().Decode("\xC4\xE0"), c.text);
    }
    // So do the user's tables whose script is "Default", "Mac" or "OEM/DOS".
    SetUserCharsets({{.name = "x-default", .description = "a", .fontCharset = 1},
                     {.name = "x-mac", .description = "b", .fontCharset = 77},
                     {.name = "x-dos", .description = "c", .fontCharset = 255}});
    const auto texts = [] {
        std::string all;
        for (const char* name : {"x-default", "x-mac", "x-dos"}) all += FindCharset(name)->Decode("\x84\xE1");
        return all;
    };
    EXPECT_EQ(texts(), "„áÑ·äß");
    ChooseLegacyCharset("", "ru_RU");
    EXPECT_EQ(texts(), "„бДбДс");
    ChooseLegacyCharset("", "C");
    SetUserCharsets({});
}

}
}
