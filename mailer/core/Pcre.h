#pragma once

#include <cstddef>
#include <memory>
#include <string>
#include <string_view>

#include "core/Exceptions.h"
#include "core/Result.h"

namespace mailer {

class ERegExp : public EUnicodeException {
public:
    using EUnicodeException::EUnicodeException;
};

// A regular expression over UTF-8 or raw bytes. Matching is bounded: a pattern that would run away on some
// text simply does not match it.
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

    TPcre();
    explicit TPcre(std::string_view pattern, unsigned options = 0);
    ~TPcre();
    TPcre(TPcre&&) noexcept;
    TPcre& operator=(TPcre&&) noexcept;

    void SetOptions(unsigned options);
    void SetPattern(std::string_view pattern);
    // Why the pattern can't be used, if so.
    Status GetStatus() const;

    // Searches from `start` on. Gives the number of groups, the whole match counted as one; 0 without a
    // match. Throws ERegExp when the pattern is wrong.
    int Match(std::string_view text, std::size_t start = 0);

    // Of the last match: text and position of a group; empty and npos when it took no part. They look into
    // the text that was searched, which must still be there.
    std::string_view GetMatch(int group) const;
    std::size_t GetMatchPos(int group) const;

private:
    void Compile();

    struct State;
    std::unique_ptr<State> state_;
};

}
