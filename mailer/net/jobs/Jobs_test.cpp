/*
 * Tests the queueing of network jobs and the progress figures, using a job that runs until it is
 * released or stopped and a clock that the test moves itself. Each queue test adds jobs and then
 * drains the main queue, because that is where the centre takes them in and starts them. The jobs
 * run on real threads, so a test that needs one to end keeps draining until the expected state
 * shows. The progress test needs neither queue nor thread and calls the meter directly.
 */
#include <gtest/gtest.h>

#include <atomic>

#include "net/jobs/ConnectionCentre.h"
#include "net/jobs/ProgressMeter.h"
#include "support/WaitUntil.h"

namespace mailer {
namespace {

using namespace std::chrono_literals;

// A job that runs until the test lets it end.
class TestJob : public TMailConnectionCentreTask {
public:
    explicit TestJob(std::uint32_t account, std::string_view kind = "pop3")
        : TMailConnectionCentreTask(account, "Ann"), kind_(kind) {}
    std::string_view Kind() const override { return kind_; }
    void Run(std::stop_token stop) override {
        std::unique_lock lock(mutex_);
        // The wait ends on a release or a stop request, so aborting the job needs no call to
        // Release().
        changed_.wait(lock, stop, [this] { return released_; });
        // After a stop the state stays as it was, and the centre then counts the job as ended
        // early. The failure test relies on this.
        if (!stop.stop_requested()) SetState(JobState::Finished);
    }
    void Release() {
        {
            // The flag changes under the mutex, so the job cannot check it, miss the notification
            // and then sleep for good.
            const std::lock_guard lock(mutex_);
            released_ = true;
        }
        changed_.notify_all();
    }
    Conflict ConflictWith(TMailConnectionCentreTask& other) override {
        // Two jobs are equal if both account and kind match, so jobs for different accounts stay
        // apart.
        return other.Account() == Account() && other.Kind() == Kind() ? Conflict::Duplicate : Conflict::None;
    }

private:
    // This is a view, so the text passed in must outlive the job, as a literal does.
    std::string_view kind_;
    std::mutex mutex_;
    std::condition_variable_any changed_;
    bool released_ = false;
};

struct Centre {
    platform::RequestQueue main;
    platform::FakeClock clock{platform::SystemTime(0ms)};
    // Declared last and so destroyed first: its shutdown still uses the queue and the clock, which
    // it holds by reference.
    ConnectionCentre centre{main, clock};

    void DrainUntil(const std::function<bool()>& condition) {
        // Draining is part of the polled condition, because the end of a job takes effect through
        // this queue. A timeout fails the test but returns from this function only.
        ASSERT_TRUE(WaitUntil([&] {
            main.Drain();
            return condition();
        }));
    }
};

TEST(ConnectionCentre, MergesEqualJobsAndKeepsTheLimit) {
    Centre c;
    c.centre.SetLimit([] { return 2; });
    std::vector<std::shared_ptr<TestJob>> jobs;
    // With a limit of 2, jobs[0] and jobs[2] take the slots of the jobs without an entry, jobs[1]
    // is dropped, jobs[3] waits, and jobs[4] counts under "modem".
    for (const std::uint32_t account : {1, 1, 2, 3, 4}) {
        jobs.push_back(std::make_shared<TestJob>(account));
        if (account == 4) jobs.back()->SetStatus([](auto& status) { status.entry = "modem"; });
        c.centre.Add(jobs.back());
    }
    c.main.Drain();
    EXPECT_EQ(c.centre.Jobs().size(), 4u); // the second check of account 1 vanished
    EXPECT_TRUE(jobs[0]->IsBusy() && jobs[2]->IsBusy());
    EXPECT_TRUE(jobs[4]->IsBusy()) << "another line has a limit of its own";
    EXPECT_EQ(jobs[3]->State(), JobState::Queued);
    jobs[0]->Release();
    c.DrainUntil([&] { return jobs[3]->IsBusy(); });
    EXPECT_EQ(jobs[0]->State(), JobState::Finished);
}

TEST(ConnectionCentre, AFailureStaysInSightForAWhile) {
    Centre c;
    const auto job = std::make_shared<TestJob>(1);
    c.centre.Add(job);
    c.main.Drain();
    c.centre.Disconnect(*job, DisconnectKind::Abort);
    c.DrainUntil([&] { return job->State() == JobState::EndedEarly; });
    c.main.Drain();
    ASSERT_EQ(c.centre.Jobs().size(), 1u);
    ASSERT_TRUE(c.centre.NextUpdate());
    // The clock moves by exactly kShowFailure, so the failure must go at that moment, not later.
    c.clock.Advance(ConnectionCentre::kShowFailure);
    c.centre.Update();
    EXPECT_TRUE(c.centre.Jobs().empty());
}

TEST(ConnectionCentre, ShutdownEndsRunningAndWaitingJobs) {
    const auto running = std::make_shared<TestJob>(1), waiting = std::make_shared<TestJob>(2);
    {
        Centre c;
        c.centre.SetLimit([] { return 1; });
        c.centre.Add(running);
        c.centre.Add(waiting);
        c.main.Drain();
    }
    EXPECT_TRUE(running->HasEnded() && waiting->HasEnded());
    EXPECT_EQ(running.use_count(), 1); // no reference is left
    // A job may outlive its centre, so a late status change must still work.
    running->SetStatus([](auto& status) { status.text = "late"; });
}

TEST(ConnectionCentre, ALastingSessionIsExemptFromTheLimitAndKeepsItsLog) {
    struct Session final : TestJob {
        using TestJob::TestJob;
        bool IsLasting() const override { return true; }
    };
    Centre c;
    c.centre.SetLimit([] { return 1; });
    const auto check = std::make_shared<TestJob>(1);
    // Same kind as the check, which already fills the limit of 1, so it starts only because it is
    // lasting.
    const auto session = std::make_shared<Session>(2);
    EXPECT_FALSE(session->StartTime());
    c.centre.Add(check);
    c.centre.Add(session);
    c.main.Drain();
    EXPECT_EQ(session->StartTime(), c.clock.NowSeconds());
    PostLogEvent({.task = session->Number(), .text = "connected"});
    EXPECT_EQ(session->LogLines().size(), 1u);
    EXPECT_TRUE(check->LogLines().empty());
}

TEST(ProgressMeter, MovesWithinAMessage) {
    platform::FakeClock clock(std::chrono::sys_days(std::chrono::year(2026) / 1 / 1));
    TestJob job(1);
    ProgressMeter meter(job, clock);
    meter.Expect(2, 9000);
    meter.BeginMessage(5000, 6000);
    meter.Advance(1000);
    EXPECT_EQ(job.GetStatus().done, 0u) << "too soon to publish";
    clock.Advance(2s);
    meter.Advance(1000);
    const auto status = job.GetStatus();
    // The estimate of 5000 gave way to the real 6000: 9000 - 5000 + 6000 = 10000.
    EXPECT_EQ(status.total, 10'000u);
    EXPECT_EQ(status.currentSize, 6000u);
    EXPECT_EQ(status.currentDone, 2000u);
    EXPECT_EQ(status.bytesPerSecond, 1000u);
    // 2000 bytes in 2 s make 1000 per second, and the remaining 8000 take 8 s.
    EXPECT_EQ(status.timeLeft, 8s);
    meter.EndMessage();
    meter.BeginMessage(4000, 4000);
    // The clock has not moved, but the last message is published at once.
    EXPECT_EQ(job.GetStatus().done, 6000u);
    EXPECT_EQ(job.GetStatus().messages, 2u);
}

}
}
