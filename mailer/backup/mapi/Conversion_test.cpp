#include "backup/mapi/Conversion.h"

#include <gmock/gmock.h>

#include "backup/mapi/TestMessage.h"

namespace mailer::mapi {
namespace {

using testing::HasSubstr;
using testing::Not;

struct MapiConversion : testing::Test {
    MemoryMessage message;
    MemoryAddressBook book;
    TM2R_InternalAttributes attributes;

    Result<std::string> Text(ConversionOptions options = {}) {
        std::string text;
        StringOutput output(text);
        const Status done = ConvertMapiMessageToRfc822(message, output, options, &book, attributes);
        return done ? Result<std::string>(text) : done.error();
    }
    Status Fill(bool htmlAllowed) {
        return ConvertRfc822ToMapiMessage(
            message,
            ParseRFCMessage(
                "From: Ann <ann@x.org>\r\nTo: Bob <bob@x.org>\r\nBcc: cy@x.org\r\nX-Priority: 1\r\n"
                "Reply-To: r@x.org\r\nSubject: =?utf-8?Q?Gr=C3=BC=C3=9Fe?=\r\nMessage-ID: <1@x>\r\n"
                "Content-Type: multipart/mixed; boundary=m\r\n\r\n--m\r\n"
                "Content-Type: multipart/alternative; boundary=a\r\n\r\n--a\r\n"
                "Content-Type: text/plain; charset=iso-8859-1\r\n\r\nK\xE4se\r\n--a\r\n"
                "Content-Type: text/html\r\n\r\n<b>cheese</b>\r\n--a--\r\n--m\r\n"
                "Content-Type: text/plain; name=a.txt\r\n\r\nfile\r\n--m--\r\n"),
            nullptr, "sent", htmlAllowed, book);
    }
};

TEST_F(MapiConversion, BuildsTheHeaderFromPropertiesAndTransportFields) {
    book.directory["/o=Firm/cn=ann"] = "ann@firm.example";
    message.props = {{{Prop::Subject, "Привет"},
                      {Prop::InternetCodePage, 1251},
                      {Prop::SenderName, "Ann (ann@firm.example)"},
                      {Prop::SenderAddress, "/o=Firm/cn=ann"},
                      {Prop::SenderAddressType, "EX"},
                      {Prop::InternetMessageId, "<1@x>\r\nBcc: evil@x"}}};
    message.recipients = {
        {{{Prop::RecipientType, kTo}, {Prop::DisplayName, "b@x.org"}, {Prop::EmailAddress, "b@x.org"}}}};
    EXPECT_EQ(
        *Text(),
        "Subject: =?windows-1251?B?z/Do4uXy?=\r\nMessage-ID: <1@x> Bcc: evil@x\r\n"
        "From: Ann <ann@firm.example>\r\nX-Priority: 3 (Normal)\r\nTo: b@x.org\r\nMime-Version: 1.0\r\n");

    message.props.Set(Prop::TransportHeaders, "Subject: as sent\r\nContent-Type: text/old\r\n\r\n--part\r\n");
    EXPECT_THAT(*Text(),
                AllOf(testing::StartsWith("Subject: as sent\r\nMessage-ID"), Not(HasSubstr("text/old"))));
    message.props.Set(Prop::InternetContent, Binary{"as\nit was"});
    EXPECT_EQ(*Text(), "as\nit was");
}

TEST_F(MapiConversion, SkipsItemsThatAreNotMail) {
    for (const auto& [name, calendar, skipped] : {std::tuple("ipm.contact", false, true),
                                                  {"IPM.Contacts", false, false},
                                                  {"IPM.Appointment", false, false},
                                                  {"IPM.Schedule.Meeting", true, true}}) {
        message.props.Set(Prop::MessageClass, name);
        EXPECT_EQ(Text({.skipCalendarItems = calendar})->empty(), skipped) << name;
        EXPECT_EQ(attributes.skipped, skipped) << name;
    }
}

TEST_F(MapiConversion, AMessageSurvivesBothDirections) {
    ASSERT_TRUE(Fill(false));
    EXPECT_EQ(message.props.Text(Prop::Body), "Käse");
    EXPECT_EQ(message.props.Text(Prop::ReplyRecipientEntries),
              std::string("\1\0\0\0\14\0\0\0\7\0\0\0r@x.org\0", 20));
    const auto inner = std::make_shared<MemoryMessage>();
    inner->props = {{{Prop::Subject, "inner"}, {Prop::Body, "text"}}};
    (void)message.CreateAttach();
    message.attachments.back()->props.Set(Prop::AttachMethod, kEmbedded);
    message.attachments.back()->embedded = inner;

    const TRFCMessage back = ParseRFCMessage(*Text());
    EXPECT_EQ(back.Headers().Subject(), "Grüße");
    EXPECT_EQ(back.Headers().Addresses(AddressField::Bcc).ToText(), "cy@x.org");
    EXPECT_EQ(back.Headers().Priority(), 2);
    const TRFCMessagePart files = back.Root().GetPart(1);
    EXPECT_EQ(*ReadAll(*files.GetPart(0).Body()), "<b>cheese</b>");
    EXPECT_EQ(files.GetPart(1).FileName(), "a.txt");
    EXPECT_EQ(files.GetPart(2).GetPart(0).Headers().Subject(), "inner");

    message = {};
    ASSERT_TRUE(Fill(true));
    EXPECT_EQ(message.props.Text(Prop::Html), "<b>cheese</b>");
    EXPECT_EQ(message.attachments.size(), 1u);
}

TEST_F(MapiConversion, OneFailedPieceFailsTheMessage) {
    for (const Prop piece : {Prop::RecipientType, Prop::Body, Prop::AttachData}) {
        message = {};
        message.failing = piece;
        EXPECT_FALSE(Fill(false));
        message = {};
        ASSERT_TRUE(Fill(false));
        message.failing = message.attachments[0]->failing = piece;
        EXPECT_FALSE(Text());
    }
}

}
}
