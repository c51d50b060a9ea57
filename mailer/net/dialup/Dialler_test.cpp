#include "net/dialup/Dialler.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "core/StoredFiles.h"
#include "net/dialup/TestNmcli.h"
#include "support/TestData.h"
#include "support/TestStore.h"
#include "support/WaitUntil.h"

namespace mailer::dialup {
namespace {

namespace fs = std::filesystem;
using namespace AccountProperty;
using testing::ElementsAre;
using testing::HasSubstr;

struct Dialling : TestStore, UserPrompts {
    struct Job : TMailConnectionCentreTask {
        Job(std::uint32_t account, fs::path calls)
            : TMailConnectionCentreTask(account, "Ann"), calls_(std::move(calls)) {}
        std::string_view Kind() const override { return "test"; }
        void Run(std::stop_token) override {
            std::ofstream(calls_, std::ios::app) << "run\n";
            SetState(JobState::Finished);
        }
        const fs::path calls_;
    };

    void SetUp() override {
        TestStore::SetUp();
        WriteScriptedNmcli(folder / "nmcli");
        ann->Set(OwnConnection, true);
        ann->Set(UseDialUp, true);
        ann->Set(DialUpName, "my:isp");
        ann->Set(HangUpAfterCheck, true);
        ann->Set(DialUpHold, 1);
        centre.SetWatcher([this] { dialler.JobsChanged(); });
    }
    Answer Ask(const Prompt& prompt, bool&) override {
        told.push_back(prompt.text);
        return answer;
    }
    std::string Calls() { return ReplaceAll(PlainFiles().Read(folder / "calls").ValueOr({}), "\n", ","); }
    void Await(const std::function<bool()>& condition) {
        EXPECT_TRUE(WaitUntil([&] { return test.context.mainQueue.Drain(), condition(); })) << Calls();
    }
    std::shared_ptr<Job> RunJob() {
        const auto job = std::make_shared<Job>(ann->Number(), folder / "calls");
        centre.Add(job);
        Await([&] { return job->HasEnded(); });
        return job;
    }

    const TestFolder folder;
    Answer answer = Answer::Retry;
    std::vector<std::string> told;
    Settings settings;
    ConnectionCentre centre{test.context.mainQueue, test.context.clock};
    Dialler dialler{centre, store.Accounts(), settings, *this, NetworkManager(folder / "nmcli")};
};

TEST_F(Dialling, AJobDialsRetriesRunsAndHangsUp) {
    std::ofstream(folder / "busy") << "1\n";
    ann->Set(Redials, 0);
    RunJob();
    Await([&] { return Calls() == "up ,up ,run,down,"; });
    EXPECT_THAT(told, ElementsAre("Error 4. The line is busy"));
}

TEST_F(Dialling, QuietModeGivesUpAfterTheLastAttemptAndReportsIt) {
    std::ofstream(folder / "busy") << "1\n2\n3\n";
    ann->Set(Redials, 1);
    settings.Set<"RAS Automatic">(true);
    EXPECT_THAT(RunJob()->GetStatus().error, HasSubstr("busy"));
    dialler.Shutdown();
    EXPECT_EQ(Calls(), "up ,up ,");
    EXPECT_THAT(told, ElementsAre());
}

TEST_F(Dialling, AConnectionOfAnotherProgramIsUsedAndLeftUp) {
    std::ofstream(folder / "state") << "activated";
    settings.Set<"RAS Always Auto Disconnect">(true);
    RunJob();
    dialler.Shutdown();
    EXPECT_EQ(Calls(), "run,");
}

TEST_F(Dialling, AnUnknownEntryIsReportedButAnAbsentNetworkManagerIsNoObstacle) {
    ann->Set(DialUpName, "gone");
    ann->Set(UseExistingDialUp, true);
    EXPECT_EQ(RunJob()->State(), JobState::EndedEarly);
    EXPECT_THAT(told, ElementsAre(HasSubstr("Could not dial the entry \"gone\"")));
    fs::remove(folder / "nmcli");
    EXPECT_EQ(RunJob()->State(), JobState::Finished);
}

TEST_F(Dialling, AMissingPasswordIsAskedForAndNeverAnArgument) {
    std::ofstream(folder / "locked");
    ann->Set(Redials, 0);
    ann->Set(HangUpAfterCheck, false);
    dialler.askDialCredentials = [](auto&, auto&) {
        return Dialler::Credentials{{false, "ann", "sec ret"}, true};
    };
    RunJob();
    EXPECT_THAT(Calls(), testing::MatchesRegex("up ,user ann,up pppoe.password:sec.*ret,user own,run,"));
    EXPECT_THAT(*PlainFiles().Read(folder / "arguments"), testing::Not(HasSubstr("sec")));
    EXPECT_EQ(ann->GetSecret(DialUpPassword), "sec ret");
    dialler.SetAutoDisconnect(true);
    Await([&] { return Calls().ends_with("down,"); });
}

TEST_F(Dialling, PeriodicChecksThatMayNotDialRunOnlyWhileOnline) {
    ann->Set(NeverDial, true);
    int checks = 0;
    dialler.IfCanCheckAutomatically(*ann, [&] { checks += 1; });
    ann->Set(HangUpAfterCheck, false);
    RunJob();
    dialler.IfCanCheckAutomatically(*ann, [&] { checks += 10; });
    Await([&] { return checks >= 10; });
    EXPECT_EQ(checks, 10);
}

}
}
