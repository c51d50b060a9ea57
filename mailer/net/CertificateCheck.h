#pragma once

#include <openssl/x509.h>

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "core/base/Result.h"
#include "net/Trust.h"

namespace mailer::net {

struct CertificateReport {
    Verdict verdict = Verdict::Invalid;
    int libraryError = 0; // X509_V_ERR_...
    std::string reason;   // for people; empty when valid
};

// The authorities of a PEM file, or the system's for an empty path; null when the file has none.
using Authorities = std::shared_ptr<X509_STORE>;
Result<Authorities> LoadAuthorities(const std::filesystem::path& file);

// Checks a server's own certificate with the others that it sent: chain, dates, purpose, and the name or
// address by which it was called. A wildcard stands for one label, and never for all of a public suffix
// ("*.co.uk"). Keys and signatures below the library's security level count as forged.
CertificateReport CheckCertificate(X509* certificate, STACK_OF(X509) * others, const Authorities& authorities,
                                   const std::vector<std::string>& trusted, const std::string& host,
                                   int securityLevel = 1);

// "Certificate S/N: ..., algorithm: ...", for the account log.
std::string SummaryOfCertificate(X509* certificate);
// "Owner: ...", then one line for each issuer of the chain.
std::vector<std::string> OwnerLines(X509* certificate, STACK_OF(X509) * chain);

std::string DerOfCertificate(X509* certificate);

}
