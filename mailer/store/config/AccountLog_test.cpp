/*
 * Runs a real log thread over plain files in a test folder and checks the log files, the kept
 * recent lines and the backwards reader. Events are posted from the test's own thread but written
 * on the log thread. A test therefore waits with Flush(), or lets the TLogThread end, before it
 * looks at a file.
 */
#include <gtest/gtest.h>

#include "core/Ascii.h"
#include "store/config/AccountLog.h"
#include "support/TestData.h"

namespace mailer {
namespace {

constexpr std::uint32_t kAnn = 71, kBob = 72;

// The time is the same for all events, so lines differ only in mark, category and text.
void Post(std::uint32_t account, std::string text, LogLevel level = LogLevel::Information,
          LogMark mark = LogMark::None) {
    TLogEvent event;
    event.time = std::chrono::sys_seconds(std::chrono::seconds(1'700'000'000));
    event.account = account;
    event.level = level;
    event.category = LogCategory::Fetch;
    event.text = std::move(text);
    event.mark = mark;
    PostLogEvent(event);
}

struct Logs {
    TestFolder folder;
    PlainFiles files;
    // Creates the account's folder as well, which is why tests call it before AddAccount() and
    // ignore the path.
    std::filesystem::path File(const char* account) {
        std::filesystem::create_directories(folder / account);
        return folder / account / "ACCOUNT.LOG";
    }
    // A log that cannot be read counts as empty, so a deleted file and an empty one look alike
    // here.
    std::string Read(const char* account) { return files.Read(File(account)).ValueOr(""); }
};

TEST(AccountLog, WritesEachAccountsLinesWithTheirMarks) {
    Logs logs;
    logs.File("ann");
    logs.File("bob");
    {
        TLogThread thread(logs.files);
        thread.AddAccount(kAnn, logs.folder / "ann", 20);
        thread.AddAccount(kBob, logs.folder / "bob", 20);
        // Each of the two line break characters becomes a space, hence the two spaces in "one
        // two" below. One event thus stays one line.
        Post(kAnn, "one\r\ntwo");
        Post(kBob, "message received", LogLevel::Information, LogMark::Received);
        // The error level wins over the mark: the line is expected to start with "!".
        Post(kAnn, "failed", LogLevel::Error, LogMark::Sent);
        // Account 171 was never added, so its event must not appear among Ann's lines.
        Post(kAnn + 100, "of nobody");
        thread.Flush();
        EXPECT_EQ(thread.RecentLines(kAnn).size(), 2u);
        thread.RemoveAccount(kBob);
        // Bob's log must still end with "message received" below.
        Post(kBob, "too late");
        Post(kAnn, "last");
    } // what waits is written before it ends
    const std::string ann = logs.Read("ann");
    const auto lines = SplitLines(ann);
    ASSERT_EQ(lines.size(), 3u) << ann;
    EXPECT_TRUE(lines[0].starts_with(" ") && lines[0].ends_with("FETCH - one  two")) << lines[0];
    EXPECT_TRUE(lines[1].starts_with("!") && lines[1].ends_with("failed")) << lines[1];
    EXPECT_TRUE(lines[2].ends_with("last"));
    const std::string bob = logs.Read("bob");
    EXPECT_TRUE(bob.starts_with(">") && bob.ends_with("message received\r\n")) << bob;
}

TEST(AccountLog, KeepsTheLatestWholeLinesWithinTheLimit) {
    Logs logs;
    logs.File("ann");
    TLogThread thread(logs.files);
    // Two kilobytes are the 2048 bytes checked below.
    thread.AddAccount(kAnn, logs.folder / "ann", 2);
    for (int i = 0; i < 400; ++i) {
        Post(kAnn, "line " + std::to_string(i));
        // Flushing at every seventh line makes the thread write in several batches, so that the
        // limit is met repeatedly and not just once at the end.
        if (i % 7 == 0) thread.Flush();
    }
    thread.Flush();
    const std::string text = logs.Read("ann");
    EXPECT_LE(text.size(), 2048u);
    // Trimming must not throw away much more than it has to.
    EXPECT_GT(text.size(), 1000u);
    EXPECT_TRUE(text.starts_with(" ")) << text.substr(0, 80);
    EXPECT_TRUE(text.ends_with("line 399\r\n"));
    const auto recent = thread.RecentLines(kAnn);
    EXPECT_GE(recent.size(), TLogThread::kFewestLines);
    EXPECT_LE(recent.size(), TLogThread::kMostLines);
    EXPECT_TRUE(recent.back().text.ends_with("line 399"));
}

TEST(AccountLog, IsReadBackwardsInWholeLinesWhileItGrows) {
    Logs logs;
    // This line is longer than the 70,001 bytes requested below, so the reader has to return more
    // than it was asked for to keep the line whole.
    std::string old = "!" + std::string(300'000, 'x') + "\r\n";
    for (int i = 0; i < 50'000; ++i) old += " line " + std::to_string(i) + "\r\n";
    ASSERT_TRUE(logs.files.Replace(logs.File("ann"), old));
    TLogThread thread(logs.files);
    thread.AddAccount(kAnn, logs.folder / "ann", 20);
    // Filled on the log thread; the Flush() below makes it ready to be read here.
    std::string appended;
    const auto reader = thread.Follow(kAnn, [&](const std::string& lines) { appended += lines; });
    ASSERT_TRUE(reader);
    Post(kAnn, "new"); // This also trims the file.
    thread.Flush();
    EXPECT_TRUE(appended.ends_with("new\r\n"));
    std::string read;
    while (!(*reader)->IsAtStart()) {
        const std::string lines = (*reader)->ReadEarlier(70'001).ValueOr({});
        ASSERT_TRUE(lines.starts_with(" line ") || lines.starts_with("!x"));
        read.insert(0, lines);
    }
    // The reader keeps to the state at Follow(): "new" is missing, and the lines that trimming
    // removed are still there.
    EXPECT_TRUE(read == old);
    EXPECT_TRUE(thread.Clear(kAnn));
    EXPECT_EQ(logs.Read("ann"), "");
}

}
}
