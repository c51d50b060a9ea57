#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "core/Ascii.h"
#include "message/rfc822/BodyScan.h"
#include "message/rfc822/HeaderWriter.h"
#include "message/rfc822/SendableMessage.h"
#include "message/rfc822/Tokens.h"
#include "support/TestData.h"

namespace mailer {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

std::size_t LongestLine(std::string_view text) {
    std::size_t longest = 0;
    for (std::string_view line : SplitLines(text)) longest = std::max(longest, line.size());
    return longest;
}

TEST(HeaderWriter, WritesWhatReadsTheSame) {
    std::string words;
    for (int i = 0; i < 100; ++i) words += "Grüße 日本語 " + std::to_string(i) + " ";
    words.pop_back();
    const TRFCAddressList people("\"Löwe, Ann\" <ann@x.y>, b@c (zu Hause bei Jürgen), Carl <carl@x.y>");
    HeaderWriter writer;
    writer.Text("Subject", words);
    writer.Addresses("To", people);
    writer.Text("X-Blob", std::string(5000, 'x'));
    const std::vector<HeaderWriter::Parameter> name = {{"filename", "Grüße; \"2\".txt"}, {"size", ""}};
    writer.Content("Content-Disposition", "attachment", name);
    const std::string header = writer.Take();
    EXPECT_LE(LongestLine(header), BodyScan::kMaxLine);
    EXPECT_LE(LongestLine(header.substr(0, header.find("X-Blob"))), 76u);
    EXPECT_TRUE(std::all_of(header.begin(), header.end(),
                            [](char c) { return static_cast<unsigned char>(c) < 128; }));

    HeaderBlock block;
    block.Read(header);
    EXPECT_EQ(block.Fields().Subject(), words);
    EXPECT_EQ(block.Fields().Addresses(AddressField::To).ToText(), people.ToText());
    EXPECT_EQ(ContentField(block.Fields().Raw("Content-Disposition"))["filename"], "Grüße; \"2\".txt");
}

TEST(HeaderWriter, LeavesOutAFieldWithABadName) {
    HeaderWriter writer;
    for (const char* name : {"X Test", "Bcc: evil@x.y", "Größe", "", "X-Good"}) writer.Text(name, "1");
    EXPECT_EQ(writer.Take(), "X-Good: 1\r\n");
}

TEST(HeaderWriter, LetsNothingBeginAnotherField) {
    for (HeaderEncoding mode : {HeaderEncoding::Automatic, HeaderEncoding::QWords, HeaderEncoding::BWords,
                                HeaderEncoding::MarkedWords, HeaderEncoding::Plain}) {
        HeaderWriter writer(Utf8Charset(), mode);
        writer.Text("Subject", "x\r\nBcc: evil@x.y\n\nbödy");
        TRFCAddressItem item{.localPart = "a", .domain = "b"};
        item.SetDisplayName("Ann\r\nBcc: evil@x.y\rö");
        TRFCAddressList list;
        list.Add(item);
        writer.Addresses("To", list);
        HeaderBlock block;
        const std::string header = writer.Take();
        block.Read(header);
        EXPECT_EQ(block.Fields().Count(), 2u);
        EXPECT_EQ(block.Fields().Addresses(AddressField::To).size(), 1u);
    }
}

TEST(BodyScan, FindsAnEncodingThatKeepsEveryByte) {
    const struct {
        std::string body;
        TransferEncoding detected, suggested;
    } cases[] = {
        {"text\r\nmore", TransferEncoding::SevenBit, TransferEncoding::SevenBit},
        {"a\r\nFrom here\r\n", TransferEncoding::SevenBit, TransferEncoding::QuotedPrintable},
        {"space \r\nnot From here", TransferEncoding::SevenBit, TransferEncoding::QuotedPrintable},
        {"a Linux text\n", TransferEncoding::Binary, TransferEncoding::Base64},
        {"Grüße, sagte er zu allen, die noch da waren\r\n", TransferEncoding::EightBit,
         TransferEncoding::QuotedPrintable},
        {"日本語\r\n", TransferEncoding::EightBit, TransferEncoding::Base64},
        {std::string("a\0b", 3), TransferEncoding::Binary, TransferEncoding::Base64},
        {std::string(999, 'x'), TransferEncoding::Binary, TransferEncoding::Base64},
        {std::string(998, 'x') + "\r\n", TransferEncoding::SevenBit, TransferEncoding::SevenBit},
        {"cut\r", TransferEncoding::Binary, TransferEncoding::Base64},
    };
    for (const auto& c : cases) {
        StringInput input(c.body);
        const Result<BodyScan> scan = ScanBody(input);
        EXPECT_EQ(scan->Detected(), c.detected) << c.body;
        EXPECT_EQ(scan->Suggested(false), c.suggested) << c.body;
    }
}

class Sendable : public testing::Test, public SendingHelp {
protected:
    std::optional<std::filesystem::path> Find(std::string_view name, bool isOurs) const override {
        const std::filesystem::path path = folder_ / name;
        return isOurs && exists(path) ? std::optional(path) : std::nullopt;
    }
    std::vector<std::string> EntriesOfList(std::string_view name) const override {
        if (name != "Friends") return {};
        return {"Jürgen <j@x.y>", "b@x.y"};
    }
    void Put(std::string_view name, std::string_view bytes) {
        std::ofstream(folder_ / name, std::ios::binary) << bytes;
    }
    Result<Envelope> Send(std::string message, SendableOptions options = {.isOurs = true}) {
        sent_.clear();
        StringOutput output(sent_);
        return MakeSendableMessage(ParseRFCMessage(std::move(message)), *this, output, options);
    }

    const TestFolder folder_;
    std::string sent_;
};

TEST_F(Sendable, PutsInListsAndHidesBlindCopies) {
    Put("more.txt", "Carl <c@x.y>\nno address here:\n");
    const std::string message =
        "From: Me <me@x.y>\nTo: Friends <LIST>\nSubject: x\nBcc: blind@x.y, B@X.y\n"
        "To: \"more.txt\" <FILE>\nX-Jox-Delay: 5\nDate: 1 Jan 2000 00:00 GMT\n\none\n";
    const Result<Envelope> envelope = Send(message, {.isOurs = true, .now = std::chrono::sys_seconds()});
    ASSERT_TRUE(envelope);
    EXPECT_EQ(envelope->sender, "me@x.y");
    EXPECT_THAT(envelope->recipients, ElementsAre("j@x.y", "b@x.y", "c@x.y", "blind@x.y"));
    EXPECT_THAT(sent_, testing::StartsWith("From: Me <me@x.y>\r\nTo: =?utf-8?"));
    EXPECT_THAT(sent_, HasSubstr("Carl <c@x.y>\r\nSubject: x\r\nDate: Thu, 1 Jan 1970 "));
    EXPECT_THAT(sent_, testing::EndsWith("\r\n\r\none\r\n"));
    EXPECT_THAT(sent_, Not(HasSubstr("blind")));
    // From outside they are addresses like all others.
    ASSERT_TRUE(Send(message, {}));
    EXPECT_THAT(sent_, HasSubstr("<LIST>"));
}

TEST_F(Sendable, SendsARedirectedMessageOnlyToItsNewRecipients) {
    const std::string message =
        "Resent-From: Me <me@x.y>\r\nResent-To: new@x.y\r\nResent-Bcc: blind@x.y\r\nReceived: by x\r\n"
        "Resent-To: earlier@x.y\r\nFrom: ann@x.y\r\nTo: me@x.y\r\nBcc: secret@x.y\r\n\r\ntext\r\n";
    const Result<Envelope> envelope = Send(message);
    ASSERT_TRUE(envelope);
    EXPECT_EQ(envelope->sender, "me@x.y");
    EXPECT_THAT(envelope->recipients, ElementsAre("new@x.y", "blind@x.y"));
    EXPECT_EQ(sent_,
              "Resent-From: Me <me@x.y>\r\nResent-To: new@x.y\r\nReceived: by x\r\n"
              "Resent-To: earlier@x.y\r\nFrom: ann@x.y\r\nTo: me@x.y\r\n\r\ntext\r\n");
    // From outside these fields are history.
    EXPECT_THAT(Send(message, {})->recipients, ElementsAre("me@x.y", "secret@x.y"));
}

TEST_F(Sendable, GetsANewDateIfItLeavesLate) {
    const std::string message = "From: me@x.y\r\nTo: b@x.y\r\nDate: 1 Jan 2000 00:00 GMT\r\n\r\ntext\r\n";
    const SendableOptions late{.isOutgoing = true, .now = std::chrono::sys_seconds(), .isLate = true};
    ASSERT_TRUE(Send(message, late));
    EXPECT_THAT(sent_, HasSubstr("\r\nDate: Thu, 1 Jan 1970 "));
    for (const std::string& other :
         {"Resent-To: c@x.y\r\n" + message, "Content-Type: application/pkcs7-mime\r\n" + message,
          "X-Jox-Delay: 1d\r\nContent-Type: application/pkcs7-mime\r\n" + message,
          std::string(message).replace(message.find("text"), 4, "-----BEGIN PGP SIGNED MESSAGE-----")}) {
        ASSERT_TRUE(Send(other, late));
        EXPECT_THAT(sent_, HasSubstr("\r\nDate: 1 Jan 2000 "));
    }
}

TEST_F(Sendable, PutsInTheFilesThatItNames) {
    Put("a, b.txt", "Linux\ntext\n");
    Put("pic.png", std::string("\x89PNG\0", 5));
    for (const char* message :
         {"Content-Type: text/plain; charset=utf-8\nX-JOX-FILES: a, b.txt, pic.png\n\nhello",
          "Content-Type: multipart/mixed; boundary=b\nX-JOX-FILES: \"a, b.txt\"; "
          "pic.png\n\n--b\n\nhello\n--b--\n",
          "Content-Type: multipart/mixed; boundary=b\nX-JOX-FILES: pic.png\n\n--b\n\nhello\n--b\n"
          "Content-Type: text/plain; name=\"a, b.txt\"\nX-Content-File: a, b.txt\n\n--b--\n"}) {
        ASSERT_TRUE(Send(message)) << message;
        const TRFCMessage parsed = ParseRFCMessage(sent_);
        ASSERT_EQ(parsed.Root().GetPartCount(), 3u) << sent_;
        EXPECT_EQ(*ReadAll(*parsed.GetPart(1).Body()), "hello");
        EXPECT_EQ(parsed.GetPart(2).FileName(), "a, b.txt");
        EXPECT_EQ(*ReadAll(*parsed.GetPart(2).Body()), "Linux\ntext\n");
        EXPECT_EQ(*ReadAll(*parsed.GetPart(3).Body()), std::string("\x89PNG\0", 5));
        EXPECT_FALSE(NamesLocalFiles(parsed));
    }
    ASSERT_TRUE(
        Send("Content-Type: image/png\nContent-Transfer-Encoding: 7bit\nX-Content-File: pic.png\n\n"));
    EXPECT_EQ(*ReadAll(*ParseRFCMessage(sent_).Root().Body()), std::string("\x89PNG\0", 5));
}

TEST_F(Sendable, NeverLeavesWithoutItsAttachment) {
    EXPECT_EQ(Send("X-JOX-FILES: gone.txt\n\nhello").error().kind, ErrorKind::NotFound);
    EXPECT_FALSE(Send("X-Content-File: gone.txt\n\n"));
    EXPECT_TRUE(Send("X-JOX-FILES: gone.txt\n\nhello", {.isOurs = true, .skipMissingFiles = true}));
    Put("there.txt", "secret");
    EXPECT_FALSE(Send("X-JOX-FILES: there.txt\n\nhello", {.isOurs = false}));
    EXPECT_FALSE(Send("Resent-To: a@b\nX-JOX-FILES: there.txt\n\nhello"));
    EXPECT_THAT(sent_, Not(HasSubstr("secret")));
}

TEST_F(Sendable, KeepsNamesAndRecipientsInEveryHeaderMode) {
    const std::pair<const char*, const char*> cases[] = {{"koi8-r", "Иванов, Иван"},
                                                         {"shift_jis", "表, 能"},
                                                         {"iso-2022-jp", "日本, 語"},
                                                         {"utf-8", "Ö \"x\" <y>"}};
    for (const auto& [name, text] : cases)
        for (int mode = 0; mode <= 4; ++mode) {
            const Charset& charset = CharsetOf(name);
            const std::string raw = *charset.Encode('"' + QuoteSpecials(text) + '"');
            const auto envelope =
                Send("Content-Type: text/plain; charset=" + charset.Name() + "\nTo: " + raw + " <i@x.y>\n\n",
                     {.isOurs = true, .headerEncoding = static_cast<HeaderEncoding>(mode)});
            EXPECT_THAT(envelope->recipients, ElementsAre("i@x.y"));
            const TRFCAddressList sent = ParseRFCMessage(sent_).Headers().Addresses(AddressField::To);
            EXPECT_EQ(sent.size(), 1u) << sent_;
            EXPECT_EQ(sent[0].GetDisplayName(&charset), text) << sent_;
            EXPECT_EQ(sent_.find('\x1B'), std::string::npos);
            if (charset.Name() == "koi8-r") {
                EXPECT_EQ(sent_.find(*charset.Encode("Иванов")) != std::string::npos, mode >= 3) << sent_;
            }
        }
}

TEST_F(Sendable, AddsFilesBesideAnAlternative) {
    Put("a.bin", "\1\2\3");
    ASSERT_TRUE(
        Send("X-JOX-FILES: a.bin\nContent-Type: multipart/alternative; "
             "boundary=b\n\n--b\n\none\n--b\n\ntwo\n--b--\n",
             {.isOurs = true, .uuencodeFiles = true}));
    const TRFCMessage sent = ParseRFCMessage(sent_);
    EXPECT_EQ(sent.Root().MediaType(), "multipart/mixed");
    EXPECT_EQ(sent.Root().GetPart(0).MediaType(), "multipart/alternative");
    EXPECT_EQ(sent.Root().GetPart(0).GetPartCount(), 2u);
    EXPECT_EQ(sent.Root().GetPart(1).Encoding(), TransferEncoding::Uuencode);
    EXPECT_EQ(*ReadAll(*sent.Root().GetPart(1).Body()), "\1\2\3");
    EXPECT_FALSE(Send("X-JOX-FILES: a.bin\nContent-Type: application/pkcs7-mime\n\nsecret"));
}

TEST_F(Sendable, KeepsAnEmptyGroupTheDateAndBinaryBodies) {
    const std::string header = "To: undisclosed-recipients:;\r\nDate: 1 Jan 2000 00:00 GMT\r\n";
    ASSERT_TRUE(Send(header + "X-Jox-Delay: 5\r\nContent-Transfer-Encoding: binary\r\n\r\na\rb\nc"));
    EXPECT_THAT(sent_, testing::StartsWith(header));
    EXPECT_EQ(*ReadAll(*ParseRFCMessage(sent_).Root().Body()), "a\rb\nc");
}

}
}
