/*
 * Picks from a file the self-issued certificates that are no authority, name an address, have
 * their key in the same file and whose key is not known here. An unreadable file gives an empty
 * list.
 */
#include "smime/RestoredCertificates.h"

#include "core/Ascii.h"
#include "smime/CertificateSources.h"

namespace mailer::smime {

std::vector<std::string> FindUnknownRoots(CertificateSources& sources, std::string_view file) {
    const CertificateStore restored = ReadCertificateFile(file, {}).ValueOr({});
    std::vector<std::string> addresses;
    for (const std::string& each : restored.certificates)
        if (const CertificateFacts facts = FactsOf(each);
            facts.isSelfIssued && !facts.isAuthority && !facts.addresses.empty() && FindKey(restored, each) &&
            !sources.HasPrivateKey(each))
            addresses.push_back(Join(facts.addresses, ", "));
    return addresses;
}

}
