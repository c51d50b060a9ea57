#include <gtest/gtest.h>
#include <unicode/locid.h>

#include <thread>

#include "core/DataContainer.h"
#include "core/IniFile.h"
#include "core/KeywordHash.h"
#include "core/LocalTime.h"
#include "core/MailAddress.h"
#include "core/NameList.h"
#include "core/NameTable.h"
#include "core/Pcre.h"
#include "core/SearchFolding.h"
#include "core/StringContainer.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "support/TestData.h"

namespace mailer {
namespace {

TEST(DataContainer, ComesBackFromItsStoredFormAndRefusesAnyCut) {
    TDataContainer bag;
    bag.SetValue(7, std::string("Grüße"));
    bag.SetValue(3, std::int32_t{-5});
    bag.SetValue(900, std::int64_t{1} << 40);
    bag.SetValue(4, true);
    bag.SetValue(5, 2.5);
    bag.SetValue(6, Binary{std::string("\0\1", 2)});
    const std::string bytes = bag.ToBytes();
    TDataContainer copy;
    ASSERT_TRUE(copy.FromBytes(bytes));
    EXPECT_TRUE(copy.SameProperties(bag));
    for (std::size_t size = 0; size < bytes.size(); ++size) {
        EXPECT_FALSE(copy.FromBytes(std::string_view(bytes).substr(0, size))) << size;
        EXPECT_EQ(copy.Count(), 0u);
    }
}

TEST(DataContainer, ConvertsBetweenKinds) {
    TDataContainer bag;
    bag.SetValue(1, std::string("42"));
    bag.SetValue(2, std::int32_t{7});
    bag.SetValue(3, std::string("yes"));
    EXPECT_EQ(bag.GetInteger(1), 42);
    EXPECT_EQ(bag.GetText(2), "7");
    EXPECT_TRUE(bag.GetBoolean(3));
    bag.SetFromText(2, "12.9");
    EXPECT_EQ(std::get<std::int32_t>(*bag.Find(2)), 12);
}

TEST(StringContainer, KeepsRecordsThroughItsStoredForm) {
    TStringContainer texts;
    texts.Set(5, "five");
    texts.Set(1, "one");
    texts.Set(5, "");
    texts.Set(6, "six");
    std::string bytes = texts.ToBytes() + "rest";
    std::string_view rest = bytes;
    TStringContainer copy;
    ASSERT_TRUE(copy.FromBytes(rest));
    EXPECT_EQ(rest, "rest");
    EXPECT_EQ(copy.Get(1), "one");
    EXPECT_EQ(copy.Get(5), "");
    EXPECT_EQ(copy.Get(6), "six");
}

TEST(IniFile, KeepsEveryValueAndRemark) {
    const TestFolder folder;
    PlainFiles files;
    const std::string odd[] = {"a=b", " blanks ", "two\nlines", "\"quoted\"", "C:\\new\\folder", "ü\\n",
                               "\"",  ""};
    {
        std::ofstream(folder / "x.ini") << "; remark\n[One]\nA=0x1F\n";
        TBigIniFile ini(files, folder / "x.ini");
        EXPECT_EQ(ini.ReadInteger("one", "a"), 31);
        for (std::size_t i = 0; i < std::size(odd); ++i) ini.WriteString("Odd", std::to_string(i), odd[i]);
        ini.WriteString("Odd", "NUL", std::string_view("a\0b", 3));
        ASSERT_TRUE(ini.Store());
    }
    const TBigIniFile ini(files, folder / "x.ini");
    EXPECT_EQ(ini.ReadString("Odd", "NUL"), "ab"); // a file with one would count as damaged
    for (std::size_t i = 0; i < std::size(odd); ++i)
        EXPECT_EQ(ini.ReadString("Odd", std::to_string(i)), odd[i]);
    EXPECT_TRUE((*files.Read(folder / "x.ini")).starts_with("; remark\n"));
}

TEST(IniFile, PutsADamagedFileAsideAndTakesThePreviousOne) {
    const TestFolder folder;
    PlainFiles files;
    for (const char* value : {"1", "2"}) {
        TBigIniFile ini(files, folder / "x.ini");
        ini.WriteString("S", "K", value);
        ASSERT_TRUE(ini.Store());
    }
    std::ofstream(folder / "x.ini") << std::string(100, '\0');
    const TBigIniFile ini(files, folder / "x.ini");
    EXPECT_EQ(ini.ReadString("S", "K"), "1");
    int aside = 0;
    for (const auto& entry : std::filesystem::directory_iterator(folder.Path()))
        aside += entry.path().string().find(".damaged-") != std::string::npos;
    EXPECT_EQ(aside, 1);
}

TEST(Texts, PutsValuesIntoPlaces) {
    const struct {
        const char* pattern;
        std::initializer_list<TextValue> values;
        const char* expected;
    } cases[] = {
        {"%s of %d", {"a", 3}, "a of 3"},
        {"%2.2d:%2.2d", {7, 5}, "07:05"},
        {"%s (%s%%)", {"x", "50"}, "x (50%)"},
        {"%1:s %0:s", {"a", "b"}, "b a"},
        {"%s %s", {"only"}, "only %s"},
        {"%8.8x", {255}, "000000FF"},
        {"100% sure %s", {"%s"}, "100% sure %s"},
        {"%.2f", {1.005}, "1.00"},
        {"%d", {"text"}, "text"},
        {"%s: %d file(s) (was|were) lost", {"a", 1}, "a: 1 file was lost"},
        {"%d entr(y|ies) of %s (is|are) old", {0, "7"}, "0 entries of 7 are old"},
        {"File(s) %d (%s)", {1, "x"}, "File(s) 1 (x)"},
    };
    for (const auto& c : cases) EXPECT_EQ(FormatPattern(c.pattern, c.values), c.expected) << c.pattern;
}

TEST(NameList, KeepsSeparatorsInNames) {
    using Names = std::vector<std::string>;
    for (const Names& names : {Names{"A+B", "C"}, Names{"C+", "D"}, Names{"C", "+D"}, Names{"C+", "+D", "+"}})
        EXPECT_EQ(SplitNameList(JoinNameList(names, '+'), '+'), names);
}

TEST(LocalTime, ReplacesAClockWithAmAndPm) {
    const icu::Locale before = icu::Locale::getDefault();
    const auto time = FromLocal(std::chrono::year(2026) / 12 / 27, std::chrono::minutes(14 * 60 + 30));
    Use24Hours(true);
    for (const auto& [locale, expected] : {std::pair("en_US", "12/27/26, 14:30"),
                                           {"zh_TW", "2026/12/27 14:30"},
                                           {"de_DE", "27.12.26, 14:30"}}) {
        UErrorCode status = U_ZERO_ERROR;
        icu::Locale::setDefault(icu::Locale(locale), status);
        EXPECT_EQ(FormatLocalTime(time, DateStyle::Short, DateStyle::Short), expected) << locale;
    }
    Use24Hours(false);
    UErrorCode status = U_ZERO_ERROR;
    icu::Locale::setDefault(before, status);
}

TEST(LocalTime, FollowsTheRulesOfTheSystem) {
    using namespace std::chrono;
    // Egypt, which has had summer time again since 2023.
    ::setenv("TZ", "EET-2EEST,M4.5.5/0,M10.5.4/24", 1);
    ::tzset();
    const struct {
        year_month_day date;
        seconds clock;
        sys_seconds time;
    } cases[] = {
        {2027y / 1 / 1, 2h, sys_days(2027y / 1 / 1)},
        {2027y / 7 / 1, 3h, sys_days(2027y / 7 / 1)},
        {2027y / 4 / 30, 30min, sys_days(2027y / 4 / 29) + 22h + 30min},         // skipped
        {2027y / 10 / 28, 23h + 30min, sys_days(2027y / 10 / 28) + 20h + 30min}, // shown twice
    };
    for (const auto& [date, clock, time] : cases) EXPECT_EQ(FromLocal(date, clock), time) << clock.count();
    EXPECT_EQ(ToLocal(cases[1].time).offset, 3h);
    EXPECT_NE(FormatLocalTime(cases[1].time, DateStyle::None, DateStyle::Short).find("3:00"),
              std::string::npos);
    ::unsetenv("TZ");
    ::tzset();
}

TEST(Texts, ALanguageFileReplacesByNumberAndName) {
    const TestFolder folder;
    std::ofstream(folder / "de.lng") << "30=Neuer\\nOrdner\nAddTags=Marken\n";
    ASSERT_TRUE(LoadLanguageFile(folder / "de.lng"));
    EXPECT_EQ(GetLng(Text::NewFolder), "Neuer\nOrdner");
    EXPECT_EQ(GetLng(NamedText::AddTags), "Marken");
    ASSERT_TRUE(LoadLanguageFile({}));
    EXPECT_EQ(GetLng(Text::NewFolder), "New folder");
}

TEST(MailAddress, BothFormsOfADomainAreOneUnlessItDeceives) {
    const struct {
        const char *readable, *ascii;
        bool isShown = true;
    } cases[] = {
        {"ann@müller.example", "ann@xn--mller-kva.example"},
        {"ann@почта.рф", "ann@xn--80a1acny.xn--p1ai"},
        {"ann@例え.jp", "ann@xn--r8jz45g.jp"},
        {"ann@straße.de", "ann@xn--strae-oqa.de"},
        {"ann@аррӏе.com", "ann@xn--80ak6aa92e.com", false}, // all Cyrillic
        {"ann@pаypal.com", "ann@xn--pypal-4ve.com", false}, // one Cyrillic letter
        {"ann@gooɡle.com", "ann@xn--goole-tmc.com", false},
        {"ann@ạpple.com", "ann@xn--pple-4q5a.com", false},
    };
    for (const auto& [readable, ascii, isShown] : cases) {
        EXPECT_EQ(WithAsciiDomain(readable), ascii);
        for (const char* form : {readable, ascii})
            EXPECT_EQ(WithReadableDomains(form), isShown ? readable : ascii);
        EXPECT_TRUE(IsSameAddress(readable, ascii)) << readable;
        EXPECT_FALSE(LessAddress()(readable, ascii) || LessAddress()(ascii, readable)) << readable;
        EXPECT_EQ(AddressKey(readable), AddressKey(ascii));
    }
    EXPECT_EQ(WithReadableDomains("ann@xn--\x80.de"), "ann@xn--\x80.de");
    EXPECT_EQ(WithReadableDomains("Ann <a@xn--mller-kva.example>, b@x.y (xn--mller-kva.example)"),
              "Ann <a@müller.example>, b@x.y (xn--mller-kva.example)");
    EXPECT_EQ(WithAsciiDomain("müller"), "müller");
    EXPECT_FALSE(IsSameAddress("ann@müller.example", "ann@muller.example"));
}

TEST(Unicode, NeverLosesTextAndNeverGivesInvalidText) {
    EXPECT_EQ(CleanUtf8("a\xC3(b\xF0\x9F"), "a\xEF\xBF\xBD(b\xEF\xBF\xBD");
    EXPECT_EQ(Utf8Of(Utf16Of("a\xF0\x9F\x98\x80ß")), "a\xF0\x9F\x98\x80ß");
    EXPECT_EQ(TextOfBytes("Gr\xFC\xDF"
                          "e"),
              "Grüße");
    EXPECT_EQ(CutUtf8("aß", 2), "a");
    EXPECT_EQ(FoldCase("Straße"), "strasse");
    const std::string gap(61, '-');
    EXPECT_EQ(FoldCase("@AZ[`az{ Ä" + gap + "ПРИВЕТ ABCDEFGHIZ"), "@az[`az{ ä" + gap + "привет abcdefghiz");
    EXPECT_LT(CompareText("Mail 9", "mail 10"), 0);
    EXPECT_EQ(SortKey("a") < SortKey("B"), true);
}

TEST(Unicode, ComparesTextsWhileTheLanguageChanges) {
    const std::jthread other([](const std::stop_token& stop) {
        while (!stop.stop_requested()) EXPECT_LT(CompareText("9", "10"), 0);
    });
    for (int i = 0; i < 5000; ++i) SetTextLanguage(i % 2 == 0 ? "sv" : "en");
}

TEST(Unicode, SearchesTakeSpellingsOfOneWordAsEqual) {
    const std::string gap(61, '-');
    for (const auto& [text, typed] :
         {std::pair("A\u0308rger Ä" + gap + "U\u0308BUNG ABC", "ÄRGER ä" + gap + "übung abc"),
          {"İstanbul I\u0307stanbul", "istanbul istanbul"},
          {"IŞIK", "ışık"},
          {"e\u0301", "É"},
          {"\u1112\u1161\u11AB", "한"},
          {"\xFF"
           "A\u0308",
           "\xFFä"}})
        EXPECT_EQ(FoldForSearch(text), FoldForSearch(typed)) << text;
    EXPECT_NE(FoldForSearch("Ärger"), FoldForSearch("Arger"));
}

TEST(Pcre, FindsGroupsAndGivesUpOnRunawayPatterns) {
    TPcre words("(\\w+)@(\\w+)", TPcre::Utf8);
    const std::string text = "to: jörg@example";
    ASSERT_EQ(words.Match(text), 3);
    EXPECT_EQ(words.GetMatch(1), "jörg");
    EXPECT_EQ(words.GetMatchPos(0), 4u);
    EXPECT_FALSE(TPcre("(").GetStatus());
    EXPECT_THROW(TPcre("(").Match("x"), ERegExp);
    EXPECT_EQ(TPcre("(a+)+$").Match(std::string(5000, 'a') + "b"), 0);
}

}
}
