/*
 * Tests virus checking at two levels. The lower one parses hand-built messages and gives them to
 * AVCheckMessageStream or AVCureMessageStream with a list of checkers: the sample checker, a stub
 * with a fixed answer, or libraries copied into the test folder. The upper one drives an AntiVirus
 * object through settings, fetched and outgoing mail, attachments and folder checks. There the
 * settings come first, as they decide what becomes of the mail that follows. Verdict codes run
 * through it all: positive is infected, zero is clean and negative is a failure or a lack of
 * checkers.
 */
#include "plugins/antivirus/AntiVirus.h"

#include <fstream>

#include "PluginFixture.h"
#include "core/Ascii.h"
#include "plugins/antivirus/FolderCheck.h"
#include "plugins/antivirus/LibraryChecker.h"
#include "support/net/ServerProcess.h"

namespace mailer::plugins {
namespace {

using Action = TAVSettings::Action;

std::string Uuencoded(const std::string& bytes) {
    return EncodeTransfer(TransferEncoding::Uuencode, bytes, {.fileName = "old.bin"});
}

// Every place where a file can be, around other content.
std::vector<std::string> Hidings(const std::string& file) {
    // The harmless block comes first, so code that stops at the first uuencoded block misses the
    // file. The words around the blocks show whether the text outside them is kept.
    const std::string text =
        "\r\nBefore\r\n" + Uuencoded("harmless") + "Between\r\n" + Uuencoded(file) + "After";
    const std::string attached = Mixed({"\r\nInner", FilePart("a.bin", file)}, "inner");
    // Tests pick results by position: 0 is the plain attachment, 2 is the uuencoded text in a
    // multipart message and 7 is a message that is itself the file. New cases belong at the end.
    return {Mixed({"\r\nText", FilePart("a.bin", file), FilePart("b.bin", "harmless")}),
            Mixed({"Content-Type: message/rfc822\r\n\r\n" + attached, "\r\nText"}),
            Mixed({text, FilePart("b.bin", "harmless")}),
            ReplaceAll("Subject: Unix\r\n" + text, "\r\n", "\n"),
            "Subject: Indented\r\n\r\nBefore\r\n  " + Uuencoded(file),
            "Subject: Encoded\r\nContent-Transfer-Encoding: base64\r\n\r\n" +
                EncodeTransfer(TransferEncoding::Base64, text),
            "Subject: Old\r\nContent-Type: application/x-old\r\nContent-Transfer-Encoding: x-uuencode\r\n" +
                std::string("\r\nNote\r\n") + Uuencoded(file),
            "Subject: Alone\r\n" + FilePart("a.bin", file)};
}

// Gives every check and cure the same answer.
class Stubborn final : public TAVChecker {
public:
    explicit Stubborn(kvx::Int code) : code_(code) {}
    std::string_view GetClassName() const override { return "Stubborn"; }
    std::string GetName() const override { return {}; }
    std::string GetVersion() const override { return {}; }
    // The report is filled even for code 0, so a test can see that the report of a clean verdict
    // is dropped.
    Verdict CheckDataStream(const DataRef&, const std::string&) const override {
        return {code_, "code " + std::to_string(code_)};
    }
    // The data comes back unchanged whatever the code, so code 1 stands for a cure that did not
    // work.
    Verdict CureDataStream(const DataRef& data, const std::string&, DataRef& cured) const override {
        return cured = data, Verdict{code_};
    }

private:
    const kvx::Int code_;
};

struct VirusCheck : PluginFixture {
    const Checkers sample{std::make_shared<TSampleAVChecker>()};
    // Optional, so that a test can emplace a new object and load the saved settings, as at a
    // program start. The hook is registered in SetUp alone, and tests that emplace again check
    // messages directly instead of fetching.
    std::optional<AntiVirus> antiVirus;

    void SetUp() override {
        PluginFixture::SetUp();
        antiVirus.emplace(help).RegisterStoreHook(actions.Arrivals());
    }
    // Starts from the current settings, so that fields not set here, such as notifyTemplate, keep
    // their values. A failed ASSERT_TRUE leaves this helper only, and the calling test runs on.
    void Use(Checkers checkers, Action action, bool notifies = false) {
        TAVSettings settings = antiVirus->GetSettings();
        settings.checkMail = settings.checkOutgoing = settings.checkOpenAttach = true;
        settings.action = action;
        settings.sendNotify = notifies;
        ASSERT_TRUE(antiVirus->SaveAVSettings(settings, std::move(checkers)));
    }
    // The command is given one argument per line, with the program first.
    std::shared_ptr<TAVChecker> Clam(const std::string& name, const std::string& command) {
        const auto checker =
            std::make_shared<TAVDLLPlugin>(CopyTestLibrary("ClamChecker", test.folder / name));
        // ASSERT_TRUE would not compile here, because it returns without a value.
        EXPECT_TRUE(checker->Load());
        checker->SetCfgData(command);
        return checker;
    }
    TMailFolder* Quarantine() { return Folders().Standard(StandardFolder::Quarantine); }
};

TEST_F(VirusCheck, InfectedBeatsFailedBeatsClean) {
    // Each case lists the checkers' codes and the code expected for the whole. Order does not
    // matter between infected and failed: {2, -3, 0} gives 2, and -3 wins over 0 from either side.
    // An empty list gives -5, which counts as missing and not as clean.
    const std::pair<std::vector<kvx::Int>, kvx::Int> cases[] = {{{}, -5},      {{0, 0}, 0},  {{0, -3}, -3},
                                                                {{-3, 0}, -3}, {{-3, 1}, 1}, {{2, -3, 0}, 2},
                                                                {{0, -2}, -2}, {{-7, 0}, -7}};
    for (const auto& [codes, expected] : cases) {
        Checkers checkers;
        for (const kvx::Int code : codes) checkers.push_back(std::make_shared<Stubborn>(code));
        const Verdict verdict =
            AVCheckMessageStream(checkers, ParseRFCMessage(Mixed({"\r\nOne", "\r\nTwo"})));
        EXPECT_EQ(verdict.code, expected);
        EXPECT_EQ(verdict.report,
                  verdict.IsClean() || verdict.IsMissing() ? "" : "code " + std::to_string(expected));
    }
}

TEST_F(VirusCheck, ClamAvFindsAFileAnywhereBehindAFailingChecker) {
    MAILER_NEEDS_SERVER("clamav");
    const std::string marker = "marked for this test", root = net::testing::UnpackedServer("clamav");
    // A signature for any file type at any offset, with the marker in hex. The temporary stream is
    // closed at the end of the statement, so the file is complete before the scanner reads it.
    std::ofstream(test.folder / "test.ndb") << "Test.Marker:0:*:" << HexOfBytes(marker) << "\n";
    std::string libraries;
    for (const auto& folder : std::filesystem::directory_iterator(root + "/usr/lib"))
        libraries += folder.path().string() + ":";
    // Drops the last colon, since the loader takes an empty entry for the current folder. There
    // must be at least one folder, as pop_back on an empty string is undefined.
    libraries.pop_back();
    // ClamAV is kept from unpacking anything itself.
    const auto clam = Clam("clam.jav", "env\nLD_LIBRARY_PATH=" + libraries + "\n" + root +
                                           "/usr/bin/clamscan\n--scan-mail=no\n--scan-archive=no\n-d\n" +
                                           (test.folder / "test.ndb").string());
    // With no command to run, this checker fails. It stands first in the lists below to show that
    // a failure does not stop the search.
    const auto failing = Clam("failing.jav", "");
    for (const std::string& bytes : Hidings("A file " + marker)) {
        const Verdict verdict = AVCheckMessageStream({failing, clam}, ParseRFCMessage(bytes));
        EXPECT_TRUE(verdict.IsInfected()) << bytes;
        EXPECT_THAT(verdict.report, HasSubstr("Test.Marker"));
    }
    const TRFCMessage clean = ParseRFCMessage(Hidings("nothing").front()),
                      infected = ParseRFCMessage(Hidings(marker).front());
    EXPECT_TRUE(AVCheckMessageStream({clam}, clean).IsClean());
    // One clean answer does not hide that another checker failed.
    EXPECT_TRUE(AVCheckMessageStream({failing, clam}, clean).HasFailed());
    // The same checker and message give no result with false and a result with true, so the last
    // argument decides what happens when a checker cannot cure.
    EXPECT_FALSE(AVCureMessageStream({clam}, infected, false)) << "It cannot cure";
    EXPECT_TRUE(AVCureMessageStream({clam}, infected, true));
}

TEST_F(VirusCheck, ALibraryGetsDataInTheFormThatItOffers) {
    const auto checker =
        std::make_shared<TAVDLLPlugin>(CopyTestLibrary("FormsChecker", test.folder / "forms.jav"));
    ASSERT_TRUE(checker->Load());
    // The name has a path on purpose. The stream form reports it whole, while the file form
    // reports just "/a.bin".
    const TRFCMessage message = ParseRFCMessage(Mixed({FilePart("../a.bin", "a germ here")}));
    EXPECT_TRUE(AVCheckMessageStream({checker}, message).HasFailed()) << "It offers no form";
    const std::pair<std::string, std::string> reports[] = {
        {"memory", std::string(1024, 'x')}, {"stream", "../a.bin"}, {"file", "/a.bin"}};
    for (const auto& [form, report] : reports) {
        checker->SetCfgData(form);
        EXPECT_EQ(AVCheckMessageStream({checker}, message).report, report);
        const auto cured = AVCureMessageStream({checker}, message, false);
        ASSERT_TRUE(cured) << form;
        // The cure takes out the four letters of "germ" and leaves both spaces, so the part gets
        // shorter and the message has to be put together again around it.
        EXPECT_EQ(*cured->file->ReadWhole(), Mixed({FilePart("../a.bin", "a  here")}));
    }
}

TEST_F(VirusCheck, ACureChangesOnlyTheInfectedBytes) {
    // Moves the virus away from the start. It begins at byte 101, which in uuencoding with its
    // usual 45 bytes a line is the third line, so the cure has to work across encoded lines.
    const std::string filler(100, 'x');
    // The replacement is as long as the virus, and both lists come from the same builder, so
    // everything around it, encoding included, must match byte for byte.
    const auto infected = Hidings(filler + " abracadabra!"), expected = Hidings(filler + " ###########!");
    for (std::size_t i = 0; i < infected.size(); ++i) {
        // A first checker that finds nothing does not end the cure.
        const auto cured = AVCureMessageStream({std::make_shared<Stubborn>(0), sample[0]},
                                               ParseRFCMessage(infected[i]), false);
        ASSERT_TRUE(cured) << infected[i];
        EXPECT_EQ(*cured->file->ReadWhole(), expected[i]);
        EXPECT_EQ(cured->Describe(), "Attachments cured");
    }
}

TEST_F(VirusCheck, AnIncurablePartGivesWayToANotice) {
    std::vector<std::string> results;
    // The sample checker finds this word but cannot cure it, so the part is replaced even though
    // the last argument is false.
    std::vector<std::string> messages = Hidings("abracracadabra");
    // A ninth case, an attached message that is itself in base64. Only its success and description
    // are checked.
    messages.push_back(Mixed({"Content-Type: message/rfc822\r\nContent-Transfer-Encoding: base64\r\n\r\n" +
                              EncodeTransfer(TransferEncoding::Base64, messages[0])}));
    for (const std::string& bytes : messages) {
        const auto cured = AVCureMessageStream(sample, ParseRFCMessage(bytes), false);
        ASSERT_TRUE(cured) << bytes;
        EXPECT_EQ(cured->Describe(), "Infected parts deleted");
        results.push_back(*cured->file->ReadWhole());
    }
    const std::string notice =
        "This part was deleted because it was not possible to remove virus from it.\r\n\r\n";
    // The new name is the fixed text and the old file name joined without a space.
    const std::string header =
        "Content-Type: text/plain; charset=utf-8; name=\"Removed by Virus Checkera.bin\"\r\n\r\n";
    EXPECT_EQ(results[0], Mixed({"\r\nText",
                                 header + notice + "The original part header follows:\r\n\r\n" +
                                     FilePart("a.bin", "") + "\r\n",
                                 FilePart("b.bin", "harmless")}));
    // A block inside a text is no part of its own, so the notice takes its place without a header.
    EXPECT_THAT(results[2], HasSubstr("Between\r\n" + notice + "After"));
    // Here the whole message is the infected part. Its Subject stays, and the original part header
    // is not quoted.
    EXPECT_EQ(results[7], "Subject: Alone\r\n" + header + notice + "\r\n");
}

// The folders are not emptied between the steps, so the later counts include what the earlier
// steps stored.
TEST_F(VirusCheck, FetchedMailIsTreatedAsSet) {
    const std::string virus = Mixed({"\r\nText", FilePart("a.bin", "abracadabra")});
    Use(sample, Action::Quarantine);
    Fetch({Letter("clean"), virus});
    EXPECT_THAT(BytesOf(&Inbox()), ElementsAre(Letter("clean")));
    EXPECT_THAT(BytesOf(Quarantine()), ElementsAre(virus));
    EXPECT_THAT(BytesOf(Folders().Outbox()), IsEmpty()) << "No notice unless it is asked for";

    Use(sample, Action::Cure, true);
    Fetch({virus});
    EXPECT_EQ(BytesOf(&Inbox()).back(), Mixed({"\r\nText", FilePart("a.bin", "###########")}));
    EXPECT_THAT(BytesOf(Folders().Outbox()), ElementsAre(HasSubstr("It seems you have got a virus")));

    Use(sample, Action::ForwardToSelf);
    Fetch({virus});
    EXPECT_THAT(BytesOf(Quarantine()), ElementsAre(virus, HasSubstr("message/rfc822")));

    Use({std::make_shared<Stubborn>(1)}, Action::Cure); // It claims a cure and changes nothing.
    Fetch({virus});
    // The message is still infected after the claimed cure, so it becomes the third one in
    // Quarantine instead of reaching the Inbox.
    EXPECT_EQ(BytesOf(Quarantine()).size(), 3u);

    Use(sample, Action::Delete);
    Fetch({virus});
    // Two in the Inbox (clean and cured) and three in Quarantine, as before the fetch: the deleted
    // message is in neither.
    EXPECT_EQ(BytesOf(&Inbox()).size() + BytesOf(Quarantine()).size(), 5u);

    // Delete applies to infected mail. A message that could not be checked is delivered with a
    // memo that says so.
    Use({std::make_shared<Stubborn>(-3)}, Action::Delete);
    Fetch({Letter("unchecked")});
    EXPECT_THAT(MessagesOf(&Inbox()).back()->Memo(), HasSubstr("cannot be checked"));
}

TEST_F(VirusCheck, OnlyCleanMailAndFilesPass) {
    const auto message = [](const std::string& text) {
        return std::make_shared<MemoryFile>(Letter("x", text));
    };
    const auto file = test.folder / "a.bin";
    std::ofstream(file) << "abraquakazyabra";
    // Without checkers even an infected text may leave.
    Use({}, Action::Cure);
    EXPECT_TRUE(antiVirus->CheckOutgoing(message("abracadabra"), *ann));
    Use(sample, Action::Cure);
    EXPECT_TRUE(antiVirus->CheckOutgoing(message("fine"), *ann));
    // The error kind tells a found virus (Refused) from a check that failed (Other, below). Both
    // stop the mail.
    EXPECT_EQ(antiVirus->CheckOutgoing(message("abracadabra"), *ann).error().kind, ErrorKind::Refused);
    // The flag picks the setting that applies. Use turns on checkOpenAttach, so true finds the
    // virus and false lets the same file pass.
    EXPECT_FALSE(antiVirus->CheckAttachment(file, true, *ann));
    EXPECT_TRUE(antiVirus->CheckAttachment(file, false, *ann)) << "That setting is off";
    Use({std::make_shared<Stubborn>(-3)}, Action::Cure);
    EXPECT_EQ(antiVirus->CheckOutgoing(message("fine"), *ann).error().kind, ErrorKind::Other);
    EXPECT_TRUE(antiVirus->Check(ParseRFCMessage(Letter("joined")))->isUnchecked);
}

TEST_F(VirusCheck, CheckersAreKeptEvenIfTheyCannotBeLoaded) {
    const auto foreign = test.folder / "foreign.jav";
    std::ofstream(foreign) << "MZ";
    const auto broken = std::make_shared<TAVDLLPlugin>(foreign);
    // The explicit length keeps the zero byte, which would otherwise end the string at once. It
    // shows that configurations are stored as binary data.
    broken->SetCfgData(std::string("\0\1", 2));
    Use({broken, Clam("clam.jav", "true"), sample[0], std::make_shared<Stubborn>(0)}, Action::Delete);
    const std::string text = antiVirus->GetSettings().notifyTemplate;
    // The second run loads what the first one saved from its own loaded list, so a checker that
    // cannot be loaded must also survive being saved again.
    for (int run = 0; run < 2; ++run) {
        antiVirus.emplace(help).LoadAVSettings();
        const Checkers loaded = antiVirus->GetCheckers();
        ASSERT_EQ(loaded.size(), 3u) << "The unknown class is dropped";
        EXPECT_EQ(loaded[0]->GetCfgData(), broken->GetCfgData());
        EXPECT_TRUE(loaded[1]->GetStatus());
        EXPECT_EQ(loaded[1]->GetName(), "ClamAV");
        // Exactly one notice: the class that is dropped causes none.
        EXPECT_THAT(TakeNotices(), ElementsAre(HasSubstr("foreign.jav")));
        EXPECT_TRUE(antiVirus->CheckMessage(ParseRFCMessage(Letter("x"))).HasFailed());
        EXPECT_EQ(antiVirus->GetSettings().action, Action::Delete);
        EXPECT_EQ(antiVirus->GetSettings().notifyTemplate, text);
        Use(loaded, Action::Delete);
    }
}

TEST_F(VirusCheck, ACheckerThatCrashedIsLeftOutAtTheNextStart) {
    // One crash for each stage. The last file also contains "germ", so that the check finds
    // something and the cure is reached.
    const struct {
        std::string name, configuration, file;
    } cases[] = {{"configuration.jav", "crash", ""},
                 {"check.jav", "memory", "crash in check"},
                 {"cure.jav", "memory", "crash in cure, germ"}};
    for (const auto& [name, configuration, file] : cases) {
        const auto checker =
            std::make_shared<TAVDLLPlugin>(CopyTestLibrary("FormsChecker", test.folder / name));
        checker->SetCfgData(configuration);
        Use({checker}, Action::Cure);
        const TRFCMessage message = ParseRFCMessage(Mixed({FilePart("a.bin", file)}));
        const auto startAndCure = [&] {
            antiVirus.emplace(help).LoadAVSettings();
            std::ignore = AVCureMessageStream(antiVirus->GetCheckers(), message, false);
        };
        // The statement runs in a child process, and what it changes in memory is lost here. The
        // next start can learn of the crash only from what the child stored outside its memory.
        EXPECT_EXIT(startAndCure(), testing::ExitedWithCode(3), "") << name;
        // Runs in the test process itself, so using the crashing checker again would end the whole
        // test program.
        startAndCure();
        EXPECT_THAT(TakeNotices(), ElementsAre(HasSubstr(name)));
    }
}

TEST_F(VirusCheck, AFolderCheckReplacesOrQuarantinesAndCompacts) {
    const auto number =
        Put(Inbox(), Letter("curable", "abracadabra"), MessageFlag::Read | MessageFlag::Flagged);
    // Sets values that a newly stored message would not have by chance, to see below whether the
    // cured copy takes them over.
    ASSERT_TRUE(Inbox().Handle()->OpenBase()->Change({&number, 1}, {.received = 1234567, .memo = "mine"}));
    Put(Inbox(), Letter("clean"));
    std::vector<std::string> report;
    FolderCheck check{.folders = {Inbox().Handle()}, .action = FolderCheck::Action::Cure};
    check.found = [&](auto, bool, std::string text) { report.push_back(text); };
    Use(sample, Action::Cure);
    OnWorker([&] { check.Run(*antiVirus, {}); });
    // A single entry, so the clean message is not reported.
    EXPECT_THAT(report, ElementsAre(::testing::EndsWith("Attachments cured")));
    // The cured message is a new one added at the end, which is why it now follows the clean one.
    EXPECT_THAT(BytesOf(&Inbox()), ElementsAre(Letter("clean"), Letter("curable", "###########")));
    const Ref<TMailMessage> cured = MessagesOf(&Inbox()).back();
    EXPECT_TRUE(cured->record.Is(MessageFlag::Flagged) && !cured->record.Unread());
    EXPECT_EQ(std::pair(cured->record.received, cured->Memo()), std::pair(1234567u, std::string("mine")));
    // No deleted message remains counted, so the base was compacted after the replacement.
    EXPECT_EQ(Inbox().Handle()->OpenBase()->GetCounters()->deleted, 0);

    // This checker calls both messages infected and cures neither, so both move to Quarantine.
    Use({std::make_shared<Stubborn>(1)}, Action::Cure);
    OnWorker([&] { check.Run(*antiVirus, {}); });
    EXPECT_THAT(report.back(), Not(HasSubstr("cured")));
    // Checking Quarantine itself must leave its two messages there, neither doubled nor lost.
    check.folders = {Quarantine()->Handle()};
    OnWorker([&] { check.Run(*antiVirus, {}); });
    EXPECT_THAT(BytesOf(&Inbox()), IsEmpty());
    EXPECT_EQ(BytesOf(Quarantine()).size(), 2u);
}

}
}
