#pragma once

#include <QStringList>
#include <string>
#include <vector>

#include "core/Texts.h"

namespace mailer {

// What the certificate viewer shows about one certificate.
struct CertificateInfo {
    struct Field {
        TextId name;
        QString value;
    };
    enum Purpose { kEncryption, kSignatures, kTls, kPurposeCount };

    std::string der; // Empty for an issuer that was not found.
    QString name, issuer, validFrom, validTo, status;
    QStringList qualifiedStatements; // The signature laws that the issuer claims to comply with.
    bool isValid = false, isSelfIssued = false, isTrustedRoot = false;
    bool purposes[kPurposeCount] = {};
    std::vector<Field> fields;
    std::vector<std::pair<QString, QString>> extensions;
};

// Returns the chain from the first of `certificates` to its root, each one verified. The others are
// candidates for its issuers, and `trusted` holds the user's own roots. All are DER. The result is empty if
// the first is unreadable.
std::vector<CertificateInfo> DescribeChain(const std::vector<std::string>& certificates,
                                           const std::vector<std::string>& trusted);

// Returns the SHA-256 digest as "AB:CD:...", as other programs and server administrators show it.
QString Fingerprint(const std::string& der);

}
