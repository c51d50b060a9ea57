/*
 * Creates and parses the five tokens of a Remote Passphrase login. The calls must follow the order
 * of the protocol: ParseToken2, SelectRealm, MakeToken3, ParseToken4 and VerifyServer, because
 * each uses what the earlier ones have stored in the object. Both sides prove knowledge of the
 * password with digests over the names, the two challenges and the time stamp.
 */
#include "net/auth/Rpa.h"

#include "core/Ascii.h"
#include "core/Unicode.h"
#include "crypto/Hash.h"

namespace mailer::net {

namespace {

using crypto::HashKind;

// TokenReader demands these bytes right after the outer length, and tokens 1 and 3 carry them
// there. Token 5 goes without them.
constexpr std::string_view kMechanism("\x06\x09\x60\x86\x48\x01\x86\xF8\x73\x01\x01", 11);

std::string Framed(std::string_view body) {
    std::string token = "\x60";
    if (body.size() < 128) {
        token += static_cast<char>(body.size());
    } else {
        // 0x82 announces a length of two bytes, so 300 is written as 82 01 2C. The body must be
        // shorter than 65536 bytes.
        token += static_cast<char>(0x82);
        token += static_cast<char>(body.size() >> 8);
        token += static_cast<char>(body.size());
    }
    return token.append(body);
}

// Numbers are big-endian, so ByteReader cannot read them.
class TokenReader {
public:
    explicit TokenReader(std::string_view token) : rest_(token) {
        if (Number(1) != 0x60) ok_ = false;
        std::size_t length = Number(1);
        // From 0x80 on, the low bits tell how many bytes hold the length. More than four are
        // refused through SIZE_MAX, which cannot equal the size of the rest.
        if (length >= 0x80) length = length <= 0x84 ? Number(length - 0x80) : SIZE_MAX;
        if (length != rest_.size()) ok_ = false;
        if (Bytes(kMechanism.size()) != kMechanism) ok_ = false;
    }
    std::string_view Bytes(std::size_t count) {
        // A failure is final: later reads return nothing and Number returns 0. Callers can
        // therefore read all their fields and check Ok once at the end.
        if (!ok_ || count > rest_.size()) {
            ok_ = false;
            return {};
        }
        const std::string_view bytes = rest_.substr(0, count);
        rest_.remove_prefix(count);
        return bytes;
    }
    std::size_t Number(std::size_t width) {
        std::size_t value = 0;
        for (const char c : Bytes(width)) value = value << 8 | static_cast<unsigned char>(c);
        return value;
    }
    std::string_view Counted(std::size_t width) { return Bytes(Number(width)); }
    bool Ok() const { return ok_; }

private:
    std::string_view rest_;
    bool ok_ = true;
};

// The size must fit the width: at most 255 bytes for width 1 and 65535 for width 2.
std::string Counted(std::string_view bytes, int width) {
    std::string field;
    if (width == 2) field += static_cast<char>(bytes.size() >> 8);
    field += static_cast<char>(bytes.size());
    return field.append(bytes);
}

// Two bytes for each unit, the high one first.
std::string Wide(std::string_view text) {
    std::string bytes;
    for (const char16_t unit : Utf16Of(text)) {
        bytes += static_cast<char>(unit >> 8);
        bytes += static_cast<char>(unit & 0xFF);
    }
    return bytes;
}

std::string Xor(std::string_view a, std::string_view b) {
    std::string mixed(a);
    for (std::size_t i = 0; i < a.size() && i < b.size(); ++i) mixed[i] = static_cast<char>(a[i] ^ b[i]);
    return mixed;
}

}

std::string RpaLogin::MakeToken1() {
    // The bytes contain zeros, so the length has to be given.
    return Framed(std::string(kMechanism) + std::string("\x01\0\x03\0\0\x01", 6));
}

// The members are overwritten even if this returns false, so go on only after true.
bool RpaLogin::ParseToken2(std::string_view token) {
    TokenReader reader(token);
    reader.Bytes(2); // versions
    serverChallenge_ = reader.Counted(1);
    timeStamp_ = reader.Bytes(14);
    realms_ = reader.Counted(2);
    return reader.Ok();
}

bool RpaLogin::SelectRealm(const std::string& user, std::string_view wanted) {
    user_ = user;
    for (const std::string_view entry : Split(realms_, ' ')) {
        if (entry.empty()) continue;
        const std::size_t at = entry.find('@');
        // An entry without '@' ends the search, even if a later one would match. From "abc@one
        // def@two", the wanted realm "TWO" selects the entry "def" and the realm "two".
        if (at == entry.npos) return false;
        if (!wanted.empty() && !EqualNoCase(entry.substr(at + 1), wanted)) continue;
        entry_ = entry.substr(0, at);
        realm_ = entry.substr(at + 1);
        return true;
    }
    return false;
}

// All of the protocol's values are made in this way.
std::string RpaLogin::Digest(std::string_view names, std::string_view rest) const {
    const std::string key = crypto::Hash(HashKind::Md5, Wide(password_));
    // The 16-byte key and 48 zeros fill one 64-byte block of MD5. Names are compared without case,
    // so they are lowered here, while the password keeps its case.
    return crypto::Hash(HashKind::Md5,
                        key + std::string(48, '\0') + Wide(ToLowerAscii(names)) + std::string(rest) + key);
}

std::string RpaLogin::MakeToken3(const std::string& clientChallenge, const std::string& password) {
    clientChallenge_ = clientChallenge;
    // Kept because VerifyServer needs the password and the client's challenge again.
    password_ = password;
    const std::string response =
        Digest(user_ + entry_ + realm_, clientChallenge_ + serverChallenge_ + timeStamp_);
    return Framed(std::string(kMechanism) + Counted(user_ + "@" + realm_, 2) + Counted(clientChallenge_, 1) +
                  Counted(response, 1));
}

std::optional<unsigned char> RpaLogin::ParseToken4(std::string_view token) {
    TokenReader reader(token);
    serverResponse_ = reader.Counted(1);
    maskedKey_ = reader.Counted(1);
    const auto mark = static_cast<unsigned char>(reader.Number(1));
    // An empty result means a malformed token, which keeps it apart from a code of 0.
    return reader.Ok() ? std::optional(mark) : std::nullopt;
}

bool RpaLogin::VerifyServer() const {
    // User and entry, and the two challenges, are in the opposite order to MakeToken3. The session
    // key comes from unmasking the server's value with a digest that requires the password.
    const std::string names = entry_ + user_ + realm_;
    const std::string challenges = serverChallenge_ + clientChallenge_ + timeStamp_;
    const std::string sessionKey = Xor(Digest(names, challenges), maskedKey_);
    return crypto::SameSecret(serverResponse_, Digest(names, maskedKey_ + challenges + sessionKey));
}

std::string RpaLogin::MakeToken5() { return Framed(std::string(1, '\0')); }

}
