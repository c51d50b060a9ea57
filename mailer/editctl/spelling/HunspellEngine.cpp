/*
 * Checks spelling with the Hunspell library and keeps the user's own words in files that the
 * library can read too. Initialize looks for affix files, gives each a language code and builds
 * for every language a list of dictionaries, the user's before the installed ones. The library
 * loads a dictionary only when its language is opened, and words pass to it in the encoding that
 * the affix file names. A change to the user's words rewrites the whole file and then reloads the
 * dictionary, so that later checks see it.
 */
#include "editctl/spelling/HunspellEngine.h"

#include <algorithm>
#include <fstream>
#include <hunspell.hxx>
#include <map>
#include <set>
#include <unordered_set>

#include "core/Ascii.h"
#include "core/StoredFiles.h"
#include "message/charsets/Charset.h"

namespace mailer::editctl {

namespace {

namespace fs = std::filesystem;

constexpr std::string_view kEngineName = "Hunspell";
constexpr std::string_view kFolderName = "dictionaries";
// Counts encoded bytes, not letters: in UTF-8, 256 Cyrillic letters take 512 bytes and pass, while
// 257 do not. A longer word is not accepted, gets no suggestions and cannot be added.
constexpr std::size_t kMaxWordBytes = 512;

// The order matters for names that are not listed, because FindHunspellLanguage takes the first
// row with the same two leading letters. So "de_AT" becomes "GN" from the row "de_DE_neu", not
// "DE".
constexpr struct THunspellIDRecord {
    std::string_view fileCode, language;
} kLanguages[] = {{"any_lang", kAnyLanguage},
                  {"af_ZA", "AF"},
                  {"en_US", "AM"},
                  {"ar", "AR"},
                  {"eu_ES", "EU"},
                  {"eu_ANY", "EU"},
                  {"en_GB", "BR"},
                  {"bg_BG", "BG"},
                  {"en_CA", "CA"},
                  {"en_AU", "AU"},
                  {"ca_ES", "CT"},
                  {"hr_HR", "HR"},
                  {"cs_CZ", "CS"},
                  {"da_DK", "DA"},
                  {"nl_NL", "DU"},
                  {"eo", "EO"},
                  {"et_EE", "ET"},
                  {"fo_FO", "FO"},
                  {"fi_FI", "FI"},
                  {"fr_FR", "FR"},
                  {"de_DE_neu", "GN"},
                  {"de_DE_frami", "DE"},
                  {"de_DE", "DE"},
                  {"el_GR", "EL"},
                  {"he_IL", "IW"},
                  {"hu_HU", "HU"},
                  {"is_IS", "IS"},
                  {"it_IT", "IT"},
                  {"it_IT_cognome", "IT"},
                  {"lv_LV", "LV"},
                  {"lt_LT", "LT"},
                  {"nb_NO", "NB"},
                  {"nn_NO", "NN"},
                  {"pl_PL", "PL"},
                  {"pt_PT", "PT"},
                  {"pt_BR", "PB"},
                  {"ro_RO", "RO"},
                  {"ru_RU", "RU"},
                  {"sr_CS", "SR"},
                  {"sk_SK", "SK"},
                  {"sl_SI", "SL"},
                  {"es_ES", "SP"},
                  {"sw_TZ", "SI"},
                  {"sv_SE", "SW"},
                  {"uk_UA", "UK"}};

// Finds only names in the table, regardless of case, and reads "en-US" as "en_US". Without a value
// the caller knows that a code would be a guess.
std::optional<std::string_view> FindExactLanguage(std::string name) {
    if (name.size() > 2 && name[2] == '-') name[2] = '_';
    for (const THunspellIDRecord& row : kLanguages)
        if (EqualNoCase(row.fileCode, name)) return row.language;
    return std::nullopt;
}

// Reads the line "SET" of an affix file, which is faster than loading the file into the library.
const Charset& ReadEncoding(const fs::path& affixFile) {
    std::ifstream input(affixFile);
    for (std::string text; std::getline(input, text);) {
        std::string_view line = text;
        if (line.starts_with("\xEF\xBB\xBF")) line.remove_prefix(3);
        if (!line.starts_with("SET ") && !line.starts_with("SET\t")) continue;
        std::string name = ToLowerAscii(Trim(line.substr(4)));
        // Brings the library's spellings to the usual names: "ISO8859-1" becomes "iso-8859-1" and
        // "microsoft-cp1251" becomes "windows-1251".
        name = ReplaceAll(ReplaceAll(name, "iso8859", "iso-8859"), "microsoft-cp", "windows-");
        return CharsetOf(name.starts_with("tis620") ? "windows-874" : name);
    }
    // Reached when the file cannot be read or has no such line. ISO 8859-1 is the library's own
    // default.
    return CharsetOf("iso-8859-1");
}

// One word file with its affix file.
class TWMEHunspellDictionary {
public:
    TWMEHunspellDictionary(fs::path affixFile, fs::path wordFile)
        : affixFile_(std::move(affixFile)), wordFile_(std::move(wordFile)) {}

    const fs::path& WordFile() const { return wordFile_; }
    // Read at the first use and then kept, also across Reload, which rereads only the words.
    const Charset& Encoding() {
        if (!encoding_) encoding_ = &ReadEncoding(affixFile_);
        return *encoding_;
    }
    std::optional<std::string> Encode(std::string_view word) {
        std::optional<std::string> raw = Encoding().Encode(word);
        return raw && raw->size() <= kMaxWordBytes ? raw : std::nullopt;
    }

    // Loads the dictionary once; further calls return at once, even if there was nothing to load.
    // Without a handle, Accepts refuses every word and Suggest has no answer.
    void Open() {
        if (std::exchange(isOpen_, true)) return;
        // The library complains about a list without words.
        int count = 0;
        std::ifstream input(wordFile_);
        // A file that is absent, as a user's file is before the first word is saved, or that
        // starts with the count 0 is not loaded. A first line that is not a number does not count
        // as empty, so the library gets that file.
        const bool isEmpty = !input || (input >> count && count == 0);
        if (!isEmpty) handle_ = std::make_unique<Hunspell>(affixFile_.c_str(), wordFile_.c_str());
    }
    // Reopens only what was open before, so that saving words does not load a dictionary nobody
    // uses. The flag has to be cleared first, because Open returns at once while it is set.
    void Reload() {
        handle_.reset();
        if (std::exchange(isOpen_, false)) Open();
    }

    bool Accepts(std::string_view word) {
        const std::optional<std::string> raw = handle_ ? Encode(word) : std::nullopt;
        // Covers two cases: a word that could not be asked about gives false, and one that the
        // library knows gives true.
        if (!raw || handle_->spell(*raw)) return raw.has_value();

        // Digits and apostrophes separate words, unless the affix file counts them as parts of words.
        const std::string& wordCharacters = handle_->get_wordchars_cpp();
        std::string pieces = *raw;
        // The digit 0 stands for all digits in this test.
        if (wordCharacters.find('0') == std::string::npos) std::ranges::replace_if(pieces, IsDigit, ' ');
        // The text is already encoded, so the curly apostrophe is looked for in its encoded form.
        // A character set without it falls back to the straight one, which the inner call has
        // already replaced, so the outer call changes nothing.
        if (wordCharacters.find('\'') == std::string::npos && wordCharacters.find("’") == std::string::npos)
            pieces = ReplaceAll(ReplaceAll(pieces, "'", " "), Encode("’").value_or("'"), " ");
        // With digits as separators, "test12" becomes "test" and two spaces, so only "test" is
        // looked up and the empty pieces pass. If nothing was separated, the library has already
        // refused the same word above.
        return pieces != *raw && std::ranges::all_of(Split(pieces, ' '), [&](std::string_view piece) {
                   return piece.empty() || handle_->spell(std::string(piece));
               });
    }
    // No value means that the dictionary could not be asked, while an empty list means that it had
    // no suggestion.
    Suggestions Suggest(std::string_view word, std::size_t maxCount) {
        // A count of zero has to stop here, because the step below divides by it.
        const std::optional<std::string> raw = handle_ && maxCount > 0 ? Encode(word) : std::nullopt;
        if (!raw) return std::nullopt;
        std::vector<Suggestion> suggestions;
        std::size_t score = 0xFFFF;
        // Spreads the scores evenly over the possible places. For five suggestions the step is
        // 65537 / 5 = 13107, which gives 65535, 52428, 39321, 26214 and 13107.
        const std::size_t step = (score + maxCount / 2) / maxCount;
        for (const std::string& each : handle_->suggest(*raw)) {
            if (suggestions.size() == maxCount) break;
            suggestions.push_back({Encoding().Decode(each), static_cast<std::uint16_t>(score)});
            // Keeps the score above zero, so that the unsigned value cannot wrap around.
            if (score > step) score -= step;
        }
        return suggestions;
    }

private:
    const fs::path affixFile_, wordFile_;
    const Charset* encoding_ = nullptr;
    std::unique_ptr<Hunspell> handle_;
    // Says that Open has run, not that handle_ is set.
    bool isOpen_ = false;
};

// A file of the user's words is a word file of the library: the number of words, and then one word on each
// line. It is not enciphered, because the library reads it itself. A slash in a word has a backslash before
// it, because otherwise the flags of an affix rule would follow.
std::string LineOfWord(const std::string& rawWord) { return ReplaceAll(rawWord, "/", "\\/"); }
// Undoes LineOfWord, so km\/h in the file is the word km/h.
std::string WordOfLine(const std::string& line) { return ReplaceAll(line, "\\/", "/"); }

// Returns the lines as they are stored, with their backslashes. The first line that is not empty
// is taken for the count and dropped without being compared with the number of words.
std::vector<std::string> ParseWordFile(std::string_view rawText) {
    std::vector<std::string> lines;
    for (const std::string_view line : SplitLines(rawText))
        if (!line.empty()) lines.emplace_back(line);
    if (!lines.empty()) lines.erase(lines.begin());
    return lines;
}

Result<std::vector<std::string>> ReadWordFile(const fs::path& file) {
    const Result<std::string> bytes = PlainFiles().Read(file);
    // A file that does not exist yet is an empty list. Any other error has to reach the caller,
    // because saving after a failed read would replace the user's words with a shorter list.
    if (!bytes && bytes.error().kind != ErrorKind::NotFound) return bytes.error();
    return bytes ? ParseWordFile(*bytes) : std::vector<std::string>();
}

// Writes the count anew from the lines, so callers need not keep it in step. The folder may not
// exist before the first save.
Status WriteWordFile(const fs::path& file, const std::vector<std::string>& lines) {
    std::string bytes = std::to_string(lines.size()) + "\r\n";
    for (const std::string& line : lines) bytes.append(line).append("\r\n");
    if (Status made = platform::MakeFolders(file.parent_path()); !made) return made;
    return PlainFiles().Replace(file, bytes, platform::Previous::Drop);
}

class TWMEHunspellUserDictionary final : public IWMEUserDictionary {
public:
    // The affix file is that of the installed dictionary, so the user's words are stored in the
    // same encoding.
    TWMEHunspellUserDictionary(std::string language, fs::path affixFile, fs::path wordFile)
        : language_(std::move(language)), words_(std::move(affixFile), std::move(wordFile)) {}

    TWMEHunspellDictionary& Dictionary() { return words_; }
    std::string GetName() const override {
        return UserDictionaryName(kEngineName, words_.WordFile(), language_);
    }
    std::string GetLanguage() const override { return language_; }
    std::uint32_t GetSupportedTypes() const override { return static_cast<std::uint32_t>(EntryType::Ignore); }

    Result<std::vector<DictionaryEntry>> GetWords() override {
        const Result<std::vector<std::string>> lines = Read();
        if (!lines) return lines.error();
        std::vector<DictionaryEntry> entries;
        // The backslashes are removed from the raw bytes before decoding, the reverse of the order
        // in AddWords.
        for (const std::string& line : *lines)
            entries.push_back({words_.Encoding().Decode(WordOfLine(line))});
        return entries;
    }

    // Returns how many entries were refused. A word that is already there is neither added nor
    // refused: adding "foo", "foo" and a word with a line break to an empty file saves one line
    // and returns 1.
    Result<std::size_t> AddWords(std::span<const DictionaryEntry> entries) override {
        Result<std::vector<std::string>> lines = Read();
        if (!lines) return lines.error();
        std::unordered_set<std::string> known(lines->begin(), lines->end());
        const std::size_t before = lines->size();
        std::size_t refused = 0;
        for (const DictionaryEntry& entry : entries) {
            const std::optional<std::string> raw = words_.Encode(entry.word);
            // A line break or a null character would spoil the format of one word on each line.
            // The length 3 is given because the null character would otherwise end the set.
            if (entry.type != EntryType::Ignore || !raw || raw->empty() ||
                raw->find_first_of(std::string_view("\r\n\0", 3)) != raw->npos)
                ++refused;
            else if (const std::string line = LineOfWord(*raw); known.insert(line).second)
                lines->push_back(line);
        }
        // Without new words the file is not written and the dictionary not reloaded.
        if (lines->size() > before)
            if (const Status saved = Save(*lines); !saved) return saved.error();
        return refused;
    }

    // Removes every line that decodes to the word. A word that is not there counts as success and
    // leaves the file alone.
    Status DeleteWord(std::string_view word) override {
        Result<std::vector<std::string>> lines = Read();
        if (!lines) return lines.error();
        const auto erased = std::erase_if(*lines, [&](const std::string& line) {
            return words_.Encoding().Decode(WordOfLine(line)) == word;
        });
        return erased > 0 ? Save(*lines) : Status();
    }

    void Reload() override { words_.Reload(); }

private:
    Result<std::vector<std::string>> Read() const { return ReadWordFile(words_.WordFile()); }

    Status Save(const std::vector<std::string>& lines) {
        const Status saved = WriteWordFile(words_.WordFile(), lines);
        // The library reads the file only when it is loaded. This runs after a failed write as
        // well, so that the dictionary matches whatever is on the disk.
        words_.Reload();
        return saved;
    }

    const std::string language_;
    TWMEHunspellDictionary words_;
};

// Combines the dictionaries of one language: a word is correct as soon as one of them accepts it.
// Open has to come before the checks, because dictionaries that are not loaded accept nothing.
class TWMEHunspellSpellLanguage final : public IWMESpellLanguage {
public:
    void Open() override {
        for (TWMEHunspellDictionary* each : dictionaries) each->Open();
    }
    SpellResult CheckWord(std::string_view word) override {
        const auto accepts = [&](TWMEHunspellDictionary* each) { return each->Accepts(word); };
        // Goes backwards, so the installed dictionaries are asked before the user's. The order
        // does not change the result.
        return std::any_of(dictionaries.rbegin(), dictionaries.rend(), accepts) ? SpellResult::Correct
                                                                                : SpellResult::Misspelled;
    }
    Suggestions Suggest(std::string_view word, int, std::size_t maxCount) override {
        std::vector<Suggestions> answers;
        // Each dictionary may give up to maxCount suggestions, and the merge gets the same limit
        // for the whole.
        for (TWMEHunspellDictionary* each : dictionaries) answers.push_back(each->Suggest(word, maxCount));
        return MergeSuggestions(std::move(answers), maxCount);
    }

    // The engine owns them in main_ and users_, so a language must not outlive it.
    std::vector<TWMEHunspellDictionary*> dictionaries; // The user's come first.
};

// Returns an empty list for a folder that cannot be opened, without throwing. The files are sorted
// because a directory is read in no fixed order, while Initialize lets the first of several equals
// win.
std::vector<fs::path> FilesIn(const fs::path& folder, std::string_view extension) {
    std::vector<fs::path> files;
    std::error_code error, ignored;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
        if (entry->path().extension() == extension && entry->is_regular_file(ignored))
            files.push_back(entry->path());
    std::ranges::sort(files);
    return files;
}

void MoveUserWordFiles(const fs::path& from, const fs::path& to) {
    for (const fs::path& file : FilesIn(from, ".udc")) {
        std::error_code error;
        const fs::path target = to / file.filename();
        // A file already in the target folder wins, and the one in the old folder then stays where
        // it is.
        if (fs::exists(target, error) || !platform::MakeFolders(to)) continue;
        // Where renaming fails, a copy has to do. The original remains, but the next start finds
        // the target and skips it.
        if (!platform::RenameReplacing(file, target)) fs::copy_file(file, target, error);
    }
}

class TWmeHunspellEngine final : public IWMESpellEngine {
public:
    bool Initialize(const SpellEnvironment& environment) override {
        const fs::path own = environment.dataFolder / kFolderName;
        // The order decides between dictionaries of the same name: the data folder comes before
        // the program folder, and the system's folders come last.
        std::vector<fs::path> folders{own, environment.programFolder / kFolderName};
        MoveUserWordFiles(folders.back(), own);
        std::ranges::copy(environment.systemFolders, std::back_inserter(folders));

        // The names in the table go first, so that they get their codes.
        std::vector<fs::path> affixFiles;
        for (const fs::path& folder : folders)
            std::ranges::copy(FilesIn(folder, ".aff"), std::back_inserter(affixFiles));
        // Stable, so that the order of the folders still holds within both groups.
        std::ranges::stable_partition(
            affixFiles, [](const fs::path& file) { return FindExactLanguage(file.stem()).has_value(); });

        std::set<std::string> names, exactCodes;
        std::set<fs::path> wordFiles;
        for (const fs::path& affixFile : affixFiles) {
            const std::string name = affixFile.stem();
            std::error_code missing;
            // Resolves links, so that two names for one word file give the same path. It also
            // fails when there is no such file, which sets "missing".
            const fs::path wordFile = fs::canonical(fs::path(affixFile).replace_extension(".dic"), missing);
            // Systems link the names of many countries to one dictionary.
            if (!names.insert(name).second || (!missing && !wordFiles.insert(wordFile).second)) continue;
            // With "en_US" installed, "en_NZ" would also get "AM" and therefore keeps its own name
            // as its code. Without "en_US" it stands in as "AM".
            std::string code = FindHunspellLanguage(name);
            // Another country's words must not pass as those of an installed language.
            if (FindExactLanguage(name))
                exactCodes.insert(code);
            else if (exactCodes.contains(code))
                code = name;
            // Languages in this list are left out entirely, including the user's words for them.
            if (std::ranges::count(environment.orfoLanguages, code) > 0) continue;

            // Creates the language even if its word file is missing, so that the user's words
            // alone can serve it.
            TWMEHunspellSpellLanguage& language = languages_[code];
            users_.push_back(
                std::make_unique<TWMEHunspellUserDictionary>(code, affixFile, own / (name + ".udc")));
            if (missing) continue;
            language.dictionaries.push_back(
                main_.emplace_back(std::make_unique<TWMEHunspellDictionary>(affixFile, wordFile)).get());
        }
        // Needs a second pass, because a user dictionary for any language goes to all languages,
        // also to those found after it. Inserting at the front puts the user's dictionaries before
        // the installed ones.
        for (auto& [code, language] : languages_)
            for (const auto& user : users_)
                if (user->GetLanguage() == code || user->GetLanguage() == kAnyLanguage)
                    language.dictionaries.insert(language.dictionaries.begin(), &user->Dictionary());
        // Moves only the owning pointers, so the addresses that the languages hold stay valid.
        std::ranges::sort(users_, {}, &TWMEHunspellUserDictionary::GetName);
        return !users_.empty();
    }

    std::string GetName() const override { return std::string(kEngineName); }

    // Leaves out the entry for any language, though GetLanguage still finds it by its code.
    std::vector<std::string> GetLanguageNames() const override {
        std::vector<std::string> codes;
        for (const auto& [code, language] : languages_)
            if (code != kAnyLanguage) codes.push_back(code);
        return codes;
    }
    IWMESpellLanguage* GetLanguage(std::string_view code) override {
        const auto found = languages_.find(code);
        return found == languages_.end() ? nullptr : &found->second;
    }
    std::vector<IWMEUserDictionary*> GetUserDictionaries() override {
        std::vector<IWMEUserDictionary*> dictionaries;
        for (const auto& user : users_) dictionaries.push_back(user.get());
        return dictionaries;
    }

private:
    // Held by pointer, so that a dictionary keeps its address while the vector grows, as
    // languages_ points to it.
    std::vector<std::unique_ptr<TWMEHunspellDictionary>> main_;
    std::vector<std::unique_ptr<TWMEHunspellUserDictionary>> users_;
    std::map<std::string, TWMEHunspellSpellLanguage, LessNoCase> languages_;
};

}

// An unlisted name gets the code of the first row with its two leading letters, so "en_NZ" gives
// "AM". A name that matches no row, or an unlisted one of two letters or fewer, is returned as its
// own code.
std::string FindHunspellLanguage(std::string_view baseName) {
    if (const auto exact = FindExactLanguage(std::string(baseName))) return std::string(*exact);
    for (const THunspellIDRecord& row : kLanguages)
        if (baseName.size() > 2 && row.language != kAnyLanguage &&
            StartsWithNoCase(row.fileCode, baseName.substr(0, 2)))
            return std::string(row.language);
    return std::string(baseName);
}

std::unique_ptr<IWMESpellEngine> MakeHunspellEngine() { return std::make_unique<TWmeHunspellEngine>(); }

std::vector<fs::path> UserWordFiles(const fs::path& dataFolder) {
    return FilesIn(dataFolder / kFolderName, ".udc");
}

// Adds the words of a copy to the user's file, keeping the present lines first and skipping those
// already there. Both sides are compared as stored lines, so the copy has to have the same
// encoding and its own count line. A dictionary that is already open shows the new words only
// after its Reload.
Status MergeUserWordFile(const fs::path& dataFolder, const std::string& name, std::string_view rawCopy) {
    // Only the last part of the name is used, so folders in it are dropped and the file goes into
    // the dictionaries folder.
    const fs::path file = dataFolder / kFolderName / fs::path(name).filename().replace_extension(".udc");
    Result<std::vector<std::string>> lines = ReadWordFile(file);
    if (!lines) return lines.error();
    std::unordered_set<std::string> known(lines->begin(), lines->end());
    for (const std::string& line : ParseWordFile(rawCopy))
        if (known.insert(line).second) lines->push_back(line);
    return WriteWordFile(file, *lines);
}

}
