#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "editor/draft/Assembly.h"
#include "editor/draft/Delay.h"
#include "editor/draft/DraftSession.h"
#include "editor/draft/Preparation.h"
#include "message/charsets/Charset.h"
#include "message/content/ContentLoader.h"
#include "message/text/Url.h"
#include "net/transfer/OutgoingMessage.h"
#include "net/transfer/SendNotes.h"
#include "store/actions/FolderTurn.h"
#include "store/actions/MailActions.h"
#include "store/outbox/SecondDelivery.h"
#include "support/TestStore.h"
#include "support/WaitUntil.h"

namespace mailer::editor {
namespace {

using namespace std::chrono;
using testing::HasSubstr;

TEST(Delay, GivesTheSendingTime) {
    const local_days first(2024y / March / 1);
    const std::pair<const char*, local_seconds> cases[] = {
        {"2d 3h", first + days(2) + 13h}, {"5-Mar-2024 00:00", first + days(4)},
        {"1M 15x", first + 10h + 1min},   {"31-Feb-2024", first + 10h},
        {"-3d 25:00", first + 10h},
    };
    for (const auto& [text, expected] : cases)
        EXPECT_EQ(DelayToDateTime(text, first + 10h), expected) << text;
}

TEST(Cookie, ResolvesEscapesAndFiles) {
    const auto read = [](std::string_view name) { return "text of " + std::string(name); };
    for (const auto& [line, text] :
         {std::pair("##x", "#x"), {"#", "#"}, {"# f", "text of f"}, {R"(a\Nb\\n\)", "a\nb\\n\\"}})
        EXPECT_EQ(ExpandCookie(line, read), text);
}

struct Protector final : MessageProtector {
    Status Protect(std::shared_ptr<const ByteFile>, const TUser&, bool, bool, OutputStream&,
                   std::stop_token) override {
        return {};
    }
};

using Assembly = TestStore;

TEST_F(Assembly, AChangeOfAccountLeavesAReplyItsCharset) {
    ann->Set(AccountProperty::Charset, "koi8-r");
    for (const auto& [action, charset] : {std::pair("reply", "utf-8"), {"forward", "koi8-r"}}) {
        TURLMsgID link;
        link.messageId = "1@x.org";
        link.action = action;
        Draft draft{.account = ann, .options = {.charset = &Utf8Charset()}, .referredLink = link.GetURL()};
        ApplyCharsetDefault(draft);
        EXPECT_EQ(draft.options.charset, FindCharset(charset)) << action;
    }
}

TEST_F(Assembly, AReplyToAnOwnMessageGoesToItsRecipients) {
    ann->Set(AccountProperty::FromAddress, "ann@mail.test");
    ann->Set(AccountProperty::ReplyAddress, "office@mail.test");
    const struct {
        bool isOurs;
        const char *header, *to, *bcc = "";
    } cases[] = {
        {true, "From: ann@mail.test\r\nTo: bob@x.org, carl@x.org", "bob@x.org, carl@x.org"},
        {true, "From: ann@mail.test\r\nCc: bob@x.org\r\nBcc: carl@x.org", "bob@x.org"},
        {false, "From: ann@mail.test\r\nReply-To: office@mail.test\r\nTo: bob@x.org", "bob@x.org"},
        {true, "From: alias@mail.test\r\nTo: bob@x.org", "bob@x.org"},
        {false, "From: alias@mail.test\r\nTo: bob@x.org", "alias@mail.test"}, // perhaps a colleague
        {true, "From: ann@mail.test\r\nReply-To: desk@x.org\r\nTo: bob@x.org", "desk@x.org"},
        // A colleague has answered a customer, and the answers are to come here.
        {false, "From: carl@mail.test\r\nReply-To: office@mail.test\r\nTo: bob@x.org", "office@mail.test"},
        {true, "From: ann@mail.test\r\nTo: office@mail.test", "ann@mail.test"}, // a note
        {true, "From: ann@mail.test\r\nBcc: bob@x.org, carl@x.org", "", "bob@x.org, carl@x.org"},
        {true, "From: ann@mail.test\r\nTo: ann@mail.test\r\nBcc: bob@x.org", "ann@mail.test", "bob@x.org"},
        {true, "Resent-From: ann@mail.test\r\nFrom: bob@x.org\r\nTo: list@x.org", "bob@x.org"},
    };
    for (const auto& [isOurs, header, to, bcc] : cases) {
        TMsgContent original(ParseRFCMessage(std::string(header) + "\r\n\r\n"));
        original.isOurs = isOurs;
        Draft draft = PrepareMessage(*ann, nullptr);
        PrepareReply(draft, original, ReplyTo::Usual);
        EXPECT_EQ(draft.Get("To"), to) << header;
        EXPECT_EQ(draft.Get("BCC"), bcc) << header;
    }
}

TEST_F(Assembly, ADecryptedCopyInTheOutboxIsEditedLikeTheOriginal) {
    const TMsgContent copy(
        ParseRFCMessage("Subject: Plans\r\n (decrypted)\r\nX-Jox-Decrypted: OpenPGP\r\n\r\n"));
    Draft draft = PrepareMessage(*ann, nullptr);
    LoadExistingMessage(draft, copy, {}, {{"Subject"}});
    EXPECT_EQ(draft.Get("Subject"), "Plans");
    EXPECT_TRUE(draft.options.encrypt && draft.options.usePgp && draft.quotesSecret);
}

TEST_F(Assembly, AForwardAttachesNoPieceOfTheTextThatItQuotes) {
    const auto attached = [this](const std::string& parts) {
        const Ref<TMsgContent> original =
            TMsgContentLoader({.both = BodyView::TextAndHtml})
                .LoadFromMessage(ParseRFCMessage("Content-Type: multipart/mixed; boundary=x\r\n\r\n" + parts +
                                                 "--x--\r\n"));
        Draft draft = PrepareMessage(*ann, nullptr);
        PrepareForward(draft, *original);
        std::vector<std::string> names;
        for (const DraftAttachment& each : draft.attachments) names.push_back(each.part->fileName);
        return Join(names, " ");
    };
    const std::string plain = "--x\r\n\r\ntext\r\n", html = "--x\r\nContent-Type: text/html\r\n\r\ntext\r\n",
                      photo = "--x\r\nContent-Type: image/jpeg; name=a.jpg\r\n\r\nphoto\r\n",
                      file = "--x\r\nContent-Type: text/plain; name=b.txt\r\n\r\na file\r\n";
    EXPECT_EQ(attached(plain + photo + plain + file), "a.jpg b.txt");
    EXPECT_EQ(attached(html + photo + html), "a.jpg");
    // Such as a newsletter below the warning of a server. The quotation lacks its pictures.
    EXPECT_EQ(attached(plain + html), "Message.html");
    EXPECT_EQ(attached("--x\r\nContent-Type: multipart/alternative; boundary=a\r\n\r\n--a\r\n\r\ntext\r\n"
                       "--a\r\nContent-Type: text/x-amp-html\r\n\r\ntext\r\n"
                       "--a\r\nContent-Type: text/html\r\n\r\ntext\r\n--a--\r\n"),
              "");
}

TEST_F(Assembly, EncryptionCoversEverythingOrIsRefused) {
    using namespace RecipientSecurity;
    Protector mime, inlined;
    const struct {
        PgpMime mode;
        bool hasFile;
        std::uint16_t recipient;
        MessageProtector* expected;
        const char* refusal = "";
    } cases[] = {
        {PgpMime::Auto, false, 0, &inlined},
        {PgpMime::Auto, true, 0, &mime},
        {PgpMime::On, false, 0, &mime},
        {PgpMime::Off, true, PgpMimeIfNeeded, &mime},
        {PgpMime::Off, true, 0, nullptr, "only as PGP/MIME"},
        {PgpMime::On, true, NeverPgpMime, nullptr, "bob@x.org"},
        {PgpMime::Auto, false, NeverPgp, nullptr, "bob@x.org"},
    };
    for (const auto& each : cases) {
        Draft draft{.account = ann, .options = {.encrypt = true, .usePgp = true, .pgpMime = each.mode}};
        draft.Set("To", "Bob <bob@x.org>", true);
        if (each.hasFile) draft.Attach({MakeRef<TAttach>(BodyOfBytes("secret"), Origin::ChosenFile)});
        const Result<Protection> chosen =
            ChooseProtection(draft, {{{"text"}}, {}}, {.clock = platform::SystemClock(), .openPgp = &mime},
                             {.getRecipientSecurity = [&](std::string_view) { return each.recipient; },
                              .inlineOpenPgp = &inlined});
        EXPECT_EQ(chosen ? chosen->protector : nullptr, each.expected) << &each - cases;
        EXPECT_THAT(chosen ? "" : chosen.error().text, HasSubstr(each.refusal));
    }
}

TEST_F(Assembly, AForwardedFileIsFetchedFromItsServerOnlyOnce) {
    struct Server final : RemoteParts {
        Result<std::shared_ptr<const ByteFile>> Fetch(FolderHandle&, const MessageRecord&,
                                                      const std::string&) const override {
            ++fetched;
            return std::make_shared<MemoryFile>("MTIz");
        }
        mutable int fetched = 0;
    };
    const auto server = std::make_shared<Server>();
    const Ref<FolderHandle> folder = Folder("Box").Handle();
    NewMessage scan = NewMessage::FromBytes(
        "X-IMAP-Size: 4/1\r\nContent-Type: application/pdf; name=a.pdf\r\n"
        "Content-Transfer-Encoding: base64\r\n\r\n");
    scan.flags = MessageFlag::SomeParts;
    const MessageNumber number = *folder->OpenBase()->AddMessage(scan);
    const auto original = TMsgContentLoader({}, {.remote = server}).LoadFromFolder(*folder, number);
    ASSERT_TRUE(original);
    Draft draft{.account = ann};
    PrepareForward(draft, **original);
    ASSERT_EQ(draft.attachments.size(), 1u);
    for (int saving = 0; saving < 2; ++saving)
        EXPECT_EQ(draft.attachments[0].part->ReadText().ValueOr({}), "123");
    EXPECT_EQ(server->fetched, 1);
}

TEST_F(Assembly, AMessageThatTheUserReleasesInTheOutboxIsNotSentAgainFromItsEditor) {
    TTagManager tags(test.files, test.folder.Path());
    TaskExecutor executor(test.mainQueue);
    MailActions actions(store, tags, executor);
    const MakerHelp maker{.clock = test.clock};
    const EditorHooks hooks;
    MessageNumber number = 0;
    const auto outbox = [&] { return Folders().Outbox()->Handle()->OpenBase(); };
    const auto change = [&](std::uint32_t set, std::uint32_t clear) {
        EXPECT_TRUE(outbox()->Change({&number, 1}, {.setFlags = set, .clearFlags = clear}));
    };
    const auto breakOff = [&](TUser&, MessageNumber sent, const std::function<void(SendFailure)>& ended) {
        number = sent;
        change(MessageFlag::Parked, 0);
        ended({.mayHaveArrived = true});
    };
    const DraftServices services{store, actions, maker, hooks, breakOff};
    const auto session = std::make_shared<DraftSession>(services);
    Draft draft{.account = ann};
    draft.Set("To", "bob@x.org", true);
    using State = DraftSession::State;
    const auto send = [&] {
        return session->StoreMessage(draft, {{{"text"}}, {}}, DraftSession::Goal::Send) && WaitUntil([&] {
                   test.mainQueue.Drain();
                   return session->GetState() == State::Failed;
               });
    };
    ASSERT_TRUE(send());
    ASSERT_TRUE(outbox()->Change({&number, 1}, {.memo = "The user's\n" + MakeSendNote("Ours")}));
    ASSERT_TRUE(send());
    EXPECT_EQ((*outbox()->GetMessage(number))->Memo(), "The user's");
    EXPECT_EQ(session->GetError().text, "");
    change(0, MessageFlag::Parked);
    session->CheckWhetherSent();
    EXPECT_EQ(session->GetState(), State::Failed);
    ASSERT_TRUE(outbox()->Change({&number, 1}, {.setExtendedFlags = ExtendedFlag::MayHaveArrived}));
    change(MessageFlag::Deleted, 0);
    session->CheckWhetherSent();
    EXPECT_EQ(session->GetState(), State::Failed) << "The user has only deleted it.";
    ASSERT_TRUE(outbox()->Change({&number, 1}, {.setExtendedFlags = ExtendedFlag::WasSent}));
    session->CheckWhetherSent();
    EXPECT_EQ(session->GetState(), State::Sent);
}

TEST_F(Assembly, ASentMessageThatIsNotFiledYetIsKeptIfTheUserChangesIt) {
    TTagManager tags(test.files, test.folder.Path());
    TaskExecutor executor(test.mainQueue);
    MailActions actions(store, tags, executor);
    const MakerHelp maker{.clock = test.clock};
    const EditorHooks hooks;
    const DraftServices services{store, actions, maker, hooks, {}};
    const auto session = std::make_shared<DraftSession>(services);
    Draft draft{.account = ann};
    draft.Set("To", "bob@x.org", true);
    const auto save = [&] {
        EXPECT_TRUE(session->StoreMessage(draft, {{{"text"}}, {}}, DraftSession::Goal::Draft));
        EXPECT_TRUE(WaitUntil([&] {
            test.mainQueue.Drain();
            return !session->IsBusy();
        }));
        return session->StoredCopy().number;
    };
    FolderBase outbox = Folders().Outbox()->Handle()->OpenBase();
    const std::string note = MakeSendNote("Why it was not sent");
    const MessageNumber refused = save();
    ASSERT_TRUE(outbox->Change({&refused, 1}, {.memo = note}));
    const MessageNumber sent = save();
    EXPECT_EQ((*outbox->GetMessage(sent))->Memo(), "") << "The user may have corrected it.";
    ASSERT_TRUE(outbox->Change(
        {&sent, 1}, {.serverId = ServedRecipientsId({"bob@x.org"}),
                     .setExtendedFlags = ExtendedFlag::MayHaveArrived | ExtendedFlag::AwaitsFiling}));
    const MessageNumber changed = save();
    EXPECT_TRUE(AwaitsFiling((*outbox->GetMessage(sent))->record));
    const MessageRecord draftRecord = (*outbox->GetMessage(changed))->record;
    EXPECT_TRUE(MayHaveArrived(draftRecord) && !AwaitsFiling(draftRecord));
    EXPECT_EQ((*outbox->GetMessage(changed))->Get(MessageField::ServerId), "") << "It is for everybody.";
    ASSERT_TRUE(outbox->Change({&changed, 1}, {.memo = note}));
    EXPECT_EQ((*outbox->GetMessage(save()))->Memo(), note) << "It still tells who may have the message.";
    EXPECT_FALSE((*outbox->GetMessage(changed))->record.Live()) << "Its next version replaces it.";
}

TEST_F(Assembly, ADraftThatIsToBeSignedOrEncryptedIsMarked) {
    TTagManager tags(test.files, test.folder.Path());
    TaskExecutor executor(test.mainQueue);
    MailActions actions(store, tags, executor);
    const MakerHelp maker{.clock = test.clock};
    const EditorHooks hooks;
    const DraftServices services{store, actions, maker, hooks, {}};
    const auto session = std::make_shared<DraftSession>(services);
    FolderBase outbox = Folders().Outbox()->Handle()->OpenBase();
    using namespace ExtendedFlag;
    const std::tuple<bool, bool, std::uint64_t> cases[] = {
        {false, true, AwaitsProtection | PlainSecret}, {true, false, AwaitsProtection}, {false, false, 0}};
    for (const auto& [sign, encrypt, flags] : cases) {
        const Draft draft{.account = ann, .options = {.sign = sign, .encrypt = encrypt}};
        EXPECT_TRUE(session->StoreMessage(draft, {{{"text"}}, {}}, DraftSession::Goal::Draft));
        EXPECT_TRUE(WaitUntil([&] {
            test.mainQueue.Drain();
            return !session->IsBusy();
        }));
        const MessageNumber number = session->StoredCopy().number;
        EXPECT_EQ((*outbox->GetMessage(number))->record.extendedFlags, flags);
    }
}

TEST_F(Assembly, TagsFromTheListCountUntilTheUserChangesTheLineOfTags) {
    TTagManager tags(test.files, test.folder.Path());
    TaskExecutor executor(test.mainQueue);
    MailActions actions(store, tags, executor);
    const MakerHelp maker{.clock = test.clock};
    const EditorHooks hooks;
    const DraftServices services{store, actions, maker, hooks, {}};
    const auto session = std::make_shared<DraftSession>(services);
    FolderBase outbox = Folders().Outbox()->Handle()->OpenBase();
    Draft draft{.account = ann};
    draft.Set("To", "bob@x.org", true);
    const auto save = [&](const char* line, DraftSession::Goal goal = DraftSession::Goal::Draft) {
        draft.Set("X-Message-Tags", line);
        EXPECT_TRUE(session->StoreMessage(draft, {{{"text"}}, {}}, goal));
        EXPECT_TRUE(WaitUntil([&] {
            test.mainQueue.Drain();
            return !session->IsBusy();
        }));
        return std::string((*outbox->GetMessage(session->StoredCopy().number))->Get(MessageField::Tags));
    };
    EXPECT_EQ(save("work"), "work");
    EXPECT_EQ(save("private"), "private");
    const MessageNumber number = session->StoredCopy().number;
    ASSERT_TRUE(outbox->Change({&number, 1}, {.tags = "urgent"}));
    EXPECT_EQ(save("private"), "urgent");
    EXPECT_EQ(save(""), "");
    save("work");
    EXPECT_EQ(save("private", DraftSession::Goal::Queue), "private");
}

// At the exit, a local file has the message instead.
TEST_F(Assembly, AMessageThatWaitsForOtherWorkInTheOutboxCanBeGivenUp) {
    TTagManager tags(test.files, test.folder.Path());
    TaskExecutor executor(test.mainQueue);
    MailActions actions(store, tags, executor);
    const MakerHelp maker{.clock = test.clock};
    const EditorHooks hooks;
    const DraftServices services{store, actions, maker, hooks, {}};
    const auto session = std::make_shared<DraftSession>(services);
    const Ref<FolderHandle> outbox = (*store.Folders(*ann).Ensure(StandardFolder::Outbox))->Handle();
    FolderTurn other({outbox->FolderNumber()});
    Draft draft{.account = ann};
    draft.Set("To", "bob@x.org", true);
    ASSERT_TRUE(session->StoreMessage(draft, {{{"text"}}, {}}, DraftSession::Goal::Queue));
    session->StopStoring();
    EXPECT_TRUE(WaitUntil([&] {
        test.mainQueue.Drain();
        return !session->IsBusy();
    }));
    other.Release();
    EXPECT_EQ(outbox->OpenBase()->Count().ValueOr(-1), 0);
}

TEST_F(Assembly, AMessageWhoseSigningNeverEndsCanStillBeSavedAsADraft) {
    struct HangingToken final : MessageProtector {
        Status Protect(std::shared_ptr<const ByteFile>, const TUser&, bool, bool, OutputStream&,
                       std::stop_token stop) override {
            PassphraseWatch::Notify();
            const bool isStopped = WaitUntil([&] { return stop.stop_requested(); });
            return Error(isStopped ? ErrorKind::Cancelled : ErrorKind::Other, {});
        }
    } token;
    TTagManager tags(test.files, test.folder.Path());
    TaskExecutor executor(test.mainQueue);
    MailActions actions(store, tags, executor);
    const MakerHelp maker{.clock = test.clock, .smime = &token};
    const EditorHooks hooks;
    const DraftServices services{store, actions, maker, hooks, {}};
    const auto session = std::make_shared<DraftSession>(services);
    int calls = 0;
    session->onQuestionsOver = [&] { ++calls; };
    Draft draft{.account = ann, .options = {.sign = true, .useSmime = true}};
    draft.Set("To", "bob@x.org", true);
    const auto save = [&](DraftSession::Goal goal) {
        EXPECT_TRUE(session->StoreMessage(draft, {{{"text"}}, {}}, goal));
        session->StopProtecting();
        EXPECT_TRUE(WaitUntil([&] {
            test.mainQueue.Drain();
            return !session->IsBusy();
        }));
        return session->GetState();
    };
    EXPECT_EQ(save(DraftSession::Goal::Send), DraftSession::State::Failed);
    EXPECT_EQ(session->GetError().kind, ErrorKind::Cancelled);
    EXPECT_EQ(calls, 1) << "The window must not wait for the signature once the passphrase is known.";
    EXPECT_EQ(save(DraftSession::Goal::Draft), DraftSession::State::Stored);
    const DraftSession::Copy& copy = session->StoredCopy();
    ASSERT_TRUE(copy.folder);
    EXPECT_TRUE((*copy.folder->OpenBase()->GetMessage(copy.number))->record.Is(MessageFlag::Parked));
}

}
}
