#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "crypto/Hash.h"
#include "net/biometrics/BioApi.h"
#include "net/biometrics/BioLogin.h"
#include "net/pop3/Pop3Session.h"
#include "net/smtp/SmtpSession.h"
#include "support/net/ScriptedServer.h"

namespace mailer::net {
namespace {

using namespace std::chrono_literals;
using ::testing::HasSubstr;

struct Biometrics : ::testing::Test {
    void TearDown() override { UnloadBioApi(); }

    // The lines of a login with the record that consists of this letter.
    static std::string Sent(char letter) {
        const std::string text = crypto::Base64(std::string(400, letter));
        return "C: AUTH X-BIO YW5uADQwMA==\nC: " + text.substr(0, 498) + "\nC: " + text.substr(498) + '\n';
    }

    // Returns the error of opening the session.
    template <class Session, class Options>
    std::string Open(const std::string& script, Security security = Security::Tls) {
        testing::ScriptedServer server(script, authority.Issue({"localhost"}));
        Options options;
        options.connection.host = "localhost";
        options.connection.port = server.Port();
        options.connection.authorityFile = authority.File();
        options.security = security;
        options.login = {"ann", ""};
        options.biometrics = login;
        const Status opened = Session(options).Open();
        EXPECT_EQ(server.Problem(), "");
        return opened ? "" : opened.error().text;
    }
    std::string OpenPop(const std::string& script, Security security = Security::Tls) {
        return Open<TPopSession, Pop3Options>(script, security);
    }

    testing::TestAuthority authority;
    platform::FakeClock clock{platform::SystemTime()};
    const std::shared_ptr<BioLogin> login = std::make_shared<BioLogin>(BioLogin{"Thumb", 1, 5min, clock});
};

TEST_F(Biometrics, ALibraryWithoutTheEntryPointsIsAbsent) {
    EXPECT_FALSE(LoadBioApi("libm.so.6"));
    EXPECT_FALSE(LoadBioApi(TEST_READER));
    EXPECT_TRUE(GetBioReaders().empty());
    EXPECT_FALSE(CaptureBioRecord("Thumb"));
}

TEST_F(Biometrics, AnAcceptedRecordIsReusedUntilItExpires) {
    ASSERT_TRUE(LoadBioApi(TEST_READER));
    EXPECT_THAT(GetBioReaders(), ::testing::ElementsAre("Thumb"));
    const std::string pop = "S: +OK\nC: CAPA\nS: -ERR\nC: AUTH\nS: +OK\nS: X-BIO\nS: .\n";
    EXPECT_THAT(OpenPop(pop, Security::Plain), HasSubstr("encrypted"));
    EXPECT_THAT(OpenPop("TLS\nS: +OK\nC: CAPA\nS: -ERR\nC: AUTH\nS: +OK\nS: PLAIN\nS: ."),
                HasSubstr("does not support"));
    EXPECT_THAT(OpenPop("TLS\n" + pop + Sent('a') + "S: +\nS: +\nS: -ERR wrong finger"),
                HasSubstr("wrong finger"));
    EXPECT_EQ(OpenPop("TLS\n" + pop + Sent('b') + "S: +\nS: +\nS: +OK"), "");

    const std::string smtp = "TLS\nS: 220 hi\nC: EHLO *\nS: 250-hi\nS: 250 AUTH X-BIO\n",
                      accepted = "S: 334 \nS: 334 \nS: 235 ok";
    EXPECT_EQ((Open<TSmtpSession, SmtpOptions>(smtp + Sent('b') + accepted)), "");
    clock.Advance(6min);
    EXPECT_EQ((Open<TSmtpSession, SmtpOptions>(smtp + Sent('c') + accepted)), "");
}

}
}
