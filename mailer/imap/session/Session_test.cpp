#include "imap/session/Session.h"

#include <gtest/gtest.h>

#include "store/config/Settings.h"
#include "support/TestOffice.h"

namespace mailer::imap {
namespace {

using Session = TImapConnectionCentreMailTask;

// It has been listed in an earlier run.
struct KnownInbox final : Mailbox {
    std::string RawName() const override { return "INBOX"; }
    std::string DisplayName() const override { return "Inbox"; }
    std::uint32_t UidValidity() const override { return 7; }
    Result<bool> OnSelected(const MailboxState&) override { return true; }
    bool HasFlagsOf(std::uint64_t) const override { return true; }
    void OnPresence(Presence) override {}
    Status OnChanged(std::span<const FlagReply>, std::span<const Uid>) override { return {}; }
};

struct Folders final : SessionOwner {
    void OnLoggedIn() override {}
    void OnRefreshDue() override {}
    void OnOutOfStep(const std::shared_ptr<Mailbox>&) override {}
    void OnFlagsUnknown(const std::shared_ptr<Mailbox>&) override {}
    std::shared_ptr<Mailbox> Inbox() override { return inbox; }
    std::vector<std::shared_ptr<Mailbox>> Shown() override { return {}; }
    void OnCheckDue(const std::shared_ptr<Mailbox>&) override {}
    void OnOutdated() override { isOutdated = true; }

    const std::shared_ptr<Mailbox> inbox = std::make_shared<KnownInbox>();
    std::atomic<bool> isOutdated = false;
};

const std::string kLogin = "S: * OK [CAPABILITY IMAP4rev1]\nC: 00001 LOGIN \"ann\" ";

// Otherwise it would go on sending the old password, also to another provider's server.
TEST(ImapSession, EndsWhenTheAccountIsEditedBeforeALoginHasWorked) {
    TestContext test;
    Office office(test);
    office.account->Set(AccountProperty::Protocol, static_cast<int>(MailProtocol::Imap));
    const std::string refusal = kLogin + "\"secret\"\nS: 00001 NO LOGIN failed.";
    net::testing::ScriptedServer server({refusal, refusal}), other("");
    office.account->Set(AccountProperty::ImapPort, server.Port());
    const auto folders = std::make_shared<Folders>();
    const auto session = std::make_shared<Session>(
        office.context, office.account, folders, SessionTiming{.firstRetry = std::chrono::milliseconds(20)});
    office.centre.Add(session);
    ASSERT_TRUE(WaitUntil([&] {
        test.mainQueue.Drain();
        return session->IsReconnecting();
    }));
    EXPECT_FALSE(session->IsOutdated());
    office.account->SetPassword("new");
    office.account->Set(AccountProperty::ImapPort, other.Port());
    EXPECT_TRUE(session->IsOutdated());
    EXPECT_TRUE(WaitUntil([&] { return session->HasEnded() && folders->isOutdated; }));
    EXPECT_EQ(session->GetStatus().error, "");
}

// Users often switch the proxy on because they cannot reach the server without it.
TEST(ImapSession, KeepsItsTasksWhenTheProxyChanges) {
    struct Noop final : TImapCmdTask {
        Noop() : TImapCmdTask({TextId(), 1}) {}
        Status Run(TImapThread& connection) override {
            const auto reply = connection.Execute(TImapRfcCommand("NOOP"));
            return reply ? Status() : reply.error();
        }
    };
    TestContext test;
    Office office(test);
    Settings settings;
    office.context.network = {.settings = &settings, .secrets = &test.context.secrets};
    const std::string login = kLogin + "\"secret\"\nS: 00001 OK [CAPABILITY IMAP4rev1]\n";
    net::testing::ScriptedServer server(
        {login + "C: * LOGOUT\nCLOSE", login + "CUT", login + "C: 00002 NOOP\nS: 00002 OK\nSILENCE"});
    office.account->Set(AccountProperty::Protocol, static_cast<int>(MailProtocol::Imap));
    office.account->Set(AccountProperty::ImapPort, server.Port());
    const auto session = std::make_shared<Session>(
        office.context, office.account, std::make_shared<Folders>(),
        SessionTiming{.firstRetry = std::chrono::hours(1), .longestRetry = std::chrono::hours(1)});
    const auto waitUntil = [&](const std::function<bool()>& isTrue) {
        return WaitUntil([&] {
            test.mainQueue.Drain();
            return isTrue();
        });
    };
    office.centre.Add(session);
    ASSERT_TRUE(waitUntil([&] { return session->IsConnected(); }));
    settings.Set<"SOCKS Proxy Host">("proxy.test"); // The test server is local, so it is not used.
    session->FollowProxy();
    settings.Set<"SOCKS Proxy Enabled">(true);
    session->FollowProxy();
    ASSERT_TRUE(waitUntil([&] { return session->IsReconnecting(); }));

    const auto task = std::make_shared<Noop>();
    std::atomic<bool> isDone = false;
    task->onDone = [&](const Status& outcome) { isDone = bool(outcome); };
    ASSERT_TRUE(session->AddCommandTask(task));
    settings.Set<"SOCKS Proxy Enabled">(false);
    session->FollowProxy();
    EXPECT_TRUE(waitUntil([&] { return isDone.load(); }));
    office.centre.Disconnect(*session, DisconnectKind::Abort);
    EXPECT_TRUE(waitUntil([&] { return session->HasEnded(); }));
    EXPECT_EQ(server.Problem(), "");
}

TEST(ImapSession, GoesOnWhenItStoresWhatTheUserHasTyped) {
    TestContext test;
    Office office(test);
    office.account->Set(AccountProperty::Protocol, static_cast<int>(MailProtocol::Imap));
    office.account->SetPassword("");
    office.context.askLogin = [](const LoginQuestion& question) {
        return LoginAnswer{{question.known.user, "typed"}, true};
    };
    net::testing::ScriptedServer server(kLogin + "\"typed\"\nS: 00001 OK [CAPABILITY IMAP4rev1]\nSILENCE");
    office.account->Set(AccountProperty::ImapPort, server.Port());
    const auto session =
        std::make_shared<Session>(office.context, office.account, std::make_shared<Folders>());
    office.centre.Add(session);
    EXPECT_TRUE(WaitUntil([&] {
        test.mainQueue.Drain();
        return session->IsConnected();
    }));
    EXPECT_EQ(office.account->GetPassword(), "typed");
    EXPECT_FALSE(session->IsOutdated());
    office.centre.Disconnect(*session, DisconnectKind::Abort);
    EXPECT_TRUE(session->IsEnding());
    EXPECT_TRUE(WaitUntil([&] { return session->HasEnded(); }));
}

}
}
