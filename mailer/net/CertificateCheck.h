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
    int libraryError = 0;                      // X509_V_ERR_...
    bool isForOtherHost = false;               // Also set if a missing authority is the verdict.
    std::string reason = {};                   // For the user. Empty if the certificate is valid.
    std::vector<std::string> issuerLines = {}; // Describes the chain that was found, for the account log.
};

// Returns true if the user may be asked to accept a certificate with this verdict.
bool OnlyTrustIsMissing(Verdict verdict);

// The trusted authorities of a PEM file, or the system's for an empty path. The system's are loaded once and
// shared, so callers must not change the store.
using Authorities = std::shared_ptr<X509_STORE>;
Result<Authorities> LoadAuthorities(const std::filesystem::path& file);

// Checks a server's certificate, given the others that it sent: the chain, the dates, the purpose, and the
// host name or address. A wildcard matches one label, and never a whole public suffix ("*.co.uk"). Keys and
// signatures below the security level are refused. `trusted` holds further authorities as DER.
CertificateReport CheckCertificate(X509* certificate, STACK_OF(X509) * others, const Authorities& authorities,
                                   const std::vector<std::string>& trusted, const std::string& host,
                                   int securityLevel = 1);

// Returns the user's text for an error X509_V_ERR_...
std::string StatusText(int error);

// Returns the "Certificate S/N: ..." line for the account log.
std::string SummaryOfCertificate(X509* certificate);
// Returns the "Owner: ..." line for the account log.
std::string OwnerLine(X509* certificate);

std::string DerOfCertificate(X509* certificate);

}
