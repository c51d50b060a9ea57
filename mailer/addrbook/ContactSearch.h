#pragma once

#include <span>
#include <string>
#include <vector>

#include "addrbook/formats/Entries.h"
#include "net/ldap/LdapMessage.h"

namespace mailer::addrbook {

// One condition of a search in books and directories. The numbers of both enumerations are stored.
struct ContactCondition {
    enum class Place { Name, Email, Phone, Fax, Pager, Organization, Unit, City, State, Country, Street };
    enum class Test { Contains, NotContains, Equals, NotEquals, BeginsWith, EndsWith, SoundsLike };

    Place place = Place::Name;
    Test test = Test::Contains;
    std::string text;
};

// Without conditions, a search finds everyone. Case never counts.
struct ContactSearch {
    std::vector<ContactCondition> conditions;
    bool matchAny = false;

    // Returns the search for a part of a name or address.
    static ContactSearch ForText(std::string_view text);

    bool Matches(const TAddressItem& contact) const;
    net::TLdapFilter ToLdapFilter() const;
};

}
