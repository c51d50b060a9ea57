#pragma once

#include <cstdint>

// The records that are exchanged with a Common Speller API library.
namespace mailer::editctl::csapi {

using U16 = std::uint16_t;
using Handle = std::uintptr_t;

// The commands of SpellCheck.
inline constexpr U16 kCheck = 1, kSuggest = 3, kSuggestMore = 4;

struct InputBlock {
    U16 length = 0;
    U16 mainCount = 1, userCount = 0;
    U16 state = 2;
    const char* word = nullptr;
    const Handle *main = nullptr, *users = nullptr;
};

struct ReturnBlock {
    U16 first = 0, second = 0;
    U16 status = 0; // 0 for a correct word, or if more suggestions may follow.
    U16 fourth = 0;
    U16 filled = 0; // The bytes in `words`; for a list, the number of words.
    U16 wordsSize = 0;
    char* words = nullptr;           // Each ends with a NUL.
    std::uint8_t* ratings = nullptr; // One for each word, from 1 to 255.
    U16 ratingsSize = 0;
};

}
