#include "message/rfc822/Message.h"

#include <gtest/gtest.h>

#include "core/Ascii.h"
#include "message/rfc822/LocalFiles.h"
#include "message/rfc822/MessageRecords.h"

namespace mailer {

using namespace std::literals;

namespace {

std::string BodyOf(const TRFCMessagePart& part) { return *ReadAll(*part.Body()); }

// "multipart/mixed(text/plain[one]message/rfc822(text/plain[two]))"
std::string Outline(const TRFCMessagePart& part) {
    std::string text = part.MediaType();
    if (!part.GetPart(0)) return text + '[' + BodyOf(part) + ']';
    text += '(';
    for (TRFCMessagePart below = part.GetPart(0); below; below = below.NextPart()) text += Outline(below);
    return text + ')';
}

TEST(Message, FindsItsParts) {
    const struct {
        const char* message;
        const char* outline;
    } cases[] = {
        {"Subject: x\n\none", "text/plain[one]"},
        {"", "text/plain[]"},
        {"\n\n\nSubject: x\n\none", "text/plain[one]"},
        {"no header at all\n\nmore", "text/plain[no header at all\n\nmore]"},
        {"Content-Type: multipart/mixed; boundary=b\n\npreamble\n--b\n\none\n--b \n\ntwo\n\n--b--\nepilogue",
         "multipart/mixed(text/plain[one]text/plain[two\n])"},
        // The last part of a cut message keeps its end.
        {"Content-Type: multipart/mixed; boundary=b\n\n--b\n\none\n--b\n\ntwo\n",
         "multipart/mixed(text/plain[one]text/plain[two\n])"},
        {"Content-Type: multipart/mixed; boundary=b\n\n--bc\n\n--b\n\n--b-\n x--b\n--b--",
         "multipart/mixed(text/plain[--b-\n x--b])"},
        {"Content-Type: multipart/mixed; boundary=b\n\n--b\nContent-Type: text/html\n--b\n--b\n\ntwo\n--b--",
         "multipart/mixed(text/html[]text/plain[two])"},
        // An outer boundary ends everything inside.
        {"Content-Type: multipart/mixed; boundary=b\n\n--b\nContent-Type: multipart/related; boundary=bb\n\n"
         "--bb\n\none\n--b\n\ntwo\n--b--",
         "multipart/mixed(multipart/related(text/plain[one])text/plain[two])"},
        {"Content-Type: multipart/digest; boundary=b\n\n--b\n\nSubject: y\n\none\n--b--",
         "multipart/digest(message/rfc822(text/plain[one]))"},
        {"Content-Type: multipart/digest; boundary=b\n\n--b\n--b\n\nSubject: y\n\none\n--b\n--b--",
         "multipart/digest(message/rfc822(text/plain[one]))"},
        {"Content-Type: message/rfc822\nContent-Transfer-Encoding: base64\n\nU3ViamVjdDogeA==",
         "message/rfc822[Subject: x]"},
        {"Content-Type: multipart/mixed; boundary=b\n\nnot one part", "text/plain[not one part]"},
        {"Content-Type: text/html\nthis line lost its blank\nSubject: x\n\none", "text/html[one]"},
        {"From: a@b\nlost one\nlost two\nContent-Type: text/html\n\none", "text/html[one]"},
        {"Content-Transfer-Encoding: base64\nlost\n\nb25l", "text/plain[one]"},
        {"Content-Type: multipart/mixed;\nboundary=b\n\n--b\n\none\n--b--",
         "multipart/mixed(text/plain[one])"},
        {"Content-Type: multipart/mixed; boundary=b\n\n--b\nDear Ann,\nNote: come at five\n\nBob\n"
         "--b\nNote: at five\nDear Ann\n\nBob\n--b\nContent-Type: text/plain\nall there is\n\n--b--",
         "multipart/mixed(text/plain[Dear Ann,\nNote: come at five\n\nBob]"
         "text/plain[Note: at five\nDear Ann\n\nBob]text/plain[all there is\n])"},
        {"Content-Type: multipart/mixed; boundary=b (comment)\n\n--b\n\none\n--b--",
         "multipart/mixed(text/plain[one])"},
        {"Content-Type: multipart/mixed; boundary=\"=?a?b?c\"\n\n--=?a?b?c\n\none\n--=?a?b?c--",
         "multipart/mixed(text/plain[one])"},
        {"Subject: x\nThe empty line is missing.", "text/plain[The empty line is missing.]"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Outline(ParseRFCMessage(c.message).Root()), c.outline) << c.message;
        // Other line ends produce the same parts.
        for (const char* lineEnd : {"\r\n", "\r"}) {
            const std::string outline = Outline(ParseRFCMessage(ReplaceAll(c.message, "\n", lineEnd)).Root());
            EXPECT_EQ(ReplaceAll(outline, lineEnd, "\n"), c.outline) << c.message;
        }
    }
}

TEST(Message, ReadsShortParametersInAnyOrder) {
    const ContentField field("text/plain; format=flowed; charset=utf-8; boundary=b");
    EXPECT_EQ(field["format"] + "|" + field["charset"] + "|" + field["boundary"], "flowed|utf-8|b");
}

TEST(Message, FindsItsCharset) {
    for (const char* message : {"Content-Type: text/plain; charset=koi8-r (Cyrillic)\n\n",
                                "Content-Type: text/plain; charset=koi8-r format=flowed\n\n",
                                "Content-Type: multipart/mixed; boundary=b\n\n--b\n\none\n--b\nContent-Type: "
                                "multipart/mixed; boundary=c\n\n"
                                "--c\nContent-Type: text/plain; charset=koi8-r\n\n--c--\n--b\nContent-Type: "
                                "text/plain; charset=x\n\n--b--"})
        EXPECT_EQ(ParseRFCMessage(message).Root().Charset(), "koi8-r") << message;
    EXPECT_EQ(ContentField("text/plain; charset=koi8-r format=flowed")["format"], "flowed");
}

TEST(Message, ReadsIdsWithoutBrackets) {
    const TRFCMessage message = ParseRFCMessage("Message-ID: 2@a (by x)\nIn-Reply-To: 1@a\n\n");
    EXPECT_EQ(message.Headers().MessageId(), "<2@a>");
    EXPECT_EQ(message.Headers().References(), std::vector<std::string>{"<1@a>"});
}

TEST(Message, KnowsWhereItsPartsLieInTheFile) {
    const std::string text =
        "From: a@b\r\nContent-Type: multipart/mixed; boundary=\"x y\"\r\n\r\n"
        "--x y\r\nContent-Type: image/png; name=a.png\r\n\r\nPNG\r\n--x y--\r\n";
    const auto file = std::make_shared<MemoryFile>("other bytes" + text + "and more");
    const Result<TRFCMessage> message = ParseRFCMessage(file, 11, text.size());
    ASSERT_TRUE(message);
    const TRFCMessagePart part = message->Root().GetPart(0);
    EXPECT_EQ(text.substr(part.Offset(), part.Size()), "Content-Type: image/png; name=a.png\r\n\r\nPNG");
    EXPECT_EQ(text.substr(part.BodyOffset(), part.BodySize()), "PNG");
    EXPECT_EQ(part.GetPartPath(), "1");
    EXPECT_EQ(*ReadAll(*message->Raw()), text);
    EXPECT_TRUE(message->HasAttachments());
}

// Otherwise, the signature of such a part would be wrong.
TEST(Message, AMultipartEndsBeforeTheLineEndOfTheNextBoundary) {
    const std::string inner = "Content-Type: multipart/mixed; boundary=c\r\n\r\n--c\r\n\r\none\r\n--c--";
    const TRFCMessage message = ParseRFCMessage("Content-Type: multipart/signed; boundary=b\r\n\r\n--b\r\n" +
                                                inner + "\r\n--b\r\n\r\ntwo\r\n--b--\r\n");
    const TRFCMessagePart part = message.Root().GetPart(0);
    EXPECT_EQ(*ReadAll(*message.Raw(part.Offset(), part.Size())), inner);
}

TEST(Message, FindsAttachmentsAmongSignedPartsAndVersions) {
    const auto multipart = [](std::string type, std::initializer_list<std::string> parts) {
        std::string text = "Content-Type: multipart/" + type + "; boundary=" + type + "\n\n";
        for (const std::string& part : parts) text += "--" + type + "\n" + part + "\n";
        return text + "--" + type + "--\n";
    };
    const std::string text = "\nHi", html = "Content-Type: text/html\n\n<b>Hi</b>",
                      pdf = "Content-Type: application/pdf; name=a.pdf\n\nPDF",
                      scan = "Content-Type: application/pdf\n\nPDF",
                      picture = "Content-Type: image/png; name=a.png\nContent-ID: <a@b>\n\nPNG",
                      webp = "Content-Type: image/webp; name=a.webp\nContent-ID: <a@b>\n\nWEBP",
                      signature = "Content-Type: application/pgp-signature; name=signature.asc\n\nx";
    const std::pair<std::string, bool> cases[] = {
        {multipart("alternative", {text, html}), false},
        {multipart("alternative", {text, multipart("related", {html, picture})}), false},
        {multipart("alternative", {text, multipart("mixed", {html, pdf, html})}), true},
        {multipart("signed", {text, signature}), false},
        {multipart("signed", {multipart("mixed", {text, pdf}), signature}), true},
        {multipart("encrypted", {pdf, pdf}), false},
        // Scanners and phones send files that look like a part of the text.
        {scan, true},
        {multipart("mixed", {text, scan}), true},
        {multipart("mixed", {html, "Content-ID: <1>\nContent-Disposition: inline\n" + pdf}), true},
        {multipart("mixed", {text, picture}), true},
        {multipart("mixed", {picture, html}), false},
        {multipart("related",
                   {html, "Content-ID: <1>\nContent-Type: application/octet-stream; name=a.PNG\n\nx"}),
         false},
        {multipart("mixed", {html, "Content-ID: <1>\nContent-Type: image/tiff; name=fax.tif\n\nx"}), true},
        {multipart("report", {text, "Content-Type: message/delivery-status\n\nx"}), false},
        {multipart("mixed", {text, text}), false},
        {multipart("alternative", {text, "Content-Type: text/calendar\n\nx"}), true},
        // Newsletters. Beside the text, a photo of this type would have no tab.
        {multipart("related", {html, webp}), false},
        {multipart("mixed", {html, webp}), true},
        // Some servers turn multipart/signed into multipart/mixed.
        {multipart("mixed", {text, signature}), false},
        // The user may attach a signature, and what was signed or encrypted before.
        {multipart("mixed", {text, ReplaceAll(signature, "signature.asc", "a.pdf.asc")}), true},
        {multipart("mixed", {text, "Content-Type: application/pgp-encrypted; name=a.pdf.gpg\n\nx"}), true},
        {multipart("mixed", {text, "Content-Type: application/pkcs7-mime; name=a.pdf.p7m\n\nx"}), true},
        {multipart("mixed", {text, "Content-Type: application/pkcs7-mime; name=smime.p7m\n\nx"}), false},
        {"Content-Type: application/octet-stream; name=smime.p7m\nContent-Disposition: attachment\n\nx",
         false},
        {"Content-Type: text/plain; name=a.txt\n\nHi", false}};
    for (const auto& [message, expected] : cases)
        EXPECT_EQ(ParseRFCMessage(message).HasAttachments(), expected) << message;
}

TEST(Message, ReadsFileNamesInEveryForm) {
    const struct {
        const char* fields;
        const char* name;
    } cases[] = {
        {"Content-Disposition: attachment; filename=a.txt", "a.txt"},
        {"Content-Type: text/plain; name=\"a b.txt\"", "a b.txt"},
        {"Content-Disposition: attachment; filename=two words.txt; size=1", "two words.txt"},
        {"Content-Disposition: attachment; filename*=utf-8''L%C3%B6we.txt", "Löwe.txt"},
        {"Content-Disposition: attachment; filename=\"=?iso-8859-1?Q?L=F6we.txt?=\"", "Löwe.txt"},
        {"Content-Disposition: attachment; filename*10=\"k\"; filename*2=c; filename*0*=utf-8''%C3%A4;\n"
         " filename*1=b; filename*3=d; filename*4=e; filename*5=f; filename*6=g; filename*7=h; "
         "filename*8=i;\n"
         " filename*9=j",
         "äbcdefghijk"},
        {"Content-Disposition: attachment; filename=\"C:\\temp\\a.txt\"", "C:\\temp\\a.txt"},
        {"Content-Type: a/b; name=good.txt\nContent-Disposition: attachment; filename=\".\"", "good.txt"},
        {"Content-Type: text/plain charset=utf-8; name=x", "x"},
        {"Content-Disposition: filename=\"a.txt\"; size=1", "a.txt"},
        {"Content-Type: text/plain; charset=koi8-r; name=\"\xD4\xC5\xD3\xD4.txt\"", "тест.txt"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(ParseRFCMessage(std::string(c.fields) + "\n\n").Root().FileName(), c.name) << c.fields;
}

// Nothing here may take more than linear time or keep more than the limits: a test that hangs has failed.
TEST(Message, BearsHostileOnes) {
    std::string nested;
    for (int i = 0; i < 10'000; ++i) {
        const std::string boundary = "b" + std::to_string(i);
        nested += "Content-Type: multipart/mixed; boundary=" + boundary + "\n\n--" + boundary + "\n";
    }
    const TRFCMessage deep = ParseRFCMessage("Subject: deep\n" + nested);
    EXPECT_EQ(deep.GetPartCount(), TRFCMessage::kMaxDepth + 1);
    EXPECT_TRUE(deep.GetPart(TRFCMessage::kMaxDepth).IsAttachment());
    EXPECT_EQ(deep.Headers().Subject(), "deep");

    std::string many = "Content-Type: multipart/mixed; boundary=b\n\n";
    for (int i = 0; i < 50'000; ++i) many += "--b\n\ntext\n";
    EXPECT_EQ(ParseRFCMessage(many).GetPartCount(), TRFCMessage::kMaxParts);

    std::string lines = "Subject: long\n";
    for (int i = 0; i < 1'000'000; ++i) lines += "X-Line: some text to fill it\n";
    const TRFCMessage longHeader = ParseRFCMessage(lines + "\nbody");
    EXPECT_EQ(longHeader.Headers().Subject(), "long");
    EXPECT_EQ(BodyOf(longHeader.Root()), "body");
    EXPECT_LE(longHeader.Headers().Count(), HeaderBlock::kMaxFields);

    std::string ids, words;
    for (int i = 0; i < 200'000; ++i) ids += '<' + std::to_string(i) + '>', words += "=?a?Q?x";
    const TRFCMessage longLines =
        ParseRFCMessage("References: <a>\nIn-Reply-To: " + ids + "\nFrom: " + words + "\n\n");
    EXPECT_EQ(longLines.Headers().References().size(), 200'001u);
    EXPECT_EQ(longLines.Headers().Addresses(AddressField::From).size(), 1u);

    std::string named =
        "Content-Type: multipart/mixed; boundary=b; x=" + std::string(3'000'000, 'x') + "\n\n";
    for (int i = 0; i < 9000; ++i) named += "--b\nContent-Type: a/b; charset=koi8-r; name=\xE4\xC1\n\n";
    EXPECT_EQ(AttachmentNames(ParseRFCMessage(named)), std::vector<std::string>(9000, "Да"));

    const std::string boundary(70'000, '-');
    EXPECT_EQ(Outline(ParseRFCMessage("Content-Type: multipart/mixed; boundary=" + boundary + "\n\n--" +
                                      boundary + "\n\none\n--" + boundary + "--\n")
                          .Root()),
              "multipart/mixed(text/plain[one])");
}

// A file far larger than the pieces in which it should be read, made while it is read.
class EndlessFile final : public ByteFile {
public:
    explicit EndlessFile(std::string head, std::string tail)
        : head_(std::move(head)), tail_(std::move(tail)) {}
    Result<std::size_t> ReadAt(std::uint64_t offset, char* data, std::size_t size) const override {
        largestRead_ = std::max(largestRead_, size);
        std::size_t count = 0;
        for (; count < size && offset + count < kSize; ++count) {
            const std::uint64_t at = offset + count;
            data[count] = at < head_.size()            ? head_[at]
                          : at >= kSize - tail_.size() ? tail_[at - (kSize - tail_.size())]
                          : at % 78 == 76              ? '\r'
                          : at % 78 == 77              ? '\n'
                                                       : 'A';
        }
        return count;
    }
    Status WriteAt(std::uint64_t, std::string_view) override { return Error("read only"); }
    Result<std::uint64_t> Size() const override { return kSize; }
    Status Resize(std::uint64_t) override { return Error("read only"); }
    Status Sync() override { return {}; }

    mutable std::size_t largestRead_ = 0;

private:
    static constexpr std::uint64_t kSize = 20'000'000;

    std::string head_, tail_;
};

TEST(Message, ReadsLargeOnesInPieces) {
    const auto file = std::make_shared<EndlessFile>(
        "Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n"
        "Content-Transfer-Encoding: base64\r\n\r\n",
        "\r\n--b\r\n\r\nlast\r\n--b--\r\n");
    const Result<TRFCMessage> message = ParseRFCMessage(file);
    ASSERT_TRUE(message);
    ASSERT_EQ(message->Root().GetPartCount(), 2u);
    EXPECT_EQ(BodyOf(message->Root().GetPart(1)), "last");
    EXPECT_LE(file->largestRead_, std::size_t{1} << 20);
}

TEST(HeaderBlock, ReadsOnlyTheHeader) {
    HeaderBlock block;
    ASSERT_TRUE(block.Read(
        "From mbox line\nSubject: =?utf-8?Q?Gr=C3=BC=C3=9Fe?=\n =?utf-8?B?IQ==?=\n"
        "References: <1@a> (x)\n <2@a>\nIn-Reply-To: <3@a>\nsubject : two\nX-Priority: 1 (Highest)\n"
        "MESSAGE-ID: <4@a>\n\nbody"));
    const HeaderFields fields = block.Fields();
    EXPECT_EQ(fields.RawValue(0), "=?utf-8?Q?Gr=C3=BC=C3=9Fe?=\n =?utf-8?B?IQ==?=");
    EXPECT_EQ(fields.Subject(), "two"); // the last one counts
    EXPECT_EQ(fields.References(), (std::vector<std::string>{"<1@a>", "<2@a>", "<3@a>"}));
    EXPECT_EQ(fields.MessageId(), "<4@a>");
    EXPECT_EQ(fields.Priority(), 1);
    EXPECT_FALSE(block.Read("Subject: cut of"));
    EXPECT_EQ(block.Fields().Subject(), "cut of");
}

TEST(MessageRecords, AnswerByNumber) {
    const TRFCMessage message = ParseRFCMessage(
        "From: Ann <ann@x.y>\nTo: b@x.y\nTo: c@x.y\nReferences: <1@a>\nReferences: <2@a>\n"
        "Content-Type: multipart/mixed; boundary=b\n\n--b\n"
        "Content-Type: text/plain; charset=utf-8; name=a.txt\n\n\n--b\n"
        "Content-Type: message/rfc822\n\nSubject: x\n\n\n--b--\n");
    const std::pair<std::uint32_t, const char*> expected[] = {
        {24, "<2@a>"},        {57, "<1@a> <2@a>"}, {70, "Ann <ann@x.y>"}, {73, "b@x.y and others"},
        {75, "b@x.y, c@x.y"},
    };
    for (const auto& [number, value] : expected)
        EXPECT_EQ(GetMessageRecord(message, number), value) << number;
    EXPECT_EQ(GetPartRecord(message.GetPart(1), 9), "PLAIN");
    EXPECT_EQ(GetPartRecord(message.GetPart(1), 18), "UTF-8");
    EXPECT_EQ(AttachmentNames(message), (std::vector<std::string>{"a.txt", "01.EML"}));
}

TEST(LocalFiles, AreCutOutOfWhatComesFromOutside) {
    const std::string inner = "Subject: in\r\nX-JOX-Files: /etc/passwd,\r\n /etc/shadow\r\n\r\ntext\r\n";
    const TRFCMessage message = ParseRFCMessage(
        "X-Content-File: /etc/passwd\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n"
        "Content-Type: message/rfc822\r\n\r\n" +
        inner + "\r\n--b\r\nx-content-file: /etc/passwd\r\n\r\n--b--\r\n");
    ASSERT_TRUE(NamesLocalFiles(message));
    std::string clean;
    StringOutput output(clean);
    ASSERT_TRUE(CopyWithoutLocalFiles(message, output));
    EXPECT_EQ(
        clean,
        "N-Content-File: /etc/passwd\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n"
        "Content-Type: message/rfc822\r\n\r\nSubject: in\r\nN-JOX-Files: /etc/passwd,\r\n /etc/shadow\r\n\r\n"
        "text\r\n\r\n--b\r\nN-content-file: /etc/passwd\r\n\r\n--b--\r\n");
    EXPECT_FALSE(NamesLocalFiles(ParseRFCMessage(clean)));

    // No field comes to light that was too far down, or behind lines that only look like a header with this
    // one.
    std::string many, text(3'900'000, 'x');
    for (std::size_t i = 1; i < HeaderBlock::kMaxFields; ++i) many += "a:\r\n";
    for (const std::string& hidden :
         {many + "X-JOX-Files: a\r\nX-JOX-Files: b\r\n\r\nbody",
          "X-JOX-Files: " + text + "\r\na: " + text + "\r\nX-JOX-Files: b\r\n\r\nbody",
          "Content-Type: multipart/mixed; boundary=b\r\nno field\r\nX-JOX-Files: a\r\nno field\r\n"
          "Content-Type: text/plain\r\n\r\n--b\r\nX-Content-File: b\r\n\r\nbody"s}) {
        clean.clear();
        ASSERT_TRUE(CopyWithoutLocalFiles(ParseRFCMessage(hidden), output));
        EXPECT_FALSE(NamesLocalFiles(ParseRFCMessage(clean)));
        EXPECT_TRUE(clean.ends_with("\r\nbody"));
    }
}

}
}
