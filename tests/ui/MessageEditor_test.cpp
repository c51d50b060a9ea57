#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <QAccessible>
#include <QBuffer>
#include <QClipboard>
#include <QComboBox>
#include <QDropEvent>
#include <QFileDialog>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QMenu>
#include <QMimeData>
#include <QPushButton>
#include <QRadioButton>
#include <QRegularExpression>
#include <QToolButton>
#include <QWheelEvent>
#include <atomic>
#include <csignal>
#include <fstream>
#include <thread>

#include "addrbook/AddressBooks.h"
#include "app/commandline/CommandLineQueue.h"
#include "core/AccountEvents.h"
#include "core/DataFiles.h"
#include "core/Log.h"
#include "core/StoredFiles.h"
#include "core/platform/Process.h"
#include "editctl/spelling/ui/SpellCommands.h"
#include "editor/AttachmentPane.h"
#include "editor/EditorFeature.h"
#include "editor/EditorStoring.h"
#include "editor/EditorTemplates.h"
#include "editor/controls/EditDriver.h"
#include "editor/dialogs/DelayDialog.h"
#include "editor/dialogs/Questions.h"
#include "editor/draft/UnsavedMessage.h"
#include "editor/html/Pictures.h"
#include "editor/quickreply/QuickReplyFrame.h"
#include "message/charsets/Charset.h"
#include "message/content/ContentLoader.h"
#include "message/content/Secrecy.h"
#include "msglist/list/ListWindow.h"
#include "msglist/list/MessageListFrame.h"
#include "msglist/list/MessageListModel.h"
#include "msglist/list/MessageLists.h"
#include "net/ui/MailService.h"
#include "store/accounts/AccountFiles.h"
#include "store/actions/FolderTurn.h"
#include "store/actions/MailActions.h"
#include "store/config/ConfigDB.h"
#include "store/config/InputHistory.h"
#include "store/outbox/SecondDelivery.h"
#include "support/CheckCommands.h"
#include "support/Gate.h"
#include "support/Modal.h"
#include "support/Picture.h"
#include "support/Program.h"
#include "support/UseServers.h"
#include "support/WaitUntil.h"
#include "support/net/FaultyLink.h"
#include "support/net/ImapServer.h"
#include "support/net/MailServers.h"
#include "support/net/ProviderServer.h"
#include "support/net/ScriptedServer.h"
#include "templates/makers/AutoMaker.h"
#include "templates/makers/TemplateMakers.h"
#include "templates/makers/UnsavedFile.h"
#include "ui/controls/GuiController.h"
#include "ui/controls/TypingGuard.h"
#include "ui/dialogs/ProgressForm.h"
#include "ui/headergrid/HeaderEditorItems.h"
#include "ui/headergrid/RichTextEditor.h"
#include "ui/shell/MessageView.h"
#include "ui/shell/MessageWindows.h"
#include "ui/shell/OpenLink.h"
#include "ui/shell/Selection.h"
#include "ui/shell/TemplateWindows.h"
#include "ui/shell/UserTasks.h"
#include "ui/tree/XTreeView.h"
#include "ui/widgets/ShortcutEdit.h"
#include "viewer/ViewFrame.h"
#include "viewer/ViewerEnvironment.h"
#include "viewer/attachments/AttachmentActions.h"

namespace mailer::editor {
namespace {

using net::testing::MailServers;
using Response = MessageEditors::Response;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;

constexpr char kLetter[] =
    "From: \"Doe, John\" <john@x.org>\r\nTo: ann@mail.test, carl@x.org\r\nCc: /etc/passwd <FILE>, Dora "
    "<dora@x.org>\r\n"
    "Bcc: hidden@x.org\r\nSubject: Re: Re[2]: Plans\r\nMessage-ID: <1@x.org>\r\n"
    "Content-Type: text/html\r\n\r\n<p>See you soon %ATTACHFILE=\"/etc/passwd\"<img "
    "src=\"file:///etc/passwd\">\r\n";

// Presses a button of the next message box, and keeps its text.
void AnswerNext(const char* button, std::string* text = nullptr) {
    WhenOpen([=](QWidget& box) {
        for (const QLabel* label : box.findChildren<QLabel*>())
            if (text) *text += label->text().toStdString();
        WindowHand(box).Click(button);
    });
}

// Chooses an account in the next question for one, or cancels it. Returns the one that was offered first.
void AnswerSelection(const char* account, std::string* offered = nullptr) {
    WhenOpen("UserSelectDlg", [=](QWidget& dialog) {
        auto& names = *dialog.findChild<QComboBox*>("eUser");
        if (offered) *offered = names.currentText().toStdString();
        if (account) names.setCurrentText(QLatin1String(account));
        QTest::keyClick(&dialog, account ? Qt::Key_Return : Qt::Key_Escape);
    });
}

// Unlike QTest::keyClick, this does not let an editor open meanwhile.
void WriteAndSend(QWidget& window, const std::string& text) {
    const auto press = [&](Qt::Key key, Qt::KeyboardModifiers modifiers, const QString& written) {
        for (const auto type : {QEvent::KeyPress, QEvent::KeyRelease})
            qt_handleKeyEvent(window.windowHandle(), type, key, modifiers, written, false);
    };
    for (const char key : text) press(QTest::asciiToKey(key), {}, QString(QLatin1Char(key)));
    press(Qt::Key_Return, Qt::ControlModifier, {});
}

// Returns the news that the editor shows above its message.
std::string NoticeIn(const TMsgEditor& editor) {
    const auto* notice = editor.findChild<QLabel*>("lNotice");
    return notice->isHidden() ? std::string() : notice->text().toStdString();
}

// No file can grow beyond this size while this exists.
class FullDisk {
public:
    explicit FullDisk(rlim_t largest = 0) : handler_(std::signal(SIGXFSZ, SIG_IGN)) {
        ::getrlimit(RLIMIT_FSIZE, &before_);
        const rlimit limit{largest, before_.rlim_max};
        ::setrlimit(RLIMIT_FSIZE, &limit);
    }
    ~FullDisk() {
        ::setrlimit(RLIMIT_FSIZE, &before_);
        std::signal(SIGXFSZ, handler_);
    }

private:
    void (*handler_)(int);
    rlimit before_{};
};

struct MessageEditor : testing::Test {
    void SetUp() override {
        Restart();
        account->Set(AccountProperty::FromName, "Ann Lee");
        account->Set(AccountProperty::FromAddress, "ann@mail.test");
    }
    void Restart() { Restart(home.Path()); }
    void Restart(const std::filesystem::path& place) {
        account = {};
        program.emplace(place);
        ASSERT_TRUE(program->Started());
        services = &program->Run().GetServices();
        // Without a display, any window that appears takes the focus, even the mail ticker.
        services->settings.Set<"Ticker/ShowMode">(0);
        const auto accounts = services->store.Accounts().All();
        account = accounts.empty() ? *services->store.AddAccount("Ann") : accounts.front();
        editors = services->interfaces.Find<MessageEditors>();
    }
    FolderTree& Folders() const { return services->store.Folders(*account); }
    // The server has lost or replaced the Outbox, and the program reports that.
    void SaveChangedDraft(TMsgEditor& editor) {
        Type(editor, "changed");
        SetNoticeWakeUp({}); // No box opens for the notices.
        Run(editor, "Draft"_id);
        WaitForClose();
        EXPECT_THAT(TakeNotices(), Not(IsEmpty()));
        EXPECT_THAT(OnlyOutgoing().raw, HasSubstr("changed"));
    }
    // Starts the program with an account of a ProviderServer.
    void UseServerOutbox(int port, const char* mailbox) {
        using namespace AccountProperty;
        account->Set(Protocol, static_cast<int>(MailProtocol::Imap));
        account->Set(MailServer, net::testing::ProviderServer::kHost);
        account->Set(ImapPort, port);
        account->Set(ReceiveConnection, 0);
        account->Set(PlainLoginAllowed, true);
        account->Set(ImapServerOutbox, true);
        account->Set(ImapOutboxPath, mailbox);
        account->SetUserName("ann");
        account->SetPassword("secret");
        program->Run().Begin();
        services->selection.SelectFolder(Folders().Inbox());
        ASSERT_TRUE(
            Soon([&] { return Folders().Outbox() && Folders().Outbox()->Handle()->IsServerFolder(); }));
        services->settings.Set<"Editor/Autosave">(0);
    }

    std::vector<TMsgEditor*> Open() const {
        std::vector<TMsgEditor*> windows;
        for (const auto& each : services->interfaces.Find<EditorFeature>()->OpenEditorList())
            if (!each.window->IsFinished()) windows.push_back(each.window.get());
        return windows;
    }
    TMsgEditor& Newest() const {
        EXPECT_TRUE(Soon([&] { return !Open().empty() && Open().back()->isActiveWindow(); }));
        return *Open().back();
    }
    TMsgEditor& Compose(ComposeRequest request = {
                            .fields = {{"To", "bob@mail.test"}, {"Subject", "Hi"}}}) const {
        editors->Compose(request);
        return Newest();
    }
    TMsgEditor& Respond(Response response, std::vector<MessageId> messages) const {
        const std::size_t before = Open().size();
        editors->Respond(response, messages, {});
        EXPECT_TRUE(Soon([&] { return Open().size() > before; }));
        return Newest();
    }
    MessageId Receive(std::string raw) const {
        const auto added = Folders().Inbox()->Handle()->OpenBase()->AddMessages(
            std::array{NewMessage::FromBytes(std::move(raw))});
        EXPECT_TRUE(added);
        return {Folders().Inbox()->Number(), ++received};
    }
    void AddQuickTemplate(TUser& owner, const char* handle, const std::string& text,
                          bool isShared = false) const {
        auto quick = std::make_unique<TQTemplate>();
        quick->Set(TQTemplate::kHandle, handle);
        quick->Set(TQTemplate::kText, text);
        quick->Set(TQTemplate::kShared, isShared);
        for (const auto& use : {TQTemplate::kForNew, TQTemplate::kForReplies, TQTemplate::kForForwards})
            quick->Set(use, true);
        ASSERT_TRUE(services->store.QuickTemplates(owner).Add(std::move(quick)));
        services->interfaces.Find<QuickTemplateWindows>()->QuickTemplatesChanged();
    }
    // Opens the message in a window of its own.
    viewer::TMsgViewFrame* OpenWindow(MessageId message) {
        services->interfaces.Get<MessageNavigator>().OpenMessage(message);
        viewer::TMsgViewFrame* frame = nullptr;
        Soon([&] {
            for (viewer::TMsgViewFrame* each : services->interfaces.Get<viewer::ViewerEnvironment>().frames)
                if (each->ShownMessage() == message && each->window() != &program->Window()) frame = each;
            return frame != nullptr;
        });
        return frame;
    }
    static void Run(TMsgEditor& editor, NameId command) { editor.Commands().FindProperty(command)->Fire(); }
    static void Type(TMsgEditor& editor, const char* text) {
        QTest::keyClicks(editor.focusWidget(), QLatin1String(text));
    }
    static void Settle(TMsgEditor& editor) {
        ASSERT_TRUE(Soon([&] { return !editor.Storing().Session().IsBusy(); }));
    }

    struct Stored {
        MessageId id;
        MessageRecord record;
        std::string raw, serverId;
    };
    static std::vector<Stored> MessagesIn(const TMailFolder* folder) {
        std::vector<Stored> messages;
        FolderBase base = folder->Handle()->OpenBase();
        for (MessageNumber number = 1; number < 50; ++number)
            if (const auto message = base->GetMessage(number);
                message && *message && (*message)->record.Live())
                messages.push_back({{folder->Number(), number},
                                    (*message)->record,
                                    *base->FindBody(number)->Bytes(),
                                    std::string((*message)->Get(MessageField::ServerId))});
        return messages;
    }
    std::vector<Stored> Outbox() const { return MessagesIn(Folders().Outbox()); }
    Stored OnlyOutgoing() const {
        const std::vector<Stored> messages = Outbox();
        EXPECT_THAT(messages, SizeIs(1));
        return messages.empty() ? Stored() : messages.back();
    }
    void WaitForClose() const {
        ASSERT_TRUE(Soon([&] { return Open().empty(); }));
    }

    const TestFolder home;
    std::optional<Program> program;
    Services* services = nullptr;
    Ref<TUser> account;
    MessageEditors* editors = nullptr;
    mutable MessageNumber received = 0;
};

TEST_F(MessageEditor, AnOpenEditorOffersNewHeaderFieldsThatHaveValidNames) {
    TMsgEditor& editor = Compose();
    const std::size_t before = editor.Header().Fields().size();
    for (const char* name : {"X Bad", "X-Good"}) {
        auto field = std::make_unique<TRFCHeader>();
        field->Set(TRFCHeader::kName, name);
        field->Set(TRFCHeader::kOffered, true);
        ASSERT_TRUE(services->config.Add(std::move(field)));
    }
    std::string notice;
    AnswerNext("b1", &notice);
    services->settingsChanged.Notify();
    ASSERT_TRUE(Soon([&] { return !notice.empty(); }));
    EXPECT_THAT(notice, HasSubstr("X Bad"));
    ASSERT_THAT(editor.Header().Fields(), SizeIs(before + 1));
    EXPECT_EQ(editor.Header().Fields().back().name, u"X-Good");
    EXPECT_FALSE(editor.Storing().IsModified());
}

TEST_F(MessageEditor, CarriesOutEveryCommandThatItShows) {
    program->Press("CreateMessage");
    const TPropertyCollection& commands = Newest().Commands();
    EXPECT_THAT(CheckCommands(commands.Manager(), commands.Id(), commands.HandledCommands()), IsEmpty());
    QTest::keyClick(Newest().focusWidget(), Qt::Key_Escape);
    WaitForClose();
    EXPECT_THAT(Outbox(), IsEmpty());
}

TEST_F(MessageEditor, ANarrowWindowCutsOffNoButtonOfTheStatusBar) {
    account->Set(AccountProperty::NoOpenPgp, false);
    TMsgEditor& editor = Compose();
    const auto* last = editor.findChild<QWidget*>("StatusBar")->findChild<QWidget*>("Sign");
    for (const int width : {1200, 780}) {
        editor.resize(width, 500);
        EXPECT_TRUE(Soon([&] { return last->mapTo(&editor, last->rect().topRight()).x() < width; })) << width;
    }
    // Those that a very narrow window hides stay hidden when another one is used.
    editor.resize(500, 500);
    const auto* hidden = editor.findChild<QToolButton*>("AutoWrap");
    ASSERT_TRUE(Soon([&] { return hidden->isHidden(); }));
    editor.findChild<QToolButton*>("ReadConfirm")->click();
    EXPECT_TRUE(hidden->isHidden());
}

TEST_F(MessageEditor, AScreenReaderReadsWhatTheWindowsShow) {
    TMsgEditor& editor = Compose();
    const auto read = [](QWidget& widget, QAccessible::Text kind) {
        return QAccessible::queryAccessibleInterface(&widget)->text(kind);
    };
    auto& sender = *editor.findChild<QToolButton*>("sbAccount");
    EXPECT_TRUE(
        Soon([&] { return read(sender, QAccessible::Description).toStdString() == account->GetName(); }));
    for (QWidget* window : {static_cast<QWidget*>(&editor), static_cast<QWidget*>(&program->Window())})
        for (QToolButton* button : window->findChildren<QToolButton*>())
            EXPECT_FALSE(read(*button, QAccessible::Description).startsWith(u'<'))
                << button->objectName().toStdString();
    EXPECT_EQ(read(*program->Window().findChild<QWidget*>("LFrame"), QAccessible::Name), QString());
}

TEST_F(MessageEditor, AnotherReaderFindsWhatWentThroughARealServer) {
    MAILER_NEEDS_MAIL_SERVERS();
    MailServers servers;
    UseServers(*account, servers);
    const std::string name = "Очень длинное имя файла, в котором есть \"кавычки\" и é, и ещё много букв.bin";
    {
        std::ofstream file(home / name, std::ios::binary);
        for (int i = 0; i < 256 * 100; ++i) file.put(static_cast<char>(i));
    }
    const std::string text = "Café Привет 😀\n-- \nAnn";
    TMsgEditor& editor = Compose(
        {.fields = {{"To", "\"Doe, Bob\" <bob@mail.test>"}, {"Bcc", "secret@mail.test"}, {"Subject", "Ünï"}},
         .body = text,
         .files = {home / name},
         .charset = "iso-8859-1"});
    SavePicture(editor, "editor");
    QTest::keyClick(editor.focusWidget(), Qt::Key_Return, Qt::ControlModifier);
    WaitForClose();
    EXPECT_THAT(Outbox(), IsEmpty());
    EXPECT_THAT(MessagesIn(Folders().Sent()), SizeIs(1));

    ASSERT_TRUE(servers.WaitForMessages(1));
    const auto python = platform::RunProcess("/usr/bin/env",
                                             {"python3", "-X", "utf8", "-c", R"(
import email, email.policy, poplib, sys
box = poplib.POP3('localhost', int(sys.argv[1])); box.user('ann'); box.pass_('correct horse')
m = email.message_from_bytes(b'\n'.join(box.retr(1)[1]), policy=email.policy.default)
file, = m.iter_attachments()
print(m['Subject'], [a.display_name for a in m['To'].addresses], file.get_filename(), sep='|')
print(file.get_content() == bytes(range(256)) * 100, [k for k in m if k.lower().startswith(('bcc', 'x-jox'))])
print(m.get_body().get_content().replace('\r', '').rstrip()))",
                                              std::to_string(servers.GetPorts().pop3)},
                                             {});
    ASSERT_TRUE(python);
    if (python->exitCode == 127) GTEST_SKIP() << "Python is not installed";
    EXPECT_EQ(python->output, "Ünï|['Doe, Bob']|" + name + "\nTrue []\n" + text + "\n");
}

TEST_F(MessageEditor, ComesBackWithARefusedAddress) {
    MAILER_NEEDS_MAIL_SERVERS();
    MailServers servers;
    UseServers(*account, servers);
    TMsgEditor& editor = Compose({.fields = {{"To", "unknown@mail.test"}, {"Subject", "Hi"}}});
    Run(editor, "Send"_id);
    ASSERT_TRUE(Soon([&] { return !NoticeIn(editor).empty(); }));
    EXPECT_THAT(NoticeIn(editor), HasSubstr("unknown@mail.test"));
    // The window waits until the desktop has chosen the next one.
    EXPECT_TRUE(Soon([&] { return editor.isVisible() && editor.isEnabled() && editor.isActiveWindow(); }));
    SavePicture(editor, "refused");
    // The user may already be writing to somebody else.
    QTest::keyClick(editor.windowHandle(), Qt::Key_X);
    EXPECT_THAT(editor.Body().GetText().toStdString(), Not(HasSubstr("x")));

    editor.Header().SetHeaderFieldText("To", "bob@mail.test");
    Run(editor, "Send"_id);
    WaitForClose();
    EXPECT_THAT(Outbox(), IsEmpty());
    EXPECT_THAT(MessagesIn(Folders().Sent()), SizeIs(1));
}

TEST_F(MessageEditor, EachRefusalNamesItsOwnReason) {
    MAILER_NEEDS_MAIL_SERVERS();
    MailServers servers;
    UseServers(*account, servers);
    TMsgEditor& refused = Compose({.fields = {{"To", "bob@mail.test, unknown@mail.test"}, {"Subject", "1"}}});
    TMsgEditor& good = Compose({.fields = {{"To", "bob@mail.test"}, {"Subject", "2"}}});
    Run(refused, "Send"_id);
    Run(good, "Send"_id);
    ASSERT_TRUE(Soon([&] { return !NoticeIn(refused).empty() && Open().size() == 1; }));
    EXPECT_THAT(NoticeIn(refused),
                testing::AllOf(HasSubstr("The message was not sent, and"), HasSubstr("unknown@mail.test")));
    EXPECT_TRUE(Soon([&] { return refused.isVisible(); }));
    EXPECT_TRUE(servers.WaitForMessages(1));
}

TEST_F(MessageEditor, AMessageThatWasNotSentStaysBehindTheNextOne) {
    const net::testing::ScriptedServer server("S: 220 ready\nC: EHLO\nS: 421 Too busy\n");
    account->Set(AccountProperty::SmtpHost, "127.0.0.1");
    account->Set(AccountProperty::SmtpPort, server.Port());
    account->Set(AccountProperty::SendConnection, 0);
    TMsgEditor& first = Compose({.fields = {{"To", "bob@mail.test"}, {"Subject", "1"}}});
    TMsgEditor& second = Compose({.fields = {{"To", "eve@mail.test"}, {"Subject", "2"}}});
    second.Activate();
    second.Focus({});
    QTest::keyClick(second.windowHandle(), Qt::Key_X);
    Run(first, "Send"_id);
    ASSERT_TRUE(Soon([&] {
        QTest::keyClick(second.windowHandle(), Qt::Key_X);
        return first.isVisible() && !NoticeIn(first).empty();
    }));
    EXPECT_FALSE(QApplication::activeModalWidget());
    // Whichever window has the focus on this platform, the text goes into no other message.
    QTest::keyClick(QGuiApplication::focusWindow(), Qt::Key_X);
    EXPECT_THAT(first.Body().GetText().toStdString(), Not(HasSubstr("x")));
    EXPECT_THAT(second.Body().GetText().toStdString(), HasSubstr("x"));
}

// Otherwise nobody would learn it who closes the program just after sending.
TEST_F(MessageEditor, TheExitTellsWhatWasNotSent) {
    const net::testing::ScriptedServer server("S: 220 ready\nC: EHLO\nS: 421 Too busy\n");
    account->Set(AccountProperty::SmtpHost, "127.0.0.1");
    account->Set(AccountProperty::SmtpPort, server.Port());
    account->Set(AccountProperty::SendConnection, 0);
    TMsgEditor& editor = Compose({.fields = {{"To", "bob@mail.test"}, {"Subject", "Hi"}}});
    Run(editor, "Send"_id);
    ASSERT_TRUE(Soon([&] { return !NoticeIn(editor).empty(); }));
    TakeNotices();
    EXPECT_TRUE(services->interfaces.Find<EditorFeature>()->PrepareExit(true));
    EXPECT_THAT(TakeNotices(), ElementsAre(HasSubstr(": Hi\nThe message was not sent")));
}

// The next start sends it, and a notice would make the user send it once more.
TEST_F(MessageEditor, TheExitDoesNotTellWhatItHasInterrupted) {
    const struct {
        const char* script;
        JobState state; // of the first message's job; the other job waits
    } cases[] = {{"SILENCE\n", JobState::Running},
                 {"S: 220 ready\nC: EHLO *\nS: 250 ok\nC: MAIL *\nSILENCE\n", JobState::Transferring}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.script);
        const net::testing::ScriptedServer server(c.script);
        account->Set(AccountProperty::SmtpHost, "127.0.0.1");
        account->Set(AccountProperty::SmtpPort, server.Port());
        account->Set(AccountProperty::SendConnection, 0);
        const std::vector<ConnectionCentre::Job>& jobs = services->connections.Jobs();
        TMsgEditor& first = Compose({.fields = {{"To", "bob@mail.test"}, {"Subject", "1"}}});
        Run(first, "Send"_id);
        ASSERT_TRUE(Soon([&] { return !jobs.empty() && jobs.back()->State() == c.state; }));
        const ConnectionCentre::Job sending = jobs.back();
        TMsgEditor& second = Compose({.fields = {{"To", "eve@mail.test"}, {"Subject", "2"}}});
        Run(second, "Send"_id);
        ASSERT_TRUE(Soon([&] { return jobs.back() != sending; }));
        services->connections.DisconnectAll(DisconnectKind::Abort);
        ASSERT_TRUE(Soon([&] { return !NoticeIn(first).empty() && !NoticeIn(second).empty(); }));
        TakeNotices();
        EXPECT_TRUE(services->interfaces.Find<EditorFeature>()->PrepareExit(true));
        EXPECT_THAT(TakeNotices(), IsEmpty());
    }
}

TEST_F(MessageEditor, AsksBeforeSendingToAnIncompleteAddress) {
    TMsgEditor& editor = Compose({.fields = {{"To", "carla@x.org"},
                                             {"CC", "\"Friends\" <LIST>, carla, Ann <a@x.org> b@x.org"},
                                             {"Subject", "Hi"}},
                                  .recipientsChosenByUser = true});
    std::string question;
    AnswerNext("b2", &question);
    Run(editor, "Store"_id);
    EXPECT_THAT(question, HasSubstr("2 recipients have no complete e-mail address"));
    EXPECT_EQ(editor.Header().FocusedField()->name, u"CC");
    EXPECT_THAT(Outbox(), IsEmpty());
    AnswerNext("b1");
    Run(editor, "Store"_id);
    WaitForClose();
    EXPECT_THAT(OnlyOutgoing().raw, HasSubstr("carla,"));
}

TEST(IncompleteAddresses, AreThoseFromWhichARecipientWouldBeMissing) {
    for (const char* complete : {"ann@x.org", "Ann Lee <ann@x.org>", "ann@x.org <ann@x.org>",
                                 "'ann@x.org' <ann@x.org>", "\"Lee, a@b\" <ann@x.org>",
                                 "ann@x.org (at home@night)", "Friends <LIST>", "Ann <ann@x.org> (-> home)",
                                 "Ann <<ann@x.org>>", "Ann <ann@x.org>.\u00A0", "\u202AAnn <ann@x.org>\u202C",
                                 "\"/home/a@b\" <FILE>", "a@x.org; b@x.org,", "undisclosed-recipients:;"})
        EXPECT_THAT(FindIncompleteAddresses(complete), IsEmpty()) << complete;
    for (const char* incomplete :
         {"carla", "Carla Smith", "@x.org", "ann@", "Carla <>", "a@x.org b@x.org", "Ann <a@x.org> b@x.org",
          "Ann <a@x.org> bob", "Ann <Bob Lee <bob@x.org>>", "Ann <\"Lee, Bob\" <bob@x.org>>"})
        EXPECT_THAT(FindIncompleteAddresses(incomplete), testing::ElementsAre(incomplete));
    EXPECT_THAT(FindIncompleteAddresses("Doe, John <john@x.org>"), testing::ElementsAre("Doe"));
}

TEST_F(MessageEditor, TextTypedDuringASaveIsStillModified) {
    TMsgEditor& editor = Compose();
    Type(editor, "first");
    Run(editor, "SaveMessage"_id);
    Type(editor, " second");
    Settle(editor);
    EXPECT_TRUE(editor.Storing().IsModified());
    EXPECT_THAT(OnlyOutgoing().raw, Not(HasSubstr("second")));

    AnswerNext("b1");
    editor.close();
    WaitForClose();
    EXPECT_THAT(OnlyOutgoing().raw, HasSubstr("first second"));
    EXPECT_TRUE(OnlyOutgoing().record.Is(MessageFlag::Parked));
}

TEST_F(MessageEditor, NothingIsTypedIntoAMessageThatIsSentAfterASave) {
    TMsgEditor& editor = Compose();
    Type(editor, "one");
    Run(editor, "SaveMessage"_id);
    Run(editor, "Send"_id);
    EXPECT_FALSE(editor.isEnabled());
    // The account has no server.
    ASSERT_TRUE(Soon([&] { return !NoticeIn(editor).empty(); }));
    EXPECT_TRUE(editor.isEnabled());

    // The exit waits for the save, and the user may cancel it then.
    Type(editor, " two");
    Run(editor, "SaveMessage"_id);
    Run(editor, "Send"_id);
    EXPECT_TRUE(editor.Storing().WaitForStore());
    EXPECT_TRUE(editor.isEnabled());
}

TEST_F(MessageEditor, TheExitSendsWhatWasToBeSentAfterASave) {
    TMsgEditor& editor = Compose();
    Type(editor, "words");
    Run(editor, "SaveMessage"_id);
    Run(editor, "Send"_id);
    EXPECT_TRUE(services->interfaces.Find<EditorFeature>()->PrepareExit(true));
    EXPECT_FALSE(OnlyOutgoing().record.Is(MessageFlag::Parked));
}

TEST_F(MessageEditor, AutomaticSavingReportsAFullDiskAndTriesAgain) {
    services->settings.Set<"Editor/Autosave">(1);
    TMsgEditor& editor = Compose();
    Type(editor, "one");
    ASSERT_TRUE(Soon([&] { return !editor.Storing().IsModified(); }));
    {
        const FullDisk full;
        // The changed setting cannot be written either, and has a box.
        QTimer closer;
        closer.callOnTimeout([] {
            if (QWidget* box = QApplication::activeModalWidget()) WindowHand(*box).Click("b1");
        });
        closer.start(1);
        Type(editor, " two");
        ASSERT_TRUE(Soon([&] { return NoticeIn(editor).find("not be s") != std::string::npos; }));
        EXPECT_TRUE(editor.Storing().IsModified());
    }
    ASSERT_TRUE(Soon([&] { return !editor.Storing().IsModified(); }));
    EXPECT_EQ(NoticeIn(editor), "");
    EXPECT_THAT(OnlyOutgoing().raw, HasSubstr("one two"));

    AnswerNext("b2"); // Do not keep the automatically saved copy.
    editor.close();
    EXPECT_TRUE(Soon([&] { return Outbox().empty(); }));
}

TEST_F(MessageEditor, ATerminationSignalSavesEverythingAsADraft) {
    std::filesystem::create_directory(home / "other");
    std::ofstream(home / "a.txt") << "content";
    std::ofstream(home / "other/a.txt") << "other content";
    TMsgEditor& editor = Compose();
    Type(editor, "unsaved words");
    editor.Attachments().AttachFiles({home / "a.txt", home / "other/a.txt"});
    ASSERT_TRUE(Soon([&] { return !editor.Attachments().IsLoading(); }));
    editor.Header().SetHeaderFieldText("BCC", "carl@x.org");
    editor.Commands().SetInt("Priority"_id, "High"_id);
    editor.Commands().SetBool("Crypt"_id, true);
    editor.Commands().SetInt("MessageDelay"_id, 0);
    const Draft before = editor.GetDraft();
    const QString text = editor.Body().GetText();
    QTimer::singleShot(0, [] { std::raise(SIGTERM); });
    QCoreApplication::exec();

    Restart();
    TMsgEditor& again = Respond(Response::Edit, {OnlyOutgoing().id});
    EXPECT_EQ(again.Body().GetText().trimmed(), text.trimmed());
    EXPECT_EQ(again.GetDraft().fields, before.fields);
    EXPECT_EQ(again.GetDraft().options, before.options);
    ASSERT_THAT(again.GetDraft().attachments, SizeIs(2));
    EXPECT_EQ(again.GetDraft().attachments[1].part->fileName, "a(2).txt");
    EXPECT_FALSE(again.Storing().IsModified());
}

// As when the terminal is closed in which the program was started.
TEST_F(MessageEditor, FurtherSignalsDoNotCutOffTheSavingOfDrafts) {
    for (int i = 0; i < 3; ++i) Type(Compose(), "unsaved words");
    QTimer terminal;
    terminal.callOnTimeout([] { std::raise(SIGHUP); });
    terminal.start(0);
    QCoreApplication::exec();
    terminal.stop();
    Restart();
    EXPECT_THAT(Outbox(), SizeIs(3));
}

TEST_F(MessageEditor, ATextForWhichTheDiskHasNoSpaceIsOpenAtTheNextStart) {
    TMsgEditor& large = Compose({.fields = {{"Subject", "Large"}}, .body = std::string(200'000, 'x')});
    Run(large, "Draft"_id);
    WaitForClose();
    Type(Compose(), "unsaved words");
    // Neither the Outbox nor the account's directory takes the message.
    const std::string file = account->GetFile(kUnsavedMessages).string() + "1.new";
    std::filesystem::create_directories(file + "/obstacle");
    {
        const FullDisk full(100'000);
        QTimer::singleShot(0, [] { std::raise(SIGTERM); });
        QCoreApplication::exec();
    }
    std::filesystem::remove_all(file);

    // It could be sent twice if a copy of the data folder opened it, too.
    program.reset();
    std::filesystem::create_directory(home / "copy");
    std::filesystem::create_directory_symlink(home / "state", home / "copy/state");
    std::filesystem::copy(home / "data", home / "copy/data", std::filesystem::copy_options::recursive);
    Restart(home / "copy");
    std::string question;
    AnswerNext("b2", &question);
    program->Run().Begin();
    EXPECT_THAT(question, HasSubstr((home / "data").string()));
    EXPECT_THAT(Open(), IsEmpty());

    Restart();
    program->Run().Begin();
    ASSERT_THAT(Open(), SizeIs(1));
    TMsgEditor& again = *Open()[0];
    EXPECT_THAT(again.Body().GetText().toStdString(), HasSubstr("unsaved words"));
    EXPECT_THAT(NoticeIn(again), HasSubstr((home / "state").string()));
    EXPECT_TRUE(again.Storing().IsModified());
    Run(again, "SaveMessage"_id);
    Settle(again);
    EXPECT_THAT(FindUnsaved(*account), IsEmpty());
    EXPECT_EQ(NoticeIn(again), "");
}

TEST_F(MessageEditor, AMessageBeingWrittenOutlivesItsAccount) {
    const Ref<TUser> work = *services->store.AddAccount("Work");
    work->Set(AccountProperty::FromAddress, "ann@work.test");
    TMsgEditor& editor = Compose({.account = work->Number(), .fields = {{"To", "bob@mail.test"}}});
    editor.Focus({});
    Type(editor, "precious");
    ASSERT_TRUE(
        services->files.Replace(work->GetFile(DataFiles::AccountCard), "card", platform::Previous::Drop));
    editor.Attachments().AttachVCard();
    Run(editor, "SaveMessage"_id);
    Settle(editor);
    const Ref<TUser> third = *services->store.AddAccount("Third");
    ASSERT_TRUE(services->store.RemoveAccount(*work, AccountList::Files::Delete));
    EXPECT_TRUE(editor.Storing().IsModified());
    EXPECT_THAT(editor.GetDraft().attachments, IsEmpty());
    EXPECT_THAT(NoticeIn(editor), HasSubstr("\"Work\""));
    editor.ChangeDraft([](Draft& draft) { draft.Set("Subject", "Hi"); });
    AnswerSelection(nullptr);
    Run(editor, "Store"_id);
    EXPECT_THAT(Outbox(), IsEmpty()) << "It must not leave before the user has chosen another account.";
    ASSERT_TRUE(editor.Storing().SaveEditorForRestart());
    EXPECT_THAT(OnlyOutgoing().raw, HasSubstr("precious"));
    editor.Finish();
    WaitForClose();
    third->Set(AccountProperty::FromAddress, "ann@third.test");
    AnswerSelection("Third");
    Run(Respond(Response::Edit, {OnlyOutgoing().id}), "Store"_id);
    WaitForClose();
    const std::vector<Stored> sent = MessagesIn(services->store.Folders(*third).Outbox());
    ASSERT_THAT(sent, SizeIs(1));
    EXPECT_THAT(sent[0].raw, testing::AllOf(HasSubstr("From: ann@third.test"), HasSubstr("precious")));
}

TEST_F(MessageEditor, AsksForTheAccountThatAnswersMailInACommonFolderUnlessItIsClear) {
    TMailFolder& common = **services->store.MakeFolder("Common", services->store.Root());
    const auto receive = [&](const std::string& to) {
        const auto number = common.Handle()->OpenBase()->AddMessage(
            NewMessage::FromBytes("From: Ann Lee <ann@mail.test>\r\nTo: " + to + "\r\n\r\nAll\r\n"));
        return MessageId{common.Number(), *number};
    };
    const MessageId toAll = receive("all@mail.test");
    const auto senderOf = [](const TMsgEditor& editor) {
        return ExtractAddress(editor.GetDraft().Get("From"));
    };
    EXPECT_EQ(senderOf(Respond(Response::ReplyToAll, {toAll})), "ann@mail.test") << "the only account";

    const Ref<TUser> work = *services->store.AddAccount("Work"), third = *services->store.AddAccount("Third");
    work->Set(AccountProperty::FromAddress, "bob@work.test");
    third->Set(AccountProperty::FromAddress, "bob@third.test");
    EXPECT_EQ(senderOf(Respond(Response::Reply, {receive("x@x.org, bob@third.test")})), "bob@third.test");

    // This one has come to Work, which its addresses do not show.
    FolderBase inbox = services->store.Folders(*work).Inbox()->Handle()->OpenBase();
    const MessageNumber letter =
        *inbox->AddMessage(NewMessage::FromBytes("From: x@x.org\r\nTo: all@mail.test\r\n\r\n"));
    const auto filed = common.Handle()->OpenBase()->CopyMessagesFrom(inbox.base, {&letter, 1});
    EXPECT_EQ(senderOf(Respond(Response::Reply, {{common.Number(), filed->front()}})), "bob@work.test");
    const auto content = TMsgContentLoader().LoadFromFolder(*common.Handle(), filed->front());
    EXPECT_EQ(templates::FindAccountOf(services->store.Accounts(), **content).account, work);

    const std::size_t before = Open().size();
    for (const Response response : {Response::Forward, Response::Redirect, Response::EditAsNew}) {
        AnswerSelection(nullptr);
        editors->Respond(response, {toAll}, {});
    }
    EXPECT_EQ(Open().size(), before);
    EXPECT_FALSE(FindWindow("MsgRedirector"));
    std::string offered;
    AnswerSelection("Third", &offered);
    TMsgEditor& reply = Respond(Response::Forward, {toAll});
    EXPECT_EQ(offered, "Work") << "Ann has written the message.";
    EXPECT_EQ(&reply.Account(), third.get());
    emit reply.Body().LinkClicked("mailto:eve@x.org");
    EXPECT_EQ(senderOf(*Open().back()), "bob@third.test");
    Open().back()->Finish();
    OpenLink(*services, "mailto:eve@x.org", nullptr, receive("bob@third.test"));
    EXPECT_EQ(senderOf(*Open().back()), "bob@third.test");
    Open().back()->Finish();
    AnswerSelection("Third");
    OpenLink(*services, "mailto:all@mail.test", nullptr, receive("all@mail.test"));
    EXPECT_EQ(senderOf(*Open().back()), "bob@third.test");
    Open().back()->Finish();
    constexpr std::uint32_t kGoneFolder = 999'999;
    constexpr MessageNumber kGoneMessage = 999;
    for (const std::uint32_t folder : {common.Number(), kGoneFolder}) {
        AnswerSelection("Third");
        OpenLink(*services, "mailto:all@mail.test", nullptr, {folder, kGoneMessage});
        EXPECT_EQ(senderOf(*Open().back()), "bob@third.test");
        Open().back()->Finish();
    }
    const MessageId toThird = receive("bob@third.test");
    const std::size_t open = Open().size();
    services->interfaces.Find<viewer::AttachmentActions>()->Run(
        viewer::AttachAction::SendTo,
        {.message = *TMsgContentLoader().LoadFromFolder(*common.Handle(), toThird.number),
         .parts = {MakeRef<TAttach>(BodyOfBytes("plan"), Origin::Received)},
         .folder = common.Number(),
         .number = toThird.number});
    ASSERT_TRUE(Soon([&] { return Open().size() > open; }));
    EXPECT_EQ(senderOf(Newest()), "bob@third.test");
    Newest().Finish();
    // One answer counts for all messages of the command.
    AnswerSelection("Work");
    Respond(Response::Reply, {receive("all@mail.test"), receive("all@mail.test")});
    ASSERT_TRUE(Soon([&] { return Open().size() == before + 3; }));
    EXPECT_EQ(&Open().back()->Account(), work.get());
}

TEST_F(MessageEditor, TheSignatureFollowsTheAccountUnlessTheUserHasChangedIt) {
    const Ref<TUser> work = *services->store.AddAccount("Work"), bare = *services->store.AddAccount("Bare");
    account->Set(AccountProperty::FromName, "Ann");
    work->Set(AccountProperty::FromName, "A. Lee");
    bare->Set(AccountProperty::NewMessageTemplate, "%CURSOR");
    work->Set(AccountProperty::FromAddress, "ann@work.test");
    account->Set(AccountProperty::NewMessageTemplate, "%CURSOR\r\n\r\n-- \r\n%FROMNAME at home\r\n");
    work->Set(AccountProperty::NewMessageTemplate,
              "Dear all,\r\n%CURSOR\r\n\r\n-- \r\n%FROMNAME\r\nWork Ltd.");
    const auto textOf = [](const TMsgEditor& editor) {
        return editor.Body().GetText().remove(u'\r').trimmed().toStdString();
    };
    for (const EditorKind kind : {EditorKind::PlainText, EditorKind::HtmlAndPlain}) {
        services->settings.Set<"Editor/Format">(int(kind));
        TMsgEditor& editor = Compose({.account = account->Number(), .fields = {{"To", "bob@mail.test"}}});
        ASSERT_EQ(editor.Body().Kind(), kind);
        editor.Focus({});
        Type(editor, "Text");
        editor.SetAccount(*work);
        Type(editor, "!");
        EXPECT_EQ(textOf(editor), "Text!\n\n-- \nA. Lee\nWork Ltd.");
        editor.SetAccount(*account);
        EXPECT_EQ(textOf(editor), "Text!\n\n-- \nAnn at home");

        // A draft keeps the signature of its account, and it can still be told.
        Run(editor, "Draft"_id);
        WaitForClose();
        TMsgEditor& draft = Respond(Response::Edit, {Outbox().back().id});
        draft.SetAccount(*work);
        EXPECT_EQ(textOf(draft), "Text!\n\n-- \nA. Lee\nWork Ltd.");
        draft.Body().SetText("Text\n-- \nYour Ann");
        draft.SetAccount(*account);
        EXPECT_EQ(textOf(draft), "Text\n-- \nYour Ann");
        draft.Finish();
        WaitForClose();

        // So does a copy, whether or not its text has been edited, also after an account without a signature.
        for (const std::string typed : {"", "New "}) {
            TMsgEditor& copy = Respond(Response::EditAsNew, {Outbox().back().id});
            copy.Body().InsertText(QString::fromStdString(typed));
            for (int i = 0; i < 2; ++i) {
                copy.SetAccount(*bare);
                EXPECT_EQ(textOf(copy), typed + "Text!");
                copy.SetAccount(*work);
                EXPECT_EQ(textOf(copy), typed + "Text!\n\n-- \nA. Lee\nWork Ltd.");
                copy.SetAccount(*account);
                EXPECT_EQ(textOf(copy), typed + "Text!\n\n-- \nAnn at home");
            }
            copy.Finish();
            WaitForClose();
        }
    }
}

TEST_F(MessageEditor, TheSignatureFollowsTheAccountAfterAChangeToPlainText) {
    const Ref<TUser> work = *services->store.AddAccount("Work");
    account->Set(AccountProperty::NewMessageTemplate,
                 "<html>%CURSOR<div>--&nbsp;</div><a href='https://x.test/a'>Ann at home</a>");
    work->Set(AccountProperty::NewMessageTemplate, "%CURSOR\r\n-- \r\nWork Ltd.");
    services->settings.Set<"Editor/Format">(int(EditorKind::HtmlAndPlain));
    TMsgEditor& editor = Compose({.account = account->Number()});
    editor.Body().InsertText("Text");
    editor.ChangeEditorType(EditorKind::PlainText);
    EXPECT_THAT(editor.Body().GetText().toStdString(), HasSubstr("Ann at home <https://x.test/a>"));
    editor.SetAccount(*work);
    EXPECT_EQ(editor.Body().GetText().simplified().toStdString(), "Text -- Work Ltd.");

    editor.Finish();

    // The same holds for drafts and copies, whether the text becomes plain before or after it was stored.
    // An editor that starts with plain text only takes over the format of what was stored.
    for (const EditorKind kind : {EditorKind::HtmlAndPlain, EditorKind::PlainText}) {
        services->settings.Set<"Editor/Format">(int(EditorKind::HtmlAndPlain));
        TMsgEditor& first = Compose({.account = account->Number(), .fields = {{"To", "bob@mail.test"}}});
        first.Body().InsertText("Text");
        first.ChangeEditorType(kind);
        Run(first, "Draft"_id);
        WaitForClose();
        for (const Response response : {Response::Edit, Response::EditAsNew})
            for (const EditorKind usual : {EditorKind::HtmlAndPlain, EditorKind::PlainText}) {
                services->settings.Set<"Editor/Format">(int(usual));
                TMsgEditor& stored = Respond(response, {Outbox().back().id});
                if (usual != EditorKind::PlainText) stored.ChangeEditorType(EditorKind::PlainText);
                stored.SetAccount(*work);
                EXPECT_EQ(stored.Body().GetText().simplified().toStdString(), "Text -- Work Ltd.");
                stored.Finish();
                WaitForClose();
            }
    }
}

TEST_F(MessageEditor, TheSignatureFollowsTheAccountAndLeavesWhatWasWrittenBelowIt) {
    const Ref<TUser> work = *services->store.AddAccount("Work");
    work->Set(AccountProperty::FromAddress, "ann@work.test");
    account->Set(AccountProperty::NewMessageTemplate, "%CURSOR\r\n-- \r\nAnn");
    account->Set(AccountProperty::ReplyTemplate, "%CURSOR\r\n-- \r\nAnn\r\nRose Lane 3");
    work->Set(AccountProperty::NewMessageTemplate, "%CURSOR\r\n-- \r\nWork Ltd.\r\n");
    work->Set(AccountProperty::ReplyTemplate, "%CURSOR\r\n-- \r\nSales\r\n");
    const auto check = [&](TMsgEditor& editor, const std::string& works) {
        const auto textOf = [&] { return editor.Body().GetText().remove(u'\r').trimmed().toStdString(); };
        editor.Focus({});
        QTest::keyClick(editor.focusWidget(), Qt::Key_End, Qt::ControlModifier);
        QTest::keyClick(editor.focusWidget(), Qt::Key_Return);
        Type(editor, "PS");
        const std::string anns = textOf();
        editor.SetAccount(*work);
        for (int i = 0; i < 2 && textOf() != anns; ++i) // It may undo the caret's way first.
            editor.Body().ExecCommand(EditCommand::Undo);
        EXPECT_EQ(textOf(), anns);
        std::string question;
        AnswerNext("b2", &question);
        Run(editor, "Store"_id);
        EXPECT_THAT(question, HasSubstr("\"Work\", but has the signature"));
        editor.SetAccount(*account);
        EXPECT_FALSE(editor.Templates().HasEarlierSignature());
        for (const EditorKind kind : {EditorKind::PlainText, EditorKind::HtmlAndPlain}) {
            editor.SetAccount(*work);
            EXPECT_EQ(QString::fromStdString(textOf()).simplified().toStdString(),
                      "Text -- " + works + " PS");
            editor.ChangeEditorType(kind);
            editor.SetAccount(*account);
            EXPECT_EQ(textOf(), anns);
        }
        editor.Finish();
        WaitForClose();
    };
    for (const EditorKind kind : {EditorKind::PlainText, EditorKind::HtmlAndPlain}) {
        services->settings.Set<"Editor/Format">(int(kind));
        TMsgEditor& editor =
            Compose({.account = account->Number(), .fields = {{"To", "bob@mail.test"}, {"Subject", "Hi"}}});
        editor.Body().InsertText("Text");
        check(editor, "Work Ltd.");
        TMsgEditor& reply =
            Respond(Response::Reply, {Receive("From: Eve <eve@x.org>\r\nSubject: Hi\r\n\r\nHi")});
        reply.Body().InsertText("Text");
        Run(reply, "Draft"_id);
        WaitForClose();
        check(Respond(Response::EditAsNew, {Outbox().back().id}), "Sales");
    }
}

TEST_F(MessageEditor, TellsSignaturesApartThatBeginWithTheSameName) {
    const Ref<TUser> work = *services->store.AddAccount("Work");
    account->Set(AccountProperty::NewMessageTemplate, "%CURSOR\r\n-- \r\nAnn Lee\r\nRose Lane 3");
    work->Set(AccountProperty::NewMessageTemplate, "%CURSOR\r\n-- \r\nAnn Lee");
    for (const EditorKind kind : {EditorKind::PlainText, EditorKind::HtmlAndPlain}) {
        services->settings.Set<"Editor/Format">(int(kind));
        TMsgEditor& editor = Compose({.account = account->Number()});
        const auto textOf = [&] { return editor.Body().GetText().simplified().toStdString(); };
        editor.Body().InsertText("Text");
        editor.SetAccount(*work);
        for (int i = 0; i < 2 && !textOf().ends_with("3"); ++i) editor.Body().ExecCommand(EditCommand::Undo);
        EXPECT_TRUE(editor.Templates().HasEarlierSignature());
        editor.SetAccount(*account);
        editor.SetAccount(*work);
        EXPECT_THAT(textOf(), testing::EndsWith("-- Ann Lee"));

        // What the user has edited is no earlier signature, and stays.
        editor.SetAccount(*account);
        editor.Focus({});
        QTest::keyClick(editor.focusWidget(), Qt::Key_End, Qt::ControlModifier);
        QTest::keyClick(editor.focusWidget(), Qt::Key_Backspace);
        EXPECT_FALSE(editor.Templates().HasEarlierSignature());
        editor.SetAccount(*work);
        EXPECT_THAT(textOf(), testing::EndsWith("-- Ann Lee Rose Lane"));
        editor.Finish();
        WaitForClose();
    }
}

TEST_F(MessageEditor, ADraftOfAReplyKeepsTheKindOfItsSignature) {
    const Ref<TUser> ivy = *services->store.AddAccount("Ivy");
    for (TUser* each : {account.get(), ivy.get()}) {
        each->Set(AccountProperty::NewMessageTemplate, "-- \r\nYours, " + each->GetName());
        each->Set(AccountProperty::ReplyTemplate, "-- \r\n" + each->GetName());
    }
    TMsgEditor& reply = Respond(Response::Reply, {Receive("From: Eve <eve@x.org>\r\n\r\nHi")});
    reply.Body().InsertText("Text\n");
    Run(reply, "Draft"_id);
    WaitForClose();
    TMsgEditor& draft = Respond(Response::Edit, {Outbox().back().id});
    for (TUser* chosen : {ivy.get(), account.get(), ivy.get()}) {
        draft.SetAccount(*chosen);
        EXPECT_EQ(draft.Body().GetText().remove(u'\r').trimmed().toStdString(),
                  "Text\n-- \n" + chosen->GetName());
    }
}

TEST_F(MessageEditor, OnlyTheAccountsOwnSignatureFollowsTheAccount) {
    const Ref<TUser> ivy = *services->store.AddAccount("Ivy");
    account->Set(AccountProperty::Cookies, "One\nTwo\nThree\nFour\nFive\nSix\nSeven\nEight");
    const struct {
        const char *letter, *annsTemplate, *ivysTemplate, *after;
    } cases[] = {
        // The author's signature comes last.
        {"Hi\r\n-- \r\nEve", "%TEXT", "-- \r\nIvy\r\n\r\n%TEXT", "Hi|-- |Eve"},
        {"Hi\r\n-- \r\nEve", "-- \r\nAnn\r\n\r\n%TEXT", "-- \r\nIvy", "-- |Ann|Hi|-- |Eve"},
        {"Hi\r\n-- \r\nAnn", "-- \r\nAnn\r\n\r\n%TEXT", "-- \r\nIvy", "-- |Ann|Hi|-- |Ann"},
        // The account's own comes last.
        {"Hi\r\n-- \r\nAnn", "%TEXT\r\n-----\r\n-- \r\nAnn", "-- \r\nIvy\r\n\r\n%TEXT",
         "Hi|-- |Ann|-----|-- |Ivy"},
        {"Hi\r\n-- \r\nAnn", "%TEXT\r\n-----\r\n-- \r\nAnn", "%TEXT", "Hi|-- |Ann|-----"},
        {"Hi\r\n-- \r\nEve", "-- \r\n%COOKIE\r\n\r\nEve wrote:\r\n%QUOTES", "-- \r\nIvy",
         "-- |Ivy|Eve wrote:|> Hi"},
        // The original's text follows the signature without being quoted.
        {"Hi\r\nthere", "-- \r\nAnn\r\n\r\n%TEXT", "%TEXT\r\n-- \r\nIvy\r\nLee", "-- |Ivy|Lee|Hi|there"},
        {"Hi\r\n-- \r\nEve", "%TEXT\r\n-- \r\nAnn", "%TEXT", "Hi|-- |Eve"},
    };
    for (const EditorKind kind : {EditorKind::PlainText, EditorKind::HtmlAndPlain}) {
        services->settings.Set<"Editor/Format">(int(kind));
        for (const auto& each : cases) {
            account->Set(AccountProperty::ForwardTemplate, std::string("%CURSOR\r\n") + each.annsTemplate);
            ivy->Set(AccountProperty::ForwardTemplate, each.ivysTemplate);
            TMsgEditor& editor =
                Respond(Response::ForwardAsText,
                        {Receive("From: Eve <eve@x.org>\r\n\r\n" + std::string(each.letter))});
            ASSERT_EQ(editor.Body().Kind(), kind);
            editor.Body().InsertText("x");
            // The user may look at several accounts before choosing one.
            for (TUser* chosen : {ivy.get(), account.get(), ivy.get()}) editor.SetAccount(*chosen);
            static const QRegularExpression kBreaks("(\r\n)+");
            EXPECT_EQ(editor.Body().GetText().trimmed().replace(kBreaks, "|").toStdString(),
                      std::string("x|") + each.after);
            EXPECT_FALSE(editor.Templates().HasEarlierSignature());
            editor.Finish();
            WaitForClose();
        }
    }
}

// An account without a signature leaves that of the forwarded text as the last one.
TEST_F(MessageEditor, ACopyOfAForwardKeepsTheSignatureOfItsAuthor) {
    const Ref<TUser> bare = *services->store.AddAccount("Bare");
    account->Set(AccountProperty::ForwardTemplate, "%CURSOR%TEXT\r\n-----\r\n-- \r\nAnn");
    bare->Set(AccountProperty::ForwardTemplate, "%CURSOR%TEXT");
    for (const EditorKind kind : {EditorKind::PlainText, EditorKind::HtmlAndPlain}) {
        services->settings.Set<"Editor/Format">(int(kind));
        TMsgEditor& forward =
            Respond(Response::ForwardAsText, {Receive("From: Eve <eve@x.org>\r\n\r\nHi\r\n-- \r\nEve")});
        forward.Body().InsertText("x");
        Run(forward, "Draft"_id);
        WaitForClose();
        for (const Response response : {Response::Edit, Response::EditAsNew}) {
            TMsgEditor& stored = Respond(response, {Outbox().back().id});
            for (TUser* chosen : {bare.get(), account.get()}) {
                stored.SetAccount(*chosen);
                EXPECT_THAT(stored.Body().GetText().simplified().toStdString(), HasSubstr("Hi -- Eve -----"));
            }
            stored.Finish();
            WaitForClose();
        }
    }
}

TEST_F(MessageEditor, TheSignatureFollowsTheAccountOfAnInsertedTemplate) {
    const Ref<TUser> sales = *services->store.AddAccount("Sales");
    account->Set(AccountProperty::NewMessageTemplate, "%CURSOR\r\n-- \r\nAnn");
    sales->Set(AccountProperty::NewMessageTemplate, "%CURSOR\r\n-- \r\nThe sales team");
    for (const auto& [handle, text] :
         {std::pair("1", "Our prices%ACCOUNT='Sales'"), {"2", "%ACCOUNT='Sales'"}}) {
        auto quick = std::make_unique<TQTemplate>();
        quick->Set(TQTemplate::kHandle, handle);
        quick->Set(TQTemplate::kText, text);
        ASSERT_TRUE(services->store.QuickTemplates(*account).Add(std::move(quick)));
    }
    for (const EditorKind kind : {EditorKind::PlainText, EditorKind::HtmlAndPlain}) {
        services->settings.Set<"Editor/Format">(int(kind));
        TMsgEditor& editor = Compose({.folder = Folders().Inbox()->Number()});
        editor.Focus({});
        Type(editor, "old");
        QTest::keyClick(editor.focusWidget(), Qt::Key_Home, Qt::ShiftModifier);
        editor.Commands().SetInt("InsertTemplates"_id, 0);
        EXPECT_EQ(&editor.Account(), sales.get());
        EXPECT_EQ(editor.Body().GetText().simplified().toStdString(), "Our prices -- The sales team");
    }
    // The user may still choose another account.
    services->settings.Set<"Editor/Format">(int(EditorKind::PlainText));
    TMsgEditor& chosen = Compose({.templateText = "%ACCOUNT='Sales'%CURSOR\r\n-- \r\n%ACCOUNTNAME"});
    chosen.Focus({});
    Type(chosen, "Text");
    chosen.SetAccount(*account);
    EXPECT_EQ(chosen.Body().GetText().simplified().toStdString(), "Text -- " + account->GetName());
    // The user has written nothing, so the template of the recipient can still replace the text.
    TMsgEditor& empty = Compose({.folder = Folders().Inbox()->Number()});
    empty.Commands().SetInt("InsertTemplates"_id, 1);
    EXPECT_THAT(empty.Body().GetText().toStdString(), HasSubstr("The sales team"));
    EXPECT_TRUE(empty.Templates().IsBodyUntouched());
}

TEST_F(MessageEditor, MailFromACommonFolderHasTheSignatureOfItsAccount) {
    TMailFolder& common = **services->store.MakeFolder("Common", services->store.Root());
    const auto letter = common.Handle()->OpenBase()->AddMessage(
        NewMessage::FromBytes("From: bob@mail.test\r\nTo: ann@mail.test\r\n\r\nHi\r\n"));
    for (const auto* property : {&AccountProperty::NewMessageTemplate, &AccountProperty::ForwardTemplate})
        account->Set(*property, "%CURSOR\r\n-- \r\nAnn at home");
    const auto textOf = [](const TMsgEditor& editor) { return editor.Body().GetText().toStdString(); };
    EXPECT_THAT(textOf(Compose({.folder = common.Number()})), HasSubstr("Ann at home"));
    EXPECT_THAT(textOf(Respond(Response::Forward, {{common.Number(), *letter}})), HasSubstr("Ann at home"));
    services->store.Root().Set(AccountProperty::NewMessageTemplate, "For all accounts");
    EXPECT_THAT(textOf(Compose({.folder = common.Number()})), HasSubstr("For all accounts"));
}

TEST_F(MessageEditor, ANewMessageInACommonFolderLeavesFromTheAccountOfItsSender) {
    const Ref<TUser> sales = *services->store.AddAccount("Sales");
    sales->Set(AccountProperty::FromAddress, "sales@mail.test");
    TMailFolder& desk = **services->store.MakeFolder("Sales desk", services->store.Root());
    desk.Set(FolderProperty::FromAddress, "sales@mail.test");
    const auto letter = desk.Handle()->OpenBase()->AddMessage(
        NewMessage::FromBytes("From: bob@mail.test\r\nTo: ann@mail.test\r\n\r\nHi\r\n"));
    EXPECT_EQ(Compose({.folder = desk.Number()}).Account().GetName(), "Sales");
    EXPECT_EQ(Compose({.folder = desk.Number(), .message = *letter}).Account().GetName(), "Ann");
    (*services->store.AddAccount("Second"))->Set(AccountProperty::FromAddress, "sales@mail.test");
    EXPECT_EQ(Compose({.folder = desk.Number()}).Account().GetName(), "Ann");
}

TEST_F(MessageEditor, AsksForTheAccountIfTheTemplateNamesOneThatIsGone) {
    const Ref<TUser> work = *services->store.AddAccount("Work");
    work->Set(AccountProperty::FromAddress, "ann@work.test");
    account->Set(AccountProperty::NewMessageTemplate, "Hello%ACCOUNT='Office'");
    TMsgEditor& editor =
        Compose({.account = account->Number(), .fields = {{"To", "bob@mail.test"}, {"Subject", "Hi"}}});
    EXPECT_THAT(NoticeIn(editor), HasSubstr("\"Office\""));
    Type(editor, "x");
    AnswerSelection("Work");
    Run(editor, "Store"_id);
    WaitForClose();
    const auto sent = MessagesIn(services->store.Folders(*work).Outbox());
    ASSERT_THAT(sent, SizeIs(1));
    EXPECT_THAT(sent[0].raw, Not(HasSubstr("Office")));
}

TEST_F(MessageEditor, AsksBeforeItSendsTheErrorOfATemplate) {
    services->settings.Set<"Editor/Format">(int(EditorKind::HtmlAndPlain));
    const Ref<TUser> work = *services->store.AddAccount("Work");
    work->Set(AccountProperty::FromAddress, "ann@work.test");
    work->Set(AccountProperty::ReplyTemplate, "-- \r\n%QT='office'");
    account->Set(AccountProperty::ReplyTemplate, std::string(60, 'x') + " %QT='sig'"); // It wraps the error.
    TMsgEditor& editor = Respond(Response::Reply, {Receive("From: bob@x.org\r\nSubject: Hi\r\n\r\nHi\r\n")});
    std::string question;
    AnswerNext("b2", &question);
    Run(editor, "Store"_id);
    EXPECT_THAT(question, HasSubstr("Cannot find a quick template \"sig\""));
    editor.Body().SetText("Corrected");
    editor.SetAccount(*work); // The text takes the signature from there.
    AnswerNext("b2", &question);
    Run(editor, "Store"_id);
    ASSERT_THAT(question, HasSubstr("Cannot find a quick template \"office\""));
    EXPECT_THAT(Outbox(), IsEmpty());
    editor.Body().SetText("Corrected");
    Run(editor, "Store"_id);
    WaitForClose();
}

TEST_F(MessageEditor, EditsAsNewUnderTheNameOfTheUserAlone) {
    TMsgEditor& editor = Respond(Response::EditAsNew, {Receive(kLetter)});
    EXPECT_EQ(ExtractAddress(editor.GetDraft().Get("From")), "ann@mail.test");
    editor.ChangeDraft([](Draft& draft) { draft.Set("From", "alias@mail.test", true); });
    Run(editor, "Draft"_id);
    WaitForClose();
    TMsgEditor& again = Respond(Response::EditAsNew, {OnlyOutgoing().id});
    EXPECT_EQ(again.GetDraft().Get("From"), "alias@mail.test") << "The user has typed that.";
}

TEST_F(MessageEditor, ACopyOfADraftThatIsToBeEncryptedIsEncryptedToo) {
    TMsgEditor& editor = Respond(Response::EditAsNew, {Receive(kLetter)});
    editor.ChangeDraft([](Draft& draft) {
        draft.options.sign = draft.options.encrypt = draft.options.usePgp = true;
        draft.options.useSmime = false;
    });
    Run(editor, "Draft"_id);
    WaitForClose();
    const MessageId draft = OnlyOutgoing().id, letter = Receive(kLetter);
    for (const auto& [response, messages] : {std::pair(Response::EditAsNew, std::vector{draft}),
                                             {Response::Forward, {draft}},
                                             {Response::ForwardAsAttachment, {letter, draft}}}) {
        TMsgEditor& copy = Respond(response, messages);
        const DraftOptions options = copy.GetDraft().options;
        EXPECT_TRUE(options.encrypt);
        EXPECT_EQ(options.sign && !options.useSmime, response == Response::EditAsNew);
        copy.close();
        WaitForClose();
    }
}

TEST_F(MessageEditor, EditsAsNewWhatTheViewerShows) {
    const std::string field = std::string(kDecryptedField) + ": " + std::string(kSmimeName);
    for (const auto& [suffix, isHtml] : {std::pair(std::string_view(), true), {kUncheckedSuffix, false}}) {
        const std::string letter = field + std::string(suffix) + "\r\n" + kLetter;
        const TMsgEditor& editor = Respond(Response::EditAsNew, {Receive(letter)});
        EXPECT_EQ(editor.Body().IsHtml(), isHtml) << suffix;
        EXPECT_THAT(editor.Body().GetText().toStdString(), HasSubstr("See you soon"));
    }
}

TEST_F(MessageEditor, EditsAllPiecesOfATextThatWasCutAroundAFile) {
    const TMsgEditor& editor = Respond(
        Response::EditAsNew,
        {Receive(
            "From: bob@x.org\r\nContent-Type: multipart/alternative; boundary=a\r\n\r\n--a\r\n\r\nbefore, "
            "after\r\n--a\r\nContent-Type: multipart/mixed; boundary=m\r\n\r\n--m\r\nContent-Type: "
            "text/html\r\n\r\n<html><body><p>before</p></body></html>\r\n--m\r\nContent-Type: "
            "application/pdf; name=a.pdf\r\n\r\nPDF\r\n--m\r\nContent-Type: text/html\r\n\r\n"
            "<html><body><p>after</p></body></html>\r\n--m--\r\n--a--\r\n")});
    EXPECT_EQ(editor.Body().GetText().simplified(), "before after");
    EXPECT_THAT(editor.GetDraft().attachments, SizeIs(1));
}

// The wheel must not choose who sends a message or gets it.
void TurnWheelOver(QWidget& control) {
    QWheelEvent turn({4, 4}, control.mapToGlobal(QPoint(4, 4)), {}, {0, -120}, {}, {}, Qt::NoScrollPhase,
                     false);
    QApplication::sendEvent(&control, &turn);
}

TEST_F(MessageEditor, RedirectsFromTheAddressThatTheWindowShows) {
    const Ref<TUser> work = *services->store.AddAccount("Work");
    work->Set(AccountProperty::FromAddress, "ann@work.test");
    Folders().Inbox()->Set(FolderProperty::FromAddress, "club@mail.test");
    const MessageId letter = Receive(kLetter);
    for (const bool changesAccount : {false, true}) {
        editors->Respond(Response::Redirect, {letter}, {});
        ASSERT_TRUE(Soon([] { return FindWindow("MsgRedirector"); }));
        const QPointer window = FindWindow("MsgRedirector");
        auto& accounts = *window->findChild<QComboBox*>("cbUser");
        if (changesAccount) accounts.setCurrentIndex(1);
        TurnWheelOver(accounts);
        const char* sender = changesAccount ? "ann@work.test" : "club@mail.test";
        EXPECT_THAT(accounts.currentText().toStdString(), HasSubstr(sender));
        QTest::keyClicks(window->focusWidget(), "eve@mail.test");
        WindowHand(*window).Click("bQueue");
        ASSERT_TRUE(Soon([&] { return !window || window->isHidden(); }));
        const auto sent = MessagesIn(services->store.Folders(changesAccount ? *work : *account).Outbox());
        ASSERT_THAT(sent, SizeIs(1));
        EXPECT_THAT(ExtractAddress(ParseRFCMessage(sent[0].raw).Headers().Value("Resent-From")), sender);
    }
    // An editor would send it to the first recipients again.
    std::string refusal;
    AnswerNext("b1", &refusal);
    editors->Respond(Response::Edit, {OnlyOutgoing().id}, {});
    EXPECT_TRUE(Soon([&] { return !refusal.empty(); }));
    EXPECT_THAT(Open(), IsEmpty());
}

struct Tasks final : UserTasks {
    void Add(std::string, std::shared_ptr<TaskRun> added) override { run = std::move(added); }
    void RunEnded() override {}
    std::shared_ptr<TaskRun> run;
};

TEST_F(MessageEditor, EscAndCtrlEnterFirstEndTheRecipientOfARedirectedMessage) {
    editors->Respond(Response::Redirect, {Receive(kLetter)}, {});
    ASSERT_TRUE(Soon([] { return FindWindow("MsgRedirector"); }));
    const QPointer window = FindWindow("MsgRedirector");
    const auto press = [&](Qt::Key key, Qt::KeyboardModifiers keys = {}) {
        QTest::keyClick(window->windowHandle(), key, keys);
    };
    const auto to = [&] { return window->findChild<TXTHeaderEditorItems*>()->GetHeaderFieldText("To"); };
    QTest::keyClicks(window->focusWidget(), "eve@mail.test");
    press(Qt::Key_Return, Qt::ControlModifier);
    QTest::keyClicks(window->focusWidget(), ", ann@mail.test");
    press(Qt::Key_Escape);
    ASSERT_TRUE(window && window->isVisible());
    EXPECT_EQ(to(), u"eve@mail.test");
    press(Qt::Key_Escape);
    EXPECT_TRUE(Soon([&] { return !window || window->isHidden(); }));
    EXPECT_THAT(MessagesIn(Folders().Outbox()), IsEmpty());
}

TEST_F(MessageEditor, TheExitWaitsForTheLastOfSeveralRedirectedMessages) {
    Tasks tasks;
    const auto offer = services->interfaces.Provide<UserTasks>(tasks);
    editors->Respond(Response::Redirect, {Receive(kLetter), Receive(kLetter), Receive(kLetter)}, {});
    ASSERT_TRUE(Soon([] { return FindWindow("MsgRedirector"); }));
    QTest::keyClicks(FindWindow("MsgRedirector")->focusWidget(), "eve@mail.test");
    WindowHand(*FindWindow("MsgRedirector")).Click("bQueue");
    ASSERT_TRUE(tasks.run);
    EXPECT_TRUE(Soon([&] { return tasks.run->Finished(); }));
    EXPECT_THAT(MessagesIn(Folders().Outbox()), SizeIs(3));
}

TEST_F(MessageEditor, AMessageBeingSentOutlivesItsAccount) {
    for (const bool isStored : {false, true}) {
        const Ref<TUser> work = *services->store.AddAccount("Work");
        const net::testing::ScriptedServer server("SILENCE");
        work->Set(AccountProperty::FromAddress, "ann@work.test");
        work->Set(AccountProperty::SmtpHost, "127.0.0.1");
        work->Set(AccountProperty::SmtpPort, server.Port());
        work->Set(AccountProperty::SendConnection, 0);
        TMsgEditor& editor =
            Compose({.account = work->Number(), .fields = {{"To", "bob@mail.test"}, {"Subject", "Hi"}}});
        editor.Focus({});
        Type(editor, "precious");
        Run(editor, "Send"_id);
        if (isStored) {
            ASSERT_TRUE(Soon([&] { return editor.isHidden() && !services->connections.Jobs().empty(); }));
            for (const auto& job : std::vector(services->connections.Jobs()))
                services->connections.Disconnect(*job, DisconnectKind::Abort);
        }
        ASSERT_TRUE(services->store.RemoveAccount(*work, AccountList::Files::Delete));
        // That the account is gone is shown before the message comes back.
        ASSERT_TRUE(Soon([&] {
            return !NoticeIn(editor).empty() && editor.isVisible() && editor.isEnabled() &&
                   editor.Storing().IsModified();
        })) << isStored;
        Run(editor, "Draft"_id);
        WaitForClose();
        ASSERT_THAT(Outbox(), SizeIs(1 + isStored));
        EXPECT_THAT(Outbox().back().raw, HasSubstr("precious"));
    }
}

TEST_F(MessageEditor, ARefusedExitForgetsEarlierAnswers) {
    Type(Compose(), "one");
    Type(Compose(), "two");
    WhenOpen([](QWidget& first) {
        WindowHand(first).Click("b2");
        QTimer::singleShot(0, [] { QTest::keyClick(QApplication::activeModalWidget(), Qt::Key_Escape); });
    });
    EXPECT_FALSE(program->Window().close());
    ASSERT_THAT(Open(), SizeIs(2));

    Open().back()->Finish();
    AnswerNext("b1");
    EXPECT_TRUE(program->Window().close());
    EXPECT_THAT(OnlyOutgoing().raw, HasSubstr("one"));
}

TEST_F(MessageEditor, ClosingAsksToSaveATextWhoseDraftWasDeletedInTheOutbox) {
    const auto deleteDraft = [&] {
        const MessageNumber draft = OnlyOutgoing().id.number;
        ASSERT_TRUE(Folders().Outbox()->Handle()->OpenBase()->DeleteMessages({&draft, 1}, true));
    };
    TMsgEditor& editor = Compose();
    Type(editor, "only here");
    Run(editor, "SaveMessage"_id);
    Settle(editor);
    deleteDraft();
    std::string question;
    AnswerNext("b1", &question);
    Run(editor, "Cancel"_id);
    WaitForClose();
    EXPECT_THAT(question, HasSubstr("Save the message?"));
    EXPECT_THAT(OnlyOutgoing().raw, HasSubstr("only here"));

    // Nobody can be asked when the program is told to end.
    Respond(Response::Edit, {OnlyOutgoing().id});
    deleteDraft();
    EXPECT_TRUE(services->interfaces.Find<EditorFeature>()->PrepareExit(false));
    EXPECT_THAT(OnlyOutgoing().raw, HasSubstr("only here"));
}

TEST_F(MessageEditor, DeletingARefusedMessageInTheOutboxLeavesItsWindowOpen) {
    const net::testing::ScriptedServer server("S: 220 ready\nC: EHLO\nS: 421 Too busy\n");
    account->Set(AccountProperty::SmtpHost, "127.0.0.1");
    account->Set(AccountProperty::SmtpPort, server.Port());
    account->Set(AccountProperty::SendConnection, 0);
    TMsgEditor& editor = Compose();
    Type(editor, "only here");
    Run(editor, "Send"_id);
    ASSERT_TRUE(Soon([&] { return !NoticeIn(editor).empty(); }));

    const MessageId queued = OnlyOutgoing().id;
    bool isNoticed = false;
    const EventWatcher watcher = services->store.Changes().Watch(
        [&](const FolderChange& change) { isNoticed |= change.folder == queued.folder; });
    // The connection may also have broken during an earlier attempt.
    services->actions
        .SetValues(Folders().Outbox()->Handle(), {&queued.number, 1},
                   {.setFlags = MessageFlag::Deleted, .setExtendedFlags = ExtendedFlag::MayHaveArrived})
        ->ExecuteAndWait();
    ASSERT_TRUE(Soon([&] { return isNoticed; }));
    isNoticed = false;
    ASSERT_TRUE(Folders().Outbox()->Handle()->OpenBase()->Compress());
    ASSERT_TRUE(Soon([&] { return isNoticed; }));
    ASSERT_THAT(Open(), SizeIs(1));
    AnswerNext("b1"); // Save it.
    Run(editor, "Cancel"_id);
    WaitForClose();
    EXPECT_THAT(OnlyOutgoing().raw, HasSubstr("only here"));
}

TEST_F(MessageEditor, AsksBeforeSendingOnceMoreWhatMayHaveArrived) {
    NewMessage doubtful =
        NewMessage::FromBytes("From: ann@mail.test\r\nTo: bob@mail.test\r\nSubject: s\r\n\r\ntext\r\n");
    doubtful.isOurs = true;
    doubtful.flags = MessageFlag::Parked;
    doubtful.extendedFlags = ExtendedFlag::MayHaveArrived;
    ASSERT_TRUE(Folders().Outbox()->Handle()->OpenBase()->AddMessages(std::array{doubtful}));
    std::string warning, question;
    AnswerNext("b1", &warning);
    editors->Respond(Response::Edit, {OnlyOutgoing().id}, {});
    ASSERT_TRUE(Soon([&] { return !warning.empty() && !QApplication::activeModalWidget(); }));
    TMsgEditor& editor = *Open().at(0);
    AnswerNext("b2", &question);
    Run(editor, "Store"_id);
    EXPECT_THAT(question, HasSubstr("Send it once more?"));
    EXPECT_TRUE(OnlyOutgoing().record.Is(MessageFlag::Parked));

    AnswerNext("b1");
    Run(editor, "Store"_id);
    WaitForClose();
    EXPECT_FALSE(OnlyOutgoing().record.Is(MessageFlag::Parked));
}

// A box would leave the editor behind the main window.
TEST_F(MessageEditor, ADecryptedCopyThatWasNotSentOpensWithTheReason) {
    const net::testing::ScriptedServer server("S: 220 ready\nC: EHLO\nS: 250 ok\nC: *\nS: 221 bye\n");
    account->Set(AccountProperty::SmtpHost, "127.0.0.1");
    account->Set(AccountProperty::SmtpPort, server.Port());
    account->Set(AccountProperty::SendConnection, 0);
    NewMessage copy = NewMessage::FromBytes(
        "X-Jox-Decrypted: OpenPGP\r\nFrom: ann@mail.test\r\n"
        "To: bob@mail.test\r\nSubject: s\r\n\r\ntext\r\n");
    copy.isOurs = true;
    ASSERT_TRUE(Folders().Outbox()->Handle()->OpenBase()->AddMessages(std::array{copy}));
    TakeNotices();
    ASSERT_TRUE(services->interfaces.Find<MailService>()->Transfer().Send(*account));
    ASSERT_TRUE(Soon([&] { return !Open().empty() && !NoticeIn(*Open()[0]).empty(); }));
    EXPECT_THAT(NoticeIn(*Open()[0]), HasSubstr("must be signed/encrypted"));
    EXPECT_THAT(TakeNotices(), IsEmpty());
}

TEST_F(MessageEditor, SendingLaterWithoutATimeToComeSendsNothing) {
    TMsgEditor& editor = Compose();
    WhenOpen("FmMessageDelay", [](QWidget& dialog) { WindowHand(dialog).Click("bOK"); });
    Run(editor, "MsgDelayUserSave"_id);
    std::string warning;
    WhenOpen("FmMessageDelay", [&](QWidget& dialog) {
        static_cast<TFmMessageDelay&>(dialog).SetValue("5-Feb-2020 09:00");
        AnswerNext("b1", &warning);
        WindowHand(dialog).Click("bOK");
        EXPECT_TRUE(dialog.isVisible());
        dialog.close();
    });
    Run(editor, "MsgDelayUserSave"_id);
    EXPECT_THAT(warning, HasSubstr("February 2020"));
    EXPECT_FALSE(editor.Storing().Session().IsBusy());
    EXPECT_THAT(Outbox(), IsEmpty());
}

TEST_F(MessageEditor, ClosingDuringTheStoreStillQueuesTheMessageOnce) {
    TMsgEditor& editor = Compose();
    Run(editor, "SaveMessage"_id);
    Run(editor, "Store"_id);
    Run(editor, "Store"_id);
    editor.close();
    WaitForClose();
    EXPECT_FALSE(OnlyOutgoing().record.Is(MessageFlag::Parked));
}

TEST_F(MessageEditor, EditingKeepsTheRecipientsThatWereServed) {
    NewMessage queued =
        NewMessage::FromBytes("From: ann@mail.test\r\nTo: a@x.org, b@x.org\r\nSubject: s\r\n\r\ntext\r\n");
    queued.isOurs = true;
    queued.serverId = "served";
    ASSERT_TRUE(Folders().Outbox()->Handle()->OpenBase()->AddMessages(std::array{queued}));
    TMsgEditor& editor = Respond(Response::Edit, {OnlyOutgoing().id});
    Type(editor, "more ");
    Run(editor, "Store"_id);
    WaitForClose();
    EXPECT_THAT(OnlyOutgoing().raw, HasSubstr("more text"));
    EXPECT_EQ(OnlyOutgoing().serverId, "served");
}

TEST_F(MessageEditor, AnOpenMessageIsNotSentAndStaysWhatItWas) {
    MAILER_NEEDS_MAIL_SERVERS();
    MailServers servers;
    UseServers(*account, servers);
    auto& transfer = services->interfaces.Find<MailService>()->Transfer();
    NewMessage queued =
        NewMessage::FromBytes("From: ann@mail.test\r\nTo: bob@mail.test\r\nSubject: s\r\n\r\ntext\r\n");
    queued.isOurs = true;
    ASSERT_TRUE(Folders().Outbox()->Handle()->OpenBase()->AddMessages(std::array{queued}));
    const MessageId message = OnlyOutgoing().id;
    // Nothing is stored when it is opened, so a crash leaves it queued.
    TMsgEditor* editor = &Respond(Response::Edit, {message});
    EXPECT_FALSE(OnlyOutgoing().record.Is(MessageFlag::Parked));
    EXPECT_FALSE(transfer.Send(*account));
    bool wasAsked = false;
    WhenOpen("dPrint", [&](QWidget& dialog) { wasAsked = dialog.close(); });
    Run(*editor, "Print"_id);
    EXPECT_TRUE(Soon([&] { return wasAsked; }));
    EXPECT_FALSE(OnlyOutgoing().record.Is(MessageFlag::Parked));
    Run(*editor, "Cancel"_id);
    WaitForClose();
    EXPECT_EQ(MailTransfer::CountQueued(services->store, *account), 1u);

    // A corrected version that is only saved is a draft.
    editor = &Respond(Response::Edit, {message});
    Type(*editor, "new ");
    std::string question;
    AnswerNext("b1", &question);
    Run(*editor, "Cancel"_id);
    EXPECT_THAT(question, HasSubstr("becomes a draft"));
    WaitForClose();
    EXPECT_FALSE(transfer.Send(*account));

    // While the server takes a message, it cannot be opened, also if its editor waits for the outcome.
    Gate gate(servers.GetPorts().smtp);
    gate.CloseAfter(0);
    account->Set(AccountProperty::SmtpPort, gate.Port());
    std::string error;
    editor = &Respond(Response::Edit, {OnlyOutgoing().id});
    Run(*editor, "Send"_id);
    ASSERT_TRUE(Soon([&] { return editor->Storing().Session().GetState() == DraftSession::State::Sending; }));
    AnswerNext("b1", &error);
    editors->Respond(Response::Edit, {OnlyOutgoing().id}, {});
    EXPECT_TRUE(Soon([&] { return !error.empty(); }));
    EXPECT_THAT(error, HasSubstr("being sent"));
    gate.Open();
    WaitForClose();
    EXPECT_TRUE(servers.WaitForMessages(1));
    ASSERT_THAT(MessagesIn(Folders().Sent()), SizeIs(1));
    EXPECT_THAT(MessagesIn(Folders().Sent())[0].raw, HasSubstr("new text"));

    ASSERT_TRUE(Folders().Outbox()->Handle()->OpenBase()->AddMessages(std::array{queued}));
    const OutgoingClaim sending = OutgoingClaim::Take(*Folders().Outbox()->Handle(), OnlyOutgoing().id.number,
                                                      OutgoingClaim::Holder::Sending);
    error.clear();
    AnswerNext("b1", &error);
    editors->Respond(Response::Edit, {OnlyOutgoing().id}, {});
    EXPECT_TRUE(Soon([&] { return !error.empty(); }));
    EXPECT_THAT(error, HasSubstr("being sent"));
    EXPECT_THAT(Open(), IsEmpty());
}

TEST_F(MessageEditor, NothingIsStoredWhenEncryptingOrPostponingIsUnavailable) {
    services->interfaces.Find<EditorHooks>()->events = nullptr;
    services->interfaces.Find<templates::TemplateHelp>()->maker.smime = nullptr;
    TMsgEditor& editor = Compose();
    for (const DraftOptions& options :
         {DraftOptions{.encrypt = true, .useSmime = true}, DraftOptions{.delay = "2h"}}) {
        editor.ChangeDraft([&](Draft& draft) { draft.options = options; });
        std::string error;
        AnswerNext("b1", &error);
        Run(editor, "Send"_id);
        EXPECT_THAT(error, HasSubstr("not available"));
        EXPECT_TRUE(editor.isVisible() && editor.Storing().IsModified() &&
                    !editor.Storing().Session().IsBusy());
    }
    EXPECT_THAT(Outbox(), IsEmpty());
}

TEST_F(MessageEditor, AReplyTakesNothingLocalFromTheOriginal) {
    const MessageId letter = Receive(kLetter);
    services->settings.Set<"Editor/Show original text">(true);
    services->settings.Set<"Editor/ReplyHtml">(false);
    TMsgEditor& editor = Respond(Response::ReplyToAll, {letter});
    SavePicture(editor, "reply");
    const Draft draft = editor.GetDraft();
    EXPECT_EQ(draft.Get("Subject"), "Re[4]: Plans");
    EXPECT_EQ(draft.Get("To"), "\"Doe, John\" <john@x.org>");
    EXPECT_EQ(draft.Get("CC"), "carl@x.org, Dora <dora@x.org>");
    EXPECT_EQ(draft.Get("BCC"), "hidden@x.org");
    EXPECT_FALSE(editor.Storing().IsModified());
    Run(editor, "Store"_id);
    WaitForClose();
    EXPECT_THAT(OnlyOutgoing().raw,
                testing::AllOf(HasSubstr("> See you soon"), HasSubstr("In-reply-to: <1@x.org>"),
                               Not(HasSubstr("multipart"))));
    EXPECT_TRUE(Soon([&] { return MessagesIn(Folders().Inbox())[0].record.Is(MessageFlag::Replied); }));

    EXPECT_THAT(Respond(Response::ReplyWithoutQuotes, {letter}).Body().GetText().toStdString(),
                Not(HasSubstr("See you")));
}

TEST_F(MessageEditor, AReplyFollowsTheWindowInWhichTheMessageIsRead) {
    services->settings.Set<"Editor/Show original text">(true);
    for (const bool repliesAsShown : {true, false}) {
        const MessageId letter = Receive(
            "From: john@x.org\r\nSubject: Plans\r\nMIME-Version: 1.0\r\n"
            "Content-Type: multipart/alternative; boundary=b\r\n\r\n--b\r\n"
            "Content-Type: text/plain\r\n\r\nplain\r\n--b\r\n"
            "Content-Type: text/html\r\n\r\n<b>rich</b>\r\n--b--\r\n");
        services->settings.Set<"Editor/ReplyHtml">(repliesAsShown);
        viewer::TMsgViewFrame* frame = OpenWindow(letter);
        ASSERT_TRUE(frame);
        frame->Commands().SetBool("ShowRFC822Info"_id, true);
        const TMsgEditor& editor = Respond(Response::Reply, {letter});
        EXPECT_EQ(editor.Body().IsHtml(), repliesAsShown);
        // Only plain text quotes the header.
        if (!repliesAsShown) {
            EXPECT_THAT(editor.Body().GetText().toStdString(), HasSubstr("Subject: Plans"));
        }
    }
}

TEST_F(MessageEditor, AReplyClosesTheWindowOfTheMessageUnlessItIsCancelled) {
    services->settings.Set<"CloseViewOnReply">(true);
    services->settings.Set<"Editor/Show original text">(true);
    services->settings.Set<"Editor/ReplyHtml">(false);
    Receive(kLetter);
    const MessageId letter = Receive(
        "From: john@x.org\r\nSubject: Plans\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\n"
        "text\r\n--b\r\nContent-Disposition: attachment; filename=a\r\n\r\n" +
        std::string(20 << 20, 'x') + "\r\n--b--\r\n"); // takes longer to read than the window to close
    viewer::TMsgViewFrame* frame = OpenWindow(letter);
    ASSERT_TRUE(frame);
    frame->Commands().SetBool("ShowRFC822Info"_id, true);
    const QPointer<QWidget> window = frame->window();
    const msglist::TMessageListFrame& list = dynamic_cast<msglist::TMsgListViewer&>(*window).Frame();

    list.Tree().Nodes().SelectAll();
    bool isAsked = false;
    WhenOpen([&](QWidget& question) {
        isAsked = true;
        QTest::keyClick(&question, Qt::Key_Escape);
    });
    list.Fire("MessageAction"_id, "ForwardText"_id);
    QCoreApplication::processEvents();
    ASSERT_TRUE(isAsked && window && window->isVisible());

    list.Model().FocusMessage(msglist::KeyOf(letter));
    list.Fire("MessageAction"_id, "MsgReply"_id);
    ASSERT_TRUE(Soon([&] { return !window && Open().size() == 1; }));
    EXPECT_THAT(Newest().Body().GetText().toStdString(), HasSubstr("Subject: "));
}

TEST_F(MessageEditor, TheOpenAnswerComesToTheFrontIfNoOtherIsWanted) {
    const MessageId letter = Receive(kLetter);
    TMsgEditor& answer = Respond(Response::ReplyToSender, {letter});
    program->Window().activateWindow();
    ASSERT_TRUE(Soon([&] { return program->Window().isActiveWindow(); }));
    bool isAsked = false;
    WhenOpen([&](QWidget& box) {
        isAsked = true;
        // The user may begin to write at once, which must not answer the question.
        QTest::keyClick(box.windowHandle(), Qt::Key_Y);
        EXPECT_TRUE(box.isVisible());
        QTest::keyClick(box.windowHandle(), Qt::Key_Escape);
    });
    editors->Respond(Response::ReplyToSender, {letter}, {});
    ASSERT_TRUE(Soon([&] { return isAsked && !QApplication::activeModalWidget(); }));
    // The main window must not get the focus back.
    (void)QTest::qWaitFor([&] { return program->Window().isActiveWindow(); }, 500);
    EXPECT_TRUE(Soon([&] { return answer.isActiveWindow(); }));
}

TEST_F(MessageEditor, AnAnswerFromATemplateClosesTheWindowOfTheMessage) {
    services->settings.Set<"CloseViewOnReply">(true);
    program->Run().Begin();
    AddQuickTemplate(*account, "new", "From a template");
    const MessageId letter = Receive(kLetter);
    for (const NameId command : {"ReplyMessageQT"_id, "ForwardMessageQT"_id}) {
        const QPointer<QWidget> window = OpenWindow(letter)->window();
        TProperty& choice =
            *dynamic_cast<msglist::TMsgListViewer&>(*window).Frame().Commands().FindProperty(command);
        ASSERT_TRUE(Soon([&] { return choice.IsEnabled(); }));
        choice.SetInt(0);
        EXPECT_TRUE(Soon([&] { return !window; })) << command;
    }
    // Only windows of messages close.
    ASSERT_TRUE(FocusMessage(*services, letter));
    services->window.ListCommands().FindProperty("ForwardMessageQT"_id)->SetInt(0);
    EXPECT_TRUE(Soon([&] { return Open().size() == 3; }));
    EXPECT_TRUE(program->Window().isVisible());
}

std::string HtmlLetter() {
    QImage image(8, 4, QImage::Format_RGB32);
    image.fill(Qt::red);
    return "From: john@x.org\r\nTo: ann@mail.test\r\nSubject: Plans\r\nMIME-Version: 1.0\r\n"
           "Content-Type: multipart/related; boundary=b\r\n\r\n--b\r\nContent-Type: text/html; "
           "charset=utf-8\r\n\r\n"
           "<html><head><style>.n { color: green }</style></head><body><p class=n>one</p><p>two "
           "😀</p><ol><li>three</ol>"
           "<table border><tr><td>four</table><br><img src=cid:p><img src=/etc/passwd>five</body></html>\r\n"
           "--b\r\nContent-Type: image/jpeg; name=p.jpg\r\nContent-ID: <p>\r\nContent-Transfer-Encoding: "
           "base64\r\n\r\n" +
           PictureOfImage(image)->bytes.toBase64().toStdString() + "\r\n--b--\r\n";
}

TEST_F(MessageEditor, PastedHtmlBringsThePicturesFromAnyWindow) {
    ASSERT_TRUE(OpenWindow(Receive(HtmlLetter())));
    TMsgEditor& editor = Compose();
    editor.ChangeEditorType(EditorKind::HtmlOnly);
    editor.Focus({});
    auto* data = new QMimeData;
    data->setHtml("two <img src=cid:p>");
    QGuiApplication::clipboard()->setMimeData(data);
    Run(editor, "Paste"_id);
    EXPECT_THAT(editor.Body().GetContent().related, SizeIs(1));
}

// A command comes right after the key that closes the dialog.
TEST_F(MessageEditor, TheFormatMayChangeBeforeTheDialogOfACommandHasEnded) {
    TMsgEditor& editor = Compose();
    editor.ChangeEditorType(EditorKind::HtmlOnly);
    WhenOpen("InsertTable", [&](QWidget& dialog) {
        WindowHand(dialog).Click("bOK");
        editor.ChangeEditorType(EditorKind::PlainText);
    });
    Run(editor, "InsertTable"_id);
    EXPECT_EQ(editor.Body().Kind(), EditorKind::PlainText);
}

TEST_F(MessageEditor, AClickedSuggestionReplacesATypedWord) {
    TMsgEditor& editor = Compose({.templateText = ""});
    editor.Body().SetText("zzyzzy");
    WhenOpen("WMESpellSuggester", [](QWidget& dialog) {
        auto& suggestions = *dialog.findChild<QListWidget*>("lSuggest");
        suggestions.clear();
        suggestions.addItem("house");
        suggestions.setCurrentRow(0);
        dialog.findChild<QLineEdit*>("eChangeW")->setText("horse");
        const QPoint item = suggestions.visualItemRect(suggestions.item(0)).center();
        QTest::mouseClick(suggestions.viewport(), Qt::LeftButton, {}, item);
        AnswerNext("b1");
        WindowHand(dialog).Click("bChange");
    });
    Run(editor, "SpellAll"_id);
    EXPECT_EQ(editor.Body().GetText().trimmed(), "house");
}

TEST_F(MessageEditor, TheFormatMayChangeWhileTheSpellingIsChecked) {
    TMsgEditor& editor = Compose({.templateText = ""});
    editor.ChangeEditorType(EditorKind::HtmlOnly);
    editor.Body().SetText("zzyzzy");
    std::string report;
    WhenOpen("WMESpellSuggester", [&](QWidget& dialog) {
        editor.ChangeEditorType(EditorKind::PlainText);
        WindowHand(dialog).Click("bIgnore");
        AnswerNext("b1", &report);
    });
    Run(editor, "SpellAll"_id);
    EXPECT_THAT(report, HasSubstr("checked: 1"));
}

TEST_F(MessageEditor, FiveHtmlRepliesKeepTheLookAndAddNoLines) {
    account->Set(AccountProperty::ReplyTemplate, "Yes%CURSOR\r\n%QUOTES");
    MessageId last = Receive(HtmlLetter());
    std::string expected = "one||two 😀|1. three|four||five";
    for (int round = 0; round < 5; ++round) {
        TMsgEditor& editor = Respond(Response::Reply, {last});
        ASSERT_EQ(editor.Body().Kind(), EditorKind::HtmlAndPlain);
        expected = "Yes|" + expected;
        EXPECT_EQ(editor.Body().GetText().replace("\r\n", "|").remove("> ").remove(u'>').toStdString(),
                  expected);
        const TEditContent content = editor.Body().GetContent();
        EXPECT_THAT(content.parts.back().text,
                    testing::AllOf(HasSubstr("#008000"), Not(HasSubstr("passwd"))));
        EXPECT_THAT(content.related, SizeIs(1));
        Run(editor, "Store"_id);
        WaitForClose();
        last = Receive(Outbox().back().raw);
    }
}

TEST_F(MessageEditor, AnAnswerIsHtmlOnlyIfTheSettingsOrATemplateSaySo) {
    const MessageId letter = Receive(HtmlLetter());
    account->Set(AccountProperty::ReplyTemplate, "%EDITOR=4%QUOTES");
    EXPECT_EQ(Respond(Response::Reply, {letter}).Body().Kind(), EditorKind::HtmlOnly);
    services->settings.Set<"Editor/Format">(int(EditorKind::HtmlOnly));
    EXPECT_EQ(Respond(Response::Forward, {letter}).Body().Kind(), EditorKind::HtmlOnly);
}

TEST_F(MessageEditor, AnAnswerQuotesTheMessageThatAListHasWrapped) {
    const std::string letter =
        "From: List <list@x.org>\r\nSubject: [List] Plans\r\nContent-Type: multipart/mixed; "
        "boundary=list\r\n\r\n--list\r\nContent-Type: message/rfc822\r\nContent-Disposition: "
        "inline\r\n\r\n" +
        HtmlLetter() + "\r\n--list\r\n\r\nfooter\r\n--list--\r\n";
    for (const bool isHtml : {true, false}) {
        services->settings.Set<"Editor/ReplyHtml">(isHtml);
        const TMsgEditor& editor = Respond(Response::Reply, {Receive(letter)});
        EXPECT_EQ(editor.Body().IsHtml(), isHtml);
        EXPECT_THAT(editor.Body().GetText().toStdString(),
                    testing::AllOf(HasSubstr("two 😀"), Not(HasSubstr("footer"))));
        EXPECT_THAT(editor.Body().GetContent().related, SizeIs(isHtml ? 1 : 0));
        EXPECT_THAT(Respond(Response::ForwardAsText, {Receive(letter)}).Body().GetText().toStdString(),
                    testing::AllOf(HasSubstr("two 😀"), HasSubstr("footer")));
        const std::string whole =
            "Content-Type: message/rfc822\r\nContent-Disposition: inline\r\n\r\n" + HtmlLetter();
        for (const std::string& withoutFooter :
             {whole,
              "Content-Type: multipart/mixed; boundary=list\r\n\r\n--list\r\n" + whole + "\r\n--list--\r\n"})
            EXPECT_THAT(
                Respond(Response::ForwardAsText, {Receive("From: List <list@x.org>\r\n" + withoutFooter)})
                    .Body()
                    .GetText()
                    .toStdString(),
                HasSubstr("two 😀"));
    }
}

TEST_F(MessageEditor, AnAnswerDoesNotQuoteMessagesThatTheSenderHasForwarded) {
    const std::string forwarded =
        "--b\r\nContent-Type: message/rfc822\r\nContent-Disposition: inline\r\n\r\nFrom: "
        "dora@x.org\r\n\r\ninner text\r\n";
    const MessageId message =
        Receive("From: carl@x.org\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n" + forwarded +
                forwarded + "--b\r\n\r\nLook at these\r\n--b--\r\n");
    EXPECT_THAT(Respond(Response::Reply, {message}).Body().GetText().toStdString(),
                testing::AllOf(HasSubstr("> Look at these"), Not(HasSubstr("inner text"))));
}

TEST_F(MessageEditor, AnAnswerToBlindRecipientsBeginsInTheText) {
    for (const Response response : {Response::Reply, Response::ReplyToAll}) {
        const TMsgEditor& editor = Respond(
            response, {Receive("From: ann@mail.test\r\nBcc: bob@x.org\r\nSubject: s\r\n\r\ntext\r\n")});
        EXPECT_EQ(editor.GetDraft().Get("To") + "|" + editor.GetDraft().Get("BCC"), "|bob@x.org");
        EXPECT_EQ(editor.FocusedPane(), TMsgEditor::Pane::Body);
    }
}

TEST_F(MessageEditor, AForwardedInvitationNamesItsTimeAndPlace) {
    const MessageId invitation = Receive(
        "From: bob@x.org\r\nContent-Type: multipart/alternative; boundary=b\r\n\r\n--b\r\n\r\nPlease "
        "come\r\n--b\r\nContent-Type: text/html\r\n\r\nPlease <b>come</b>\r\n--b\r\nContent-Type: "
        "text/calendar; method=REQUEST\r\n\r\nBEGIN:VCALENDAR\r\nBEGIN:VEVENT\r\nSUMMARY:Party\r\n"
        "DTSTART:20270105T100000Z\r\nLOCATION:Room 5\r\nEND:VEVENT\r\nEND:VCALENDAR\r\n--b--\r\n");
    for (const bool isHtml : {true, false}) {
        services->settings.Set<"Editor/ReplyHtml">(isHtml);
        const TMsgEditor& editor = Respond(Response::ForwardAsText, {invitation});
        EXPECT_THAT(editor.Body().GetText().toStdString(),
                    testing::AllOf(HasSubstr("Please come"), HasSubstr("Room 5")));
        EXPECT_THAT(editor.GetDraft().attachments, SizeIs(1));
    }
}

TEST_F(MessageEditor, AReplyKeepsLightTextReadableAndLosesNoLetterToTheCharset) {
    TMsgEditor& editor = Respond(
        Response::Reply, {Receive("From: john@x.org\r\nSubject: Night\r\nContent-Type: text/html; "
                                  "charset=koi8-r\r\n\r\n<html><body bgcolor=black style='font-family: Foo'>"
                                  "<font color=white>stars &#955;</font></body></html>\r\n")});
    editor.ChangeEditorType(EditorKind::HtmlAndPlain);
    editor.ChangeDraft([](Draft& draft) { draft.options.charset = FindCharset("koi8-r"); });
    EXPECT_THAT(editor.Body().GetContent().parts.back().text,
                testing::AllOf(HasSubstr("'Foo'"), HasSubstr("background-color: #000000")));
    Run(editor, "Store"_id);
    WaitForClose();
    EXPECT_THAT(OnlyOutgoing().raw,
                testing::AllOf(HasSubstr("text/plain; charset=\"utf-8\""), HasSubstr("stars =CE=BB"),
                               HasSubstr("text/html; charset=\"koi8-r\""), HasSubstr("stars &lambda;")));
}

TEST_F(MessageEditor, AForwardedNewsletterKeepsItsPicturesButNoneThatNobodySees) {
    const MessageId letter = Receive(
        "From: bob@x.org\r\nSubject: s\r\nContent-Type: text/html\r\n\r\n"
        "<a href='https://x.test/b'><img src='https://x.test/a.png' width=300 style='width:100%'></a>"
        "<img src='https://x.test/p.gif' width=1 height=1><img src='https://x.test/p.gif' "
        "style='width:1pt'>text");
    const auto textOf = [](TMsgEditor& editor) { return editor.Body().GetContent().parts.back().text; };
    const auto keepsIt = testing::AllOf(
        HasSubstr("<a href=\"https://x.test/b\"><img src=\"https://x.test/a.png\" width=300></a>"),
        Not(HasSubstr("p.gif")));
    TMsgEditor& forward = Respond(Response::ForwardAsText, {letter});
    Type(forward, "bob@mail.test");
    EXPECT_THAT(textOf(forward), keepsIt);
    Run(forward, "Draft"_id);
    WaitForClose();
    EXPECT_THAT(textOf(Respond(Response::Edit, {OnlyOutgoing().id})), keepsIt);
}

TEST_F(MessageEditor, APhotoThatIsShownSmallerIsForwardedWhole) {
    QImage image(1600, 1000, QImage::Format_RGB32);
    image.fill(Qt::red);
    const QByteArray photo = PictureOfImage(image)->bytes;
    const MessageId letter = Receive(
        "From: bob@x.org\r\nSubject: s\r\nContent-Type: multipart/related; boundary=x\r\n\r\n--x\r\n"
        "Content-Type: text/html\r\n\r\n<img src='cid:a' width=400 height=250><img src='cid:a' width=80 "
        "height=50>\r\n--x\r\n"
        "Content-Type: image/jpeg; name=a.jpg\r\nContent-ID: <a>\r\n"
        "Content-Transfer-Encoding: base64\r\n\r\n" +
        photo.toBase64().toStdString() + "\r\n--x--\r\n");
    const auto sizeOf = [](TMsgEditor& editor) {
        const TEditContent content = editor.Body().GetContent();
        EXPECT_THAT(content.parts.back().text, HasSubstr("width=400 height=250"));
        return ReadAll(**content.related.at(0)->Open()).ValueOr({}).size();
    };
    TMsgEditor& forward = Respond(Response::ForwardAsText, {letter});
    EXPECT_EQ(sizeOf(forward), photo.size());
    EXPECT_EQ(forward.Body().GetContent().related.size(), 1u);
    Type(forward, "bob@mail.test");
    Run(forward, "Draft"_id);
    WaitForClose();
    EXPECT_EQ(sizeOf(Respond(Response::Edit, {OnlyOutgoing().id})), photo.size());
    // The recipient of a reply has the photo.
    EXPECT_LT(sizeOf(Respond(Response::Reply, {letter})), photo.size());
}

TEST_F(MessageEditor, AForwardedPictureIsSentOnceAndSurvivesADraftAndPlainText) {
    TMsgEditor& forward = Respond(Response::ForwardAsText, {Receive(HtmlLetter())});
    forward.ChangeEditorType(EditorKind::HtmlAndPlain);
    Type(forward, "bob@mail.test");
    EXPECT_THAT(forward.GetDraft().attachments, IsEmpty());
    Run(forward, "Draft"_id);
    WaitForClose();
    EXPECT_THAT(OnlyOutgoing().raw,
                testing::AllOf(HasSubstr("multipart/alternative"), HasSubstr("_csseditor>"),
                               Not(HasSubstr("multipart/mixed"))));

    TMsgEditor& draft = Respond(Response::Edit, {OnlyOutgoing().id});
    EXPECT_EQ(draft.Body().Kind(), EditorKind::HtmlAndPlain);
    EXPECT_FALSE(draft.Storing().IsModified());
    EXPECT_THAT(draft.GetDraft().attachments, IsEmpty());
    EXPECT_THAT(draft.Body().GetContent().related, SizeIs(1));
    draft.ChangeEditorType(EditorKind::PlainText);
    EXPECT_THAT(draft.Body().GetText().toStdString(), HasSubstr("two 😀"));
    EXPECT_THAT(draft.GetDraft().attachments, SizeIs(1));
}

TEST_F(MessageEditor, WhoChangesToPlainTextKeepsTheAddressesOfLinksAndTheCaret) {
    constexpr const char *kInLink = "<html><a href='https://x.test/a'>Sign%CURSOR-up</a> now",
                         *kAfterLink = "<html><a href='https://x.test/a'>Sign-up</a>%CURSOR";
    const struct {
        const char *text, *typed, *after;
    } cases[] = {{kInLink, "1", "Sign12-up <https://x.test/a> now"},
                 {kInLink, "1\n", "Sign1\n2-up <https://x.test/a> now"},
                 {kAfterLink, "", "Sign-up <https://x.test/a>2"},
                 {kAfterLink, "\n", "Sign-up <https://x.test/a>\n2"}};
    for (const EditorKind kind : {EditorKind::PlainText, EditorKind::PlainRichText})
        for (const auto& each : cases) {
            TMsgEditor& editor = Compose({.templateText = each.text});
            editor.Body().InsertText(each.typed);
            for (const EditorKind next : {kind, EditorKind::HtmlAndPlain, kind})
                editor.ChangeEditorType(next);
            editor.Body().InsertText("2");
            EXPECT_EQ(editor.Body().GetText().remove(u'\r').trimmed().toStdString(), each.after);
        }
}

TEST_F(MessageEditor, AForwardThatIsMadePlainAtOnceKeepsTheAddressesOfItsLinks) {
    const MessageId letter = Receive(
        "From: bob@x.org\r\nContent-Type: text/html\r\n\r\nPlease <a href='https://x.test/a'>register</a>."
        "<p><a href='https://x.test/b'><img src='https://x.test/b.png' alt='Shop now'></a>"
        "<blockquote><a href='https://x.test/c'>Earlier</a></blockquote>");
    TMsgEditor& forward = Respond(Response::ForwardAsText, {letter});
    const auto text = [&] { return forward.Body().GetContent().parts.back().text; };
    for (const EditorKind kind : {EditorKind::PlainText, EditorKind::PlainRichText}) {
        forward.ChangeEditorType(EditorKind::HtmlAndPlain);
        EXPECT_THAT(text(), testing::AllOf(HasSubstr("https://x.test/a"), Not(HasSubstr("&lt;https:"))));
        forward.ChangeEditorType(kind);
        for (int i = 0; i < 2; ++i) {
            EXPECT_THAT(text(), testing::AllOf(HasSubstr("Please register <https://x.test/a>."),
                                               HasSubstr("Shop now <https://x.test/b>"),
                                               HasSubstr("> Earlier <https://x.test/c>")));
            forward.Templates().ApplyAgain(); // as for another recipient
        }
    }
}

TEST_F(MessageEditor, AsksBeforeSendingWithoutAPictureOfTheTemplate) {
    TMsgEditor& editor =
        Compose({.fields = {{"To", "bob@mail.test"}, {"Subject", "/etc/passwd"}},
                 .templateText =
                     "<html><img src=\"/gone.png\"><table width=\"50&#37;\"><tr><td><img src=\"%SUBJ\">"});
    EXPECT_THAT(editor.Body().GetContent().parts.back().text, HasSubstr("<table width=\"50%\">"));
    std::string question;
    WhenOpen([&](QWidget& box) {
        for (const QLabel* label : box.findChildren<QLabel*>()) question += label->text().toStdString();
        box.close();
    });
    Run(editor, "Store"_id);
    EXPECT_THAT(question, testing::AllOf(HasSubstr("/gone.png"), Not(HasSubstr("passwd"))));
    EXPECT_FALSE(editor.Storing().Session().IsBusy());
}

TEST_F(MessageEditor, DeletingAWholeHtmlTextCanBeUndone) {
    TMsgEditor& editor = Respond(Response::Reply, {Receive(HtmlLetter())});
    const QString text = editor.Body().GetText();
    for (const NameId command : {"SelectAll"_id, "Delete"_id}) Run(editor, command);
    EXPECT_EQ(editor.Body().GetText(), "");
    ASSERT_TRUE(editor.Commands().FindProperty("Undo"_id)->IsEnabled());
    Run(editor, "Undo"_id);
    EXPECT_EQ(editor.Body().GetText(), text);
    EXPECT_TRUE(editor.Commands().FindProperty("Redo"_id)->IsEnabled());
}

TEST_F(MessageEditor, AFontTypedIntoTheToolBarChangesTheSelection) {
    TMsgEditor& editor = Compose({.templateText = ""});
    editor.ChangeEditorType(EditorKind::HtmlOnly);
    editor.Focus({});
    editor.Body().InsertText("word");
    Run(editor, "SelectAll"_id);
    for (const auto& [name, value] : {std::pair("FontNameBox", "Zzz Sans"), {"FontSizeBox", "18"}}) {
        QComboBox* field = nullptr;
        ASSERT_TRUE(Soon([&, name = name] {
            field = editor.findChild<QComboBox*>(name);
            return field && field->isVisible();
        }));
        field->setFocus();
        field->lineEdit()->selectAll();
        QTest::keyClicks(field->lineEdit(), value);
        QTest::keyClick(field->lineEdit(), Qt::Key_Return);
    }
    EXPECT_THAT(editor.Body().GetContent().parts.back().text,
                HasSubstr("<span style=\" font-family:'Zzz Sans'; font-size: 18pt;\">word"));
}

TEST_F(MessageEditor, UndoAndRedoShowWhatTheyWouldChange) {
    TMsgEditor& editor = Compose({.templateText = ""});
    const auto caption = [&](NameId command) {
        return editor.Commands().FindProperty(command)->GetDisplayText();
    };
    editor.Focus({});
    editor.Body().InsertText("typed");
    EXPECT_TRUE(Soon([&] { return caption("Undo"_id) == "Undo text typing"; }));
    Run(editor, "Undo"_id);
    EXPECT_TRUE(Soon([&] { return caption("Redo"_id) == "Redo text typing"; }));
    EXPECT_EQ(caption("Undo"_id), "");

    editor.Focus("Subject");
    Type(editor, "typed");
    EXPECT_TRUE(editor.Commands().FindProperty("Undo"_id)->IsEnabled());
}

TEST_F(MessageEditor, ANewSignatureLeavesTheQuotationBelowTheOldOne) {
    account->Set(AccountProperty::ReplyTemplate, "Yes\r\n-- \r\nold\r\n\r\nJohn wrote:\r\n%QUOTES");
    TMsgEditor& editor = Respond(Response::Reply, {Receive(HtmlLetter())});
    for (const char* signature : {"<html><b>first</b><br>line:", "second"})
        editor.Body().InsertTemplateText({signature, {}, {}, {}}, TEditCtl::Placement::AsSignature);
    EXPECT_THAT(editor.Body().GetText().toStdString(),
                testing::StartsWith("Yes\r\n-- \r\nsecond\r\n\r\nJohn wrote:\r\n> one"));
}

TEST_F(MessageEditor, ChecksTheSpellingInEveryKind) {
    for (const EditorKind kind : {EditorKind::PlainText, EditorKind::HtmlOnly}) {
        TMsgEditor& editor = Compose({.templateText = ""});
        editor.ChangeEditorType(kind);
        editor.Body().SetText("> wrng\r\nteh cat teh www.exmple.org zzyzzy zzyzzy");
        editor.Body().Spelling().SelectWord(editctl::TextSpan::OnLine(1, 0, 1));
        ASSERT_TRUE(Soon([&] { return editor.Spelling().PreparePopup(); }));
        EXPECT_THAT(editor.Commands().FindProperty("SpellWords"_id)->Choices(),
                    testing::Contains(testing::Field(&DynamicItem::caption, "the")));

        std::string report;
        WhenOpen([&](QWidget& first) {
            WindowHand(first).Type("eChangeW", "these");
            WindowHand(first).Click("bChangeAll");
            WhenOpen([&](QWidget& second) {
                WindowHand(second).Click("bIgnoreAll");
                AnswerNext("b1", &report);
            });
        });
        Run(editor, "SpellAll"_id);
        EXPECT_THAT(report, HasSubstr("checked: 5, changed: 2"));
        EXPECT_EQ(editor.Body().GetText().toStdString(),
                  "> wrng\r\nthese cat these www.exmple.org zzyzzy zzyzzy");

        // What was ignored is not asked about again.
        AnswerNext("b1", &report);
        Run(editor, "SpellAll"_id);
        EXPECT_THAT(report, HasSubstr("checked: 5, changed: 0"));
        editor.Finish();
    }
}

TEST_F(MessageEditor, TheChosenFormatIsUsedForNewMessages) {
    const auto isDefault = [](TMsgEditor& editor) {
        return editor.Commands().FindProperty("EdSetDefault"_id)->GetBool();
    };
    TMsgEditor& first = Compose();
    EXPECT_TRUE(isDefault(first));
    first.Commands().SetInt("Messageformat"_id, static_cast<int>(EditorKind::HtmlAndPlain));
    EXPECT_FALSE(isDefault(first));
    EXPECT_EQ(Compose().Body().Kind(), EditorKind::PlainText);
    first.Commands().SetBool("EdSetDefault"_id, true);
    EXPECT_TRUE(isDefault(first));
    EXPECT_EQ(Compose().Body().Kind(), EditorKind::HtmlAndPlain);
}

TEST_F(MessageEditor, QuickTemplatesObeyTheirShortcuts) {
    services->features.Begin();
    constexpr auto kKeys = Qt::ControlModifier | Qt::AltModifier;
    for (const auto& [key, code, text] : {std::tuple(&TQTemplate::kEditorKey, Qt::Key_T, "Thank you"),
                                          {&TQTemplate::kNewKey, Qt::Key_N, "Dear all"}}) {
        auto quick = std::make_unique<TQTemplate>();
        quick->Set(TQTemplate::kHandle, text);
        quick->Set(TQTemplate::kText, text);
        quick->Set(*key, CodeOfKey(QKeySequence(QKeyCombination(kKeys, code))));
        ASSERT_TRUE(services->store.QuickTemplates(*account).Add(std::move(quick)));
    }
    services->interfaces.Find<QuickTemplateWindows>()->QuickTemplatesChanged();

    TMsgEditor& editor = Compose();
    QTest::keyClick(editor.focusWidget(), Qt::Key_T, kKeys);
    EXPECT_THAT(editor.Body().GetText().toStdString(), HasSubstr("Thank you"));

    QWidget& window = services->window.Widget();
    window.activateWindow();
    ASSERT_TRUE(Soon([&] { return window.isActiveWindow(); }));
    QTest::keyClick(&window, Qt::Key_N, kKeys);
    EXPECT_TRUE(Soon([&] { return Open().back()->Body().GetText().contains("Dear all"); }));
}

TEST_F(MessageEditor, MenusFollowTheSelectedAccountAndTheListOfAccounts) {
    const Ref<TUser> work = *services->store.AddAccount("Work");
    // Both have the same handle, and one is shared.
    AddQuickTemplate(*account, "new", "from " + account->GetName());
    AddQuickTemplate(*work, "new", "from Work", true);
    const std::pair<Ref<TUser>, Ref<TUser>> choices[] = {{account, account}, {work, work}, {account, work}};
    for (const auto& [selected, owner] : choices) {
        services->selection.SelectFolder(services->store.Folders(*selected).Inbox());
        program->Choose("NewFromTemplate", ("new (" + owner->GetName() + ")").c_str());
        EXPECT_EQ(Newest().Body().GetText().toStdString(), "from " + owner->GetName());
    }
    ASSERT_TRUE(services->store.AddAccount("Later"));
    EXPECT_TRUE(Soon([&] {
        return std::ranges::any_of(Newest().findChildren<QAction*>(),
                                   [](const QAction* each) { return each->text() == u"Later"; });
    }));
}

TEST_F(MessageEditor, TheTemplateChoosesWhatComesAlongOfTheOriginal) {
    const MessageId letter = Receive(
        "Subject: Files\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\nText\r\n--b\r\n"
        "Content-Disposition: attachment; filename=a.pdf\r\n\r\n1\r\n--b\r\n"
        "Content-Disposition: attachment; filename=b.doc\r\n\r\n2\r\n--b--\r\n");
    const auto attachmentsOf = [](TMsgEditor& editor) {
        EXPECT_TRUE(Soon([&] { return !editor.Attachments().IsLoading(); }));
        std::vector<std::string> names;
        for (const auto& each : editor.GetDraft().attachments) names.push_back(each.part->fileName);
        return names;
    };
    account->Set(AccountProperty::ReplyTemplate, "%ATTACHOFILES='*.pdf'%ATTACHORIGINAL");
    TMsgEditor& reply = Respond(Response::Reply, {letter});
    EXPECT_THAT(attachmentsOf(reply), testing::ElementsAre("a.pdf", "2.eml"));
    reply.Templates().ApplyAgain();
    EXPECT_THAT(attachmentsOf(reply), SizeIs(2));

    // The template of a menu replaces the account's.
    auto quick = std::make_unique<TQTemplate>();
    quick->Set(TQTemplate::kHandle, "doc");
    quick->Set(TQTemplate::kText, "Only this%NOOATTACH%ATTACHOFILES='*.doc'%ATTACHOHEADER");
    quick->Set(TQTemplate::kForForwards, true);
    ASSERT_TRUE(services->store.QuickTemplates(*account).Add(std::move(quick)));
    account->Set(AccountProperty::ForwardAsAttachment, false);
    services->selection.SelectFolder(Folders().Inbox());
    services->selection.SetMessages(letter, 1, [letter] { return std::vector{letter}; });
    services->window.ListCommands().FindProperty("ForwardMessageQT"_id)->SetInt(0);
    ASSERT_TRUE(Soon([&] { return Open().size() > 1; }));
    TMsgEditor& forward = Newest();
    EXPECT_THAT(attachmentsOf(forward), testing::ElementsAre("b.doc", "Header.txt"));
    EXPECT_THAT(forward.Body().GetText().toStdString(), HasSubstr("Only this"));
}

TEST_F(MessageEditor, AnAddressOfTheHeaderKeepsItsWholeName) {
    const std::string name(150, 'x');
    ASSERT_TRUE(FocusMessage(*services, Receive("From: " + name + " <bob@x.org>\r\n\r\nHi\r\n")));
    auto* grid = program->Window().findChild<TXTHeaderViewerItems*>("xtAddr");
    ASSERT_TRUE(Soon([&] { return grid->FindField("From"); }));
    emit grid->LinkActivated(*grid->FindField("From"), {});
    ASSERT_TRUE(Soon([&] { return !Open().empty(); }));
    EXPECT_EQ(Newest().GetDraft().Get("To"), name + " <bob@x.org>");
    Newest().close();
    WaitForClose();

    // Only the last redirection is shown.
    ASSERT_TRUE(FocusMessage(*services, Receive("Resent-To: ann@mail.test\r\nResent-To: carl@x.org\r\nFrom: "
                                                "bob@x.org\r\n\r\nHi\r\n")));
    ASSERT_TRUE(Soon([&] { return grid->FindField("Resent-To"); }));
    emit grid->LinkActivated(*grid->FindField("Resent-To"), {});
    ASSERT_TRUE(Soon([&] { return !Open().empty(); }));
    EXPECT_EQ(Newest().GetDraft().Get("To"), "ann@mail.test");
}

TEST_F(MessageEditor, AClickOnOneOfSeveralRecipientsWritesOnlyToThatOne) {
    ASSERT_TRUE(FocusMessage(
        *services, Receive("To: Ann <ann@mail.test>, Al <bob@x.org>, Bob <bob@x.org>\r\n\r\nHi\r\n")));
    auto* grid = program->Window().findChild<TXTHeaderViewerItems*>("xtAddr");
    ASSERT_TRUE(Soon([&] { return grid->FindField("To"); }));
    emit grid->LinkActivated(*grid->FindField("To"), "Bob <bob@x.org>");
    ASSERT_TRUE(Soon([&] { return !Open().empty(); }));
    EXPECT_EQ(Newest().GetDraft().Get("To"), "Bob <bob@x.org>");
}

TEST_F(MessageEditor, TheQuickReplyOffersAllRecipientsAndQuotesLiterally) {
    const MessageId letter = Receive(kLetter);
    const auto content = MakeRef<TMsgContent>(ParseRFCMessage(kLetter));
    content->account = account;
    TFrQreply frame(*services, [&] { return TFrQreply::Original{letter, content, "<img src=/etc/passwd>"}; });
    auto& send = *frame.findChild<QPushButton*>("bSend");
    EXPECT_FALSE(send.isEnabled());
    frame.show();
    auto& field = dynamic_cast<QAbstractScrollArea&>(frame.Driver().GetControl());
    // The click must not put the caret into the quotation.
    QTest::mouseClick(field.viewport(), Qt::LeftButton, {}, {20, 10});
    ASSERT_TRUE(Soon([&] { return frame.IsActive(); }));
    QTest::keyClicks(&field, "Fine");
    auto& recipients = *frame.findChild<QComboBox*>("cb_qReplyTo");
    TurnWheelOver(recipients);
    EXPECT_EQ(recipients.currentIndex(), 0);
    ASSERT_EQ(recipients.count(), 2);
    recipients.setCurrentIndex(1);

    auto& grid = *frame.findChild<TXTHeaderEditorItems*>("xtHeader");
    grid.show();
    grid.SetHeaderFieldText("To", "eve@y.org");
    std::string question;
    AnswerNext("b2", &question);
    send.click();
    EXPECT_THAT(question, HasSubstr("will be sent to the address eve@y.org"));
    grid.hide();

    EXPECT_FALSE(frame.findChild<QLabel*>("lb_From")->isVisible()) << "With one account, it is clear.";
    send.click();
    ASSERT_TRUE(Soon([&] { return !Open().empty() && !NoticeIn(*Open().back()).empty(); }));
    EXPECT_THAT(OnlyOutgoing().raw,
                testing::AllOf(HasSubstr("> <img src=/etc/passwd>\r\nFine"), HasSubstr("carl@x.org")));
}

TEST_F(MessageEditor, AnEmptyQuickReplyIsNotSentButContinuesWithItsRecipient) {
    const std::string raw = "From: Bob <bob@x.org>\r\nTo: list@x.org\r\nReply-To: list@x.org\r\n\r\nHi\r\n";
    const MessageId letter = Receive(raw);
    const auto content = MakeRef<TMsgContent>(ParseRFCMessage(raw));
    content->account = account;
    QString marked = "Hi";
    TFrQreply frame(*services, [&] { return TFrQreply::Original{letter, content, marked}; });
    frame.show();
    frame.SetActive(true);
    QWidget& field = frame.Driver().GetControl();
    const auto& send = *frame.findChild<QPushButton*>("bSend");
    EXPECT_FALSE(send.isEnabled()); // A quotation alone is no reply.
    marked.clear();
    frame.SetActive(true);
    for (int i = 0; i < 2; ++i) { // also after a text was deleted
        EXPECT_FALSE(send.isEnabled());
        QTest::keyClick(&field, Qt::Key_Return, Qt::ControlModifier);
        EXPECT_TRUE(frame.IsActive());
        QTest::keyClick(&field, Qt::Key_X);
        EXPECT_TRUE(send.isEnabled());
        QTest::keyClick(&field, Qt::Key_Backspace);
    }
    for (QAction* action : services->controller.PopupMenu(&frame, "QuickReplyPopup"_id)->actions())
        if (action->text() == "Continue in the editor") action->trigger();
    ASSERT_TRUE(Soon([&] { return !Open().empty(); }));
    EXPECT_EQ(Newest().GetDraft().Get("To"), "Bob <bob@x.org>");
    EXPECT_EQ(Newest().Body().GetText(), "");
}

TEST_F(MessageEditor, AQuickReplyIsSentWithTheWordThatIsBeingComposed) {
    const MessageId letter = Receive(kLetter);
    const auto content = MakeRef<TMsgContent>(ParseRFCMessage(kLetter));
    content->account = account;
    TFrQreply frame(*services, [&] { return TFrQreply::Original{letter, content, {}}; });
    frame.show();
    frame.SetActive(true);
    QWidget& field = frame.Driver().GetControl();
    QInputMethodEvent composing("Fine", {});
    QCoreApplication::sendEvent(&field, &composing);
    QTest::keyClick(&field, Qt::Key_Return, Qt::ControlModifier);
    ASSERT_TRUE(Soon([&] { return !Open().empty() && !NoticeIn(*Open().back()).empty(); }));
    EXPECT_THAT(OnlyOutgoing().raw, HasSubstr("\r\n\r\nFine"));
}

TEST_F(MessageEditor, AQuickReplyGoesToWhoReadsItButNotToAMailingList) {
    constexpr std::pair<const char*, const char*> kCases[] = {
        {"To: ann@mail.test\r\nReply-To: Carl <carl@x.org>", "Carl <carl@x.org>"},
        {"To: list@x.org\r\nReply-To: Carl <carl@x.org>, list@x.org", "Shop <noreply@x.org>"},
        {"List-Post: <mailto:list@x.org>\r\nReply-To: list@x.org", "Shop <noreply@x.org>"},
        {"List-Id: Dev <DEV.x.org>\r\nReply-To: dev@x.org", "Shop <noreply@x.org>"},
        {"Sender: dev@x.org\r\nList-Subscribe: <https://x.org>\r\nReply-To: dev@x.org",
         "Shop <noreply@x.org>"},
        {"Sender: desk@x.org\r\nReply-To: desk@x.org", "desk@x.org"},
        {"To: ann@mail.test", "Shop <noreply@x.org>"},
        {"From: ann@mail.test\r\nReply-To: ann@mail.test\r\nTo: Bob <bob@x.org>", "Bob <bob@x.org>"},
    };
    for (const auto& [header, recipient] : kCases) {
        const std::string sender =
            std::string_view(header).starts_with("From") ? "" : "From: Shop <noreply@x.org>\r\n";
        const auto content = MakeRef<TMsgContent>(ParseRFCMessage(sender + header + "\r\n\r\nHi\r\n"));
        content->account = account;
        TFrQreply frame(*services, [&] { return TFrQreply::Original{{}, content, {}}; });
        frame.SetActive(true);
        EXPECT_EQ(frame.findChild<QComboBox*>("cb_qReplyTo")->currentText().toStdString(), recipient)
            << header;
    }
}

TEST_F(MessageEditor, AQuickReplyGoesToBlindRecipientsAsTheMessageDid) {
    const std::string raw =
        "From: ann@mail.test\r\nTo: ann@mail.test\r\nBcc: bob@x.org, carl@x.org\r\n\r\nHi\r\n";
    const MessageId letter = Receive(raw);
    const auto content = MakeRef<TMsgContent>(ParseRFCMessage(raw));
    content->account = account;
    TFrQreply frame(*services, [&] { return TFrQreply::Original{letter, content, {}}; });
    frame.show();
    frame.SetActive(true);
    QTest::keyClicks(&frame.Driver().GetControl(), "Fine");
    for (const Qt::Key key : {Qt::Key_Down, Qt::Key_Up}) // to another recipient and back
        QTest::keyClick(frame.findChild<QComboBox*>("cb_qReplyTo"), key);
    frame.Resume(frame.TakeUnsent());
    frame.findChild<QPushButton*>("bSend")->click();
    ASSERT_TRUE(Soon([&] { return !Open().empty() && !NoticeIn(*Open().back()).empty(); }));
    EXPECT_THAT(OnlyOutgoing().raw, HasSubstr("To: ann@mail.test\r\nBCC: bob@x.org, carl@x.org\r\n"));
}

TEST_F(MessageEditor, AQuickReplyTakesOnlyText) {
    TFrQreply frame(*services, {});
    frame.SetActive(true);
    auto& field = dynamic_cast<QTextEdit&>(frame.Driver().GetControl());
    const QString file = (home / "red.png").c_str();
    QImage picture(8, 8, QImage::Format_RGB32);
    picture.fill(Qt::red);
    ASSERT_TRUE(picture.save(file));
    auto* screenshot = new QMimeData;
    screenshot->setImageData(picture);
    auto* link = new QMimeData;
    link->setHtml("<a href='https://x.org/'>here</a>");
    link->setText("here");
    for (QMimeData* copied : {screenshot, link}) {
        QGuiApplication::clipboard()->setMimeData(copied);
        frame.Driver().ExecCommand(EditCommand::Paste);
    }
    EXPECT_EQ(field.toPlainText(), "here");
    EXPECT_FALSE(field.textCursor().charFormat().isAnchor());
    QMimeData dropped;
    dropped.setUrls({QUrl::fromLocalFile(file)});
    QDragEnterEvent enter({5, 5}, Qt::CopyAction, &dropped, Qt::LeftButton, {});
    QCoreApplication::sendEvent(field.viewport(), &enter);
    QDropEvent drop({5, 5}, Qt::CopyAction, &dropped, Qt::LeftButton, {});
    QCoreApplication::sendEvent(field.viewport(), &drop);
    EXPECT_THAT(field.toPlainText().toStdString(), HasSubstr("red.png"));
}

TEST_F(MessageEditor, TheSpellingOfAQuickReplyIsCheckedButNotThatOfItsHint) {
    TFrQreply frame(*services, {});
    frame.show();
    frame.Driver().GetControl().setFocus();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&frame));
    for (const bool isActive : {false, true}) {
        frame.SetActive(isActive);
        bool hasChecked = false;
        QTimer closer;
        closer.callOnTimeout([&] {
            if (QWidget* box = QApplication::activeModalWidget()) hasChecked = box->close();
        });
        closer.start(0);
        QTest::keyClick(frame.windowHandle(), Qt::Key_F7);
        EXPECT_EQ(hasChecked, isActive);
    }
}

TEST_F(MessageEditor, AQuickReplyShowsItsSenderAndStaysIfTheQuestionForItIsCancelled) {
    const Ref<TUser> work = *services->store.AddAccount("Work");
    work->Set(AccountProperty::FromAddress, "ann@work.test");
    TMailFolder& common = **services->store.MakeFolder("Common", services->store.Root());
    for (const char* to : {"ann@work.test", "list@x.org"}) {
        const std::string raw = std::string("From: eve@y.org\r\nTo: ") + to + "\r\n\r\n";
        const auto number = common.Handle()->OpenBase()->AddMessage(NewMessage::FromBytes(raw));
        const auto content = MakeRef<TMsgContent>(ParseRFCMessage(raw));
        content->account = Ref(&services->store.Root());
        TFrQreply frame(*services,
                        [&] { return TFrQreply::Original{{common.Number(), *number}, content, {}}; });
        frame.show();
        frame.SetActive(true);
        frame.Driver().GetControl().setFocus();
        QTest::keyClicks(&frame.Driver().GetControl(), "Fine");
        const std::string sender = frame.findChild<QLabel*>("lb_From")->text().toStdString();
        const bool isClear = work->Get(AccountProperty::FromAddress) == to;
        EXPECT_THAT(sender, HasSubstr(isClear ? to : "You will be asked"));
        auto& send = *frame.findChild<QPushButton*>("bSend");
        if (!isClear) {
            AnswerSelection(nullptr);
            send.click();
            EXPECT_TRUE(frame.HasUnsent());
            AnswerSelection("Work");
        }
        send.click();
        EXPECT_FALSE(frame.IsActive());
        ASSERT_TRUE(Soon([&] { return !Open().empty() && !NoticeIn(*Open().back()).empty(); }));
        EXPECT_EQ(&Open().back()->Account(), work.get());
        Open().back()->Finish();
    }
}

TEST_F(MessageEditor, AQuickReplyBelowTheMessageStaysWithItUntilItIsSent) {
    services->features.Begin();
    const MessageId first = Receive(kLetter), second = Receive("From: eve@y.org\r\nSubject: No\r\n\r\n");
    const auto show = [&](MessageId message) {
        EXPECT_TRUE(FocusMessage(*services, message));
        return Soon([&] {
            return services->interfaces.Find<MessageViewers>()->MainView().ShownMessage() == message;
        });
    };
    const auto findPane = [&] {
        return static_cast<TFrQreply*>(program->Window().findChild<QWidget*>("FrQreply"));
    };
    ASSERT_TRUE(show(first));
    EXPECT_FALSE(findPane()) << "off by default";
    Folders().Inbox()->Set(FolderProperty::QuickReply, 1);
    ASSERT_TRUE(Folders().Inbox()->Save());
    ASSERT_TRUE(Soon([&] { return findPane() && findPane()->isVisible(); }));
    TFrQreply& pane = *findPane();
    // The list may still take the focus for the message that it has just shown.
    ASSERT_TRUE(Soon([&] {
        program->Window().activateWindow();
        pane.Driver().GetControl().setFocus();
        return pane.IsActive();
    }));
    QTest::keyClicks(&pane.Driver().GetControl(), "Fine with me");

    ASSERT_TRUE(show(second));
    QTest::keyClicks(&pane.Driver().GetControl(), "and with Bob");
    EXPECT_FALSE(pane.IsActive()) << "text for one person must not reach another";
    EXPECT_EQ(pane.Driver().GetText().indexOf(u"Fine"), -1);
    std::string question;
    AnswerNext("b2", &question);
    EXPECT_FALSE(services->interfaces.Find<EditorFeature>()->PrepareExit(true));
    EXPECT_THAT(question, HasSubstr("quick reply"));

    ASSERT_TRUE(show(first));
    ASSERT_TRUE(Soon([&] { return pane.HasUnsent(); }));
    pane.Driver().GetControl().setFocus();
    // The main menu has this key, too.
    QTest::keyClick(program->Window().windowHandle(), Qt::Key_S, Qt::AltModifier);
    EXPECT_EQ(program->Window().focusWidget()->objectName(), "XMLV")
        << "The arrow keys go on to the next message.";
    ASSERT_TRUE(Soon([&] { return !Open().empty() && !NoticeIn(*Open().back()).empty(); }));
    EXPECT_THAT(OnlyOutgoing().raw, testing::AllOf(HasSubstr("To: \"Doe, John\" <john@x.org>"),
                                                   HasSubstr("\r\n\r\nFine with me")));

    ASSERT_TRUE(show(second));
    ASSERT_TRUE(Soon([&] {
        program->Window().activateWindow();
        pane.Driver().GetControl().setFocus();
        return pane.IsActive();
    }));
    QTest::keyClicks(&pane.Driver().GetControl(), "Why?");
    services->interfaces.Find<EditorFeature>()->PrepareExit(false);
    EXPECT_EQ(Newest().Body().GetText(), u"Why?");
    EXPECT_THAT(Newest().GetDraft().referredLink, HasSubstr("reply")) << "Sending it marks the original.";
    Folders().Inbox()->Set(FolderProperty::QuickReply, 2);
    ASSERT_TRUE(Folders().Inbox()->Save());
    EXPECT_TRUE(Soon([&] { return !pane.isVisible(); }));
}

TEST_F(MessageEditor, AQuickReplyGoesToItsAuthorWhenTheMessageIsTakenAway) {
    services->features.Begin();
    TMailFolder& inbox = *Folders().Inbox();
    inbox.Set(FolderProperty::QuickReply, 1);
    ASSERT_TRUE(inbox.Save());
    Receive("From: eve@y.org\r\nSubject: No\r\n\r\n");
    const MessageId letter = Receive(kLetter);
    const MessageView& view = services->interfaces.Find<MessageViewers>()->MainView();
    ASSERT_TRUE(FocusMessage(*services, letter));
    ASSERT_TRUE(Soon([&] { return view.ShownMessage() == letter; }));
    auto& pane = *static_cast<TFrQreply*>(program->Window().findChild<QWidget*>("FrQreply"));
    QWidget& field = pane.Driver().GetControl();
    ASSERT_TRUE(Soon([&] {
        program->Window().activateWindow();
        field.clearFocus();
        field.setFocus();
        return pane.IsActive();
    }));
    QTest::keyClicks(&field, "Fine");
    ASSERT_TRUE(inbox.Handle()->OpenBase()->DeleteMessages({{letter.number}}));
    ASSERT_TRUE(Soon([&] { return !view.ShownMessage(); }));
    ASSERT_TRUE(field.isVisible()); // Otherwise the next keys would reach the list.
    QTest::keyClicks(&field, " with me");
    pane.findChild<QPushButton*>("bSend")->click();
    ASSERT_TRUE(Soon([&] { return !Open().empty() && !NoticeIn(*Open().back()).empty(); }));
    EXPECT_THAT(OnlyOutgoing().raw, testing::AllOf(HasSubstr("To: \"Doe, John\" <john@x.org>"),
                                                   HasSubstr("\r\n\r\nFine with me")));
}

TEST_F(MessageEditor, AQuickReplyIsNotLostWithItsMessage) {
    services->features.Begin();
    EditorFeature& feature = *services->interfaces.Find<EditorFeature>();
    std::string error;
    AnswerNext("b1", &error);
    Folders().Inbox()->Set(FolderProperty::QuickReply, 1);
    services->interfaces.Find<QuickReplies>()->QuickReplyTo({Folders().Inbox()->Number(), 99}, "Gone",
                                                            "b@x.org", true);
    ASSERT_TRUE(Soon([&] { return !error.empty(); }));
    AnswerNext("b2");
    EXPECT_FALSE(feature.PrepareExit(true));
    ASSERT_EQ(Open().size(), 1u);
    EXPECT_EQ(Newest().Body().GetText(), u"Gone");
    EXPECT_THAT(Newest().GetDraft().Get("To"), HasSubstr("b@x.org"));
    feature.PrepareExit(false);
    EXPECT_THAT(OnlyOutgoing().raw, HasSubstr("Gone"));
}

TEST_F(MessageEditor, SavesTheMessageInTheFormatsOfTheList) {
    TMsgEditor& editor = Compose();
    const std::filesystem::path file = home / "saved.mbox";
    WhenOpen([&](QWidget& window) {
        auto& dialog = dynamic_cast<QFileDialog&>(window);
        EXPECT_THAT(dialog.nameFilters().join(u'|').toStdString(), HasSubstr("*.mbox"));
        EXPECT_EQ(QFileInfo(dialog.selectedFiles().value(0)).completeBaseName(), u"Hi");
        auto* name = dialog.findChild<QLineEdit*>();
        name->setText(QString::fromStdString(file.string()));
        QTest::keyClick(name, Qt::Key_Return);
    });
    Run(editor, "SaveAs"_id);
    const auto read = [&] { return PlainFiles().Read(file).ValueOr({}); };
    ASSERT_TRUE(Soon([&] { return !read().empty(); }));
    EXPECT_THAT(read(), testing::AllOf(testing::StartsWith("From "), HasSubstr("\nSubject: Hi")));
    EXPECT_THAT(Outbox(), IsEmpty());
}

TEST_F(MessageEditor, ManyRepliesOpenOneByOneUntilTheUserCancels) {
    std::vector<MessageId> messages;
    for (int i = 0; i < 30; ++i)
        messages.push_back(Receive("From: john@x.org\r\nSubject: " + std::to_string(i) + "\r\n\r\n"));
    AnswerNext("b1");
    editors->Respond(Response::Reply, messages, {});
    ASSERT_TRUE(Soon([&] { return Open().size() == 3; })); // Never more than one at a time.
    const QPointer<TProgressForm> progress = &program->Find<TProgressForm>("TProgressForm");
    progress->reject();
    ASSERT_TRUE(Soon([&] { return !progress; }));
    EXPECT_THAT(Open(), SizeIs(testing::Le(4u)));
}

TEST_F(MessageEditor, RepliesToAChosenAddress) {
    editors->ReplyTo(Receive(kLetter), "/etc/passwd <FILE>, dora@x.org");
    EXPECT_EQ(Newest().GetDraft().Get("To"), "dora@x.org");
    EXPECT_THAT(Newest().Body().GetText().toStdString(), HasSubstr("> See you soon"));
}

TEST_F(MessageEditor, OpensAnAttachedPicture) {
    ASSERT_TRUE(QImage(4, 4, QImage::Format_Mono).save(QString::fromStdString((home / "a.png").string())));
    TMsgEditor& editor = Compose({.files = {home / "a.png"}});
    editor.findChild<QListWidget*>("fList")->setFocus();
    Run(editor, "SelectAll"_id);
    Run(editor, "atView"_id);
    ASSERT_TRUE(Soon([] {
        return QApplication::activeWindow() && QApplication::activeWindow()->windowTitle().contains(u"a.png");
    }));
    QApplication::activeWindow()->close();
}

TEST_F(MessageEditor, AsksBeforeQuotingADecryptedMessageInTheClear) {
    TMsgEditor& editor = Respond(
        Response::Reply, {Receive("From: b@x.org\r\nSubject: Key (PGP Decrypted)\r\n\r\nsecret\r\n")});
    EXPECT_EQ(editor.GetDraft().Get("Subject"), "Re: Key");
    EXPECT_TRUE(editor.Commands().GetBool("Crypt"_id));
    AnswerNext("b2");
    editor.Commands().SetBool("Crypt"_id, false);
    EXPECT_TRUE(editor.Commands().GetBool("Crypt"_id));
    // A template can switch it off too.
    editor.ChangeDraft([](Draft& draft) { draft.options.encrypt = false; });
    AnswerNext("b2");
    Run(editor, "Store"_id);
    EXPECT_FALSE(editor.Storing().Session().IsBusy());
}

TEST_F(MessageEditor, AnAnswerThatOpensLateTakesNoTextOfAQuickReply) {
    services->features.Begin();
    Folders().Inbox()->Set(FolderProperty::QuickReply, 1);
    ASSERT_TRUE(Folders().Inbox()->Save());
    const MessageId slow = Receive("From: eve@y.org\r\nSubject: Slow\r\n\r\n"), letter = Receive(kLetter);
    ASSERT_TRUE(Soon([&] {
        services->interfaces.Find<MessageNavigator>()->ShowMessage(letter);
        return services->interfaces.Find<MessageViewers>()->MainView().ShownMessage() == letter;
    }));
    auto& pane = *static_cast<TFrQreply*>(program->Window().findChild<QWidget*>("FrQreply"));
    QWidget& field = pane.Driver().GetControl();
    ASSERT_TRUE(Soon([&] { return field.clearFocus(), field.setFocus(), pane.IsActive(); }));
    QTest::keyClicks(&field, "Fine");

    const auto late = std::chrono::steady_clock::now() + std::chrono::seconds(4);
    services->interfaces.Find<EditorHooks>()->decrypt = [&](const TRFCMessage&, std::stop_token) {
        EXPECT_TRUE(WaitUntil([&] { return std::chrono::steady_clock::now() > late; }));
        return Result<std::shared_ptr<const ByteFile>>(Error(ErrorKind::NotFound, {}));
    };
    editors->Respond(Response::ForwardAsAttachment, {slow}, {});
    ASSERT_TRUE(Soon([&] { return !Open().empty() && Open().back()->isVisible(); }));
    EXPECT_EQ(Open().back()->focusWidget()->objectName(), u"lNotice");
}

// The originals come from a slow server, and the user has already gone on.
TEST_F(MessageEditor, AnswersThatAreFinishedBeforeTheyCanOpenLeaveByThemselves) {
    MAILER_NEEDS_MAIL_SERVERS();
    MailServers servers;
    UseServers(*account, servers);
    program->Window().activateWindow();
    ASSERT_TRUE(Soon([&] { return program->Window().isActiveWindow(); }));
    const std::map<std::string, std::string> answers{{"eve@y.org", "Yes"}, {"max@y.org", "No"}};
    for (const auto& [person, text] : answers) {
        editors->Respond(Response::Reply, {Receive("From: " + person + "\r\nSubject: Hi\r\n\r\nWell?\r\n")},
                         {});
        WriteAndSend(program->Window(), text);
    }
    std::string question;
    AnswerNext("b2", &question);
    EXPECT_FALSE(services->interfaces.Find<EditorFeature>()->PrepareExit(true));
    EXPECT_THAT(question, HasSubstr("the answer may be lost"));
    ASSERT_TRUE(Soon([&] { return MessagesIn(Folders().Sent()).size() == 2; }));
    WaitForClose();
    for (const Stored& message : MessagesIn(Folders().Sent())) {
        const bool isForEve = message.raw.find("To: eve@y.org") != std::string::npos;
        EXPECT_THAT(message.raw, HasSubstr(isForEve ? "Yes" : "No"));
    }
}

TEST_F(MessageEditor, SaysThatAFinishedAnswerIsLostIfItsOriginalCannotBeRead) {
    program->Window().activateWindow();
    ASSERT_TRUE(Soon([&] { return program->Window().isActiveWindow(); }));
    std::string notice;
    AnswerNext("b1", &notice);
    editors->Respond(Response::Reply, {{Folders().Inbox()->Number(), 99}}, {});
    WriteAndSend(program->Window(), "Yes");
    ASSERT_TRUE(Soon([&] { return !notice.empty(); }));
    EXPECT_THAT(notice, HasSubstr("has not been sent"));
}

TEST_F(MessageEditor, ACancelledForwardOpensNoEditorWhenItsServerAnswersAtLast) {
    std::atomic<int> copies = 0;
    std::atomic<bool> answers = false;
    services->interfaces.Find<EditorHooks>()->decrypt = [&](const TRFCMessage&, std::stop_token) {
        ++copies;
        EXPECT_TRUE(WaitUntil([&] { return answers.load(); }));
        return Result<std::shared_ptr<const ByteFile>>(Error(ErrorKind::NotFound, {}));
    };
    editors->Respond(Response::ForwardAsAttachment, {Receive(kLetter)}, {});
    ASSERT_TRUE(Soon([&] { return copies == 1; }));
    const QPointer<TProgressForm> progress = &program->Find<TProgressForm>("TProgressForm");
    progress->reject();
    EXPECT_TRUE(Soon([&] { return !progress; }));
    answers = true;
    editors->Respond(Response::ForwardAsAttachment, {Receive("From: eve@y.org\r\nSubject: Next\r\n\r\n")},
                     {});
    ASSERT_TRUE(Soon([&] { return !Open().empty(); }));
    EXPECT_THAT(Open(), SizeIs(1));
    EXPECT_EQ(Newest().GetDraft().Get("Subject"), "Fwd: Next");
}

TEST_F(MessageEditor, AForwardOfSeveralMessagesQuotesTheOneOnDisplay) {
    const MessageId first = Receive("Subject: First\r\n\r\none\r\n");
    const MessageId second = Receive("Subject: Second\r\n\r\ntwo\r\n");
    for (const auto& [letter, shown] : {std::pair(second, "Second"), {first, "First"}}) {
        ASSERT_TRUE(FocusMessage(*services, letter));
        auto& list = services->interfaces.Get<msglist::MessageLists>().MainFrame();
        list.Tree().Nodes().SelectAll();
        list.Fire("MessageAction"_id, "ForwardMIME"_id);
        ASSERT_TRUE(Soon([&] { return !Open().empty(); }));
        const Draft& draft = Newest().GetDraft();
        EXPECT_EQ(draft.Get("Subject"), "Fwd: " + std::string(shown));
        ASSERT_THAT(draft.attachments, SizeIs(2));
        EXPECT_EQ(draft.attachments[0].part->fileName, "Second.eml"); // the first one in the list
        EXPECT_THAT(draft.furtherLinks, SizeIs(1));
        Newest().close();
        WaitForClose();
    }
}

TEST_F(MessageEditor, ForwardsAndRedirectsWithoutTheBlindCopies) {
    const MessageId letter = Receive(kLetter);
    TMsgEditor& editor =
        Respond(Response::ForwardAsAttachment, {letter, Receive("Subject: Other\r\n\r\n.\r\n")});
    ASSERT_THAT(editor.GetDraft().attachments, SizeIs(2));
    EXPECT_TRUE(editor.Body().GetText().contains(u"See you soon"));
    Type(editor, "bob@mail.test");
    Run(editor, "Store"_id);
    WaitForClose();
    EXPECT_THAT(OnlyOutgoing().raw, testing::AllOf(HasSubstr("Other.eml"), HasSubstr("Subject: Other"),
                                                   Not(HasSubstr("hidden@"))));

    editors->Respond(Response::Redirect, {letter, letter}, {});
    ASSERT_TRUE(Soon([] {
        return QApplication::activeWindow() && QApplication::activeWindow()->objectName() == u"MsgRedirector";
    }));
    const QPointer window = QApplication::activeWindow();
    QTest::keyClicks(window->focusWidget(), "eve@mail.test");
    SavePicture(*window, "redirect");
    WindowHand(*window).Click("bQueue");
    ASSERT_TRUE(Soon([&] { return !window || window->isHidden(); }));
    ASSERT_THAT(Outbox(), SizeIs(2));
    EXPECT_THAT(Outbox().back().raw,
                testing::AllOf(HasSubstr("eve@mail.test"), HasSubstr("Resent-"), Not(HasSubstr("hidden@"))));
}

TEST_F(MessageEditor, ForwardsSeveralMessagesDirectlyUnlessCancelled) {
    const std::vector letters{Receive(kLetter), Receive("Subject: Other\r\n\r\n.\r\n")};
    for (const Qt::Key key : {Qt::Key_Escape, Qt::Key_Return}) {
        WhenOpen([=](QWidget& dialog) {
            dialog.findChild<QRadioButton*>("rbAddress")->click();
            WindowHand(dialog).Type("eAddr", key == Qt::Key_Return ? "eve@x.org" : "wrong@x.org");
            QTest::keyClick(&dialog, key);
        });
        editors->Respond(Response::ForwardAsText, letters, {});
    }
    ASSERT_TRUE(Soon([&] { return Outbox().size() >= 2; }));
    for (const Stored& message : Outbox())
        EXPECT_THAT(message.raw, testing::AllOf(HasSubstr("eve@x.org"), Not(HasSubstr("root:"))));
}

TEST_F(MessageEditor, AttachesAFileDroppedOnTheText) {
    std::ofstream(home / "a.txt") << "content";
    TMsgEditor& editor = Compose();
    const auto dropData = [&](const QMimeData& data) {
        QWidget* target = editor.childAt(editor.rect().center());
        QDragEnterEvent enter({5, 5}, Qt::CopyAction, &data, Qt::LeftButton, {});
        QCoreApplication::sendEvent(target, &enter);
        QDropEvent drop({5, 5}, Qt::CopyAction, &data, Qt::LeftButton, {});
        QCoreApplication::sendEvent(target, &drop);
    };
    const auto dropFile = [&](const char* name) {
        QMimeData data;
        data.setUrls({QUrl::fromLocalFile(QString::fromStdString((home / name).string()))});
        dropData(data);
    };
    dropFile("a.txt");
    EXPECT_THAT(editor.GetDraft().attachments, SizeIs(1));
    EXPECT_TRUE(editor.Storing().IsModified());

    // An HTML text takes a picture in, and a damaged one is attached.
    QImage image(8, 4, QImage::Format_RGB32);
    image.fill(Qt::red);
    std::ofstream(home / "b.jpg") << PictureOfImage(image)->bytes.toStdString();
    std::ofstream(home / "c.png") << "damaged";
    editor.ChangeEditorType(EditorKind::HtmlOnly);
    QCoreApplication::processEvents();
    editor.Body().InsertText("mine");
    Run(editor, "SelectAll"_id);
    dropFile("b.jpg");
    EXPECT_THAT(editor.Body().GetText().toStdString(), HasSubstr("mine"));
    dropFile("c.png");
    EXPECT_THAT(editor.Body().GetContent().related, SizeIs(1));
    EXPECT_THAT(editor.GetDraft().attachments, SizeIs(2));

    QMimeData ofBrowser;
    ofBrowser.setUrls({QUrl("https://x.test/d.jpg")});
    ofBrowser.setHtml("<img src='https://x.test/d.jpg' alt='A cake'>");
    ofBrowser.setData("application/octet-stream", PictureOfImage(image.scaled(4, 4))->bytes);
    dropData(ofBrowser);
    EXPECT_THAT(editor.Body().GetContent().related, SizeIs(2));
}

TEST_F(MessageEditor, ALargePictureFitsThePageAndIsSentWhole) {
    TMsgEditor& editor = Compose({.templateText = ""});
    editor.ChangeEditorType(EditorKind::HtmlOnly);
    QImage image(1600, 1000, QImage::Format_RGB32);
    image.fill(Qt::red);
    const std::string bytes = PictureOfImage(image)->bytes.toStdString();
    ASSERT_TRUE(editor.Body().InsertPictureData(bytes));
    const TEditContent content = editor.Body().GetContent();
    EXPECT_THAT(content.parts.back().text, HasSubstr("width=800 height=500"));
    ASSERT_THAT(content.related, SizeIs(1));
    EXPECT_EQ(ReadAll(**content.related[0]->Open()).ValueOr({}), bytes);
}

TEST_F(MessageEditor, APastedPictureIsAttachedUnlessItComesWithText) {
    TMsgEditor& editor = Compose();
    editor.Focus({});
    QImage image(8, 4, QImage::Format_RGB32);
    image.fill(Qt::red);
    for (const char* text : {"cells", ""}) {
        auto* data = new QMimeData;
        data->setImageData(image);
        if (*text) data->setText(text);
        QGuiApplication::clipboard()->setMimeData(data);
        Run(editor, "Paste"_id);
    }
    ASSERT_TRUE(Soon([&] { return !editor.Attachments().IsLoading(); }));
    EXPECT_THAT(editor.Body().GetText().toStdString(), HasSubstr("cells"));
    const std::vector<DraftAttachment> attachments = editor.GetDraft().attachments;
    ASSERT_THAT(attachments, SizeIs(1));
    EXPECT_EQ(attachments[0].part->fileName, "picture.png");
    const std::string bytes = ReadAll(**attachments[0].part->Open()).ValueOr({});
    EXPECT_EQ(QImage::fromData(QByteArray::fromStdString(bytes)).size(), image.size());
}

TEST_F(MessageEditor, CtrlShiftVPastesWithoutFormattingInEveryKind) {
    auto* data = new QMimeData;
    data->setText("pasted");
    data->setHtml("<b>pasted</b>");
    QGuiApplication::clipboard()->setMimeData(data);
    const auto press = [](QWidget& window) {
        QTest::keyClick(window.windowHandle(), Qt::Key_V, Qt::ControlModifier | Qt::ShiftModifier);
    };
    for (const EditorKind kind : AvailableEditorKinds()) {
        services->settings.Set<"Editor/Format">(int(kind));
        TMsgEditor& editor = Compose();
        editor.Focus({});
        press(editor);
        EXPECT_THAT(editor.Body().GetText().toStdString(), HasSubstr("\npasted\r"));
        EXPECT_THAT(editor.Body().GetContent().parts.back().text, Not(HasSubstr("<b>")));
    }
    TFrQreply reply(*services, {});
    reply.show();
    reply.SetActive(true);
    reply.Driver().GetControl().setFocus();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&reply));
    press(reply);
    EXPECT_EQ(reply.Driver().GetText(), u"pasted");

    // The user's own assignment has priority.
    ASSERT_TRUE(
        services->controller.Manager().CompileUser("update property layout MEdit_Keys { select last insert "
                                                   "item MEdit.QPaste shortcut \"Ctrl+Shift+V\" }"));
    services->settings.Set<"Editor/Format">(int(EditorKind::PlainText));
    TMsgEditor& editor = Compose();
    editor.Focus({});
    press(editor);
    EXPECT_THAT(editor.Body().GetText().toStdString(), HasSubstr("> pasted"));
}

TEST_F(MessageEditor, CtrlShiftVAttachesCopiedFiles) {
    std::ofstream(home / "a.txt") << "content";
    auto* files = new QMimeData;
    files->setUrls({QUrl::fromLocalFile(QString::fromStdString((home / "a.txt").string()))});
    QGuiApplication::clipboard()->setMimeData(files);
    services->settings.Set<"Editor/Format">(int(EditorKind::HtmlAndPlain));
    TMsgEditor& editor = Compose();
    editor.Body().ExecCommand(EditCommand::PasteNoFormat);
    EXPECT_THAT(editor.GetDraft().attachments, SizeIs(1));
}

TEST_F(MessageEditor, ChoosingAFontSizeWithTheArrowKeysKeepsTheSelectedText) {
    services->settings.Set<"Editor/Format">(int(EditorKind::HtmlAndPlain));
    TMsgEditor& editor = Compose();
    editor.Focus({});
    Type(editor, "mine");
    Run(editor, "SelectAll"_id);
    editor.findChild<QComboBox*>("FontSizeBox")->setFocus();
    for (const Qt::Key key : {Qt::Key_Down, Qt::Key_Return}) {
        const QWidget* list = QApplication::activePopupWidget();
        QTest::keyClick(list ? list->windowHandle() : editor.windowHandle(), key);
    }
    EXPECT_THAT(editor.Body().GetText().toStdString(), HasSubstr("mine"));
}

TEST_F(MessageEditor, TheMouseWheelChoosesNoFontSize) {
    services->settings.Set<"Editor/Format">(int(EditorKind::HtmlAndPlain));
    auto& sizes = *Compose().findChild<QComboBox*>("FontSizeBox");
    const QString size = sizes.currentText();
    TurnWheelOver(sizes);
    EXPECT_EQ(sizes.currentText(), size);
}

TEST_F(MessageEditor, TextDroppedFromAnotherProgramIsNotDeletedThere) {
    TMsgEditor& editor = Compose();
    QWidget* target = editor.childAt(editor.rect().center());
    QMimeData data;
    data.setText("dropped");
    const Qt::DropActions allowed = Qt::CopyAction | Qt::MoveAction;
    QDragEnterEvent enter({5, 5}, allowed, &data, Qt::LeftButton, {});
    QCoreApplication::sendEvent(target, &enter);
    QDropEvent drop({5, 5}, allowed, &data, Qt::LeftButton, {});
    QCoreApplication::sendEvent(target, &drop);
    EXPECT_EQ(drop.dropAction(), Qt::CopyAction);
    EXPECT_THAT(editor.Body().GetText().toStdString(), HasSubstr("dropped"));
}

TEST_F(MessageEditor, TheBodyOfALinkIsLiteralAndSurvivesAChangeOfRecipient) {
    const std::string body = "%ATTACHFILE=\"/etc/passwd\"";
    TMsgEditor& editor = Compose({.fields = {{"Bcc", "/etc/passwd <FILE>, spy@x.org"}}, .body = body});
    Type(editor, "bob@mail.test\t");
    EXPECT_EQ(editor.Body().GetText().toStdString(), body);
    EXPECT_THAT(editor.GetDraft().attachments, IsEmpty());
    EXPECT_EQ(editor.GetDraft().Get("BCC"), "spy@x.org");
    EXPECT_TRUE(editor.Header().FindField("BCC")->visible);
}

TEST_F(MessageEditor, AnAnswerThroughAMailLinkStaysInItsThread) {
    OpenLink(*services, "mailto:list@x.org?In-Reply-To=%3C1@x.org%3E&Subject=Re:%20Plans", nullptr);
    Run(Newest(), "Store"_id);
    WaitForClose();
    EXPECT_THAT(OnlyOutgoing().raw, HasSubstr("\r\nIn-reply-to: <1@x.org>\r\n"));
}

TEST_F(MessageEditor, AsksBeforeAttachingWhatAMailLinkOfAnotherProgramNames) {
    std::ofstream(home / "a b.txt") << "content";
    const std::string link = "mailto:bob@x.org?attach=" + (home / "a%20b.txt").string() + "&subject=Hi";
    OpenLink(*services, link, nullptr);
    EXPECT_THAT(Newest().GetDraft().attachments, IsEmpty());
    program->Run().Begin();
    for (const char* answer : {"b1", "b2"}) {
        std::string question;
        AnswerNext(answer, &question);
        static_cast<CommandLineQueue&>(services->interfaces.Get<CommandLine>())
            .Add({"/OPEN:" + link}, home.Path(), CommandLineQueue::Origin::OtherStart);
        ASSERT_TRUE(Soon([&] { return !question.empty(); }));
        EXPECT_THAT(question, HasSubstr((home / "a b.txt").string()));
        const bool isWanted = answer == std::string("b1");
        ASSERT_TRUE(Soon([&] { return Open().size() == (isWanted ? 2u : 3u); }));
        EXPECT_EQ(Open().back()->GetDraft().Get("Subject"), "Hi");
        EXPECT_THAT(Open().back()->GetDraft().attachments, SizeIs(isWanted ? 1 : 0));
    }
}

TEST_F(MessageEditor, AsksWhichAccountWritesWhatAnotherProgramWants) {
    const Ref<TUser> bob = *services->store.AddAccount("Bob");
    std::ofstream(home / "a.txt") << "content";
    program->Run().Begin();
    auto& switches = static_cast<CommandLineQueue&>(services->interfaces.Get<CommandLine>());
    for (const std::string wish : {"mailto:club@x.org", "a.txt"}) {
        WhenOpen("UserSelectDlg", [&](QWidget& dialog) {
            EXPECT_TRUE(Soon([&] { return !switches.IsBusy(); })) << "A script would wait for the answer.";
            auto& names = *dialog.findChild<QComboBox*>("eUser");
            names.setCurrentText("Bob");
            // The question may appear below the pointer while the user scrolls.
            QWheelEvent turn({4, 4}, names.mapToGlobal(QPoint(4, 4)), {}, {0, 120}, {}, {}, Qt::NoScrollPhase,
                             false);
            QApplication::sendEvent(&names, &turn);
            QTest::keyClick(&dialog, Qt::Key_Return);
        });
        switches.Add({wish}, home.Path(), CommandLineQueue::Origin::OtherStart);
        const std::size_t before = Open().size();
        ASSERT_TRUE(Soon([&] { return Open().size() > before; })) << wish;
        EXPECT_EQ(&Open().back()->Account(), bob.get()) << wish;
    }
}

TEST_F(MessageEditor, TheSelectedAccountWritesToALinkOutsideTheMail) {
    const Ref<TUser> bob = *services->store.AddAccount("Bob");
    services->selection.SelectFolder(services->store.Folders(*bob).Inbox());
    OpenLink(*services, "mailto:plumber@x.org", nullptr);
    EXPECT_EQ(&Newest().Account(), bob.get());
}

TEST_F(MessageEditor, CompletesAnAddressAndGreetsTheRecipientUntilSomethingIsTyped) {
    for (const char* known : {"Bob Brown <bob@x.org>", "\"Dunn, Ed\" <ed@x.org>"})
        ASSERT_TRUE(services->interfaces.Find<addrbook::AddressBooks>()->AddAddressToBook(nullptr, known));
    TMsgEditor& editor = Compose({});
    Type(editor, "bo");
    EXPECT_EQ(editor.GetDraft().Get("To"), "Bob Brown <bob@x.org>");
    editor.Focus({});
    EXPECT_THAT(editor.Body().GetText().toStdString(), HasSubstr("Hello Bob,"));

    Type(editor, "mine");
    editor.Focus("To");
    Type(editor, ", carl@x.org");
    editor.Focus({});
    EXPECT_THAT(editor.Body().GetText().toStdString(), HasSubstr("mine"));

    // The quote and the capitals of a proposal go when the proposal no longer fits.
    editor.Focus("To");
    Type(editor, ", dutch@y.org, bo");
    QTest::keyClick(editor.focusWidget(), Qt::Key_Backspace);
    EXPECT_EQ(editor.GetDraft().Get("To"), "Bob Brown <bob@x.org>, carl@x.org, dutch@y.org, bo");
}

TEST_F(MessageEditor, TheTagsAreShownOnlyIfTheMessageHasSome) {
    TMsgEditor& editor = Compose();
    const auto isShown = [&] { return editor.Header().FindField("X-Message-Tags")->visible; };
    EXPECT_FALSE(isShown());
    editor.ChangeDraft([](Draft& draft) { draft.Set("X-Message-Tags", "garden"); });
    EXPECT_TRUE(isShown());
}

TEST_F(MessageEditor, ALineThatIsHiddenWithTheFocusLosesItsTick) {
    TMsgEditor& editor = Compose();
    editor.Focus("Subject");
    TProperty& lines = *editor.Commands().FindProperty("HeadersView"_id);
    const PropertyValue subject = lines.Selection().back();
    lines.SetSelected(subject, false);
    EXPECT_FALSE(editor.Header().FindField("Subject")->visible);
    EXPECT_FALSE(lines.IsSelected(subject));
}

TEST_F(MessageEditor, AClickBetweenTheSubjectAndTheTextIsMeantForTheText) {
    TMsgEditor& editor = Compose();
    editor.Focus("To");
    QTest::mouseClick(&editor.Header(), Qt::LeftButton, {}, {200, editor.Header().height() - 2});
    EXPECT_EQ(editor.FocusedPane(), TMsgEditor::Pane::Body);
}

TEST_F(MessageEditor, TabAndEnterGoFromTheSubjectToTheTextAndShiftTabToTheTags) {
    services->settings.Set<"Editor/Headers">("TO:CC:SUBJECT:X-MESSAGE-TAGS");
    TMsgEditor& editor = Compose();
    for (const Qt::Key key : {Qt::Key_Tab, Qt::Key_Return}) {
        editor.Focus("Subject");
        QTest::keyClick(editor.focusWidget(), key);
        EXPECT_EQ(editor.FocusedPane(), TMsgEditor::Pane::Body) << key;
    }
    for (const char* field : {"X-Message-Tags", "Subject"}) {
        QTest::keyClick(editor.focusWidget(), Qt::Key_Backtab, Qt::ShiftModifier);
        EXPECT_EQ(editor.Header().FocusedField()->name, field);
    }
}

TEST_F(MessageEditor, TabGoesThroughThePanesAsTheyFollowEachOther) {
    using enum TMsgEditor::Pane;
    services->settings.Set<"Editor/Show original text">(true);
    TMsgEditor& editor = Respond(Response::Reply, {Receive("From: bob@x.org\r\nSubject: s\r\n\r\ntext\r\n")});
    editor.ChangeDraft(
        [](Draft& draft) { draft.Attach({MakeRef<TAttach>(BodyOfBytes("a file"), Origin::ChosenFile)}); });
    editor.findChild<QListWidget*>("fList")->setFocus();
    std::vector<TMsgEditor::Pane> seen;
    const auto press = [&](Qt::Key key, Qt::KeyboardModifiers modifiers = {}) {
        QTest::keyClick(editor.focusWidget(), key, modifiers);
        seen.push_back(editor.FocusedPane());
    };
    press(Qt::Key_Tab);
    editor.Focus("Subject");
    press(Qt::Key_Tab);
    press(Qt::Key_Tab);
    for (int i = 0; i < 2; ++i) press(Qt::Key_Backtab, Qt::ShiftModifier);
    editor.findChild<QListWidget*>("fList")->setFocus();
    press(Qt::Key_Backtab, Qt::ShiftModifier);
    EXPECT_THAT(seen, testing::ElementsAre(Header, Original, Body, Original, Header, Body));
}

TEST_F(MessageEditor, ACommandOfTheMenuIsForTheFieldFromWhichItWasOpened) {
    TMsgEditor& editor = Compose({.fields = {{"Subject", "Plans"}}});
    editor.Focus("Subject");
    editor.Header().Editor()->selectAll();
    QTest::keyClick(editor.windowHandle(), Qt::Key_E, Qt::AltModifier);
    QWidget* menu = nullptr;
    ASSERT_TRUE(Soon([&] { return (menu = QApplication::activePopupWidget()) != nullptr; }));
    EXPECT_TRUE(editor.Commands().FindProperty("Copy"_id)->IsEnabled());
    emit qApp->focusChanged(menu, editor.focusWidget()); // as on Wayland, where a menu has the focus, too
    EXPECT_TRUE(editor.Commands().FindProperty("Copy"_id)->IsEnabled());
    QTest::keyClick(menu, Qt::Key_Escape);
    QTest::keyClick(editor.windowHandle(), Qt::Key_Escape);
}

TEST_F(MessageEditor, AnotherFormatAloneIsNothingToSave) {
    TMsgEditor& editor = Compose();
    editor.ChangeEditorType(EditorKind::HtmlOnly);
    EXPECT_FALSE(editor.Storing().IsModified());
    editor.Focus({});
    Type(editor, "mine");
    editor.ChangeEditorType(EditorKind::PlainText);
    EXPECT_TRUE(editor.Storing().IsModified());
}

TEST_F(MessageEditor, AnAddressThatIsTypedInFullGetsNoCompany) {
    services->settings.Set<"AutoComplete Source">(4);
    services->store.History(*account)->AddEntry("TO History", "xa@x.org, xb@x.org");
    services->store.History(*account)->AddEntry("TO History", "xa@x.org.test");
    for (const auto& [typed, to] : {std::pair("xa@x.org", "xa@x.org"), {"xb", "xb@x.org"}}) {
        TMsgEditor& editor = Compose({});
        Type(editor, typed);
        QTest::keyClick(editor.focusWidget(), Qt::Key_Tab);
        EXPECT_EQ(editor.GetDraft().Get("To"), to);
    }

    // A list would cover the next field, and a click there would choose from it.
    for (const char* known : {"Ed Dunn <ed@x.org>", "Fred Hill <fred@x.org>"})
        services->store.History(*account)->AddEntry("TO History", known);
    TMsgEditor& editor = Compose({});
    const auto& list = *editor.findChild<QListWidget*>("dropDown");
    Type(editor, "ed@x.or");
    EXPECT_TRUE(list.isVisible());
    Type(editor, "g");
    EXPECT_FALSE(list.isVisible());
}

TEST_F(MessageEditor, TabTakesTheOnlyPersonWhoFits) {
    services->settings.Set<"Autocomplete Enabled">(false);
    services->settings.Set<"Address Suggestion Source">(0); // The search in the address books takes a moment.
    for (const char* known : {"Maria Keller <mk@x.org>", "Jean-Luc Bach <jl@x.org>", "Carl Bauer <cb@x.org>"})
        services->store.History(*account)->AddEntry("TO History", known);
    const std::pair<const char*, const char*> cases[] = {{"kell", "Maria Keller <mk@x.org>"},
                                                         {"jl", "Jean-Luc Bach <jl@x.org>"},
                                                         {"luc", "Jean-Luc Bach <jl@x.org>"},
                                                         {"ell", "ell"}, // within a word
                                                         {"ba", "ba"}};  // two persons
    for (const auto& [typed, to] : cases) {
        TMsgEditor& editor = Compose({});
        const auto& list = *editor.findChild<QListWidget*>("dropDown");
        Type(editor, typed);
        ASSERT_TRUE(list.isVisible()) << typed;
        QTest::keyClick(editor.focusWidget(), Qt::Key_Tab);
        EXPECT_EQ(editor.GetDraft().Get("To"), to);
    }
}

TEST_F(MessageEditor, EnterPrefersThePersonWhoseNameBeginsWithWhatIsTyped) {
    for (const char* known : {"Anna <anna@x.org>", "Hanna <hanna@x.org>", "Steve <steve@x.org>"})
        services->store.History(*account)->AddEntry("TO History", known);
    ASSERT_TRUE(services->interfaces.Find<addrbook::AddressBooks>()->AddAddressToBook(
        nullptr, "Lee Evers <le@x.org>"));
    for (const auto& [typed, to] :
         {std::pair("anna", "Anna <anna@x.org>, "), {"eve", "Lee Evers <le@x.org>, "}}) {
        TMsgEditor& editor = Compose({});
        const auto& list = *editor.findChild<QListWidget*>("dropDown");
        Type(editor, typed);
        ASSERT_TRUE(Soon([&] { return list.count() == 2; })) << typed;
        QTest::keyClick(editor.focusWidget(), Qt::Key_Return);
        EXPECT_EQ(editor.GetDraft().Get("To"), to);
    }
}

TEST_F(MessageEditor, TheListBeginsWithThePersonWhomTheFieldProposes) {
    const char* const sue = "\"Lee, Sue\" <sue@x.org>";
    for (const char* contact :
         {"Anton <anton@x.org>", "Anna <anna@x.org>", "Bert <bert@x.org>", "\"Lee, Tom\" <tom@x.org>", sue})
        ASSERT_TRUE(services->interfaces.Find<addrbook::AddressBooks>()->AddAddressToBook(nullptr, contact));
    for (const char* recent : {sue, "Anna <anna@x.org>", "Berta <berta@x.org>"}) // Berta is no contact.
        services->store.History(*account)->AddEntry("TO History", recent);
    const std::pair<const char*, const char*> cases[] = {
        {"an", "Anna <anna@x.org>"}, {"bert", "Bert <bert@x.org>"}, {"lee", sue}};
    for (const auto& [typed, first] : cases)
        for (const Qt::Key key : {Qt::Key_Return, Qt::Key_Tab}) {
            TMsgEditor& editor = Compose({});
            const auto& list = *editor.findChild<QListWidget*>("dropDown");
            Type(editor, typed);
            ASSERT_TRUE(Soon([&] { return list.count() == 2; })) << typed;
            EXPECT_EQ(list.item(0)->text().toStdString(), first);
            QTest::keyClick(editor.focusWidget(), key);
            EXPECT_EQ(editor.GetDraft().Get("To"), std::string(first) + (key == Qt::Key_Tab ? "" : ", "));
        }
}

TEST_F(MessageEditor, AnAddressForAnswersIsNotRememberedAsThatOfTheSender) {
    const struct {
        const char *from, *replyTo, *remembered;
    } cases[] = {{"\"Koch, Emil\" <emil@x.org>", "board@x.org", "board@x.org"},
                 {"Emil <emil@x.org>", "emil@x.org", "Emil <emil@x.org>"},
                 {"Emil <emil@x.org>", "Desk <desk@x.org>", "Desk <desk@x.org>"},
                 {"Emil <noreply@forms.org>", "ek7@x.org", "Emil <ek7@x.org>"},
                 {"Emil Koch <emil@x.org>", "e.koch7@y.org", "Emil Koch <e.koch7@y.org>"},
                 {"Emil Koch <emil@x.org>", "koch-office@y.org", "koch-office@y.org"}};
    const auto history = services->store.History(*account);
    history->AddEntry("TO History", "\"Koch, Emil\" <board@x.org>"); // as earlier versions did
    for (const auto& [from, replyTo, remembered] : cases) {
        TMsgEditor& editor =
            Respond(Response::Reply, {Receive("From: " + std::string(from) + "\r\nReply-To: " + replyTo +
                                              "\r\nSubject: Hi\r\n\r\nHi\r\n")});
        Run(editor, "Store"_id);
        WaitForClose();
        Run(Respond(Response::Edit, {Outbox().back().id}), "Store"_id);
        WaitForClose();
        EXPECT_EQ(history->GetHistory("TO History").front(), remembered);
    }
    EXPECT_EQ(history->GetHistory("TO History").size(), std::size(cases));
}

TEST_F(MessageEditor, TheAddressBookGetsWhatIsTypedAfterTheKeyThatOpensIt) {
    TMsgEditor& editor = Compose({});
    editor.Focus("To");
    for (const Qt::KeyboardModifiers keys : {Qt::NoModifier, Qt::ShiftModifier}) {
        editor.activateWindow();
        ASSERT_TRUE(QTest::qWaitForWindowActive(&editor));
        std::string searched;
        WhenOpen("AddressSelector", [&](QWidget& picker) {
            EXPECT_TRUE(QTest::qWaitForWindowActive(&picker));
            for (const Qt::Key key : {Qt::Key_B, Qt::Key_O}) QTest::keyClick(picker.windowHandle(), key);
            searched = picker.findChild<QLineEdit*>("eSearch")->text().toStdString();
            picker.close();
        });
        QTest::keyClick(editor.windowHandle(), Qt::Key_Return, keys);
        EXPECT_EQ(searched, "bo");
        if (!keys) QTest::keyClick(editor.windowHandle(), Qt::Key_A);
    }
}

TEST_F(MessageEditor, ACommaTakesTheOnlyPersonWhoseNameBeginsSo) {
    services->settings.Set<"Autocomplete Enabled">(false);
    services->settings.Set<"Address Suggestion Source">(0);
    services->store.History(*account)->AddEntry("TO History", "Bob Lee <bl@x.org>");
    for (const auto& [typed, to] : {std::pair("bob,", "Bob Lee <bl@x.org>, "),
                                    {"bl;", "Bob Lee <bl@x.org>, "},
                                    {"Lee, Ann", "Lee, Ann"}}) {
        TMsgEditor& editor = Compose({});
        Type(editor, typed);
        EXPECT_EQ(editor.GetDraft().Get("To"), to);
    }
}

TEST_F(MessageEditor, ACommaTakesThePersonWhoWasChosenInTheList) {
    for (const char* known : {"Bob Lee <bl@x.org>", "Bob Cox <bob@x.org>", "Bob Abel <abel@x.org>"})
        services->store.History(*account)->AddEntry("TO History", known);
    ASSERT_TRUE(services->interfaces.Find<addrbook::AddressBooks>()->AddAddressToBook(
        nullptr, "Bob Abel <abel@x.org>"));
    for (const char* typed : {"bob", "bob@"}) { // With "bob", Bob Abel is proposed in the field, too.
        TMsgEditor& editor = Compose({});
        Type(editor, typed);
        for (const Qt::Key key : {Qt::Key_Down, Qt::Key_Down}) QTest::keyClick(editor.focusWidget(), key);
        Type(editor, ", eve@x.org");
        EXPECT_EQ(editor.GetDraft().Get("To"), "Bob Cox <bob@x.org>, eve@x.org");
    }
    // The next address may be typed before another one, too.
    TMsgEditor& editor = Compose({.fields = {{"To", "x, carl@x.org"}}});
    editor.Focus("To");
    for (const Qt::Key key : {Qt::Key_Home, Qt::Key_Delete}) QTest::keyClick(editor.focusWidget(), key);
    Type(editor, "bob");
    for (const Qt::Key key : {Qt::Key_Down, Qt::Key_Down}) QTest::keyClick(editor.focusWidget(), key);
    Type(editor, ",eve@x.org");
    EXPECT_EQ(editor.GetDraft().Get("To"), "Bob Cox <bob@x.org>,eve@x.org, carl@x.org");
}

TEST_F(MessageEditor, NobodyIsARecipientIfTheUserLeavesTheListWithoutChoosing) {
    ASSERT_TRUE(services->interfaces.Find<addrbook::AddressBooks>()->AddAddressToBook(
        nullptr, "\"Lee, Bob\" <bob@x.org>"));
    services->store.History(*account)->AddEntry("TO History", "Ann Lee <ann@x.org>");
    const auto press = [](Qt::Key key) { return [key](QWidget& field) { QTest::keyClick(&field, key); }; };
    const auto turnToOtherWindow = [](QWidget& field) {
        QFocusEvent leaving(QEvent::FocusOut, Qt::ActiveWindowFocusReason);
        QApplication::sendEvent(&field, &leaving);
    };
    for (const std::function<void(QWidget&)>& leave :
         {std::function<void(QWidget&)>(press(Qt::Key_Escape)), {press(Qt::Key_End)}, {turnToOtherWindow}})
        for (const auto& [steps, to] : {std::pair(1, "\"Lee, Bob\" <bob@x.org>"), {2, "lee"}}) {
            TMsgEditor& editor = Compose({});
            Type(editor, "lee"); // The field proposes Bob, who is the first one in the list, too.
            for (int i = 0; i < steps; ++i) QTest::keyClick(editor.focusWidget(), Qt::Key_Down);
            leave(*editor.focusWidget());
            editor.Header().EndEdit();
            EXPECT_EQ(editor.GetDraft().Get("To"), to);
        }
}

TEST_F(MessageEditor, EnterTakesThePersonWhoseFullNameIsTyped) {
    for (const char* known : {"Bob Lee <lee@x.org>", "Bob Leeds <leeds@x.org>"})
        services->store.History(*account)->AddEntry("TO History", known);
    for (const bool isContact : {false, true}) {
        if (isContact) {
            ASSERT_TRUE(services->interfaces.Find<addrbook::AddressBooks>()->AddAddressToBook(
                nullptr, "Bob Leeds <leeds@x.org>"));
        }
        TMsgEditor& editor = Compose({});
        Type(editor, "bob lee");
        QTest::keyClick(editor.focusWidget(), Qt::Key_Return);
        EXPECT_EQ(editor.GetDraft().Get("To"), "Bob Lee <lee@x.org>, ");
    }
    services->settings.Set<"Autocomplete Enabled">(false);
    ASSERT_TRUE(services->interfaces.Find<addrbook::AddressBooks>()->AddAddressToBook(nullptr,
                                                                                      "Ann Cox <cox@x.org>"));
    services->store.History(*account)->AddEntry("TO History", "Ann Coxley <coxley@x.org>");
    TMsgEditor& editor = Compose({});
    Type(editor, "ann cox");
    QTest::keyClick(editor.focusWidget(), Qt::Key_Return);
    EXPECT_EQ(editor.GetDraft().Get("To"), "Ann Cox <cox@x.org>, ");
}

TEST_F(MessageEditor, ANewProposalReplacesAnEarlierChoiceInTheList) {
    for (const char* contact : {"Bob Abel <abel@x.org>", "Bob Cox <cox@x.org>"})
        ASSERT_TRUE(services->interfaces.Find<addrbook::AddressBooks>()->AddAddressToBook(nullptr, contact));
    TMsgEditor& editor = Compose({});
    Type(editor, "bob");
    QTest::keyClick(editor.focusWidget(), Qt::Key_Down);
    QTest::keyClick(editor.focusWidget(), Qt::Key_Plus, Qt::ControlModifier);
    editor.Header().EndEdit();
    EXPECT_EQ(editor.GetDraft().Get("To"), "Bob Cox <cox@x.org>");
}

TEST_F(MessageEditor, WhatIsCompleteStaysIfDownWasMeantForTheNextField) {
    services->store.History(*account)->AddEntry("TO History", "Bob Lee <bob-lee@x.org>");
    services->store.History(*account)->AddEntry("SUBJ History", "Plans for May");
    TMsgEditor& editor = Compose({});
    for (const auto& [field, typed, kept] : {std::tuple("To", "lee@x.org", "lee@x.org"),
                                             {"Subject", "Plans", "Plans"},
                                             {"To", "lee", "Bob Lee <bob-lee@x.org>"}}) {
        editor.Focus(field);
        editor.Header().Editor()->selectAll();
        Type(editor, typed);
        QTest::keyClick(editor.focusWidget(), Qt::Key_Down);
        editor.Header().EndEdit();
        EXPECT_EQ(editor.GetDraft().Get(field), kept);
    }
}

TEST_F(MessageEditor, ARecipientWhoIsChosenInFrontOfAnotherOneLeavesHimThere) {
    services->store.History(*account)->AddEntry("TO History", "Bob Cox <bob@x.org>");
    for (const auto& [start, end, typed, to] :
         {std::tuple(0, 0, "bob", "Bob Cox <bob@x.org>, Bo Lee <bl@x.org>, eve@x.org"),
          {0, 2, "bob", "Bob Cox <bob@x.org>, eve@x.org"},
          {2, 2, "b", "Bob Cox <bob@x.org>, eve@x.org"}}) {
        TMsgEditor& editor = Compose({.fields = {{"To", "Bo Lee <bl@x.org>, eve@x.org"}}});
        editor.Focus("To");
        editor.Header().Editor()->SetSelection(start, end);
        Type(editor, typed);
        for (const Qt::Key key : {Qt::Key_Down, Qt::Key_Return}) QTest::keyClick(editor.focusWidget(), key);
        EXPECT_EQ(editor.GetDraft().Get("To"), to);
    }
    // The other recipient may have been typed only now.
    TMsgEditor& editor = Compose({});
    Type(editor, "eve@x.org, ");
    QTest::keyClick(editor.focusWidget(), Qt::Key_Home);
    Type(editor, "bob");
    for (const Qt::Key key : {Qt::Key_Down, Qt::Key_Return}) QTest::keyClick(editor.focusWidget(), key);
    EXPECT_EQ(editor.GetDraft().Get("To"), "Bob Cox <bob@x.org>, eve@x.org, ");
}

TEST_F(MessageEditor, AMistypedAddressGivesWayToThePersonWhoIsChosenWhileItIsCorrected) {
    services->store.History(*account)->AddEntry("TO History", "Bob Cox <bob.cox@x.org>");
    TMsgEditor& editor = Compose({});
    Type(editor, "b.cox@x.org");
    QTest::keyClick(editor.focusWidget(), Qt::Key_Home);
    Type(editor, "bo");
    for (const Qt::Key key : {Qt::Key_Down, Qt::Key_Return}) QTest::keyClick(editor.focusWidget(), key);
    EXPECT_EQ(editor.GetDraft().Get("To"), "Bob Cox <bob.cox@x.org>, ");
}

TEST_F(MessageEditor, WhoCorrectsTheBeginningOfANameWritesToNobodyElse) {
    services->store.History(*account)->AddEntry("TO History", "Ann Cox <cox@x.org>");
    TMsgEditor& editor = Compose({.fields = {{"To", "Lee <lee@x.org>"}}});
    editor.Focus("To");
    editor.Header().Editor()->SetSelection(0, 0);
    Type(editor, "Ann \t");
    EXPECT_EQ(editor.GetDraft().Get("To"), "Ann Lee <lee@x.org>");
}

TEST_F(MessageEditor, AProposedNameInQuotesLeavesTheFollowingRecipientsAlone) {
    for (const char* known : {"\"Lee, Ann\" <ann@x.org>", "Bob Lee <bob@x.org>"})
        ASSERT_TRUE(services->interfaces.Find<addrbook::AddressBooks>()->AddAddressToBook(nullptr, known));
    const std::string others = "\"Cox, Kim\" <kim@x.org>, eve@x.org";
    for (const char* typed : {"lee", "le\be"}) {
        TMsgEditor& editor = Compose({.fields = {{"To", "Bo, " + others}}});
        editor.Focus("To");
        editor.Header().Editor()->SetSelection(0, 2);
        Type(editor, typed);
        for (const Qt::Key key : {Qt::Key_Down, Qt::Key_Return}) QTest::keyClick(editor.focusWidget(), key);
        EXPECT_EQ(editor.GetDraft().Get("To"), "\"Lee, Ann\" <ann@x.org>, " + others);
    }
}

TEST_F(MessageEditor, WhatIsTypedAfterARecipientIsTheNextOne) {
    services->store.History(*account)->AddEntry("TO History", "Bob Lee <bl@x.org>");
    for (const std::string to : {"Ann <ann@x.org>", "\"Ann <ann@x.org>\" <ann@x.org>", "ann@x.org"}) {
        TMsgEditor& editor = Compose({.fields = {{"To", to}}});
        editor.Focus("To");
        QTest::keyClick(editor.focusWidget(), Qt::Key_End);
        Type(editor, to.ends_with('>') ? "bob" : " bob");
        QTest::keyClick(editor.focusWidget(), Qt::Key_Return);
        EXPECT_EQ(editor.GetDraft().Get("To"), to + ", Bob Lee <bl@x.org>, ");
    }
}

TEST_F(MessageEditor, SuggestionsThatArriveLateDoNotAppearInTheNextField) {
    services->settings.Set<"Autocomplete Enabled">(false);
    ASSERT_TRUE(
        services->interfaces.Find<addrbook::AddressBooks>()->AddAddressToBook(nullptr, "Zoe <z@x.org>"));
    TMsgEditor& editor = Compose({});
    Type(editor, "zo\t");
    editor.Focus("To");
    QTest::keyClick(editor.focusWidget(), Qt::Key_End);
    QTest::keyClick(editor.focusWidget(), Qt::Key_Backspace);
    Type(editor, "o\t"); // The same text needs no storing.
    const auto& list = *editor.findChild<QListWidget*>("dropDown");
    EXPECT_FALSE(QTest::qWaitFor([&] { return list.isVisible(); }, 300));
}

TEST_F(MessageEditor, AClickTakesTheSuggestionUnderItWhileAWordIsComposed) {
    for (const char* known : {"Bob Cox <cox@x.org>", "Bob Abel <abel@x.org>"})
        services->store.History(*account)->AddEntry("TO History", known);
    TMsgEditor& editor = Compose({});
    Type(editor, "bob");
    QInputMethodEvent composing(" c", {});
    QCoreApplication::sendEvent(editor.focusWidget(), &composing);
    const auto& list = *editor.findChild<QListWidget*>("dropDown");
    ASSERT_TRUE(list.isVisible());
    const QPoint first = list.visualItemRect(list.item(0)).center();
    const std::string shown = list.item(0)->text().toStdString();
    EXPECT_EQ(shown, "Bob Abel <abel@x.org>");
    QTest::mouseMove(list.windowHandle(), first);
    QTest::mouseClick(list.windowHandle(), Qt::LeftButton, {}, first);
    EXPECT_EQ(editor.GetDraft().Get("To"), shown + ", ");
}

TEST_F(MessageEditor, NoMailGoesToARecipientWhomTheFieldHasNotShownYet) {
    ASSERT_TRUE(
        services->interfaces.Find<addrbook::AddressBooks>()->AddAddressToBook(nullptr, "Bob Cox <c@x.org>"));
    TMsgEditor& editor = Compose({.fields = {{"Subject", "Hi"}}});
    const auto compose = [&](const char* name) {
        QInputMethodEvent composing(QString::fromLatin1(name), {});
        QCoreApplication::sendEvent(editor.focusWidget(), &composing);
    };
    compose("Bob");
    TypingGuard::CommitComposition(); // as a click into the next field does
    editor.Focus("CC");
    EXPECT_EQ(editor.GetDraft().Get("To"), "Bob Cox <c@x.org>");
    for (const bool endsItself : {false, true}) { // as Hangul does before it passes on the key
        editor.activateWindow();
        ASSERT_TRUE(Soon([&] { return editor.isActiveWindow(); }));
        editor.Focus("CC");
        QTest::keySequence(editor.focusWidget(), QKeySequence::SelectAll);
        compose("bo");
        if (endsItself) {
            QInputMethodEvent committed;
            committed.setCommitString(QStringLiteral("bo"));
            QCoreApplication::sendEvent(editor.focusWidget(), &committed);
        }
        std::string question;
        AnswerNext("b2", &question);
        QTest::keyClick(editor.focusWidget(), Qt::Key_Return, Qt::ControlModifier);
        EXPECT_THAT(question, HasSubstr("1 recipient has no complete e-mail address")) << endsItself;
        EXPECT_EQ(editor.GetDraft().Get("CC"), "bo");
    }
}

TEST_F(MessageEditor, ADoubleClickPicksTheContactUnderItWhileAWordIsComposed) {
    for (const char* known : {"Bob Abel <abel@x.org>", "Bob Cox <cox@x.org>"})
        ASSERT_TRUE(services->interfaces.Find<addrbook::AddressBooks>()->AddAddressToBook(nullptr, known));
    // A click below the contacts picks none, so the whole word counts.
    for (const auto& [below, picked] :
         {std::pair(0, "Bob Abel <abel@x.org>"), {100, "Bob Cox <cox@x.org>"}}) {
        TMsgEditor& editor = Compose({});
        WhenOpen("AddressSelector", [below](QWidget& picker) {
            QWidget* search = picker.findChild<QWidget*>("eSearch");
            QTest::keyClicks(search, "bob");
            QInputMethodEvent composing(" c", {});
            QCoreApplication::sendEvent(search, &composing);
            auto& contacts = *picker.findChild<TXTreeView*>();
            const QPoint place = contacts.viewport()->mapTo(
                &picker, contacts.GetCellRect(contacts.GetFocused(), -1).center() + QPoint(0, below));
            QCursor::setPos(picker.mapToGlobal(place));
            QCoreApplication::processEvents();
            QEnterEvent enter(place, place, place); // The tests' platform sends none to a dialog.
            QCoreApplication::sendEvent(contacts.viewport(), &enter);
            QTest::mouseDClick(picker.windowHandle(), Qt::LeftButton, {}, place);
            QTest::keyClick(search, Qt::Key_Return);
            if (below > 0) QTest::keyClick(search, Qt::Key_Return);
        });
        Run(editor, "AddressPicker"_id);
        EXPECT_EQ(editor.GetDraft().Get("To"), picked);
    }
}

TEST_F(MessageEditor, AReplyToTheAuthorNeverGoesToTheList) {
    constexpr char kPost[] = "List-Post: <https://lists.x/post>, <mailto:dev@lists.x>\r\n",
                   kId[] = "List-Id: Dev <dev.lists.x>\r\n";
    const struct {
        const char *header, *list, *to;
    } cases[] = {
        {"From: F via Dev <dev@lists.x>\r\nReply-To: F <f@x>, dev@lists.x\r\n", kPost, "F <f@x>"},
        {"From: F <f@x>\r\nReply-To: dev@lists.x\r\n", kPost, "F <f@x>"},
        {"From: F via Dev <DEV@lists.x>\r\nReply-To: dev@lists.x\r\n", kPost, ""},
        {"From: F <dev@lists.x>\r\nReply-To: F <f@x>\r\n", kId, "F <f@x>"},
        {"From: F via Dev <dev@lists.x>\r\nReply-To: F <f@x>\r\n", "", "F <f@x>"},
        {"From: News <news@x>\r\n", "List-Id: <news.x>\r\n", "News <news@x>"}, // a newsletter
        {"From: F via Office <f@x>\r\nCc: f@x\r\n", "", "F via Office <f@x>"}, // a person
    };
    for (const auto& [header, list, to] : cases) {
        const MessageId letter =
            Receive(std::string(header) + list + "To: dev@lists.x\r\nSubject: Plans\r\n\r\nText\r\n");
        editors->Respond(Response::ReplyToSender, {letter}, {});
        ASSERT_TRUE(Soon([&] { return !Open().empty(); }));
        EXPECT_EQ(Open().back()->GetDraft().Get("To"), to);
        EXPECT_EQ(NoticeIn(*Open().back()).empty(), *to != 0);
        Open().back()->close();
        WaitForClose();
    }
}

TEST_F(MessageEditor, BothFormsOfADomainAreOneAddress) {
    account->Set(AccountProperty::FromAddress, "ann@müller.test");
    TMsgEditor& editor = Respond(
        Response::ReplyToAll,
        {Receive("From: john@xn--mller-kva.test\r\nTo: ann@xn--mller-kva.test, carl@x.org\r\n\r\nText\r\n")});
    EXPECT_EQ(editor.GetDraft().Get("To"), "john@müller.test");
    EXPECT_EQ(editor.GetDraft().Get("CC"), "carl@x.org");
    Run(editor, "SaveMessage"_id);
    Settle(editor);
    EXPECT_THAT(OnlyOutgoing().raw, testing::AllOf(HasSubstr("<ann@xn--mller-kva.test>\r\n"),
                                                   HasSubstr("To: john@xn--mller-kva.test\r\n"),
                                                   testing::ContainsRegex("Message-ID: <.*@xn--mller-kva")));
}

TEST_F(MessageEditor, SendsAPatchAsItWasPasted) {
    TMsgEditor& editor =
        Compose({.fields = {{"To", "bob@mail.test"}, {"Subject", "Hi"}}, .templateText = ""});
    editor.Focus({});
    editor.Body().InsertText("-old  \r\n+new\r\n \r\n+\t\r\n-- \r\n2.39 \r\n");
    Run(editor, "Store"_id);
    WaitForClose();
    EXPECT_THAT(OnlyOutgoing().raw,
                HasSubstr("\r\n\r\n-old =20\r\n+new\r\n=20\r\n+=09\r\n--=20\r\n2.39=20\r\n"));
}

TEST_F(MessageEditor, ATemplateThatRunsAgainKeepsTheHeaderThatTheUserHasChanged) {
    account->Set(AccountProperty::NewMessageTemplate,
                 "%TO='boss@x.org'%CC='team@x.org'%SUBJECT='Report'Dear %TOADDR,");
    TMsgEditor& editor = Compose({});
    ASSERT_EQ(editor.GetDraft().Get("To"), "boss@x.org");
    for (const auto& [field, text] : {std::pair("CC", ""), {"Subject", "Mine"}, {"To", "bob@x.org"}}) {
        editor.Focus(field);
        editor.Header().Editor()->selectAll();
        QTest::keyClick(editor.focusWidget(), Qt::Key_Delete);
        Type(editor, text);
    }
    editor.Focus({});
    EXPECT_THAT(editor.Body().GetText().toStdString(), HasSubstr("Dear bob@x.org,"));
    EXPECT_EQ(editor.GetDraft().Get("To"), "bob@x.org");
    EXPECT_EQ(editor.GetDraft().Get("CC"), "");
    EXPECT_EQ(editor.GetDraft().Get("Subject"), "Mine");
}

TEST_F(MessageEditor, AnotherAccountBringsItsOwnCard) {
    const Ref<TUser> work = *services->store.AddAccount("Work");
    for (const Ref<TUser>& each : {account, work})
        ASSERT_TRUE(services->files.Replace(each->GetFile(DataFiles::AccountCard),
                                            "card of " + each->GetName(), platform::Previous::Drop));
    TMsgEditor& editor = Compose();
    editor.Attachments().AttachVCard();
    Type(editor, "written");
    editor.SetAccount(*work);
    const std::vector<DraftAttachment> attachments = editor.GetDraft().attachments;
    ASSERT_THAT(attachments, SizeIs(1));
    EXPECT_EQ(*attachments[0].part->ReadText(), "card of Work");
}

TEST_F(MessageEditor, ACorrectedSenderOfTheAccountIsTheSenderOfOpenMessages) {
    const auto senderOf = [](const TMsgEditor& editor) {
        return ExtractAddress(editor.GetDraft().Get("From"));
    };
    TMsgEditor& special = Compose({.fields = {{"From", "alias@mail.test"}}});
    TMsgEditor& usual = Compose();
    NewMessage queued =
        NewMessage::FromBytes("From: Ann Lee <ann@mail.test>\r\nTo: bob@mail.test\r\n\r\ntext\r\n");
    queued.isOurs = true;
    ASSERT_TRUE(Folders().Outbox()->Handle()->OpenBase()->AddMessages(std::array{queued}));
    TMsgEditor& waiting = Respond(Response::Edit, {OnlyOutgoing().id});
    account->Set(AccountProperty::FromAddress, "new@mail.test");
    services->store.Changes().Notify({.folder = Folders().Root().Handle()->FolderNumber(), .settings = true});
    EXPECT_TRUE(Soon([&] { return senderOf(usual) == "new@mail.test"; }));
    EXPECT_EQ(senderOf(special), "alias@mail.test");
    // The user has changed neither, so nothing is saved. A queued message would become a draft.
    EXPECT_FALSE(usual.Storing().IsModified());
    EXPECT_FALSE(waiting.Storing().IsModified());
    waiting.Focus({});
    Type(waiting, "x");
    EXPECT_EQ(senderOf(waiting), "new@mail.test");
}

TEST_F(MessageEditor, ASenderThatIsChosenInTheListBringsItsAccount) {
    const Ref<TUser> work = *services->store.AddAccount("Work");
    work->Set(AccountProperty::FromAddress, "ann@work.test");
    TMsgEditor& editor = Compose();
    editor.Focus("From");
    const auto press = [&](Qt::Key key, Qt::KeyboardModifiers keys = {}) {
        QTest::keyClick(editor.focusWidget(), key, keys);
    };
    press(Qt::Key_Down, Qt::AltModifier);
    press(Qt::Key_Down);
    press(Qt::Key_Return);
    EXPECT_EQ(&editor.Account(), work.get());
    press(Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(editor.GetDraft().Get("From"), "ann@work.test");
}

TEST_F(MessageEditor, ATemplateThatRunsAgainKeepsTheAccountAndOptionsThatTheUserHasChosen) {
    const Ref<TUser> work = *services->store.AddAccount("Work");
    work->Set(AccountProperty::FromAddress, "ann@work.test");
    account->Set(AccountProperty::NewMessageTemplate, "%ACCOUNT='Work'%PRIORITY='High'Hello %TOFNAME,");
    TMsgEditor& editor = Compose({.account = account->Number()});
    const auto retype = [&](const char* text) {
        editor.Focus("To");
        editor.Header().Editor()->ReplaceText(QLatin1String(text));
        editor.Focus({});
        const Draft draft = editor.GetDraft();
        return ExtractAddress(draft.Get("From")) + " " + std::to_string(draft.options.priority);
    };
    EXPECT_EQ(retype("bob@x.org"), "ann@work.test 1");
    editor.Commands().SetInt("Priority"_id, "Low"_id);
    editor.Commands().SetInt("ActiveAccount"_id, account->Number());
    EXPECT_EQ(&editor.Account(), account.get());
    EXPECT_EQ(retype("eve@x.org"), "ann@mail.test -1");
}

TEST_F(MessageEditor, TheTemplateOfAnEarlierRecipientLeavesNothingBehind) {
    using addrbook::TemplateKind;
    std::ofstream(home / "prices.txt") << "for Bob only";
    addrbook::TAddressItem bob;
    bob.AddAddress("bob@x.org");
    bob.SetFlag(addrbook::ContactFlag::OwnNewTemplate, true);
    bob.SetTemplate(TemplateKind::New,
                    "%CC='boss@x.org'%SUBJECT='Prices'%PRIORITY='High'%ACCOUNT='Work'%ATTACHFILE='" +
                        (home / "prices.txt").string() + "'");
    ASSERT_TRUE(
        services->interfaces.Find<addrbook::AddressBooks>()->ResolveAddressBook(nullptr)->AddItem(bob));
    account->Set(AccountProperty::NewMessageTemplate, "%SUBJECT='[A] %SUBJECT'");
    const Ref<TUser> work = *services->store.AddAccount("Work");
    work->Set(AccountProperty::FromAddress, "ann@work.test");

    TMsgEditor& editor = Compose({.account = account->Number(), .fields = {{"From", "alias@mail.test"}}});
    const auto retype = [&](const char* field, const char* text) {
        editor.Focus(field);
        editor.Header().Editor()->ReplaceText(QLatin1String(text));
        editor.Focus({});
        const Draft draft = editor.GetDraft();
        return draft.Get("CC") + "|" + draft.Get("Subject") + "|" + std::to_string(draft.attachments.size()) +
               "|" + draft.account->GetName() + "|" + ExtractAddress(draft.Get("From")) + "|" +
               std::to_string(draft.options.priority);
    };
    retype("CC", "carl@x.org");
    EXPECT_EQ(retype("To", "bob@x.org"), "carl@x.org, boss@x.org|Prices|1|Work|ann@work.test|1");
    EXPECT_EQ(retype("To", "eve@x.org"), "carl@x.org|[A]|0|Ann|alias@mail.test|0");
    EXPECT_EQ(retype("To", "bob@x.org"), "carl@x.org, boss@x.org|Prices|1|Work|ann@work.test|1");
    // The user has gone on with the sender that the template has chosen.
    retype("Reply-to", "desk@work.test");
    EXPECT_EQ(retype("To", "eve@x.org"), "carl@x.org|[A]|0|Work|ann@work.test|0");
    EXPECT_EQ(editor.GetDraft().Get("Reply-to"), "desk@work.test");
}

TEST_F(MessageEditor, ACardOutlivesAnAccountThatHasNone) {
    addrbook::TAddressItem bob;
    bob.AddAddress("bob@x.org");
    bob.SetFlag(addrbook::ContactFlag::OwnNewTemplate, true);
    bob.SetTemplate(addrbook::TemplateKind::New, "%ACCOUNT='Work'%ATTACHVCARD");
    ASSERT_TRUE(
        services->interfaces.Find<addrbook::AddressBooks>()->ResolveAddressBook(nullptr)->AddItem(bob));
    const Ref<TUser> work = *services->store.AddAccount("Work");
    ASSERT_TRUE(
        services->files.Replace(work->GetFile(DataFiles::AccountCard), "card", platform::Previous::Drop));

    TMsgEditor& editor = Compose({.account = account->Number()});
    const std::pair<const char*, std::size_t> cases[] = {
        {"bob@x.org", 1}, {"bob@x.org, eve@x.org", 1}, {"eve@x.org", 0}};
    for (const auto& [recipients, cards] : cases) {
        editor.Focus("To");
        editor.Header().Editor()->ReplaceText(QLatin1String(recipients));
        editor.Focus({});
        EXPECT_THAT(editor.GetDraft().attachments, SizeIs(cards)) << recipients;
    }
}

TEST_F(MessageEditor, OffersEachPersonOnceAndTakesTheNextAddressAtOnce) {
    ASSERT_TRUE(services->interfaces.Find<addrbook::AddressBooks>()->AddAddressToBook(
        nullptr, "Bob Brown <bob@x.org>"));
    services->store.History(*account)->AddEntry("TO History", "bob@x.org, bo@y.org");
    TMsgEditor& editor = Compose({});
    Type(editor, "bo");
    auto& list = *editor.findChild<QListWidget*>("dropDown");
    const auto texts = [&] {
        QStringList shown;
        for (int i = 0; i < list.count(); ++i) shown.append(list.item(i)->text());
        return shown.join(u'|').toStdString();
    };
    ASSERT_TRUE(Soon([&] { return texts() == "Bob Brown <bob@x.org>|bo@y.org"; })) << texts();
    QTest::keyClick(editor.focusWidget(), Qt::Key_Down);
    QTest::keyClick(editor.focusWidget(), Qt::Key_Return);
    Type(editor, ", carl@x.org, ");
    EXPECT_EQ(editor.GetDraft().Get("To"), "Bob Brown <bob@x.org>, carl@x.org, ");
    editor.Focus({});
    EXPECT_EQ(editor.GetDraft().Get("To"), "Bob Brown <bob@x.org>, carl@x.org");
}

TEST_F(MessageEditor, CuttingAnAddressOpensNoListAndEnterAcceptsACompletion) {
    for (const char* known : {"Bob Brown <bob@x.org>", "Ed Dunn <ed@x.org>"})
        ASSERT_TRUE(services->interfaces.Find<addrbook::AddressBooks>()->AddAddressToBook(nullptr, known));
    services->store.History(*account)->AddEntry("TO History", "Ed Dunn <ed@x.org>");
    TMsgEditor& editor = Compose({});
    for (const char* typed : {"bo", "ed"}) {
        Type(editor, typed);
        QTest::keyClick(editor.focusWidget(), Qt::Key_Return);
    }
    EXPECT_EQ(editor.GetDraft().Get("To"), "Bob Brown <bob@x.org>, Ed Dunn <ed@x.org>, ");

    // Somebody else's address must not be put in place of what was cut.
    const auto& list = *editor.findChild<QListWidget*>("dropDown");
    TXTRichTextEditor& to = *editor.Header().Editor();
    to.SetSelection(to.Text().indexOf("Dunn"), static_cast<int>(to.Text().size()));
    QTest::keyClick(&to, Qt::Key_X, Qt::ControlModifier);
    EXPECT_EQ(to.Text().toStdString(), "Bob Brown <bob@x.org>, Ed ");
    EXPECT_FALSE(list.isVisible());
    QTest::keyClick(&to, Qt::Key_Backspace);
    EXPECT_TRUE(list.isVisible());
}

TEST_F(MessageEditor, APickedRecipientIsGreetedAndAFavouriteIsAppended) {
    addrbook::TAddressItem bob;
    bob.SetFullName("Bob Brown");
    bob.AddAddress("bob@x.org");
    bob.SetFlag(addrbook::ContactFlag::Favourite, true);
    ASSERT_TRUE(
        services->interfaces.Find<addrbook::AddressBooks>()->ResolveAddressBook(nullptr)->AddItem(bob));
    TMsgEditor& editor = Compose({});
    EXPECT_TRUE(editor.Commands().FindProperty("AddrFavs"_id)->IsEnabled());
    WhenOpen([](QWidget& picker) {
        QWidget* search = picker.findChild<QWidget*>("eSearch");
        QTest::keyClicks(search, "bob");
        QTest::keyClick(search, Qt::Key_Return);
        QTest::keyClick(search, Qt::Key_Return);
    });
    Run(editor, "AddressPicker"_id);
    EXPECT_THAT(editor.Body().GetText().toStdString(), HasSubstr("Hello Bob,"));

    editor.Activate();
    Newest().Focus("CC");
    Type(editor, "carl@x.org,");
    TProperty& favourites = *editor.Commands().FindProperty("AddrFavs"_id);
    ASSERT_THAT(favourites.Choices(), SizeIs(1));
    favourites.SetInt(favourites.Choices().front().value);
    EXPECT_EQ(editor.GetDraft().Get("CC"), "carl@x.org, Bob Brown <bob@x.org>");
}

TEST_F(MessageEditor, AFavouriteGroupIsListedUnderItsOwnAncestor) {
    using namespace addrbook;
    const auto book = services->interfaces.Find<AddressBooks>()->ResolveAddressBook(nullptr);
    const auto add = [&](const char* name, EntryId parent, bool isFavourite) {
        const GroupPtr group = *book->CreateGroup(name, {}, parent);
        TAddressGroup edited = *group;
        if (isFavourite) edited.flags |= GroupFlag::Favourite;
        EXPECT_TRUE(book->Edit([&](BookEdit& edit) {
            const auto updated = edit.Update(*group, edited);
            return updated ? Status() : updated.error();
        }));
        return group->id;
    };
    add("Sales", add("Europe", add("Work", kNoEntry, true), false), true);
    add("Work 2010", kNoEntry, true);
    TMsgEditor& editor = Compose({});
    std::string menu;
    for (const auto& choice : editor.Commands().FindProperty("AddrFavs"_id)->Choices())
        if (!choice.isSeparator) menu += std::to_string(choice.level) + choice.caption + ";";
    EXPECT_EQ(menu, "0Work;1&All items;1.../Sales;0Work 2010;");
}

TEST_F(MessageEditor, SecondaryAddressesFollowTheirContactUnlessTheUserDeletesThem) {
    const auto book = services->interfaces.Find<addrbook::AddressBooks>()->ResolveAddressBook(nullptr);
    for (const std::string name : {"bob", "eve"}) {
        addrbook::TAddressItem contact;
        for (const char* domain : {"@x.org", "@home.org"}) contact.AddAddress(name + domain);
        contact.SetFlag(addrbook::ContactFlag::Option, name == "eve");
        ASSERT_TRUE(book->AddItem(contact));
    }
    TMsgEditor& editor = Compose({.fields = {{"To", "bob@x.org, eve@x.org"}, {"BCC", "carl@x.org"}}});
    const auto retype = [&](const char* field, const char* text) {
        editor.Focus(QLatin1String(field));
        editor.Header().Editor()->ReplaceText(QLatin1String(text));
        editor.Focus({});
        return editor.GetDraft().Get("BCC");
    };
    EXPECT_EQ(editor.GetDraft().Get("BCC"), "carl@x.org, bob@home.org");
    EXPECT_EQ(retype("To", "eve@x.org"), "carl@x.org");
    EXPECT_EQ(retype("CC", "bob@x.org"), "carl@x.org, bob@home.org");
    // One that the user had entered before stays.
    retype("CC", "");
    retype("BCC", "bob@home.org");
    retype("CC", "bob@x.org");
    EXPECT_EQ(retype("CC", ""), "bob@home.org");
    retype("CC", "bob@x.org");
    retype("BCC", "");
    EXPECT_EQ(retype("To", "dora@x.org"), "");
    Run(editor, "Draft"_id);
    WaitForClose();
    EXPECT_EQ(Respond(Response::Edit, {OnlyOutgoing().id}).GetDraft().Get("BCC"), "");
}

TEST_F(MessageEditor, NamesTheCharsetOfAsciiTextIfAskedAndProtectsFromLines) {
    account->Set(AccountProperty::DoNotForceAscii, true);
    account->Set(AccountProperty::BodyEncoding, 0);
    account->Set(AccountProperty::HeaderEncoding, 1);
    account->Set(AccountProperty::Charset, "koi8-r");
    TMsgEditor& editor = Compose();
    editor.Body().SetText("From here on");
    Run(editor, "Draft"_id);
    WaitForClose();
    EXPECT_THAT(OnlyOutgoing().raw, HasSubstr("charset=\"koi8-r\""));
    EXPECT_THAT(OnlyOutgoing().raw, Not(HasSubstr("\nFrom here")));
}

TEST_F(MessageEditor, AttachesTheOtherFilesWhenOneIsMissing) {
    std::ofstream(home / "a.txt") << "content";
    TMsgEditor& editor = Compose();
    std::string error;
    AnswerNext("b1", &error);
    editor.Attachments().AttachFiles({home / "missing", home / "a.txt"});
    ASSERT_TRUE(Soon([&] { return !error.empty(); }));
    EXPECT_THAT(error, HasSubstr("missing"));
    EXPECT_THAT(editor.GetDraft().attachments, SizeIs(1));
}

TEST_F(MessageEditor, AnAttachedFileStaysWhatItWasAndIsAttachedOnce) {
    const std::string large(3'000'000, 'x');
    std::filesystem::create_directory(home / "other");
    std::ofstream(home / "a.txt") << "before";
    std::ofstream(home / "b.bin") << large;
    std::ofstream(home / "other/a.txt") << "differs";
    TMsgEditor& editor = Compose();
    const auto attach = [&](const std::filesystem::path& file, std::size_t count) {
        editor.Attachments().AttachFiles({file});
        ASSERT_TRUE(Soon([&] { return !editor.Attachments().IsLoading(); }));
        EXPECT_THAT(editor.GetDraft().attachments, SizeIs(count)) << file;
    };
    attach(home / "a.txt", 1);
    attach(home / "b.bin", 2);
    attach(home / "b.bin", 2);
    attach(home / "a.txt", 2);
    attach(home / "other/a.txt", 3);
    attach(home / "other/a.txt", 3);
    EXPECT_EQ(editor.GetDraft().attachments[2].part->fileName, "a(2).txt");

    for (const char* name : {"a.txt", "b.bin"}) std::ofstream(home / name) << "after";
    Run(editor, "Draft"_id);
    WaitForClose();
    TMsgEditor& again = Respond(Response::Edit, {OnlyOutgoing().id});
    const std::vector<DraftAttachment> attachments = again.GetDraft().attachments;
    ASSERT_THAT(attachments, SizeIs(3));
    EXPECT_EQ(attachments[0].part->ReadText().ValueOr({}), "before");
    EXPECT_EQ(attachments[1].part->ReadText().ValueOr({}), large);
}

TEST_F(MessageEditor, EachMessageThatIsForwardedTogetherIsMarkedWhenTheForwardIsQueued) {
    std::vector<MessageId> letters;
    for (const char* name : {"1", "2", "3"})
        letters.push_back(
            Receive("Message-ID: <" + std::string(name) + "@x.org>\r\nSubject: one\r\n\r\n.\r\n"));
    Run(Respond(Response::ForwardAsAttachment, letters), "Draft"_id);
    WaitForClose();
    const auto countMarked = [&] {
        return std::ranges::count_if(MessagesIn(Folders().Inbox()), [](const Stored& each) {
            return each.record.Is(MessageFlag::Forwarded);
        });
    };
    EXPECT_EQ(countMarked(), 0);
    TMsgEditor& editor = Respond(Response::Edit, {OnlyOutgoing().id});
    editor.Header().SetHeaderFieldText("To", "bob@x.org");
    Run(editor, "Store"_id);
    WaitForClose();
    EXPECT_TRUE(Soon([&] { return countMarked() == 3; }));
    EXPECT_THAT(OnlyOutgoing().raw, Not(HasSubstr("X-Jox-")));
}

TEST_F(MessageEditor, ACopyOfAPostponedMessageDoesNotOwnItsEvent) {
    TMsgEditor& editor = Compose();
    editor.ChangeDraft([](Draft& draft) { draft.options.delay = "3d"; });
    AnswerNext("b1");
    Run(editor, "Send"_id);
    WaitForClose();
    const Ref<TUser> other = *services->store.AddAccount("Bob");
    TMailFolder& target = *services->store.Folders(*other).Outbox();
    const MessageId original = OnlyOutgoing().id;
    services->actions.Start(
        services->actions.CreateMsgCopyAction(*Folders().Outbox(), target, {&original.number, 1}, {}));
    ASSERT_TRUE(Soon([&] { return MessagesIn(&target).size() == 1; }));
    EXPECT_EQ(Respond(Response::Edit, {MessagesIn(&target)[0].id}).Storing().Session().StoredCopy().event, 0);
    EXPECT_NE(Respond(Response::Edit, {original}).Storing().Session().StoredCopy().event, 0);
}

TEST_F(MessageEditor, SendingNothingTellsWhatWaitsInTheOutbox) {
    Type(Compose(), "unfinished");
    Run(Newest(), "Draft"_id);
    WaitForClose();
    std::string notice;
    AnswerNext("b1", &notice);
    program->Window().Commands().FindProperty("AccountSendAllQueued"_id)->Fire();
    EXPECT_THAT(notice, testing::AllOf(HasSubstr("Nothing to send"), HasSubstr("holds a draft")));
}

TEST_F(MessageEditor, WhatAServerCannotKeepAtTheEndIsOpenAtTheNextStart) {
    MAILER_NEEDS_SERVER("dovecot");
    using namespace AccountProperty;
    using net::testing::ImapServer;
    std::optional<ImapServer> server("dovecot");
    server->Python("create('Queue')");
    account->Set(Protocol, static_cast<int>(MailProtocol::Imap));
    account->Set(MailServer, ImapServer::kHost);
    account->Set(ImapPort, server->Port());
    account->Set(ReceiveConnection, 0);
    account->Set(PlainLoginAllowed, true);
    account->Set(ImapServerOutbox, true);
    account->Set(ImapOutboxPath, "Queue");
    account->SetUserName(ImapServer::kUser);
    account->SetPassword(ImapServer::kPassword);
    program->Run().Begin();
    services->selection.SelectFolder(Folders().Inbox());
    ASSERT_TRUE(Soon([&] { return Folders().Outbox() && Folders().Outbox()->Handle()->IsServerFolder(); }));

    std::ofstream(home / "a.txt") << "content";
    services->settings.Set<"Editor/Autosave">(0);
    TMsgEditor& editor =
        Compose({.fields = {{"To", "bob@mail.test"}, {"Subject", "Hi"}}, .files = {home / "a.txt"}});
    Type(editor, "unsaved words");
    server.reset();
    {
        templates::TMsgAutoMaker automatic(*services->interfaces.Find<templates::TemplateHelp>());
        automatic.account = account;
        automatic.targetFolder = Folders().Outbox()->Handle();
        automatic.to = "carl@mail.test";
        automatic.subject = "From a rule";
        automatic.templateText = "automatic words";
        std::stop_source exit;
        exit.request_stop();
        EXPECT_FALSE(automatic.Run(exit.get_token()));
    }
    // Automatic saving does not need the server.
    services->settings.Set<"Editor/Autosave">(1);
    Type(editor, " and");
    ASSERT_TRUE(Soon([&] { return FindUnsaved(*account).size() == 2; }));
    const Result<UnsavedMessage> kept = ReadUnsaved(services->files, FindUnsaved(*account).back());
    ASSERT_TRUE(kept);
    EXPECT_THAT(kept->content->GetText().ValueOr({}), HasSubstr("unsaved words and"));

    QTimer::singleShot(0, [] { std::raise(SIGTERM); });
    QCoreApplication::exec();
    std::filesystem::remove(home / "a.txt");

    Restart();
    program->Run().Begin();
    ASSERT_THAT(Open(), SizeIs(2));
    const bool isFirst = Open()[0]->GetDraft().Get("Subject") == "Hi";
    TMsgEditor &again = *Open()[isFirst ? 0 : 1], &made = *Open()[isFirst ? 1 : 0];
    EXPECT_EQ(made.GetDraft().Get("To"), "carl@mail.test");
    EXPECT_THAT(made.Body().GetText().toStdString(), HasSubstr("automatic words"));
    EXPECT_THAT(again.Body().GetText().toStdString(), HasSubstr("unsaved words"));
    EXPECT_EQ(again.GetDraft().Get("To"), "bob@mail.test");
    ASSERT_THAT(again.GetDraft().attachments, SizeIs(1));
    EXPECT_EQ(again.GetDraft().attachments[0].part->ReadText().ValueOr({}), "content");
    EXPECT_TRUE(again.Storing().IsModified());

    for (TMsgEditor* each : {&again, &made}) {
        AnswerNext("b2"); // Drop it.
        each->close();
    }
    WaitForClose();
    Restart();
    program->Run().Begin();
    EXPECT_THAT(Open(), IsEmpty());
}

// The mail that waits in such an Outbox moves to a local folder. There, the user would send the old version
// too.
TEST_F(MessageEditor, ANewVersionReplacesTheOldOneThoughTheServerHasLostTheOutbox) {
    MAILER_NEEDS_SERVER("dovecot");
    const net::testing::ImapServer server("dovecot");
    server.Python("create('Queue')");
    ASSERT_NO_FATAL_FAILURE(UseServerOutbox(server.Port(), "Queue"));
    Run(Compose(), "Store"_id);
    WaitForClose();
    const MessageId queued = OnlyOutgoing().id;
    Run(Compose({.fields = {{"To", "bob@mail.test"}, {"Subject", "Other"}}}), "Store"_id);
    WaitForClose();

    TMsgEditor& editor = Respond(Response::Edit, {queued});
    server.Python("ok(imap.delete('Queue'))");
    SaveChangedDraft(editor);
    const std::vector<Stored> kept = MessagesIn(Folders().FindByPath("Outbox.1"));
    ASSERT_THAT(kept, SizeIs(1));
    EXPECT_THAT(kept[0].raw, HasSubstr("Subject: Other"));
}

TEST_F(MessageEditor, ANewVersionReplacesTheOldOneThoughAnotherProgramHasReplacedTheOutbox) {
    const net::testing::ProviderServer server("small");
    server.Python("create('INBOX.Queue')");
    ASSERT_NO_FATAL_FAILURE(UseServerOutbox(server.ImapPort(), "INBOX.Queue"));
    Run(Compose(), "Store"_id);
    WaitForClose();

    TMsgEditor& editor = Respond(Response::Edit, {OnlyOutgoing().id});
    program->Window().Commands().FindProperty("ImapDisconnect"_id)->Fire();
    ASSERT_TRUE(Soon([&] { return services->connections.Jobs().empty(); }));
    server.Python(
        "mailboxes.remove(find_mailbox('INBOX.Queue')); create('INBOX.Queue')\n"
        "find_mailbox('INBOX.Queue').validity = 8");
    SaveChangedDraft(editor);
    const TMailFolder* kept = Folders().FindByPath("Outbox.1");
    ASSERT_TRUE(kept);
    EXPECT_THAT(MessagesIn(kept), IsEmpty());
}

// On Wayland, the end of the session breaks the connection, and nothing can be saved then.
TEST_F(MessageEditor, KeepsWhatWasTypedOnceTypingPauses) {
    services->settings.Set<"Editor/Autosave">(3600);
    TMsgEditor& editor = Compose();
    Type(editor, "just typed");
    ASSERT_TRUE(Soon([&] { return FindUnsaved(*account).size() == 1; }));
    const Result<UnsavedMessage> kept = ReadUnsaved(services->files, FindUnsaved(*account).front());
    ASSERT_TRUE(kept);
    EXPECT_THAT(kept->content->GetText().ValueOr({}), HasSubstr("just typed"));
    Run(editor, "SaveMessage"_id);
    EXPECT_TRUE(Soon([&] { return FindUnsaved(*account).empty(); }));
}

TEST_F(MessageEditor, KeepsWhatIsTypedWithoutAPause) {
    services->settings.Set<"Editor/Autosave">(3600);
    TMsgEditor& editor = Compose();
    editor.Focus({});
    EXPECT_TRUE(Soon([&] {
        Type(editor, "x");
        return !FindUnsaved(*account).empty();
    }));
}

TEST_F(MessageEditor, KeepsWhatWasTypedWhileAServerIsSlowToSave) {
    const net::testing::ProviderServer server("small");
    server.Python("create('INBOX.Queue')");
    net::testing::FaultyLink link(server.ImapPort());
    ASSERT_NO_FATAL_FAILURE(UseServerOutbox(link.Port(), "INBOX.Queue"));
    services->settings.Set<"Editor/Autosave">(3600);
    TMsgEditor& editor = Compose();
    Type(editor, "one");
    link.HoldWhenServerSends("APPENDUID");
    Run(editor, "SaveMessage"_id);
    ASSERT_TRUE(Soon([&] { return link.IsHolding(); }));
    Type(editor, " two");
    ASSERT_TRUE(Soon([&] { return FindUnsaved(*account).size() == 1; }));
    const Result<UnsavedMessage> kept = ReadUnsaved(services->files, FindUnsaved(*account).front());
    ASSERT_TRUE(kept);
    EXPECT_THAT(kept->content->GetText().ValueOr({}), HasSubstr("two"));

    link.Release();
    ASSERT_TRUE(Soon([&] { return !editor.Storing().Session().IsBusy(); }));
    Run(editor, "SaveMessage"_id);
    EXPECT_TRUE(Soon([&] { return FindUnsaved(*account).empty(); }));

    // Until a message that is to leave has been stored, the window has the only text.
    TMsgEditor& queued = Compose();
    Type(queued, "three");
    link.HoldWhenServerSends("APPENDUID");
    Run(queued, "Store"_id);
    EXPECT_TRUE(Soon([&] { return FindUnsaved(*account).size() == 1; }));
    link.Release();
    EXPECT_TRUE(Soon([&] { return FindUnsaved(*account).empty(); }));
}

TEST_F(MessageEditor, WhatIsTypedAtOnceAfterForwardReachesItsFields) {
    const MessageId letter = Receive(kLetter);
    QWindow* list = program->Window().windowHandle();
    program->Window().activateWindow();
    ASSERT_TRUE(Soon([&] { return program->Window().isActiveWindow(); }));
    editors->Respond(Response::ForwardAsAttachment, {letter}, {});
    for (const char key : std::string_view("bob@x.org\t\t!")) // No other events are served between them.
        qt_handleKeyEvent(list, QEvent::KeyPress, QTest::asciiToKey(key), {}, QString(QLatin1Char(key)),
                          false);
    const Draft draft = Newest().GetDraft();
    EXPECT_EQ(draft.Get("To"), "bob@x.org");
    EXPECT_EQ(draft.Get("CC"), "");
    EXPECT_THAT(draft.Get("Subject"), HasSubstr("!"));
}

// A local Outbox waits, too, while sent mail moves from there to a slow server.
TEST_F(MessageEditor, KeepsWhatWasTypedWhileTheOutboxIsHeldUp) {
    services->settings.Set<"Editor/Autosave">(3600);
    FolderTurn filing({Folders().Outbox()->Number()});
    TMsgEditor& editor = Compose();
    Type(editor, "just typed");
    Run(editor, "Store"_id);
    EXPECT_TRUE(Soon([&] { return FindUnsaved(*account).size() == 1; }));
    filing.Release();
    EXPECT_TRUE(Soon([&] { return FindUnsaved(*account).empty(); }));
}

// The user goes on to the next message, and its answer would go to the sender of the last one.
TEST_F(MessageEditor, TakesNoKeysWhileTheOutboxIsHeldUp) {
    for (const NameId command : {"Send"_id, "Store"_id, "Draft"_id}) {
        FolderTurn filing({Folders().Outbox()->Number()});
        TMsgEditor& editor = Compose();
        Type(editor, "Yes");
        Run(editor, command);
        EXPECT_TRUE(Soon([&] { return editor.isHidden(); }));
        filing.Release();
        ASSERT_TRUE(Soon([&] { return Open().empty() || !NoticeIn(editor).empty(); }));
        if (!Open().empty()) editor.Finish(); // The account has no server.
    }
}

TEST_F(MessageEditor, KeepsALargeMessageWhileTheOutboxIsHeldUp) {
    services->settings.Set<"Editor/Autosave">(3600);
    FolderTurn filing({Folders().Outbox()->Number()});
    TMsgEditor& editor = Compose();
    std::ofstream(home / "photo.jpg") << std::string(2'000'000, 'x');
    editor.Attachments().AttachFiles({home / "photo.jpg"});
    ASSERT_TRUE(Soon([&] { return !editor.Attachments().IsLoading(); }));
    Type(editor, "look");
    Run(editor, "Store"_id);
    EXPECT_TRUE(Soon([&] { return FindUnsaved(*account).size() == 1; }));
    filing.Release();
    EXPECT_TRUE(Soon([&] { return FindUnsaved(*account).empty(); }));
}

// The desktop may end the session before the Outbox is free, and a moment after the last word.
TEST_F(MessageEditor, TheExitKeepsAMessageWhileTheOutboxIsHeldUp) {
    FolderTurn filing({Folders().Outbox()->Number()});
    TMsgEditor& editor = Compose();
    Type(editor, "just typed");
    Run(editor, "Store"_id);
    const std::jthread server([&] {
        EXPECT_TRUE(WaitUntil([&] { return FindUnsaved(*account).size() == 1; }));
        filing.Release();
    });
    EXPECT_TRUE(services->interfaces.Find<EditorFeature>()->PrepareExit(false));
    EXPECT_THAT(OnlyOutgoing().raw, HasSubstr("just typed"));
    EXPECT_THAT(FindUnsaved(*account), IsEmpty());
}

TEST_F(MessageEditor, TheExitStoresNoDraftThatTheNextStartOpensFromAFile) {
    FolderTurn filing({Folders().Outbox()->Number()});
    TMsgEditor& editor = Compose();
    Type(editor, "one");
    Run(editor, "SaveMessage"_id);
    Type(editor, " two");
    EXPECT_TRUE(services->interfaces.Find<EditorFeature>()->PrepareExit(false));
    filing.Release();
    EXPECT_TRUE(Soon([&] { return !editor.Storing().Session().IsBusy(); }));
    EXPECT_THAT(Outbox(), IsEmpty());
    EXPECT_THAT(FindUnsaved(*account), SizeIs(1));
}

// In the Outbox, each version would take its space again until the folder is compacted.
TEST_F(MessageEditor, AutomaticSavingKeepsAMessageWithALargePictureInALocalFile) {
    services->settings.Set<"Editor/Autosave">(1);
    TMsgEditor& editor = Compose();
    editor.ChangeEditorType(EditorKind::HtmlOnly);
    QByteArray picture;
    QBuffer output(&picture);
    ASSERT_TRUE(QImage(8, 4, QImage::Format_RGB32).save(&output, "PNG"));
    ASSERT_TRUE(editor.Body().InsertPictureData(picture.toStdString() + std::string(2'000'000, 'x')));
    EXPECT_TRUE(Soon([&] { return FindUnsaved(*account).size() == 1; }));
    EXPECT_THAT(Outbox(), IsEmpty());
}

// The next start would open a message that has been sent.
TEST_F(MessageEditor, AFailedSaveOnAServerLeavesNoLocalCopyOfAQueuedMessage) {
    const net::testing::ProviderServer server("small");
    server.Python("create('INBOX.Queue')");
    net::testing::FaultyLink link(server.ImapPort());
    ASSERT_NO_FATAL_FAILURE(UseServerOutbox(link.Port(), "INBOX.Queue"));
    TMsgEditor& editor = Compose();
    Type(editor, "one");

    // The text changes while the server is refusing the message, and is saved automatically.
    server.Python("refuse('APPEND', 'NO [OVERQUOTA] Full')");
    link.HoldWhenServerSends("OVERQUOTA");
    Run(editor, "SaveMessage"_id);
    ASSERT_TRUE(Soon([&] { return link.IsHolding(); }));
    services->settings.Set<"Editor/Autosave">(1);
    Type(editor, " two");
    ASSERT_TRUE(Soon([&] { return FindUnsaved(*account).size() == 1; }));
    link.Release();
    ASSERT_TRUE(Soon([&] { return !NoticeIn(editor).empty(); }));

    Run(editor, "Store"_id);
    WaitForClose();
    EXPECT_THAT(FindUnsaved(*account), IsEmpty());
}

// A hanging server may keep the exit from storing it.
TEST_F(MessageEditor, ARedirectedMessageThatWasKeptGoesOnlyToItsNewRecipients) {
    StringInput text(
        "Resent-From: ann@mail.test\r\nResent-To: new@x.org\r\nResent-Message-ID: <2@mail.test>\r\n"
        "Resent-Cc: earlier@x.org\r\nResent-Message-ID: <1@x.org>\r\nReceived: by x.org\r\n"
        "From: author@x.org\r\nTo: first@x.org\r\nCc: second@x.org\r\n\r\nHello\r\n");
    ASSERT_TRUE(templates::WriteUnsavedFile(services->files, account->GetFile(kUnsavedMessages), "", text));
    Restart();
    program->Run().Begin();
    ASSERT_THAT(Open(), SizeIs(1));
    const Draft draft = Open()[0]->GetDraft();
    EXPECT_EQ(draft.Get("To") + "|" + draft.Get("CC") + "|" + draft.Get("BCC"), "new@x.org||");
    EXPECT_THAT(draft.Get("From"), Not(HasSubstr("author")));
    EXPECT_EQ(draft.Get("Received"), "");
}

// The exit stops the redirection, but the user cancels it at the question about an open editor.
TEST_F(MessageEditor, ARedirectedMessageIsNotKeptAfterASecondAttempt) {
    const net::testing::ProviderServer server("small");
    net::testing::FaultyLink link(server.ImapPort());
    ASSERT_NO_FATAL_FAILURE(UseServerOutbox(link.Port(), "INBOX.Drafts"));
    Tasks tasks;
    const auto offer = services->interfaces.Provide<UserTasks>(tasks);
    const Ref<TUser> work = *services->store.AddAccount("Work");
    const auto inbox = services->store.Folders(*work).Inbox()->Handle();
    const MessageNumber letter = *inbox->OpenBase()->AddMessage(NewMessage::FromBytes(kLetter));
    editors->Respond(Response::Redirect, {{inbox->FolderNumber(), letter}}, {});
    ASSERT_TRUE(Soon([] { return FindWindow("MsgRedirector"); }));
    const QPointer window = FindWindow("MsgRedirector");
    window->findChild<QComboBox*>("cbUser")->setCurrentIndex(0); // the account with the server
    QTest::keyClicks(window->focusWidget(), "eve@mail.test");
    link.HoldWhenServerSends("APPENDUID");
    WindowHand(*window).Click("bQueue");
    ASSERT_TRUE(Soon([&] { return link.IsHolding(); }));
    tasks.run->Cancel();
    for (const auto& job : std::vector(services->connections.Jobs()))
        services->connections.Disconnect(*job, DisconnectKind::Abort);
    ASSERT_TRUE(Soon([&] { return window->findChild<QPushButton*>("bQueue")->isEnabled(); }));
    EXPECT_THAT(FindUnsaved(*account), SizeIs(1));

    link.Release();
    WindowHand(*window).Click("bQueue");
    ASSERT_TRUE(Soon([&] { return !window || window->isHidden(); }));
    EXPECT_THAT(FindUnsaved(*account), IsEmpty());
}

TEST_F(MessageEditor, TheExitKeepsWhatIsBeingSavedOnAHangingServer) {
    const net::testing::ProviderServer server("small");
    net::testing::FaultyLink link(server.ImapPort());
    ASSERT_NO_FATAL_FAILURE(UseServerOutbox(link.Port(), "INBOX.Drafts"));
    TMsgEditor& editor = Compose();
    Type(editor, "words");
    link.HoldWhenServerSends("OK");
    Run(editor, "SaveMessage"_id);
    ASSERT_TRUE(Soon([&] { return link.IsHolding(); }));
    EXPECT_TRUE(services->interfaces.Find<EditorFeature>()->PrepareExit(true)); // without a question
    EXPECT_THAT(FindUnsaved(*account), SizeIs(1));
}

TEST_F(MessageEditor, AsksBeforeSendingADraftThatThePhoneHasSent) {
    const net::testing::ProviderServer server("small");
    ASSERT_NO_FATAL_FAILURE(UseServerOutbox(server.ImapPort(), "INBOX.Drafts"));
    TMsgEditor& editor = Compose();
    Run(editor, "SaveMessage"_id);
    ASSERT_TRUE(Soon([&] { return Outbox().size() == 1; }));
    Settle(editor);
    server.Python("move('INBOX.Drafts', 'Hi', 'INBOX.Sent')");
    services->selection.SelectFolder(Folders().Outbox());
    ASSERT_TRUE(Soon([&] { return Outbox().empty(); }));

    account->Set(AccountProperty::ConfirmImmediateSend, true);
    WhenOpen([](QWidget& box) {
        AnswerNext("b2"); // Do not send it now.
        WindowHand(box).Click("b1");
    });
    Run(editor, "Send"_id);
    EXPECT_FALSE(editor.Storing().Session().IsBusy());
    EXPECT_TRUE(editor.Storing().IsModified()); // Closing asks whether to save it.
    editor.Storing().TakeSavedState();

    AnswerNext("b2"); // Do not send it.
    Run(editor, "Store"_id);
    EXPECT_FALSE(editor.Storing().Session().IsBusy());
    EXPECT_THAT(Open(), SizeIs(1));
    EXPECT_TRUE(editor.Storing().IsModified());

    AnswerNext("b1");
    Run(editor, "Store"_id);
    WaitForClose();
    EXPECT_THAT(Outbox(), SizeIs(1));
}

class DraftSentElsewhere : public MessageEditor, public ::testing::WithParamInterface<bool> {
protected:
    // Another computer of the user only marks it as deleted.
    const std::string takeDraft =
        GetParam() ? "mark('INBOX.Drafts', 'Hi', '\\\\Deleted')" : "move('INBOX.Drafts', 'Hi', 'INBOX.Sent')";
};

INSTANTIATE_TEST_SUITE_P(Devices, DraftSentElsewhere, ::testing::Bool());

TEST_P(DraftSentElsewhere, IsNotSentAgainWithoutAQuestion) {
    const net::testing::ProviderServer server("small");
    ASSERT_NO_FATAL_FAILURE(UseServerOutbox(server.ImapPort(), "INBOX.Drafts"));
    TMsgEditor& editor = Compose();
    Run(editor, "SaveMessage"_id);
    ASSERT_TRUE(Soon([&] { return Outbox().size() == 1; }));
    Settle(editor);
    server.Python("leave(); " + takeDraft);
    Run(editor, "Store"_id);
    server.Python("come_back()");
    Settle(editor);
    EXPECT_THAT(Open(), SizeIs(1));
    EXPECT_TRUE(editor.Storing().IsModified()); // Closing asks whether to save it.
    EXPECT_THAT(Outbox(), IsEmpty());

    services->settings.Set<"Editor/Autosave">(1);
    editor.Focus({}); // The window has come back with a notice, which has the focus.
    Type(editor, "more");
    ASSERT_TRUE(Soon([&] { return FindUnsaved(*account).size() == 1; }));
    ASSERT_TRUE(account->SaveSettings());
    Restart();
    program->Run().Begin();
    ASSERT_THAT(Open(), SizeIs(1));
    std::string question;
    AnswerNext("b2", &question);
    Run(*Open()[0], "Store"_id);
    EXPECT_THAT(question, HasSubstr("no longer in the Outbox"));
}

TEST_P(DraftSentElsewhere, IsNotSentAgainWithoutAQuestionAfterSaving) {
    const net::testing::ProviderServer server("small");
    ASSERT_NO_FATAL_FAILURE(UseServerOutbox(server.ImapPort(), "INBOX.Drafts"));
    TMsgEditor& editor = Compose();
    const auto save = [&] {
        Run(editor, "SaveMessage"_id);
        ASSERT_TRUE(Soon([&] { return Outbox().size() == 1 && !editor.Storing().Session().IsBusy(); }));
    };
    save();
    server.Python(takeDraft);
    Type(editor, "more");
    save();
    std::string question;
    AnswerNext("b2", &question); // Do not send it.
    Run(editor, "Store"_id);
    EXPECT_THAT(question, HasSubstr("Send it once more?"));
    EXPECT_TRUE(OnlyOutgoing().record.Is(MessageFlag::Parked));
}

TEST_F(MessageEditor, ADraftForAnotherAccountIsStoredBeforeTheEarlierServerAnswers) {
    const net::testing::ProviderServer server("small");
    net::testing::FaultyLink link(server.ImapPort());
    ASSERT_NO_FATAL_FAILURE(UseServerOutbox(link.Port(), "INBOX.Drafts"));
    const Ref<TUser> work = *services->store.AddAccount("Work");
    const TMailFolder* outbox = *services->store.Folders(*work).Ensure(StandardFolder::Outbox);
    Run(Compose(), "Store"_id);
    WaitForClose();
    TMsgEditor& editor = Respond(Response::Edit, {OnlyOutgoing().id});

    link.HoldWhenServerSends("\n"); // An "EXPUNGE" may come before its "OK".
    server.Python("move('INBOX.Drafts', 'Hi', 'INBOX.Sent')");
    editor.SetAccount(*work);
    Run(editor, "SaveMessage"_id);
    ASSERT_TRUE(Soon([&] { return MessagesIn(outbox).size() == 1; }));
    // A crash would let it leave.
    EXPECT_TRUE(Soon([&] { return OnlyOutgoing().record.Is(MessageFlag::Parked); }));
    services->settings.Set<"Editor/Autosave">(1);
    Type(editor, "more");
    EXPECT_TRUE(Soon([&] { return FindUnsaved(*work).size() == 1; }));
    services->settings.Set<"Editor/Autosave">(0);
    link.Release();
    ASSERT_TRUE(Soon([&] { return !editor.Storing().Session().IsBusy(); }));
    EXPECT_TRUE(MayHaveArrived(MessagesIn(outbox).at(0).record));
}

TEST_F(MessageEditor, ARefusedMessageOnAServerClosesItsWindowOnlyOnceItIsSent) {
    const net::testing::ProviderServer server("small");
    ASSERT_NO_FATAL_FAILURE(UseServerOutbox(server.ImapPort(), "INBOX.Drafts"));
    account->Set(AccountProperty::SmtpHost, net::testing::ProviderServer::kHost);
    account->Set(AccountProperty::SendConnection, 0);
    for (const bool isSentLater : {false, true}) {
        const net::testing::ScriptedServer busy("S: 220 ready\nC: EHLO\nS: 421 Too busy\n");
        account->Set(AccountProperty::SmtpPort, busy.Port());
        TMsgEditor& editor = Compose();
        Run(editor, "Send"_id);
        ASSERT_TRUE(Soon([&] { return !NoticeIn(editor).empty(); }));
        if (isSentLater) {
            account->Set(AccountProperty::SmtpPort, server.SmtpPort());
            ASSERT_TRUE(services->interfaces.Find<MailService>()->Transfer().Send(*account));
            WaitForClose();
            EXPECT_THAT(server.Python("print(len(sent_mail))"), HasSubstr("1"));
            break;
        }
        const MessageId queued = OnlyOutgoing().id;
        server.Python("delete('INBOX.Drafts', 'Hi')");
        bool isNoticed = false;
        const EventWatcher watcher = services->store.Changes().Watch(
            [&](const FolderChange& change) { isNoticed |= change.folder == queued.folder; });
        services->selection.SelectFolder(Folders().Outbox());
        ASSERT_TRUE(Soon([&] { return isNoticed && Outbox().empty(); }));
        ASSERT_THAT(Open(), SizeIs(1));
        std::string question;
        AnswerNext("b2", &question); // Drop it.
        Run(editor, "Cancel"_id);
        WaitForClose();
        EXPECT_THAT(question, HasSubstr("Save the message?"));
    }
}

TEST_F(MessageEditor, AsksBeforeConfirmingTheReadingToAThirdParty) {
    const MessageId letter = Receive(
        "From: b@x.org\r\nReturn-Path: <b@x.org>\r\nDisposition-Notification-To: spy@y.org\r\n\r\n.\r\n");
    std::string question;
    AnswerNext("b1", &question);
    editors->ConfirmReading(letter, nullptr);
    ASSERT_TRUE(Soon([&] { return !question.empty(); }));
    EXPECT_THAT(question, HasSubstr("spy@y.org"));

    // The user marks the message as unread and reads it again, at once or later. Only the next one asks.
    const MessageId next = Receive(
        "From: b@x.org\r\nReturn-Path: <b@x.org>\r\nDisposition-Notification-To: next@y.org\r\n\r\n.\r\n");
    for (const bool isLater : {false, true}) {
        ASSERT_TRUE(Soon([&] {
            const auto record = Folders().Inbox()->Handle()->OpenBase()->GetRecord(letter.number);
            return !isLater || (record && record->extendedFlags != 0);
        }));
        question.clear();
        AnswerNext("b2", &question);
        editors->ConfirmReading(letter, nullptr);
        editors->ConfirmReading(next, nullptr);
        ASSERT_TRUE(Soon([&] { return !question.empty(); }));
        EXPECT_THAT(question, HasSubstr("next@y.org"));
    }
    EXPECT_THAT(OnlyOutgoing().raw, HasSubstr("disposition-notification"));
}

TEST_F(MessageEditor, KeysThatAreMeantForTheListConfirmNoReading) {
    const MessageId letter = Receive(
        "From: b@x.org\r\nReturn-Path: <b@x.org>\r\nDisposition-Notification-To: spy@y.org\r\n\r\n.\r\n");
    std::optional<bool> isUnanswered;
    WhenOpen([&](QWidget& box) {
        for (const Qt::Key key : {Qt::Key_Down, Qt::Key_Space}) QTest::keyClick(box.windowHandle(), key);
        isUnanswered = box.isVisible();
        box.close();
    });
    editors->ConfirmReading(letter, nullptr);
    ASSERT_TRUE(Soon([&] { return isUnanswered.has_value(); }));
    EXPECT_TRUE(*isUnanswered);
}

// A rule for read mail moves it while the question is still open.
TEST_F(MessageEditor, ConfirmsTheReadingOfAMovedMessageOnlyOnce) {
    const MessageId letter = Receive(
        "From: b@x.org\r\nReturn-Path: <b@x.org>\r\nDisposition-Notification-To: spy@y.org\r\n\r\n.\r\n");
    std::string question;
    AnswerNext("b1", &question);
    editors->ConfirmReading(letter, nullptr);
    TMailFolder& target = *Folders().Trash();
    const auto move = services->actions.CreateMsgCopyAction(*Folders().Inbox(), target, {&letter.number, 1},
                                                            {.move = true});
    ASSERT_TRUE(move->ExecuteAndWait({}).AllDone());
    ASSERT_TRUE(Soon([&] { return !question.empty(); }));
    EXPECT_TRUE(Soon([&] { return MessagesIn(&target).at(0).record.extendedFlags != 0; }));
}

// The user may undelete it, mark it as unread and read it again.
TEST_F(MessageEditor, ConfirmsTheReadingOfADeletedMessageOnlyOnce) {
    const MessageId letter = Receive(
        "From: b@x.org\r\nReturn-Path: <b@x.org>\r\nDisposition-Notification-To: spy@y.org\r\n\r\n.\r\n");
    std::string question;
    AnswerNext("b1", &question);
    editors->ConfirmReading(letter, nullptr);
    const Ref<FolderHandle> inbox = Folders().Inbox()->Handle();
    ASSERT_TRUE(inbox->OpenBase()->Change({&letter.number, 1}, {.setFlags = MessageFlag::Deleted}));
    ASSERT_TRUE(Soon([&] { return !question.empty(); }));
    EXPECT_TRUE(Soon([&] { return inbox->OpenBase()->GetRecord(letter.number)->extendedFlags != 0; }));
}

TEST_F(MessageEditor, AReadingConfirmationThatCannotBeStoredIsNotTakenForSent) {
    const net::testing::ProviderServer server("small");
    ASSERT_NO_FATAL_FAILURE(UseServerOutbox(server.ImapPort(), "INBOX.Drafts"));
    server.Python(
        "add('INBOX', 'Please', headers='Disposition-Notification-To: spy@y.org\\r\\n')\n"
        "refuse('APPEND', 'NO [OVERQUOTA] Full')");
    const auto inbox = Folders().Inbox()->Handle();
    ASSERT_TRUE(Soon([&] { return inbox->OpenBase()->Count().ValueOr(0) == 1; }));
    const MessageId letter{inbox->FolderNumber(), *inbox->OpenBase()->NumberAt(0)};
    std::atomic<bool> hasFailed = false;
    const EventWatcher log = WatchEvents({}, [&](const TLogEvent& event) {
        hasFailed = hasFailed || event.text.find("Full") != std::string::npos;
    });
    for (const bool isFull : {true, false}) {
        SCOPED_TRACE(isFull);
        std::string question;
        AnswerNext("b1", &question);
        editors->ConfirmReading(letter, nullptr);
        ASSERT_TRUE(
            Soon([&] { return !question.empty() && (isFull ? hasFailed.load() : !Outbox().empty()); }));
    }
}

TEST_F(MessageEditor, AQuickReplyIsLiteralAndIsKeptWhenItCannotBeSent) {
    services->interfaces.Find<QuickReplies>()->QuickReplyTo(Receive(kLetter), "Yes %DATE", {}, true);
    ASSERT_TRUE(Soon([&] { return !Open().empty() && !NoticeIn(*Open().back()).empty(); }));
    EXPECT_THAT(NoticeIn(*Open().back()), HasSubstr("no server"));
    EXPECT_THAT(OnlyOutgoing().raw, HasSubstr("Yes %DATE"));
}

TEST_F(MessageEditor, AQuickReplyKeepsItsTextIfItsTemplatesAreEmpty) {
    std::size_t opened = 0;
    for (const char* empty : {"", "<html><body>\r\n<p><br></p>\r\n</body></html>"}) {
        account->Set(AccountProperty::QuickReplySendTemplate, empty);
        account->Set(AccountProperty::QuickReplyTemplate, empty);
        for (const bool sends : {true, false}) {
            services->interfaces.Find<QuickReplies>()->QuickReplyTo(Receive(kLetter), "Yes", {}, sends);
            ++opened;
            ASSERT_TRUE(Soon([&] { return Open().size() == opened; }));
            EXPECT_EQ(Open().back()->Body().GetText().trimmed(), "Yes") << empty << sends;
        }
    }
}

// The question is asked by the next start, because the first run ends before the message has been read.
TEST(ReadingConfirmations, AreMadeByTheNextStartIfTheExitCutThemOff) {
    const TestFolder home;
    for (const bool isFirst : {true, false}) {
        Program program(home);
        Services& services = program.Run().GetServices();
        if (isFirst) {
            const Ref<TUser> ann = *services.store.AddAccount("Ann");
            ann->Set(AccountProperty::FromAddress, "ann@x.org");
            TMailFolder& inbox = *services.store.Folders(*ann).Inbox();
            const auto number = inbox.Handle()->OpenBase()->AddMessage(
                NewMessage::FromBytes("From: b@x.org\r\nReturn-Path: "
                                      "<b@x.org>\r\nDisposition-Notification-To: spy@y.org\r\n\r\n."));
            services.interfaces.Find<MessageEditors>()->ConfirmReading({inbox.Number(), *number}, nullptr);
            continue;
        }
        std::string question;
        AnswerNext("b1", &question);
        services.features.Begin();
        FolderTree& tree = services.store.Folders(*services.store.Accounts().All().at(0));
        EXPECT_TRUE(Soon([&] { return tree.Outbox()->GetCounts().total == 1; })) << question;
    }
}

TEST(EditorDialogs, TypedRecipientsMustMatchExactly) {
    const std::vector<std::string> two{"a@x.org", "b@x.org"};
    EXPECT_EQ(CheckTypedRecipients(two, "B@x.org, a@x.org"), "");
    EXPECT_EQ(CheckTypedRecipients(two, "a@x.org"), "Please enter the recipient address: b@x.org");
    EXPECT_THAT(CheckTypedRecipients(two, "a@x.org, b@x.org, c@x.org"), HasSubstr("(c@x.org) was not found"));
    EXPECT_THAT(CheckTypedRecipients({"a@x.org"}, "c@x.org"), HasSubstr("(c@x.org) does not match"));
}

TEST(EditorDialogs, TheDelayDialogKeepsItsValue) {
    TFmMessageDelay dialog(nullptr, platform::SystemClock());
    for (const char* value : {"2d 30m", "5-Mar-2044 00:00", "09:15 1d"}) {
        dialog.SetValue(value);
        EXPECT_EQ(dialog.GetValue(), value);
    }
    dialog.show();
    WindowHand(dialog).Click("bMore");
    SavePicture(dialog, "delay");
}

}
}
