#include <gmock/gmock.h>

#include <fstream>

#include "filters/conditions/Condition.h"
#include "filters/sources/MemContentMsgSource.h"
#include "filters/sources/MsgMsgSource.h"
#include "message/charsets/TransferCoders.h"
#include "support/TestStore.h"

namespace mailer::filters {
namespace {

using testing::HasSubstr;

const std::string kMessage =
    "From: =?utf-8?Q?M=C3=BCller=2C_Hans?= <hans@x.org>\r\nTo: ann@x.org\r\nCc: \"Doe, J\" <j@x.org>\r\n"
    "Reply-To: list@x.org\r\nX-Pad: " +
    std::string(9000, 'p') +
    "\r\nX-Late: one\r\n two\r\nSubject: Plans\r\nX-Priority: 1\r\n"
    "Content-Type: multipart/mixed; boundary=b\r\n\r\n"
    "--b\r\nContent-Type: text/plain; charset=iso-8859-1\r\nContent-Transfer-Encoding: "
    "quoted-printable\r\n\r\n"
    "Gr=FC=\r\n=DFe\r\n"
    "--b\r\nContent-Type: text/html; charset=koi8-r\r\n\r\n<b>\xED</b>\xC9\xD2\r\n"
    "--b\r\nContent-Type: application/pdf; name=\"a.pdf\"\r\n\r\nBINARY\r\n--b--\r\n";

struct Sources : TestStore {
    SourceContext context;
    TMsgMsgSource source{context};

    void Use(NewMessage message) {
        const Ref<FolderHandle>& inbox = Folders().Inbox()->Handle();
        source.SetMessage(inbox, *inbox->OpenBase()->GetMessage(*inbox->OpenBase()->AddMessage(message)));
    }
};

TEST_F(Sources, AnswerFromIndexHeaderAndBody) {
    Use(NewMessage::FromBytes(kMessage));
    TMemContentMsgSource unstored(context, kMessage, kMessage.size());
    for (const char* line :
         {"0`0`4`Müller, Hans", "0`0`0`list@x.org", "0`7`CC`0`j@x.org", "0`7`To`1`j@x.org",
          "0`7`x-late`4`one two", "0`5`2`^Subject: Plans$", "0`4`0`grüße", "0`4`0`Мир", "0`4`1`<b>",
          "0`6`0`<b>", "0`4`1`BINARY", "0`6`11`Plans/0AМир", "0`9`0`*.pdf", "0`14`1"}) {
        EXPECT_TRUE(TMsgComplexFilter::Parse(line).Match(source)) << line;
        EXPECT_TRUE(TMsgComplexFilter::Parse(line).Match(unstored)) << line;
    }
    std::vector<std::string> asked;
    context.findContact = [&](std::string_view address, auto, auto) {
        return std::optional(asked.emplace_back(address));
    };
    EXPECT_TRUE(TMsgComplexFilter::Parse("0`11`0`4").Match(source));
    EXPECT_THAT(asked, testing::ElementsAre("hans@x.org", "ann@x.org", "j@x.org"));
    // No rule may delete mail on the server because its header does not show a signature. Nor may a later
    // one, if the first would have spared signed mail.
    for (const char* line : {"0`30`0", "0`30`2", "0`30`3", "2`30`0"}) {
        const bool matched = TMsgComplexFilter::Parse(line).Match(unstored);
        EXPECT_TRUE(unstored.TakeUnanswered(matched)) << line;
    }
}

TEST_F(Sources, UseTheRecordsCharsetForAllPartsOnlyIfTheUserChoseIt) {
    NewMessage message =
        NewMessage::FromBytes("Content-Type: text/plain; charset=iso-8859-1\r\n\r\n\xED\xC9\xD2");
    message.charset = CharsetKey("koi8-r");
    Use(message);
    EXPECT_THAT(source.GetText(TextKind::Body), HasSubstr("íÉÒ"));
    message.flags = MessageFlag::CharsetChosen;
    Use(message);
    EXPECT_THAT(source.GetText(TextKind::Body), HasSubstr("Мир"));
}

TEST_F(Sources, ReadHtmlInTheCharsetThatItDeclares) {
    Use(NewMessage::FromBytes("Content-Type: text/html\r\n\r\n<meta charset=koi8-r>\xED\xC9\xD2"));
    EXPECT_THAT(source.GetText(TextKind::Body), HasSubstr("Мир"));
}

TEST_F(Sources, NameTheFilesInsideWinmailDat) {
    std::string tnef("\x78\x9F\x3E\x22\0\0", 6);
    const auto add = [&](std::string_view id, const std::string& data) {
        std::uint16_t sum = 0;
        for (const char c : data) sum = static_cast<std::uint16_t>(sum + static_cast<unsigned char>(c));
        tnef.append("\x02").append(id).append({static_cast<char>(data.size()), 0, 0, 0}).append(data);
        tnef.append({static_cast<char>(sum), static_cast<char>(sum >> 8)});
    };
    add({"\x02\x90\x06\0", 4}, std::string(14, '\0'));
    add({"\x10\x80\x01\0", 4}, "plan.pdf");
    add({"\x0F\x80\x06\0", 4}, "pdf");
    Use(
        NewMessage::FromBytes("Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\nHi\r\n--b\r\n"
                              "\r\nBye\r\n--b\r\n"
                              "Content-Type: application/ms-tnef; name=winmail.dat\r\n"
                              "Content-Transfer-Encoding: base64\r\n\r\n" +
                              EncodeTransfer(TransferEncoding::Base64, tnef) + "\r\n--b--\r\n"));
    EXPECT_EQ(source.GetText(TextKind::AttachmentNames), "plan.pdf\r\nwinmail.dat");
}

TEST_F(Sources, ReadOnlyOwnFilesInTheAttachmentFolder) {
    std::filesystem::create_directories(ann->GetAttachmentDir());
    const auto inside = ann->GetAttachmentDir() / "inside.txt", outside = test.folder / "outside.txt";
    for (const auto& [file, isOurs] : {std::pair{inside, true}, {inside, false}, {outside, true}}) {
        std::ofstream(file) << "secret";
        NewMessage message = NewMessage::FromBytes("X-Content-File: " + file.string() + "\r\n\r\n");
        message.isOurs = isOurs;
        message.withoutLocalFiles = false;
        Use(message);
        EXPECT_EQ(source.GetText(TextKind::Body).starts_with("secret"), isOurs && file == inside) << file;
    }
}

}
}
