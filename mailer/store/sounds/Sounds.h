#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <filesystem>
#include <functional>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "core/platform/Thread.h"
#include "store/folders/MailFolder.h"

namespace mailer {

// Plays one file to its end, or until stop is asked for.
using SoundPlayer = std::function<void(const std::filesystem::path&, std::stop_token)>;
// Through the desktop's sound server, by whichever of its own programs is installed.
void PlayOnDesktop(const std::filesystem::path& file, std::stop_token stop);

// The sounds that the desktop's theme has for messages to the user.
enum class SystemSound { Bell, Information, Question, Warning, Error, Alarm };

// The sounds of program events: NAME.wav in one folder. A thread of its own plays them, one after another.
class EventSounds {
public:
    explicit EventSounds(std::filesystem::path folder, SoundPlayer player = PlayOnDesktop);

    // Any thread; returns at once. Events without a file are silent.
    enum class Importance {
        Skip,     // left out while another sound is playing or waiting
        Once,     // left out only while the same sound is playing or waiting
        MustPlay, // always played, after the others
    };
    void Play(std::string_view eventName, Importance importance = Importance::Skip);
    // Silent if the user has switched the desktop's event sounds off.
    void Play(SystemSound sound);
    // Any other sound, by its file.
    void PlayFile(std::filesystem::path file, Importance importance = Importance::Skip);

private:
    void Serve(std::stop_token stop);

    const std::filesystem::path folder_;
    const SoundPlayer player_;
    std::mutex mutex_; // guards the next three
    std::condition_variable_any arrived_;
    std::deque<std::filesystem::path> waiting_;
    std::filesystem::path playing_; // Empty if there is silence.
    platform::Thread thread_;       // last: it uses everything above
};

// Returns whether a time of day is in a range such as "22:30-06:15". An empty range is the whole day.
bool IsInTimeRange(std::string_view range, std::chrono::minutes sinceMidnight);

// Returns the file to play for new mail in the folder now, if any: its own, or the account's.
//
// A server folder other than the Inbox has only its own sound, because the messages may have been moved there
// by the user.
std::optional<std::filesystem::path> NewMailSound(const TMailFolder& folder, std::chrono::sys_seconds now);

}
