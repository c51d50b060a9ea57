#include <gmock/gmock.h>

#include <QCheckBox>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <fstream>
#include <future>

#include "backup/ui/AutoBackup.h"
#include "backup/ui/BackupCentre.h"
#include "backup/ui/BackupFeature.h"
#include "organizer/EventList.h"
#include "organizer/ui/Scheduler.h"
#include "store/accounts/AccountFiles.h"
#include "store/config/ConfigDB.h"
#include "store/config/Settings.h"
#include "support/Modal.h"
#include "support/Program.h"
#include "ui/shell/FeatureList.h"
#include "ui/shell/Selection.h"

namespace mailer::backup {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;

struct BackupWindows : testing::Test {
    void SetUp() override {
        ASSERT_TRUE(program.Started());
        ann = *services.store.AddAccount("Ann");
        services.features.Begin();
        services.selection.SelectFolder(&Folder("Inbox"));
        services.settings.Set<"BackupVersionWarning">(false);
        ASSERT_TRUE(Folder("Inbox").Handle()->OpenBase()->AddMessage(
            NewMessage::FromBytes("Subject: one\r\n\r\ntext")));
    }
    TMailFolder& Folder(std::string_view path) { return **services.store.MakeFolder(path, *ann); }
    void Fire(NameId command, NameId value) { program.Window().Commands().SetInt(command, value); }
    BackupFeature& Feature() { return *services.interfaces.Find<BackupFeature>(); }

    static std::string TextOf(QWidget& window, const char* label) {
        return window.findChild<QLabel*>(label)->text().toStdString();
    }
    static bool Shows(QWidget& window, const char* control) {
        return Soon([&] { return window.findChild<QWidget*>(control)->isVisible(); });
    }
    static void Close(QWidget& centre) {
        ASSERT_TRUE(Shows(centre, "lbMsg"));
        EXPECT_THAT(TextOf(centre, "lProgressTitle"), HasSubstr("is now finished"))
            << centre.findChild<QPlainTextEdit*>("mReport")->toPlainText().toStdString();
        WindowHand(centre).Click("bOK");
    }
    Status RunAction(const TDataContainer& options) {
        auto run = std::async(std::launch::async, [&] { return Feature().RunAutomaticBackup(options, {}); });
        EXPECT_TRUE(Soon([&] { return run.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }));
        EXPECT_TRUE(Soon([] { return !FindWindow("BackupCentre"); }));
        return run.get();
    }

    TestFolder home;
    Program program{home};
    Services& services = program.Run().GetServices();
    Ref<TUser> ann;
};

TEST_F(BackupWindows, ADeletedFolderComesBackFromAProtectedArchive) {
    const fs::path file = home / "mail.kvk";
    ASSERT_TRUE(
        Folder("Work").Handle()->OpenBase()->AddMessage(NewMessage::FromBytes("Subject: two\r\n\r\ntext")));
    WhenOpen("BackupCentre", [&](QWidget& centre) {
        const WindowHand hand(centre);
        hand.Type("eBackFile", file.c_str());
        hand.Click("bOK");
        centre.findChild<QCheckBox*>("cbPassword")->click();
        EXPECT_EQ(centre.focusWidget(), centre.findChild<QWidget*>("ePsw"));
        hand.Type("ePsw", "pw");
        hand.Type("ePswCfm", "pw");
        hand.Click("bOK");
        Close(centre);
    });
    Fire("BackupCenter"_id, "BackupBackup"_id);
    ASSERT_TRUE(services.store.Folders(*ann).Remove(Folder("Work")));

    WhenOpen("ArchivePassword", [&](QWidget& dialog) {
        WhenOpen("BackupCentre", [](QWidget& centre) {
            centre.findChild<QCheckBox*>("cbRestoreSelFolders")->click();
            for (int page = 0; page < 3; ++page) WindowHand(centre).Click("bOK");
            Close(centre);
        });
        WindowHand(dialog).Type("ePassword", "pw");
        WindowHand(dialog).Click("bOK");
    });
    EXPECT_TRUE(Feature().RestoreInteractively(&program.Window(), file));
    EXPECT_EQ(Folder("Work").GetCounts().total, 1);
    EXPECT_EQ(Folder("Inbox").GetCounts().total, 1);
}

TEST_F(BackupWindows, AnAutomaticBackupExpandsItsNameAndReportsErrors) {
    TDataContainer options = AutoBackupSettings::Load(services).options;
    options.Set(ActionProperty::File, "%WDIR%\\auto-%UPPER(\"x\").kvk");
    EXPECT_TRUE(RunAction(options));
    EXPECT_TRUE(Archive::Open(services.dataFolder / "auto-X.kvk", ArchiveKind::Backup));

    std::ofstream(ann->GetFile(DataFiles::AccountProtocol)) << "unreadable";
    const Status second = RunAction(options);
    ASSERT_FALSE(second);
    EXPECT_THAT(second.error().text, HasSubstr("previous archive was kept"));
    options.Set(ActionProperty::AccountNames, "Renamed\r\n");
    EXPECT_THAT(RunAction(options).error().text, HasSubstr("\"Renamed\" no longer exists"));
    options.Set(ActionProperty::WithPassword, true);
    EXPECT_EQ(RunAction(options).error().kind, ErrorKind::WrongKey);
}

TEST_F(BackupWindows, TheReminderComesAfterAWeekAndSchedulesTheBackup) {
    EXPECT_FALSE(FindWindow("AutoBackupQuery"));
    services.settings.Set<"FirstStartDate">(services.settings.Get<"FirstStartDate">() - 8);
    Feature().Begin();
    ASSERT_TRUE(FindWindow("AutoBackupQuery"));
    WindowHand(*FindWindow("AutoBackupQuery")).Click("bOK");
    Feature().Begin();
    EXPECT_FALSE(FindWindow("AutoBackupQuery"));
}

TEST_F(BackupWindows, NothingIsExportedBeforeTheUserConfirmsThePartnersAccounts) {
    SyncSession partner = *SyncSession::Start(home / "shared", home.Path());
    WhenOpen("BackupCentre", [&](QWidget& centre) {
        const WindowHand hand(centre);
        hand.Type("eSyncFolder", (home / "shared").c_str());
        hand.Click("bOK");
        EXPECT_TRUE(Soon([&] { return partner.FindPartner(); }));
        partner.own.accounts = {"Ann"};
        EXPECT_TRUE(partner.Publish(SyncStep::Step1Done));
        EXPECT_TRUE(Shows(centre, "lbPartner"));
        EXPECT_THAT(TextOf(centre, "lbPartner"), HasSubstr("Ann"));
        EXPECT_EQ(ListDirectory(home / "shared").size(), 2u);
        hand.Click("bCancel");
        hand.Click("bCancel");
    });
    Fire("BackupCenter"_id, "BackupSynchronize"_id);
    EXPECT_EQ(ListDirectory(home / "shared").size(), 1u);
}

TEST_F(BackupWindows, TheWizardImportsAProfileAndAsksForNewFolders) {
    const fs::path mail = home / ".thunderbird/p/Mail/Local Folders";
    fs::create_directories(mail);
    std::ofstream(home / ".thunderbird/profiles.ini") << "[Profile0]\nIsRelative=1\nPath=p\n";
    std::ofstream(mail / "Old") << "From - Tue Mar  3 10:15:20 2020\nSubject: old\n\ntext\n";
    const QByteArray realHome = qgetenv("HOME");
    qputenv("HOME", home.Path().c_str());
    WhenOpen("MailboxImporter", [&](QWidget& wizard) {
        const WindowHand hand(wizard);
        hand.Click("bNext");
        EXPECT_TRUE(Shows(wizard, "lBoxes"));
        wizard.findChild<QCheckBox*>("cbPrompt")->click();
        WhenOpen("Folder_Query", [](QWidget& query) { WindowHand(query).Click("bOK"); });
        hand.Click("bNext");
        EXPECT_TRUE(Shows(wizard, "mReport"));
        hand.Click("bNext");
    });
    program.Window().Commands().FindProperty("MessageWizardImport"_id)->Fire();
    qputenv("HOME", realHome);
    EXPECT_EQ(Folder("p\\Local Folders\\Old").GetCounts().total, 1);
}

}
}
