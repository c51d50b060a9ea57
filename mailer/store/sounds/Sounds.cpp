/*
 * Finds the sound files for events and new mail and plays them one after the other on a thread of
 * its own. The Play methods look for a file, in the given folder or in the desktop's sound themes,
 * and pass it to PlayFile, which queues it or drops it by its importance. Serve takes files from
 * the queue and calls the player without holding the mutex that guards the queue and the current
 * file. An empty path stands for silence throughout, since PlayFile ignores what doesn't exist.
 */
#include "store/sounds/Sounds.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstdlib>

#include "core/Ascii.h"
#include "core/DataFiles.h"
#include "core/FileNames.h"
#include "core/LocalTime.h"
#include "core/NameTable.h"
#include "core/StoredFiles.h"
#include "core/Texts.h"
#include "core/platform/Process.h"
#include "store/folders/MailStore.h"

namespace mailer {

namespace fs = std::filesystem;

namespace {

// The standard sounds that stand in for events without a file of their own. Routine events stay silent.
constexpr auto kThemeSounds = MakeNameTable<std::string_view>({{"ConfirmFolderDelete", "dialog-warning"},
                                                               {"ConfirmAccountDelete", "dialog-warning"},
                                                               {"ActionFolderDeleteTrash", "trash-empty"},
                                                               {"ActionFolderDeleteWipe", "trash-empty"}});

// Indexed by the value of SystemSound, so the order here must be that of the enum.
constexpr std::string_view kSystemSounds[] = {"bell",           "dialog-information", "window-question",
                                              "dialog-warning", "dialog-error",       "alarm-clock-elapsed"};

// Returns the names of the sound themes to look in, ending with the default one. There are none if the user
// has switched event sounds off.
std::vector<std::string> SoundThemes() {
    constexpr struct {
        std::string_view file, section, theme, isOn;
    } kChoices[] = {
        {"kdeglobals", "[Sounds]", "Theme", "Enable"},
        {"gtk-3.0/settings.ini", "[Settings]", "gtk-sound-theme-name", "gtk-enable-event-sounds"}};
    // An empty variable counts as unset. Without a home folder either, the search goes to
    // /.config.
    const char *own = std::getenv("XDG_CONFIG_HOME"), *home = std::getenv("HOME");
    const fs::path folder = own && *own ? fs::path(own) : fs::path(home ? home : "/") / ".config";
    std::vector<std::string> themes{"__custom"};
    for (const auto& choice : kChoices) {
        const std::string text = PlainFiles().Read(folder / choice.file).ValueOr({});
        std::string_view section;
        for (std::string_view line : SplitLines(text)) {
            if (line.starts_with('[')) section = Trim(line);
            if (section != choice.section) continue;
            // CutToken takes the key off the line, so the value has to be read after it.
            const std::string_view key = Trim(CutToken(line, '=')), value = Trim(line);
            if (key == choice.isOn && (value == "0" || EqualNoCase(value, "false"))) return {};
            // The name becomes part of a path, so anything but a plain file name is passed over.
            if (key == choice.theme && IsValidFileName(value)) themes.emplace_back(value);
        }
    }
    themes.push_back("freedesktop");
    return themes;
}

// Returns nothing if no theme has the sound, and an empty path if the user has switched it off.
std::optional<fs::path> FindInThemes(std::string_view name) {
    const char* shared = std::getenv("XDG_DATA_DIRS");
    const fs::path own = PathMacros({}).Expand("%APPDATA%/sounds");
    std::vector<fs::path> folders;
    for (const std::string& theme : SoundThemes()) {
        folders.insert(folders.end(), {own / theme, own / theme / "stereo"});
        for (const std::string_view folder :
             Split(shared && *shared ? shared : "/usr/local/share:/usr/share", ':'))
            folders.push_back(fs::path(folder) / "sounds" / theme / "stereo");
    }
    // The folder counts before the extension. A ".disabled" file silences the sound for its own
    // folder and those after it, but a sound in an earlier folder still wins.
    for (const fs::path& folder : folders)
        for (const char* extension : {".disabled", ".oga", ".ogg", ".wav"}) {
            const fs::path file = folder / (std::string(name) + extension);
            if (std::error_code ignored; fs::exists(file, ignored))
                return file.extension() == ".disabled" ? fs::path() : file;
        }
    return std::nullopt;
}

// Returns an empty path if there is nothing to play.
fs::path FindThemeSound(std::string_view name) { return FindInThemes(name).value_or(fs::path()); }

}

// Tries the players in this order until one ends with exit code 0; one that is missing or fails
// makes way for the next.
void PlayOnDesktop(const fs::path& file, std::stop_token stop) {
    for (const char* program : {"/usr/bin/pw-play", "/usr/bin/paplay", "/usr/bin/aplay"}) {
        std::error_code ignored;
        if (!fs::exists(program, ignored)) continue;
        // aplay would play compressed data as noise.
        if (fs::path(program).filename() == "aplay" && !EqualNoCase(file.extension().string(), ".wav"))
            continue;
        // An absolute path is never taken for an option.
        const auto played = platform::RunProcess(program, {fs::absolute(file).string()}, {.stop = stop});
        // A stopped player may not report success, so the stop is checked as well, or the next
        // program would start the sound again.
        if (stop.stop_requested() || (played && played->exitCode == 0)) return;
    }
}

// The thread may enter Serve before the constructor is done, so whatever Serve uses must be
// initialized before thread_.
EventSounds::EventSounds(fs::path folder, SoundPlayer player)
    : folder_(std::move(folder)),
      player_(std::move(player)),
      thread_("sounds", [this](std::stop_token stop) { Serve(stop); }) {}

// The folder's own file wins. A theme sound is sought only for the events in kThemeSounds; for
// others the missing file means silence.
void EventSounds::Play(std::string_view eventName, Importance importance) {
    if (!IsValidFileName(eventName)) return;
    const fs::path file = folder_ / (std::string(eventName) + ".wav");
    const auto standard = kThemeSounds.Find(eventName);
    std::error_code ignored;
    PlayFile(standard && !fs::exists(file, ignored) ? FindThemeSound(*standard) : file, importance);
}

void EventSounds::Play(SystemSound sound) {
    // Only a sound that no theme has falls back to the bell. An alarm that the user switched off
    // gives an empty path and stays silent.
    const auto file = FindInThemes(kSystemSounds[static_cast<std::size_t>(sound)]);
    // Not every theme has an alarm, but a reminder must be heard.
    PlayFile(file || sound != SystemSound::Alarm ? file.value_or(fs::path()) : FindThemeSound("bell"));
}

void EventSounds::PlayFile(fs::path file, Importance importance) {
    if (std::error_code ignored; !fs::exists(file, ignored)) return;
    const std::lock_guard lock(mutex_);
    // Skip gives way to anything playing or waiting, Once only to the same file; any other
    // importance is queued regardless.
    if (importance == Importance::Skip && (!playing_.empty() || !waiting_.empty())) return;
    if (importance == Importance::Once && (playing_ == file || std::ranges::count(waiting_, file) > 0))
        return;
    waiting_.push_back(std::move(file));
    arrived_.notify_one();
}

// The wait ends the loop only when a stop is requested and the queue is empty. Files still waiting
// then go to the player with the stopped token.
void EventSounds::Serve(std::stop_token stop) {
    std::unique_lock lock(mutex_);
    while (arrived_.wait(lock, stop, [this] { return !waiting_.empty(); })) {
        // Set under the same lock that removes the file from the queue, so PlayFile can't find it
        // in neither place.
        const fs::path file = playing_ = std::move(waiting_.front());
        waiting_.pop_front();
        // Playing can take long, and Play must not block meanwhile.
        lock.unlock();
        player_(file, stop);
        lock.lock();
        playing_.clear();
    }
}

// Both ends belong to the range. Text with fewer than four numbers sets no limit, so the answer is
// true.
bool IsInTimeRange(std::string_view range, std::chrono::minutes sinceMidnight) {
    std::array<int, 4> numbers{};
    std::size_t count = 0;
    for (std::size_t i = 0; i < range.size() && count < numbers.size();) {
        const auto parsed = std::from_chars(range.data() + i, range.data() + range.size(), numbers[count]);
        if (parsed.ec == std::errc()) ++count;
        // Skipping one character also keeps the "-" from being read as a minus sign. Where no
        // number was read, this moves on by one and the count stays.
        i = static_cast<std::size_t>(parsed.ptr - range.data()) + 1; // after the ":" or "-"
    }
    if (count < numbers.size()) return true;
    const int start = numbers[0] * 60 + numbers[1], end = numbers[2] * 60 + numbers[3];
    const auto now = static_cast<int>(sinceMidnight.count());
    // For "22:30-06:15" start is 1350 and end 375, so the range goes over midnight: 23:00, or
    // 1380, is inside, and 12:00, or 720, is not.
    return start <= end ? now >= start && now <= end : now >= start || now <= end;
}

std::optional<fs::path> NewMailSound(const TMailFolder& folder, std::chrono::sys_seconds now) {
    // The two low bits say whose sound is used, and a value other than Account or Own means none.
    // OwnTimes is a separate bit that counts only together with Own.
    enum { Account = 0, Own = 1, Mask = 3, OwnTimes = 4 };
    const TUser& account = folder.Account();
    const std::int32_t mode = folder.Get(FolderProperty::SoundMode);
    const auto minute = std::chrono::floor<std::chrono::minutes>(ToLocal(now).sinceMidnight);
    // The account's times also hold for a folder with its own sound, unless that has its own times
    // too.
    std::string range = account.Get(AccountProperty::SoundTimeRange), file;
    if ((mode & Mask) == Own) {
        if (mode & OwnTimes) {
            // Two decimal digits for each part: 22300615 gives 22, 30, 6 and 15, thus
            // "22:30-6:15".
            const std::int32_t packed = folder.Get(FolderProperty::SoundTimes);
            range = FormatPattern(
                "%d:%d-%d:%d", {packed / 1'000'000, packed / 10'000 % 100, packed / 100 % 100, packed % 100});
        }
        file = folder.Get(FolderProperty::SoundFile);
    } else if ((mode & Mask) == Account && account.Get(AccountProperty::PlaySound) &&
               (!folder.IsImap() || folder.GetStandardFolder() == StandardFolder::Inbox)) {
        // In an IMAP account only the inbox gets the account's sound; elsewhere each folder does.
        file = account.Get(AccountProperty::SoundFile);
    }
    if (Trim(file).empty() || !IsInTimeRange(range, minute)) return std::nullopt;
    return PathMacros(folder.Store().Context().dataFolder).Expand(file);
}

}
