// Prints the occurrences of recurrence rules for check_occurrences.py, or measures the scheduler's start.
//
//     occurrences LIMIT < rules     a rule is a line "id=value id=value"; it yields a line of times
//     occurrences                   schedules 10,000 stored events

#include <chrono>
#include <ctime>
#include <iostream>

#include "core/Ascii.h"
#include "core/platform/File.h"
#include "crypto/EncipheredFile.h"
#include "organizer/Recurrence.h"
#include "organizer/TaskWatcher.h"

using namespace mailer;
using namespace mailer::organizer;

namespace {

TTimeTemplate ReadRule(std::string_view line) {
    TTimeTemplate event;
    for (std::string_view pair : Split(line, ' ')) {
        // Cutting removes the id from the pair, so the next line stores only what follows the
        // equals sign: "46=17" stores "17" under 46. An id that is no number becomes 0.
        const std::uint32_t id = ParseInteger<std::uint32_t>(CutToken(pair, '=')).value_or(0);
        event.SetValue(id, std::string(pair));
    }
    return event;
}

int PrintOccurrences(EventTime limit) {
    // The line break is printed even for a rule without occurrences, so output lines stay matched
    // to input lines.
    for (std::string line; std::getline(std::cin, line); std::cout << '\n') {
        // Week 1 is the first week with at least four days in the year, as in ISO 8601.
        const Recurrence recurrence(ReadRule(line), {.firstWeek = WeekSettings::FirstWeek::HasFourDays});
        // Each time found is the starting point for the next search, until none is left within the
        // limit.
        for (auto time = recurrence.NextOccurrence({}, limit); time;
             time = recurrence.NextOccurrence(*time, limit))
            std::cout << FileTimeToIsoBasicLocal(*time) << ' ';
    }
    return 0;
}

int MeasureStart() {
    constexpr int kEvents = 10'000;
    constexpr std::string_view kRules[] = {"45=1 3=1",
                                           "45=3 6=1",
                                           "45=4 46=17",
                                           "45=5 48=2 49=3 50=2",
                                           "45=6 53=6 56=4 58=9",
                                           "45=3 15=2 21=9-17 22=*/5 23=0",
                                           "45=4 46=1 61=1 62=900"};
    const auto folder = platform::PrivateFolder::Make("occurrences");
    if (!folder) return 1;
    crypto::EncipheredFiles files(crypto::MasterKey::Random());
    const auto file = folder->Path() / "Events.EFG";
    {
        TEventList events(files, file, platform::SystemClock());
        // Seven rules and three values of the last field share no divisor, so all 21 combinations
        // occur.
        for (std::size_t i = 0; i < kEvents; ++i) {
            TTimeTemplate event = ReadRule(std::string(kRules[i % std::size(kRules)]) +
                                           " 42=1 44=" + std::to_string(1 + i % 3));
            // Starts lie from 1 hour to 69,994 hours in the past, almost eight years, so the
            // scheduler meets old events as well as recent ones.
            event.SetStart(ToEventTime(platform::SystemClock().NowSeconds()) - std::chrono::hours(7 * i + 1));
            if (!events.StoreEvent(event)) return 1;
        }
    }
    const auto measure = [](const char* what, auto work) {
        // Processor time leaves out waiting for the disk, which would vary between runs.
        const std::clock_t start = std::clock();
        work();
        std::cout << what << ": " << 1000.0 * double(std::clock() - start) / CLOCKS_PER_SEC
                  << " ms of CPU time\n";
    };
    // A second list on the same file, made after the first is destroyed, so that Open has to read
    // the stored events.
    TEventList events(files, file, platform::SystemClock());
    const ActionClasses classes;
    TTaskWatcher watcher(events, classes, platform::SystemClock(), {});
    measure("reading 10,000 events", [&] { (void)events.Open(); });
    measure("scheduling them", [&] { watcher.RunDue(); });
    return 0;
}

}

int main(int count, char** arguments) {
    return count > 1 ? PrintOccurrences(IsoBasicToFileTime(arguments[1], kNever)) : MeasureStart();
}
