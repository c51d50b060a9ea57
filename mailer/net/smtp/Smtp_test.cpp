#include <gtest/gtest.h>

#include "core/Ascii.h"
#include "net/smtp/SmtpSession.h"
#include "net/smtp/SmtpText.h"
#include "support/net/ScriptedServer.h"

namespace mailer::net {
namespace {

using namespace std::chrono_literals;
using testing::ScriptedServer;

struct Lines final : ConnectionEvents {
    void OnLogLine(LogLevel, const std::string& text) override { all += text + "\n"; }
    std::string all;
};

SmtpOptions To(const ScriptedServer& server) {
    SmtpOptions options;
    options.connection.host = "127.0.0.1";
    options.connection.port = server.Port();
    options.connection.silence = 20s;
    options.login = {"tim", "tanstaaf"};
    return options;
}

SmtpMessage MessageTo(std::vector<std::string> recipients, const char* text = "Subject: x\n\n.dot\n") {
    SmtpMessage message{"ann@a.test", std::move(recipients), std::string_view(text).size()};
    message.open = [text] {
        return Result<std::unique_ptr<InputStream>>(std::make_unique<StringInput>(text));
    };
    return message;
}

std::string Outcome(const SmtpReport& report) {
    std::string text;
    for (const auto& recipient : report.recipients) {
        static const char* const kNames[] = {"not sent", "delivered", "refused", "unknown"};
        text += (text.empty() ? "" : ", ") + recipient.address.substr(0, 1) + " " +
                kNames[static_cast<int>(recipient.state)];
    }
    return text;
}

const std::string kHello = "S: 220 hello\nC: EHLO *\nS: 250 me\n";
const std::string kText = "C: DATA\nS: 354 go\nC: Subject: x\nC:\nC: ..dot\nC: .\n";

TEST(Smtp, SaysForEachRecipientWhatBecameOfTheMessage) {
    const std::string mail = kHello + "C: MAIL FROM:<ann@a.test>\nS: 250\n";
    const struct {
        const char* what;
        std::string script;
        const char* outcome;
    } cases[] = {
        {"all well",
         mail + "C: RCPT TO:<b@x>\nS: 250\nC: RCPT TO:<c@x>\nS: 251\n" + kText + "S: 250\nC: QUIT\nS: 221",
         "b delivered, c delivered"},
        {"an unknown recipient holds the message back",
         mail + "C: RCPT TO:<b@x>\nS: 250\nC: RCPT TO:<c@x>\nS: 550 who?\nC: QUIT\nS: 221",
         "b not sent, c refused"},
        {"a full mailbox does not",
         mail + "C: RCPT TO:<b@x>\nS: 552 full\nC: RCPT TO:<c@x>\nS: 250\n" + kText +
             "S: 250\nC: QUIT\nS: 221",
         "b refused, c delivered"},
        {"552 after an accepted recipient starts the next group",
         mail + "C: RCPT TO:<b@x>\nS: 250\nC: RCPT TO:<c@x>\nS: 552 limit reached\n" + kText +
             "S: 250\nC: MAIL FROM:<ann@a.test>\nS: 250\nC: RCPT TO:<c@x>\nS: 250\n" + kText +
             "S: 250\nC: QUIT\nS: 221",
         "b delivered, c delivered"},
        {"which shows whether the mailbox is full",
         mail + "C: RCPT TO:<b@x>\nS: 250\nC: RCPT TO:<c@x>\nS: 552 full\n" + kText +
             "S: 250\nC: MAIL FROM:<ann@a.test>\nS: 250\nC: RCPT TO:<c@x>\nS: 552 full\nC: QUIT\nS: 221",
         "b delivered, c refused"},
        {"too many at once go in groups",
         mail + "C: RCPT TO:<b@x>\nS: 250\nC: RCPT TO:<c@x>\nS: 452 too many\n" + kText +
             "S: 250\nC: MAIL FROM:<ann@a.test>\nS: 250\nC: RCPT TO:<c@x>\nS: 250\n" + kText +
             "S: 250\nC: QUIT\nS: 221",
         "b delivered, c delivered"},
        {"the second group fails",
         mail + "C: RCPT TO:<b@x>\nS: 250\nC: RCPT TO:<c@x>\nS: 452 too many\n" + kText +
             "S: 250\nC: MAIL FROM:<ann@a.test>\nS: 250\nC: RCPT TO:<c@x>\nS: 550 who?\nC: QUIT\nS: 221",
         "b delivered, c refused"},
        {"text refused",
         mail + "C: RCPT TO:<b@x>\nS: 250\nC: RCPT TO:<c@x>\nS: 250\n" + kText +
             "S: 554 spam\nC: QUIT\nS: 221",
         "b not sent, c not sent"},
        {"nonsense behind the final dot",
         mail + "C: RCPT TO:<b@x>\nS: 250\nC: RCPT TO:<c@x>\nS: 250\n" + kText + "S: 354 go on\n",
         "b unknown, c unknown"},
        {"try again later",
         mail + "C: RCPT TO:<b@x>\nS: 250\nC: RCPT TO:<c@x>\nS: 451 greylisted\nC: QUIT\nS: 221",
         "b not sent, c not sent"},
        {"broken within the text", mail + "C: RCPT TO:<b@x>\nS: 250\nC: RCPT TO:<c@x>\nS: 250\nC: DATA\nCUT",
         "b not sent, c not sent"},
        {"broken behind the final dot",
         mail + "C: RCPT TO:<b@x>\nS: 250\nC: RCPT TO:<c@x>\nS: 250\n" + kText + "CUT",
         "b unknown, c unknown"},
        {"a server that goes away has not taken it",
         mail + "C: RCPT TO:<b@x>\nS: 250\nC: RCPT TO:<c@x>\nS: 250\n" + kText + "S: 421 bye\nCLOSE",
         "b not sent, c not sent"},
        {"a sender left over from before",
         kHello +
             "C: MAIL FROM:<ann@a.test>\nS: 503 nested\nC: RSET\nS: 250\nC: MAIL FROM:<ann@a.test>\nS: "
             "250\nC: RCPT "
             "TO:<b@x>\nS: 250\nC: RCPT TO:<c@x>\nS: 250\n" +
             kText + "S: 250\nC: QUIT\nS: 221",
         "b delivered, c delivered"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        ScriptedServer server(c.script);
        {
            TSmtpSession session(To(server));
            ASSERT_TRUE(session.Open());
            const SmtpReport report = session.Send(MessageTo({"b@x", "c@x"}));
            EXPECT_EQ(Outcome(report), c.outcome);
            EXPECT_EQ(!report.problem, c.outcome == std::string("b delivered, c delivered"));
            EXPECT_TRUE(session.Quit());
        }
        EXPECT_EQ(server.Problem(), "");
    }
}

TEST(Smtp, UsesWhatTheServerOffers) {
    ScriptedServer server(R"(
        S: 220-hello
        S: 220 you
        C: EHLO *
        S: 250-me
        S: 250-SIZE 1000
        S: 250-dsn
        S: 250-8BITMIME
        S: 250 PIPELINING
        C: MAIL FROM:<ann@a.test> SIZE=17 BODY=8BITMIME
        C: RCPT TO:<b@xn--mller-kva.test> NOTIFY=SUCCESS,FAILURE
        C: RCPT TO:<c@x> NOTIFY=SUCCESS,FAILURE
        S: 250
        S: 250
        S: 550 who?
        C: RSET
        S: 250
        C: MAIL FROM:<ann@a.test> SIZE=17
        C: RCPT TO:<d@x>
        S: 250
        S: 250
        C: DATA
        S: 354
        C: Subject: x
        C:
        C: ..dot
        C: .
        S: 250
        C: QUIT
        S: 221)");
    {
        TSmtpSession session(To(server));
        ASSERT_TRUE(session.Open());
        SmtpMessage message = MessageTo({"b@müller.test", "c@x"});
        message.eightBit = message.deliveryStatus = true;
        EXPECT_EQ(Outcome(session.Send(message)), "b not sent, c refused");
        EXPECT_TRUE(session.Send(MessageTo({"jörg@x"})).problem) << "it does not offer SMTPUTF8";
        EXPECT_TRUE(session.Send(MessageTo({"b@x>\r\nRCPT TO:<evil@x"})).problem);
        EXPECT_EQ(Outcome(session.Send(MessageTo({"d@x"}))), "d delivered");
        EXPECT_TRUE(session.Quit());
    }
    EXPECT_EQ(server.Problem(), "");
}

TEST(Smtp, LogsInWithTheStrongestMethodThatServerAndUserAllow) {
    const testing::TestAuthority authority;
    const std::string
        cram = "C: AUTH CRAM-MD5\nS: 334 PDE4OTY+\nC: dGlt*\n",
        plain = "C: AUTH PLAIN\nS: 334\nC: AHRpbQB0YW5zdGFhZg==\n",
        login = "C: AUTH LOGIN\nS: 334 VXNlcm5hbWU6\nC: dGlt\nS: 334 UGFzc3dvcmQ6\nC: dGFuc3RhYWY=\n";
    const struct {
        const char* offered;
        std::string script;
        bool tls, onlySecure;
        const char* warning;
        bool allowsPlain = true;
    } cases[] = {
        {"AUTH LOGIN PLAIN CRAM-MD5", cram + "S: 235", false, false, ""},
        {"AUTH=LOGIN PLAIN", plain + "S: 535\n" + login + "S: 235", false, false, "error"},
        {"AUTH LOGIN PLAIN", "", false, false, "cross the network unprotected", false},
        {"AUTH LOGIN PLAIN", plain + "S: 235", true, false, "", false},
        {"AUTH LOGIN PLAIN", "", false, true, "no compatible authentication mechanisms", false},
        {"AUTH LOGIN PLAIN CRAM-MD5", cram + "S: 535", false, false, "authentication failed", false},
        {"AUTH LOGIN", login + "S: 235", false, false, ""},
        {"AUTH LOGIN PLAIN CRAM-MD5", "C: AUTH CRAM-MD5\nS: 504\n" + plain + "S: 235", false, false, "error"},
        {"AUTH LOGIN PLAIN CRAM-MD5", cram + "S: 535\n" + plain + "S: 535\n" + login + "S: 235", true, false,
         "error"},
        {"AUTH LOGIN PLAIN", "", true, true, "no compatible authentication mechanisms"},
        {"AUTH PLAIN", plain + "S: 535", true, false, "authentication failed"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.offered + ("\n" + c.script));
        const std::string hello = std::string("C: EHLO *\nS: 250-me\nS: 250 ") + c.offered + "\n";
        // Before the handshake the server offers other things, which must not count.
        const std::string start =
            c.tls ? "S: 220\nC: EHLO *\nS: 250-me\nS: 250 AUTH NTLM\nC: STARTTLS\nS: 220\nTLS\n" : "S: 220\n";
        ScriptedServer server(start + hello + c.script, authority.Issue({"localhost"}));
        {
            Lines lines;
            auto options = To(server);
            options.connection.host = "localhost";
            options.connection.authorityFile = authority.File();
            options.connection.events = &lines;
            options.security = c.tls ? Security::StartTls : Security::Plain;
            options.authenticate = true;
            options.onlySecureMethods = c.onlySecure;
            options.allowsPlainLogin = c.allowsPlain;
            TSmtpSession session(options);
            EXPECT_TRUE(session.Open());
            EXPECT_NE(lines.all.find(c.warning), std::string::npos) << lines.all;
            EXPECT_TRUE(*c.warning || (lines.all.find("error") == std::string::npos &&
                                       lines.all.find("WARNING") == std::string::npos));
        }
        EXPECT_EQ(server.Problem(), "");
    }
}

TEST(Smtp, AsksForNoOtherPasswordIfTheServerIsOnlyBusy) {
    ScriptedServer server("S: 220\nC: EHLO *\nS: 250 AUTH PLAIN\nC: AUTH PLAIN\nS: 454 too many logins\n");
    auto options = To(server);
    options.authenticate = options.allowsPlainLogin = true;
    TSmtpSession session(options);
    const Status opened = session.Open();
    ASSERT_FALSE(opened);
    EXPECT_EQ(opened.error().kind, ErrorKind::Busy);
}

TEST(Smtp, SendsNothingWithoutTheLoginThatTheUserHasCancelled) {
    struct : LoginPrompt {
        std::optional<Login> AskLogin(const Login&, const std::string&) override { return std::nullopt; }
    } prompt;
    ScriptedServer server("S: 220\nC: EHLO *\nS: 250 AUTH PLAIN\nC: AUTH PLAIN\nS: 535\n");
    auto options = To(server);
    options.authenticate = options.allowsPlainLogin = true;
    options.prompt = &prompt;
    TSmtpSession session(options);
    const Status opened = session.Open();
    ASSERT_FALSE(opened);
    EXPECT_EQ(opened.error().kind, ErrorKind::Cancelled);
}

// Wherever the server breaks off, falls silent or talks nonsense, the session ends with a reason, and a
// message counts as delivered only when the server has said so.
TEST(Smtp, EndsCleanlyWhereverTheServerFails) {
    const std::string script =
        kHello + "C: MAIL FROM:<ann@a.test>\nS: 250\nC: RCPT TO:<b@x>\nS: 250\n" + kText + "S: 250\n";
    const std::size_t dot = script.find("C: .\n");
    for (std::size_t at = 0; (at = script.find("S: ", at)) != script.npos; ++at) {
        for (const char* fault :
             {"CUT", "CLOSE", "SILENCE", "S: what?\nSILENCE", "S- 25\nCUT", "S: 421 bye\nCLOSE"}) {
            SCOPED_TRACE(script.substr(0, at) + fault);
            ScriptedServer server(script.substr(0, at) + fault);
            auto options = To(server);
            options.connection.silence = options.storing = 20ms;
            TSmtpSession session(options);
            const Status opened = session.Open();
            if (!opened) {
                EXPECT_NE(opened.error().text, "");
                continue;
            }
            const SmtpReport report = session.Send(MessageTo({"b@x"}));
            ASSERT_TRUE(report.problem);
            EXPECT_NE(report.problem->text, "");
            EXPECT_FALSE(session.IsAlive());
            if (at < dot) {
                EXPECT_EQ(Outcome(report), "b not sent");
            } else {
                EXPECT_NE(Outcome(report), "b delivered");
            }
        }
    }
}

TEST(Smtp, DoubtsThatNothingArrivedIfTlsFailsAfterTheFinalDot) {
    const testing::TestAuthority authority;
    ScriptedServer server(
        "TLS\n" + kHello + "C: MAIL FROM:<ann@a.test>\nS: 250\nC: RCPT TO:<b@x>\nS: 250\n" + kText + "ALERT",
        authority.Issue({"localhost"}));
    auto options = To(server);
    options.connection.host = "localhost";
    options.connection.authorityFile = authority.File();
    options.security = Security::Tls;
    TSmtpSession session(options);
    ASSERT_TRUE(session.Open());
    const SmtpReport report = session.Send(MessageTo({"b@x"}));
    EXPECT_EQ(Outcome(report), "b unknown");
    EXPECT_NE(report.problem->text.find("TLS"), std::string::npos) << report.problem->text;
}

// The system takes the whole text at once, but the server only its beginning.
TEST(Smtp, HasNotSentWhatNeverLeftThisComputer) {
    const std::string text(60'000, 'x');
    ScriptedServer server(
        std::vector{kHello + "C: MAIL FROM:<ann@a.test>\nS: 250\nC: RCPT TO:<b@x>\nS: 250\n" +
                    "C: DATA\nS: 354\nC- 1000\nCUT"},
        {}, 4096);
    TSmtpSession session(To(server));
    ASSERT_TRUE(session.Open());
    const SmtpReport report = session.Send(MessageTo({"b@x"}, text.c_str()));
    EXPECT_EQ(Outcome(report), "b not sent");
    EXPECT_EQ(report.problem->kind, ErrorKind::Closed);
}

TEST(Smtp, TellsWhyTheServerHungUp) {
    const std::string mail = kHello + "C: MAIL FROM:<ann@a.test>\nS: 250\nC: RCPT TO:<b@x>\nS: 250\n",
                      large(20'000'000, 'x'); // More than the system's buffers hold.
    const struct {
        std::string script;
        ErrorKind kind;
    } cases[] = {{mail + "C: DATA\nS: 354\nC- 1000\nS: 552 too large\nCLOSE", ErrorKind::Refused},
                 {mail + "C: DATA\nS: 354\nC- 1000\nS: 421 too large\nCLOSE", ErrorKind::Busy},
                 {mail + "C: DATA\nS: 421 too large\nCLOSE", ErrorKind::Busy}};
    for (const auto& c : cases) {
        ScriptedServer server(c.script);
        TSmtpSession session(To(server));
        ASSERT_TRUE(session.Open());
        const SmtpReport report = session.Send(MessageTo({"b@x"}, large.c_str()));
        EXPECT_EQ(Outcome(report), "b not sent");
        EXPECT_EQ(report.problem->kind, c.kind);
        EXPECT_NE(report.problem->text.find("too large"), std::string::npos) << report.problem->text;
    }
}

TEST(SmtpText, LetsNothingInAMessageEndIt) {
    const struct {
        std::string_view text, sent;
    } cases[] = {
        {"", ""},
        {"a", "a\r\n"},
        {"a\nb\rc\r\n", "a\r\nb\r\nc\r\n"},
        {".\r\n..\r\n", "..\r\n...\r\n"},
        {"a\n.\nMAIL\r.\rb\r\n.", "a\r\n..\r\nMAIL\r\n..\r\nb\r\n..\r\n"},
    };
    for (const auto& c : cases)
        for (std::size_t cut = 0; cut <= c.text.size(); ++cut) {
            std::string sent;
            SmtpText text;
            text.Feed(c.text.substr(0, cut), sent);
            text.Feed(c.text.substr(cut), sent);
            text.Finish(sent);
            EXPECT_EQ(sent, c.sent);
        }
}

}
}
