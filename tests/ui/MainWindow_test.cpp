#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QMenuBar>
#include <QMessageBox>
#include <QProcess>
#include <QScrollBar>
#include <QTabBar>
#include <QTextBrowser>
#include <QTimer>
#include <QToolBar>
#include <QToolButton>
#include <QTreeWidget>
#include <QWheelEvent>
#include <csignal>

#include "app/MainStatusBar.h"
#include "core/Log.h"
#include "editor/MsgEditor.h"
#include "msglist/FoldersFrame.h"
#include "msglist/selector/FolderView.h"
#include "store/config/Settings.h"
#include "store/folders/MailStore.h"
#include "support/Modal.h"
#include "support/Picture.h"
#include "support/Program.h"
#include "ui/controls/CustomizeWindow.h"
#include "ui/shell/Selection.h"

namespace mailer {
namespace {

QStringList ButtonsOf(const QToolBar& bar) {
    QStringList names;
    for (const QAction* action : bar.actions())
        if (action->isVisible() && !action->objectName().isEmpty()) names += action->objectName();
    return names;
}

TEST(MainWindow, AMenuEntryAndItsToolbarButtonShowAndHideTheViewer) {
    const TestFolder home;
    Program program(home);
    ASSERT_TRUE(program.Started());
    auto& viewer = program.Find<QWidget>("VFrame");
    EXPECT_TRUE(viewer.isVisible());

    program.Choose("MenuView", "ViewMsgAuto");
    EXPECT_FALSE(viewer.isVisible());

    auto& bar = program.Find<QToolBar>("MailerForm_Main");
    QWidget* button = bar.widgetForAction(bar.findChild<QAction*>("ViewMsgAuto"));
    QTest::mouseClick(button, Qt::LeftButton);
    EXPECT_TRUE(viewer.isVisible());
}

TEST(MainWindow, NextTabGoesToTheFolderTabsUnlessTheListHasSeveral) {
    const TestFolder home;
    Program program(home);
    ASSERT_TRUE(program.Started());
    auto& folderTabs = program.Find<QTabBar>("FolderTabs");
    auto& listTabs = program.Find<QTabBar>("MLVTabs");
    program.Find<QWidget>("eSearch").setFocus();
    program.Choose("MenuGo", "GoNextTab");
    EXPECT_EQ(folderTabs.currentIndex(), 1);

    ASSERT_GT(listTabs.count(), 1);
    program.Find<QWidget>("XMLV").setFocus();
    program.Choose("MenuGo", "GoNextTab");
    EXPECT_EQ(listTabs.currentIndex(), 1);
    EXPECT_EQ(folderTabs.currentIndex(), 1);
}

// The tabs are next to what the user scrolls. Another one would hide the messages or most folders.
TEST(MainWindow, TheWheelChangesNoTabs) {
    const TestFolder home;
    Program program(home);
    ASSERT_TRUE(program.Started());
    for (const char* name : {"FolderTabs", "MLVTabs"}) {
        auto& tabs = program.Find<QTabBar>(name);
        QWheelEvent turn({4, 4}, tabs.mapToGlobal(QPoint(4, 4)), {}, {0, -120}, {}, {}, Qt::NoScrollPhase,
                         false);
        QCoreApplication::sendEvent(&tabs, &turn);
        EXPECT_EQ(tabs.currentIndex(), 0) << name;
    }
}

TEST(MainWindow, StaysAsTheUserArrangedIt) {
    const TestFolder home;
    QStringList original, moved;
    QRect place;
    QSize folders;
    {
        Program program(home);
        ASSERT_TRUE(program.Started());
        program.Choose("LayoutMenu", "Three columns");
        program.Choose("PanesMenu", "ViewStatusBar");
        program.Choose("ThemeMenu", "Dark");
        program.Choose("LanguageMenu", "English (UK)");
        program.Window().setGeometry(40, 50, 700, 500);
        original = ButtonsOf(program.Find<QToolBar>("MailerForm_Main"));
        {
            CustomizeWindow customize(program.Run().Controller(), &program.Window(), "MailerForm_Main"_id);
            auto* layout = customize.findChild<QTreeWidget*>("xtvLayout");
            layout->setCurrentItem(layout->topLevelItem(layout->topLevelItemCount() - 2));
            for (int step = 0; step < 4; ++step) customize.findChild<QToolButton*>("btMoveUp")->click();
            customize.accept();
        }
        QCoreApplication::processEvents(); // begins to build the menus anew
        ASSERT_TRUE(Soon([&] { return program.Find<QMenuBar>("MailerForm_Menu").isVisible(); }));
        moved = ButtonsOf(program.Find<QToolBar>("MailerForm_Main"));
        place = program.Window().geometry();
        folders = program.Find<QWidget>("ffFolders").size();
        program.Choose("MenuFile", "Exit");
        EXPECT_FALSE(program.Window().isVisible());
    }
    Program program(home);
    ASSERT_TRUE(program.Started());
    EXPECT_EQ(program.Window().geometry(), place);
    EXPECT_EQ(program.Find<QWidget>("ffFolders").size(), folders);
    EXPECT_TRUE(program.Find<QWidget>("StatusBar").isHidden());
    EXPECT_EQ(ButtonsOf(program.Find<QToolBar>("MailerForm_Main")), moved);
    EXPECT_NE(moved, original);
    EXPECT_LT(QApplication::palette().color(QPalette::Window).lightness(), 128);
    EXPECT_EQ(program.Window().Commands().GetInt("SetLanguage"_id), 0);
    program.Choose("ThemeMenu", "Light");
}

TEST(MainWindow, StartsInAFolderAfterARunThatEndedOnTheAddressesTab) {
    const TestFolder home;
    {
        Program program(home);
        ASSERT_TRUE(program.Started());
        Services& services = program.Run().GetServices();
        services.settings.Set<"AddressHistoryInvite">(false);
        services.settings.Set<"AddressHistoryTrackOut">(true);
        const Ref<TUser> ann = *services.store.AddAccount("Ann");
        ASSERT_TRUE(Soon([&] { return services.selection.Folder() != nullptr; }));
        auto& tabs = program.Find<QTabBar>("FolderTabs");
        tabs.setCurrentIndex(tabs.count() - 1);
        ASSERT_TRUE(Soon([&] { return services.selection.Folder() == nullptr; }));
        program.Choose("MenuFile", "Exit");
    }
    Program program(home);
    ASSERT_TRUE(program.Started());
    EXPECT_TRUE(program.Run().GetServices().selection.Folder());
}

TEST(MainWindow, APersonAmongTheFavouritesCanBeWrittenToAndRemoved) {
    const TestFolder home;
    Program program(home);
    ASSERT_TRUE(program.Started());
    const Ref<TUser> ann = *program.Run().Store().AddAccount("Ann");
    auto& frame = *program.Window().findChild<TFoldersFrame*>();
    auto set = std::make_unique<TFavouriteFolderHandler>(program.Run().Store());
    set->SetAllMembers({NameAndAddress{"Bob", "bob@example.org"}});
    frame.SwitchToSet(frame.Sets().AddSet(std::move(set)));
    FolderView& tree = frame.Tree();
    ASSERT_EQ(tree.Nodes().RowCount(), 1);
    const QPoint row = tree.GetCellRect(tree.Nodes().RowToNode(0), 0).center();
    QTest::mouseClick(tree.viewport(), Qt::LeftButton, {}, row);
    QTest::mouseDClick(tree.viewport(), Qt::LeftButton, {}, row); // only the second press
    QTest::mouseRelease(tree.viewport(), Qt::LeftButton, {}, row);
    ASSERT_TRUE(Soon([] { return FindWindow("MsgEditor") != nullptr; }));
    EXPECT_EQ(FindWindow<editor::TMsgEditor>("MsgEditor")->GetDraft().Get("To"), "Bob <bob@example.org>");
    FindWindow("MsgEditor")->close();

    const QMenu* menu = program.Run().Controller().PopupMenu(&program.Window(), "MailerForm_HistoryPopup"_id);
    auto* remove = menu->findChild<QAction*>("FldFavSetRemoveItem");
    ASSERT_TRUE(remove && remove->isVisible());
    WhenOpen([](QWidget& question) { WindowHand(question).Click("b1"); });
    remove->trigger();
    EXPECT_EQ(tree.Nodes().RowCount(), 0);
}

TEST(MainWindow, CommandsFollowTheSelectedRowOfTheFolderTree) {
    const TestFolder home;
    Program program(home);
    ASSERT_TRUE(program.Started());
    MailStore& store = program.Run().Store();
    const Ref<TUser> pop3 = *store.AddAccount("Ann"), imap = *store.AddAccount("Bob");
    imap->Set(AccountProperty::Protocol, static_cast<int>(MailProtocol::Imap));
    TMailFolder& common = **store.MakeFolder("Common", store.Root());
    const auto find = [&](NameId command) {
        const TProperty* found = program.Window().Commands().FindProperty(command);
        return found ? found : program.Window().ListCommands().FindProperty(command);
    };
    const struct {
        const TMailFolder* row;
        bool isPop3, isImap, isAccount;
    } cases[] = {{store.Folders(*pop3).Inbox(), true, false, true},
                 {store.Folders(*imap).Inbox(), false, true, true},
                 {&common, false, false, false}};
    for (const auto& c : cases) {
        program.Run().GetSelection().SelectFolder(c.row);
        EXPECT_EQ(find("AccountDispatchSrvAll"_id)->IsVisible(), c.isPop3) << c.row->GetPath();
        EXPECT_EQ(find("ImapConnect"_id)->IsVisible(), c.isImap) << c.row->GetPath();
        EXPECT_EQ(find("AccountViewLog"_id)->IsVisible(), c.isAccount) << c.row->GetPath();
    }

    std::string opened;
    WhenOpen([&](QWidget& dialog) {
        opened = dialog.objectName().toStdString();
        dialog.close();
    });
    program.Run().GetSelection().SelectFolder(&store.Folders(*pop3).Root());
    program.Choose("MenuFolder", "FolderEditAction");
    EXPECT_TRUE(Soon([&] { return opened == "TUserDialog"; }));
}

TEST(MainWindow, TheGuideStaysAWindowWhenABoxOverItAsksForHelp) {
    const TestFolder home;
    Program program(home);
    ASSERT_TRUE(program.Started());
    program.Window().Commands().FindProperty("ActionHelpTopics"_id)->Fire();
    auto* guide = qobject_cast<QTextBrowser*>(FindWindow("UserGuide"));
    ASSERT_TRUE(guide);
    for (const char* link :
         {"#languages", "#the-master-password", "#writing"}) { // from its table of contents
        const int before = guide->verticalScrollBar()->value();
        emit guide->anchorClicked(QUrl(link));
        EXPECT_NE(guide->verticalScrollBar()->value(), before) << link;
    }
    WhenOpen([&](QWidget& box) {
        QTest::keyClick(&box, Qt::Key_F1);
        EXPECT_EQ(guide->parentWidget(), nullptr);
        box.close();
    });
    ShowMessage(guide, "The mail could not be fetched.");
}

TEST(MainWindow, SavesSettingsWhileItRuns) {
    const TestFolder home;
    Program program(home);
    ASSERT_TRUE(program.Started());
    program.Run().GetSettings().Set<"Split mode">(5);
    EXPECT_TRUE(QTest::qWaitFor(
        [] {
            return PlainFiles().Read(DefaultGlobalIni()).ValueOr("").find("Split mode=5") !=
                   std::string::npos;
        },
        60'000));
}

TEST(MainWindow, WritesNothingIntoTheMountPointOfAMissingDataFolder) {
    const TestFolder home;
    Program program(home);
    ASSERT_TRUE(program.Started());
    MailStore& store = program.Run().Store();
    const Ref<FolderHandle> common = (*store.MakeFolder("Common", store.Root()))->Handle();
    const auto add = [&] {
        return common->OpenBase()->AddMessage(NewMessage::FromBytes("Subject: x\r\n\r\n"));
    };
    const std::filesystem::path folder = program.Run().DataFolder(), away = home / "away";
    std::filesystem::rename(folder, away);
    std::filesystem::create_directory(folder);
    EXPECT_FALSE(add());
    EXPECT_TRUE(std::filesystem::is_empty(folder));
    std::filesystem::remove_all(folder);
    std::filesystem::rename(away, folder);
    EXPECT_TRUE(add());
}

TEST(MainWindow, ASecondStartBringsItToTheFront) {
    const TestFolder home;
    Program program(home);
    ASSERT_TRUE(program.Started());
    program.Window().showMinimized();
    SingleInstance second(program.Run().DataFolder());
    EXPECT_EQ(*second.Enter({"/ACTIVATE"}), SingleInstance::Outcome::HandedOver);
    EXPECT_TRUE(Soon([&] { return !program.Window().isMinimized(); }));
}

TEST(MainWindow, ShowsWhatTheEngineHasToSay) {
    const TestFolder home;
    Program program(home);
    ASSERT_TRUE(program.Started());
    QString said;
    QTimer reader;
    QObject::connect(&reader, &QTimer::timeout, [&] {
        if (auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget())) {
            said = box->text();
            box->reject();
        }
    });
    reader.start(10);
    platform::Thread engine("engine", [](std::stop_token) { TellUser("A file was put aside"); });
    EXPECT_TRUE(Soon([&] { return !said.isEmpty(); }));
    EXPECT_EQ(said, QStringLiteral("A file was put aside"));
}

TEST(MainWindow, ShowsWhatCameTooLateInTheLastRun) {
    const TestFolder home;
    {
        Program program(home);
        ASSERT_TRUE(program.Started());
        ASSERT_TRUE(program.Run().Store().AddAccount("Ann"));
        bool isShown = false; // The session ends before anybody has read it.
        WhenOpen([&](QWidget&) {
            isShown = true;
            std::raise(SIGTERM);
        });
        TellUser("A message is a draft now");
        EXPECT_TRUE(Soon([&] { return isShown && !QApplication::activeModalWidget(); }));
    }
    TakeNotices();
    Program program(home);
    ASSERT_TRUE(program.Started());
    SetNoticeWakeUp({});
    program.Run().Begin();
    const std::vector<std::string> notices = TakeNotices();
    EXPECT_EQ(std::ranges::count(notices, "A message is a draft now"), 1);
}

TEST(MainWindow, SaysThatTheDiskOfAnAccountIsMissing) {
    const TestFolder home;
    const std::filesystem::path disk = home / "disk";
    {
        Program program(home);
        ASSERT_TRUE(program.Started());
        MailStore& store = program.Run().Store();
        ASSERT_TRUE(store.AddAccount("Ann") && store.AddAccount("Bob", MailProtocol::Pop3, disk));
    }
    std::filesystem::remove_all(disk);
    // A start that runs a script fails only because of its own accounts.
    QProcess velora;
    velora.start(ProgramPath(), {"/PASSWORD_FD:0", "/CHECKAnn", "/EXIT"});
    velora.write("correct horse\n");
    EXPECT_TRUE(velora.waitForFinished(60'000));
    EXPECT_FALSE(velora.readAllStandardError().contains("Bob"));

    TakeNotices();
    Program program(home);
    ASSERT_TRUE(program.Started());
    SetNoticeWakeUp({});
    program.Run().Begin();
    const std::vector<std::string> notices = TakeNotices();
    EXPECT_EQ(std::ranges::count_if(notices,
                                    [&](const auto& each) { return each.find(disk.string()) != each.npos; }),
              1);
}

TEST(MainWindow, AResultOutlastsTheTransferThatItCauses) {
    const TestFolder home;
    Program program(home);
    ASSERT_TRUE(program.Started());
    MainStatusBar& bar = program.Window().StatusBar();
    program.Window().ShowStatus(QStringLiteral("Marked as deleted"));
    bar.ShowActivity({}, QStringLiteral("Storing flags"));
    bar.EndActivity(QStringLiteral("Storing flags"));
    EXPECT_TRUE(program.Find<QToolButton>("sbLog").toolTip().contains(QStringLiteral("Marked as deleted")));
}

// Two jobs of one account, and one of another, in the order in which they were added.
TEST(MainWindow, ShowsEveryProblemAndNoMarkUpInIt) {
    class Job final : public TMailConnectionCentreTask {
    public:
        Job(const TUser& account, std::string_view kind)
            : TMailConnectionCentreTask(account.Number(), account.GetName()), kind_(kind) {}
        std::string_view Kind() const override { return kind_; }
        void Run(std::stop_token stop) override {
            while (!stop.stop_requested() && !ends) std::this_thread::yield();
            if (!error.empty()) SetStatus([&](JobStatus& status) { status.error = error; });
            SetState(error.empty() ? JobState::Finished : JobState::EndedEarly);
        }
        std::string error;
        std::atomic<bool> ends = false;

    private:
        const std::string_view kind_;
    };
    const TestFolder home;
    Program program(home);
    ASSERT_TRUE(program.Started());
    const Ref<TUser> first = *program.Run().Store().AddAccount("Home"),
                     second = *program.Run().Store().AddAccount("Work");
    const auto sends = std::make_shared<Job>(*first, "smtp"), checks = std::make_shared<Job>(*first, "pop3"),
               other = std::make_shared<Job>(*second, "smtp");
    sends->error = "<b>full</b>";
    other->error = "closed";
    for (const auto& job : {sends, other, checks}) program.Run().Connections().Add(job);
    const auto& log = program.Find<QToolButton>("sbLog");
    const auto shows = [&](const char* text) {
        return QTest::qWaitFor([&] { return log.toolTip().contains(QLatin1String(text)); }, 60'000);
    };
    for (const auto& job : {other, sends, checks}) {
        job->ends = true;
        EXPECT_TRUE(QTest::qWaitFor([&] { return job->HasEnded(); }, 60'000));
    }
    EXPECT_TRUE(shows("Work: closed"));
    EXPECT_TRUE(shows("Home: &lt;b&gt;full&lt;/b&gt;"));
}

TEST(MainWindow, AWrongPasswordOpensNothingAndLocksNobodyOut) {
    const TestFolder home;
    {
        EXPECT_TRUE(Program(home).Started());
    }
    {
        Program program(home, "wrong");
        ASSERT_FALSE(program.Started());
        EXPECT_EQ(program.Started().error().kind, ErrorKind::WrongKey);
    }
    EXPECT_TRUE(Program(home).Started());
}

TEST(MainWindow, AStartThatFailsSaysWhyAndEndsInOrder) {
    const TestFolder home;
    {
        EXPECT_TRUE(Program(home).Started());
    }
    const auto accounts = home / "data/velora/MAIL" / DataFiles::UserDepot.enciphered;
    std::filesystem::remove(accounts);
    std::filesystem::create_directory(accounts); // can't be read, and is no damaged file
    Program program(home);
    ASSERT_FALSE(program.Started());
    EXPECT_THAT(program.Started().error().text, ::testing::HasSubstr(accounts.filename().string()));
}

// Accounts as people have them.
void FillWithMail(MailStore& store) {
    const struct {
        const char *account, *path;
        int read, unread;
    } folders[] = {
        {"Home", "Inbox", 112, 4},         {"Home", "Inbox\\Family", 38, 2}, {"Home", "Inbox\\Travel", 17, 0},
        {"Home", "Sent", 64, 0},           {"Home", "Receipts", 29, 0},      {"Work", "Inbox", 231, 12},
        {"Work", "Inbox\\Project", 86, 5}, {"Work", "Sent", 140, 0},         {"Work", "Trash", 9, 0}};
    for (const auto& each : folders) {
        Ref<TUser> account = store.Accounts().FindUser(each.account);
        if (!account) account = *store.AddAccount(each.account);
        TMailFolder& folder = **store.MakeFolder(each.path, *account);
        folder.Parent()->Set(FolderProperty::Expanded, true);
        std::vector<NewMessage> messages(static_cast<std::size_t>(each.read + each.unread),
                                         NewMessage::FromBytes("Subject: x\r\n\r\n"));
        for (int i = 0; i < each.read; ++i) messages[static_cast<std::size_t>(i)].flags = MessageFlag::Read;
        ASSERT_TRUE(folder.Handle()->OpenBase()->AddMessages(messages));
    }
}

TEST(MainWindow, AStartByAClockSaysWhatWentWrong) {
    const TestFolder home;
    {
        Program program(home);
        ASSERT_TRUE(program.Started());
        const Ref<TUser> account = *program.Run().Store().AddAccount("Home");
        account->Set(AccountProperty::MailServer, "127.0.0.1");
        account->Set(AccountProperty::Pop3TlsPort, 1); // nobody answers there
        ASSERT_TRUE(account->SaveSettings());
    }
    QProcess velora;
    velora.start(ProgramPath(), {"/PASSWORD_FD:0", "/CHECKALL"});
    velora.write("correct horse\n");
    EXPECT_TRUE(velora.waitForFinished(60'000));
    EXPECT_EQ(velora.exitCode(), 1);
    EXPECT_TRUE(velora.readAllStandardError().contains("Home: "));
}

TEST(MainWindow, ShiftMeansAllAccounts) {
    const TestFolder home;
    Program program(home);
    ASSERT_TRUE(program.Started());
    for (const char* name : {"Home", "Work"}) {
        const Ref<TUser> account = *program.Run().Store().AddAccount(name);
        account->Set(AccountProperty::MailServer, "127.0.0.1");
        account->Set(AccountProperty::Pop3TlsPort, 1); // nobody answers there
    }
    const auto& problems = program.Find<QToolButton>("sbLog");
    const auto fails = [&](const char* name) {
        return QTest::qWaitFor([&] { return problems.toolTip().contains(QLatin1String(name)); }, 60'000);
    };
    program.Press("AccountFetchMailCurrent");
    EXPECT_TRUE(fails("Home"));
    EXPECT_FALSE(problems.toolTip().contains(QStringLiteral("Work")));
    program.Press("AccountFetchMailCurrent", Qt::ShiftModifier);
    EXPECT_TRUE(fails("Work"));
}

TEST(MainWindow, LooksRightInLightAndDark) {
    const TestFolder home;
    Program program(home);
    ASSERT_TRUE(program.Started());
    FillWithMail(program.Run().Store());
    program.Window().resize(1280, 800);
    program.Choose("LayoutMenu", "Wide: folders beside list and message");
    for (const char* theme : {"Dark", "Light"}) {
        program.Choose("ThemeMenu", theme);
        SavePicture(program.Window(), QStringLiteral("main-window-") + QString::fromLatin1(theme).toLower());
    }
    // Every menu of the bar has something to choose.
    for (const QAction* action : program.Find<QMenuBar>("MailerForm_Menu").actions())
        EXPECT_FALSE(action->isVisible() && action->menu()->isEmpty()) << action->text().toStdString();
}

}
}
