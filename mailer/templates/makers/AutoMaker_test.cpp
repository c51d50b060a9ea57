#include "templates/makers/AutoMaker.h"

#include <gmock/gmock.h>

#include <fstream>
#include <future>

#include "core/DataFiles.h"
#include "core/Log.h"
#include "store/accounts/AccountFiles.h"
#include "support/TestStore.h"
#include "templates/makers/JoinParts.h"
#include "templates/makers/TemplateMakers.h"
#include "templates/makers/UnsavedFile.h"

namespace mailer::templates {
namespace {

using testing::HasSubstr;
using testing::Not;

constexpr std::string_view kLetter = "From: Bob Stone <bob@x.y>\r\nSubject: Plans\r\nMessage-ID: <2@x.y>\r\n";
constexpr std::string_view kWithFile =
    "Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\nHello\r\n--b\r\n"
    "Content-Disposition: attachment; filename=a.pdf\r\n\r\nPDF-DATA\r\n--b--\r\n";

struct AutoMaker : TestStore {
    TemplateHelp help{.maker = {test.clock}, .store = &store};
    int sendRequests = 0, editorRequests = 0;

    void SetUp() override {
        TestStore::SetUp();
        test.mainQueue.Drain();
        ann->Set(AccountProperty::FromName, "Ann");
        ann->Set(AccountProperty::FromAddress, "ann@x.y");
        ann->Set(AccountProperty::BodyEncoding, 0);
        help.sendNow = [this](TUser&, MessageNumber) { ++sendRequests; };
        help.openEditor = [this](FolderHandle&, MessageNumber) { ++editorRequests; };
    }
    const Ref<FolderHandle>& Inbox() { return Folders().Inbox()->Handle(); }
    std::shared_ptr<TMessageMakerSource> Receive(std::string_view header,
                                                 std::string_view rest = "\r\nHello\r\n") {
        const auto number =
            Inbox()->OpenBase()->AddMessage(NewMessage::FromBytes(std::string(header).append(rest)));
        return std::make_shared<TMessageMakerSource>(Inbox(), *number);
    }
    static std::string Read(const StoredMessage& stored) {
        return *ReadAll(**stored.folder->OpenBase()->OpenMessageStream(stored.number));
    }
    std::string Make(TMsgAutoMaker& maker) {
        const Result<StoredMessage> stored = maker.Run();
        test.mainQueue.Drain();
        if (!stored) return "error: " + stored.error().text;
        flags = stored->folder->OpenBase()->GetRecord(stored->number)->flags;
        return Read(*stored);
    }
    std::uint32_t flags = 0;
};

TEST_F(AutoMaker, MessagesThatAreKeptAtTheSameMomentHaveFilesOfTheirOwn) {
    std::vector<std::future<bool>> kept;
    for (int i = 0; i < 16; ++i)
        kept.push_back(std::async(std::launch::async, [&] {
            StringInput text(kLetter);
            return bool(WriteUnsavedFile(test.files, ann->GetFile(kUnsavedMessages), "", text));
        }));
    for (auto& each : kept) EXPECT_TRUE(each.get());
    EXPECT_TRUE(std::filesystem::exists(ann->GetFile(kUnsavedMessages).string() + "16"));
}

TEST_F(AutoMaker, AttachesTheAccountsOwnCard) {
    for (const char* card : {"", "BEGIN:VCARD\r\nFN:Ann\r\nEND:VCARD\r\n"}) {
        if (*card) {
            ASSERT_TRUE(test.files.Replace(ann->GetFile(DataFiles::AccountCard), card));
        }
        TAutoReplyMaker reply(help, Receive(kLetter));
        reply.templateText = "Hello%ATTACHVCARD";
        EXPECT_EQ(Make(reply).find("vCard.VCF") != std::string::npos, *card != 0);
    }
}

TEST_F(AutoMaker, RepliesWithTheDefaultTemplate) {
    TAutoReplyMaker reply(help, Receive(kLetter, "References: <1@x.y>\r\n\r\nHello\r\n"));
    reply.templateText = ann->GetTemplate(AccountProperty::ReplyTemplate);
    const std::string bytes = Make(reply);
    for (const char* expected :
         {"To: Bob Stone <bob@x.y>\r\n", "Subject: Re: Plans\r\n", "In-reply-to: <2@x.y>\r\n",
          "References: <1@x.y> <2@x.y>\r\n", "Auto-Submitted: auto-replied\r\n",
          "\r\n\r\nHello Bob,\r\n\r\nOn ", ", Bob Stone wrote:\r\n\r\n> Hello\r\n", "\r\n-- \r\nAnn\r\n"})
        EXPECT_THAT(bytes, HasSubstr(expected));
    EXPECT_EQ(sendRequests, 1);

    TAutoReplyMaker echo(help, Receive(bytes, ""));
    EXPECT_EQ(echo.Run().error().kind, ErrorKind::Refused);
}

TEST_F(AutoMaker, KeepsAMessageWithATemplateErrorAsADraft) {
    for (const char* text : {"%QT=renamed", "%INCLUDE='/none/a.txt'%DELAY=1h", "%ATTACH='/none/a.txt'",
                             "%ATTACHVCARD=nobody", "%ACCOUNT=renamed", "%FOLDER='\\\\renamed\\Inbox'"}) {
        TakeNotices();
        TAutoReplyMaker reply(help, Receive(kLetter));
        reply.storeMode = StoreMode::SendNow;
        reply.templateText = text;
        for (int i = 0; i < 2; ++i) Make(reply);
        EXPECT_EQ(flags & (MessageFlag::Parked | MessageFlag::Delayed), MessageFlag::Parked) << text;
        EXPECT_EQ(TakeNotices().size(), 1u);
    }
    EXPECT_EQ(sendRequests, 0);
}

TEST_F(AutoMaker, ADraftWhoseTemplateNamesNoAccountWaitsForTheUsersChoice) {
    TAutoReplyMaker reply(help, Receive(kLetter));
    for (const std::string text : {"%ACCOUNT=renamed", "%FOLDER='\\\\renamed\\Inbox'", "%QT=renamed"}) {
        reply.templateText = "Away" + text;
        const Result<StoredMessage> stored = reply.Run();
        ASSERT_TRUE(stored);
        const bool isAccount = text != "%QT=renamed";
        const Ref<TMailMessage> entry = *stored->folder->OpenBase()->GetMessage(stored->number);
        EXPECT_EQ(entry->Get(MessageField::Extra), isAccount ? kNeedsAccount : "") << text;
        EXPECT_EQ(Read(*stored).find("renamed") == std::string::npos, isAccount) << text;
    }
    TakeNotices();
}

TEST_F(AutoMaker, AnswersMailInACommonFolderOnlyIfItsAccountIsClear) {
    const Ref<TUser> bob = *store.AddAccount("Bob");
    bob->Set(AccountProperty::FromAddress, "bob@mail.test");
    store.SetDefaultAccount(*ann);
    const Ref<FolderHandle> common = (*store.MakeFolder("Common", store.Root()))->Handle();
    for (const char* to : {"bob@mail.test", "list@x.y"}) {
        const auto number = common->OpenBase()->AddMessage(
            NewMessage::FromBytes(std::string(kLetter) + "To: " + to + "\r\n\r\nHello\r\n"));
        TAutoReplyMaker reply(help, std::make_shared<TMessageMakerSource>(common, *number));
        reply.templateText = "Away";
        TAutoRedirectMaker redirect(help, std::make_shared<TMessageMakerSource>(common, *number));
        redirect.to = "c@x.y";
        const bool isClear = bob->Get(AccountProperty::FromAddress) == to;
        EXPECT_THAT(Make(reply), HasSubstr(isClear ? "From: bob@mail.test" : "error: The message was not"));
        EXPECT_THAT(Make(redirect),
                    HasSubstr(isClear ? "Resent-From: bob@mail.test" : "error: The message was not"));
    }
}

TEST_F(AutoMaker, ForwardsFromACommonFolderWithTheAccountsTemplate) {
    const Ref<FolderHandle> common = (*store.MakeFolder("Common", store.Root()))->Handle();
    const auto number = common->OpenBase()->AddMessage(
        NewMessage::FromBytes(std::string(kLetter) + "To: ann@x.y\r\n\r\nHello\r\n"));
    ann->Set(AccountProperty::ForwardTemplate, "%TEXT\r\n-- \r\nAnn at home");
    TFwdMsgMaker forward(help, std::make_shared<TMessageMakerSource>(common, *number));
    forward.to = "c@x.y";
    EXPECT_THAT(Make(forward), HasSubstr("Ann at home"));
    const std::string restored(Trim(store.Root().Get(AccountProperty::ForwardTemplate)));
    store.Root().Set(AccountProperty::ForwardTemplate, restored); // as the settings dialog does
    EXPECT_THAT(Make(forward), HasSubstr("Ann at home"));
    store.Root().Set(AccountProperty::ForwardTemplate, "%TEXT\r\nFor all accounts");
    EXPECT_THAT(Make(forward), HasSubstr("For all accounts"));
}

TEST_F(AutoMaker, ChoosesRecipientsAndSubjects) {
    const std::pair<std::string, std::string> cases[] = {
        {"Reply-To: r@x.y", "To: Bob Stone <r@x.y>\r\n"},
        {"Reply-To: r@x.y, \"S, T\" <s@x.y>", "To: r@x.y\r\n"},
        {"Reply-To: list@x.y\r\nCc: Gardeners <List@x.y>", "To: list@x.y\r\n"},
        {"Reply-To: \"S, T\" <s@x.y>, r@x.y", "To: \"S, T\" <s@x.y>\r\n"},
        {"Reply-To: \"/etc/passwd\" <FILE>", "To: Bob Stone <bob@x.y>\r\n"},
        {"Reply-To: =?utf-8?q?=22/etc/passwd=22=3CFILE=3E?=", "To: Bob Stone <bob@x.y>\r\n"},
        {"Subject: Re[2]: RE: x", "Subject: Re[4]: x\r\n"},
        {"Subject: =?utf-8?q?a=0D=0ABcc:_spy@x.y?=", "Subject: Re: a"},
    };
    for (const auto& [field, expected] : cases) {
        TAutoReplyMaker reply(help, Receive(std::string(kLetter) + field + "\r\n"));
        const std::string bytes = Make(reply);
        EXPECT_THAT(bytes, HasSubstr(expected)) << field;
        EXPECT_FALSE(ParseRFCMessage(bytes).Headers().Has("Bcc"));
    }
}

TEST_F(AutoMaker, AListHasNoMembersNameInAReply) {
    const std::string field =
        "Reply-To: list@x.y\r\nList-Post: <mailto:List@x.y>\r\n"; // It got a blind copy.
    EXPECT_EQ(GetReplyRecipients(**Receive(std::string(kLetter) + field)->GetContent(), *ann), "list@x.y");
}

TEST_F(AutoMaker, AnAddressIsNoNameForAnotherOne) {
    for (const std::string name : {"'Bob@x.y'", "ann@x.y via Office"}) {
        const auto letter = Receive("From: \"" + name + "\" <bob@x.y>\r\nReply-To: desk@x.y\r\n");
        EXPECT_EQ(GetReplyRecipients(**letter->GetContent(), *ann), "desk@x.y");
    }
}

TEST_F(AutoMaker, LeavesOnlyTheUsersOwnListsToBeExpanded) {
    for (const bool isEntered : {false, true}) {
        TMsgAutoMaker maker(help, Receive(kLetter, "Reply-To: Theirs <LIST>\r\n\r\nHello\r\n"));
        maker.to = "Given <LIST>";
        maker.recipientsEnteredByUser = isEntered;
        maker.templateText = "%CC=\"Own <LIST>, %OHEADER(Reply-To)\"";
        const std::string to = isEntered ? "To: Given <LIST>" : "To: Given <\"LIST\">";
        EXPECT_THAT(Make(maker), HasSubstr(to + "\r\nCC: Own <LIST>\r\n"));
    }
}

TEST_F(AutoMaker, OnlyAnswersAreHeldBackFromAutomaticMail) {
    const auto source = Receive(kLetter, "List-Id: <l.x.y>\r\n\r\nHello\r\n");
    TAutoReplyMaker reply(help, source);
    EXPECT_FALSE(reply.Run());
    reply.storeMode = StoreMode::Edit;
    EXPECT_THAT(Make(reply), HasSubstr("Subject: Re: Plans"));
    EXPECT_EQ(editorRequests, 1);

    TMsgAutoMaker notice(help, source);
    notice.to = "boss@x.y";
    EXPECT_THAT(Make(notice), HasSubstr("Auto-Submitted: auto-generated"));
    notice.templateText = "%CC=\"%OFROMADDR\"";
    EXPECT_FALSE(notice.Run());

    TFwdMsgMaker forward(help, source);
    forward.to = "boss@x.y";
    EXPECT_THAT(Make(forward),
                testing::AllOf(HasSubstr("Subject: Fwd: Plans"), Not(HasSubstr("Auto-Submitted"))));
}

TEST_F(AutoMaker, StoresAsTheModeAndTheTemplateSay) {
    ann->Set(AccountProperty::DeferredDelivery, true);
    ann->Set(AccountProperty::OfferSplit, true);
    const struct {
        StoreMode mode;
        std::string to, text;
        std::uint32_t flags;
        int sent;
    } cases[] = {
        {StoreMode::AsAccount, "a@b", "", 0x3002, 0},
        {StoreMode::SendNow, "a@b", "%NOSPLIT", 0x2002, 1},
        {StoreMode::SendNow, "a@b", "%DELAY=1h", 0x200A | MessageFlag::Delayed, 0},
        {StoreMode::SendNow, "", "", 0x200A, 0},
    };
    for (const auto& c : cases) {
        TMsgAutoMaker maker(help);
        maker.account = ann;
        maker.templateText = c.text;
        maker.SetRequiredRecipients(c.to, c.mode);
        sendRequests = 0;
        Make(maker);
        EXPECT_EQ(flags & 0xFFFF, c.flags) << c.text;
        EXPECT_EQ(sendRequests, c.sent) << c.text;
    }

    const Ref<TUser> work = *store.AddAccount("Work");
    work->Set(AccountProperty::FromAddress, "work@x.y");
    TMsgAutoMaker maker(help);
    maker.account = ann;
    maker.templateText = "%ACCOUNT=Work%TO='a@b'%PRIORITY=H";
    const Result<StoredMessage> stored = maker.Run();
    ASSERT_TRUE(stored);
    EXPECT_EQ(stored->folder, store.Folders(*work).Outbox()->Handle());
    EXPECT_THAT(Read(*stored), testing::AllOf(HasSubstr("From: work@x.y\r\n"), HasSubstr("X-Priority: 2")));

    maker.templateText = "%ENCRYPTCOMPLETE";
    EXPECT_FALSE(maker.Run()) << "Nothing can encrypt it, so it must not be queued in the clear.";
}

// The exit stops it while it waits for the main thread. That is no failure to report.
TEST_F(AutoMaker, IsCancelledWithoutAnError) {
    TAutoRedirectMaker redirect(help, Receive(kLetter));
    redirect.to = "c@x.y";
    std::stop_source stop;
    stop.request_stop();
    const auto stored = std::async(std::launch::async, [&] { return redirect.Run(stop.get_token()); }).get();
    EXPECT_EQ(stored.error().kind, ErrorKind::Cancelled);
}

TEST_F(AutoMaker, CarriesTheOriginalAlong) {
    const auto source = Receive(kLetter, "Disposition-Notification-To: bob@x.y\r\n" + std::string(kWithFile));
    TFwdMsgMaker forward(help, source);
    forward.originalParts = {.attachMessage = true, .fileMasks = "*"};
    const std::string bytes = Make(forward);
    EXPECT_NE(bytes.find("PDF-DATA"), bytes.npos);
    EXPECT_EQ(bytes.find("PDF-DATA"), bytes.rfind("PDF-DATA"));

    TAutoRedirectMaker redirect(help, source);
    redirect.to = "c@x.y";
    redirect.originalParts.stripAttachments = true;
    EXPECT_THAT(Make(redirect), testing::AllOf(HasSubstr("Resent-To: c@x.y"), Not(HasSubstr("PDF-DATA"))));

    TFormattedMaker copy(help, source);
    copy.markRead = copy.markFlagged = copy.carryAttachments = true;
    EXPECT_THAT(Make(copy), HasSubstr("PDF-DATA"));
    EXPECT_EQ(flags & 0xFFFF & ~MessageFlag::Attachments, 0x42u);

    copy.keepHeader = true;
    copy.templateText = "%SUBJECT='New: %OSUBJ'Text";
    const std::string kept = Make(copy);
    for (const char* expected : {"From: Bob Stone <bob@x.y>\r\n", "Message-ID: <2@x.y>\r\n", "\r\n\r\nText",
                                 "Disposition-Notification-To: bob@x.y\r\n", "PDF-DATA"})
        EXPECT_THAT(kept, HasSubstr(expected));
    EXPECT_EQ(ParseRFCMessage(kept).Headers().Subject(), "New: Plans");
    EXPECT_THAT(kept, Not(HasSubstr("Ann")));

    for (const bool keepsHeader : {false, true}) {
        TFormattedMaker ofSecret(help,
                                 Receive(kLetter, "X-Jox-Decrypted: S/MIME; unchecked\r\n\r\nsecret\r\n"));
        ofSecret.keepHeader = keepsHeader;
        ofSecret.templateText = "%TEXT";
        const std::string made = Make(ofSecret);
        EXPECT_THAT(made, HasSubstr("secret"));
        EXPECT_EQ(ParseRFCMessage(made).Headers().Raw("X-Jox-Decrypted"), "S/MIME; unchecked");
    }

    TAutoRCRMaker receipt(help, source);
    receipt.templateText = ann->GetTemplate(AccountProperty::ConfirmationTemplate);
    EXPECT_THAT(Make(receipt), testing::AllOf(HasSubstr("multipart/report"), HasSubstr("To: bob@x.y"),
                                              HasSubstr("your message \"Plans\"")));
}

TEST_F(AutoMaker, ADraftThatIsToBeEncryptedIsNotPassedOnInTheClear) {
    NewMessage draft = NewMessage::FromBytes(std::string(kLetter) + "\r\nHello\r\n");
    for (const std::uint64_t flags :
         {ExtendedFlag::AwaitsProtection, ExtendedFlag::AwaitsProtection | ExtendedFlag::PlainSecret}) {
        draft.extendedFlags = flags;
        const auto source =
            std::make_shared<TMessageMakerSource>(Inbox(), *Inbox()->OpenBase()->AddMessage(draft));
        TAutoRedirectMaker redirect(help, source);
        TFwdMsgMaker forward(help, source);
        redirect.to = forward.to = "c@x.y";
        EXPECT_EQ(redirect.Run().error().kind, ErrorKind::Refused);
        EXPECT_EQ(bool(forward.Run()), flags == ExtendedFlag::AwaitsProtection) << "Nothing can encrypt it.";
    }
}

// The copy may be all that is left of the message, and the template can use nothing of the text.
TEST_F(AutoMaker, CarriesAnEncryptedOriginalWholeOrNotAtAll) {
    const std::string_view sealed[] = {
        "Content-Type: application/pkcs7-mime; name=smime.p7m\r\nContent-Transfer-Encoding: base64\r\n"
        "Content-Disposition: attachment; filename=smime.p7m\r\n\r\nQ0lQSEVS\r\n",
        "Content-Type: multipart/encrypted; boundary=b; protocol=\"application/pgp-encrypted\"\r\n\r\n--b\r\n"
        "Content-Type: application/pgp-encrypted\r\n\r\nVersion: 1\r\n--b\r\n"
        "Content-Type: application/octet-stream\r\n\r\nQ0lQSEVS\r\n--b--\r\n"};
    for (const std::string_view rest : sealed) {
        const auto source = Receive(kLetter, rest);
        TFwdMsgMaker forward(help, source);
        TFormattedMaker copy(help, source);
        TAutoRedirectMaker redirect(help, source);
        forward.to = redirect.to = "c@x.y";
        copy.templateText = "%TEXT";
        const std::array<TMsgAutoMaker*, 3> makers{&forward, &copy, &redirect};
        for (const bool mayAttach : {false, true}) {
            copy.carryAttachments = mayAttach;
            for (TMsgAutoMaker* maker : makers) {
                maker->originalParts = {.stripAttachments = !mayAttach, .fileMasks = mayAttach ? "*" : ""};
                EXPECT_THAT(Make(*maker),
                            HasSubstr(mayAttach ? "Q0lQSEVS" : "error: The message is encrypted"));
            }
        }
        EXPECT_THAT(Make(forward), HasSubstr("Content-Type: message/rfc822"));
    }
}

TEST_F(AutoMaker, EmbedsOnlyThePicturesOfTheTemplate) {
    const std::string logo = test.folder / "logo.png", secret = test.folder / "secret.png";
    std::ofstream(logo) << "logo";
    std::ofstream(secret) << "secret";
    TAutoReplyMaker reply(
        help, Receive("From: bob@x.y\r\nSubject: " + secret + "\r\n\r\n<img src=" + secret + ">", ""));
    // Nor does it send any other file.
    const std::string notes = test.folder / "notes.txt";
    std::ofstream(notes) << "notes";
    reply.templateText = "<html><img src='" + logo +
                         "'><img src=\"%OSUBJ\"><td background=%OSUBJ><img src='" + notes + "'>%QUOTES";
    const TRFCMessage message = ParseRFCMessage(Make(reply));
    ASSERT_EQ(message.Root().GetPartCount(), 2u);
    const TRFCMessagePart picture = message.Root().GetPart(1);
    EXPECT_EQ(*ReadAll(*picture.Body()), "logo");
    EXPECT_THAT(*ReadAll(*message.Root().GetPart(0).Body()),
                HasSubstr("<img src=\"cid:" + picture.ContentId() +
                          "\"><img src=\"\"><td background=\"\"><img src=\"\">"));
}

TEST_F(AutoMaker, ForwardsOfTwoRulesDoNotLoop) {
    TFwdMsgMaker first(help, Receive(kLetter));
    first.isRequestedByUser = false;
    first.to = "carl@x.y";
    const std::string bytes = Make(first);
    EXPECT_THAT(bytes, HasSubstr("Auto-Submitted: auto-generated\r\n"));

    TFwdMsgMaker back(help, Receive(bytes, ""));
    back.isRequestedByUser = false;
    back.to = "ann@x.y";
    EXPECT_EQ(back.Run().error().kind, ErrorKind::Refused);
}

TEST_F(AutoMaker, PassesNothingOnTwice) {
    const Ref<TUser> others[] = {*store.AddAccount("Bob"), *store.AddAccount("Carl")};
    others[0]->Set(AccountProperty::FromAddress, "bob@x.y");
    others[1]->Set(AccountProperty::FromAddress, "carl@x.y");
    const auto forward = [&](const std::string& mail, const Ref<TUser>& by, bool attaches) {
        TFwdMsgMaker maker(help, Receive(mail, ""));
        maker.isRequestedByUser = false;
        maker.account = by;
        maker.to = "next@x.y";
        maker.originalParts.attachMessage = attaches;
        return Make(maker);
    };
    for (const bool attaches : {false, true}) {
        std::string mail = forward(std::string(kLetter) + "\r\nHello\r\n", ann, attaches);
        for (const Ref<TUser>& other : others) mail = forward(mail, other, attaches);
        EXPECT_THAT(mail, HasSubstr("X-loop: ann@x.y, bob@x.y, carl@x.y\r\n"));
        EXPECT_THAT(forward(mail, ann, attaches), HasSubstr("error: "));
        TFwdMsgMaker byHand(help, Receive(mail, ""));
        byHand.to = "next@x.y";
        EXPECT_TRUE(byHand.Run());
    }

    // A person may enclose what was passed on before. A bounce brings it back, and so may its recipient.
    const std::pair<std::string, bool> kEnclosing[] = {{"From: eve@x.y\r\n", true},
                                                       {"From: eve@x.y\r\nReturn-Path: <>\r\n", false},
                                                       {"From: Next <next@x.y>\r\n", false}};
    constexpr const char* kEnclosed = "Content-Type: message/rfc822\r\n\r\n";
    const std::string forwarded = forward(std::string(kLetter) + "\r\nHello\r\n", ann, false);
    for (const auto& [header, isPassedOn] : kEnclosing)
        EXPECT_NE(forward(header + kEnclosed + forwarded, ann, false).starts_with("error: "), isPassedOn);
    // The template may choose that recipient.
    TFwdMsgMaker byTemplate(help, Receive(kEnclosing[2].first + kEnclosed + forwarded, ""));
    byTemplate.isRequestedByUser = false;
    byTemplate.templateText = "%TO=\"next@x.y\"%TEXT";
    EXPECT_THAT(Make(byTemplate), HasSubstr("error: "));
    // The account's settings may have the address in brackets.
    for (const char* from : {"Bob <bob@x.y>", "Stone, Bob <bob@x.y>"}) {
        others[0]->Set(AccountProperty::FromAddress, from);
        const std::string byBob = forward(forwarded, others[0], false);
        EXPECT_THAT(byBob, HasSubstr("X-loop: ann@x.y, bob@x.y\r\n"));
        EXPECT_THAT(forward(byBob, others[0], false), HasSubstr("error: "));
    }

    for (const std::string from : {"", "Sales <sales@x.y>"}) {
        std::string mail = std::string(kLetter) + "\r\nHello\r\n";
        for (const bool isAgain : {false, true}) {
            TAutoRedirectMaker redirect(help, Receive(mail, ""));
            Folders().Inbox()->Set(FolderProperty::FromAddress, from);
            redirect.to = "bob@x.y";
            redirect.isRequestedByUser = isAgain;
            mail = Make(redirect);
            EXPECT_THAT(mail, HasSubstr("Resent-From: " + (from.empty() ? "Ann <ann@x.y>" : from)));
            redirect.isRequestedByUser = false;
            EXPECT_EQ(bool(redirect.Run()), !isAgain);
        }
        for (const auto& [header, isPassedOn] : kEnclosing) {
            TAutoRedirectMaker redirect(help, Receive(header + kEnclosed + mail, ""));
            redirect.to = "next@x.y";
            redirect.isRequestedByUser = false;
            EXPECT_EQ(bool(redirect.Run()), isPassedOn);
        }
    }
}

struct Joining : AutoMaker, JoinedMessageScanner {
    std::optional<Infection> Check(const TRFCMessage&) override { return infection; }
    Status Cure(const TRFCMessage&, Action, OutputStream&) override { return Error("incurable"); }

    void ReceivePart(std::string_view id, std::string_view number, std::string_view text) {
        Receive(kLetter, "Content-Type: message/partial; total=2; id=" + std::string(id) +
                             "; number=" + std::string(number) + "\r\n\r\n" + std::string(text));
    }
    static int Count(const Ref<FolderHandle>& folder) { return folder->OpenBase()->GetCounters()->live; }
    std::optional<Infection> infection;
};

TEST_F(Joining, ReplacesCompleteSetsByTheirMessage) {
    ReceivePart("a", "2", "two\r\n");
    ReceivePart("other", "1", "\r\n");
    EXPECT_TRUE(JoinPartialMessages(Inbox(), help).empty());
    ReceivePart("A", "01",
                "Subject: Whole\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\nX-Content-File: "
                "/etc/passwd\r\n\r\none\r\n\r\n");
    const std::vector<MessageNumber> joined = JoinPartialMessages(Inbox(), help);
    ASSERT_EQ(joined.size(), 1u);
    EXPECT_THAT(Read({Inbox(), joined[0]}),
                testing::AllOf(HasSubstr("Subject: Whole"), HasSubstr("one\r\ntwo\r\n"),
                               Not(HasSubstr("X-Content-File"))));
    EXPECT_EQ(Count(Inbox()), 2);
}

TEST_F(Joining, HappensWhenTheLastPartArrivesOnAMailThread) {
    ArrivalHooks hooks;
    RegisterJoining(hooks, help);
    help.virusScanner = this;
    infection = {.report = "%PUT='/etc/passwd'", .action = Action::ForwardToSelf, .alertsSender = true};
    ReceivePart("a", "1", "Subject: Whole\r\n\r\none\r\n");
    ReceivePart("a", "2", "two\r\n");
    ArrivedMessage last;
    last.folder = Inbox();
    last.number = *Inbox()->OpenBase()->NumberAt(1);
    std::stop_source done;
    const std::jthread mailThread([&] {
        hooks.CreateHooks(*ann, {}).at(0)->AfterStore({&last, 1});
        done.request_stop();
    });
    test.mainQueue.Serve(done.get_token());

    const Ref<FolderHandle> outbox = Folders().Outbox()->Handle();
    ASSERT_EQ(Count(outbox), 2);
    EXPECT_THAT(Read({outbox, *outbox->OpenBase()->NumberAt(0)}),
                testing::AllOf(HasSubstr("To: Ann <ann@x.y>"), HasSubstr("%PUT='/etc/passwd'")));
    EXPECT_THAT(Read({outbox, *outbox->OpenBase()->NumberAt(1)}),
                testing::AllOf(HasSubstr("To: Bob Stone <bob@x.y>"), HasSubstr("\r\n\r\nAttention!")));
}

TEST_F(Joining, HandlesAnInfectedMessageOnce) {
    help.virusScanner = this;
    infection = {.report = "Virus", .action = Action::Cure};
    ReceivePart("a", "1", "Subject: Whole\r\n\r\none\r\n");
    ReceivePart("a", "2", "two\r\n");
    for (int load = 0; load < 2; ++load) EXPECT_TRUE(JoinPartialMessages(Inbox(), help).empty());
    EXPECT_EQ(Count(Inbox()), 2);
    EXPECT_EQ(Count(Folders().Standard(StandardFolder::Quarantine)->Handle()), 1);
    EXPECT_EQ(Count(Folders().Outbox()->Handle()), 0);
}

}
}
