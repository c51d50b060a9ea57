/*
 * Checks the notepad's pads, their settings file and the merging of backups against real files in
 * a test folder. The fixture writes and reads raw bytes without the classes under test, so the
 * checks see what a save really left on disk. A pad is loaded before it is saved, because the load
 * learns the encoding and line breaks and keeps the bytes that a save compares with the file.
 */
#include "organizer/pads/Pads.h"

#include <gtest/gtest.h>

#include <fstream>

#include "crypto/EncipheredFile.h"
#include "organizer/pads/PadBackup.h"
#include "support/TestData.h"

namespace mailer::organizer {
namespace {

using namespace std::string_literals;
namespace fs = std::filesystem;

struct Pads : testing::Test {
    void Put(const std::string& bytes) const { std::ofstream(file, std::ios::binary) << bytes; }
    std::string Bytes() const { return PlainFiles().Read(file).ValueOr("?"); }

    TestFolder folder;
    const fs::path file = folder.Path() / "notes.txt";
    crypto::EncipheredFiles files{crypto::MasterKey::Random()};
};

TEST_F(Pads, KeepTheirEncodingAndLineBreaks) {
    // A byte order mark outranks the given charset, as the second case shows. Strings with zero
    // bytes need the s suffix, or they would end at the first one.
    const struct {
        std::string charset, bytes, text, saved; // saved with "\r\nb" added
    } kCases[] = {
        {"", "\xF0\x9F\x98\x80\n", "😀\n", "\xF0\x9F\x98\x80\n\nb"},
        {"koi8-r", "\xEF\xBB\xBF\xF0\x9F\x98\x80", "😀", "\xEF\xBB\xBF\xF0\x9F\x98\x80\r\nb"},
        {"", "\xFF\xFE\x2F\x04", "Я", "\xFF\xFE\x2F\x04\r\0\n\0b\0"s},
        {"", "\xFE\xFF\x04\x2F", "Я", "\xFE\xFF\x04\x2F\0\r\0\n\0b"s},
        {"koi8-r", "\xF1", "Я", "\xF1\r\nb"},
    };
    for (const auto& c : kCases) {
        Put(c.bytes);
        TJoxPad pad(files, file, c.charset);
        EXPECT_EQ(pad.Load(), c.text);
        EXPECT_TRUE(pad.Save(c.text + "\r\nb"));
        EXPECT_EQ(Bytes(), c.saved);
    }
    // The file still holds the last case. KOI8-R has no euro sign, U+20AC, so the text goes out as
    // little-endian UTF-16: FF FE AC 20.
    TJoxPad pad(files, file, "koi8-r");
    pad.Load();
    EXPECT_TRUE(pad.Save("€"));
    EXPECT_EQ(Bytes(), "\xFF\xFE\xAC\x20");
    EXPECT_EQ(pad.charset, "unicode");
}

TEST_F(Pads, OneThatWasNotReadCompletelyIsNeverWritten) {
    // The contents break in three ways: plain text under the enciphered extension, half a UTF-16
    // code unit, and a UTF-8 lead byte without the rest.
    for (const auto& [name, bytes] :
         {std::pair("a.ext", "not enciphered"), {"b.txt", "\xFF\xFE\x2F"}, {"c.txt", "\xEF\xBB\xBF\xF1"}}) {
        std::ofstream(folder.Path() / name, std::ios::binary) << bytes;
        TJoxPad pad(files, folder.Path() / name);
        pad.Load();
        EXPECT_FALSE(pad.GetLoadStatus()) << name;
        EXPECT_FALSE(pad.Save("new", true));
        EXPECT_EQ(*PlainFiles().Read(pad.File()), bytes);
    }
}

TEST_F(Pads, NoticeAnotherWriterAndKeepLinksAndPermissions) {
    Put("one");
    fs::permissions(file, fs::perms(0640));
    fs::create_symlink(file, folder.Path() / "link.txt");
    TJoxPad pad(files, folder.Path() / "link.txt");
    pad.Load();
    Put("two");
    EXPECT_EQ(pad.Save("three").error().kind, ErrorKind::Exists);
    EXPECT_EQ(Bytes(), "two");
    EXPECT_TRUE(pad.Save("three", true));
    // Had the save replaced the link and not its target, this would still read "two".
    EXPECT_EQ(Bytes(), "three");
    EXPECT_EQ(fs::status(file).permissions(), fs::perms(0640));
}

TEST_F(Pads, ABackupIsMergedAndNamesNoOtherDataFile) {
    Put("\xF1");
    PadSettings source(files, folder.Path());
    source.pads.emplace_back(files, file, "koi8-r");
    source.pads[0].Load();
    ASSERT_TRUE(source.pads[0].Save("a\r\nb"));
    std::vector<BackupEntry> entries = SavePads(source);
    entries.push_back({"CONFIG.EDB.1.SMARTJOX", "x"});

    PadSettings target(files, folder.Path() / "other");
    target.pads[0].Load();
    ASSERT_TRUE(target.pads[0].Save("b\r\nc"));
    // The second round must add nothing, since the first has merged the line "a" and made the
    // other pads.
    for (int round = 0; round < 2; ++round)
        for (const BackupEntry& entry : entries) EXPECT_TRUE(RestorePad(target, files, entry));
    std::string pads;
    PadSettings restored(files, folder.Path() / "other");
    for (TJoxPad& pad : restored.pads) pads += pad.File().filename().string() + "=" + pad.Load() + ";";
    // The foreign entry gets the extension .ext, so it cannot overwrite a data file named
    // CONFIG.EDB.
    EXPECT_EQ(pads, "SmartJox.EXT=b\r\nc\r\na;notes.ext=Я;CONFIG.EDB.ext=x;");
}

TEST_F(Pads, SettingsRestoreThePadsAndOfferALeftOverCopyOnce) {
    ASSERT_TRUE(files.Replace(folder.Path() / "jox12.tmp", "lost", platform::Previous::Drop));
    PadSettings first(files, folder.Path());
    const std::vector<fs::path> copies = first.TakeLeftOverCopies();
    ASSERT_EQ(copies.size(), 1u);
    first.pads.emplace_back(files, file, "koi8-r").caretLine = 3;
    first.active = 1;
    ASSERT_TRUE(first.Store());

    PadSettings second(files, folder.Path());
    // The first object took the copy before Store, so the stored settings must know that it was
    // already offered.
    EXPECT_TRUE(second.TakeLeftOverCopies().empty());
    const TJoxPad& pad = second.pads.at(second.active);
    EXPECT_EQ(std::tuple(pad.File(), pad.charset, pad.caretLine), std::tuple(file, "koi8-r", 3));
    ASSERT_TRUE(second.AddCopy(copies[0]));
    EXPECT_EQ(second.pads.back().Load(), "lost");
}

}
}
