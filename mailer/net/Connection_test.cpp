/*
 * Runs connections against scripted servers on this machine and compares what the client reads,
 * which errors it gets and what lands in the log. A script names the steps of the conversation in
 * order: what the server sends, what it expects and when it starts TLS or goes silent. Most tests
 * build options with To, open a Connection, follow the script and, where the client's own bytes
 * matter, ask the server for a Problem at the end. The certificate checks, ConnectToAny,
 * ConnectionRate and ProtocolLog are also called directly, without a Connection.
 */
#include "net/Connection.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <openssl/pem.h>
#include <sys/socket.h>
#include <sys/stat.h>

#include <fstream>
#include <sstream>
#include <thread>

#include "net/CertificateCheck.h"
#include "net/Connect.h"
#include "net/ConnectionRate.h"
#include "support/TestData.h"
#include "support/net/ScriptedServer.h"

namespace mailer::net {
namespace {

using namespace std::chrono_literals;
using testing::ScriptedServer;
using testing::TestAuthority;

// Collects the connection's log lines, so that a failed expectation can print them. It must
// outlive the connection, which holds only a pointer to it.
struct Lines final : ConnectionEvents {
    void OnLogLine(LogLevel, const std::string& text) override { all += text + "\n"; }
    std::string all;
};

ConnectionOptions To(const ScriptedServer& server, const std::string& host = "127.0.0.1") {
    ConnectionOptions options;
    options.host = host;
    options.port = server.Port();
    // An upper bound that a working test does not reach. Tests that need a timeout set a shorter
    // one.
    options.silence = 20s;
    return options;
}

// Turns a failed read into text, so that a comparison shows the reason instead of reading a result
// that has no line.
std::string LineFrom(Connection& connection) {
    const auto line = connection.ReadLine();
    return line ? std::string(*line) : "error: " + line.error().text;
}

TEST(Connection, SpeaksInLinesAndBytes) {
    ScriptedServer server(R"(
        S: ready
        C: first
        C: second
        S- one\r\nt\rw\no\r\n12345three
        S- \r\n
        CLOSE)");
    Connection connection(To(server));
    ASSERT_TRUE(connection.Open());
    EXPECT_EQ(LineFrom(connection), "ready");
    ASSERT_TRUE(connection.WriteLine("first"));
    ASSERT_TRUE(connection.WriteLine("second"));
    EXPECT_EQ(LineFrom(connection), "one");
    // Only \r\n ends a line. The lone \r and the lone \n stay in the text.
    EXPECT_EQ(LineFrom(connection), "t\rw\no");
    std::string bytes;
    StringOutput target(bytes);
    // Takes exactly five bytes of what has arrived. The rest, `three`, must stay for the next
    // ReadLine, although its line end comes in a separate step of the script.
    ASSERT_TRUE(connection.ReadTo(target, 5));
    EXPECT_EQ(bytes, "12345");
    EXPECT_EQ(LineFrom(connection), "three");
    // At the end of the stream Peek succeeds with nothing, while ReadLine fails with Closed.
    EXPECT_EQ(*connection.Peek(), "");
    EXPECT_EQ(connection.ReadLine().error().kind, ErrorKind::Closed);
    EXPECT_EQ(server.Problem(), "");
}

TEST(Connection, NeverSendsACommandWithinAnArgument) {
    ScriptedServer server("C: QUIT");
    {
        Connection connection(To(server));
        ASSERT_TRUE(connection.Open());
        // The last entry gives its length, because a view made from the literal alone would end
        // before the \0 and be just `a`. The script expects nothing but QUIT, so if any part of
        // these lines were sent, Problem would tell.
        for (const std::string_view line : {std::string_view("USER a\r\nDELE 1"), std::string_view("a\nb"),
                                            std::string_view("a\rb"), std::string_view("a\0b", 3)})
            EXPECT_EQ(connection.WriteLine(line).error().kind, ErrorKind::Invalid);
        // A refused line does not end the connection, unlike a timeout: the next valid line still
        // goes out.
        ASSERT_TRUE(connection.WriteLine("QUIT"));
        ASSERT_TRUE(connection.Flush());
    }
    EXPECT_EQ(server.Problem(), "");
}

TEST(Connection, EndsOnSilenceEndlessLinesAndAborts) {
    // One script for each connection, in the order in which they are opened below: silent,
    // endless, aborted, cut.
    ScriptedServer server({"SILENCE", "S: " + std::string(5000, 'x') + "\nSILENCE", "SILENCE", "CUT"});
    auto options = To(server);
    options.silence = 20ms;
    Connection silent(options);
    ASSERT_TRUE(silent.Open());
    EXPECT_EQ(silent.ReadLine().error().kind, ErrorKind::TimedOut);
    EXPECT_EQ(silent.WriteLine("QUIT").error().kind, ErrorKind::TimedOut) << "it is over for good";

    Connection endless(To(server));
    ASSERT_TRUE(endless.Open());
    // The line has 5,000 characters and the limit is 1,000, so ReadLine must give up instead of
    // collecting the rest.
    EXPECT_EQ(endless.ReadLine(1000).error().kind, ErrorKind::Invalid);

    std::stop_source stop;
    // Starts from new options, because the 20 ms of silence set above could end the read before
    // the stop does.
    options = To(server);
    options.stop = stop.get_token();
    Connection aborted(options);
    ASSERT_TRUE(aborted.Open());
    // The stop may come before ReadLine begins to wait or during the wait. Both must give
    // Cancelled, long before the 20 s are over.
    std::thread other([&] { stop.request_stop(); });
    EXPECT_EQ(aborted.ReadLine().error().kind, ErrorKind::Cancelled);
    other.join();

    Connection cut(To(server));
    EXPECT_FALSE(cut.Open() && cut.ReadLine()); // The server may close it before or after it is open.
}

TEST(Connection, WaitsForAServerThatSpeaksUnasked) {
    ScriptedServer server("C: IDLE\nS: * 1 EXISTS\nSILENCE");
    Connection connection(To(server));
    ASSERT_TRUE(connection.Open());
    // Silence is an answer here and not an error: the connection stays usable, whereas a ReadLine
    // that times out ends it.
    EXPECT_EQ(*connection.WaitForInput(1ms), Connection::Waited::Silence);
    // Wake comes before the wait and must be remembered. If it were lost, the next call would wait
    // for 20 s and return Silence.
    connection.Wake();
    EXPECT_EQ(*connection.WaitForInput(20s), Connection::Waited::Woken);
    // There is no Flush here. The server speaks only after it has got IDLE, so the line must have
    // gone out by the time WaitForInput waits, or no input would come.
    ASSERT_TRUE(connection.WriteLine("IDLE"));
    EXPECT_EQ(*connection.WaitForInput(20s), Connection::Waited::Input);
    EXPECT_EQ(LineFrom(connection), "* 1 EXISTS");
}

// Both sides send more than the system holds for them: a side that only sends waits for ever.
TEST(Connection, ListensWhileItSends) {
    const std::string some(800'000, 'x'), more(4'000'000, 'y');
    ScriptedServer server("S- " + some + "\nC- " + std::to_string(more.size()) + "\nS: done\nSILENCE");
    Connection connection(To(server));
    ASSERT_TRUE(connection.Open());
    // The server sends its 800,000 bytes before it reads any of these 4,000,000. Write can finish
    // only if it takes in what arrives meanwhile and keeps it for the ReadTo below.
    ASSERT_TRUE(connection.Write(more));
    std::string received;
    StringOutput target(received);
    ASSERT_TRUE(connection.ReadTo(target, some.size()));
    // Not EXPECT_EQ, which would print both long strings on failure.
    EXPECT_TRUE(received == some);
    EXPECT_EQ(LineFrom(connection), "done");
}

TEST(Tls, ForgetsWhatWasSaidBeforeStartTls) {
    const TestAuthority authority;
    // `go` and `injected` leave the server in one piece, so the second line may already be in the
    // client's buffer when StartTls begins. Were it kept, the first line read after the handshake
    // would be `injected` instead of `safe`.
    ScriptedServer server(R"(
        C: STARTTLS
        S- go\r\ninjected\r\n
        TLS
        C: hello
        S: safe)",
                          authority.Issue({"localhost"}));
    {
        auto options = To(server, "localhost");
        options.authorityFile = authority.File();
        Connection connection(options);
        ASSERT_TRUE(connection.Open());
        ASSERT_TRUE(connection.WriteLine("STARTTLS"));
        EXPECT_EQ(LineFrom(connection), "go");
        ASSERT_TRUE(connection.StartTls());
        EXPECT_TRUE(connection.IsEncrypted());
        ASSERT_TRUE(connection.WriteLine("hello"));
        EXPECT_EQ(LineFrom(connection), "safe");
    }
    EXPECT_EQ(server.Problem(), "");
}

// Plays the user who is asked about a certificate, and records each question so that a test can
// count them.
struct Person final : Trust {
    explicit Person(TrustAnswer given) : answer(given) {}
    std::vector<std::string> TrustedAuthorities() override { return trusted; }
    TrustAnswer Ask(const TrustQuestion& question) override {
        asked.push_back(question);
        // The authority must be in the list before the answer is returned, because the check that
        // follows asks for the list again.
        if (answer == TrustAnswer::CheckAgain) trusted.push_back(toTrust);
        // The given answer is good for one question. A second one gets No, so asking twice shows
        // both in the count and in the result.
        return std::exchange(answer, TrustAnswer::No);
    }
    TrustAnswer answer;
    std::string toTrust;
    std::vector<std::string> trusted;
    std::vector<TrustQuestion> asked;
};

TEST(Tls, TrustsOnlyWhatItShould) {
    const TestAuthority known, unknown;
    const auto no = [] { return std::make_shared<Person>(TrustAnswer::No); };
    const auto once = [] { return std::make_shared<Person>(TrustAnswer::Once); };
    const auto adds = std::make_shared<Person>(TrustAnswer::CheckAgain);
    // A second Person, because each keeps the authorities it has added. With a shared one, the
    // last case would start with the authority already trusted and no longer test what happens
    // right after it is added.
    const auto addsToo = std::make_shared<Person>(TrustAnswer::CheckAgain);
    adds->toTrust = addsToo->toTrust = unknown.Der();
    // With a known authority, a wrong host or an expired certificate is refused without a
    // question, even if the user would accept. An unknown authority leads to one question.
    // Accepting once covers this certificate with its other faults, such as the wrong host; adding
    // the authority settles only who issued it, so a wrong host is still refused in the last case.
    const struct {
        const char* what;
        testing::Identity identity;
        std::shared_ptr<Person> person;
        bool accepted;
        std::size_t questions;
    } cases[] = {
        {"known authority", known.Issue({"localhost"}), no(), true, 0},
        {"other host", known.Issue({"example.org"}), once(), false, 0},
        {"expired", known.Issue({"localhost"}, -1h), once(), false, 0},
        {"unknown authority, nobody to ask", unknown.Issue({"localhost"}), nullptr, false, 0},
        {"unknown authority, refused", unknown.Issue({"localhost"}), no(), false, 1},
        {"unknown authority, accepted once", unknown.Issue({"localhost"}), once(), true, 1},
        {"unknown authority, added", unknown.Issue({"localhost"}), adds, true, 1},
        {"unknown authority and other host, refused", unknown.Issue({"example.org"}), no(), false, 1},
        {"unknown authority and other host, accepted", unknown.Issue({"example.org"}), once(), true, 1},
        {"authority added, but other host", unknown.Issue({"example.org"}), addsToo, false, 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        ScriptedServer server("TLS\nSILENCE", c.identity);
        Lines lines;
        auto options = To(server, "localhost");
        options.tls = true;
        options.authorityFile = known.File();
        options.trust = c.person;
        options.events = &lines;
        Connection connection(options);
        const Status opened = connection.Open();
        EXPECT_EQ(bool(opened), c.accepted) << lines.all;
        if (!opened) {
            EXPECT_EQ(opened.error().kind, ErrorKind::Refused) << opened.error().text;
        }
        // Without a Person nobody can be asked, which counts as 0 questions.
        EXPECT_EQ(c.person ? c.person->asked.size() : 0, c.questions);
    }
}

TEST(Tls, ChecksTheTargetsNameInATunnel) {
    const TestAuthority authority;
    for (const std::string_view name : {"target.example", "localhost"}) {
        ScriptedServer proxy("TLS\nSILENCE", authority.Issue({std::string(name)}));
        auto options = To(proxy, "localhost");
        options.authorityFile = authority.File();
        Connection connection(options);
        ASSERT_TRUE(connection.Open());
        // The name passed to StartTls replaces the host the connection was opened to. A
        // certificate for target.example is therefore accepted, and one for localhost refused,
        // although localhost is the host in the options.
        EXPECT_EQ(bool(connection.StartTls("target.example")), name == "target.example");
    }
}

TEST(Tls, AWildcardStandsForOneNameBelowAnOrdinaryDomain) {
    const TestAuthority authority;
    // The star stands for exactly one whole label: `mail` fits, but nothing at all, `a.b` or the
    // rest of `m*` does not. It does not count directly below a shared suffix such as co.uk.
    // Letter case is ignored, and an IP address must match exactly.
    const struct {
        const char* certificate;
        const char* host;
        bool matches;
    } cases[] = {
        {"*.example.org", "mail.example.org", true},
        {"*.example.org", "example.org", false},
        {"*.example.org", "a.b.example.org", false},
        {"m*.example.org", "mail.example.org", false},
        {"*.co.uk", "example.co.uk", false},
        {"MAIL.example.org", "mail.EXAMPLE.org", true},
        {"192.0.2.1", "192.0.2.1", true},
        {"192.0.2.1", "192.0.2.2", false},
    };
    for (const auto& c : cases) {
        const std::string pem = authority.Issue({c.certificate}).certificate;
        // The BIO reads from the string's own memory without copying it, so `pem` must live until
        // the certificate has been parsed.
        BIO* text = BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size()));
        X509* certificate = PEM_read_bio_X509(text, nullptr, nullptr, nullptr);
        BIO_free(text);
        const auto report =
            CheckCertificate(certificate, nullptr, *LoadAuthorities(authority.File()), {}, c.host);
        // The authority is trusted in each case, so the name alone decides between the two
        // verdicts.
        EXPECT_EQ(report.verdict, c.matches ? Verdict::Valid : Verdict::WrongHost)
            << c.certificate << " " << c.host;
        X509_free(certificate);
    }
}

TEST(Tls, RefusesSignaturesThatCanBeForged) {
    const TestAuthority authority;
    // Both certificates have the same name, lifetime and authority. Only the digest differs, so
    // SHA-1 alone must turn Valid into Unusable.
    for (const bool forgeable : {false, true}) {
        const std::string pem =
            authority.Issue({"localhost"}, 24h, forgeable ? "SHA1" : "SHA256").certificate;
        BIO* text = BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size()));
        X509* certificate = PEM_read_bio_X509(text, nullptr, nullptr, nullptr);
        BIO_free(text);
        const auto report =
            CheckCertificate(certificate, nullptr, *LoadAuthorities(authority.File()), {}, "localhost");
        EXPECT_EQ(report.verdict, forgeable ? Verdict::Unusable : Verdict::Valid) << report.reason;
        X509_free(certificate);
    }
}

TEST(Tls, SaysWhenTheServerDoesNotSpeakIt) {
    // The greeting arrives where the client expects the server's part of the handshake. The user
    // should get a sentence that explains this, so the test compares the text and not just the
    // kind of error.
    ScriptedServer server("S: +OK plain text here\nSILENCE");
    auto options = To(server);
    options.tls = true;
    Connection connection(options);
    EXPECT_EQ(connection.Open().error().text, "The server does not speak TLS on this port.");
}

// Writes the attempts down as one string. `+0-0m+1` means that address 0 was tried and failed with
// more to come, and that address 1 was tried next.
struct Attempts final : ConnectWatcher {
    void OnConnecting(const Address&, std::size_t index) override { seen += "+" + std::to_string(index); }
    void OnConnectFailed(const Address&, std::size_t index, bool more) override {
        seen += "-" + std::to_string(index) + (more ? "m" : "");
    }
    std::string seen;
};

TEST(Connect, GoesOnToTheNextAddress) {
    // One script for each of the three cases that connect.
    ScriptedServer server({"SILENCE", "SILENCE", "SILENCE"});
    Waiter waiter;
    const auto at = [&](std::uint16_t port) { return Resolve("127.0.0.1", port, waiter, 1s)->front(); };
    // Connections are not accepted and the queue is full, so another one gets no answer at all.
    const platform::FileDescriptor silent(::socket(AF_INET, SOCK_STREAM, 0));
    // Port 0 lets the system choose a free port in bind; getsockname then puts the real one into
    // `mute`, so that clients can connect to it.
    Address mute = at(0);
    ASSERT_EQ(::bind(silent.Get(), mute.Get(), mute.length), 0);
    ASSERT_EQ(::listen(silent.Get(), 0), 0);
    ::getsockname(silent.Get(), reinterpret_cast<sockaddr*>(&mute.bytes), &mute.length);
    const platform::FileDescriptor filler(::socket(AF_INET, SOCK_STREAM, 0));
    ASSERT_EQ(::connect(filler.Get(), mute.Get(), mute.length), 0);
    // Nothing is expected to listen on port 1, so an attempt there fails at once instead of
    // waiting.
    const Address closed = at(1), good = at(server.Port());

    // A failed attempt starts the next one without waiting for the head start, which is why 20 s
    // do not slow down the cases with `closed`. With `mute` the 10 ms run out first, so address 1
    // starts while address 0 is still pending, and no `-0` appears. The last failure has no `m`,
    // as no address is left.
    const struct {
        std::vector<Address> addresses;
        const char* attempts;
        bool connects;
        std::chrono::milliseconds headStart = 20s;
    } cases[] = {
        {{good, closed}, "+0", true},
        {{closed, good}, "+0-0m+1", true},
        {{mute, good}, "+0+1", true, 10ms},
        {{closed, closed}, "+0-0m+1-1", false},
    };
    for (const auto& c : cases) {
        Attempts attempts;
        EXPECT_EQ(bool(ConnectToAny(c.addresses, {20s, c.headStart}, waiter, attempts)), c.connects);
        EXPECT_EQ(attempts.seen, c.attempts);
    }
    Attempts attempts;
    EXPECT_EQ(ConnectToAny({mute}, {10ms}, waiter, attempts).error().kind, ErrorKind::TimedOut);
    // Comes before the call and must still end it at once, not after 20 s.
    waiter.Abort();
    EXPECT_EQ(ConnectToAny({mute}, {20s}, waiter, attempts).error().kind, ErrorKind::Cancelled);
}

TEST(ConnectionRate, LetsOnlySoManyBeginInASecond) {
    ConnectionRate rate;
    // A whole number of seconds, so that the offsets up to 999 ms fall into the same clock second.
    // The time is passed in, so the test need not sleep.
    const std::chrono::steady_clock::time_point noon{3600s};
    EXPECT_EQ(rate.Take(2, noon), 0ms);
    EXPECT_EQ(rate.Take(2, noon + 100ms), 0ms);
    EXPECT_EQ(rate.Take(2, noon + 300ms), 700ms);
    // A new second begins and the count starts again. The call refused before has not used up a
    // place.
    EXPECT_EQ(rate.Take(2, noon + 1000ms), 0ms);
    for (int i = 0; i < 9; ++i) EXPECT_EQ(rate.Take(0, noon + 1000ms), 0ms);
}

TEST(Socks, AsksTheProxy) {
    // The byte counts follow from the requests. Version 4 sends 1 + 1 + 2 + 4 bytes and an empty
    // user with its end mark, 9 in all. Version 5 sends a greeting of 3, then 4 + 1 + 11 + 2 = 18
    // for `server.test`, so the proxy gets the name itself. The login of `ann` with `secret` takes
    // 1 + 1 + 3 + 1 + 6 = 12.
    const struct {
        int version;
        const char* user;
        std::string script;
        bool connects;
    } cases[] = {
        {4, "", "C- 9\nS- \\0Z\\0\\0\\0\\0\\0\\0\nS: hello\nSILENCE", true},
        {4, "", "C- 9\nS- \\0[\\0\\0\\0\\0\\0\\0\nSILENCE", false},
        {5, "", "C- 3\nS- \x05\\0\nC- 18\nS- \x05\\0\\0\x01\x01\x02\x03\x04\\0\\0hello\\r\\n\nSILENCE", true},
        {5, "ann",
         "C- 3\nS- \x05\x02\nC- 12\nS- \x01\\0\nC- 18\nS- \x05\\0\\0\x03\x02me\\0\\0hello\\r\\n\nSILENCE",
         true},
        {5, "ann", "C- 3\nS- \x05\x02\nC- 12\nS- \x01\x01\nSILENCE", false},
        {5, "", "C- 3\nS- \x05\\0\nC- 18\nS- \x05\x05\\0\x01\nSILENCE", false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.script);
        ScriptedServer proxy(c.script);
        ConnectionOptions options;
        options.host = c.version == 4 ? "127.0.0.2" : "server.test";
        options.port = 25;
        options.proxy = SocksProxy{"127.0.0.1", proxy.Port(), c.version, c.user, "secret"};
        Connection connection(options);
        ASSERT_EQ(bool(connection.Open()), c.connects);
        if (c.connects) {
            // In the version 5 scripts `hello` directly follows a reply whose length depends on
            // the kind of address in it. Reading a byte too many or too few there would spoil this
            // line.
            EXPECT_EQ(LineFrom(connection), "hello");
        }
    }
}

TEST(ProtocolLog, ShowsTheConversationWithoutSecretsToItsOwnerOnly) {
    const TestFolder folder;
    ScriptedServer server("S: hello\nC: PASS s3cret\nS: -ERR \"PASS s3cret\" is wrong");
    {
        auto options = To(server);
        options.log = ProtocolLog::Open(folder / "pop.log");
        Connection connection(options);
        ASSERT_TRUE(connection.Open());
        LineFrom(connection);
        // The second text is what the log gets. The connection must also remember which part was
        // masked, because the server repeats the secret in its answer.
        ASSERT_TRUE(connection.WriteLine("PASS s3cret", "PASS " + std::string(ProtocolLog::kSecret)));
        EXPECT_EQ(LineFrom(connection), "-ERR \"PASS s3cret\" is wrong") << "parsers get the real line";
    }
    EXPECT_EQ(server.Problem(), "");
    std::ifstream file(folder / "pop.log", std::ios::binary);
    std::string text{std::istreambuf_iterator<char>(file), {}};
    // Each prefix, `\r\n[hh:mm:ss]  `, has 2 + 10 + 2 = 14 characters. Replacing it makes the text
    // independent of the clock.
    for (std::size_t at = 0; (at = text.find("\r\n[", at)) != text.npos;) text.replace(at, 14, "\n");
    const std::string connected = "\nC: Connected to 127.0.0.1, port " + std::to_string(server.Port());
    EXPECT_EQ(text, connected + "\nS: hello\nC: PASS ********\nS: -ERR \"PASS ********\" is wrong");
    struct stat status{};
    ::stat((folder / "pop.log").c_str(), &status);
    // The mask removes the file type, which st_mode also holds.
    EXPECT_EQ(status.st_mode & 0777, 0600u);
}

TEST(ProtocolLog, TellsLongSessionsApart) {
    const TestFolder folder;
    for (int connection = 0; connection < 3; ++connection) {
        const auto log = ProtocolLog::Open(folder / "imap.log", ProtocolLog::Style::Dated);
        if (connection == 1) continue; // This one has failed.
        // One call with two lines gives two entries, each with its own stamp.
        log->Client("a\r\nb");
        log->Server("c");
    }
    std::ifstream file(folder / "imap.log", std::ios::binary);
    const std::string text{std::istreambuf_iterator<char>(file), {}},
        stamp = "\r\n\\[20[0-9][0-9]-[0-9][0-9]-[0-9][0-9] [0-9][0-9]:[0-9][0-9]:[0-9][0-9]\\]  ",
        lines = stamp + "C: a" + stamp + "C: b" + stamp + "S: c";
    // The third session adds one empty line before its entries, and the second, which wrote
    // nothing, adds none.
    EXPECT_THAT(text, ::testing::MatchesRegex(lines + "\r\n" + lines));
}

}
}
