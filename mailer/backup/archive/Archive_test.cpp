/*
 * Writes archives into memory and reads them back, to check that content survives, that damage is
 * noticed and that a proof covers the archive as a whole. Write builds a small archive around the
 * given content and ReadBack flattens it into one string, so a single comparison covers comment,
 * account, names and content. One test feeds prepared bytes straight to the block and cipher
 * readers.
 */
#include "backup/archive/Archive.h"

#include <gtest/gtest.h>

#include "backup/archive/BlockStream.h"
#include "backup/archive/CipherStream.h"
#include "core/Ascii.h"
#include "core/ByteReader.h"
#include "crypto/MasterKey.h"

namespace mailer::backup {
namespace {

std::string Write(const std::string& password, const std::string& content) {
    MemoryFile file;
    ArchiveWriter writer(file, password);
    EXPECT_TRUE(writer.Begin(ArchiveKind::Backup, {{Key::Comment, "hello"}}));
    EXPECT_TRUE(writer.WriteNode({{Key::Type, Section::kAccount}, {Key::Account, "Ann"}}, [&] {
        const Status written = writer.WriteEntry("a.txt", content, {});
        return written ? writer.WriteSyncList("list") : written;
    }));
    EXPECT_TRUE(writer.Finish());
    return file.Bytes();
}

// Returns everything in the archive as one text, or nothing if damage was noticed.
std::optional<std::string> ReadBack(const std::string& bytes, const std::string& password) {
    const auto archive = Archive::Open(std::make_shared<MemoryFile>(bytes), "x", ArchiveKind::Backup,
                                       [&] { return password; });
    // The nodes alone do not show that a list was cut short, hence the test of `complete` here and
    // again for the children.
    if (!archive || !archive->Sections().complete) return std::nullopt;
    std::string all = archive->Information().Text(Key::Comment);
    for (const Node& section : archive->Sections().nodes) {
        const auto entries = archive->Children(section);
        if (!entries.complete) return std::nullopt;
        // Write with the content "x" reads back as "hello,Ann,a.txt=x,=list,". The sync list has
        // an empty entry name, and the last comma comes from one more section without account or
        // entries.
        all += "," + section.Text(Key::Account);
        for (const Node& entry : entries.nodes) {
            const auto content = archive->Read(entry);
            if (!content) return std::nullopt;
            all += "," + entry.EntryName() + "=" + *content;
        }
    }
    return all;
}

TEST(Archive, KeepsContentOfAnySize) {
    // The sizes stand for no block, exactly one, one byte more, and 40 blocks, which exceeds the
    // 32 that BlockWriter leaves in progress at most.
    for (const std::string password : {"", "secret"})
        for (const std::size_t size : {std::size_t{0}, kBlockSize, kBlockSize + 1, 40 * kBlockSize}) {
            std::string content;
            while (content.size() < size) content += std::to_string(content.size());
            content.resize(size);
            EXPECT_TRUE(ReadBack(Write(password, content), password) ==
                        "hello,Ann,a.txt=" + content + ",=list,");
        }
    EXPECT_FALSE(ReadBack(Write("secret", "x"), "wrong"));
}

TEST(Archive, NoCutOrChangedBitGoesUnnoticed) {
    const std::string good = Write("", "some content");
    const auto expected = ReadBack(good, "");
    for (std::size_t at = 0; at < good.size(); ++at) {
        EXPECT_FALSE(ReadBack(good.substr(0, at), "")) << at;
        for (int bit = 0; bit < 8; ++bit) {
            std::string bad = good;
            bad[at] ^= char(1 << bit);
            // A refusal turns into the expected text through value_or, so a flipped bit may be
            // refused or have no effect; only different content fails.
            EXPECT_EQ(ReadBack(bad, "").value_or(*expected), *expected) << at;
        }
    }
}

TEST(Archive, ReadsStoredBlocksAndTheCipherOfOtherImplementations) {
    std::string blocks, text;
    ByteWriter out(blocks);
    // Raw length 9 with packed length 0 marks data stored as it is. 0xCBF43926 is the CRC-32 of
    // these nine digits, and the format keeps its complement. The twelve zeros are the end mark.
    out.U32(9);
    out.U32(0);
    out.U32(~0xCBF43926u);
    out.Bytes("123456789");
    out.Zeros(12);
    StringInput input(blocks);
    StringOutput output(text);
    EXPECT_TRUE(ReadBlocks(input, output));
    EXPECT_EQ(text, "123456789");

    // Made with "openssl enc -rc2-cbc" and a separate key derivation.
    const std::string cipher = BytesOfHex("313233343536373807359836E877003E1E47CB7C240B7C0E");
    // The 24 bytes are eight of salt and two cells of eight, which hold twelve bytes of text and
    // four of padding.
    StringInput enciphered(cipher);
    EXPECT_EQ(*ReadAll(*MakeCipherReader(enciphered, "pässword")), "twelve bytes");
}

TEST(Archive, ProvesWhoWroteItsRecords) {
    using Proof = Archive::Proof;
    const crypto::SecretBox own(*crypto::MasterKey::Random()), other(*crypto::MasterKey::Random());
    const auto signerOf = [](const crypto::SecretBox& box) {
        return [&box](std::string_view bytes) { return box.Authenticate(bytes); };
    };
    const auto write = [](const Authenticator& authenticate, const std::string& content) {
        MemoryFile file;
        ArchiveWriter writer(file, "", authenticate);
        EXPECT_TRUE(writer.Begin(ArchiveKind::Backup, {{Key::Comment, "hello"}}));
        for (const char* account : {"Ann", "Bob"})
            EXPECT_TRUE(writer.WriteNode({{Key::Type, Section::kAccount}, {Key::Account, account}}, [&] {
                const std::uint64_t start = writer.Position();
                EXPECT_TRUE(writer.WriteEntry("discarded", "rules", {}));
                // Drops the first entry again, so the proof has to match what the file holds after
                // the rewind.
                writer.Rewind(start);
                return writer.WriteEntry("rules", content, {});
            }));
        EXPECT_TRUE(writer.Finish());
        return file.Bytes();
    };
    const auto proofOf = [&](const std::string& bytes) {
        return Archive::Open(std::make_shared<MemoryFile>(bytes), "x", ArchiveKind::Backup)
            ->GetProof(signerOf(own));
    };
    const std::string one = write(signerOf(own), "one");
    // The codes are compressed, so the size may differ by some bytes.
    std::string two;
    // Looks for a three-digit content whose archive is as long as `one`, since the splice below
    // cuts both at the same offset.
    for (int i = 100; i < 1000 && two.size() != one.size(); ++i)
        two = write(signerOf(own), std::to_string(i));
    EXPECT_EQ(proofOf(one), Proof::Whole);
    EXPECT_EQ(proofOf(write(signerOf(other), "one")), Proof::None);
    EXPECT_EQ(proofOf(write({}, "one")), Proof::None);
    EXPECT_EQ(proofOf(one.substr(0, one.size() - 100)), Proof::Changed);

    // Each section is genuine, but they were never in one archive.
    ASSERT_EQ(one.size(), two.size());
    // The cut falls on the second account name: Ann's section stems from `one`, Bob's content and
    // the end from `two`.
    const std::size_t middle = one.find("Bob");
    EXPECT_EQ(proofOf(one.substr(0, middle) + two.substr(middle)), Proof::Changed);
}

}
}
