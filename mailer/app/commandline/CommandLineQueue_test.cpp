#include "app/commandline/CommandLineQueue.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/socket.h>

#include <QTest>
#include <fstream>

#include "core/platform/FileDescriptor.h"
#include "support/TestData.h"
#include "ui/base/MainThread.h"

namespace mailer {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

class CommandLineTest : public ::testing::Test {
protected:
    std::vector<std::string> Run(const std::vector<std::string>& parameters, bool isTakenBack = false) {
        std::vector<std::string> events;
        CommandLineQueue queue(main.Queue());
        int sockets[2];
        EXPECT_EQ(::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, sockets), 0);
        const auto caller = std::make_shared<Caller>(sockets[0]);
        const platform::FileDescriptor other(sockets[1]);
        const auto takeBack = [&] { ::send(other.Get(), "-", 1, MSG_NOSIGNAL); };
        if (isTakenBack) takeBack();
        queue.Add(parameters, folder.Path(), CommandLineQueue::Origin::ThisStart, caller);
        queue.Start({.runSwitch =
                         [&](std::string_view line) {
                             EXPECT_GT(caller.use_count(), 1);
                             if (line == "/THROW") throw std::runtime_error("thrown");
                             if (line == "/TAKE_BACK") takeBack();
                             if (line == "/SLOW") return queue.Continue([](auto) { return Error("late"); });
                             events.emplace_back(line);
                         },
                     .takeFiles = [&](const auto& files) { events.push_back(files[0].filename()); },
                     .failed = [&](const Error& error) { events.push_back(error.text); },
                     .emptied = [] {}});
        EXPECT_TRUE(QTest::qWaitFor([&] { return !queue.IsBusy(); }, 60'000));
        EXPECT_EQ(caller.use_count(), 1);
        main.Close();
        return events;
    }

    const TestFolder folder;
    MainThread main;
};

TEST_F(CommandLineTest, KeepsTheOrderWhateverFails) {
    std::ofstream(folder / "report.pdf") << "x";
    std::ofstream(folder / "inner") << "/B\r\n/batch:outer\r\n";
    std::ofstream(folder / "outer") << "/A\n /BATCH:\"inner\" \n\n/THROW\n/C";
    EXPECT_THAT(Run({"report.pdf", "/BATCH:outer", "/SLOW", "/BATCH:missing", "/D"}),
                ElementsAre("/A", "/B", HasSubstr("already running"), "thrown", "/C", "late",
                            HasSubstr("missing"), "/D", "report.pdf"));
}

TEST_F(CommandLineTest, DropsWhatWasTakenBackBeforeItBegan) {
    EXPECT_THAT(Run({"/A", "/B"}, true), IsEmpty());
}

TEST_F(CommandLineTest, FinishesWhatWasTakenBackTooLate) {
    EXPECT_THAT(Run({"/A", "/TAKE_BACK", "/B"}), ElementsAre("/A", "/TAKE_BACK", "/B"));
}

// A script may delete the files that it has had imported.
TEST_F(CommandLineTest, TellsTheCallerWhetherAllHaveRun) {
    const std::pair<std::vector<std::string>, char> cases[] = {
        {{"/EXIT"}, '.'}, {{"/EXIT", "/B"}, '-'}, {{"/FAIL", "/B"}, '-'}, {{"/SLOW"}, '-'}};
    for (const auto& [lines, expected] : cases) {
        int sockets[2];
        ASSERT_EQ(::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, sockets), 0);
        const platform::FileDescriptor other(sockets[1]);
        std::atomic<bool> isSlow = false;
        const auto beSlow = [&](std::stop_token stop) -> Status {
            isSlow = true;
            while (!stop.stop_requested()) std::this_thread::yield();
            return Error(ErrorKind::Cancelled, {});
        };
        {
            CommandLineQueue queue(main.Queue());
            queue.Add(lines, folder.Path(), CommandLineQueue::Origin::OtherStart,
                      std::make_shared<Caller>(sockets[0]));
            queue.Start({.runSwitch =
                             [&](std::string_view line) {
                                 if (line == "/EXIT") queue.Abort();
                                 if (line == "/FAIL") queue.Fail(Error("failed"));
                                 if (line == "/SLOW") queue.Continue(beSlow);
                             },
                         .takeFiles = {},
                         .failed = [](auto&) {},
                         .emptied = [] {}});
            ASSERT_TRUE(QTest::qWaitFor([&] { return !queue.IsBusy() || isSlow; }, 60'000));
            queue.StopThreads();
        }
        char answer = 0;
        EXPECT_EQ(::recv(other.Get(), &answer, 1, 0), 1);
        EXPECT_EQ(answer, expected) << lines[0];
    }
}

TEST_F(CommandLineTest, OpensADirectoryAndIgnoresAnEmptyParameter) {
    std::filesystem::create_directory(folder / "old mail");
    EXPECT_THAT(Run({"", "old mail"}), ElementsAre("", "/OPEN:" + (folder / "old mail").string()));
}

TEST_F(CommandLineTest, LimitsTheDepthOfBatchFiles) {
    for (int level = 1; level <= 9; ++level)
        std::ofstream(folder / std::to_string(level))
            << (level > 7 ? "/DEEP\n" : "") << "/BATCH:" << level + 1;
    EXPECT_THAT(Run({"/BATCH:1"}), ElementsAre("/DEEP", HasSubstr("8 levels")));
}

}
}
