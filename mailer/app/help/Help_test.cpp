/*
 * Checks the parsing of wizard headers and the switching of the interface language. The language
 * test is one sequence on state shared by the whole process, so each expectation depends on the
 * switches before it. It ends in US English, the language that the program starts with.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QLabel>
#include <fstream>

#include "app/help/Languages.h"
#include "app/help/Retranslation.h"
#include "app/help/Wizards.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "support/TestData.h"
#include "ui/base/Lng.h"

namespace mailer {
namespace {

TEST(Wizards, ReadsOnlyWellFormedHeaders) {
    EXPECT_EQ(ReadWizardName("WizardName=\"Mail merge\" wizardgroup='Tools'\nbegin\n# text"), "Mail merge");
    // A header without the variable is still well formed. The "x" is skipped as too short, so the
    // result is an empty name, not nothing.
    EXPECT_EQ(ReadWizardName("a =b\nx"), "");
    // Each of these lacks a part of name=value: the equals sign, the value, or both.
    for (const char* malformed : {"# some words", "wizardname=  ", "name"})
        EXPECT_FALSE(ReadWizardName(malformed));
}

TEST(Languages, StayWhenASwitchFails) {
    constexpr int kGerman = 8, kDutch = 9, kSwedish = 11;
    const TestFolder data;
    create_directory(data / "Languages");
    std::ofstream(data / "Languages/German.lng") << "2775=Aufgabe\n";
    EXPECT_THAT(GetAvailableLanguages(data.Path()), ::testing::ElementsAre(kEnglishUK, kEnglishUS, kGerman));
    QLabel label(Lng(Text::Task)), fromOutside(label.text());
    fromOutside.setTextFormat(Qt::PlainText);
    const Retranslation openWindows;
    EXPECT_TRUE(SwitchLanguage(kGerman, data.Path()));
    openWindows.Apply();
    EXPECT_EQ(label.text(), "Aufgabe");
    EXPECT_EQ(fromOutside.text(), "Task");
    // No Dutch file was created, so the switch fails and German stays.
    EXPECT_FALSE(SwitchLanguage(kDutch, data.Path()));
    EXPECT_EQ(GetLng(Text::Task), "Aufgabe");
    EXPECT_TRUE(SwitchLanguage(kEnglishUS, data.Path()));
    EXPECT_EQ(GetLng(Text::Task), "Task");

    // Names are sorted as the chosen language does it.
    std::ofstream(data / "Languages/Swedish.lng") << "2775=Uppgift\n";
    EXPECT_LT(CompareText("ö", "z"), 0);
    EXPECT_TRUE(SwitchLanguage(kSwedish, data.Path()));
    EXPECT_GT(CompareText("ö", "z"), 0);
    EXPECT_TRUE(SwitchLanguage(kEnglishUS, data.Path()));
    EXPECT_LT(CompareText("ö", "z"), 0);
}

}
}
