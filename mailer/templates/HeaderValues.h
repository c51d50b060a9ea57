#pragma once

#include <cstddef>
#include <string>
#include <string_view>

// Subjects, names and addresses as templates read and write them. All text is decoded UTF-8.
namespace mailer::templates {

// Replaces each line break by one space.
std::string FoldLineBreaks(std::string_view text);

// Replaces the characters that some system does not allow in file names.
std::string ReplaceInvalidFileCharacters(std::string_view text, std::string_view replacement);

struct ReplyPrefixes {
    int count = 0;         // "Re:" counts 1 and "Re[n]:" counts n
    std::string_view rest; // the trimmed subject after them
};
ReplyPrefixes ParseRePrefix(std::string_view subject);
// Returns "Re: " for a count of 1 or less, otherwise "Re[count]: ".
std::string FormatRePrefix(int count);

// Returns "Name <address>", with the name in quotes if it needs them; only one of the two if the other is
// empty.
std::string FormatSenderAddress(std::string_view name, std::string_view address);

// Rewrites an address list from outside as names and addresses only. Entries that would be replaced by the
// contents of a file or an address book group are dropped, unless `ownList` has them too.
std::string CleanAddressList(std::string_view list, std::string_view ownList = {});

// Returns `list` with the entries of `more` whose address it does not hold yet.
std::string AppendAddresses(std::string_view list, std::string_view more);

enum class AddressPart { Address, Name, FirstName, LastName };
// Returns one part of the entry `index`, or of the first entry if the list is shorter. The address stands in
// for a missing name. "Doe, John" has the first name John, and so does "John Doe, Jr.".
std::string GetAddressPart(std::string_view list, AddressPart part, std::size_t index = 0);

// Returns the text before the ">" of quoted lines: "=text" is that text; "F", "L" and "N" are the sender's
// first, last and full name; "I", "IF" and "IL" are the initials of the full, first and last name.
std::string GetQuotePrefixText(std::string_view style, std::string_view sender);

}
