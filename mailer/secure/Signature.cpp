#include "secure/Signature.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/MailAddress.h"
#include "core/OneLine.h"
#include "core/Texts.h"
#include "secure/TextNames.h"

namespace mailer::secure {

namespace {

// In the order of Verdict.
constexpr TextId kDescriptions[] = {
    NamedText::SecValid,     NamedText::SecPartial,     NamedText::SecUncertified, NamedText::SecExpired,
    NamedText::SecStranger,  NamedText::SecOtherSender, NamedText::SecWeakHash,    NamedText::SecNoKey,
    NamedText::SecUnchecked, NamedText::SecRevoked,     NamedText::SecBad,
};

}

Verdict Signature::JudgeFor(const std::vector<std::string>& senders) const {
    const auto namesAll = [&](const std::vector<std::string>& list) {
        return !senders.empty() &&
               std::ranges::all_of(senders, [&](const std::string& each) { return HasAddress(list, each); });
    };
    if (check == Verdict::Expired && !addresses.empty() && !namesAll(addresses)) return Verdict::Stranger;
    if (check != Verdict::Valid) return check;
    if (namesAll(certified)) return Verdict::Valid;
    if (namesAll(addresses)) return Verdict::Uncertified;
    // OtherSender presents the signer's name as a fact, and anybody can put any name on a key.
    return certified.empty() ? Verdict::Stranger : Verdict::OtherSender;
}

std::string Signature::Describe(Verdict verdict) const {
    constexpr std::size_t kMostSignerBytes = 500; // a name with its address
    const std::string who = verdict == Verdict::Unchecked ? problem
                            : !signer.empty()             ? OnOneLine(signer, kMostSignerBytes)
                            : !fingerprint.empty()        ? GroupDigits(fingerprint)
                                                          : GetLng(NamedText::SecNobody);
    const TextId text = verdict == Verdict::Expired && wasTrusted ? NamedText::SecExpiredSince
                                                                  : kDescriptions[static_cast<int>(verdict)];
    return FormatText(text, who);
}

bool HasAddress(const std::vector<std::string>& addresses, std::string_view address) {
    return std::ranges::any_of(addresses,
                               [&](const std::string& each) { return IsSameAddress(each, address); });
}

std::string CleanName(std::string_view name) {
    constexpr std::size_t kMaxName = 160;
    return OnOneLine(name, kMaxName);
}

std::string GroupDigits(std::string_view fingerprint) {
    constexpr std::size_t kGroup = 4;
    std::vector<std::string_view> groups;
    for (std::size_t i = 0; i < fingerprint.size(); i += kGroup)
        groups.push_back(fingerprint.substr(i, kGroup));
    return Join(groups, " ");
}

}
