#include <gtest/gtest.h>

#include <atomic>
#include <set>

#include "core/tasks/MailAction.h"
#include "core/tasks/RunInBackground.h"
#include "core/tasks/TaskExecutor.h"
#include "support/WaitUntil.h"

namespace mailer {
namespace {

using namespace std::chrono_literals;

class FunctionTask : public TSmallTask {
public:
    explicit FunctionTask(std::function<void(FunctionTask&)> work) : work_(std::move(work)) {}
    void Execute() override { work_(*this); }
    using TSmallTask::ShouldStop;

private:
    std::function<void(FunctionTask&)> work_;
};

TEST(TaskExecutor, RunsInOrderAndReportsOnTheMainThread) {
    platform::RequestQueue main;
    TaskExecutor executor(main);
    std::vector<int> order;
    TaskExecutor::Tasks tasks;
    for (int i = 0; i < 3; ++i)
        tasks.push_back(std::make_shared<FunctionTask>([&order, i](FunctionTask&) { order.push_back(i); }));
    tasks.push_back(std::make_shared<FunctionTask>(
        [](FunctionTask&) { throw std::runtime_error("expected in this test"); }));
    bool done = false;
    const auto run = executor.Execute(tasks, {}, [&] { done = true; });
    ASSERT_TRUE(run->Wait());
    EXPECT_EQ(order, (std::vector{0, 1, 2}));
    EXPECT_FALSE(done);
    main.Drain();
    EXPECT_TRUE(done);
}

TEST(TaskExecutor, CancellingEndsThePresentTaskAndSkipsTheRest) {
    platform::RequestQueue main;
    TaskExecutor executor(main);
    std::atomic<bool> entered = false;
    bool skipped = true;
    const auto run =
        executor.Execute({std::make_shared<FunctionTask>([&](FunctionTask& task) {
                              entered = true;
                              EXPECT_TRUE(WaitUntil([&] { return task.ShouldStop(); }));
                          }),
                          std::make_shared<FunctionTask>([&](FunctionTask&) { skipped = false; })});
    EXPECT_TRUE(WaitUntil([&] { return entered.load(); }));
    run->Cancel();
    ASSERT_TRUE(run->Wait());
    EXPECT_TRUE(skipped);
}

TEST(TaskExecutor, ShutdownLeavesNoActions) {
    struct EndlessAction final : TAbstractMailAction {
        void Execute() override {
            EXPECT_TRUE(WaitUntil([this] { return ShouldStop(); }));
        }
    };
    platform::RequestQueue main;
    {
        TaskExecutor executor(main);
        const auto run = executor.Execute({std::make_shared<EndlessAction>()});
        executor.Shutdown();
        EXPECT_TRUE(run->Finished());
    }
    EXPECT_EQ(ReportLeftActions(), 0u);
}

TEST(RunInBackground, AlwaysHandsOverTheOutcome) {
    platform::RequestQueue main;
    TaskExecutor executor(main);
    std::multiset<std::string> outcomes;
    const auto note = [&](const auto& result) { outcomes.insert(result ? "done" : result.error().text); };
    RunInBackground(executor, [] { return 1; }, note);
    RunInBackground(executor, [] {}, note);
    RunInBackground(executor, [](std::stop_token) -> Status { return Error("refused"); }, note);
    RunInBackground(executor, []() -> int { throw std::runtime_error("expected in this test"); }, note);
    EXPECT_TRUE(WaitUntil([&] {
        main.Drain();
        return outcomes.size() == 4;
    }));
    EXPECT_EQ(outcomes, (std::multiset<std::string>{"done", "done", "expected in this test", "refused"}));
}

}
}
