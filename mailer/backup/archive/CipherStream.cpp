/*
 * Encrypts and decrypts streams piece by piece, in whole cells of eight bytes. Rc2 derives key and
 * start vector from password and salt and carries the chaining state in iv_ from one Take to the
 * next, so an object serves one stream in one direction. Writer and reader keep an incomplete cell
 * in waiting_ until more bytes arrive.
 */
#include "backup/archive/CipherStream.h"

// The direct functions work without OpenSSL's optional legacy provider.
#define OPENSSL_SUPPRESS_DEPRECATED
#include <openssl/pkcs12.h>
#include <openssl/rc2.h>

#include <algorithm>
#include <optional>

#include "backup/archive/BlockStream.h"
#include "core/Ascii.h"
#include "core/Exceptions.h"
#include "core/Unicode.h"
#include "crypto/Hash.h"

namespace mailer::backup {
namespace {

constexpr std::size_t kCell = 8, kSaltSize = 8;

class Rc2 {
public:
    Rc2(std::string_view password, std::string salt) {
        std::string units;
        // Reserving the full size keeps the buffer from moving as it grows, which would leave
        // copies of the password that Wipe does not reach. UTF-16 needs at most one unit for each
        // UTF-8 byte.
        units.reserve(2 * password.size() + 2);
        for (const char16_t unit : Utf16Of(password)) units += {char(unit >> 8), char(unit & 0xFF)};
        // The derivation takes big-endian units with a zero unit at the end, so "ab" becomes 00 61
        // 00 62 00 00. An empty password stays zero bytes long.
        if (!units.empty()) units.append(2, '\0');
        unsigned char key[16];
        const auto derive = [&](int id, int size, unsigned char* target) {
            return PKCS12_key_gen_uni(Bytes(units), int(units.size()), Bytes(salt), int(salt.size()), id,
                                      1000, size, target, EVP_sha1());
        };
        const bool derived = derive(PKCS12_KEY_ID, sizeof key, key) && derive(PKCS12_IV_ID, kCell, iv_);
        Wipe(units);
        if (!derived) throw EUnicodeException("PKCS12_key_gen_uni failed");
        RC2_set_key(&key_, sizeof key, key, 128);
        OPENSSL_cleanse(key, sizeof key);
    }
    ~Rc2() { OPENSSL_cleanse(&key_, sizeof key_); }

    // Removes the whole cells from the front of `bytes` and returns them transformed.
    std::string Take(std::string& bytes, int direction) {
        std::string result(bytes.size() / kCell * kCell, '\0');
        RC2_cbc_encrypt(Bytes(bytes), Bytes(result), long(result.size()), &key_, iv_, direction);
        bytes.erase(0, result.size());
        return result;
    }

private:
    static unsigned char* Bytes(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }

    RC2_KEY key_;
    unsigned char iv_[kCell];
};

class CipherWriter final : public OutputStream {
public:
    // cipher_ is built from salt_, so salt_ must stay declared before it.
    CipherWriter(OutputStream& target, std::string_view password)
        : target_(target), salt_(crypto::RandomBytes(kSaltSize)), cipher_(password, salt_) {}

    Status Write(std::string_view bytes) override {
        waiting_ += bytes;
        return target_.Write(std::exchange(salt_, {}) + cipher_.Take(waiting_, RC2_ENCRYPT));
    }
    Status Finish() override {
        // From 0 to 7 bytes are waiting here, so 1 to 8 are added. After twelve bytes of content
        // four are waiting, and four bytes of value 4 follow. Content of whole cells gets eight
        // more, so the reader can count on padding.
        const std::size_t padding = kCell - waiting_.size();
        return Write(std::string(padding, char(padding)));
    }

private:
    OutputStream& target_;
    std::string salt_; // empty once it is written
    Rc2 cipher_;
    std::string waiting_;
};

class CipherReader final : public InputStream {
public:
    CipherReader(InputStream& source, std::string_view password) : source_(source), password_(password) {}
    ~CipherReader() override { Wipe(password_); }

    Result<std::size_t> Read(char* data, std::size_t size) override {
        // The last cell is held back until it is known whether it holds the padding.
        while (!ended_ && plain_.size() - at_ <= kCell)
            if (auto filled = Fill(); !filled) return filled.error();
        // Until the stream has ended, the loop leaves more than eight bytes, so the subtraction
        // stays positive and 0 is returned for a non-zero size only at the end. Of 24 plain bytes,
        // 16 may go out now.
        size = plain_.copy(data, std::min(size, plain_.size() - at_ - (ended_ ? 0 : kCell)), at_);
        at_ += size;
        return size;
    }

private:
    Status Fill() {
        plain_.erase(0, std::exchange(at_, 0));
        char buffer[16384];
        const auto got = source_.Read(buffer, sizeof buffer);
        if (!got) return got.error();
        if (*got == 0) {
            const std::size_t padding = plain_.empty() ? 0 : static_cast<unsigned char>(plain_.back());
            // Bytes still waiting mean an incomplete salt or cell. Once anything is deciphered,
            // Read holds back at least one cell, so there are enough bytes to remove.
            if (!waiting_.empty() || padding < 1 || padding > kCell) return ArchiveDamaged();
            plain_.resize(plain_.size() - padding);
            ended_ = true;
            return {};
        }
        waiting_.append(buffer, *got);
        if (!cipher_ && waiting_.size() >= kSaltSize) {
            cipher_.emplace(password_, waiting_.substr(0, kSaltSize));
            waiting_.erase(0, kSaltSize);
        }
        if (cipher_) plain_ += cipher_->Take(waiting_, RC2_DECRYPT);
        return {};
    }

    InputStream& source_;
    std::string password_, waiting_, plain_;
    std::optional<Rc2> cipher_;
    std::size_t at_ = 0;
    bool ended_ = false;
};

}

std::unique_ptr<OutputStream> MakeCipherWriter(OutputStream& target, std::string_view password) {
    return std::make_unique<CipherWriter>(target, password);
}

std::unique_ptr<InputStream> MakeCipherReader(InputStream& source, std::string_view password) {
    return std::make_unique<CipherReader>(source, password);
}

}
