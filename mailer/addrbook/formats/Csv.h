#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "addrbook/formats/Entries.h"

namespace mailer::addrbook {

using CsvRow = std::vector<std::string>;

// Reads a table whose cells are separated by commas, semicolons or tabs, whichever the first line has most
// of. The bytes may be UTF-8, UTF-16 with a byte order mark, or legacy text. Empty rows are dropped.
std::vector<CsvRow> ParseCsv(std::string bytes);

// Returns the field that a column's title usually stands for.
std::optional<int> FieldOfCsvTitle(std::string_view title);

// Write a table that ParseCsv reads back: a line of titles that FieldOfCsvTitle knows, and a line for each
// contact. Photos, certificates, templates and groups are left out.
std::string CsvTitleLine();
std::string CsvLineOf(const TAddressItem& contact);

// `fields` has the field code of each column; columns without one are ignored.
TAddressItem ContactOfCsvRow(const CsvRow& row, const std::vector<std::optional<int>>& fields);

}
