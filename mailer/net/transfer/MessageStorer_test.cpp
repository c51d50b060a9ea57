#include "net/transfer/MessageStorer.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "support/TestStore.h"

namespace mailer {
namespace {

using Arrivals = TestStore;

struct Hook final : ArrivalHook {
    std::function<void(IncomingMessage&)> before = [](IncomingMessage&) {};
    std::function<void(ArrivedMessage&)> after = [](ArrivedMessage&) {};
    void BeforeStore(IncomingMessage& message) override { before(message); }
    void AfterStore(std::span<ArrivedMessage> messages) override { std::ranges::for_each(messages, after); }
};

MessageStorer::Arrived Fetched(int number, const std::string& uidl) {
    MessageStorer::Arrived arrived{number, NewMessage::FromBytes("Subject: x\r\n\r\n"), uidl, uidl, true};
    arrived.message.serverId = uidl;
    return arrived;
}

TEST_F(Arrivals, HooksDropRedirectAndFilter) {
    const Ref<FolderHandle> inbox = Folders().Inbox()->Handle(),
                            junk = (*store.MakeFolder("Junk", store.Root()))->Handle();
    ActionRegistry actions;
    std::vector<std::string> filtered;
    actions.Arrivals().Register(ArrivalStage::Filters, [&](TUser&, std::stop_token) {
        auto hook = std::make_unique<Hook>();
        hook->before = [](IncomingMessage& incoming) { EXPECT_NE(incoming.message.serverId, "virus"); };
        hook->after = [&](ArrivedMessage& arrived) {
            filtered.emplace_back(
                (*inbox->OpenBase()->GetMessage(arrived.number))->Get(MessageField::ServerId));
        };
        return hook;
    });
    actions.Arrivals().Register(ArrivalStage::AntiVirus, [&](TUser&, std::stop_token) {
        auto hook = std::make_unique<Hook>();
        hook->before = [&](IncomingMessage& incoming) {
            const std::string& id = incoming.message.serverId;
            if (id == "unchecked") throw std::runtime_error("the checker failed");
            incoming.handled = id == "virus";
            incoming.skipRules = id == "spam";
            if (id == "spam") incoming.folder = junk;
        };
        return hook;
    });
    MessageStorer storer(actions, ann, inbox, {}, {});
    int number = 0;
    for (const char* uidl : {"virus", "unchecked", "spam", "good"}) storer.Add(Fetched(++number, uidl));
    EXPECT_EQ(storer.Finish().failed, 1);
    EXPECT_EQ(storer.TakeDeletions(), (std::vector{1, 3, 4}));
    EXPECT_EQ(filtered, std::vector<std::string>{"good"});
    EXPECT_EQ(inbox->GetCounts().total, 1);
    ASSERT_EQ(junk->GetCounts().total, 1);
    EXPECT_EQ((*junk->OpenBase()->GetMessage(1))->GetReceiver(), ann->GetAccountId());
}

TEST_F(Arrivals, WhatAStoppedSessionDidNotFilterIsFilteredOnceByTheNext) {
    const Ref<FolderHandle> inbox = Folders().Inbox()->Handle();
    ActionRegistry actions;
    int filtered = 0;
    actions.Arrivals().Register(ArrivalStage::Filters, [&](TUser&, std::stop_token) {
        auto hook = std::make_unique<Hook>();
        hook->after = [&](ArrivedMessage&) { ++filtered; };
        return hook;
    });
    std::stop_source stopped;
    stopped.request_stop();
    MessageStorer(actions, ann, inbox, {}, stopped.get_token()).Add(Fetched(1, "a"));
    EXPECT_EQ(filtered, 0);
    for (int session = 0; session < 2; ++session) {
        MessageStorer(actions, ann, inbox, {}, {}).Finish();
        EXPECT_EQ(filtered, 1);
    }
}

// After a synchronisation, the server may send once more what the user has filed.
TEST_F(Arrivals, AMessageThatAnotherFolderHasIsNoNewMail) {
    const Ref<FolderHandle> inbox = Folders().Inbox()->Handle(), filed = Folder("Filed").Handle();
    ActionRegistry actions;
    for (const bool isThere : {false, true}) {
        MessageStorer storer(actions, ann, isThere ? inbox : filed, {}, {});
        MessageStorer::Arrived arrived = Fetched(1, "a");
        if (isThere) arrived.present = 1, arrived.presentIn = filed;
        storer.Add(std::move(arrived));
        EXPECT_EQ(storer.Finish().stored, isThere ? 0 : 1);
    }
    EXPECT_EQ(inbox->GetCounts().total, 0);
    EXPECT_EQ(filed->GetCounts().total, 1);
}

}
}
