/*
 * Guards one random 32-byte key with a password and seals short texts with keys derived from it. A
 * token file holds the scrypt cost, a salt and the key enciphered under what scrypt makes of the
 * password, closed by a SHA-256 digest; two copies lie in the data folder. Create and
 * ChangePassword end in Store, which writes both copies, while Open goes through UnwrapMasterKey,
 * which reads them and replaces one that differs. SecretBox touches no file: it derives two keys
 * from the master key and works with those.
 */
#include "crypto/MasterKey.h"

#include <openssl/evp.h>

#include <optional>

#include "core/Ascii.h"
#include "core/ByteReader.h"
#include "core/StoredFiles.h"
#include "core/Texts.h"
#include "core/platform/File.h"
#include "crypto/EncipheredFile.h"
#include "crypto/Hash.h"
#include "crypto/KeyFile.h"
#include "crypto/TextNames.h"

namespace mailer::crypto {

namespace {

constexpr std::uint32_t kTokenMark = 0x59454B56; // "VKEY"
// ReadToken refuses every other number, so raising it locks out existing tokens unless ReadToken
// accepts both.
constexpr std::uint32_t kTokenVersion = 1;
// Twelve bytes is the nonce length that OpenSSL assumes for GCM, so neither direction sets it.
constexpr std::size_t kPasswordSaltSize = 16, kNonceSize = 12, kTagSize = 16, kDigestSize = 32;
constexpr std::string_view kSealedMark = "{1}"; // before every sealed secret: how it was made

const unsigned char* Raw(std::string_view bytes) {
    return reinterpret_cast<const unsigned char*>(bytes.data());
}

// AES-256-GCM: nonce, tag, then the enciphered bytes.
std::string Encipher(std::string_view key, std::string_view plain) {
    // GCM loses its protection if a nonce repeats under one key, so each call draws a new one and
    // stores it in front.
    const std::string nonce = RandomBytes(kNonceSize);
    std::string tag(kTagSize, '\0'), enciphered(plain.size(), '\0');
    int size = 0;
    EVP_CIPHER_CTX* context = EVP_CIPHER_CTX_new();
    // The key is passed without its length: OpenSSL reads 32 bytes from it, so callers must supply
    // that many.
    EVP_EncryptInit_ex(context, EVP_aes_256_gcm(), nullptr, Raw(key), Raw(nonce));
    EVP_EncryptUpdate(context, reinterpret_cast<unsigned char*>(enciphered.data()), &size, Raw(plain),
                      static_cast<int>(plain.size()));
    // GCM adds no padding, so this step writes no bytes and the output is as long as the input. It
    // must still run, because the tag exists only afterwards.
    EVP_EncryptFinal_ex(context, nullptr, &size);
    EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_GCM_GET_TAG, kTagSize, tag.data());
    EVP_CIPHER_CTX_free(context);
    // A 32-byte master key becomes 12 + 16 + 32 = 60 bytes.
    return nonce + tag + enciphered;
}

// Nothing when the key is another or a byte has changed.
std::optional<std::string> Decipher(std::string_view key, std::string_view sealed) {
    // Exactly 28 bytes pass: that is a sealed empty text.
    if (sealed.size() < kNonceSize + kTagSize) return std::nullopt;
    std::string tag(sealed.substr(kNonceSize, kTagSize));
    const std::string_view enciphered = sealed.substr(kNonceSize + kTagSize);
    std::string plain(enciphered.size(), '\0');
    int size = 0;
    unsigned char none;
    EVP_CIPHER_CTX* context = EVP_CIPHER_CTX_new();
    // The nonce is read from the first 12 bytes of `sealed`. The tag must be set before the final
    // step, which compares it; until then the bytes in `plain` are unproven.
    const bool genuine =
        EVP_DecryptInit_ex(context, EVP_aes_256_gcm(), nullptr, Raw(key), Raw(sealed)) == 1 &&
        EVP_DecryptUpdate(context, reinterpret_cast<unsigned char*>(plain.data()), &size, Raw(enciphered),
                          static_cast<int>(enciphered.size())) == 1 &&
        EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_GCM_SET_TAG, kTagSize, tag.data()) == 1 &&
        EVP_DecryptFinal_ex(context, &none, &size) == 1;
    EVP_CIPHER_CTX_free(context);
    if (genuine) return plain;
    Wipe(plain);
    return std::nullopt;
}

// Returns nothing both for a cost out of range and when scrypt fails, for instance at its memory
// limit.
std::optional<std::string> KeyOfPassword(std::string_view password, std::string_view salt,
                                         PasswordToken::Cost cost) {
    // Beyond these a damaged or foreign file would take all memory.
    if (cost.logN < 1 || cost.logN > 22 || cost.r < 1 || cost.r > 32 || cost.p < 1 || cost.p > 16)
        return std::nullopt;
    std::string key(32, '\0');
    const std::uint64_t n = std::uint64_t{1} << cost.logN;
    // Scrypt needs about 128 * n * r bytes, more than OpenSSL allows by default. With logN 16 and
    // r 8 that is 64 MiB, so the limit passed is 128 MiB.
    if (EVP_PBE_scrypt(password.data(), password.size(), Raw(salt), salt.size(), n, cost.r, cost.p,
                       128 * n * cost.r + (64 << 20), reinterpret_cast<unsigned char*>(key.data()),
                       key.size()) != 1)
        return std::nullopt;
    return key;
}

struct Token {
    PasswordToken::Cost cost;
    std::string salt, wrapped;
};

std::string ToBytes(const Token& token) {
    std::string bytes;
    ByteWriter out(bytes);
    out.U32(kTokenMark);
    out.U32(kTokenVersion);
    out.U32(token.cost.logN);
    out.U32(token.cost.r);
    out.U32(token.cost.p);
    out.Bytes(token.salt);
    out.Bytes(token.wrapped);
    // The digest is computed before it is appended, so it covers all the fields above. It only
    // reveals damage; whether the password fits is decided by the GCM tag inside `wrapped`.
    out.Bytes(Hash(HashKind::Sha256, bytes));
    return bytes;
}

// A file that is absent, too short, altered or of another version gives the same empty result;
// UnwrapMasterKey tells these cases apart later.
std::optional<Token> ReadToken(const std::filesystem::path& path) {
    auto file = platform::File::Open(path, platform::OpenMode::Read);
    if (!file) return std::nullopt;
    const auto bytes = (*file)->ReadWhole(4096);
    if (!bytes || bytes->size() < kDigestSize) return std::nullopt;
    const std::string_view body = std::string_view(*bytes).substr(0, bytes->size() - kDigestSize);
    if (Hash(HashKind::Sha256, body) != bytes->substr(body.size())) return std::nullopt;
    ByteReader in(body);
    Token token;
    if (in.U32() != kTokenMark || in.U32() != kTokenVersion) return std::nullopt;
    // Braces guarantee evaluation from left to right, so the three reads follow the order of
    // ToBytes. Function arguments would not guarantee that.
    token.cost = {in.U32(), in.U32(), in.U32()};
    token.salt = in.Bytes(kPasswordSaltSize);
    // The wrapped key has no length field: it is whatever lies between the salt and the digest.
    token.wrapped = in.Bytes(in.Remaining());
    return in.Ok() ? std::optional(token) : std::nullopt;
}

}

std::shared_ptr<const MasterKey> MasterKey::Random() { return FromBytes(RandomBytes(kSize)); }

// The constructor is private, which rules out make_shared.
std::shared_ptr<const MasterKey> MasterKey::FromBytes(std::string_view bytes) {
    if (bytes.size() != kSize) return nullptr;
    return std::shared_ptr<const MasterKey>(new MasterKey(std::string(bytes)));
}

MasterKey::~MasterKey() { Wipe(bytes_); }

// The zero byte keeps purpose and salt apart: "ab" with "c" and "a" with "bc" give different keys.
// This holds as long as no purpose contains a zero byte.
std::string MasterKey::Derive(std::string_view purpose, std::string_view salt) const {
    return Hmac(HashKind::Sha512, bytes_, std::string(purpose) + '\0' + std::string(salt));
}

PasswordToken::PasswordToken(std::filesystem::path dataFolder)
    : first_(dataFolder / kMasterKeyFile), second_(dataFolder / kMasterKeyCopy) {}

bool PasswordToken::Exists() const {
    return std::filesystem::exists(first_) || std::filesystem::exists(second_);
}

Status PasswordToken::CheckNotLost() const {
    namespace fs = std::filesystem;
    if (Exists()) return {};
    std::error_code failure, ignored;
    const fs::path folder = first_.parent_path();
    for (fs::recursive_directory_iterator
             entry(folder, fs::directory_options::skip_permission_denied, failure),
         end;
         !failure && entry != end; entry.increment(failure)) {
        // Direct entries of the folder have depth 0. So a/b/c is still examined at depth 2, but if
        // it is a folder, nothing inside it is.
        if (entry.depth() >= 2) entry.disable_recursion_pending(); // Message bases are at this depth.
        if (entry->is_regular_file(ignored) && EncipheredFile::IsEnciphered(entry->path()))
            return Error(ErrorKind::NotFound, FormatText(NamedText::MasterKeyLost, first_.filename().string(),
                                                         second_.filename().string(), folder.string()));
    }
    return {};
}

// Salt and nonce are new on each call, so even the same password gives a different token.
Status PasswordToken::Store(const MasterKey& key, std::string_view password, Cost cost) const {
    Token token{cost, RandomBytes(kPasswordSaltSize), {}};
    auto wrapper = KeyOfPassword(password, token.salt, cost);
    if (!wrapper) return Error(GetLng(NamedText::MasterKeyNoMemoryToProtect));
    token.wrapped = Encipher(*wrapper, key.bytes_);
    Wipe(*wrapper);
    const std::string bytes = ToBytes(token);
    // One after the other: at any moment a whole copy is there. No copy with an old password remains.
    for (const auto& path : {second_, first_})
        if (auto stored = PlainFiles().Replace(path, bytes, platform::Previous::Drop); !stored) return stored;
    return {};
}

// Both checks come before the first write, and the key is handed out only once it is stored;
// otherwise data could be enciphered under a key that is lost at exit.
Result<std::shared_ptr<const MasterKey>> PasswordToken::Create(std::string_view password, Cost cost) const {
    if (Exists()) return Error(ErrorKind::Exists, GetLng(NamedText::MasterKeyExists));
    if (auto checked = CheckNotLost(); !checked) return checked.error();
    auto key = MasterKey::Random();
    if (auto made = platform::MakeFolders(first_.parent_path()); !made) return made.error();
    if (auto stored = Store(*key, password, cost); !stored) return stored.error();
    return key;
}

Result<std::string> UnwrapMasterKey(const std::filesystem::path& dataFolder, std::string_view password) {
    const std::filesystem::path files[] = {dataFolder / kMasterKeyFile, dataFolder / kMasterKeyCopy};
    bool anyWhole = false;
    std::string tried;
    for (const auto& path : files) {
        const auto token = ReadToken(path);
        // An identical second copy would fail for the same password again, so a second slow
        // derivation is saved.
        if (!token || token->wrapped == tried) continue;
        anyWhole = true;
        tried = token->wrapped;
        auto wrapper = KeyOfPassword(password, token->salt, token->cost);
        if (!wrapper) return Error(GetLng(NamedText::MasterKeyNoMemoryToOpen));
        auto bytes = Decipher(*wrapper, token->wrapped);
        Wipe(*wrapper);
        // The next copy may be under another password. If a change stopped after its first write,
        // the second file has the new password and the first the old one, and either password
        // opens one of them.
        if (!bytes || bytes->size() != MasterKey::kSize) continue;
        // A copy that is damaged, missing or still of an old password is made good. The key is here in any
        // case.
        const std::string whole = ToBytes(*token);
        // The copy that was just opened compares equal and is not rewritten.
        for (const auto& other : files) {
            const auto present = ReadToken(other);
            if (present && ToBytes(*present) == whole) continue;
            if (auto mended = PlainFiles().Replace(other, whole, platform::Previous::Drop); !mended) break;
        }
        return std::move(*bytes);
    }
    // A whole token that did not open means a wrong password, even if the other copy is damaged.
    if (anyWhole) return Error(ErrorKind::WrongKey, GetLng(NamedText::MasterKeyWrongPassword));
    if (!PasswordToken(dataFolder).Exists())
        return Error(ErrorKind::NotFound, GetLng(NamedText::MasterKeyMissing));
    return Error(ErrorKind::Damaged, FormatText(NamedText::MasterKeyDamaged, files[0].string()));
}

Result<std::shared_ptr<const MasterKey>> PasswordToken::Open(std::string_view password) const {
    auto bytes = UnwrapMasterKey(first_.parent_path(), password);
    if (!bytes) return bytes.error();
    auto key = MasterKey::FromBytes(*bytes);
    // FromBytes has made its own copy, so this one can be wiped.
    Wipe(*bytes);
    return key;
}

// Opening first proves the old password. The master key stays the same, and so does everything
// derived from it.
Status PasswordToken::ChangePassword(std::string_view oldPassword, std::string_view newPassword,
                                     Cost cost) const {
    const auto key = Open(oldPassword);
    if (!key) return key.error();
    return Store(**key, newPassword, cost);
}

// Derive returns 64 bytes, of which AES-256 takes 32; the HMAC key uses all of them. Changing a
// purpose text would make existing seals or codes useless.
SecretBox::SecretBox(const MasterKey& key)
    : key_(key.Derive("secrets", "").substr(0, 32)), codeKey_(key.Derive("authentication", "")) {}

SecretBox::~SecretBox() {
    Wipe(key_);
    Wipe(codeKey_);
}

std::string SecretBox::Seal(std::string_view secret) const {
    return secret.empty() || secret.starts_with(kProbeMark) ? std::string() : SealProbe(secret);
}

std::string SecretBox::SealProbe(std::string_view text) const {
    return std::string(kSealedMark) + Base64(Encipher(key_, text));
}

bool SecretBox::IsSealed(std::string_view text) { return text.starts_with(kSealedMark); }

Result<std::string> SecretBox::Open(std::string_view sealed) const {
    if (sealed.empty()) return std::string();
    if (!IsSealed(sealed)) return Error(ErrorKind::Damaged, GetLng(NamedText::SecretUnreadable));
    const auto bytes = BytesOfBase64(sealed.substr(kSealedMark.size()));
    // Invalid Base64 and a failed tag end in the same error.
    auto secret = bytes ? Decipher(key_, *bytes) : std::nullopt;
    if (!secret) return Error(ErrorKind::WrongKey, GetLng(NamedText::SecretUnderOtherKey));
    return std::move(*secret);
}

// Unlike Seal, this gives the same code for the same bytes, so a stored code can be compared with
// a new one.
std::string SecretBox::Authenticate(std::string_view bytes) const {
    return Base64(Hmac(HashKind::Sha256, codeKey_, bytes));
}

}
