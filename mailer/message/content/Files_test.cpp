#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <sys/stat.h>

#include "core/Ascii.h"
#include "core/ByteReader.h"
#include "core/FileNames.h"
#include "message/content/AttachmentFiles.h"
#include "message/content/ContentLoader.h"
#include "message/content/OpenAttachment.h"
#include "message/content/SplitMessage.h"
#include "message/content/Tnef.h"
#include "support/TestData.h"

namespace mailer {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;

Ref<TAttach> File(std::string bytes, std::string name) {
    auto attachment = MakeRef<TAttach>(BodyOfBytes(std::move(bytes)), Origin::Received);
    attachment->fileName = std::move(name);
    return attachment;
}

std::string Content(const fs::path& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

std::vector<std::string> Names(const fs::path& folder) {
    std::vector<std::string> names;
    for (const auto& entry : fs::recursive_directory_iterator(folder))
        names.push_back(fs::relative(entry.path(), folder).string());
    std::sort(names.begin(), names.end());
    return names;
}

template <class Writer>
std::string Written(const Writer& write) {
    std::string text;
    StringOutput output(text);
    const Status status = write(output);
    return status ? text : "error: " + status.error().text;
}

TEST(SaveAttachment, NeverLeavesTheChosenFolder) {
    const TestFolder around;
    const fs::path folder = around / "chosen";
    fs::create_directory(folder);
    std::ofstream(around / "victim") << "old";
    fs::create_symlink(around / "victim", folder / "link");
    for (const char* name : {"../victim", "..\\victim", "/etc/passwd", "a/../../victim", "..", ".", "",
                             "link", "x\n.txt", "C:\\x", "\xff\xfe/..", "victim/", "=?utf-8?Q?..=2Fvictim?="})
        for (const IfExists ifExists : {IfExists::Number, IfExists::Replace, IfExists::Refuse}) {
            const Result<fs::path> saved = SaveAttachment(*File("new", name), folder, ifExists);
            EXPECT_TRUE(!saved || saved->parent_path() == folder) << name;
        }
    EXPECT_EQ(Content(around / "victim"), "old");
    EXPECT_EQ(SavedNameOf(*File("new", "--checkpoint=1")), "_-checkpoint=1"); // no option of "tar x *"
    for (const std::string& name : Names(around.Path()))
        EXPECT_TRUE(name == "victim" || name.starts_with("chosen")) << name;
}

TEST(SaveAttachment, KeepsWhatIsThereUntilTheNewFileIsWhole) {
    const TestFolder folder;
    ASSERT_TRUE(SaveAttachment(*File("1", "a.txt"), folder.Path(), IfExists::Refuse));
    EXPECT_EQ(SaveAttachment(*File("2", "a.txt"), folder.Path(), IfExists::Refuse).error().kind,
              ErrorKind::Exists);
    EXPECT_EQ(*SaveAttachment(*File("2", "a.txt"), folder.Path(), IfExists::Number), folder / "a(1).txt");
    ASSERT_TRUE(SaveAttachment(*File("3", "a.txt"), folder.Path(), IfExists::Replace));
    EXPECT_EQ(Content(folder / "a.txt") + Content(folder / "a(1).txt"), "32");

    // No encoded block in a uuencoded part: an error, and neither an empty file nor a lost one.
    const auto content = TMsgContentLoader().LoadFromMessage(
        ParseRFCMessage("Content-Type: application/x; name=a.txt\r\nContent-Transfer-Encoding: "
                        "x-uuencode\r\n\r\nnothing here\r\n"));
    for (const IfExists ifExists : {IfExists::Number, IfExists::Replace})
        EXPECT_FALSE(SaveAttachment(*content->Parts()[0], folder.Path(), ifExists));
    EXPECT_THAT(Names(folder.Path()), ElementsAre("a(1).txt", "a.txt"));
    EXPECT_EQ(Content(folder / "a.txt"), "3");
    const auto text = TMsgContentLoader().LoadFromMessage(
        ParseRFCMessage("Content-Transfer-Encoding: x-uuencode\r\n\r\nnothing here\r\n"));
    EXPECT_EQ(Trim(text->Parts()[0]->ReadText().ValueOr("")), "nothing here") << "a text can still be read";
}

// Otherwise a patch could not be applied, and a script could not be run.
TEST(SaveAttachment, EndsTheLinesOfTextAsProgramsHereExpect) {
    const TestFolder folder;
    const std::tuple<std::string, std::string, std::string> cases[] = {
        {"text/x-patch", "8bit\r\n\r\n+a\r\n+b\r\n", "+a\n+b\n"},
        {"text/x-patch", "quoted-printable\r\n\r\n+a=20\r\n+b=0D\r\n", "+a \n+b\r\n"},
        {"text/x-patch", "base64\r\n\r\nYQ0KYg==\r\n", "a\r\nb"},
        {"application/x-sh", "7bit\r\n\r\nA=1\r\n", "A=1\n"},
        {"application/octet-stream", "7bit\r\n\r\n#!/bin/sh\r\n", "#!/bin/sh\n"},
        {"application/x-tar", "8bit\r\n\r\na\r\nb\r\n", "a\r\nb\r\n"},
        {"text/calendar", "8bit\r\n\r\na\r\nb\r\n", "a\r\nb\r\n"},
        {"text/vcard", "8bit\r\n\r\na\r\nb\r\n", "a\r\nb\r\n"},
    };
    for (const auto& [type, source, saved] : cases) {
        const auto content = TMsgContentLoader().LoadFromMessage(ParseRFCMessage(
            "Content-Type: " + type + "; name=a.diff\r\nContent-Transfer-Encoding: " + source));
        ASSERT_TRUE(SaveAttachmentAs(*content->Parts().back(), folder / "a.diff"));
        EXPECT_EQ(Content(folder / "a.diff"), saved);
    }
}

TEST(SaveAttachment, LeavesItToTheUmaskWhoMayReadWhatWasNotEncrypted) {
    const TestFolder folder;
    const mode_t before = ::umask(027);
    for (const IfExists ifExists : {IfExists::Refuse, IfExists::Replace}) {
        const Result<fs::path> saved = SaveAttachment(*File("1", "a.txt"), folder.Path(), ifExists);
        EXPECT_TRUE(saved && fs::status(*saved).permissions() == fs::perms(0640));
    }
    struct Encryption : TMailSecurityObject {
        std::string GetTitle() const override { return {}; }
        bool IsEncrypted() const override { return true; }
    };
    const Ref<TAttach> secret = File("1", "secret.txt"), decryptedCopy = File("1", "copy.txt");
    secret->security = {MakeRef<Encryption>()};
    decryptedCopy->message = ParseRFCMessage("X-Jox-Decrypted: OpenPGP\r\n\r\n1");
    for (const Ref<TAttach>& attachment : {secret, decryptedCopy}) {
        const Result<fs::path> saved = SaveAttachment(*attachment, folder.Path(), IfExists::Number);
        EXPECT_TRUE(saved && fs::status(*saved).permissions() == fs::perms(0600)) << attachment->fileName;
    }
    ::umask(before);
}

TEST(TemporaryCopies, ArePrivateAndGoWithTheProgram) {
    const TestFolder runtime, home;
    setenv("XDG_RUNTIME_DIR", runtime.Path().c_str(), 1);
    const auto modeOf = [](const fs::path& path) { return static_cast<int>(fs::status(path).permissions()); };

    // Left by a run that was killed, and one in use by another instance.
    fs::create_directories(runtime / "velora-opened-dead/1");
    std::ofstream(runtime / "velora-opened-dead/.lock");
    std::ofstream(runtime / "velora-opened-dead/1/letter.txt") << "secret";
    fs::create_directory(home / "letters");
    fs::create_directory_symlink(home.Path(), runtime / "velora-opened-dead/1/link");
    fs::permissions(runtime / "velora-opened-dead/1", fs::perms::owner_read | fs::perms::owner_exec);
    auto other = TemporaryCopies::Make();
    auto copies = TemporaryCopies::Make();
    ASSERT_TRUE(other && copies);
    EXPECT_FALSE(fs::exists(runtime / "velora-opened-dead"));
    EXPECT_TRUE(fs::exists(home / "letters")) << "Links are not followed.";
    EXPECT_TRUE(fs::exists((*other)->Folder()));

    const fs::path first = *(*copies)->Add(*File("x", "../a.sh")),
                   second = *(*copies)->Add(*File("y", "a.sh"));
    EXPECT_EQ(first.filename(), "a.sh");
    EXPECT_EQ(second.filename(), "a.sh");
    EXPECT_EQ(modeOf(first), 0400);
    EXPECT_EQ(modeOf(first.parent_path()), 0500) << "Nothing may be saved there.";
    EXPECT_EQ(modeOf((*copies)->Folder()), 0700);
    (*copies)->Remove(first);
    EXPECT_FALSE(fs::exists(first));

    // As after weeks.
    fs::permissions(second, fs::perms::owner_write, fs::perm_options::add);
    fs::resize_file(second, fs::space(second).capacity / 4 + 1);
    const fs::path third = *(*copies)->Add(*File("z", "a.sh"));
    EXPECT_TRUE(fs::exists(second)) << "A program may still be opening it.";
    fs::last_write_time(second, fs::file_time_type::clock::now() - std::chrono::hours(2));
    EXPECT_TRUE((*copies)->Add(*File("z", "a.sh")));
    EXPECT_FALSE(fs::exists(second));
    EXPECT_TRUE(fs::exists(third));
    copies->reset();
    other->reset();
    EXPECT_THAT(Names(runtime.Path()), ElementsAre());
    unsetenv("XDG_RUNTIME_DIR");
}

TEST(OpenAttachment, AsksTheGuardAndTheVirusCheckFirst) {
    struct : AttachmentPrograms {
        Status Start(const fs::path& file, OpenVerb) override {
            started = file.filename().string() + ": " + Content(file);
            return {};
        }
        Status Check(const fs::path& file) override {
            checked = file;
            return isInfected ? Status(Error("infected")) : Status();
        }
        bool isInfected = false;
        std::string started;
        fs::path checked;
    } programs;
    UserPrompts nobody;
    const Settings settings;
    AttachmentOpener opener(settings, nobody, programs);
    using Outcome = AttachmentOpener::Outcome;

    for (const char* name : {"run.sh", "x.desktop", "invoice.pdf.exe"})
        EXPECT_EQ(*opener.Open(*File("x", name), OpenVerb::Open, true), Outcome::NotWanted) << name;
    const auto cut = File("x", std::string(191, 'x') + ".desktop " + std::string(30, 'y'));
    for (const auto& file : {cut, File("x", "x.perl")}) {
        file->contentType = "image/png";
        EXPECT_EQ(*opener.Open(*file, OpenVerb::Open, true), Outcome::NotWanted) << file->fileName;
    }
    const auto disguised = File("x", "photo.jpg");
    disguised->contentType = "application/x-executable";
    EXPECT_EQ(*opener.Open(*disguised, OpenVerb::Open, true), Outcome::NotWanted);
    EXPECT_EQ(programs.started, "");

    EXPECT_EQ(*opener.Open(*File("x", "photo.jpg"), OpenVerb::Open, true), Outcome::Started);
    EXPECT_EQ(programs.started, "photo.jpg: x");
    programs.isInfected = true;
    EXPECT_FALSE(opener.Open(*File("x", "photo.jpg"), OpenVerb::Open, true));
    EXPECT_FALSE(fs::exists(programs.checked));
}

// ---- winmail.dat

std::string Attribute(int level, std::uint32_t id, const std::string& data, int wrongSum = 0) {
    std::string bytes;
    ByteWriter writer(bytes);
    writer.U8(static_cast<std::uint8_t>(level));
    writer.U32(id);
    writer.U32(static_cast<std::uint32_t>(data.size()));
    writer.Bytes(data);
    int sum = wrongSum;
    for (unsigned char c : data) sum += c;
    writer.U16(static_cast<std::uint16_t>(sum));
    return bytes;
}

// A property list with one text: its tag, its bytes.
std::string Property(std::uint32_t tag, const std::string& value) {
    std::string bytes;
    ByteWriter writer(bytes);
    writer.U32(2);
    writer.U32(0x37051003); // several numbers, to be passed over
    writer.U32(2);
    writer.U64(7);
    writer.U32(tag);
    writer.U32(1);
    writer.U32(static_cast<std::uint32_t>(value.size()));
    writer.Bytes(value);
    writer.Zeros((4 - value.size() % 4) % 4);
    return bytes;
}

TEST(Tnef, OpensLikeAnyOtherAttachments) {
    const std::string start("\x78\x9F\x3E\x22\x01\x00", 6), rendering(14, '\0');
    const auto file = [&](const std::string& title, const std::string& data, const std::string& more = {}) {
        return Attribute(2, 0x00069002, rendering) + Attribute(2, 0x00018010, title + '\0') +
               Attribute(2, 0x0006800F, data) + more;
    };
    const std::string longName =
        Attribute(2, 0x00069005, Property(0x3707001F, std::string("\x16\x04.\0x\0l\0s\0", 10)));
    const std::string type = Attribute(2, 0x00069005, Property(0x370E001E, "Text/Calendar"));
    const std::string embedded = Attribute(2, 0x00069005, Property(0x3701000D, std::string(16, 'x')));
    const struct {
        std::string bytes;
        std::vector<std::string> files;
    } cases[] = {
        {start, {}},
        {"", {}},
        {std::string(6, 'x'), {}},
        {start + Attribute(1, 0x00069007, std::string("\xE4\x04\0\0\0\0\0\0", 8)) +
             file("a.txt", "AAA", longName) + file("b", "BBB", type) + file("inner", "C", embedded) +
             file("\xE4.pdf", "DDD"),
         {"Ж.xls application/vnd.ms-excel AAA", "b text/calendar BBB", "ä.pdf application/pdf DDD"}},
        // A file without a name takes nothing over from the one before; damage keeps what came first.
        {start + file("a.txt", "AAA") + file("", "B") + Attribute(2, 0x00069002, rendering, 1) +
             file("c", "C"),
         {"a.txt text/plain AAA", " application/octet-stream B"}},
        {start + file("a.txt", "AAA") + file("b.txt", std::string(1000, 'B')).substr(0, 500),
         {"a.txt text/plain AAA"}},
        {start + file("empty.txt", ""), {"empty.txt text/plain "}},
        {start + std::string("\x02\x0F\x80\x06\x00\xFF\xFF\xFF\xFFxyz", 12), {}},
    };
    for (const auto& c : cases) {
        std::vector<std::string> files;
        for (const Ref<TAttach>& found : FilesInTnef(BodyOfBytes(c.bytes)))
            files.push_back(found->fileName + " " + found->contentType + " " +
                            Written([&](OutputStream& output) { return found->WriteTo(output); }));
        EXPECT_EQ(files, c.files);
    }

    const std::string asPart =
        "Content-Type: multipart/mixed; "
        "boundary=b\r\n\r\n--b\r\n\r\nHi\r\n--b\r\nContent-Type: application/ms-tnef; "
        "name=winmail.dat\r\nContent-Transfer-Encoding: base64\r\n\r\n" +
        EncodeTransfer(TransferEncoding::Base64, cases[3].bytes) + "--b--\r\n";
    const std::string inText =
        "Subject: x\r\n\r\nHi\r\n" +
        EncodeTransfer(TransferEncoding::Uuencode, cases[3].bytes, {.fileName = "winmail.dat"});
    for (const std::string& message : {asPart, inText}) {
        const auto content = TMsgContentLoader().LoadFromMessage(ParseRFCMessage(message));
        std::string names;
        for (const Ref<TAttach>& part : content->Parts()) names += part->fileName + "|";
        EXPECT_EQ(names, "|Ж.xls|b|ä.pdf|winmail.dat|");
    }

    // The limit applies to the message, and reading all files decodes each winmail.dat only once.
    std::string many = start, twice = "Content-Type: multipart/mixed; boundary=b\r\n\r\n";
    for (int i = 0; i < 6000; ++i) many += file("a", std::string(300, 'x'));
    for (int i = 0; i < 2; ++i)
        twice += "--b\r\nContent-Type: application/ms-tnef\r\nContent-Transfer-Encoding: base64\r\n\r\n" +
                 EncodeTransfer(TransferEncoding::Base64, many);
    EXPECT_EQ(TMsgContentLoader().LoadFromMessage(ParseRFCMessage(twice))->Parts().size(), kMaxTnefFiles + 2);
    struct CountingBody : BodySource {
        BodyRef body;
        mutable int opened = 0;
        Result<std::unique_ptr<InputStream>> Open() const override { return ++opened, body->Open(); }
        Size GetSize() const override { return body->GetSize(); }
    };
    const auto counting = std::make_shared<CountingBody>();
    counting->body = BodyOfBytes(many);
    for (const Ref<TAttach>& found : FilesInTnef(counting, 20))
        EXPECT_EQ(*found->ReadText(), std::string(300, 'x'));
    EXPECT_EQ(counting->opened, 2);
}

// ---- pieces

TEST(SplitMessage, ComesTogetherAsItWas) {
    std::string text =
        "Received: by x\r\nFrom: a@x.org\r\nSubject: Long\r\nMessage-ID: <1@x.org>\r\n"
        "Content-Type: text/plain\r\n\r\n";
    for (int i = 0; i < 500; ++i) text += i % 7 ? "line " + std::to_string(i) + "\r\n" : "\r\n";
    text += "end\r\n";
    const TRFCMessage whole = ParseRFCMessage(text);
    EXPECT_EQ(SplitMessage(whole, text.size())->size(), 1u);

    const auto pieces = SplitMessage(whole, 1500);
    ASSERT_TRUE(pieces);
    ASSERT_GT(pieces->size(), 3u);
    std::vector<TRFCMessage> received;
    for (const MessagePiece& piece : *pieces) {
        // As a server hands it out that ends every message with one more empty line.
        const std::string sent = Written([&](OutputStream& output) { return piece.WriteTo(output); });
        EXPECT_LE(sent.size(), 1500u);
        received.insert(received.begin(), ParseRFCMessage(sent + (received.empty() ? "" : "\r\n")));
        EXPECT_EQ(received.front().Headers().Subject(), "Long (part " + std::to_string(received.size()) +
                                                            " of " + std::to_string(pieces->size()) + ")");
    }
    std::string last;
    received.front() =
        ParseRFCMessage(Written([&](OutputStream& output) { return pieces->back().WriteTo(output); }));
    const auto join = [&](OutputStream& output) { return JoinMessages(received, output); };
    EXPECT_EQ(Written(join), text);
    received.erase(received.begin() + 1);
    EXPECT_TRUE(Written(join).starts_with("error"));
}

}
}
