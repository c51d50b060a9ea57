/*
 * Checks picture rules, the stored rule file, the cache and the download manager together, with
 * local servers that play fixed scripts instead of the internet. Downloads run on other threads,
 * and their results reach the manager when a test drains the queue, so the waiting loops drain it
 * again and again. Managers made by the fixture share its folder and clock, which lets a test end
 * one manager and start another to see what survives on disk.
 */
#include <gmock/gmock.h>

#include "core/Ascii.h"
#include "core/Log.h"
#include "core/StoredFiles.h"
#include "support/TestData.h"
#include "support/WaitUntil.h"
#include "support/net/ScriptedServer.h"
#include "viewer/downloads/DownloadManager.h"
#include "viewer/downloads/PictureResolver.h"
#include "viewer/downloads/StoredLines.h"

namespace mailer::viewer {
namespace {

using net::testing::ScriptedServer;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using enum PictureDecision;
using Mode = TImgRulesMngr::Mode;
using Source = TImgDlRule::Source;

TEST(PictureRule, MatchesWholeHostsAndSeparateFields) {
    const struct {
        TImgDlRule rule;
        const char* url;
        PictureDecision expected;
    } cases[] = {
        {{.pattern = "shop.example"}, "http://shop.example/a.png", Allow},
        {{.pattern = "shop.example"}, "http://shop.example.evil.test/a.png", Undecided},
        {{.pattern = "shop.example"}, "http://shop.example@evil.test/a.png", Undecided},
        {{.pattern = "shop.example"}, "https://shop.example/a.png", Undecided},
        {{.pattern = "https://shop.example/img/"}, "https://shop.example/img/a.png", Allow},
        {{.pattern = "https://shop.example/img/"}, "https://shop.example/img/%2e%2e/track", Undecided},
        {{.pattern = ""}, "http://shop.example/", Undecided},
        {{.condition = TImgDlRule::Condition::RegExp, .pattern = "TRACK\\d", .allow = false},
         "http://x.test/track1",
         Deny},
        {{.source = Source::Email, .pattern = "boss@example.org"}, "http://x.test/", Undecided},
        {{.source = Source::Folder, .pattern = "Inbox"}, "http://x.test/", Allow},
    };
    // The subject holds the address that the Email rule looks for, but the sender is another one.
    // The rule must compare the sender field alone.
    const PictureContext context{"Inbox", "eve@evil.test", "\2email\2boss@example.org\2"};
    for (const auto& [rule, url, expected] : cases)
        EXPECT_EQ(rule.Match(ResolveUrl(url), context), expected) << rule.pattern << " " << url;
}

class Downloads : public ::testing::Test {
protected:
    // Acts like a program start: the manager loads what an earlier one left in the folder. It
    // keeps references to the fixture's members, so it must be destroyed before them.
    std::unique_ptr<TDLManager> Start() {
        return std::make_unique<TDLManager>(files_, folder_ / "", clock_, queue_, NetworkAccess());
    }
    static std::string Serve(const std::string& path, const std::string& answer) {
        return "C: GET " + path + " HTTP/1.1\nC: Host: *\nC: Connection: *\nC: User-Agent: *\nC:\n" + answer +
               "\nCLOSE";
    }

    const TestFolder folder_;
    PlainFiles files_;
    platform::FakeClock clock_{std::chrono::sys_days(std::chrono::year(2025) / 1 / 1)};
    // Results of finished downloads wait here until a test calls Drain, so the manager's state
    // changes at points that the test chooses.
    platform::RequestQueue queue_;
};

TEST_F(Downloads, RulesSurviveOldFilesAndSemicolons) {
    const auto path = folder_ / "dwnloadrules.dat";
    // "someday" is no time, so the timed permission counts as over. In the second line the pattern
    // runs up to "Substr" and becomes "a;b", and the comment becomes "one; two". The third rule
    // has an empty pattern and is switched off with a single notice. The last line is no rule and
    // must come back unchanged.
    ASSERT_TRUE(
        files_.Replace(path, EncodeStoredLines({"PermiteTime;someday", "t;f;f;t;a;b;Substr;;;one; two;U;",
                                                "t;f;f;t;;Begin;;;;U;", "from a later version"})));
    TImgRulesMngr old(files_, path, clock_);
    EXPECT_EQ(old.mode, Mode::DenyUnknown);
    EXPECT_EQ(TakeNotices().size(), 1u);
    // PermitOnce holds for this object but is stored as DenyUnknown, so a restart ends it. In the
    // saved lines "\2" stands for a ";" inside a field.
    old.mode = Mode::PermitOnce;
    ASSERT_TRUE(old.Save());
    EXPECT_THAT(DecodeStoredLines(*files_.Read(path)),
                ElementsAre("DenyUnknown", "t;f;f;t;a\2b;Substr;;;one\2 two;U;", "f;f;f;t;;Begin;;;;U;",
                            "from a later version"));
    TImgRulesMngr again(files_, path, clock_);
    // The pattern must still be the whole "a;b". Had it been cut at the semicolon, the second
    // address would be allowed too.
    EXPECT_EQ(again.Check("http://x.test/a;b", {}), Allow);
    EXPECT_EQ(again.Check("http://x.test/a", {}), Undecided);
}

TEST_F(Downloads, CachesPicturesButNoErrorPages) {
    ScriptedServer server(std::vector{Serve("/A.gif", "S: HTTP/1.1 200 OK\nS:\nS- GIF89a")});
    ScriptedServer page(Serve("/", "S: HTTP/1.1 200 OK\nS:\nS- <html>Sorry"));
    const std::string site = "http://127.0.0.1:" + std::to_string(server.Port()),
                      error = "http://127.0.0.1:" + std::to_string(page.Port()) + "/";
    auto downloads = Start();
    for (const std::string& url : {error, site + "/A.gif"}) EXPECT_FALSE(downloads->Request(url, {}));
    ASSERT_EQ(downloads->Blocked().size(), 2u);
    // The server answers 200 but sends HTML, which must not enter the cache as a picture.
    downloads->AllowAndDownload({error});
    ASSERT_TRUE(WaitUntil([&] { return queue_.Drain() > 0; }));
    EXPECT_EQ(page.Problem(), "");
    // Asking again after the failed download neither returns bytes nor lists the address as
    // blocked again.
    EXPECT_FALSE(downloads->Request(error, {}));
    EXPECT_FALSE(downloads->Blocked().contains(error));
    downloads->AllowAll();
    ASSERT_TRUE(
        WaitUntil([&] { return queue_.Drain(), downloads->Cache().Read(site + "/A.gif").has_value(); }));
    downloads->StopThreads();
    queue_.Drain();

    // The old manager must be gone before the new one starts, because its destructor writes the
    // cache database. A plain assignment would run Start first, and the new cache would delete the
    // picture as a file that no database lists.
    downloads.reset();
    downloads = Start();
    EXPECT_EQ(downloads->Request(site + "/A.gif", {}), "GIF89a");
    // Paths differ by case, so "/a.gif" is not the cached "/A.gif".
    EXPECT_FALSE(downloads->Request(site + "/a.gif", {}));
    EXPECT_FALSE(downloads->Request(error, {}));

    downloads.reset();
    // Pictures expire after five days without use. The last read was on 1 January, and the clock
    // now stands at 7 January.
    clock_.Advance(std::chrono::days(6));
    EXPECT_FALSE(Start()->Request(site + "/A.gif", {}));
}

TEST_F(Downloads, OffersNoPictureThatARuleForbids) {
    const auto downloads = Start();
    downloads->Rules().rules.push_back({.pattern = "track.test", .allow = false});
    for (const char* url : {"http://track.test/1.gif", "http://x.test/a.gif"})
        EXPECT_FALSE(downloads->Request(url, {}));
    // A picture that a rule denies is not offered to the user, while an undecided one is.
    EXPECT_THAT(downloads->BlockedOf({}), ElementsAre("http://x.test/a.gif"));
    // The mode now denies everything, and such pictures are listed as blocked, even the one that a
    // rule forbids as well.
    downloads->Rules().mode = Mode::AllDisable;
    EXPECT_FALSE(downloads->Request("http://track.test/1.gif", {}));
    EXPECT_EQ(downloads->Blocked().size(), 2u);
}

// "Deny all" ignores stored rules, but a rule that the user makes for the shown message decides about it.
TEST_F(Downloads, ANewRuleDecidesByItself) {
    ScriptedServer server(std::vector{Serve("/a.gif", "S: HTTP/1.1 200 OK\nS:\nS- GIF89a")});
    const std::string own = "http://127.0.0.1:" + std::to_string(server.Port()) + "/a.gif",
                      other = "http://127.0.0.1:1/b.gif", tracker = "http://track.test/1.gif";
    const auto downloads = Start();
    downloads->Rules().mode = Mode::AllDisable;
    const PictureContext ann{.folder = "", .sender = "ann@x.test", .subject = ""};
    EXPECT_FALSE(downloads->Request(own, ann));
    // These two have an empty context, so the rule for Ann's address cannot match them.
    for (const std::string& url : {other, tracker}) EXPECT_FALSE(downloads->Request(url, {}));

    const TImgDlRule rule{.source = Source::Email, .pattern = "ann@x.test"};
    downloads->Rules().rules.push_back(rule);
    // AllDisable answers before any rule is read, so the recheck leaves all three blocked.
    // ApplyRule then asks its one rule only: the first call releases Ann's picture, the second
    // drops the tracker.
    downloads->RecheckWaiting();
    EXPECT_EQ(downloads->Blocked().size(), 3u);
    downloads->ApplyRule(rule);
    downloads->ApplyRule({.pattern = "track.test", .allow = false});
    EXPECT_THAT(downloads->BlockedOf({}), ElementsAre(other));
    EXPECT_TRUE(WaitUntil([&] { return queue_.Drain(), downloads->Cache().Read(own).has_value(); }));
    EXPECT_EQ(downloads->Rules().mode, Mode::AllDisable);
}

TEST_F(Downloads, AsksTheRulesAboutARedirect) {
    ScriptedServer server(
        Serve("/a.gif", "S: HTTP/1.1 302 Found\nS: Location: http://127.0.0.1:1/b.gif\nS:"));
    const std::string site = "127.0.0.1:" + std::to_string(server.Port());
    const auto downloads = Start();
    // The rule covers this host and port. The redirect leads to port 1 of the same host, which no
    // rule allows, so it must end up blocked although the first request was allowed.
    downloads->Rules().rules.push_back({.pattern = site});
    EXPECT_FALSE(downloads->Request("http://" + site + "/a.gif", {}));
    EXPECT_THAT(downloads->Blocked(), IsEmpty());
    EXPECT_TRUE(WaitUntil([&] { return queue_.Drain(), !downloads->Blocked().empty(); }));
}

TEST(PictureResolver, ReachesNeitherFilesNorTheNetworkUnasked) {
    // Throws if the resolver asks for the manager at all, so a passing call proves that neither
    // cache nor network was touched.
    const auto never = []() -> TDLManager& { throw std::logic_error("asked for a download"); };
    for (const char* address :
         {"file:///etc/passwd", "/etc/passwd", "\\\\host\\share\\a.png", "ftp://x.test/a.png", "smiley:0/0"})
        EXPECT_FALSE(
            ResolvePicture(address, {.origin = PictureOrigin::Received, .base = "file:///etc/"}, never))
            << address;
    // The default origin is Decrypted, which stops even a plain http address. Data inside the
    // address itself is still decoded.
    EXPECT_FALSE(ResolvePicture("http://x.test/a.png", {}, never));
    EXPECT_EQ(ResolvePicture("data:image/gif;base64,R0lG", {}, never), "GIF");
}

}
}
