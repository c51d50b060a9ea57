#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "imap/protocol/Client.h"
#include "imap/protocol/FetchedMessage.h"
#include "imap/protocol/Flags.h"
#include "imap/protocol/StringSource.h"
#include "support/TestData.h"
#include "support/net/ScriptedServer.h"

namespace mailer::imap {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;

Result<Response> Parse(std::string_view bytes, const SectionTarget& target = StringSource::InMemory()) {
    StringSource source(bytes, bytes.size() > 10'000 ? 65536 : 3);
    Response response;
    if (auto read = ResponseReader(source).Read(response, target); !read) return read.error();
    return response;
}

TEST(UidSet, WritesRangesAndNeverTheWholeMailbox) {
    EXPECT_THAT(UidSet({3, 1, 2, 2, 7, 9, 8, 10, 20}).Texts(), ElementsAre("1:3,7:10,20"));
    EXPECT_THAT(UidSet({1, 3, 5, 7}).Texts(4), ElementsAre("1,3", "5,7"));
    EXPECT_THAT(UidSet(std::vector<Uid>{0}).Texts(), ElementsAre());
}

TEST(UidSet, KeepsTheOrderAndDoesNotExpandHugeRanges) {
    EXPECT_THAT(*UidSet::Parse("7,4:3")->Expand(3), ElementsAre(7, 3, 4));
    EXPECT_FALSE(UidSet::Parse("1:4294967295")->Expand(500));
    for (const char* bad : {"", "0", "*", "1:abc", "1,,2", "4294967296"})
        EXPECT_FALSE(UidSet::Parse(bad)) << bad;
}

TEST(ResponseReader, StatusTextIsNeverTakenForALiteral) {
    const auto reply = Parse("00007 no [TryCreate 5] it (is \"odd {5}\r\n");
    ASSERT_TRUE(reply);
    EXPECT_EQ(reply->name, "NO");
    EXPECT_THAT(reply->code, ElementsAre("TRYCREATE", "5"));
    EXPECT_EQ(reply->text, "it (is \"odd {5}");
}

TEST(ResponseReader, MalformedAndExcessiveInputIsAnError) {
    const std::pair<std::string, const char*> cases[] = {
        {"* 1 FETCH " + std::string(100'000, '(') + "\r\n", "cannot be read"},
        {"* OK " + std::string(ResponseReader::kMaxBytes, 'x'), "too long"},
        {"* 1 FETCH (BODY[] {4294967296}\r\n* 1 EXPUNGE\r\n", "more data than"},
        {"* 1 FETCH (ENVELOPE {4000000000}\r\n", "too long"},
        {"* 1 FETCH (FLAGS (\\Seen)\r\n", "cannot be read"},
        {"* LIST () \"/\" \"open\r\n", "cannot be read"},
        {"Subject: text of a message\r\n", "cannot be read"},
    };
    for (const auto& [bytes, reason] : cases) {
        const auto response = Parse(bytes);
        ASSERT_FALSE(response) << bytes.substr(0, 40);
        EXPECT_THAT(response.error().text, HasSubstr(reason));
    }
}

TEST(ResponseReader, ItemsBeyondTheLimitsAreLeftOutAndTheRestIsRead) {
    std::string many = "(";
    for (std::size_t i = 0; i <= ResponseReader::kMaxItems; ++i) many += "a ";
    const std::string deep = std::string(5000, '(') + "a \"(\" {2}\r\n)) NIL" + std::string(5000, ')');
    for (const std::string& items : {many + ")", deep}) {
        const auto response = Parse("* 1 FETCH (UID 7 ENVELOPE " + items + " FLAGS (\\Seen))\r\n");
        ASSERT_TRUE(response) << response.error().text;
        EXPECT_EQ(TImapMessage(*response).uid, 7u);
        EXPECT_EQ(TImapMessage(*response).flags.has_value(), items == deep);
    }
}

TEST(ResponseReader, ASectionThatCannotBeSavedIsReportedAndSkipped) {
    const auto response =
        Parse("* 1 FETCH (BODY[] {3}\r\nabc UID 9)\r\n",
              {[](std::uint64_t) -> Result<std::shared_ptr<ByteFile>> { return Error("full"); }});
    ASSERT_TRUE(response && response->fileError);
    EXPECT_EQ(TImapMessage(*response).uid, 9u);
    EXPECT_TRUE(TImapMessage(*response).sections.empty());
}

TEST(FetchedMessage, BuildsTheSkeletonAndThePartialMessage) {
    const auto response = Parse(
        "* 2 FETCH (UID 7 FLAGS (\\seen CG0000FF00 cg00000001) INTERNALDATE \" 4-May-2010 21:50:03 +0300\" "
        "ENVELOPE (NIL {11}\r\nHi\r\nBcc: me ((\"Doe, J\" NIL \"j\" \"x.org\")) NIL NIL "
        "((NIL NIL \"team\" NIL)(NIL NIL \"\" \"y.org\")(NIL NIL NIL NIL)) NIL NIL NIL \"<1@x>\") "
        "BODYSTRUCTURE ((\"text\" \"plain\" NIL NIL NIL \"7bit\" 2 1)"
        "(\"application\" \"pdf\" NIL NIL NIL \"base64\" 900 NIL (\"attachment\" (\"filename\" \"a\\\"b\"))) "
        "\"mixed\" (\"boundary\" \"B\")) BODY[HEADER] {5}\r\nH\r\n\r\n BODY[1.MIME] {2}\r\n\r\n BODY[1] "
        "\"hi\")\r\n");
    ASSERT_TRUE(response);
    const TImapMessage message(*response);
    EXPECT_EQ(message.flags, ImapFlag::Seen);
    EXPECT_THAT(message.colours, ElementsAre(0xFF00));
    EXPECT_EQ(UnixUtcTimeToImapDateTime(*message.internalDate), " 4-May-2010 18:50:03 +0000");
    EXPECT_EQ(message.envelope,
              "Subject: Hi  Bcc: me\r\nFrom: \"Doe, J\" <j@x.org>\r\nTo: postmaster@y.org\r\nMessage-ID: "
              "<1@x>\r\n");
    EXPECT_THAT(*SectionsForText(*message.structure), ElementsAre("1.MIME", "1"));
    std::string text;
    StringOutput output(text);
    ASSERT_TRUE(WritePartialMessage(*message.structure, message.sections, output));
    EXPECT_EQ(text,
              "H\r\n\r\n\r\n--B\r\n\r\nhi\r\n--B\r\nContent-Type: application/pdf\r\n"
              "Content-Transfer-Encoding: base64\r\nContent-Disposition: attachment; filename=\"a\\\"b\"\r\n"
              "X-IMAP-Size: 900/0\r\n\r\n\r\n--B--\r\n");
    EXPECT_FALSE(WritePartialMessage(*message.structure, {}, output));
}

TEST(FetchedMessage, OfAMessageThatIsAFileOnlyTheHeaderIsNeeded) {
    const auto read = [](const std::string& type) {
        return TImapMessage(*Parse("* 2 FETCH (UID 7 BODYSTRUCTURE (" + type +
                                   " NIL NIL \"base64\" 900) BODY[HEADER] {5}\r\nH\r\n\r\n)\r\n"));
    };
    const TImapMessage scan = read("\"application\" \"pdf\" NIL");
    EXPECT_THAT(SectionsForText(*scan.structure), testing::Optional(testing::IsEmpty()));
    std::string text;
    StringOutput output(text);
    ASSERT_TRUE(WritePartialMessage(*scan.structure, scan.sections, output));
    EXPECT_EQ(text, "X-IMAP-Size: 900/0\r\nH\r\n\r\n");
    EXPECT_TRUE(SectionsForText(*read("\"image\" \"jpeg\" NIL").structure));
    for (const char* text :
         {"\"application\" \"pkcs7-mime\" NIL", "\"application\" \"octet-stream\" (\"name\" \"SMIME.p7m\")"})
        EXPECT_FALSE(SectionsForText(*read(text).structure)) << text;
}

TEST(Client, LoginConversations) {
    using enum net::Security;
    const struct {
        const char* script;
        net::Security security;
        int method;
        const char* password;
        const char* error; // Null if the login succeeds.
    } cases[] = {
        {"S: * OK\nC: 00001 CAPABILITY\nS: * CAPABILITY IMAP4rev1\nS: 00001 OK\n"
         "C: 00002 LOGIN \"ann\" \"se\\\"cret\"\nS: 00002 OK [CAPABILITY IDLE] hello",
         Plain, 0, "se\"cret", nullptr},
        {"S: * OK [CAPABILITY IMAP4rev1]\nC: 00001 LOGIN \"ann\" {9}\nS: + go\nC: secret\nC: x\n"
         "S: 00001 OK [CAPABILITY IDLE]",
         Plain, 0, "secret\r\nx", nullptr},
        {"S: * OK [CAPABILITY IMAP4rev1]\nC: 00001 LOGIN *\nS: 00001 NO secret is wrong", Plain, 0, "secret",
         "******** is wrong"},
        {"S: * OK [CAPABILITY LOGINDISABLED AUTH=PLAIN]", Plain, 0, "secret", "password was not sent"},
        {"S: * OK\nC: 00001 STARTTLS\nS: 00001 NO not today", StartTls, 0, "secret", "not today"},
        {"S: * PREAUTH come in", StartTls, 0, "secret", "refused to encrypt"},
        {"S: * OK [CAPABILITY LOGINDISABLED]\nC: 00001 STARTTLS\nS- 00001 OK\\r\\n* BYE injected\\r\\n\nTLS\n"
         "C: 00002 CAPABILITY\nS: * CAPABILITY IMAP4rev1\nS: 00002 OK\nC: 00003 LOGIN *\n"
         "S: 00003 OK [CAPABILITY IDLE]",
         StartTls, 0, "secret", nullptr},
        {"S: * OK [CAPABILITY AUTH=CRAM-MD5]\nC: 00001 AUTHENTICATE CRAM-MD5\nS: + PDE+\nC: YW5uI*\n"
         "S: 00001 OK [CAPABILITY IDLE]",
         Plain, 2, "secret", nullptr},
        {"S: * OK [CAPABILITY AUTH=PLAIN]", Plain, 2, "secret", "unsupported authentication mechanism"},
        {"S: * OK [CAPABILITY AUTH=PLAIN]", Plain, 3, "secret", "Unsupported authentication method"},
    };
    net::testing::TestAuthority authority;
    for (const auto& each : cases) {
        SCOPED_TRACE(each.script);
        const TestFolder folder;
        net::testing::ScriptedServer server(each.script, authority.Issue({"127.0.0.1"}));
        {
            Client client({{.host = "127.0.0.1",
                            .port = server.Port(),
                            .authorityFile = authority.File(),
                            .log = net::ProtocolLog::Open(folder.Path() / "log")},
                           each.security,
                           net::LoginMethod(each.method)});
            Status status = client.Open();
            if (status) status = client.LogIn({"ann", each.password});
            EXPECT_THAT(status ? "logged in" : status.error().text,
                        HasSubstr(each.error ? each.error : "logged in"));
            EXPECT_EQ(client.Has("idle"), !each.error);
        }
        EXPECT_EQ(server.Problem(), "");
        EXPECT_THAT(*PlainFiles().Read(folder.Path() / "log"), Not(HasSubstr("cret")));
    }
}

// After a temporary refusal, the same password is sent again.
TEST(Client, TellsAWrongPasswordFromATemporaryRefusal) {
    const struct {
        const char* answer;
        ErrorKind kind;
        bool isPasswordWrong;
    } cases[] = {
        {"[AUTHENTICATIONFAILED] Invalid credentials. Please try again.", ErrorKind::WrongKey, true},
        {"[AUTHENTICATIONFAILED] Too many wrong passwords", ErrorKind::WrongKey, true},
        {"Wrong password, please try again", ErrorKind::WrongKey, false},
        {"Please try again a little later", ErrorKind::Busy, false},
        {"[UNAVAILABLE] Please try again", ErrorKind::Busy, false},
        {"Too many connections", ErrorKind::Busy, false},
    };
    for (const auto& each : cases) {
        net::testing::ScriptedServer server("S: * OK [CAPABILITY IMAP4rev1]\nC: 00001 LOGIN *\nS: 00001 NO " +
                                            std::string(each.answer));
        Client client({{.host = "127.0.0.1", .port = server.Port()}, net::Security::Plain});
        ASSERT_TRUE(client.Open());
        const Status status = client.LogIn({"ann", "secret"});
        ASSERT_FALSE(status);
        EXPECT_EQ(status.error().kind, each.kind) << each.answer;
        EXPECT_EQ(client.IsPasswordWrong(), each.isPasswordWrong) << each.answer;
    }
}

}
}
