#pragma once

#include <span>
#include <string_view>
#include <vector>

namespace mailer::detail {

// A character set with one or two bytes for each character, made at build time (make-tables.pl).
struct CharsetTable {
    std::string_view name;
    // Runs of successive codes: the first code, the number of codes, and for each code a UTF-16 unit. Below
    // 0x20, that is instead the number of units that follow: a surrogate pair, or a text that is only read.
    std::span<const char16_t> runs;
};

const std::vector<CharsetTable>& CharsetTables();

}
