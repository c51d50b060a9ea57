#include <gtest/gtest.h>

#include "core/Ascii.h"
#include "message/content/AttachmentFiles.h"
#include "message/content/ContentLoader.h"
#include "message/content/ContentServices.h"
#include "message/content/DetachFiles.h"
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

TEST_F(StoredContent, FindsDetachedFilesAgain) {
    const std::filesystem::path folder = account->GetAttachmentDir();
    ASSERT_TRUE(platform::MakeFolders(folder));
    const TRFCMessage message = ParseRFCMessage(
        "Subject: x\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\nHi\r\n"
        "--b\r\nContent-Type: application/pdf; name=\"../a b.pdf\"\r\nContent-Transfer-Encoding: "
        "base64\r\n\r\nQUJD\r\n"
        "--b\r\nContent-Type: text/plain; name=b.txt\r\n\r\nBBB\r\n--b--\r\n");
    std::string rest;
    StringOutput output(rest);
    const auto files = DetachAttachments(message, {message.GetPart(2)}, folder, output);
    ASSERT_TRUE(files);
    EXPECT_EQ(*files, std::vector{folder / "a b.pdf"});
    EXPECT_EQ(rest.find("QUJD"), std::string::npos);

    const auto read = [&](const Ref<TMsgContent>& content) {
        std::string text;
        for (const Ref<TAttach>& part : content->Parts()) text += part->fileName + "=" + Bytes(*part) + "|";
        return text;
    };
    const MessageNumber number = Store(ReplaceAll(rest, "\r\n", "\n"));
    EXPECT_EQ(read(Load(number)), "=Hi|../a b.pdf=ABC|b.txt=BBB|");
    // The same message from elsewhere leads to no file.
    EXPECT_EQ(read(TMsgContentLoader({}, Help()).LoadFromMessage(ParseRFCMessage(rest))),
              "=Hi|../a b.pdf=|b.txt=BBB|");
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
