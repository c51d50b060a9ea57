/*
 * Answers the login challenges of an HTTP proxy. HandleProxyAuthenticate picks the challenge to
 * answer and creates the object for its scheme, which then lives on in the caller's pointer.
 * SetParams reads a challenge into that object and Authorize builds the header value from it, so
 * they are called in this order for each round. Basic keeps nothing between the calls, Digest
 * keeps the parameters of the last challenge, and NTLM tracks how far its exchange has come.
 */
#include "net/http/ProxyAuthentication.h"

#include <map>
#include <utility>

#include "core/Ascii.h"
#include "crypto/Hash.h"
#include "net/auth/NtlmClient.h"

namespace mailer::net {
namespace {

using Parameters = std::map<std::string, std::string, LessNoCase>;

// Reads a list of name=value pairs whose names ignore case. A quoted value may contain commas and
// escaped quotes: realm="a\"b, c", nonce=x gives a"b, c for realm and x for nonce. If a name is
// repeated, its first value stays.
Parameters ParseParameters(std::string_view text) {
    Parameters parameters;
    while (text.find('=') != std::string_view::npos) {
        const std::string name(Trim(CutToken(text, '=')));
        std::string value;
        text = Trim(text);
        if (text.starts_with('"')) {
            std::size_t at = 1;
            for (; at < text.size() && text[at] != '"'; ++at) {
                if (text[at] == '\\' && at + 1 < text.size()) ++at;
                value += text[at];
            }
            // Without a closing quote, at equals the size, and one more would make substr throw.
            text = Trim(text.substr(std::min(at + 1, text.size())));
            if (text.starts_with(',')) text.remove_prefix(1);
        } else {
            value = Trim(CutToken(text, ','));
        }
        parameters.emplace(name, std::move(value));
    }
    return parameters;
}

class TProxyAuthenticateBasic final : public TProxyAuthenticateAbstract {
    std::string_view Scheme() const override { return "BASIC"; }
    bool SetParams(std::string_view text) override { return ParseParameters(text).contains("realm"); }
    std::string Authorize(const Request& request) override {
        return "Basic " + crypto::Base64(std::string(request.user) + ":" + std::string(request.password));
    }
};

class TProxyAuthenticateDigest final : public TProxyAuthenticateAbstract {
    std::string_view Scheme() const override { return "DIGEST"; }
    bool SetParams(std::string_view text) override {
        parameters_ = ParseParameters(text);
        return parameters_.contains("realm");
    }

    static std::string Md5(std::initializer_list<std::string_view> pieces) {
        return crypto::LowerHex(crypto::Hash(crypto::HashKind::Md5, Join(pieces, ":")));
    }
    // Backslashes are doubled first; the other way round, those added before the quotes would be
    // doubled too. The digests use the value without these escapes.
    static std::string Pair(const std::string& name, std::string_view value) {
        return name + "=\"" + ReplaceAll(ReplaceAll(std::string(value), "\\", "\\\\"), "\"", "\\\"") + "\"";
    }

    std::string Authorize(const Request& request) override {
        std::string qop;
        for (const std::string_view offered : Split(parameters_["qop"], ',')) {
            const std::string name = ToLowerAscii(Trim(offered));
            // auth-int replaces auth in either order, and auth is taken only if nothing was chosen
            // before. Unknown names leave qop empty, which selects the older form without a client
            // nonce.
            if (name == "auth-int" || (name == "auth" && qop.empty())) qop = name;
        }
        // Looking up a missing name adds it with an empty value. The references stay valid,
        // because a map does not move its elements on insertion.
        const std::string &realm = parameters_["realm"], &nonce = parameters_["nonce"];
        const std::string clientNonce = crypto::LowerHex(crypto::RandomBytes(16));
        const bool hasSession = EqualNoCase(parameters_["algorithm"], "MD5-sess");
        std::string secret = Md5({request.user, realm, request.password});
        // A session variant hashes the first digest again with both nonces, so the client nonce
        // has to be sent even without a qop.
        if (hasSession) secret = Md5({secret, nonce, clientNonce});
        // With auth-int the digest also covers the body, so the request must be sent with exactly
        // the body given here.
        const std::string subject = qop == "auth-int"
                                        ? Md5({request.method, request.target, Md5({request.body})})
                                        : Md5({request.method, request.target});
        // The count, client nonce and qop in this digest must be the same as those in the pairs
        // below, or the proxy computes another value.
        const std::string response = qop.empty()
                                         ? Md5({secret, nonce, subject})
                                         : Md5({secret, nonce, "00000001", clientNonce, qop, subject});

        std::vector<std::string> pairs{Pair("username", request.user), Pair("realm", realm),
                                       Pair("nonce", nonce), Pair("uri", request.target),
                                       Pair("response", response)};
        if (!parameters_["opaque"].empty()) pairs.push_back(Pair("opaque", parameters_["opaque"]));
        if (hasSession || !qop.empty()) pairs.push_back(Pair("cnonce", clientNonce));
        if (!qop.empty()) pairs.insert(pairs.end(), {Pair("qop", qop), "nc=00000001"});
        if (hasSession) pairs.emplace_back("algorithm=MD5-sess");
        return "Digest " + Join(pairs, ", ");
    }

    Parameters parameters_;
};

class TProxyAuthenticateNTLM final : public TProxyAuthenticateAbstract {
    std::string_view Scheme() const override { return "NTLM"; }
    bool SetParams(std::string_view text) override {
        // An empty challenge only invites a login, so it is accepted once. If it comes again, the
        // proxy has refused the login, and false ends the attempts.
        const bool isFirst = !std::exchange(wasAsked_, true);
        if (text.empty()) return isFirst;
        const auto challenge = crypto::BytesOfBase64(text);
        hasChallenge_ = challenge && client_.ParseChallenge(*challenge);
        return hasChallenge_;
    }
    // A login holds for one connection, so the next one negotiates again.
    std::string Authorize(const Request& request) override {
        // Uses up the challenge. The sequence is an empty challenge, the negotiate message, a
        // challenge with data, and then the message with the user name and password.
        if (!std::exchange(hasChallenge_, false))
            return "NTLM " + crypto::Base64(TNTLM_Client::MakeNegotiate());
        return "NTLM " + crypto::Base64(client_.MakeAuthenticate(std::string(request.user),
                                                                 std::string(request.password)));
    }

    TNTLM_Client client_;
    bool wasAsked_ = false, hasChallenge_ = false;
};

// Expects the scheme in upper case. Null for an unknown one lets the caller go on to the next
// challenge.
std::unique_ptr<TProxyAuthenticateAbstract> CreateAuthenticator(std::string_view scheme) {
    if (scheme == "NTLM") return std::make_unique<TProxyAuthenticateNTLM>();
    if (scheme == "DIGEST") return std::make_unique<TProxyAuthenticateDigest>();
    if (scheme == "BASIC") return std::make_unique<TProxyAuthenticateBasic>();
    return nullptr;
}

}

bool HandleProxyAuthenticate(const std::vector<std::string>& challenges,
                             std::unique_ptr<TProxyAuthenticateAbstract>& authenticator) {
    for (std::string_view challenge : challenges) {
        const std::string scheme = ToUpperAscii(CutToken(challenge, ' '));
        if (!authenticator) authenticator = CreateAuthenticator(scheme);
        // The first match decides, even if its SetParams fails. The proxy's order therefore
        // counts, and once an authenticator exists, challenges of other schemes are passed over.
        if (authenticator && authenticator->Scheme() == scheme)
            return authenticator->SetParams(Trim(challenge));
    }
    return false;
}

}
