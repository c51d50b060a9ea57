/*
 * Drives the SSCE spelling library, loaded at run time, as a spelling engine. Initialize scans the
 * program's and the user's lexicon folders and groups the lexicons by language. Each language
 * stands for one library session, which is opened on demand and takes its options from the engine;
 * a user dictionary works through the session of its language. Words are encoded in the language's
 * ISO 8859 code page on the way into the library and decoded from it on the way back.
 */
#include <algorithm>
#include <bit>
#include <list>

#include "core/Log.h"
#include "core/StoredFiles.h"
#include "core/Texts.h"
#include "editctl/spelling/external/ExternalEngines.h"
#include "editctl/spelling/external/SsceLexicons.h"
#include "editctl/spelling/external/TextNames.h"

namespace mailer::editctl {

namespace {

namespace fs = std::filesystem;
using ssce::S16, ssce::S32;

constexpr std::string_view kName = "SSCE";
// Adding the part of ISO 8859 to 28590 gives the Windows code page: part 5, as for RU, gives
// 28595.
constexpr std::uint32_t kDefaultOptions = 0x30D30, kSsceSupportedOptions = 0x3FFFF, kIso8859CodePages = 28590;
constexpr int kDefaultDepth = 50;
constexpr S32 kFrenchAndItalianOption = 2048;
constexpr std::size_t kSuggestionBytes = 4096, kMaxSuggestions = 256;

// Both columns use the same eighteen bits but number them differently: the first four pairs agree,
// 0x10 goes with 0x20000, and from 0x20 on the second value is half the first. Options must
// therefore be translated bit by bit.
constexpr OptionBit kSsceOptions[] = {
    {0x1, 1},         {0x2, 2},          {0x4, 4},          {0x8, 8},         {0x10, 0x20000},
    {0x20, 0x10},     {0x40, 0x20},      {0x80, 0x40},      {0x100, 0x80},    {0x200, 0x100},
    {0x400, 0x200},   {0x800, 0x400},    {0x1000, 0x800},   {0x2000, 0x1000}, {0x4000, 0x2000},
    {0x8000, 0x4000}, {0x10000, 0x8000}, {0x20000, 0x10000}};

// The action letters, in the order of the bits of EntryType.
constexpr std::string_view kActions = "iaAcCe";

// A language is one session of the library.
class TWMESSCESpellLanguage final : public IWMESpellLanguage {
public:
    // An unknown language gets a null row and code page 0, so later uses of row check for null
    // first. The initialiser of codePage reads row, which works because row is declared before it.
    TWMESSCESpellLanguage(const ssce::Library& library, const IWMESpellEngine& engine, std::string_view code)
        : row(ssce::FindLanguage(code)),
          codePage(row ? kIso8859CodePages + row->charSet : 0),
          library_(library),
          engine_(engine) {}
    ~TWMESSCESpellLanguage() override { Call(ssce::CloseSession); }

    // Puts the session in front of the arguments. Without a session it returns -1, a failure to
    // its callers, so a language that was never opened can be configured or destroyed without
    // reaching the library.
    int Call(auto entry, auto... arguments) const {
        return session_ < 0 ? -1 : library_(entry, session_, arguments...);
    }

    void Open() override {
        // A failed open leaves session_ negative, so the next call tries again. A lexicon that
        // fails in an open session keeps its negative id and is not retried.
        if (session_ >= 0) return;
        session_ = library_(ssce::OpenSession);
        Call(ssce::SetCharSetEx, row ? row->charSet : -1);
        ApplyOptions();
        for (auto& [file, id] : lexicons) id = Call(ssce::OpenLex, file.c_str(), -1);
    }

    void ApplyOptions() const {
        for (const OptionBit& bit : kSsceOptions)
            Call(ssce::SetOption, bit.theirs, (engine_.GetOptions() & bit.ours) != 0);
        // This must follow the loop: 2048 is also in the table, so the loop may just have cleared
        // it.
        if (row && (row->code == "FR" || row->code == "IT"))
            Call(ssce::SetOption, kFrenchAndItalianOption, 1);
    }

    SpellResult CheckWord(std::string_view word) override {
        const std::optional<std::string> raw = codePage.Encode(word);
        char replacement[kMaxWordBytes] = {};
        // A word that the code page cannot express counts as misspelled without asking the
        // library.
        const int answer = raw ? Call(ssce::CheckWord, raw->c_str(), replacement, kMaxWordBytes) : 1;
        return answer < 0    ? SpellResult::Failed
               : answer == 0 ? SpellResult::Correct
                             : SpellResult::Misspelled;
    }

    Suggestions Suggest(std::string_view word, int depth, std::size_t maxCount) override {
        const std::optional<std::string> raw = codePage.Encode(word);
        std::string words(kSuggestionBytes, '\0');
        // One score for each wanted suggestion, 256 at most. The check against this size below
        // also keeps the index into scores in range: with maxCount 10, an eleventh word is
        // dropped.
        std::vector<S16> scores(std::min(maxCount, kMaxSuggestions));
        if (depth == kNoDepth) depth = engine_.GetSuggestDepth();
        if (!raw || Call(ssce::Suggest, raw->c_str(), depth, words.data(), words.size(), scores.data(),
                         scores.size()) < 0)
            return std::nullopt;
        std::vector<Suggestion> found;
        for (std::string& text : codePage.DecodeList(words))
            if (found.size() < scores.size())
                found.push_back({std::move(text), ScaleScore(scores[found.size()], 0, 100)});
        return found;
    }

    const ssce::LanguageRow* const row;
    const CodePage codePage;
    std::vector<std::pair<fs::path, int>>
        lexicons; // The main ones first. An id is negative until it is open.

private:
    const ssce::Library& library_;
    const IWMESpellEngine& engine_;
    S16 session_ = -1;
};

class TWMESSCEUserDictionary final : public IWMEUserDictionary {
public:
    // index_ is taken before the append, so it is the position of the new entry, and it stays
    // right when the vector grows.
    TWMESSCEUserDictionary(TWMESSCESpellLanguage& language, const ssce::TWMESSCEDicRegRecord& record)
        : language_(language),
          index_(language.lexicons.size()),
          code_(record.language),
          name_(UserDictionaryName(kName, record.path, code_)) {
        language.lexicons.emplace_back(record.path, -1);
    }

    std::string GetName() const override { return name_; }
    std::string GetLanguage() const override { return code_; }
    std::uint32_t GetSupportedTypes() const override { return (1u << kActions.size()) - 1; }

    Result<std::vector<DictionaryEntry>> GetWords() override {
        S32 size = 0;
        S16 format = 0, language = 0;
        if (Call(ssce::GetLexInfo, &size, &format, &language) < 0 || size < 0) return Failure();
        // The extra byte, which GetLex is not told about, keeps a NUL behind a listing that fills
        // the whole size.
        std::string raw(static_cast<std::size_t>(size) + 1, '\0');
        if (Call(ssce::GetLex, raw.data(), size) < 0) return Failure();
        std::vector<DictionaryEntry> entries;
        for (const std::string& line : language_.codePage.DecodeList(raw)) {
            std::string_view rest = line;
            const std::string word(CutToken(rest, '\t'));
            // After the tab come the action letter and the other word: "teh\tathe" gives bit 1, so
            // type 2, and the other word "the". Without an action the entry takes bit 0; one with
            // an unknown letter is left out.
            if (const std::size_t bit = rest.empty() ? 0 : kActions.find(rest[0]); bit != rest.npos)
                entries.push_back({word, EntryType(1u << bit), std::string(rest.substr(!rest.empty()))});
        }
        return entries;
    }

    // The library stores each word by itself, so a word that it rejects counts as refused.
    Result<std::size_t> AddWords(std::span<const DictionaryEntry> entries) override {
        if (Lexicon() < 0) return Failure();
        return std::ranges::count_if(entries, [this](const DictionaryEntry& entry) {
            const auto word = language_.codePage.Encode(entry.word),
                       other = language_.codePage.Encode(entry.otherWord);
            // The lowest set bit selects the letter. Type 0 yields 32, which the range check
            // refuses before kActions is indexed.
            const std::size_t bit = std::countr_zero(static_cast<std::uint32_t>(entry.type));
            return !word || !other || bit >= kActions.size() ||
                   Call(ssce::AddToLex, word->c_str(), kActions[bit],
                        other->empty() ? nullptr : other->c_str()) < 0;
        });
    }

    Status DeleteWord(std::string_view word) override {
        const std::optional<std::string> raw = language_.codePage.Encode(word);
        if (!raw || Call(ssce::DelFromLex, raw->c_str()) >= 0) return {};
        // The library's failure does not show whether the word was simply absent, so the list is
        // read again: a word that is not there counts as deleted.
        const Result<std::vector<DictionaryEntry>> entries = GetWords();
        return entries && std::ranges::count(*entries, word, &DictionaryEntry::word) == 0 ? Status()
                                                                                          : Failure();
    }

private:
    int Lexicon() {
        language_.Open();
        return language_.lexicons[index_].second;
    }
    int Call(auto entry, auto... arguments) {
        const int lexicon = Lexicon();
        return lexicon < 0 ? lexicon : language_.Call(entry, lexicon, arguments...);
    }
    Error Failure() const { return Error(FormatText(NamedText::SpLibraryFailed, name_)); }

    TWMESSCESpellLanguage& language_;
    const std::size_t index_;
    const std::string code_, name_;
};

class TWmeSSCEEngine final : public IWMESpellEngine {
public:
    bool Initialize(const SpellEnvironment& environment) override {
        library_.file = LoadIfPossible(environment.programFolder / "ssce5532.so");
        if (!library_.file) return false;
        const fs::path mainFolder = environment.programFolder / "Speller",
                       userFolder = environment.dataFolder / "Speller";
        // This comes before the scan, so that user lexicons from the program folder are found in
        // the user folder.
        ssce::MoveUserLexicons(mainFolder, userFolder);

        PlainFiles files;
        TBigIniFile registry(files, userFolder / "global.ini");
        for (const auto kind : {ssce::LexiconKind::Main, ssce::LexiconKind::User}) {
            const bool isMain = kind == ssce::LexiconKind::Main;
            for (const auto& [name, record] :
                 ssce::ScanLexiconFolder(library_, isMain ? mainFolder : userFolder, kind, registry)) {
                // Lexicons without a language are skipped, and so are the languages in
                // orfoLanguages, whose codes match only in upper case.
                if (record.language.empty() ||
                    std::ranges::count(environment.orfoLanguages, ToUpperAscii(record.language)) > 0)
                    continue;
                TWMESSCESpellLanguage& language =
                    languages_.try_emplace(record.language, library_, *this, record.language).first->second;
                isMain ? (void)language.lexicons.emplace_back(record.path, -1)
                       : (void)users_.emplace_back(language, record);
            }
        }
        if (const Status stored = registry.Store(); !stored) LogError("SSCE", stored.error().text);
        return !languages_.empty();
    }

    std::string GetName() const override { return std::string(kName); }

    std::vector<std::string> GetLanguageNames() const override {
        std::vector<std::string> codes;
        for (const auto& [code, language] : languages_) codes.push_back(code);
        return codes;
    }

    IWMESpellLanguage* GetLanguage(std::string_view code) override {
        const auto found = languages_.find(code);
        return found == languages_.end() ? nullptr : &found->second;
    }

    std::vector<IWMEUserDictionary*> GetUserDictionaries() override {
        std::vector<IWMEUserDictionary*> all;
        for (TWMESSCEUserDictionary& dictionary : users_) all.push_back(&dictionary);
        return all;
    }

    std::uint32_t GetSupportedOptions() const override { return kSsceSupportedOptions; }
    std::uint32_t GetOptions() const override { return options_; }
    void SetOptions(std::uint32_t options) override {
        // Languages that are not open yet ignore ApplyOptions and read the options when they open.
        if (std::exchange(options_, options) == options) return;
        for (const auto& [code, language] : languages_) language.ApplyOptions();
    }
    int GetSuggestDepth() const override { return depth_; }
    void SetSuggestDepth(int depth) override { depth_ = depth; }

private:
    // Declared first and so destroyed last: the destructors of the languages still call
    // CloseSession through it. users_, which refers to the languages, is destroyed before them.
    ssce::Library library_;
    std::uint32_t options_ = kDefaultOptions;
    int depth_ = kDefaultDepth;
    // Nodes of a map and a list stay in place, so the pointers handed out and the dictionaries'
    // references to their languages remain valid.
    std::map<std::string, TWMESSCESpellLanguage, LessNoCase> languages_;
    std::list<TWMESSCEUserDictionary> users_;
};

}

std::unique_ptr<IWMESpellEngine> MakeSsceEngine() { return std::make_unique<TWmeSSCEEngine>(); }

}
