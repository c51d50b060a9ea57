#include "support/net/TestAuthority.h"

#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/rand.h>
#include <openssl/x509v3.h>

#include <fstream>
#include <stdexcept>

#include "core/base/Freed.h"

namespace mailer::net::testing {

namespace {

using Key = std::unique_ptr<EVP_PKEY, Freed<EVP_PKEY_free>>;
using Certificate = std::unique_ptr<X509, Freed<X509_free>>;
using Memory = std::unique_ptr<BIO, Freed<BIO_free_all>>;

std::string Text(const Memory& memory) {
    char* data = nullptr;
    const long size = BIO_get_mem_data(memory.get(), &data);
    return {data, static_cast<std::size_t>(size)};
}

std::string PemOf(X509* certificate) {
    const Memory memory(BIO_new(BIO_s_mem()));
    PEM_write_bio_X509(memory.get(), certificate);
    return Text(memory);
}

void Extend(X509* certificate, X509* issuer, int kind, const std::string& value) {
    X509V3_CTX context;
    X509V3_set_ctx(&context, issuer, certificate, nullptr, nullptr, 0);
    X509_EXTENSION* extension = X509V3_EXT_conf_nid(nullptr, &context, kind, value.c_str());
    if (!extension) throw std::runtime_error("no such certificate extension: " + value);
    X509_add_ext(certificate, extension, -1);
    X509_EXTENSION_free(extension);
}

Certificate Start(const std::string& name, EVP_PKEY* key, X509* issuer, std::chrono::hours validFor) {
    Certificate certificate(X509_new());
    X509_set_version(certificate.get(), X509_VERSION_3);
    unsigned char serial[8];
    RAND_bytes(serial, sizeof serial);
    serial[0] = static_cast<unsigned char>((serial[0] & 0x3F) | 0x40);
    ASN1_STRING_set(X509_get_serialNumber(certificate.get()), serial, sizeof serial);
    X509_gmtime_adj(X509_getm_notBefore(certificate.get()), -86400);
    X509_gmtime_adj(X509_getm_notAfter(certificate.get()), std::chrono::seconds(validFor).count());
    X509_set_pubkey(certificate.get(), key);
    X509_NAME* subject = X509_get_subject_name(certificate.get());
    X509_NAME_add_entry_by_txt(subject, "CN", MBSTRING_UTF8,
                               reinterpret_cast<const unsigned char*>(name.c_str()), -1, -1, 0);
    X509_set_issuer_name(certificate.get(), X509_get_subject_name(issuer ? issuer : certificate.get()));
    return certificate;
}

bool IsAddress(const std::string& host) { return host.find_first_not_of("0123456789.:") == host.npos; }

}

struct TestAuthority::Keys {
    Key key;
    Certificate certificate;
};

TestAuthority::TestAuthority()
    : folder_(*platform::PrivateFolder::Make("velora-authority")),
      file_(folder_.Path() / "authority.pem"),
      keys_(std::make_unique<Keys>()) {
    keys_->key.reset(EVP_EC_gen("P-256"));
    keys_->certificate = Start("Test Authority", keys_->key.get(), nullptr, std::chrono::hours(24 * 30));
    X509* self = keys_->certificate.get();
    Extend(self, self, NID_basic_constraints, "critical,CA:TRUE");
    Extend(self, self, NID_key_usage, "critical,keyCertSign,cRLSign");
    Extend(self, self, NID_subject_key_identifier, "hash");
    X509_sign(self, keys_->key.get(), EVP_sha256());
    std::ofstream(file_) << PemOf(self);
}

TestAuthority::~TestAuthority() = default;

Identity TestAuthority::Issue(const std::vector<std::string>& hosts, std::chrono::hours validFor,
                              const char* digest) const {
    const Key key(EVP_EC_gen("P-256"));
    X509* issuer = keys_->certificate.get();
    const Certificate certificate = Start(hosts.front(), key.get(), issuer, validFor);
    std::string names;
    for (const std::string& host : hosts)
        names += (names.empty() ? "" : ",") + std::string(IsAddress(host) ? "IP:" : "DNS:") + host;
    Extend(certificate.get(), issuer, NID_subject_alt_name, names);
    Extend(certificate.get(), issuer, NID_ext_key_usage, "serverAuth");
    Extend(certificate.get(), issuer, NID_authority_key_identifier, "keyid");
    X509_sign(certificate.get(), keys_->key.get(), EVP_get_digestbyname(digest));
    const Memory memory(BIO_new(BIO_s_mem()));
    PEM_write_bio_PrivateKey(memory.get(), key.get(), nullptr, nullptr, 0, nullptr, nullptr);
    return {PemOf(certificate.get()), Text(memory)};
}

std::string TestAuthority::Der() const {
    unsigned char* bytes = nullptr;
    const int size = i2d_X509(keys_->certificate.get(), &bytes);
    std::string der(reinterpret_cast<const char*>(bytes), static_cast<std::size_t>(size));
    OPENSSL_free(bytes);
    return der;
}

}
