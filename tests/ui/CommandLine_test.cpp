#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <QCloseEvent>
#include <QProcess>
#include <QTimer>
#include <fstream>

#include "core/Log.h"
#include "core/tasks/TaskExecutor.h"
#include "support/Modal.h"
#include "support/Program.h"
#include "ui/shell/FeatureList.h"
#include "ui/shell/UserTasks.h"

namespace mailer {
namespace {

using ::testing::HasSubstr;

constexpr int kPatience = 60'000;

struct Outcome {
    int code;
    std::string output;
};

void StartIn(const TestFolder& home, QProcess& process, const QString& program,
             const QStringList& parameters) {
    process.setWorkingDirectory(QString::fromStdString(home.Path()));
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert("XDG_DATA_HOME", (home / "data").c_str()); // never the user's own mail
    environment.insert("XDG_CONFIG_HOME", (home / "config").c_str());
    process.setProcessEnvironment(environment);
    process.setProcessChannelMode(QProcess::MergedChannels);
    process.start(program, parameters);
}

Outcome RunIn(const TestFolder& home, const QString& program, const QStringList& parameters) {
    QProcess process;
    StartIn(home, process, program, parameters);
    process.write("correct horse\n");
    EXPECT_TRUE(process.waitForFinished(kPatience));
    return {process.exitCode(), process.readAll().toStdString()};
}

TEST(CommandLine, AScriptNeedsNoAnswersAndHearsOfFailures) {
    const TestFolder home;
    ASSERT_TRUE(Program(home).Run().Store().AddAccount("Home"));
    std::ofstream(home / "1.eml") << "From: a@b.test\r\nSubject: one\r\n\r\nFrom here\r\n";
    std::ofstream(home / "2.eml") << "From: a@b.test\r\nSubject: two\r\n\r\ntext\r\n";
    std::ofstream(home / "text") << "%ATTACHFILE=\"/etc/passwd\"";
    std::ofstream(home / "libz.so.1") << "No library is loaded from the current folder.";
    Outcome run = RunIn(home, ProgramPath(),
                        {"/PASSWORD_FD:0", "/ADDU=Work;FROMADDR=me@work.test", "/IMPORTU=Work;IN=*.eml;DEL",
                         "/MAILU=Work;TO=x@y.test;S='a \"%DATE';IT='%SUBJECT=\"other\"';TEXT=text;A=text",
                         "/EXPORTU=Work;X;O=all", "/EXPORTU=Work;F=Outbox;X;O=all;DEL",
                         "/EXPORTU=Work;F=Outbox;X;O=all", "/EXPORTU=Work;START=-1;O=last", "/EXIT"});
    EXPECT_EQ(run.code, 0) << run.output;
    EXPECT_FALSE(exists(home / "1.eml"));
    EXPECT_TRUE(exists(home / "last/00000001.eml") && !exists(home / "last/00000002.eml"));
    run = RunIn(home, "python3",
                {"-c",
                 "import mailbox\nfor m in mailbox.mbox('all'): print(m['Subject'], [p.get_payload(decode="
                 "True).decode().strip() for p in m.walk() if not p.is_multipart()])"});
    EXPECT_EQ(run.output,
              "one ['>From here']\ntwo ['text']\n"
              "a \"%DATE ['%ATTACHFILE=\"/etc/passwd\"', '%ATTACHFILE=\"/etc/passwd\"']\n");

    run = RunIn(home, ProgramPath(),
                {"/PASSWORD_FD:0", "/IMPORTU=Work;F=Trash;X;IN=all;DEL",
                 "/EXPORTU=Work;F=Trash;UNREAD;O=again", "/EXIT"});
    EXPECT_EQ(run.code, 0) << run.output;
    // The third message is in the Trash already, as a read one.
    EXPECT_TRUE(!exists(home / "all") && exists(home / "again/00000002.eml"));

    // Another program is still delivering mail to this mailbox.
    std::ofstream box(home / "box");
    box << "From a@b.test Mon May  4 01:02:03 2026\nSubject: one\n\ntext\n" << std::flush;
    std::ofstream(home / "other box") << "From a@b.test Mon May  4 01:02:03 2026\nSubject: two\n\ntext\n";
    run = RunIn(home, ProgramPath(), {"/PASSWORD_FD:0", "/IMPORTU=Work;X;IN=box;IN=other box;DEL", "/EXIT"});
    EXPECT_EQ(run.code, 1);
    EXPECT_TRUE(exists(home / "box") && !exists(home / "other box")) << run.output;
    std::ofstream(home / "outlook.msg") << "\xD0\xCF\x11\xE0\xA1\xB1\x1A\xE1 and more";
    run = RunIn(home, ProgramPath(), {"/PASSWORD_FD:0", "/IMPORTU=Work;IN=*.msg;DEL", "/EXIT"});
    EXPECT_EQ(run.code, 1);
    EXPECT_TRUE(exists(home / "outlook.msg")) << run.output;

    run = RunIn(home, ProgramPath(),
                {"/PASSWORD_FD:0", "/EXPORTU=Work;F=Typo;O=none;DEL", "/EXPORTU=Work;O=after", "/EXIT"});
    EXPECT_EQ(run.code, 1);
    EXPECT_THAT(run.output, HasSubstr("Folder \"Typo\""));
    EXPECT_TRUE(exists(home / "after/00000002.eml"));
    EXPECT_EQ(RunIn(home, ProgramPath(), {"/PASSWORD_FD:0", "/LDIFIMPORTIN=typo.ldif", "/EXIT"}).code, 1);

    // Nothing leaves from another account than the one that was named. None is the default one.
    run = RunIn(
        home, ProgramPath(),
        {"/PASSWORD_FD:0", "/MAILU=Wrok;TO=x@y.test", "/MAILF=Typo;TO=x@y.test", "/MAILF=Inbox;TO=x@y.test",
         "/MAILTO=x@y.test", "/MAILU=Work;TO=x@y.test z@y.test", "/MAILU=Work;SEND",
         "/EXPORTU=Home;F=Outbox;O=sent", "/EXPORTU=Work;F=Outbox;O=sent", "/EXIT"});
    EXPECT_EQ(run.code, 1);
    for (const char* error :
         {"Account \"Wrok\"", "Folder \"Typo\"", "have a folder \"Inbox\"", "configured as default",
          "\"x@y.test z@y.test\" is not one", "no address to write to"})
        EXPECT_THAT(run.output, HasSubstr(error));
    EXPECT_FALSE(exists(home / "sent/00000001.eml") || exists(home / "sent/00000002.eml"));
}

TEST(CommandLine, AScriptCreatesTheFirstAccount) {
    const TestFolder home;
    std::ofstream(home / "1.eml") << "Subject: one\r\n\r\ntext\r\n";
    const Outcome run =
        RunIn(home, ProgramPath(),
              {"/PASSWORD_FD:0", "/ADDU=Home", "/IMPORTU=Home;IN=1.eml", "/EXPORTU=Home;O=out", "/EXIT"});
    EXPECT_EQ(run.code, 0) << run.output;
    EXPECT_TRUE(exists(home / "out/00000001.eml"));

    const Outcome check = RunIn(home, ProgramPath(), {"/PASSWORD_FD:0", "/CHECKHome", "/EXIT"});
    EXPECT_EQ(check.code, 1);
    EXPECT_THAT(check.output, HasSubstr("server for account Home")) << "a box would wait for ever";
    const std::string output =
        RunIn(home, ProgramPath(), {"/PASSWORD_FD:0", "/CHECKTypo;Home;'a;b'", "/EXIT"}).output;
    for (const char* name : {"No account is called \"Typo\".", "No account is called \"a;b\"."})
        EXPECT_THAT(output, HasSubstr(name));
    EXPECT_THAT(output, HasSubstr("server for account Home"));
}

TEST(CommandLine, TheNextSwitchFindsTheServersInboxOfANewAccount) {
    const TestFolder home;
    Program program(home);
    ASSERT_TRUE(program.Started());
    Services& services = program.Run().GetServices();
    ASSERT_TRUE(services.features.RunSwitch("/ADDU=Ann;IMAP"));
    const Ref<TUser> account = services.store.Accounts().FindUser("Ann");
    ASSERT_TRUE(account);
    EXPECT_TRUE(services.store.Folders(*account).Inbox()->IsImap());
}

TEST(CommandLine, ExitNeedsNeitherAPasswordNorAnAccount) {
    const TestFolder home;
    EXPECT_EQ(RunIn(home, ProgramPath(), {"/EXIT"}).code, 0);
    QProcess asking; // for a new master password
    StartIn(home, asking, ProgramPath(), {});
    EXPECT_TRUE(WaitUntil([&] { return exists(home / "data/velora/MAIL/crash.new"); }));
    EXPECT_EQ(RunIn(home, ProgramPath(), {"/EXIT"}).code, 0);
    EXPECT_TRUE(asking.waitForFinished(kPatience));
    for (const QStringList& check : {QStringList{"/CHECKALL"}, {"/PASSWORD_FD:0", "/SENDALL"}}) {
        const Outcome run = RunIn(home, ProgramPath(), check);
        EXPECT_EQ(run.code, 1);
        EXPECT_THAT(run.output, HasSubstr("There is no mail to get"));
        EXPECT_FALSE(exists(home / "data/velora/MAIL/master.key"));
    }

    for (const char* last : {"/EXIT", "/TERMINATE", "/CHECKALL"}) {
        const Outcome run = RunIn(home, ProgramPath(), {"/PASSWORD_FD:0", "/REMOVE_ALL_PLUGINS", last});
        EXPECT_EQ(run.code, 0) << last << run.output;
    }

    // The disk with the mail is missing.
    remove_all(home / "data/velora/MAIL");
    EXPECT_EQ(RunIn(home, ProgramPath(), {"/PASSWORD_FD:0", "/ADDU=Home", "/EXIT"}).code, 1);
    EXPECT_FALSE(exists(home / "data/velora/MAIL/master.key"));
}

TEST(CommandLine, ManyStartsAreEachCarriedOutOnceInTheirOwnFolder) {
    const TestFolder home;
    Program program(home);
    const TMailFolder& inbox =
        *program.Run().Store().Folders(**program.Run().Store().AddAccount("Home")).Inbox();
    program.Run().Begin();
    std::ofstream(home / "1.eml") << "Subject: one\r\n\r\ntext\r\n";
    std::array<QProcess, 50> starts;
    for (QProcess& start : starts) {
        start.setWorkingDirectory(QString::fromStdString(home.Path()));
        start.start(ProgramPath(), {"/IMPORTU=Home;IN=1.eml"});
    }
    for (QProcess& start : starts)
        EXPECT_TRUE(QTest::qWaitFor([&] { return start.state() == QProcess::NotRunning; }, kPatience));
    EXPECT_TRUE(QTest::qWaitFor([&] { return inbox.GetCounts().total == 50; }, kPatience));
}

TEST(CommandLine, ACrashLeavesNoMailInACoreFile) {
    rlimit size{};
    ::getrlimit(RLIMIT_CORE, &size);
    size.rlim_cur = size.rlim_max;
    ::setrlimit(RLIMIT_CORE, &size);
    const TestFolder home;
    const Program program(home);
    ::getrlimit(RLIMIT_CORE, &size);
    EXPECT_EQ(size.rlim_cur, 0u);
}

class EndlessJob final : public TMailConnectionCentreTask {
public:
    EndlessJob() : TMailConnectionCentreTask(0, "Home") {}
    std::string_view Kind() const override { return "test"; }
    void Run(std::stop_token stop) override {
        std::mutex mutex;
        std::unique_lock lock(mutex);
        std::condition_variable_any().wait(lock, stop, [] { return false; });
    }
};

TEST(Closing, AsksAboutRunningTasksAndEmptiesTheTrash) {
    for (const char* button : {"bLater", "bOK"}) {
        const TestFolder home;
        Program program(home);
        const Ref<TUser> account = *program.Run().Store().AddAccount("Home");
        account->Set(AccountProperty::EmptyTrashOnExit, true);
        const TMailFolder& trash = **program.Run().Store().Folders(*account).Ensure(StandardFolder::Trash);
        ASSERT_TRUE(trash.Handle()->OpenBase()->AddMessage(NewMessage::FromBytes("Subject: x\r\n\r\nx\r\n")));
        const auto job = std::make_shared<EndlessJob>();
        program.Run().Connections().Add(job);
        ASSERT_TRUE(Soon([&] { return job->IsBusy(); }));

        WhenOpen("TaskFinisher", [&](QWidget& dialog) {
            QCloseEvent byFrame;
            QApplication::sendEvent(program.Window().windowHandle(), &byFrame);
            WindowHand(dialog).Click("bCancel");
        });
        EXPECT_FALSE(program.Window().Quit());
        EXPECT_TRUE(program.Window().isVisible());
        EXPECT_TRUE(job->IsBusy());
        EXPECT_EQ(trash.GetCounts().total, 1);

        WhenOpen("TaskFinisher", [=](QWidget& dialog) { WindowHand(dialog).Click(button); });
        if (!program.Window().close()) {
            EXPECT_TRUE(job->IsBusy());
            program.Run().Connections().DisconnectAll(DisconnectKind::Abort);
        }
        EXPECT_TRUE(Soon([&] { return !program.Window().isVisible(); })) << button;
        EXPECT_EQ(trash.GetCounts().total, 0);
    }
}

TEST(Closing, ANoticeDoesNotKeepOtherStartsWaiting) {
    const TestFolder home;
    Program program(home);
    ASSERT_TRUE(program.Run().Store().AddAccount("Home"));
    bool isAnswered = false;
    WhenOpen([&](QWidget& box) {
        QProcess start;
        start.start(ProgramPath(), {"/MIN"});
        isAnswered = start.waitForFinished(kPatience) && start.exitCode() == 0;
        box.close();
    });
    TellUser("The message was not sent");
    EXPECT_TRUE(program.Window().close());
    EXPECT_TRUE(isAnswered);
}

// The question appears only after a moment, in which the user may click again.
TEST(Closing, ASecondClickDoesNotCloseTheWindowBeforeTheAnswer) {
    const TestFolder home;
    Program program(home);
    ASSERT_TRUE(program.Run().Store().AddAccount("Home"));
    const auto endless = std::make_shared<TaskRun>();
    program.Run().GetServices().interfaces.Get<UserTasks>().Add("Deleting 1 message", endless);
    const auto clickOnFrame = [&] {
        QCloseEvent byFrame;
        QApplication::sendEvent(program.Window().windowHandle(), &byFrame);
        EXPECT_TRUE(program.Window().isVisible());
    };
    WhenOpen("TaskFinisher", [](QWidget& dialog) { WindowHand(dialog).Click("bCancel"); });
    QTimer::singleShot(0, clickOnFrame);
    clickOnFrame();
}

}
}
