#include <gmock/gmock.h>

#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QTabWidget>
#include <fstream>
#include <future>

#include "backup/ui/AutoBackup.h"
#include "backup/ui/AutoBackupDialogs.h"
#include "backup/ui/BackupCentre.h"
#include "backup/ui/BackupFeature.h"
#include "core/IniFile.h"
#include "crypto/MasterKey.h"
#include "filters/run/SortingOffices.h"
#include "organizer/EventList.h"
#include "organizer/TimeUtil.h"
#include "organizer/ui/OrganizerContext.h"
#include "organizer/ui/Scheduler.h"
#include "store/accounts/AccountFiles.h"
#include "store/config/ConfigDB.h"
#include "store/config/ConfigItems.h"
#include "store/config/Settings.h"
#include "store/folders/FolderIdList.h"
#include "support/Modal.h"
#include "support/Program.h"
#include "ui/shell/FeatureList.h"
#include "ui/shell/Preferences.h"
#include "ui/shell/Selection.h"
#include "ui/tree/CheckListBox.h"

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
    services.settings.Set<"Last backup path">(file.parent_path().string());
    std::ofstream(file) << "an older archive";
    WhenOpen("BackupCentre", [&](QWidget& centre) {
        const WindowHand hand(centre);
        hand.Type("eBackFile", "mail"); // The working directory doesn't matter.
        for (const auto answer : {QMessageBox::NoRole, QMessageBox::YesRole}) {
            EXPECT_EQ(centre.findChild<QLineEdit*>("eBackFile")->text(), "mail");
            WhenOpen([answer](QWidget& box) {
                const auto& question = static_cast<QMessageBox&>(box);
                for (QAbstractButton* button : question.buttons())
                    if (question.buttonRole(button) == answer) return button->click();
            });
            hand.Click("bOK");
        }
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

TEST_F(BackupWindows, AfterAFailureTheSameAccountsAreBackedUp) {
    std::ofstream(home / "file") << "no directory";
    WhenOpen("BackupCentre", [&](QWidget& centre) {
        const WindowHand hand(centre);
        hand.Type("eBackFile", QString::fromStdString((home / "file" / "mail.kvk").string()));
        hand.Click("bOK");
        hand.Click("bSelectAll");
        WhenOpen([](QWidget& box) { box.close(); });
        hand.Click("bOK");
        EXPECT_TRUE(Shows(centre, "eBackFile"));
        hand.Type("eBackFile", QString::fromStdString((home / "mail.kvk").string()));
        hand.Click("bOK");
        hand.Click("bOK");
        Close(centre);
    });
    Fire("BackupCenter"_id, "BackupBackup"_id);
    const auto archive = Archive::Open(home / "mail.kvk", ArchiveKind::Backup);
    ASSERT_TRUE(archive);
    EXPECT_EQ(ArchivedAccounts({*archive}).size(), 2u); // with the common folders
}

TEST_F(BackupWindows, ASwitchRestoresOverExistingAccountsOnlyAfterAQuestion) {
    const fs::path file = home / "mail.kvk";
    TDataContainer options = AutoBackupSettings::Load(services).options;
    options.Set(ActionProperty::File, file.string());
    ASSERT_TRUE(
        Folder("Work").Handle()->OpenBase()->AddMessage(NewMessage::FromBytes("Subject: two\r\n\r\ntext")));
    ASSERT_TRUE(RunAction(options));
    ASSERT_TRUE(services.store.Folders(*ann).Remove(Folder("Work")));
    for (const bool agrees : {false, true}) {
        WhenOpen([&](QWidget& box) {
            const auto& question = static_cast<QMessageBox&>(box);
            EXPECT_THAT(question.text().toStdString(),
                        testing::AllOf(HasSubstr("mail.kvk"), HasSubstr("Ann")));
            for (QAbstractButton* button : question.buttons())
                if (agrees && question.buttonRole(button) == QMessageBox::AcceptRole) return button->click();
            QTest::keyClick(&box, Qt::Key_Return); // Cancel is the preset.
        });
        EXPECT_TRUE(Feature().RunSwitch("/RKVK:" + file.string()));
        EXPECT_EQ(bool(services.store.FindFolder("\\\\Ann\\Work")), agrees);
    }
    EXPECT_EQ(Folder("Work").GetCounts().total, 1);
}

TEST_F(BackupWindows, ARestoredLayoutAppliesAtOnce) {
    const fs::path file = home / "mail.kvk";
    TDataContainer options = AutoBackupSettings::Load(services).options;
    options.Set(ActionProperty::File, file.string());
    const auto arrange = [&](const char* layout, const QRect& place) {
        program.Choose("LayoutMenu", layout);
        program.Window().setGeometry(place);
        QCoreApplication::processEvents();
    };
    const auto placesOf = [](Program& each) {
        std::vector<QRect> places{each.Window().geometry()};
        for (const char* pane : {"ffFolders", "pnMsg_List", "VFrame"})
            places.push_back(each.Find<QWidget>(pane).geometry());
        return places;
    };
    arrange("Three columns", {40, 50, 700, 500});
    const std::vector<QRect> archived = placesOf(program);
    ASSERT_TRUE(RunAction(options));
    arrange("Wide: folders beside list and message", {10, 10, 650, 450});
    ASSERT_NE(placesOf(program), archived);
    WhenOpen("BackupCentre", [](QWidget& centre) {
        for (int page = 0; page < 2; ++page) WindowHand(centre).Click("bOK");
        Close(centre);
    });
    EXPECT_TRUE(Feature().RestoreInteractively(&program.Window(), file));
    EXPECT_EQ(placesOf(program), archived);
}

struct BackupFolderSets : BackupWindows {
    // Backs up a message in "Work".
    void SetUp() override {
        BackupWindows::SetUp();
        TDataContainer options = AutoBackupSettings::Load(services).options;
        options.Set(ActionProperty::File, file.string());
        ASSERT_TRUE(Folder("Work").Handle()->OpenBase()->AddMessage(
            NewMessage::FromBytes("Subject: two\r\n\r\ntext")));
        ASSERT_TRUE(RunAction(options));
    }
    // Stores the set "Mine", by default of "Work" and the Inbox.
    void StoreSet() { StoreSet({&Folder("Work"), &Folder("Inbox")}); }
    void StoreSet(const std::vector<const TMailFolder*>& folders) {
        TFolderIDList list;
        for (const TMailFolder* folder : folders) list.Add(*folder);
        auto& sets = services.config.Single<TConfigFolderSets>();
        sets.Set(TConfigFolderSets::kCount, 1);
        sets.Set(TConfigFolderSets::Entry(0), std::string("Mine"));
        sets.Set(kFolders, list.GetText(services.store));
    }
    void RestoreSet() {
        WhenOpen("BackupCentre", [&](QWidget& centre) {
            const WindowHand hand(centre);
            centre.findChild<QCheckBox*>("cbRestoreSelFolders")->click();
            hand.Click("bOK");
            hand.Click("bOK");
            emit centre.findChild<QComboBox*>("cbFldSet")->activated(0);
            hand.Click("bSaveFldSet");
            EXPECT_THAT(services.config.Single<TConfigFolderSets>().Get(kFolders), HasSubstr("\\Work"));
            hand.Click("bOK");
            Close(centre);
        });
        EXPECT_TRUE(Feature().RestoreInteractively(&program.Window(), file));
    }

    static constexpr Property<std::string> kFolders{10'000'010, "Folders"};
    const fs::path file = home / "mail.kvk";
};

TEST_F(BackupFolderSets, RestoreAFolderThatWasDeleted) {
    StoreSet();
    ASSERT_TRUE(services.store.Folders(*ann).Remove(Folder("Work")));
    RestoreSet();
    EXPECT_EQ(Folder("Work").GetCounts().total, 1);
}

TEST_F(BackupFolderSets, RestoreFoldersOfARenamedAccount) {
    ASSERT_TRUE(services.store.RenameAccount(*ann, "Anna"));
    StoreSet();
    ASSERT_TRUE(services.store.Folders(*ann).Remove(Folder("Work")));
    RestoreSet();
    EXPECT_EQ(Folder("Work").GetCounts().total, 1);
}

TEST_F(BackupFolderSets, AreFollowedAfterTheBackupSettingsWereOpened) {
    StoreSet();
    TDataContainer options = AutoBackupSettings::Load(services).options;
    options.Set(ActionProperty::SomeFolders, true);
    options.Set(ActionProperty::FolderSetName, "Mine");
    options.Set(ActionProperty::KeepToFolderSet, true);
    // The set has changed since it was chosen, and later one of its folders was deleted.
    options.Set(ActionProperty::FolderIds, "");
    ASSERT_TRUE(services.store.RenameAccount(*ann, "Anna"));
    ASSERT_TRUE(services.store.Folders(*ann).Remove(Folder("Work")));
    WhenOpen("GlbBackup", [](QWidget& dialog) {
        dialog.findChild<QTabWidget*>("Pages")->setCurrentIndex(2);
        WindowHand(dialog).Click("bOK");
    });
    ASSERT_TRUE(EditBackupOptions(services, options, &program.Window()));
    EXPECT_TRUE(options.Get(ActionProperty::KeepToFolderSet));
    EXPECT_EQ(options.Get(ActionProperty::FolderSetName), "Mine");
}

TEST_F(BackupFolderSets, KeepTheFoldersOfAccountsThatAreNotShown) {
    const Ref<TUser> bob = *services.store.AddAccount("Bob");
    StoreSet({&Folder("Work"), services.store.Folders(*bob).Inbox()});
    WhenOpen("BackupCentre", [&](QWidget& centre) {
        const WindowHand hand(centre);
        hand.Type("eBackFile", QString::fromStdString(file.string()));
        centre.findChild<QCheckBox*>("cbSelFolders")->click();
        hand.Click("bOK");
        hand.Click("bOK"); // Only the current account is checked.
        emit centre.findChild<QComboBox*>("cbFldSet")->activated(0);
        hand.Click("bUnSelectAllFolders");
        hand.Click("bSaveFldSet");
        WhenOpen([](QWidget& box) { box.close(); });
        hand.Click("bOK"); // Nothing is left to back up.
        EXPECT_TRUE(centre.findChild<QWidget*>("xtFolders")->isVisible());
        centre.close();
        centre.close();
        centre.close();
    });
    Fire("BackupCenter"_id, "BackupBackup"_id);
    const std::string folders = services.config.Single<TConfigFolderSets>().Get(kFolders);
    EXPECT_THAT(folders, testing::AllOf(HasSubstr("Bob\\Inbox"), Not(HasSubstr("Work"))));
}

TEST_F(BackupFolderSets, AreMissedByTheBackupsThatFollowThem) {
    TDataContainer options = AutoBackupSettings::Load(services).options;
    options.Set(ActionProperty::File, file.string());
    options.Set(ActionProperty::SomeFolders, true);
    options.Set(ActionProperty::FolderSetName, "Renamed");
    options.Set(ActionProperty::KeepToFolderSet, true);
    std::string notice;
    WhenOpen([&](QWidget& box) {
        notice = static_cast<QMessageBox&>(box).text().toStdString();
        box.close();
    });
    EXPECT_TRUE(RunAction(options));
    EXPECT_TRUE(Soon([&] { return !notice.empty(); }));
    EXPECT_THAT(notice, HasSubstr("\"Renamed\""));
    EXPECT_EQ(std::ranges::count(ListDirectory(home.Path()), ".kvk",
                                 [](const auto& entry) { return entry.path().extension(); }),
              1)
        << "each run would keep another archive";
}

TEST_F(BackupWindows, AutomaticBackupsNeedAFolderOfTheirAccounts) {
    TDataContainer options = AutoBackupSettings::Load(services).options;
    WhenOpen("GlbBackup", [&](QWidget& dialog) {
        const WindowHand hand(dialog);
        dialog.findChild<QTabWidget*>("Pages")->setCurrentIndex(2);
        dialog.findChild<QAbstractButton*>("rbBckSpecFolders")->click();
        std::string refusal;
        WhenOpen([&](QWidget& box) {
            refusal = static_cast<QMessageBox&>(box).text().toStdString();
            box.close();
        });
        hand.Click("bOK");
        EXPECT_THAT(refusal, HasSubstr("folders"));
        EXPECT_TRUE(dialog.isVisible());
        hand.Click("bSelectAllFolders");
        hand.Click("bOK");
    });
    EXPECT_TRUE(EditBackupOptions(services, options, &program.Window()));
}

TEST_F(BackupWindows, TheMissingAccountsOfAnArchiveAreAskedAbout) {
    const fs::path file = home / "mail.kvk";
    TDataContainer options = AutoBackupSettings::Load(services).options;
    options.Set(ActionProperty::File, file.string());
    AutoBackupSettings daily = AutoBackupSettings::Load(services);
    daily.enabled = true;
    daily.options.Set(ActionProperty::AccountNames, "Ann\r\nBob");
    ASSERT_TRUE(daily.Store(services));
    for (const char* name : {"Bob", "Cy"}) {
        const Ref<TUser> account = *services.store.AddAccount(name);
        ASSERT_TRUE((*services.store.MakeFolder("Inbox", *account))
                        ->Handle()
                        ->OpenBase()
                        ->AddMessage(NewMessage::FromBytes("Subject: one\r\n\r\ntext")));
    }
    ASSERT_TRUE(RunAction(options));
    for (const char* name : {"Bob", "Cy"})
        ASSERT_TRUE(services.store.RemoveAccount(*services.store.Accounts().FindUser(name),
                                                 AccountList::Files::Delete));
    ASSERT_TRUE(services.store.RenameAccount(*ann, "Anna"));
    WhenOpen("BackupCentre", [](QWidget& centre) {
        for (int page = 0; page < 2; ++page) {
            if (page == 1)
                WhenOpen([](QWidget& bob) {
                    EXPECT_TRUE(static_cast<QMessageBox&>(bob).text().contains("Bob"));
                    WhenOpen([](QWidget& cy) {
                        EXPECT_TRUE(static_cast<QMessageBox&>(cy).text().contains("Cy"));
                        WindowHand(cy).Click("b2");
                    });
                    WindowHand(bob).Click("b1");
                });
            WindowHand(centre).Click("bOK");
        }
        Close(centre);
    });
    EXPECT_TRUE(Feature().RestoreInteractively(&program.Window(), file));
    ASSERT_EQ(services.store.Accounts().All().size(), 2u);
    EXPECT_EQ(services.store.FindFolder("\\\\Bob\\Inbox")->GetCounts().total, 1);
    EXPECT_EQ(services.store.FindFolder("\\\\Anna\\Inbox")->GetCounts().total, 1);

    // The automatic backup has come back, too, and takes the accounts by their present names.
    EXPECT_EQ(AutoBackupSettings::Load(services).options.Get(ActionProperty::AccountNames), "Anna\r\nBob");
    const auto& scheduler = *services.interfaces.Find<organizer::OrganizerContext>();
    const auto events = scheduler.events.Events();
    ASSERT_EQ(events.size(), 2u); // The first one sends mail again.
    const auto actions = events.back()->GetActions(organizer::ActionTime::Start);
    ASSERT_EQ(actions.size(), 1u);
    EXPECT_THAT(actions.front().properties, HasSubstr("Anna"));
}

// If the restore fails after it has created the account, the next attempt asks no question about it.
TEST_F(BackupWindows, AnAccountThatIsToBeCreatedStaysChosen) {
    const Ref<TUser> bob = *services.store.AddAccount("Bob");
    TDataContainer options = AutoBackupSettings::Load(services).options;
    options.Set(ActionProperty::File, (home / "mail.kvk").string());
    ASSERT_TRUE(RunAction(options));
    ASSERT_TRUE(services.store.RemoveAccount(*bob, AccountList::Files::Delete));
    WhenOpen("BackupCentre", [](QWidget& centre) {
        const WindowHand hand(centre);
        centre.findChild<QCheckBox*>("cbRestoreSelFolders")->click();
        hand.Click("bOK");
        const auto* accounts = centre.findChild<TXTVCheckListBox*>("lAccounts");
        const auto countChecked = [accounts] {
            int checked = 0;
            for (int i = 0; i < accounts->Count(); ++i) checked += accounts->IsChecked(i);
            return checked;
        };
        const int before = countChecked();
        WhenOpen([](QWidget& box) { WindowHand(box).Click("b1"); });
        hand.Click("bOK");
        hand.Click("bCancel"); // back to the accounts
        EXPECT_EQ(countChecked(), before + 1);
        for (int page = 0; page < 2; ++page) hand.Click("bCancel");
    });
    (void)Feature().RestoreInteractively(&program.Window(), home / "mail.kvk");
}

// Everything that a backup may bring and that acts, in one program.
struct ActingData : BackupWindows {
    void SetUp() override {
        BackupWindows::SetUp();
        protocol = ann->GetFile(DataFiles::AccountProtocol);
        filters::TMsgFilterList rules;
        auto rule = std::make_shared<filters::TMessageFilter>();
        rule->name = "Rule";
        rule->isActive = true;
        rule->actions.push_back(
            {filters::ActionType::RunExternal, filters::ProgramSettings{.commandLine = "/bin/program"}});
        rules.Add(rule);
        ASSERT_TRUE(offices.SetFilterList(*ann, RuleSetKind::Incoming, rules));
        organizer::TTimeTemplate event;
        event.Set(organizer::EventProperty::Description, "Event");
        event.SetStart(scheduler.Now() + std::chrono::hours(99));
        event.SetActions(organizer::ActionTime::Start,
                         {{organizer::ActionKind::AppStart, "Program:/bin/program"}});
        ASSERT_TRUE(scheduler.events.StoreEvent(event));
        Write(plugins, "Plugins", "Plugin #1", (home / "plug-in.so").string());
        Write(checkers, "Checkers", "Checker #1", "TAVDLLPlugin." + (home / "checker.so").string());
        Write(protocol, "POP", "Log", (home / ".bashrc").string());
        ann->Set(AccountProperty::DeleteFolderPath, "\\\\Company\\Trash");
        ASSERT_TRUE(ann->SaveSettings());
        ASSERT_TRUE(services.files.Replace(ann->GetFile(DataFiles::AccountCertificates), "key"));
        ASSERT_TRUE(services.files.Replace(notepad, "a note"));
        TDataContainer options = AutoBackupSettings::Load(services).options;
        options.Set(ActionProperty::File, file.string());
        ASSERT_TRUE(RunAction(options));
    }
    void Write(const fs::path& path, std::string_view section, const std::string& key,
               const std::string& value) {
        TBigIniFile ini(services.files, path);
        ini.WriteString(section, key, value);
        ini.WriteInteger(section, "Count", 1);
        ini.WriteBool(section, "Logging", true);
        ASSERT_TRUE(ini.Store());
    }
    void RemoveAll() {
        ASSERT_TRUE(offices.SetFilterList(*ann, RuleSetKind::Incoming, {}));
        for (const auto& each : std::vector(scheduler.events.Events()))
            if (each->GetTitle() == "Event") {
                ASSERT_TRUE(scheduler.events.DeleteEvent(each->StorageId()));
            }
        for (const fs::path& path :
             {plugins, checkers, protocol, notepad, ann->GetFile(DataFiles::AccountCertificates)})
            fs::remove(path);
        ann->Set(AccountProperty::DeleteFolderPath, "");
        ASSERT_TRUE(ann->SaveSettings());
    }
    bool Holds(const fs::path& path, const char* text) {
        return services.files.Read(path).ValueOr({}).find(text) != std::string::npos;
    }
    // Returns what is here and works.
    std::set<std::string> Working() {
        std::set<std::string> found;
        const auto note = [&](const char* name, bool isHere) {
            if (isHere) found.insert(name);
        };
        const auto rules = offices.GetFilterList(*ann, RuleSetKind::Incoming);
        note("rule", !rules.GetEntries().empty() && rules.GetEntries().at(0).rule->isActive);
        const auto events = scheduler.events.Events();
        note("event", std::ranges::any_of(events, [](const auto& each) {
                 return each->GetTitle() == "Event" && each->IsEnabled();
             }));
        note("plug-in", Holds(plugins, "plug-in.so"));
        note("checker", Holds(checkers, "checker.so"));
        note("log", Holds(protocol, ".bashrc"));
        note("deletion", !ann->Get(AccountProperty::DeleteFolderPath).empty());
        note("key", fs::exists(ann->GetFile(DataFiles::AccountCertificates)));
        note("note", Holds(notepad, "a note"));
        return found;
    }
    static void ClickYes(QWidget& box) {
        const auto& question = static_cast<QMessageBox&>(box);
        for (QAbstractButton* button : question.buttons())
            if (question.buttonRole(button) == QMessageBox::YesRole) return button->click();
    }
    // The present account has other rules than the archived one.
    static void BringRulesBack() {
        WhenOpen([](QWidget& box) {
            auto* question = qobject_cast<QMessageBox*>(&box);
            if (!question) return BringRulesBack();
            EXPECT_THAT(question->text().toStdString(), HasSubstr("rules"));
            ClickYes(box);
        });
    }
    // Expects the question whose backup it is, unless `answer` is missing.
    void Restore(const fs::path& archive, std::optional<Answer> answer) {
        WhenOpen("BackupCentre", [&, answer](QWidget& centre) {
            WindowHand(centre).Click("bOK");
            if (answer)
                WhenOpen([answer](QWidget& box) {
                    const auto& question = static_cast<QMessageBox&>(box);
                    EXPECT_THAT(question.text().toStdString(), HasSubstr("Is this your own backup?"));
                    if (*answer != Answer::Yes)
                        return QTest::keyClick(&box, Qt::Key_Return); // No is the preset.
                    BringRulesBack();
                    ClickYes(box);
                });
            else
                BringRulesBack();
            WindowHand(centre).Click("bOK");
            Close(centre);
        });
        EXPECT_TRUE(Feature().RestoreInteractively(&program.Window(), archive));
        FinishInterruptedWork(services.dataFolder);
    }

    using RuleSetKind = filters::RuleSetKind;
    filters::SortingOffices& offices = *services.interfaces.Find<filters::SortingOffices>();
    organizer::OrganizerContext& scheduler = *services.interfaces.Find<organizer::OrganizerContext>();
    const fs::path plugins = services.dataFolder / DataFiles::Plugins.enciphered,
                   checkers = services.dataFolder / "AVConfig.ENI",
                   notepad = services.dataFolder / "SmartJox.EXT", file = home / "mail.kvk";
    fs::path protocol;
};

TEST_F(ActingData, AnOwnBackupAsksOnlyAboutTheRules) {
    const std::set<std::string> before = Working();
    EXPECT_EQ(before.size(), 8u);
    RemoveAll();
    EXPECT_THAT(Working(), testing::IsEmpty());
    Restore(file, std::nullopt);
    EXPECT_EQ(Working(), before);
}

// Returns all files of the data folder that a restore may change, by their paths.
std::map<std::string, std::string> ReadData(const Services& services) {
    std::map<std::string, std::string> files;
    for (const auto& entry : fs::recursive_directory_iterator(services.dataFolder))
        if (entry.is_regular_file())
            files[entry.path().lexically_relative(services.dataFolder)] =
                services.files.Read(entry.path()).ValueOr(PlainFiles().Read(entry.path()).ValueOr({}));
    return files;
}

TEST_F(ActingData, AStrangersBackupBringsOnlyMailContactsAndNotes) {
    // The same archive, as somebody else would write it.
    const Archive own = *Archive::Open(file, ArchiveKind::Backup);
    const auto target = platform::File::Open(home / "foreign.kvk", platform::OpenMode::Create);
    ArchiveWriter writer(**target, "");
    const auto withoutCode = [](Record record) {
        record.Set(Key::Code, "");
        return record;
    };
    const std::function<Status(const Node&)> copy = [&](const Node& node) -> Status {
        if (node.Is(Section::kSyncList)) return writer.WriteSyncList(*own.Read(node));
        if (node.Flag(Key::Size)) return writer.WriteEntry(node.EntryName(), *own.Read(node), {});
        return writer.WriteNode(withoutCode(node), [&] {
            for (const Node& child : own.Children(node).nodes) EXPECT_TRUE(copy(child));
            return Status();
        });
    };
    ASSERT_TRUE(writer.Begin(ArchiveKind::Backup, withoutCode(own.Information())));
    for (const Node& section : own.Sections().nodes)
        if (!section.Is(Section::kEnd)) {
            ASSERT_TRUE(copy(section));
        }
    ASSERT_TRUE(writer.Finish());

    RemoveAll();
    auto before = ReadData(services);
    Restore(home / "foreign.kvk", Answer::No);
    EXPECT_THAT(Working(), testing::ElementsAre("note"));
    auto after = ReadData(services);
    std::set<std::string> changed;
    for (const auto& [path, bytes] : after)
        if (!before.contains(path) || before[path] != bytes) changed.insert(path);
    // The account notes that its next check must recognise the restored mail.
    std::erase_if(changed, [](const std::string& path) { return path.find("EFN") != path.npos; });
    EXPECT_THAT(changed,
                testing::IsSubsetOf({"Contacts.EBD", "Contacts.EBD.lock", "SmartJox.ENI", "SmartJox.EXT"}));

    Restore(home / "foreign.kvk", Answer::Yes);
    EXPECT_EQ(Working().size(), 8u);
    EXPECT_EQ(Folder("Inbox").GetCounts().total, 1);
}

TEST_F(BackupWindows, AnAutomaticBackupExpandsItsNameAndReportsErrors) {
    TDataContainer options = AutoBackupSettings::Load(services).options;
    options.Set(ActionProperty::File, "%WDIR%\\auto-%UPPER(\"x\").kvk");
    EXPECT_TRUE(RunAction(options));
    EXPECT_TRUE(Archive::Open(services.dataFolder / "auto-X.kvk", ArchiveKind::Backup));

    // Together, the parts would lead out of the data folder.
    options.Set(ActionProperty::File, "%WDIR%\\.%REM(x).\\%!.%!%!.%!\\up.kvk");
    (void)RunAction(options);
    for (const fs::path& folder :
         {services.dataFolder.parent_path(), services.dataFolder.parent_path().parent_path()})
        EXPECT_FALSE(fs::exists(folder / "up.kvk"));
    options.Set(ActionProperty::File, "%WDIR%\\auto-%UPPER(\"x\").kvk");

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

TEST_F(BackupWindows, TheReminderComesOnceAndEscapeLeavesTheAutomaticBackupAsItIs) {
    const auto offer = [&] {
        services.settings.Set<"FirstStartDate">(services.settings.Get<"FirstStartDate">() - 8);
        Feature().Begin();
        return FindWindow("AutoBackupQuery");
    };
    ASSERT_TRUE(offer());
    QTest::keyClick(FindWindow("AutoBackupQuery"), Qt::Key_Escape);
    EXPECT_FALSE(AutoBackupSettings::Load(services).hasEvent);
    EXPECT_FALSE(offer());

    services.settings.Set<"Confirm autobackup">(true);
    AutoBackupSettings settings = AutoBackupSettings::Load(services);
    settings.enabled = true;
    ASSERT_TRUE(settings.Store(services));
    EXPECT_FALSE(offer());
}

TEST_F(BackupWindows, TheFirstAutomaticBackupIsNotWrittenInTheClearByAccident) {
    const auto section = CreateAutoBackupSection(services);
    const std::unique_ptr<QWidget> page(section->Widget());
    page->show();
    const WindowHand hand(*page);
    hand.Click("scbAutoBackUp");
    WhenOpen([](QWidget& box) { QTest::keyClick(&box, Qt::Key_Return); });
    EXPECT_FALSE(section->Check());
    hand.Type("ePsw", "pw");
    hand.Type("ePswCfm", "pw");
    EXPECT_TRUE(section->Check());
    TDataContainer ignored;
    ASSERT_TRUE(section->Commit(ignored));
    const TDataContainer options = AutoBackupSettings::Load(services).options;
    EXPECT_EQ(MakeRequest(services, options)->password, "pw");
    EXPECT_TRUE(crypto::SecretBox::IsSealed(options.Get(ActionProperty::Password)));
}

TEST_F(BackupWindows, NoOpenWindowHoldsUpAnAutomaticBackup) {
    TDataContainer options = AutoBackupSettings::Load(services).options;
    options.Set(ActionProperty::File, (home / "auto.kvk").string());
    WhenOpen("BackupCentre", [&](QWidget& centre) {
        auto run = std::async(std::launch::async, [&] { return Feature().RunAutomaticBackup(options, {}); });
        EXPECT_TRUE(Soon([&] { return run.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }));
        EXPECT_TRUE(run.get());
        EXPECT_TRUE(centre.isEnabled());
        WindowHand(centre).Click("bCancel");
    });
    Fire("BackupCenter"_id, "BackupBackup"_id);
    EXPECT_TRUE(fs::exists(home / "auto.kvk"));
}

TEST_F(BackupWindows, AutomaticBackupsOfTheSameTimeAreAllMade) {
    const char* const names[] = {"one.kvk", "two.kvk", "three.kvk"};
    for (const char* name : names) {
        TBackupAction action;
        action.AssignProperties(AutoBackupSettings::Load(services).options);
        action.Set(ActionProperty::File, (home / name).string());
        organizer::TTimeTemplate event;
        event.SetStart(organizer::ToEventTime(services.clock.NowSeconds()));
        event.AddAction(action);
        ASSERT_TRUE(services.interfaces.Get<organizer::Scheduler>().Events().StoreEvent(event));
    }
    for (const char* name : names)
        EXPECT_TRUE(Soon([&] { return bool(Archive::Open(home / name, ArchiveKind::Backup)); })) << name;
    EXPECT_TRUE(Soon([] { return !FindWindow("BackupCentre"); }));
}

TEST_F(BackupWindows, NothingIsExportedBeforeTheUserConfirmsThePartnersAccounts) {
    SyncSession partner = *SyncSession::Start(home / "shared", home.Path());
    services.settings.Set<"Last backup path">(home.Path().string());
    WhenOpen("BackupCentre", [&](QWidget& centre) {
        const WindowHand hand(centre);
        hand.Type("eSyncFolder", "shared"); // The working directory doesn't matter.
        hand.Click("bOK");
        EXPECT_TRUE(Soon([&] { return partner.FindPartner(); }));
        partner.own.accounts = {"Ann"};
        EXPECT_TRUE(partner.Publish(SyncStep::Step1Done));
        EXPECT_TRUE(Shows(centre, "lbPartner"));
        EXPECT_THAT(TextOf(centre, "lbPartner"), HasSubstr("Ann"));
        EXPECT_EQ(centre.focusWidget(), centre.findChild<QWidget*>("lAccounts"));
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
        auto& boxes = *wizard.findChild<TXTreeView*>("lBoxes");
        const auto press = [&](Qt::Key key, Qt::KeyboardModifiers modifiers = {}) {
            QTest::keyClick(&boxes, key, modifiers);
            return std::pair(boxes.Nodes().RowCount(), boxes.Nodes().NodeToRow(boxes.GetFocused()));
        };
        EXPECT_EQ(press(Qt::Key_Home), std::pair(3, 0));
        EXPECT_EQ(press(Qt::Key_Asterisk), std::pair(1, 0));
        EXPECT_EQ(press(Qt::Key_Asterisk, Qt::ControlModifier), std::pair(3, 0));
        EXPECT_EQ(press(Qt::Key_Asterisk, Qt::ControlModifier), std::pair(3, 0));
        EXPECT_EQ(press(Qt::Key_Minus), std::pair(1, 0));
        EXPECT_EQ(press(Qt::Key_Right), std::pair(3, 1));
        wizard.findChild<QCheckBox*>("cbPrompt")->click();
        WhenOpen("Folder_Query", [](QWidget& query) { WindowHand(query).Click("bOK"); });
        hand.Click("bNext");
        EXPECT_TRUE(Shows(wizard, "mReport"));
        EXPECT_THAT(wizard.findChild<QPlainTextEdit*>("mReport")->toPlainText().toStdString(),
                    HasSubstr("Mozilla Thunderbird > Local Folders > Old"));
        hand.Click("bNext");
    });
    program.Window().Commands().FindProperty("MessageWizardImport"_id)->Fire();
    qputenv("HOME", realHome);
    EXPECT_EQ(Folder("Mozilla Thunderbird\\Local Folders\\Old").GetCounts().total, 1);
}

}
}
