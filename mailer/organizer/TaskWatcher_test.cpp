#include "organizer/TaskWatcher.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <condition_variable>
#include <list>
#include <semaphore>
#include <thread>

#include "core/Log.h"
#include "organizer/ActionTurns.h"
#include "support/TestContext.h"
#include "support/WaitUntil.h"

namespace mailer::organizer {
namespace {

using namespace std::chrono;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;
using Strings = std::vector<std::string>;
namespace E = EventProperty;

EventTime At(std::string_view text) { return IsoBasicToFileTime(text, kNever); }

class NoteAction final : public TTimeAction {
public:
    static constexpr Property<std::string> kText{2, "Text"};
    static constexpr Property<std::int32_t> kNumber{3, "Number"};

    explicit NoteAction(std::function<Status(const std::string&, ActionRun&)> run = {})
        : run_(std::move(run)) {}
    ActionKind GetKind() const override { return ActionKind::AppStart; }
    TextId GetCaption() const override { return {}; }
    std::span<const PropertyInfo> GetPropertyTable() const override {
        static constexpr auto kTable = PropertyTable(kText, kNumber, kConfirmNotify);
        return kTable;
    }
    Status Execute(ActionRun& run) override { return run_(Get(kText), run); }

private:
    const std::function<Status(const std::string&, ActionRun&)> run_;
};

TEST(TimeAction, KeepsAnyValueInItsText) {
    const std::pair<const char*, const char*> kCases[] = {{"a b", "a b"},
                                                          {" x", "\" x\""},
                                                          {"a;b:c", "\"a;b:c\""},
                                                          {"a\r\nb", R"("a\0D\0Ab")"},
                                                          {R"(C:\1"ä)", R"("C:\\1\"ä")"}};
    for (const auto& [value, quoted] : kCases) {
        NoteAction action, read;
        action.Set(NoteAction::kText, value);
        action.Set(NoteAction::kConfirmNotify, true);
        EXPECT_EQ(action.GetPropertiesText(), std::string("Text:") + quoted + ";Number:;ConfirmNotify:1");
        read.SetPropertiesText(action.GetPropertiesText());
        EXPECT_EQ(read.Get(NoteAction::kText), value);
    }
    NoteAction action;
    action.SetPropertiesText("junk; number :1;;other:\"x;\";NUMBER:-2.9;confirmnotify:On;Text:\"\\");
    EXPECT_EQ(action.GetPropertiesText(), "Text:;Number:-2;ConfirmNotify:1");
}

TEST(ActionTurns, EachActionRunsOnceAfterTheOthers) {
    ActionTurns turns;
    std::mutex mutex; // Guards ran.
    Strings ran;
    std::stop_source stop;
    std::shared_ptr<void> first = turns.Wait({}, {});
    std::list<std::jthread> threads;
    const auto start = [&](const char* name, std::stop_token stopped = {}) {
        threads.emplace_back([&, name, stopped] {
            TDataContainer settings;
            settings.Set(NoteAction::kText, name);
            const std::shared_ptr<void> turn = turns.Wait(settings, stopped);
            const std::lock_guard lock(mutex);
            ran.push_back(turn ? name : std::string("not ") + name);
        });
    };
    const auto hasRun = [&](std::size_t count) {
        const std::lock_guard lock(mutex);
        return ran.size() == count;
    };
    start("a");
    start("a");
    ASSERT_TRUE(WaitUntil([&] { return hasRun(1); })); // The other one is waiting.
    start("stopped", stop.get_token());
    stop.request_stop();
    ASSERT_TRUE(WaitUntil([&] { return hasRun(2); }));
    start("b");
    first.reset();
    threads.clear();
    EXPECT_THAT(ran, testing::UnorderedElementsAre("not a", "not stopped", "a", "b"));
}

struct Watcher : testing::Test {
    Watcher() {
        UseTimeZone("Europe/Berlin");
        classes.Register([this] {
            return std::make_unique<NoteAction>(
                [this, held = alive](const std::string& text, ActionRun& run) -> Status {
                    std::unique_lock lock(mutex);
                    ran.push_back(text + " " + Stamp());
                    run.skipRest = text == "stop";
                    if (text == "wait")
                        std::condition_variable_any().wait(lock, run.stop, [] { return false; });
                    return text == failing ? Error("It failed.") : Status();
                });
        });
    }
    ~Watcher() override {
        ::unsetenv("TZ");
        ReloadTimeZone();
    }

    static void UseTimeZone(const char* name) {
        ::setenv("TZ", name, 1);
        ReloadTimeZone();
    }

    std::string Stamp() const {
        return FileTimeToIsoBasicLocal(ToEventTime(test.clock.NowSeconds())).substr(4, 9);
    }
    std::filesystem::path File() const { return test.folder.Path() / "Events.EFG"; }

    void StartAt(std::string_view time, const platform::Clock* clock = nullptr) {
        watcher.reset();
        reminders.clear();
        test.clock.Set(ToUniversalTime(At(time)));
        if (!clock) clock = &test.clock;
        events.emplace(test.files, File(), *clock);
        watcher.emplace(*events, classes, *clock,
                        TTaskWatcher::Callbacks{.remind = [this](DueReminder reminder) {
                            reminded.push_back(reminder.event->GetTitle() + " " + Stamp());
                            reminders.push_back(std::move(reminder));
                        }});
        events->SetChangeCallback([this](TEventList::Id id) { watcher->ScheduleEvent(id); });
    }

    // Runs a cycle, and waits for the actions that it starts. Each action holds a copy of `alive`.
    std::optional<sys_seconds> Cycle() {
        watcher->RunDue();
        EXPECT_TRUE(WaitUntil([this] { return alive.use_count() == 1; }));
        return watcher->RunDue();
    }

    void RunUntil(sys_seconds end) {
        for (auto next = Cycle(); next && *next <= end; next = Cycle()) test.clock.Set(*next);
        test.clock.Set(end);
    }
    void RunUntil(std::string_view time) { RunUntil(ToUniversalTime(At(time))); }

    void AnswerReminders() {
        for (const DueReminder& reminder : reminders)
            EXPECT_TRUE(watcher->EndReminder(reminder.event->StorageId(), reminder.occurrence));
    }

    static TTimeTemplate Event(const std::string& name, std::string_view start,
                               std::optional<TimeUnit> every = {}, int interval = 1) {
        TTimeTemplate event;
        event.Set(E::Description, name);
        event.SetStart(At(start));
        event.Set(E::Duration, 1);
        event.Set(E::Recurring, every.has_value());
        event.Set(E::Frequency, std::int32_t(every.value_or(TimeUnit::Days)));
        event.Set(E::Interval, interval);
        event.Set(E::WeekDays, 1 << (DayOfWeek(DayOf(At(start))) - 1));
        event.SetActions(ActionTime::Start, {{ActionKind::AppStart, "Text:" + name}});
        return event;
    }
    TEventList::Id Store(TTimeTemplate event) {
        EXPECT_TRUE(events->StoreEvent(event));
        return event.StorageId();
    }

    TestContext test;
    const std::shared_ptr<int> alive = std::make_shared<int>();
    ActionClasses classes;
    std::mutex mutex; // Guards `ran` while actions run.
    Strings ran, reminded;
    std::string failing; // the text of the actions that fail
    std::optional<TEventList> events;
    std::optional<TTaskWatcher> watcher;
    std::vector<DueReminder> reminders;
};

TEST_F(Watcher, RepeatsAComplaintOnceADayAndAfterASuccess) {
    StartAt("20260301T120000");
    Store(Event("hourly", "20260301T130000", TimeUnit::Hours));
    TakeNotices();
    const std::tuple<const char*, const char*, std::size_t> kRuns[] = {{"hourly", "20260302T123000", 1},
                                                                       {"hourly", "20260302T143000", 1},
                                                                       {"", "20260302T153000", 0},
                                                                       {"hourly", "20260302T173000", 1}};
    for (const auto& [name, end, count] : kRuns) {
        failing = name;
        RunUntil(end);
        EXPECT_THAT(TakeNotices(), SizeIs(count)) << end;
    }
}

TEST_F(Watcher, TheFileOfAFrequentEventStaysSmall) {
    StartAt("20260301T120000");
    const TEventList::Id id = Store(Event(std::string(1000, 'x'), "20260301T130000", TimeUnit::Minutes));
    for (int run = 1; run < 300; ++run)
        ASSERT_TRUE(events->ChangeEvent(id, [&](TTimeTemplate& event) { event.Set(E::LastRun, run); }));
    EXPECT_LT(std::filesystem::file_size(File()), 150'000u);
}

TEST_F(Watcher, RunsEachOnceAcrossBothClockChangesAndAStop) {
    for (const std::string month : {"03", "10"}) {
        // The clocks change on 29 March and 25 October, both Sundays.
        const auto day = [&](int offset) {
            return month + std::to_string((month == "03" ? 29 : 25) + offset);
        };
        std::filesystem::remove(File());
        std::filesystem::remove(platform::PreviousName(File()));
        ran.clear();
        reminded.clear();
        StartAt("2026" + month + "01T120000");
        Store(Event("weekly", "2026" + day(-14) + "T023000", TimeUnit::Weeks));
        TTimeTemplate meeting = Event("meeting", "2026" + day(-3) + "T100000");
        meeting.Set(E::Notify, true);
        meeting.Set(E::NotifyLead, 600);
        meeting.Set(E::ReportMissed, true);
        const TEventList::Id id = Store(meeting);

        RunUntil("2026" + day(-3) + "T095500");
        ASSERT_THAT(reminders, SizeIs(1));
        ASSERT_TRUE(watcher->AddReminder(id, reminders[0].occurrence,
                                         ToUniversalTime(At("2026" + day(1) + "T080000"))));
        StartAt("2026" + day(-1) + "T200000");
        RunUntil("2026" + day(2) + "T000000");
        AnswerReminders();
        StartAt("2026" + day(2) + "T000100");
        RunUntil("2026" + day(2) + "T230000");

        EXPECT_THAT(reminded, ElementsAre("meeting " + day(-3) + "T0950", "meeting " + day(1) + "T0800"));
        EXPECT_THAT(ran, ElementsAre("weekly " + day(-14) + "T0230", "weekly " + day(-7) + "T0230",
                                     "weekly " + day(0) + (month == "03" ? "T0330" : "T0230")));
    }
}

TEST_F(Watcher, ShortIntervalsFollowElapsedTime) {
    for (const std::string day : {"20260329", "20261025"}) {
        ran.clear();
        StartAt(day + "T005900");
        const TEventList::Id id = Store(Event("often", day + "T010000", TimeUnit::Minutes, 20));
        RunUntil(test.clock.NowSeconds() + 4h);
        EXPECT_THAT(ran, SizeIs(12)) << day;
        EXPECT_TRUE(events->DeleteEvent(id));
    }
    EXPECT_EQ(At("20260715T100000Z"), At("20260715T120000"));
}

TEST_F(Watcher, ReportsMissedOccurrencesOnlyOnce) {
    StartAt("20260504T080000");
    TTimeTemplate event = Event("daily", "20260504T090000", TimeUnit::Days);
    for (const E::Boolean& option : {E::Notify, E::ReportMissed, E::RunMissed}) event.Set(option, true);
    event.Set(E::MaxMissed, 2);
    event.SetActions(ActionTime::Start, {{ActionKind(7), "unknown"},
                                         {ActionKind::AppStart, "Text:first"},
                                         {ActionKind::AppStart, "Text:confirmed;ConfirmNotify:1"}});
    Store(event);
    StartAt("20260507T120000");
    Cycle();
    ASSERT_THAT(reminders, SizeIs(2));
    EXPECT_EQ(reminders[0].occurrence, At("20260507T090000"));
    EXPECT_EQ(reminders[1].occurrence, At("20260506T090000"));
    AnswerReminders();
    StartAt("20260507T130000");
    Cycle();
    EXPECT_THAT(reminders, IsEmpty());
    EXPECT_THAT(ran, ElementsAre("first 0507T1200"));
}

TEST_F(Watcher, WhatWasDueBeforeARestoreIsNotDoneAgain) {
    StartAt("20260504T080000");
    TTimeTemplate event = Event("daily", "20260504T090000", TimeUnit::Days);
    for (const E::Boolean& option : {E::Notify, E::ReportMissed, E::RunMissed}) event.Set(option, true);
    const TEventList::Id id = Store(event);
    TTimeTemplate once = Event("once", "20260505T090000");
    for (const E::Boolean& option : {E::DeleteAfter, E::ReportMissed, E::RunMissed}) once.Set(option, true);
    const TEventList::Id onceId = Store(once);
    // An archive and its updates hold the same events.
    const std::filesystem::path copies[] = {test.folder.Path() / "Copy.EFG", test.folder.Path() / "Next.EFG"};
    for (const auto& copy : copies) std::filesystem::copy_file(File(), copy);
    ASSERT_TRUE(events->DeleteEvents({id, onceId}));

    StartAt("20260506T120000");
    for (const auto& copy : copies) ASSERT_TRUE(events->ImportEventsFile(test.files, copy));
    Cycle();
    EXPECT_THAT(reminded, ElementsAre("daily 0506T1200", "once 0506T1200"));
    EXPECT_THAT(ran, IsEmpty());
    StartAt("20260508T080000");
    Cycle();
    EXPECT_THAT(ran, ElementsAre("daily 0508T0800"));
}

TEST_F(Watcher, RemindsAtTheNextStartIfItWasClosedAtTheTime) {
    StartAt("20260504T080000");
    TTimeTemplate event = Event("dentist", "20260506T090000");
    event.Set(E::Notify, true);
    event.Set(E::NotifyLead, 1);
    event.Set(E::NotifyLeadUnit, std::int32_t(TimeUnit::Days));
    Store(event);
    Cycle();
    for (const char* start : {"20260505T200000", "20260505T210000", "20260506T100000"}) {
        StartAt(start);
        Cycle();
        AnswerReminders();
    }
    EXPECT_THAT(reminded, ElementsAre("dentist 0505T2000"));
}

TEST_F(Watcher, AnUnansweredReminderComesBackAtEveryStart) {
    StartAt("20260504T080000");
    for (const auto& [name, start] : {std::pair("first", "20260504T090000"), {"second", "20260504T100000"}}) {
        TTimeTemplate event = Event(name, start);
        for (const E::Boolean& option : {E::Notify, E::ReportMissed, E::DeleteAfter}) event.Set(option, true);
        Store(event);
    }
    RunUntil("20260504T093000");
    EXPECT_THAT(reminded, ElementsAre("first 0504T0900"));
    for (const char* start : {"20260504T110000", "20260504T120000"}) {
        reminded.clear();
        StartAt(start);
        Cycle();
        EXPECT_THAT(reminded, testing::UnorderedElementsAre("first " + Stamp(), "second " + Stamp()));
    }
    AnswerReminders();
    StartAt("20260504T130000");
    Cycle();
    EXPECT_THAT(reminders, IsEmpty());
}

TEST_F(Watcher, DeletesAnEventOnlyAfterItsEndAndItsReminder) {
    StartAt("20260504T080000");
    TTimeTemplate event = Event("once", "20260504T090000");
    event.Set(E::DeleteAfter, true);
    event.Set(E::Notify, true);
    event.Set(E::Duration, 3600);
    event.SetActions(ActionTime::End,
                     {{ActionKind::AppStart, "Text:stop"}, {ActionKind::AppStart, "Text:skipped"}});
    const TEventList::Id id = Store(event);
    RunUntil("20260504T110000");
    EXPECT_THAT(ran, ElementsAre("once 0504T0900", "stop 0504T1000"));
    EXPECT_TRUE(events->FindEvent(id));
    reminders.clear();
    EXPECT_TRUE(WaitUntil([&] { return Cycle(), !events->FindEvent(id); }));
}

TEST_F(Watcher, AnEditOrASetClockNeitherLosesNorRepeatsAStart) {
    StartAt("20260504T080000");
    const TEventList::Id id = Store(Event("daily", "20260504T090000", TimeUnit::Days));
    Cycle();
    const TTimeTemplate inEditor = *events->FindEvent(id);
    test.clock.Set(ToUniversalTime(At("20260504T090500")));
    Store(inEditor);
    Cycle();
    test.clock.Set(ToUniversalTime(At("20260504T085000")));
    Store(inEditor);
    RunUntil("20260505T080000");
    EXPECT_THAT(ran, ElementsAre("daily 0504T0905"));
}

TEST_F(Watcher, AClockThatWasInThePastRepeatsNothing) {
    StartAt("20260504T080000");
    TTimeTemplate report = Event("report", "20260505T090000", TimeUnit::Weeks);
    for (const E::Boolean& option : {E::ReportMissed, E::RunMissed}) report.Set(option, true);
    const TEventList::Id ids[] = {Store(Event("weekly", "20260504T090000", TimeUnit::Weeks)), Store(report)};
    const auto startInThePast = [&](const char* corrected) {
        ran.clear();
        StartAt("20260101T000000");
        Cycle();
        test.clock.Set(ToUniversalTime(At(corrected)));
        for (const TEventList::Id id : ids) watcher->ScheduleEvent(id);
    };
    RunUntil("20260520T080000");
    startInThePast("20260520T090000");
    RunUntil("20260526T080000");
    EXPECT_THAT(ran, ElementsAre("weekly 0525T0900"));

    // Both have missed an occurrence since, and one of them makes up for that.
    startInThePast("20260602T100000");
    RunUntil("20260608T080000");
    EXPECT_THAT(ran, ElementsAre("report 0602T1000"));
}

TEST_F(Watcher, ItsThreadWakesForANewEventAndStopsRunningActions) {
    StartAt("20260504T080000", &platform::SystemClock());
    watcher->Start();
    Store(Event("wait", FileTimeToIsoBasicLocal(ToEventTime(platform::SystemClock().NowSeconds() + 1s))));
    ASSERT_TRUE(WaitUntil([&] {
        const std::lock_guard lock(mutex);
        return !ran.empty();
    }));
    watcher->Stop();
}

TEST_F(Watcher, StopGivesUpOnABlockedAction) {
    StartAt("20260504T080000");
    std::binary_semaphore began(0), released(0);
    ActionList actions;
    actions.push_back(std::make_unique<NoteAction>([&](const std::string&, ActionRun&) -> Status {
        began.release();
        released.acquire();
        return {};
    }));
    watcher->RunActions(std::move(actions));
    began.acquire();
    watcher->Stop(1ms);
    EXPECT_TRUE(watcher->HasRunningActions());
    released.release();
    watcher->Stop();
    EXPECT_FALSE(watcher->HasRunningActions());
}

TEST_F(Watcher, APostponedMessageSurvivesASlowStore) {
    StartAt("20260504T080010");
    Cycle();
    TTimeTemplate event = Event("mail", "20260504T080000");
    event.Set(E::DelayEvent, 7);
    Store(event);
    RunUntil("20260504T090000");
    EXPECT_THAT(ran, ElementsAre("mail 0504T0800"));
}

TEST_F(Watcher, SendsPostponedMailAtItsInstantInAnyTimeZone) {
    const struct {
        const char *zone, *runs;
    } cases[] = {{"Asia/Tokyo", "mail 0505T0000"}, {"America/New_York", "mail 0504T1100"}};
    for (const auto& [zone, runs] : cases) {
        UseTimeZone("Europe/Berlin");
        ran.clear();
        StartAt("20260504T080000");
        TTimeTemplate event = Event("mail", "20260504T170000");
        event.Set(E::DelayEvent, 7);
        event.Set(E::DeleteAfter, true);
        Store(event);
        Store(Event("call", "20260506T170000"));
        RunUntil("20260504T090000");
        const sys_seconds present = test.clock.NowSeconds();
        // The next start is elsewhere.
        UseTimeZone(zone);
        StartAt(FileTimeToIsoBasicLocal(ToEventTime(present)));
        RunUntil("20260507T170000");
        EXPECT_THAT(ran, ElementsAre(runs, "call 0506T1700")) << zone;
        for (const EventPtr& each : events->Events()) EXPECT_TRUE(events->DeleteEvent(each->StorageId()));
    }
}

TEST_F(Watcher, RunsOnlyWhatTheUserMayRun) {
    StartAt("20260504T080000");
    for (const auto& [name, access] :
         {std::pair("admin", AccessMode::Administrators), {"listed", AccessMode::Listed}}) {
        TTimeTemplate event = Event(name, "20260504T090000");
        event.Set(E::Access, access);
        event.SetAccessList({{.name = "Staff", .isGroup = true, .mayRun = true}});
        Store(event);
    }
    watcher->Configure(
        {}, {.isControlled = true, .isAdministrator = false, .account = "Ann", .groups = {"staff"}});
    RunUntil("20260505T080000");
    EXPECT_THAT(ran, ElementsAre("listed 0504T0900"));
}

TEST_F(Watcher, ImportsWithoutDuplicatesAndKeepsAFileThatFails) {
    StartAt("20260504T080000");
    const TEventList::Id id = Store(Event("old", "20260601T090000"));
    const auto copy = test.folder.Path() / "Copy.EFG";
    std::filesystem::copy_file(File(), copy);
    ASSERT_TRUE(events->ChangeEvent(id, [](TTimeTemplate& event) { event.Set(E::Description, "new"); }));
    EXPECT_TRUE(events->ImportEventsFile(test.files, copy));
    EXPECT_THAT(events->Events(), SizeIs(2)); // with the system event
    EXPECT_EQ(events->FindEvent(id)->GetTitle(), "old");
    EXPECT_FALSE(exists(copy));

    std::filesystem::copy_file(File(), copy);
    crypto::EncipheredFiles otherKey(crypto::MasterKey::Random());
    EXPECT_FALSE(events->ImportEventsFile(otherKey, copy));
    EXPECT_TRUE(exists(copy));
}

TEST_F(Watcher, BacksUpBeforePurgingAndNeverADamagedFile) {
    const auto everything = [](const TTimeTemplate& event) { return !event.Get(E::System); };
    StartAt("20260504T080000");
    Store(Event("old", "20200601T090000"));
    ASSERT_TRUE(events->PurgeAndBackupEvents(everything));
    EXPECT_THAT(events->Events(), SizeIs(1));
    EXPECT_THAT(TEventList(test.files, test.folder.Path() / "Events.20260504.~EFG", test.clock).Events(),
                SizeIs(2));

    StartAt("20260505T080000");
    Harm(File(), Damage::Noise);
    EXPECT_TRUE(events->PurgeAndBackupEvents(everything));
    EXPECT_FALSE(exists(test.folder.Path() / "Events.20260505.~EFG"));
    TakeNotices();
}

}
}
