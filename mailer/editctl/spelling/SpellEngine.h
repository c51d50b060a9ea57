#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/Result.h"

// What a spelling engine implements. Only TWMESpellCentre calls an engine, from the main thread or the
// spelling thread but never from both at once, so an engine needs no lock. All text is UTF-8.
namespace mailer::editctl {

// The language code of a dictionary that serves every language.
inline constexpr std::string_view kAnyLanguage = "_ANY_";

// The options have the same bits in every engine. Others are stored and passed on unchanged.
namespace SpellOption {
inline constexpr std::uint32_t IgnoreCapitalised = 0x1, IgnoreMixedCase = 0x2, IgnoreWithNumbers = 0x4,
                               IgnoreAllCaps = 0x8, CaseSensitive = 0x400, SuggestSplitWords = 0x4000,
                               PhoneticSuggestions = 0x8000, TypographicalSuggestions = 0x10000,
                               IgnoreRomanNumerals = 0x40000, SuggestFromUserDictionaries = 0x80000;
}

// As an engine's depth of suggestions: it has none. As an argument: use the engine's own.
inline constexpr int kNoDepth = -1;

enum class SpellResult { Correct, Misspelled, Failed };

struct Suggestion {
    std::string word;
    std::uint16_t score = 0; // Higher is better.
    bool operator==(const Suggestion&) const = default;
};
// Holds nothing if the source has failed.
using Suggestions = std::optional<std::vector<Suggestion>>;

// Maps a raw score between `low` and `high` to the range of Suggestion::score.
std::uint16_t ScaleScore(int value, int low, int high);

// Merges the answers of several sources by score; of words that differ only in case the first is kept. A
// single answer keeps its order. Fails if there are sources and all have failed.
Suggestions MergeSuggestions(std::vector<Suggestions> answers, std::size_t maxCount);

class IWMESpellLanguage {
public:
    virtual ~IWMESpellLanguage() = default;
    // Loads the dictionaries. Called before the first check; a second call does nothing.
    virtual void Open() = 0;
    // A word that the dictionary's code page cannot hold is misspelled.
    virtual SpellResult CheckWord(std::string_view word) = 0;
    virtual Suggestions Suggest(std::string_view word, int depth, std::size_t maxCount) = 0;
};

// The values are bits of IWMEUserDictionary::GetSupportedTypes.
enum class EntryType : std::uint32_t {
    Ignore = 1,
    AutoChange = 2,
    AutoChangeKeepingCase = 4,
    ConditionalChange = 8,
    ConditionalChangeKeepingCase = 16,
    Exclude = 32,
};

struct DictionaryEntry {
    std::string word;
    EntryType type = EntryType::Ignore;
    std::string otherWord = {};
    bool operator==(const DictionaryEntry&) const = default;
};

class IWMEUserDictionary {
public:
    virtual ~IWMEUserDictionary() = default;

    // These three never change, and are called without the centre's lock.
    virtual std::string GetName() const = 0; // see UserDictionaryName
    virtual std::string GetLanguage() const = 0;
    virtual std::uint32_t GetSupportedTypes() const = 0;

    virtual Result<std::vector<DictionaryEntry>> GetWords() = 0;
    // Stores the entries in one step, and returns how many of them it refused because it cannot hold their
    // type or characters. After an error the dictionary is unchanged.
    virtual Result<std::size_t> AddWords(std::span<const DictionaryEntry> entries) = 0;
    // A word that is not there is no error.
    virtual Status DeleteWord(std::string_view word) = 0;
    // Called after a backup has changed the file.
    virtual void Reload() {}
};

// Returns a name such as "Hunspell\en_US.udc (AM)".
std::string UserDictionaryName(std::string_view engineTitle, const std::filesystem::path& file,
                               std::string_view language);

// Where engines look for their libraries and dictionaries.
struct SpellEnvironment {
    std::filesystem::path programFolder, dataFolder;
    std::vector<std::filesystem::path> systemFolders = {}; // of Hunspell dictionaries
    // The languages that ORFO provides. Other engines leave them out.
    std::vector<std::string> orfoLanguages = {};
};

// An engine owns its languages and dictionaries, and closes them in its destructor.
class IWMESpellEngine {
public:
    virtual ~IWMESpellEngine() = default;

    // Finds the library and the dictionaries without loading the latter. On false the engine is dropped.
    virtual bool Initialize(const SpellEnvironment& environment) = 0;
    // The name is the key of the engine's settings.
    virtual std::string GetName() const = 0;
    virtual std::string GetTitle() const { return GetName(); }

    // Returns the codes of the languages, such as "AM".
    virtual std::vector<std::string> GetLanguageNames() const = 0;
    // Returns null if the engine lacks the language.
    virtual IWMESpellLanguage* GetLanguage(std::string_view code) = 0;
    virtual std::vector<IWMEUserDictionary*> GetUserDictionaries() = 0;

    virtual std::uint32_t GetSupportedOptions() const { return 0; }
    virtual std::uint32_t GetOptions() const { return 0; }
    virtual void SetOptions(std::uint32_t) {}
    virtual int GetSuggestDepth() const { return kNoDepth; }
    virtual void SetSuggestDepth(int) {}
};

using SpellEngines = std::vector<std::unique_ptr<IWMESpellEngine>>;

}
