#include <gtest/gtest.h>

#include "core/LocalTime.h"
#include "filters/conditions/ConditionKinds.h"
#include "filters/conditions/Escapes.h"
#include "filters/conditions/WebSearch.h"

namespace mailer::filters {
namespace {

using namespace std::chrono;

sys_seconds Local(year_month_day date, int hour = 12, int minute = 0) {
    return FromLocal(date, hours(hour) + minutes(minute));
}

const sys_seconds kNow = Local(2024y / 3 / 1); // a Friday

struct Message : TMsgSource {
    Message() : TMsgSource(context) { context.clock = &clock; }

    std::uint64_t GetSize() override { return size; }
    sys_seconds GetDate() override { return date; }
    sys_seconds GetReceivedDate() override { return date; }
    std::int32_t GetColourGroup() override { return 0; }
    Priority GetPriority() override { return Priority::High; }
    bool TestState(MessageState state) override { return state == MessageState::Flagged; }
    std::string_view GetFolderPath() override { return "\\\\Ann\\Inbox"; }
    std::string GetSenderAddress() override { return "john@x.org"; }
    std::vector<std::string> GetRecipientAddresses() override { return {"ann@x.org", "new@x.org"}; }
    std::vector<std::string> LoadHeaderValues(std::string_view name) override {
        if (name == "From") return {sender};
        if (name == "To") return {"\"Roe, Bo\" <bo@y.net>,cy@z.net"};
        if (name == "Cc") return {"Di <di@y.net>"};
        if (name == "Reply-To") return {"bigmax@y.net"};
        if (name == "Return-Path") return {"<john@x.org>"};
        if (name == "Subject") return {subject};
        if (EqualNoCase(name, "Received")) return {"from a", "from b"};
        return {};
    }
    std::string LoadText(TextKind kind) override {
        if (kind == TextKind::Body) return ++bodyLoads, body;
        if (kind == TextKind::Tags) return "urgent; \"to do\"";
        if (kind == TextKind::AttachmentNames) return "a.txt\r\nPhoto.JPG";
        return TMsgSource::LoadText(kind);
    }

    bool Matches(const std::string& lines) {
        return TMsgComplexFilter::Parse("{0\r\n" + lines + "\r\n}").Match(*this);
    }

    platform::FakeClock clock{kNow};
    SourceContext context;
    std::string sender = "\"Doe, John\" <john@x.org>";
    std::string subject = "Große Order 1234", body = "  xyz abc\r\nthe big cat  \r\n";
    std::uint64_t size = 0;
    sys_seconds date = kNow;
    int bodyLoads = 0;
};

TEST(Escapes, KeepEveryByte) {
    std::string bytes;
    for (int i = 0; i < 256; ++i) bytes += static_cast<char>(i);
    EXPECT_EQ(UnescapeValue(EscapeValue(bytes)), bytes);
    EXPECT_EQ(SlashUnescape(SlashEscape(bytes)), bytes);
    const std::string escaped = BackslashEscape(bytes) + "`rest";
    std::string_view line = escaped;
    EXPECT_EQ(ReadToken(line), bytes);
    EXPECT_EQ(EscapeValue("a b=\\"), "a\\20b\\3D\\5C");
    EXPECT_EQ(SlashEscape("`/\r\n "), "/60/2F/0D/0A ");
    EXPECT_EQ(UnescapeValue("\\3d\\x1\\4"), "=\\x1\\4");
    EXPECT_EQ(SlashUnescape("/4x/4"), "@/4");
}

TEST(Conditions, CannotBeAnsweredOnlyIfTheOthersLeaveItOpen) {
    enum Outcome { No, Match, Unanswered };
    const std::pair<const char*, Outcome> kCases[] = {
        {"0`28`0`0`Away", Unanswered},
        {"2`28`0`0`Away", Unanswered},
        {"0`28`0`0`Away\r\n0`2`0`order", Unanswered},
        {"0`28`0`0`Away\r\n0`2`0`other", No},
        {"0`28`0`0`Away\r\n0`4`0`other", No},
        {"0`28`0`0`Away\r\n1`2`0`order", Match},
        {"0`28`0`0`Away\r\n1`2`0`other", Unanswered},
        {"2`2`0`other\r\n{2\r\n0`28`0`0`Away\r\n0`2`0`order\r\n}", Unanswered},
        {"2`2`0`other\r\n{2\r\n0`28`0`0`Away\r\n0`2`0`other\r\n}", Match},
        // A missing group may have no members yet.
        {"0`12`Foes`0`0", No},
        {"0`12`Foes`1`0", Unanswered},
        {"2`12`Foes`0`0", Unanswered},
        {"0`12`Foes`0`0\r\n1`2`0`order", Match},
        {"0`12`Foes`1`0\r\n0`2`0`other", No},
        // The folder of the condition is gone.
        {"0`17`0`", No},
        {"2`17`0`", Unanswered},
        {"0`17`1`", Unanswered},
    };
    Message message;
    message.context.findContact = [](auto, std::string_view groups,
                                     auto) -> Result<std::optional<std::string>> {
        return Error(groups.empty() ? ErrorKind::NoAccess : ErrorKind::NotFound, "missing");
    };
    for (const auto& [lines, expected] : kCases) {
        const bool matched = message.Matches(lines);
        const bool isUnanswered = message.TakeUnanswered(matched).has_value();
        EXPECT_EQ(isUnanswered ? Unanswered : matched ? Match : No, expected) << lines;
    }

    Message unknown;
    unknown.context.findContact = [](auto&&...) { return std::optional<std::string>(); };
    EXPECT_FALSE(unknown.Matches("0`4`0`cat\r\n0`28`0`0`Club"));
    EXPECT_EQ(unknown.bodyLoads, 0);
}

TEST(Conditions, MatchByKindAndMode) {
    const std::pair<const char*, bool> kCases[] = {
        {"", true},
        {"0`2`0`GROSSE order", true},
        {"0`2`0`Gro\xDF"
         "e",
         true}, // old text in the legacy code page
        {"0`2`0`", true},
        {"0`2`1`", false},
        {"0`2`2`^gro.e order /5Cd+$", true},
        {"0`2`2`(", false},
        {"0`2`3`(", false},
        {"0`2`3`zzz", true},
        {"0`4`2`abc$", true},
        {"0`4`0`abc the", true}, // The phrase continues on the next line.
        {"0`4`1`abc /0D/0Athe", false},
        {"0`4`4`abc the", false},
        {"0`4`4`ABC", true},
        {"0`4`4`abc/0D/0Athe big cat  ", true},
        {"0`4`4`", false},
        {"0`4`5`", false}, // An empty field must not mean all mail.
        {"2`4`4`", false},
        {"{2\r\n0`4`4`\r\n1`2`0`zzz\r\n}", false},
        {"2`4`5`", false},
        {"0`3`4`", true},
        {"0`3`4` ", false},
        {"0`2`0`ord/0D/0A", false},
        {"0`2`4`1234", false},
        {"0`4`6`xyz", false},
        {"0`4`8`CAT", true},
        {"0`4`9`cat", false},
        {"0`2`6`/0D/0A", false},
        {"0`2`8`/0D/0A", false},
        {"0`4`10`dog/0D/0Acat", true},
        {"0`4`10`dog/0D/0A/0D/0A", false},
        {"0`4`11`dog/0D/0Acat", false},
        {"0`4`11`", false},
        {"0`4`12`", true},
        {"0`4`10`dog/0D/0A ", false}, // A blank line may spare nearly all mail, but not take it.
        {"0`4`12`dog/0D/0A ", false},
        {"2`4`10`dog/0D/0A ", false},
        {"0`4`13`abc/0D/0Acat", false},
        {"0`4`13`abc/0D/0Adog", true},
        {"0`4`14`d.g/0D/0Ac.t", true},
        {"0`4`14`", false},
        {"0`4`15`a.c/0D/0A(/0D/0Ac.t", true},
        {"0`4`15`a.c/0D/0Ad.g", false},
        {"0`0`4`john@x.org", true},
        {"0`0`4`doe, john", true},
        {"0`0`4`max@y.net", false},
        {"0`0`5`max@y.net", false}, // as it has always been
        {"2`0`4`max@y.net", false},
        {"0`0`4`bigmax@y.net", true},
        {"0`0`4`@y.net", true},
        {"0`0`7`john@", false},
        {"0`0`1`john@x.org/0D/0A", false}, // pasted with the end of its line
        {"0`0`12`ann@x.org /0D/0Ajohn@x.org ", false},
        {"0`0`10`ann@x.org/0D/0A /0D/0Abob@x.org", false},
        {"0`0`14`ann/0D/0A /0D/0Abob", false},
        {"0`1`1`anybody", true},
        {"0`1`4`di@y.net", false}, // One of several recipients is neither "is" nor "is not".
        {"0`1`5`di@y.net", false},
        {"2`1`4`di@y.net", false},
        {"2`1`5`di@y.net", false},
        {"0`1`4`cy@z.net", true}, // except at the end of a line
        {"0`1`5`roe, bo", false},
        {"0`1`5`ann@y.net", true},
        {"0`1`9`@y.net", false},
        {"0`7`received`4`from b", true},
        {"0`7`Received`5`from b", false},
        {"0`7`X-None`0`", false},
        {"0`9`0`*.jpg", true},
        {"0`9`1`*.jpg", false},
        {"0`14`", true},
        {"0`14`2", false},
        {"0`15`1`7", true},
        {"0`16`0`1", true},
        {"0`16`1`0", true},
        {"0`31`1`Urgent; \"to do\"", true},
        {"0`31`1`urgent; other", false},
        {"0`31`0`urgent; other", true},
        {"0`17`0`/5C/5Cx/5Cy;/5C/5Cann/5CINBOX", true},
        {"0`17`0`/5C/5CAnn/5CInbox2", false},
        {"0`18`1`", false},
        {"0`19`1", true},
        {"0`30`1", false}, // The message is not signed at all.
        {"2`30`1", false},
        {"0`30`2", false},
        {"0`21`", true},
        {"2`21`", false},
        {"0`2`2`(/5Cd+)\r\n0`27`Result1`0`1234", true},
        {"0`21`\r\n1`21`\r\n2`21`", true},             // A or (B and not C)
        {"{0\r\n0`21`\r\n1`21`\r\n}\r\n2`21`", false}, // (A or B) and not C
        {"2`21`\r\n3`2`0`zzz", true},
    };
    for (const auto& [lines, expected] : kCases) EXPECT_EQ(Message().Matches(lines), expected) << lines;
}

TEST(Conditions, RoundSizesToTheEvenKilobyte) {
    Message message;
    for (const auto& [size, kilobytes] :
         {std::pair{9727, 9}, {9728, 10}, {10752, 10}, {10753, 11}, {11776, 12}})
        for (int asked = 9; asked <= 12; ++asked) {
            message.size = size;
            EXPECT_EQ(message.Matches("0`10`2`" + std::to_string(asked)), asked == kilobytes) << size;
        }
}

TEST(Conditions, CompareLocalDaysAndTimes) {
    const std::tuple<const char*, sys_seconds, bool> kCases[] = {
        {"0`24`0`2`20240210", Local(2024y / 2 / 10, 23, 59), true},
        {"0`24`0`2`10022024", Local(2024y / 2 / 10, 0, 0), true},
        {"0`24`1`0`20240211", Local(2024y / 2 / 10, 18), true},
        {"0`24`1`1`20240211", Local(2024y / 2 / 10, 18), false},
        {"0`29`1`0", Local(2024y / 2 / 29), true},
        {"0`29`2`0", Local(2024y / 2 / 26, 0), true},
        {"0`29`2`0", Local(2024y / 2 / 25, 23), false},
        {"0`29`3`1", Local(2024y / 2 / 29), false},
        {"0`29`4`1", Local(2024y / 1 / 1, 0), true},
        {"0`13`1`3", kNow + days(2), false},
        {"0`13`0`0", kNow - hours(23), false},
        {"0`13`2`2", kNow - hours(49), true},
        {"0`20`2200`0600`0", Local(2024y / 2 / 1, 23, 30), true},
        {"0`20`2200`0600`0", Local(2024y / 2 / 1, 12), false},
        {"0`20`0900`1700`0", Local(2024y / 2 / 1, 9), false},
        {"0`20`0900`0930`1", Local(2024y / 2 / 1, 9, 30), true},
    };
    for (const auto& [line, date, expected] : kCases) {
        Message message;
        message.date = date;
        EXPECT_EQ(message.Matches(line), expected) << line;
    }
}

TEST(Conditions, AskTheAddressBookForEveryChosenAddress) {
    Message message;
    message.context.findContact = [](std::string_view address, std::string_view groups,
                                     std::string_view book) {
        const bool isKnown = address != "new@x.org" && groups != "Other" && book != "Other";
        return isKnown ? std::optional<std::string>("Known") : std::nullopt;
    };
    EXPECT_TRUE(message.Matches("0`11`0`3"));
    EXPECT_EQ(message.GetParam("Result0"), "Known");
    EXPECT_TRUE(message.Matches("0`11`1`4"));
    EXPECT_FALSE(message.Matches("0`28`0`0` Other "));
    EXPECT_FALSE(message.Matches("0`12`Other`0`0"));
}

TEST(Conditions, LoadTheBodyLastAndOnce) {
    Message message;
    EXPECT_FALSE(message.Matches("0`4`0`cat\r\n0`2`0`absent"));
    EXPECT_EQ(message.bodyLoads, 0);
    EXPECT_TRUE(message.Matches("0`4`0`cat\r\n0`4`0`big\r\n0`2`0`order"));
    EXPECT_EQ(message.bodyLoads, 1);
    EXPECT_EQ(message.GetParam("Result0"), "order");
}

TEST(Conditions, KeepUnreadLinesAndMatchNothing) {
    std::string deep;
    for (int i = 0; i < 100'000; ++i) deep += "{0\r\n";
    deep += "0`21`";
    for (int i = 0; i < 100'000; ++i) deep += "\r\n}";
    for (const std::string& lines : {std::string("0`22`a`b"),
                                     {"0`2`16`x"},
                                     {"rubbish"},
                                     {"7`21`"},
                                     {"0`21`\r\n{1\r\n0`99`\r\n}"},
                                     deep}) {
        const std::string text = "{0\r\n" + lines + "\r\n}";
        const auto condition = TMsgComplexFilter::Parse(text);
        Message message;
        EXPECT_TRUE(condition.GetUnreadLine());
        EXPECT_FALSE(condition.Match(message));
        EXPECT_TRUE(condition.GetText() == text) << lines.substr(0, 30);
    }
}

TEST(Conditions, WriteWhatTheyRead) {
    const std::string text =
        "{0\r\n0`7`X-\\`A`2`ü/60/"
        "2F\r\n{3\r\n0`20`0905`1700`2\r\n1`24`0`1`20240210\r\n}\r\n2`31`1`a\r\n0`21`\r\n}";
    EXPECT_EQ(TMsgComplexFilter::Parse(text).GetText(), text);
}

TEST(Conditions, GiveUpOnRunawayPatterns) {
    Message message;
    message.subject = std::string(5000, 'a') + "!";
    EXPECT_FALSE(message.Matches("0`2`2`(a+)+$"));
    // Every single position stays below the match limit here.
    message.body.clear();
    for (int i = 0; i < 1'000'000; ++i) message.body += "aaaaaaaaaaaaaaaaa!";
    EXPECT_FALSE(message.Matches("0`4`2`(a+)+$"));
}

TEST(Conditions, FindAMatchAnywhereInALongText) {
    for (std::size_t before = 120; before < 135; ++before) {
        Message message;
        message.body.clear();
        for (std::size_t i = 0; i < before; ++i) message.body += "é";
        message.body += "\r\nkey=7" + std::string(1000, ' ');
        EXPECT_TRUE(message.Matches("0`4`2`^key=(.)")) << before;
        EXPECT_FALSE(message.Matches("0`4`2`^ey|^ |/5CA.?key"));
    }
}

TEST(SearchText, NeverExcludesWhatTheConditionAccepts) {
    const std::tuple<const char*, const char*, bool> kCases[] = {
        {"0`1`0`ann", "(OR TO ann OR CC ann BCC ann)", true},
        {"0`0`1`Jörg", "NOT FROM {5}\r\nJörg", true},
        {"0`2`0`50%*\"", "SUBJECT \"50%*\\\"\"", true},
        {"0`7`X-A`0`b", "HEADER \"X-A\" b", true},
        {"0`4`12`a/0Ab", "NOT (OR BODY a BODY b)", true},
        {"0`4`13`a/0Ab", "NOT (BODY a BODY b)", true},
        {"0`4`0`a b", "BODY a BODY b", false}, // A server may not find a phrase in two lines.
        {"0`4`1`a b", "", false},
        {"0`4`0`H&M", "OR BODY \"H&M\" BODY \"H&amp;M\"", true},
        {"0`4`0`it's", R"(OR BODY "it's" BODY "it&#39;s")", true},
        {"0`4`0`Öl", "OR OR BODY {3}\r\nÖl BODY \"&Ouml;l\" BODY \"&#214;l\"", true},
        {"0`2`0`a\r\n1`2`0`b\r\n0`2`0`c", "OR SUBJECT a (SUBJECT b SUBJECT c)", true},
        {"2`2`0`a\r\n{2\r\n0`16`0`0\r\n0`16`1`4\r\n}", "NOT SUBJECT a NOT (SEEN UNANSWERED)", true},
        {"0`2`0`a\r\n0`2`2`b", "SUBJECT a", false},
        {"0`2`0`a\r\n1`20`0900`1000`0", "", false},
        {"0`2`0`a\r\n1`21`", "", true},
        {"{2\r\n0`2`0`a\r\n0`14`1\r\n}", "", false},
        {"{2\r\n0`2`0`a\r\n1`14`1\r\n}", "NOT SUBJECT a", false},
        {"2`21`", "NOT ALL", true},
        {"0`10`2`11", "(LARGER 10752 SMALLER 11776)", true},
        {"0`13`0`25", "BEFORE \"05-Feb-2024\"", false},
        {"0`24`1`1`20240205", "SENTSINCE \" 5-Feb-2024\"", true},
        {"0`29`2`0", "(SINCE \"26-Feb-2024\" BEFORE \" 4-Mar-2024\")", true},
    };
    for (const auto& [lines, text, exact] : kCases) {
        const ImapCriteria criteria =
            TMsgComplexFilter::Parse(std::string("{0\r\n") + lines + "\r\n}").GetSearchText(kNow);
        EXPECT_EQ(criteria.text, text);
        EXPECT_EQ(criteria.exact, exact) << lines;
    }
}

TEST(WebSearch, FollowsTheQuerySyntax) {
    const std::pair<const char*, bool> kCases[] = {
        {"cat order", true},   {"cat dog", false},        {"dog | cat", true}, {"dog OR cat", true},
        {"dog or cat", false}, {"-cat", false},           {"-dog", true},      {"\"big cat\"", true},
        {"b*t", true},         {"xyz\"cat big\"", false}, {"-c*t", false},     {"\\-dog", false},
        {"", false},           {"re:cat", true},          {"8:cat", false},    {"8:order+1234", true},
        {"\"abc the\"", true},
    };
    for (const auto& [query, expected] : kCases) {
        Message message;
        EXPECT_EQ(TAdvWebLikeParams::FromStored(query, true).Matches(message), expected) << query;
    }
    Message message;
    EXPECT_FALSE(TAdvWebLikeParams(SearchField::All, "re:cat", true).Matches(message));
    EXPECT_FALSE(TAdvWebLikeParams(SearchField::All, "CAT", false).Matches(message));
}

TEST(WebSearch, WritesImapCriteria) {
    const TAdvWebLikeParams query(SearchField::Senders | SearchField::Subject, "a -b | c", true);
    EXPECT_EQ(query.GetImapSearch().text,
              R"(OR ((OR FROM "a" SUBJECT "a") NOT (OR FROM "b" SUBJECT "b")) (OR FROM "c" SUBJECT "c"))");
    EXPECT_EQ(query.GetSearchNeeds(), 0u);
    EXPECT_EQ(TAdvWebLikeParams(SearchField::Body, "a | b*c", true).GetImapSearch(),
              ImapCriteria{.exact = false});
    EXPECT_EQ(TAdvSearchParam("21:a", false, true).GetImapSearch().text,
              R"(NOT (OR TO "a" OR CC "a" BCC "a"))");
    EXPECT_EQ(TAdvSearchParam("32:a.c", false, true).GetImapSearch(), ImapCriteria{.exact = false});
    EXPECT_EQ(TAdvSearchParam("01:<", false, true).GetImapSearch().text, R"(NOT (OR BODY "<" BODY "&lt;"))");
    EXPECT_NE(TAdvWebLikeParams(SearchField::All, "a", true).GetImapSearch().text.find(R"(TEXT "a")"),
              std::string::npos);
    EXPECT_EQ(WithTypedApostrophes("OR BODY {7}\r\nBob\u2019s BODY {3}\r\n\u00f6l"),
              "OR BODY \"Bob's\" BODY {3}\r\n\u00f6l");
}

TEST(WebSearch, TakesTheServersWordOnlyForAMissingText) {
    const std::tuple<const char*, bool, bool> kCases[] = {
        {"urgent", false, true},   {"cat", false, false},    {"cat", true, true},
        {"-urgent", true, false},  {"-cat", false, false},   {"-cat", true, true},
        {"90:x.org", false, true}, {"90:cat", false, false}, {"90:cat", true, true},
        {"91:x.org", true, false}, {"91:cat", true, true},   {"71:cat", false, true},
    };
    for (const auto& [query, forMissingText, expected] : kCases) {
        Message message;
        message.body.clear();
        const bool matches =
            IsDigit(query[0])
                ? TAdvSearchParam(query, false, true).Matches(message, forMissingText)
                : TAdvWebLikeParams(SearchField::All, query, true).Matches(message, forMissingText);
        EXPECT_EQ(matches, expected) << query << forMissingText;
    }
}

TEST(WebSearch, TestsAdvancedLines) {
    const std::tuple<const char*, bool, bool> kCases[] = {
        {"10:DOE", false, true},    {"00:ca", false, true},     {"00:ca", true, false},
        {"01:ca", true, true},      {"32:\\d{4}", false, true}, {"62:*.txt", false, true},
        {"9:cat", false, true},     {"91:cat", false, false},   {"00:abc the", false, true},
        {"00:abc the", true, true},
    };
    for (const auto& [line, wholeWords, expected] : kCases) {
        Message message;
        EXPECT_EQ(TAdvSearchParam(line, wholeWords, true).Matches(message), expected) << line;
    }
}

TEST(WebSearch, FindsAddressesAsTheyAreDisplayed) {
    Message message;
    message.sender = "john@xn--mller-kva.x";
    for (const char* address : {"john@müller.x", "john@xn--mller-kva.x"}) {
        EXPECT_TRUE(TAdvSearchParam(std::string("10:") + address, false, true).Matches(message));
        EXPECT_TRUE(TAdvWebLikeParams(SearchField::Senders, address, true).Matches(message));
        EXPECT_TRUE(message.Matches(std::string("0`0`4`") + address));
        EXPECT_FALSE(message.Matches(std::string("0`0`1`") + address)); // does not contain
    }
}

}
}
