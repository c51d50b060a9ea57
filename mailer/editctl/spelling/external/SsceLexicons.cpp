/*
 * Finds the SSCE lexicons in a folder and works out the language of each. A scan first reads what
 * an earlier one registered and reuses each record whose file size and time still match. Only the
 * other files are opened, in a temporary library session, where the library or an .ini file beside
 * the lexicon gives the language. If the result differs from what was registered, it replaces the
 * whole section.
 */
#include "editctl/spelling/external/SsceLexicons.h"

#include <algorithm>

#include "core/StoredFiles.h"

namespace mailer::editctl::ssce {

namespace fs = std::filesystem;

namespace {

// Lookups take the first match, so the order counts where rows share their letters: "du" has the
// id 100 * 256 + 117 = 25717 and yields DU, not NL.
constexpr LanguageRow kLanguages[] = {
    {"AF", "af", 1}, {"SQ", "sq", 1}, {"AM", "am", 1}, {"AR", "ar", 6}, {"EU", "eu", 1}, {"BR", "br", 1},
    {"BG", "bg", 5}, {"BE", "be", 5}, {"CA", "ca", 1}, {"CT", "sc", 1}, {"SC", "sc", 1}, {"HR", "hr", 2},
    {"CS", "cs", 2}, {"DA", "da", 1}, {"DU", "du", 1}, {"NL", "du", 1}, {"EO", "eo", 3}, {"ET", "et", 4},
    {"FO", "fo", 1}, {"FI", "fi", 1}, {"FR", "fr", 1}, {"GE", "ge", 1}, {"GN", "gn", 1}, {"GO", "go", 1},
    {"EL", "el", 7}, {"KL", "kl", 4}, {"IW", "iw", 8}, {"HU", "hu", 2}, {"IS", "is", 1}, {"IT", "it", 1},
    {"LV", "lv", 4}, {"LT", "lt", 4}, {"MK", "mk", 5}, {"MT", "mt", 3}, {"NB", "nb", 1}, {"NO", "nb", 1},
    {"NN", "nn", 1}, {"PL", "pl", 2}, {"PB", "pb", 1}, {"PO", "po", 1}, {"PT", "po", 1}, {"RM", "rm", 1},
    {"RO", "ro", 2}, {"RU", "ru", 5}, {"SR", "sr", 5}, {"SK", "sk", 2}, {"SL", "sl", 2}, {"SP", "sp", 1},
    {"SI", "si", 1}, {"SW", "sw", 1}, {"TU", "tu", 9}, {"UK", "uk", 5}, {"JI", "ji", 8}};

std::string KeyOf(int number) { return (number < 10 ? "#0" : "#") + std::to_string(number); }

std::vector<fs::path> FilesOf(const fs::path& folder, std::string_view extension) {
    std::vector<fs::path> files;
    std::error_code error, ignored;
    // An absent folder sets the error code and gives no files; an error on the way ends the loop
    // but keeps the files found so far.
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
        if (EqualNoCase(entry->path().extension().native(), extension) && entry->is_regular_file(ignored))
            files.push_back(entry->path());
    return files;
}

Lexicons LoadLexiconRegistrations(const TBigIniFile& registry, std::string_view section) {
    Lexicons lexicons;
    // Reading stops at the first absent number and does not use Count. Values without exactly five
    // parts are dropped, and their files are then probed afresh.
    for (int number = 1; registry.Has(section, KeyOf(number)); ++number) {
        const std::string value = registry.ReadString(section, KeyOf(number));
        if (const auto f = Split(value, '|'); f.size() == 5)
            lexicons[fs::path(f[0]).filename()] = {f[0], ParseInteger<std::int64_t>(f[1]).value_or(0),
                                                   ParseInteger<std::int64_t>(f[2]).value_or(0),
                                                   std::string(f[3]), ParseInteger<int>(f[4]).value_or(0)};
    }
    return lexicons;
}

void StoreLexiconRegistrations(TBigIniFile& registry, std::string_view section, const Lexicons& lexicons) {
    // Without this, keys of a longer list would be read back: when five lexicons shrink to three,
    // #04 and #05 would remain.
    registry.EraseSection(section);
    registry.WriteInteger(section, "Count", std::ssize(lexicons));
    int number = 0;
    for (const auto& [name, r] : lexicons)
        registry.WriteString(section, KeyOf(++number),
                             Join(std::vector{r.path.string(), std::to_string(r.size), std::to_string(r.time),
                                              r.language, std::to_string(r.languageId)},
                                  "|"));
}

// Returns false if the lexicon is unusable. One that merely cannot be opened stays without a language.
bool Probe(const Library& library, S16 session, TWMESSCEDicRegRecord& record) {
    const S16 lexicon = session < 0 ? session : library(OpenLex, session, record.path.c_str(), -1);
    // languageId stays 0 here, which makes the next scan try this lexicon again.
    if (lexicon < 0) return true;
    S32 size = 0;
    S16 format = 0, language = 0;
    const bool isKnown = library(GetLexInfo, session, lexicon, &size, &format, &language) >= 0;
    library(CloseLex, session, lexicon);
    const LanguageRow* row = std::ranges::find(kLanguages, language, &LanguageRow::Id);

    PlainFiles files;
    const TBigIniFile companion(files, fs::path(record.path).replace_extension(".ini"));
    record.language = companion.ReadString("Language", "LID");
    // The companion's LID takes precedence over the table. If neither knows the language, it stays
    // empty.
    if (record.language.empty() && row != std::end(kLanguages)) record.language = row->code;
    const std::int64_t id = companion.ReadInteger("Language", "SSCE_LID", -1);
    record.languageId = id == -1 ? language : static_cast<int>(id);
    return isKnown;
}

}

const LanguageRow* FindLanguage(std::string_view code) {
    const LanguageRow* row =
        std::ranges::find(kLanguages, ToUpperAscii(code.substr(0, 2)), &LanguageRow::code);
    return row == std::end(kLanguages) ? nullptr : row;
}

Lexicons ScanLexiconFolder(const Library& library, const fs::path& folder, LexiconKind kind,
                           TBigIniFile& registry) {
    const bool isMain = kind == LexiconKind::Main;
    const std::string section =
        std::string(R"(\Software\ZDR\SpellCheck\SSCE\)") + (isMain ? "Dictionaries" : "User Dictionaries");
    const Lexicons known = LoadLexiconRegistrations(registry, section);
    Lexicons found;
    std::optional<S16> session;
    for (const fs::path& file : FilesOf(folder, isMain ? ".clx" : ".tlx")) {
        std::error_code ignored;
        // The time is a raw clock count, used only to compare with an earlier scan.
        TWMESSCEDicRegRecord record{file, static_cast<std::int64_t>(fs::file_size(file, ignored)),
                                    fs::last_write_time(file, ignored).time_since_epoch().count()};
        const auto old = known.find(file.filename().native());
        if (old != known.end() && old->second.size == record.size && old->second.time == record.time &&
            old->second.languageId != 0) {
            record.language = old->second.language;
            record.languageId = old->second.languageId;
        } else {
            // One session serves the whole scan and is opened only if some file needs probing. A
            // negative result is kept too, so a failed open is not repeated for each file.
            if (!session) session = library(OpenSession);
            if (!Probe(library, *session, record)) continue;
        }
        found[file.filename()] = std::move(record);
    }
    if (session && *session >= 0) library(CloseSession, *session);
    // This also holds when a lexicon has disappeared, so its registration goes away.
    if (found != known) StoreLexiconRegistrations(registry, section, found);
    return found;
}

void MoveUserLexicons(const fs::path& from, const fs::path& to) {
    std::error_code error;
    fs::create_directories(to, error);
    for (const fs::path& file : FilesOf(from, ".tlx")) {
        const fs::path target = to / file.filename();
        if (fs::exists(target, error)) continue;
        fs::rename(file, target, error);
        // A rename cannot cross file systems. The copy leaves the source behind, and the check for
        // an existing target skips it on later runs.
        if (error) fs::copy_file(file, target, error);
    }
}

}
