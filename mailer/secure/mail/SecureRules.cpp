#include "secure/mail/SecureRules.h"

#include <algorithm>

#include "core/OneLine.h"
#include "core/Texts.h"
#include "message/content/Secrecy.h"
#include "secure/mail/TextNames.h"

namespace mailer::secure {

void SecureRules::OfferCertificates(const TMsgContent& message, const addrbook::Contact& sender,
                                    const std::string& address) {
    smime::CertificateSources& sources = mail_.Smime().Sources();
    for (const Ref<TMailSecurityObject>& each : SecurityObjectsOf(*mail_.Examine(message))) {
        const Ref<SecurityObject> object = AsSecurityObject(each);
        const auto judged = object && object->IsSMime() ? object->Decisive() : std::nullopt;
        if (!judged || !HasAddress(judged->signature.certified, address)) continue;
        const std::vector<std::string>& carried = judged->signature.certificates;
        const std::vector<std::string> known = sources.FindCertificatesByAddress(address, nullptr);
        if (std::ranges::count(known, carried.front())) continue;
        if (!known.empty() &&
            !prompts_.Choose(FormatText(NamedText::SecAskNewCertificate, WholeOnOneLine(address)),
                             {smime::FactsOf(carried.front()).Describe()}, {}))
            continue;
        Status added = sources.AddToContact(sender, carried.front());
        for (const std::string& issuer : smime::FindChain(carried.front(), carried))
            if (const auto filed = sources.AddToAddressBook(issuer, nullptr); !filed) added = filed.error();
        if (!added && message.account)
            filters::LogForRules(*message.account, LogLevel::Error, added.error().text);
    }
}

}
