#pragma once

#include <map>

#include "core/Ascii.h"
#include "core/IniFile.h"
#include "editctl/spelling/external/Binding.h"

// The SSCE library and the lexicon files that it can use.
namespace mailer::editctl::ssce {

using S16 = std::int16_t;
using S32 = std::int32_t;

inline constexpr EntryPoint<S16()> OpenSession{"SSCE_OpenSession"};
inline constexpr EntryPoint<S16(S16)> CloseSession{"SSCE_CloseSession"};
inline constexpr EntryPoint<S16(S16, S16)> SetCharSetEx{"SSCE_SetCharSetEx"}, CloseLex{"SSCE_CloseLex"};
inline constexpr EntryPoint<S32(S16, S32, S32)> SetOption{"SSCE_SetOption"};
inline constexpr EntryPoint<S16(S16, const char*, S32)> OpenLex{"SSCE_OpenLex"};
inline constexpr EntryPoint<S16(S16, S16, S32*, S16*, S16*)> GetLexInfo{"SSCE_GetLexInfo"};
inline constexpr EntryPoint<S32(S16, S16, char*, S32)> GetLex{"SSCE_GetLex"};
inline constexpr EntryPoint<S16(S16, const char*, char*, S16)> CheckWord{"SSCE_CheckWord"};
inline constexpr EntryPoint<S16(S16, const char*, S16, char*, S32, S16*, S16)> Suggest{"SSCE_Suggest"};
inline constexpr EntryPoint<S16(S16, S16, const char*, S16, const char*)> AddToLex{"SSCE_AddToLex"};
inline constexpr EntryPoint<S16(S16, S16, const char*)> DelFromLex{"SSCE_DelFromLex"};

// Negative results are failures.
struct Library {
    static constexpr int kMissing = -12345;

    auto operator()(auto entry, auto... arguments) const {
        return CallLibrary(file, kMissing, entry, arguments...);
    }

    std::optional<platform::DynamicLibrary> file;
};

struct LanguageRow {
    std::string_view code, letters;
    int charSet; // The part of ISO 8859.

    constexpr int Id() const { return letters[0] * 256 + letters[1]; }
};
// Uses the first two characters of the code. Returns null for an unknown language.
const LanguageRow* FindLanguage(std::string_view code);

struct TWMESSCEDicRegRecord {
    std::filesystem::path path;
    std::int64_t size = 0, time = 0;
    std::string language = {};
    int languageId = 0; // 0 if the lexicon could not be probed.

    bool operator==(const TWMESSCEDicRegRecord&) const = default;
};
using Lexicons = std::map<std::string, TWMESSCEDicRegRecord, LessNoCase>; // By file name.

enum class LexiconKind { Main, User };

// Returns the lexicons of a folder. Only those that `registry` does not know, or that have changed, are
// opened to learn their language; the registry is updated if that finds anything new.
Lexicons ScanLexiconFolder(const Library& library, const std::filesystem::path& folder, LexiconKind kind,
                           TBigIniFile& registry);

// Moves user lexicons, or copies them if that fails, without overwriting any.
void MoveUserLexicons(const std::filesystem::path& from, const std::filesystem::path& to);

}
