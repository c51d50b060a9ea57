#include "net/CertificateCheck.h"

#include <libpsl.h>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/x509_vfy.h>
#include <openssl/x509v3.h>

#include <algorithm>
#include <ctime>
#include <string_view>

#include "core/Ascii.h"
#include "core/LocalTime.h"
#include "core/Texts.h"
#include "core/base/Freed.h"
#include "net/Resolver.h"
#include "net/TextNames.h"

namespace mailer::net {

namespace {

using Certificate = std::unique_ptr<X509, Freed<X509_free>>;
using CheckContext = std::unique_ptr<X509_STORE_CTX, Freed<X509_STORE_CTX_free>>;

Certificate CertificateOfDer(std::string_view der) {
    const auto* bytes = reinterpret_cast<const unsigned char*>(der.data());
    return Certificate(d2i_X509(nullptr, &bytes, static_cast<long>(der.size())));
}

Verdict VerdictOf(int error) {
    switch (error) {
        case X509_V_OK:
            return Verdict::Valid;
        case X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT:
        case X509_V_ERR_SELF_SIGNED_CERT_IN_CHAIN:
        case X509_V_ERR_CERT_UNTRUSTED:
            return Verdict::RootNotTrusted;
        case X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT:
        case X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT_LOCALLY:
        case X509_V_ERR_UNABLE_TO_VERIFY_LEAF_SIGNATURE:
            return Verdict::IssuerNotFound;
        case X509_V_ERR_CERT_CHAIN_TOO_LONG:
        case X509_V_ERR_PATH_LENGTH_EXCEEDED:
            return Verdict::PathTooLong;
        case X509_V_ERR_CERT_NOT_YET_VALID:
        case X509_V_ERR_CERT_HAS_EXPIRED:
            return Verdict::Expired;
        case X509_V_ERR_CERT_REVOKED:
            return Verdict::Revoked;
        case X509_V_ERR_INVALID_PURPOSE:
        case X509_V_ERR_EE_KEY_TOO_SMALL:
        case X509_V_ERR_CA_KEY_TOO_SMALL:
        case X509_V_ERR_CA_MD_TOO_WEAK:
            return Verdict::Unusable;
        case X509_V_ERR_HOSTNAME_MISMATCH:
        case X509_V_ERR_IP_ADDRESS_MISMATCH:
            return Verdict::WrongHost;
        default:
            return Verdict::Invalid;
    }
}

// Continues the check after an untrusted authority, because the user may decide to trust it. Any other fault
// of the certificate is more important.
int CollectErrors(int ok, X509_STORE_CTX* context) {
    if (ok) return 1;
    int& worst = *static_cast<int*>(X509_STORE_CTX_get_app_data(context));
    const int error = X509_STORE_CTX_get_error(context);
    if (worst == X509_V_OK || (OnlyTrustIsMissing(VerdictOf(worst)) && !OnlyTrustIsMissing(VerdictOf(error))))
        worst = error;
    return 1;
}

Result<Authorities> ReadAuthorities(const std::filesystem::path& file) {
    const Authorities store(X509_STORE_new(), X509_STORE_free);
    const int loaded = file.empty() ? X509_STORE_set_default_paths(store.get())
                                    : X509_STORE_load_file(store.get(), file.c_str());
    ERR_clear_error();
    if (!loaded) return Error(ErrorKind::NotFound, FormatText(NamedText::NetNoAuthorities, file.string()));
    return store;
}

bool MatchesHost(X509* certificate, const std::string& host) {
    if (IsAddress(host)) return X509_check_ip_asc(certificate, host.c_str(), 0) == 1;
    char* matched = nullptr;
    if (X509_check_host(certificate, host.data(), host.size(), X509_CHECK_FLAG_NO_PARTIAL_WILDCARDS,
                        &matched) != 1)
        return false;
    const std::string name = matched ? matched : "";
    OPENSSL_free(matched);
    return !name.starts_with("*.") || !psl_is_public_suffix(psl_builtin(), name.c_str() + 2);
}

std::string NameText(const X509_NAME* name) {
    for (const int part : {NID_commonName, NID_organizationName, NID_organizationalUnitName}) {
        const int index = X509_NAME_get_index_by_NID(name, part, -1);
        if (index < 0) continue;
        unsigned char* text = nullptr;
        const int length =
            ASN1_STRING_to_UTF8(&text, X509_NAME_ENTRY_get_data(X509_NAME_get_entry(name, index)));
        if (length < 0) continue;
        std::string result(reinterpret_cast<const char*>(text), static_cast<std::size_t>(length));
        OPENSSL_free(text);
        return result;
    }
    return {};
}

std::vector<std::string> HostNames(X509* certificate) {
    std::vector<std::string> names;
    const auto add = [&](const ASN1_STRING* text) {
        std::string name(reinterpret_cast<const char*>(ASN1_STRING_get0_data(text)),
                         static_cast<std::size_t>(ASN1_STRING_length(text)));
        if (std::find(names.begin(), names.end(), name) == names.end()) names.push_back(std::move(name));
    };
    auto* alternatives =
        static_cast<GENERAL_NAMES*>(X509_get_ext_d2i(certificate, NID_subject_alt_name, nullptr, nullptr));
    for (int i = 0; i < sk_GENERAL_NAME_num(alternatives); ++i) {
        const GENERAL_NAME* name = sk_GENERAL_NAME_value(alternatives, i);
        if (name->type == GEN_DNS) add(name->d.dNSName);
    }
    GENERAL_NAMES_free(alternatives);
    if (names.empty()) names.push_back(NameText(X509_get_subject_name(certificate)));
    return names;
}

std::string DateText(const ASN1_TIME* time) {
    std::tm parts{};
    if (!ASN1_TIME_to_tm(time, &parts)) return "?";
    return FormatLocalTime(std::chrono::sys_seconds(std::chrono::seconds(::timegm(&parts))), DateStyle::Short,
                           DateStyle::Short);
}

std::string SerialText(X509* certificate) {
    const ASN1_INTEGER* serial = X509_get0_serialNumber(certificate);
    return HexOfBytes({reinterpret_cast<const char*>(ASN1_STRING_get0_data(serial)),
                       static_cast<std::size_t>(ASN1_STRING_length(serial))});
}

bool IsSelfIssued(X509* certificate) {
    return X509_NAME_cmp(X509_get_subject_name(certificate), X509_get_issuer_name(certificate)) == 0;
}

std::vector<std::string> IssuerLines(STACK_OF(X509) * chain) {
    std::vector<std::string> lines;
    for (int i = 0; i < sk_X509_num(chain); ++i) {
        X509* link = sk_X509_value(chain, i);
        const std::string issuer = NameText(X509_get_issuer_name(link));
        if (!IsSelfIssued(link))
            lines.push_back(FormatText(NamedText::LogTlsIssuer, issuer));
        else if (lines.empty())
            lines.push_back(GetLng(NamedText::LogTlsSelfIssued));
        else
            lines.back() = FormatText(NamedText::LogTlsRoot, issuer);
    }
    return lines;
}

// Fills in the issuer lines and the most serious error of the chain.
CertificateReport VerifyChain(X509* certificate, STACK_OF(X509) * others, X509_STORE* authorities,
                              int securityLevel) {
    CertificateReport report{.libraryError = X509_V_ERR_UNSPECIFIED};
    const CheckContext context(X509_STORE_CTX_new());
    if (context && X509_STORE_CTX_init(context.get(), authorities, certificate, others)) {
        X509_STORE_CTX_set_default(context.get(), "ssl_server");
        // A trusted authority needs no root above it.
        X509_STORE_CTX_set_flags(context.get(), X509_V_FLAG_PARTIAL_CHAIN | X509_V_FLAG_TRUSTED_FIRST);
        X509_VERIFY_PARAM_set_auth_level(X509_STORE_CTX_get0_param(context.get()), securityLevel);
        int worst = X509_V_OK;
        X509_STORE_CTX_set_app_data(context.get(), &worst);
        X509_STORE_CTX_set_verify_cb(context.get(), CollectErrors);
        if (X509_verify_cert(context.get()) == 1) report.libraryError = worst;
        report.issuerLines = IssuerLines(X509_STORE_CTX_get0_chain(context.get()));
    }
    ERR_clear_error();
    return report;
}

}

bool OnlyTrustIsMissing(Verdict verdict) {
    return verdict == Verdict::RootNotTrusted || verdict == Verdict::IssuerNotFound;
}

Result<Authorities> LoadAuthorities(const std::filesystem::path& file) {
    if (!file.empty()) return ReadAuthorities(file);
    // Parsing the system's bundle costs more than a handshake.
    static const auto* const system = new Result<Authorities>(ReadAuthorities({}));
    return *system;
}

std::string StatusText(int error) {
    constexpr struct {
        int error;
        TextId text;
    } kTexts[] = {
        {X509_V_ERR_SIGNATURE_ALGORITHM_MISMATCH, NamedText::ChainAlgorithmMismatch},
        {X509_V_ERR_CERT_NOT_YET_VALID, NamedText::ChainNotYetValid},
        {X509_V_ERR_CERT_HAS_EXPIRED, NamedText::ChainExpired},
        {X509_V_ERR_CA_MD_TOO_WEAK, NamedText::ChainWeakAlgorithm},
        {X509_V_ERR_EE_KEY_TOO_SMALL, NamedText::ChainWeakKey},
        {X509_V_ERR_CA_KEY_TOO_SMALL, NamedText::ChainWeakKey},
        {X509_V_ERR_CERT_SIGNATURE_FAILURE, NamedText::ChainBadSignature},
        {X509_V_ERR_INVALID_CA, NamedText::ChainIssuerIsNoAuthority},
        {X509_V_ERR_KEYUSAGE_NO_CERTSIGN, NamedText::ChainIssuerCannotSign},
        {X509_V_ERR_INVALID_PURPOSE, NamedText::ChainWrongPurpose},
        {X509_V_ERR_UNHANDLED_CRITICAL_EXTENSION, NamedText::ChainUnknownExtension},
    };
    for (const auto& row : kTexts)
        if (row.error == error) return GetLng(row.text);
    switch (VerdictOf(error)) {
        case Verdict::RootNotTrusted:
            return GetLng(NamedText::ChainRootNotTrusted);
        case Verdict::IssuerNotFound:
            return GetLng(NamedText::ChainIssuerNotFound);
        case Verdict::PathTooLong:
            return GetLng(NamedText::ChainTooLong);
        default:
            return X509_verify_cert_error_string(error);
    }
}

CertificateReport CheckCertificate(X509* certificate, STACK_OF(X509) * others, const Authorities& authorities,
                                   const std::vector<std::string>& trusted, const std::string& host,
                                   int securityLevel) {
    CertificateReport report = VerifyChain(certificate, others, authorities.get(), securityLevel);
    if (OnlyTrustIsMissing(VerdictOf(report.libraryError)) && !trusted.empty()) {
        // `authorities` is shared by all connections, so the user's own go into a separate store.
        const Authorities own(X509_STORE_new(), X509_STORE_free);
        for (const std::string& der : trusted)
            if (const Certificate extra = CertificateOfDer(der)) X509_STORE_add_cert(own.get(), extra.get());
        report = VerifyChain(certificate, others, own.get(), securityLevel);
    }
    report.isForOtherHost = !MatchesHost(certificate, host);
    if (report.libraryError == X509_V_OK && report.isForOtherHost)
        report.libraryError = X509_V_ERR_HOSTNAME_MISMATCH;

    report.verdict = VerdictOf(report.libraryError);
    if (report.verdict == Verdict::WrongHost)
        report.reason = FormatText(NamedText::LogTlsWrongHost, host);
    else if (report.verdict != Verdict::Valid)
        report.reason = FormatText(NamedText::LogTlsInvalidCertificate, StatusText(report.libraryError));
    return report;
}

std::string SummaryOfCertificate(X509* certificate) {
    const EVP_PKEY* key = X509_get0_pubkey(certificate);
    const std::vector<std::string> hosts = HostNames(certificate);
    const char* algorithm = key ? EVP_PKEY_get0_type_name(key) : nullptr;
    return FormatText(NamedText::LogTlsCertificate, SerialText(certificate), algorithm ? algorithm : "?",
                      key ? EVP_PKEY_get_bits(key) : 0, DateText(X509_get0_notBefore(certificate)),
                      DateText(X509_get0_notAfter(certificate)), hosts.size(), Join(hosts, ", "));
}

std::string OwnerLine(X509* certificate) {
    return FormatText(NamedText::LogTlsOwner, NameText(X509_get_subject_name(certificate)));
}

std::string DerOfCertificate(X509* certificate) {
    unsigned char* bytes = nullptr;
    const int size = i2d_X509(certificate, &bytes);
    if (size < 0) return {};
    std::string der(reinterpret_cast<const char*>(bytes), static_cast<std::size_t>(size));
    OPENSSL_free(bytes);
    return der;
}

}
