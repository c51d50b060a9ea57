/*
 * Turns DER certificates into the texts and flags that the viewer shows, using OpenSSL.
 * DescribeChain parses the input, lets OpenSSL build the path for the first certificate, and then
 * verifies each member of that path by itself. Describe fills in what can be read from one
 * certificate alone, while validity, status and trust are added by DescribeChain, which knows the
 * authorities. OpenSSL's print functions all write through Printed, which collects their output in
 * memory.
 */
#include "net/ui/CertificateChain.h"

#include <openssl/err.h>
#include <openssl/x509v3.h>

#include <algorithm>
#include <ctime>
#include <memory>

#include "core/LocalTime.h"
#include "crypto/Hash.h"
#include "net/CertificateCheck.h"
#include "net/ui/TextNames.h"
#include "ui/base/Lng.h"

namespace mailer {

namespace {

using Certificate = std::shared_ptr<X509>;

// Unreadable data gives a pointer that tests false, so callers must check it. d2i_X509 moves the
// pointer it is given, hence the separate variable.
Certificate Parse(const std::string& der) {
    const auto* bytes = reinterpret_cast<const unsigned char*>(der.data());
    return {d2i_X509(nullptr, &bytes, long(der.size())), X509_free};
}

// Returns what `print` writes.
template <class F>
QString Printed(F print) {
    const std::unique_ptr<BIO, decltype(&BIO_free)> memory(BIO_new(BIO_s_mem()), BIO_free);
    if (!memory) return {};
    print(memory.get());
    char* data = nullptr;
    // The data still belongs to the BIO, so it is copied into the QString before `memory` is
    // released. Trimming removes the line break with which some of the print functions end.
    const long size = BIO_get_mem_data(memory.get(), &data);
    return QString::fromUtf8(data, size).trimmed();
}

QString FullName(const X509_NAME* name) {
    return Printed([&](BIO* out) {
        // Gives a single line such as "C=PL, O=Example, CN=Ann". Control characters are escaped,
        // so a line break within a name cannot pass for a further line.
        X509_NAME_print_ex(out, name, 0,
                           XN_FLAG_SEP_CPLUS_SPC | ASN1_STRFLGS_UTF8_CONVERT | ASN1_STRFLGS_ESC_CTRL);
    });
}

// Prefers the first common name, as it is short. A name without one is shown in full, so that the
// entry does not appear blank.
QString DisplayName(const X509_NAME* name) {
    const int index = X509_NAME_get_index_by_NID(name, NID_commonName, -1);
    if (index < 0) return FullName(name);
    const ASN1_STRING* text = X509_NAME_ENTRY_get_data(X509_NAME_get_entry(name, index));
    return Printed([&](BIO* out) {
        ASN1_STRING_print_ex(out, text, ASN1_STRFLGS_UTF8_CONVERT | ASN1_STRFLGS_ESC_CTRL);
    });
}

QString TimeText(const ASN1_TIME* time) {
    std::tm parts{};
    if (!ASN1_TIME_to_tm(time, &parts)) return {};
    // Certificate times are in UTC. timegm reads the parts as such, where mktime would take them
    // for local time and shift the result.
    return QString::fromStdString(
        FormatLocalTime(std::chrono::sys_seconds(std::chrono::seconds(::timegm(&parts))), DateStyle::Medium,
                        DateStyle::Short));
}

QStringList QualifiedStatements(const X509* certificate) {
    using namespace std::string_view_literals;
    // The "sv" suffix keeps the full length of each text. One of them contains a zero byte, at
    // which a plain C string would end.
    constexpr std::pair<std::string_view, TextId> kEncodedIds[] = {
        // 1.2.616.1.101.3.1.1.2
        {"\x06\x09\x2A\x84\x68\x01\x65\x03\x01\x01\x02"sv, NamedText::CertQualifiedPoland},
        // 0.4.0.1862.1.1
        {"\x06\x06\x04\x00\x8E\x46\x01\x01"sv, NamedText::CertQualifiedEurope},
        // 1.2.804.2.1.1.1.2.1
        {"\x06\x09\x2A\x86\x24\x02\x01\x01\x01\x02\x01"sv, NamedText::CertQualifiedUkraine},
    };
    const int index = X509_get_ext_by_NID(certificate, NID_qcStatements, -1);
    if (index < 0) return {};
    const ASN1_STRING* value = X509_EXTENSION_get_data(X509_get_ext(certificate, index));
    const std::string_view der(reinterpret_cast<const char*>(ASN1_STRING_get0_data(value)),
                               std::size_t(ASN1_STRING_length(value)));
    QStringList statements;
    // Looks for the encoded identifiers anywhere in the extension without parsing its structure.
    // The result follows the order of the table, and a statement that occurs twice is listed once.
    for (const auto& [id, text] : kEncodedIds)
        if (der.find(id) != der.npos) statements += Lng(text);
    return statements;
}

// Leaves isValid, status and isTrustedRoot at their defaults, because they depend on the other
// certificates and on the authorities.
CertificateInfo Describe(X509* certificate) {
    CertificateInfo info;
    info.der = net::DerOfCertificate(certificate);
    info.name = DisplayName(X509_get_subject_name(certificate));
    info.issuer = DisplayName(X509_get_issuer_name(certificate));
    info.validFrom = TimeText(X509_get0_notBefore(certificate));
    info.validTo = TimeText(X509_get0_notAfter(certificate));
    info.qualifiedStatements = QualifiedStatements(certificate);
    // Compares only the names and does not check the signature.
    info.isSelfIssued =
        X509_NAME_cmp(X509_get_subject_name(certificate), X509_get_issuer_name(certificate)) == 0;
    int index = 0;
    // The order must match CertificateInfo::Purpose, because `index` counts through the same
    // array: 0 for encryption, 1 for signatures and 2 for TLS.
    for (const int purpose : {X509_PURPOSE_SMIME_ENCRYPT, X509_PURPOSE_SMIME_SIGN, X509_PURPOSE_SSL_SERVER})
        info.purposes[index++] = X509_check_purpose(certificate, purpose, 0) == 1;
    const EVP_PKEY* key = X509_get0_pubkey(certificate);
    // The viewer lists the fields in this order. The encoded version starts at 0, so a version 3
    // certificate holds 2 and the 1 is added back.
    info.fields = {
        {NamedText::CertVersion, QString::number(X509_get_version(certificate) + 1)},
        {NamedText::CertSerial,
         Printed([&](BIO* out) { i2a_ASN1_INTEGER(out, X509_get0_serialNumber(certificate)); })},
        {NamedText::CertAlgorithm, OBJ_nid2ln(X509_get_signature_nid(certificate))},
        {NamedText::CertIssuer, FullName(X509_get_issuer_name(certificate))},
        {NamedText::CertValidFrom, info.validFrom},
        {NamedText::CertValidUntil, info.validTo},
        {NamedText::CertSubject, FullName(X509_get_subject_name(certificate))},
        {NamedText::CertPublicKey, Printed([&](BIO* out) {
             // The key is null if OpenSSL cannot decode it. The row then stays, with an empty
             // value.
             if (key) EVP_PKEY_print_public(out, key, 0, nullptr);
         })},
        {NamedText::CertFingerprint, Fingerprint(info.der)},
    };
    for (int i = 0; i < X509_get_ext_count(certificate); ++i) {
        X509_EXTENSION* extension = X509_get_ext(certificate, i);
        info.extensions.emplace_back(
            Printed([&](BIO* out) { i2a_ASN1_OBJECT(out, X509_EXTENSION_get_object(extension)); }),
            Printed([&](BIO* out) { X509V3_EXT_print(out, extension, X509V3_EXT_DUMP_UNKNOWN, 0); }));
    }
    return info;
}

}

QString Fingerprint(const std::string& der) {
    // The 32 bytes of the digest give 64 digits and 31 colons, 95 characters in all.
    return QString::fromLatin1(
        QByteArray::fromStdString(crypto::Hash(crypto::HashKind::Sha256, der)).toHex(':').toUpper());
}

std::vector<CertificateInfo> DescribeChain(const std::vector<std::string>& certificates,
                                           const std::vector<std::string>& trusted) {
    std::vector<Certificate> given;
    for (const std::string& der : certificates) given.push_back(Parse(der));
    // Only the first certificate is indispensable. Others that cannot be read stay in `given` as
    // null and are left out below.
    if (given.empty() || !given.front()) return {};
    // Frees only the stack. The certificates in it belong to `given`, which therefore has to
    // outlive every verification.
    const std::shared_ptr<STACK_OF(X509)> others(sk_X509_new_null(),
                                                 [](auto* stack) { sk_X509_free(stack); });
    for (const Certificate& each : given)
        if (each) sk_X509_push(others.get(), each.get());
    const net::Authorities roots(X509_STORE_new(), X509_STORE_free);
    X509_STORE_set_default_paths(roots.get());
    for (const std::string& der : trusted)
        if (const Certificate root = Parse(der)) X509_STORE_add_cert(roots.get(), root.get());
    // Returns the whole context, since the callers need either its chain or its error code. No
    // purpose or host name is set, so neither affects the result.
    const auto verify = [&](X509* certificate) {
        const std::shared_ptr<X509_STORE_CTX> context(X509_STORE_CTX_new(), X509_STORE_CTX_free);
        if (X509_STORE_CTX_init(context.get(), roots.get(), certificate, others.get()) != 1 ||
            X509_verify_cert(context.get()) < 0)
            X509_STORE_CTX_set_error(context.get(), X509_V_ERR_UNSPECIFIED);
        return context;
    };

    std::vector<CertificateInfo> chain;
    const auto whole = verify(given.front().get());
    // The chain is borrowed from `whole`, which must live until the loop ends. If none was built,
    // sk_X509_num returns -1 for the null pointer and the result stays empty.
    const STACK_OF(X509)* found = X509_STORE_CTX_get0_chain(whole.get());
    for (int i = 0; i < sk_X509_num(found); ++i) {
        CertificateInfo& info = chain.emplace_back(Describe(sk_X509_value(found, i)));
        // Each member is verified on its own, so a fault is shown where it lies: an expired
        // certificate below a good root is marked, and the root is not.
        const int error = X509_STORE_CTX_get_error(verify(sk_X509_value(found, i)).get());
        info.isValid = error == X509_V_OK;
        info.status =
            info.isValid ? Lng(NamedText::CertValid) : QString::fromStdString(net::StatusText(error));
        // Compares the complete DER with the user's own list, so a root known only to the system
        // does not count.
        info.isTrustedRoot = std::ranges::count(trusted, info.der) > 0;
    }
    // The path ends too early if its last member is neither a root nor valid. With a certificate
    // and its intermediate but no root, a third entry is added that has only a name and a status,
    // and its empty DER marks it as not found.
    if (!chain.empty() && !chain.back().isSelfIssued && !chain.back().isValid) {
        CertificateInfo missing;
        missing.name = chain.back().issuer;
        missing.status = Lng(NamedText::CertNotFound);
        chain.push_back(std::move(missing));
    }
    // OpenSSL keeps errors in a queue for each thread. Left there, those of failed parsing or
    // verification could be taken by later TLS calls for their own.
    ERR_clear_error();
    return chain;
}

}
