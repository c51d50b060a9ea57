/*
 * Checks the round trip through the file form and the inversion of a map in which two sources
 * share a target.
 */
#include "settings/preferences/pages/TranslationTable.h"

#include <gtest/gtest.h>

namespace mailer::preferences {
namespace {

TEST(TranslationTable, AFileBringsBackSwappedLetters) {
    UserCharset::Map table = IdentityTable();
    EXPECT_EQ(FileOfTable(table), "");
    std::swap(table['A'], table['B']);
    EXPECT_EQ(FileOfTable(table), "ABBA");
    EXPECT_EQ(TableOfFile("ABBA"), table);
    EXPECT_EQ(TableOfFile("AB\tXY\nBAZ"), table) << "control characters and a last single byte are skipped";
}

TEST(TranslationTable, TheLaterSourceWinsWhenInverted) {
    // 'a' and then 'b' write the entry of 'x'.
    EXPECT_EQ(FileOfTable(InvertTable(TableOfFile("axbx"))), "xb");
}

}
}
