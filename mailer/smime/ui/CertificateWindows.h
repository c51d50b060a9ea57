#pragma once

#include "addrbook/ui/contacts/CertificateTools.h"
#include "net/ui/CertViewForm.h"
#include "secure/mail/SecureMail.h"
#include "ui/shell/Services.h"

namespace mailer::smime {

// Shows, imports, exports, generates and requests certificates. Main thread only.
class CertificateWindows final : public addrbook::CertificateTools, private TrustedRoots {
public:
    CertificateWindows(Services& services, secure::SecureMail& mail);

    // Shows the first certificate; the others may be its issuers. Returns true if the user trusted a root.
    bool ViewChain(QWidget* owner, std::vector<std::string> certificates);
    // Lists the certificates that are new and files them if the user agrees. None of them becomes trusted.
    bool ImportFromMail(QWidget* owner, std::vector<std::string> certificates, const TUser* account);
    void FindCertificatesByEmail(QWidget* owner, const TUser& account);

    Result<CertificateStore> ReadOwn(const TUser& account) override { return sources_.ReadOwn(account); }
    Status StoreOwn(const TUser& account, const CertificateStore& store) override;
    std::optional<CertificateStore> Import(QWidget* owner) override;
    void Export(QWidget* owner, const CertificateStore& store, const std::vector<std::size_t>& rows) override;
    void View(QWidget* owner, const CertificateStore& store, std::size_t row) override;
    std::optional<CertificateStore> Generate(QWidget* owner, const addrbook::TAddressItem& contact,
                                             const TUser& account) override;
    std::optional<CertificateStore> UseToken(QWidget* owner, const CertificateStore& store,
                                             const TUser& account) override;
    bool MayRemove(QWidget* owner, const CertificateStore& store, std::size_t row) override;
    bool CanRequest(const CertificateStore& store, std::size_t row, const TUser& account) override;
    void Request(QWidget* owner, const CertificateStore& store, std::size_t row, TUser& account) override;
    void ResetSigners(QWidget* owner, const TUser& account) override;
    void OfferFromMessage(QWidget* owner, MessageId message, const addrbook::Contact& contact) override;

private:
    std::vector<std::string> TrustedAuthorities() override { return sources_.Roots(); }
    Status AddTrustedRoot(const std::string& certificate) override {
        return sources_.AddTrustedRoot(certificate);
    }
    bool HasPrivateKey(const std::string& certificate) override {
        return sources_.HasPrivateKey(certificate);
    }
    std::string DescribeToken(const std::string& certificate) override;

    void ExportCertificates(QWidget* owner, const QString& caption,
                            const std::vector<std::string>& certificates, const CertificateStore& keys);
    CertificateStore WithOwnKeys(CertificateStore store, const TUser& account);
    Status QueueRequest(TUser& account, const std::string& address, const std::string& request);

    Services& services_;
    secure::SecureMail& mail_;
    CertificateSources& sources_;
};

}
