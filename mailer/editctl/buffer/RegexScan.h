#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <span>
#include <string_view>

#include "core/base/Result.h"

namespace mailer::editctl {

// Finds all matches of a regular expression in UTF-8 texts, within one time limit for all of them. TPcre
// limits each match by itself, which does not bound a search for thousands of matches.
class RegexScan {
public:
    // Entry 0 is the whole match; all entries that took part refer to the scanned text. Returning false
    // rejects the match, and the scan goes on one character after its start.
    using Found = std::function<bool(std::span<const std::string_view> groups)>;

    // "^" and "$" match at every line.
    RegexScan(std::string_view pattern, bool caseSensitive, std::chrono::milliseconds timeLimit);
    ~RegexScan();

    // Fails when the pattern is invalid or a limit is reached. Matches do not overlap.
    Status Scan(std::string_view text, const Found& found);

private:
    struct State;
    std::unique_ptr<State> state_;
};

}
