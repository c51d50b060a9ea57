#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <QLayout>

#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QTabWidget>
#include <QWheelEvent>
#include <csignal>
#include <fstream>
#include <random>
#include <set>

#include "addrbook/AddressBooks.h"
#include "app/ExitControl.h"
#include "filters/run/SortingOffices.h"
#include "imap/folders/ImapFolder.h"
#include "msglist/FolderSorter.h"
#include "msglist/list/MessageListFrame.h"
#include "msglist/list/MessageLists.h"
#include "msglist/selector/FolderView.h"
#include "store/actions/MailActions.h"
#include "store/config/InputHistory.h"
#include "store/folders/FolderIdList.h"
#include "support/Modal.h"
#include "support/Picture.h"
#include "support/Program.h"
#include "support/WaitUntil.h"
#include "tools/VirtualFolder.h"
#include "tools/ui/ToolDialogs.h"
#include "tools/ui/finder/SearchForm.h"
#include "tools/ui/properties/FolderEditor.h"
#include "ui/shell/FeatureList.h"

namespace mailer::tools {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;
using Subjects = std::multiset<std::string>;

struct FolderTools : testing::Test {
    void SetUp() override {
        ASSERT_TRUE(program.Started());
        services = &program.Run().GetServices();
        services->settings.Set<"Ticker/ShowMode">(0); // Here, it would take the focus.
        ann = *services->store.AddAccount("Ann");
        services->features.Begin();
        services->selection.SelectFolder(&Folder("Inbox"));
    }
    TMailFolder& Folder(std::string_view path) { return **services->store.MakeFolder(path, *ann); }
    MessageId Add(std::string_view folder, const std::string& subject, const std::string& rest = "\r\ntext") {
        const auto number = Folder(folder).Handle()->OpenBase()->AddMessage(
            NewMessage::FromBytes("From: bob@example.org\r\nMessage-ID: <" + subject +
                                  "@x>\r\nSubject: " + subject + "\r\n" + rest));
        return {Folder(folder).Number(), *number};
    }
    Subjects SubjectsOf(const msglist::TMsgListHolder& list) {
        Subjects subjects;
        for (const auto& entry : list.GetEntries())
            if (const auto message = services->store.FindHandle(msglist::FolderOf(entry->Key()))
                                         ->OpenBase()
                                         ->GetMessage(msglist::NumberOf(entry->Key())))
                subjects.insert((*message)->Subject());
        return subjects;
    }
    // Searches the Inbox in the Message Finder.
    Subjects Find(const TFindMsgParams& params) {
        if (!FindWindow<QWidget>("MessageFinder"))
            services->window.ListCommands().FindProperty("MsgSearch"_id)->Fire();
        QWidget* finder = FindWindow<QWidget>("MessageFinder");
        auto& form = *static_cast<SearchForm*>(finder->findChild<QSplitter*>("tsSearch"));
        const auto& model = static_cast<msglist::TMessageListFrame*>(
                                finder->findChild<QWidget*>("LFrame")->layout()->itemAt(1)->widget())
                                ->Model();
        finder->findChild<QTabWidget*>("Book")->setCurrentIndex(0);
        form.Restore({params, {Folder("Inbox").GetPath()}});
        QTest::keyClick(&form, Qt::Key_Return);
        EXPECT_TRUE(Soon([&] { return model.Holder() && model.Holder()->IsFilled(); }));
        return SubjectsOf(*model.Holder());
    }
    // Returns what a virtual folder with the conditions of the search shows.
    Subjects Keep(const TFindMsgParams& params) {
        WhenOpen([&](QWidget& dialog) {
            WindowHand(dialog).Type("eName",
                                    std::to_string(services->store.Folders(*ann).All().size()).c_str());
            WindowHand(dialog).Click("bOK");
        });
        TMailFolder* kept = EditNewFolder(
            *services, nullptr, services->store.Folders(*ann).Root(),
            {.isVirtual = true, .condition = ConditionOfSearch(params), .sources = {&Folder("Inbox")}});
        const auto list = services->interfaces.Find<msglist::TMLHolders>()->AcquireFolderHolder(*kept);
        EXPECT_TRUE(Soon([&] { return list->IsFilled(); }));
        return SubjectsOf(*list);
    }
    // Presses OK and returns the text of the refusal.
    static std::string Refusal(QWidget& dialog) {
        std::string text;
        WhenOpen([&text](QWidget& box) {
            for (const QLabel* label : box.findChildren<QLabel*>()) text += label->text().toStdString();
            box.close();
        });
        WindowHand(dialog).Click("bOK");
        return text;
    }

    TestFolder home;
    Program program{home};
    Services* services = nullptr;
    Ref<TUser> ann;
};

// "Contains" would become "doesn't contain", for example.
TEST_F(FolderTools, TheWheelChangesNothingInTheFinder) {
    services->window.ListCommands().FindProperty("MsgSearch"_id)->Fire();
    QWidget* finder = FindWindow<QWidget>("MessageFinder");
    ASSERT_TRUE(finder);
    for (QComboBox* box : finder->findChild<QSplitter*>("tsSearch")->findChildren<QComboBox*>()) {
        if (!box->isVisible()) continue;
        const QString chosen = box->currentText();
        QWheelEvent turn({4, 4}, box->mapToGlobal(QPoint(4, 4)), {}, {0, -120}, {}, {}, Qt::NoScrollPhase,
                         false);
        QCoreApplication::sendEvent(box, &turn);
        EXPECT_EQ(box->currentText(), chosen);
    }
}

TEST_F(FolderTools, TheFinderSearchesDecodedTextsAndNamesUnreadableFolders) {
    Add("Inbox", "latin",
        "Content-Type: text/plain; charset=iso-8859-1\r\nContent-Transfer-Encoding: "
        "quoted-printable\r\n\r\nGR=DC=\r\nN tea");
    const MessageId encoded = Add(
        "Work", "base64",
        "Content-Type: text/plain; charset=utf-8\r\nContent-Transfer-Encoding: base64\r\n\r\nZ3LDvG5lcg==");
    Add("Work", "other");
    const fs::path file = Folder("Broken").Handle()->BaseFile();
    fs::create_directories(file);
    services->selection.SelectFolder(&services->store.Folders(*ann).Root());
    services->window.ListCommands().FindProperty("MsgSearch"_id)->Fire();
    QWidget* finder = FindWindow<QWidget>("MessageFinder");
    ASSERT_TRUE(finder);
    auto& form = *static_cast<SearchForm*>(finder->findChild<QSplitter*>("tsSearch"));
    auto& frame = *static_cast<msglist::TMessageListFrame*>(
        finder->findChild<QWidget*>("LFrame")->layout()->itemAt(1)->widget());
    const auto search = [&](const char* text) {
        form.SetSearchText(text);
        QTest::keyClick(form.findChild<FolderView*>(), Qt::Key_Return);
        EXPECT_TRUE(Soon([&] { return frame.Model().Holder() && frame.Model().Holder()->IsFilled(); }));
        return SubjectsOf(*frame.Model().Holder());
    };
    const std::pair<const char*, Subjects> cases[] = {{"&\r\n00:", {"latin", "base64", "other"}},
                                                      {"|\r\n00:", {}},
                                                      {"&\r\n00:grün\r\n31:latin", {"base64"}},
                                                      {"|\r\n00:tea\r\n32:^oth", {"latin", "other"}},
                                                      {"@\r\n1ff:tea", {"latin"}},
                                                      {"&\r\n00:grün", {"latin", "base64"}}};
    for (const auto& [text, expected] : cases) {
        form.FocusText();
        finder->findChild<QTabWidget*>("Book")->setCurrentIndex(0);
        EXPECT_EQ(search(text), expected) << text;
    }
    EXPECT_THAT(finder->findChild<QLabel*>("sbStatus")->text().toStdString(),
                HasSubstr("2 messages in 2 folders"));
    EXPECT_THAT(finder->findChild<QLabel*>("lProblems")->text().toStdString(),
                HasSubstr("Broken could not be searched"));

    const TSearchHistoryItem stored = TSearchHistoryItem::FromText(
        services->store.History(*ann)->GetHistory("MessageFinderSearches").at(0));
    EXPECT_EQ(stored.GetCaption(), "Search for \"grün\"");
    EXPECT_EQ(stored.folders.size(), form.GetFolders().size());

    // An undeleted message returns, as does one that a server has refused to delete.
    const std::pair<MessageValues, Subjects> changes[] = {
        {{.setFlags = MessageFlag::Deleted}, {"latin"}},
        {{.clearFlags = MessageFlag::Deleted}, {"latin", "base64"}}};
    for (const auto& [values, expected] : changes) {
        services->actions.Run(
            services->actions.SetValues(Folder("Work"), std::vector{encoded.number}, values));
        EXPECT_TRUE(Soon([&] { return SubjectsOf(*frame.Model().Holder()) == expected; }));
    }
}

TEST_F(FolderTools, OldMailThatWasFetchedTodayIsFoundByItsDate) {
    Add("Inbox", "old", "Date: Fri, 1 Mar 2019 12:00:00 +0000\r\n\r\ntext");
    Add("Inbox", "older", "Date: Thu, 1 Mar 2012 12:00:00 +0000\r\n\r\ntext");
    Add("Inbox", "undated");
    using namespace std::chrono;
    const TFindMsgParams before{.searchText = "&\r\n", .testsBefore = true, .before = 2020y / 1 / 1};
    TFindMsgParams between = before;
    between.testsAfter = true;
    between.after = 2019y / 1 / 1;
    EXPECT_EQ(Find(before), (Subjects{"old", "older"}));
    EXPECT_EQ(Keep(before), (Subjects{"old", "older"}));
    EXPECT_EQ(Find(between), Subjects{"old"});
    EXPECT_EQ(Keep(between), Subjects{"old"});
}

TEST_F(FolderTools, AnyPartIncludesTheNamesOfAttachments) {
    Add("Inbox", "with file",
        "Content-Type: application/pdf\r\nContent-Disposition: attachment; "
        "filename*=utf-8''%C3%9Cbergabe_2019.pdf\r\n\r\n.");
    Add("Inbox", "other");
    const TFindMsgParams contains{.searchText = "&\r\n80:übergabe"}, lacks{.searchText = "&\r\n81:übergabe"};
    EXPECT_EQ(Find(contains), Subjects{"with file"});
    EXPECT_EQ(Keep(contains), Subjects{"with file"});
    EXPECT_EQ(Find(lacks), Subjects{"other"});
    EXPECT_EQ(Keep(lacks), Subjects{"other"});
    // Neither file mask nor text may find more than the search does.
    EXPECT_EQ(Keep({.searchText = "&\r\n80:other,"}), Subjects{});
    EXPECT_EQ(Keep({.searchText = "&\r\n80:gabe", .wholeWords = true}), Subjects{});
}

TEST_F(FolderTools, ASearchThatFindsNothingNamesTheConditionsOfTheOtherPage) {
    Add("Inbox", "letter", "\r\ntea");
    const auto hint = [] {
        return FindWindow<QWidget>("MessageFinder")->findChild<QLabel*>("lProblems")->text().toStdString();
    };
    EXPECT_EQ(Find({.searchText = "&\r\n00:tea", .withAttachments = true, .inEncrypted = true}), Subjects{});
    EXPECT_THAT(hint(), HasSubstr(": Message has attachments\n"));
    EXPECT_EQ(Find({.searchText = "&\r\n00:coffee"}), Subjects{});
    EXPECT_THAT(hint(), testing::Not(HasSubstr("attachments")));
    // More may be found in the subjects.
    EXPECT_EQ(Find({.searchText = "&\r\n00:tea"}), Subjects{"letter"});
    EXPECT_THAT(hint(), HasSubstr("Only the texts"));
}

TEST_F(FolderTools, AVirtualFolderFollowsItsSourcesAndCountsOnlyIfAsked) {
    Add("Inbox", "bill1");
    Add("Inbox", "letter");
    const MessageId second = Add("Work", "bill2");
    Add("Elsewhere", "bill3");
    WhenOpen([](QWidget& dialog) { WindowHand(dialog).Click("bOK"); });
    TMailFolder* bills = EditNewFolder(*services, nullptr, services->store.Folders(*ann).Root(),
                                       {.isVirtual = true,
                                        .condition = ConditionOfSearch({.searchText = "&\r\n30:bill"}),
                                        .sources = {&Folder("Inbox"), &Folder("Work")}});
    ASSERT_TRUE(bills);
    EXPECT_EQ(bills->GetDisplayName(), "[New virtual folder]");
    const auto list = services->interfaces.Find<msglist::TMLHolders>()->AcquireFolderHolder(*bills);
    const auto lists = [&](const Subjects& expected) {
        return Soon([&] {
            return SubjectsOf(*list) == expected && bills->GetCounts().total == std::ssize(expected);
        });
    };
    EXPECT_TRUE(lists({"bill1", "bill2"}));
    Add("Work", "bill4");
    Add("Work", "note");
    services->actions.Run(
        *services->actions.CreateMsgDeleteAction(Folder("Work"), std::vector{second.number}));
    EXPECT_TRUE(lists({"bill1", "bill4"}));
    EXPECT_EQ(bills->GetCounts().unread, 2);
    for (const auto& [presence, unread] : {std::pair(imap::Mailbox::Presence::Missing, 1),
                                           std::pair(imap::Mailbox::Presence::Selectable, 2)}) {
        imap::SetPresence(Folder("Work"), presence); // as if it were on a server
        EXPECT_TRUE(Folder("Work").Save());
        EXPECT_TRUE(Soon([&] { return bills->GetCounts().unread == unread; }));
    }

    const TMailFolder& root = services->store.Folders(*ann).Root();
    EXPECT_TRUE(Soon([&] { return root.GetSubfolderCounts().total == 6; }));
    WhenOpen([](QWidget& dialog) {
        dialog.findChild<QCheckBox*>("cbUseCounters")->click();
        dialog.findChild<QCheckBox*>("cbUseFilter")->click();
        WindowHand(dialog).Click("bOK");
    });
    ASSERT_TRUE(EditFolder(*services, nullptr, *bills));
    EXPECT_TRUE(lists({"bill1", "letter", "bill4", "note"}));
    EXPECT_TRUE(Soon([&] { return root.GetSubfolderCounts().total == 10; }));
}

// What a virtual folder lists is deleted as in its own folder, here without a Trash.
TEST_F(FolderTools, QuestionsCreateNoTrash) {
    ann->Set(AccountProperty::DeleteMode, int(DeleteMode::MarkOnly));
    Add("Inbox", "letter");
    FolderTree& common = services->store.Folders(services->store.Root());
    ASSERT_FALSE(common.Trash());
    TMailFolder* work = *common.Add(common.Root(), "Work");
    ASSERT_TRUE(work->Handle()->OpenBase()->AddMessage(NewMessage::FromBytes("Subject: s\r\n\r\nx")));
    ASSERT_TRUE(Soon([&] { return work->GetCounts().total == 1; }));
    WhenOpen([](QWidget& dialog) { WindowHand(dialog).Click("bOK"); });
    TMailFolder* view = EditNewFolder(*services, nullptr, common.Root(),
                                      {.isVirtual = true, .sources = {&Folder("Inbox"), work}});
    ASSERT_TRUE(view);
    ASSERT_TRUE(Soon([&] { return view->GetCounts().total == 2; }));
    services->selection.SelectFolder(view);
    const auto askToEmpty = [&] {
        std::string question;
        WhenOpen([&](QWidget& box) {
            for (const QLabel* label : box.findChildren<QLabel*>()) question += label->text().toStdString();
            box.close();
        });
        services->window.Commands().FindProperty("FolderEmpty"_id)->Fire();
        return question;
    };
    const std::string question = askToEmpty();
    EXPECT_THAT(question, HasSubstr(view->GetDisplayName()));
    EXPECT_THAT(question, testing::Not(HasSubstr("Trash")));
    EXPECT_FALSE(common.Trash());

    services->selection.SelectFolder(work);
    EXPECT_THAT(askToEmpty(), HasSubstr("Trash"));
    EXPECT_FALSE(common.Trash());
    bool isOffered = false, isClosed = false;
    WhenOpen("DelFolderConfirm", [&](QWidget& dialog) {
        isOffered = dialog.findChild<QRadioButton*>("rb0")->text().contains("Trash");
        isClosed = dialog.close();
    });
    services->window.Commands().FindProperty("FolderDelete"_id)->Fire();
    ASSERT_TRUE(Soon([&] { return isClosed; }));
    EXPECT_TRUE(isOffered);
    EXPECT_FALSE(common.Trash());
}

TEST_F(FolderTools, AVirtualFolderListsNothingThatItsConditionCannotTell) {
    Add("Inbox", "letter");
    WhenOpen([](QWidget& dialog) { WindowHand(dialog).Click("bOK"); });
    TMailFolder* strangers = EditNewFolder(*services, nullptr, services->store.Folders(*ann).Root(),
                                           {.isVirtual = true,
                                            .condition = "0`28`1`0`Klub", // The sender is not in that book.
                                            .sources = {&Folder("Inbox")}});
    const auto list = services->interfaces.Find<msglist::TMLHolders>()->AcquireFolderHolder(*strangers);
    ASSERT_TRUE(Soon([&] { return list->LoadError().has_value(); }));
    EXPECT_THAT(list->LoadError()->text, HasSubstr("Klub"));
    EXPECT_THAT(SubjectsOf(*list), testing::IsEmpty());
}

TEST_F(FolderTools, AVirtualFolderIsRefreshedWhenThatIsSwitchedOn) {
    Add("Inbox", "letter");
    WhenOpen([](QWidget& dialog) { WindowHand(dialog).Click("bOK"); });
    TMailFolder* friends = EditNewFolder(*services, nullptr, services->store.Folders(*ann).Root(),
                                         {.isVirtual = true,
                                          .condition = "0`11`0`3", // The sender is in the address book.
                                          .sources = {&Folder("Inbox")}});
    const auto list = services->interfaces.Find<msglist::TMLHolders>()->AcquireFolderHolder(*friends);
    friends->Set(VirtualProperty::AutoRefresh, false);
    ASSERT_TRUE(friends->Save());
    ASSERT_TRUE(Soon([&] { return list->IsFilled(); }));
    EXPECT_THAT(SubjectsOf(*list), testing::IsEmpty());
    ASSERT_TRUE(services->interfaces.Find<addrbook::AddressBooks>()->DefaultBook()->AddItem(
        {"Bob", "bob@example.org"}));
    WhenOpen([](QWidget& dialog) {
        dialog.findChild<QCheckBox*>("cbAutoSync")->click();
        WindowHand(dialog).Click("bOK");
    });
    ASSERT_TRUE(EditFolder(*services, nullptr, *friends));
    EXPECT_TRUE(Soon([&] { return SubjectsOf(*list) == Subjects{"letter"}; }));
}

TEST_F(FolderTools, ANewVersionOfAMessageKeepsItsPlaceInAVirtualFolder) {
    Add("Inbox", "one");
    const MessageId old = Add("Inbox", "two");
    Add("Inbox", "three");
    WhenOpen([](QWidget& dialog) { WindowHand(dialog).Click("bOK"); });
    TMailFolder* all = EditNewFolder(*services, nullptr, services->store.Folders(*ann).Root(),
                                     {.isVirtual = true, .sources = {&Folder("Inbox")}});
    services->selection.SelectFolder(all);
    auto& frame = services->interfaces.Find<msglist::MessageLists>()->MainFrame();
    ASSERT_TRUE(Soon([&] { return frame.Model().GetAcceptedCount() == 3; }));
    frame.SelectMessage(old);
    const auto store = services->actions.CreateStoreAction(Folder("Inbox").Handle());
    store->messages.push_back(NewMessage::FromBytes("Subject: two\r\n\r\nwithout its attachment"));
    store->replaces = {Folder("Inbox").Handle(), old.number};
    services->actions.Run(store);
    EXPECT_TRUE(Soon([&] { return frame.CurrentMessage() == MessageId{old.folder, 4}; }));
    EXPECT_EQ(services->selection.Folder(), all);
}

TEST_F(FolderTools, AVirtualFolderStaysRightWhileManyMessagesChange) {
    std::vector<TMailFolder*> sources;
    for (int i = 0; i < 20; ++i) {
        sources.push_back(&Folder("S" + std::to_string(i)));
        std::vector<NewMessage> messages;
        for (int n = 0; n < 100; ++n)
            messages.push_back(NewMessage::FromBytes((n % 2 ? "Subject: bill " : "Subject: note ") +
                                                     std::to_string(i * 100 + n) + "\r\n\r\n."));
        ASSERT_TRUE(sources.back()->Handle()->OpenBase()->AddMessages(messages));
    }
    WhenOpen([](QWidget& dialog) { WindowHand(dialog).Click("bOK"); });
    TMailFolder* bills = EditNewFolder(*services, nullptr, services->store.Folders(*ann).Root(),
                                       {.isVirtual = true,
                                        .condition = ConditionOfSearch({.searchText = "&\r\n30:bill"}),
                                        .fastSearch = FastSearchFlag::Flagged,
                                        .sources = sources});
    services->selection.SelectFolder(bills);
    const auto list = services->interfaces.Find<msglist::TMLHolders>()->AcquireFolderHolder(*bills);
    const auto range = [](MessageNumber first, MessageNumber last) {
        std::vector<MessageNumber> numbers;
        while (first <= last) numbers.push_back(first++);
        return numbers;
    };
    MailActions& actions = services->actions;
    for (std::size_t i = 0; i < sources.size(); ++i) {
        TMailFolder& folder = *sources[i];
        actions.Run(actions.SetValues(folder, range(1, 100), {.setFlags = MessageFlag::Flagged}));
        actions.Run(actions.CreateMsgCopyAction(folder, *sources[(i + 7) % sources.size()], range(1, 40),
                                                {.move = true}));
        actions.Run(*actions.CreateMsgDeleteAction(folder, range(41, 60)));
        actions.Run(actions.SetValues(folder, range(61, 70), {.clearFlags = MessageFlag::Flagged}));
        services->jobs.Run(*services->jobs.CreateFolderActions(FolderJob::kCompress, {&folder}, false));
        QCoreApplication::processEvents();
    }
    Subjects expected;
    for (int n = 1; n < 2000; n += 2)
        if (n % 100 < 40 || n % 100 >= 70) expected.insert("bill " + std::to_string(n));
    EXPECT_TRUE(Soon([&] { return bills->GetCounts().total == std::ssize(expected); }));
    services->selection.SelectFolder(&Folder("Inbox"));
    EXPECT_TRUE(Soon([&] { return SubjectsOf(*list) == expected; }));
}

TEST(VirtualFolders, KeepTheirResultsBetweenRuns) {
    const TestFolder home;
    const auto states = [&] {
        return std::ranges::count(fs::recursive_directory_iterator(home / "data"), "msgs.dump",
                                  [](const auto& entry) { return entry.path().filename(); });
    };
    for (int run = 1; run <= 3; ++run) {
        {
            Program program(home);
            Services& services = program.Run().GetServices();
            ASSERT_TRUE(run > 1 || services.store.AddAccount("Ann"));
            TMailFolder& inbox = *services.store.Folders(*services.store.Accounts().All().at(0)).Inbox();
            // Both changes are made before the virtual folder follows its source.
            for (const char* text : {"Subject: a\r\n\r\nbill", "Subject: b\r\n\r\nnote"})
                ASSERT_TRUE(inbox.Handle()->OpenBase()->AddMessage(NewMessage::FromBytes(text)));
            ASSERT_TRUE(run < 3 ||
                        inbox.Handle()->OpenBase()->Change(std::vector<MessageNumber>{2}, {.memo = "bill"}));
            services.features.Begin();
            if (run == 1) {
                WhenOpen([](QWidget& dialog) { WindowHand(dialog).Click("bOK"); });
                EditNewFolder(services, nullptr, inbox,
                              {.isVirtual = true,
                               .condition = ConditionOfSearch({.searchText = "|\r\n00:bill\r\n50:bill"}),
                               .sources = {&inbox}});
            }
            const TMailFolder& bills = *CollectVirtualFolders(services.store).at(0);
            const auto list = services.interfaces.Find<msglist::TMLHolders>()->AcquireFolderHolder(bills);
            EXPECT_TRUE(Soon([&] { return list->IsFilled(); })) << run;
            EXPECT_EQ(bills.GetCounts().total, run + (run == 3));
            EXPECT_EQ(states(), 0) << "A killed run must not leave an outdated state.";
        }
        EXPECT_EQ(states(), 1) << run;
    }
}

TEST_F(FolderTools, MaintenanceKeepsEveryIntactMessageOnce) {
    constexpr int kFolders = 10, kMessages = 60;
    std::mt19937 random(1);
    const auto readable = [&](int folder) {
        Subjects subjects;
        FolderBase base = Folder("D" + std::to_string(folder)).Handle()->OpenBase();
        for (MessageNumber number = 1; number <= 3 * kMessages; ++number)
            if (const auto body = base->FindBody(number); body && body->Bytes())
                subjects.insert((*base->GetMessage(number))->Subject());
        return subjects;
    };
    const auto overwrite = [&](const fs::path& file) {
        const auto place = random() % (fs::file_size(file) - 512);
        std::fstream stream(file, std::ios::in | std::ios::out | std::ios::binary);
        stream.seekp(static_cast<std::streamoff>(place)) << std::string(512, 'x');
    };
    std::vector<Subjects> intact;
    for (int i = 0; i < kFolders; ++i) {
        std::vector<NewMessage> messages;
        for (int n = 0; n < kMessages; ++n)
            messages.push_back(
                NewMessage::FromBytes("Subject: " + std::to_string(n) + "\r\n\r\n" + std::string(3000, 'a')));
        FolderBase base = Folder("D" + std::to_string(i)).Handle()->OpenBase();
        ASSERT_TRUE(base->AddMessages(messages));
        for (int block = 0; block < 3; ++block) overwrite(base->DataFile());
        intact.push_back(readable(i));
        if (i % 2) overwrite(base->IndexFile());
    }
    QTimer agree; // A rebuilt index is announced, and the removal of duplicates needs an OK.
    agree.callOnTimeout([] {
        if (QWidget* box = QApplication::activeModalWidget(); box && box->inherits("QMessageBox"))
            box->findChild<QPushButton*>("b1")->click();
    });
    agree.start(20);
    WhenOpen("FolderMaintenancer", [&](QWidget& dialog) {
        for (const char* box : {"cbCheckIntegrity", "cbKillDupes", "cbCompress"})
            dialog.findChild<QCheckBox*>(box)->click();
        dialog.findChild<QPushButton*>("bStart")->click();
        EXPECT_TRUE(Soon([&] { return dialog.findChild<QPushButton*>("bClose")->isEnabled(); }));
        EXPECT_EQ(dialog.findChild<QLabel*>("lDamaged")->text(), "10");
        SavePicture(dialog, "maintenance");
        dialog.close();
    });
    RunMaintenanceCentre(*services, &program.Window());
    for (int i = 0; i < kFolders; ++i) {
        const Subjects kept = readable(i);
        EXPECT_GT(intact[i].size(), kMessages / 2u);
        for (const std::string& subject : intact[i])
            EXPECT_EQ(kept.count(subject), 1u) << i << " " << subject;
    }
}

TEST_F(FolderTools, ARepairIsOfferedForTheFolderThatHasDamagedMessages) {
    Add("Home", "intact");
    Add("Work", "damaged", "\r\n" + std::string(60'000, 'a'));
    Add("Work", "intact");
    {
        const FolderBase base = Folder("Work").Handle()->OpenBase();
        std::fstream stream(base.base.DataFile(), std::ios::in | std::ios::out | std::ios::binary);
        stream.seekp(30'000) << std::string(10'000, 'x'); // too much for the spare copies
        fs::remove(base.base.IndexFile());
    }
    bool isRepaired = false;
    WhenOpen("FolderMaintenancer", [&](QWidget& dialog) {
        EXPECT_TRUE(dialog.findChild<QCheckBox*>("cbCheckIntegrity")->isChecked());
        EXPECT_THAT(dialog.findChild<FolderView*>("xtFolders")->CheckedFolders(),
                    ElementsAre(&Folder("Work")));
        WindowHand(dialog).Click("bStart");
        EXPECT_TRUE(Soon([&] { return dialog.findChild<QPushButton*>("bClose")->isEnabled(); }));
        EXPECT_EQ(dialog.findChild<QLabel*>("lDamaged")->text(), "1");
        WindowHand(dialog).Click("bClose");
        isRepaired = true;
    });
    QTimer answer; // Other notices about the damage may come before or after the question.
    answer.callOnTimeout([] {
        const auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget());
        if (!box) return;
        for (QAbstractButton* button : box->buttons())
            if (box->buttonRole(button) != QMessageBox::NoRole) return button->click();
    });
    answer.start(20);
    EXPECT_EQ(Folder("Work").Handle()->OpenBase()->Count().ValueOr(0), 2);
    EXPECT_TRUE(Soon([&] { return isRepaired; }));
}

TEST_F(FolderTools, ThePropertiesChangeNothingUntilAllChecksPass) {
    ann->Set(AccountProperty::FromName, "Ann");
    Add("Work", "kept");
    const fs::path elsewhere = home / "elsewhere";
    const std::size_t count = services->store.Folders(*ann).All().size();
    WhenOpen([&](QWidget& dialog) {
        const auto set = [&](const char* name, const std::string& text) {
            dialog.findChild<QLineEdit*>(name)->setText(QString::fromStdString(text));
        };
        for (const auto& [name, refusal] : {std::pair(" ", "specify the folder name"),
                                            {"WORK", "There is a folder"},
                                            {"a.", "trailing dots"}}) {
            set("eName", name);
            EXPECT_THAT(Refusal(dialog), HasSubstr(refusal));
        }
        set("eName", "Fresh");
        set("eHomeDir", Folder("Work").Handle()->BaseFile().parent_path().string() + "/");
        EXPECT_THAT(Refusal(dialog), HasSubstr("used by the folder"));
        set("eHomeDir", elsewhere.string());
        dialog.findChild<QCheckBox*>("cbFolderDel")->click();
        dialog.findChild<QRadioButton*>("rbDelFolder")->click();
        set("eDelFolder", "Nowhere");
        EXPECT_THAT(Refusal(dialog), HasSubstr("Cannot find the folder"));
        EXPECT_EQ(services->store.Folders(*ann).All().size(), count);
        EXPECT_FALSE(fs::exists(elsewhere));
        set("eDelFolder", "Work");
        dialog.findChild<QComboBox*>("eOrg")->setEditText("Club");
        WindowHand(dialog).Click("bOK");
    });
    const TMailFolder* fresh = EditNewFolder(*services, nullptr, services->store.Folders(*ann).Root(), {});
    ASSERT_TRUE(fresh);
    EXPECT_EQ(fresh->Handle()->BaseFile().parent_path(), elsewhere);
    EXPECT_EQ(fresh->GetDeleteTarget().folder, &Folder("Work"));
    EXPECT_EQ(fresh->Get(FolderProperty::FromName), "");
    EXPECT_EQ(fresh->GetIdentity().organization, "Club");
}

TEST_F(FolderTools, TheOutboxHasNoLimits) {
    for (const std::string path : {"Work", "Outbox"}) {
        TMailFolder& folder = Folder(path);
        folder.Set(FolderProperty::KeepMessages, true);
        folder.Set(FolderProperty::MaxMessages, 1);
        folder.Set(FolderProperty::PurgeInMaintenance, true);
        const std::vector numbers{Add(path, "a").number, Add(path, "b").number};
        ASSERT_TRUE(folder.Handle()->OpenBase()->Change(numbers, {.setFlags = MessageFlag::Read}));
    }
    ProcessFoldersOnExit(*services);
    for (const std::string path : {"Work", "Outbox"}) {
        const bool hasLimits = path == "Work";
        int left = 0;
        EXPECT_TRUE(Folder(path).Handle()->OpenBase()->ForEach({}, [&](const auto&) { return ++left > 0; }));
        EXPECT_EQ(left, hasLimits ? 1 : 2) << path;
        WhenOpen([hasLimits](QWidget& dialog) {
            const auto isShown = [&](const char* name) {
                const QWidget* control = dialog.findChild<QWidget*>(name);
                return control->isVisibleTo(control->parentWidget());
            };
            for (const char* name :
                 {"lLimits", "cbKeepMsgs", "eMaxMsgs", "cbKeepDays", "eMaxDays", "cbPurge"})
                EXPECT_EQ(isShown(name), hasLimits) << name;
            EXPECT_TRUE(isShown("cbCompress"));
            dialog.close();
        });
        EditFolder(*services, nullptr, Folder(path));
    }
}

TEST_F(FolderTools, TheExitFreesTheSpaceOfWhatHasLeftTheTrashOrTheOutbox) {
    for (const char* name : {"Trash", "Outbox"}) {
        SCOPED_TRACE(name);
        const auto folder = Folder(name).Handle();
        const MessageNumber number = Add(name, "a").number;
        ASSERT_TRUE(folder->OpenBase()->Change({&number, 1}, {.setFlags = MessageFlag::Deleted}));
        ProcessFoldersOnExit(*services);
        EXPECT_FALSE(folder->OpenBase()->GetRecord(number));
    }

    // The user can still undelete this one.
    ann->Set(AccountProperty::DeleteMode, std::int32_t(DeleteMode::MarkOnly));
    const MessageNumber marked = Add("Outbox", "b").number;
    const auto outbox = Folder("Outbox").Handle();
    ASSERT_TRUE(outbox->OpenBase()->Change({&marked, 1}, {.setFlags = MessageFlag::Deleted}));
    ProcessFoldersOnExit(*services);
    EXPECT_TRUE(outbox->OpenBase()->GetRecord(marked));

    // A common folder with this name must not bring a common Trash along.
    FolderTree& common = services->store.Folders(services->store.Root());
    const auto archive = (*common.Add(common.Root(), "Outbox"))->Handle();
    const auto old = archive->OpenBase()->AddMessage(NewMessage::FromBytes("Subject: c\r\n\r\ntext"));
    ASSERT_TRUE(old && archive->OpenBase()->Change({&*old, 1}, {.setFlags = MessageFlag::Deleted}));
    ProcessFoldersOnExit(*services);
    EXPECT_FALSE(common.Trash());
}

// The end of the desktop's session leaves no time for that.
TEST(OutboxAtTheStart, FreesTheSpaceOfLargeMessagesThatHaveLeftIt) {
    const TestFolder home;
    MessageNumber draft = 0;
    for (const bool isNextStart : {false, true}) {
        Program program(home);
        ASSERT_TRUE(program.Started());
        Services& services = program.Run().GetServices();
        const Ref<TUser> ann =
            isNextStart ? services.store.Accounts().All().front() : *services.store.AddAccount("Ann");
        const Ref<FolderHandle> outbox = services.store.Folders(*ann).Outbox()->Handle();
        if (isNextStart) {
            program.Run().Begin();
            EXPECT_TRUE(Soon([&] { return fs::file_size(outbox->BaseFile()) < 1'000'000; }));
            EXPECT_EQ((*outbox->OpenBase()->GetMessage(draft))->Subject(), "draft");
            continue;
        }
        const auto sent = outbox->OpenBase()->AddMessage(
            NewMessage::FromBytes("Subject: sent\r\n\r\n" + std::string(12'000'000, 'x')));
        draft = *outbox->OpenBase()->AddMessage(NewMessage::FromBytes("Subject: draft\r\n\r\ntext"));
        ASSERT_TRUE(outbox->OpenBase()->Change({&*sent, 1}, {.setFlags = MessageFlag::Deleted}));
    }
}

TEST_F(FolderTools, AFolderTakesNoSenderAlongToAnotherAccount) {
    ann->Set(AccountProperty::FromAddress, "ann@mail.test");
    const Ref<TUser> bob = *services->store.AddAccount("Bob");
    bob->Set(AccountProperty::FromAddress, "bob@mail.test");
    const std::uint32_t work = Folder("Work").Number();
    WhenOpen([&](QWidget& dialog) {
        WhenOpen([&](QWidget& selector) {
            EXPECT_TRUE(
                selector.findChild<FolderView*>()->SelectFolder(services->store.Folders(*bob).Root()));
            WindowHand(selector).Click("bOK");
        });
        WindowHand(dialog).Click("bBrowseParent");
        WindowHand(dialog).Click("bOK");
    });
    ASSERT_TRUE(EditFolder(*services, nullptr, Folder("Work")));
    const TMailFolder* moved = services->store.FindFolderByNumber(work);
    ASSERT_TRUE(moved && &moved->Account() == bob.get());
    EXPECT_EQ(moved->Get(FolderProperty::FromAddress), "");
}

TEST_F(FolderTools, ALargeFolderMovesWhileTheWindowsWork) {
    Add("Work", "large", "\r\n" + std::string(10'000'000, 'x'));
    const fs::path elsewhere = home / "elsewhere";
    const auto moveTo = [&](const char* button) {
        WhenOpen([&](QWidget& dialog) {
            dialog.findChild<QLineEdit*>("eHomeDir")->setText(QString::fromStdString(elsewhere));
            QTimer::singleShot(0, &dialog, [&] {
                QWidget* progress = nullptr;
                EXPECT_TRUE(
                    Soon([&] { return (progress = FindWindow<QWidget>("TProgressForm")) != nullptr; }));
                if (progress && *button) WindowHand(*progress).Click(button);
                if (*button && Soon([&] { return dialog.isEnabled(); })) dialog.close();
            });
            WindowHand(dialog).Click("bOK");
        });
        return EditFolder(*services, nullptr, Folder("Work"));
    };
    EXPECT_FALSE(moveTo("bCancel"));
    EXPECT_FALSE(fs::exists(elsewhere));
    EXPECT_TRUE(moveTo(""));
    EXPECT_EQ(Folder("Work").Handle()->BaseFile().parent_path(), elsewhere);
    EXPECT_EQ(Folder("Work").Handle()->OpenBase()->Count().ValueOr(0), 1);
}

TEST_F(FolderTools, ExtractionWritesOnlyInsideTheChosenDirectory) {
    const fs::path target = home / "out" / "files", outside = home / "out" / "x";
    fs::create_directories(target);
    std::ofstream(outside) << "old";
    fs::create_symlink(outside, target / "link");
    std::vector<MessageId> messages;
    for (const std::string& name : {std::string("../x"), outside.string(), std::string("link")})
        messages.push_back(
            Add("Inbox", "a",
                "Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\nHi\r\n--b\r\nContent-Type: "
                "application/octet-stream\r\n"
                "Content-Disposition: attachment; filename=\"" +
                    name + "\"\r\n\r\nnew\r\n--b\r\n\r\nBye\r\n--b--\r\n"));
    for (const char* choice : {"rbOverwrite", "rbIncrement"}) {
        const QPointer window = OpenAttachmentExtractor(*services, &program.Window(), messages, true);
        window->findChild<QLineEdit*>("eDir")->setText(QString::fromStdString(target.string()));
        window->findChild<QRadioButton*>(choice)->click();
        WindowHand(*window).Click("bOK");
        ASSERT_TRUE(Soon([&] { return !window; }));
    }
    std::set<std::string> names;
    for (const auto& entry : fs::directory_iterator(target)) names.insert(entry.path().filename());
    EXPECT_THAT(names, ElementsAre("link", "link(1)", "x", "x(1)", "x(2)"));
    EXPECT_EQ(*PlainFiles().Read(outside), "old");
}

// Without a connection, an IMAP account may have only the header.
TEST_F(FolderTools, ExtractionNamesMessagesWithoutTheirText) {
    NewMessage header =
        NewMessage::FromBytes("Subject: a\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n");
    header.flags = MessageFlag::HeaderOnly;
    const auto number = Folder("Work").Handle()->OpenBase()->AddMessage(header);
    const QPointer window =
        OpenAttachmentExtractor(*services, &program.Window(), {{Folder("Work").Number(), *number}}, true);
    window->findChild<QLineEdit*>("eDir")->setText(QString::fromStdString((home / "out").string()));
    std::string told;
    WhenOpen([&](QWidget& box) {
        for (const QLabel* label : box.findChildren<QLabel*>()) told += label->text().toStdString();
        box.close();
    });
    WindowHand(*window).Click("bOK");
    ASSERT_TRUE(Soon([&] { return !window; }));
    EXPECT_THAT(told, HasSubstr("could not be read: 1"));
}

TEST_F(FolderTools, AQuestionOfAnExtractionLetsTheProgramEnd) {
    const MessageId message =
        Add("Inbox", "a",
            "Content-Type: application/pdf; name=a.pdf\r\nContent-Disposition: attachment\r\n\r\n.");
    OpenAttachmentExtractor(*services, &program.Window(), {message}, false);
    WhenOpen([](QWidget&) { std::raise(SIGTERM); });
    QCoreApplication::exec();
}

TEST_F(FolderTools, MaintenanceReportsWhatItDid) {
    for (const char* subject : {"twice", "twice", "once"})
        Add("Work", subject, "Date: 1 Jan 2020 10:00 +0000\r\n\r\n.");
    WhenOpen([](QWidget& dialog) {
        EXPECT_FALSE(dialog.findChild<QPushButton*>("bStart")->isEnabled());
        for (const char* box : {"cbCheckIntegrity", "cbKillDupes", "cbCompress"})
            dialog.findChild<QCheckBox*>(box)->click();
        for (const char* answer : {"b2", "b1"}) { // Cancel, and then OK.
            WhenOpen([=](QWidget& question) {
                EXPECT_TRUE(question.findChild<QLabel*>("lDetails")->text().contains("Work: 1"));
                WindowHand(question).Click(answer);
            });
            WindowHand(dialog).Click("bStart");
            EXPECT_TRUE(Soon([&] { return dialog.findChild<QPushButton*>("bClose")->isEnabled(); }));
            EXPECT_EQ(dialog.findChild<QLabel*>("lDupes")->text(), "1") << answer;
            EXPECT_EQ(dialog.findChild<QLabel*>("lDamaged")->text(), "0");
            if (answer == std::string("b2")) WindowHand(dialog).Click("bStart"); // back to the choices
        }
        WindowHand(dialog).Click("bClose");
    });
    RunMaintenanceCentre(*services, &program.Window());
    EXPECT_EQ(*Folder("Work").Handle()->OpenBase()->Count(), 2);
}

TEST_F(FolderTools, AnUnattendedMaintenanceClosesItsWindowUnlessTheUserPressesSpace) {
    Add("Work", "once");
    TFolderIDList folders;
    folders.Add(Folder("Work"));
    const QPointer window = StartMaintenance(
        *services, {.folders = folders.GetText(services->store), .check = true, .isInBackground = true});
    EXPECT_TRUE(window->isVisible() && !window->isModal());
    const auto* line = window->findChild<QLabel*>("lCurProcess");
    ASSERT_TRUE(Soon([&] { return line->text().contains("SPACE"); }));
    window->activateWindow();
    ASSERT_TRUE(Soon([&] { return window->isActiveWindow(); }));
    QTest::keyClick(window->findChild<QPushButton*>("bClose"), Qt::Key_Space);
    EXPECT_FALSE(line->text().contains("SPACE"));
    window->close();
    EXPECT_TRUE(Soon([&] { return !window; }));
}

TEST_F(FolderTools, RefilteringCoversAllFoldersAndATestChangesNothing) {
    auto& offices = *services->interfaces.Find<filters::SortingOffices>();
    auto rule = std::make_shared<filters::TMessageFilter>();
    std::string_view text = "beginFilter\nName: r\nFilter: \nIsActive\nFlag\nendFilter\n";
    ReadRuleText(*rule, text, offices.TextContext());
    ASSERT_TRUE(
        offices.SetFilterList(*ann, filters::RuleSetKind::Read, filters::TMsgFilterList({{rule, 0}})));
    const MessageId unread = Add("Work", "unread");
    for (const char* folder : {"Work", "Home"}) {
        NewMessage read = NewMessage::FromBytes("Subject: read\r\n\r\n.");
        read.flags |= MessageFlag::Read;
        ASSERT_TRUE(Folder(folder).Handle()->OpenBase()->AddMessage(read));
    }
    for (const bool isTest : {true, false}) {
        WhenOpen([](QWidget& dialog) {
            WindowHand(dialog).Click("bOK");
            EXPECT_TRUE(Soon([&] { return dialog.findChild<QPushButton*>("bOK")->isEnabled(); }));
            EXPECT_EQ(dialog.findChild<QLabel*>("lProcessed")->text(), "3");
            EXPECT_EQ(dialog.findChild<QLabel*>("lFiltered")->text(), "2");
            WindowHand(dialog).Click("bOK");
        });
        RunRefilterDialog(*services, nullptr,
                          {.folders = {&Folder("Work"), &Folder("Home")}, .isTest = isTest});
        EXPECT_EQ(Folder("Home").Handle()->OpenBase()->GetRecord(1)->Is(MessageFlag::Flagged), !isTest);
        EXPECT_FALSE(Folder("Work").Handle()->OpenBase()->GetRecord(unread.number)->Is(MessageFlag::Flagged));
    }
}

TEST_F(FolderTools, RefilteringReportsWhatFails) {
    auto& offices = *services->interfaces.Find<filters::SortingOffices>();
    filters::TMsgFilterList rules;
    for (std::string_view text :
         {"beginFilter\nName: r\nFilter: \nIsActive\nIsContinue\nFlag\nendFilter\n",
          "beginFilter\nName: s\nFilter: 0`2`0`one\nIsActive\nMoveMessage folder Nowhere\nendFilter\n"}) {
        auto rule = std::make_shared<filters::TMessageFilter>();
        ReadRuleText(*rule, text, offices.TextContext());
        rules.Add(rule);
    }
    ASSERT_TRUE(offices.SetFilterList(*ann, filters::RuleSetKind::Incoming, rules));
    Add("Work", "one");
    Add("Work", "two");
    WhenOpen([](QWidget& dialog) {
        dialog.findChild<QCheckBox*>("cbReceived")->setChecked(true);
        WindowHand(dialog).Click("bOK");
        EXPECT_TRUE(Soon([&] { return dialog.findChild<QPushButton*>("bOK")->isEnabled(); }));
        EXPECT_EQ(dialog.findChild<QLabel*>("lFiltered")->text(), "1");
        EXPECT_EQ(dialog.findChild<QLabel*>("lFailed")->text(), "1");
        EXPECT_TRUE(dialog.findChild<QPlainTextEdit*>("eLog")->toPlainText().contains("Nowhere"));
        WindowHand(dialog).Click("bOK");
    });
    RunRefilterDialog(*services, nullptr, {.folders = {&Folder("Work")}});
}

TEST_F(FolderTools, SortingKeepsToTheChosenLevel) {
    for (const char* path : {"P\\b\\z", "P\\b\\y", "P\\a", "P\\c"}) Folder(path);
    Add("P\\a", "one");
    const auto names = [&](const char* path) {
        std::string all;
        for (const TMailFolder* folder : Folder(path).Subfolders()) all += folder->GetName();
        return all;
    };
    ASSERT_TRUE(SortFolders(Folder("P\\c"), {.key = FolderSort::Total}));
    EXPECT_EQ(names("P") + names("P\\b"), "bcazy");
    ASSERT_TRUE(SortFolders(Folder("P"), {.target = FolderSort::SubItems, .isRecursive = true}));
    EXPECT_EQ(names("P") + names("P\\b"), "abcyz");
}

}
}
