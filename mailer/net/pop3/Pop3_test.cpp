/*
 * Runs the POP3 session against scripted servers on the local machine, and checks the dot filter,
 * the list of messages, the retrieval history and the header digests directly. A session test
 * writes both sides of the conversation as a script, connects with the options from To(), and then
 * looks at the returned status, at what the receiver recorded and at the server's Problem(), which
 * is empty if the client kept to the script. The order of the lines in a script is therefore part
 * of what is tested, and so is the order of several scripts given to one server.
 */
#include <gtest/gtest.h>

#include "core/Ascii.h"
#include "core/LocalTime.h"
#include "net/pop3/DotText.h"
#include "net/pop3/MessageList.h"
#include "net/pop3/Pop3Session.h"
#include "net/pop3/PopMessage.h"
#include "support/net/ScriptedServer.h"

namespace mailer::net {
namespace {

using namespace std::chrono_literals;
using testing::ScriptedServer;

// The login matches the USER, PASS and APOP lines in the scripts, so changing it here breaks them.
// The limit on silence is long enough for a slow machine; tests in which the server falls silent
// set a shorter one.
Pop3Options To(const ScriptedServer& server, LoginMethod method = LoginMethod::Password) {
    Pop3Options options;
    options.connection.host = "127.0.0.1";
    options.connection.port = server.Port();
    options.connection.silence = 20s;
    options.method = method;
    options.login = {"ann", "tanstaaf"};
    return options;
}

// Keeps what has arrived whole, and deletes it on the server at once.
class Inbox : public Pop3Receiver {
public:
    Result<OutputStream*> Begin(const Request&) override {
        // The buffer is shared by successive messages, so whatever an earlier one left must go
        // before the next arrives.
        text_.clear();
        return &output_;
    }
    Status Complete(const Request& request) override {
        // Line ends become slashes, so that a whole message fits on one line of the expected text.
        messages += std::to_string(request.number) + "{" + ReplaceAll(text_, "\r\n", "/") + "}";
        // A number becomes ready for deletion here and nowhere else, so a refused or broken-off
        // message is never offered.
        ready_.push_back(request.number);
        return {};
    }
    void Refused(const Request& request, const std::string& reply) override {
        messages += std::to_string(request.number) + "(" + reply + ")";
    }
    // Taking the numbers also empties the list, so none is handed over twice.
    std::vector<int> TakeDeletions() override { return std::exchange(ready_, {}); }
    void Deleted(int number) override { messages += "-" + std::to_string(number); }

    std::string messages;

private:
    // Must stay declared before output_, which is bound to it and appends to it.
    std::string text_;
    StringOutput output_{text_};
    std::vector<int> ready_;
};

// The server offers PIPELINING, so STAT, LIST and UIDL are expected together before the first of
// their replies. The size of message 2 does not fit in 32 bits, and the text of message 1 has
// lines with doubled dots. The test of failing servers searches this text for line starts with
// their four spaces, so the layout matters too.
const char kCheck[] = R"(
    S: +OK ready
    C: CAPA
    S: +OK
    S: PIPELINING
    S: .
    C: USER ann
    S: +OK
    C: PASS tanstaaf
    S: +OK
    C: STAT
    C: LIST
    C: UIDL
    S: +OK 3 300
    S: +OK
    S: 1 100
    S: 2 5000000000
    S: 3 100
    S: .
    S: +OK
    S: 1 aaa
    S: 2 bbb
    S: 3 ccc
    S: .
    C: RETR 1
    S: +OK
    S: Subject: one
    S:
    S: ..dot
    S: ..
    S: .
    C: DELE 1
    S: +OK
    C: RETR 3
    S: -ERR gone
    C: QUIT
    S: +OK)";

// Goes through the whole of kCheck and returns the first error, so a successful status means that
// even QUIT was confirmed. The expectations on the list are reached only if it was read
// completely.
Status Check(const Pop3Options& options, Inbox& inbox) {
    TPopSession session(options);
    if (const Status opened = session.Open(); !opened) return opened;
    TPopMsgList list;
    if (const Status read = session.ReadList(list); !read) return read;
    EXPECT_EQ(list.records.size(), 3u);
    EXPECT_EQ(list.records.at(1).size, 5'000'000'000u);
    EXPECT_EQ(list.records.at(2).uidl, "ccc");
    // Two calls with one request each, so RETR 3 follows the deletion of message 1 as in the
    // script.
    for (const int number : {1, 3}) {
        const Pop3Receiver::Request request{number, {}, 100};
        if (const Status retrieved = session.Retrieve({&request, 1}, inbox); !retrieved) return retrieved;
    }
    return session.Quit();
}

TEST(Pop3, FetchesAndDeletes) {
    ScriptedServer server(kCheck);
    Inbox inbox;
    const Status checked = Check(To(server), inbox);
    EXPECT_TRUE(checked) << checked.error().text;
    // Reads as message 1 with its doubled dots undone, then "-1" for its confirmed deletion, then
    // "3(-ERR gone)" for the refusal, after which the session still reaches QUIT.
    EXPECT_EQ(inbox.messages, "1{Subject: one//.dot/./}-13(-ERR gone)");
    EXPECT_EQ(server.Problem(), "");
}

// Wherever the server breaks off, falls silent or talks nonsense, the check ends with a reason, and neither
// is half a message taken for a whole one nor an unconfirmed deletion for a done one.
TEST(Pop3, EndsCleanlyWhereverTheServerFails) {
    const std::string script = kCheck;
    std::size_t steps = 0;
    // Cuts the script before one server line after another and puts a fault in its place. Moving
    // on by one character makes the next search find the following line.
    for (std::size_t at = 0; (at = script.find("    S: ", at)) != script.npos; ++at, ++steps) {
        for (const char* fault : {"CUT", "CLOSE", "SILENCE", "S: what?\nSILENCE", "S- +O\nCUT"}) {
            SCOPED_TRACE(script.substr(0, at) + fault);
            ScriptedServer server(script.substr(0, at) + fault);
            auto options = To(server);
            // Many of the rounds run until this limit expires, so a long one would add up.
            options.connection.silence = 20ms;
            Inbox inbox;
            const Status checked = Check(options, inbox);
            ASSERT_FALSE(checked);
            EXPECT_NE(checked.error().text, "");
            // Only in this direction: a slow machine may give up earlier.
            if (at < script.find("    S: .\n    C: DELE")) {
                // Complete() writes "1{", so its absence shows that the message was not reported
                // as whole.
                EXPECT_EQ(inbox.messages.find("1{"), std::string::npos);
            }
            // This range includes the faults that replace the reply to DELE 1, where the command
            // has been sent but not confirmed.
            if (at < script.find("    C: RETR 3")) {
                EXPECT_EQ(inbox.messages.find("-1"), std::string::npos);
            }
        }
    }
    // If the layout of kCheck changed, the search might find nothing and the loop would pass
    // without checking anything.
    EXPECT_GT(steps, 20u);
}

TEST(Pop3, LogsInAsTheAccountWants) {
    // Refusing CAPA leaves the session without known capabilities, so each login has to work
    // without them. The stamp in the greeting is what the APOP digest is made from, together with
    // the password.
    const std::string capa = "C: CAPA\nS: -ERR\n",
                      stamp = "S: +OK <1896.697170952@dbc.mtview.ca.us>\n" + capa;
    const struct {
        LoginMethod method;
        std::string script;
        // Empty if the login must succeed, otherwise the exact error. The reply with [IN-USE] must
        // not be blamed on the password, and the password it echoes must appear as asterisks. The
        // token case fails because To() sets no readTokenPassword, and its script ends before any
        // AUTH command.
        const char* problem;
    } cases[] = {
        {LoginMethod::Password, stamp + "C: USER ann\nS: +OK\nC: PASS tanstaaf\nS: +OK", ""},
        {LoginMethod::Password, stamp + "C: USER ann\nS: -ERR who?",
         "The server has refused the user name or the password. Server reports error. The response is: -ERR "
         "who?"},
        {LoginMethod::Apop, stamp + "C: APOP ann c4c9334bac560ecc979e58001b3e22fb\nS: +OK", ""},
        {LoginMethod::Apop, "S: +OK no stamp\n" + capa, "The server does not offer APOP authentication"},
        {LoginMethod::CramMd5,
         stamp + "C: AUTH CRAM-MD5\nS: + PDE4OTYuNjk3MTcwOTUyQHBvc3RvZmZpY2U+\nC: YW5u*\nS: +OK", ""},
        {LoginMethod::Ntlm,
         stamp + "C: AUTH\nS: +OK\nS: MSN\nS: .\nC: AUTH MSN\nS: +\nC: TlRMTVNTUAAB*\nS: -ERR",
         "The server has refused the user name or the password. Server reports error. The response is: -ERR"},
        {LoginMethod::Ntlm, stamp + "C: AUTH\nS: +OK\nS: LOGIN\nS: .",
         "NTLM/MSN authentication is not supported by the server"},
        {LoginMethod::Password, stamp + "C: USER ann\nS: +OK\nC: PASS tanstaaf\nS: -ERR [IN-USE] tanstaaf",
         "Server reports error. The response is: -ERR [IN-USE] ********"},
        {LoginMethod::Rpa, stamp + "C: AUTH RPA\nS: -ERR", "The server does not support RPA authentication"},
        {LoginMethod::TokenCramMd5, stamp, "There is no hardware token that could answer the server"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.script);
        ScriptedServer server(c.script);
        {
            // The session ends with the inner block, before the server is asked whether the
            // conversation went as written.
            TPopSession session(To(server, c.method));
            const Status opened = session.Open();
            EXPECT_EQ(opened ? "" : opened.error().text, c.problem);
        }
        EXPECT_EQ(server.Problem(), "");
    }
}

TEST(Pop3, AsksAgainOnlyForAPasswordThatNeverWorked) {
    struct Prompt final : LoginPrompt {
        std::optional<Login> AskLogin(const Login& known, const std::string& refusal) override {
            EXPECT_NE(refusal.find("refused the user name or the password"), refusal.npos) << refusal;
            ++asked;
            return Login{known.user, "right"};
        }
        int asked = 0;
    } prompt;
    // Both connections begin with the same refusal. The first script goes on with a second USER
    // and PASS, the other ends there, so a second attempt would depart from it.
    const std::string start = "S: +OK\nC: CAPA\nS: -ERR\nC: USER ann\nS: +OK\nC: PASS tanstaaf\nS: -ERR\n";
    ScriptedServer server({start + "C: USER ann\nS: +OK\nC: PASS right\nS: +OK", start});
    auto options = To(server);
    options.prompt = &prompt;
    options.passwordConfirmed = false;
    EXPECT_TRUE(TPopSession(options).Open());
    // The prompt stays set, so this flag alone decides that the refusal is final and the count
    // remains 1.
    options.passwordConfirmed = true;
    EXPECT_FALSE(TPopSession(options).Open());
    EXPECT_EQ(prompt.asked, 1);
    EXPECT_EQ(server.Problem(), "");
}

TEST(Pop3, NeverGoesOnInTheClear) {
    const testing::TestAuthority authority;
    const auto identity = authority.Issue({"localhost"});
    // One server refuses STLS, the other accepts it and never starts the handshake. Neither script
    // has a line for USER, so a login sent unencrypted would show up as a problem.
    for (const char* script : {"S: +OK\nC: STLS\nS: -ERR", "S: +OK\nC: STLS\nS: +OK\nSILENCE"}) {
        ScriptedServer server(script, identity);
        auto options = To(server);
        options.security = Security::StartTls;
        options.connection.silence = 1s; // also for what comes before the silence
        EXPECT_FALSE(TPopSession(options).Open());
        EXPECT_EQ(server.Problem(), "");
    }
    // The extra "+OK injected" arrives unencrypted behind the reply to STLS and must be discarded.
    // If it were kept, it would be taken as the answer to CAPA, and later replies would be matched
    // with the wrong commands.
    ScriptedServer server(
        "S: +OK\nC: STLS\nS- +OK\\r\\n+OK injected\\r\\n\nTLS\nC: CAPA\nS: -ERR\nC: USER ann\nS: +OK\nC: "
        "PASS tanstaaf\nS: +OK",
        identity);
    auto options = To(server);
    options.security = Security::StartTls;
    // The certificate is issued for this name, not for the address that To() sets.
    options.connection.host = "localhost";
    options.connection.authorityFile = authority.File();
    EXPECT_TRUE(TPopSession(options).Open());
    EXPECT_EQ(server.Problem(), "");
}

TEST(Pop3, MakesIdsForServersWithoutThem) {
    // With UIDL refused, the session has to send TOP for both messages, asking for one line
    // because headerLines is 0. The second message has no blank line after its header and must get
    // an id all the same.
    const std::string script =
        "S: +OK\nC: CAPA\nS: -ERR\nC: USER ann\nS: +OK\nC: PASS tanstaaf\nS: +OK\nC: STAT\nS: +OK 2 200\nC: "
        "LIST\nS: "
        "+OK\nS: 1 100\nS: 2 100\nS: .\nC: UIDL\nS: -ERR\nC: TOP 1 1\nS: +OK\nS: Subject: a\nS:\nS: text\nS: "
        ".\nC: "
        "TOP 2 1\nS: +OK\nS: Subject: b\nS: .";
    ScriptedServer server(script);
    TPopMsgList list;
    {
        TPopSession session(To(server));
        ASSERT_TRUE(session.Open());
        ASSERT_TRUE(session.ReadList(list));
    }
    EXPECT_EQ(server.Problem(), "");
    // The made id has 64 characters and the older form 8, so the two can be told apart by length.
    EXPECT_EQ(list.records[0].uidl.size(), 64u);
    EXPECT_NE(list.records[0].uidl, list.records[1].uidl);
    EXPECT_EQ(list.records[0].oldUidl.size(), 8u);
}

TEST(Pop3, IgnoresTheServersOwnFieldsInMadeIds) {
    const std::string id = MakeUidl("Subject: a\r\nTo: b\r\n\r\ntext\r\n");
    // X-Keywords is left out together with its folded line " y", and Status is recognised in lower
    // case. The next check shows that a folded line of an ordinary field does count.
    EXPECT_EQ(MakeUidl("Subject: a\r\nX-Keywords: x\r\n y\r\nTo: b\r\nstatus: RO\r\n\r\ntext\r\n"), id);
    EXPECT_NE(MakeUidl("Subject: a\r\nTo: b\r\n c\r\n\r\ntext\r\n"), id);
}

TEST(Pop3, KnowsAMessageByItsHeaderWhateverIsAddedToIt) {
    const std::string date = "Date: Tue, 12 May 2026 10:00:00 +0000\r\n", id = "Message-ID: <1@x>\r\n",
                      from = "From: a@x\r\n", subject = "Subject: a\r\n",
                      old = "Received: by x; Tue, 12 May 2026 10:00:00 +0000\r\n",
                      late = "Received: by x; Tue, 12 May 2026 10:00:01 +0000\r\n";
    // With a date and a Message-ID, a changed subject does not matter; without the Message-ID, the
    // subject counts but the order of the fields does not. Without a date, the lowest Received
    // line counts: one added on top changes nothing, but a different one in its place makes
    // another message.
    const struct {
        std::string one, other;
        bool isSame;
    } cases[] = {
        {date + id + subject, "X-Scanned: yes\r\n" + late + date + id + "Subject: [safe] a\r\n\r\ntext",
         true},
        {date + from + subject, late + date + subject + from, true},
        {date + from + subject, date + from + "Subject: b\r\n", false},
        {date + id, date + "Message-ID: <2@x>\r\n", false},
        {old + subject, late + old + subject, true},
        {old + subject, late + subject, false},
        {old + id, late + id, false}, // a web form that repeats its Message-ID
        {subject, "Subject: b\r\n", false},
    };
    // Just the first text gets the blank line that ends a header, so the digest must not depend on
    // it, nor on any text behind it.
    for (const auto& each : cases)
        EXPECT_EQ(DigestHeader(each.one + "\r\n") == DigestHeader(each.other), each.isSame)
            << each.one << "and\n"
            << each.other;
}

TEST(Pop3, LimitsWhatItHoldsInMemory) {
    const std::string megabyte = "S: " + std::string(1 << 20, 'x') + "\nS: .\n";
    const std::string start = "S: +OK\nC: CAPA\nS: -ERR\n";
    // One script for each connection, in the order in which the sessions below open: an oversized
    // CAPA list, an oversized AUTH list, and an oversized header.
    ScriptedServer server(
        {"S: +OK\nC: CAPA\nS: +OK\n" + megabyte, start + "C: AUTH\nS: +OK\n" + megabyte,
         start + "C: USER ann\nS: +OK\nC: PASS *\nS: +OK\nC: TOP 1 0\nS: +OK\n" + megabyte + "SILENCE"});
    for (const LoginMethod method : {LoginMethod::Password, LoginMethod::Ntlm}) {
        const Status opened = TPopSession(To(server, method)).Open();
        ASSERT_FALSE(opened);
        EXPECT_EQ(opened.error().kind, ErrorKind::Invalid);
    }
    TPopSession session(To(server));
    TPopMsgList list;
    // Makes the record by hand, so the script needs no STAT, LIST or UIDL. Index 0 is message 1 in
    // the TOP command.
    list.Reset(1);
    ASSERT_TRUE(session.Open());
    EXPECT_TRUE(session.ReadHeaders(list, std::vector<std::size_t>{0}, 0))
        << "one message must not block the mailbox";
    // Of the 1 MiB sent, less than 512 KiB may be kept, although the call succeeds.
    EXPECT_LT(list.records[0].header.size(), 1u << 19);
}

TEST(DotFilter, TakesTextsCutAnywhere) {
    const struct {
        std::string_view sent, text;
    } cases[] = {
        {".\r\n", ""},
        {"a\r\n.\r\n", "a\r\n"},
        {"..\r\n.b\r\n\r\n.\r\n", ".\r\nb\r\n\r\n"},
        {"a\n.\nb\r.\r\n.\r\n", "a\n.\nb\r.\r\n"},
        {".\rc\r\n.\r\r\n.\r\n", "\rc\r\n\r\r\n"},
    };
    // Tries every pair of cuts, including equal ones that give empty pieces. The three bytes of
    // the first case are split in 4 + 3 + 2 + 1 = 10 ways. A bare CR or LF next to a dot must not
    // end the text in any of them.
    for (const auto& c : cases)
        for (std::size_t cut = 0; cut <= c.sent.size(); ++cut)
            for (std::size_t second = cut; second <= c.sent.size(); ++second) {
                std::string text;
                StringOutput output(text);
                DotFilter filter(&output);
                for (const auto piece :
                     {c.sent.substr(0, cut), c.sent.substr(cut, second - cut), c.sent.substr(second)})
                    ASSERT_EQ(*filter.Feed(piece), piece.size());
                EXPECT_TRUE(filter.Ended());
                EXPECT_EQ(text, c.text);
                EXPECT_EQ(*filter.Feed("+OK"), 0u) << "what follows belongs to the next answer";
            }
}

TEST(PopMessage, ShowsWhoWritesToWhom) {
    // The clock is fixed one hour after the message's Date, which is why dateText is expected
    // without a date.
    const platform::FakeClock clock(std::chrono::sys_days(std::chrono::year(2026) / 3 / 5) + 12h);
    TPopMsgRecord record;
    record.header =
        "From: ann@a.test\r\nReply-To: =?utf-8?q?=C3=84nn?= <ann@a.test>, \"ann@a.test\" <ann@a.test>\r\n"
        "To: bob@b.test, \"Smith, J\" <j@x.y>\r\nCc: k@x.y\r\nSubject: Re: x\r\nMessage-ID: <1@a.test>\r\n"
        "Date: Thu, 5 Mar 2026 11:00:00 +0000\r\n\r\n";
    const TPopMessage message(7, record, clock);
    // From and the two Reply-To entries share one address, so a single entry remains. It takes the
    // real name, not the one that merely repeats the address.
    EXPECT_EQ(message.originators.text, "Änn <ann@a.test>");
    EXPECT_EQ(message.originators.names, "Änn");
    EXPECT_EQ(message.recipients.text, "bob@b.test, Smith, J <j@x.y>, k@x.y");
    // Recipients without a name are left out here, though the full text above lists them.
    EXPECT_EQ(message.recipients.names, "Smith, J");
    EXPECT_EQ(message.bareSubject, "x");
    EXPECT_EQ(message.messageId, "<1@a.test>");
    EXPECT_EQ(message.dateText, FormatLocalTime(*message.date, DateStyle::None, DateStyle::Short));
}

// Writes one word per message. Retrieve comes before InHistory, so a known message that is fetched
// again reads "fetch". A message with neither mark gives an empty word, which leaves spaces at the
// end of the text.
std::string Decisions(const TPopMsgList& list) {
    std::string text;
    for (const TPopMsgRecord& record : list.records) {
        if (!text.empty()) text += " ";
        text += record.Has(TPopMsgRecord::Retrieve)    ? "fetch"
                : record.Has(TPopMsgRecord::InHistory) ? "known"
                                                       : "";
        if (record.Has(TPopMsgRecord::Delete)) text += "+delete";
    }
    return text;
}

TEST(RetrievalHistory, DecidesWhatIsFetchedAndDeleted) {
    const std::string lines =
        "         20000 old\n         20090 new\n           ??? odd\n         20090 gone\n";
    // The first rule is today's day number, the third an age in days. With 10, the entry from day
    // 20090 is kept on day 20100, as its age is exactly 10, and deleted on day 20101, when it is
    // 11. The entry with the unreadable day is never deleted by age. Naming "new" fetches it again
    // and leaves the unknown messages alone.
    const struct {
        RetrievalRules rules;
        std::vector<std::string> pending;
        const char* decisions;
    } cases[] = {
        {{20100}, {}, "known known known fetch fetch"},
        {{20100, true}, {}, "known known known fetch+delete fetch+delete"},
        {{20100, false, 10}, {}, "known+delete known known fetch fetch"},
        {{20101, false, 10}, {}, "known+delete known+delete known fetch fetch"},
        {{20100}, {"odd", "gone"}, "known known known+delete fetch fetch"},
        {{20100}, {"new", "x"}, "known known+delete known fetch fetch"}, // "x" was never fetched
        {{20100, false, {}, true, "new"}, {}, "known fetch known  "},
    };
    for (const auto& c : cases) {
        TPopMsgList list;
        list.Reset(5);
        // The spaces around "x" are dropped, and the lines for number 99 and without a number are
        // ignored. Message 5 thus has no id and counts as unknown.
        list.ParseUidl("1 old\r\n2 new\r\n3 odd\r\n4  x \r\n99 far\r\nnonsense\r\n");
        RetrievalHistory history{RetrievalHistory::ParseLines(lines), c.pending};
        EXPECT_TRUE(list.ApplyHistory(history, c.rules));
        EXPECT_EQ(Decisions(list), c.decisions);
        std::string left;
        for (const RetrievalHistory::Entry& entry : history.known)
            left += RetrievalHistory::LineOf(entry) + "\n";
        EXPECT_EQ(left, "         20000 old\n         20090 new\n             0 odd\n")
            << "what the server has lost is forgotten";
        // A case has either no pending ids or two, of which one survives: 0 / 2 = 0 and 2 / 2 = 1.
        EXPECT_EQ(history.pendingDeletions.size(), c.pending.size() / 2);
        // Once "old" is no longer present, its entry goes as well, and two of the three remain.
        list.records[0].Set(TPopMsgRecord::Present, false);
        list.CutHistoryToChoice(history);
        EXPECT_EQ(history.known.size(), 2u);
    }
}

TEST(RetrievalHistory, KnowsOldIdsButDeletesNothingByThem) {
    TPopMsgList list;
    list.Reset(2);
    const std::string header = "Subject: x\r\nFrom: a@b\r\n\r\n";
    for (TPopMsgRecord& record : list.records)
        record.uidl = MakeUidl(header), record.oldUidl = MakeOldUidl(header);
    // Both records still share the old id, but now differ in the new one.
    list.records[1].uidl = "other";
    RetrievalHistory history{{{20000, MakeOldUidl(header)}}, {}};
    list.ApplyHistory(history, {20100});
    EXPECT_EQ(Decisions(list), "known known");
    // The old id is pending but deletes nothing, and as it is no longer among the known ones, the
    // first message is fetched. "other" is a current id, so its deletion is carried out. The marks
    // from the previous call must not linger.
    history = {{{20000, "other"}}, {MakeOldUidl(header), "other"}};
    list.ApplyHistory(history, {20100});
    EXPECT_EQ(Decisions(list), "fetch known+delete");
}

}
}
