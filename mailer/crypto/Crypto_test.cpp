#include <gtest/gtest.h>

#include <atomic>
#include <random>
#include <thread>

#include "core/Ascii.h"
#include "crypto/EncipheredFile.h"
#include "crypto/Hash.h"
#include "crypto/MasterKey.h"
#include "support/TestData.h"

namespace mailer::crypto {
namespace {

constexpr PasswordToken::Cost kQuick{4, 8, 1};

TEST(Hash, GivesThePublishedDigests) {
    const struct {
        HashKind kind;
        const char* digest;
    } cases[] = {
        {HashKind::Md4, "a448017aaf21d8525fc10ae87aa6729d"},
        {HashKind::Md5, "900150983cd24fb0d6963f7d28e17f72"},
        {HashKind::Sha1, "a9993e364706816aba3e25717850c26c9cd0d89d"},
        {HashKind::Sha256, "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"},
    };
    for (const auto& c : cases) EXPECT_EQ(LowerHex(Hash(c.kind, "abc")), c.digest);
    EXPECT_EQ(LowerHex(Hmac(HashKind::Md5, "tanstaaftanstaaf", "<1896.697170952@postoffice.reston.mci.net>")),
              "b913a602c7eda7a495b4e6e7334d3890");
    EXPECT_EQ(HexOfBytes(*DesEncryptBlock(BytesOfHex("133457799BBCDFF1"), BytesOfHex("0123456789ABCDEF"))),
              "85E813540F0AB405");
}

TEST(Base64, GoesBothWaysAndRefusesNonsense) {
    for (const char* text : {"", "a", "ab", "abc", "abcd"}) EXPECT_EQ(BytesOfBase64(Base64(text)), text);
    for (const char* text : {"a", "ab=c", "====", "ab c",
                             "YQ=="
                             "YQ=="})
        EXPECT_FALSE(BytesOfBase64(text)) << text;
}

TEST(PasswordToken, TellsAWrongPasswordFromDamage) {
    const TestFolder folder;
    const PasswordToken token(folder.Path());
    const auto key = token.Create("right", kQuick);
    ASSERT_TRUE(key);
    EXPECT_EQ(token.Create("other", kQuick).error().kind, ErrorKind::Exists);
    ASSERT_TRUE(token.Open("right"));
    EXPECT_EQ((*token.Open("right"))->Derive("x", ""), (*key)->Derive("x", ""));
    EXPECT_EQ(token.Open("wrong").error().kind, ErrorKind::WrongKey);

    // One damaged copy is made good by the next opening; two are damage, whatever the password.
    std::ofstream(folder / "master.key") << "noise";
    ASSERT_TRUE(token.Open("right"));
    std::filesystem::remove(folder / "master.key.copy");
    ASSERT_TRUE(token.Open("right"));

    ASSERT_TRUE(token.ChangePassword("right", "new", kQuick));
    EXPECT_EQ(token.Open("right").error().kind, ErrorKind::WrongKey);
    EXPECT_EQ((*token.Open("new"))->Derive("x", ""), (*key)->Derive("x", ""));
    for (const char* name : {"master.key", "master.key.copy"}) std::ofstream(folder / name) << "noise";
    EXPECT_EQ(token.Open("new").error().kind, ErrorKind::Damaged);
}

TEST(SecretBox, OpensOnlyWhatItSealed) {
    const SecretBox box(*MasterKey::Random());
    const std::string sealed = box.Seal("geheim");
    EXPECT_NE(sealed, box.Seal("geheim"));
    EXPECT_EQ(sealed.find("geheim"), std::string::npos);
    EXPECT_EQ(*box.Open(sealed), "geheim");
    EXPECT_FALSE(SecretBox(*MasterKey::Random()).Open(sealed));
    EXPECT_FALSE(box.Open("geheim"));
}

// A file on a disk that fails: each write stops after `budget` bytes, in pieces of 512 from the file's start.
class FailingFile final : public ByteFile {
public:
    explicit FailingFile(MemoryFile& disk, std::size_t budget) : disk_(disk), budget_(budget) {}
    Result<std::size_t> ReadAt(std::uint64_t offset, char* data, std::size_t size) const override {
        return disk_.ReadAt(offset, data, size);
    }
    Status WriteAt(std::uint64_t offset, std::string_view bytes) override {
        while (!bytes.empty()) {
            const std::string_view sector = bytes.substr(0, 512 - offset % 512);
            if (budget_ == 0) return Error("The power is off");
            --budget_;
            if (auto written = disk_.WriteAt(offset, sector); !written) return written;
            offset += sector.size();
            bytes.remove_prefix(sector.size());
        }
        return {};
    }
    Result<std::uint64_t> Size() const override { return disk_.Size(); }
    Status Resize(std::uint64_t size) override {
        return budget_ == 0 ? Status(Error("The power is off")) : disk_.Resize(size);
    }
    Status Sync() override { return {}; }

private:
    MemoryFile& disk_;
    std::size_t budget_;
};

std::unique_ptr<ByteFile> Over(const std::string& bytes) { return std::make_unique<MemoryFile>(bytes); }

std::string NewFile(const MasterKey& key, std::string_view content) {
    MemoryFile disk;
    auto file = EncipheredFile::Create(std::make_unique<FailingFile>(disk, SIZE_MAX), key);
    EXPECT_TRUE((*file)->WriteAt(0, content));
    return disk.Bytes();
}

std::string Pattern(std::size_t size, char first) {
    std::string text(size, '\0');
    for (std::size_t i = 0; i < size; ++i) text[i] = static_cast<char>(first + static_cast<char>(i % 23));
    return text;
}

TEST(EncipheredFile, BehavesLikeAPlainFile) {
    const auto key = MasterKey::Random();
    auto file = EncipheredFile::Create(std::make_unique<MemoryFile>(), *key);
    ASSERT_TRUE(file);
    MemoryFile plain;
    std::mt19937 random(7);
    for (int step = 0; step < 3000; ++step) {
        const std::uint64_t size = plain.Bytes().size(), at = random() % (size + 50);
        if (step % 11 == 0) {
            ASSERT_TRUE((*file)->Resize(at));
            ASSERT_TRUE(plain.Resize(at));
        } else {
            const std::string bytes =
                Pattern(step % 97 == 0 ? 300'000 : random() % 5000, static_cast<char>(step));
            ASSERT_TRUE((*file)->WriteAt(at, bytes));
            ASSERT_TRUE(plain.WriteAt(at, bytes));
        }
        const std::uint64_t from = random() % (plain.Bytes().size() + 1);
        std::string read(random() % 9000, '\0'), expected = read;
        read.resize(*(*file)->ReadAt(from, read.data(), read.size()));
        expected.resize(*plain.ReadAt(from, expected.data(), expected.size()));
        ASSERT_EQ(read, expected) << "step " << step;
    }
    EXPECT_EQ(*(*file)->ReadWhole(), plain.Bytes());
}

TEST(EncipheredFile, ReadersNeverMakeTheWriterBelieveInAnOldLength) {
    const TestFolder folder;
    EncipheredFiles files(MasterKey::Random());
    auto file = files.Open(folder / "file", platform::OpenMode::Create);
    ASSERT_TRUE(file);
    std::atomic<bool> ended = false;
    std::vector<std::jthread> readers;
    for (int i = 0; i < 4; ++i)
        readers.emplace_back([&] {
            char bytes[16];
            while (!ended) (void)(*file)->ReadAt(1 << 20, bytes, sizeof bytes);
        });
    int wrong = 0;
    for (int round = 0; round < 5000; ++round) {
        const bool done = (*file)->WriteAt(0, std::string(1000, 'a')) && (*file)->Resize(100) &&
                          (*file)->WriteAt(700, "bb");
        wrong += !done || *(*file)->Size() != 702;
        wrong += !(*file)->Resize(0);
    }
    ended = true;
    EXPECT_EQ(wrong, 0);
}

TEST(EncipheredFile, ATornWriteHarmsOnlyTheCellsItTouches) {
    const auto key = MasterKey::Random();
    for (const std::size_t oldSize : {std::size_t{9000}, std::size_t{9008}, std::size_t{8192}}) {
        const std::string old = Pattern(oldSize, 'a');
        const std::string before = NewFile(*key, old);
        const std::string added = Pattern(5003, 'A');
        for (const std::uint64_t at : {std::uint64_t{oldSize}, std::uint64_t{4099}}) {
            for (std::size_t sectors = 0; sectors < 14; ++sectors) {
                MemoryFile disk(before);
                {
                    auto file = EncipheredFile::Open(std::make_unique<FailingFile>(disk, sectors), *key);
                    ASSERT_TRUE(file);
                    (void)static_cast<bool>((*file)->WriteAt(at, added));
                }
                const auto after = (*EncipheredFile::Open(Over(disk.Bytes()), *key))->ReadWhole();
                ASSERT_TRUE(after);
                const std::size_t kept = std::min<std::size_t>(at, oldSize);
                ASSERT_GE(after->size(), oldSize);
                ASSERT_EQ(after->substr(0, kept), old.substr(0, kept)) << "at " << at << " after " << sectors;
                // Whatever counts as written is the new text, up to the cell that was cut.
                if (at == oldSize) {
                    ASSERT_TRUE(added.starts_with(after->substr(oldSize)));
                }
            }
        }
    }
}

TEST(EncipheredFile, CutAtAnyByteItReadsAsAShorterFile) {
    const auto key = MasterKey::Random();
    const std::string text = Pattern(5003, 'a');
    const std::string disk = NewFile(*key, text);
    std::size_t last = 0;
    for (std::size_t size = 0; size <= disk.size(); ++size) {
        auto file = EncipheredFile::Open(Over(disk.substr(0, size)), *key);
        if (size < EncipheredFile::kHeaderSize) {
            ASSERT_FALSE(file);
            ASSERT_EQ(file.error().kind, ErrorKind::Damaged);
            continue;
        }
        auto read = (*file)->ReadWhole();
        ASSERT_TRUE(read);
        for (int zeros = 0; zeros < 15 && read->ends_with('\0'); ++zeros) read->pop_back();
        ASSERT_TRUE(text.starts_with(*read)) << size;
        ASSERT_GE(read->size() + EncipheredFile::kCell, last);
        last = read->size();
    }
    EXPECT_EQ(last, text.size());
}

TEST(EncipheredFile, TheBlocksOfItsHeaderMayBeLost) {
    const auto key = MasterKey::Random();
    const struct {
        std::size_t length, from, lost;
    } cases[] = {
        {4, 0, 4096}, {4, 4096, 4096}, {1'500'003, 0, 8192}, {1'500'003, EncipheredFile::kFarCopyAt, 4096}};
    for (const auto& c : cases) {
        const std::string text = Pattern(c.length, 'a');
        const auto file =
            EncipheredFile::Open(Over(NewFile(*key, text).replace(c.from, c.lost, c.lost, '\0')), *key);
        ASSERT_TRUE(file) << c.from;
        EXPECT_TRUE((*file)->HeaderWasDamaged());
        EXPECT_TRUE(*(*file)->ReadWhole() == text);
    }
}

TEST(EncipheredFile, GrowsAndShrinksAcrossTheFarCopyOfItsHeader) {
    const auto key = MasterKey::Random();
    const std::size_t edge = EncipheredFile::kFarCopyAt - EncipheredFile::kHeaderSize;
    const std::string text = Pattern(edge + 40, 'a');
    const auto file = *EncipheredFile::Create(std::make_unique<MemoryFile>(), *key);
    ASSERT_TRUE(file->WriteAt(0, text));
    for (std::size_t length = edge - 20; length < edge + 20; ++length) {
        ASSERT_TRUE(file->Resize(length));
        ASSERT_EQ(*file->Size(), length);
        ASSERT_TRUE(file->WriteAt(length, std::string_view(text).substr(length)));
        ASSERT_EQ(*file->ReadExactly(edge - 40, 80), text.substr(edge - 40));
    }
}

TEST(EncipheredFiles, AnotherKeyChangesNothing) {
    const TestFolder folder;
    EncipheredFiles mine(MasterKey::Random()), other(MasterKey::Random());
    ASSERT_TRUE(mine.Replace(folder / "a.ENI", "secret text"));
    EXPECT_EQ(*mine.Read(folder / "a.ENI"), "secret text");
    const std::string onDisk = *PlainFiles().Read(folder / "a.ENI");
    EXPECT_EQ(onDisk.find("secret"), std::string::npos);
    for (const auto mode : {platform::OpenMode::Read, platform::OpenMode::Write, platform::OpenMode::Create})
        EXPECT_EQ(other.Open(folder / "a.ENI", mode).error().kind, ErrorKind::WrongKey);
    const auto recovered = other.ReadOrRecover(folder / "a.ENI", [](std::string_view) { return true; });
    EXPECT_FALSE(recovered);
    EXPECT_EQ(*PlainFiles().Read(folder / "a.ENI"), onDisk);
}

TEST(PasswordToken, MakesNoNewKeyBesideEncipheredMail) {
    const TestFolder folder;
    const PasswordToken token(folder.Path());
    std::filesystem::create_directories(folder / "Ann/Inbox");
    ASSERT_TRUE(PlainFiles().Replace(folder / "log.txt", "plain text"));
    EXPECT_TRUE(token.CheckNotLost());
    ASSERT_TRUE(EncipheredFiles(MasterKey::Random()).Replace(folder / "Ann/Inbox/MESSAGES.EBB", "mail"));
    EXPECT_FALSE(token.Create("new"));
    EXPECT_FALSE(token.Exists());
}

}
}
