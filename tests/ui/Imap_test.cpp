#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <QLayout>

#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QProcess>
#include <QProgressBar>
#include <QPushButton>
#include <QRegularExpression>
#include <QTabBar>
#include <QTabWidget>
#include <QTimer>

#include "app/ExitControl.h"
#include "editor/EditorFeature.h"
#include "filters/run/SortingOffices.h"
#include "filters/ui/editor/RuleCreator.h"
#include "imap/folders/TreeSync.h"
#include "imap/ui/FolderManager.h"
#include "msglist/list/MessageListFrame.h"
#include "msglist/list/MessageLists.h"
#include "msglist/selector/NewFolder.h"
#include "settings/account/UserDialog.h"
#include "support/Modal.h"
#include "support/Picture.h"
#include "support/Program.h"
#include "support/net/FaultyLink.h"
#include "support/net/ImapServer.h"
#include "support/net/ProviderServer.h"
#include "tools/SearchParams.h"
#include "tools/ui/finder/SearchForm.h"
#include "tools/ui/properties/FolderEditor.h"
#include "ui/dialogs/ProgressForm.h"
#include "ui/shell/AccountWindows.h"
#include "ui/shell/MessageWindows.h"
#include "ui/shell/Selection.h"
#include "ui/tree/XTreeView.h"
#include "viewer/ViewFrame.h"

namespace mailer::imap {
namespace {

using net::testing::ImapServer;
using ::testing::HasSubstr;
using ::testing::Not;

bool Soon(const std::function<bool()>& condition) { return QTest::qWaitFor(condition, 60'000); }

// Answers the next question with the button of this caption.
void Answer(const QString& caption, bool* wasAsked = nullptr) {
    WhenOpen([=](QWidget& box) {
        if (wasAsked) *wasAsked = true;
        for (auto* button : box.findChildren<QPushButton*>())
            if (button->text().remove(u'&') == caption) return button->click();
        ADD_FAILURE() << "no button " << caption.toStdString();
        box.close();
    });
}

struct ImapWindows : ::testing::Test {
    void SetUp() override {
        MAILER_NEEDS_SERVER("dovecot");
        server.emplace("dovecot");
        server->Python("add('INBOX', 'a', 'b'); create('Work'); create('Work/Old'); imap.create('Spare')");
        ASSERT_TRUE(program.Started());
        services = &program.Run().GetServices();
        account = *services->store.AddAccount("Ann");
        account->Set(AccountProperty::Protocol, static_cast<int>(MailProtocol::Imap));
        account->Set(AccountProperty::MailServer, ImapServer::kHost);
        account->Set(AccountProperty::ImapPort, Port());
        account->Set(AccountProperty::ReceiveConnection, 0);
        account->Set(AccountProperty::PlainLoginAllowed, true);
        account->SetUserName(ImapServer::kUser);
        account->SetPassword(ImapServer::kPassword);
        program.Run().Begin();
        services->selection.SelectFolder(Tree().Inbox());
        ASSERT_TRUE(Soon([&] { return Tree().FindByPath("Work\\Old"); }));
    }

    virtual std::uint16_t Port() { return server->Port(); }
    FolderTree& Tree() { return services->store.Folders(*account); }
    void Fire(NameId command) { program.Window().Commands().FindProperty(command)->Fire(); }
    std::string Subscribed() { return server->Python("print(imap.lsub())"); }

    void OpenManager() {
        Fire("AccountManageImapFolders"_id);
        for (QWidget* window : QApplication::topLevelWidgets())
            if (window->isVisible() && !manager) manager = dynamic_cast<TImapNewFolderManager*>(window);
        ASSERT_TRUE(manager);
        tree = manager->findChild<TXTreeView*>("xtFolders");
        ASSERT_TRUE(IsReady());
    }
    bool IsReady() {
        return Soon([&] { return Button("bNew").isEnabled(); });
    }
    QPushButton& Button(const char* name) { return *manager->findChild<QPushButton*>(name); }
    // Selects the row and returns its subscription, mode and kinds.
    std::string Row(const char* name) {
        std::string cells;
        tree->Nodes().ForEachNode([&](TreeNode node) {
            const auto text = [&](int column) {
                return tree->Columns()
                    .GetText(node, tree->Nodes().GetData(node), tree->Columns().GetColumnKey(column))
                    .toStdString();
            };
            if (text(0) != name) return true;
            tree->SelectNode(node);
            tree->FocusItemNow();
            cells = text(1) + "," + text(2) + "," + text(3) + "," + text(4);
            return false;
        });
        return cells;
    }

    // Searches all folders in the Message Finder and returns the number of hits.
    std::size_t Search(const char* text) {
        QWidget* finder = FindWindow<QWidget>("MessageFinder");
        if (!finder) {
            services->selection.SelectFolder(&Tree().Root());
            services->window.ListCommands().FindProperty("MsgSearch"_id)->Fire();
            finder = FindWindow<QWidget>("MessageFinder");
        }
        auto& form = *static_cast<tools::SearchForm*>(finder->findChild<QSplitter*>("tsSearch"));
        const auto& model = static_cast<msglist::TMessageListFrame*>(
                                finder->findChild<QWidget*>("LFrame")->layout()->itemAt(1)->widget())
                                ->Model();
        finder->findChild<QTabWidget*>("Book")->setCurrentIndex(0);
        form.SetSearchText(text);
        form.FocusText();
        QTest::keyClick(&form, Qt::Key_Return);
        EXPECT_TRUE(Soon([&] { return model.Holder() && model.Holder()->IsFilled(); }));
        return model.Holder()->GetEntries().size();
    }

    std::optional<ImapServer> server;
    TestFolder home;
    Program program{home};
    Services* services = nullptr;
    Ref<TUser> account;
    QPointer<TImapNewFolderManager> manager;
    TXTreeView* tree = nullptr;
};

TEST_F(ImapWindows, TheListFollowsTheServerAndTheSessionRestsQuietly) {
    auto& list = services->interfaces.Find<msglist::MessageLists>()->MainFrame();
    const auto shows = [&](std::size_t count) {
        return Soon([&] { return list.Model().Holder()->GetEntries().size() == count; });
    };
    EXPECT_TRUE(shows(2));
    server->Python("add('INBOX', 'c')");
    EXPECT_TRUE(shows(3));
    EXPECT_TRUE(Soon([&] { return program.Find<QProgressBar>("sbProgress").isHidden(); }));

    Fire("ToggleConnectionCentre"_id);
    QWidget* centre = nullptr;
    for (QWidget* window : QApplication::topLevelWidgets())
        if (window->objectName() == "TConnectMonitor") centre = window;
    ASSERT_TRUE(centre);
    WindowHand(*centre).Click("bDetails");
    const QPointer tasks = centre->findChild<TXTreeView*>("xtTasks");
    ASSERT_TRUE(tasks);
    EXPECT_EQ(centre->findChild<QLabel*>("lbUserServer")->text(), "ann / localhost");
    EXPECT_TRUE(Soon([&] { return tasks->Nodes().RowCount() == 3; }));
    server->Python("add('INBOX', 'd')");
    EXPECT_TRUE(Soon([&] {
        bool isShown = false;
        tasks->Nodes().ForEachNode([&](TreeNode node) {
            const TXTVColumns& columns = tasks->Columns();
            isShown |=
                columns.GetText(node, tasks->Nodes().GetData(node), columns.GetColumnKey(2)) == "Finished";
            return !isShown;
        });
        return isShown;
    }));
    SavePicture(*centre, "imap-monitor");
    Fire("ImapDisconnect"_id);
    EXPECT_TRUE(Soon([&] { return !tasks; }));
}

TEST_F(ImapWindows, TheViewerShowsTheTextAndFetchesAnAttachmentToSaveIt) {
    server->Python(
        "from email.message import EmailMessage; m = EmailMessage(); m['Subject'] = 'big'; "
        "m.set_content('the text'); "
        "m.add_attachment(b'x' * 90000, 'application', 'pdf', filename='a.pdf'); "
        "imap.append('INBOX', None, None, m.as_bytes())");
    ASSERT_TRUE(Soon([&] { return Tree().Inbox()->GetCounts().total == 3; }));
    viewer::TMsgViewFrame& frame = *services->interfaces.Find<viewer::ViewerEnvironment>()->frames.front();
    const MessageId message{Tree().Inbox()->Number(), 3};
    ASSERT_TRUE(FocusMessage(*services, message));
    ASSERT_TRUE(Soon([&] { return frame.ShownMessage() == message; }));
    EXPECT_THAT(frame.ActiveViewer()->GetText(), HasSubstr("the text"));
    ASSERT_EQ(frame.Attachments().size(), 1u);
    EXPECT_TRUE(viewer::IsOnServer(*frame.Content(), *frame.Attachments()[0]));

    std::filesystem::create_directory(home / "saved");
    services->settings.Set<"Last save path">((home / "saved").string());
    WhenOpen([](QWidget& window) { dynamic_cast<QDialog&>(window).accept(); });
    frame.RunAttachAction(viewer::AttachAction::SaveTo, frame.Attachments());
    EXPECT_TRUE(Soon([&] {
        return TAttach::FromFile(home / "saved/a.pdf")->ReadText().ValueOr({}) == std::string(90000, 'x');
    }));
}

TEST_F(ImapWindows, RulesMoveNewMailIntoAFolderThatTheyCreateOnTheServer) {
    auto& offices = *services->interfaces.Find<filters::SortingOffices>();
    std::string_view text =
        "beginFilter\r\nName: r\r\nFilter: 0`4`0`urgent\r\n"
        "MoveMessage AutoFolder folder Work\\5CUrgent\r\nIsActive\r\nendFilter\r\n";
    const auto rule = std::make_shared<filters::TMessageFilter>();
    filters::ReadRuleText(*rule, text, offices.TextContext());
    ASSERT_TRUE(offices.SetFilterList(*account, filters::RuleSetKind::Incoming,
                                      filters::TMsgFilterList({{rule, 0}})));
    ASSERT_TRUE(Soon([&] { return Tree().Inbox()->Get(ImapProperty::LastFilteredUid) == 2; }));
    server->Python("imap.append('INBOX', None, None, text('c', 'urgent')); add('INBOX', 'd')");
    ASSERT_TRUE(Soon([&] { return Tree().Inbox()->Get(ImapProperty::LastFilteredUid) == 4; }));
    EXPECT_EQ(server->Python("show('Work/Urgent')"), "c:");
    EXPECT_TRUE(Soon([&] { return server->Python("show('INBOX')") == "a: b: d:"; }));
}

TEST_F(ImapWindows, AFilterFromAMessageGetsItsFolderOnTheServer) {
    ASSERT_TRUE(Soon([&] { return Tree().Inbox()->GetCounts().total == 2; }));
    const auto create = [&](const char* folder) {
        WhenOpen([folder](QWidget& dialog) {
            dialog.findChild<QLineEdit*>("eFolder")->setText(folder);
            // The dialog stays open if no rule could be saved.
            dialog.findChild<QPushButton*>("bOK")->click();
            static_cast<QDialog&>(dialog).reject();
        });
        return filters::CreateRuleFromMessage(*services, nullptr, {Tree().Inbox()->Number(), 1});
    };
    ASSERT_TRUE(create("Lists\\Bob"));
    EXPECT_EQ(server->Python("show('Lists/Bob')"), "");
    EXPECT_TRUE(Tree().FindByPath("Lists\\Bob")->IsImap());

    // A name that the server refuses.
    WhenOpen([](QWidget& dialog) {
        WhenOpen([](QWidget& error) { error.close(); });
        dialog.findChild<QLineEdit*>("eFolder")->setText(QString(2000, u'x'));
        dialog.findChild<QPushButton*>("bOK")->click();
        static_cast<QDialog&>(dialog).reject();
    });
    auto& offices = *services->interfaces.Find<filters::SortingOffices>();
    EXPECT_FALSE(filters::CreateRuleFromMessage(*services, nullptr, {Tree().Inbox()->Number(), 1}));
    EXPECT_EQ(offices.GetFilterList(*account, filters::RuleSetKind::Incoming).GetCount(), 1u);
}

TEST_F(ImapWindows, ASearchFolderAsksTheServer) {
    server->Python("imap.append('Work/Old', None, None, text('tea', 'urgent')); add('Work/Old', 'other')");
    for (const auto& [text, found] : {std::pair("&\r\n01:urgent", 1u)}) {
        WhenOpen([](QWidget& dialog) { WindowHand(dialog).Click("bOK"); });
        TMailFolder* folder =
            tools::EditNewFolder(*services, nullptr, Tree().Root(),
                                 {.isVirtual = true,
                                  .condition = tools::ConditionOfSearch({.searchText = text}),
                                  .sources = {Tree().FindByPath("Work\\Old")}});
        ASSERT_TRUE(folder);
        services->selection.SelectFolder(folder);
        const auto& model = services->interfaces.Find<msglist::MessageLists>()->MainFrame().Model();
        EXPECT_TRUE(Soon([&] {
            return model.Holder()->GetFolder() == folder && model.Holder()->GetEntries().size() == found &&
                   model.Holder()->IsFilled() && !model.Holder()->LoadError() &&
                   Tree().FindByPath("Work\\Old")->GetCounts().total == 2;
        })) << text;
    }
}

// The account gets another server, and its mail is kept in common folders.
struct ServerChange : ImapWindows {
    static constexpr const char *kYes = "b1", *kNo = "b2";

    std::uint16_t Port() override { return link.emplace(server->Port()).Port(); }

    // A new session gives up at once if it cannot log in.
    void LoseServer() {
        Fire("ImapDisconnect"_id);
        ASSERT_TRUE(Soon([&] { return services->connections.Jobs().empty(); }));
        link->CutAfter(1);
    }

    // Goes on with another account.
    void UseProvider(const net::testing::ProviderServer& provider) {
        account = *services->store.AddAccount("Eve", MailProtocol::Imap);
        account->Set(AccountProperty::MailServer, provider.kHost);
        account->Set(AccountProperty::ImapPort, provider.ImapPort());
        account->Set(AccountProperty::ReceiveConnection, 0);
        account->Set(AccountProperty::PlainLoginAllowed, true);
        account->SetUserName("eve");
        account->SetPassword("secret");
    }

    // Returns the subjects in a common folder, or "-" if there is none.
    std::string Copies(const char* path) {
        const TMailFolder* folder = services->store.Folders(services->store.Root()).FindByPath(path);
        if (!folder) return "-";
        std::string subjects;
        EXPECT_TRUE(folder->Handle()->OpenBase()->ForEach({}, [&](const MessageRow& row) {
            EXPECT_THAT(folder->Handle()->OpenBase()->FindBody(row.Record().number)->Bytes().ValueOr(""),
                        HasSubstr("Hello"));
            subjects += row.Display(MessageField::RawSubject);
            return true;
        }));
        return subjects;
    }

    // Changes the server with the preset answer. Returns the question about what could not be copied, which
    // gets this answer.
    std::string Change(const char* newServer, const char* answer) {
        TUserDialog dialog(
            {services->store, services->settings, services->connections, services->interfaces, {}, services},
            *account, nullptr);
        dialog.show();
        dialog.ShowPage("tsTransport")->Get<QLineEdit>("ePop").setText(newServer);
        WhenOpen("OldServerMail", [](QWidget& question) { WindowHand(question).Click("b1"); });
        dialog.accept();
        EXPECT_TRUE(dialog.isVisible());
        dialog.close(); // The window manager may ask for this at any time.
        EXPECT_TRUE(dialog.isVisible());
        std::string question;
        QTimer reader;
        QObject::connect(&reader, &QTimer::timeout, [&] {
            if (auto* progress = dialog.findChild<TProgressForm*>(); progress && link->IsHolding())
                progress->reject();
            auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget());
            if (!box) return;
            question += box->text().toStdString();
            EXPECT_EQ(box->defaultButton()->objectName(), kNo);
            WindowHand(*box).Click(answer);
        });
        reader.start(10);
        EXPECT_TRUE(Soon([&] { return dialog.isEnabled() || !dialog.isVisible(); }));
        const bool isChanged = account->Get(AccountProperty::MailServer) == newServer;
        EXPECT_EQ(dialog.isVisible(), !isChanged);
        return question;
    }

    // Returns whether this folder appears, and that many messages in the Inbox.
    bool ListFolders(const net::testing::ProviderServer& provider, const char* folder, int inInbox) {
        UseProvider(provider);
        services->selection.SelectFolder(Tree().Inbox());
        return Soon(
            [&] { return FindImapFolder(Tree(), folder) && Tree().Inbox()->GetCounts().total == inInbox; });
    }

    // Has the phone run this code, the lines of a function in Python, each time a message is fetched.
    static void WhileFetching(const net::testing::ProviderServer& provider, const std::string& code) {
        provider.Python("fetch = Session.do_fetch\ndef act_and_fetch(self, words, by_uid):" + code +
                        "\n    return fetch(self, words, by_uid)\nSession.do_fetch = act_and_fetch");
    }

    std::optional<net::testing::FaultyLink> link;
};

TEST_F(ServerChange, AForwardAsTextHasItsFilesOrIsRefused) {
    server->Python(
        "from email.message import EmailMessage; m = EmailMessage(); m.set_content('the text'); "
        "m.add_attachment(b'x' * 90000, 'application', 'pdf', filename='a.pdf'); "
        "imap.append('INBOX', None, None, m.as_bytes()); imap.append('INBOX', None, None, m.as_bytes())");
    ASSERT_TRUE(Soon([&] { return Tree().Inbox()->GetCounts().total == 4; }));
    const auto forward = [&](MessageNumber number) {
        services->interfaces.Get<MessageEditors>().Respond(MessageEditors::Response::ForwardAsText,
                                                           {{Tree().Inbox()->Number(), number}}, {});
    };
    const auto& open = services->interfaces.Get<editor::EditorFeature>().OpenEditorList();
    program.Window().activateWindow();
    ASSERT_TRUE(Soon([&] { return program.Window().isActiveWindow(); }));
    forward(3);
    QTest::keyClick(program.Window().windowHandle(), Qt::Key_B); // It waits for the editor.
    ASSERT_TRUE(Soon([&] { return open.size() == 1; }));
    EXPECT_EQ(open.front().window->GetDraft().Get("To"), "b");
    LoseServer();
    EXPECT_EQ(open.front().window->GetDraft().attachments.at(0).part->ReadText().ValueOr({}),
              std::string(90000, 'x'));

    std::string error;
    WhenOpen([&](QWidget& box) {
        error = dynamic_cast<QMessageBox&>(box).text().toStdString();
        box.close();
    });
    forward(4);
    EXPECT_TRUE(Soon([&] { return !error.empty(); }));
    EXPECT_THAT(error, HasSubstr("could not be fetched"));
    EXPECT_EQ(open.size(), 1u);
}

TEST_F(ServerChange, ADisconnectionTellsThatAFinishedAnswerIsLost) {
    // Without a window manager, this notice takes the keyboard.
    ASSERT_TRUE(Soon([&] {
        auto* moreFolders = program.Window().findChild<QWidget*>("ImapMoreFolders");
        return moreFolders && moreFolders->isVisible() && moreFolders->close();
    }));
    program.Window().activateWindow();
    ASSERT_TRUE(Soon([&] { return program.Window().isActiveWindow(); }));
    link->HoldWhenServerSends("BODY[");
    server->Python("add('INBOX', 'c')");
    ASSERT_TRUE(Soon([&] { return Tree().Inbox()->GetCounts().total == 3; }));
    services->interfaces.Get<MessageEditors>().Respond(MessageEditors::Response::Reply,
                                                       {{Tree().Inbox()->Number(), 3}}, {});
    QTest::keyClick(program.Window().windowHandle(), Qt::Key_Y);
    QTest::keyClick(program.Window().windowHandle(), Qt::Key_Return, Qt::ControlModifier);
    ASSERT_TRUE(Soon([&] { return link->IsHolding(); }));
    std::string notice;
    WhenOpen([&](QWidget& box) {
        notice = dynamic_cast<QMessageBox&>(box).text().toStdString();
        box.close();
    });
    // Only the second one does not wait, and the download may begin after that.
    EXPECT_TRUE(Soon([&] {
        Fire("ImapDisconnect"_id);
        return !notice.empty();
    }));
    EXPECT_THAT(notice, HasSubstr("has not been sent"));
    link->Release();
}

TEST_F(ServerChange, CancelEndsTheWorkOfTheExitAlsoIfTheServerIsSilent) {
    account->Set(AccountProperty::CompressOnExit, true);
    server->Python("store('INBOX', 'a', '+FLAGS', '(\\\\Deleted)')");
    link->HoldWhenServerSends("EXPUNGE");
    QTimer user;
    QObject::connect(&user, &QTimer::timeout, [&] {
        if (auto* progress = program.Window().findChild<TProgressForm*>(); progress && link->IsHolding())
            progress->reject();
    });
    user.start(10);
    QTimer::singleShot(std::chrono::seconds(30), &user, [&] { link->Release(); });
    ProcessFoldersOnExit(*services);
    EXPECT_TRUE(link->IsHolding()) << "it has waited for the server";
    link->Release();
}

// The check of the rights waits for the server.
TEST_F(ServerChange, ACancelledDeletionOfAFolderDoesNotGoOnWhenTheServerIsBack) {
    const net::testing::ProviderServer provider("icloud");
    ASSERT_TRUE(ListFolders(provider, "Work", 0));
    provider.Python("leave()");
    bool isAllowed = false;
    TMailFolder& work = *FindImapFolder(Tree(), "Work");
    ServerCommandsFor(work)->CheckDeletion(work, [&] { isAllowed = true; });
    auto* progress = program.Window().findChild<TProgressForm*>();
    ASSERT_TRUE(progress);
    progress->reject();
    provider.Python("come_back(); add('INBOX', 'a')");
    EXPECT_TRUE(Soon([&] { return Tree().Inbox()->GetCounts().total == 1; }));
    EXPECT_FALSE(isAllowed);
}

TEST_F(ServerChange, CopiesAllMailOrLeavesTheAccountAsItWas) {
    // The user has deleted one message, and another program expunges it later.
    server->Python("add('Work/Old', 'c', 'd'); mark('Work/Old', 'd', '\\\\Deleted')");
    TMailFolder &inbox = *Tree().Inbox(), &old = *Tree().FindByPath("Work\\Old");
    const auto isDeleted = [&] {
        const auto record = old.Handle()->OpenBase()->GetRecord(2);
        return record && !record->Live();
    };
    ASSERT_TRUE(Soon([&] { return inbox.GetCounts().total == 2 && isDeleted(); }));
    server->Python("imap.select('Work/Old'); ok(imap.expunge())");
    ASSERT_TRUE(FocusMessage(*services, {inbox.Number(), 1}));
    ASSERT_TRUE(Soon([&] { return inbox.Handle()->OpenBase()->GetRecord(1)->Complete(); }));
    ASSERT_FALSE(inbox.Handle()->OpenBase()->GetRecord(2)->Complete());

    link->HoldWhenServerSends("BODY[]");
    EXPECT_THAT(Change("127.0.0.1", kNo), HasSubstr("text of 2 messages is"));
    EXPECT_EQ(Copies("Ann"), "-");
    link->Release();

    LoseServer();
    EXPECT_THAT(Change("127.0.0.1", kNo), HasSubstr("text of"));
    EXPECT_EQ(account->Get(AccountProperty::MailServer), ImapServer::kHost);
    EXPECT_EQ(Copies("Ann"), "-");

    // If the program is killed, the copies stay.
    const TMailFolder& kept = **services->store.MakeFolder("\\\\\\Ann\\Inbox", services->store.Root());
    bool isCopied = false;
    services->actions.Run(
        services->actions.CreateMsgCopyAction(inbox.Handle(), kept.Handle(), std::vector{1}, {.asNew = true}),
        [&](const ActionResult&) { isCopied = true; });
    ASSERT_TRUE(Soon([&] { return isCopied; }));
    EXPECT_NE(Change("127.0.0.1", kNo), "");
    EXPECT_EQ(Copies("Ann\\Inbox"), "a");
    EXPECT_EQ(Copies("Ann\\Work"), "-");

    link->CutAfter(0);
    server->Python("move('INBOX', 'a', 'Work/Old')");
    EXPECT_EQ(Change("127.0.0.1", kNo), "");
    EXPECT_EQ(account->Get(AccountProperty::MailServer), "127.0.0.1");
    EXPECT_EQ(Copies("Ann\\Inbox"), "ab");
    EXPECT_EQ(Copies("Ann\\Work\\Old"), "c");
}

TEST_F(ServerChange, CopiesOnceWhatSeveralFoldersShow) {
    const net::testing::ProviderServer provider("gmail");
    provider.Python(R"(
flagged = Message(text('a'))
for name in 'INBOX', '[Gmail]/Markiert': add_message(find_mailbox(name), flagged)
add('INBOX', 'b')
add('[Gmail]/Alle Nachrichten', 'c')
add('INBOX', 'd', 'e'))");
    UseProvider(provider);
    services->selection.SelectFolder(Tree().Inbox());
    const auto total = [&](const char* name) {
        const TMailFolder* folder = FindImapFolder(Tree(), name);
        return folder ? folder->GetCounts().total : 0;
    };
    const char *all = "[Gmail]/Alle Nachrichten", *flagged = "[Gmail]/Markiert";
    ASSERT_TRUE(Soon([&] { return total("INBOX") == 4 && total(all) == 5 && total(flagged) == 1; }));
    // The last one is opened only there.
    const TMailFolder& everything = *FindImapFolder(Tree(), all);
    ASSERT_TRUE(FocusMessage(*services, {everything.Number(), 5}));
    ASSERT_TRUE(Soon([&] { return everything.Handle()->OpenBase()->GetRecord(5)->Complete(); }));
    services->selection.SelectFolder(Tree().Inbox());
    const std::string place = "Eve\\" + FindImapFolder(Tree(), all)->GetRelativePath(),
                      flaggedPlace = "Eve\\" + FindImapFolder(Tree(), flagged)->GetRelativePath();
    // Meanwhile, the phone archives one.
    WhileFetching(provider, R"(
    inbox = find_mailbox('INBOX')
    inbox.entries = [each for each in inbox.entries if b'Subject: d' not in each.message.raw]
    self.report_changes())");
    EXPECT_EQ(Change("127.0.0.2", kNo), "");
    EXPECT_EQ(Copies("Eve\\Inbox"), "abe");
    EXPECT_EQ(Copies(place.c_str()), "cd");
    EXPECT_EQ(Copies(flaggedPlace.c_str()), "-");
}

TEST_F(ServerChange, CopiesOnceWhatThePhoneMovesMeanwhile) {
    const net::testing::ProviderServer provider("exchange"); // It only estimates sizes.
    provider.Python("create('Empty'); add('INBOX', 'a', 'b', 'd'); add('Work', 'c')");
    UseProvider(provider);
    services->selection.SelectFolder(Tree().Inbox());
    const auto total = [&](const char* name) {
        const TMailFolder* folder = FindImapFolder(Tree(), name);
        return folder ? folder->GetCounts().total : -1;
    };
    ASSERT_TRUE(Soon([&] { return total("INBOX") == 3 && total("Work") == 1 && total("Empty") == 0; }));
    const auto open = [&](const char* name, MessageNumber number) {
        const TMailFolder& folder = *FindImapFolder(Tree(), name);
        ASSERT_TRUE(FocusMessage(*services, {folder.Number(), number}));
        ASSERT_TRUE(Soon([&] { return folder.Handle()->OpenBase()->GetRecord(number)->Complete(); }));
    };
    open("Work", 1);
    open("INBOX", 1);
    WhileFetching(provider, R"(
    for subject, target in ('a', 'Work'), ('b', 'Work'), ('d', 'Empty'):
        if any(f'Subject: {subject}'.encode() in each.message.raw for each in find_mailbox('INBOX').entries):
            move('INBOX', subject, target)
    self.report_changes())");
    EXPECT_EQ(Change("127.0.0.2", kNo), "");
    EXPECT_EQ(Copies("Eve\\Inbox"), "a");
    EXPECT_EQ(Copies("Eve\\Work"), "cb");
    EXPECT_EQ(Copies("Eve\\Empty"), "d");
}

TEST_F(ServerChange, CopiesWhatThePhoneMovesAgainAndAgain) {
    const net::testing::ProviderServer provider("small");
    provider.Python("create('Work'); create('Other'); add('INBOX', 'a', 'b')");
    ASSERT_TRUE(ListFolders(provider, "Other", 2));
    provider.Python("places = ['INBOX', 'Work', 'Other']");
    WhileFetching(provider, R"(
    wanted = [self.view[index][0] for index in self.chosen(words[0], by_uid)]
    if len(places) > 1 and 'BODY.PEEK[]' in str(words[1]) and find(places[0], 'b') in wanted:
        move(places.pop(0), 'b', places[0])
        self.report_changes())");
    EXPECT_EQ(Change("127.0.0.2", kNo), "");
    EXPECT_EQ(Copies("Eve\\Inbox"), "a");
    EXPECT_EQ(Copies("Eve\\Other"), "b");
}

TEST_F(ServerChange, CopiesWhatThePhoneMovesIntoNewFolders) {
    const net::testing::ProviderServer provider("small");
    provider.Python("add('INBOX', 'a', 'b', 'c', 'd')");
    ASSERT_TRUE(ListFolders(provider, "INBOX.Work", 4));
    provider.Python("create('Earlier'); move('INBOX', 'b', 'Earlier')");
    WhileFetching(provider, R"(
    if 'BODY.PEEK[]' in str(words[1]) and not find_mailbox('New'):
        create('New')
        move('INBOX', 'c', 'New')
        mailboxes.append(Mailbox('Hidden', subscribed=False))
        move('INBOX', 'd', 'Hidden')
        self.report_changes())");
    EXPECT_THAT(Change("127.0.0.2", kYes), HasSubstr("text of 1 message is"));
    EXPECT_EQ(Copies("Eve\\Inbox"), "a");
    EXPECT_EQ(Copies("Eve\\Earlier"), "b");
    EXPECT_EQ(Copies("Eve\\New"), "c");
}

TEST_F(ServerChange, AsksAboutWhatThePhoneUndeletesAndMovesAway) {
    const net::testing::ProviderServer provider("small");
    provider.Python("add('INBOX', 'a'); add('INBOX', 'b', flags=['\\\\Deleted'])");
    ASSERT_TRUE(ListFolders(provider, "INBOX", 1));
    provider.Python(
        "mailboxes.append(Mailbox('Hidden', subscribed=False)); b = find_mailbox('INBOX').entries[1]");
    WhileFetching(provider, R"(
    if 'BODY.PEEK[]' in str(words[1]):
        if '\\Deleted' in b.flags:
            b.change(remove=['\\Deleted'])
        elif b in find_mailbox('INBOX').entries:
            move('INBOX', 'b', 'Hidden')
        self.report_changes())");
    EXPECT_THAT(Change("127.0.0.2", kYes), HasSubstr("text of 1 message is"));
    EXPECT_EQ(Copies("Eve\\Inbox"), "a");
}

TEST_F(ServerChange, CopiesWhatThePhoneHasJustMoved) {
    const net::testing::ProviderServer provider("small");
    provider.Python("create('Work'); add('INBOX', 'a', 'b')");
    ASSERT_TRUE(ListFolders(provider, "Work", 2));
    TMailFolder& inbox = *Tree().Inbox(); // The first listing has replaced the local one.
    for (const MessageNumber number : {1, 2}) {
        ASSERT_TRUE(FocusMessage(*services, {inbox.Number(), number}));
        ASSERT_TRUE(Soon([&] { return inbox.Handle()->OpenBase()->GetRecord(number)->Complete(); }));
    }
    provider.Python("move('INBOX', 'b', 'Work')");
    ASSERT_TRUE(Soon([&] { return inbox.GetCounts().total == 1; }));
    EXPECT_EQ(Change("127.0.0.2", kNo), "");
    EXPECT_EQ(Copies("Eve\\Inbox"), "a");
    EXPECT_EQ(Copies("Eve\\Work"), "b");
}

TEST_F(ServerChange, GoesOnWithoutWhatTheOldServerKeeps) {
    TMailFolder& inbox = *Tree().Inbox();
    ASSERT_TRUE(Soon([&] { return inbox.GetCounts().total == 2; }));
    ASSERT_TRUE(FocusMessage(*services, {inbox.Number(), 1}));
    ASSERT_TRUE(Soon([&] { return inbox.Handle()->OpenBase()->GetRecord(1)->Complete(); }));
    LoseServer();
    EXPECT_THAT(Change("127.0.0.1", kYes), HasSubstr("text of 1 message is"));
    EXPECT_EQ(account->Get(AccountProperty::MailServer), "127.0.0.1");
    EXPECT_EQ(Copies("Ann\\Inbox"), "a");
}

// A full disk, for example.
TEST_F(ServerChange, KeepsTheCopiesIfTheSettingsCannotBeSavedAtOnce) {
    ASSERT_TRUE(Soon([&] { return Tree().Inbox()->GetCounts().total == 2; }));
    const std::filesystem::path file = account->GetFile(DataFiles::AccountSettings),
                                kept = file.parent_path() / "kept";
    std::filesystem::rename(file, kept);
    std::filesystem::create_directories(file / "in the way");
    TUserDialog dialog(
        {services->store, services->settings, services->connections, services->interfaces, {}, services},
        *account, nullptr);
    dialog.show();
    dialog.ShowPage("tsTransport")->Get<QLineEdit>("ePop").setText("127.0.0.1");
    WhenOpen("OldServerMail", [](QWidget& question) { WindowHand(question).Click("b1"); });
    dialog.accept();
    bool isTold = false;
    QTimer reader;
    reader.callOnTimeout([&] {
        if (auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget())) isTold = box->close();
    });
    reader.start(10);
    ASSERT_TRUE(Soon([&] { return isTold && dialog.isEnabled(); }));
    std::filesystem::remove_all(file);
    std::filesystem::rename(kept, file);
    dialog.accept();
    EXPECT_FALSE(dialog.isVisible());
    EXPECT_EQ(account->Get(AccountProperty::MailServer), "127.0.0.1");
    EXPECT_FALSE(QTest::qWaitFor([&] { return Copies("Ann\\Inbox") != "ab"; }, 500));
}

TEST_F(ImapWindows, TheFinderAsksTheServerAndSaysWhatItCouldNotSearch) {
    server->Python(
        "imap.append('Work/Old', None, None, b'Content-Type: text/plain; charset=utf-8\\r\\n' + "
        "text('tea', 'Gr\\u00fcner \"Tee\"')); add('Work/Old', 'other')");
    const auto search = [&](const char* text) { return Search(text); };
    const auto problems = [&] {
        return FindWindow<QWidget>("MessageFinder")->findChild<QLabel*>("lProblems")->text().toStdString();
    };
    const std::pair<const char*, std::size_t> cases[] = {
        {"&\r\n00:grüner", 1},  {"&\r\n00:\"tee\"", 1}, {"&\r\n01:hello", 1}, {"|\r\n30:other\r\n00:tee", 2},
        {"@\r\n1ff:grüner", 1}, {"&\r\n00:ell", 3},     {"&\r\n02:^Hel+o", 3}};
    for (const auto& [text, hits] : cases) {
        EXPECT_EQ(search(text), hits) << text;
        EXPECT_THAT(problems(), testing::AnyOf("", testing::StartsWith("Only the texts"))) << text;
    }

    // The server also finds a word in the source of HTML.
    server->Python(
        "imap.append('Work/Old', None, None, b'Content-Type: text/html\\r\\n\\r\\n<p class=green>Ciao</p>')");
    EXPECT_EQ(search("&\r\n00:green"), 0u);
    EXPECT_EQ(search("&\r\n01:green"), 5u);
    // It fetches at most 100 texts at a time.
    server->Python(
        "for i in range(101): imap.append('Work/Old', None, None, "
        "b'Content-Type: text/html\\r\\n\\r\\n<p class=blue>Ciao</p>')");
    EXPECT_EQ(search("&\r\n00:blue"), 1u);
    EXPECT_THAT(problems(), HasSubstr("found by the server alone: 1."));
    EXPECT_EQ(search("&\r\n00:blue"), 0u);
    EXPECT_THAT(problems(), Not(HasSubstr("found by the server alone")));

    Fire("ImapDisconnect"_id);
    ASSERT_TRUE(Soon([&] { return services->connections.Jobs().empty(); }));
    bool isCleared = false;
    services->jobs.Run(
        *services->jobs.CreateFolderActions(kClearCacheJob, {Tree().FindByPath("Work\\Old")}, false),
        [&](const FolderJobResult&) { isCleared = true; });
    ASSERT_TRUE(Soon([&] { return isCleared; }));
    EXPECT_EQ(search("&\r\n00:hello"), 2u);
    EXPECT_THAT(problems(), HasSubstr("Old was searched without its server"));
}

TEST_F(ImapWindows, TheFinderTestsWhatTheServerLeavesOut) {
    // More messages than a search fetches to test them here.
    server->Python(R"(
def put(*lines): ok(imap.append('Work/Old', None, None, '\r\n'.join(lines).encode()))
put('Subject: plan', 'Content-Type: multipart/mixed; boundary=b', '', '--b',
    'Content-Type: text/plain; charset=utf-8', '', 'tea and Bob\u2019s cake', '--b',
    'Content-Disposition: attachment; filename="Pla\u0308ne.pdf"', '', 'x', '--b--')
put('Subject: =?utf-8?B?xLB6bWly?=', 'List-Id: <chess.x.org>', 'Content-Type: text/html', '', 'H&amp;M &Ouml;l')
for i in range(101): put('', 'tea'))");
    TMailFolder& folder = *Tree().FindByPath("Work\\Old");
    services->selection.SelectFolder(&folder);
    auto base = folder.Handle()->OpenBase();
    ASSERT_TRUE(Soon([&] { return base->Count().ValueOr(0) == 103; }));
    std::map<std::uint32_t, MessageNumber> numbers; // by UID
    ASSERT_TRUE(base->ForEach({}, [&](const MessageRow& row) {
        numbers[row.Record().imapUid] = row.Record().number;
        return true;
    }));
    ASSERT_TRUE(base->Change(std::vector{numbers[1]}, {.memo = "for Zoe"}));
    ASSERT_TRUE(base->Change(std::vector{numbers[2]}, {.memo = "for Zack"}));
    for (const auto& [text, hits] : {std::pair("&\r\n00:Bob's", 1u),
                                     {"&\r\n80:zoe\r\n80:cake", 1},
                                     {"&\r\n30:izmir\r\n00:h&m", 1},
                                     {"@\r\n1ff:zack -tea", 1},
                                     {"@\r\n1ff:zoe", 1},
                                     {"@\r\n1ff:chess.x", 1},
                                     {"&\r\n80:zoe", 1},
                                     {"&\r\n81:zoe", 104},
                                     {"&\r\n00:h&m", 1},
                                     {"&\r\n00:öl", 1},
                                     {"&\r\n40:pläne", 0},
                                     {"&\r\n60:pläne", 1},
                                     {"&\r\n80:pläne\r\n00:cake", 1},
                                     {"&\r\n81:pläne", 104}})
        EXPECT_EQ(Search(text), hits) << text;
}

TEST_F(ImapWindows, ThePropertiesCreateAFolderAndClearTheCache) {
    WhenOpen([](QWidget& dialog) {
        dialog.findChild<QLineEdit*>("eName")->setText("Größe");
        dialog.findChild<QAbstractButton*>("cbImapFlushCached")->click();
        WindowHand(dialog).Click("bOK");
    });
    const TMailFolder* made = tools::EditNewFolder(*services, nullptr, *Tree().FindByPath("Work"), {});
    ASSERT_TRUE(made && made == Tree().FindByPath("Work\\Größe"));
    EXPECT_TRUE(made->Get(ImapProperty::ClearCacheOnExit));
    EXPECT_THAT(Subscribed(), HasSubstr("Work/Gr&APYA3w-e"));

    const Ref<FolderHandle> inbox = Tree().Inbox()->Handle();
    const auto numbers = [&] {
        std::vector<MessageNumber> found;
        (void)inbox->OpenBase()->ForEach({}, [&](const MessageRow& row) {
            found.push_back(row.Record().number);
            return true;
        });
        return found;
    };
    ASSERT_TRUE(Soon([&] { return numbers() == std::vector<MessageNumber>{1, 2}; }));
    ASSERT_TRUE(inbox->OpenBase()->Change(std::vector<MessageNumber>{2}, {.memo = "only here"}));
    WhenOpen([&](QWidget& dialog) {
        for (const char* answer : {"Cancel", "OK"}) {
            Answer(answer);
            dialog.findChild<QPushButton*>("bFlushImap")->click();
        }
        EXPECT_TRUE(Soon([&] { return numbers() == std::vector<MessageNumber>{2, 3}; }));
        SavePicture(dialog, "imap-properties");
        dialog.close();
    });
    tools::EditFolder(*services, nullptr, *Tree().Inbox());
    EXPECT_EQ(server->Python("show('INBOX')"), "a: b:");
}

TEST_F(ImapWindows, ThePropertiesShowTheDownloadSettingsThatAFolderInherits) {
    TMailFolder& work = *Tree().FindByPath("Work");
    work.Set(ImapProperty::DownloadMode, int(DownloadMode::Own)); // not for those below
    work.Set(ImapProperty::DownloadRead, int(DownloadKind::Whole));
    std::vector<int> shown;
    WhenOpen([&](QWidget& dialog) {
        const auto* read = dialog.findChild<QComboBox*>("cobSeen");
        for (const DownloadMode mode : {DownloadMode::Own, DownloadMode::Inherit, DownloadMode::SubTree}) {
            dialog.findChild<QComboBox*>("cobDownloadMode")->setCurrentIndex(int(mode));
            shown.push_back(read->currentIndex());
        }
        dialog.close();
    });
    tools::EditFolder(*services, nullptr, work);
    WhenOpen([&](QWidget& dialog) {
        shown.push_back(dialog.findChild<QComboBox*>("cobSeen")->currentIndex());
        dialog.close();
    });
    tools::EditNewFolder(*services, nullptr, work, {});
    const int own = int(DownloadKind::Whole), ofAccount = int(DownloadKind::Headers);
    EXPECT_EQ(shown, (std::vector{own, ofAccount, own, ofAccount}));
}

TEST_F(ImapWindows, TheManagerAppliesSubscriptionsAndDownloadSettings) {
    OpenManager();
    EXPECT_EQ(Row("Spare"), ",Default,Headers,Headers");
    QTest::keyClick(tree, Qt::Key_Space);
    EXPECT_TRUE(Button("bApply").isEnabled());
    QTest::keyClick(tree, Qt::Key_0);
    EXPECT_FALSE(Button("bApply").isEnabled());
    QTest::mouseClick(tree->viewport(), Qt::LeftButton, {},
                      tree->GetCellRect(tree->GetFocused(), 1).center());
    manager->Commands().SetInt("ImapFolderDownloadUnread"_id, 1);
    EXPECT_EQ(Row("Spare"), "+,Own settings,Headers+Text,Headers");
    Row("Work");
    manager->Commands().SetInt("ImapFolderDownloadMode"_id, 2);
    manager->Commands().SetInt("ImapFolderDownloadRead"_id, 2);
    EXPECT_EQ(Row("Old"), "+,Default,Headers,Full");
    QTest::keyClick(tree, Qt::Key_0);
    SavePicture(*manager, "imap-manager");

    Answer("Yes"); // Remove the local copy of "Old".
    Button("bOK").click();
    ASSERT_TRUE(Soon([&] { return !manager || !manager->isVisible(); }));
    EXPECT_THAT(Subscribed(), AllOf(HasSubstr("Spare"), Not(HasSubstr("Old"))));
    EXPECT_FALSE(Tree().FindByPath("Work\\Old"));
    EXPECT_EQ(GetImapFldDwnOptions(*Tree().FindByPath("Spare")).unread, DownloadKind::Text);
    EXPECT_EQ(GetImapFldDwnOptions(*Tree().FindByPath("Work")).read, DownloadKind::Whole);
}

TEST_F(ImapWindows, ChoicesStayOpenWhenTheServerCannotBeReached) {
    OpenManager();
    Row("Spare");
    QTest::keyClick(tree, Qt::Key_1);
    Fire("ImapDisconnect"_id);
    ASSERT_TRUE(Soon([&] { return services->connections.Jobs().empty(); }));
    server.reset();
    bool wasTold = false;
    Answer("OK", &wasTold);
    Button("bOK").click();
    ASSERT_TRUE(Soon([&] { return wasTold; }));
    EXPECT_TRUE(manager->isVisible() && Button("bApply").isEnabled());
    EXPECT_FALSE(Tree().FindByPath("Spare"));
    Answer("Cancel");
    EXPECT_FALSE(manager->close());
    Answer("No");
    EXPECT_TRUE(manager->close());
}

TEST_F(ImapWindows, TheManagerCreatesMovesAndDeletes) {
    OpenManager();
    Row("INBOX");
    EXPECT_FALSE(Button("bRename").isEnabled());
    Row("Work");
    WhenOpen([](QWidget& dialog) {
        Answer("OK"); // The server's delimiter is refused.
        dialog.findChild<QLineEdit*>("eName")->setText("Not/Here");
        WindowHand(dialog).Click("bOK");
        dialog.findChild<QLineEdit*>("eName")->clear();
        WindowHand(dialog).Type("eName", "New");
        SavePicture(dialog, "imap-create");
        WindowHand(dialog).Click("bOK");
    });
    Button("bNew").click();
    ASSERT_TRUE(IsReady());
    ASSERT_TRUE(Tree().FindByPath("Work\\New"));
    WhenOpen([](QWidget& dialog) {
        dialog.findChild<QComboBox*>("cbParent")->setCurrentIndex(0);
        WindowHand(dialog).Click("bOK");
    });
    Button("bRename").click();
    ASSERT_TRUE(IsReady());
    ASSERT_TRUE(Tree().FindByPath("New"));
    manager->findChild<QTabBar*>("Tabs")->setCurrentIndex(1);
    EXPECT_EQ(Row("Spare"), "");
    WhenOpen([](QWidget& box) {
        EXPECT_THAT(static_cast<QMessageBox&>(box).text().toStdString(),
                    AllOf(HasSubstr("\"New\""), HasSubstr("all its messages")));
        WindowHand(box).Click("b1");
    });
    Button("bDelete").click();
    ASSERT_TRUE(IsReady());
    EXPECT_FALSE(Tree().FindByPath("New"));
    EXPECT_THAT(server->Python("print(imap.list())"), Not(HasSubstr("New")));
}

TEST_F(ImapWindows, TheFolderPaneAndTheAccountDialogWorkOnTheServer) {
    TMailFolder& work = *Tree().FindByPath("Work");
    ServerFolderCommands& commands = *ServerCommandsFor(work);
    commands.Create(work, "Größe");
    ASSERT_TRUE(Soon([&] { return services->selection.Folder() == Tree().FindByPath("Work\\Größe"); }));
    commands.Rename(work, "Job");
    ASSERT_TRUE(Soon([&] { return Tree().FindByPath("Job\\Größe"); }));
    EXPECT_THAT(Subscribed(), HasSubstr("Job/Gr&APYA3w-e"));
    commands.Delete(work);
    ASSERT_TRUE(Soon([&] { return !Tree().FindByPath("Job"); }));

    auto& mailboxes = *services->interfaces.Find<ServerMailboxes>();
    EXPECT_FALSE(mailboxes.EnsureMailbox(*account, "../Outside", &program.Window()));
    EXPECT_TRUE(mailboxes.EnsureMailbox(*account, "Spare", &program.Window()));
    WhenOpen([](QWidget& dialog) {
        dialog.findChild<QAbstractButton*>("cbIMAPSent")->click();
        dialog.findChild<QComboBox*>("eImapSent")->setCurrentText("Gesendet");
        WindowHand(dialog).Click("bOK");
    });
    QTimer dismiss; // The dialog ends with a note.
    dismiss.callOnTimeout([] {
        if (QWidget* box = QApplication::activeModalWidget(); box && box->inherits("QMessageBox"))
            box->close();
    });
    dismiss.start(20);
    ASSERT_TRUE(services->interfaces.Find<AccountEditor>()->EditAccountProperties(
        *account, AccountEditor::Page::MailManagement, &program.Window()));
    EXPECT_TRUE(Soon([&] { return Tree().Sent() == FindImapFolder(Tree(), "Gesendet"); }));
}

TEST_F(ImapWindows, AFolderThatTheServerHasLostCanBeDeletedOffline) {
    TMailFolder& lost = *Tree().FindByPath("Work\\Old");
    SetPresence(lost, Mailbox::Presence::Missing);
    bool isAllowed = false;
    ServerCommandsFor(lost)->CheckDeletion(lost, [&] { isAllowed = true; });
    EXPECT_TRUE(isAllowed); // without waiting for the server
}

// Gmail refuses to delete "All Mail". By then, all folders would have been emptied into the Trash.
TEST_F(ImapWindows, AFolderThatShowsTheMailOfOthersIsNotDeleted) {
    TMailFolder& work = *Tree().FindByPath("Work");
    Tree().FindByPath("Work\\Old")->Set(ImapProperty::ReportedUse, static_cast<int>(SpecialUse::All));
    std::string error;
    bool isAllowed = false;
    WhenOpen([&](QWidget& box) {
        error = dynamic_cast<QMessageBox&>(box).text().toStdString();
        box.close();
    });
    ServerCommandsFor(work)->CheckDeletion(work, [&] { isAllowed = true; });
    EXPECT_TRUE(Soon([&] { return isAllowed || !error.empty(); }));
    EXPECT_THAT(error, HasSubstr("\"Work/Old\""));
}

// What is deleted there is hidden, but takes space on the server.
TEST_F(ImapWindows, ATrashThatLooksEmptyCanBeEmptied) {
    server->Python("create('Trash'); add('Trash', 'c')");
    Fire("AccountFetchMailCurrent"_id);
    ASSERT_TRUE(Soon([&] { return Tree().Trash() && Tree().Trash()->IsImap(); }));
    TMailFolder& trash = *Tree().Trash();
    services->selection.SelectFolder(&trash);
    ASSERT_TRUE(Soon([&] { return trash.GetCounts().total == 1; }));
    ASSERT_TRUE(FocusMessage(*services, {trash.Number(), 1}));
    services->window.ListCommands().FindProperty("MessageDelete"_id)->Fire();
    ASSERT_TRUE(Soon([&] { return trash.GetCounts().total == 0; }));
    ASSERT_TRUE(Soon([&] { return server->Python("show('Trash')").starts_with("c:D"); }));

    TProperty& empty = *program.Window().Commands().FindProperty("FolderEmpty"_id);
    ASSERT_TRUE(Soon([&] { return empty.IsEnabled(); }));
    QString question;
    WhenOpen([&](QWidget& box) {
        for (const QLabel* label : box.findChildren<QLabel*>()) question += label->text();
        WindowHand(box).Click("b1");
    });
    empty.Fire();
    EXPECT_TRUE(Soon([&] { return server->Python("show('Trash')").empty(); }));
    EXPECT_FALSE(question.isEmpty() || question.contains(QRegularExpression("[0-9]")));
}

TEST(NewImapAccount, AFolderStaysSelectedWhenTheServersTakesItsPlace) {
    const TestFolder home;
    Program program(home);
    ASSERT_TRUE(program.Started());
    Services& services = program.Run().GetServices();
    const FolderTree& tree = services.store.Folders(**services.store.AddAccount("Ann", MailProtocol::Imap));
    services.selection.SelectFolder(tree.Inbox());
    EXPECT_TRUE(Soon([&] { return tree.Inbox()->IsImap(); }));
    EXPECT_TRUE(Soon([&] { return services.selection.Folder() == tree.Inbox(); }));
}

// Some providers change what they want as user name.
TEST(ImapNames, AUserNameThatGetsItsDomainKeepsTheMailAndItsChanges) {
    const TestFolder home;
    const net::testing::ProviderServer server("exchange");
    server.Python("add('INBOX', 'a', 'b')");
    {
        Program program(home);
        ASSERT_TRUE(program.Started());
        Services& services = program.Run().GetServices();
        const Ref<TUser> account = *services.store.AddAccount("Ann", MailProtocol::Imap);
        account->Set(AccountProperty::MailServer, server.kHost);
        account->Set(AccountProperty::ImapPort, server.ImapPort());
        account->Set(AccountProperty::ReceiveConnection, 0);
        account->Set(AccountProperty::PlainLoginAllowed, true);
        account->SetUserName("ann");
        account->SetPassword("secret");
        program.Run().Begin();
        TMailFolder& inbox = *services.store.Folders(*account).Inbox();
        services.selection.SelectFolder(&inbox);
        const auto rows = [&] {
            std::string text;
            std::ignore = inbox.Handle()->OpenBase()->ForEach({}, [&](const MessageRow& row) {
                const MessageRecord& record = row.Record();
                text += row.Text(MessageField::RawSubject);
                text += std::to_string(record.number) + (record.Is(MessageFlag::Flagged) ? "F " : " ");
                return true;
            });
            return text;
        };
        // The rows appear before the listing is complete.
        ASSERT_TRUE(
            Soon([&] { return inbox.Get(ImapProperty::UidNext) == 3 && inbox.GetCounts().total == 2; }));
        ASSERT_EQ(rows(), "a1 b2 ");
        server.Python("leave()");
        services.actions.Start(services.actions.SetValues(inbox, std::vector<MessageNumber>{1},
                                                          {.setFlags = MessageFlag::Flagged}));
        ASSERT_TRUE(Soon([&] { return rows() == "a1F b2 "; })) << rows();

        bool wasAsked = false;
        WhenOpen("OldServerMail", [&](QWidget& question) {
            wasAsked = true;
            question.close();
        });
        const auto edit = [&](const QString& user) {
            WhenOpen([&](QWidget& dialog) {
                WindowHand(dialog).Type("ePopUser", user);
                WindowHand(dialog).Click("bOK");
                dialog.close();
            });
            std::ignore = services.interfaces.Find<AccountEditor>()->EditAccountProperties(
                *account, AccountEditor::Page::Transport, &program.Window());
            return account->GetUserName();
        };
        EXPECT_EQ(edit("ann@mail.test"), "ann@mail.test");
        EXPECT_FALSE(wasAsked);
        EXPECT_EQ(edit("bob"), "ann@mail.test");
        EXPECT_TRUE(wasAsked);
        server.Python("come_back()");
        EXPECT_TRUE(Soon([&] { return server.Python("show('INBOX')") == "a:F b:"; }));
        EXPECT_EQ(rows(), "a1F b2 ");
    }
    for (const char* user : {"ann", "bob"}) {
        QProcess process;
        process.start(ProgramPath(), {"/PASSWORD_FD:0", QString("/ADDU=Ann;INUSER=%1").arg(user), "/EXIT"});
        process.write("correct horse\n");
        EXPECT_TRUE(process.waitForFinished(60'000));
        EXPECT_EQ(process.exitCode(), user == std::string("bob")) << process.readAll().toStdString();
    }
}

}
}
