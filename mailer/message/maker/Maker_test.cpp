#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <fstream>

#include "core/Texts.h"
#include "message/maker/AutomaticMail.h"
#include "message/maker/MakerSource.h"
#include "message/maker/MessageMaker.h"
#include "message/maker/OriginalParts.h"
#include "message/maker/ReadingConfirmation.h"
#include "message/maker/Redirector.h"
#include "store/folders/FolderTree.h"
#include "store/folders/MailStore.h"
#include "support/TestContext.h"

namespace mailer {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

class Maker : public testing::Test {
protected:
    Maker() : account_(MakeRef<TUser>(context_.context, TUser::Role::Account, context_.folder / "Ann")) {
        account_->Set(AccountProperty::FromName, "Ann");
        account_->Set(AccountProperty::FromAddress, "ann@x.y");
    }
    std::string Put(std::string_view name, std::string_view bytes) {
        std::ofstream(context_.folder / name, std::ios::binary) << bytes;
        return (context_.folder / name).string();
    }
    static std::string WriteAll(TMessageMaker& maker) {
        std::string bytes;
        StringOutput output(bytes);
        const Status status = maker.Write(output);
        EXPECT_TRUE(status) << status.error().text;
        return bytes;
    }
    static std::string BodyOf(const TRFCMessagePart& part) { return *ReadAll(*part.Body()); }

    TestContext context_;
    const Ref<TUser> account_;
    MakerHelp help_{context_.clock};
};

TEST_F(Maker, TextsTravelAsTheAccountWantsAndAsServersLetThem) {
    const std::string longLine(2000, 'x');
    const struct {
        std::string_view text;
        int encoding; // the account's
        std::string_view headers;
    } cases[] = {
        {"plain\nlines", 1, "Content-Type: text/plain\r\n"},
        {"Grüße", 0, "Content-Type: text/plain; charset=\"utf-8\"\r\nContent-Transfer-Encoding: 8bit\r\n"},
        {"Grüße", 2, "Content-Type: text/plain; charset=\"utf-8\"\r\nContent-Transfer-Encoding: base64\r\n"},
        {"From here on", 1, "Content-Type: text/plain\r\nContent-Transfer-Encoding: quoted-printable\r\n"},
        {"-- \nAnn", 1, "Content-Type: text/plain\r\nContent-Transfer-Encoding: quoted-printable\r\n"},
        {longLine, 0, "Content-Type: text/plain\r\nContent-Transfer-Encoding: quoted-printable\r\n"},
    };
    for (const auto& c : cases) {
        account_->Set(AccountProperty::BodyEncoding, c.encoding);
        TMessageMaker maker(account_, help_);
        maker.Add(std::make_unique<TMsgMakerTextPart>(c.text));
        const std::string bytes = WriteAll(maker);
        EXPECT_THAT(bytes, HasSubstr("MIME-Version: 1.0\r\n" + std::string(c.headers) + "\r\n"));
        EXPECT_TRUE(bytes.ends_with("\r\n"));
        EXPECT_EQ(BodyOf(ParseRFCMessage(bytes).Root()),
                  ReplaceAll(std::string(c.text), "\n", "\r\n") + "\r\n");
    }
}

TEST_F(Maker, UsesACharsetThatHoldsTheText) {
    const struct {
        std::string_view charset, text, expected;
    } cases[] = {{"iso-2022-jp", "日本語", "iso-2022-jp"},
                 {"windows-1252", "日本語", "utf-8"},
                 {"utf-16", "Grüße", "utf-8"}};
    for (const auto& c : cases) {
        TMessageMaker maker(account_, help_);
        maker.SetCharset(FindCharset(c.charset));
        maker.Add(std::make_unique<TMsgMakerTextPart>(c.text));
        const TRFCMessage message = ParseRFCMessage(WriteAll(maker));
        EXPECT_EQ(ToLowerAscii(message.Root().Charset()), c.expected);
        EXPECT_EQ(CharsetOf(c.expected).Decode(BodyOf(message.Root())), std::string(c.text) + "\r\n");
    }
}

TEST_F(Maker, WritesNoHeaderThatItWasNotMeantToWrite) {
    help_.findHeaderItem = [](std::string_view name, std::stop_token) {
        return name == "x-copy" ? std::optional(HeaderItem{"X-COPY", true}) : std::nullopt;
    };
    TMessageMaker maker(account_, help_);
    maker.SetHeader("x-copy", "Jürgen <j@x.y>");
    maker.SetHeader("subject", "one\r\nBcc: evil@x.y");
    for (const char* name : {"Date", "CONTENT-TYPE", "X-JOX-FILES", "X-Content-File", "Bad: name", ""})
        maker.SetHeader(name, "evil");
    maker.SetHeader("References", "<1@x> <2@x>");
    maker.SetHeader("In-Reply-To", "<1@x>");
    maker.SetHeader("X-My-Own", "mine");
    maker.options.priority = TMsgHeaderMaker::Priority::High;
    const TRFCMessage message = ParseRFCMessage(WriteAll(maker));
    const HeaderFields fields = message.Headers();
    std::vector<std::string_view> names;
    for (std::size_t i = 0; i < fields.Count(); ++i) names.push_back(fields.Name(i));
    EXPECT_THAT(names, ElementsAre("Date", "From", "Message-ID", "In-reply-to", "References", "Subject",
                                   "X-Priority", "MIME-Version", "X-COPY", "X-my-own"));
    EXPECT_THAT(fields.Value("X-Copy"), testing::EndsWith("?= <j@x.y>"));
    EXPECT_EQ(fields.Value("From"), "Ann <ann@x.y>");
    EXPECT_EQ(fields.Value("In-Reply-To"), "<2@x>");
}

class Scheduler final : public SendingSchedule {
public:
    std::int32_t Add(const TUser&, std::string_view messageId, std::string_view when,
                     std::string_view caption) override {
        asked = Join(std::array{messageId, when, caption}, "|");
        return 7;
    }
    std::string asked;
};

TEST_F(Maker, OptionsBecomeFields) {
    Scheduler scheduler;
    help_.schedule = &scheduler;
    TMessageMaker maker(account_, help_);
    maker.SetHeader("Subject", "news");
    maker.SetHeader("Reply-To", "Ann <answers@x.y>");
    maker.options = {.askReadingConfirmation = true,
                     .priority = TMsgHeaderMaker::Priority::Normal,
                     .postponedUntil = "+15m",
                     .automatic = MakerOptions::Automatic::Generated};
    const TRFCMessage message = ParseRFCMessage(WriteAll(maker));
    const HeaderFields fields = message.Headers();
    EXPECT_EQ(fields.Value("Disposition-Notification-To"), "answers@x.y");
    EXPECT_EQ(fields.Value("Auto-Submitted"), "auto-generated");
    EXPECT_EQ(fields.Value("X-Jox-Delay"), "+15m");
    EXPECT_EQ(fields.Value("X-Jox-Delay-Event"), "7");
    EXPECT_FALSE(fields.Has("X-Priority"));
    EXPECT_EQ(scheduler.asked,
              fields.MessageId() + "|+15m|" + FormatText(Text::PostponedSendingOfMessage, "news"));
}

TEST_F(Maker, AFileArrivesToTheByteEvenAlone) {
    for (std::string_view bytes : {"", "Linux\ntext\n", "no last line end", "cr lf\r\n", "\r\n\r\n"}) {
        TMessageMaker maker(account_, help_);
        maker.Add(std::make_unique<TMsgMakerSinglePart>(TAttach::FromFile(Put("a.txt", bytes))));
        EXPECT_EQ(BodyOf(ParseRFCMessage(WriteAll(maker) + "\r\n").GetPart(1)), bytes);
    }
    TMessageMaker maker(account_, help_);
    maker.Add(std::make_unique<TMsgMakerSinglePart>(TAttach::FromFile(context_.folder / "missing")));
    EXPECT_FALSE(maker.MakeFile());
}

// Stands in for an engine.
class Seal final : public MessageProtector {
public:
    Status Protect(std::shared_ptr<const ByteFile> plainMessage, const TUser&, bool, bool encrypt,
                   OutputStream& output, std::stop_token) override {
        if (Status status = output.Write("sealed "); !status || fails) return Error("no key");
        return output.Write(encrypt ? std::to_string(*plainMessage->Size() > 0) : "signed");
    }
    bool fails = false;
};

TEST_F(Maker, NeverWritesAPlainMessageWhereAProtectedOneWasAskedFor) {
    Seal smime;
    const auto write = [&](MakerOptions options) {
        TMessageMaker maker(account_, help_);
        maker.options = options;
        maker.Add(std::make_unique<TMsgMakerTextPart>("secret"));
        std::string bytes;
        StringOutput output(bytes);
        const bool isWritten = bool(maker.Write(output));
        EXPECT_EQ(isWritten, !bytes.empty());
        return bytes;
    };
    EXPECT_EQ(write({.encrypt = true}), "");
    EXPECT_EQ(write({.sign = true}), "");
    help_.smime = &smime;
    EXPECT_EQ(write({.encrypt = true}), "sealed 1");
    EXPECT_EQ(write({.encrypt = true, .useSmime = false}), "");
    smime.fails = true;
    EXPECT_EQ(write({.sign = true}), "");
}

const std::string kOriginal =
    "Return-Path: <bob@x.y>\r\nFrom: bob@x.y\r\nTo: ann@x.y\r\nMessage-ID: <1@x.y>\r\n"
    "Content-Type: multipart/mixed; boundary=b\r\n\r\npreamble\r\n--b\r\n\r\ntext\r\n--b\r\n"
    "Content-Type: application/pdf; name=\"A.PDF\"\r\nContent-Transfer-Encoding: base64\r\n"
    "Subject: stray\r\n\r\ncGRm\r\n--b\r\n"
    "Content-Disposition: attachment; filename=b.txt\r\n\r\nfile\r\n--b--\r\n";

TEST_F(Maker, CarriesTheOriginalMessageOrPiecesOfIt) {
    TMessageMaker maker(account_, help_);
    const TRFCMessage original = ParseRFCMessage(kOriginal);
    maker.Add(std::make_unique<TMsgMakerTextPart>("see below"));
    maker.Add(MakeOriginalMessagePart(original));
    maker.Add(MakeOriginalMessagePart(original, MessageCopy::Attachments::Drop));
    maker.Add(*MakeOriginalHeaderPart(original));
    for (auto& file : MakeOriginalFileParts(original, "*.pdf, *.doc")) maker.Add(std::move(file));
    const TRFCMessage message = ParseRFCMessage(WriteAll(maker));

    std::vector<TRFCMessagePart> parts;
    for (TRFCMessagePart part = message.Root().GetPart(0); part; part = part.NextPart())
        parts.push_back(part);
    ASSERT_EQ(parts.size(), 5u);
    EXPECT_EQ(BodyOf(parts[1]), kOriginal);
    EXPECT_EQ(parts[2].GetPart(0).GetPartCount(), 1u);
    EXPECT_EQ(BodyOf(parts[2].GetPart(0).GetPart(0)), "text");
    EXPECT_EQ(parts[3].MediaType(), "text/rfc822-headers");
    EXPECT_EQ(BodyOf(parts[3]), kOriginal.substr(0, kOriginal.find("preamble")));
    EXPECT_EQ(parts[4].FileName(), "A.PDF");
    EXPECT_EQ(BodyOf(parts[4]), "pdf");
    EXPECT_FALSE(parts[4].Headers().Has("Subject"));
}

TEST(MessageCopy, ChangesOnlyWhatCouldNotTravel) {
    const std::string longLine(3000, 'x');
    const std::string original = "Subject: " + longLine +
                                 "\nX-Content-File: /etc/passwd\nContent-Type: multipart/mixed; "
                                 "boundary=b\n\n--b\nX-Keep: 1\n\nshort\n--b\nContent-Type: text/html\n\n" +
                                 longLine + "\nend\n--b\n\n" + std::string("nul\0", 4) + "\n--b--\n";
    const TRFCMessage message = ParseRFCMessage(original);
    std::string bytes;
    StringOutput output(bytes);
    ASSERT_TRUE(MessageCopy::Make(message, message.Root())->Write(output));
    for (std::string_view line : SplitLines(bytes)) EXPECT_LE(line.size(), 998u);
    EXPECT_THAT(bytes, Not(HasSubstr("passwd")));
    EXPECT_THAT(bytes, HasSubstr("\r\n--b\r\nX-Keep: 1\r\n\r\nshort\r\n--b\r\n"));
    const TRFCMessage copy = ParseRFCMessage(bytes);
    EXPECT_EQ(ReplaceAll(copy.Headers().Subject(), " ", ""), longLine);
    EXPECT_EQ(*ReadAll(*copy.GetPart(2).Body()), longLine + "\r\nend");
    EXPECT_EQ(*ReadAll(*copy.GetPart(3).Body()), std::string("nul\0", 4));
}

TEST(MessageCopy, AMessageThatIsOnlyAFileIsEmptyWithoutIt) {
    const TRFCMessage message = ParseRFCMessage(
        "Subject: x\r\nContent-Type: application/pdf; name=a.pdf\r\nContent-ID: <1>\r\n\r\npdf\r\n");
    std::string bytes;
    StringOutput output(bytes);
    ASSERT_TRUE(MessageCopy::Make(message, message.Root(), MessageCopy::Attachments::Drop)->Write(output));
    EXPECT_EQ(bytes, "Subject: x\r\nContent-Type: text/plain\r\n\r\n");
}

class FilesIn final : public SendingHelp {
public:
    explicit FilesIn(std::filesystem::path folder = {}) : folder_(std::move(folder)) {}
    std::optional<std::filesystem::path> Find(std::string_view name, bool isOurs) const override {
        return isOurs && exists(folder_ / name) ? std::optional(folder_ / name) : std::nullopt;
    }
    std::vector<std::string> EntriesOfList(std::string_view) const override { return {}; }

private:
    std::filesystem::path folder_;
};

TEST_F(Maker, PassesOnOnlyFilesThatTheUserChose) {
    MailStore store(context_.context);
    ASSERT_TRUE(store.Load());
    const Ref<TUser> account = *store.AddAccount("Ann");
    const Ref<FolderHandle> folder = store.Folders(*account).Outbox()->Handle();
    Put("chosen.txt", "chosen");
    const auto help = std::make_shared<FilesIn>(context_.folder.Path());
    for (const bool isOurs : {true, false}) {
        NewMessage stored = NewMessage::FromBytes("From: a@x.y\r\nX-JOX-FILES: chosen.txt\r\n\r\ntext\r\n");
        stored.isOurs = isOurs;
        stored.withoutLocalFiles = false;
        const MessageNumber number = *folder->OpenBase()->AddMessage(stored);
        const Result<TRFCMessage> message = TMessageMakerSource(folder, number, help).GetMessage();
        ASSERT_TRUE(message);
        EXPECT_FALSE(NamesLocalFiles(*message));
        EXPECT_EQ(message->HasAttachments(), isOurs);
        // Without the file the message is not whole.
        EXPECT_EQ(bool(TMessageMakerSource(folder, number).GetMessage()), !isOurs);
    }
    store.Close();
}

TEST_F(Maker, PassesOnNoMessageOfWhichAPartIsStillOnItsServer) {
    MailStore store(context_.context);
    ASSERT_TRUE(store.Load());
    const Ref<TUser> account = *store.AddAccount("Ann");
    const Ref<FolderHandle> folder = store.Folders(*account).Inbox()->Handle();
    NewMessage stored = NewMessage::FromBytes("From: a@x.y\r\n\r\ntext\r\n");
    stored.flags = MessageFlag::SomeParts;
    const MessageNumber number = *folder->OpenBase()->AddMessage(stored);
    TMessageMakerSource original(folder, number);
    EXPECT_TRUE(original.GetContent()); // What is here can be quoted.
    EXPECT_FALSE(original.GetMessage());
    store.Close();
}

TEST_F(Maker, ARedirectedMessageStaysItsAuthorsAndGoesToNewPeople) {
    TMessageRedirector redirector(*account_, context_.clock);
    std::string stored, sent;
    StringOutput toStored(stored), toSent(sent);
    EXPECT_FALSE(redirector.Write(ParseRFCMessage(kOriginal), toStored));
    redirector.to = "Jürgen <j@x.y>";
    redirector.bcc = "blind@x.y";
    // It may have been redirected before.
    ASSERT_TRUE(redirector.Write(ParseRFCMessage("Resent-Cc: old@x.y\r\n" + kOriginal), toStored));
    const Result<Envelope> envelope =
        MakeSendableMessage(ParseRFCMessage(stored), FilesIn(), toSent, {.isOurs = true});
    ASSERT_TRUE(envelope);
    EXPECT_EQ(envelope->sender, "ann@x.y");
    EXPECT_THAT(envelope->recipients, ElementsAre("j@x.y", "blind@x.y"));
    EXPECT_THAT(sent, StartsWith("Resent-Date: "));
    EXPECT_THAT(sent, Not(HasSubstr("blind")));
    EXPECT_TRUE(sent.ends_with(kOriginal.substr(kOriginal.find("From:"))));
}

TEST_F(Maker, AMessageWithoutMimeFieldsGetsAllThatItsNewEncodingNeeds) {
    TMessageRedirector redirector(*account_, context_.clock);
    redirector.to = "bob@x.y";
    const std::string line(2000, 'a');
    for (const char* version : {"", "MIME-Version: 1.0\r\n"}) {
        std::string copy;
        StringOutput output(copy);
        ASSERT_TRUE(redirector.Write(
            ParseRFCMessage("From: ann@x.y\r\n" + std::string(version) + "\r\n" + line + "\r\n"), output));
        const TRFCMessage message = ParseRFCMessage(copy);
        EXPECT_EQ(message.Headers().Value("MIME-Version"), "1.0");
        EXPECT_EQ(copy.find("MIME-Version"), copy.rfind("MIME-Version"));
        EXPECT_EQ(message.Root().Encoding(), TransferEncoding::QuotedPrintable);
        EXPECT_THAT(BodyOf(message.Root()), StartsWith(line));
    }
}

TEST(AutomaticMail, IsNeverAnsweredAutomatically) {
    const struct {
        const char* header;
        bool mayAnswer;
    } cases[] = {
        {"From: bob@x.y\n", true},
        {"From: bob@x.y\nAuto-Submitted: no\nPrecedence: first-class\n", true},
        {"From: bob@x.y\nAuto-Submitted: auto-replied (vacation)\n", false},
        {"From: bob@x.y\nPrecedence: Bulk\n", false},
        {"From: bob@x.y\nX-Spam-Flag: NO\n", true},
        {"From: bob@x.y\nX-Spam-Flag: YES\n", false},
        {"From: bob@x.y\nList-Id: <l.x.y>\n", false},
        {"From: bob@x.y\nReturn-Path: <>\n", false},
        {"From: MAILER-DAEMON@x.y\n", false},
        {"From: bob@x.y\nContent-Type: multipart/report; boundary=b\n\n--b\n\n--b--\n", false},
        {"Subject: nobody\n", false},
        {"From: bob@x.y\nReturn-Path: < > (bounce)\n", false},
        {"From: bob@x.y\nReturn-Path: <owner-cats@x.y>\n", false},
        {"From: bob@x.y\nReply-To: cats-request@x.y\n", false},
        {"From: No_Reply@x.y\n", false},
        {"From: do.not.reply@x.y\n", false},
        {"From: no-reply+123@x.y\n", false},
        {"From: bounce@x.y\n", false},
        {"From: bouncer@x.y\n", true},
    };
    for (const auto& c : cases)
        EXPECT_EQ(MayAnswerAutomatically(ParseRFCMessage(std::string(c.header) + "\ntext\n")), c.mayAnswer)
            << c.header;
}

TEST_F(Maker, ConfirmsReadingOnlyToWhoAskedForIt) {
    const auto confirm = [&](std::string_view fields, bool automatically) {
        TMessageMaker maker(account_, help_);
        const TRFCMessage message = ParseRFCMessage(std::string(fields) + kOriginal);
        const Status status =
            FillReadingConfirmation(maker, message, {.sentAutomatically = automatically}, "I have read it.");
        return status ? WriteAll(maker) : "";
    };
    EXPECT_EQ(confirm("", false), "");
    EXPECT_EQ(confirm("Disposition-Notification-To: /etc/aliases <FILE>\r\n", false), "");
    EXPECT_EQ(confirm("Disposition-Notification-To: other@x.y\r\n", true), "");
    EXPECT_EQ(confirm("Disposition-Notification-To: bob@x.y\r\nAuto-Submitted: auto-replied\r\n", true), "");
    EXPECT_NE(confirm("Disposition-Notification-To: other@x.y\r\n", false), "");

    const TRFCMessage report = ParseRFCMessage(confirm("Disposition-Notification-To: bob@x.y\r\n", true));
    EXPECT_EQ(report.Headers().Addresses(AddressField::To).ToText(), "bob@x.y");
    EXPECT_EQ(report.Root().MediaType(), "multipart/report");
    EXPECT_EQ(report.Root().ContentType()["report-type"], "disposition-notification");
    EXPECT_FALSE(MayAnswerAutomatically(report));
    ASSERT_EQ(report.Root().GetPartCount(), 3u);
    EXPECT_EQ(report.GetPart(2).MediaType(), "message/disposition-notification");
    EXPECT_THAT(BodyOf(report.GetPart(2)),
                HasSubstr("Final-Recipient: rfc822;ann@x.y\r\nOriginal-Message-ID: <1@x.y>\r\n"
                          "Disposition: manual-action/MDN-sent-automatically; displayed\r\n"));
}

TEST_F(Maker, ExpandsOnlyTheListsAndFilesThatTheUserEntered) {
    const std::string file = '"' + Put("people", "secret@x.y\n") + "\" <FILE>";
    const struct Everything : SendingHelp {
        std::optional<std::filesystem::path> Find(std::string_view name, bool) const override { return name; }
        std::vector<std::string> EntriesOfList(std::string_view) const override { return {"secret@x.y"}; }
    } everything;
    const auto leaks = [&](const std::string& stored) {
        std::string sent;
        StringOutput output(sent);
        const auto envelope =
            MakeSendableMessage(ParseRFCMessage(stored), everything, output, {.isOurs = true});
        return !envelope || std::ranges::count(envelope->recipients, "secret@x.y") > 0;
    };
    std::vector<std::string> lists = {file, "Friends <list>"};
    // Cutting an overlong line must not separate a backslash from the parenthesis that it escapes.
    for (std::size_t size = 975; size < 1000; ++size)
        lists.push_back("a@b (" + std::string(size, 'x') + "\\),Friends<LIST>,\\()");
    for (const std::string& list : lists)
        for (const bool isEntered : {false, true}) {
            const bool expands = isEntered && !list.starts_with("a@b");
            for (const char* name : {"To", "Bcc", "Apparently-To"}) {
                TMessageMaker maker(account_, help_);
                maker.SetHeader("To", "a@b");
                maker.SetHeader(name, list);
                maker.AllowLocalRecipients(isEntered ? list : "Others <LIST>");
                EXPECT_EQ(leaks(WriteAll(maker)), expands) << name << list;
            }
            TMessageRedirector redirector(*account_, context_.clock);
            redirector.to = list;
            redirector.recipientsEnteredByUser = isEntered;
            std::string stored;
            StringOutput output(stored);
            ASSERT_TRUE(redirector.Write(ParseRFCMessage("To: " + file + "\r\n\r\nHi"), output));
            EXPECT_EQ(leaks(stored), expands) << list;
        }

    TMessageMaker maker(account_, help_);
    ASSERT_TRUE(
        FillReadingConfirmation(maker,
                                ParseRFCMessage("Disposition-Notification-To: evil@x.y "
                                                "(=?utf-8?q?=29=2C=22/some/file=22=3CFILE=3E=28?=)\r\n\r\n"),
                                {}, ""));
    EXPECT_EQ(ParseRFCMessage(WriteAll(maker)).Headers().Addresses(AddressField::To).size(), 1u);
}

TEST_F(Maker, RevealsNoBlindRecipientsOfAnEarlierRedirection) {
    const TRFCMessage sent = ParseRFCMessage(
        std::string("Resent-From: ann@x.y\r\nResent-Bcc: secret@x.y\r\nResent-Message-ID: <2@x.y>\r\n") +
        kOriginal);
    TMessageRedirector redirector(*account_, context_.clock);
    redirector.to = "carl@x.y";
    std::string redirected;
    StringOutput output(redirected);
    ASSERT_TRUE(redirector.Write(sent, output));
    EXPECT_THAT(redirected, testing::Not(HasSubstr("secret@x.y")));

    TMessageMaker maker(account_, help_);
    maker.Add(MakeOriginalMessagePart(sent));
    EXPECT_THAT(WriteAll(maker), testing::Not(HasSubstr("secret@x.y")));
}

TEST_F(Maker, FollowsTheAccountsHeaderAndAttachmentEncoding) {
    account_->Set(AccountProperty::Charset, "koi8-r");
    account_->Set(AccountProperty::HeaderEncoding, 4);
    account_->Set(AccountProperty::AttachmentEncoding, 1);
    TMessageMaker maker(account_, help_);
    maker.SetHeader("To", "undisclosed-recipients:;");
    maker.SetHeader("Cc", "\"Да, Да\" <i@x.y>");
    maker.Add(std::make_unique<TMsgMakerTextPart>("ASCII"));
    maker.Add(std::make_unique<TMsgMakerSinglePart>(TAttach::FromFile(Put("a.bin", "\1\2"))));
    const std::string bytes = WriteAll(maker);
    EXPECT_THAT(bytes, HasSubstr("To: undisclosed-recipients:;\r\nCC: \"\xE4\xC1, \xE4\xC1\" <i@x.y>\r\n"));
    EXPECT_THAT(bytes, HasSubstr("begin 644 a.bin\r\n"));
    const TRFCMessage message = ParseRFCMessage(bytes);
    EXPECT_EQ(message.Root().Charset(), "koi8-r");
    EXPECT_EQ(BodyOf(message.GetPart(2)), "\1\2");
}

TEST_F(Maker, WritesHtmlInTheCharsetOfTheMessage) {
    account_->Set(AccountProperty::Charset, "iso-8859-1");
    for (const std::string meta : {"<meta http-equiv=Content-Type content='text/html; charset=utf-8'>", ""}) {
        TMessageMaker maker(account_, help_);
        maker.Add(std::make_unique<TMsgMakerTextPart>("<html>" + meta + "caf\u00E9 \u0416", "text/html"));
        const TRFCMessage message = ParseRFCMessage(WriteAll(maker));
        EXPECT_EQ(message.Root().Charset(), meta.empty() ? "utf-8" : "iso-8859-1");
        EXPECT_THAT(BodyOf(message.Root()),
                    HasSubstr(meta.empty() ? "<html>caf\u00E9 \u0416" : "charset=iso-8859-1'>caf\xE9 &#"));
    }
}

TEST_F(Maker, SendsFilesInAnEncodingThatKeepsTheirBytes) {
    for (const bool uuencodes : {false, true}) {
        account_->Set(AccountProperty::AttachmentEncoding, uuencodes);
        TMessageMaker maker(account_, help_);
        maker.Add(std::make_unique<TMsgMakerTextPart>("Hello"));
        maker.Add(std::make_unique<TMsgMakerSinglePart>(TAttach::FromFile(Put("Prüf, x.txt", "a\nb\n"))));
        const std::string bytes = WriteAll(maker);
        const TRFCMessage message = ParseRFCMessage(bytes);
        EXPECT_EQ(message.GetPart(2).Encoding(),
                  uuencodes ? TransferEncoding::Uuencode : TransferEncoding::Base64);
        EXPECT_EQ(BodyOf(message.GetPart(2)), "a\nb\n");
        EXPECT_EQ(std::ranges::count_if(bytes, [](char c) { return c < 0; }), 0) << bytes;
    }
}

TEST_F(Maker, PassesEachFileOnOnce) {
    const auto mixed = [](std::initializer_list<std::string> parts, const std::string& kind = "mixed") {
        std::string message = "Content-Type: multipart/" + kind + "; boundary=" + kind + "\r\n\r\n";
        for (const std::string& part : parts) message += "--" + kind + "\r\n" + part + "\r\n";
        return message + "--" + kind + "--\r\n";
    };
    const std::string text = "\r\nHello", event = "BEGIN:VCALENDAR\r\nEND:VCALENDAR",
                      invitation = "Content-Type: text/calendar\r\n\r\n" + event;
    const std::pair<std::string, std::vector<std::string>> cases[] = {
        {mixed({"\r\nSubject: a\r\n\r\none", "\r\nSubject: b\r\n\r\ntwo"}, "digest"),
         {"message/rfc822 Subject: a\r\n\r\none", "message/rfc822 Subject: b\r\n\r\ntwo"}},
        {mixed({text, "Content-Type: message/rfc822\r\n\r\nSubject: inner\r\n\r\ntext\r\n"}),
         {"message/rfc822 Subject: inner\r\n\r\ntext\r\n"}},
        {mixed({text, invitation}, "alternative"), {"text/calendar " + event}},
        {mixed({mixed({text, invitation}, "alternative"),
                "Content-Type: application/ics; name=a.ics\r\n\r\n" + event + "\r\n"}),
         {"application/ics " + event + "\r\n"}},
        {mixed(
             {"Content-Type: text/html\r\n" + text, "Content-Type: image/png\r\nContent-ID: <a@b>\r\n\r\nx"},
             "related"),
         {"image/png x"}},
        {mixed({text, "Content-Type: text/html\r\n" + text, "Content-Type: text/vcard\r\n\r\nx"}),
         {"text/vcard x"}},
        {mixed({text, mixed({"Content-Type: text/html\r\n" + text, "Content-Type: text/vcard\r\n\r\nx"})},
               "alternative"),
         {"text/vcard x"}},
        {mixed({text, "Content-Type: application/pgp-signature; name=a.asc\r\n\r\nx"}, "signed"), {}},
        {"Content-Type: text/plain; name=mail.txt\r\n" + text, {}},
        {mixed({"Content-Type: text/plain; name=mail.txt\r\n" + text,
                "Content-Type: text/plain; name=notes.txt\r\n\r\nnotes"}),
         {"text/plain notes"}},
        {text + "\r\nbegin 644 a.txt\r\n#0V%T\r\n`\r\nend\r\n", {"text/plain Cat"}},
    };
    for (const auto& [original, expected] : cases) {
        TMessageMaker maker(account_, help_);
        maker.Add(std::make_unique<TMsgMakerTextPart>("text"));
        for (auto& file : MakeOriginalFileParts(ParseRFCMessage(original))) maker.Add(std::move(file));
        const TRFCMessage message = ParseRFCMessage(WriteAll(maker));
        std::vector<std::string> files;
        for (auto part = message.Root().GetPart(0).NextPart(); part; part = part.NextPart())
            files.push_back(part.MediaType() + " " + BodyOf(part));
        EXPECT_EQ(files, expected) << original;
    }
}

TEST_F(Maker, ForwardsABinaryPartUnchanged) {
    const TRFCMessage original = ParseRFCMessage(
        "Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\nContent-Type: a/b; name=a\r\n"
        "Content-Transfer-Encoding: binary\r\n\r\na\rb\nc\r\n--b--\r\n");
    TMessageMaker maker(account_, help_);
    maker.Add(std::move(MakeOriginalFileParts(original)[0]));
    maker.Add(MakeOriginalMessagePart(original));
    const TRFCMessage forwarded = ParseRFCMessage(WriteAll(maker));
    EXPECT_EQ(BodyOf(forwarded.GetPart(1)), "a\rb\nc");
    EXPECT_EQ(BodyOf(forwarded.GetPart(4)), "a\rb\nc");
}

}
}
