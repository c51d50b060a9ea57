#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace mailer::addrbook {

// Brings the tables of other programs into a form in which each column holds one field of a contact. The
// first row has the titles.
void SimplifyCsvTable(std::vector<std::vector<std::string>>& rows);

// Titles are compared by their letters alone.
std::string LettersOf(std::string_view title);

}
