#include <gtest/gtest.h>

#include <fstream>

#include "store/sounds/Sounds.h"
#include "support/TestData.h"

namespace mailer {
namespace {

using Strings = std::vector<std::string>;

TEST(Sounds, UnimportantOnesGiveWay) {
    const TestFolder folder;
    for (const char* name : {"One", "Two", "Three"})
        std::ofstream(folder / (std::string(name) + ".wav")) << "";
    std::mutex mutex; // guards what was played
    std::condition_variable changed;
    Strings played;
    bool finish = false;
    {
        EventSounds sounds(folder.Path(), [&](const std::filesystem::path& file, std::stop_token) {
            std::unique_lock lock(mutex);
            played.push_back(file.stem());
            changed.notify_all();
            changed.wait(lock, [&] { return finish; });
        });
        sounds.Play("One");
        std::unique_lock lock(mutex);
        changed.wait(lock, [&] { return played.size() == 1; });
        sounds.Play("Two");
        sounds.Play("../Three", EventSounds::Importance::MustPlay);
        sounds.Play("Three", EventSounds::Importance::MustPlay);
        finish = true;
        changed.notify_all();
        changed.wait(lock, [&] { return played.size() == 2; });
    }
    EXPECT_EQ(played, (Strings{"One", "Three"}));
}

TEST(Sounds, TimeRangesReachOverMidnight) {
    const struct {
        const char* range;
        int hour, minute;
        bool inside;
    } cases[] = {{"", 3, 0, true},
                 {"08:00-17:30", 17, 30, true},
                 {"08:00-17:30", 17, 31, false},
                 {"22:30-06:15", 23, 0, true},
                 {"22:30-06:15", 6, 15, true},
                 {"22:30-06:15", 12, 0, false}};
    for (const auto& c : cases)
        EXPECT_EQ(IsInTimeRange(c.range, std::chrono::minutes(c.hour * 60 + c.minute)), c.inside)
            << c.range << c.hour;
}

}
}
