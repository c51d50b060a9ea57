/*
 * Builds the client's side of an NTLM login: a fixed first message, then an answer computed from
 * the server's challenge and the password. ParseChallenge stores the server's flags, names and
 * challenge in the object, and MakeAuthenticate reads them, so it needs a successful parse first.
 * The compatibility level and those flags decide between the HMAC answers of version 2 and the
 * older DES ones.
 */
#include "net/auth/NtlmClient.h"

#include <unistd.h>

#include <algorithm>

#include "core/Ascii.h"
#include "core/ByteReader.h"
#include "core/Unicode.h"
#include "crypto/Hash.h"

namespace mailer::net {

namespace {

using crypto::HashKind;

// The explicit length keeps the closing zero byte, which belongs to the signature. A view of the
// bare literal would stop before it.
constexpr std::string_view kSignature("NTLMSSP\0", 8);

constexpr std::uint32_t kUnicode = 0x1;
constexpr std::uint32_t kSessionSecurity = 0x80000;
constexpr std::uint32_t kTargetInfo = 0x800000;
// Unicode, OEM, target wanted, NTLM, always sign, session security, 128 and 56 bits.
constexpr std::uint32_t kOffered = 0xA0088207;
// Clears bits 16 to 18 and bit 25 of the server's flags before they are sent back.
constexpr std::uint32_t kAnswered = 0xFDF8FFFF;

std::string Utf16Bytes(std::string_view text) {
    std::string bytes;
    ByteWriter writer(bytes);
    for (const char16_t unit : Utf16Of(text)) writer.U16(unit);
    return bytes;
}

// Spreads 56 bits over 8 bytes and makes each byte's parity odd.
std::string DesKey(std::string_view seven) {
    std::uint64_t bits = 0;
    for (const char c : seven) bits = bits << 8 | static_cast<unsigned char>(c);
    std::string key;
    // The shifts 49, 42 and so on down to 0 take seven bits at a time from the top, so the lowest
    // bit of each byte is free for parity. The bits 0000011 become 0x06, which has two ones, and
    // so 0x07.
    for (int shift = 49; shift >= 0; shift -= 7) {
        unsigned byte = static_cast<unsigned>(bits >> shift & 0x7F) << 1;
        if (__builtin_popcount(byte) % 2 == 0) byte |= 1;
        key += static_cast<char>(byte);
    }
    return key;
}

// If DES fails, the result is eight zero bytes and not an error. NTLMSelfTest detects that as a
// wrong response.
std::string Encrypt(std::string_view keyBytes, std::string_view block) {
    return crypto::DesEncryptBlock(DesKey(keyBytes), block).value_or(std::string(8, '\0'));
}

// The password is cut or zero-padded to 14 bytes, and each half is a key: "Password" gives
// "PASSWOR" and "D" with six zeros.
std::string LmHash(std::string_view password) {
    std::string key = ToUpperAscii(password);
    key.resize(14);
    return Encrypt(key.substr(0, 7), "KGS!@#$%") + Encrypt(key.substr(7), "KGS!@#$%");
}

// Padding the 16-byte hash to 21 gives three keys of seven bytes. The last has two bytes of the
// hash and five zeros.
std::string OldResponse(std::string hash, std::string_view challenge) {
    hash.resize(21);
    return Encrypt(hash.substr(0, 7), challenge) + Encrypt(hash.substr(7, 7), challenge) +
           Encrypt(hash.substr(14), challenge);
}

// A length, the same again, and a place within the message.
std::string_view ReadField(ByteReader& reader, std::string_view message, bool& valid) {
    const std::uint16_t length = reader.U16();
    reader.U16();
    const std::uint32_t offset = reader.U32();
    // The offset is checked first so that the subtraction cannot wrap. With 60 bytes and an offset
    // of 48, the length may be at most 12.
    valid = reader.Ok() && offset < message.size() && length <= message.size() - offset;
    return valid ? message.substr(offset, length) : std::string_view();
}

}

TNTLM_Client::Inputs TNTLM_Client::Inputs::Now() {
    // The array starts as zeros and its last byte is not offered to gethostname, so even a name
    // that is cut off stays terminated.
    char name[256] = "";
    ::gethostname(name, sizeof name - 1);
    std::string workstation(name);
    workstation.resize(std::min({workstation.find('.'), workstation.size(), std::size_t{15}}));
    return {crypto::RandomBytes(8), platform::SystemClock().Now(), std::move(workstation)};
}

std::string TNTLM_Client::MakeNegotiate() {
    std::string message(kSignature);
    ByteWriter writer(message);
    writer.U32(1);
    writer.U32(kOffered);
    writer.Zeros(16);
    return message;
}

bool TNTLM_Client::ParseChallenge(std::string_view message) {
    ByteReader reader(message);
    // The fixed part is 8 bytes of signature, 4 of type, 8 for the name's field, 4 of flags and 8
    // of challenge, 32 in all.
    if (message.size() < 32 || reader.Bytes(8) != kSignature || reader.U32() != 2) return false;
    bool valid = false;
    targetName_ = ReadField(reader, message, valid);
    if (!valid) return false;
    flags_ = reader.U32();
    challenge_ = reader.Bytes(8);
    targetInfo_.clear();
    if (!(flags_ & kTargetInfo)) return true;
    reader.Skip(8);
    targetInfo_ = ReadField(reader, message, valid);
    return valid;
}

TNTLM_Client::Responses TNTLM_Client::AnswerVersion2(const std::string& user, const std::string& ntHash,
                                                     const Inputs& inputs) const {
    // The key needs UTF-16, so a name that came in another encoding is converted. MakeAuthenticate
    // sends the same name as the domain, and the two must stay in step.
    const std::string target = flags_ & kUnicode ? targetName_ : Utf16Bytes(targetName_);
    const std::string key = Hmac(HashKind::Md5, ntHash, Utf16Bytes(UpperCase(user)) + target);
    std::string blob;
    ByteWriter writer(blob);
    writer.U32(0x101);
    writer.U32(0);
    constexpr std::int64_t kSecondsFrom1601 = 11'644'473'600;
    const auto milliseconds = inputs.time.time_since_epoch().count();
    // Counts units of 100 nanoseconds since 1601, so the start of 1970 becomes 116444736000000000.
    // The clock must tick in milliseconds.
    writer.U64(static_cast<std::uint64_t>((milliseconds + kSecondsFrom1601 * 1000) * 10'000));
    writer.Bytes(inputs.nonce);
    writer.U32(0);
    writer.Bytes(targetInfo_);
    writer.U32(0);
    return {Hmac(HashKind::Md5, key, challenge_ + inputs.nonce) + inputs.nonce,
            Hmac(HashKind::Md5, key, challenge_ + blob) + blob};
}

TNTLM_Client::Responses TNTLM_Client::Answer(const std::string& user, const std::string& password,
                                             const Inputs& inputs) const {
    const std::string ntHash = crypto::Hash(HashKind::Md4, Utf16Bytes(password));
    if (level_ >= kNtlmVersion2Level) return AnswerVersion2(user, ntHash, inputs);
    if (flags_ & kSessionSecurity) {
        const std::string both = crypto::Hash(HashKind::Md5, challenge_ + inputs.nonce);
        // The server needs the nonce to repeat the MD5, so it travels in the LM field. Eight bytes
        // of the hash fill one DES block.
        return {inputs.nonce + std::string(16, '\0'), OldResponse(ntHash, both.substr(0, 8))};
    }
    const std::string response = OldResponse(ntHash, challenge_);
    // Level 2 repeats the NT response here so that nothing derived from the weaker LM hash is
    // sent.
    return {level_ == 2 ? response : OldResponse(LmHash(password), challenge_), response};
}

std::string TNTLM_Client::MakeAuthenticate(const std::string& user, const std::string& password,
                                           const Inputs& inputs) const {
    const auto text = [&](const std::string& value) { return flags_ & kUnicode ? Utf16Bytes(value) : value; };
    const Responses responses = Answer(user, password, inputs);
    const std::string domain = targetName_, name = text(user), workstation = text(inputs.workstation);

    std::string message(kSignature), payload;
    ByteWriter writer(message);
    const auto field = [&](std::size_t offset, std::size_t length) {
        writer.U16(static_cast<std::uint16_t>(length));
        writer.U16(static_cast<std::uint16_t>(length));
        writer.U32(static_cast<std::uint32_t>(64 + offset));
    };
    payload = domain + name + workstation + responses.lm + responses.nt;
    // The descriptors are not in payload order. With 12 bytes of domain, 8 of name and 16 of
    // workstation, the LM response starts at 36, which is 100 after the 64-byte header.
    const std::size_t lmAt = payload.size() - responses.lm.size() - responses.nt.size();
    writer.U32(3);
    field(lmAt, responses.lm.size());
    field(lmAt + responses.lm.size(), responses.nt.size());
    field(0, domain.size());
    field(domain.size(), name.size());
    field(domain.size() + name.size(), workstation.size());
    field(payload.size(), 0); // no session key
    writer.U32(flags_ & kAnswered);
    writer.Bytes(payload);
    return message;
}

}
