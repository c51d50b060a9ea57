/*
 * Splits lines into words and asks the engines about them, on the caller's thread or on one
 * spelling thread. The constructor fixes the engines, codes and user dictionaries; from then on a
 * language is an index into the codes, and it is opened at its first check or suggestion.
 * PostCheck hands lines to the spelling thread, which finds their words, drops the correct ones
 * and posts the rest to the main queue. Both threads may call the engines, so such calls take the
 * mutex; it is not recursive, so a method that holds it must not call another that locks.
 */
#include "editctl/spelling/SpellCentre.h"

#include <unicode/uchar.h>
#include <unicode/utf16.h>
#include <zlib.h>

#include <algorithm>

#include "core/Ascii.h"
#include "core/DataContainer.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "editctl/spelling/Languages.h"
#include "editctl/spelling/TextNames.h"
#include "message/text/Links.h"
#include "message/text/Quoting.h"
#include "message/text/WordBreaks.h"

namespace mailer::editctl {

namespace {

// No dictionary holds a longer word.
constexpr std::size_t kLongestCompound = 100;

// A local static is built at first use, so a provider can be set even while other statics are
// still being initialised.
std::function<std::shared_ptr<TWMESpellCentre>()>& Provider() {
    static std::function<std::shared_ptr<TWMESpellCentre>()> provider;
    return provider;
}

// The id is the CRC register, without the final inversion, of the engine's name in UTF-16LE.
Property<std::string> SettingOf(const IWMESpellEngine& engine) {
    // The low byte of each unit goes first whatever the machine's byte order, so that the id is
    // the same everywhere.
    std::vector<Bytef> bytes;
    for (const char16_t unit : Utf16Of(engine.GetName()))
        bytes.insert(bytes.end(), {static_cast<Bytef>(unit), static_cast<Bytef>(unit >> 8)});
    // zlib inverts its result at the end, and the ~ undoes that. Stored settings are found by this
    // id, so another name or byte order would lose them.
    return {~static_cast<std::uint32_t>(crc32_z(0, bytes.data(), bytes.size())), "EngineSetting"};
}

// The position must lie inside the line. On either half of a surrogate pair this gives the whole
// character, so loops that step by single units see it twice and treat both halves alike.
char32_t CharacterAt(std::u16string_view line, std::size_t position) {
    UChar32 character = 0;
    U16_GET(line.data(), 0, static_cast<std::int32_t>(position), static_cast<std::int32_t>(line.size()),
            character);
    return static_cast<char32_t>(character);
}

bool HasLetter(std::u16string_view word) {
    for (std::size_t i = 0; i < word.size(); ++i)
        if (u_isalpha(static_cast<UChar32>(CharacterAt(word, i)))) return true;
    return false;
}

}

// One pass moves over the words and the links together, which needs the links in order of
// position. Each round uses up a link or moves the position forward, so the loop ends.
TWMESpellWords FindWordsToCheck(std::u16string_view line) {
    TWMESpellWords words;
    if (!GetQuotePrefix(line).empty()) return words;
    const std::vector<TextRange> links = FindLinks(line);
    auto link = links.begin();
    for (std::size_t position = 0; position < line.size();) {
        if (link != links.end() && position >= link->begin) {
            // A word that began before the link may have run past its end; the maximum keeps the
            // position from going back into that word.
            position = std::max(position, link++->end);
        } else if (line[position] == u'_' || !IsWordCharacter(CharacterAt(line, position))) {
            ++position;
        } else {
            // No dictionary has the macros of a template, such as %TOFNAME.
            const bool isMacro = position > 0 && line[position - 1] == u'%';
            // An underscore marks emphasis or joins words, but no dictionary has it.
            std::u16string_view word =
                line.substr(position, std::max(WordEnd(line, position), position + 1) - position);
            // The word does not begin with an underscore, so something is always left and the
            // position advances. It then stands on the underscore, which the next round skips:
            // "ab_cd" gives "ab" and "cd".
            word = word.substr(0, word.find(u'_'));
            // Numbers such as "42" have no letter and are passed over, but the position still
            // moves past them below.
            if (!isMacro && HasLetter(word))
                words.push_back({static_cast<int>(position), static_cast<int>(word.size())});
            position += word.size();
        }
    }
    return words;
}

TWMESpellCentre::TWMESpellCentre(SpellEngines engines, const SpellEnvironment& environment,
                                 platform::RequestQueue& mainQueue)
    : mainQueue_(mainQueue) {
    for (std::unique_ptr<IWMESpellEngine>& engine : engines) {
        if (!engine->Initialize(environment)) continue;
        // Codes that differ only in case are one language, which keeps the spelling of the first
        // engine that has it.
        for (const std::string& code : engine->GetLanguageNames())
            if (std::ranges::none_of(codes_,
                                     [&](const std::string& known) { return EqualNoCase(known, code); }))
                codes_.push_back(code);
        std::ranges::copy(engine->GetUserDictionaries(), std::back_inserter(dictionaries_));
        // This moves the pointer and not the engine, so the dictionary pointers just collected
        // stay valid while engines_ holds it.
        engines_.push_back(std::move(engine));
    }
    // An item without a value means that the language is not opened yet, whereas an empty vector
    // means that no engine returned it.
    loaded_.resize(codes_.size());
}

// ---- Languages

LanguageIndexes TWMESpellCentre::ParseLanguageList(std::string_view list) const {
    LanguageIndexes languages;
    for (const std::string_view token : LanguageTokens(list)) {
        // The token itself is tried before its aliases, and the first name that an engine has
        // wins, so a token adds at most one language.
        std::vector<std::string_view> names = LanguageAliases(token);
        names.insert(names.begin(), token);
        for (const std::string_view name : names) {
            const auto found = std::ranges::find_if(
                codes_, [&](const std::string& code) { return EqualNoCase(code, name); });
            if (found == codes_.end()) continue;
            languages.push_back(static_cast<int>(found - codes_.begin()));
            break;
        }
    }
    // Repeated languages are kept. With AM at 0 and DE at 1, "AM DE" becomes {1, 0}, so DE is
    // asked first.
    std::ranges::reverse(languages);
    return languages;
}

// Writes the codes in the order of the indexes and skips an index outside the list.
std::string TWMESpellCentre::LanguageListText(const LanguageIndexes& languages) const {
    std::vector<std::string> codes;
    for (const int language : languages)
        if (language >= 0 && language < std::ssize(codes_)) codes.push_back(codes_[language]);
    return Join(codes, ";");
}

const std::vector<IWMESpellLanguage*>& TWMESpellCentre::Load(int language) {
    std::optional<std::vector<IWMESpellLanguage*>>& item = loaded_.at(language);
    if (item) return *item;
    // Setting the value before the engines are asked makes this a single attempt, even if none of
    // them has the language. The returned reference stays valid because loaded_ is not resized
    // after the constructor.
    item.emplace();
    for (const auto& engine : engines_)
        if (IWMESpellLanguage* found = engine->GetLanguage(codes_[language]))
            item->emplace_back(found)->Open();
    return *item;
}

// ---- Checking

SpellResult TWMESpellCentre::CheckWordInLanguages(const LanguageIndexes& languages, std::string_view word) {
    // The lock covers one word and not a whole check, so the main thread can get in between two
    // words of a long background check.
    const std::lock_guard lock(mutex_);
    SpellResult result = SpellResult::Misspelled;
    for (const int language : languages) {
        // A single Correct ends the search. Otherwise the last language decides, as the result
        // starts afresh for each: Failed if one of its engines failed, else Misspelled. An empty
        // list gives Misspelled.
        result = SpellResult::Misspelled;
        for (IWMESpellLanguage* each : Load(language)) {
            const SpellResult answer = each->CheckWord(word);
            if (answer == SpellResult::Correct) return answer;
            if (answer == SpellResult::Failed) result = answer;
        }
    }
    return result;
}

// Tries the word alone, then with a following full stop, then the whole run of joined words. It
// takes no lock itself, because CheckWordInLanguages locks for each attempt.
bool TWMESpellCentre::IsCorrect(const LanguageIndexes& languages, std::u16string_view line,
                                TWMESpellWord word) {
    const auto passes = [&](std::size_t from, std::size_t to) {
        return CheckWordInLanguages(languages, Utf8Of(line.substr(from, to - from))) == SpellResult::Correct;
    };
    const std::size_t start = word.start, end = start + word.length;
    // The dictionary may hold an abbreviation with its full stop: "etc" fails, but "etc." passes.
    if (passes(start, end) || (line.substr(end).starts_with(u'.') && passes(start, end + 1))) return true;

    const auto joins = [&](std::size_t at) { return line[at] == u'-' || IsWordCharacter(line[at]); };
    // Widens the range in both directions over hyphens and word characters. For "a" in "vis-a-vis"
    // it ends up as the whole compound. The limit applies to each side, so a long run without
    // spaces costs no more than 100 steps either way.
    std::size_t from = start, to = end;
    while (from > 0 && start - from < kLongestCompound && joins(from - 1)) --from;
    while (to < line.size() && to - end < kLongestCompound && joins(to)) ++to;
    // An unchanged range has been asked about already.
    return (from != start || to != end) && passes(from, to);
}

std::vector<std::string> TWMESpellCentre::Suggest(const LanguageIndexes& languages, std::string_view word,
                                                  std::size_t maxCount, int depth) {
    const std::lock_guard lock(mutex_);
    std::vector<Suggestions> ofLanguages;
    for (const int language : languages) {
        // The engines of one language are merged first and the languages after that, with the
        // limit applied in both steps. A failed engine is left out; if all fail, the caller gets
        // an empty list, just as when there are no suggestions.
        std::vector<Suggestions> ofEngines;
        for (IWMESpellLanguage* each : Load(language))
            ofEngines.push_back(each->Suggest(word, depth, maxCount));
        ofLanguages.push_back(MergeSuggestions(std::move(ofEngines), maxCount));
    }
    std::vector<std::string> words;
    if (const Suggestions merged = MergeSuggestions(std::move(ofLanguages), maxCount))
        for (const Suggestion& each : *merged) words.push_back(each.word);
    return words;
}

void TWMESpellCentre::PostCheck(LanguageIndexes languages, std::vector<std::u16string> lines, Report report) {
    // After StopThread the report is dropped without being called, and no new thread is started.
    if (isStopped_) return;
    if (!thread_.Running())
        thread_ = platform::Thread("spelling", [this](std::stop_token stop) { requests_.Serve(stop); });
    // The thread must be running by now, since the request takes its stop token from it. The lines
    // are moved into the request, so later edits do not affect the check.
    requests_.Post([this, languages = std::move(languages), lines = std::move(lines),
                    report = std::move(report), stop = thread_.GetStopToken()]() mutable {
        std::vector<TWMESpellWords> marks;
        for (const std::u16string& line : lines) {
            // Without languages each word would count as misspelled, so no words are looked for.
            // Each line still gets its entry, which keeps the marks in step with the lines.
            TWMESpellWords& words =
                marks.emplace_back(languages.empty() ? TWMESpellWords() : FindWordsToCheck(line));
            // Once a stop is requested the remaining words are removed unchecked, so that the
            // thread can end soon. The marks are then incomplete, and the test below keeps them
            // from being reported.
            std::erase_if(words, [&](TWMESpellWord word) {
                return stop.stop_requested() || IsCorrect(languages, line, word);
            });
        }
        // The posted function does not refer to the centre, so it can still run after the centre
        // is gone. Whatever the report itself refers to must live that long too.
        if (!stop.stop_requested())
            mainQueue_.Post([report = std::move(report), marks = std::move(marks)]() mutable {
                report(std::move(marks));
            });
    });
}

// The stop is requested before the join, or the join would wait for the whole check in progress.
// The join must end before the members go, as the thread uses the engines and the mutex.
void TWMESpellCentre::StopThread() {
    isStopped_ = true;
    thread_.RequestStop();
    requests_.Close();
    thread_.Join();
}

// ---- User dictionaries

std::vector<IWMEUserDictionary*> TWMESpellCentre::UserDictionariesOf(const LanguageIndexes& languages) const {
    std::vector<IWMEUserDictionary*> found = dictionaries_;
    std::erase_if(found, [&](const IWMEUserDictionary* dictionary) {
        const std::string own = dictionary->GetLanguage();
        // A dictionary may name several languages. With no languages given nothing matches, so
        // even a dictionary for any language is left out.
        return std::ranges::none_of(languages, [&](int language) {
            return own == kAnyLanguage || ContainsWordToken(codes_.at(language), own);
        });
    });
    return found;
}

Result<std::vector<DictionaryEntry>> TWMESpellCentre::GetWords(IWMEUserDictionary& dictionary) {
    const std::lock_guard lock(mutex_);
    return dictionary.GetWords();
}

Result<std::size_t> TWMESpellCentre::AddWords(IWMEUserDictionary& dictionary,
                                              std::span<const DictionaryEntry> entries) {
    const std::lock_guard lock(mutex_);
    return dictionary.AddWords(entries);
}

// Turns a refusal into an error, since for a single word a count of one means that nothing was
// stored. The message gives either the refusal or the dictionary's own error as the reason.
Status TWMESpellCentre::AddWord(IWMEUserDictionary& dictionary, const DictionaryEntry& entry) {
    const Result<std::size_t> refused = AddWords(dictionary, {&entry, 1});
    if (refused && *refused == 0) return {};
    const std::string reason =
        refused ? FormatText(NamedText::SpWordRefused, entry.word) : refused.error().text;
    return Error(GetLng(NamedText::SpAddingFailed) + "\n\n" + reason);
}

Status TWMESpellCentre::DeleteWord(IWMEUserDictionary& dictionary, std::string_view word) {
    const std::lock_guard lock(mutex_);
    return dictionary.DeleteWord(word);
}

void TWMESpellCentre::ReloadUserDictionaries() {
    const std::lock_guard lock(mutex_);
    for (IWMEUserDictionary* each : dictionaries_) each->Reload();
}

// ---- Settings

std::vector<TWMESpellCentre::EngineSettings> TWMESpellCentre::GetSettings() {
    const std::lock_guard lock(mutex_);
    std::vector<EngineSettings> settings;
    for (const auto& engine : engines_)
        settings.push_back({engine->GetTitle(), engine->GetSupportedOptions(), engine->GetOptions(),
                            engine->GetSuggestDepth()});
    return settings;
}

// Settings belong to engines by position, so the list must have the order and length that
// GetSettings returns. A shorter list throws at the first engine without an entry, after the
// earlier ones have been changed.
void TWMESpellCentre::SetSettings(const std::vector<EngineSettings>& settings) {
    const std::lock_guard lock(mutex_);
    for (std::size_t i = 0; i < engines_.size(); ++i) {
        engines_[i]->SetOptions(settings.at(i).options);
        engines_[i]->SetSuggestDepth(settings[i].depth);
    }
}

void TWMESpellCentre::LoadSettings(const TDataContainer& block) {
    const std::lock_guard lock(mutex_);
    for (const auto& engine : engines_) {
        const std::string stored = block.Get(SettingOf(*engine));
        std::string_view rest = stored;
        // 64 bits take both the unsigned form of the options and a negative number; the cast below
        // keeps the low 32 bits, so "-1" and "4294967295" mean the same.
        const auto options = ParseInteger<std::int64_t>(CutToken(rest, ';'));
        const auto depth = ParseInteger<int>(rest);
        // Both numbers must be readable, or the engine keeps the settings it has.
        if (!options || !depth) continue;
        engine->SetOptions(static_cast<std::uint32_t>(*options));
        engine->SetSuggestDepth(*depth);
    }
}

// Writes the options, a semicolon and the depth, the form that LoadSettings reads.
void TWMESpellCentre::SaveSettings(TDataContainer& block) {
    const std::lock_guard lock(mutex_);
    for (const auto& engine : engines_)
        block.Set(SettingOf(*engine),
                  std::to_string(engine->GetOptions()) + ';' + std::to_string(engine->GetSuggestDepth()));
}

// The provider is run at each call, so keeping one shared centre is its task.
std::shared_ptr<TWMESpellCentre> SpellCentre() { return Provider() ? Provider()() : nullptr; }

void SetSpellCentreProvider(std::function<std::shared_ptr<TWMESpellCentre>()> provider) {
    Provider() = std::move(provider);
}

}
