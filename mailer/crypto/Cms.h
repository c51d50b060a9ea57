#pragma once

#include <openssl/cms.h>

namespace mailer::crypto {

// Returns whether an encrypted content can be opened with the private key of this certificate.
inline bool IsRecipient(CMS_ContentInfo* cms, X509* certificate) {
    const auto* recipients = cms ? CMS_get0_RecipientInfos(cms) : nullptr;
    for (int i = 0; certificate && i < sk_CMS_RecipientInfo_num(recipients); ++i) {
        CMS_RecipientInfo* recipient = sk_CMS_RecipientInfo_value(recipients, i);
        const auto* agreed = CMS_RecipientInfo_type(recipient) == CMS_RECIPINFO_AGREE
                                 ? CMS_RecipientInfo_kari_get0_reks(recipient)
                                 : nullptr;
        if (CMS_RecipientInfo_type(recipient) == CMS_RECIPINFO_TRANS &&
            CMS_RecipientInfo_ktri_cert_cmp(recipient, certificate) == 0)
            return true;
        for (int j = 0; j < sk_CMS_RecipientEncryptedKey_num(agreed); ++j)
            if (CMS_RecipientEncryptedKey_cert_cmp(sk_CMS_RecipientEncryptedKey_value(agreed, j),
                                                   certificate) == 0)
                return true;
    }
    return false;
}

}
