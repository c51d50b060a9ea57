#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "addrbook/formats/Entries.h"

// A contact's certificate store: PKCS#12 with an empty password, protected by the enciphered book around it.
// Nothing here makes a certificate trusted.
namespace mailer::addrbook {

struct CertificateSummary {
    std::string subject, issuer; // the common name, or else the whole name
    std::chrono::sys_seconds expires{};
    bool isRoot = false, hasKey = false;
    std::string details; // all fields as text
};

struct CertificateStore {
    ~CertificateStore(); // wipes the keys

    std::vector<std::string> certificates; // DER
    std::vector<std::string> keys;         // PKCS#8, DER; or references to keys on tokens

    // Reads PKCS#12, PKCS#7 or a single certificate, all as DER. Returns nothing for other bytes, and for a
    // store that neither the empty nor the given password opens.
    static std::optional<CertificateStore> Read(std::string_view bytes, const std::string& password = {});
    // Returns PKCS#12, enciphered unless the password is empty; or an empty string if that fails.
    std::string Write(const std::string& password = {}) const;

    // Returns the store for another program, to which references to keys on tokens mean nothing.
    CertificateStore WithoutReferences() const;

    CertificateSummary Summarize(std::size_t index) const;
    // Adds the certificates and keys that this store lacks. A reference to a key on a token counts before the
    // key itself, and replaces an earlier reference to it.
    void Merge(const CertificateStore& other);
    // Removes a certificate, and its private key unless another certificate uses that.
    void Remove(std::size_t index);
    // Makes this the contact's store, as pending bytes with the fields that describe it. Returns false,
    // changing nothing, if it cannot be written.
    bool AssignTo(TAddressItem& contact) const;
};

// Merges certificate bytes into `store`, the contact's present store. The contact gets the result as pending
// bytes, with the fields that describe it. Returns false, changing nothing, if either cannot be read; a
// contact without a store takes a password-protected one as it is.
bool AttachCertificate(TAddressItem& contact, std::string_view store, std::string_view bytes,
                       const std::string& password = {});

}
