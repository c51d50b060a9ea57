/*
 * Tests the MAPI server by sending it encoded requests in the name of a program and looking at the
 * result code, the stored mail and the windows it asked for. Ask writes the call and its values,
 * runs the request on a worker and splits the answer into a code, fields and a section, which the
 * next Ask overwrites. The fixture also plays the user: it answers the server's windows with fixed
 * replies and records most of them in shown.
 */
#include <fstream>

#include "PluginFixture.h"
#include "message/rfc822/LocalFiles.h"
#include "plugins/mapi/Server.h"

namespace mailer::plugins::mapi {
namespace {

namespace fs = std::filesystem;

struct Mapi : PluginFixture, MapiWindows {
    MapiServer server{help, *this};
    // Sent with every request. Tests change it to act as another program, since sessions and
    // permissions are tied to it.
    std::string program = "/usr/bin/office";
    bool allows = true;
    std::vector<std::string> shown;
    std::string fields, section; // of the last answer

    // Records the question before answering, so shown also tells how often the user was asked.
    bool Allow(const std::string& name, Permission permission, std::stop_token) override {
        shown.push_back(name + (permission == Permission::Send ? " sends" : " reads"));
        return allows;
    }
    Ref<TUser> ChooseAccount(std::stop_token) override { return nullptr; }
    std::optional<std::size_t> ChooseContact(const std::vector<addrbook::Contact>&,
                                             std::stop_token) override {
        // Picks the second contact offered, so at least two must match.
        return 1;
    }
    void ShowContact(const addrbook::Contact& contact, bool, std::stop_token) override {
        shown.push_back(contact->DisplayName());
    }
    std::optional<AddressLists> EditAddresses(const AddressLists& lists, std::stop_token) override {
        return lists;
    }
    bool Compose(const Ref<TUser>&, const NewMail& mail, std::stop_token) override {
        for (const auto& attachment : mail.attachments) shown.push_back("editor " + attachment->fileName);
        // Acts as a user who closes the editor without sending, which the server answers with code
        // 1.
        return false;
    }
    void SendQueued(const Ref<TUser>&, MessageNumber number) override {
        shown.push_back("send " + std::to_string(number));
    }

    // The overloads choose the encoding by the type of the argument, so calls must pass 0u for a
    // number. A plain 0 would be ambiguous between the number and the char.
    static void Write(ByteWriter& out, std::uint32_t number) { out.U32(number); }
    static void Write(ByteWriter& out, char byte) { out.U8(std::uint8_t(byte)); }
    static void Write(ByteWriter& out, std::string_view text) { WriteString(out, text); }
    static void Write(ByteWriter& out, const Message& message) { WriteMessage(out, message); }
    static void Write(ByteWriter& out, const std::vector<Recipient>& recipients) {
        WriteRecipients(out, recipients);
    }

    // Returns the result code.
    template <class... Fields>
    std::uint32_t Ask(Call call, const Fields&... values) {
        std::string payload;
        ByteWriter out(payload);
        out.U32(0);
        out.U32(std::uint32_t(call));
        (Write(out, values), ...);
        const std::string frames = OnWorker([&] { return server.HandleMapiRequest(payload, program); });
        ByteReader in(frames);
        const std::string answer = ReadString(in);
        section = ReadString(in);
        // Cuts off the four bytes of the result code. An answer shorter than that makes substr
        // throw.
        fields = answer.substr(4);
        return ByteReader(answer).U32();
    }
    std::uint32_t Logon(std::uint32_t flags) {
        EXPECT_EQ(Ask(Call::Logon, 0u, "ANN", "", flags), 0u);
        return ByteReader(fields).U32();
    }
    // Skips the four bytes in front of the id. Valid only right after a call that answers with an
    // id.
    std::string Id() const { return fields.substr(4); }
    std::string NewFile() {
        std::ofstream(test.folder / "report.txt") << "Figures";
        return test.folder / "report.txt";
    }
};

TEST_F(Mapi, SessionsBelongToTheirProgram) {
    EXPECT_EQ(Ask(Call::Logon, 0u, "Nobody", "", 0u), 3u);
    // With LogonUi an unknown account leads to a choice by the user. ChooseAccount returns null,
    // which counts as a cancel and gives 1 instead of 3.
    EXPECT_EQ(Ask(Call::Logon, 0u, "Nobody", "", Flag::LogonUi), 1u);
    EXPECT_EQ(Ask(Call(13), 0u), 26u);
    // Braces evaluate the logons from left to right, so the numbers are predictable: 100 for the
    // shared session, then 200 and 201 for new ones.
    EXPECT_THAT((std::vector{Logon(0), Logon(Flag::NewSession), Logon(Flag::NewSession)}),
                ElementsAre(100, 200, 201));
    EXPECT_EQ(Ask(Call::Logoff, 100u), 0u);
    EXPECT_EQ(Ask(Call::Logoff, 200u), 0u);
    const Message message{.recipients = {{.address = "eve@x.y"}}};
    // 7 and 999 were never given out, and 200 has been logged off.
    for (const std::uint32_t session : {7u, 200u, 999u}) {
        EXPECT_EQ(Ask(Call::FindNext, session, 0u, "", "", 0u), 19u);
        EXPECT_EQ(Ask(Call::SendMail, session, 0u, message, 0u), 19u);
    }
    // The shared session outlives its logoff. Code 16 comes from the empty Inbox, not from the
    // session.
    EXPECT_EQ(Ask(Call::FindNext, 100u, 0u, "", "", 0u), 16u);
    program = "/tmp/other";
    EXPECT_EQ(Ask(Call::FindNext, 201u, 0u, "", "", 0u), 19u);
}

TEST_F(Mapi, NothingIsSentUnasked) {
    // Each field holds something that must not take effect: macros, a line break that would add a
    // Bcc header, a local file as recipient, and a path in the file name.
    Message message{
        .subject = "It's %DATE\r\nBcc: spy@x.y",
        .text = "100% %TO='x@y.z'",
        .recipients = {{Recipient::To, "Moss, Eve", "SMTP:eve@x.y"}, {Recipient::Cc, "/etc/passwd", "FILE"}},
        .files = {{NewFile(), "../../up.txt"}}};
    EXPECT_EQ(Ask(Call::SendMail, 0u, 0u, message, Flag::Dialog), 1u);
    allows = false;
    // Asks twice, yet shown has one question for this program below, so the refusal is remembered.
    for (int attempt = 0; attempt < 2; ++attempt) EXPECT_EQ(Ask(Call::SendMail, 0u, 0u, message, 0u), 1u);
    EXPECT_THAT(BytesOf(Folders().Outbox()), IsEmpty());

    program = "/usr/bin/scanner";
    allows = true;
    EXPECT_EQ(Ask(Call::SendMail, 0u, 0u, message, 0u), 0u);
    EXPECT_THAT(shown,
                ElementsAre("editor up.txt", "/usr/bin/office sends", "/usr/bin/scanner sends", "send 1"));
    const TRFCMessage sent = ParseRFCMessage(BytesOf(Folders().Outbox()).at(0));
    EXPECT_THAT(sent.Headers().Subject(), ::testing::StartsWith("It's %DATE"));
    EXPECT_FALSE(sent.Headers().Has("Bcc") ||
                 IsLocalRecipient(sent.Headers().Addresses(AddressField::Cc)[0]));
    // The comma needs quotes, or the name would split into two addresses. The "SMTP:" prefix is
    // gone.
    EXPECT_EQ(sent.Headers().Addresses(AddressField::To).ToText(), "\"Moss, Eve\" <eve@x.y>");
    EXPECT_EQ(*ReadAll(*sent.Root().GetPart(0).Body()), message.text + "\r\n");
    EXPECT_EQ(sent.Root().GetPart(1).FileName(), "up.txt");

    shown.clear();
    Folders().Outbox()->Handle()->OpenBase()->BlockWrites(true);
    EXPECT_EQ(Ask(Call::SendMail, 0u, 0u, message, 0u), 2u);
    Folders().Outbox()->Handle()->OpenBase()->BlockWrites(false);
    // A device that can be read without end must be turned down rather than read.
    message.files = {{"/dev/zero", ""}};
    EXPECT_EQ(Ask(Call::SendMail, 0u, 0u, message, 0u), 11u);
    // The scanner was allowed before, so there is no new question, and neither failure reaches
    // SendQueued.
    EXPECT_THAT(shown, IsEmpty());
}

TEST_F(Mapi, WhatLeavesIsProtectedAsTheAccountWantsItOrFails) {
    // Writes its name and the requested protection in place of the message, so the Outbox shows
    // which engine ran and how.
    struct Engine final : MessageProtector {
        explicit Engine(std::string ownName) : name(std::move(ownName)) {}
        Status Protect(std::shared_ptr<const ByteFile>, const TUser&, bool sign, bool encrypt,
                       OutputStream& output, std::stop_token) override {
            if (!hasKey) return Error("There is no key for Eve.");
            EXPECT_TRUE(NoReadabilityQuestions::Exists()); // The user may be away.
            return output.Write(name + (sign ? " signed" : "") + (encrypt ? " encrypted" : ""));
        }
        const std::string name;
        bool hasKey = true;
    };
    using namespace AccountProperty;
    Engine smime("S/MIME"), openPgp("OpenPGP");
    help.maker.smime = &smime;
    help.maker.openPgp = &openPgp;
    const Message message{.text = "secret", .recipients = {{Recipient::To, "", "eve@x.y"}}};
    ann->Set(EncryptCompleted, true);
    // The first round allows S/MIME alone, without signing. The second allows OpenPGP alone, with
    // signing.
    for (Engine* engine : {&smime, &openPgp}) {
        ann->Set(SignCompleted, engine == &openPgp);
        ann->Set(NoSmime, engine == &openPgp);
        ann->Set(NoOpenPgp, engine == &smime);
        EXPECT_EQ(Ask(Call::SendMail, 0u, 0u, message, 0u), 0u);
        // Without a key the mail must fail and not go out unprotected. The Outbox check below
        // finds no trace of it.
        engine->hasKey = false;
        EXPECT_EQ(Ask(Call::SendMail, 0u, 0u, message, 0u), 2u);
        EXPECT_THAT(TakeNotices(), ElementsAre("There is no key for Eve."));
    }
    // NoSmime is still set from the second round.
    ann->Set(NoOpenPgp, true); // Now there is no method.
    EXPECT_EQ(Ask(Call::SendMail, 0u, 0u, message, 0u), 2u);
    EXPECT_THAT(BytesOf(Folders().Outbox()), ElementsAre("S/MIME encrypted", "OpenPGP signed encrypted"));

    // Saving to the Inbox sends nothing, so the text is stored unprotected.
    EXPECT_EQ(Ask(Call::SaveMail, Logon(0), 0u, message, 0u, 0u, ""), 0u);
    EXPECT_THAT(BytesOf(&Inbox()), ElementsAre(HasSubstr("secret")));
}

TEST_F(Mapi, DocumentsOpenTheEditor) {
    const std::string file = NewFile();
    EXPECT_EQ(Ask(Call::SendDocuments, 0u, '\0', file, ""), 2u);
    // One missing file fails the whole call, and no editor opens for the other.
    EXPECT_EQ(Ask(Call::SendDocuments, 0u, ';', file + ";/missing", ""), 12u);
    // The space after the separator is ignored. The blank first name falls back to the file's own,
    // report.txt.
    EXPECT_EQ(Ask(Call::SendDocuments, 0u, ';', file + "; " + file, " ;b.txt"), 1u);
    EXPECT_THAT(shown, ElementsAre("editor report.txt", "editor b.txt"));
}

TEST_F(Mapi, TheInboxIsReadOnceTheUserAgrees) {
    Put(Inbox(), Letter("old"), MessageFlag::Read);
    Put(Inbox(), Mixed({"\r\nText", FilePart("../../evil.bin", "data")}));
    allows = false;
    EXPECT_EQ(Ask(Call::ReadMail, Logon(0), 0u, "1", 0u), 1u);
    program = "/usr/bin/reader";
    allows = true;
    // A session belongs to its program, so the new program has to log on itself. It is also asked
    // about afresh.
    const std::uint32_t session = Logon(Flag::NewSession);
    EXPECT_EQ(Ask(Call::FindNext, session, 0u, "", "", Flag::UnreadOnly), 0u);
    EXPECT_EQ(Id(), "2");
    // The search goes on after the given id, and "2" is the last message.
    EXPECT_EQ(Ask(Call::FindNext, session, 0u, "", "2", 0u), 16u);
    EXPECT_EQ(Ask(Call::ReadMail, session, 0u, "3", 0u), 17u);

    ASSERT_EQ(Ask(Call::ReadMail, session, 0u, "2", Flag::BodyAsFile), 0u);
    ByteReader in(section);
    const Message message = ReadMessage(in);
    EXPECT_EQ(std::tuple(message.subject, message.text, message.flags, message.received.size()),
              std::tuple("Parts", "Text", 1u, 16u));
    EXPECT_EQ(message.originator.at(0).address, "bob@x.y");
    // The body file comes first and the attachment second. Both lie in one folder, and the path in
    // the attachment's name is dropped.
    ASSERT_EQ(message.files.size(), 2u);
    EXPECT_EQ(fs::path(message.files[1].path), fs::path(message.files[0].path).parent_path() / "evil.bin");
    EXPECT_EQ(fs::file_size(message.files[1].path), 4u);

    EXPECT_EQ(Ask(Call::DeleteMail, session, 0u, "1", 0u), 0u);
    EXPECT_THAT(BytesOf(Folders().Trash()), ElementsAre(Letter("old")));
    EXPECT_EQ(Ask(Call::SaveMail, session, 0u, Message{.subject = "Saved"}, 0u, 0u, ""), 0u);
    EXPECT_EQ(Id(), "3");
    EXPECT_EQ(Ask(Call::Logoff, session), 0u);
    // Logging off removes the files made for the session, so a program has to use them before
    // that.
    EXPECT_FALSE(fs::exists(message.files[1].path));
    // Reading and then deleting took one question per program.
    EXPECT_THAT(shown, ElementsAre("/usr/bin/office reads", "/usr/bin/reader reads"));
}

TEST_F(Mapi, NamesAreResolved) {
    ASSERT_TRUE(books.DefaultBook()->AddItem({"Eve Moss", "eve@x.y"}));
    ASSERT_TRUE(books.DefaultBook()->AddItem({"Eve Lind", "lind@x.y"}));
    const auto answered = [&] {
        ByteReader in(section);
        return ReadRecipients(in);
    };
    // Not in the address book, but a full address resolves by itself and serves as its own entry
    // id.
    ASSERT_EQ(Ask(Call::ResolveName, 0u, 0u, "Tom <tom@x.y>", 0u), 0u);
    EXPECT_EQ(answered(), (std::vector<Recipient>{{Recipient::To, "Tom", "tom@x.y", "tom@x.y"}}));
    ASSERT_EQ(Ask(Call::ResolveName, 0u, 0u, "Eve", Flag::Dialog), 0u);
    // Takes the id out now, because the next Ask replaces the section that it is read from.
    const std::vector<Recipient> byEntry{{.entryId = answered().at(0).entryId}},
        unknown{{Recipient::Bcc, "Tom", "tom@x.y"}};
    EXPECT_EQ(Ask(Call::Details, 0u, 0u, byEntry, 0u), 0u);
    EXPECT_EQ(shown.back(), "Eve Lind");
    EXPECT_EQ(Ask(Call::Details, 0u, 0u, unknown, 0u), 14u);
    ASSERT_EQ(Ask(Call::Address, 0u, 0u, "Caption", 3u, "", unknown, 0u), 0u);
    // EditAddresses returns the lists as they are, so the recipient must come back unchanged,
    // still as Bcc.
    EXPECT_EQ(answered(), unknown);
}

}
}
