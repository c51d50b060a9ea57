/*
 * Appends to files in several encodings and compares the resulting bytes, then reads a file with
 * an end-of-file character.
 */
#include "editctl/filer/Filer.h"

#include <gtest/gtest.h>

#include <fstream>

#include "core/StoredFiles.h"
#include "support/TestData.h"

namespace mailer::editctl {
namespace {

TEST(Filer, AppendsInTheEncodingOfTheFileAndLosesNothing) {
    const TestFolder folder;
    const auto file = folder.Path() / "a.txt";
    // "Я" is U+042F, so 2F 04 in UTF-16. The last two rows differ only in `convert`: without it
    // the file stays as it was, with it the old "ä" becomes UTF-8 too.
    const struct {
        const char *before, *charset, *text;
        bool convert;
        const char* after;
    } kCases[] = {
        {"\xFF\xFE\x2F\x04", "utf-8", "Я", false, "\xFF\xFE\x2F\x04\x2F\x04"},
        {"\xC3\xA4", "windows-1252", "ä", false, "\xC3\xA4\xC3\xA4"},
        {"\xE4", "utf-8", "ä", false, "\xE4\xE4"},
        {"a", "unicode", "b", false, "ab"},
        {"", "unicode", "Я", false, "\xFF\xFE\x2F\x04"},
        {"\xE4", "windows-1252", "Я", false, "\xE4"},
        {"\xE4", "windows-1252", "Я", true, "äЯ"},
    };
    for (const auto& c : kCases) {
        std::ofstream(file, std::ios::binary) << c.before;
        const Status written =
            TWMEFiler::WriteFile(file, c.text, c.charset, {.append = true, .convert = c.convert});
        // An unchanged file means that the write must have reported failure.
        EXPECT_EQ(bool(written), std::string_view(c.before) != c.after);
        EXPECT_EQ(*PlainFiles().Read(file), c.after);
    }
    std::ofstream(file, std::ios::binary) << "😀\x1Arest";
    EXPECT_EQ(*TWMEFiler::ReadFile(file, {}), "😀");
}

}
}
