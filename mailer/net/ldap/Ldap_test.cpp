/*
 * Checks the exact octets of LDAP messages, then how the client connects, searches and fails. The
 * message tests need no network. The client tests run TLDAPClient against a ScriptedServer, whose
 * script has "C-" lines for what the client sends and "S-" lines for what it receives. Takes and
 * Sends build those lines with Encode, so a failure in the message tests can make the client tests
 * fail as well. The scripts fix the message ids: the bind is 1 and the search is 2.
 */
#include <gtest/gtest.h>

#include <thread>

#include "core/Ascii.h"
#include "net/ldap/LdapClient.h"
#include "support/net/ScriptedServer.h"

namespace mailer::net {
namespace {

using Kind = TLdapFilter::Kind;
using Done = TLdapResult::Kind;

// Lets the expected octets be grouped by element for reading, while the comparison sees plain hex
// digits.
std::string Hex(std::string_view spaced) { return ReplaceAll(std::string(spaced), " ", ""); }

TEST(LdapMessage, IsWrittenAsTheStandardSaysAndReadBack) {
    // The fields ahead of the filter in a default search request: empty base, scope, alias
    // handling, both limits and typesOnly. They take 17 octets, so with 13 for the default filter
    // and 2 for the empty attribute list the length is 32, the 20 in "6320".
    const std::string search = "0400 0A0100 0A0100 020100 020100 010100 ";
    const TLdapFilter equal{.kind = Kind::Equal, .attrType = "a", .value = "b"};
    // Each expected text starts at the operation's own tag. Integers use the shortest two's
    // complement form: 128 needs a leading zero octet (0080), because 80 alone would mean -128,
    // while -1 fits in FF.
    const std::pair<TLdapOperation, std::string> cases[] = {
        {TLdapUnbindRequest{}, "4200"},
        {TLdapBindRequest{.password = "p"}, "6007 020103 0400 8000"},
        {TLdapBindRequest{.name = "n", .password = "p"}, "6009 020103 04016E 800170"},
        {TLdapBindRequest{.useSasl = true, .mechanism = "m", .credentials = "c"},
         "600D 020103 0400 A306 04016D 040163"},
        {TLdapSearchRequest{}, "6320" + search + "870B" + HexOfBytes("objectClass") + "3000"},
        {TLdapSearchRequest{.filter = {.kind = Kind::Not, .filters = {equal}}},
         "631D" + search + "A208 A306 040161 040162 3000"},
        {TLdapSearchRequest{.filter = {.kind = Kind::Substring,
                                       .attrType = "a",
                                       .initialValues = {"i"},
                                       .anyValues = {"x"},
                                       .finalValues = {"f"}}},
         "6323" + search + "A40E 040161 3009 800169 810178 820166 3000"},
        {TLdapSearchRequest{.filter = {.kind = Kind::ExtensibleMatch, .attrType = "a", .dnAttributes = true}},
         "631D" + search + "A908 820161 8300 8401FF 3000"},
        {TLdapSearchResultEntry{"n"}, "6405 04016E 3000"},
        {TLdapAddRequest{"n", {{"a", {"b"}}}}, "680F 04016E 300A 3008 040161 3103 040162"},
        {TLdapModifyRequest{"n", {{TLdapModification::Operation::Replace, {"a"}}}},
         "6611 04016E 300C 300A 0A0102 3005 040161 3100"},
        {TLdapDelRequest{"n"}, "4A016E"},
        {TLdapModifyDNRequest{"n", "a", true, "b"}, "6C0C 04016E 040161 0101FF 800162"},
        {TLdapCompareRequest{"n", "a", "b"}, "6E0B 04016E 3006 040161 040162"},
        {TLdapAbandonRequest{128}, "50020080"},
        {TLdapAbandonRequest{-1}, "5001FF"},
        {TLdapSearchResultReference{{"u"}}, "7303 040175"},
        {TLdapExtendedRequest{"1", "v"}, "7706 800131 810176"},
        {TLdapResult{.resultCode = 10, .referrals = {"u"}, .serverSaslCreds = "c"},
         "610F 0A010A 0400 0400 A303 040175 870163"},
        {TLdapResult{.kind = Done::Extended, .responseName = "1", .response = "v"},
         "780D 0A0100 0400 0400 8A0131 8B0176"},
    };
    for (const auto& [operation, expected] : cases) {
        // Dropping two octets removes the outer tag and length. That works because these messages
        // are shorter than 128 octets, so the length takes one octet. What remains starts with
        // 020101, the message id 1.
        EXPECT_EQ(HexOfBytes(TLdapMessage{1, operation}.Encode().substr(2)), "020101" + Hex(expected));
        // The second pass covers what the short cases cannot: an id of three octets, a control,
        // and a value of 300 octets that forces the long form of the lengths around it.
        const std::string bytes =
            TLdapMessage{70'000, operation, {{"1.2", true, std::string(300, 'v')}}}.Encode();
        const auto read = TLdapMessage::Decode(bytes);
        ASSERT_TRUE(read) << expected;
        // The message types have no equality operator, so the encodings are compared instead.
        EXPECT_EQ(read->Encode(), bytes) << expected;
    }
}

TEST(LdapMessage, RefusesUnknownOperationsAndDeepFilters) {
    // In order: no input, an application tag (20) that no operation uses, an octet string in place
    // of the operation, no operation at all, and an entry whose attribute list holds a tag without
    // a length.
    for (const char* bad :
         {"", "3005 020101 7400", "3005 020101 0400", "3003 020101", "300A 020101 6405 0400 3001 30"})
        EXPECT_FALSE(TLdapMessage::Decode(BytesOfHex(Hex(bad)))) << bad;
    TLdapSearchRequest request;
    // The first pass sends the default filter, which is depth 1, and each pass wraps it in one
    // more And. Depth 64 must still be read and depth 65 must not.
    for (int depth = 1; depth <= TLdapFilter::kMaxDepth + 1; ++depth) {
        EXPECT_EQ(TLdapMessage::Decode(TLdapMessage{1, request}.Encode()).has_value(), depth <= 64) << depth;
        request.filter = TLdapFilter{.kind = Kind::And, .filters = {request.filter}};
    }
}

// The script line holds only the number of octets the client is to send, so a request with other
// content but the same length would match too.
std::string Takes(std::int32_t id, TLdapOperation request) {
    return "C- " + std::to_string(TLdapMessage{id, std::move(request)}.Encode().size()) + "\n";
}
// The backslash is escaped first, since a later turn would double the backslashes that the other
// escapes add. The view of length 1 also works for the zero octet, which as a C string would be
// empty.
std::string SendsBytes(std::string bytes) {
    for (auto [from, to] : {std::pair('\\', "\\\\"), {'\n', "\\n"}, {'\r', "\\r"}, {'\0', "\\0"}})
        bytes = ReplaceAll(bytes, {&from, 1}, to);
    return "S- " + bytes + "\n";
}
std::string Sends(std::int32_t id, TLdapOperation response) {
    return SendsBytes(TLdapMessage{id, std::move(response)}.Encode());
}

// The default bind and search requests here must encode to the same lengths as what the client
// sends for options without a login and for Search({}).
const std::string kUpToSearch =
    Takes(1, TLdapBindRequest{}) + Sends(1, TLdapResult{}) + Takes(2, TLdapSearchRequest{});

LdapOptions OptionsFor(const testing::ScriptedServer& server) {
    LdapOptions options;
    options.connection.host = "127.0.0.1";
    options.connection.port = server.Port();
    return options;
}

TEST(LdapClient, ReportsHowASearchEnds) {
    const std::string entry = Sends(2, TLdapSearchResultEntry{std::string(2000, 'n')});
    const auto done = [](int code) { return Sends(2, TLdapResult{Done::SearchDone, code}); };
    // Each script delivers one entry under id 2 and then ends differently. In the first, the stray
    // x, the reference and the entry under id 9 must not be counted. Code 4, the size limit, is a
    // success with more to come, while 32 is an error. Id 0 marks a notice that answers no
    // request. The last announces 1,024,001 octets but sends only the header, so it must be
    // refused by its length.
    const struct {
        std::string script;
        std::optional<ErrorKind> error;
        bool hasMore = false;
    } cases[] = {
        {"S- x\n" + entry + Sends(2, TLdapSearchResultReference{{"u"}}) + Sends(9, TLdapSearchResultEntry{}) +
         done(0)},
        {entry + done(4), {}, true},
        {entry + done(32), ErrorKind::Refused},
        {entry + "CLOSE\n", ErrorKind::Closed},
        {entry + Sends(0, TLdapResult{Done::Extended, 52}), ErrorKind::Closed},
        {entry + SendsBytes("\x30\x83\x0F\xA0\x01"), ErrorKind::Invalid},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(&each - cases);
        testing::ScriptedServer server(kUpToSearch + each.script);
        TLDAPClient client(OptionsFor(server));
        ASSERT_TRUE(client.Connect());
        int count = 0;
        const auto outcome = client.Search({}, [&](auto&&) { return ++count > 0; });
        // The entry precedes every ending, so it must reach the callback even when the search then
        // fails.
        EXPECT_EQ(count, 1);
        EXPECT_EQ(outcome ? std::nullopt : std::optional(outcome.error().kind), each.error);
        EXPECT_EQ(outcome && outcome->hasMore, each.hasMore);
    }
}

TEST(LdapClient, ASilentServerCanBeCancelledAndTimesOut) {
    for (const bool cancels : {true, false}) {
        // To be cancelled, the search must be under way, so that script goes silent after one
        // entry. The other is silent from the start, so Connect itself times out.
        testing::ScriptedServer server(cancels ? kUpToSearch + Sends(2, TLdapSearchResultEntry{}) + "SILENCE"
                                               : "SILENCE");
        std::stop_source stop;
        LdapOptions options = OptionsFor(server);
        options.connection.stop = stop.get_token();
        if (!cancels) options.connection.silence = std::chrono::milliseconds(50);
        TLDAPClient client(options);
        const Status connected = client.Connect();
        ASSERT_EQ(bool(connected), cancels);
        // Declared outside the callback because a jthread joins when destroyed: inside, it would
        // hold up the callback until the stop had been requested.
        std::jthread user;
        const auto outcome = !connected ? connected.error() : client.Search({}, [&](auto&&) {
            user = std::jthread([&] { stop.request_stop(); });
            return true;
        });
        ASSERT_FALSE(outcome);
        EXPECT_EQ(outcome.error().kind, cancels ? ErrorKind::Cancelled : ErrorKind::TimedOut);
    }
}

TEST(LdapClient, SendsThePasswordInTheClearOnlyAfterAnExplicitChoice) {
    const TLdapBindRequest bind{.name = "cn=ann", .password = "secret"};
    // When not allowed, the client asks for StartTLS, is answered with code 2, and must not go on
    // to bind. The unbind's id matters only for its size: 0x7000 takes two octets, which makes the
    // message 8 octets long.
    for (const bool allowed : {false, true}) {
        // The server fails the test if anything follows the script.
        testing::ScriptedServer server(allowed ? Takes(1, bind) + Sends(1, TLdapResult{}) +
                                                     Takes(0x7000, TLdapUnbindRequest{})
                                               : Takes(1, TLdapExtendedRequest{"1.3.6.1.4.1.1466.20037"}) +
                                                     Sends(1, TLdapResult{Done::Extended, 2}));
        LdapOptions options = OptionsFor(server);
        options.login = true;
        options.user = bind.name;
        options.allowPlainPassword = allowed;
        // The script has steps for one connection only, so this attempt must fail without using
        // them up.
        EXPECT_FALSE(TLDAPClient(options).Connect()) << "without a password the bind would be anonymous";
        options.password = bind.password;
        TLDAPClient client(options);
        EXPECT_EQ(bool(client.Connect()), allowed);
        // Must come before the check of the server, whose script still expects the unbind in the
        // allowed case.
        client.Disconnect();
        EXPECT_EQ(server.Problem(), "");
    }
}

}
}
