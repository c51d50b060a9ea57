#pragma once

#include <cstddef>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "core/Exceptions.h"
#include "core/base/Result.h"

namespace mailer {

class ERegExp : public EUnicodeException {
public:
    using EUnicodeException::EUnicodeException;
};

// A regular expression over UTF-8 or raw bytes. A match that exceeds the resource limits counts as no match.
class TPcre {
public:
    // The numbers are stored with filters and templates.
    enum Option : unsigned {
        Anchored = 1,
        Caseless = 2,
        DollarEndOnly = 4,
        DotAll = 8,
        Extended = 16,
        Extra = 32, // accepted and without meaning today
        MultiLine = 64,
        Ungreedy = 128,
        NotEmpty = 256,
        Utf8 = 512,
    };

    explicit TPcre(std::string_view pattern, unsigned options = 0);
    ~TPcre();
    TPcre(TPcre&&) noexcept;
    TPcre& operator=(TPcre&&) noexcept;

    // Returns the compile error, if any.
    Status GetStatus() const;

    // Searches from `start`. Returns the number of groups, counting the whole match as one, or 0 if there is
    // no match. Throws ERegExp if the pattern is invalid.
    int Match(std::string_view text, std::size_t start = 0);

    // Return a group's text and position in the last match, or empty and npos if the group did not take part.
    // The searched text must still be alive.
    std::string_view GetMatch(int group) const;
    std::size_t GetMatchPos(int group) const;

    // Searches without changing this object, so any number of threads may call it at once. Returns the whole
    // match and its groups, which look into `text`, or an empty list. The error is of kind Invalid for a
    // wrong pattern and of kind TimedOut when the search exceeds the limits.
    Result<std::vector<std::string_view>> Search(std::string_view text) const;

private:
    void Compile();

    struct State;
    std::unique_ptr<State> state_;
};

}
