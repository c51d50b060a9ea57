/*
 * Plays scripted servers against ChangeServerPassword and compares both its result and how far
 * each script got.
 */
#include "settings/account/PasswordService.h"

#include <gtest/gtest.h>

#include "support/net/ScriptedServer.h"

namespace mailer {
namespace {

TEST(PasswordService, SendsPasswordsOnlyToAVerifiedServer) {
    // The lower-case greeting with a second word also covers how ReadOk compares.
    const std::string secured = "S: ok hello\nC: STARTTLS\nS: OK\nTLS\n";
    const struct {
        const char* what;
        std::string script;
        bool succeeds;
        const char* certifiedHost = "localhost";
    } kCases[] = {
        {"accepted", secured + "C: PASSWORD (mail) ann*old*new\nS: OK\nC: quit\nS: OK\n", true},
        {"refused", secured + "C: PASSWORD *\nS: NO\n", false},
        {"another greeting", "S: OKAY\n", false},
        {"no STARTTLS", "S: OK\nC: STARTTLS\nS: NO\n", false},
        {"an endless reply", "S: OK " + std::string(2000, 'x') + "\n", false},
        {"another host's certificate", secured + "C: PASSWORD *\nS: OK\n", false, "other.example"},
    };
    const net::testing::TestAuthority authority;
    for (const auto& each : kCases) {
        net::testing::ScriptedServer server(each.script, authority.Issue({each.certifiedHost}));
        const Status changed = ChangeServerPassword(
            {.host = "localhost", .port = server.Port(), .authorityFile = authority.File()},
            {"ann", "old", "ann", "new"}, [](TextId) {});
        EXPECT_EQ(bool(changed), each.succeeds) << each.what;
        // With the wrong certificate the client stops before PASSWORD, so the server is left
        // waiting for a line of its script and reports a problem. The other scripts run to their
        // end, even where the change fails.
        EXPECT_EQ(server.Problem().empty(), each.certifiedHost == std::string("localhost")) << each.what;
    }
    // The options can stay at their defaults, because the line break is rejected before a
    // connection is opened.
    const Status injected = ChangeServerPassword({}, {"ann", "old", "ann", "new\r\nquit"}, [](TextId) {});
    EXPECT_EQ(injected.error().kind, ErrorKind::Invalid);
}

}
}
