#pragma once

#include <cstdint>
#include <limits>
#include <span>
#include <string_view>

namespace mailer {

// Sets of settings that are read and written together. The numbers are bits of a mask.
namespace SettingGroup {
enum : std::uint32_t {
    Startup = 0x001,
    WindowPlaces = 0x002, // kept for each screen; see Settings::LoadWindows
    LastFolders = 0x004,
    Selection = 0x008,
    Preferences = 0x010,
    Environment = 0x020,
    EditorSettings = 0x040,
    TickerSettings = 0x100,
    HeaderPanels = 0x200,
    Charsets = 0x400,
    PgpSettings = 0x1000,  // in a file of their own
    SMimeSettings = 0x2000 // in a file of their own
};
}

enum class SettingKind : std::uint8_t { Boolean, Integer, Text, WideText, Path, Bytes, Lines, Secret };

// One key of a settings file: its kind follows from the default.
struct Setting {
    std::string_view key;
    SettingKind kind;
    std::int32_t number = 0;                                     // the default of booleans and integers
    std::string_view text;                                       // the default of the others
    std::int32_t low = std::numeric_limits<std::int32_t>::min(); // a stored integer outside is not taken
    std::int32_t high = std::numeric_limits<std::int32_t>::max();
    std::uint16_t size = 0;  // of byte blocks
    std::uint16_t first = 0; // "%d" in the key stands for the numbers first ... first + count - 1
    std::uint16_t count = 1;

    constexpr Setting(const char* name, bool preset)
        : key(name), kind(SettingKind::Boolean), number(preset) {}
    constexpr Setting(const char* name, int preset) : key(name), kind(SettingKind::Integer), number(preset) {}
    constexpr Setting(const char* name, int preset, int lowest, int highest)
        : key(name), kind(SettingKind::Integer), number(preset), low(lowest), high(highest) {}
    constexpr Setting(const char* name, const char* preset)
        : key(name), kind(SettingKind::Text), text(preset) {}

    // A text that has a second key for its UTF-8 form.
    static constexpr Setting WideText(const char* name, const char* preset = "") {
        return {name, SettingKind::WideText, preset};
    }
    static constexpr Setting Path(const char* name) { return {name, SettingKind::Path, ""}; }
    static constexpr Setting Bytes(const char* name, std::uint16_t size, std::string_view preset = {}) {
        Setting setting(name, SettingKind::Bytes, preset);
        setting.size = size;
        return setting;
    }
    // "NAME count" and "NAME #0", "NAME #1" ...; without a name "Count" and "#1", "#2" ...
    static constexpr Setting Lines(const char* name) { return {name, SettingKind::Lines, ""}; }
    // Only ever stored and held sealed.
    static constexpr Setting Secret(const char* name) { return {name, SettingKind::Secret, ""}; }

    constexpr Setting Numbered(std::uint16_t from, std::uint16_t howMany) const {
        Setting setting = *this;
        setting.first = from;
        setting.count = howMany;
        return setting;
    }

private:
    constexpr Setting(const char* name, SettingKind ofKind, std::string_view preset)
        : key(name), kind(ofKind), text(preset) {}
};

struct SettingBlock {
    std::string_view section;
    std::uint32_t groups;
    std::span<const Setting> settings;
    std::string_view prefix = {}; // before each key
};

}
