/*
 * Tests both external engines from start to finish against TEST_SPELLER, a library that serves
 * either interface. Each test lays out program and data folders in a test folder, initializes an
 * engine and compares the languages and custom dictionaries it finds. TryGerman then runs the same
 * checks, suggestions, options and dictionary changes on each engine, so both must behave alike.
 */
#include "editctl/spelling/external/ExternalEngines.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "support/TestData.h"

namespace mailer::editctl {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using enum SpellResult;

struct ExternalEngines : testing::Test {
    void Write(const fs::path& file, const std::string& text) {
        fs::create_directories(file.parent_path());
        std::ofstream(file) << text;
    }

    // Both engines have a German dictionary with the one word "Größe".
    static void TryGerman(IWMESpellEngine& engine, IWMEUserDictionary& user) {
        IWMESpellLanguage& german = *engine.GetLanguage("ge");
        german.Open();
        EXPECT_EQ(german.CheckWord("Größe"), Correct);
        EXPECT_EQ(german.CheckWord("Grösse"), Misspelled);
        // Windows-1252, the code page for German, has no Cyrillic letters, so this word cannot be
        // passed on in it. For the same reason AddWords below refuses one of its two words.
        EXPECT_EQ(german.CheckWord("слово"), Misspelled);
        EXPECT_EQ(german.Suggest("Grösse", kNoDepth, 5),
                  (std::vector<Suggestion>{{"Größe", ScaleScore(1, 0, 1)}}));
        // The word has to fail first, as otherwise the second check would not show that the option
        // has an effect. The option stays set afterwards.
        EXPECT_EQ(german.CheckWord("mp3"), Misspelled);
        engine.SetOptions(SpellOption::IgnoreWithNumbers);
        EXPECT_EQ(german.CheckWord("mp3"), Correct);

        EXPECT_EQ(*user.AddWords(std::vector<DictionaryEntry>{{"Müsli"}, {"слово"}}), 1u);
        EXPECT_EQ(german.CheckWord("Müsli"), Correct);
        EXPECT_THAT(*user.GetWords(), ElementsAre(DictionaryEntry{"Müsli"}));
        // The second round deletes a word that is already gone, which must succeed as well.
        for (int again = 0; again < 2; ++again) EXPECT_TRUE(user.DeleteWord("Müsli"));
        EXPECT_EQ(german.CheckWord("Müsli"), Misspelled);
    }

    const TestFolder folder;
    // The paths are built from `folder` and used by `environment`, so the order of these members
    // matters.
    const fs::path program = folder / "program", data = folder / "data";
    SpellEnvironment environment{program, data};
};

TEST_F(ExternalEngines, AreAbsentWithoutTheirLibrariesAndLeaveNoFiles) {
    Write(program / "Speller/german.clx", "ge\n");
    EXPECT_FALSE(MakeSsceEngine()->Initialize(environment));
    EXPECT_FALSE(MakeCsapiEngine()->Initialize(environment));
    // A failed Initialize must not create the data folder.
    EXPECT_FALSE(fs::exists(data));
}

TEST_F(ExternalEngines, SsceFindsRemembersAndUsesItsLexicons) {
    // The bytes are "ö" and "ß" in Windows-1252. The literal is split because the "e" would
    // otherwise be read as another digit of the escape.
    Write(program / "Speller/german.clx",
          "ge\nGr\xF6\xDF"
          "e\n");
    Write(program / "Speller/mine.tlx", "ge\nodd\t?\n");
    Write(program / "Speller/russian.clx", "ru\n");
    Write(program / "Speller/broken.clx", "");
    Write(program / "Speller/medical.clx", "am\n");
    Write(program / "Speller/medical.ini", "[Language]\nLID=AM-MED\n");
    fs::copy_file(TEST_SPELLER, program / "ssce5532.so");
    // The Russian lexicon is there, but its language is listed for ORFO, and the names expected
    // below do not include it.
    environment.orfoLanguages = {"RU"};

    const auto engine = MakeSsceEngine();
    ASSERT_TRUE(engine->Initialize(environment));
    EXPECT_THAT(engine->GetLanguageNames(), ElementsAre("AM-MED", "GE"));
    EXPECT_TRUE(fs::exists(data / "Speller/mine.tlx"));
    IWMEUserDictionary& user = *engine->GetUserDictionaries().at(0);
    TryGerman(*engine, user);
    const DictionaryEntry change{"teh", EntryType::ConditionalChangeKeepingCase, "the"};
    // This tells only that the call worked, not how many entries were refused; the next line shows
    // that the entry was stored.
    ASSERT_TRUE(user.AddWords({&change, 1}));
    EXPECT_THAT(*user.GetWords(), ElementsAre(change));

    // An unchanged lexicon is not probed again, so its companion file is no longer needed.
    fs::remove(program / "Speller/medical.ini");
    const auto written = fs::last_write_time(data / "Speller/global.ini");
    const auto second = MakeSsceEngine();
    ASSERT_TRUE(second->Initialize(environment));
    EXPECT_EQ(second->GetLanguageNames(), engine->GetLanguageNames());
    // An equal time shows that the second engine did not write the file again.
    EXPECT_EQ(fs::last_write_time(data / "Speller/global.ini"), written);
}

TEST_F(ExternalEngines, CsapiUsesWhatItsSettingsFileLists) {
    std::string settings =
        "[\\Software\\Informatic\\Orfo\\10.0\\Proofing Tools\\Spelling\\1049\\Normal]\n"
        "[Software\\Microsoft\\Shared Tools\\Proofing Tools\\Custom Dictionaries]\n1=any.dic\n2=german.dic\n";
    // Number 1036 names a dictionary that does not exist, so French must not appear among the
    // languages.
    for (const auto& [id, dictionary] :
         {std::pair("1031", "german.lex"), {"1050", "german.lex"}, {"1036", "missing.lex"}})
        settings += std::string("[\\Software\\Microsoft\\Shared Tools\\Proofing Tools\\Spelling\\") + id +
                    "\\Normal]\nEngine=" TEST_SPELLER "\nDictionary=" + dictionary + '\n';
    Write(program / "proofing.ini", settings);
    Write(program / "german.lex",
          "ge\nGr\xF6\xDF"
          "e\n");
    Write(data / "Proof/german.dic", "#LID 1031\r\n");
    environment.orfoLanguages = GetOrfoLanguages(program);
    EXPECT_THAT(environment.orfoLanguages, ElementsAre("RU"));

    const auto engine = MakeCsapiEngine();
    ASSERT_TRUE(engine->Initialize(environment));
    EXPECT_THAT(engine->GetLanguageNames(), ElementsAre("GE", "HR"));
    std::vector<std::string> names;
    for (const IWMEUserDictionary* user : engine->GetUserDictionaries()) names.push_back(user->GetName());
    // The file any.dic does not exist and so names no language, which gives it to both; german.dic
    // is marked with 1031 and goes to German alone. Index 1 below is therefore the German one.
    EXPECT_THAT(names, ElementsAre("ORFO\\any.dic (GE)", "ORFO\\german.dic (GE)", "ORFO\\any.dic (HR)"));
    TryGerman(*engine, *engine->GetUserDictionaries()[1]);
}

}
}
