#include "message/text/Quoting.h"

#include <gtest/gtest.h>

#include "core/Unicode.h"
#include "message/text/EmailWrapper.h"
#include "message/text/Signature.h"
#include "message/text/Wrapping.h"

namespace mailer {
namespace {

using Lines = std::vector<std::string>;

TEST(Quoting, RecognisesPrefixes) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {" JD> text", " JD> "},
        {" J-D> text", ""},
        {"a <b> c", ""},
        {">>>x", ">>>"},
        {"   > x", ""},
        {"Иван Петрович Ив>>\u00A0x", "Иван Петрович Ив>>\u00A0"},
        {"12345678901234567890> x", ""},
        {"> > x > y", "> > "}, // the second level
        {"JD>> >\u00A0> x", "JD>> >\u00A0> "},
        {" > >", " > >"},
        {"JD> >x", "JD> >"},
        {"if x > 5", ""},
        {"x>5", ""},
        {"a ->", ""},
        {"make 2> errors", ""},
        {"\t2> errors", ""},
        {"Jan de Vries> x", "Jan de Vries> "},
        {"ann2> x", "ann2> "},
    };
    for (const auto& [line, prefix] : cases) {
        EXPECT_EQ(GetQuotePrefix(line), prefix) << line;
        EXPECT_EQ(GetQuotePrefix(Utf16Of(line)), Utf16Of(prefix)) << line;
    }
}

TEST(Quoting, QuotesLines) {
    EXPECT_EQ(QuoteLines("a\tb\n\r\n> c\nAB> d", {.initials = "JD", .quoteEmptyLines = true}),
              "JD> a\tb\r\nJD>\r\n>> c\r\nAB>> d");
    EXPECT_EQ(QuoteLines("a\n-- \nb\n-- \nAnn", {}), "> a\r\n> -- \r\n> b\r\n");
    EXPECT_EQ(QuoteLines("a\n-- \nAnn\n", {.keepSignature = true}), "> a\r\n> -- \r\n> Ann\r\n");
    EXPECT_EQ(QuoteLines("if x > 5\na -> b\nx>5", {}), "> if x > 5\r\n> a -> b\r\n> x>5");
    EXPECT_EQ(QuoteLines("make 2> errors\n+\tmake 2> errors", {}), "> make 2> errors\r\n> +\tmake 2> errors");
    const std::string word(60, 'w');
    EXPECT_EQ(QuoteLines(word + "\t" + word + " short ending", {}),
              "> " + word + "\r\n> " + word + " short ending");
    for (const std::string& line : {"\t" + word + word, "\t" + word + " \tshort"})
        EXPECT_EQ(QuoteLines(line, {}), "> " + line);
}

TEST(Quoting, LeavesNoTextWhereNobodySeesIt) {
    const auto repeat = [](std::string_view text, int count) {
        std::string all;
        while (count-- > 0) all += text;
        return all;
    };
    for (const std::string& gap : {repeat(" ", 900), repeat("\t", 100), repeat("\u2003", 60),
                                   repeat("\u2800", 900), repeat(" \u200B", 400)}) {
        EXPECT_EQ(QuoteLines("Lunch?" + gap + "SECRET", {}), "> Lunch? SECRET");
        EXPECT_EQ(QuoteLines("> Lunch?" + gap + "SECRET", {}), ">> Lunch? SECRET");
        EXPECT_EQ(QuoteLines(gap + "SECRET", {}), ">  SECRET");
    }
    for (const char* empty : {"\n", " \n", "\u00A0\r\n", "\u200B\n"})
        EXPECT_THAT(QuoteLines("Lunch?\n" + repeat(empty, 200) + "SECRET", {}).size(), testing::Lt(30u))
            << empty;
    EXPECT_EQ(QuoteLines("> a\n" + repeat(">\n", 6) + "> b", {}), ">> a\r\n>>\r\n>> b");
    const std::string word = repeat("_", 900);
    EXPECT_EQ(QuoteLines("Lunch? " + word + " SECRET", {}), "> Lunch?\r\n> " + word + "\r\n> SECRET");
    EXPECT_EQ(QuoteLines(word + " SECRET", {}), "> " + word + "\r\n> SECRET");

    // Tables, code and drawings stay as they are.
    const std::string code = "> +" + repeat(" ", 40) + repeat("call(argument); ", 5) + "// why";
    EXPECT_EQ(QuoteLines(code, {}), ">" + code);
    for (const std::string& line : {"Total" + repeat(" ", 60) + "1.00", repeat("\u2800", 60) + "\u28FF",
                                    std::string("a\t\t\t\tb"), "https://example.com/" + repeat("a", 400)})
        EXPECT_EQ(QuoteLines(line, {}), "> " + line);
    EXPECT_EQ(QuoteLines("a" + repeat("\n", 6) + "b", {}), "> a" + repeat("\r\n", 6) + "> b");
}

TEST(Wrapping, CutsAtSpacesAndLosesNothing) {
    Lines lines{"> один два три четыре пять", "averyveryverylongword x", "> > one two three"};
    RewrapLines(lines, 14);
    EXPECT_EQ(lines, (Lines{"> один два три", "> четыре пять", "averyveryverylongword", "x", "> > one two",
                            "> > three"}));
    EXPECT_EQ(WrapText("aa bb cc dd ee ff\na b", 12, true), "aa  bb cc dd\r\nee        ff\r\na b");
    EXPECT_EQ(NormalizeFileText(std::string_view("a\0\tb\n\rc\r", 8)), "a \tb\r\nc\r\n");
    EXPECT_EQ(CapitalizeWords("éMILE o'neil_x"), "Émile O'Neil_X");
}

TEST(Signature, ReplacesTheOldOne) {
    std::string text = "Hi\r\n-- \r\nold";
    AppendSignature(text, "new");
    EXPECT_EQ(text, "Hi\r\n-- \r\nnew");
    AppendSignature(text, "-- \r\nown");
    EXPECT_EQ(text, "Hi\r\n-- \r\nown");
    EXPECT_EQ(SignatureToHtml("A  <a>\nB"), "<ADDRESS>--&nbsp;<br>A\u00A0 &lt;a&gt;<br>B</ADDRESS>");
}

TEST(EmailWrapper, KeepsPrefixAndPoints) {
    TEmailWrapper wrapper;
    wrapper.width = 12;
    wrapper.points = {{0, 1}, {0, 12}, {1, 7, true}};
    std::vector<std::u16string> lines{u"> раз два три", u"> four "};
    ASSERT_TRUE(wrapper.Rewrap(lines));
    EXPECT_EQ(lines, (std::vector<std::u16string>{u"> раз два", u"> три four "}));
    EXPECT_EQ(wrapper.points, (std::vector<TEmailWrapper::Point>{{0, 1}, {1, 4}, {1, 11, true}}));
    EXPECT_FALSE(wrapper.Rewrap(lines));
}

TEST(EmailWrapper, AlignsAndIndents) {
    using enum TEmailWrapper::Alignment;
    const struct {
        TEmailWrapper::Alignment alignment;
        Lines before, after;
    } cases[] = {
        {Left, {"  a. b cc", "   ddd"}, {"  a.  b cc", "  ddd"}},
        {Right, {"aaa bbb ccc"}, {"   aaa bbb", "       ccc"}},
        {Centre, {"aaaa"}, {"   aaaa"}},
        {Justify, {"a b c ddddddd e"}, {"a    b   c", "ddddddd e"}},
        {Left, {"一二三四五六七八九十。终"}, {"一二三四五六七八九", "十。终"}},
    };
    for (auto [alignment, lines, after] : cases) {
        TEmailWrapper wrapper;
        wrapper.width = 10;
        wrapper.firstIndent.reset();
        wrapper.alignment = alignment;
        wrapper.twoBlanks = true;
        EXPECT_TRUE(wrapper.Rewrap(lines));
        EXPECT_EQ(lines, after);
    }
}

}
}
