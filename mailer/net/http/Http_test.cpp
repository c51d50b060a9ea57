/*
 * Runs the HTTP client against local servers that follow a script and checks the body or the error
 * that comes out. In the scripts, C lines are what the client has to send and S lines are what the
 * server answers. Fetch calls the client directly, while the job test goes through the connection
 * centre and plays the main thread itself by draining its queue. The last test feeds challenges to
 * the proxy login without a network.
 */
#include <gmock/gmock.h>

#include <future>

#include "core/Ascii.h"
#include "net/http/HttpJob.h"
#include "net/http/ProxyAuthentication.h"
#include "store/config/Settings.h"
#include "support/WaitUntil.h"
#include "support/net/BusyJobs.h"
#include "support/net/ScriptedServer.h"

namespace mailer::net {
namespace {

using ::testing::HasSubstr;
using testing::ScriptedServer;

// The complete request that the client has to send, ending with the empty line. An additional
// header would not match it.
std::string Get(const std::string& path) {
    return "C: GET " + path + " HTTP/1.1\nC: Host: *\nC: Connection: close\nC:\n";
}

std::string Address(const ScriptedServer& server, const std::string& scheme = "http") {
    return scheme + "://localhost:" + std::to_string(server.Port());
}

// Returns the body, or the error's text.
std::string Fetch(const THttpRequest& request, const NetworkAccess& access = {}) {
    std::string body;
    StringOutput output(body);
    const Status status = RunHttpRequest(request, access, output);
    return status ? "body:" + body : status.error().text;
}

TEST(Http, ReadsOrRefusesAnAnswer) {
    const std::string ok = "S: HTTP/1.1 200 OK\n", chunked = ok + "S: Transfer-Encoding: chunked\nS:\n";
    // The body limit below is 100, so 101 bytes are refused both when they are announced and when
    // they arrive without a length. A Content-Length of 2 cuts "abc" to "ab", and the chunks of 2
    // and 1 bytes join to "abc", with the extension after the first size ignored. The two long
    // fields make a header of more than 80,000 characters.
    const std::pair<std::string, const char*> cases[] = {
        {ok + "S: Content-Length: 2\nS:\nS- abc", "body:ab"},
        {"S: HTTP/1.1 100 Continue\nS:\n" + ok + "S:\nS- to the end\nCLOSE", "body:to the end"},
        {chunked + "S- 2\nS: ;x=1\nS: ab\nS: 1\nS: c\nS: 0\nS:", "body:abc"},
        {chunked + "S: zz", "cannot be read"},
        {ok + "S: Content-Length: 9\nS:\nS- abc\nCLOSE", "before all data"},
        {ok + "S: Content-Length: 101\nS:", "larger than allowed"},
        {ok + "S:\nS- " + std::string(101, 'x'), "larger than allowed"},
        {ok + "S: X: " + std::string(40'000, 'x') + "\nS: Y: " + std::string(40'000, 'y'), "cannot be read"},
        {"S: HTTP/1.1 404 Not Found\nS:\nS- page", "refused"},
        {"S: HTTP/1.1 302 Found\nS: Location: file:///etc/passwd\nS:", "cannot be read"},
        {ok + "SILENCE", "too long"},
    };
    for (const auto& [answer, expected] : cases) {
        ScriptedServer server(Get("/a%20b") + answer);
        // Only the silent server has to run into the time limit, so the other cases get plenty of
        // time.
        const std::chrono::seconds limit(answer.ends_with("SILENCE") ? 1 : 60);
        // The path also checks the clean-up of addresses: the server expects "/a%20b" for "/x/../a
        // b".
        EXPECT_THAT(Fetch({.url = Address(server) + "/x/../a b", .maxBodySize = 100, .timeLimit = limit}),
                    HasSubstr(expected))
            << answer.substr(0, 80);
    }
}

TEST(Http, RunsAsAJobOfTheConnectionCentre) {
    platform::RequestQueue main;
    platform::FakeClock clock{platform::SystemTime(std::chrono::hours(1))};
    ConnectionCentre centre(main, clock);
    bool isOnline = true;
    // The centre asks this before each start. While it returns false, jobs stay queued and no
    // connection is made.
    centre.SetGate([&](TMailConnectionCentreTask&) { return isOnline; });
    // Returns the body or the kind of the error. `act` runs once the job is listed.
    const auto run = [&](const std::string& url, const std::function<void(TMailConnectionCentreTask&)>& act,
                         std::stop_token stop = {}) {
        // RunHttpJob blocks until the answer is there, so it needs a thread of its own. This
        // thread has to drain the queue, or the job would never be added.
        auto answer =
            std::async(std::launch::async, [&] { return RunHttpJob(centre, clock, {}, {.url = url}, stop); });
        bool hasActed = false;
        EXPECT_TRUE(WaitUntil([&] {
            main.Drain();
            if (!hasActed && !centre.Jobs().empty()) {
                hasActed = true;
                act(*centre.Jobs().front());
            }
            return answer.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
        }));
        Result<std::string> result = answer.get();
        // The answer can arrive before the job has reached its end state, so wait for that too
        // before clearing the list.
        EXPECT_TRUE(WaitUntil([&] { return main.Drain(), !HasBusyJobs(centre); }));
        // A failed job stays listed for a while, and a kept one for good. Both holds are lifted
        // here, so that the next run finds its own job at the front.
        for (const auto& job : centre.Jobs()) job->SetKeep(false);
        clock.Advance(std::chrono::minutes(1));
        centre.Update();
        EXPECT_TRUE(centre.Jobs().empty());
        return result ? *result : result.error().kind == ErrorKind::Cancelled ? "cancelled" : "failed";
    };
    const auto abort = [&](TMailConnectionCentreTask& job) { centre.Disconnect(job, DisconnectKind::Abort); };
    ScriptedServer server(Get("/") + "S: HTTP/1.1 200 OK\nS: Content-Length: 2\nS:\nS- ab");
    EXPECT_EQ(run(Address(server), [](auto&) {}), "ab");
    ScriptedServer silent(Get("/") + "SILENCE");
    EXPECT_EQ(run(Address(silent), abort), "cancelled");
    EXPECT_EQ(run("http://127.0.0.1:1/", [](auto&) {}), "failed");

    // From here on the jobs only wait at the gate, so these runs check that a job that never
    // started still gives its caller an answer.
    isOnline = false;
    EXPECT_EQ(run(Address(server), abort), "cancelled");
    std::stop_source caller;
    EXPECT_EQ(run(Address(server), [&](auto&) { caller.request_stop(); }, caller.get_token()), "cancelled");
    // Ends the waiting job from outside with an error text, which has to count as a failure and
    // not as an abort.
    const auto failDialling = [](TMailConnectionCentreTask& job) {
        job.SetStatus([](auto& status) { status.error = "No carrier"; });
        job.SetKeep(true);
        job.SetState(JobState::EndedEarly);
    };
    EXPECT_EQ(run(Address(server), failDialling), "failed");
}

// Both servers run on localhost and differ only in their port, which is enough to count as another
// host. The redirect to "b" stays on the first server and repeats the POST with its key and body.
// The next one leads to the other server, which must see a plain GET.
TEST(Http, KeepsHeadersAndBodyFromAnotherHost) {
    ScriptedServer other(Get("/c") + "S: HTTP/1.1 200 OK\nS:\nS- done\nCLOSE");
    const auto post = [](const std::string& path, const std::string& location) {
        return "C: POST " + path +
               " HTTP/1.1\nC: Host: *\nC: Connection: close\nC: Key: 1\nC: Content-Length: 4\nC:\nC- 4\n" +
               "S: HTTP/1.1 307 Moved\nS: Location: " + location + "\nS:";
    };
    ScriptedServer first(std::vector{post("/dir/a", "b"), post("/dir/b", Address(other) + "/c")});
    EXPECT_EQ(
        Fetch({.url = Address(first) + "/dir/a", .method = "POST", .headers = {"Key: 1"}, .body = "data"}),
        "body:done");
    EXPECT_EQ(first.Problem() + other.Problem(), "");

    // Each answer leads back to the same path. The client has to give up by the eleventh, as there
    // is no script for a twelfth request.
    ScriptedServer loop(std::vector(11, Get("/") + "S: HTTP/1.1 302 Found\nS: Location: /\nS:"));
    EXPECT_THAT(Fetch({.url = Address(loop)}), HasSubstr("too often"));
}

TEST(Http, ChecksCertificatesAndRefusesADowngrade) {
    const testing::TestAuthority authority;
    // Makes the client accept certificates that the test's own authority has issued.
    const NetworkAccess access{.authorityFile = authority.File()};
    const std::string script =
        "TLS\n" + Get("/") + "S: HTTP/1.1 302 Found\nS: Location: http://localhost:1/\nS:";
    // The same script runs with both certificates. With the matching name the client gets as far
    // as the redirect from https to http and refuses that; with the other name it must stop at the
    // certificate.
    ScriptedServer right(script, authority.Issue({"localhost"})),
        wrong(script, authority.Issue({"other.example"}));
    EXPECT_THAT(Fetch({.url = Address(right, "https")}, access), HasSubstr("not allowed"));
    EXPECT_THAT(Fetch({.url = Address(wrong, "https")}, access), HasSubstr("certificate"));
}

TEST(Http, TunnelsThroughAProxyAfterLoggingIn) {
    const testing::TestAuthority authority;
    const auto connect = [](const std::string& login) {
        return "C: CONNECT pictures.example:443 HTTP/1.1\nC: Host: *\nC: Connection: *\n" + login +
               "C: Proxy-Connection: *\nC:\n";
    };
    // The first CONNECT comes without a login and is answered with 407; the second must carry the
    // user name and password set below. After that the same server plays the target inside the
    // tunnel, so it needs a certificate for the target's name.
    ScriptedServer proxy(
        std::vector{connect("") + "S: HTTP/1.1 407 Login\nS: Proxy-Authenticate: Basic realm=\"r\"\nS:",
                    connect("C: Proxy-Authorization: Basic YW5uOnB3\n") + "S: HTTP/1.1 200 OK\nS:\nTLS\n" +
                        Get("/p") + "S: HTTP/1.1 200 OK\nS: Content-Length: 1\nS:\nS- x"},
        authority.Issue({"pictures.example"}));
    const crypto::SecretBox secrets(*crypto::MasterKey::Random());
    Settings settings;
    settings.Set<"Http Proxy Enabled">(true);
    settings.Set<"Http Proxy Host">("localhost");
    settings.Set<"Http Proxy Port">(proxy.Port());
    settings.Set<"Http Proxy Username">("ann");
    // The password is stored through the box, so the request below needs the same box to read it.
    settings.SetSecret<"Http Proxy Password">(secrets, "pw");
    EXPECT_EQ(Fetch({.url = "https://pictures.example/p"},
                    {.settings = &settings, .secrets = &secrets, .authorityFile = authority.File()}),
              "body:x");
    EXPECT_EQ(proxy.Problem(), "");
}

TEST(ProxyAuthentication, AnswersTheFirstKnownScheme) {
    // The example of RFC 2069, with the digest from its errata.
    std::unique_ptr<TProxyAuthenticateAbstract> login;
    ASSERT_TRUE(HandleProxyAuthenticate(
        {"Negotiate", "Digest realm=\"testrealm@host.com\",nonce=\"dcd98b7102dd2f0e8b11d0f600bfb0c093\"",
         "Basic realm=r"},
        login));
    // Without a qop the random client nonce does not enter the digest, so the response is a fixed
    // value.
    EXPECT_THAT(login->Authorize({"Mufasa", "CircleOfLife", "GET", "/dir/index.html", ""}),
                HasSubstr("response=\"1949323746fe6a43ef61f9606e7febea\""));
    // The same object takes the new challenge. The comma inside the quotes must not end the value,
    // and auth-int wins over auth.
    ASSERT_TRUE(HandleProxyAuthenticate({"Digest realm=r, qop=\"auth, auth-int\""}, login));
    EXPECT_THAT(login->Authorize({}), HasSubstr("qop=\"auth-int\", nc=00000001"));

    // Without the reset the Digest object would stay and skip both of these schemes.
    login.reset();
    ASSERT_TRUE(HandleProxyAuthenticate({"NTLM", "Basic realm=r"}, login));
    EXPECT_THAT(login->Authorize({}), ::testing::StartsWith("NTLM TlRMTVNTUAAB"));
    // A second NTLM challenge without data means that the login failed. Basic is not tried
    // instead, because the scheme is settled.
    EXPECT_FALSE(HandleProxyAuthenticate({"NTLM", "Basic realm=r"}, login));
}

}
}
