/*
 * Checks which sounds are played, left out or replaced, and when new mail is audible. The player
 * given to EventSounds records files instead of playing them, and runs on that object's own
 * thread, so what it shares with a test is synchronized. System sounds are read from a temporary
 * folder that stands in for the desktop's data and configuration. The last two tests check time
 * ranges and the choice between a folder's sound and the account's.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <fstream>
#include <future>
#include <vector>

#include "core/LocalTime.h"
#include "store/sounds/Sounds.h"
#include "support/TestStore.h"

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
            // The first sound stays "playing" until finish is set, which gives the test time to
            // queue others behind it.
            changed.wait(lock, [&] { return finish; });
        });
        sounds.Play("One");
        // Once "One" is known to be playing, the test keeps the mutex while it queues the rest.
        // The player needs the mutex to return, so "Two" and the second "One" surely meet a busy
        // player and are left out.
        std::unique_lock lock(mutex);
        changed.wait(lock, [&] { return played.size() == 1; });
        sounds.Play("Two");
        sounds.Play("One", EventSounds::Importance::Once);
        sounds.Play("../Three", EventSounds::Importance::MustPlay);
        sounds.Play("Three", EventSounds::Importance::MustPlay);
        finish = true;
        changed.notify_all();
        // Waiting releases the mutex and lets "One" end. At the end of the scope, lock is
        // destroyed before sounds, so the player can still get the mutex to return.
        changed.wait(lock, [&] { return played.size() == 2; });
    }
    EXPECT_EQ(played, (Strings{"One", "Three"}));
}

TEST(Sounds, SystemSoundsFollowTheDesktop) {
    const TestFolder folder;
    const auto write = [&](const char* name, const char* text) {
        std::filesystem::create_directories((folder / name).parent_path());
        std::ofstream(folder / name) << text;
    };
    write("sounds/freedesktop/stereo/dialog-error.oga", "");
    write("sounds/freedesktop/stereo/window-question.oga", "");
    write("sounds/Ocean/stereo/dialog-error.oga", "");
    setenv("XDG_DATA_DIRS", folder.Path().c_str(), 1);
    setenv("XDG_CONFIG_HOME", folder.Path().c_str(), 1);
    // Returns the first file played. The "end" marker is queued after the system sound, so silence
    // shows up as "end" instead of a wait without end. A promise takes only one value, hence
    // isFirst.
    const auto heard = [&](SystemSound sound) {
        std::promise<std::string> played;
        std::atomic<bool> isFirst = true;
        EventSounds sounds(folder.Path(), [&](const std::filesystem::path& file, std::stop_token) {
            if (isFirst.exchange(false)) played.set_value(file.lexically_relative(folder / "sounds"));
        });
        sounds.Play(sound);
        sounds.PlayFile(folder / "sounds/end", EventSounds::Importance::MustPlay);
        return played.get_future().get();
    };
    write("sounds/end", "");
    EXPECT_EQ(heard(SystemSound::Error), "freedesktop/stereo/dialog-error.oga");
    // The Theme under [Icons] must not be mistaken for the sound theme.
    write("kdeglobals", "[Icons]\nTheme=Other\n[Sounds]\nTheme=Ocean\n");
    EXPECT_EQ(heard(SystemSound::Error), "Ocean/stereo/dialog-error.oga");
    // Ocean has no such file, so the freedesktop theme fills in.
    EXPECT_EQ(heard(SystemSound::Question), "freedesktop/stereo/window-question.oga");
    write("sounds/freedesktop/stereo/bell.oga", "");
    EXPECT_EQ(heard(SystemSound::Alarm), "freedesktop/stereo/bell.oga");
    write("sounds/freedesktop/stereo/alarm-clock-elapsed.oga", "");
    EXPECT_EQ(heard(SystemSound::Alarm), "freedesktop/stereo/alarm-clock-elapsed.oga");
    // A .disabled file in the chosen theme silences the sound, and neither freedesktop's alarm nor
    // its bell replaces it.
    write("sounds/Ocean/stereo/alarm-clock-elapsed.disabled", "");
    EXPECT_EQ(heard(SystemSound::Alarm), "end");
    write("kdeglobals", "[Sounds]\nEnable=false\n");
    EXPECT_EQ(heard(SystemSound::Error), "end");
}

// Both ends belong to the range: 17:30 is inside and 17:31 is not. With a start later than the
// end, 23:00 and 06:15 are inside, and noon is outside.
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

TEST_F(TestStore, AFolderHasItsOwnSoundOrTheAccounts) {
    ann->Set(AccountProperty::PlaySound, true);
    ann->Set(AccountProperty::SoundFile, "/account.wav");
    TMailFolder& folder = Folder("Friends");
    folder.Set(FolderProperty::SoundFile, "/own.wav");
    const auto minute =
        static_cast<std::int32_t>(ToLocal(test.clock.NowSeconds()).sinceMidnight / std::chrono::minutes(1));
    // Packs a time as HHMM, wrapping at midnight: 1444 minutes become 0 * 100 + 4, which is 00:04.
    // A range is the start times 10,000 plus the end, so 08:00 to 08:05 is 8000805.
    const auto pack = [](std::int32_t time) { return time / 60 % 24 * 100 + time % 60; };
    const std::int32_t now = pack(minute) * 10'000 + pack(minute + 5),
                       later = pack(minute + 10) * 10'000 + pack(minute + 20);
    // Mode 1 ignores the times, while mode 5 obeys them and is silent outside them, without
    // falling back to the account's sound.
    const struct {
        std::int32_t mode, times;
        const char* file;
    } cases[] = {
        {0, 0, "/account.wav"}, {1, later, "/own.wav"}, {2, 0, ""}, {5, now, "/own.wav"}, {5, later, ""}};
    for (const auto& c : cases) {
        folder.Set(FolderProperty::SoundMode, c.mode);
        folder.Set(FolderProperty::SoundTimes, c.times);
        EXPECT_EQ(NewMailSound(folder, test.clock.NowSeconds()).value_or(""), c.file) << c.mode;
    }
}

}
}
