#pragma once

#include "secure/mail/SecureMail.h"

namespace mailer::secure {

// The secure-mail actions of the rules.
class SecureRules final : public filters::RuleSecureMail {
public:
    SecureRules(SecureMail& mail, SecurePrompts& prompts) : mail_(mail), prompts_(prompts) {}

    Result<Decrypted> Decrypt(const TMsgContent& message, bool, std::stop_token stop) override {
        const tokens::NoTokenQuestions quiet;
        return mail_.DecryptContent(message, std::move(stop));
    }
    Result<std::string> GetSignatureData(const TMsgContent& message,
                                         filters::SignatureSettings::Format format) override {
        return mail_.WriteSignatureData(message, format);
    }
    void OfferCertificates(const TMsgContent& message, const addrbook::Contact& sender,
                           const std::string& address) override;

private:
    SecureMail& mail_;
    SecurePrompts& prompts_;
};

}
