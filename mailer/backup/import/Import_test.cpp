/*
 * Checks the readers of foreign mailboxes from end to end: a test writes files into a source
 * directory, runs a reader through a real ImportSink into a folder of a test store, and compares
 * the stored texts, flags, times and the report. The fixture holds one ImportReport that goes on
 * over several Run calls, as in an import of several mailboxes. ImportWith lets one processor find
 * its mailboxes and gives them to ImportAll, which walks down their tree. The Outlook tests use a
 * store in memory and a data file instead.
 */
#include <gmock/gmock.h>

#include <fstream>

#include "backup/import/OldBases.h"
#include "backup/import/OutlookExpress.h"
#include "backup/import/Processors.h"
#include "backup/import/UnixMailbox.h"
#include "backup/mapi/TestMessage.h"
#include "core/Ascii.h"
#include "core/ByteReader.h"
#include "core/LocalTime.h"
#include "message/rfc822/Message.h"
#include "support/TestStore.h"

namespace mailer::backup {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono;
using testing::ElementsAre;
using testing::HasSubstr;

// It names no zone, and the tests expect its time as local time.
const std::string kFrom = "From ann@x.org Tue Mar  3 10:15:20 2020\n";

std::string Numbers(std::initializer_list<std::uint32_t> numbers) {
    std::string bytes;
    for (const std::uint32_t number : numbers) ByteWriter(bytes).U32(number);
    return bytes;
}

struct Import : TestStore {
    TestFolder source;
    // Run adds to it and does not clear it, so a test that means a second import assigns `{}`
    // first.
    ImportReport report;

    fs::path Put(const std::string& name, const std::string& bytes) {
        fs::create_directories((source / name).parent_path());
        // The stream is a temporary and closes at the end of the statement, so the file is
        // complete when Put returns. Binary mode keeps "\n" from becoming "\r\n" on Windows.
        std::ofstream(source / name, std::ios::binary) << bytes;
        return source / name;
    }
    void Run(const std::function<Status(ImportSink&)>& read, std::string_view folder = "In") {
        // "box" turns up in the texts of problems and in the names of kept files. The expected
        // success means that there was no fatal error; damaged messages do not prevent it.
        EXPECT_TRUE(ImportSink(ActionRegistry::Local(), Folder(folder).Handle(), "box", report).Run(read));
    }
    std::vector<std::string> Texts(std::string_view folder = "In") {
        std::vector<std::string> texts;
        FolderBase base = Folder(folder).Handle()->OpenBase();
        EXPECT_TRUE(base->ForEach({}, [&](const MessageRow& row) {
            texts.push_back(*base->FindBody(row.Record().number)->Bytes());
            return true;
        }));
        return texts;
    }
    MessageRecord RecordOf(MessageNumber number) {
        return *Folder("In").Handle()->OpenBase()->GetRecord(number);
    }

    // Imports everything and returns "path=count" for each mailbox.
    std::vector<std::string> ImportAll(const ImportFolders& folders, const std::string& above = {}) {
        std::vector<std::string> lines;
        for (const TImportFolder& folder : folders) {
            const std::string path = above + "\\" + folder.name;
            if (folder.import) {
                Run(folder.import, path);
                // Counts what the folder holds after the run, so a folder that is filled twice
                // shows the sum.
                lines.push_back(path + "=" + std::to_string(Texts(path).size()));
            }
            // Children follow their parent, depth first, and the expected lists rely on this
            // order.
            for (const std::string& line : ImportAll(folder.children, path)) lines.push_back(line);
        }
        return lines;
    }
    std::vector<std::string> ImportWith(std::size_t processor, const fs::path& place) {
        FoundMailboxes found;
        // The index follows the order of ImportProcessors(), so a new entry in its middle shifts
        // the numbers in the tests.
        ImportProcessors()[processor].read(place, found);
        return ImportAll(found.folders);
    }
};

TEST(FromLine, OnlyARealSeparatorCounts) {
    // In the second and third case no empty line comes before, and the line below decides:
    // "Subject: x" makes a separator, "more text" does not. After an empty line a dated line
    // passes even above plain text, while prose such as "came this long answer" is refused even
    // above a header field.
    const struct {
        const char* line;
        bool afterEmptyLine;
        const char* next;
        bool separates;
    } kCases[] = {{"From - Tue Mar  3 10:15:20 2020", true, "text", true},
                  {"From a@b Tue Mar 3 2020 10:15 +0100", false, "Subject: x", true},
                  {"From a@b Tue Mar  3 10:15:20 2020", false, "more text", false},
                  {"From a@b 3 Mar 69 xx", true, "Subject: x", true},
                  {"From a@b came this long answer", true, "Subject: x", false},
                  {"From a@b we heard on 3 March 2020 at 10:15", true, "that it works", false},
                  {"From <>", true, "Subject: x", true},
                  {"From ", true, "Subject: x", true},
                  {"From here on", true, "Note: x", false}};
    for (const auto& each : kCases)
        EXPECT_EQ(IsFromLine(each.line, each.afterEmptyLine, each.next), each.separates) << each.line;
    // The two-digit year 69 is read as 2069.
    EXPECT_EQ(GetUMboxDateEx("From a@b 3 Mar 69 1:2:3", {}).time, FromLocal(2069y / 3 / 3, 1h + 2min + 3s));
    // There is no 30 February, so no time comes back, rather than one moved into March.
    EXPECT_EQ(GetUMboxDateEx("From a@b Feb 30 1:2:3 1970", {}).time, std::nullopt);
}

TEST_F(Import, SplitsAMailboxAndKeepsWhatIsNoMessage) {
    // 5 MiB is above the 4 MiB that the sink keeps in memory, so this message goes through a
    // temporary file.
    const std::string large(5 << 20, 'x');
    // The stray text before the first separator is item 1 and becomes the failure. The two real
    // messages follow as items 2 and 3, but get the numbers 1 and 2 in the folder.
    const fs::path file =
        Put("box", "stray text\n\n" + kFrom +
                       "A: 1\n\n>From here\n>>From there\n\nFrom a@b came this long answer\n\n" + kFrom +
                       "X-Mozilla-Status: 0004\n\n" + large);
    Run([&](ImportSink& sink) { return ImportUnixMailbox(file, true, sink); });
    ASSERT_EQ(Texts().size(), 2u);
    // One ">" is taken off a quoted "From" line, so ">>From there" keeps one. The unquoted prose
    // line stays in the text and does not split the message.
    EXPECT_EQ(Texts()[0], "A: 1\r\n\r\nFrom here\r\n>From there\r\n\r\nFrom a@b came this long answer\r\n");
    EXPECT_TRUE(Texts()[1].ends_with("\r\n" + large + "\r\n"));
    EXPECT_EQ(TimeOf(RecordOf(1).received), FromLocal(2020y / 3 / 3, 10h + 15min + 20s));
    EXPECT_FALSE(RecordOf(1).Unread());
    // The status 0004 flags the message and leaves it unread.
    EXPECT_TRUE(RecordOf(2).Unread() && RecordOf(2).Is(MessageFlag::Flagged));
    EXPECT_EQ(report.failed, 1u);
    EXPECT_THAT(report.ToText(), HasSubstr("box, message 1: "));
    // The name is made of the source and the position. The kept text has the line ends of a stored
    // message.
    EXPECT_EQ(*test.files.Read(report.keptIn / "box-1.esg"), "stray text\r\n\r\n");
}

TEST_F(Import, AMailboxKeepsWhatWasReadAnsweredAndFlagged) {
    // The "Status: R" of the second message is below its empty line and belongs to the text. Its
    // header says just "O", so it stays unread.
    const fs::path file =
        Put("box", kFrom + "Status: RO\nX-Status: AF\n\ntext\n\n" + kFrom + "Status: O\n\nStatus: R\n\n");
    Run([&](ImportSink& sink) { return ImportUnixMailbox(file, false, sink); });
    const MessageRecord first = RecordOf(1);
    EXPECT_TRUE(!first.Unread() && first.Is(MessageFlag::Replied) && first.Is(MessageFlag::Flagged));
    EXPECT_TRUE(RecordOf(2).Unread());
}

TEST_F(Import, OldMailKeepsTheTimeOfItsArrival) {
    const std::string moved = "From - Mon Dec 28 23:00:00 2026\n",
                      date = "Date: Tue, 3 Mar 2020 09:00:00 +0000\n", odd = "Received: from a by b\n",
                      received =
                          "Received: from a by b\n with SMTP; Tue, 3 Mar 2020 10:15:20 +0100 (CET)\n"
                          "Received: from c by a; Tue, 3 Mar 2020 01:00:00 +0000\n";
    // 10:15:20 at +0100 is 09:15:20 in UTC.
    const sys_seconds arrival = sys_days(2020y / 3 / 3) + 9h + 15min + 20s,
                      sent = sys_days(2020y / 3 / 3) + 9h;
    // After "From -", the topmost Received field with a date wins, then Date, and the line's own
    // time is the last resort. After a line with a sender, that line's time beats Date. A line
    // without a time leaves the choice to Date.
    const struct {
        std::string text;
        sys_seconds expected;
    } kCases[] = {{moved + date + received, arrival},
                  {moved + odd + date, sent},
                  {moved + "A: 1\n", FromLocal(2026y / 12 / 28, 23h)},
                  {"From <>\n" + date, sent},
                  {kFrom + date, FromLocal(2020y / 3 / 3, 10h + 15min + 20s)}};
    std::string mailbox;
    for (const auto& each : kCases) mailbox += each.text + "\ntext\n\n";
    const fs::path file = Put("box", mailbox);
    Run([&](ImportSink& sink) { return ImportUnixMailbox(file, false, sink); });
    // The mailbox holds the cases in order, so case i is record i + 1.
    for (std::uint32_t i = 0; i < std::size(kCases); ++i)
        EXPECT_EQ(TimeOf(RecordOf(i + 1).received), kCases[i].expected) << kCases[i].text;
}

TEST_F(Import, OnlyWhatTheFolderHadBeforeIsSkipped) {
    const auto message = [](int number, const std::string& text) {
        return "From - Mon Dec 28 23:00:00 2026\nMessage-ID: <" + std::to_string(number) +
               "@x.org>\nSubject: Plans\n\n" + text + "\n\n";
    };
    const std::string twins = message(1, "one") + message(1, "one");
    const fs::path first = Put("first", twins + message(2, "two")),
                   again = Put("again", twins + message(2, "two, but longer") + message(3, "three"));
    const auto import = [&](const fs::path& file) {
        Run([&](ImportSink& sink) { return ImportUnixMailbox(file, false, sink); });
    };
    import(first);
    import(first); // Two mailboxes of one import.
    // Three messages, twice, with the twins kept both times. The second run shares the report,
    // whose list of present messages dates from before the first.
    EXPECT_EQ(Texts().size(), 6u);
    EXPECT_EQ(report.skipped, 0u);
    report = {};
    import(again);
    // The twins are skipped. The longer "two" is stored although its Message-ID is known, and
    // "three" is new: 6 + 2 = 8.
    EXPECT_EQ(Texts().size(), 8u);
    EXPECT_EQ(report.skipped, 2u);

    // A copy without its text must not keep the message out.
    NewMessage notice =
        NewMessage::FromBytes("Message-ID: <4@x.org>\r\nDate: Tue, 3 Mar 2020 09:00:00 +0000\r\n\r\n");
    notice.summarySize = 1000;
    ASSERT_TRUE(Folder("In").Handle()->OpenBase()->AddMessage(notice));
    // Without this the test would prove nothing: the report keeps the folder's list, and the old
    // one does not know the notice just added.
    report = {};
    import(Put("large", kFrom + "Message-ID: <4@x.org>\nDate: Tue, 3 Mar 2020 09:00:00 +0000\n\ntext\n"));
    EXPECT_EQ(report.stored.size(), 1u);
}

TEST_F(Import, AFolderThatTakesNothingIsNotASuccess) {
    const Ref<FolderHandle> folder = Folder("Gone").Handle();
    ASSERT_TRUE(Folders().Remove(Folder("Gone")));
    // One message does not fill a batch, so the refusal shows when Run stores the last batch,
    // after the reader has ended.
    const fs::path file = Put("box", kFrom + "A: 1\n");
    EXPECT_FALSE(ImportSink(ActionRegistry::Local(), folder, "box", report).Run([&](ImportSink& sink) {
        return ImportUnixMailbox(file, false, sink);
    }));
}

TEST_F(Import, FindsAThunderbirdProfileInItsSnapPlace) {
    const std::string base = "snap/thunderbird/common/.thunderbird/",
                      mail = base + "a.default/mail/Local Folders/";
    Put(base + "profiles.ini", "[Profile0]\nIsRelative=1\nPath=a.default\n");
    // The second message, with the status 0009, is not stored, hence "Inbox=1" below.
    Put(mail + "Inbox", kFrom + "A: 1\n\n" + kFrom + "X-Mozilla-Status: 0009\n\n");
    // An empty file is still a mailbox and gives "Old=0". The .MSF file beside it must not become
    // another one.
    Put(mail + "Inbox.sbd/Old", "");
    Put(mail + "Inbox.sbd/Old.MSF", "");
    // Maildir puts the flags after ":2," in the file's name, where S means seen. The message in
    // "new" is read by its Mozilla status, so none is left unread.
    Put(mail + "Files/cur/1:2,FS", "Date: Tue, 3 Mar 2020 10:15:20 +0000\n\n");
    Put(mail + "Files/new/2", kFrom + "X-Mozilla-Status: 0001\n\n");
    Put(mail + "msgFilterRules.dat", "version=9");
    // The link leads back to the directory that holds Inbox.sbd, so a search that followed it
    // would go round without end.
    fs::create_directory_symlink("..", source / (mail + "Inbox.sbd/Old.sbd"));
    EXPECT_THAT(ImportAll(ImportProcessors()[0].FindMailboxes(source.Path()).folders),
                ElementsAre("\\Mozilla Thunderbird\\Local Folders\\Files=2",
                            "\\Mozilla Thunderbird\\Local Folders\\Inbox=1",
                            "\\Mozilla Thunderbird\\Local Folders\\Inbox\\Old=0"));
    TMailFolder& files = Folder("Mozilla Thunderbird\\Local Folders\\Files");
    EXPECT_EQ(files.GetCounts().unread, 0);
    EXPECT_EQ(TimeOf(files.Handle()->OpenBase()->GetRecord(1)->received),
              sys_days(2020y / 3 / 3) + 10h + 15min + 20s);
}

TEST_F(Import, EudoraAttachesOnlyFilesOfItsAttachmentDirectory) {
    // Lies outside the attachment directory. The mailbox tries to reach it through a link and by
    // its full path.
    const fs::path secret = Put("secret.txt", "secret");
    Put("eudora/Attach/Plan.TXT", "the plan");
    fs::create_symlink(secret, source / "eudora/Attach/link.txt");
    // "Loop" names its own directory. It must neither be followed for ever nor appear in the
    // result.
    Put("eudora/DESCMAP.PCE", "Work,work.fol,F,N\nLoop,.,F,N\n");
    Put("eudora/Work.fol/descmap.pce", "In,In.mbx,S,N\n");
    const std::string from = "From ???@??? Tue Mar 03 10:15:20 2020\n";
    // The case of "plan.txt" differs from the file on disk, and its directory does not exist here.
    // No line break comes between "Bye" and the next separator, which must split the mailbox all
    // the same.
    Put("eudora/Work.fol/in.mbx", from + "Content-Type: multipart/mixed; boundary=b\n\nHello\n" +
                                      "Attachment Converted: \"C:\\Eudora\\attach\\plan.txt\"\n" +
                                      "Attachment Converted: \"link.txt\"\nAttachment Converted: \"" +
                                      secret.string() + "\"\nBye" + from + "A: 2\n");
    EXPECT_THAT(ImportWith(1, source / "eudora"), ElementsAre("\\Work\\In=2"));
    const TRFCMessage message = ParseRFCMessage(Texts("Work\\In")[0]);
    // The text and the plan. The lines of the link and of the secret stay in the text, as neither
    // file is attached.
    ASSERT_EQ(message.Root().GetPartCount(), 2u);
    EXPECT_THAT(*ReadAll(*message.Root().GetPart(0).Body()), testing::EndsWith("Bye\r\n"));
    EXPECT_EQ(*ReadAll(*message.Root().GetPart(1).Body()), "the plan");
}

TEST_F(Import, ReadsBothLayoutsOfPegasus) {
    // Seven letters and 121 zero bytes make a head of 128 bytes. The byte 0x1A ends a message.
    const std::string folder = std::string("Letters").append(121, '\0') +
                               "A: 1\r\n\r\none\x1A"
                               "A: 2\r\n\x1A";
    Put("PMAIL.USR", "Y;NEW;Administrator\nN;OLD\n");
    // The lines name their parents by id: FOL1 is in Tray, and Tray in "My mailbox", which the
    // expected path leaves out. The comma inside the quoted "A, B" must not split the field.
    Put("new/hierarch.pm",
        "2,1,\"1:My\",\"\",\"My mailbox\"\n1,0,\"2:T\",\"1:My\",\"Tray\"\n0,0,\"3:4:FOL1\",\"2:T\",\"A, "
        "B\"\n");
    Put("new/fol1.pmm", folder);
    Put("old/pmail.ini", "[Pegasus Mail for Windows - Run Info]\nProgram version = v2.54\n");
    // The list also names itself, which must not send the reader round in circles, and gives the
    // folder file a path that does not exist here.
    Put("old/MAIN.PMT", "Main\n\nC:\\PMAIL\\MAIL\\OLD\\FOL2.PMM\nmain.pmt\n");
    Put("old/fol2.pmm", folder);
    EXPECT_THAT(ImportWith(2, source.Path()),
                ElementsAre("\\User new\\Tray\\A, B=2", "\\User old\\Letters=2"));
    EXPECT_THAT(Texts("User old\\Letters"), ElementsAre("A: 1\r\n\r\none\r\n", "A: 2\r\n"));
}

TEST_F(Import, AnMbxFileIsReadPastADamagedRecord) {
    // Four numbers of 4 bytes and 8 bytes of text make the stated 24. The message is the first 6
    // of the 8, "A: 1\r\n", and two blanks fill up the rest.
    const std::string record = Numbers({0x7F007F00, 0, 24, 6}) + "A: 1\r\n  ";
    // The middle record claims sizes near 4 GiB, so its length cannot lead to the next record,
    // which must be found all the same.
    Put("Inbox.mbx",
        std::string("JMF6").append(80, '\0') + record + Numbers({0x7F007F00, 0, ~0u, ~0u - 1}) + record);
    EXPECT_THAT(ImportWith(8, source.Path()), ElementsAre("\\Inbox=2"));
    EXPECT_THAT(report.ToText(), HasSubstr("damaged"));
}

TEST_F(Import, ADbxStoreSurvivesCyclesAndNamesTheBrokenMessage) {
    const auto dbx = [](const std::map<std::size_t, std::string>& pieces) {
        std::string bytes(2000, '\0');
        bytes.replace(48, 4, Numbers({200})).replace(196, 4, Numbers({2}));
        // The node at 200 holds the offsets 300 and 400 of its entries and also its own, so a
        // reader that followed it again and again would not end.
        bytes.replace(200, 48, Numbers({200, 0, 200, 0, 2 << 8, 0, 300, 200, 0, 400, 0, 0}));
        for (const auto& [at, piece] : pieces) bytes.replace(at, piece.size(), piece);
        return bytes;
    };
    using namespace std::string_literals;
    Put("Folders.dbx",
        dbx({{300, Numbers({300, 24, 4 << 16, 0x180, 0x081, 0x002, 0x403}) + "Top\0"s},
             {400, Numbers({400, 26, 4 << 16, 0x280, 0x181, 0x002, 0x403}) + "Sub\0s.dbx\0"s}}));
    // The first message is a chain of two blocks: 500 holds "A: 1" and leads to 600, which holds
    // "\r\n" and ends it. Block 700 of the second leads to itself, so that message is reported
    // instead of stored.
    Put("S.DBX", dbx({{300, Numbers({300, 8, 2 << 16, 0x8081, 500 << 8 | 0x84})},
                      {400, Numbers({400, 4, 1 << 16, 700 << 8 | 0x84})},
                      {500, Numbers({500, 0, 4, 600}) + "A: 1"},
                      {600, Numbers({600, 0, 2, 0}) + "\r\n"},
                      {700, Numbers({700, 0, 4, 700}) + "A: 2"}}));
    EXPECT_THAT(ImportWith(6, source.Path()), ElementsAre("\\Top=0", "\\Top\\Sub=1"));
    EXPECT_THAT(Texts("Top\\Sub"), ElementsAre("A: 1\r\n"));
    EXPECT_EQ(Folder("Top\\Sub").GetCounts().unread, 0);
    EXPECT_THAT(report.problems, ElementsAre(HasSubstr("message 2")));
}

TEST_F(Import, AnOldBaseIsUnscrambledWithAnyKeyAndItsCycleEnds) {
    for (const char key : {'\0', '\x07', '\xC3'}) {
        // Joining 16 empty strings gives 15 line ends, so the number is on the sixteenth line.
        // 43893.5 days after 30 December 1899 is noon on 3 March 2020, the time expected below.
        const std::string block = "R" + Join(std::vector<std::string>(16), "\r\n") + "43893.5\r\n";
        std::string record = block + "A: 1\r\n\r\ntext\r\n";
        // The key 0 leaves the record plain. ImportOldMessageBase is not told the key.
        for (char& c : record) c ^= key;
        const auto size = [](const std::string& text) { return std::uint32_t(text.size()); };
        const auto stored = [&](std::uint32_t next) {
            return Numbers({next, 0, 0x19044091, 0, size(record), size(block)}) + '\0' + Numbers({0x10}) +
                   record;
        };
        // After a head of 64 bytes, the first message links to the second and the second back to
        // 64. A link takes four bytes whatever its value, so size(stored(0)) is the right
        // distance.
        const fs::path file =
            Put("a.msb", Numbers({64}).append(60, '\0') + stored(64 + size(stored(0))) + stored(64));
        Run([&](ImportSink& sink) { return ImportOldMessageBase(file, sink); });
    }
    // Two messages for each of the three keys. The equal texts are not skipped, as the runs share
    // one report.
    EXPECT_EQ(Texts(), std::vector<std::string>(6, "A: 1\r\n\r\ntext\r\n"));
    EXPECT_EQ(RecordOf(1).flags & 0xFF, MessageFlag::Read | MessageFlag::Replied);
    EXPECT_EQ(TimeOf(RecordOf(1).received), FromLocal(2020y / 3 / 3, 12h));
    EXPECT_EQ(report.problems.size(), 3u);
    // Cuts "text\r\n" off the second message, whose stated size now reaches past the end of the
    // file. The first is still imported: 6 + 1 = 7.
    fs::resize_file(source / "a.msb", fs::file_size(source / "a.msb") - 6);
    Run([&](ImportSink& sink) { return ImportOldMessageBase(source / "a.msb", sink); });
    EXPECT_EQ(Texts().size(), 7u);
    EXPECT_THAT(report.problems.back(), HasSubstr("message 2"));
}

// A store whose root has the subfolder "contacts". Both list the same items.
struct OutlookStore : mapi::MemoryObject<mapi::Store> {
    struct Ids : mapi::Table {
        mapi::Rows rows;
        Status SetColumns(const mapi::Columns&) override { return {}; }
        // Hands over all rows whatever the count, and none the next time, which tells the caller
        // that the table has ended.
        Result<mapi::Rows> QueryRows(std::size_t) override { return std::exchange(rows, {}); }
    };
    struct Folder : mapi::MemoryObject<mapi::Folder> {
        std::map<std::string, std::shared_ptr<mapi::MemoryMessage>> items;
        Result<std::unique_ptr<mapi::Table>> GetHierarchyTable() override {
            auto table = std::make_unique<Ids>();
            // The root has no props and lists the subfolder. OpenFolder gives "contacts" a
            // ContainerClass, so that folder lists none and the walk down ends.
            if (props.values.empty()) table->rows.push_back({{{mapi::Prop::EntryId, "contacts"}}});
            return table;
        }
        Result<std::unique_ptr<mapi::Table>> GetContentsTable() override {
            auto table = std::make_unique<Ids>();
            for (const auto& item : items) table->rows.push_back({{{mapi::Prop::EntryId, item.first}}});
            return table;
        }
        Result<std::shared_ptr<mapi::Message>> OpenMessage(const mapi::EntryId& id) override {
            return items[id];
        }
    } root;

    Result<std::shared_ptr<mapi::Folder>> OpenFolder(const mapi::EntryId& id) override {
        // A copy of the root, but its items are shared pointers, so both folders lead to the same
        // messages.
        const auto folder = std::make_shared<Folder>(root);
        if (!id.empty()) folder->props.Set(mapi::Prop::ContainerClass, "IPF.Contact");
        return folder;
    }
};

TEST_F(Import, OutlookReportsALostAttachmentAndYieldsContacts) {
    using mapi::Prop;
    const auto store = std::make_shared<OutlookStore>();
    auto &mail = store->root.items["1"], &contact = store->root.items["2"];
    (mail = std::make_shared<mapi::MemoryMessage>())->props = {
        {{Prop::MessageClass, "IPM.Note"}, {Prop::Body, "text"}}};
    // Makes the attachment's data unreadable. That must cost the attachment, not the message.
    mail->failing = Prop::AttachData;
    ASSERT_TRUE(mail->CreateAttach());
    (contact = std::make_shared<mapi::MemoryMessage>())->props = {{{Prop::MessageClass, "IPM.Contact"},
                                                                   {Prop::DisplayName, "Bob"},
                                                                   {mapi::NamedProp(0x8083), "bob@x.org"}}};

    const TMyMsOutlook outlook(store, "file");
    EXPECT_THAT(ImportAll({outlook.Folders()}), ElementsAre("\\file=1"));
    // The contact among the mail is skipped as an item that is not mail.
    EXPECT_EQ(report.skipped, 1u);
    EXPECT_THAT(report.problems, ElementsAre(HasSubstr("without its attachments")));
    EXPECT_EQ(outlook.ReadContacts().at(0).GetNameAndAddress(), "Bob <bob@x.org>");
}

TEST_F(Import, ReadsAnOutlookDataFile) {
    FoundMailboxes found;
    ImportProcessors()[7].read(TestData("outlook.pst"), found);
    EXPECT_THAT(ImportAll(found.folders), ElementsAre("\\Old mail=0", "\\Old mail\\Inbox=2"));
    EXPECT_EQ(Folder("Old mail\\Inbox").GetCounts().unread, 1);
    const TRFCMessage message = ParseRFCMessage(Texts("Old mail\\Inbox")[0]);
    EXPECT_EQ(message.Headers().Subject(), "Gr\u00FC\u00DFe");
    EXPECT_EQ(message.Headers().Raw("CC"), "Cy <cy@x.org>");
    // Part 1 is a multipart of its own that holds the attached files.
    const TRFCMessagePart files = message.Root().GetPart(1);
    EXPECT_EQ(*ReadAll(*files.GetPart(0).Body()), "the plan");
    EXPECT_EQ(ReadAll(*files.GetPart(1).Body())->size(), 256u);
    EXPECT_THAT(Texts("Old mail\\Inbox")[1], HasSubstr("Subject: Re: Two\r\n"));
    EXPECT_EQ(TimeOf(Folder("Old mail\\Inbox").Handle()->OpenBase()->GetRecord(2)->received),
              sys_days(2020y / 3 / 3) + 10h + 15min + 20s);
    EXPECT_EQ(found.outlookStores.at(0).ReadContacts().at(0).GetNameAndAddress(), "Eva <eva@x.org>");
}

TEST_F(Import, ABaseIsCopiedWithItsTagsAndLeftAsItIs) {
    PlainFiles plain;
    NewMessage message = NewMessage::FromBytes("A: 1\r\n");
    message.tags = "work";
    ASSERT_TRUE(TUnixMsgBase(plain, source / "made/MESSAGES.KVB").AddMessage(message));
    // Copies the two files away, so that "old" holds nothing else when the import begins.
    for (const std::string name : {"MESSAGES.KVB", "MESSAGES.KVN"})
        Put("old/" + name, *plain.Read(source / ("made/" + name)));
    Run([&](ImportSink& sink) { return CopyMessageBase(source / "old/MESSAGES.KVB", sink); });
    EXPECT_EQ((*Folder("In").Handle()->OpenBase()->GetMessage(1))->Get(MessageField::Tags), "work");
    // The same two files as before, so the import has left nothing behind in the source directory.
    EXPECT_EQ(std::distance(fs::directory_iterator(source / "old"), {}), 2);
}

}
}
