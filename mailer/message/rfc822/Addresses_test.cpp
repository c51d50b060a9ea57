/*
 * Checks how address lists and date headers are read in the many forms that senders use, and that
 * what is written reads back the same. The tables run each case through the parser, compare the
 * result and then feed the written text in again. The other tests cover raw Big5 names, lines too
 * long for one pass, the splitting of typed lists and the seconds kept in storage.
 */
#include <gtest/gtest.h>

#include "message/charsets/Charset.h"
#include "message/charsets/HeaderText.h"
#include "message/rfc822/AddressList.h"
#include "message/rfc822/HeaderDate.h"
#include "message/rfc822/Tokens.h"

namespace mailer {
namespace {

TEST(AddressList, TakesLinesApart) {
    using List = std::vector<NameAndAddress>;
    // An unclosed quote takes the rest of the line into one entry, and a comment alone yields
    // none. An empty name means that the entry has neither a name nor a comment.
    const struct {
        const char* line;
        List expected;
    } cases[] = {
        {"Ann <ann@example.org>, bob@example.org", {{"Ann", "ann@example.org"}, {"", "bob@example.org"}}},
        {"undisclosed-recipients:;", {}},
        {"Friends: a@b, \"C\" <c@d>; e@f", {{"", "a@b"}, {"C", "c@d"}, {"", "e@f"}}},
        {"\"Smith, J\" <j@x.y>", {{"Smith, J", "j@x.y"}}},
        {"J. Q.  Public <j@x.y> (at home)", {{"J. Q. Public", "j@x.y"}}},
        {"j@x.y (John (Q) Public)", {{"John (Q) Public", "j@x.y"}}},
        {"=?utf-8?Q?L=C3=B6we,_Ann?= <ann@x.y>; b@c", {{"Löwe, Ann", "ann@x.y"}, {"", "b@c"}}},
        {"Löwe <l@x.y>", {{"Löwe", "l@x.y"}}},
        {"\"a@b\"@c.d, <@r1,@r2:x@y>", {{"", "\"a@b\"@c.d"}, {"", "@r1,@r2:x@y"}}},
        {"x@[127.0.0.1], nobody, (only a comment), ,", {{"", "x@[127.0.0.1]"}, {"", "nobody"}}},
        {"\"never closed <a@b>", {{"", "\"never closed <a@b>\""}}},
        {"Ann (x) Example ann.e@example.org", {{"Ann Example", "ann.e@example.org"}}},
        {"Ann <mailto:a@b>", {{"Ann", "a@b"}}},
        {"Ann <Bob Lee <b@c>>, <<d@e>>, <Eve <f@g>>", {{"Ann", "b@c"}, {"", "d@e"}, {"Eve", "f@g"}}},
        {"<>", {}},
        {"\x1B$B;3ED\x1B(B <y@x.jp>, \"\x1B$BB@O:\x1B(B\" <t@x.jp>",
         {{"山田", "y@x.jp"}, {"太郎", "t@x.jp"}}},
    };
    for (const auto& c : cases) {
        List found;
        for (const TRFCAddressItem& item : TRFCAddressList(c.line))
            found.push_back({item.GetDisplayName(), item.GetAddress()});
        EXPECT_EQ(found, c.expected) << c.line;
        // What it writes reads as the same.
        const TRFCAddressList list(c.line);
        // This compares the header form of every field, comments included, while the check above
        // sees only decoded names and addresses.
        EXPECT_EQ(TRFCAddressList(list.ToHeaderText()), list) << list.ToHeaderText();
    }
}

// The second byte of a character may be a backslash or a bracket.
TEST(AddressList, LeavesChineseNamesWhole) {
    const Charset& big5 = CharsetOf("big5");
    for (const std::string name : {"許功蓋", "\"許功蓋\"", "許 功蓋"}) {
        const TRFCAddressList list(big5.EncodeLossy(name + " <y@x.tw>"));
        // The list is parsed as raw Big5 and decoded only after it is written, so a byte taken for
        // a special would change the text.
        EXPECT_EQ(DecodeHeaderText(list.ToHeaderText(), &big5), name + " <y@x.tw>");
        EXPECT_EQ(DecodeHeaderText(UnquoteText(list[0].name), &big5), UnquoteText(name));
    }
}

TEST(AddressList, TakesLongLinesApart) {
    std::string line;
    // Each entry has over a dozen tokens, so the line has more than the 200,000 at which Parse
    // stops when they are held at once. The test passes only if finished entries are dropped on
    // the way.
    for (int i = 0; i < 20'000; ++i)
        line += "Name " + std::to_string(i) + " <@a,@b:n" + std::to_string(i) + "@x.y>, ";
    const TRFCAddressList list(line);
    ASSERT_EQ(list.size(), 20'000u);
    for (std::size_t i = 0; i < list.size(); ++i) {
        ASSERT_EQ(list[i].name, "Name " + std::to_string(i));
        ASSERT_EQ(list[i].localPart, "n" + std::to_string(i));
    }
    // This one entry outgrows the first piece of 4096 tokens many times but stays below the limit,
    // so Parse must go on reading until the name is whole.
    const std::string name(100'000, '.');
    EXPECT_EQ(TRFCAddressList(name + " <a@b>, c@d")[0].name, name);
}

TEST(AddressList, GivesNameAndAddress) {
    EXPECT_EQ(ExtractAddrInfo("x@y (Sales Desk)"), (NameAndAddress{"Sales Desk", "x@y"}));
    EXPECT_EQ(ExtractAddrInfo("x@y"), (NameAndAddress{"x@y", "x@y"}));
    EXPECT_EQ(ExtractAddrInfo("(nothing)"), (NameAndAddress{}));
    // The quoted comma, the semicolon in the comment and the escaped comma do not split, and the
    // comma at the end leaves no empty piece.
    EXPECT_EQ(SplitAddressList("a, \"b,c\" <d>; (e;f) g\\,h,"),
              (std::vector<std::string>{"a", "\"b,c\" <d>", "(e;f) g\\,h"}));
}

TEST(HeaderDate, ReadsEveryForm) {
    // With dots, the zone decides the order of day and month: "05.06.2005" is 5 June at +0300 but
    // 6 May at -0500. No month is 31, so "31.12.2005" is read day first even at -0500.
    const struct {
        const char* text;
        const char* expected; // empty: no date
    } cases[] = {
        {"Tue, 1 Nov 2005 10:11:12 +0300", "Tue, 1 Nov 2005 10:11:12 +0300"},
        {"1 Nov 05 10:11 EST", "Tue, 1 Nov 2005 10:11:00 -0500"},
        {"Fri, 21 Nov 1997 09 : 55 : 06 -0600", "Fri, 21 Nov 1997 09:55:06 -0600"},
        {"1 Nov 99", "Mon, 1 Nov 1999 00:00:00 +0000"},
        {"Tue Nov  1 10:11:12 2005", "Tue, 1 Nov 2005 10:11:12 +0000"},
        {"Tue Nov  1 10:11:12 PST 2005", "Tue, 1 Nov 2005 10:11:12 -0800"},
        {"05.06.2005 10:00 +0300", "Sun, 5 Jun 2005 10:00:00 +0300"},
        {"05.06.2005 10:00 -0500", "Fri, 6 May 2005 10:00:00 -0500"},
        {"31.12.2005 10:00 -0500", "Sat, 31 Dec 2005 10:00:00 -0500"},
        {"1-Nov-2005 1011", "Tue, 1 Nov 2005 10:11:00 +0000"},
        {"1 Nov 2005 10:11 PM", "Tue, 1 Nov 2005 22:11:00 +0000"},
        {"1 Nov 2005 12:30 AM", "Tue, 1 Nov 2005 00:30:00 +0000"},
        {"2005-11-01T10:11:12Z", "Tue, 1 Nov 2005 10:11:12 +0000"},
        {"Fri, 1 Jan 2100 00:00:00 CEST", "Fri, 1 Jan 2100 00:00:00 +0200"},
        {"1 Nov 2005 10:11 K", "Tue, 1 Nov 2005 10:11:00 -1000"},
        {"1 Nov 2005 10:11 EET", "Tue, 1 Nov 2005 10:11:00 +0000"},
        {"Tue, 1 Nov 2005 10:11:12 -0930 (some (odd) zone 7)", "Tue, 1 Nov 2005 10:11:12 -0930"},
        {"Tue, 1 Nov 2005 10.11.12 +0100", "Tue, 1 Nov 2005 10:11:12 +0100"},
        {"31 Feb 2005 10:00", ""},
        {"yesterday", ""},
        {"", ""},
    };
    for (const auto& c : cases) {
        const std::optional<HeaderDate> date = ParseRFCDate(c.text);
        EXPECT_EQ(date ? FormatRFCDate(*date) : "", c.expected) << c.text;
        if (date) {
            EXPECT_EQ(ParseRFCDate(FormatRFCDate(*date)), date) << c.text;
        }
    }
    EXPECT_EQ(FormatRFCDate(*ParseRFCDate("1 Nov 2005 10:11:12 -0330")), "Tue, 1 Nov 2005 10:11:12 -0330");
}

TEST(HeaderDate, IsStoredUntil2106) {
    const HeaderDate date = *ParseRFCDate("1 Jan 2050 00:00:00 GMT");
    // The year 2050 lies past 2038, where signed 32-bit seconds end, so this fails if the stored
    // value is signed.
    EXPECT_EQ(ToStoredSeconds(date.time), date.time.time_since_epoch().count());
    // A time before 1970 is stored as 0 instead of wrapping round to a far later one.
    EXPECT_EQ(ToStoredSeconds(ParseRFCDate("1 Jan 1969 00:00 GMT")->time), 0u);
}

TEST(AddressList, DecodedTextParsesBackToOneAddress) {
    // An escape character decoded from a name comes out as a space; otherwise the text, when read
    // again, could be taken for Japanese between escapes.
    const std::pair<const char*, const char*> cases[] = {
        {"a@b (=?utf-8?q?=29=2C=22/f=22=3CFILE=3E=28?=)", "a@b (\\),\"/f\"<FILE>\\()"},
        {"a@b (=?utf-8?q?x=5C?=)", "a@b (x\\\\)"},
        {"a@b (John (Q) Public)", "a@b (John (Q) Public)"},
        {"=?utf-8?q?=22/f=22=3CFILE=3E=2Cx?=", "\"\\\"/f\\\"<FILE>,x\""},
        {"f <=?utf-8?q?FILE?=>", "f <\"FILE\">"},
        {"=?utf-8?q?=1B=24B?= <a@b>", " $B <a@b>"},
        {"<@r,@s:a@b>", "<@r,@s:a@b>"},
        {"a@b (\xE4\xC1)", "a@b (Да)"},
        // With these marks, the real address would be shown before the name that looks like one.
        {"=?utf-8?Q?=E2=81=A7<x@y>=E2=80=8F?= <a@b>", "\"<x@y>\u200F\" <a@b>"},
    };
    for (const auto& [raw, text] : cases) {
        EXPECT_EQ(TRFCAddressList(raw).ToText(FindCharset("koi8-r")), text);
        EXPECT_EQ(TRFCAddressList(text).size(), 1u) << text;
    }
}

}
}
