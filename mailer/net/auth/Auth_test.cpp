/*
 * Tests the NTLM, RPA and SASL logins without a network. The NTLM and RPA tests build the server's
 * messages byte by byte and then damage them, to see that broken ones are refused. The SASL test
 * runs whole dialogues against a scripted server and compares what was sent and what was logged.
 * The RPA steps share one login object and have to run in the protocol's order.
 */
#include <gtest/gtest.h>

#include <deque>

#include "core/Ascii.h"
#include "core/ByteReader.h"
#include "core/Unicode.h"
#include "crypto/Hash.h"
#include "net/auth/NtlmClient.h"
#include "net/auth/Rpa.h"
#include "net/auth/Sasl.h"

namespace mailer::net {
namespace {

// Puts a zero after each character, which is UTF-16 in little-endian order for ASCII text only.
std::string Wide(std::string_view text) {
    std::string bytes;
    for (const char c : text) bytes += c, bytes += '\0';
    return bytes;
}

// Builds an NTLM challenge with a fixed part of 48 bytes: 8 + 4 + 8 + 4 + 8 + 8 + 8. The name
// follows at 48 and the info right after it, at 60 for a name of 12 bytes.
std::string Challenge(std::uint32_t flags, const std::string& name, const std::string& info) {
    std::string message("NTLMSSP\0", 8);
    ByteWriter writer(message);
    const auto field = [&](std::size_t length, std::size_t offset) {
        // The format holds the length twice, as used and as allocated.
        writer.U16(static_cast<std::uint16_t>(length));
        writer.U16(static_cast<std::uint16_t>(length));
        writer.U32(static_cast<std::uint32_t>(offset));
    };
    writer.U32(2);
    field(name.size(), 48);
    writer.U32(flags);
    writer.Bytes(BytesOfHex("0123456789ABCDEF"));
    writer.Zeros(8);
    field(info.size(), 48 + name.size());
    return message + name + info;
}

TEST(Ntlm, GivesThePublishedResponses) {
    const Status passed = NTLMSelfTest();
    EXPECT_TRUE(passed) << passed.error().text;
}

TEST(Ntlm, RefusesBrokenChallenges) {
    const std::string good = Challenge(0x880201, Wide("Domain"), "info");
    TNTLM_Client client;
    EXPECT_TRUE(client.ParseChallenge(good));
    // The info ends with the message's last byte, so even the longest of these prefixes cuts off
    // something that a field points to.
    for (std::size_t size = 0; size < good.size(); ++size)
        EXPECT_FALSE(client.ParseChallenge(good.substr(0, size))) << size;
    std::string moved = good;
    // Byte 19 is the highest byte of the name's little-endian offset, which grows from 48 to
    // 0x7F000030.
    moved[19] = '\x7F'; // the name would begin far outside
    EXPECT_FALSE(client.ParseChallenge(moved));
}

TEST(Rpa, ChecksTheServerToo) {
    EXPECT_EQ(HexOfBytes(RpaLogin::MakeToken1()),
              "601106096086480186F873010101000300"
              "0001");
    EXPECT_EQ(HexOfBytes(RpaLogin::MakeToken5()), "600100");

    const std::string mechanism = BytesOfHex("06096086480186F8730101");
    const auto framed = [&](const std::string& body) {
        // One length byte is enough below 128. The mechanism takes 11 bytes, and the bodies used
        // here have 43 and 35.
        return "\x60" + std::string(1, static_cast<char>(11 + body.size())) + mechanism + body;
    };
    const std::string realms = "one@first two@second", stamp = "20260101000000";
    // The explicit length keeps the zero inside the literal. The 4 is the length of the challenge
    // "abcd".
    const std::string token2 = framed(std::string("\3\0\4abcd", 7) + stamp + std::string(1, '\0') +
                                      static_cast<char>(realms.size()) + realms);
    RpaLogin login;
    EXPECT_FALSE(login.ParseToken2(token2.substr(0, token2.size() - 1)));
    ASSERT_TRUE(login.ParseToken2(token2));
    EXPECT_FALSE(login.SelectRealm("ann", "third"));
    // The realm is matched without regard to case. The next call names none and gets the first,
    // which replaces this choice, as the token below shows.
    ASSERT_TRUE(login.SelectRealm("ann", "SECOND"));
    ASSERT_TRUE(login.SelectRealm("ann"));
    // The name is a separate literal because its "a" would otherwise be read as part of the hex
    // escape. 9 is the length of "ann@first".
    EXPECT_NE(login.MakeToken3("0123", "secret").find(std::string("\0\x09", 2) + "ann@first"),
              std::string::npos);

    // The server's side of the sums.
    const auto md5 = [](const std::string& text) { return crypto::Hash(crypto::HashKind::Md5, text); };
    const auto wide = [](const std::string& text) {
        // Turns the order round to big-endian: "ab" is a 0 b 0 in Wide and becomes 0 a 0 b here.
        return std::string(1, '\0') + Wide(text).substr(0, text.size() * 2 - 1);
    };
    const std::string p = md5(wide("secret")), z(48, '\0'), names = wide("oneannfirst");
    const std::string mask(16, '\x5A');
    std::string key = md5(p + z + names + "abcd" + "0123" + stamp + p);
    // Applies the mask, whose bytes are all 0x5A. The response below covers this masked value, not
    // the plain sum.
    for (char& c : key) c = static_cast<char>(c ^ 0x5A);
    std::string response = md5(p + z + names + mask + "abcd" + "0123" + stamp + key + p);
    ASSERT_EQ(login.ParseToken4(framed("\x10" + response + "\x10" + mask + std::string(1, '\0'))), 0);
    EXPECT_TRUE(login.VerifyServer());
    // One flipped bit leaves the token well formed, so it has to be the verification that fails.
    response[3] ^= 1;
    ASSERT_TRUE(login.ParseToken4(framed("\x10" + response + "\x10" + mask + std::string(1, '\0'))));
    EXPECT_FALSE(login.VerifyServer());
}

// Plays the server: each line sent takes the next reply, and an exhausted script is an error.
// Lines end with "|" to make their number visible.
struct Script final : SaslCarrier {
    std::deque<Reply> replies;
    std::string sent, logged;
    Result<Reply> Exchange(std::string_view line, std::string_view log) override {
        sent += std::string(line) + "|";
        logged += std::string(log) + "|";
        if (replies.empty()) return Error("gone");
        const Reply reply = replies.front();
        replies.pop_front();
        return reply;
    }
};

TEST(Sasl, AnswersChallengesAndShowsNoSecret) {
    using enum SaslCarrier::Outcome;
    const struct {
        const char* mechanism;
        std::deque<SaslCarrier::Reply> replies;
        const char* sent;
        bool accepted;
    } cases[] = {
        {"PLAIN", {{Continue, ""}, {Yes, ""}}, "AUTH|AHRpbQB0YW5zdGFhZnRhbnN0YWFm|", true},
        {"LOGIN",
         {{Continue, "VXNlcm5hbWU6"}, {Continue, "Password:"}, {Yes, ""}},
         "AUTH|dGlt|dGFuc3RhYWZ0YW5zdGFhZg==|",
         true},
        {"CRAM-MD5",
         {{Continue, "PDE4OTYuNjk3MTcwOTUyQHBvc3RvZmZpY2UucmVzdG9uLm1jaS5uZXQ+"}, {Yes, ""}},
         "AUTH|dGltIGI5MTNhNjAyYzdlZGE3YTQ5NWI0ZTZlNzMzNGQzODkw|",
         true},
        {"CRAM-MD5", {{Continue, "no base64"}, {No, "cancelled"}}, "AUTH|*|", false},
        {"NTLM", {{No, "never heard of it"}}, "AUTH|", false},
    };
    for (const auto& c : cases) {
        Script script;
        script.replies = c.replies;
        const auto exchange = FindMechanism(LoginProtocol::Smtp, c.mechanism)
                                  ->begin({"tim", "tanstaaftanstaaf"}, kNtlmVersion2Level);
        const auto reply = RunSasl("AUTH", *exchange, script);
        ASSERT_TRUE(reply);
        EXPECT_EQ(reply->outcome == Yes, c.accepted);
        EXPECT_EQ(script.sent, c.sent);
        // Removes the masked lines and the cancelling "*", so a secret in the log would be left
        // over. The long mask goes first, since removing "*|" would break it up.
        EXPECT_EQ(ReplaceAll(ReplaceAll(script.logged, "********|", ""), "*|", ""), "AUTH|");
    }
    // A server that accepts the login at once has not shown that it knows the password.
    Script impostor;
    impostor.replies = {{Continue, ""}, {Yes, ""}};
    EXPECT_FALSE(RunSasl(
        "AUTH", *FindMechanism(LoginProtocol::Pop3, "RPA")->begin({"a", "b"}, kNtlmVersion2Level), impostor));

    Script endless;
    // More than 50 of the 100 replies must remain, so the login has to give up before its 50th
    // exchange.
    endless.replies.assign(100, {Continue, ""});
    ASSERT_TRUE(RunSasl("AUTH",
                        *FindMechanism(LoginProtocol::Smtp, "login")->begin({"a", "b"}, kNtlmVersion2Level),
                        endless));
    EXPECT_GT(endless.replies.size(), 50u) << "a server can't keep a login going for ever";
}

}
}
