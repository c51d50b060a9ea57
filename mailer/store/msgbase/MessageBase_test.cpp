/*
 * Exercises a message base, that is, a data file with an index beside it, mostly through
 * TUnixMsgBase and once through IndexFile directly. The fixture gives each test a temporary
 * folder, an enciphered base under a random key and an owner that records the last change reported
 * to it. Many tests follow one path: build messages from raw bytes, add them, hurt, copy or
 * replace the files on disk, then open another instance on them and compare what it reads. Plain
 * files are used where the bytes on disk must be known or overwritten. The later tests let several
 * instances or threads work on the same files at once.
 */
#include "store/msgbase/MessageBase.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/inotify.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <thread>

#include "core/ByteReader.h"
#include "core/KeywordHash.h"
#include "core/Log.h"
#include "core/StringContainer.h"
#include "core/platform/Clock.h"
#include "crypto/EncipheredFile.h"
#include "message/rfc822/HeaderDate.h"
#include "store/msgbase/AddressLists.h"
#include "store/msgbase/BaseBackup.h"
#include "store/msgbase/DataRecord.h"
#include "store/msgbase/FilingTimes.h"
#include "store/msgbase/IndexFile.h"
#include "store/msgbase/PresentMessages.h"
#include "store/msgbase/ReadBatch.h"
#include "store/msgbase/Selecting.h"
#include "store/msgbase/Sending.h"
#include "store/msgbase/StoppableReads.h"
#include "support/TestData.h"

namespace mailer {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::IsEmpty;

// Stands for one small mail whose parts are fixed except for the Message-ID and the body. Two
// mails with the same id and body are equal byte for byte, so the tests can compare stored texts
// with a freshly built one.
struct Mail {
    std::string id, body = "text";

    // With an empty id the Message-ID line is left out altogether, so such mails can be told apart
    // only by their bodies. The empty line before the body is written in both cases, so an empty
    // body gives a text that ends with its header.
    std::string Bytes() const {
        return "From: Ann <ann@example.org>\r\nTo: bob@example.org\r\n"
               "Date: Tue, 1 Nov 2005 10:11:12 +0000\r\nSubject: =?utf-8?q?L=C3=B6we?=\r\n" +
               (id.empty() ? "" : "Message-ID: <" + id + ">\r\n") + "\r\n" + body;
    }
    NewMessage New() const { return NewMessage::FromBytes(Bytes()); }
};

// Takes the part of the folder that owns a base. Its number 7 must turn up again in the messages
// that are read, and it keeps only the latest change, so a test has to look at it before the next
// writing call.
class Folder final : public MessageBaseOwner {
public:
    std::string DisplayName() const override { return "Letters"; }
    std::uint32_t FolderNumber() const override { return 7; }
    void BaseChanged(const MessageBaseChange& change) override { last = change; }
    // Passes on only the first number, so a test that relies on it may lack the text of one
    // message at most per call. The span must not be empty. Without a function in fetch the answer
    // is false, as from a folder that cannot get texts.
    bool FetchBodies(std::span<const MessageNumber> numbers) override {
        return fetch && fetch(numbers.front());
    }
    MessageBaseChange last;
    std::function<bool(MessageNumber)> fetch;
};

class MessageBaseTest : public testing::Test {
protected:
    // The members are built before this body runs, so the folder exists when the log is put into
    // it.
    MessageBaseTest() { SetLogFile(folder / "log"); }
    // Takes the notices that a test left behind, so that they are not counted by a later test that
    // expects exactly one or none.
    ~MessageBaseTest() override { TakeNotices(); }

    // Asks for whatever is stored, and turns a failure into a text with the reason in it. A
    // comparison that fails then shows the cause, and the reader threads can call this without
    // stopping at an error.
    static std::string TextOf(TUnixMsgBase& base, MessageNumber number) {
        const auto body = base.FindBody(number, TUnixMsgBase::Need::WhatIsThere);
        return body ? *body->Bytes() : "error: " + body.error().text;
    }
    // Reads past the encipherment, so for an enciphered base this gives the bytes as they lie on
    // disk. A file that cannot be read is not handled: the path must exist.
    std::string FileBytes(const fs::path& path) {
        return *(*plain.Open(path, platform::OpenMode::Read))->ReadWhole();
    }

    // The order of the members matters: base is built from the folder, the files and the owner, so
    // it comes last and is destroyed first.
    TestFolder folder;
    PlainFiles plain;
    // The key is new for every test. Another object can read these files only if it is a copy of
    // this one; one with its own random key cannot.
    crypto::EncipheredFiles files{crypto::MasterKey::Random()};
    Folder owner;
    TUnixMsgBase base{files, folder / "MESSAGES.EBB", &owner};
};

TEST_F(MessageBaseTest, FindsAndChangesMessages) {
    NewMessage second = Mail{"two@x"}.New();
    second.serverId = "4711";
    second.memo = "first line\nsecond";
    // Numbers are given in the order of the list and begin at 1 in an empty base.
    const auto numbers =
        base.AddMessages(std::vector{Mail{"one@x"}.New(), std::move(second), Mail{"three@x"}.New()});
    ASSERT_THAT(*numbers, ElementsAre(1, 2, 3));
    EXPECT_THAT(owner.last.added, ElementsAre(1, 2, 3));

    // The search ignores case and accepts the id with or without its angle brackets.
    EXPECT_EQ(*base.FindByMessageID("TWO@x"), 2);
    EXPECT_EQ(*base.FindByMessageID("<three@x>"), 3);
    // Positions count from 0 while numbers count from 1, so position 2 holds message 3.
    EXPECT_EQ(*base.NumberAt(2), 3);
    EXPECT_EQ(*base.AddMessage(Mail{"four@x"}.New()), 4);
    EXPECT_EQ(*base.FindByMessageID("four@x"), 4);
    // The number is only a hint. Message 3 has the id three@x, so the id decides and message 1 is
    // found.
    EXPECT_EQ((*base.FindMessage("one@x", 3))->record.number, 1); // another message has that number

    const auto message = *base.GetMessage(2);
    EXPECT_EQ(message->Subject(), "Löwe");
    EXPECT_EQ(message->SenderName(), "Ann");
    EXPECT_EQ(message->MemoFirstLine(), "first line");
    EXPECT_EQ(message->folder, 7u);
    // 1130839872 is 1 Nov 2005 10:11:12 in UTC, the Date line of Mail.
    EXPECT_EQ(TimeOf(message->record.date), std::chrono::sys_seconds(std::chrono::seconds(1130839872)));

    const std::vector<MessageNumber> two{1, 2};
    // The result counts the messages that really changed: 2 here, but 0 in the next call, which
    // sets a flag that both already have. Tags lose the blanks around them, so " urgent " is
    // stored as "urgent".
    EXPECT_EQ(*base.Change(two, {.setFlags = MessageFlag::Read | MessageFlag::Parked, .tags = " urgent "}),
              2);
    EXPECT_EQ(*base.Change(two, {.setFlags = MessageFlag::Read}), 0);
    EXPECT_EQ((*base.GetMessage(1))->Get(MessageField::Tags), "urgent");
    // The two bytes are a no-break space in UTF-8. It is trimmed like an ordinary blank, which
    // leaves nothing and so clears the tags.
    EXPECT_TRUE(base.Change(two, {.tags = " \xC2\xA0"}));
    EXPECT_EQ((*base.GetMessage(1))->Get(MessageField::Tags), "");
    // A request to clear all 32 bits is refused rather than carried out in part.
    EXPECT_FALSE(base.Change(two, {.clearFlags = 0xFFFFFFFF}));

    // 99 does not exist and is passed over without an error. Messages 1 and 2 were parked above,
    // so the first call removes 3 and 4 only; the second, with true, removes the parked ones as
    // well.
    const std::vector<MessageNumber> all{1, 2, 3, 4, 99};
    EXPECT_EQ(base.DeleteMessages(all)->size(), 2u); // parked ones stay
    EXPECT_THAT(owner.last.removed, ElementsAre(3, 4));
    // The result describes what was removed, in the order of the numbers, so entry 1 is message 2
    // with its server id.
    EXPECT_EQ(base.DeleteMessages(all, true)->at(1).serverId, "4711");
    EXPECT_EQ(*base.GetCounters(),
              (MessageCounters{.deleted = 4, .deletedBytes = owner.last.after.deletedBytes}));
    // An id that is not there gives 0 and no error, so 0 can never be the number of a message.
    EXPECT_EQ(*base.FindByMessageID("two@x"), 0);
    EXPECT_GT(*base.Compress(), 0u);
    EXPECT_EQ(*base.Count(), 0);
    // Numbers are not used again: even after the base has been emptied and compressed, the next
    // message gets 5 and not 1.
    EXPECT_EQ(*base.AddMessage(Mail{"five@x"}.New()), 5);
}

// Bases written today are read in twenty years: these are their bytes.
TEST_F(MessageBaseTest, WritesTheDescribedBytes) {
    // An unenciphered base, so that the bytes on disk can be read field by field.
    TUnixMsgBase open(plain, folder / "plain/MESSAGES.KVB");
    const std::string mail = Mail{"one@x"}.Bytes();
    NewMessage message = Mail{"one@x"}.New();
    message.flags = MessageFlag::Flagged;
    message.received = std::chrono::sys_seconds(std::chrono::seconds(0x11223344));
    ASSERT_TRUE(open.AddMessage(message));

    const std::string data = FileBytes(folder / "plain/MESSAGES.KVB");
    ByteReader head(data);
    EXPECT_EQ(head.U32(), 0x19790620u);
    // The second number is the length of what follows these 8 bytes: 8 + 3080 = 3088, which is
    // where the first record begins.
    EXPECT_EQ(head.U32(), 3080u);
    ByteReader record(std::string_view(data).substr(3088));
    EXPECT_EQ(record.U32(), 0x19700921u);
    // 48 is the length of the record's own header: six numbers of 4 bytes, 12 skipped, the size of
    // the text in 4, and 8 skipped. The text begins right behind it.
    EXPECT_EQ(record.U32(), 48u);
    // The checksum covers the text of the mail alone, not the header of the record, so flags can
    // change without touching it.
    EXPECT_EQ(record.U32(), BufCrc32(mail));
    EXPECT_EQ(record.U32(), 0x11223344u);
    EXPECT_EQ(record.U32(), 1u);
    // The flag set above. The same bit returns in the index entry below, together with a further
    // bit that the data record does not have.
    EXPECT_EQ(record.U32(), 0x40u);
    record.Skip(12);
    EXPECT_EQ(record.U32(), mail.size());
    record.Skip(8);
    EXPECT_EQ(record.Bytes(mail.size()), mail);

    const std::string index = FileBytes(folder / "plain/MESSAGES.KVN");
    EXPECT_EQ(ByteReader(index).U32(), 0x204201FFu);
    ByteReader counters(std::string_view(index).substr(280));
    EXPECT_EQ(counters.U32(), 1u);
    ByteReader entry(std::string_view(index).substr(4932));
    // The place of the texts is counted from the start of the index file. 37700 is 4932 + 512 *
    // 64, so the texts lie behind room for 512 entries of 64 bytes.
    const std::uint64_t texts = entry.U64();
    EXPECT_GE(texts, 37700u);
    // Offsets leave out the 3080 bytes of the file header, so the first record, at byte 3088, is
    // stored as 8.
    EXPECT_EQ(entry.U64(), 8u); // after the header of the data file
    EXPECT_EQ(entry.U64(), 0u);
    EXPECT_EQ(entry.U32(), 1u);
    EXPECT_EQ(entry.U32(), 0x08000040u);
    std::string_view stored = std::string_view(index).substr(texts);
    TStringContainer fields;
    ASSERT_TRUE(fields.FromBytes(stored));
    // Field 7 keeps the Message-ID with its angle brackets, although a search works without them.
    EXPECT_EQ(fields.Get(7), "<one@x>");
}

// Builds an index of the former layout by hand, next to a data file whose current index has been
// removed, so that opening the base has to convert the old one.
TEST_F(MessageBaseTest, ReadsTheIndexOfOlderVersions) {
    const fs::path data = folder / "old.KVB", oldIndex = folder / "old.KVI";
    {
        TUnixMsgBase before(plain, data);
        ASSERT_TRUE(before.AddMessages(std::vector{Mail{"one@x"}.New(), Mail{"two@x"}.New()}));
        fs::remove(NewIndexFileName(data));
    }
    TStringContainer fields;
    // The fields differ on purpose from those in the mail. "Old subject" instead of "Löwe" proves
    // that the index was converted and not rebuilt from the texts; "815" must come out as the IMAP
    // number.
    fields.Set(13, "Old subject");
    fields.Set(20, "815");
    std::string bytes, texts;
    ByteWriter text(texts);
    for (std::uint32_t number : {2u, 1000u, 2000u}) text.U32(number); // two times: received, date
    text.Bytes(fields.ToBytes());
    ByteWriter out(bytes);
    // The second number, 449, is the size of this header. The nine numbers take 36 bytes, so 413
    // zeros follow. The 9 is the next number to be given, which is why two@x, unknown to this
    // index, becomes message 9 below.
    for (std::uint32_t number : {0x19470101u, 449u, 0u, 1u, 0u, 1u, 0u, 9u, 512u}) out.U32(number);
    out.Zeros(449 - bytes.size());
    // One entry of eight numbers, 32 bytes. Here 8 is the place of the first record in the data
    // file, 5 the number of the message and 3 its colour; the size has to match the stored mail.
    for (std::uint32_t number :
         {0u, 8u, 5u, 0x40u, 0u, 3u, 1u, static_cast<std::uint32_t>(Mail{"one@x"}.Bytes().size())})
        out.U32(number);
    // Fills the block up to 512 entries, because the texts begin only behind a whole block.
    out.Zeros(511 * 32);
    out.Bytes(texts);
    ASSERT_TRUE(plain.Replace(oldIndex, bytes));

    TUnixMsgBase converted(plain, data);
    const auto message = converted.GetMessage(5);
    ASSERT_TRUE(message) << message.error().text;
    EXPECT_EQ((*message)->Subject(), "Old subject");
    EXPECT_EQ((*message)->record.colour, 3);
    EXPECT_EQ((*message)->record.received, 1000u);
    EXPECT_EQ((*message)->record.imapUid, 815u);
    EXPECT_EQ(TextOf(converted, 5), Mail{"one@x"}.Bytes());
    EXPECT_EQ(*converted.FindByMessageID("two@x"), 9); // stored after the old index was last written
}

// Tags and colours are not part of the mail, so reading the texts again would not bring them back.
// Only the first bytes of the index are destroyed here; what the user added must survive the
// rebuilding.
TEST_F(MessageBaseTest, KeepsTagsWhenTheIndexIsDamaged) {
    ASSERT_TRUE(base.AddMessages(std::vector{Mail{"one@x"}.New(), Mail{"two@x"}.New()}));
    const std::vector<MessageNumber> both{1, 2};
    ASSERT_TRUE(base.Change(both, {.colour = 5, .tags = "urgent"}));
    // The copy has a path of its own, so the damage cannot be hidden by what the instance in the
    // fixture already holds in memory.
    const fs::path copy = folder / "copy/MESSAGES.EBB";
    fs::create_directory(copy.parent_path());
    fs::copy_file(base.DataFile(), copy);
    fs::copy_file(base.IndexFile(), NewIndexFileName(copy));
    // Written through the enciphering files, so the damaged bytes decipher to this text and the
    // key still fits.
    ASSERT_TRUE((*files.Open(NewIndexFileName(copy), platform::OpenMode::Write))->WriteAt(0, "nonsense"));

    TUnixMsgBase rebuilt(files, copy);
    ASSERT_TRUE(rebuilt.GetMessage(2));
    EXPECT_EQ((*rebuilt.GetMessage(2))->Get(MessageField::Tags), "urgent");
    EXPECT_EQ(rebuilt.GetRecord(2)->colour, 5);
    EXPECT_TRUE(fs::exists(folder / "copy/MESSAGES.IBK"));
    // The user is told once about the rebuilding, however many reads follow it.
    EXPECT_EQ(TakeNotices().size(), 1u);
}

TEST_F(MessageBaseTest, TakesNoNoiseForMessages) {
    // The base is a temporary and is gone at the end of this statement, before its files are
    // copied.
    TUnixMsgBase(plain, folder / "x.KVB").AddMessages(std::vector(99, Mail{"one@x"}.New())).ValueOr({});
    fs::create_directory(folder / "copy");
    for (const char* name : {"x.KVB", "x.KVN"}) fs::copy_file(folder / name, folder / "copy" / name);
    std::string noise(IndexFile::kRecordSize, '~');
    noise[30] = '\x7F'; // marks a missing text
    // The start of the second entry: the file header, the 16 bytes and the directory lie before
    // the first entry, and 64 is the size of one entry.
    const std::uint64_t second = IndexFile::kHeaderSize + 16 + 8 * IndexFile::kDirectoryCapacity + 64;
    ASSERT_TRUE((*plain.Open(folder / "copy/x.KVN", platform::OpenMode::Write))->WriteAt(second, noise));

    TUnixMsgBase rebuilt(plain, folder / "copy/x.KVB");
    EXPECT_EQ(rebuilt.Check()->messages, 99);
    // The noise must not be taken for a message, nor its bytes for a number. Four '~' read as one
    // number are 0x7E7E7E7E, or 2122219134, and the next message would get a number beyond that
    // instead of 100.
    EXPECT_EQ(*rebuilt.AddMessage(Mail{"two@x"}.New()), 100);
}

// Treats two kinds of unreadable file differently. One that was written with another key is
// refused and stays untouched; one that is no base at all makes room for a new base, but its bytes
// are kept.
TEST_F(MessageBaseTest, ChangesNothingThatItCannotRead) {
    ASSERT_TRUE(base.AddMessage(Mail{"one@x"}.New()));
    crypto::EncipheredFiles others(crypto::MasterKey::Random());
    TUnixMsgBase stranger(others, base.DataFile());
    const std::string before = FileBytes(base.DataFile());
    EXPECT_EQ(stranger.Open().error().kind, ErrorKind::WrongKey);
    EXPECT_EQ(stranger.AddMessage(Mail{"two@x"}.New()).error().kind, ErrorKind::WrongKey);

    const std::string nonsense(5000, 'x');
    ASSERT_TRUE(plain.Replace(folder / "other.KVB", nonsense));
    TUnixMsgBase other(plain, folder / "other.KVB");
    EXPECT_TRUE(other.AddMessage(Mail{"two@x"}.New()));
    // Looks at the contents because the new name does not matter: exactly one file must still hold
    // the nonsense, while other.KVB is now a base.
    EXPECT_EQ(std::ranges::count_if(fs::directory_iterator(folder.Path()),
                                    [&](const auto& entry) { return FileBytes(entry.path()) == nonsense; }),
              1);
    EXPECT_EQ(TakeNotices().size(), 1u);
    EXPECT_EQ(FileBytes(base.DataFile()), before);
}

TEST_F(MessageBaseTest, FindsTheMessagesBehindALostHeader) {
    const fs::path data = folder / "lost.KVB";
    {
        TUnixMsgBase before(plain, data);
        ASSERT_TRUE(before.AddMessages(std::vector{Mail{"one@x"}.New(), Mail{"two@x"}.New()}));
    }
    // The first damage wipes the start of the file, marker and length included. The second keeps
    // the marker but makes the length 0x7FFFFFFF, far beyond the end of the file, so following it
    // would find no record.
    const std::pair<std::uint64_t, std::string> damages[] = {{0, std::string(64, '\0')},
                                                             {4, "\xff\xff\xff\x7f"}};
    for (const auto& [at, bytes] : damages) {
        // Only the data file is copied. Without an index the messages can be found from their
        // records alone.
        const fs::path copy = folder / ("new" + std::to_string(at) + ".KVB");
        fs::copy_file(data, copy);
        ASSERT_TRUE((*plain.Open(copy, platform::OpenMode::Write))->WriteAt(at, bytes));
        TUnixMsgBase after(plain, copy);
        EXPECT_EQ(TextOf(after, 2), Mail{"two@x"}.Bytes());
        // Opening also mends the file: its first 8 bytes, marker and length, are again those of
        // the undamaged base.
        EXPECT_EQ(FileBytes(copy).substr(0, 8), FileBytes(data).substr(0, 8));
    }
}

TEST_F(MessageBaseTest, APurgeKeepsAMessageWhoseArrivalIsUnknown) {
    const fs::path data = folder / "old.KVB";
    {
        TUnixMsgBase before(plain, data);
        // The mail has no Date line either, so no other time can stand in for the arrival that is
        // wiped below.
        ASSERT_TRUE(before.AddMessage(NewMessage::FromBytes("Subject: x\r\n\r\n")));
        // Adds the file header that offsets leave out: 8 + 3080 = 3088. The time of arrival stands
        // 12 bytes into the record, behind the marker, the length and the checksum.
        const std::uint64_t record = (*before.GetRecord(1)).dataOffset + DataLayout::kFileHeaderSize;
        ASSERT_TRUE(
            (*plain.Open(data, platform::OpenMode::Write))->WriteAt(record + 12, std::string(4, '\0')));
    }
    fs::copy_file(data, folder / "new.KVB");
    // Opened without an index, so the time has to come from the data file, where it is now 0.
    // Taken as a real time this would be 1970, and the message would be purged as older than 30
    // days.
    TUnixMsgBase after(plain, folder / "new.KVB");
    const auto now = platform::SystemClock().NowSeconds();
    EXPECT_THAT(*SelectForPurge(after, {.keepDays = 30, .unreadToo = true}, now), IsEmpty());
}

// The days of a purge count from the filing in this base, not from the arrival of the mail.
// Otherwise a folder that has just been restored would lose its old mail at the next purge.
TEST_F(MessageBaseTest, APurgeKeepsOldMailThatWasRecovered) {
    const fs::path data = folder / "old.KVB";
    // The instances are made before their files exist; new.KVB is put in place only afterwards and
    // is read at the first use.
    TUnixMsgBase before(plain, data), copy(plain, folder / "copy.KVB"), rebuilt(plain, folder / "new.KVB");
    const auto now = platform::SystemClock().NowSeconds();
    NewMessage message = Mail{"one@x"}.New();
    message.received = now - std::chrono::days(60);
    ASSERT_TRUE(before.AddMessage(message));
    const std::pair<MessageNumber, std::uint32_t> filed(1, ToStoredSeconds(message.received));
    // Sets the filing back by 60 days, as if the message had lain here since it arrived.
    ASSERT_TRUE(SetFilingTimes(plain, data, nullptr, {&filed, 1}));
    ASSERT_TRUE(copy.BecomeCopyOf(before));
    fs::copy_file(data, folder / "new.KVB");
    const PurgeLimits limits{.keepDays = 30, .unreadToo = true};
    EXPECT_THAT(*SelectForPurge(before, limits, now), ElementsAre(1));
    // Neither a copied base nor one rebuilt from the data file takes over the old filing time.
    // Both count from today, so the same message is due only once 31 days have passed, one more
    // than the limit.
    for (TUnixMsgBase* base : {&copy, &rebuilt}) {
        EXPECT_THAT(*SelectForPurge(*base, limits, now), IsEmpty());
        EXPECT_THAT(*SelectForPurge(*base, limits, now + std::chrono::days(31)), ElementsAre(1));
    }
}

TEST_F(MessageBaseTest, RepairsWhatCheckFinds) {
    const fs::path data = folder / "hurt.KVB";
    TUnixMsgBase hurt(plain, data);
    ASSERT_TRUE(
        hurt.AddMessages(std::vector{Mail{"one@x"}.New(), Mail{"two@x"}.New(), Mail{"three@x"}.New()}));
    // Asks without verification because only the place of the text is wanted. It gives the offset
    // at which the damage is done.
    const StoredBody body = *hurt.FindBody(2, TUnixMsgBase::Need::Unverified);
    const auto file = *plain.Open(data, platform::OpenMode::Write);
    ASSERT_TRUE(file->WriteAt(body.offset + 5, "???"));
    // Puts bytes behind the last record that belong to no message; the repair has to save them in
    // a file of their own.
    ASSERT_TRUE(file->WriteAt(*file->Size(), std::string(200, '!')));
    EXPECT_EQ(hurt.FindBody(2).error().kind, ErrorKind::Damaged);
    EXPECT_THAT(hurt.Check()->damaged, ElementsAre(2));

    // A repair that fails leaves no files behind, so the next one uses the first names.
    fs::create_directories(folder / "hurt.KVB.new" / "in the way");
    // The name of the new file is taken by a folder that is not empty, so the repair cannot create
    // it and must fail.
    EXPECT_FALSE(hurt.Repair());
    fs::remove_all(folder / "hurt.KVB.new");
    const BaseReport repaired = *hurt.Repair();
    EXPECT_THAT(repaired.damaged, ElementsAre(2));
    EXPECT_EQ(repaired.oldDataFile, folder / "hurt.BCK");
    EXPECT_THAT(repaired.partFiles, ElementsAre(folder / "part0001.bin"));
    EXPECT_THAT(FileBytes(folder / "part0001.bin"), testing::HasSubstr(std::string(200, '!')));
    // The base is in order again although the text of message 2 is still broken: the flag Damaged
    // records this, so the same loss is not reported for repair again and again.
    EXPECT_FALSE(hurt.Check()->NeedsRepair());
    EXPECT_EQ(TextOf(hurt, 3), Mail{"three@x"}.Bytes());
    EXPECT_TRUE(hurt.GetRecord(2)->Is(MessageFlag::Damaged));

    // Moving it does not hide the damage.
    ASSERT_TRUE(base.CopyMessagesFrom(hurt, std::vector{2}, {.move = true}));
    // The text is still refused in the new base. Had the copy computed a fresh checksum over the
    // broken bytes, the damage could no longer be noticed.
    EXPECT_EQ(base.FindBody(1).error().kind, ErrorKind::Damaged);
    EXPECT_EQ(*base.FindBody(1, TUnixMsgBase::Need::Unverified)->Bytes(),
              Mail{"two@x"}.Bytes().replace(5, 3, "???"));
}

// A move deletes the originals, so it may go ahead only when each text is there in full or can be
// fetched. One message that is not whole stops the move of all of them.
TEST_F(MessageBaseTest, MovesOnlyWholeMessages) {
    TUnixMsgBase target(files, folder / "target/MESSAGES.EBB");
    NewMessage summary = Mail{"two@x", ""}.New();
    summary.summarySize = 999;
    ASSERT_TRUE(base.AddMessages(std::vector{Mail{"one@x"}.New(), summary}));
    const std::string whole = Mail{"two@x", "all of it"}.Bytes();
    // The header alone is stored, so message 2 has a text but not a whole one. With no function in
    // fetch yet, the move below has to fail.
    ASSERT_TRUE(base.StoreBody(2, Mail{"two@x", ""}.New().raw, BodyPart::Header));
    const std::vector<MessageNumber> both{1, 2};
    EXPECT_FALSE(target.CopyMessagesFrom(base, both, {.move = true}));
    // Message 1 was whole, yet it was not moved either: both are still here and the target is
    // empty.
    EXPECT_EQ(base.GetCounters()->live, 2);
    EXPECT_EQ(*target.Count(), 0);

    // Called in the middle of the move, and itself writes to the base from which messages are
    // being copied.
    owner.fetch = [&](MessageNumber number) {
        return static_cast<bool>(base.StoreBody(number, NewMessage::FromBytes(whole).raw, BodyPart::Whole));
    };
    // What a run of the rules has begun concerns the original alone.
    ASSERT_TRUE(base.Change(both, {.setExtendedFlags = ExtendedFlag::WasSent | ExtendedFlag::RunningRules}));
    ASSERT_TRUE(target.CopyMessagesFrom(base, both, {.move = true, .markRead = true}));
    EXPECT_EQ(TextOf(target, 2), whole);
    EXPECT_EQ(target.GetRecord(2)->extendedFlags, ExtendedFlag::WasSent);
    EXPECT_EQ(target.GetCounters()->unread, 0);
    EXPECT_EQ(base.GetCounters()->live, 0);
    // The move has removed both originals, so asking for them again is an error and not an empty
    // success.
    EXPECT_FALSE(base.CopyMessagesFrom(base, both));
}

TEST_F(MessageBaseTest, ListsWhomAMessageWasRedirectedTo) {
    // The fields of one redirection stand together at the top, the latest first. The second
    // Resent-To therefore belongs to an earlier one, and its address must not be listed.
    // Resent-Bcc has its address on a continued line.
    const std::string text =
        "Resent-To: New <new@x>\r\nResent-Bcc:\r\n blind@x\r\nResent-Message-ID: <2@x>\r\n"
        "Resent-To: earlier@x\r\nTo: me@x\r\nCc: too@x\r\n\r\nHi\r\n";
    for (const bool isOurs : {true, false}) {
        NewMessage message = NewMessage::FromBytes(text);
        message.isOurs = isOurs;
        const auto stored = *base.GetMessage(*base.AddMessage(message));
        // For a message of our own the latest redirection counts, blind recipients included; for a
        // received one, To and Cc.
        EXPECT_EQ(stored->Get(MessageField::RecipientAddresses), isOurs ? "new@x, blind@x" : "me@x, too@x");
    }
}

// The summary knows a blind recipient that the text fetched later does not name. It is kept if the
// rest of the recipients agree, and dropped if the text has another To, since it then no longer
// fits.
TEST_F(MessageBaseTest, KnowsTheBlindRecipientsThatATextLeavesOut) {
    for (const bool isSame : {true, false}) {
        NewMessage summary = NewMessage::FromBytes("To: me@x\r\nBcc: Blind <blind@x>\r\n\r\n");
        summary.summarySize = 99;
        const MessageNumber number = *base.AddMessage(summary);
        const std::string to = isSame ? "me@x" : "other@x";
        ASSERT_TRUE(base.StoreBody(number, NewMessage::FromBytes("To: " + to + "\r\n\r\nHi\r\n").raw,
                                   BodyPart::Whole));
        const auto stored = *base.GetMessage(number);
        EXPECT_EQ(stored->Get(MessageField::RecipientAddresses), isSame ? "me@x, blind@x" : to);
    }
}

// Follows messages that begin as summaries: their size is known at once, the text comes later, and
// what was set in between stays.
TEST_F(MessageBaseTest, SummariesGetTheirTextsLater) {
    std::vector<NewMessage> summaries(3, NewMessage::FromBytes("Subject: summary\r\n\r\n"));
    for (std::size_t i = 0; i < summaries.size(); ++i) {
        summaries[i].summarySize = 5000;
        summaries[i].serverId = std::to_string(70 + i);
        summaries[i].tags = "kept";
    }
    ASSERT_TRUE(base.AddMessages(summaries));
    // The announced size is shown, although the text that came with the summary is much shorter
    // and is not offered as a body.
    EXPECT_EQ(base.GetRecord(2)->size, 5000u);
    EXPECT_EQ(base.FindBody(2).error().kind, ErrorKind::NotFound);
    ASSERT_TRUE(base.StoreBody(1, Mail{"one@x", ""}.New().raw, BodyPart::Header));
    // Number 9 does not exist and is left out without failing the others. The result is in
    // ascending order, although 2 was given before 1.
    EXPECT_THAT(*base.StoreBodies(std::vector<NewBody>{
                    {2, Mail{"two@x"}.New().raw}, {1, Mail{"one@x"}.New().raw}, {9, Mail{}.New().raw}}),
                ElementsAre(1, 2));
    // Storing the text also brings its header into the index, so a message that had no id can now
    // be found by it.
    EXPECT_EQ(*base.FindByMessageID("two@x"), 2);

    crypto::EncipheredFiles sameKey = files; // Its bases are opened afresh.
    TUnixMsgBase reopened(sameKey, base.DataFile());
    EXPECT_EQ(*reopened.Count(), 3);
    EXPECT_EQ(TextOf(reopened, 1), Mail{"one@x"}.Bytes());
    const auto message = *reopened.GetMessage(2);
    EXPECT_EQ(message->Subject(), "Löwe");
    EXPECT_EQ(message->Get(MessageField::Tags), "kept");
    // The second summary got the server id "71", which is also kept as a number.
    EXPECT_EQ(message->record.imapUid, 71u);
}

// The names of attachments stand in the parts of the body. A header alone says nothing about them,
// so storing or rereading it must not clear the names known from the summary; only a whole text
// may replace them.
TEST_F(MessageBaseTest, KnowsTheFilesOfAMessageWhoseHeaderIsHere) {
    const std::string header = "Message-ID: <1@x>\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n";
    const auto parts = [](const std::string& file) {
        return "--b\r\n\r\nHi\r\n--b\r\nContent-Disposition: attachment; filename=" + file +
               "\r\n\r\nx\r\n--b--\r\n";
    };
    NewMessage summary = NewMessage::FromBytes(header + parts("plan.pdf"));
    summary.summarySize = 99;
    ASSERT_TRUE(base.AddMessage(summary));
    // Copies the name out, because the message fetched here is a temporary.
    const auto names = [&] { return std::string((*base.GetMessage(1))->Get(MessageField::AttachmentNames)); };
    ASSERT_TRUE(base.StoreBody(1, NewMessage::FromBytes(header).raw, BodyPart::Header));
    EXPECT_EQ(names(), "plan.pdf\n");
    ASSERT_TRUE(base.Repair());
    EXPECT_EQ(names(), "plan.pdf\n");
    ASSERT_TRUE(base.StoreBody(1, NewMessage::FromBytes(header + parts("new.pdf")).raw, BodyPart::Whole));
    EXPECT_EQ(names(), "new.pdf\n");
}

TEST_F(MessageBaseTest, AnUnlabelledHeaderIsInTheCharsetOfTheText) {
    // The subject is raw bytes without a charset. The mail as a whole names none either; koi8-r
    // stands only in the text part inside, and the subject has to be read with it.
    ASSERT_TRUE(base.AddMessages({{NewMessage::FromBytes(
        "Subject: \xD0\xD2\xC9\xD7\xC5\xD4\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n"
        "--b\r\nContent-Type: text/plain; charset=koi8-r\r\n\r\n\r\n--b--\r\n")}}));
    EXPECT_EQ((*base.GetMessage(1))->Subject(), "привет");
    // Without a text, it is in that of the sender's name.
    ASSERT_TRUE(base.AddMessages({{NewMessage::FromBytes(
        "From: =?windows-1251?B?yOLg7Q==?= <ivan@a.ru>\r\nTo: =?utf-8?Q?a?= <b@a.ru>\r\n"
        "Subject: \xEF\xF0\xE8\xE2\xE5\xF2\r\nContent-Type: application/pdf\r\n\r\n%PDF")}}));
    // The same word in other bytes: here they are windows-1251, as in the encoded name of the
    // sender. The recipient's utf-8 must not be used instead.
    EXPECT_EQ((*base.GetMessage(2))->Subject(), "привет");
    // UTF-8 would hide the charset of the folder.
    ASSERT_TRUE(base.AddMessages({{NewMessage::FromBytes("From: =?utf-8?Q?a?= <b@a.ru>\r\n\r\n")}}));
    // 0 means that no charset was recorded for this message.
    EXPECT_EQ((*base.GetMessage(3))->record.charset, 0u);
}

// The header X-JOX-FILES names files on this computer that are to be attached on sending. It may
// have this effect only in messages written here, not in ones that came from elsewhere.
TEST_F(MessageBaseTest, OnlyOwnMessagesBringFilesAlong) {
    struct Help final : SendingHelp {
        // Ignores the name and decides by isOurs alone, so the test shows whether the flag of the
        // stored message reaches this point.
        std::optional<fs::path> Find(std::string_view, bool isOurs) const override {
            return isOurs ? std::optional(file) : std::nullopt;
        }
        std::vector<std::string> EntriesOfList(std::string_view) const override { return {}; }
        fs::path file;
    } help;
    help.file = folder / "secret.txt";
    ASSERT_TRUE(plain.Replace(help.file, "secret words"));
    const std::string mail = "From: a@x\r\nTo: b@x\r\nX-JOX-FILES: secret.txt\r\n\r\ntext\r\n";
    for (const bool isOurs : {true, false}) {
        NewMessage message = NewMessage::FromBytes(mail);
        message.isOurs = isOurs;
        // Keeps the header as it is. By default it is renamed when the message is added, as the
        // end of this test shows.
        message.withoutLocalFiles = false;
        const MessageNumber number = *base.AddMessage(message);
        EXPECT_EQ(TextOf(base, number), mail);
        std::string sent;
        StringOutput output(sent);
        // A file that is not found is skipped, so the foreign message can still be written, only
        // without the file.
        const auto form = WriteSendableForm(base, number, help, output, {.skipMissingFiles = true});
        ASSERT_TRUE(form) << form.error().text;
        EXPECT_THAT(form->envelope.recipients, ElementsAre("b@x"));
        // The name must be missing altogether from the foreign message, so the header that
        // contains it is not sent along either.
        EXPECT_EQ(sent.find("secret.txt") != std::string::npos, isOurs) << sent;
    }
    NewMessage received = NewMessage::FromBytes(mail);
    // Only the first letter changes, so the header loses its effect and the text keeps its length.
    EXPECT_EQ(TextOf(base, *base.AddMessage(received)), ReplaceAll(mail, "X-JOX", "N-JOX"));
}

TEST_F(MessageBaseTest, BringsAFolderBack) {
    TUnixMsgBase backup(files, folder / "backup/MESSAGES.EBB");
    NewMessage first = Mail{"one@x"}.New();
    // The memo contains characters that could serve as separators in a stored form, and a line
    // end; all must come back unchanged.
    first.memo = "a|b`c\r\nd";
    // Bits 31 and 32, one on each side of the 32-bit border, so a value that is cut or extended by
    // its sign on the way would be noticed.
    first.extendedFlags = 0x0000000180000000;
    ASSERT_TRUE(base.AddMessages(std::vector{first, Mail{"two@x"}.New()}));
    ASSERT_TRUE(backup.BecomeCopyOf(base));
    ASSERT_TRUE(base.AddMessage(Mail{"three@x"}.New()));
    // The image leaves out what the backup already has, so only three@x remains.
    EXPECT_EQ(BaseImage::Take(base, *StatesOf(backup))->Count(), 1u);

    const std::vector<MessageNumber> one{1}, two{2};
    ASSERT_TRUE(base.Change(one, {.setFlags = MessageFlag::Read, .extendedFlags = 0, .memo = "changed"}));
    ASSERT_TRUE(base.DeleteMessages(two));
    ASSERT_TRUE(RestoreBackup(base, &backup, {}));
    EXPECT_EQ((*base.GetMessage(1))->Memo(), "a|b`c\r\nd");
    EXPECT_EQ(base.GetRecord(1)->extendedFlags, 0x0000000180000000u);
    EXPECT_TRUE(base.GetRecord(1)->Unread());
    // Looked up by its id, since the restored message need not have its former number.
    EXPECT_EQ(TextOf(base, *base.FindByMessageID("two@x")), Mail{"two@x"}.Bytes());
    // A base that holds messages is not replaced by a copy.
    EXPECT_EQ(base.BecomeCopyOf(backup, true).error().kind, ErrorKind::Exists);

    // Different messages without a Message-ID are told apart.
    ASSERT_TRUE(base.AddMessage(Mail{"", "abc"}.New()));
    // Both bodies have three letters and the headers are equal, so neither size nor header
    // separates them. Only the contents do, and the restore adds exactly this one message.
    ASSERT_TRUE(backup.AddMessage(Mail{"", "xyz"}.New()));
    EXPECT_EQ(*RestoreBackup(base, &backup, {}), 1);
}

TEST_F(MessageBaseTest, ChoosesWhatUpkeepTakesOut) {
    const auto now = std::chrono::sys_seconds(std::chrono::days(20000));
    // The rows become messages 1 to 7 in this order, from the oldest to the newest.
    const struct {
        const char* id;
        int age;
        std::uint32_t flags;
        const char* body = "text";
    } mails[] = {{"a@x", 30, MessageFlag::Read},     {"b@x", 20, 0},
                 {"b@x", 19, MessageFlag::Read},     {"c@x", 15, MessageFlag::Read | MessageFlag::Parked},
                 {"", 5, MessageFlag::Read, "same"}, {"", 4, MessageFlag::Read, "diff"},
                 {"", 3, MessageFlag::Read, "same"}};
    for (const auto& mail : mails) {
        NewMessage message = Mail{mail.id, mail.body}.New();
        message.flags = mail.flags;
        message.received = now - std::chrono::days(mail.age);
        const std::pair<MessageNumber, std::uint32_t> filed(*base.AddMessage(message),
                                                            ToStoredSeconds(message.received));
        // A purge counts from the filing, which would otherwise be the moment of this test, so it
        // is set to the time of arrival.
        ASSERT_TRUE(SetFilingTimes(files, base.DataFile(), nullptr, {&filed, 1}));
    }
    // Messages 1 to 4 are older than 10 days. 2 is unread and 4 is parked, so 1 and 3 go; with
    // unreadToo 2 goes as well, but 4 still stays.
    EXPECT_THAT(*SelectForPurge(base, {.keepDays = 10}, now), ElementsAre(1, 3));
    EXPECT_THAT(*SelectForPurge(base, {.keepDays = 10, .unreadToo = true}, now), ElementsAre(1, 2, 3));
    // Seven messages are three too many, and the three oldest are 1, 2 and 3. The unread 2 stays,
    // and no newer one is taken in its place.
    EXPECT_THAT(*SelectForPurge(base, {.keepMessages = 4}, now), ElementsAre(1, 3));
    EXPECT_THAT(*SelectForPurge(base, {}, now), IsEmpty());
    EXPECT_THAT(*SelectDuplicates(base), ElementsAre(2, 7)); // the read one of two stays
    // Without their ids the first four mails are equal. 1 stays as the first, 2 and 3 go, and the
    // parked 4 is not listed.
    EXPECT_THAT(*SelectDuplicates(base, {.ignoreMessageId = true}), ElementsAre(2, 3, 7));

    // The one with the user's notes stays, and a mailbox file may have added an empty line.
    NewMessage noted = Mail{"d@x", "text\r\n"}.New(), copy = Mail{"d@x", "text\r\n\r\n"}.New();
    noted.memo = "call back";
    copy.flags = MessageFlag::Read;
    NewMessage other = copy;
    other.memo = "has paid";
    // These become 8 to 11. 9 has no memo and 10 repeats the memo of 8, so both go. 11 has a memo
    // of its own and stays, although its text is the same.
    ASSERT_TRUE(base.AddMessages(std::array{noted, copy, noted, other}));
    EXPECT_THAT(*SelectDuplicates(base), ElementsAre(2, 7, 9, 10));
}

// On a server only the announced size is known, not the text, so messages with the same id count
// as the same only if their sizes agree as well.
TEST_F(MessageBaseTest, OnAServerTheSizeTellsTextsApart) {
    const NewMessage large = Mail{"a@x", std::string(5000, 'a')}.New();
    const auto size = static_cast<std::uint32_t>(*large.raw->Size());
    NewMessage onServer = Mail{"a@x", ""}.New();
    onServer.summarySize = 400; // The attachments were removed.
    onServer.serverId = "1";
    ASSERT_TRUE(base.AddMessage(onServer));
    const DuplicateRules rules{.onServer = true};
    // Collects the present messages anew at each call, since a message is added between the two.
    const auto isPresent = [&] { return *PresentMessages::Of(base, rules)->Has(base, large.raw, {}); };
    EXPECT_FALSE(isPresent());
    onServer.summarySize = size;
    onServer.serverId = "2";
    ASSERT_TRUE(base.AddMessage(onServer));
    EXPECT_TRUE(isPresent());
    // The two stored messages share their id, but one has 400 bytes and the other more than 5000,
    // so neither is a duplicate of the other.
    EXPECT_THAT(*SelectDuplicates(base, rules), IsEmpty());
}

// Three readers go through the first 50 messages again and again, while each round compresses the
// base and another instance adds to it. Every reader must find the same numbers and texts
// throughout, whichever files are in place.
TEST_F(MessageBaseTest, ReadersGoOnWhileTheFilesAreReplaced) {
    ASSERT_TRUE(base.AddMessages(std::vector(50, Mail{"kept@x", std::string(5000, 'k')}.New())));
    const std::string expected = Mail{"kept@x", std::string(5000, 'k')}.Bytes();
    std::atomic<bool> stop = false;
    std::atomic<int> wrong = 0;
    std::vector<std::thread> readers;
    for (int i = 0; i < 3; ++i)
        readers.emplace_back([&] {
            // Each thread has an instance of its own, so they meet at the files and not in one
            // object.
            TUnixMsgBase own(files, base.DataFile());
            while (!stop) {
                for (MessageNumber number = 1; number <= 50; ++number)
                    wrong += TextOf(own, number) != expected;
                int seen = 0;
                // The callback returns false to stop. A row without its id thus ends the pass
                // early, and the count below 50 shows it.
                if (!own.ForEach({}, [&](const MessageRow& row) {
                        return row.Text(MessageField::MessageId).empty() ? false : ++seen > 0;
                    }))
                    ++wrong;
                wrong += seen < 50;
            }
        });
    for (int round = 0; round < 5; ++round) {
        const MessageNumber gone = *base.AddMessage(Mail{"gone@x"}.New());
        // Leaves something to take out, so that compressing has work to do in each round.
        ASSERT_TRUE(base.DeleteMessages({&gone, 1}));
        std::thread writer([&] {
            TUnixMsgBase own(files, base.DataFile());
            // These additions run at the same time as the compressing; none of them may fail or be
            // lost.
            for (int i = 0; i < 5; ++i) wrong += !own.AddMessage(Mail{"late@x"}.New());
        });
        const auto saved = base.Compress();
        EXPECT_TRUE(saved) << saved.error().text;
        writer.join();
    }
    stop = true;
    for (std::thread& reader : readers) reader.join();
    EXPECT_EQ(wrong, 0);
    // The 50 from the start and 5 rounds of 5 late ones make 75; each gone@x was deleted.
    EXPECT_EQ(base.GetCounters()->live, 75);
    EXPECT_TRUE(base.Check()->Whole());
}

TEST_F(MessageBaseTest, AReaderMayStopDuringTheCheckOfTheIndex) {
    ASSERT_TRUE(base.AddMessages(std::vector(3, Mail{"kept@x"}.New())));
    {
        // Works for the reads made while it exists and asks its function whether to stop. This one
        // says yes at once, so the reading ends although the callback wants to go on.
        const StoppableReads stoppable([] { return true; });
        const Status stopped = base.ForEach({}, [](const MessageRow&) { return true; });
        ASSERT_FALSE(stopped);
        EXPECT_EQ(stopped.error().kind, ErrorKind::Cancelled);
    }
    int seen = 0;
    // Having been stopped must leave no trace: the next reading sees all messages, and no notice
    // about a damaged index was given.
    EXPECT_TRUE(base.ForEach({}, [&](const MessageRow&) { return ++seen > 0; }));
    EXPECT_EQ(seen, 3);
    EXPECT_TRUE(TakeNotices().empty());
}

// A large index does not keep the blocks that are only read, so a reader and a writer may both load one.
TEST_F(MessageBaseTest, AReaderOfALargeIndexSeesEachChangeAsAWhole) {
    constexpr int kBlock = IndexFile::kBlockRecords, kBlocks = 150;
    const std::string noFields = TStringContainer().ToBytes();
    auto index = IndexFile::Create(std::make_unique<MemoryFile>());
    ASSERT_TRUE(index);
    std::vector<IndexEntry> entries(kBlock * kBlocks);
    // Numbers begin at 1, while the updates below use positions that begin at 0.
    for (MessageNumber number = 0; IndexEntry & entry : entries) entry = {{.number = ++number}, noFields};
    ASSERT_TRUE((*index)->Append(entries));
    auto file = std::make_unique<MemoryFile>(); // Opened again, the index has no blocks in memory.
    // Copies in pieces of 1 MiB. Each string is cut to the bytes really read, so the last, shorter
    // piece adds no zeros.
    for (std::uint64_t at = 0; at < (*index)->Size();) {
        std::string bytes(1 << 20, '\0');
        bytes.resize(*(*index)->ReadAt(at, bytes.data(), bytes.size()));
        ASSERT_TRUE(file->WriteAt(at, bytes));
        at += bytes.size();
    }
    const auto opened = IndexFile::Open(std::move(file));
    ASSERT_TRUE(opened);

    std::atomic<bool> isDone = false;
    // A jthread joins when it is destroyed, so an assertion that leaves the test early still waits
    // for the writer before the data it uses is gone.
    const std::jthread writer([&] {
        std::vector<IndexUpdate> updates;
        for (int block = 0; block < kBlocks; ++block) {
            updates.clear();
            for (int i = block * kBlock; i < (block + 1) * kBlock; ++i) {
                entries[i].record.flags = MessageFlag::Read;
                updates.push_back({i, entries[i].record});
            }
            EXPECT_TRUE((*opened)->Update(updates));
        }
        isDone = true;
    });
    for (bool isLast = false; !isLast;) {
        // Read before the pass begins. A pass that starts after the writer has finished must find
        // every block changed, and only then may the loop end.
        isLast = isDone;
        for (int first = 0; first < kBlock * kBlocks; first += kBlock) {
            const auto records = (*opened)->Range(first, kBlock);
            ASSERT_TRUE(records);
            const auto read = std::ranges::count(*records, MessageFlag::Read, &MessageRecord::flags);
            // One update changes a whole block, so a reader sees all its records changed or none.
            // Any count in between is half a change, and 0 in the last pass is a lost one.
            ASSERT_TRUE(read == kBlock || (read == 0 && !isLast)) << first;
        }
    }
}

// Two instances with separate file objects behave like two programs on one folder. Writers wait
// for the lock file, readers do not.
TEST_F(MessageBaseTest, InstancesTakeTurns) {
    PlainFiles othersFiles;
    TUnixMsgBase own(plain, folder / "MESSAGES.TBB"), others(othersFiles, own.DataFile());
    ASSERT_TRUE(others.AddMessage(Mail{"one@x"}.New()));
    // The test holds the lock itself, so a writer has to wait until it is released, while the
    // count that follows must still return.
    auto lock = platform::FileLock::Take(folder / "MESSAGES.LCK");
    ASSERT_TRUE(lock);
    EXPECT_EQ(*own.Count(), 1);

    // Watches for the lock file being closed, which shows that the writer has tried it. The watch
    // is set up before the writer starts, so its first attempt cannot be missed.
    const int notices = ::inotify_init1(IN_CLOEXEC);
    ::inotify_add_watch(notices, (folder / "MESSAGES.LCK").c_str(), IN_CLOSE);
    Result<MessageNumber> added = 0;
    std::thread writer([&] { added = own.AddMessage(Mail{"two@x"}.New()); });
    pollfd tried{notices, POLLIN, 0};
    EXPECT_EQ(::poll(&tried, 1, 60'000), 1); // The writer has found the lock taken.
    ::close(notices);
    fs::last_write_time(own.DataFile(), fs::file_time_type::clock::now()); // as if the other one wrote
    EXPECT_EQ(*own.Count(), 1); // does not wait for the writer, who waits for the lock
    {
        // Moves the lock into a variable that ends with this block, which releases it and lets the
        // writer go on.
        const auto dropped = std::move(*lock);
    }
    writer.join();
    ASSERT_TRUE(added) << added.error().text;
    EXPECT_EQ(*others.Count(), 2);

    // Within a batch an instance may rely on what it has already read. The count before the other
    // one writes fills that knowledge, so the next number would be too low if writing relied on it
    // as well.
    const ReadBatch batch;
    EXPECT_EQ(*own.Count(), 2);
    const MessageNumber theirs = *others.AddMessage(Mail{"three@x"}.New());
    EXPECT_GT(*own.AddMessage(Mail{"four@x"}.New()),
              theirs); // Writing looks at the files in spite of the batch.
    EXPECT_EQ(*own.Count(), 4);
}

// Covers names with a comma in them, a continued line, a second kind of recipient line and a body
// line that looks like a header but must not be read as one.
TEST_F(MessageBaseTest, GivesAddressListsFromTheHeaderOrTheIndex) {
    NewMessage message = NewMessage::FromBytes(
        "From: \"Roe, Ed\" <e@x>\r\nTo: \"Doe, Ann\" <a@x>,\r\n b@x\r\nApparently-To: c@x\r\nList-Post: "
        "<mailto:l@x>\r\n"
        "X-JOX-FILES: one\r\nX-JOX-FILES: two\r\n\r\nTo: text@x\r\n");
    message.withoutLocalFiles = false;
    const auto whole = *base.GetMessage(*base.AddMessage(message));
    EXPECT_EQ(whole->Get(MessageField::ExternalFiles), "one,two");
    // A name with a comma needs its quotes in a list, where commas separate the entries, but not
    // when it stands alone as the sender. b@x and c@x have no name and appear as addresses.
    EXPECT_EQ(whole->SenderName() + ": " + whole->RecipientNames(), "Roe, Ed: \"Doe, Ann\", b@x, c@x");
    const AddressLists lists = *GetAddressLists(base, *whole);
    EXPECT_EQ(lists[AddressListKind::To], "\"Doe, Ann\" <a@x>, b@x, c@x");
    EXPECT_EQ(lists[AddressListKind::ListPost], "<mailto:l@x>");
    // Added again as a summary, the message has no whole text, so its lists have to come from the
    // index.
    message.summarySize = 500;
    const auto summary = *base.GetMessage(*base.AddMessage(message));
    EXPECT_THAT((*GetAddressLists(base, *summary))[AddressListKind::To],
                testing::StartsWith("\"Doe, Ann\" <a@x>, b@x"));
}

}
}
