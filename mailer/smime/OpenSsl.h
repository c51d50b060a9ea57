/*
 * Ties OpenSSL's objects to C++ scopes and converts its stacks and BIOs from and to strings.
 * Certificates are kept as DER strings and become objects only while a call needs them. ErrorScope
 * and LegacyCiphers handle state of the current thread, so they must be destroyed on the thread
 * that created them.
 */
#pragma once

#include <openssl/cms.h>
#include <openssl/err.h>
#include <openssl/provider.h>
#include <openssl/x509v3.h>

#include <algorithm>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "core/Texts.h"
#include "crypto/Der.h"
#include "crypto/tokens/Keys.h"

// Owning wrappers for the sources of this module.
namespace mailer::smime::ssl {

using crypto::Decode;
using crypto::Encode;
using crypto::Owned;

inline Owned<X509> CertificateOf(std::string_view der) { return Decode(der, d2i_X509, X509_free); }
using tokens::ReadPrivateKey;

inline Owned<STACK_OF(X509)> OwnStack(STACK_OF(X509) * stack) {
    return {stack, [](STACK_OF(X509) * each) { sk_X509_pop_free(each, X509_free); }};
}

// Unreadable certificates are left out.
inline Owned<STACK_OF(X509)> StackOf(const std::vector<std::string>& certificates) {
    Owned<STACK_OF(X509)> stack = OwnStack(sk_X509_new_null());
    // The stack takes over the reference and later frees it, so release() must not be replaced by
    // get().
    for (const std::string& der : certificates)
        if (Owned<X509> certificate = CertificateOf(der)) sk_X509_push(stack.get(), certificate.release());
    return stack;
}

// A null stack has the count -1 and gives an empty list.
inline std::vector<std::string> ListOf(const STACK_OF(X509) * stack) {
    std::vector<std::string> certificates;
    for (int i = 0; i < sk_X509_num(stack); ++i)
        certificates.push_back(Encode<X509>(sk_X509_value(stack, i), i2d_X509));
    return certificates;
}

// The bytes must outlive the result.
inline Owned<BIO> Reader(std::string_view bytes) {
    // BIO_new_mem_buf refuses a null pointer, which an empty view may hold, so an empty literal
    // takes its place.
    return {BIO_new_mem_buf(bytes.empty() ? "" : bytes.data(), static_cast<int>(bytes.size())), BIO_vfree};
}
inline Owned<BIO> Writer() { return {BIO_new(BIO_s_mem()), BIO_vfree}; }
inline std::string Written(const Owned<BIO>& writer) {
    char* data = nullptr;
    const long size = BIO_get_mem_data(writer.get(), &data);
    // Copies the bytes, because they belong to the BIO.
    return {data, static_cast<std::size_t>(size)};
}

// Keeps OpenSSL's complaints away from the thread's next call.
struct ErrorScope {
    ~ErrorScope() { ERR_clear_error(); }
    // Only peeks at the newest error; the queue is cleared by the destructor.
    Error Failure(TextId text) const {
        const char* reason = ERR_reason_error_string(ERR_peek_last_error());
        return {ErrorKind::Invalid, GetLng(text), reason ? reason : ""};
    }
};

// Makes outdated ciphers available on this thread alone, while it exists.
class LegacyCiphers {
public:
    LegacyCiphers() : previous_(OSSL_LIB_CTX_set0_default(context_)) {}
    LegacyCiphers(const LegacyCiphers&) = delete;
    ~LegacyCiphers() {
        // The previous context returns first, so that the thread's default is never one that is
        // being freed.
        OSSL_LIB_CTX_set0_default(previous_);
        for (OSSL_PROVIDER* provider : providers_)
            if (provider) OSSL_PROVIDER_unload(provider);
        OSSL_LIB_CTX_free(context_);
    }

private:
    // Members are initialized in the order of declaration. Both providers are thus loaded before
    // the constructor makes the context the default, and previous_ has to stay last.
    OSSL_LIB_CTX* const context_ = OSSL_LIB_CTX_new();
    OSSL_PROVIDER* const providers_[2] = {OSSL_PROVIDER_load(context_, "default"),
                                          OSSL_PROVIDER_load(context_, "legacy")};
    OSSL_LIB_CTX* const previous_;
};

}
