#include <gmock/gmock.h>

#include <QAbstractButton>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QTabWidget>
#include <QTreeWidget>
#include <deque>
#include <future>

#include "app/switches/Switches.h"
#include "editor/AttachmentPane.h"
#include "editor/EditorFeature.h"
#include "editor/EditorStoring.h"
#include "editor/EditorTemplates.h"
#include "filters/run/SortingOffices.h"
#include "message/content/Secrecy.h"
#include "net/jobs/ConnectionCentre.h"
#include "net/ui/MailService.h"
#include "net/ui/ServerQuestions.h"
#include "secure/mail/SecureMail.h"
#include "secure/ui/SecureQuestions.h"
#include "support/Modal.h"
#include "support/Picture.h"
#include "support/Program.h"
#include "support/SecurePeers.h"
#include "support/UseServers.h"
#include "support/net/BusyJobs.h"
#include "support/net/ImapServer.h"
#include "support/net/MailServers.h"
#include "support/tokens/TestToken.h"
#include "templates/makers/AutoMaker.h"
#include "ui/dialogs/ProgressForm.h"
#include "ui/dialogs/SecretQuestion.h"
#include "ui/shell/AccountKeys.h"
#include "ui/shell/AccountWindows.h"
#include "ui/shell/AddressWindows.h"
#include "ui/shell/MessageWindows.h"
#include "viewer/ViewFrame.h"
#include "viewer/attachments/DeleteAttachments.h"

namespace mailer::secure {
namespace {

using editor::TMsgEditor;
using net::testing::ImapServer;
using net::testing::MailServers;
using testing::AllOf;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;

constexpr char kFromBob[] = "From: Bob <bob@mail.test>\r\nTo: ann@mail.test\r\nSubject: Plans\r\n";
constexpr char kEntity[] = "Content-Type: text/plain; charset=utf-8\r\n\r\nCafé secret  \r\nFrom Bob\r\n";
constexpr char kText[] = "Café private\nFrom Ann\ntrailing  \n.\n-- \nAnn";

// Works the modal windows in the given order. A step waits for one that shows its control.
class Steps {
public:
    Steps() {
        timer_.callOnTimeout([this] { Next(); });
        timer_.start(2);
    }
    Steps& On(const char* control, std::function<void(QWidget& window)> act) {
        steps_.emplace_back(control, std::move(act));
        return *this;
    }
    Steps& Click(const char* button) {
        return On(button, [=](QWidget& window) { WindowHand(window).Click(button); });
    }
    Steps& Yes() { return Click("b1"); }
    Steps& File(const std::filesystem::path& file) {
        return On("fileNameEdit", [file](QWidget& window) {
            window.findChild<QLineEdit*>("fileNameEdit")->setText(file.c_str());
            QMetaObject::invokeMethod(&window, "accept");
        });
    }
    Steps& Passphrase() {
        return On("ePassphrase", [](QWidget& window) {
            WindowHand(window).Type("ePassphrase", "sesame");
            WindowHand(window).Click("bOK");
        });
    }
    testing::AssertionResult Done() {
        return Soon([&] { return steps_.empty() && !QApplication::activeModalWidget(); }) << seen;
    }

    std::string seen; // the labels of the windows so far

private:
    void Next() {
        const QPointer<QWidget> window = QApplication::activeModalWidget();
        const auto* control = window && !steps_.empty() && !isStarting_
                                  ? window->findChild<QWidget*>(steps_.front().first)
                                  : nullptr;
        if (!control || !control->isVisible() || !control->isEnabled() ||
            qobject_cast<TProgressForm*>(window))
            return;
        for (const QLabel* label : window->findChildren<QLabel*>())
            seen += label->text().toStdString() + "\n";
        // The step may open another window, and this timer must go on meanwhile.
        isStarting_ = true;
        QTimer::singleShot(0, [this, window] {
            isStarting_ = false;
            if (!window || window != QApplication::activeModalWidget()) return;
            const auto act = std::move(steps_.front().second);
            steps_.pop_front();
            if (!qEnvironmentVariableIsEmpty("MAILER_PICTURES"))
                window->grab().save(qEnvironmentVariable("MAILER_PICTURES") + "/secure-" +
                                    window->objectName() + ".png");
            act(*window);
        });
    }

    QTimer timer_;
    std::deque<std::pair<const char*, std::function<void(QWidget&)>>> steps_;
    bool isStarting_ = false;
};

struct SecureMailWindows : testing::Test {
    void SetUp() override {
        ASSERT_TRUE(program.Started());
        services = &program.Run().GetServices();
        services->settings.Set<"Viewer/UseVeloraHtmlViewer">(true);
        account = *services->store.AddAccount("Ann");
        account->Set(AccountProperty::FromName, "Ann Lee");
        account->Set(AccountProperty::FromAddress, "ann@mail.test");
        services->selection.SelectFolder(Folders().Inbox());
        frame = services->interfaces.Find<viewer::ViewerEnvironment>()->frames.front();
        program.Window().resize(1100, 700);
    }
    FolderTree& Folders() const { return services->store.Folders(*account); }
    SecureMail& Mail() const { return *services->interfaces.Find<SecureMail>(); }
    void Fire(NameId command) { program.Window().ListCommands().FindProperty(command)->Fire(); }
    // Removes the one message from the server, as Bob would, and returns it.
    std::string Collect(const MailServers& servers) {
        EXPECT_TRUE(servers.WaitForMessages(1));
        return peers.Run("python3 - " + std::to_string(servers.GetPorts().pop3), R"(import poplib, sys
box = poplib.POP3('localhost', int(sys.argv[1])); box.user('ann'); box.pass_('correct horse')
sys.stdout.buffer.write(b'\r\n'.join(box.retr(1)[1]) + b'\r\n'); box.dele(1); box.quit())");
    }
    // Fetches a message of Bob's from the server and shows it.
    MessageId Fetch(MailServers& servers, const std::string& rest) {
        servers.Deliver(kFromBob + rest);
        const std::size_t before = RawIn(Folders().Inbox()).size();
        EXPECT_TRUE(Soon([&] { return !HasBusyJobs(services->connections); }));
        program.Window().Commands().FindProperty("AccountFetchMailCurrent"_id)->Fire();
        EXPECT_TRUE(Soon(
            [&] { return RawIn(Folders().Inbox()).size() > before && !HasBusyJobs(services->connections); }));
        Collect(servers);
        return Show(RawIn(Folders().Inbox()).rbegin()->first);
    }
    MessageId Show(MessageNumber number) {
        const MessageId message{Folders().Inbox()->Number(), number};
        EXPECT_TRUE(FocusMessage(*services, message));
        EXPECT_TRUE(Soon([&] { return frame->ShownMessage() == message; }));
        return message;
    }
    MessageId Show(const std::string& rest) {
        return Show(
            *Folders().Inbox()->Handle()->OpenBase()->AddMessage(NewMessage::FromBytes(kFromBob + rest)));
    }
    static std::map<MessageNumber, std::string> RawIn(const TMailFolder* folder) {
        std::map<MessageNumber, std::string> messages;
        FolderBase base = folder->Handle()->OpenBase();
        for (MessageNumber number = 1; number < 20; ++number)
            if (const auto record = base->GetRecord(number); record && record->Live())
                if (const auto body = base->FindBody(number)) messages[number] = *body->Bytes();
        return messages;
    }
    testing::AssertionResult States(const std::string& text) {
        const QLabel& line = program.Find<QLabel>("lSecurity");
        return Soon([&] { return line.isVisible() && line.text().contains(text.c_str()); })
               << line.text().toStdString();
    }
    std::string ShownText() const { return frame->ActiveViewer() ? frame->ActiveViewer()->GetText() : ""; }

    TMsgEditor* Editor() const {
        for (const auto& each : services->interfaces.Find<editor::EditorFeature>()->OpenEditorList())
            if (!each.window->IsFinished()) return each.window.get();
        return nullptr;
    }
    TMsgEditor& Compose(std::initializer_list<NameId> options, ComposeRequest request = {.body = kText}) {
        request.fields = {{"To", "bob@mail.test"}, {"Subject", "Hi"}};
        services->interfaces.Find<MessageEditors>()->Compose(request);
        for (const NameId option : options) Editor()->Commands().SetBool(option, true);
        return *Editor();
    }
    TMsgEditor& Respond(MessageEditors::Response response, MessageId message) {
        services->interfaces.Find<MessageEditors>()->Respond(response, {message}, {});
        EXPECT_TRUE(Soon([&] { return Editor(); }));
        return *Editor();
    }
    void Finish(NameId command) {
        Editor()->Commands().FindProperty(command)->Fire();
        EXPECT_TRUE(steps.Done());
        EXPECT_TRUE(Soon([&] { return !Editor(); }));
    }
    // Ann and Bob have each other's keys, and hers has this passphrase.
    void ExchangeKeys(const std::string& passphrase = "") {
        peers.MakePeerKey("Bob", "bob@mail.test");
        peers.Run("own --passphrase '" + passphrase +
                  "' --quick-generate-key ann@mail.test future-default; own --export | peer --import; own "
                  "--import Bob.asc;"
                  "own --passphrase '" +
                  passphrase +
                  "' --quick-lsign-key $(peer -K --with-colons | grep -m1 ^fpr | cut -d: -f10); gpgconf "
                  "--homedir $PWD/own --kill all");
    }
    static std::string PartOf(const std::string& raw, std::size_t index) {
        return *ReadAll(*ParseRFCMessage(raw).GetPart(index).Body());
    }

    SecurePeers peers;
    const TestFolder home;
    Program program{home};
    Steps steps;
    Services* services = nullptr;
    Ref<TUser> account;
    viewer::TMsgViewFrame* frame = nullptr;
};

void SelectRow(QWidget& window, const char* list, int row) {
    auto* rows = window.findChild<QTreeWidget*>(list);
    rows->setCurrentItem(rows->topLevelItem(row));
}

TEST_F(SecureMailWindows, OpenPgpFromAnEmptyHome) {
    MAILER_NEEDS_MAIL_SERVERS();
    MailServers servers;
    UseServers(*account, servers);
    steps.Click("bGenerate")
        .On("eRepeat",
            [](QWidget& window) {
                for (const char* field : {"ePassphrase", "eRepeat"}) WindowHand(window).Type(field, "sesame");
                WindowHand(window).Click("bOK");
            })
        .On("bExport", [](QWidget& window) { WindowHand(window).Click("bClose"); });
    Fire("OpenPGPKeyManager"_id);
    Compose({}, {.templateText = "My key:\n%INSERTPGPKEY"});
    Finish("Send"_id);
    peers.Run("tee Ann.asc | peer --import", PartOf(Collect(servers), 0));

    peers.MakePeerKey("Bob", "bob@mail.test");
    peers.Run("peer --export-secret-keys > Bob.key; own --list-keys; peer -a --export Ann > Ann.asc");
    const std::string introduction =
        Mixed(kEntity, "Content-Type: application/pgp-keys\r\n\r\n" + peers.Crlf(peers.Run("cat Bob.asc")));
    Fetch(servers, peers.PgpSigned(introduction, peers.Run("peer -ab", introduction)));
    EXPECT_TRUE(States("key is missing"));
    steps.Yes();
    Fire("MessageSecurityImport"_id);
    EXPECT_TRUE(States("Unknown signer"));
    steps.On("lvKeys", [](QWidget& window) { SelectRow(window, "lvKeys", 1); })
        .Click("bCertify")
        .Yes()
        .Passphrase();
    steps.Click("bClose");
    Fire("OpenPGPKeyManager"_id);
    EXPECT_TRUE(States("Valid signature by Bob <bob@mail.test>"));
    SavePicture(program.Window(), "secure-valid");

    peers.Write("é.bin", std::string("\0\n\xFF", 3));
    Compose({"ApplyPGP"_id, "Sign"_id}, {.body = kText, .files = {peers.Path("é.bin")}});
    ASSERT_TRUE(Soon([&] { return Editor()->GetDraft().attachments.size() == 1; }));
    steps.Passphrase();
    Finish("Send"_id);
    const std::string signedMail = Collect(servers);
    const TRFCMessage parsed = ParseRFCMessage(signedMail);
    peers.Write("sig", *ReadAll(*parsed.Root().GetPart(1).Body()));
    peers.Write("data", signedMail.substr(parsed.GetPart(1).Offset(), parsed.GetPart(1).Size()));
    peers.Run("peer --verify sig data; sqop verify sig Ann.asc < data");

    Compose({"ApplyPGP"_id, "Sign"_id}).Commands().SetInt("GPMIME"_id, "off"_id);
    steps.Passphrase();
    Finish("Send"_id);
    EXPECT_THAT(peers.Run("sqop inline-verify Ann.asc", PartOf(Collect(servers), 0)),
                HasSubstr("Café private"));

    const MessageId secret =
        Fetch(servers, peers.PgpEncrypted(peers.Run("sqop encrypt --sign-with Bob.key Ann.asc", kEntity)));
    EXPECT_THAT(ShownText(), HasSubstr("This is a PGP encrypted message"));
    steps.Passphrase();
    program.Find<QAbstractButton>("bSecurity").click();
    EXPECT_TRUE(States("Encrypted. Valid signature by Bob"));
    EXPECT_THAT(ShownText(), HasSubstr("Café secret"));
    EXPECT_THAT(frame->Content()->Parts(), SizeIs(1));
    SavePicture(program.Window(), "secure-decrypted");

    steps.Passphrase();
    Respond(MessageEditors::Response::Reply, secret);
    Finish("Send"_id);
    const std::string reply = Collect(servers);
    EXPECT_THAT(reply, Not(HasSubstr("secret")));
    EXPECT_THAT(peers.Run("sqop decrypt Bob.key", PartOf(reply, 0)), HasSubstr("Café secret"));
}

TEST_F(SecureMailWindows, SmimeFromAnEmptyHome) {
    MAILER_NEEDS_MAIL_SERVERS();
    MailServers servers;
    UseServers(*account, servers);
    steps.Click("bEditCertificates").Click("bGenerate").On("lvAttributes", [](QWidget& window) {
        WindowHand(window).Click("bOK");
    });
    steps.Click("bRequest").On("rbMail", [](QWidget& window) {
        window.findChild<QAbstractButton*>("rbMail")->click();
        WindowHand(window).Type("eAddress", "ca@mail.test");
        WindowHand(window).Click("bOK");
    });
    steps.Click("bExport")
        .On("mCertificates", [](QWidget& window) { WindowHand(window).Click("bOK"); })
        .File(peers.Path("Ann.pem"));
    for (const char* page : {"CertList", "bEditCertificates"})
        steps.On(page, [](QWidget& window) { WindowHand(window).Click("bOK"); });
    services->interfaces.Find<AccountEditor>()->EditAccountProperties(*account, AccountEditor::Page::General,
                                                                      nullptr);
    ASSERT_TRUE(Soon([&] { return RawIn(Folders().Outbox()).size() == 1; }));
    peers.Run("openssl req -inform DER -verify -noout", PartOf(RawIn(Folders().Outbox()).at(1), 0));
    EXPECT_THAT(*services->files.Read(account->GetFile(DataFiles::AccountCard)), Not(HasSubstr("KEY")));

    Compose({"Sign"_id});
    Finish("Send"_id);
    EXPECT_THAT(peers.Run("openssl cms -verify -CAfile Ann.pem", Collect(servers)), HasSubstr("private"));

    // What is trusted for connections says nothing about senders.
    peers.MakeCertificate("Bob", "bob@mail.test");
    ServerQuestions& tls = services->interfaces.Find<MailService>()->Questions();
    const std::string authority = peers.Run("openssl x509 -in ca.pem -outform DER");
    ASSERT_TRUE(tls.AddTrustedRoot(authority));
    steps.Click("bAddToAddrBook").Yes().Click("bOK");
    ViewCertificate({authority}, tls, nullptr);
    EXPECT_THAT(steps.seen, HasSubstr("added to the address book \"Intermediate CA\""));
    const std::string sign = "openssl cms -sign -signer Bob.pem -inkey Bob.key";
    const MessageId introduction = Fetch(servers, peers.Run(sign, kEntity));
    EXPECT_TRUE(States("Unknown signer"));

    steps.On("eFirstName", [](QWidget& window) { WindowHand(window).Click("bOK"); }).Yes().Yes();
    services->interfaces.Find<ContactWindows>()->AddAddresses(nullptr, {introduction}, false);
    EXPECT_THAT(steps.seen, HasSubstr("The certificate of Bob <bob@mail.test> was added"));
    steps.On("PageControl", [](QWidget& window) {
        window.findChild<QTabWidget*>("PageControl")->setCurrentIndex(2);
        SelectRow(window, "tvPath", 0);
    });
    steps.Click("bAddTrustedRoot").Yes().On("lGeneralStatus", [](QWidget& window) {
        WindowHand(window).Click("bOK");
    });
    program.Choose("pSecurity", "miCertificate");
    EXPECT_TRUE(States("Valid signature by Bob"));

    const MessageId secret =
        Fetch(servers, peers.Run(sign + " | openssl cms -encrypt -aes256 Ann.pem", kEntity));
    Fire("MessageSecurityDecrypt"_id);
    EXPECT_TRUE(States("Valid signature by Bob"));
    EXPECT_THAT(ShownText(), HasSubstr("Café secret"));
    Respond(MessageEditors::Response::Reply, secret).Commands().SetBool("Sign"_id, true);
    Finish("Send"_id);
    EXPECT_THAT(
        peers.Run("openssl cms -decrypt -inkey Bob.key -recip Bob.pem | openssl cms -verify -CAfile Ann.pem",
                  Collect(servers)),
        HasSubstr("secret"));

    // Nothing protects CBC without a signature, not even in a stored copy.
    Show(peers.Run("openssl cms -encrypt -aes256 Ann.pem",
                   "Content-Type: text/html\n\n<p>secret<img src='http://127.0.0.1:1/'>"));
    Fire("MessageSecurityDecrypt"_id);
    EXPECT_TRUE(States("shown as plain text"));
    Fire("MessageSecurityDecryptToMsgBase"_id);
    Show(RawIn(Folders().Inbox()).rbegin()->first);
    EXPECT_EQ(frame->Content()->Headers().Subject(), "Plans (decrypted)");
    EXPECT_EQ(frame->ActiveViewer()->GetView().objectName(), "PlainView");
    EXPECT_FALSE(frame->Environment().pictures.DownloadsIfStarted());
}

TEST_F(SecureMailWindows, ACancelledPassphraseOrAHangingProgramSendsNothing) {
    ExchangeKeys("sesame");
    TMsgEditor& editor = Compose({"ApplyPGP"_id, "Sign"_id});
    const auto comesBack = [&] {
        return Soon([&] { return editor.isEnabled() && !editor.Storing().Session().IsBusy(); });
    };
    steps.On("ePassphrase", [](QWidget& window) { WindowHand(window).Click("bCancel"); });
    editor.Storing().Send();
    EXPECT_TRUE(comesBack());

    // A script hears of it.
    struct Line final : CommandLine {
        std::filesystem::path ResolvePath(std::string_view name) const override { return name; }
        bool IsFromThisStart() const override { return true; }
        void Fail(const Error&) override {}
        void Continue(std::function<Status(std::stop_token)> rest) override { work = std::move(rest); }
        std::function<Status(std::stop_token)> work;
    } line;
    ASSERT_TRUE(RunMailSwitch(*services, line, SwitchItems("USER=Ann;TO=bob@mail.test;SIGN;PGP", line)));
    steps.On("ePassphrase", [](QWidget& window) { WindowHand(window).Click("bCancel"); });
    auto made = std::async(std::launch::async, line.work, std::stop_token());
    EXPECT_TRUE(steps.Done());
    EXPECT_THAT(made.get().error().text, HasSubstr("neither sent"));

    peers.ReplaceGpg("sleep 100");
    editor.Storing().Send();
    ASSERT_TRUE(Soon([] { return FindWindow("SecureWaiting"); }));
    SavePicture(*FindWindow("SecureWaiting"), "secure-waiting");
    WindowHand(*FindWindow("SecureWaiting")).Click("bCancel");
    EXPECT_TRUE(comesBack());
    EXPECT_TRUE(Soon([] { return !FindWindow("SecureWaiting"); }));
    EXPECT_THAT(RawIn(Folders().Outbox()), IsEmpty());

    // The event loop must go on while a template waits for a key.
    QTimer canceller;
    canceller.callOnTimeout([] {
        if (auto* form = qobject_cast<TProgressForm*>(QApplication::activeModalWidget()))
            WindowHand(*form).Click("bCancel");
    });
    canceller.start(10);
    Compose({}, {.templateText = "%INSERTPGPKEY"});
    canceller.stop();

    peers.ReplaceGpg("");
    steps.Yes().Click("bCancel");
    Fire("OpenPGPChooseVersion"_id);
    EXPECT_THAT(std::exchange(steps.seen, {}), HasSubstr("not installed"));
    steps.Yes();
    Compose({}, {.templateText = "%INSERTPGPKEY"});
    EXPECT_THAT(steps.seen, HasSubstr("not installed"));
}

TEST_F(SecureMailWindows, AsksBeforeEncryptingWhatItsWriterCannotRead) {
    ExchangeKeys();
    account->Set(AccountProperty::FromAddress, "sales@mail.test");
    TMsgEditor& editor = Compose({"ApplyPGP"_id, "Crypt"_id});
    const QString written = editor.Body().GetText();
    steps.Click("b2"); // No
    editor.Storing().Send();
    EXPECT_TRUE(steps.Done());
    EXPECT_THAT(std::exchange(steps.seen, {}), HasSubstr("no usable OpenPGP key for sales@mail.test"));
    EXPECT_TRUE(Soon(
        [&] { return editor.isVisible() && editor.isEnabled() && !editor.Storing().Session().IsBusy(); }));
    EXPECT_EQ(editor.Body().GetText(), written);
    EXPECT_THAT(RawIn(Folders().Outbox()), IsEmpty());
    steps.Yes();
    Finish("Store"_id);
    EXPECT_THAT(std::exchange(steps.seen, {}), HasSubstr("never open it again"));

    // Ann can read what she writes to another address of her own.
    Compose({"ApplyPGP"_id, "Crypt"_id}).ChangeDraft([](editor::Draft& draft) {
        draft.Set("To", "ann@mail.test", true);
    });
    Finish("Store"_id);
    // The user may be away.
    templates::TMsgAutoMaker maker(services->interfaces.Get<templates::TemplateHelp>());
    maker.account = account;
    maker.to = "bob@mail.test";
    maker.storeMode = templates::StoreMode::Queue;
    maker.options = {.encrypt = true, .useSmime = false, .useOpenPgp = true};
    auto made = std::async(std::launch::async, [&] { return bool(maker.Run()); });
    EXPECT_TRUE(Soon([&] { return RawIn(Folders().Outbox()).size() == 3; }));
    EXPECT_TRUE(made.get());
    EXPECT_EQ(steps.seen, "");
    for (const auto& [number, raw] : RawIn(Folders().Outbox())) EXPECT_THAT(raw, HasSubstr("PGP MESSAGE"));
}

TEST_F(SecureMailWindows, NoOtherWindowAsksForASecretBeforeAnAbandonedOneIsClosed) {
    SecureQuestions questions(services->mainQueue, services->clock);
    std::stop_source stop;
    std::future<std::optional<std::string>> answer;
    steps.On("ePassphrase", [&](QWidget& window) {
        stop.request_stop();
        EXPECT_FALSE(answer.get());
        const auto next = [&] { return BeginSecretQuestion(stop.get_token()); }; // does not wait any more
        EXPECT_FALSE(std::async(std::launch::async, next).get());
        WindowHand(window).Click("bCancel");
    });
    answer = std::async(std::launch::async, [&] { return questions.AskPassphrase("?", stop.get_token()); });
    EXPECT_TRUE(steps.Done());
}

TEST_F(SecureMailWindows, TheTextCommandsKeepEveryCharacter) {
    ExchangeKeys();
    const std::string text = "Привет 😀 " + ReplaceAll(std::string(40, 'x'), "x", "word ") + "\n-- \nAnn";
    for (const NameId command : {"GPSignText"_id, "gpSignBlock"_id, "GPEncryptText"_id, "gpSignCrypt"_id}) {
        TMsgEditor& editor = Compose({}, {.body = text, .charset = "iso-8859-1"});
        editor.Body().ExecCommand(editor::EditCommand::SelectAll);
        editor.Commands().FindProperty(command)->Fire();
        EXPECT_FALSE(editor.Body().GetState(editor::EditState::CanUndo));
        Finish("Store"_id);
        EXPECT_THAT(peers.Run("peer -d", PartOf(RawIn(Folders().Outbox()).rbegin()->second, 0)),
                    HasSubstr("Привет 😀 word"));
    }
    // Editing removes the armour, but not the protection.
    const TMsgEditor& again = Respond(MessageEditors::Response::Edit, {Folders().Outbox()->Number(), 4});
    EXPECT_THAT(again.Body().GetText().toStdString(), HasSubstr("Привет"));
    EXPECT_TRUE(again.GetDraft().options.encrypt && again.GetDraft().options.sign);
}

TEST_F(SecureMailWindows, AFileBesideAnEncryptedTextLeavesReadablyOnlyAfterYes) {
    ExchangeKeys();
    peers.Write("photo.jpg", "photo");
    const auto last = [&] {
        const MessageNumber number = RawIn(Folders().Outbox()).rbegin()->first;
        return *Folders().Outbox()->Handle()->OpenBase()->GetRecord(number);
    };
    for (const std::string name : {"Bob.asc", "photo.jpg"}) {
        const bool asks = name == "photo.jpg";
        TMsgEditor& editor = Compose({});
        editor.Commands().FindProperty("GPEncryptText"_id)->Fire();
        const QString armour = editor.Body().GetText();
        editor.Attachments().AttachFiles({peers.Path(name)});
        ASSERT_TRUE(Soon([&] { return !editor.Attachments().IsLoading(); }));
        if (asks) {
            editor.Body().SetText(QStringLiteral("Hello,\n") + armour);
            steps.Click("b2");
            editor.Commands().FindProperty("Store"_id)->Fire();
            EXPECT_TRUE(steps.Done());
            EXPECT_THAT(RawIn(Folders().Outbox()), SizeIs(1));
            editor.Body().SetText(armour);
        }
        // The draft can be opened, but not released, which would skip the question.
        Finish("Draft"_id);
        EXPECT_EQ(last().extendedFlags, asks ? ExtendedFlag::AwaitsProtection : 0);
        const TMsgEditor& again =
            Respond(MessageEditors::Response::Edit, {Folders().Outbox()->Number(), last().number});
        EXPECT_EQ(again.Body().GetText().trimmed(), armour.trimmed());
        if (asks) steps.Yes();
        Finish("Store"_id);
        EXPECT_EQ(last().extendedFlags, 0u) << "It may be sent again without another question.";

        // The viewer can delete the file, which leaves a multipart with only the text.
        const Ref<TMsgContent> stored =
            *TMsgContentLoader().LoadFromFolder(*Folders().Outbox()->Handle(), last().number);
        const auto removal =
            viewer::CreateDeleteAttachmentsAction(services->actions, *stored, {stored->Parts().back()});
        ASSERT_TRUE(removal && (*removal)->ExecuteAndWait({}).AllDone());
        const TMsgEditor& rest =
            Respond(MessageEditors::Response::Edit, {Folders().Outbox()->Number(), last().number});
        EXPECT_EQ(rest.Body().GetText().trimmed(), armour.trimmed());
        Editor()->Finish();
    }
}

TEST_F(SecureMailWindows, FilesThatWereSignedOrEncryptedBeforeArePassedOnAsTheyAre) {
    peers.MakeCertificate("Bob", "bob@mail.test");
    const auto file = [&](const std::string& name, const std::string& command) {
        return "Content-Type: application/pkcs7-mime; name=" + name +
               "\r\nContent-Transfer-Encoding: base64\r\n\r\n" +
               peers.Run("openssl cms " + command + " -outform DER | openssl base64", "<a/>");
    };
    const MessageId letter =
        Show(Mixed("\r\nHi", file("a.xml.p7m", "-sign -binary -nodetach -signer Bob.pem -inkey Bob.key") +
                                 "\r\n--m\r\n" + file("b.xml.p7m", "-encrypt -binary -recip Bob.pem")));
    const auto names = [](const TMsgEditor& editor) {
        std::vector<std::string> found;
        for (const auto& each : editor.GetDraft().attachments) found.push_back(each.part->fileName);
        return found;
    };
    const std::vector<std::string> expected{"a.xml.p7m", "b.xml.p7m"};
    std::vector<std::string> deletable;
    for (const Ref<TAttach>& part : frame->Attachments())
        if (viewer::CreateDeleteAttachmentsAction(services->actions, *frame->Content(), {part}))
            deletable.push_back(part->fileName);
    EXPECT_EQ(deletable, expected);
    EXPECT_EQ(names(Respond(MessageEditors::Response::EditAsNew, letter)), expected);
    Finish("Draft"_id);
    EXPECT_EQ(names(Respond(MessageEditors::Response::Edit, {Folders().Outbox()->Number(), 1})), expected);
    Editor()->close();
    EXPECT_TRUE(Soon([&] { return !Editor(); }));

    // What is encrypted here is no file, and the next version would lack it.
    NewMessage sealed = NewMessage::FromBytes(
        "From: ann@mail.test\r\n" +
        Mixed("\r\nHi",
              "Content-Type: multipart/encrypted; protocol=\"application/pgp-encrypted\"; "
              "boundary=e\r\n\r\n--e\r\nContent-Type: application/pgp-encrypted\r\n\r\nVersion: "
              "1\r\n--e\r\nContent-Type: application/octet-stream\r\n\r\nx\r\n--e--"));
    sealed.flags |= MessageFlag::Parked;
    sealed.isOurs = true;
    const MessageNumber number = *Folders().Outbox()->Handle()->OpenBase()->AddMessage(sealed);
    steps.Yes();
    services->interfaces.Find<MessageEditors>()->Respond(MessageEditors::Response::Edit,
                                                         {{Folders().Outbox()->Number(), number}}, {});
    EXPECT_TRUE(steps.Done());
    EXPECT_THAT(steps.seen, HasSubstr("could not be decrypted"));
}

TEST_F(SecureMailWindows, ForwardingSeveralMessagesEncryptsIfOneWasDecrypted) {
    const MessageId plain = Show("\r\nHello"), copy = Show("X-Jox-Decrypted: OpenPGP\r\n\r\nsecret");
    services->interfaces.Find<MessageEditors>()->Respond(MessageEditors::Response::ForwardAsAttachment,
                                                         {plain, copy}, {});
    ASSERT_TRUE(Soon([&] { return Editor(); }));
    const editor::DraftOptions options = Editor()->GetDraft().options;
    EXPECT_TRUE(options.encrypt && options.usePgp && !options.useSmime);
}

TEST_F(SecureMailWindows, ARecipientCanReadWhatIsForwardedOfEncryptedMail) {
    ExchangeKeys();
    const std::string file = "Content-Type: application/pdf; name=plan.pdf\r\n\r\nthe plan\r\n";
    const auto encrypted = [&](const std::string& entity) {
        return peers.PgpEncrypted(peers.Run("peer -ae -r ann@mail.test", entity));
    };
    const MessageId first = Show(encrypted(Mixed(kEntity, file))), second = Show(encrypted(kEntity));
    services->interfaces.Find<MessageEditors>()->Respond(MessageEditors::Response::ForwardAsAttachment,
                                                         {first, second}, {});
    ASSERT_TRUE(Soon([&] { return Editor(); }));
    editor::Draft draft = Editor()->GetDraft();
    ASSERT_THAT(draft.attachments, SizeIs(2));
    EXPECT_THAT(*draft.attachments[0].part->ReadText(),
                AllOf(HasSubstr("Café secret"), HasSubstr("the plan")));
    EXPECT_THAT(*draft.attachments[1].part->ReadText(), HasSubstr("Café secret"));
    EXPECT_TRUE(draft.quotesSecret && draft.options.encrypt);
    Editor()->Finish();

    // What the user could not read before is not decrypted, and the user is told.
    const MessageId partly = Show(Mixed("\r\nLook", encrypted(kEntity)));
    for (const auto response :
         {MessageEditors::Response::ForwardAsAttachment, MessageEditors::Response::ForwardAsText}) {
        std::string warning;
        WhenOpen([&](QWidget& box) {
            for (const QLabel* label : box.findChildren<QLabel*>()) warning += label->text().toStdString();
            WindowHand(box).Click("b1");
        });
        Respond(response, partly);
        ASSERT_TRUE(Soon([&] { return !warning.empty(); }));
        EXPECT_THAT(warning, HasSubstr("unable to read"));
        EXPECT_THAT(*Editor()->GetDraft().attachments.at(0).part->ReadText(), Not(HasSubstr("secret")));
        Editor()->Finish();
    }
}

TEST_F(SecureMailWindows, AForwardOfDecryptedMailNamesNoPictureOnTheWeb) {
    ExchangeKeys();
    const std::string html =
        "Content-Type: text/html\r\n\r\n<b>bold</b><img src='https://x.test/a.png' width=30 height=30>\r\n";
    TMsgEditor& editor = Respond(MessageEditors::Response::ForwardAsText,
                                 Show(peers.PgpEncrypted(peers.Run("peer -ae -r ann@mail.test", html))));
    editor.ChangeEditorType(editor::EditorKind::HtmlOnly);
    editor.ChangeDraft([](editor::Draft& draft) { draft.quotesSecret = draft.options.encrypt = false; });
    editor.Templates().ApplyAgain();
    EXPECT_THAT(editor.Body().GetContent().parts.back().text,
                AllOf(HasSubstr("<b>bold"), Not(HasSubstr("x.test"))));
}

TEST_F(SecureMailWindows, RedirectingEncryptedMailAsksFirst) {
    ExchangeKeys();
    const std::vector messages{Show("\r\nHello"),
                               Show(peers.PgpEncrypted(peers.Run("peer -ae -r ann@mail.test", kEntity)))};
    services->interfaces.Find<MessageEditors>()->Respond(MessageEditors::Response::Redirect, messages, {});
    ASSERT_TRUE(Soon([] { return FindWindow("MsgRedirector") != nullptr; }));
    const QPointer window = FindWindow("MsgRedirector");
    QTest::keyClicks(window->focusWidget(), "eve@mail.test");
    const auto* queue = window->findChild<QAbstractButton*>("bQueue");
    steps.Click("b2");
    WindowHand(*window).Click("bQueue");
    EXPECT_TRUE(steps.Done());
    EXPECT_THAT(steps.seen, HasSubstr("1 message is encrypted"));
    ASSERT_TRUE(Soon([&] { return queue->isEnabled(); }));
    EXPECT_THAT(RawIn(Folders().Outbox()), IsEmpty());
    steps.Yes();
    WindowHand(*window).Click("bQueue");
    ASSERT_TRUE(Soon([&] { return !window || window->isHidden(); }));
    EXPECT_THAT(RawIn(Folders().Outbox()), SizeIs(2));
}

TEST_F(SecureMailWindows, AttachingADecryptedCopyEncryptsTheMessage) {
    const MessageId copy = Show("Subject: Plans (decrypted)\r\n\r\nsecret");
    TMsgEditor& editor = Compose({});
    editor.Attachments().AttachMessages({copy});
    EXPECT_TRUE(Soon([&] { return !editor.GetDraft().attachments.empty(); }));
    EXPECT_TRUE(editor.GetDraft().quotesSecret && editor.GetDraft().options.encrypt);
}

TEST_F(SecureMailWindows, WhatWasAttachedToDecryptedMailOrSelectedInItStaysSecret) {
    ExchangeKeys();
    const std::string attached = "Content-Type: message/rfc822\r\n\r\n" + std::string(kFromBob);
    const auto encrypted = [&](const std::string& entity) {
        return peers.PgpEncrypted(peers.Run("peer -ae -r ann@mail.test", entity));
    };
    Show(encrypted(attached + kEntity));
    Fire("MessageSecurityDecrypt"_id);
    ASSERT_TRUE(Soon([&] { return ShownText().starts_with("Café secret"); }));
    MessageId stored;
    frame->Environment().attachments.StoreAsMessages(frame->RequestFor({frame->ActivePart()}),
                                                     [&](const auto& all) { stored = all.front(); });
    ASSERT_TRUE(Soon([&] { return stored; }));
    // Redirecting, and whatever is done with a copy in another folder, depend on the message alone.
    EXPECT_TRUE(SecrecyOf(**TMsgContentLoader().LoadFromFolder(*services->store.FindHandle(stored.folder),
                                                               stored.number))
                    .isSecret);
    frame->Environment().attachments.Run(viewer::AttachAction::SendTo,
                                         {.message = frame->Content(), .parts = {frame->ActivePart()}});
    ASSERT_TRUE(Soon([&] { return Editor(); }));
    EXPECT_TRUE(Editor()->GetDraft().quotesSecret && Editor()->GetDraft().options.encrypt);

    Show(attached + encrypted(kEntity));
    ASSERT_TRUE(Soon([&] { return ShownText().find("PGP encrypted") != std::string::npos; }));
    for (viewer::TMsgViewFrame* inner : frame->Environment().frames)
        if (inner != frame) inner->Decrypt(viewer::TMsgViewFrame::DecryptTo::View);
    ASSERT_TRUE(Soon([&] { return ShownText().starts_with("Café secret"); }));
    frame->ActiveViewer()->SelectAll();
    EXPECT_THAT(services->interfaces.Find<MessageViewers>()->MainView().SelectedText(), IsEmpty());
}

// Stolen ciphertext looks like any message that one has not decrypted.
TEST_F(SecureMailWindows, AQuickReplyDoesNotSendDecryptedTextUnseen) {
    ExchangeKeys();
    account->Set(AccountProperty::QuickReplySendTemplate, "%QBODY\n%QUOTES");
    const MessageId secret = Show(peers.PgpEncrypted(peers.Run("peer -ae -r ann@mail.test", kEntity)));
    services->interfaces.Find<QuickReplies>()->QuickReplyTo(secret, "What is this?", "", true);
    ASSERT_TRUE(Soon([&] { return Editor(); }));
    EXPECT_TRUE(Editor()->isVisible() && !Editor()->Storing().Session().IsBusy());
}

// The user may finish an answer before its window opens.
TEST_F(SecureMailWindows, AReplyThatOpensLateDoesNotSendDecryptedTextUnseen) {
    ExchangeKeys();
    const MessageId secret = Show(peers.PgpEncrypted(peers.Run("peer -ae -r ann@mail.test", kEntity)));
    program.Window().activateWindow();
    ASSERT_TRUE(Soon([&] { return program.Window().isActiveWindow(); }));
    services->interfaces.Find<MessageEditors>()->Respond(MessageEditors::Response::Reply, {secret}, {});
    QWindow* list = program.Window().windowHandle();
    // No other events are served between them.
    qt_handleKeyEvent(list, QEvent::KeyPress, Qt::Key_Z, {}, QStringLiteral("z"), false);
    qt_handleKeyEvent(list, QEvent::KeyPress, Qt::Key_Return, Qt::ControlModifier, {}, false);
    ASSERT_TRUE(Soon([&] { return Editor(); }));
    EXPECT_TRUE(Editor()->isVisible() && !Editor()->Storing().Session().IsBusy());
    EXPECT_THAT(Editor()->Body().GetText().toStdString(),
                testing::AllOf(HasSubstr("secret"), HasSubstr("z")));
}

TEST_F(SecureMailWindows, AQuickReplyDoesNotSendDecryptedFilesUnseen) {
    ExchangeKeys();
    account->Set(AccountProperty::QuickReplySendTemplate, "%QBODY%ATTACHOFILES='*.txt'");
    const std::string entity =
        "Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\nSee the file\r\n--b\r\n"
        "Content-Type: text/plain\r\nContent-Disposition: attachment; filename=plan.txt\r\n\r\nsecret\r\n"
        "--b--\r\n";
    const MessageId secret = Show(peers.PgpEncrypted(peers.Run("peer -ae -r ann@mail.test", entity)));
    services->interfaces.Find<QuickReplies>()->QuickReplyTo(secret, "What is this?", "", true);
    ASSERT_TRUE(Soon([&] { return Editor(); }));
    ASSERT_THAT(Editor()->GetDraft().attachments, SizeIs(1));
    EXPECT_TRUE(Editor()->isVisible() && !Editor()->Storing().Session().IsBusy());
}

TEST_F(SecureMailWindows, SettingsCertificatesAndFiles) {
    ExchangeKeys();
    const auto choose = [&](const char* combo) {
        steps.On(combo, [=](QWidget& window) {
            window.findChild<QComboBox*>(combo)->setCurrentIndex(1);
            WindowHand(window).Click("bOK");
        });
    };
    choose("cbDefaultKey");
    Fire("OpenPGPPrefs"_id);
    EXPECT_EQ(pgp::GetDefaultKeyId(services->settings), Mail().Gpg().ListOwnKeys()->at(0).subkeys[0].id);
    choose("cbHash");
    Fire("ActionEditSMIME"_id);

    peers.MakeCertificate("Ann", "ann@mail.test");
    peers.Run(
        "openssl pkcs12 -export -legacy -in Ann.pem -inkey Ann.key -passout pass:pw -out Ann.p12; echo text "
        "> data");
    const auto type = [&](const char* text) {
        steps.On("eValue", [=](QWidget& window) {
            WindowHand(window).Type("eValue", text);
            WindowHand(window).Click("bOK");
        });
    };
    steps.Click("bImport").File(peers.Path("Ann.p12"));
    type("pw");
    steps.On("CertList", [](QWidget& window) { WindowHand(window).Click("bOK"); });
    services->interfaces.Find<ContactWindows>()->EditAccountCard(nullptr, *account, "Ann", "ann@mail.test",
                                                                 "", true);

    type("ANN@mail.test");
    steps.On("cbPrivateKeys", [](QWidget& window) {
        window.findChild<QAbstractButton*>("cbPrivateKeys")->click();
        for (const char* field : {"ePassword", "eRepeat"}) WindowHand(window).Type(field, "new");
        WindowHand(window).Click("bOK");
    });
    steps.File(peers.Path("backup.p12"));
    program.Window().Commands().FindProperty("FindCertByEmail"_id)->Fire();
    EXPECT_THAT(peers.Run("stat -c %a backup.p12; openssl pkcs12 -in backup.p12 -passin pass:new -nodes"),
                testing::AllOf(testing::StartsWith("600"), HasSubstr("PRIVATE KEY")));

    steps.File(peers.Path("data"))
        .On("cbSign", [](QWidget& window) { WindowHand(window).Click("bOK"); })
        .File(peers.Path("data.p7m"));
    Fire("MessageSecurityFileEncryptOrSign"_id);
    EXPECT_THAT(peers.Run("openssl cms -inform DER -cmsout -print -in data.p7m"), HasSubstr("sha384"));
    steps.File(peers.Path("data.p7m")).Yes().File(peers.Path("again"));
    Fire("MessageSecurityFileDecryptOrVerify"_id);
    EXPECT_EQ(peers.Run("cat again"), "text\n");
}

// Mail that was moved to another account must stay readable.
TEST_F(SecureMailWindows, AnotherAccountTakesOverTheKeysOfADeletedOne) {
    smime::CertificateSources& sources = Mail().Smime().Sources();
    const auto own = smime::GenerateCertificate({{"commonName", "Ann"}, {"emailAddress", "ann@mail.test"}},
                                                services->clock.NowSeconds());
    ASSERT_TRUE(own);
    ASSERT_TRUE(sources.ChangeOwn(*account, [&](auto& store) { store.Merge(*own); }));
    auto& keys = *services->interfaces.Find<AccountKeys>();
    EXPECT_FALSE(keys.PassOn(*account, AccountKeys::MayAsk::Yes)) << "there is no other account";
    const Ref<TUser> heir = *services->store.AddAccount("Bob");
    EXPECT_TRUE(keys.PassOn(*account, AccountKeys::MayAsk::Yes));
    EXPECT_EQ(sources.ReadOwn(*heir)->keys, own->keys);
    // The heir may use OpenPGP for its own mail.
    heir->Set(AccountProperty::FromAddress, "bob@mail.test");
    EXPECT_TRUE(Mail().Smime().HasOwnKey(*account));
    EXPECT_FALSE(Mail().Smime().HasOwnKey(*heir));
}

TEST_F(SecureMailWindows, ACertificateOnATokenIsTakenOverAndDeleted) {
    MAILER_NEEDS_SERVER("softhsm");
    MAILER_NEEDS_MAIL_SERVERS();
    MailServers servers;
    UseServers(*account, servers);
    TestToken token;
    peers.MakeCertificate("Ann", "ann@mail.test");
    token.Add(peers.Run("openssl x509 -outform DER -in Ann.pem"),
              peers.Run("openssl pkey -outform DER -in Ann.key"));
    const auto editCard = [&] {
        services->interfaces.Find<ContactWindows>()->EditAccountCard(nullptr, *account, "Ann",
                                                                     "ann@mail.test", "", true);
        EXPECT_TRUE(steps.Done());
    };
    const auto enterPin = [&](const char* pin) {
        steps.On("ePin", [=](QWidget& window) {
            WindowHand(window).Type("ePin", pin);
            WindowHand(window).Click("bOK");
        });
    };
    steps.Click("nEditToken").On("lvTokens", [](QWidget& window) { WindowHand(window).Click("bOK"); });
    enterPin("1");
    enterPin("1234");
    steps.Yes().On("CertList", [](QWidget& window) {
        SelectRow(window, "CertList", 0);
        WindowHand(window).Click("bView");
    });
    steps.On("lPrivateKey", [](QWidget& window) { WindowHand(window).Click("bOK"); });
    steps.On("CertList", [](QWidget& window) { WindowHand(window).Click("bOK"); });
    editCard();
    EXPECT_THAT(steps.seen,
                HasSubstr("stored on the token S/N " + token.Get().serial + " labelled \"card\""));

    Compose({"Sign"_id});
    enterPin("1234");
    Finish("Send"_id);
    EXPECT_THAT(peers.Run("openssl cms -verify -CAfile ca.pem", Collect(servers)), HasSubstr("private"));

    steps.On("CertList", [](QWidget& window) {
        SelectRow(window, "CertList", 0);
        WindowHand(window).Click("bDelete");
    });
    steps.Yes().Yes(); // from the list, and from the token
    enterPin("1234");
    steps.On("CertList", [](QWidget& window) { WindowHand(window).Click("bOK"); });
    editCard();
    EXPECT_EQ(*services->files.Read(account->GetFile(DataFiles::AccountCertificates)), "");
    TestPrompts prompts({"1234"});
    tokens::TokenUse use{std::stop_token()};
    EXPECT_THAT(*tokens::ListKeys(token.Get(), use), IsEmpty());
}

TEST_F(SecureMailWindows, PartlySignedMailAndSecretKeysAreNotTakenAtFaceValue) {
    ExchangeKeys();
    Show("\r\nPay me\r\n" + peers.Run("peer --clearsign", "Hello"));
    EXPECT_TRUE(States("Only partly signed, by Bob"));
    Show("Content-Type: application/pgp-keys\r\n\r\n" + peers.Run("peer -a --export-secret-keys"));
    steps.Yes();
    program.Find<QAbstractButton>("bSecurity").click();
    EXPECT_THAT(steps.seen, HasSubstr("never imported from mail"));
    EXPECT_THAT(*Mail().Gpg().ListOwnKeys(), SizeIs(1));

    // Stolen ciphertext gets a tab of its own.
    Show(Mixed("Content-Type: text/html\r\n\r\n<img src='http://127.0.0.1:1/",
               peers.PgpEncrypted(peers.Run("peer -aes -r ann@mail.test", kEntity))));
    Fire("MessageSecurityDecrypt"_id);
    EXPECT_TRUE(States("Only partly encrypted. Only partly signed"));
    EXPECT_THAT(ShownText(), testing::StartsWith("Café secret"));
    EXPECT_FALSE(frame->Environment().pictures.DownloadsIfStarted());
}

TEST_F(SecureMailWindows, WhatARuleMakesOfDecryptedMailIsEncryptedOrFails) {
    MAILER_NEEDS_MAIL_SERVERS();
    MailServers servers;
    UseServers(*account, servers);
    ExchangeKeys();
    auto& offices = *services->interfaces.Find<filters::SortingOffices>();
    const auto rule = std::make_shared<filters::TMessageFilter>();
    std::string_view text =
        "beginFilter\nName: r\nFilter: \nIsActive\ndecrypt SkipNoSignature StoreDecrypted replace\nReply "
        "template %QUOTES\n"
        "Forward template %TEXT address nokey@mail.test\nRedirect address nokey@mail.test\nRedirect address "
        "bob@mail.test\nIsSendQueue\nendFilter\n";
    ReadRuleText(*rule, text, offices.TextContext());
    ASSERT_TRUE(offices.SetFilterList(*account, filters::RuleSetKind::Incoming,
                                      filters::TMsgFilterList({{rule, 0}})));

    servers.Deliver(kFromBob + peers.PgpEncrypted(peers.Run("peer -aes -r ann@mail.test", kEntity)));
    program.Window().Commands().FindProperty("AccountFetchMailCurrent"_id)->Fire();
    ASSERT_TRUE(
        Soon([&] { return RawIn(Folders().Outbox()).size() >= 2 && !HasBusyJobs(services->connections); }));
    EXPECT_THAT(RawIn(Folders().Inbox()), testing::ElementsAre(testing::Pair(2, HasSubstr("Café secret"))));
    ASSERT_THAT(RawIn(Folders().Outbox()), SizeIs(2));
    for (const auto& [number, raw] : RawIn(Folders().Outbox())) {
        EXPECT_THAT(raw, Not(HasSubstr("secret")));
        EXPECT_THAT(peers.Run("peer -d", PartOf(raw, 2)), HasSubstr("secret"));
    }
}

TEST_F(SecureMailWindows, TheOutboxKeepsWhatLacksTheProtectionThatARecipientDemands) {
    MAILER_NEEDS_MAIL_SERVERS();
    MailServers servers;
    UseServers(*account, servers);
    Compose({});
    Finish("Store"_id);
    services->interfaces.Find<editor::EditorHooks>()->getRecipientSecurity = [](std::string_view) {
        return editor::RecipientSecurity::Encrypt;
    };
    program.Window().Commands().FindProperty("AccountSendCheckAll"_id)->Fire();
    ASSERT_TRUE(Soon([&] { return Editor() && !HasBusyJobs(services->connections); }));
    EXPECT_THAT(RawIn(Folders().Outbox()), SizeIs(1));
}

TEST_F(SecureMailWindows, AnImapServerSeesNoSecretDraftAndGivesAllOfASignedMessage) {
    MAILER_NEEDS_SERVER("dovecot");
    using namespace AccountProperty;
    const ImapServer server("dovecot");
    ExchangeKeys();
    const std::string large = Mixed(kEntity, "Content-Type: application/octet-stream\r\n\r\n" +
                                                 ReplaceAll(std::string(50'000, 'x'), "x", "abcdef\r\n"));
    peers.Write("large", kFromBob + peers.PgpSigned(large, peers.Run("peer -ab", large)));
    server.Python("create('Queue'); imap.append('INBOX', None, None, open('" + peers.Path("large").string() +
                  "', 'rb').read())");
    account = *services->store.AddAccount("Remote");
    account->Set(FromAddress, "ann@mail.test");
    account->Set(Protocol, static_cast<int>(MailProtocol::Imap));
    account->Set(MailServer, ImapServer::kHost);
    account->Set(ImapPort, server.Port());
    account->Set(ReceiveConnection, 0);
    account->Set(PlainLoginAllowed, true);
    account->Set(ImapServerOutbox, true);
    account->Set(ImapOutboxPath, "Queue");
    account->SetUserName(ImapServer::kUser);
    account->SetPassword(ImapServer::kPassword);
    program.Run().Begin();
    services->selection.SelectFolder(Folders().Inbox());
    ASSERT_TRUE(Soon([&] { return Folders().Outbox() && Folders().Outbox()->Handle()->IsServerFolder(); }));
    Show(1);
    EXPECT_TRUE(States("Valid signature"));

    Compose({"ApplyPGP"_id, "Crypt"_id}, {.account = account->Number(), .body = kText});
    Finish("Draft"_id);
    EXPECT_THAT(server.Python("print(body('Queue', 1))"),
                testing::AllOf(HasSubstr("BEGIN PGP MESSAGE"), Not(HasSubstr("private"))));
    const TMsgEditor& again = Respond(MessageEditors::Response::Edit, {Folders().Outbox()->Number(), 1});
    EXPECT_THAT(again.Body().GetText().toStdString(), HasSubstr("Café private"));
    EXPECT_TRUE(again.GetDraft().options.encrypt);
}

}
}
