#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "core/Log.h"
#include "support/ImapEngine.h"
#include "support/TestContext.h"
#include "support/WaitUntil.h"
#include "support/net/FaultyLink.h"
#include "support/net/ImapServer.h"
#include "support/net/ProviderServer.h"

namespace mailer::imap {

using namespace std::chrono_literals;
using net::testing::ImapServer;
using net::testing::ProviderServer;
using ::testing::HasSubstr;
using ::testing::Not;

// An account that reaches its server through a link that can be broken. The parameter names the server.
class ImapClient : public ::testing::TestWithParam<const char*> {
protected:
    void TearDown() override { engine.reset(); }
    void Connect(std::uint16_t serverPort) {
        link.emplace(serverPort);
        TakeNotices();
        Start();
    }

    // Starts the program, or starts it again on the same data.
    void Start() {
        engine.reset();
        queue.emplace();
        context.emplace(test.context.dataFolder, test.files, test.secrets, test.clock, *queue);
        const auto ruleFlags = [this](const FolderHandle& folder, std::stop_token stop) {
            return GetRuleFlags(folder, std::move(stop));
        };
        engine.emplace(*context, authorityFile, ruleFlags,
                       SessionTiming{.firstRetry = 20ms,
                                     .beforeIdle = 20ms,
                                     .beforeInbox = 200ms,
                                     .keepAlive = 100ms,
                                     .unanswered = 400ms,
                                     .checkShown = 400ms,
                                     .afterRefusal = 200ms});
        Configure(Account(), link->Port());
    }
    static void Configure(TUser& account, std::uint16_t port) {
        account.Set(AccountProperty::MailServer, "127.0.0.1");
        account.Set(AccountProperty::ImapPort, port);
        account.Set(AccountProperty::ReceiveConnection, 0);
        account.Set(AccountProperty::PlainLoginAllowed, true);
        account.SetUserName(ImapServer::kUser);
        account.SetPassword(ImapServer::kPassword);
    }
    // Adds an account on another server.
    Ref<TUser> AddBob(std::uint16_t port) {
        const Ref<TUser> bob = *engine->store.AddAccount("Bob");
        bob->Set(AccountProperty::Protocol, static_cast<int>(MailProtocol::Imap));
        Configure(*bob, port);
        engine->service->Update();
        return bob;
    }

    // What the program learns about the rules for new mail in a folder. Called on worker threads.
    virtual std::optional<unsigned> GetRuleFlags(const FolderHandle& folder, std::stop_token) {
        return rulesApplyEverywhere || folder.DisplayName().ends_with("Inbox") ? incomingRuleFlags
                                                                               : std::nullopt;
    }

    TUser& Account() { return *engine->account; }
    TMailFolder& Inbox() { return *engine->Tree().Inbox(); }
    // Creates and subscribes to a mailbox as another client would, and returns its folder.
    TMailFolder& Mailbox(const std::string& name) {
        Other("create('" + name + "')");
        const Status listed = engine->Run(MakeListFoldersTask(""));
        TMailFolder* folder = FindImapFolder(engine->Tree(), name);
        if (!folder) throw std::runtime_error(listed ? name + " was not listed" : listed.error().text);
        return *folder;
    }

    // Runs a script that acts as another client.
    virtual std::string Other(const std::string& script) = 0;
    std::string OnServer(const std::string& mailbox) { return Other("show('" + mailbox + "')"); }
    // Returns the local copy in the form of OnServer.
    static std::string Local(const TMailFolder& folder) {
        std::vector<std::string> rows;
        EXPECT_TRUE(folder.Handle()->OpenBase()->ForEach(
            {.exclude = MessageFlag::GoneFromServer}, [&](const MessageRow& row) {
                const MessageRecord& record = row.Record();
                rows.push_back(row.Display(MessageField::RawSubject) + ":" +
                               (record.Is(MessageFlag::Replied) ? "A" : "") + (record.colour ? "C" : "") +
                               (record.Live() ? "" : "D") + (record.Is(MessageFlag::Flagged) ? "F" : "") +
                               (record.Unread() ? "" : "S"));
                return true;
            }));
        std::ranges::sort(rows);
        return Join(rows, " ");
    }
    std::string Synced(const TMailFolder& folder) {
        const Status synced = engine->Sync(folder);
        return synced ? Local(folder) : synced.error().text;
    }
    // Returns the messages whose subjects begin with this text.
    static std::vector<MessageNumber> Find(const TMailFolder& folder, std::string_view subject = {}) {
        std::vector<MessageNumber> numbers;
        EXPECT_TRUE(folder.Handle()->OpenBase()->ForEach({}, [&](const MessageRow& row) {
            if (row.Display(MessageField::RawSubject).starts_with(subject))
                numbers.push_back(row.Record().number);
            return true;
        }));
        return numbers;
    }

    ActionResult Set(TMailFolder& folder, std::string_view subject, const MessageValues& values) {
        return engine->Run(engine->actions.SetValues(folder, Find(folder, subject), values));
    }
    ActionResult Move(TMailFolder& from, TMailFolder& to, std::string_view subject = {}) {
        return engine->Run(
            engine->actions.CreateMsgCopyAction(from, to, Find(from, subject), {.move = true}));
    }
    ActionResult MoveByHand(TMailFolder& from, TMailFolder& to, std::string_view subject) {
        const auto move = engine->actions.CreateMsgCopyAction(from, to, Find(from, subject), {.move = true});
        move->askUser = [](const std::string&) { return true; };
        return engine->Run(move);
    }
    // As opening the message does. The caller looks up the folder, because only this thread may do that.
    Status FetchText(const TMailFolder& folder, MessageNumber number) {
        return engine->OnWorker(
            [&] { return engine->service->GetRemoteParts()->FetchText(*folder.Handle(), number); });
    }
    ::testing::AssertionResult Eventually(const std::function<bool()>& condition) {
        return WaitUntil([&] {
            queue->Drain();
            return condition();
        });
    }
    // Disconnects, and allows no connection but those that the user asks for.
    void GoOffline() {
        Account().Set(AccountProperty::ImapConnectMode, 4);
        engine->service->Disconnect(Account());
        ASSERT_TRUE(Eventually([&] { return !engine->service->IsConnected(Account()); }));
    }

    TestContext test;
    std::filesystem::path authorityFile;
    std::optional<net::testing::FaultyLink> link;
    std::optional<unsigned> incomingRuleFlags;
    bool rulesApplyEverywhere = false;
    std::optional<platform::RequestQueue> queue;
    std::optional<StoreContext> context;
    std::optional<ImapEngine> engine;
};

// With a real server.
class Imap : public ImapClient {
protected:
    void SetUp() override {
        MAILER_NEEDS_SERVER(GetParam());
        server.emplace(GetParam());
        authorityFile = server->AuthorityFile();
        Connect(server->Port());
    }
    std::string Other(const std::string& script) override { return server->Python(script); }

    std::optional<ImapServer> server;
};

// With a stand-in for the server of a large provider.
class Provider : public ImapClient {
protected:
    void SetUp() override {
        server.emplace(GetParam());
        Connect(server->ImapPort());
    }
    std::string Other(const std::string& script) override { return server->Python(script); }

    std::optional<ProviderServer> server;
};

}
