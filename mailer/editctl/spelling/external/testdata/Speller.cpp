// A tiny library with the entry points of both engines. A dictionary is a text file with two letters for its
// language on the first line, and one entry on each further line. Changes are kept in memory.
#include <algorithm>
#include <fstream>
#include <string>
#include <vector>

#include "editctl/spelling/external/Csapi.h"

using namespace mailer::editctl::csapi;
using S16 = std::int16_t;
using S32 = std::int32_t;

namespace {

struct Lexicon {
    long session;
    std::string language = {};
    std::vector<std::string> entries = {};
};
// The position in this vector is the id that callers get. Nothing is ever removed from it, so ids
// stay valid.
std::vector<Lexicon> lexicons;
// The first element is never given out: the first session pushes a second one and gets the number
// 1.
std::vector<long> options{0}; // By session.

S16 NewSession() { return options.push_back(0), static_cast<S16>(options.size() - 1); }

S16 Load(long session, const char* path) {
    Lexicon& lexicon = lexicons.emplace_back(Lexicon{session});
    std::ifstream file(path);
    // A file that cannot be read still gets an id, with no language and no entries;
    // SSCE_GetLexInfo then fails for it.
    std::getline(file, lexicon.language);
    for (std::string line; std::getline(file, line);) lexicon.entries.push_back(line);
    return static_cast<S16>(lexicons.size() - 1);
}

// Returns the session's words with this beginning, each ended by a NUL.
std::string Words(long session, const std::string& start) {
    std::string words;
    for (const Lexicon& lexicon : lexicons)
        for (const std::string& entry : lexicon.entries)
            if (lexicon.session == session && entry.starts_with(start))
                words += entry.substr(0, entry.find('\t')) + '\0';
    return words;
}

// The option 4 accepts words with digits, in both engines.
bool Knows(long session, const std::string& word) {
    return ((options[session] & 4) && word.find_first_of("0123456789") != word.npos) ||
           Words(session, word).starts_with(word + '\0');
}

// Joins whole entries, with tab and action, each ended by a NUL. SSCE_GetLexInfo reports the size
// of this text and SSCE_GetLex copies it, so the two must agree: "cat" and "dog\ti" take 4 + 6 =
// 10 bytes.
std::string Listing(long lexicon) {
    std::string text;
    for (const std::string& entry : lexicons[lexicon].entries) text += entry + '\0';
    return text;
}

// Compares only the part before the tab and removes duplicates too; false means that nothing
// matched.
bool Remove(long lexicon, const std::string& word) {
    return std::erase_if(lexicons[lexicon].entries,
                         [&](const std::string& entry) { return entry.substr(0, entry.find('\t')) == word; });
}

}

extern "C" {

S16 SSCE_OpenSession() { return NewSession(); }
// Changes only the given bits and returns the result: options 5 with option 4 and value 0 become
// 1.
S32 SSCE_SetOption(S16 session, S32 option, S32 value) {
    return options[session] = value ? options[session] | option : options[session] & ~option;
}
S16 SSCE_OpenLex(S16 session, const char* path, S32) { return Load(session, path); }
S16 SSCE_GetLexInfo(S16, S16 lexicon, S32* size, S16*, S16* language) {
    const std::string& letters = lexicons[lexicon].language;
    // Without exactly two letters the lexicon is unusable. The number is built as in
    // LanguageRow::Id, so "fr" gives 102 * 256 + 114 = 26226, and only lower-case letters match
    // the table there.
    if (letters.size() != 2) return -1;
    *size = static_cast<S32>(Listing(lexicon).size());
    *language = static_cast<S16>(letters[0] * 256 + letters[1]);
    return 0;
}
S32 SSCE_GetLex(S16, S16 lexicon, char* buffer, S32 size) {
    return static_cast<S32>(Listing(lexicon).copy(buffer, size));
}
S16 SSCE_CheckWord(S16 session, const char* word, char*, S16) { return !Knows(session, word); }
// Offers the session's words that share the first letter, all with the score 100, as far as the
// buffer holds them.
S16 SSCE_Suggest(S16 session, const char* word, S16, char* buffer, S32 size, S16* scores, S16 count) {
    Words(session, {word, 1}).copy(buffer, size);
    std::fill_n(scores, count, 100);
    return 0;
}
// Builds the form that the SSCE user dictionary takes apart in GetWords: "teh", 'a' and "the"
// become "teh\tathe".
S16 SSCE_AddToLex(S16, S16 lexicon, const char* word, S16 action, const char* other) {
    lexicons[lexicon].entries.push_back(std::string(word) + '\t' + static_cast<char>(action) +
                                        (other ? other : ""));
    return 0;
}
S16 SSCE_DelFromLex(S16, S16 lexicon, const char* word) { return Remove(lexicon, word) ? 0 : -1; }

U16 SpellInit(Handle* session, const std::uint8_t*) { return *session = NewSession(), 0; }
U16 SpellOptions(Handle session, std::uint32_t bits) { return options[session] = bits, 0; }
U16 SpellOpenMdr(Handle session, const char* path, const char*, int, int, U16, Handle* main) {
    return *main = Load(session, path), 0;
}
U16 SpellOpenUdr(Handle session, const char* path, int, U16, Handle* user, int*) {
    return *user = Load(session, path), 0;
}
U16 SpellCheck(Handle session, U16 command, InputBlock* input, ReturnBlock* result) {
    // Status 0 means a known word or, for kSuggest, that suggestions are returned. kSuggestMore
    // gets 1 and no words, as kSuggest offers its words in one go.
    result->status =
        command == kCheck ? !Knows(session, {input->word, input->length}) : command == kSuggestMore;
    if (command != kSuggest) return 0;
    result->filled =
        static_cast<U16>(Words(session, {input->word, 1}).copy(result->words, result->wordsSize));
    std::fill_n(result->ratings, result->ratingsSize, 255);
    return 0;
}
U16 SpellAddUdr(Handle, Handle user, const char* word) {
    return lexicons[user].entries.emplace_back(word), 0;
}
U16 SpellDelUdr(Handle, Handle user, const char* word) { return !Remove(user, word); }
U16 SpellGetSizeUdr(Handle, Handle user, U16* count) {
    return *count = static_cast<U16>(lexicons[user].entries.size()), 0;
}
U16 SpellGetListUdr(Handle, Handle user, U16 index, ReturnBlock* result) {
    // Gives one word per call. The last byte of the buffer is left alone and no NUL is written, so
    // the end of the word depends on a buffer cleared beforehand.
    lexicons[user].entries[index].copy(result->words, result->wordsSize - 1);
    return result->filled = 1, 0;
}
}
