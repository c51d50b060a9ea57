#include "imap/session/ImapConnection.h"

#include <gtest/gtest.h>

#include "support/net/ScriptedServer.h"

namespace mailer::imap {
namespace {

// Writes down what the connection reports: "20=8" for flags, "-20" for an expunge.
struct Recorder final : Mailbox {
    std::string RawName() const override { return "Box"; }
    std::string DisplayName() const override { return "Box"; }
    std::uint32_t UidValidity() const override { return 7; }
    Result<bool> OnSelected(const MailboxState&) override { return isComplete; }
    bool HasFlagsOf(std::uint64_t) const override { return false; }
    void OnPresence(Presence) override {}
    Status OnChanged(std::span<const FlagReply> flags, std::span<const Uid> expunged) override {
        for (const FlagReply& reply : flags)
            seen += std::to_string(reply.uid) + "=" + std::to_string(reply.flags) + " ";
        for (const Uid uid : expunged) seen += "-" + std::to_string(uid) + " ";
        return {};
    }

    std::string seen;
    bool isComplete = true;
};

// The start of each conversation: the connection opens and selects a mailbox with three messages.
const std::string kSelect = R"(
    S: * PREAUTH
    C: 00001 CAPABILITY
    S: 00001 OK
    C: 00002 SELECT "Box"
    S: * 3 EXISTS
    S: * OK [UIDVALIDITY 7]
    S: 00002 OK)";

TEST(ImapConnection, ChangesReachTheRightMessages) {
    const struct {
        const char* responses;
        const char* seen;
        bool needsListing;
    } cases[] = {
        {"S: * 2 FETCH (UID 20)\nS: * 3 FETCH (UID 30)\nS: * 2 EXPUNGE\nS: * 2 FETCH (FLAGS (\\Seen))",
         "30=8 -20 ", false},
        // The numbers shift even if the expunged message is unknown.
        {"S: * 2 FETCH (UID 20)\nS: * 3 FETCH (UID 30)\nS: * 1 EXPUNGE\nS: * 2 FETCH (FLAGS (\\Flagged))",
         "30=2 ", true},
        {"S: * 1 FETCH (FLAGS (\\Deleted))", "", true},
        {"S: * 3 FETCH (UID 30)\nS: * 9 EXPUNGE\nS: * 3 EXPUNGE", "-30 ", true},
        {"S: * 4 EXISTS", "", true},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.responses);
        net::testing::ScriptedServer server(kSelect + "\nC: 00003 NOOP\n" + each.responses + R"(
            S: 00003 OK
            C: 00004 EXAMINE "Box"
            S: 00004 OK [READ-ONLY]
            C: 00005 CLOSE
            S: 00005 OK)");
        {
            const auto mailbox = std::make_shared<Recorder>();
            TImapThread connection({{.host = "127.0.0.1", .port = server.Port()}, net::Security::Plain});
            ASSERT_TRUE(connection.GetClient().Open() && connection.Select(mailbox));
            EXPECT_TRUE(connection.Store({}, "+FLAGS (\\Deleted)")); // An empty list sends nothing.
            EXPECT_TRUE(connection.Execute(TImapRfcCommand("NOOP")));
            EXPECT_EQ(mailbox->seen, each.seen);
            EXPECT_EQ(connection.TakeOutOfStep(), each.needsListing);
            EXPECT_TRUE(connection.Unselect());
        }
        EXPECT_EQ(server.Problem(), "");
    }
}

TEST(ImapConnection, AListWaitsForTheReportOfAnExpungedMessage) {
    net::testing::ScriptedServer server(kSelect + R"(
        C: 00003 UID SEARCH 1:* ALL
        S: * SEARCH 10 30
        S: 00003 OK
        C: 00004 NOOP
        S: * 2 EXPUNGE
        S: 00004 OK
        C: 00005 UID SEARCH 1:* ALL
        S: * SEARCH 10 30
        S: 00005 OK)");
    {
        TImapThread connection({{.host = "127.0.0.1", .port = server.Port()}, net::Security::Plain});
        ASSERT_TRUE(connection.GetClient().Open() && connection.Select(std::make_shared<Recorder>()));
        EXPECT_EQ(connection.ListUids().ValueOr({}), (std::vector<Uid>{10, 30}));
    }
    EXPECT_EQ(server.Problem(), "");
}

TEST(ImapConnection, PollingFindsWhatAFailedListingLeft) {
    net::testing::ScriptedServer server(kSelect + R"(
        C: 00003 NOOP
        S: 00003 OK
        C: 00004 NOOP
        S: 00004 OK)");
    {
        const auto mailbox = std::make_shared<Recorder>();
        TImapThread connection({{.host = "127.0.0.1", .port = server.Port()}, net::Security::Plain});
        ASSERT_TRUE(connection.GetClient().Open() && connection.Select(mailbox));
        for (const bool isComplete : {true, false}) {
            mailbox->isComplete = isComplete;
            EXPECT_TRUE(connection.Poll());
            EXPECT_EQ(connection.TakeOutOfStep(), !isComplete);
        }
    }
    EXPECT_EQ(server.Problem(), "");
}

}
}
