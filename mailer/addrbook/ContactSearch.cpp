/*
 * Applies a search either to the fields of a stored contact or, as an LDAP filter, to a directory.
 * Both ways look up the place of a condition in the same table, which pairs contact fields with
 * attribute names. A condition holds if any of its fields or attributes passes, and a negative
 * test is the negation of that whole result. Contact texts are folded before they are compared,
 * while the filter carries the text merely trimmed.
 */
#include "addrbook/ContactSearch.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/SearchFolding.h"

namespace mailer::addrbook {

namespace {

using Test = ContactCondition::Test;
using Filter = net::TLdapFilter;

struct PlaceInfo {
    std::vector<int> fields;
    std::vector<const char*> attributes;
};

// The number of the place selects the row, so the rows must follow the order of the enumeration:
// Pager is 4 and takes the fifth row.
const PlaceInfo& InfoOf(ContactCondition::Place place) {
    using namespace Field;
    static const PlaceInfo kPlaces[] = {
        {{DisplayName, FirstName, LastName, Handle}, {"cn", "givenName", "sn"}},
        {{Addresses}, {"mail"}},
        {{HomePhone, WorkPhone, Mobile}, {"telephoneNumber", "homePhone", "mobile"}},
        {{HomeFax, WorkFax}, {"facsimileTelephoneNumber"}},
        {{Pager}, {"pager"}},
        {{Company}, {"o"}},
        {{Department}, {"ou"}},
        {{HomeCity, WorkCity}, {"l"}},
        {{HomeState, WorkState}, {"st"}},
        {{HomeCountry, WorkCountry}, {"c"}},
        {{HomeStreet, WorkStreet, HomeCity, WorkCity, HomeZip, WorkZip}, {"street", "postalAddress", "l"}},
    };
    return kPlaces[int(place)];
}

// Returns the Soundex code of a lower-case word, or the word itself unless it starts with a Latin letter.
std::string SoundOf(std::string_view word) {
    constexpr std::string_view kDigits = "0123012-02245501262301-202"; // "-" does not separate equal sounds
    if (word.empty() || !IsAsciiLetter(word[0])) return std::string(word);
    // "ashcraft" becomes "a261": s gives 2, h is skipped, c repeats the 2 and adds nothing, r
    // gives 6 and f gives 1. The 3 of t is cut off by the resize, which also pads short codes, so
    // "tom" gives "t500".
    std::string code(1, word[0]);
    char last = kDigits[word[0] - 'a'];
    for (char c : word.substr(1)) {
        // Characters other than letters count like vowels: they add no digit but reset `last`, so
        // the same sound after them is coded again.
        const char digit = IsAsciiLetter(c) ? kDigits[c - 'a'] : '0';
        if (digit == '-') continue;
        if (digit != '0' && digit != last) code += digit;
        last = digit;
    }
    code.resize(4, '0');
    return code;
}

// Each word of the key needs a counterpart in the value, in any order. Further words in the value
// do not matter.
bool SoundsLike(std::string_view value, std::string_view key) {
    return std::ranges::all_of(Split(key, ' '), [&](std::string_view wanted) {
        return std::ranges::any_of(Split(value, ' '),
                                   [&](std::string_view word) { return SoundOf(word) == SoundOf(wanted); });
    });
}

bool IsNegative(Test test) { return test == Test::NotContains || test == Test::NotEquals; }

// Negative tests are compared like their positive counterparts, and Holds inverts the result.
// NotContains shares the default branch with Contains.
bool Compare(Test test, std::string_view value, std::string_view key) {
    switch (test) {
        case Test::Equals:
        case Test::NotEquals:
            return value == key;
        case Test::BeginsWith:
            return value.starts_with(key);
        case Test::EndsWith:
            return value.ends_with(key);
        case Test::SoundsLike:
            return SoundsLike(value, key);
        default:
            return value.find(key) != value.npos;
    }
}

// The first matching line decides. With the addresses a@x and b@y, NotContains "a@x" fails
// although the second line lacks it. Empty lines are skipped, so a contact without any value fails
// the positive tests and passes the negative ones.
bool Holds(const ContactCondition& condition, const TAddressItem& contact) {
    const std::string key = FoldForSearch(Trim(condition.text));
    for (int code : InfoOf(condition.place).fields) {
        const std::string text = FoldForSearch(Trim(contact.GetField(code)));
        for (std::string_view line : SplitLines(text))
            if (!line.empty() && Compare(condition.test, line, key)) return !IsNegative(condition.test);
    }
    return IsNegative(condition.test);
}

Filter FilterOf(const ContactCondition& condition) {
    const std::string text(Trim(condition.text));
    Filter any{.kind = Filter::Kind::Or};
    for (const char* attribute : InfoOf(condition.place).attributes) {
        Filter& filter = any.filters.emplace_back(Filter{Filter::Kind::Substring, attribute});
        // An empty text asks only whether the attribute exists, much as Contains with an empty key
        // accepts any line that is not empty.
        if (text.empty()) {
            filter.kind = Filter::Kind::Present;
        } else if (condition.test == Test::Contains || condition.test == Test::NotContains) {
            filter.anyValues = {text};
        } else if (condition.test == Test::BeginsWith) {
            filter.initialValues = {text};
        } else if (condition.test == Test::EndsWith) {
            filter.finalValues = {text};
        } else {
            filter.kind =
                condition.test == Test::SoundsLike ? Filter::Kind::Approximate : Filter::Kind::Equal;
            filter.value = text;
        }
    }
    // Not encloses the whole Or, so no attribute may match, as in Holds.
    return IsNegative(condition.test) ? Filter{.kind = Filter::Kind::Not, .filters = {any}} : any;
}

}

ContactSearch ContactSearch::ForText(std::string_view text) {
    using Place = ContactCondition::Place;
    // A blank text gives a search without conditions, which finds everyone.
    if (Trim(text).empty()) return {};
    const std::string part(text);
    return {{{Place::Name, Test::Contains, part}, {Place::Email, Test::Contains, part}}, true};
}

bool ContactSearch::Matches(const TAddressItem& contact) const {
    const auto holds = [&](const ContactCondition& condition) { return Holds(condition, contact); };
    // The empty case needs its own test, because any_of returns false for an empty list.
    return conditions.empty() ||
           (matchAny ? std::ranges::any_of(conditions, holds) : std::ranges::all_of(conditions, holds));
}

Filter ContactSearch::ToLdapFilter() const {
    if (conditions.empty()) return {};
    Filter filter{.kind = matchAny ? Filter::Kind::Or : Filter::Kind::And};
    for (const ContactCondition& condition : conditions) filter.filters.push_back(FilterOf(condition));
    return filter;
}

}
