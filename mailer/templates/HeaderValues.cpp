#include "templates/HeaderValues.h"

#include <algorithm>
#include <charconv>
#include <set>

#include "addrbook/formats/Entries.h"
#include "core/Ascii.h"
#include "core/MailAddress.h"
#include "message/rfc822/AddressList.h"
#include "message/rfc822/LocalFiles.h"
#include "message/rfc822/Tokens.h"
#include "message/text/WordBreaks.h"

namespace mailer::templates {
namespace {

// The address without a route, and without decoding: a decoded address could hold a second one.
std::string PlainAddress(const TRFCAddressItem& item) {
    return item.domain.empty() ? item.localPart : item.localPart + '@' + item.domain;
}

std::string Initials(std::string_view name) {
    std::string initials;
    for (std::string_view word : Split(name, ' ')) {
        while (!word.empty() && !IsWordCharacter(CodePointAt(word, 0)))
            word.remove_prefix(NextGrapheme(word, 0));
        initials += word.substr(0, NextGrapheme(word, 0));
    }
    return initials;
}

}

std::string FoldLineBreaks(std::string_view text) {
    std::string folded = ReplaceAll(std::string(text), "\r\n", " ");
    std::ranges::replace_if(folded, [](char c) { return c == '\r' || c == '\n' || c == '\0'; }, ' ');
    return folded;
}

std::string ReplaceInvalidFileCharacters(std::string_view text, std::string_view replacement) {
    constexpr std::string_view kInvalid = "\"*/:<>?\\|\x7F";
    std::string name;
    for (const char& c : text)
        name += static_cast<unsigned char>(c) < ' ' || kInvalid.find(c) != kInvalid.npos
                    ? replacement
                    : std::string_view(&c, 1);
    return name;
}

ReplyPrefixes ParseRePrefix(std::string_view subject) {
    constexpr int kMaxCount = 1'000'000;
    ReplyPrefixes prefixes{.rest = Trim(subject)};
    while (StartsWithNoCase(prefixes.rest, "re")) {
        std::string_view rest = Trim(prefixes.rest.substr(2));
        int count = 1;
        if (rest.starts_with('[')) {
            const auto [end, error] = std::from_chars(rest.data() + 1, rest.data() + rest.size(), count);
            rest.remove_prefix(static_cast<std::size_t>(end - rest.data()));
            if (error != std::errc() || !rest.starts_with(']')) break;
            rest = Trim(rest.substr(1));
        }
        if (!rest.starts_with(':')) break;
        prefixes = {std::min(kMaxCount, prefixes.count + std::clamp(count, 1, kMaxCount)),
                    Trim(rest.substr(1))};
    }
    return prefixes;
}

std::string FormatRePrefix(int count) { return count > 1 ? "Re[" + std::to_string(count) + "]: " : "Re: "; }

std::string FormatSenderAddress(std::string_view name, std::string_view address) {
    name = Trim(name);
    address = Trim(address);
    if (name.empty()) return std::string(address);
    return QuotePhraseIfNeeded(name) + (address.empty() ? "" : " <" + std::string(address) + ">");
}

std::string CleanAddressList(std::string_view list, std::string_view ownList) {
    const TRFCAddressList own(ownList);
    std::vector<std::string> entries;
    for (const TRFCAddressItem& item : TRFCAddressList(list)) {
        if (item.localPart.empty()) continue;
        const std::string entry =
            FormatSenderAddress(FoldLineBreaks(item.GetDisplayName()), PlainAddress(item));
        // What counts is how the rewritten entry will be read.
        const TRFCAddressList reread(entry);
        if (reread.size() != 1 || PlainAddress(reread[0]) != PlainAddress(item)) continue;
        if (item.domain.empty() && item.GetAddress() != item.localPart) continue; // an encoded word
        if (!IsLocalRecipient(item) || std::ranges::count(own, item) > 0) entries.push_back(entry);
    }
    return Join(entries, ", ");
}

std::string AppendAddresses(std::string_view list, std::string_view more) {
    if (Trim(list).empty()) return std::string(more);
    const auto keyOf = [](const TRFCAddressItem& item) {
        return IsLocalRecipient(item) ? ToLowerAscii(item.name + item.localPart)
                                      : AddressKey(PlainAddress(item));
    };
    std::set<std::string> known;
    for (const TRFCAddressItem& item : TRFCAddressList(list)) known.insert(keyOf(item));
    std::string result(list);
    for (const TRFCAddressItem& item : TRFCAddressList(more))
        if (known.insert(keyOf(item)).second) result.append(", ").append(item.GetFullAddress());
    return result;
}

std::string GetAddressPart(std::string_view list, AddressPart part, std::size_t index) {
    const TRFCAddressList entries(list);
    if (entries.empty()) return {};
    const TRFCAddressItem& item = entries[index < entries.size() ? index : 0];
    if (part == AddressPart::Address) return PlainAddress(item);
    const std::string name(Trim(item.GetDisplayName()));
    if (name.empty()) return part == AddressPart::LastName ? "" : PlainAddress(item);
    if (part == AddressPart::Name) return name;

    // Mailing lists call a sender "Ann Lee via Gardeners" or "'Ann Lee' via Gardeners".
    std::string_view full = std::string_view(name).substr(0, name.find(" via "));
    if (full.size() > 2 && full.starts_with('\'') && full.ends_with('\''))
        full = full.substr(1, full.size() - 2);
    full = addrbook::WithoutNameSuffix(full);
    const std::size_t comma = full.find(','), space = full.rfind(' ');
    const bool wantsFirst = part == AddressPart::FirstName;
    if (comma != full.npos)
        return std::string(Trim(wantsFirst ? full.substr(comma + 1) : full.substr(0, comma)));
    if (space == full.npos) return wantsFirst ? std::string(full) : "";
    return std::string(Trim(wantsFirst ? full.substr(0, space) : full.substr(space)));
}

std::string GetQuotePrefixText(std::string_view style, std::string_view sender) {
    // The prefix is repeated on every line, and the sender chooses the name.
    constexpr std::size_t kMaxNameBytes = 60;
    const auto partOf = [&](char letter) {
        const AddressPart part = letter == 'F'   ? AddressPart::FirstName
                                 : letter == 'L' ? AddressPart::LastName
                                                 : AddressPart::Name;
        const std::string name = GetAddressPart(sender, part);
        return std::string(CutUtf8(name, kMaxNameBytes));
    };
    if (style.empty() || EqualNoCase(style, "NONE")) return {};
    switch (const char letter = ToUpperAscii(style[0])) {
        case '=':
            return std::string(style.substr(1));
        case 'I':
            return Initials(partOf(style.size() > 1 ? ToUpperAscii(style[1]) : 'N'));
        case 'F':
        case 'L':
        case 'N':
            return partOf(letter);
        default:
            return {};
    }
}

}
