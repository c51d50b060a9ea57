#pragma once

#include <string>
#include <string_view>

// A domain in other letters than a to z has two forms: "müller.example" and "xn--mller-kva.example". Both are
// one domain. Headers and servers get the second form; people read the first.
namespace mailer {

// Returns the address with its domain in ASCII; unchanged if the domain has no such form.
std::string WithAsciiDomain(std::string_view address);

// Returns a text with the domain of each address in its own letters, for display. A domain that could pass
// for another one, such as Cyrillic letters that look like Latin ones, keeps its ASCII form.
std::string WithReadableDomains(std::string_view text);

// Returns a name with one space in place of several, which could push the address after it out of sight. All
// characters without ink count as spaces there.
std::string WithSingleSpaces(std::string_view name);

// Returns recipients without the invisible characters that come with text copied from web pages, or from
// Hebrew and Arabic text. With them, the mail would go to an address that only looks right. Those that join
// letters stay in names, because Persian and Hindi names and emoji need them.
std::string WithoutInvisible(std::string_view recipients);

// Returns the same text for all forms of an address: with an ASCII domain and lower-case ASCII letters.
std::string AddressKey(std::string_view address);

bool IsSameAddress(std::string_view a, std::string_view b);

// For sets and maps of addresses.
struct LessAddress {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const;
};

}
