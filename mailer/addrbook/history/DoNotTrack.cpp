/*
 * Parses the do-not-track text into an ordered list of rules once, in the constructor, and then
 * answers ShouldTrack by walking that list. LineFor goes the other way and writes one line of such
 * text. What it writes must be read back by the constructor as the same rule, so both depend on
 * kPrefixes and on the meaning of a doubled prefix.
 */
#include "addrbook/history/DoNotTrack.h"

#include "addrbook/formats/Entries.h"
#include "core/Ascii.h"
#include "core/MailAddress.h"

namespace mailer::addrbook {

namespace {

struct Prefix {
    char character;
    MaskType type;
    bool tracks;
};
constexpr Prefix kPrefixes[] = {
    {.character = '*', .type = MaskType::Contains, .tracks = false},
    {.character = '>', .type = MaskType::StartsWith, .tracks = false},
    {.character = '<', .type = MaskType::EndsWith, .tracks = false},
    {.character = '=', .type = MaskType::Equals, .tracks = true},
    {.character = '+', .type = MaskType::Contains, .tracks = true},
};

const Prefix* PrefixOf(std::string_view line) {
    for (const Prefix& prefix : kPrefixes)
        if (line.starts_with(prefix.character)) return &prefix;
    return nullptr;
}

}

bool MatchesMask(MaskType type, std::string_view pattern, std::string_view address) {
    // Each address contains, starts with and ends with the empty string, so without this test a
    // line of only "*" would match them all. Blank lines also become rules with an empty pattern,
    // and this makes them harmless.
    if (pattern.empty()) return false;
    switch (type) {
        case MaskType::Equals:
            return address == pattern;
        case MaskType::Contains:
            return address.find(pattern) != address.npos;
        case MaskType::StartsWith:
            return address.starts_with(pattern);
        case MaskType::EndsWith:
            return address.ends_with(pattern);
    }
    return false;
}

DoNotTrackList::DoNotTrackList(std::string_view text) {
    for (std::string_view line : SplitLines(text)) {
        line = Trim(line);
        const Prefix* prefix = PrefixOf(line);
        if (prefix) line.remove_prefix(1);
        // A doubled prefix is the first character of an exact address.
        if (!prefix || line.starts_with(prefix->character))
            rules_.push_back({MaskType::Equals, false, MatchKey(line)});
        else
            rules_.push_back({prefix->type, prefix->tracks, MatchKey(line)});
    }
}

bool DoNotTrackList::ShouldTrack(std::string_view address) const {
    // A line may have either form of a domain.
    const std::string key = MatchKey(WithReadableDomains(address)), ascii = AddressMatchKey(address);
    // The order of rules_ is the order of the lines, so an exception works only above the pattern
    // that it limits.
    for (const Rule& rule : rules_)
        if (MatchesMask(rule.type, rule.pattern, key) || MatchesMask(rule.type, rule.pattern, ascii))
            return rule.tracks;
    return true;
}

std::string DoNotTrackList::LineFor(MaskType type, std::string_view pattern) {
    const std::string text(Trim(pattern));
    // An exact address that begins with a prefix gets it twice: "*a@x" becomes "**a@x", from which
    // the constructor takes one "*" off.
    if (type == MaskType::Equals) return PrefixOf(text) ? text[0] + text : text;
    for (const Prefix& prefix : kPrefixes)
        if (prefix.type == type && !prefix.tracks) // The space keeps the prefix from being read as doubled.
            return prefix.character + (text.starts_with(prefix.character) ? " " + text : text);
    return {};
}

}
