#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <future>

#include "core/platform/File.h"
#include "core/platform/FileDescriptor.h"
#include "core/platform/Process.h"
#include "core/platform/ProgramEnvironment.h"
#include "core/platform/RequestQueue.h"
#include "core/platform/Thread.h"
#include "core/platform/ThreadGroup.h"
#include "core/platform/TimeLimit.h"
#include "support/WaitUntil.h"

namespace mailer::platform {
namespace {

using namespace std::chrono_literals;

TEST(RequestQueue, CallsAnotherThreadAndEndsWhenItCloses) {
    RequestQueue queue;
    Thread worker("worker", [&](std::stop_token stop) { queue.Serve(stop); });
    EXPECT_EQ(queue.Call([] { return 6 * 7; }), 42);
    std::atomic<bool> entered = false, release = false;
    queue.Post([&] {
        entered = true;
        EXPECT_TRUE(WaitUntil([&] { return release.load(); }));
    });
    EXPECT_TRUE(WaitUntil([&] { return entered.load(); }));
    // Behind a request that does not end, a call waits until it is stopped or the queue closes.
    std::stop_source stop;
    Thread stopper("stopper", [&](std::stop_token) { stop.request_stop(); });
    EXPECT_FALSE(queue.Call([] { return 1; }, stop.get_token()));
    Thread closer("closer", [&](std::stop_token) { queue.Close(); });
    EXPECT_FALSE(queue.Call([] { return 1; }));
    release = true;
    EXPECT_FALSE(queue.Post([] {}));
}

TEST(ThreadGroup, StopsNoWorkThatAnEndedThreadHasHandedOver) {
    ThreadGroup group;
    std::promise<std::stop_token> handOver;
    group.Start("first", [&](std::stop_token stop) { handOver.set_value(stop); });
    const std::stop_token stop = handOver.get_future().get();
    EXPECT_TRUE(WaitUntil([&] { // The group has joined the first thread.
        group.Start("next", [](std::stop_token) {});
        return stop.stop_requested() || !stop.stop_possible();
    }));
    EXPECT_FALSE(stop.stop_requested());
}

TEST(RequestQueue, DrainsByHandAndSurvivesExceptions) {
    RequestQueue queue;
    int wakeUps = 0, ran = 0;
    queue.SetWakeUp([&] { ++wakeUps; });
    queue.Post([] { throw std::runtime_error("expected in this test"); });
    queue.Post([&, owned = std::make_unique<int>(1)] { ran += *owned; });
    EXPECT_EQ(queue.Drain(), 2u);
    EXPECT_EQ(ran, 1);
    EXPECT_GE(wakeUps, 1);
    EXPECT_EQ(queue.Call([] { return 5; }), 5); // on its own thread
}

TEST(RequestQueue, NothingWaitsBehindARequestThatServesTheQueue) {
    RequestQueue queue;
    bool woken = false;
    std::string course;
    queue.Post([&] { // opens a window, say, whose event loop goes on
        course += "(";
        if (std::exchange(woken, false)) queue.Drain();
        course += ")";
    });
    queue.Post([&] { course += "next"; });
    queue.SetWakeUp([&] { woken = true; });
    woken = false;
    queue.Drain();
    EXPECT_EQ(course, "(next)");
}

TEST(TimeLimit, StopsWhenTheTimeIsOverOrTheCallerStops) {
    const TimeLimit shortLimit(1ms);
    EXPECT_TRUE(WaitUntil([&] { return shortLimit.Token().stop_requested(); }));
    std::stop_source caller;
    const TimeLimit longLimit(24h, caller.get_token());
    EXPECT_FALSE(longLimit.Token().stop_requested());
    caller.request_stop();
    EXPECT_TRUE(longLimit.Token().stop_requested());
    EXPECT_FALSE(PauseFor(24h, longLimit.Token()));
}

TEST(FileLock, KeepsTheSecondOneOut) {
    const auto folder = PrivateFolder::Make("velora-test");
    {
        const auto first = FileLock::Take(folder->Path() / "lock");
        ASSERT_TRUE(first);
        const auto second = FileLock::Take(folder->Path() / "lock");
        ASSERT_FALSE(second);
        EXPECT_EQ(second.error().kind, ErrorKind::Busy);
    }
    EXPECT_TRUE(FileLock::Take(folder->Path() / "lock"));
}

TEST(File, DoesNotWaitForTheOtherEndOfAPipe) {
    const auto folder = PrivateFolder::Make("velora-test");
    ASSERT_EQ(::mkfifo((folder->Path() / "mail.eml").c_str(), 0600), 0);
    EXPECT_FALSE(File::Open(folder->Path() / "mail.eml", OpenMode::Read));
}

TEST(Process, HandsArgumentsOverAsTheyAreAndEndsInTime) {
    const auto echoed = RunProcess("printf", {"%s|", "a b", "$(id)", "; rm"});
    ASSERT_TRUE(echoed);
    EXPECT_EQ(echoed->output, "a b|$(id)|; rm|");
    const std::string large(1 << 20, 'x');
    const auto copied = RunProcess("cat", {}, {.input = large});
    ASSERT_TRUE(copied);
    EXPECT_EQ(copied->output, large);
    for (const char* script : {"exec sleep 60", "exec >/dev/null 2>&1 sleep 60"}) {
        const auto late = RunProcess("sh", {"-c", script}, {.limit = 20ms});
        ASSERT_FALSE(late) << script;
        EXPECT_EQ(late.error().kind, ErrorKind::TimedOut);
    }
    EXPECT_FALSE(RunProcess("/no/such/program", {}));

    ::setenv("MAILER_TEST", "own", 1);
    SetForPrograms("MAILER_TEST", "theirs");
    const FileDescriptor file(::open("/dev/null", O_RDONLY)); // Libraries may leave out O_CLOEXEC.
    EXPECT_EQ(RunProcess("printenv", {"MAILER_TEST"})->output, "theirs\n");
    EXPECT_EQ(RunProcess("test", {"-e", "/dev/fd/" + std::to_string(file.Get())})->exitCode, 1);
    EXPECT_STREQ(std::getenv("MAILER_TEST"), "own");
    ::fcntl(file.Get(), F_SETFD, 0);
    {
        const InProgramEnvironment forProgram;
        EXPECT_STREQ(std::getenv("MAILER_TEST"), "theirs");
        EXPECT_EQ(::fcntl(file.Get(), F_GETFD), FD_CLOEXEC);
    }
    EXPECT_STREQ(std::getenv("MAILER_TEST"), "own");
}

}
}
