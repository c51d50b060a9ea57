#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QAccessible>
#include <QCheckBox>
#include <QCloseEvent>
#include <QComboBox>
#include <QDateEdit>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QScrollBar>
#include <QTabWidget>
#include <QTreeWidget>
#include <QWindow>
#include <fstream>

#include "backup/ui/AutoBackup.h"
#include "core/Log.h"
#include "editctl/view/PlainEd.h"
#include "editor/EditorFeature.h"
#include "filters/run/RuleServices.h"
#include "filters/ui/actions/ActionSetup.h"
#include "msglist/model/MessageLink.h"
#include "net/transfer/MailTransfer.h"
#include "organizer/actions/AppStartAction.h"
#include "organizer/actions/FileFinder.h"
#include "organizer/actions/HandledFiles.h"
#include "organizer/actions/MailboxActions.h"
#include "organizer/actions/SendFileAction.h"
#include "organizer/ui/Controls.h"
#include "organizer/ui/events/EventEdit.h"
#include "organizer/ui/events/EventReminder.h"
#include "organizer/ui/feature/PostponedSending.h"
#include "organizer/ui/notepad/MonthCalendar.h"
#include "organizer/ui/notepad/PadPage.h"
#include "organizer/ui/notepad/SmartJox.h"
#include "store/actions/MailActions.h"
#include "store/config/BackupSources.h"
#include "store/folders/FolderIdList.h"
#include "support/MailFixture.h"
#include "support/Modal.h"
#include "support/Picture.h"
#include "support/UseServers.h"
#include "support/net/BusyJobs.h"
#include "support/net/MailServers.h"
#include "templates/makers/AutoMaker.h"

namespace mailer::organizer {
namespace {

using namespace std::chrono;
using net::testing::MailServers;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;
namespace E = EventProperty;
namespace F = FileProperty;
namespace M = MessageProperty;
namespace fs = std::filesystem;

constexpr char kLetter[] =
    "From: John <john@x.org>\r\nTo: bob@mail.test\r\nSubject: Plans\r\nMessage-ID: <1@x.org>\r\n\r\nHi\r\n";

struct SchedulerTest : MailFixture {
    void SetUp() override {
        MailFixture::SetUp();
        account_->Set(AccountProperty::FromAddress, "ann@mail.test");
    }

    OrganizerContext& Context() const { return Get<OrganizerContext>(); }
    FolderTree& Folders() const { return services_->store.Folders(*account_); }

    // Returns the events that the user sees.
    std::vector<EventPtr> Events() const {
        std::vector<EventPtr> events = Context().events.Events();
        std::erase_if(events, [](const EventPtr& event) { return event->Get(E::System); });
        return events;
    }

    template <class Action>
    std::unique_ptr<Action> Make(ActionKind kind, const std::string& settings = {}) const {
        return std::unique_ptr<Action>(
            static_cast<Action*>(Context().classes.Create({kind, settings}).release()));
    }

    // Runs the action on a thread, as an event does.
    Status Execute(TTimeAction& action) {
        Status status;
        std::atomic<bool> ended = false;
        run_ = {};
        const std::jthread thread([&] {
            status = action.Execute(run_);
            ended = true;
        });
        EXPECT_TRUE(Soon([&] { return ended.load(); }));
        return status;
    }

    // Does what the system event does every five minutes.
    void RetrySending() {
        const auto action = Make<TTimeAction>(ActionKind::SendMsgs);
        action->Set(TTimeAction::kLinkedDocuments, Context().events.Events().front()->Get(E::Links));
        EXPECT_TRUE(Execute(*action));
        EXPECT_TRUE(Soon([&] { return !HasBusyJobs(services_->connections); }));
    }

    static std::vector<std::string> Texts(TMailFolder& folder) {
        std::vector<std::string> texts;
        FolderBase base = folder.Handle()->OpenBase();
        std::vector<MessageNumber> numbers;
        EXPECT_TRUE(base->ForEach(
            {}, [&](const MessageRow& row) { return numbers.push_back(row.Record().number), true; }));
        for (const MessageNumber number : numbers) texts.push_back(*base->FindBody(number)->Bytes());
        return texts;
    }

    TSmartJox& OpenNotepad(NameId command) const {
        services_->window.ListCommands().FindProperty(command)->Fire();
        EXPECT_TRUE(Soon(
            [] { return FindWindow("SmartJox") == QApplication::activeWindow() && FindWindow("SmartJox"); }));
        return *FindWindow<TSmartJox>("SmartJox");
    }

    Status RestorePad(const std::string& text) const {
        constexpr char kEntry[] = "SmartJox.TXT.0.SMARTJOX";
        for (const BackupSource& source : Get<BackupSources>().All())
            if (source.accepts && source.accepts(kEntry))
                return source.restore({.name = kEntry, .bytes = text});
        return Error(ErrorKind::NotFound, {});
    }

    ActionRun run_;
};

TEST_F(SchedulerTest, AMessagePostponedByThreeDaysIsSentOnce) {
    MAILER_NEEDS_MAIL_SERVERS();
    MailServers servers;
    UseServers(*account_, servers);
    Get<MessageEditors>().Compose({.fields = {{"To", "bob@mail.test"}, {"Subject", "Later"}}});
    editor::TMsgEditor& editor = *Get<editor::EditorFeature>().OpenEditorList().back().window;
    editor.ChangeDraft([](editor::Draft& draft) { draft.options.delay = "3d"; });
    WhenOpen([](QWidget& box) { WindowHand(box).Click("b1"); });
    editor.Commands().FindProperty("Send"_id)->Fire();
    ASSERT_TRUE(Soon([&] { return Events().size() == 1; }));
    // The link follows the account.
    ASSERT_TRUE(services_->store.RenameAccount(*account_, "Robert"));

    // Each watcher is one run of the program, on a fast clock.
    Context().watcher.Stop();
    platform::FakeClock clock(services_->clock.Now());
    const auto running = std::make_shared<int>();
    ActionClasses classes;
    classes.Register([&] {
        auto action = Make<TTimeAction>(ActionKind::SendMsgs);
        action->SetValue(2, TDataContainer::Object(running));
        return action;
    });
    const auto runFor = [&](days length) {
        TTaskWatcher watcher(Context().events, classes, clock, {});
        for (const auto end = clock.Now() + length; clock.Now() < end; clock.Advance(hours(6))) {
            watcher.RunDue();
            EXPECT_TRUE(Soon([&] { return running.use_count() == 1; }));
            for (const EventPtr& event : Context().events.Events()) watcher.ScheduleEvent(event->StorageId());
        }
    };
    runFor(days(2));
    EXPECT_EQ(Folders().Outbox()->Handle()->GetParkedCount(), 1);
    runFor(days(5));
    ASSERT_TRUE(Soon([&] { return Folders().Sent()->GetCounts().total == 1; }));
    runFor(days(23));
    EXPECT_TRUE(servers.WaitForMessages(1));
    EXPECT_THAT(Texts(*Folders().Sent()), ElementsAre(HasSubstr("Subject: Later")));
    EXPECT_THAT(Events(), IsEmpty());
    EXPECT_EQ(Context().events.Events().front()->Get(E::Links), "");
}

TEST_F(SchedulerTest, WhatWasSentWithoutANetworkLeavesLater) {
    MAILER_NEEDS_MAIL_SERVERS();
    MailServers servers;
    UseServers(*account_, servers);
    account_->Set(AccountProperty::SmtpPort, 1);
    Context().watcher.Stop();
    Get<MessageEditors>().Compose({.fields = {{"To", "bob@mail.test"}, {"Subject", "Now"}}});
    const auto& editors = Get<editor::EditorFeature>().OpenEditorList();
    editors.back().window->Commands().FindProperty("Send"_id)->Fire();
    ASSERT_TRUE(Soon([&] {
        return Context().events.AddResendLinks({})->size() == 1 && editors.back().window->isVisible();
    }));
    editors.back().window->Commands().FindProperty("Cancel"_id)->Fire();
    ASSERT_TRUE(Soon([&] { return editors.empty(); }));

    RetrySending();
    EXPECT_EQ(Folders().Sent()->GetCounts().total, 0);
    account_->Set(AccountProperty::SmtpPort, servers.GetPorts().smtp);
    RetrySending();
    // On a busy machine, the sending has not begun yet.
    EXPECT_TRUE(Soon([&] { return Folders().Sent()->GetCounts().total == 1; }));
    EXPECT_TRUE(servers.WaitForMessages(1));
    RetrySending();
    EXPECT_THAT(*Context().events.AddResendLinks({}), IsEmpty());
}

// The letters that the user has queued wait for the user.
TEST_F(SchedulerTest, AnAutomaticMessageLeavesAloneAlsoAfterABackup) {
    MAILER_NEEDS_MAIL_SERVERS();
    MailServers servers;
    UseServers(*account_, servers);
    Context().watcher.Stop();
    NewMessage letter = NewMessage::FromBytes(kLetter);
    letter.isOurs = true;
    ASSERT_TRUE(Folders().Outbox()->Handle()->OpenBase()->AddMessage(letter));
    for (const bool isBackupRunning : {false, true}) {
        SCOPED_TRACE(isBackupRunning);
        account_->SetBackupRunning(isBackupRunning);
        templates::TMsgAutoMaker maker(Get<templates::TemplateHelp>());
        maker.account = account_;
        maker.to = "bob@mail.test";
        maker.storeMode = templates::StoreMode::SendNow;
        std::atomic<bool> isStored = false;
        const std::jthread thread([&] { isStored = bool(maker.Run()); });
        ASSERT_TRUE(Soon([&] { return isStored.load(); }));
        if (isBackupRunning) {
            ASSERT_TRUE(Soon([&] { return Context().events.AddResendLinks({})->size() == 1; }));
            account_->SetBackupRunning(false);
            RetrySending();
        }
        ASSERT_TRUE(Soon([&] {
            return Folders().Sent()->GetCounts().total > int(isBackupRunning) &&
                   !HasBusyJobs(services_->connections);
        }));
        EXPECT_THAT(Texts(*Folders().Outbox()), ElementsAre(HasSubstr("Subject: Plans")));
    }
    EXPECT_TRUE(servers.WaitForMessages(2));
}

TEST_F(SchedulerTest, APostponedMessageWaitsForItsAccount) {
    NewMessage message = NewMessage::FromBytes(kLetter);
    message.flags = MessageFlag::Parked | MessageFlag::Delayed;
    FolderBase outbox = Folders().Outbox()->Handle()->OpenBase();
    const MessageNumber number = *outbox->AddMessage(message);
    const std::string link =
        msglist::MakeMessageLink(**outbox->GetMessage(number), *Folders().Outbox()).GetURL();
    const auto action = Make<TTimeAction>(ActionKind::SendMsgs);
    action->Set(TTimeAction::kLinkedDocuments, link);
    Context().watcher.Stop();
    SetNoticeWakeUp({});

    account_->SetHidden(true);
    EXPECT_TRUE(Execute(*action));
    EXPECT_THAT(TakeNotices(), ElementsAre(HasSubstr("Plans")));
    EXPECT_THAT(*Context().events.AddResendLinks({}), ElementsAre(link));
    account_->SetHidden(false);
    EXPECT_TRUE(Execute(*action));
    EXPECT_FALSE(outbox->GetRecord(number)->Is(MessageFlag::Parked));

    // Parking it again is a decision that the scheduler leaves alone.
    ASSERT_TRUE(outbox->Change({&number, 1}, {.setFlags = MessageFlag::Parked}));
    EXPECT_TRUE(Execute(*action));
    EXPECT_TRUE(outbox->GetRecord(number)->Is(MessageFlag::Parked));
    EXPECT_THAT(*Context().events.AddResendLinks({}), IsEmpty());
}

TEST_F(SchedulerTest, APostponedMessageWithoutItsEventBecomesADraft) {
    FolderBase outbox = Folders().Outbox()->Handle()->OpenBase();
    const auto postpone = [&](const std::string& id) {
        NewMessage message = NewMessage::FromBytes("To: bob@mail.test\r\nSubject: " + id +
                                                   "\r\nMessage-ID: <" + id + "@x.org>\r\n\r\n");
        message.flags = MessageFlag::Parked | MessageFlag::Delayed;
        return *outbox->AddMessage(message);
    };
    const MessageNumber kept = postpone("kept"), lost = postpone("lost");
    Context().watcher.Stop();
    PostponedSending sending(Context().events, services_->store, services_->clock);
    ASSERT_TRUE(sending.Create(sending.Reserve(), *account_, "kept@x.org", "1d", "kept"));
    SetNoticeWakeUp({});
    sending.ParkForgotten({Folders().Outbox()->Handle()}, services_->actions,
                          services_->clock.NowSeconds() + hours(1));
    EXPECT_THAT(TakeNotices(), ElementsAre(HasSubstr("lost")));
    EXPECT_EQ(GetOutgoingState(*outbox->GetRecord(kept)), OutgoingState::Postponed);
    EXPECT_EQ(GetOutgoingState(*outbox->GetRecord(lost)), OutgoingState::Draft);
}

TEST_F(SchedulerTest, APostponedMessageThatIsOpenWaitsForItsEditor) {
    MAILER_NEEDS_MAIL_SERVERS();
    MailServers servers;
    UseServers(*account_, servers);
    Context().watcher.Stop();
    for (const bool isCorrected : {false, true}) {
        NewMessage message =
            NewMessage::FromBytes("From: ann@mail.test\r\nTo: bob@mail.test\r\nMessage-ID: <" +
                                  std::to_string(isCorrected) + "@x.org>\r\nSubject: Plans\r\n\r\ntext\r\n");
        message.flags = MessageFlag::Parked | MessageFlag::Delayed;
        message.isOurs = true;
        FolderBase outbox = Folders().Outbox()->Handle()->OpenBase();
        const MessageNumber number = *outbox->AddMessage(message);
        const auto stateOf = [&] { return GetOutgoingState(*outbox->GetRecord(number)); };
        const auto action = Make<TTimeAction>(ActionKind::SendMsgs);
        action->Set(TTimeAction::kLinkedDocuments,
                    msglist::MakeMessageLink(**outbox->GetMessage(number), *Folders().Outbox()).GetURL());
        Get<MessageEditors>().Respond(MessageEditors::Response::Edit,
                                      {{Folders().Outbox()->Number(), number}}, {});
        const auto& editors = Get<editor::EditorFeature>().OpenEditorList();
        ASSERT_TRUE(Soon([&] { return !editors.empty() && !editors.back().window->IsFinished(); }));
        editor::TMsgEditor& editor = *editors.back().window;
        EXPECT_TRUE(Execute(*action));
        EXPECT_EQ(stateOf(), OutgoingState::Postponed);
        EXPECT_THAT(*Context().events.AddResendLinks({}), SizeIs(1));
        if (isCorrected) {
            editor.ChangeDraft([](editor::Draft& draft) { draft.Set("Subject", "New plans"); });
            editor.Commands().FindProperty("SaveMessage"_id)->Fire();
            ASSERT_TRUE(Soon([&] { return stateOf() == OutgoingState::Gone; }));
            WhenOpen([](QWidget& box) { WindowHand(box).Click("b1"); }); // It is a draft now.
        }
        editor.Commands().FindProperty("Cancel"_id)->Fire();
        ASSERT_TRUE(Soon([&] { return editors.empty(); }));
        ASSERT_TRUE(Soon([&] { return stateOf() == OutgoingState::Gone; }));
        EXPECT_TRUE(Execute(*action));
        EXPECT_TRUE(Soon([&] { return !HasBusyJobs(services_->connections); }));
        EXPECT_THAT(*Context().events.AddResendLinks({}), IsEmpty());
        EXPECT_EQ(Folders().Sent()->GetCounts().total, 1);
    }
    // The corrected version is a draft without a time.
    EXPECT_THAT(Texts(*Folders().Outbox()), ElementsAre(HasSubstr("New plans")));
    EXPECT_EQ(MailTransfer::CountQueued(services_->store, *account_), 0u);
    EXPECT_TRUE(Folders().Outbox()->Handle()->OpenBase()->ForEach(
        {.require = MessageFlag::Delayed}, [](const MessageRow&) { return ADD_FAILURE(), true; }));
}

TEST_F(SchedulerTest, WatchedFilesAreSentOnceAndWholeOrStay) {
    MAILER_NEEDS_MAIL_SERVERS();
    MailServers servers;
    UseServers(*account_, servers);
    const fs::path watched = home_ / "watched";
    fs::create_directory(watched);
    const auto action = Make<TSendFileAction>(ActionKind::SendFile,
                                              "UseAddr:1;To:bob@mail.test;User:Gone;CheckExclusive:1;"
                                              "RenameFile:1;NameRenameFile:sent;NotFoundStopNextAction:1");
    action->Set(F::SearchDir, watched.string());
    std::ofstream slow(watched / "a.txt");
    slow << "first half, " << std::flush;
    EXPECT_TRUE(Execute(*action));
    EXPECT_TRUE(run_.skipRest);
    slow << "second half";
    slow.close();

    EXPECT_FALSE(Execute(*action));
    EXPECT_TRUE(exists(watched / "a.txt"));
    action->Set(M::User, "Bob");
    for (int run = 0; run < 2; ++run) EXPECT_TRUE(Execute(*action));
    EXPECT_TRUE(exists(watched / "a.txt.sent"));
    ASSERT_TRUE(Soon([&] { return Folders().Sent()->GetCounts().total == 1; }));
    EXPECT_TRUE(servers.WaitForMessages(1));
    EXPECT_THAT(Texts(*Folders().Outbox()), IsEmpty());
    const std::string sent = Texts(*Folders().Sent()).front();
    EXPECT_THAT(sent, testing::AnyOf(HasSubstr("first half, second half"),
                                     HasSubstr("Zmlyc3QgaGFsZiwgc2Vjb25kIGhhbGY=")));
}

TEST_F(SchedulerTest, WatchedFilesAreImportedOnceAndMovedToAFreeName) {
    const fs::path watched = home_ / "watched";
    fs::create_directories(watched / "sent");
    std::ofstream(watched / "a.EML") << kLetter;
    std::ofstream(watched / "b.eml") << kLetter;
    constexpr char kFrom[] = "From a@b Mon Jan  1 00:00:00 2024\n";
    std::ofstream(watched / "box.mbx") << kFrom << "Subject: 1\n\nOne\n\n" << kFrom << "Subject: 2\n\nTwo\n";
    std::ofstream(watched / "sent/a.EML") << kLetter;
    const auto action = Make<TSendFileAction>(
        ActionKind::SendFile,
        R"(Import:1;UseFileMask:1;FileMask:"*.mbx; *.eml";UseExcludeFileMask:1;ExcludeFileMask:b.*;KillFile:1)");
    action->Set(F::SearchDir, watched.string());
    EXPECT_FALSE(Execute(*action));

    action->Set(F::ImportFolder, inbox_->GetIdText());
    action->Set(F::Delete, false);
    EXPECT_TRUE(Execute(*action));
    action->SetPropertiesText(R"(SubDir:1;MoveFile:1;DirMoveFile:"\\sent")");
    EXPECT_TRUE(Execute(*action));
    EXPECT_THAT(Texts(*inbox_), SizeIs(3));
    EXPECT_TRUE(exists(watched / "sent/a.EML.1") && exists(watched / "b.eml") && !exists(watched / "a.EML"));
}

TEST_F(SchedulerTest, ABackupRemembersWhichWatchedFilesWereHandled) {
    const fs::path watched = home_ / "watched";
    fs::create_directory(watched);
    std::ofstream(watched / "a.eml") << kLetter;
    const auto action = Make<TSendFileAction>(ActionKind::SendFile, "Import:1");
    action->Set(F::SearchDir, watched.string());
    action->Set(F::ImportFolder, inbox_->GetIdText());
    EXPECT_TRUE(Execute(*action));
    // The file is copied to the new computer by way of a disk that stores only seconds.
    const auto written = fs::last_write_time(watched / "a.eml");
    fs::last_write_time(watched / "a.eml", floor<seconds>(written));
    for (const BackupSource& source : Get<BackupSources>().All()) {
        if (!source.accepts || !source.accepts("Events.CFG")) continue;
        const std::vector<BackupEntry> entries = *source.save();
        const StoreContext& context = services_->store.Context();
        ASSERT_TRUE(fs::remove(context.dataFolder / HandledFiles::kFile.Name(context.files.Enciphered())));
        for (const BackupEntry& entry : entries) EXPECT_TRUE(source.restore(entry));
    }
    EXPECT_TRUE(Execute(*action));
    EXPECT_THAT(Texts(*inbox_), SizeIs(1));
}

TEST_F(SchedulerTest, WatchedFilesAreNotHandledAgainOnceTheirAccountIsRenamed) {
    const fs::path watched = home_ / "watched";
    fs::create_directory(watched);
    std::ofstream(watched / "a.eml") << kLetter;
    auto action = Make<TSendFileAction>(ActionKind::SendFile, "Import:1");
    action->Set(M::User, account_->GetName());
    action->Set(F::SearchDir, watched.string());
    action->Set(F::ImportFolder, inbox_->GetIdText());
    EXPECT_TRUE(Execute(*action));
    TTimeTemplate event;
    event.SetActions(ActionTime::Start, {action->ToStored()});
    event.SetStart(Context().Now() + days(1));
    ASSERT_TRUE(Context().events.StoreEvent(event));
    ASSERT_TRUE(services_->store.RenameAccount(*account_, "Robert"));
    const ActionList followed = Events().front()->GetActionsCopy(ActionTime::Start, Context().classes);
    EXPECT_EQ(followed.front()->Get(M::User), "Robert");
    EXPECT_TRUE(Execute(*followed.front()));
    EXPECT_THAT(Texts(*inbox_), SizeIs(1));
}

TEST_F(SchedulerTest, AMailboxThatIsReadAgainYieldsOnlyItsOtherMessages) {
    const fs::path watched = home_ / "watched";
    fs::create_directory(watched);
    const auto action = Make<TSendFileAction>(ActionKind::SendFile, "Import:1;KillFile:1");
    action->Set(F::SearchDir, watched.string());
    action->Set(F::ImportFolder, inbox_->GetIdText());
    const std::string from = "From a@b Mon Jan  1 00:00:00 2024\n", twin = from + "Subject: 1\n\nOne\n\n";
    std::ofstream box(watched / "box");
    box << twin << twin << std::flush;
    EXPECT_TRUE(Execute(*action));
    ASSERT_TRUE(exists(watched / "box")); // It is still being written.
    box << twin << from << "Subject: 2\n\nTwo\n";
    box.close();
    EXPECT_TRUE(Execute(*action));
    EXPECT_THAT(Texts(*inbox_),
                ElementsAre(HasSubstr("One"), HasSubstr("One"), HasSubstr("One"), HasSubstr("Two")));
    EXPECT_FALSE(exists(watched / "box"));

    std::ofstream(watched / "outlook.msg") << "\xD0\xCF\x11\xE0\xA1\xB1\x1A\xE1 and more";
    EXPECT_FALSE(Execute(*action));
    EXPECT_TRUE(exists(watched / "outlook.msg"));
    EXPECT_THAT(Texts(*inbox_), SizeIs(4));
}

// Other users may write to a watched directory, but not read everything that this one may.
TEST_F(SchedulerTest, AWatchedFileThatIsExchangedForALinkIsNotSent) {
    const fs::path watched = home_ / "watched", secret = home_ / "secret.txt";
    fs::create_directory(watched);
    std::ofstream(watched / "a.txt") << "text";
    std::ofstream(secret) << "secret";
    const std::vector<FoundFile> found = TFileFinder{.directory = watched}.Find({});
    ASSERT_THAT(found, SizeIs(1));
    EXPECT_TRUE(OpenFound(found[0]));
    fs::remove(watched / "a.txt");
    fs::create_symlink(secret, watched / "a.txt");
    EXPECT_FALSE(OpenFound(found[0]));
    EXPECT_THAT(TFileFinder{.directory = watched}.Find({}), IsEmpty());
}

TEST_F(SchedulerTest, AWatchedFileReachesEachRecipientOnceWithItsConnectOptions) {
    struct Host final : ActionHost {
        void CheckMail(TUser&, const TDataContainer& settings) override { sendings.push_back(settings); }
        void Maintain(const TDataContainer&) override {}
        void Refilter(const std::vector<TMailFolder*>&, const TDataContainer&) override {}
        void Send(TUser&, std::vector<MessageNumber>) override {}
        void OpenLink(const std::string&) override {}
        void OpenMessages(const std::vector<MessageRef>&) override {}
        std::vector<TDataContainer> sendings;
    } host;
    templates::TemplateHelp help = Get<templates::TemplateHelp>();
    help.maker.smime = help.maker.openPgp = nullptr;
    ActionServices services{services_->store, help, Context().events, host};
    TSendFileAction action(services);
    action.SetPropertiesText("User:Bob;UseAddr:1;To:a@x.org,b@x.org;Separate:1;KillFile:1;DisconnectAfter:1");
    action.Set(F::SearchDir, (home_ / "watched").string());
    fs::create_directory(home_ / "watched");
    std::ofstream(home_ / "watched/a.txt") << "text";

    action.SetOwnTemplate(R"(%IF:"%TOADDR"="b@x.org":"%ENCRYPTCOMPLETE")");
    EXPECT_FALSE(Execute(action));
    EXPECT_TRUE(exists(home_ / "watched/a.txt"));
    action.SetOwnTemplate("Hi");
    EXPECT_TRUE(Execute(action));
    EXPECT_THAT(Texts(*Folders().Outbox()), ElementsAre(HasSubstr("To: a@x.org"), HasSubstr("To: b@x.org")));
    ASSERT_TRUE(Soon([&] { return host.sendings.size() == 2; }));
    EXPECT_FALSE(host.sendings[0].Get(TCheckMailAction::kAutoConnect));
    EXPECT_TRUE(host.sendings[0].Get(TCheckMailAction::kAutoDisconnect));
}

TEST_F(SchedulerTest, AMessageToNobodyIsNotMadeAndItsFilesStay) {
    const fs::path file = home_ / "watched/a.txt";
    fs::create_directory(file.parent_path());
    std::ofstream(file) << "text";
    const auto action = Make<TSendFileAction>(ActionKind::SendFile, "User:Bob;Action:1;KillFile:1");
    action->Set(F::SearchDir, file.parent_path().string());
    for (const char* recipients : {"", " , "}) {
        action->Set(M::UseAddr, *recipients != '\0');
        action->Set(M::To, std::string(recipients));
        EXPECT_FALSE(Execute(*action));
        EXPECT_TRUE(exists(file));
        EXPECT_THAT(Texts(*Folders().Outbox()), IsEmpty());
    }
    // A template may name them.
    action->SetOwnTemplate(R"(%TO="ann@x.org")");
    EXPECT_TRUE(Execute(*action));
    EXPECT_FALSE(exists(file));
    EXPECT_THAT(Texts(*Folders().Outbox()), ElementsAre(HasSubstr("To: ann@x.org")));
}

TEST_F(SchedulerTest, AnAwaitedProgramOutlivesTheExit) {
    const auto action =
        Make<TAppStartAction>(ActionKind::AppStart, "WaitCompletion:1;StopOthers:1;StopList:1");
    action->SetCommandLine("sh -c 'sleep 0.1; touch \"$0\"' " + (home_ / "ran").string());
    std::stop_source exiting;
    exiting.request_stop();
    ActionRun run{exiting.get_token()};
    EXPECT_TRUE(action->Execute(run));
    EXPECT_TRUE(Soon([&] { return exists(home_ / "ran"); }));
}

TEST_F(SchedulerTest, LinksReachAProgramAsLiteralArguments) {
    const auto action =
        Make<TAppStartAction>(ActionKind::AppStart, "WaitCompletion:1;StopOthers:1;StopIf:4;StopList:0,3");
    action->Set(TTimeAction::kLinkedDocuments, "a $(touch x) \"b\" %2\r\n-rf");
    action->Set(TTimeAction::kLinkedPersons, "http://x.org");
    action->SetCommandLine("sh -c 'out=$1; shift; printf \"[%%s]\" \"$@@\" > \"$out\"; exit 3' sh " +
                           (home_ / "out").string() + " %1 %0 %9 ä@1x %%");
    EXPECT_TRUE(Execute(*action));
    EXPECT_TRUE(run_.skipRest);
    EXPECT_EQ(*PlainFiles().Read(home_ / "out"),
              "[a $(touch x) \"b\" %2][a $(touch x) \"b\" %2][ -rf][ähttp://x.orgx][%]");
    for (const char* line : {"sh -c 'echo %1'", "%1"}) {
        action->SetCommandLine(line);
        EXPECT_FALSE(action->GetWords()) << line;
    }
}

TEST_F(SchedulerTest, ActionsWriteToEachLinkedPersonAndReply) {
    const auto message = Make<TTimeAction>(ActionKind::NewMsg, "User:bob;Separate:1;Action:7");
    message->Set(TTimeAction::kDescription, "Lunch %FROMADDR");
    message->Set(TTimeAction::kLinkedPersons, "mailto:a@x.org?cc=b@x.org\r\nhttp://x.org");
    EXPECT_TRUE(Execute(*message));
    EXPECT_THAT(Texts(*Folders().Outbox()),
                ElementsAre(HasSubstr("Reminder: Lunch %FROMADDR"), HasSubstr("To: b@x.org")));

    const MessageId letter = Store(kLetter);
    const auto reply = Make<TTimeAction>(ActionKind::ReplyMsg, "Action:1;Template:Thanks");
    reply->Set(TTimeAction::kLinkedDocuments,
               msglist::MakeMessageLink(**inbox_->Handle()->OpenBase()->GetMessage(letter.number), *inbox_)
                   .GetURL());
    EXPECT_TRUE(Execute(*reply));
    EXPECT_THAT(Texts(*Folders().Outbox()).back(), HasSubstr("References: <1@x.org>"));
}

TEST_F(SchedulerTest, ScheduledFolderWorkTouchesOnlyTheChosenFolders) {
    TMailFolder& nested = **services_->store.MakeFolder("Archive\\Inbox", *account_);
    // Without a date, a letter has that of its arrival, and two may arrive in different seconds.
    const std::string dated = std::string("Date: Sun, 27 Dec 2026 10:00:00 +0000\r\n") + kLetter;
    for (TMailFolder* folder : {inbox_, inbox_, &nested, &nested})
        ASSERT_TRUE(folder->Handle()->OpenBase()->AddMessage(NewMessage::FromBytes(dated)));
    const auto maintenance = Make<TTimeAction>(ActionKind::Maintenance, "DelDupes:1;NoModal:1");
    TFolderIDList folders;
    folders.Add(nested);
    maintenance->Set(TTimeMntAction::kFolders, folders.GetText(services_->store));
    EXPECT_TRUE(Execute(*maintenance));
    ASSERT_TRUE(Soon([&] { return nested.GetCounts().total == 1; }));
    EXPECT_EQ(inbox_->GetCounts().total, 2);

    const auto refilter = Make<TTimeAction>(ActionKind::Refilter, R"(User:Bob;Folders:";Archive\\Inbox;")");
    EXPECT_THAT(TRefilterAction::FindFolders(services_->store, *refilter), ElementsAre(&nested));
    struct Watcher : QObject {
        bool eventFilter(QObject* watched, QEvent* event) override {
            wasShown |= event->type() == QEvent::Show && watched->objectName() == QLatin1String(window);
            return false;
        }
        const char* window = nullptr;
        bool wasShown = false;
    } progress; // the progress bar may be gone before anybody looks for it
    qApp->installEventFilter(&progress);
    for (const auto& [type, window] : {std::pair(TRefilterAction::ProgressBar, "ReFiltProgress"),
                                       {TRefilterAction::Details, "MsgHunter"}}) {
        refilter->Set(TRefilterAction::kLogType, type);
        progress.window = window;
        progress.wasShown = false;
        EXPECT_TRUE(Execute(*refilter));
        if (type == TRefilterAction::Details) {
            // The log stays on the screen to be read.
            QWidget* log = nullptr;
            ASSERT_TRUE(Soon([&] {
                log = FindWindow(window);
                return log && log->findChild<QPushButton*>("bOK")->isEnabled();
            }));
            WindowHand(*log).Click("bOK");
        }
        EXPECT_TRUE(Soon([&] { return progress.wasShown && !FindWindow(window); })) << window;
    }
}

TEST_F(SchedulerTest, EveryActionKeepsItsSettingsThroughItsDialog) {
    TFolderIDList folders;
    folders.Add(*inbox_);
    const StoredAction kCases[] = {
        {ActionKind::AppStart,
         "WaitCompletion:1;StopOthers:1;StopIf:5;StopList:1,2;CommandLineUTF7:ls +AOQ-"},
        {ActionKind::CheckMail, "Check:0;Send:1;Users:Bob;AutoConnect:0"},
        {ActionKind::NewMsg, "UseAddr:1;To:a@x.org;Template:Hi;TemplateW:Hi;Action:3;User:Bob"},
        {ActionKind::ReplyMsg, "Action:1;AttachLinks:1;AttachOriginal:1"},
        {ActionKind::OpenLink, "ConfirmNotify:1;Filter:1;Replied:2;Read:1"},
        {ActionKind::SendFile,
         "User:Bob;SearchDir:/in;SearchDirW:/in;KillFile:1;DoNothing:1;CheckExclusive:0;ConnectIfNeed:1"},
        {ActionKind::Maintenance,
         "Purge:1;NoModal:1;Folders:" + QuoteActionValue(folders.GetText(services_->store))},
        {ActionKind::Refilter, R"(User:Bob;FilterSet:3;Folders:";Inbox;";Filters:";";LogType:0)"},
    };
    for (const StoredAction& stored : kCases) {
        const auto action = Context().classes.Create(stored), before = Context().classes.Create(stored);
        WhenOpen([](QWidget& dialog) {
            SavePicture(dialog, dialog.objectName().toStdString().c_str());
            WindowHand(dialog).Click(dialog.findChild<QWidget*>("bOK") ? "bOK" : "bStart");
        });
        ASSERT_TRUE(Context().Setup(*action, nullptr));
        const auto text = [](const TTimeAction& each) {
            return ReplaceAll(each.GetPropertiesText() + ";", ":0;", ":;");
        };
        EXPECT_EQ(text(*action), text(*before));
    }
}

TEST_F(SchedulerTest, TheEditorChangesOnlyWhatItShows) {
    TTimeTemplate event = MakeNewEvent(Context().events, Context().Now() + days(2));
    event.Set(E::Ident, "mine");
    event.Set(E::DeleteAfter, true);
    event.Set(E::Links, "no link\r\nhttp://x.org");
    event.Set(E::Categories, "gone");
    event.SetActions(ActionTime::End, {{ActionKind(7), "A:b"}});
    ASSERT_TRUE(Context().events.StoreEvent(event));
    OpenEventEditor(Context(), event);
    auto& editor = *FindWindow<TEventEdit>("EventEdit");
    WindowHand(editor).Type("eName", "Dentist");
    editor.findChild<QCheckBox*>("cbRepeat")->setChecked(true);
    editor.findChild<QComboBox*>("cbRepeatType")->setCurrentIndex(int(TimeUnit::Minutes));
    WhenOpen([](QWidget& refusal) { WindowHand(refusal).Click("b1"); });
    WindowHand(editor).Click("bOK");
    ASSERT_TRUE(editor.isVisible());
    editor.findChild<QComboBox*>("cbRepeatType")->setCurrentIndex(int(TimeUnit::Days));
    WindowHand(editor).Click("bOK");

    ASSERT_THAT(Events(), SizeIs(1));
    const TTimeTemplate& saved = *Events().front();
    EXPECT_EQ(saved.GetTitle(), "Dentist");
    EXPECT_EQ(Recurrence(saved, {}).NextOccurrence(event.GetStart()), event.GetStart() + days(1));
    for (const TDataContainer::Entry& entry : event.Entries())
        EXPECT_TRUE(entry.id == E::DailyTime.number || saved.GetText(entry.id) == event.GetText(entry.id))
            << entry.id;
}

TEST_F(SchedulerTest, AYearlyEventMovesWithItsStart) {
    OpenEventEditor(Context(), MakeNewEvent(Context().events, Context().Now() + days(2)));
    auto& editor = *FindWindow<TEventEdit>("EventEdit");
    editor.findChild<QCheckBox*>("cbRepeat")->setChecked(true);
    editor.findChild<QComboBox*>("cbRepeatType")->setCurrentIndex(int(TimeUnit::Years));
    WindowHand(editor).Click("bOK");
    ASSERT_THAT(Events(), SizeIs(1));
    const EventTime start = Events().front()->GetStart();
    OpenEventEditor(Context(), *Events().front());
    auto& opened = *FindWindow<TEventEdit>("EventEdit");
    auto* date = opened.findChild<QDateEdit*>("dtStart");
    date->setDate(date->date().addDays(1));
    WindowHand(opened).Click("bOK");
    ASSERT_THAT(Events(), SizeIs(1));
    EXPECT_EQ(Recurrence(*Events().front(), {}).NextOccurrence(start), start + days(1));
}

// "The first working day" is no day of the start either.
TEST_F(SchedulerTest, AChosenMonthlyDayStaysWhenTheStartMoves) {
    for (const auto& [start, day, type] : {std::tuple(20, 2, 0), {1, 1, 2}}) {
        TTimeTemplate event = MakeNewEvent(Context().events, EventDay(2030y / 3 / start) + 9h);
        event.Set(E::Recurring, true);
        event.Set(E::Frequency, std::int32_t(TimeUnit::Months));
        event.Set(E::MonthlyDay, day);
        event.Set(E::MonthlyDayType, type);
        TEventEdit editor(Context(), event);
        auto* date = editor.findChild<QDateEdit*>("dtStart");
        for (const int typed : {2, 25}) date->setDate(QDate(2030, 3, typed));
        EXPECT_EQ(editor.BuildEvent().Get(E::MonthlyDay), day);
    }
}

TEST_F(SchedulerTest, AnOpenEditorDoesNotUndoTheRenamingOfAnAccount) {
    TTimeTemplate event = MakeNewEvent(Context().events, Context().Now() + days(2));
    event.SetActions(ActionTime::Start, {{ActionKind::CheckMail, "Users:" + account_->GetName()}});
    ASSERT_TRUE(Context().events.StoreEvent(event));
    OpenEventEditor(Context(), event);
    auto& editor = *FindWindow<TEventEdit>("EventEdit");
    ASSERT_TRUE(services_->store.RenameAccount(*account_, "Robert"));
    for (const char* button : {"bApply", "bOK"}) {
        WindowHand(editor).Type("eName", button);
        WindowHand(editor).Click(button);
        ASSERT_THAT(Events(), SizeIs(1));
        EXPECT_THAT(Events().front()->GetTitle(), HasSubstr(button));
        EXPECT_THAT(Events().front()->GetActions(ActionTime::Start).at(0).ToLine(), HasSubstr("Robert"));
    }
}

TEST_F(SchedulerTest, AnEventThatIsBeingWrittenSurvivesTheExit) {
    OpenEventEditor(Context(), MakeNewEvent(Context().events, Context().Now() + days(2)));
    auto& editor = *FindWindow<TEventEdit>("EventEdit");
    EXPECT_TRUE(services_->features.PrepareExit(true));
    WindowHand(editor).Type("eName", "Dentist");
    for (const auto& [button, mayExit] : {std::pair("b3", false), {"b2", true}}) {
        WhenOpen([button](QWidget& box) { WindowHand(box).Click(button); });
        EXPECT_EQ(services_->features.PrepareExit(true), mayExit);
    }
    services_->features.PrepareExit(false);
    EXPECT_THAT(Events(), IsEmpty()); // The user has declined.
    WindowHand(editor).Type("eName", "!");
    for (int call = 0; call < 2; ++call) services_->features.PrepareExit(false);
    ASSERT_THAT(Events(), SizeIs(1));
    EXPECT_THAT(Events().front()->GetTitle(), HasSubstr("!"));
    editor.reject();
}

TEST_F(SchedulerTest, ARestrictedUserKeepsTheRightsOfOthersAndOwnsANewEvent) {
    Context().user = {.isControlled = true, .isAdministrator = false, .account = "Bob"};
    const AccessEntry hidden{.name = "Eve", .mayRun = true};
    TTimeTemplate event = MakeNewEvent(Context().events, Context().Now() + days(2));
    event = TEventEdit(Context(), event).BuildEvent();
    EXPECT_EQ(event.Get(E::Access), AccessMode::Listed);
    EXPECT_TRUE(Context().user.MayRun(event) && Context().user.MayEdit(event));

    event.SetAccessList({hidden, {.name = "bob", .mayEdit = true}});
    event = TEventEdit(Context(), event).BuildEvent();
    EXPECT_THAT(event.GetAccessList(), testing::Contains(hidden));
    EXPECT_FALSE(Context().user.MayRun(event));
}

TEST_F(SchedulerTest, AMessageReminderIsPutOffWithoutTheNotepadAndThenOpensTheMessage) {
    ASSERT_TRUE(Select(Store(kLetter)));
    WhenOpen([](QWidget& dialog) { WindowHand(dialog).Click("bOK"); });
    services_->window.ListCommands().SetInt("RemindLaterItems"_id, 0);
    ASSERT_TRUE(Soon([&] { return Events().size() == 1; }));
    TTimeTemplate event = *Events().front();
    EXPECT_THAT(event.GetTitle(), HasSubstr("from John to"));
    EXPECT_EQ(round<hours>(event.GetStart() - Context().Now()), days(1));

    event.SetStart(Context().Now());
    ASSERT_TRUE(Context().events.StoreEvent(event));
    ASSERT_TRUE(Soon([] { return FindWindow("EventReminder"); }));
    QWidget* reminder = FindWindow("EventReminder");
    SavePicture(*reminder, "reminder");
    reminder->findChild<QComboBox*>("cbTime")->setCurrentText("1 sec");
    WindowHand(*reminder).Click("bLater");
    EXPECT_FALSE(FindWindow("EventReminder"));
    ASSERT_TRUE(Soon([] { return FindWindow("EventReminder"); }));
    WindowHand(*FindWindow("EventReminder")).Click("bOK");
    EXPECT_TRUE(Soon([&] {
        return std::ranges::any_of(QApplication::topLevelWidgets(), [&](QWidget* window) {
            return window != &program_.Window() && window->isVisible() &&
                   window->windowTitle().contains("Plans");
        });
    }));
}

TEST_F(SchedulerTest, AReminderFindsItsMessageOrNamesIt) {
    const MessageId letter = Store(kLetter);
    const auto reminder = Make<TTimeAction>(ActionKind::OpenLink);
    reminder->Set(TTimeAction::kLinkedDocuments,
                  msglist::MakeMessageLink(**inbox_->Handle()->OpenBase()->GetMessage(letter.number), *inbox_)
                      .GetURL());
    const auto link = reminder->Get(TTimeAction::kLinkedDocuments);
    const auto many = Make<TTimeAction>(ActionKind::OpenLink);
    for (int i = 0; i < 11; ++i)
        many->Set(TTimeAction::kLinkedDocuments, many->Get(TTimeAction::kLinkedDocuments) + link + "\r\n");
    std::string question;
    WhenOpen([&](QWidget& box) {
        for (const QLabel* label : box.findChildren<QLabel*>()) question += label->text().toStdString();
        static_cast<QDialog&>(box).reject();
    });
    EXPECT_TRUE(Execute(*many));
    EXPECT_TRUE(Soon([&] { return question == "Open 11 windows?"; })) << question;
    TMailFolder& done = **services_->store.MakeFolder("Done", *account_);
    const auto move =
        services_->actions.CreateMsgCopyAction(*inbox_, done, {&letter.number, 1}, {.move = true});
    services_->actions.Run(move)->Wait();
    EXPECT_TRUE(Execute(*reminder));
    EXPECT_TRUE(Soon([&] {
        return std::ranges::any_of(QApplication::topLevelWidgets(), [&](QWidget* window) {
            return window != &program_.Window() && window->isVisible() &&
                   window->windowTitle().contains("Plans");
        });
    }));
    ASSERT_TRUE(done.Handle()->OpenBase()->DeleteMessages(move->Result().copies));
    const Status gone = Execute(*reminder);
    ASSERT_FALSE(gone);
    EXPECT_THAT(gone.error().text, HasSubstr("Plans"));
}

TEST_F(SchedulerTest, EventsFollowRenamedAccountsAndFolders) {
    ASSERT_TRUE(services_->store.MakeFolder("Work\\Old", *account_));
    TTimeTemplate event;
    event.SetStart(Context().Now() + days(1));
    event.SetActions(ActionTime::Start, {{ActionKind::CheckMail, "Users:\"Bob|Eve\""},
                                         {ActionKind::Refilter, R"(User:Bob;Folders:";Inbox;Work\\Old;")"}});
    ASSERT_TRUE(Context().events.StoreEvent(event));
    TMailFolder* work = services_->store.FindFolder("\\\\Bob\\Work");
    ASSERT_TRUE(work->Tree().Rename(*work, "Job"));
    ASSERT_TRUE(services_->store.RenameAccount(*account_, "Robert"));
    const ActionList actions =
        Context().events.FindEvent(event.StorageId())->GetActionsCopy(ActionTime::Start, Context().classes);
    ASSERT_THAT(actions, SizeIs(2));
    EXPECT_THAT(static_cast<TCheckMailAction&>(*actions[0]).GetAccountNames(), ElementsAre("Robert", "Eve"));
    EXPECT_EQ(actions[1]->Get(TRefilterAction::kUser), "Robert");
    EXPECT_EQ(actions[1]->Get(TRefilterAction::kFolders), ";Inbox;Job\\Old;");
    const auto check = Make<TCheckMailAction>(ActionKind::CheckMail, "Users:Eve");
    const Status unknown = Execute(*check);
    ASSERT_FALSE(unknown);
    EXPECT_THAT(unknown.error().text, HasSubstr("Eve"));
    EXPECT_TRUE(Execute(*check)); // Once is enough.
}

TEST_F(SchedulerTest, ARuleMakesANewEventFromItsPrototype) {
    filters::EventSettings settings;
    WhenOpen([](QWidget& editor) {
        WindowHand(editor).Type("eName", "About %OSUBJ");
        WindowHand(editor).Click("bOK");
    });
    ASSERT_TRUE(Get<filters::SchedulerActionWindows>().EditEvent(nullptr, *account_, settings));
    EXPECT_THAT(Events(), IsEmpty());
    const filters::RuleScheduler::Message message{
        .link = "msgid:1@x.org",
        .sender = {},
        .recipients = {},
        .subject = {},
        .expand = [](std::string_view text) { return ReplaceAll(std::string(text), "%OSUBJ", "Plans"); }};
    for (int i = 0; i < 2; ++i)
        ASSERT_TRUE(Get<filters::RuleServices>().scheduler->CreateEvent(settings, message));
    ASSERT_THAT(Events(), SizeIs(2));
    EXPECT_EQ(Events()[0]->GetTitle(), "About Plans");
    EXPECT_EQ(round<minutes>(Events()[0]->GetStart() - Context().Now()), hours(1));
    EXPECT_NE(Events()[0]->Get(E::UniqueId), Events()[1]->Get(E::UniqueId));
}

TEST_F(SchedulerTest, ABackupBringsADeletedEventBack) {
    TTimeTemplate event = MakeNewEvent(Context().events, Context().Now() + days(2));
    ASSERT_TRUE(Context().events.StoreEvent(event));
    for (const BackupSource& source : Get<BackupSources>().All()) {
        if (!source.accepts || !source.accepts("Events.CFG")) continue;
        const BackupEntry entry = source.save()->at(0);
        ASSERT_TRUE(Context().events.DeleteEvent(event.StorageId()));
        for (int round = 0; round < 2; ++round) EXPECT_TRUE(source.restore(entry));
    }
    ASSERT_THAT(Events(), SizeIs(1));
    EXPECT_NE(Events().front()->StorageId(), event.StorageId());
}

TEST_F(SchedulerTest, TheNotepadWritesOnlyWhatWasTypedAndNeverAnUnreadablePad) {
    const fs::path main = services_->dataFolder / "SmartJox.EXT", broken = home_ / "broken.ext";
    const auto close = [](TSmartJox& window) {
        QTest::keyClick(&window.Pads().Editor(), Qt::Key_Escape);
        EXPECT_TRUE(Soon([] { return !FindWindow("SmartJox"); }));
    };
    close(OpenNotepad("SmartPad"_id));
    EXPECT_FALSE(exists(main));

    TSmartJox& window = OpenNotepad("SmartPad"_id);
    QTest::keyClicks(&window.Pads().Editor(), "milk");
    // A crash must not take what was written before the user went on with something else.
    services_->window.Widget().activateWindow();
    ASSERT_TRUE(Soon([&] { return exists(main); }));
    window.activateWindow();
    ASSERT_TRUE(Soon([&] { return window.isActiveWindow(); }));
    std::ofstream(broken) << "noise";
    window.Pads().OpenPad(broken, {});
    QTest::keyClicks(&window.Pads().Editor(), "eggs");
    SavePicture(window, "notepad");
    EXPECT_TRUE(window.findChild<QWidget*>("lProblem")->isVisible());
    close(window);
    EXPECT_THAT(*services_->files.Read(main), testing::ContainsRegex(R"(>======< .* >=+\([0-9]{8}\)========)"
                                                                     "\r\n\r\nmilk"));
    EXPECT_EQ(*PlainFiles().Read(broken), "noise");
}

TEST_F(SchedulerTest, ALongParagraphFitsTheNotepad) {
    editctl::TPlainEdW& pad = OpenNotepad("SmartPad"_id).Pads().Editor();
    pad.InsertText(QString("word ").repeated(1000));
    EXPECT_GT(pad.verticalScrollBar()->maximum(), 0);
    EXPECT_EQ(pad.horizontalScrollBar()->maximum(), 0);
}

// A script may restore a backup at any time. That closes the notepad.
TEST_F(SchedulerTest, TheNotepadClosesWithItsOpenDialogs) {
    const auto open = [this](NameId page, NameId command, PropertyValue value = {},
                             const char* buttonOfNext = nullptr) {
        OpenNotepad(page).findChild<QWidget*>("lvTasks")->setFocus(); // That selects the event.
        TPropertyCollection& commands = *services_->controller.Manager().InstancesOf("SmartPad"_id).front();
        bool isOpen = false;
        const auto restore = [&](QWidget& dialog) {
            isOpen = true;
            EXPECT_TRUE(RestorePad("eggs"));
            if (!buttonOfNext) return;
            EXPECT_TRUE(Soon([] { return !FindWindow("SmartJox"); }));
            dialog.close();
        };
        WhenOpen([&](QWidget& dialog) {
            if (!buttonOfNext) return restore(dialog);
            WhenOpen(restore);
            WindowHand(dialog).Click(buttonOfNext);
        });
        if (value)
            commands.FindProperty(command)->SetInt(value);
        else
            commands.FindProperty(command)->Fire();
        EXPECT_TRUE(isOpen);
        EXPECT_TRUE(Soon([] { return !FindWindow("SmartJox"); }));
    };
    ASSERT_TRUE(services_->files.Replace(services_->dataFolder / "SmartJox.EXT", "helo"));
    for (const NameId command : {"Print"_id, "MsgPrintPreview"_id, "SpellAll"_id, "SpellDict"_id})
        open("SmartPad"_id, command);
    open("SmartPad"_id, "SpellAll"_id, {}, "bOptions");

    TTimeTemplate event = MakeNewEvent(Context().events, Context().Now() + days(1));
    ASSERT_TRUE(Context().events.StoreEvent(event));
    open("Scheduler"_id, "StartEventActions"_id, PropertyValue(ActionKind::Maintenance));
}

TEST_F(SchedulerTest, TheNotepadStaysOpenWhileItAsksAboutItsText) {
    const fs::path main = services_->dataFolder / "SmartJox.EXT";
    const auto closeByFrame = [](TSmartJox& window) {
        QCloseEvent event;
        QApplication::sendEvent(window.windowHandle(), &event);
        EXPECT_TRUE(window.isVisible());
    };
    for (const bool isClosing : {true, false}) {
        TSmartJox& window = OpenNotepad("SmartPad"_id);
        QTest::keyClicks(&window.Pads().Editor(), "milk");
        ASSERT_TRUE(services_->files.Replace(main, "written by another program"));
        WhenOpen([this](QWidget& question) {
            WindowHand(question).Click("b2");
            WhenOpen([this](QWidget& another) { // whether to abandon the text
                EXPECT_FALSE(RestorePad("eggs"));
                WindowHand(another).Click("b2");
            });
        });
        closeByFrame(window);
        WhenOpen([&](QWidget& question) {
            if (!isClosing) WhenOpen([](QWidget& another) { WindowHand(another).Click("b1"); });
            closeByFrame(window);
            EXPECT_FALSE(RestorePad("eggs"));
            WindowHand(question).Click("b1");
        });
        if (isClosing)
            window.SaveAndClose();
        else
            window.findChild<QTabWidget*>("Book")->setCurrentIndex(int(TSmartJox::Page::Scheduler));
        EXPECT_THAT(*services_->files.Read(main), HasSubstr("milk"));
        EXPECT_TRUE(RestorePad("eggs"));
        EXPECT_THAT(*services_->files.Read(main), testing::AllOf(HasSubstr("milk"), HasSubstr("eggs")));
        EXPECT_TRUE(Soon([] { return !FindWindow("SmartJox"); }));
    }
}

// A task that deletes itself asks once it has run.
TEST_F(SchedulerTest, AnEventMayBeDeletedWhileItsWindowsHaveADialogOpen) {
    TTimeTemplate event = MakeNewEvent(Context().events, Context().Now() + hours(1));
    ASSERT_TRUE(Context().events.StoreEvent(event));
    const EventPtr stored = Context().events.FindEvent(event.StorageId());
    const auto deleteEvent = [&](QWidget& dialog) {
        Context().eventDeleted.Notify(stored);
        QTimer::singleShot(0, &dialog, &QWidget::close);
    };
    OpenEventEditor(Context(), event);
    QPointer<QWidget> window = FindWindow("EventEdit");
    ASSERT_TRUE(window);
    WhenOpen(deleteEvent);
    window->findChild<QAction*>("mAddURL")->trigger();
    EXPECT_TRUE(Soon([&] { return !window; }));

    auto* reminder = new TEventReminder(Context(), {.event = stored, .occurrence = stored->GetStart()});
    window = reminder;
    reminder->Present();
    auto* delay = reminder->findChild<QComboBox*>("cbTime");
    EXPECT_GE(delay->lineEdit()->width(), delay->fontMetrics().horizontalAdvance("14 Minutes"));
    delay->setCurrentText("2 hours");
    WhenOpen(deleteEvent);
    reminder->findChild<QAbstractButton*>("bLater")->click();
    EXPECT_TRUE(Soon([&] { return !window; }));
}

TEST_F(SchedulerTest, TheTaskListFollowsTheCalendarAndRunsAndDeletesTasks) {
    TTimeTemplate event = MakeNewEvent(Context().events, Context().Now() + days(1));
    event.Set(E::Description, "Water the plants");
    NewMessage postponed = NewMessage::FromBytes(kLetter);
    postponed.flags = MessageFlag::Parked | MessageFlag::Delayed;
    FolderBase outbox = Folders().Outbox()->Handle()->OpenBase();
    const MessageNumber number = *outbox->AddMessage(postponed);
    event.Set(E::Links, msglist::MakeMessageLink(**outbox->GetMessage(number), *Folders().Outbox()).GetURL());
    const auto touch = Make<TAppStartAction>(ActionKind::AppStart);
    touch->SetCommandLine("touch " + (home_ / "ran").string());
    event.AddAction(*touch, ActionTime::End);
    ASSERT_TRUE(Context().events.StoreEvent(event));
    TSmartJox& window = OpenNotepad("Scheduler"_id);
    auto& tasks = *window.findChild<QTreeView*>("lvTasks");
    auto& calendar = *static_cast<TDimCalenar*>(window.findChild<QWidget*>("dmcDate"));
    for (const int offset : {2, 1}) {
        QTest::keyClick(&tasks, Qt::Key_Insert, Qt::ControlModifier); // There may be nothing to copy.
        const EventDay day = DayOf(Context().Now()) + days(offset);
        calendar.ShowDate(day);
        QTest::mouseClick(&calendar, Qt::LeftButton, {}, calendar.CellOf(day).center());
        ASSERT_EQ(tasks.model()->rowCount(), 2 - offset);
    }
    calendar.setFocus();
    QTest::keyClick(&calendar, Qt::Key_Right);
    const QAccessibleInterface* days = QAccessible::queryAccessibleInterface(&calendar);
    ASSERT_TRUE(days && days->focusChild()); // what a screen reader reads
    EXPECT_EQ(days->focusChild()->text(QAccessible::Name),
              calendar.locale().toString(ToQDate(calendar.CurrentDay())));
    QTest::keyClick(&calendar, Qt::Key_Left);
    ASSERT_EQ(tasks.model()->rowCount(), 1);
    tasks.setFocus();
    SavePicture(window, "tasks");
    services_->controller.Manager().InstancesOf("SmartPad"_id).front()->FindProperty("RunTask"_id)->Fire();
    EXPECT_TRUE(Soon([&] { return exists(home_ / "ran"); }));
    SetNoticeWakeUp({});
    WhenOpen([](QWidget& question) { WindowHand(question).Click("b1"); });
    QTest::keyClick(&tasks, Qt::Key_Delete);
    EXPECT_TRUE(Soon([&] { return tasks.model()->rowCount() == 0; }));
    EXPECT_TRUE(Soon([&] { return GetOutgoingState(*outbox->GetRecord(number)) == OutgoingState::Draft; }));
}

}
}
