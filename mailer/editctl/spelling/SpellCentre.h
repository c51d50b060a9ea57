#pragma once

#include <functional>
#include <memory>
#include <mutex>

#include "core/platform/RequestQueue.h"
#include "core/platform/Thread.h"
#include "editctl/buffer/TextStrings.h"
#include "editctl/spelling/SpellEngine.h"

namespace mailer {
class TDataContainer;
}

namespace mailer::editctl {

// Positions in TWMESpellCentre::Languages.
using LanguageIndexes = std::vector<int>;

// Returns the words of a line that are to be checked: none in a quoted line, and none inside a link.
TWMESpellWords FindWordsToCheck(std::u16string_view line);

// Joins the languages and user dictionaries of all engines, and checks lines on the spelling thread. Call it
// from the main thread.
class TWMESpellCentre {
public:
    // Engines are asked in the given order. Results of the spelling thread arrive through `mainQueue`.
    TWMESpellCentre(SpellEngines engines, const SpellEnvironment& environment,
                    platform::RequestQueue& mainQueue);
    ~TWMESpellCentre() { StopThread(); }

    // ---- Languages

    const std::vector<std::string>& Languages() const { return codes_; }
    // Returns the languages that a list of codes names, last first. A code that no engine has stands for one
    // of its aliases, or is left out.
    LanguageIndexes ParseLanguageList(std::string_view list) const;
    std::string LanguageListText(const LanguageIndexes& languages) const;

    // ---- Checking

    SpellResult CheckWordInLanguages(const LanguageIndexes& languages, std::string_view word);
    // Also accepts a word that is correct together with the full stop or the hyphenated words around it.
    bool IsCorrect(const LanguageIndexes& languages, std::u16string_view line, TWMESpellWord word);
    std::vector<std::string> Suggest(const LanguageIndexes& languages, std::string_view word,
                                     std::size_t maxCount, int depth = kNoDepth);

    // Checks lines in the background, and passes the misspelled words of each to `report` on the main thread.
    using Report = std::function<void(std::vector<TWMESpellWords>)>;
    void PostCheck(LanguageIndexes languages, std::vector<std::u16string> lines, Report report);
    platform::RequestQueue& MainQueue() const { return mainQueue_; }
    // Later requests get no report.
    void StopThread();

    // ---- User dictionaries. Read and change their words only through the centre.

    const std::vector<IWMEUserDictionary*>& UserDictionaries() const { return dictionaries_; }
    // Returns those that are used with one of the languages.
    std::vector<IWMEUserDictionary*> UserDictionariesOf(const LanguageIndexes& languages) const;
    Result<std::vector<DictionaryEntry>> GetWords(IWMEUserDictionary& dictionary);
    // Returns the number of entries that the dictionary refused.
    Result<std::size_t> AddWords(IWMEUserDictionary& dictionary, std::span<const DictionaryEntry> entries);
    // Fails also if the dictionary refuses the entry.
    Status AddWord(IWMEUserDictionary& dictionary, const DictionaryEntry& entry);
    Status DeleteWord(IWMEUserDictionary& dictionary, std::string_view word);
    void ReloadUserDictionaries();

    // ---- Settings

    struct EngineSettings {
        std::string title;
        std::uint32_t supportedOptions = 0, options = 0;
        int depth = kNoDepth;
    };
    // Both have one entry for each engine.
    std::vector<EngineSettings> GetSettings();
    void SetSettings(const std::vector<EngineSettings>& settings);
    void LoadSettings(const TDataContainer& block);
    void SaveSettings(TDataContainer& block);

private:
    // Opens the language at its first use. The caller holds the mutex.
    const std::vector<IWMESpellLanguage*>& Load(int language);

    platform::RequestQueue& mainQueue_;
    std::vector<std::string> codes_;
    std::vector<IWMEUserDictionary*> dictionaries_;

    std::mutex mutex_; // guards engines_, loaded_ and every call into an engine
    SpellEngines engines_;
    std::vector<std::optional<std::vector<IWMESpellLanguage*>>> loaded_; // by language index

    platform::RequestQueue requests_;
    platform::Thread thread_;
    bool isStopped_ = false;
};

// Returns the program's centre, which is created at the first call; null if no provider is set.
std::shared_ptr<TWMESpellCentre> SpellCentre();
void SetSpellCentreProvider(std::function<std::shared_ptr<TWMESpellCentre>()> provider);

}
