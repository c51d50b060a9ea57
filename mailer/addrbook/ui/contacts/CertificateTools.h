#pragma once

#include <optional>
#include <vector>

#include "addrbook/AddressBook.h"
#include "addrbook/formats/CertificateStore.h"
#include "ui/shell/MessageId.h"

class QWidget;

namespace mailer {
class TUser;
}

namespace mailer::addrbook {

// What S/MIME does for the certificates page. Find it through Services::interfaces. Main thread only.
// Functions with an owner report their own errors, and return nothing after one or a cancel.
class CertificateTools {
public:
    virtual Result<CertificateStore> ReadOwn(const TUser& account) = 0;
    virtual Status StoreOwn(const TUser& account, const CertificateStore& store) = 0;

    virtual std::optional<CertificateStore> Import(QWidget* owner) = 0;
    virtual void Export(QWidget* owner, const CertificateStore& store,
                        const std::vector<std::size_t>& rows) = 0;
    virtual void View(QWidget* owner, const CertificateStore& store, std::size_t row) = 0;
    // The new certificate and its key are stored with the account at once.
    virtual std::optional<CertificateStore> Generate(QWidget* owner, const TAddressItem& contact,
                                                     const TUser& account) = 0;
    // Lets the user select a token, and returns the certificates with references to their keys on it: those
    // that the store has, and the others if the user agrees. They are stored with the account at once.
    virtual std::optional<CertificateStore> UseToken(QWidget* owner, const CertificateStore& store,
                                                     const TUser& account) = 0;
    // If the certificate's private key is on a token, offers to delete it there. Returns false after a
    // cancel.
    virtual bool MayRemove(QWidget* owner, const CertificateStore& store, std::size_t row) = 0;
    // The private key may be in the store or with the account.
    virtual bool CanRequest(const CertificateStore& store, std::size_t row, const TUser& account) = 0;
    virtual void Request(QWidget* owner, const CertificateStore& store, std::size_t row, TUser& account) = 0;
    virtual void ResetSigners(QWidget* owner, const TUser& account) = 0;
    // Offers to add the certificates that a message carries for the contact's addresses.
    virtual void OfferFromMessage(QWidget* owner, MessageId message, const Contact& contact) = 0;

protected:
    ~CertificateTools() = default;
};

}
