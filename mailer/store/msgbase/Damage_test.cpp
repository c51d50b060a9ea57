/*
 * Damages message bases on disk in many ways and checks what reading and repair make of them. The
 * fixture writes one base, keeps the raw enciphered bytes of its two files in memory, and for each
 * case writes a copy, usually damaged, into a new directory. The sweeps over damaged places then
 * compact the copy and compare it with the recorded messages: untouched ones must be unchanged,
 * and losses must have led to a notice. Other tests cover disks that refuse reads or writes,
 * interrupted swaps, backups and duplicates.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <deque>
#include <fstream>
#include <map>

#include "core/KeywordHash.h"
#include "core/Log.h"
#include "store/msgbase/BaseBackup.h"
#include "store/msgbase/DataRecord.h"
#include "store/msgbase/MessageBase.h"
#include "store/msgbase/Selecting.h"
#include "support/CrashFiles.h"
#include "support/TestData.h"

namespace mailer {
namespace {

namespace fs = std::filesystem;
using crypto::EncipheredFile;

// The size is a minimum, and 0 yields the headers alone. The filling letter depends on the id, so
// neighbouring messages differ to their last byte: id 1 gives 'b', id 3 gives 'd'.
std::string MakeMail(int id, std::size_t size) {
    std::string mail = "Date: Tue, 1 Nov 2005 10:11:12 +0000\r\nSubject: Letter " + std::to_string(id) +
                       "\r\nMessage-ID: <" + std::to_string(id) + "@example.org>\r\n\r\n";
    mail.resize(std::max(size, mail.size()), static_cast<char>('a' + id % 26));
    return mail;
}

// A base whose files are kept in memory, so that each case can damage a fresh copy.
class DamageTest : public testing::Test {
protected:
    // The offsets include the cipher's file header. Code that works on deciphered contents must
    // subtract EncipheredFile::kHeaderSize.
    struct Message {
        std::string text;
        MessageRecord record;
        std::uint64_t from = 0, to = 0; // Its record in the data file on disk.
    };

    DamageTest() { SetLogFile(folder / "log"); }
    ~DamageTest() override { TakeNotices(); }

    // Every third message is deleted.
    void Fill(int count, std::size_t size) {
        TUnixMsgBase base(files, folder / "MESSAGES.EBB");
        std::vector<NewMessage> fresh;
        std::vector<MessageNumber> deleted;
        for (int id = 1; id <= count; ++id) {
            // The sizes vary, so that records end at different distances from a 16-byte boundary:
            // with 120, message 1 has 121 bytes and message 4 has 124.
            fresh.push_back(NewMessage::FromBytes(MakeMail(id, size + static_cast<std::size_t>(id % 7))));
            fresh.back().tags = "tag";
            if (id % 3 == 0) deleted.push_back(id);
        }
        ASSERT_TRUE(base.AddMessages(fresh) && base.DeleteMessages(deleted));
        for (int id = 1; id <= count; ++id) {
            const StoredBody body = *base.FindBody(id, TUnixMsgBase::Need::Unverified);
            const std::uint64_t start = EncipheredFile::kHeaderSize + body.offset;
            messages[id] = {*body.Bytes(), *base.GetRecord(id), start - DataLayout::kRecordHeaderSize,
                            DataLayout::Align(start + body.size)};
        }
        // Read without deciphering, so that a case can change single enciphered bytes.
        data = *PlainFiles().Read(base.DataFile());
        index = *PlainFiles().Read(base.IndexFile());
    }

    // Without `indexBytes` the index is missing.
    TUnixMsgBase Place(const std::string& dataBytes, const std::optional<std::string>& indexBytes) {
        // Removes the copy of the previous case, so a base returned earlier loses its files. Read
        // what is needed from it first.
        fs::remove_all(folder / std::to_string(cases));
        const fs::path file = folder / std::to_string(++cases) / "MESSAGES.EBB";
        fs::create_directory(file.parent_path());
        std::ofstream(file, std::ios::binary) << dataBytes;
        if (indexBytes) std::ofstream(NewIndexFileName(file), std::ios::binary) << *indexBytes;
        return TUnixMsgBase(files, file);
    }

    // Compacts, and checks what is left against the range of the data file that was hit.
    void Verify(TUnixMsgBase base, std::uint64_t from, std::uint64_t to, bool keepsTags) {
        // The first compaction may fail over the damage, but the second has to succeed.
        if (!base.Compress()) {
            ASSERT_TRUE(base.Compress());
        }
        std::map<MessageNumber, Ref<TMailMessage>> listed;
        ASSERT_TRUE(base.ForEach({}, [&](const MessageRow& row) {
            listed[row.Record().number] = row.Message();
            return true;
        }));
        // Taking the notices also clears them, so the check at the end sees only later ones.
        const bool reported = !TakeNotices().empty();
        int hit = 0, damaged = 0;
        for (const auto& [number, message] : listed) damaged += message->record.Is(MessageFlag::Damaged);
        for (const auto& [number, message] : messages) {
            SCOPED_TRACE(number);
            const auto body = base.FindBody(number);
            // A text that differs from the original is accepted only after a notice. A missing one
            // passes here, but fails below if the message is live and was not hit.
            ASSERT_TRUE(!body || *body->Bytes() == message.text || reported);
            // Both ranges are half open. The range 0 to 0, used for damage to the index, meets no
            // message, so every live message must then survive.
            if (from < message.to && to > message.from) {
                ASSERT_TRUE(reported || !message.record.Live());
                hit += message.record.Live();
                continue;
            }
            ASSERT_EQ(listed.contains(number), message.record.Live());
            if (!message.record.Live()) continue;
            ASSERT_TRUE(body && *body->Bytes() == message.text);
            const TMailMessage& found = *listed[number];
            ASSERT_EQ(found.Subject(), "Letter " + std::to_string(number));
            ASSERT_EQ(found.record.flags, message.record.flags);
            ASSERT_EQ(
                std::tie(found.record.size, found.record.date, found.record.received, found.record.imapUid),
                std::tie(message.record.size, message.record.date, message.record.received,
                         message.record.imapUid));
            // A DataRecord has no field for tags, so they can be lost with the index, but not
            // silently.
            ASSERT_TRUE(found.Get(MessageField::Tags) == "tag" || (reported && !keepsTags));
        }
        // What was hit stays listed. Without an index, neighbours that lost their headers become one message.
        const auto live =
            std::ranges::count_if(messages, [](const auto& m) { return m.second.record.Live(); });
        // If three live neighbours were hit and there is no index, the list may be shorter by two;
        // a single hit may not shorten it.
        ASSERT_GE(std::ssize(listed), live - (keepsTags || hit < 2 ? 0 : hit - 1));
        // One flipped bit allows 1 / 100 + 1 = 1 damaged message, a zeroed block 4096 / 100 + 1 =
        // 41.
        ASSERT_LE(damaged, static_cast<int>(to - from) / 100 + 1);
        // The repair is lasting.
        crypto::EncipheredFiles again = files;
        ASSERT_FALSE(TUnixMsgBase(again, base.DataFile()).Check()->newlyDamaged);
        ASSERT_TRUE(TakeNotices().empty());
    }

    static std::string Flipped(std::string bytes, std::size_t at) {
        bytes[at] ^= 4;
        return bytes;
    }
    static std::string Zeroed(std::string bytes, std::size_t at) {
        std::fill(bytes.begin() + static_cast<std::ptrdiff_t>(at),
                  bytes.begin() + static_cast<std::ptrdiff_t>(std::min(at + 4096, bytes.size())), '\0');
        return bytes;
    }

    TestFolder folder;
    std::shared_ptr<const crypto::MasterKey> key = crypto::MasterKey::Random();
    crypto::EncipheredFiles files{key};
    std::map<MessageNumber, Message> messages;
    std::string data, index;
    int cases = 0;
};

// Under the cipher one flipped bit ruins its 16-byte cell, so one bit of each cell covers all cases.
TEST_F(DamageTest, OneFlippedBitInTheDataFile) {
    Fill(4, 120);
    // A failed ASSERT inside Verify() leaves only Verify(), so the loop has to ask for failures
    // itself. The sweep also passes the free cells between records, where no message counts as
    // hit.
    for (std::size_t at = messages[1].from; at < data.size() && !HasFatalFailure(); at += 16) {
        SCOPED_TRACE(at);
        Verify(Place(Flipped(data, at), index), at, at + 1, true);
        Verify(Place(Flipped(data, at), std::nullopt), at, at + 1, false);
    }
}

TEST_F(DamageTest, OneFlippedBitInTheIndex) {
    Fill(600, 120); // The first and the later blocks of records are aligned differently.
    std::vector<std::size_t> places{0, 16, 272, 288, 304, 816, 832};
    // 4932 is 4 above a multiple of 16 and 37712 is a multiple of 16, so the same steps hit the
    // records of the two blocks at different points.
    const std::size_t first = 4932, later = 37712;
    for (std::size_t at = 0; at < 3 * 64; at += 16) places.insert(places.end(), {first + at, later + at});
    for (std::size_t at = 0; at < 128; at += 16) places.push_back(messages[2].record.fieldsOffset + at);
    for (const std::size_t at : places) {
        SCOPED_TRACE(at);
        // The places are offsets in the deciphered index, hence the added header size. Below 37712
        // + 4096 = 41808 the tags must survive; from there on they may be lost if that is
        // reported.
        Verify(Place(data, Flipped(index, EncipheredFile::kHeaderSize + at)), 0, 0, at < later + 4096);
        if (HasFatalFailure()) return;
    }
}

TEST_F(DamageTest, OneZeroedBlock) {
    // A record takes about 1.5 KB, so one block hits several neighbours. Both sweeps begin at 0
    // and thus wipe the files' own headers too.
    Fill(20, 1500);
    for (std::size_t at = 0; at < data.size() && !HasFatalFailure(); at += 4096) {
        SCOPED_TRACE("data " + std::to_string(at));
        Verify(Place(Zeroed(data, at), index), at, at + 4096, true);
    }
    for (std::size_t at = 0; at < index.size() && !HasFatalFailure(); at += 4096) {
        SCOPED_TRACE("index " + std::to_string(at));
        Verify(Place(data, Zeroed(index, at)), 0, 0, at < 32768);
    }
}

TEST_F(DamageTest, ADeletedFlagThatOnlyTheIndexHasIsNotBelieved) {
    Fill(4, 120);
    TUnixMsgBase base = Place(data, index);
    // Clears the flags in the data file alone, so the two files disagree about message 3, which
    // the index still has as deleted.
    ASSERT_TRUE(WriteDataFlags(**files.Open(base.DataFile(), platform::OpenMode::Write),
                               messages[3].from - EncipheredFile::kHeaderSize, 0));
    EXPECT_FALSE(base.Check()->Whole());
    ASSERT_TRUE(base.Compress());
    EXPECT_EQ(*base.FindBody(3)->Bytes(), messages[3].text);
    EXPECT_EQ(TakeNotices().size(), 1u);
}

TEST_F(DamageTest, ASenderCannotPlantARecord) {
    Fill(1, 120);
    const std::string planted = MakeMail(99, 96);
    // Message 2 carries a complete record with a matching checksum. Behind the 48-byte header and
    // 96 bytes of text it starts at 144, a multiple of 16, where a real record could start.
    // INT32_MAX would leave no number for the next message.
    const std::string text =
        MakeMail(2, 96) +
        EncodeDataRecord({.bodyCrc = BufCrc32(planted), .number = INT32_MAX, .bodySize = 96}) + planted +
        std::string(1024, 'x');
    TUnixMsgBase written = Place(data, index);
    ASSERT_TRUE(written.AddMessage(NewMessage::FromBytes(text)));
    const std::string whole = *PlainFiles().Read(written.DataFile());

    // The program was killed before the end of the text was written.
    TUnixMsgBase torn = Place(whole.substr(0, whole.size() - 512), index);
    // The cut takes only some of the trailing 'x' bytes: message 2 now passes the end of the file,
    // while the planted record is still complete and must not be counted.
    EXPECT_EQ(*torn.Count(), 1);
    EXPECT_EQ(*torn.AddMessage(NewMessage::FromBytes("Subject: next\r\n\r\n")), 2);
    EXPECT_TRUE(torn.Check()->Whole());

    // If the header around it is lost as well, at least its number is not believed.
    TUnixMsgBase exposed = Place(Flipped(whole, data.size()), index);
    // The flip hits the place where the file ended before message 2 was added. Salvaged text may
    // take a number, so the next one need not be 2, only small.
    EXPECT_LT(*exposed.AddMessage(NewMessage::FromBytes("Subject: next\r\n\r\n")), 10);
}

TEST_F(DamageTest, AFolderCanBeReadWhenItCannotBeMended) {
    Fill(1, 120);
    TUnixMsgBase written = Place(data, index);
    ASSERT_TRUE(written.AddMessage(NewMessage::FromBytes(MakeMail(2, 0))));
    const std::string later = *PlainFiles().Read(written.DataFile());
    std::vector<std::unique_ptr<CrashFiles>> disks;
    for (const ErrorKind kind : {ErrorKind::NoSpace, ErrorKind::NoAccess})
        for (const auto& oldIndex : {std::optional(index), std::optional<std::string>()}) {
            disks.push_back(std::make_unique<CrashFiles>(key, 0));
            disks.back()->kind = kind;
            TUnixMsgBase base(*disks.back(), Place(later, oldIndex).DataFile());
            // Neither index knows message 2: one was saved before it was added, the other is
            // missing. It has to be found through the data file, even though adding a message
            // fails.
            const auto body = base.FindBody(2);
            ASSERT_TRUE(body) << body.error().text;
            EXPECT_EQ(*body->Bytes(), MakeMail(2, 0));
            EXPECT_EQ(base.AddMessage(NewMessage::FromBytes(MakeMail(3, 0))).error().kind, kind);
        }
}

// One block of one file fails to be read.
class FilesWithBadBlock final : public StoredFiles {
public:
    FilesWithBadBlock(StoredFiles& files, fs::path path, std::uint64_t at)
        : files_(files), path_(std::move(path)), at_(at / 4096 * 4096) {
        // The link marks the file itself, not its name: a file that replaces it under the same
        // name can be read, while the bad one stays bad after a rename.
        fs::create_hard_link(path_, path_.string() + ".bad");
    }
    bool Enciphered() const override { return true; }
    Result<std::unique_ptr<ByteFile>> Open(const fs::path& path, platform::OpenMode mode) override {
        auto file = files_.Open(path, mode);
        if (!file || !fs::equivalent(path, path_.string() + ".bad")) return file;
        return std::unique_ptr<ByteFile>(std::make_unique<Bad>(std::move(*file), at_));
    }

private:
    struct Bad final : ByteFile {
        Bad(std::unique_ptr<ByteFile> whole, std::uint64_t block) : file(std::move(whole)), bad(block) {}
        Result<std::size_t> ReadAt(std::uint64_t at, char* to, std::size_t size) const override {
            // Any overlap fails the whole read. With the bad block at 4096, 96 bytes at 4000 can
            // be read, but 97 cannot.
            return at < bad + 4096 && at + size > bad ? Error("Input/output error")
                                                      : file->ReadAt(at, to, size);
        }
        Status WriteAt(std::uint64_t at, std::string_view bytes) override { return file->WriteAt(at, bytes); }
        Result<std::uint64_t> Size() const override { return file->Size(); }
        Status Resize(std::uint64_t size) override { return file->Resize(size); }
        Status Sync() override { return file->Sync(); }
        std::unique_ptr<ByteFile> file;
        std::uint64_t bad;
    };
    StoredFiles& files_;
    fs::path path_;
    std::uint64_t at_;
};

TEST_F(DamageTest, ABlockThatCannotBeReadDoesNotHideTheFolder) {
    Fill(8, 3000);
    // A deque leaves its elements in place when more are added, so references to earlier ones stay
    // valid.
    std::deque<FilesWithBadBlock> disks;
    for (const std::uint64_t at : {std::uint64_t{0}, std::uint64_t{5000}, messages[1].record.fieldsOffset}) {
        const fs::path file = Place(data, index).DataFile();
        Verify(TUnixMsgBase(disks.emplace_back(files, NewIndexFileName(file), at), file), 0, 0, false);
    }
    const fs::path file = Place(data, index).DataFile();
    TUnixMsgBase base(disks.emplace_back(files, file, messages[8].from - EncipheredFile::kHeaderSize), file);
    TakeNotices();
    ASSERT_TRUE(base.FindBody(1));
    EXPECT_EQ(TakeNotices().size(), 1u);
    EXPECT_FALSE(base.FindBody(8));
    // Compacting could lose the text that cannot be read, so it has to refuse and leave the data
    // file as it was.
    EXPECT_FALSE(base.Compress());
    EXPECT_EQ(*PlainFiles().Read(file), data);
}

TEST_F(DamageTest, AnUnfinishedSwapCanBeReadWithoutWriting) {
    Fill(4, 120);
    TUnixMsgBase compacted(files, folder / "MESSAGES.EBB");
    ASSERT_TRUE(compacted.Compress());
    // With ".new" the swap stopped before the new data file took its place; with the empty suffix
    // it stopped just after. Both times the old index is still there and the new one waits as
    // ".ready".
    for (const std::string newData : {".new", ""}) {
        const fs::path file = Place(data, index).DataFile();
        fs::copy_file(compacted.DataFile(), file.string() + newData, fs::copy_options::overwrite_existing);
        fs::copy_file(compacted.IndexFile(), NewIndexFileName(file).string() + ".ready");
        fs::create_directory(fs::path(file).replace_extension("LCK")); // The lock cannot be taken.
        const auto body = TUnixMsgBase(files, file).FindBody(4);
        ASSERT_TRUE(body) << body.error().text;
        EXPECT_EQ(*body->Bytes(), messages[4].text);
    }
}

TEST_F(DamageTest, ABackupReplacesADamagedText) {
    Fill(2, 120);
    TUnixMsgBase backup(files, folder / "MESSAGES.EBB");
    for (const bool marked : {false, true}) {
        // Padding takes at most 15 bytes, so 20 bytes before the end of the record is inside the
        // text, and the header stays whole.
        TUnixMsgBase base = Place(Flipped(data, messages[1].to - 20), index);
        ASSERT_TRUE(!marked || base.Repair());
        ASSERT_EQ(*RestoreBackup(base, &backup, {}), 1);
        ASSERT_TRUE(base.Repair());
        // Still 2, because the text was replaced and not added as a third message.
        EXPECT_EQ(*base.Count(), 2);
        EXPECT_EQ(*base.FindBody(1)->Bytes(), messages[1].text);
        EXPECT_FALSE(base.GetRecord(1)->Is(MessageFlag::Damaged));
    }
}

TEST_F(DamageTest, OfTwoDuplicatesTheIntactOneStays) {
    Fill(1, 120);
    TUnixMsgBase base = Place(Flipped(data, messages[1].to - 20), index);
    ASSERT_TRUE(base.AddMessage(NewMessage::FromBytes(messages[1].text)));
    // Message 2 is the intact copy, so the damaged original is the surplus one.
    EXPECT_EQ(*SelectDuplicates(base), std::vector{1});
}

}
}
