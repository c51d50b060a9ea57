/*
 * Implements the SASL mechanisms and the loop that runs any of them over a protocol. A caller
 * finds a row of the table by name or method, creates the exchange through its begin function and
 * passes it to RunSasl with a carrier. RunSasl decodes each challenge, lets the exchange answer it
 * and sends the result, until the server decides or the exchange gives up. Exchanges count their
 * own steps, so each object serves one login.
 */
#include "net/auth/Sasl.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "crypto/Hash.h"
#include "net/auth/Rpa.h"
#include "net/auth/TextNames.h"

namespace mailer::net {

namespace {

// More than any honest login takes.
constexpr int kMaxChallenges = 10;

class PlainExchange final : public SaslExchange {
public:
    explicit PlainExchange(Login login) : login_(std::move(login)) {}
    Result<std::string> Answer(std::string_view) override {
        // The field before the first zero byte, the identity to act as, stays empty. For "ann" and
        // "pw" the answer has 1 + 3 + 1 + 2 = 7 bytes.
        return std::string(1, '\0') + login_.user + std::string(1, '\0') + login_.password;
    }

private:
    Login login_;
};

// The challenges are questions in words ("Username:"), which servers spell as they like.
class LoginExchange final : public SaslExchange {
public:
    explicit LoginExchange(Login login) : login_(std::move(login)) {}
    Result<std::string> Answer(std::string_view) override {
        // The order of the questions decides, not their wording: the first gets the user name and
        // later ones the password.
        return asked_++ == 0 ? login_.user : login_.password;
    }

private:
    Login login_;
    int asked_ = 0;
};

class CramMd5Exchange final : public SaslExchange {
public:
    explicit CramMd5Exchange(Login login) : login_(std::move(login)) {}
    Result<std::string> Answer(std::string_view challenge) override {
        // An empty challenge would give away the same answer every time.
        if (challenge.empty()) return Error(ErrorKind::Invalid, GetLng(NamedText::NetNoChallenge));
        // The password is the HMAC key and never leaves the client. The server computes the same
        // digest for the user named in front.
        return login_.user + " " +
               crypto::LowerHex(crypto::Hmac(crypto::HashKind::Md5, login_.password, challenge));
    }

private:
    Login login_;
};

class NtlmExchange final : public SaslExchange {
public:
    NtlmExchange(Login login, int level) : login_(std::move(login)), client_(level) {}
    Result<std::string> Answer(std::string_view challenge) override {
        // Runs once per process, at the first NTLM login, and its result is kept. If it failed,
        // later NTLM logins fail too, before anything is computed from the password.
        static const Status selfTest = NTLMSelfTest();
        if (!selfTest) return selfTest.error();
        // The first challenge is not read, because the client speaks first in NTLM. The next one
        // must hold the server's challenge.
        if (!std::exchange(begun_, true)) return TNTLM_Client::MakeNegotiate();
        if (!client_.ParseChallenge(challenge))
            return Error(ErrorKind::Invalid, GetLng(NamedText::NetNoChallenge));
        return client_.MakeAuthenticate(login_.user, login_.password);
    }

private:
    Login login_;
    TNTLM_Client client_;
    bool begun_ = false;
};

class RpaExchange final : public SaslExchange {
public:
    explicit RpaExchange(Login login) : login_(std::move(login)) {}
    Result<std::string> Answer(std::string_view challenge) override {
        switch (step_++) {
            case 0:
                return RpaLogin::MakeToken1();
            case 1:
                if (!rpa_.ParseToken2(challenge)) return Fail(NamedText::RpaInvalidToken2);
                if (!rpa_.SelectRealm(login_.user)) return Fail(NamedText::RpaNoRealm);
                // The 16 random bytes become 32 hexadecimal digits, which fit the one-byte length
                // in token 3.
                return rpa_.MakeToken3(ToLowerAscii(HexOfBytes(crypto::RandomBytes(16))), login_.password);
            default:
                return Finish(challenge);
        }
    }
    // Catches a server that accepts the login early, before a valid fourth token has proved who it
    // is.
    Status CheckServer() const override {
        return isServerProved_ ? Status() : Fail(NamedText::RpaFakedServer);
    }

private:
    static Error Fail(TextId reason) { return {ErrorKind::Invalid, GetLng(reason)}; }
    Result<std::string> Finish(std::string_view token) {
        const auto code = rpa_.ParseToken4(token);
        if (!code) return Fail(NamedText::RpaInvalidToken4);
        if (*code == RpaLogin::Restricted) return Fail(NamedText::RpaRestricted);
        if (*code == RpaLogin::WrongLogin) return Fail(NamedText::RpaWrongLogin);
        if (*code == RpaLogin::DeityError) return Fail(NamedText::RpaDeityError);
        // Codes other than the three failures count as success, but the last token is sent only
        // after the server's digest has been checked.
        isServerProved_ = rpa_.VerifyServer();
        if (!isServerProved_) return Fail(NamedText::RpaFakedServer);
        return RpaLogin::MakeToken5();
    }

    Login login_;
    RpaLogin rpa_;
    int step_ = 0;
    bool isServerProved_ = false;
};

// Gives all exchanges one signature, so that the table can hold plain function pointers. Only NTLM
// uses the level.
template <class Exchange>
std::unique_ptr<SaslExchange> Begin(const Login& login, int ntlmLevel) {
    if constexpr (std::is_same_v<Exchange, NtlmExchange>)
        return std::make_unique<Exchange>(login, ntlmLevel);
    else
        return std::make_unique<Exchange>(login);
}

// Bits for the protocols column. Both searches return the first matching row, so order matters
// where rows share a name or method: CRAM-MD5 by name finds the ordinary row for POP3, and the
// token row is reached only by its method.
constexpr unsigned kSmtp = unsigned(LoginProtocol::Smtp), kPop3 = unsigned(LoginProtocol::Pop3),
                   kImap = unsigned(LoginProtocol::Imap);

// NTLM's answers are too weak to protect a password.
constexpr LoginMechanism kMechanisms[] = {
    {"CRAM-MD5", LoginMethod::CramMd5, true, kSmtp | kPop3 | kImap, Begin<CramMd5Exchange>,
     NamedText::LogSmtpAuthCramMd5, NamedText::LogAuthenticatedCramMd5},
    {"CRAM-MD5", LoginMethod::TokenCramMd5, true, kPop3, Begin<CramMd5Exchange>, TextId(),
     NamedText::LogAuthenticatedToken},
    {"APOP", LoginMethod::Apop, true, kPop3, nullptr, TextId(), NamedText::LogAuthenticatedApop},
    {"RPA", LoginMethod::Rpa, true, kPop3, Begin<RpaExchange>, TextId(), NamedText::LogAuthenticatedRpa},
    {"NTLM", LoginMethod::Ntlm, false, kSmtp | kPop3 | kImap, Begin<NtlmExchange>, TextId(),
     NamedText::LogAuthenticatedNtlm},
    {"MSN", LoginMethod::Ntlm, false, kSmtp | kPop3, Begin<NtlmExchange>, TextId(),
     NamedText::LogAuthenticatedNtlm},
    {"PLAIN", LoginMethod::Password, false, kSmtp | kImap, Begin<PlainExchange>, NamedText::LogSmtpAuthPlain},
    {"LOGIN", LoginMethod::Password, false, kSmtp | kImap, Begin<LoginExchange>, NamedText::LogSmtpAuthLogin},
};

}

std::span<const LoginMechanism> LoginMechanisms() { return kMechanisms; }

const LoginMechanism* FindMechanism(LoginProtocol protocol, std::string_view name) {
    const auto found = std::ranges::find_if(
        kMechanisms, [&](const auto& each) { return each.IsFor(protocol) && EqualNoCase(each.name, name); });
    return found == std::end(kMechanisms) ? nullptr : found;
}

// Null is a normal result, for example for Password with POP3, which has no such row.
const LoginMechanism* FindMechanism(LoginProtocol protocol, LoginMethod method) {
    const auto found = std::ranges::find_if(
        kMechanisms, [&](const auto& each) { return each.IsFor(protocol) && each.method == method; });
    return found == std::end(kMechanisms) ? nullptr : found;
}

Result<SaslCarrier::Reply> RunSasl(std::string_view command, SaslExchange& exchange, SaslCarrier& carrier) {
    // The command holds no secret and is logged as it is. The answers below may contain the
    // password, even if in Base64, so the log gets asterisks.
    auto reply = carrier.Exchange(command, command);
    for (int round = 0; reply && reply->outcome == SaslCarrier::Outcome::Continue; ++round) {
        // Some servers ask for a name or password in plain words. Who needs the challenge refuses an empty
        // one.
        const std::string challenge = crypto::BytesOfBase64(Trim(reply->text)).value_or("");
        // Rounds 0 to 9 are answered. An eleventh challenge gets an error without reaching the
        // exchange, so a server cannot keep the loop going forever.
        const auto answer = round < kMaxChallenges
                                ? exchange.Answer(challenge)
                                : Error(ErrorKind::Invalid, GetLng(NamedText::NetNoChallenge));
        if (answer) {
            reply = carrier.Exchange(crypto::Base64(*answer), "********");
            continue;
        }
        // A single star ends the login without a result.
        reply = carrier.Exchange("*", "*");
        // The reply to the star must be read to keep the connection in step, but its outcome does
        // not matter. The caller gets a refusal with the local reason, and an error only if the
        // transport failed.
        if (!reply) return reply;
        return SaslCarrier::Reply{SaslCarrier::Outcome::No, answer.error().text};
    }
    // A missing proof is returned as an error and not as a refusal, so that the caller gives up
    // the connection although the server said yes.
    if (reply && reply->outcome == SaslCarrier::Outcome::Yes)
        if (const Status proved = exchange.CheckServer(); !proved) return proved.error();
    return reply;
}

}
