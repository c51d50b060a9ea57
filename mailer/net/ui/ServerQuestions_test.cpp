#include "net/ui/ServerQuestions.h"

#include <gtest/gtest.h>

#include "support/TestContext.h"
#include "support/net/ScriptedServer.h"

namespace mailer {
namespace {

struct Person final : UserPrompts {
    Answer Ask(const Prompt&, bool& checked) override {
        ++questions;
        checked = remembers;
        return answer;
    }
    Answer answer = Answer::Yes;
    bool remembers = false;
    int questions = 0;
};

TEST(ServerQuestions, AnAcceptedCertificateCountsForItsOwnHostOnly) {
    TestContext test;
    std::filesystem::create_directories(test.context.dataFolder);
    Person person;
    const auto startProgram = [&] {
        return std::make_shared<ServerQuestions>(test.mainQueue, person, test.files, test.context.dataFolder);
    };
    auto trust = startProgram();
    const net::testing::TestAuthority unknown;
    const auto connects = [&](const std::string& host, const net::testing::Identity& identity) {
        net::testing::ScriptedServer server("TLS\nSILENCE", identity);
        net::Connection connection({.host = "127.0.0.1", .port = server.Port(), .trust = trust});
        return connection.Open() && connection.StartTls(host);
    };
    const auto both = unknown.Issue({"a.example", "b.example"});
    EXPECT_TRUE(connects("a.example", both));
    person.remembers = true;
    ASSERT_EQ(trust->Ask({.host = "c.example", .certificates = {unknown.Der()}}), net::TrustAnswer::Once);

    person.answer = Answer::No;
    person.questions = 0;
    EXPECT_TRUE(connects("A.example", both));
    EXPECT_EQ(person.questions, 0);
    EXPECT_FALSE(connects("b.example", both)) << "the same certificate, another host";
    EXPECT_FALSE(connects("a.example", unknown.Issue({"a.example"}))) << "the same host, another certificate";
    EXPECT_FALSE(connects("c.example", unknown.Issue({"c.example"}))) << "issued by an accepted certificate";
    EXPECT_EQ(person.questions, 3);

    trust = startProgram();
    EXPECT_FALSE(connects("a.example", both));
    EXPECT_TRUE(trust->IsAccepted("c.example", unknown.Der()));
}

}
}
