#pragma once

#include <memory>

#include "filters/run/RuleServices.h"
#include "pgp/PgpDecoder.h"
#include "pgp/PgpProtector.h"
#include "smime/SmimeEngine.h"

namespace mailer::secure {

// Owns the engines. It does nothing until one of them is used. Thread-safe.
class SecureMail {
public:
    SecureMail(const SecureContext& context, const AccountList& accounts);

    pgp::Gpg& Gpg() { return *gpg_; }
    pgp::PgpProtector& PgpMime() { return pgpMime_; }
    pgp::PgpProtector& PgpInline() { return pgpInline_; }
    smime::SmimeEngine& Smime() { return *smime_; }
    // Handles the parts of both methods.
    const std::shared_ptr<SecurePartDecoder>& Decoder() const { return decoder_; }

    // Loads the message of a content again, with its signatures checked and nothing decrypted.
    Ref<TMsgContent> Examine(const TMsgContent& content) const;

    // Returns the message as it would be without encryption, with its subject marked. It fails unless all of
    // the message is encrypted. The error is NotFound if nothing is.
    Result<filters::RuleSecureMail::Decrypted> DecryptContent(const TMsgContent& content,
                                                              std::stop_token stop) const;

    // Returns the first S/MIME signature of a message, its certificate or a description of both.
    Result<std::string> WriteSignatureData(const TMsgContent& content,
                                           filters::SignatureSettings::Format format) const;

private:
    const std::shared_ptr<pgp::Gpg> gpg_;
    pgp::PgpProtector pgpMime_, pgpInline_;
    const std::shared_ptr<smime::SmimeEngine> smime_;
    const std::shared_ptr<SecurePartDecoder> decoder_;
};

// Returns the object as one of the engines', or null.
Ref<SecurityObject> AsSecurityObject(const Ref<TMailSecurityObject>& object);

// Returns the certificates that an S/MIME object carries. Those of a bad signature are left out.
std::vector<std::string> CertificatesOf(const SecurityObject& object);

}
