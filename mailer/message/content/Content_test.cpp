#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "core/Ascii.h"
#include "core/LocalTime.h"
#include "core/Texts.h"
#include "message/content/CalendarText.h"
#include "message/content/ContentLoader.h"
#include "message/content/ContentServices.h"
#include "message/content/PartWriter.h"
#include "message/content/TextNames.h"
#include "message/content/TextPieces.h"
#include "message/rfc822/HeaderWriter.h"
#include "message/text/ContentTypes.h"
#include "support/TestData.h"

namespace mailer {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// Lines are written with "\n" and read with "\r\n".
TRFCMessage Message(std::string_view text) {
    return ParseRFCMessage(ReplaceAll(std::string(text), "\n", "\r\n"));
}

std::string Bytes(const TAttach& part) {
    std::string bytes;
    StringOutput output(bytes);
    const Status status = part.WriteTo(output);
    return status ? bytes : "error: " + status.error().text;
}

// "*text/plain Text: Hello" for a version of the text, "image/png a.png: ..." for anything else.
std::vector<std::string> Shown(const TMsgContent& content) {
    std::vector<std::string> parts;
    for (const Ref<TAttach>& part : content.Parts())
        parts.push_back(
            (part->isBodyText ? "*" : "") + part->contentType + " " + part->GetDescription() + ": " +
            std::string(Trim(part->IsText() ? part->ReadText().ValueOr("nothing") : Bytes(*part))));
    return parts;
}

constexpr std::string_view kBothVersions =
    "Content-Type: multipart/alternative; boundary=b\n\n"
    "--b\nContent-Type: text/plain; charset=koi8-r\nContent-Transfer-Encoding: quoted-printable\n\n=D0=D2\n"
    "--b\nContent-Type: multipart/related; boundary=r\n\n"
    "--r\nContent-Type: text/html; charset=utf-8\n\n<b>Hi</b>\n"
    "--r\nContent-Type: image/png\nContent-ID: <pic@x>\nContent-Transfer-Encoding: base64\n\nAAEC\n"
    "--r--\n--b--\n";

TEST(Content, ChoosesTheVersionsOfTheText) {
    const std::string text = "*text/plain Text: пр", html = "*text/html HTML: <b>Hi</b>",
                      picture = std::string("image/png Part.png: \0\1\2", 23);
    const std::string made = "*text/plain Text: Hi", alone = "Content-Type: text/html\n\n<b>Hi</b>";
    const std::string behindLogo =
        "Content-Type: multipart/mixed; boundary=m\n\n--m\nContent-Type: image/gif; "
        "name=a.gif\n\nGIF\n--m\n" +
        std::string(kBothVersions) + "--m--\n";
    const struct {
        std::string_view message;
        ContentOptions options;
        std::vector<std::string> shown;
    } cases[] = {
        {kBothVersions, {}, {html, picture}},
        {kBothVersions, {.both = BodyView::TextAndHtml}, {text, html, picture}},
        {kBothVersions, {.both = BodyView::HtmlAndText}, {html, text, picture}},
        {kBothVersions, ContentOptions::PlainText(), {text, picture}},
        {kBothVersions, {.keepBoth = true}, {text, html.substr(1), picture}},
        {alone, {}, {html}},
        {alone, {.onlyHtml = BodyView::TextAndHtml}, {made, html}},
        {alone, ContentOptions::PlainText(), {made}},
        {"Subject: x\n\n<html><b>Hi</b></html>", ContentOptions::PlainText(), {made}},
        {"Subject: x\n\nHello", {}, {"*text/plain Text: Hello"}},
        {"", {}, {"*text/plain Text: "}},
        {behindLogo, {}, {html, "image/gif a.gif: GIF", picture}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Shown(*TMsgContentLoader(c.options).LoadFromMessage(Message(c.message))), c.shown)
            << c.message << int(c.options.both) << int(c.options.onlyHtml) << c.options.keepBoth;
}

TEST(Content, AnInvitationCanBeReadAndSaved) {
    const std::string calendar =
        "Content-Type: text/calendar; method=REQUEST\n\nBEGIN:VCALENDAR\nMETHOD:REQUEST\n"
        "BEGIN:VTIMEZONE\nBEGIN:STANDARD\nDTSTART:16010101T000000\nEND:STANDARD\nEND:VTIMEZONE\n"
        "BEGIN:VEVENT\nSUMMARY:Chess\\, again\nDTSTART;TZID=\"a:b\":20260131T090000\nLOCATION:Ro\n om 1\n"
        "RRULE:FREQ=WEEKLY\nBEGIN:VALARM\nDESCRIPTION:Ring\nEND:VALARM\n"
        "DESCRIPTION:Bring\\nboards\nEND:VEVENT\n"
        "BEGIN:VEVENT\nSUMMARY:Other\nEND:VEVENT\nEND:VCALENDAR\n";
    const std::string start = "Content-Type: multipart/alternative; boundary=b\n\n--b\n";
    for (const bool isAlone : {true, false}) {
        const auto content = TMsgContentLoader().LoadFromMessage(
            Message(isAlone ? calendar : start + "\nHello\n--b\n" + calendar + "--b--\n"));
        ASSERT_EQ(content->Parts().size(), 2u);
        EXPECT_EQ(content->Parts()[1]->fileName, "Part.ics");
        EXPECT_THAT(Bytes(*content->Parts()[1]), testing::StartsWith("BEGIN:VCALENDAR"));
        const std::string text = *content->GetText();
        if (isAlone)
            EXPECT_THAT(text, testing::AllOf(testing::StartsWith("Chess, again\r\n"), HasSubstr("2026"),
                                             HasSubstr("It repeats"), HasSubstr("Place: Room 1\r\n"),
                                             HasSubstr("Bring\r\nboards"), Not(HasSubstr("Ring")),
                                             Not(HasSubstr("Other"))));
        else
            EXPECT_EQ(Trim(text), "Hello");
    }
}

TEST(Content, AnInvitationIsShownInTheTimeOfTheReader) {
    ::setenv("TZ", "Europe/Berlin", 1);
    ::tzset();
    Use24Hours(true);
    const auto rule = [](const std::string& kind, const std::string& offsets, const std::string& month) {
        return "BEGIN:" + kind + "\r\nDTSTART:16010101T020000\r\n" + offsets +
               "RRULE:FREQ=YEARLY;INTERVAL=1;BYDAY=-1SU;BYMONTH=" + month + "\r\nEND:" + kind + "\r\n";
    };
    // Some programs also send the rules that a zone had long ago.
    const std::string zone =
        "BEGIN:VCALENDAR\r\nBEGIN:VTIMEZONE\r\nTZID:GMT Standard Time\r\n" +
        rule("STANDARD", "TZOFFSETFROM:+0100\r\nTZOFFSETTO:+0000\r\n", "10") +
        rule("DAYLIGHT", "TZOFFSETFROM:+0000\r\nTZOFFSETTO:+0100\r\n", "3") +
        "BEGIN:STANDARD\r\nDTSTART:19760101T000000\r\nTZOFFSETTO:+0000\r\n"
        "RRULE:FREQ=YEARLY;UNTIL=19801026T010000Z;BYDAY=SU;BYMONTHDAY=23,24,26;BYMONTH=10"
        "\r\nEND:STANDARD\r\nEND:VTIMEZONE\r\n"
        "BEGIN:VTIMEZONE\r\nTZID:Darwin\r\n"
        "BEGIN:DAYLIGHT\r\nDTSTART:19431003T020000\r\nTZOFFSETTO:+1030\r\nEND:DAYLIGHT\r\n"
        "BEGIN:STANDARD\r\nDTSTART:19420329T030000\r\nTZOFFSETTO:+0930\r\n"
        "RRULE:FREQ=YEARLY;UNTIL=19440325T163000Z;BYDAY=-1SU;BYMONTH=3\r\nEND:STANDARD\r\n"
        "END:VTIMEZONE\r\n";
    for (const auto& [time, shown] :
         {std::pair(";TZID=GMT Standard Time:20270714T140000", "15:00 (UTC+02:00)"),
          {";TZID=\"GMT Standard Time\":20270114T233000", "0:30 (UTC+01:00)"},
          {";TZID=GMT Standard Time:20270714T000000", "0:00 (GMT Standard Time)"},
          {";TZID=Darwin:20270714T140000", "6:30 (UTC+02:00)"},
          {";TZID=Elsewhere:20270714T140000", "14:00 (Elsewhere)"},
          {";TZID=GMT Standard Time:20270714T000000\r\nDTEND:20270714T020000Z", "1:00 (UTC+02:00)"},
          {":20270714T140000Z", "16:00 (UTC+02:00)"},
          {":20270714T140000", "14:00\r\n"}})
        EXPECT_THAT(DescribeCalendar(zone + "BEGIN:VEVENT\r\nDTSTART" + time + "\r\nEND:VEVENT\r\n"),
                    HasSubstr(shown));
    Use24Hours(false);
    ::unsetenv("TZ");
    ::tzset();
}

TEST(Content, AHostileCalendarCostsNoTime) {
    // Reading the rule again at each of these ends would take minutes.
    std::string rule = "RRULE:FREQ=YEARLY;BYDAY=-1SU;BYMONTH=10", ends = "\r\n";
    for (int i = 0; i < 100'000; ++i) {
        rule += ";A=B";
        ends += "END:STANDARD\r\n";
    }
    EXPECT_THAT(DescribeCalendar("BEGIN:VCALENDAR\r\nBEGIN:VEVENT\r\nDTSTART;TZID=Z:20270714T140000\r\n"
                                 "END:VEVENT\r\nBEGIN:VTIMEZONE\r\nTZID:Z\r\nBEGIN:STANDARD\r\n"
                                 "DTSTART:16010101T020000\r\nTZOFFSETTO:+0000\r\n" +
                                 rule + ends),
                HasSubstr(" (UTC"));
}

TEST(Content, AnAnswerToAnInvitationNamesWhoAnswers) {
    for (const auto& [attendee, person] :
         {std::pair{";CN=\"Lee, Ann\":MAILTO:ann@a.test", "Lee, Ann"}, {":MAILTO:ann@a.test", "ann@a.test"}})
        EXPECT_THAT(
            DescribeCalendar("BEGIN:VCALENDAR\nMETHOD:REPLY\nBEGIN:VEVENT\nATTENDEE;PARTSTAT=ACCEPTED" +
                             std::string(attendee) + "\nEND:VEVENT\nEND:VCALENDAR\n"),
            HasSubstr("\n" + std::string(person) + ": ACCEPTED"));
}

TEST(Content, ReadsItsTextInTheRightCharset) {
    const std::string russian = "\xD0\xD2";
    const Charset* koi8 = FindCharset("koi8-r");
    const struct {
        std::string type;
        std::string text, chosen; // before and after the user chose KOI8-R
    } cases[] = {
        {"text/plain; charset=koi8-r\n\n", "пр", "пр"},
        {"text/plain; charset=windows-1251\n\n", "РТ", "пр"},
        {"text/plain\n\n", "ÐÒ", "пр"},
        {"text/html\n\n<meta charset=windows-1251>", "РТ", "пр"},
    };
    for (const auto& c : cases) {
        const auto content =
            TMsgContentLoader().LoadFromMessage(Message("Content-Type: " + c.type + russian));
        EXPECT_EQ(Trim(*content->GetText()), c.text) << c.type;
        content->SetCharset(koi8);
        EXPECT_EQ(Trim(*content->GetText()), c.chosen) << c.type;
        content->SetCharset(nullptr);
        EXPECT_EQ(Trim(*content->GetText()), c.text) << c.type;
    }
}

TEST(Content, ReadsItsHeaderInTheCharsetOfItsText) {
    const auto content =
        TMsgContentLoader().LoadFromMessage(Message("Subject: \xD0\xD2\n" + std::string(kBothVersions)));
    EXPECT_EQ(content->GetHeaderText("Subject"), "пр");
    // A text file beside it may be in another.
    const auto withFile = TMsgContentLoader().LoadFromMessage(
        Message("Content-Type: multipart/mixed; boundary=b\n\n--b\nContent-Type: text/plain; "
                "charset=koi8-r\n\n\xD0\xD2\n"
                "--b\nContent-Type: text/plain; name=a.txt\n\nпр\n--b--\n"));
    EXPECT_THAT(Shown(*withFile), ElementsAre("*text/plain Text: пр", "text/plain a.txt: пр"));
}

TEST(Content, FindsPartsByTheLinksOfItsHtml) {
    const auto content = TMsgContentLoader().LoadFromMessage(Message(kBothVersions));
    for (const char* link : {"cid:pic@x", "CID:pic@x", "cid:PIC@x", "images/part.png"})
        EXPECT_EQ(content->FindByCID(link), content->Parts()[1].get()) << link;
    EXPECT_EQ(content->FindByCID("cid:other@x"), nullptr);
    EXPECT_EQ(content->FindByCID(""), nullptr);
}

TEST(Content, NumbersPartsWithoutNames) {
    const auto content = TMsgContentLoader().LoadFromMessage(
        Message("Content-Type: multipart/mixed; boundary=b\n\n--b\n\nHi\n"
                "--b\nContent-Type: application/pdf\n\n1\n--b\nContent-Type: application/pdf\n\n2\n"
                "--b\nContent-Type: message/rfc822\n\nSubject: inner\n\nInside\n--b--\n"));
    std::vector<std::string> names;
    for (const Ref<TAttach>& part : content->Parts()) names.push_back(part->fileName);
    EXPECT_THAT(names, ElementsAre("", "Part_01.pdf", "Part_02.pdf", "1.eml"));

    const auto inner = TMsgContentLoader().LoadFromAttachment(*content->Parts()[3]);
    ASSERT_TRUE(inner);
    EXPECT_EQ((*inner)->GetHeaderText("Subject"), "inner");
    EXPECT_EQ(*(*inner)->GetText(), "Inside");
}

TEST(Content, NoVersionOfTheTextIsAFile) {
    const auto content = TMsgContentLoader().LoadFromMessage(
        Message("Content-Type: multipart/mixed; boundary=m\n\n--m\n"
                "Content-Type: multipart/alternative; boundary=a\n\n--a\n\nHi\n"
                "--a\nContent-Type: text/x-amp-html\n\n<html amp4email>\n--a\nContent-Type: text/html\n\nHi\n"
                "--a\nContent-Type: text/calendar\n\nBEGIN:VCALENDAR\n--a--\n"
                "--m\nContent-Type: text/csv\n\n1,2\n--m--\n"));
    std::vector<std::string> types;
    for (const Ref<TAttach>& part : content->Parts())
        if (IsAttachedFile(*part)) types.push_back(part->contentType);
    EXPECT_THAT(types, ElementsAre("text/calendar", "text/csv"));
}

TEST(Content, RoundsEstimatedSizesToHalfTheirDigits) {
    struct Estimate final : BodySource {
        explicit Estimate(std::uint64_t itsBytes) : bytes(itsBytes) {}
        Result<std::unique_ptr<InputStream>> Open() const override { return BodyOfBytes("")->Open(); }
        Size GetSize() const override { return {bytes, false}; }
        std::uint64_t bytes;
    };
    for (const auto& [bytes, shown] : {std::pair{123'456, 123'000}, {12'345, 12'300}, {99, 90}, {7, 7}})
        EXPECT_EQ(TAttach(std::make_shared<Estimate>(bytes), Origin::Received).GetSizeText(),
                  "~" + FormatByteSize(static_cast<std::uint64_t>(shown)));
}

TEST(Content, SaysHonestlyWhatNothingHereCanOpen) {
    const auto encrypted = TMsgContentLoader().LoadFromMessage(Message(
        "Content-Type: multipart/encrypted; protocol=\"application/pgp-encrypted\"; boundary=b\n\n"
        "--b\nContent-Type: application/pgp-encrypted\n\nVersion: 1\n"
        "--b\nContent-Type: application/octet-stream; name=m.asc\n\n-----BEGIN PGP MESSAGE-----\n--b--\n"));
    ASSERT_EQ(encrypted->Parts().size(), 3u);
    EXPECT_EQ(*encrypted->GetText(), GetLng(NamedText::ProtectedPart) + "\n");
    EXPECT_EQ(encrypted->Parts()[0]->origin, Origin::Template);
    EXPECT_EQ(Bytes(*encrypted->Parts()[2]), "-----BEGIN PGP MESSAGE-----");

    const auto isSigned = TMsgContentLoader().LoadFromMessage(
        Message("Content-Type: multipart/signed; protocol=\"application/pgp-signature\"; boundary=b\n\n"
                "--b\n\nHello\n--b\nContent-Type: application/pgp-signature; name=s.asc\n\nxyz\n--b--\n"));
    EXPECT_THAT(Shown(*isSigned),
                ElementsAre("*text/plain Text: Hello", "application/pgp-signature s.asc: xyz"));
}

TEST(Content, TakesUuencodedFilesOutOfOldTexts) {
    const std::string file = EncodeTransfer(TransferEncoding::Uuencode, "old", {.fileName = "x.bin"});
    const std::string bytes(45, 'U'), line = "M" + std::string(60, '5') + "\r\n";
    const struct {
        std::string text;
        std::vector<std::string> shown;
    } cases[] = {
        {"Hi\r\n" + file + "Bye\r\n" + file,
         {"*text/plain Text: Hi\r\nBye", "application/octet-stream x.bin: old",
          "application/octet-stream x.bin: old"}},
        {"One writes\r\nbegin 644 x.bin\r\nand later\r\nend\r\n",
         {"*text/plain Text: One writes\r\nbegin 644 x.bin\r\nand later\r\nend"}},
        // Without its end, a file ends before the footer of a mailing list.
        {"BEGIN 644 x.bin\r\n" + line + line + "#;VQD\r\n____________________________________\r\nThe list",
         {"*text/plain Text: ____________________________________\r\nThe list",
          "application/octet-stream x.bin: " + bytes + bytes + "old"}},
        {"begin 644 x.bin\r\n" + line, {"*text/plain Text: ", "application/octet-stream x.bin: " + bytes}},
        {"begin 644 tests today\r\nALL OF THEM\r\nPlease",
         {"*text/plain Text: begin 644 tests today\r\nALL OF THEM\r\nPlease"}},
        {"begin 644 x.bin\r\nend\r\n", {"*text/plain Text: begin 644 x.bin\r\nend"}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Shown(*TMsgContentLoader().LoadFromMessage(ParseRFCMessage("Subject: x\r\n\r\n" + c.text))),
                  c.shown);

    const std::string boundary = "\r\n--b\r\n\r\n";
    EXPECT_THAT(Shown(*TMsgContentLoader().LoadFromMessage(
                    ParseRFCMessage("Content-Type: multipart/mixed; boundary=b\r\n" + boundary + "Hi" +
                                    boundary + "See\r\n" + file + boundary + file +
                                    "\r\n--b\r\nContent-Type: text/plain; "
                                    "name=log.txt\r\n\r\n" +
                                    file + "\r\n--b--\r\n"))),
                ElementsAre("*text/plain Text: Hi", HasSubstr(": See"), "application/octet-stream x.bin: old",
                            "application/octet-stream x.bin: old", HasSubstr("log.txt: begin 644")));
}

// A file reference in a message from outside leads nowhere.
TEST(Content, ReadsNoFileThatAMessageNames) {
    const TestFolder folder;
    std::ofstream(folder / "secret.txt") << "secret";
    struct : LocalFileFinder {
        std::optional<std::filesystem::path> Find(std::string_view name, bool isOurs) const override {
            return isOurs ? std::optional<std::filesystem::path>(name) : std::nullopt;
        }
    } finder;
    const std::string path = (folder / "secret.txt").string();
    const TRFCMessage message = Message("X-JOX-FILES: " + path + "\nX-Content-File: " + path + "\n\n");
    for (const auto& files : {std::shared_ptr<const LocalFileFinder>(),
                              std::shared_ptr<const LocalFileFinder>(&finder, [](auto*) {})})
        for (const std::string& part :
             Shown(*TMsgContentLoader({}, {.files = files}).LoadFromMessage(message)))
            EXPECT_THAT(part, testing::Not(HasSubstr(": secret")));
}

TEST(ContentTypes, AreThoseOfTheSharedDatabase) {
    const struct {
        const char *name, *type;
    } names[] = {{"a.JPG", "image/jpeg"},
                 {"a.tar.gz", "application/x-compressed-tar"},
                 {"/x/Report.PDF", "application/pdf"},
                 {"Makefile", "text/x-makefile"},
                 {"noextension", "application/octet-stream"},
                 {"x.nothing-known", "application/octet-stream"},
                 {"", "application/octet-stream"}};
    EXPECT_EQ(ContentTypeOfFileName("README.pdf"), "application/pdf");
    for (const auto& c : names) EXPECT_EQ(ContentTypeOfFileName(c.name), c.type) << c.name;
    const struct {
        const char *type, *extension;
    } types[] = {{"image/jpeg", "jpg"},    {"IMAGE/JPEG ", "jpg"},   {"text/x-vcard", "vcf"},
                 {"text/calendar", "ics"}, {"../../etc/passwd", ""}, {"application/x-zip-compressed", "zip"},
                 {"message/rfc822", "eml"}};
    for (const auto& c : types) EXPECT_EQ(ExtensionOfContentType(c.type), c.extension) << c.type;
    TAttach invitation(BodyOfBytes(""), Origin::ChosenFile);
    invitation.contentType = "text/calendar";
    EXPECT_EQ(invitation.GetDefaultName(), "Part%.ics");
}

// Whatever is attached comes back the same to the byte.
TEST(PartWriter, WritesWhatIsReadAgain) {
    std::string noise;
    for (int i = 0; i < 3000; ++i) noise += static_cast<char>(i * 7 + i / 256);
    const struct {
        std::string bytes, name;
        TransferEncoding encoding;
    } cases[] = {
        {"plain\r\ntext\r\n", "a.txt", TransferEncoding::SevenBit},
        {"no last line end", "Bericht März.txt", TransferEncoding::SevenBit},
        {"bare\nline\nends\n", "отчёт за год, часть \"1\".txt", TransferEncoding::Base64},
        {std::string(3000, 'x'), "日本語のとても長い名前のファイルは一行に収まりません.txt",
         TransferEncoding::Base64},
        {noise, "x.bin", TransferEncoding::Base64},
        {"", "empty", TransferEncoding::SevenBit},
    };
    std::string message = "Content-Type: multipart/mixed; boundary=b\r\n\r\n";
    StringOutput output(message);
    for (const auto& c : cases) {
        const auto part = MakeRef<TAttach>(BodyOfBytes(c.bytes), Origin::ChosenFile);
        part->fileName = c.name;
        const Result<PartWriter> writer = PartWriter::Make(part);
        ASSERT_TRUE(writer);
        EXPECT_EQ(writer->Encoding(), c.encoding) << c.name;
        message += "\r\n--b\r\n" + writer->Header() + "\r\n";
        ASSERT_TRUE(writer->WriteBody(output));
    }
    message += "\r\n--b--\r\n";
    const auto content = TMsgContentLoader().LoadFromMessage(ParseRFCMessage(message));
    ASSERT_EQ(content->Parts().size(), std::size(cases));
    for (std::size_t i = 0; i < std::size(cases); ++i) {
        EXPECT_EQ(content->Parts()[i]->fileName, cases[i].name);
        EXPECT_EQ(Bytes(*content->Parts()[i]), cases[i].bytes) << cases[i].name;
    }
    EXPECT_FALSE(PartWriter::Make(TAttach::FromFile("/nowhere/x.txt")));
}

TEST(Content, KeepsHtmlPiecesAroundAnAttachmentAsText) {
    const auto content = TMsgContentLoader().LoadFromMessage(
        Message("Content-Type: multipart/alternative; boundary=a\n\n--a\n\none two\n--a\n"
                "Content-Type: multipart/mixed; boundary=m\n\n--m\nContent-Type: text/html\n\none\n"
                "--m\nContent-Type: application/pdf; name=a.pdf\n\nPDF\n--m\nContent-Type: "
                "text/html\n\ntwo\n--m--\n--a--\n"));
    EXPECT_THAT(Shown(*content), ElementsAre("*text/html HTML: one", "*text/html Message_02.html: two",
                                             "application/pdf a.pdf: PDF"));
}

TEST(Content, ATextThatWasCutAroundAFileIsReadWhole) {
    for (const std::string type : {"plain", "html"}) {
        const std::string start = "--m\nContent-Type: text/" + type + "\n\n";
        const auto content = TMsgContentLoader().LoadFromMessage(
            Message("Content-Type: multipart/alternative; boundary=a\n\n--a\nContent-Type: multipart/mixed; "
                    "boundary=m\n\n" +
                    start + "one\n--m\nContent-Type: a/b\n\nfile\n" + start + "two\n--m--\n--a--\n"));
        Result<std::string> text =
            type == "html" ? ReadWholeHtml(*content, *content->Parts()[0]) : ReadWholeText(*content);
        ASSERT_TRUE(text);
        EXPECT_THAT(*text, AllOf(HasSubstr("one"), HasSubstr("two"))) << type;
    }
}

TEST(Content, AQuotationInHtmlHasAllPieces) {
    const auto content = TMsgContentLoader().LoadFromMessage(Message(
        "Content-Type: multipart/mixed; boundary=m\n\n--m\nContent-Type: text/html\n\none\n--m\n\n<two\n"
        "--m--\n"));
    const TAttach& first = *content->Parts()[0];
    EXPECT_THAT(*ReadQuotableHtml(*content, first), AllOf(HasSubstr("one"), HasSubstr("&lt;two")));
    // "Edit as new" attaches the other.
    EXPECT_THAT(*ReadWholeHtml(*content, first), Not(HasSubstr("two")));
}

TEST(Content, DecodingAddsNoAddresses) {
    const std::string raw = "a@b (=?utf-8?q?=29=2Cc=40d=28?=)";
    const auto content = TMsgContentLoader().LoadFromMessage(Message("Reply-To: " + raw + "\n\n"));
    EXPECT_EQ(TRFCAddressList(content->GetAddressText(AddressField::ReplyTo)).size(), 1u);
    EXPECT_EQ(TRFCAddressList(GetHeaderValues(*content, "Reply")).size(), 1u);
}

}
}
