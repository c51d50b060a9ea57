#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QComboBox>
#include <QLabel>
#include <QMessageBox>
#include <QProcess>
#include <QStackedWidget>
#include <QToolButton>
#include <fstream>
#include <map>
#include <optional>

#include "app/MainStatusBar.h"
#include "editctl/spelling/SpellCentre.h"
#include "editor/EditorFeature.h"
#include "editor/controls/EditDriver.h"
#include "filters/conditions/Escapes.h"
#include "filters/rules/RuleText.h"
#include "filters/run/SortingOffices.h"
#include "filters/ui/editor/RuleCreator.h"
#include "store/config/Settings.h"
#include "support/Gate.h"
#include "support/Modal.h"
#include "support/Picture.h"
#include "support/Program.h"
#include "support/WaitUntil.h"
#include "support/net/MailServers.h"
#include "tools/ui/finder/SearchForm.h"
#include "ui/shell/MessageWindows.h"
#include "ui/shell/Selection.h"
#include "ui/shell/Services.h"

namespace mailer {
namespace {

using net::testing::MailServers;

constexpr int kPatience = 60'000; // ends a test that hangs, and nothing else

std::string Message(int number) {
    return "From: Bob <bob@mail.test>\r\nTo: ann@mail.test\r\nSubject: m" + std::to_string(number) +
           "\r\n\r\n" + std::string(20'000, 'x') + "\r\n";
}

// How often each message stands in the Inbox.
std::map<std::string, int> Inbox(Program& program) {
    std::map<std::string, int> subjects;
    const auto account = program.Run().Store().Accounts().All().front();
    const auto walked = program.Run().Store().Folders(*account).Inbox()->Handle()->OpenBase()->ForEach(
        {}, [&](const MessageRow& row) {
            ++subjects[std::string(row.Text(MessageField::RawSubject))];
            return true;
        });
    EXPECT_TRUE(walked);
    return subjects;
}

// How many messages the account's folder of this name holds; nothing if there is none.
std::optional<std::size_t> CountOf(Program& program, std::string_view name) {
    const auto account = program.Run().Store().Accounts().All().front();
    const TMailFolder* folder = program.Run().Store().Folders(*account).FindByPath(name);
    return folder ? std::optional<std::size_t>(folder->GetCounts().total) : std::nullopt;
}

std::map<std::string, int> EachOnce(int count) {
    std::map<std::string, int> subjects{{"Welcome to Velora", 1}};
    for (int i = 0; i < count; ++i) subjects["m" + std::to_string(i)] = 1;
    return subjects;
}

// Makes the account as a person does who has got the address and the names of the servers. The password
// may be left for later.
void MakeAccount(QWidget& wizard, const MailServers::Ports& ports, std::uint16_t pop3s,
                 const char* password = "") {
    const WindowHand hand{wizard};
    const auto goTo = [&](const char* page) {
        auto* book = wizard.findChild<QStackedWidget*>("Book");
        for (int i = 0; i < book->count() && book->currentWidget()->objectName() != QLatin1String(page); ++i)
            hand.Click("bNext");
    };
    goTo("DefaultPage");
    hand.Type("eName", "Home");
    goTo("EmailPage");
    hand.Type("eFrom", "Ann Lee");
    hand.Type("eAddress", "ann@mail.test");
    goTo("ServersPage");
    hand.Click("rbPOP");
    hand.Type("ePOP", MailServers::kHost);
    hand.Type("eReceivePort", QString::number(pop3s));
    hand.Type("eSMTP", MailServers::kHost);
    hand.Type("eSendPort", QString::number(ports.smtps));
    goTo("PopPage");
    hand.Type("ePOPuser", MailServers::kUser);
    hand.Type("ePassword", password);
    goTo("FinishPage");
    hand.Click("bNext");
}

TEST(FirstMail, ArrivesAndSurvivesAnEndByForce) {
    MAILER_NEEDS_MAIL_SERVERS();
    MailServers servers;
    Gate gate(servers.GetPorts().pop3s);
    constexpr int kFirst = 3, kAll = 40;
    for (int i = 0; i < kFirst; ++i) servers.Deliver(Message(i));
    const TestFolder home;
    {
        WhenOpen([](QWidget& window) {
            const WindowHand hand{window};
            hand.Type("ePassword", "correct horse");
            hand.Type("eRepeated", "correct horse");
            hand.Click("bConfirm");
        });
        Program program(home, "");
        ASSERT_TRUE(program.Started());
        WhenOpen([&](QWidget& wizard) { MakeAccount(wizard, servers.GetPorts(), gate.Port()); });
        program.Run().Begin();
        ASSERT_EQ(program.Run().Store().Accounts().All().size(), 1u);

        // The wizard has started a check. The servers' authority is unknown. Cancel ends the check and stores
        // nothing.
        WhenOpen([](QWidget& question) { WindowHand(question).Click("bCancel"); });
        ASSERT_TRUE(
            QTest::qWaitFor([&] { return !program.Window().StatusBar().Problem().isEmpty(); }, kPatience));
        EXPECT_FALSE(exists(program.Run().DataFolder() / DataFiles::TrustedServers.enciphered));

        // The next check asks again, and the user accepts the certificate permanently.
        WhenOpen([](QWidget& question) {
            WindowHand(question).Click("bAddToTrusted");
            WhenOpen([](QWidget& login) {
                const WindowHand fields{login};
                fields.Type("ePassword", MailServers::kPassword);
                fields.Click("bConfirm");
            });
        });
        program.Press("AccountFetchMailCurrent");
        const auto& counters = program.Find<QLabel>("sbCounters");
        EXPECT_TRUE(QTest::qWaitFor([&] { return counters.text() == "0 / 4"; }, kPatience))
            << counters.text().toStdString() << program.Find<QToolButton>("sbLog").toolTip().toStdString();
        EXPECT_EQ(Inbox(program), EachOnce(kFirst));
    }

    for (int i = kFirst; i < kAll; ++i) servers.Deliver(Message(i));
    gate.CloseAfter(300'000);
    QProcess velora;
    velora.start(ProgramPath(), {"/PASSWORD_FD:0", "/CHECKALL"});
    velora.write("correct horse\n");
    EXPECT_TRUE(QTest::qWaitFor([&] { return gate.IsClosed(); }, kPatience));
    velora.kill();
    EXPECT_TRUE(velora.waitForFinished());
    gate.Open();

    {
        Program program(home);
        ASSERT_TRUE(program.Started()) << program.Started().error().text;
        program.Run().Begin();
        const auto& counters = program.Find<QLabel>("sbCounters"); // The check at the start gets the rest.
        EXPECT_TRUE(QTest::qWaitFor([&] { return counters.text() == "0 / 41"; }, kPatience))
            << counters.text().toStdString();
        EXPECT_TRUE(QTest::qWaitFor([&] { return program.Run().Connections().Jobs().empty(); }, kPatience));
        EXPECT_EQ(Inbox(program), EachOnce(kAll));
    }

    // Started by a clock, it ends by itself when there is nothing new.
    velora.start(ProgramPath(), {"/PASSWORD_FD:0", "/CHECKALL"});
    velora.write("correct horse\n");
    EXPECT_TRUE(velora.waitForFinished(kPatience));
    EXPECT_EQ(velora.exitCode(), 0);
}

TEST(FirstStart, ChoosesTheSpellingLanguageOfTheSystem) {
    const std::string language = QLocale::system().name().toStdString();
    if (language == "en_US") GTEST_SKIP() << "This is the preset.";
    const TestFolder home;
    Program program(home);
    Services& services = program.Run().GetServices();
    const std::filesystem::path folder = program.Run().DataFolder() / "dictionaries";
    std::filesystem::create_directories(folder);
    std::ofstream(folder / (language + ".aff")) << "SET UTF-8\n";
    std::ofstream(folder / (language + ".dic")) << "1\nHaus\n";
    WhenOpen([&](QWidget& wizard) { MakeAccount(wizard, {}, 1, MailServers::kPassword); });
    program.Run().Begin();
    const auto centre = editctl::SpellCentre();
    EXPECT_EQ(centre->CheckWordInLanguages(
                  centre->ParseLanguageList(services.settings.Get<"Editor/Languages">()), "Haus"),
              editctl::SpellResult::Correct);
}

// Returns the files below a folder that hold one of the texts.
std::vector<std::string> FilesWith(const std::filesystem::path& folder,
                                   std::initializer_list<std::string_view> texts) {
    std::vector<std::string> found;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
        if (!entry.is_regular_file()) continue;
        std::ifstream file(entry.path(), std::ios::binary);
        const std::string bytes(std::istreambuf_iterator<char>(file), {});
        for (const std::string_view text : texts)
            if (bytes.find(text) != std::string::npos) found.push_back(entry.path());
    }
    return found;
}

TEST(ADay, LeadsFromTheFirstStartToARestoredBackupAndLeavesNothingReadable) {
    MAILER_NEEDS_MAIL_SERVERS();
    MailServers servers;
    servers.Deliver("From: Bob <bob@mail.test>\r\nSubject: Plans\r\n\r\nMeet me at the lighthouse\r\n");
    const TestFolder first, second;
    const std::filesystem::path archive = first / "mail.kvk";
    std::map<std::string, int> expected{{"Welcome to Velora", 1}, {"Plans", 1}};
    const auto receives = [&](Program& program) {
        return QTest::qWaitFor(
            [&] { return Inbox(program) == expected && program.Run().Connections().Jobs().empty(); },
            kPatience);
    };
    const auto trustTheServer = [](QWidget& question) { WindowHand(question).Click("bAddToTrusted"); };
    const auto closeWhenDone = [](QWidget& centre) {
        EXPECT_TRUE(
            QTest::qWaitFor([&] { return centre.findChild<QWidget*>("lbMsg")->isVisible(); }, kPatience));
        WindowHand(centre).Click("bOK");
    };
    {
        Program program(first, "first master");
        Services& services = program.Run().GetServices();
        WhenOpen([&](QWidget& wizard) {
            MakeAccount(wizard, servers.GetPorts(), servers.GetPorts().pop3s, MailServers::kPassword);
            WhenOpen(trustTheServer);
        });
        program.Run().Begin();
        ASSERT_TRUE(receives(program)) << program.Window().StatusBar().Problem().toStdString();

        // The server puts the reply into the only mailbox that it has.
        const Ref<TUser> account = services.store.Accounts().All().front();
        services.interfaces.Find<MessageEditors>()->Respond(
            MessageEditors::Response::Reply,
            std::vector<MessageId>{{services.store.Folders(*account).Inbox()->Number(), 2}}, {});
        const auto editors = [&]() -> const auto& {
            return services.interfaces.Find<editor::EditorFeature>()->OpenEditorList();
        };
        ASSERT_TRUE(Soon([&] { return !editors().empty() && editors().back().window->isVisible(); }));
        // Without a display, any window that appears takes the focus, even the mail ticker.
        editor::TMsgEditor& reply = *editors().back().window;
        QTest::keyClicks(reply.focusWidget(), "I will bring the telescope");
        EXPECT_THAT(reply.Body().GetText().toStdString(), testing::HasSubstr("telescope"));
        reply.Commands().FindProperty("Send"_id)->Fire();
        ASSERT_TRUE(QTest::qWaitFor(
            [&] { return services.store.Folders(*account).Sent()->GetCounts().total == 1; }, kPatience));
        ASSERT_TRUE(servers.WaitForMessages(2));
        expected["Re: Plans"] = 1;

        // From now on, Bob's mail goes to a folder of its own.
        WhenOpen([](QWidget& rule) { WindowHand(rule).Click("bOK"); });
        ASSERT_TRUE(filters::CreateRuleFromMessage(services, nullptr,
                                                   {services.store.Folders(*account).Inbox()->Number(), 2}));
        servers.Deliver("From: Bob <bob@mail.test>\r\nSubject: Tickets\r\n\r\nFor the boat\r\n");
        program.Press("AccountFetchMailCurrent");
        ASSERT_TRUE(receives(program));
        EXPECT_EQ(CountOf(program, "Bob"), 1u);

        program.Window().ListCommands().FindProperty("MsgSearch"_id)->Fire();
        QWidget& finder = *FindWindow<QWidget>("MessageFinder");
        auto& form = *static_cast<tools::SearchForm*>(finder.findChild<QSplitter*>("tsSearch"));
        form.SetSearchText("&\r\n00:telescope");
        QTest::keyClick(&form, Qt::Key_Return);
        EXPECT_TRUE(Soon([&] {
            return finder.findChild<QLabel*>("sbStatus")->text().contains("1 message in");
        })) << finder.findChild<QLabel*>("sbStatus")->text().toStdString();

        services.settings.Set<"BackupVersionWarning">(false);
        WhenOpen("BackupCentre", [&](QWidget& centre) {
            const WindowHand hand(centre);
            hand.Type("eBackFile", (first / "mail").c_str());
            hand.Click("bOK");
            centre.findChild<QAbstractButton*>("cbPassword")->click();
            for (const char* field : {"ePsw", "ePswCfm"}) hand.Type(field, "archive secret");
            hand.Click("bOK");
            closeWhenDone(centre);
        });
        program.Window().Commands().SetInt("BackupCenter"_id, "BackupBackup"_id);
        ASSERT_TRUE(exists(archive));
    }
    servers.Deliver("Subject: Later\r\n\r\ntext\r\n");
    {
        Program program(second, "second master");
        WhenOpen([&](QWidget& wizard) {
            WhenOpen("ArchivePassword", [&](QWidget& dialog) {
                WhenOpen("BackupCentre", [&](QWidget& centre) {
                    WindowHand(centre).Click("bOK");
                    // Another computer has made the backup.
                    WhenOpen([](QWidget& box) {
                        const auto& question = static_cast<QMessageBox&>(box);
                        EXPECT_THAT(question.text().toStdString(), testing::HasSubstr("your own backup"));
                        for (QAbstractButton* button : question.buttons())
                            if (question.buttonRole(button) == QMessageBox::YesRole) return button->click();
                    });
                    WindowHand(centre).Click("bOK");
                    closeWhenDone(centre);
                });
                WindowHand(dialog).Type("ePassword", "archive secret");
                WindowHand(dialog).Click("bOK");
            });
            wizard.findChild<QAbstractButton*>("rbRestore")->click();
            WindowHand(wizard).Type("eRestoreFile", archive.c_str());
            WindowHand(wizard).Click("bNext");
        });
        program.Run().Begin();
        ASSERT_EQ(program.Run().Store().Accounts().All().size(), 1u);
        EXPECT_EQ(Inbox(program), expected);
        EXPECT_EQ(CountOf(program, "Bob"), 1u);

        // The restored account knows its password, and which messages it has fetched before.
        expected["Later"] = 1;
        WhenOpen(trustTheServer);
        program.Press("AccountFetchMailCurrent");
        ASSERT_TRUE(receives(program));
    }
    for (const TestFolder* home : {&first, &second})
        EXPECT_THAT(FilesWith(home->Path(), {"first master", "second master", "archive secret",
                                             MailServers::kPassword, "lighthouse", "telescope"}),
                    testing::IsEmpty());
}

Ref<TUser> AddPop3Account(Program& program, int port) {
    const Ref<TUser> account = *program.Run().Store().AddAccount("Home");
    account->Set(AccountProperty::MailServer, "127.0.0.1");
    account->Set(AccountProperty::ReceiveConnection, static_cast<int>(ConnectionSecurity::None));
    account->Set(AccountProperty::PlainLoginAllowed, true);
    account->Set(AccountProperty::Pop3Port, port);
    account->Set(AccountProperty::DeleteFromServer, true);
    account->SetSecret(AccountProperty::UserName, MailServers::kUser);
    account->SetSecret(AccountProperty::Password, MailServers::kPassword);
    EXPECT_TRUE(account->SaveSettings());
    return account;
}

TEST(Closing, WhileMailArrivesLeavesEachMessageOnce) {
    MAILER_NEEDS_MAIL_SERVERS();
    MailServers servers;
    Gate gate(servers.GetPorts().pop3);
    constexpr int kCount = 2000;
    std::map<std::string, int> expected;
    for (int i = 0; i < kCount; ++i) {
        const std::string subject = "m" + std::to_string(i);
        servers.Deliver("Subject: " + subject + "\r\n\r\n" + std::string(900, 'x') + "\r\n");
        expected[subject] = 1;
    }
    const TestFolder home;
    {
        Program program(home);
        AddPop3Account(program, gate.Port());
    }
    // The first run is interrupted, and the second one exits when it has the rest.
    for (const char* lastAnswer : {"bOK", "bLater"}) {
        Program program(home);
        program.Run().Begin();
        const auto receiveSome = [&] {
            gate.CloseAfter(300'000);
            return QTest::qWaitFor([&] { return gate.IsClosed(); }, kPatience);
        };
        const auto close = [&](const char* answer) {
            WhenOpen("TaskFinisher", [&, answer](QWidget& dialog) {
                WindowHand(dialog).Click(answer);
                // After OK, the check finishes its message before the program exits.
                if (answer != std::string_view("bCancel")) gate.Open();
            });
            return program.Window().close();
        };
        gate.CloseAfter(0);
        program.Press("AccountFetchMailCurrent");
        ASSERT_TRUE(receiveSome()) << program.Window().StatusBar().Problem().toStdString();
        EXPECT_FALSE(close("bCancel"));
        ASSERT_TRUE(receiveSome());
        EXPECT_EQ(close(lastAnswer), lastAnswer == std::string_view("bOK"));
        ASSERT_TRUE(QTest::qWaitFor([&] { return !program.Window().isVisible(); }, kPatience));
    }
    Program program(home);
    EXPECT_EQ(Inbox(program), expected);
}

TEST(Closing, WhileARuleWaitsForAProgramOnlyPutsOffItsMail) {
    MAILER_NEEDS_MAIL_SERVERS();
    MailServers servers;
    servers.Deliver(Message(1));
    const TestFolder home;
    {
        Program program(home);
        const Ref<TUser> account = AddPop3Account(program, servers.GetPorts().pop3);
        program.Run().Begin();
        auto& offices = *program.Run().GetServices().interfaces.Find<filters::SortingOffices>();
        const auto rule = std::make_shared<filters::TMessageFilter>();
        const std::string text =
            "beginFilter\nName: r\nFilter: \nIsActive\nRunExternal Wait CmdLine " +
            filters::EscapeValue("sh -c 'touch $0; exec sleep 1000' " + (home / "begun").string()) +
            "\nForward template t address carl@mail.test\nIsSendQueue\nendFilter\n";
        std::string_view rest = text;
        ReadRuleText(*rule, rest, offices.TextContext());
        ASSERT_TRUE(offices.SetFilterList(*account, filters::RuleSetKind::Incoming,
                                          filters::TMsgFilterList({{rule, 0}})));
        program.Press("AccountFetchMailCurrent");
        ASSERT_TRUE(QTest::qWaitFor([&] { return std::filesystem::exists(home / "begun"); }, kPatience));
        // The question comes once the wait is a task.
        ASSERT_TRUE(QTest::qWaitFor(
            [&] {
                return std::ranges::any_of(program.Run().GetServices().connections.Jobs(),
                                           [](const auto& job) { return job->Kind() == "rule"; });
            },
            kPatience));
        WhenOpen("TaskFinisher", [](QWidget& dialog) { WindowHand(dialog).Click("bOK"); });
        EXPECT_TRUE(program.Window().close());
    }
    Program program(home);
    program.Run().Begin();
    program.Press("AccountFetchMailCurrent");
    EXPECT_TRUE(QTest::qWaitFor([&] { return CountOf(program, "Outbox") == 1; }, kPatience));
}

}
}
