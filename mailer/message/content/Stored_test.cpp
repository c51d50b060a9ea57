#include <gtest/gtest.h>

#include "core/Ascii.h"
#include "message/content/AttachmentFiles.h"
#include "message/content/ContentLoader.h"
#include "message/content/ContentServices.h"
#include "support/TestContext.h"

namespace mailer {
namespace {

struct StoredContent : testing::Test {
    TestContext test;
    MailStore store{test.context};
    Ref<TUser> account;
    TMailFolder* inbox = nullptr;

    void SetUp() override {
        ASSERT_TRUE(store.Load());
        account = *store.AddAccount("Me");
        inbox = store.FindFolder("\\\\Me\\Inbox");
        ASSERT_TRUE(inbox);
    }
    MessageNumber Store(const std::string& text, bool isOurs = false) {
        NewMessage message = NewMessage::FromBytes(ReplaceAll(text, "\n", "\r\n"));
        message.isOurs = isOurs;
        message.withoutLocalFiles = false;
        return *inbox->Handle()->OpenBase()->AddMessage(message);
    }
    ContentHelp Help() {
        return {.files =
                    std::make_shared<AttachmentFolders>(store.Accounts(), *account, test.context.dataFolder)};
    }
    Ref<TMsgContent> Load(MessageNumber number) {
        return TMsgContentLoader({}, Help()).LoadFromFolder(*inbox->Handle(), number).ValueOr(nullptr);
    }
};

std::string Bytes(const TAttach& part) {
    std::string bytes;
    StringOutput output(bytes);
    const Status status = part.WriteTo(output);
    return status ? bytes : "error: " + status.error().text;
}

TEST_F(StoredContent, ReadsItsOwnBytesWhenTheFolderIsCompacted) {
    const MessageNumber first = Store("Subject: first\n\n" + std::string(5000, 'x'));
    const MessageNumber number = Store(
        "Subject: =?utf-8?Q?Gr=C3=BC=C3=9Fe?=\nContent-Type: multipart/mixed; boundary=b\n\n--b\n\nHi\n"
        "--b\nContent-Type: image/png; name=a.png\n\n" +
        std::string(100'000, 'p') + "\n--b--\n");
    const Ref<TMsgContent> content = Load(number);
    ASSERT_TRUE(content);
    EXPECT_EQ(content->GetHeaderText("Subject"), "Grüße");
    EXPECT_EQ(content->MissingIndexFlags(), 0u);

    ASSERT_TRUE(inbox->Handle()->OpenBase()->DeleteMessages({{first, number}}));
    ASSERT_GT(*inbox->Handle()->OpenBase()->Compress(), 100'000u);
    Store(std::string(200'000, 'z')); // over the place where the picture was
    EXPECT_EQ(Bytes(*content->Parts()[1]), std::string(100'000, 'p'));
    EXPECT_FALSE(Load(number));
}

// Only a record that this program wrote may name files anywhere.
TEST_F(StoredContent, KnowsWhoNamedAFile) {
    std::ofstream(test.folder / "mine, really.txt") << "mine";
    const std::string text =
        "Subject: x\nX-JOX-FILES: " + (test.folder / "mine, really.txt").string() + "\n\nHi\n";
    const Ref<TMsgContent> ours = Load(Store(text, true)), received = Load(Store(text));
    ASSERT_EQ(ours->Parts().size(), 2u);
    EXPECT_EQ(ours->Parts()[1]->fileName + ": " + Bytes(*ours->Parts()[1]), "mine, really.txt: mine");
    EXPECT_EQ(ours->Parts()[1]->origin, Origin::ChosenFile);
    EXPECT_EQ(received->Parts()[0]->origin, Origin::Received);
    for (const Ref<TAttach>& part : received->Parts()) EXPECT_NE(Bytes(*part), "mine");
}

// Attachments that older versions kept beside the message.
TEST_F(StoredContent, FindsDetachedFiles) {
    const std::filesystem::path folder = account->GetAttachmentDir();
    ASSERT_TRUE(platform::MakeFolders(folder));
    std::ofstream(folder / "a b.pdf") << "ABC";
    const std::string text =
        "Subject: x\nContent-Type: multipart/mixed; boundary=b\n\n--b\n\nHi\n--b\nX-Content-File: " +
        (folder / "a b.pdf").string() +
        "\nContent-Type: application/pdf; name=\"../a b.pdf\"\n\n"
        "--b\nContent-Type: text/plain; name=b.txt\n\nBBB\n--b--\n";
    const auto read = [&](const Ref<TMsgContent>& content) {
        std::string files;
        for (const Ref<TAttach>& part : content->Parts()) files += part->fileName + "=" + Bytes(*part) + "|";
        return files;
    };
    EXPECT_EQ(read(Load(Store(text))), "=Hi|../a b.pdf=ABC|b.txt=BBB|");
    // The same message from elsewhere leads to no file.
    EXPECT_EQ(read(TMsgContentLoader({}, Help()).LoadFromMessage(ParseRFCMessage(text))),
              "=Hi|../a b.pdf=|b.txt=BBB|");
}

// An earlier version may have set the mark for pictures inside the HTML, or not have set it for a file.
TEST_F(StoredContent, CorrectsTheMarkOfItsAttachments) {
    using namespace MessageFlag;
    const std::string html = "\n--b\nContent-Type: text/html\n\n<img src='cid:1'>\n--b\n",
                      text = "\n--b\n\nHi\n--b\n",
                      picture = "Content-Type: image/png; name=a.png\nContent-ID: <1>\n";
    const struct {
        std::string text;
        bool hasFile;
    } cases[] = {
        {"Content-Type: multipart/related; boundary=b\n" + html + picture + "\nx\n--b--\n", false},
        {"Content-Type: multipart/mixed; boundary=b\n" + html + picture +
             "Content-Disposition: attachment\n\nx\n--b--\n",
         true},
        {"Content-Type: multipart/mixed; boundary=b\n" + text + picture + "\nx\n--b--\n", true},
        {"Content-Type: application/pdf\n\nx\n", true},
        {"\nHi\n", false},
    };
    for (const auto& c : cases) {
        const MessageNumber number = Store("Subject: x\n" + c.text);
        EXPECT_EQ(inbox->Handle()->OpenBase()->GetRecord(number)->HasAttachments(), c.hasFile) << c.text;
        EXPECT_EQ(Load(number)->MissingIndexFlags(), 0u) << c.text;
        ASSERT_TRUE(inbox->Handle()->OpenBase()->Change(
            {{number}},
            c.hasFile ? MessageValues{.clearFlags = Attachments} : MessageValues{.setFlags = Attachments}));
        EXPECT_EQ(Load(number)->MissingIndexFlags(), c.hasFile ? Attachments : AttachmentsHidden) << c.text;
    }
}

TEST_F(StoredContent, IsFoundByItsLink) {
    const MessageNumber number =
        Store("Message-ID: <a?1%41@x.org>\nFrom: Ann <ann@x.org>\nSubject: A & B\n\nHi\n");
    const TURLMsgID link = MakeMessageLink(*Load(number), store);
    const std::unique_ptr<TURLContainer> url = ParseURL(link.GetURL());
    const auto* parsed = dynamic_cast<const TURLMsgID*>(url.get());
    ASSERT_TRUE(parsed);
    EXPECT_EQ(parsed->GetDisplayText(),
              "Message from Ann <ann@x.org>, subject \"A & B\", folder \"\\\\Me\\Inbox\"");
    const auto found = FindMessageByLink(*parsed, store);
    ASSERT_TRUE(found);
    EXPECT_EQ((*found)->record.number, number);
    const auto attached = ContentOfURL(*url, store);
    ASSERT_TRUE(attached);
    EXPECT_TRUE(Bytes(**attached).ends_with("\r\n\r\nHi\r\n"));
    EXPECT_FALSE(FindMessageByLink(TURLMsgID(), store));
}

TEST(HeaderValues, AreFoundByTheNamesThatPeopleUse) {
    const auto content = TMsgContentLoader().LoadFromMessage(
        ParseRFCMessage("To: Ann <a@x>\r\nReply-To: r@x\r\nUser-Agent: m\r\nIn-Reply-To: <1@x>\r\nX-A: "
                        "1\r\nX-A: =?utf-8?Q?=C3=A4?=\r\n"
                        "To: b@x\r\n\r\n"));
    const struct {
        const char *name, *values;
    } cases[] = {{"to", "Ann <a@x>, b@x"}, {"REPLY", "r@x"}, {"Mailer", "m"},
                 {"References", "<1@x>"},  {" x-a", "1, ä"}, {"none", ""}};
    for (const auto& c : cases) EXPECT_EQ(GetHeaderValues(*content, c.name), c.values) << c.name;
}

TEST_F(StoredContent, ReadsUnlabelledTextInTheFoldersCharset) {
    inbox->Set(FolderProperty::Charset, "koi8-r");
    ASSERT_TRUE(inbox->Save());
    const std::pair<std::string, std::string> cases[] = {
        {"", "\xE4\xC1"},
        {"", "Да"},
        {"Content-Type: text/plain; charset=us-ascii\n", "\xE4\xC1"},
        {"Content-Type: text/plain; charset=windows-1251\n", "\xC4\xE0"}};
    for (const auto& [type, raw] : cases) {
        const MessageNumber number = Store(type + "From: a@b (" + raw + ")\nSubject: " + raw + "\n\n" + raw);
        const Ref<TMsgContent> content = Load(number);
        EXPECT_EQ(*content->GetText() + content->GetHeaderText("Subject") +
                      content->GetAddressText(AddressField::From),
                  "ДаДаa@b (Да)");
        const Ref<TMailMessage> listed = *inbox->Handle()->OpenBase()->GetMessage(number);
        EXPECT_EQ(listed->Subject() + listed->SenderName(), "ДаДа");
    }
}

}
}
