/*
 * Checks spelling through Common Speller API libraries that are loaded at run time. The engine
 * reads an INI file and makes one object for each usable language and one for each custom
 * dictionary that a language may use, without loading a library yet. The first use of a language
 * loads its library and opens a session, the main dictionary and the custom files, in that order.
 * Checks, suggestions and changes to custom dictionaries then go through that session, with words
 * converted to and from the language's code page. Custom files must be assigned before the
 * language is opened, since later ones would get no handle.
 */
#include <algorithm>
#include <fstream>
#include <list>
#include <map>

#include "core/Ascii.h"
#include "core/IniFile.h"
#include "core/StoredFiles.h"
#include "core/Texts.h"
#include "editctl/spelling/external/Binding.h"
#include "editctl/spelling/external/Csapi.h"
#include "editctl/spelling/external/ExternalEngines.h"
#include "editctl/spelling/external/TextNames.h"

namespace mailer::editctl {

namespace {

namespace fs = std::filesystem;
using namespace csapi;

// The number is the one in section names and in the first line of custom dictionaries. Languages
// keep references to these rows and are compared by row address, so the rows must not be copied.
constexpr struct LanguageRow {
    std::string_view code;
    int id;
    std::uint32_t codePage;
} kLanguages[] = {
    {"AM", 1033, 1252}, {"EA", 3081, 1252}, {"BR", 2057, 1252}, {"CT", 1027, 1252}, {"DA", 1030, 1252},
    {"NL", 1043, 1252}, {"FI", 1035, 1252}, {"FR", 1036, 1252}, {"FC", 3084, 1252}, {"GE", 1031, 1252},
    {"IT", 1040, 1252}, {"NO", 1044, 1252}, {"NN", 2068, 1252}, {"PB", 1046, 1252}, {"PT", 2070, 1252},
    {"SP", 1034, 1252}, {"SW", 1053, 1252}, {"RU", 1049, 1251}, {"CS", 1029, 1250}, {"HU", 1038, 1250},
    {"PL", 1045, 1250}, {"AF", 1078, 1252}, {"SQ", 1052, 1252}, {"AR", 1025, 1256}, {"EU", 1069, 1252},
    {"BE", 1059, 1251}, {"BG", 1026, 1251}, {"ZH", 1028, 936},  {"HR", 1050, 1252}, {"ET", 1061, 1257},
    {"FO", 1080, 1252}, {"FA", 1065, 1256}, {"EL", 1032, 1253}, {"IW", 1037, 1255}, {"IS", 1039, 1252},
    {"ID", 1057, 1252}, {"JA", 1041, 932},  {"KO", 1042, 949},  {"LV", 1062, 1257}, {"LT", 1063, 1257},
    {"RO", 1048, 1250}, {"SR", 1050, 1250}, {"SK", 1051, 1250}, {"SL", 1060, 1250}, {"TH", 1054, 874},
    {"TU", 1055, 1254}, {"UK", 1058, 1251}, {"VI", 1066, 1258}};

constexpr std::string_view kSettingsFile = "proofing.ini";
// The first two are prefixes that a language number follows directly, hence the backslash at the
// end. The third is the full name of a section.
constexpr std::string_view kSpellingKey = R"(\Software\Microsoft\Shared Tools\Proofing Tools\Spelling\)",
                           kOrfoKey = R"(\Software\Informatic\Orfo\10.0\Proofing Tools\Spelling\)",
                           kCustomKey =
                               R"(Software\Microsoft\Shared Tools\Proofing Tools\Custom Dictionaries)";

constexpr OptionBit kOptions[] = {{0x4, 4},     {0x8, 2},     {0x8000, 8192},
                                  {0x40000, 8}, {0x4000, 32}, {0x80000, 1}};
// This is the sum of the left-hand values in kOptions, so a new row there needs its bit here as
// well.
constexpr std::uint32_t kSupportedOptions = 0xCC00C;
constexpr std::uint8_t kSpecialCharacters[] = {0, '-', 173, 30, 151, 150, 133, ' ', ' ', '\r', '\n'};
// kFailed is the result of a call without a session, library or entry point. Callers compare
// results with 0 alone, so it is handled like an error from the library itself.
constexpr U16 kWordBufferSize = 513, kListBufferSize = 129, kRatingBufferSize = 65, kFailed = 0xFFFF;
// Encode refuses a word that reaches the limit, so words of up to 127 bytes get suggestions, while
// CheckWord takes up to 511.
constexpr std::size_t kMaxSuggestedWordBytes = 128;

// The functions are looked up by name alone, so the compiler cannot check these signatures against
// the library. They also fix the type to which CallLibrary converts each argument, such as a plain
// 0 passed for a handle.
constexpr EntryPoint<U16(Handle*, const std::uint8_t*)> SpellInit{"SpellInit"};
constexpr EntryPoint<U16(Handle, std::uint32_t)> SpellOptions{"SpellOptions"};
constexpr EntryPoint<U16(Handle, U16, InputBlock*, ReturnBlock*)> SpellCheck{"SpellCheck"};
constexpr EntryPoint<U16(Handle, int)> SpellTerminate{"SpellTerminate"};
constexpr EntryPoint<U16(Handle, const char*, const char*, int, int, U16, Handle*)> SpellOpenMdr{
    "SpellOpenMdr"};
constexpr EntryPoint<U16(Handle, Handle)> SpellCloseMdr{"SpellCloseMdr"};
constexpr EntryPoint<U16(Handle, const char*, int, U16, Handle*, int*)> SpellOpenUdr{"SpellOpenUdr"};
constexpr EntryPoint<U16(Handle, Handle, int)> SpellCloseUdr{"SpellCloseUdr"};
constexpr EntryPoint<U16(Handle, Handle, const char*)> SpellAddUdr{"SpellAddUdr"}, SpellDelUdr{"SpellDelUdr"};
constexpr EntryPoint<U16(Handle, Handle, U16*)> SpellGetSizeUdr{"SpellGetSizeUdr"};
constexpr EntryPoint<U16(Handle, Handle, U16, ReturnBlock*)> SpellGetListUdr{"SpellGetListUdr"};

// Text that is not a number becomes 0, which no row has, and so gives null.
const LanguageRow* FindLanguage(std::string_view decimalId) {
    const LanguageRow* row =
        std::ranges::find(kLanguages, ParseInteger<int>(decimalId).value_or(0), &LanguageRow::id);
    return row == std::end(kLanguages) ? nullptr : row;
}

// Returns the languages, with their sections, that have a section "<key><id>\Normal".
std::vector<std::pair<const LanguageRow*, std::string>> LanguagesBelow(const TBigIniFile& settings,
                                                                       std::string_view key) {
    std::vector<std::pair<const LanguageRow*, std::string>> languages;
    for (const std::string& section : settings.Sections()) {
        if (!StartsWithNoCase(section, key)) continue;
        // For a section that ends in "Spelling\1031\Normal" the rest is "1031\Normal". The number
        // selects the row, and what remains after it must be "Normal".
        std::string_view rest = std::string_view(section).substr(key.size());
        if (const LanguageRow* row = FindLanguage(CutToken(rest, '\\')); row && EqualNoCase(rest, "Normal"))
            languages.emplace_back(row, section);
    }
    return languages;
}

// Returns null if the dictionary names no known language, and so serves all.
const LanguageRow* ReadCustomDictionaryLanguage(const fs::path& file) {
    constexpr std::string_view kMark = "#LID ";
    // A missing or short file leaves zeros in the buffer, so the mark is not found or the number
    // ends at the first zero.
    std::string head(16, '\0');
    std::ifstream(file, std::ios::binary).read(head.data(), std::ssize(head));
    if (!head.starts_with(kMark)) return nullptr;
    // In "#LID 1031" followed by a line break, the first character that is no digit is at 9, and 9
    // - 5 gives the four digits. If digits fill the buffer, the count becomes huge and substr
    // stops at the end.
    return FindLanguage(
        head.substr(kMark.size(), head.find_first_not_of("0123456789", kMark.size()) - kMark.size()));
}

// One installed language. Its library is loaded when it is first used.
class TWMECSAPIDictionary final : public IWMESpellLanguage {
public:
    TWMECSAPIDictionary(const LanguageRow& itsRow, fs::path engine, fs::path dictionary)
        : row(itsRow),
          codePage(row.codePage),
          engine_(std::move(engine)),
          dictionary_(std::move(dictionary)) {}

    // Dictionaries are closed while their session still exists, and the session ends before the
    // library is unloaded, because library_ is destroyed only after this body.
    ~TWMECSAPIDictionary() override {
        for (const auto& [file, handle] : userHandles_) Call(SpellCloseUdr, handle, 0);
        if (isMainOpen_) Call(SpellCloseMdr, main_);
        if (session_) Call(SpellTerminate, 0);
    }

    // Passes the session as the first argument. Without a session the library is not entered, so
    // after a failed Open each operation reports failure in the usual way.
    U16 Call(auto entry, auto... arguments) const {
        return session_ ? CallLibrary(library_, kFailed, entry, session_, arguments...) : kFailed;
    }

    void Open() override {
        // The flag is set before the attempt, so a library that fails to load is not tried again
        // by this object.
        if (std::exchange(wasOpened_, true)) return;
        library_ = LoadIfPossible(engine_);
        // SpellInit produces the session, so it cannot go through Call, which needs one. After a
        // failure the handle is reset, whatever the library wrote to it.
        if (CallLibrary(library_, kFailed, SpellInit, &session_, kSpecialCharacters) != 0) session_ = 0;
        isMainOpen_ = Call(SpellOpenMdr, dictionary_.c_str(), nullptr, -1, -1, row.id, &main_) == 0;
        // A file that cannot be opened gets no handle, which makes OpenUser return nothing for it;
        // the other files stay usable.
        for (const fs::path& file : userFiles) {
            int isReadOnly = 0;
            if (Handle handle = 0; Call(SpellOpenUdr, file.c_str(), 0, 0xFFFE, &handle, &isReadOnly) == 0)
                userHandles_[file] = handle;
        }
        // Options that were set before this point were only stored, as there was no session to
        // receive them.
        SetOptions(options_);
    }

    // Opens the language if necessary, so a custom dictionary can be read or changed before any
    // word was checked.
    std::optional<Handle> OpenUser(const fs::path& file) {
        Open();
        const auto found = userHandles_.find(file);
        return found == userHandles_.end() ? std::nullopt : std::optional(found->second);
    }

    void SetOptions(std::uint32_t options) {
        options_ = options;
        std::uint32_t bits = 0;
        // Options 0xC, for example, give 4 | 2 = 6. Bits without a row are ignored.
        for (const OptionBit& bit : kOptions) bits |= options & bit.ours ? bit.theirs : 0;
        Call(SpellOptions, bits);
    }

    SpellResult CheckWord(std::string_view word) override {
        const std::optional<std::string> raw = codePage.Encode(word);
        // A word that the code page cannot express cannot be in the dictionary either, so it
        // counts as misspelled. Failed is kept for a library that gives no answer.
        if (!raw) return SpellResult::Misspelled;
        const std::optional<Reply> reply = Ask(kCheck, *raw);
        return !reply               ? SpellResult::Failed
               : reply->status == 0 ? SpellResult::Correct
                                    : SpellResult::Misspelled;
    }

    // Returns nothing if the word cannot be encoded or the library does not answer, but an empty
    // list if it answers without suggestions.
    Suggestions Suggest(std::string_view word, int, std::size_t maxCount) override {
        const std::optional<std::string> raw = codePage.Encode(word, kMaxSuggestedWordBytes);
        std::optional<Reply> reply = raw ? Ask(kSuggest, *raw) : std::nullopt;
        if (!reply) return std::nullopt;
        std::vector<Suggestion> all;
        while (reply && !reply->words.empty()) {
            all.insert(all.end(), reply->words.begin(), reply->words.end());
            reply = all.size() < maxCount ? Ask(kSuggestMore, *raw) : std::nullopt;
            if (reply && reply->status != 0) break;
        }
        // Replies are added whole and can exceed the limit: with maxCount 5, two replies of three
        // words make six, and the last is cut off.
        all.resize(std::min(all.size(), maxCount));
        return all;
    }

    const LanguageRow& row;
    const CodePage codePage;
    std::vector<fs::path> userFiles;

private:
    struct Reply {
        U16 status;
        std::vector<Suggestion> words = {};
    };

    // Makes one SpellCheck call against the main dictionary and all custom dictionaries that are
    // open, so words the user has added are found too. Without the main dictionary nothing is
    // asked.
    std::optional<Reply> Ask(U16 command, const std::string& rawWord) {
        if (!isMainOpen_) return std::nullopt;
        std::vector<Handle> users;
        for (const auto& [file, handle] : userHandles_) users.push_back(handle);
        char words[kWordBufferSize] = {};
        std::uint8_t ratings[kRatingBufferSize] = {};
        // Both blocks only point to the word, the handles and the local buffers, so these must
        // live until the call is over. The reply holds decoded copies.
        InputBlock input{.length = static_cast<U16>(rawWord.size()),
                         .userCount = static_cast<U16>(users.size()),
                         .word = rawWord.c_str(),
                         .main = &main_,
                         .users = users.data()};
        ReturnBlock result{.wordsSize = kWordBufferSize,
                           .words = words,
                           .ratings = ratings,
                           .ratingsSize = kRatingBufferSize};
        // The return value tells whether the call worked; the verdict on the word is in
        // result.status.
        if (Call(SpellCheck, command, &input, &result) != 0) return std::nullopt;
        Reply reply{result.status};
        // Here `filled` counts bytes. It is limited to the size of the buffer, and the words to
        // the number of ratings, so that neither array is read past its end.
        for (std::string& word : codePage.DecodeList({words, std::min(result.filled, kWordBufferSize)}))
            if (const std::size_t i = reply.words.size(); i < kRatingBufferSize)
                reply.words.push_back({std::move(word), ScaleScore(ratings[i], 1, 255)});
        return reply;
    }

    const fs::path engine_, dictionary_;
    std::optional<platform::DynamicLibrary> library_;
    Handle session_ = 0, main_ = 0;
    bool wasOpened_ = false, isMainOpen_ = false;
    // Holds just the files that were opened; Ask passes these handles on with each word.
    std::map<fs::path, Handle> userHandles_;
    std::uint32_t options_ = 0;
};

// One custom file as seen by one language. A file that serves several languages has an object for
// each, with a handle from that language's own session, and the language must outlive the object.
class TWMECSAPIUserDictionary final : public IWMEUserDictionary {
public:
    TWMECSAPIUserDictionary(TWMECSAPIDictionary& language, fs::path file, const std::string& title)
        : language_(language),
          file_(std::move(file)),
          name_(UserDictionaryName(title, file_, language.row.code)) {}

    std::string GetName() const override { return name_; }
    std::string GetLanguage() const override { return std::string(language_.row.code); }
    std::uint32_t GetSupportedTypes() const override { return static_cast<std::uint32_t>(EntryType::Ignore); }

    Result<std::vector<DictionaryEntry>> GetWords() override {
        const std::optional<Handle> handle = language_.OpenUser(file_);
        U16 count = 0;
        if (!handle || language_.Call(SpellGetSizeUdr, *handle, &count) != 0) return Failure();
        std::vector<DictionaryEntry> entries;
        for (U16 index = 0; index < count; ++index) {
            // The buffer is cleared for each index, so no word of an earlier round can remain
            // behind a shorter one.
            char words[kListBufferSize] = {};
            ReturnBlock result{.wordsSize = kListBufferSize, .words = words};
            if (language_.Call(SpellGetListUdr, *handle, index, &result) != 0 || result.filled == 0)
                return Failure();
            // For a list, `filled` is a number of words and not of bytes, so the whole buffer is
            // decoded up to the first empty word. Only one word is taken for each index.
            if (const auto read = language_.codePage.DecodeList({words, kListBufferSize}); !read.empty())
                entries.push_back({read.front()});
        }
        return entries;
    }

    // The library stores each word by itself, so a word that it rejects counts as refused.
    Result<std::size_t> AddWords(std::span<const DictionaryEntry> entries) override {
        const std::optional<Handle> handle = language_.OpenUser(file_);
        if (!handle) return Failure();
        // The result is the number of refused entries, so 0 means that all were stored. Entries of
        // a type other than Ignore are refused without asking the library.
        return std::ranges::count_if(entries, [&](const DictionaryEntry& entry) {
            const std::optional<std::string> raw = language_.codePage.Encode(entry.word);
            return entry.type != EntryType::Ignore || !raw ||
                   language_.Call(SpellAddUdr, *handle, raw->c_str()) != 0;
        });
    }

    Status DeleteWord(std::string_view word) override {
        const Result<std::vector<DictionaryEntry>> entries = GetWords();
        if (!entries) return entries.error();
        const std::optional<std::string> raw = language_.codePage.Encode(word);
        // A word that is not in the list counts as deleted, so deleting it twice succeeds.
        if (!raw || std::ranges::count(*entries, word, &DictionaryEntry::word) == 0) return {};
        // GetWords has succeeded, which it does only with a handle, so OpenUser has one here.
        return language_.Call(SpellDelUdr, *language_.OpenUser(file_), raw->c_str()) == 0 ? Status()
                                                                                          : Failure();
    }

private:
    Error Failure() const { return Error(FormatText(NamedText::SpLibraryFailed, name_)); }

    TWMECSAPIDictionary& language_;
    const fs::path file_;
    const std::string name_;
};

class TWmeCSAPIEngine final : public IWMESpellEngine {
public:
    bool Initialize(const SpellEnvironment& environment) override {
        PlainFiles files;
        const TBigIniFile settings(files, environment.programFolder / kSettingsFile);
        // The name must be set before the custom dictionaries are added, because each builds its
        // own name from it.
        name_ = environment.orfoLanguages.empty() ? "CSAPI" : "ORFO";
        std::error_code error;
        for (const auto& [row, section] : LanguagesBelow(settings, kSpellingKey)) {
            // An absolute path in the file replaces the program folder, as usual with the /
            // operator. An empty value leaves the folder itself, which fails the test for a
            // regular file.
            const fs::path engine = environment.programFolder / settings.ReadString(section, "Engine"),
                           dictionary =
                               environment.programFolder / settings.ReadString(section, "Dictionary");
            // The first usable section for a code wins; later ones for the same code are skipped.
            if (fs::is_regular_file(engine, error) && fs::is_regular_file(dictionary, error) &&
                !GetLanguage(row->code))
                languages_.emplace_back(*row, engine, dictionary);
        }
        // Without a usable language this is not reached, so no folder is created in the user's
        // data.
        if (!languages_.empty()) AddCustomDictionaries(settings, environment.dataFolder / "Proof");
        return !languages_.empty();
    }

    std::string GetName() const override { return name_; }

    std::vector<std::string> GetLanguageNames() const override {
        std::vector<std::string> codes;
        for (const TWMECSAPIDictionary& language : languages_) codes.emplace_back(language.row.code);
        std::ranges::sort(codes);
        return codes;
    }

    IWMESpellLanguage* GetLanguage(std::string_view code) override {
        for (TWMECSAPIDictionary& language : languages_)
            if (EqualNoCase(language.row.code, code)) return &language;
        return nullptr;
    }

    std::vector<IWMEUserDictionary*> GetUserDictionaries() override {
        std::vector<IWMEUserDictionary*> all;
        for (TWMECSAPIUserDictionary& dictionary : users_) all.push_back(&dictionary);
        return all;
    }

    std::uint32_t GetSupportedOptions() const override { return kSupportedOptions; }
    std::uint32_t GetOptions() const override { return options_; }
    void SetOptions(std::uint32_t options) override {
        options_ = options;
        for (TWMECSAPIDictionary& language : languages_) language.SetOptions(options);
    }

private:
    void AddCustomDictionaries(const TBigIniFile& settings, const fs::path& folder) {
        std::error_code ignored;
        fs::create_directories(folder, ignored);
        std::vector<fs::path> custom;
        // Only entries with a number as key, such as "1=custom.dic", name a dictionary.
        for (const std::string& key : settings.Keys(kCustomKey))
            if (const std::string name = settings.ReadString(kCustomKey, key);
                ParseInteger<int>(key) && !name.empty())
                custom.push_back(folder / name);
        if (custom.empty()) custom.push_back(folder / "custom.dic");
        for (TWMECSAPIDictionary& language : languages_)
            for (const fs::path& file : custom) {
                // A file that names a language is given to that one alone; a file without a known
                // language, or one that does not exist yet, is given to all.
                if (const LanguageRow* own = ReadCustomDictionaryLanguage(file); own && own != &language.row)
                    continue;
                language.userFiles.push_back(file);
                users_.emplace_back(language, file, name_);
            }
    }

    std::string name_ = "CSAPI";
    std::uint32_t options_ = 0;
    // Lists keep their elements in place. GetLanguage hands out pointers to them, and custom
    // dictionaries hold references to their language.
    std::list<TWMECSAPIDictionary> languages_;
    std::list<TWMECSAPIUserDictionary> users_;
};

}

// Reads the section names alone, so a language is returned even if its engine or dictionary file
// is absent.
std::vector<std::string> GetOrfoLanguages(const fs::path& programFolder) {
    PlainFiles files;
    std::vector<std::string> codes;
    for (const auto& [row, section] :
         LanguagesBelow(TBigIniFile(files, programFolder / kSettingsFile), kOrfoKey))
        codes.emplace_back(row->code);
    return codes;
}

std::unique_ptr<IWMESpellEngine> MakeCsapiEngine() { return std::make_unique<TWmeCSAPIEngine>(); }

}
