#pragma once

#include <mutex>
#include <stop_token>
#include <string>
#include <vector>

#include "addrbook/AddressBook.h"
#include "secure/Context.h"
#include "smime/Certificates.h"
#include "store/accounts/AccountList.h"

namespace mailer::smime {

// Where certificates are kept: own ones with their keys in each account's file, those of others with their
// contacts, and authorities in address books of their own. What is trusted for TLS is not among them.
// Thread-safe.
class CertificateSources {
public:
    CertificateSources(const secure::SecureContext& context, const AccountList& accounts)
        : context_(context), accounts_(accounts), passphrases_(context.clock) {}

    // ---- Own certificates

    // A file with a passphrase of its own asks for it, unless `mayAsk` is false.
    Result<CertificateStore> ReadOwn(const TUser& account, bool mayAsk = true, std::stop_token stop = {});
    // Reads the file, lets `change` edit it and stores it, with the same passphrase.
    Status ChangeOwn(const TUser& account, const std::function<void(CertificateStore&)>& change);
    // Returns the account, if it is one, and then all others that are not locked.
    std::vector<Ref<const TUser>> AccountsFrom(const TUser* account) const;
    bool HasPrivateKey(const std::string& certificate);
    // Returns the reference to a private key on a token, or an empty text.
    std::string FindReference(const std::string& certificate);
    void ForgetPassphrases() { passphrases_.Clear(); }

    // The fingerprint of the certificate that the user has chosen for signing with an address; may be empty.
    std::string GetDefaultSigner(const TUser& account, const std::string& address);
    Status SetDefaultSigner(const TUser& account, const std::string& address, const std::string& fingerprint);
    Status ResetSigners(const TUser& account);

    // ---- Those of others

    // Returns the certificates of the account, which may be null, and of contacts that name exactly this
    // address.
    std::vector<std::string> FindCertificatesByAddress(const std::string& address, const TUser* account);
    // Whether a contact or a book of authorities has the certificate.
    bool IsKnown(const std::string& certificate);
    // Files the certificate without trusting it: with the contact of its address, which is created if
    // necessary, or with the intermediate authorities. Returns a report for the user.
    Result<std::string> AddToAddressBook(const std::string& certificate, const TUser* account);
    Status AddToContact(const addrbook::Contact& contact, const std::string& certificate);

    // ---- Trust

    // Returns the certificates in the books of trusted roots. They also vouch for mail servers.
    std::vector<std::string> RootAuthorities();
    // Returns those, and the user's self-signed certificates that are no authorities.
    std::vector<std::string> Roots();
    std::vector<std::string> Intermediates();
    Status AddTrustedRoot(const std::string& certificate);
    Trust Check(const std::string& certificate, const std::vector<std::string>& carried, Purpose purpose,
                std::optional<std::chrono::sys_seconds> time = {});

private:
    Result<CertificateStore> Open(const TUser& account, bool mayAsk, std::stop_token stop,
                                  std::string& passphrase);
    std::vector<std::string> CertificatesIn(addrbook::BookKind kind);
    Result<addrbook::BookPtr> AddToAuthorities(addrbook::BookKind kind, const std::string& certificate);

    const secure::SecureContext context_;
    const AccountList& accounts_;
    secure::PassphraseCache passphrases_;
    std::mutex signersMutex_; // held while the file of default signers is changed
};

}
