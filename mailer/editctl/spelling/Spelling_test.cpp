/*
 * Runs the centre with the Hunspell engine on small dictionaries that the fixture writes into a
 * test folder, and checks words, user dictionaries, settings and background checks. Most tests ask
 * the centre directly and get their answer at once. The last one goes through the spelling thread,
 * and results arrive there only when the test drains the main queue, which lets it place edits at
 * an exact moment.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "core/DataContainer.h"
#include "core/StoredFiles.h"
#include "core/Unicode.h"
#include "editctl/spelling/DictionaryText.h"
#include "editctl/spelling/HunspellEngine.h"
#include "editctl/spelling/Languages.h"
#include "editctl/spelling/StringChecker.h"
#include "message/charsets/Charset.h"
#include "support/TestData.h"
#include "support/WaitUntil.h"

namespace mailer::editctl {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct Spelling : testing::Test {
    void SetUp() override {
        std::filesystem::create_directories(folder / "system");
        AddDictionary("en_US", "SET UTF-8\nTRY ehlo\n", "4\nhello\nworld\netc.\nvis-a-vis\n");
        AddDictionary("en_ZA", "SET UTF-8\n", "1\ncolour\n");
        // The bytes are the ISO 8859-1 letters of "Grüße". The literal is split because the "e"
        // would otherwise be read as a further hex digit.
        AddDictionary("de_DE", "SET ISO8859-1\n",
                      "1\nGr\xFC\xDF"
                      "e\n");
        // The links give a second name to the same dictionary, and DE must still be listed once. A
        // relative target is resolved from the link's own folder.
        std::filesystem::create_symlink("de_DE.aff", folder / "system/de_BE.aff");
        std::filesystem::create_symlink("de_DE.dic", folder / "system/de_BE.dic");
        SpellEngines engines;
        engines.push_back(MakeHunspellEngine());
        centre = std::make_shared<TWMESpellCentre>(
            std::move(engines), SpellEnvironment{folder / "program", folder / "data", {folder / "system"}},
            mainQueue);
    }
    // Each stream is a temporary that closes at the end of its statement, so the files are
    // complete before the engine looks for them.
    void AddDictionary(const std::string& name, const char* affixes, const char* words) {
        std::ofstream(folder / ("system/" + name + ".aff")) << affixes;
        std::ofstream(folder / ("system/" + name + ".dic")) << words;
    }
    // Takes the same steps as a background check, but on the calling thread and without the queue.
    std::vector<std::string> Misspelled(std::string_view languages, std::u16string_view line) {
        std::vector<std::string> words;
        for (const TWMESpellWord word : FindWordsToCheck(line))
            if (!centre->IsCorrect(centre->ParseLanguageList(languages), line, word))
                words.push_back(Utf8Of(line.substr(word.start, word.length)));
        return words;
    }
    // The dictionary belongs to its engine, so the reference is good while the centre lives. A
    // language without a dictionary throws.
    IWMEUserDictionary& UserWords(std::string_view language) {
        return *centre->UserDictionariesOf(centre->ParseLanguageList(language)).at(0);
    }

    // Members are destroyed in reverse order, so the centre stops its thread while the queue and
    // the folder still exist.
    TestFolder folder;
    platform::RequestQueue mainQueue;
    std::shared_ptr<TWMESpellCentre> centre;
};

TEST_F(Spelling, NamesLanguagesByTheirCodesAndAliases) {
    EXPECT_THAT(centre->Languages(), ElementsAre("AM", "DE", "en_ZA"));
    // AM is 0, GN finds DE at 1 through its aliases, and XX is dropped. Reversing {0, 1, 0}
    // changes nothing, so this shows the repeated language but not the reversal.
    EXPECT_EQ(centre->LanguageListText(centre->ParseLanguageList("am, GN;XX  AM")), "AM;DE;AM");
    EXPECT_EQ(centre->LanguageListText({2, -1, 99, 0}), "en_ZA;AM");
    EXPECT_EQ(LanguageCaption("DE"), "German");
    for (const auto& [name, code] : {std::pair{"de-DE", "DE"}, {"enx", "AM"}, {"xx_YY", "xx_YY"}})
        EXPECT_EQ(FindHunspellLanguage(name), code);
}

TEST_F(Spelling, MarksOnlyWordsOutsideQuotesAndLinks) {
    // "42" has no letter, "etc." passes with its full stop, and "vis-a-vis" passes as a compound.
    // In "hello-wolrd" the compound fails too, so the wrong half is marked. "colour" is only in
    // the en_ZA dictionary.
    EXPECT_THAT(Misspelled("AM", u" Hello, wrld! 42 😀 etc. vis-a-vis _hello_ hello-wolrd colour"),
                ElementsAre("wrld", "wolrd", "colour"));
    EXPECT_THAT(Misspelled("AM", u"https://exmple.org/pth ann@exmple.org wrld"), ElementsAre("wrld"));
    EXPECT_THAT(Misspelled("AM", u"AB> wrld"), IsEmpty());
    EXPECT_THAT(Misspelled("AM", u"Hello %TOFNAME, wrld"), ElementsAre("wrld"));
    // Cyrillic letters do not exist in ISO 8859-1, so the German dictionary cannot hold the last
    // word.
    EXPECT_THAT(Misspelled("AM,DE", u"hello Grüße2 мир"), ElementsAre("мир"));
    EXPECT_THAT(centre->Suggest(centre->ParseLanguageList("AM DE"), "helo", 16), ElementsAre("hello"));
}

TEST(Suggestions, AreMergedByScore) {
    const std::vector<Suggestion> first{{"b", 1}, {"Word", 5}}, second{{"word", 9}, {"c", 7}};
    // Only one answer is left after the failed one is removed, so "b" stays ahead of the better
    // "Word".
    EXPECT_EQ(MergeSuggestions({first, std::nullopt}, 9), first);
    // "word" is dropped although it scores 9, because "Word" came first. That leaves c with 7,
    // Word with 5 and b with 1, and the limit of 2 cuts off b.
    EXPECT_EQ(MergeSuggestions({first, second}, 2), (std::vector<Suggestion>{{"c", 7}, {"Word", 5}}));
    EXPECT_EQ(MergeSuggestions({std::nullopt}, 9), std::nullopt);
}

TEST_F(Spelling, KeepsTheUsersWordsInTheDictionarysEncoding) {
    IWMEUserDictionary& words = UserWords("DE");
    const auto file = [&] {
        return PlainFiles().Read(folder / "data/dictionaries/de_DE.udc").ValueOr("none");
    };
    EXPECT_EQ(words.GetName(), "Hunspell\\de_DE.udc (DE)");
    EXPECT_THAT(Misspelled("DE", u"Bär"), ElementsAre("Bär"));

    // Three are refused: letters outside the code page, a line break, which would split the entry
    // in a file of lines, and a type other than Ignore. The repeated word is neither refused nor
    // stored twice.
    const DictionaryEntry entries[] = {{"Bär"}, {"мир"}, {"a\nb"}, {"x", EntryType::Exclude}, {"Bär"}};
    EXPECT_EQ(centre->AddWords(words, entries).ValueOr(0), 3u);
    // The first line is the number of words, and E4 is "ä" in ISO 8859-1.
    EXPECT_EQ(file(), "1\r\nB\xE4r\r\n");
    EXPECT_THAT(Misspelled("DE", u"Bär"), IsEmpty());
    EXPECT_FALSE(centre->AddWord(words, {"мир"}));

    EXPECT_TRUE(centre->DeleteWord(words, "Bär"));
    EXPECT_EQ(file(), "0\r\n");
    EXPECT_THAT(Misspelled("DE", u"Bär"), ElementsAre("Bär"));
}

// In a Hunspell dictionary a slash separates a word from its affix flags. Here it must stay part
// of the word, so "wrld" alone remains misspelled.
TEST_F(Spelling, TheUsersWordsMayHaveSlashes) {
    ASSERT_TRUE(centre->AddWord(UserWords("AM"), {"wrld/s"}));
    EXPECT_THAT(Misspelled("AM", u"wrld"), ElementsAre("wrld"));
    EXPECT_THAT(centre->GetWords(UserWords("AM")).ValueOr({}), ElementsAre(DictionaryEntry{"wrld/s"}));
    EXPECT_EQ(centre->CheckWordInLanguages(centre->ParseLanguageList("AM"), "wrld/s"), SpellResult::Correct);
}

TEST_F(Spelling, ARestoredWordListJoinsThePresentOne) {
    ASSERT_TRUE(centre->AddWord(UserWords("AM"), {"wrld"}));
    EXPECT_THAT(Misspelled("AM", u"wrld teh"), ElementsAre("teh"));
    ASSERT_TRUE(MergeUserWordFile(folder / "data", "en_US.udc", "2\r\nteh\r\nwrld\r\n"));
    // The merge writes the file without the centre's knowledge, so the engine has to read it
    // again. The present words stay first, and "wrld" is not doubled.
    centre->ReloadUserDictionaries();
    EXPECT_THAT(Misspelled("AM", u"wrld teh"), IsEmpty());
    EXPECT_EQ(PlainFiles().Read(UserWordFiles(folder / "data").at(0)).ValueOr(""), "2\r\nwrld\r\nteh\r\n");
}

TEST_F(Spelling, ReportsAWordThatCannotBeStored) {
    // A file takes the name of the data folder, so no word list can be created below it. The
    // failed word must not be accepted from memory either.
    std::ofstream(folder / "data") << "in the way";
    EXPECT_FALSE(centre->AddWord(UserWords("AM"), {"wrld"}));
    EXPECT_THAT(Misspelled("AM", u"wrld"), ElementsAre("wrld"));
}

TEST_F(Spelling, StoresSettingsUnderTheEnginesName) {
    TDataContainer block;
    centre->SaveSettings(block);
    // The id is written out so that a change in how it is computed shows up here. The value is no
    // options and kNoDepth.
    EXPECT_EQ(block.Get(Property<std::string>{0xB029E2D3, "Hunspell"}), "0;-1");
}

TEST(DictionaryText, LosesNoLetterUnnoticed) {
    const std::vector<DictionaryEntry> entries{
        {"мир"}, {"teh", EntryType::AutoChangeKeepingCase, "the"}, {"Bär"}};
    const Charset& russian = DictionaryTextCodePage("ru, AM");
    const ExportedDictionary old = ExportDictionaryText(entries, russian);
    // The Russian code page has no "ä", so "Bär" is missing and counted as refused. The UTF-8
    // export below keeps all three entries.
    EXPECT_EQ(old.rawText, "\xEC\xE8\xF0\ti\r\nteh\tAthe\r\n");
    EXPECT_EQ(old.refused, 1u);
    EXPECT_THAT(ImportDictionaryText(old.rawText, russian), ElementsAre(entries[0], entries[1]));
    EXPECT_EQ(ImportDictionaryText(ExportDictionaryText(entries, Utf8Charset()).rawText, russian), entries);
}

TEST_F(Spelling, ResultsFollowLinesThatMoveWhileTheyAreChecked) {
    std::vector<std::u16string> lines(300, u"hello");
    std::vector<TWMESpellWords> marks(lines.size());
    lines[0] = lines[2] = lines[299] = u"hello wrld";
    int results = 0;
    std::optional<TWMEStringChecker> checker;
    checker.emplace(centre,
                    TWMEStringChecker::Lines{
                        [&] { return static_cast<int>(lines.size()); }, [&](int line) { return lines[line]; },
                        [&](int line, TWMESpellWords words) { marks[line] = words, ++results; }});
    checker->CheckAll("AM");
    // This runs after the first group has left, and before its result arrives.
    mainQueue.Post([&] {
        lines.erase(lines.begin());
        checker->LinesReplaced(0, 1, 0);
    });
    // The condition drains the queue itself, so posted functions and results run on this thread.
    ASSERT_TRUE(WaitUntil([&] { return mainQueue.Drain(), results == 299; }));
    for (int line = 0; line < 300; ++line)
        EXPECT_EQ(marks[line], (line == 1 || line == 298 ? TWMESpellWords{{6, 4}} : TWMESpellWords()))
            << line;

    // The checker is destroyed while its request may still be under way. The empty check posted
    // after that serves as a marker: once its report arrives, the earlier request is done, and the
    // count must not have grown.
    checker->QueueLines(0, 1);
    mainQueue.Post([&] { checker.reset(); });
    bool isDone = false;
    mainQueue.Post([&] { centre->PostCheck({}, {}, [&](auto) { isDone = true; }); });
    ASSERT_TRUE(WaitUntil([&] { return mainQueue.Drain(), isDone; }));
    EXPECT_EQ(results, 299);
}

}
}
