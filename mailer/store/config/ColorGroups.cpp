/*
 * Keeps the colour groups and the message list's font in memory and moves them to and from an INI
 * file. Loading parses the file into plain values first and then hands them to the setters; saving
 * works on copies from the getters. The lock is thus held only for short work in memory, not while
 * a file is read or written. Groups are matched by key, a checksum of the upper-case handle, so
 * handles that differ only in case mean the same group. The default group stays at the front of
 * the list, and lookups by key fall back on it.
 */
#include "store/config/ColorGroups.h"

#include <algorithm>
#include <charconv>
#include <cstdio>

#include "core/Ascii.h"
#include "core/DataFiles.h"
#include "core/IniFile.h"
#include "core/KeywordHash.h"
#include "core/Texts.h"
#include "core/Unicode.h"

namespace mailer {
namespace {

constexpr std::string_view kMain = "Main";
// Bounds the loop in ReadGroups() when a damaged file claims a huge count.
constexpr std::int64_t kMaxGroups = 10'000;
// Stands for kThemeColor in the file, where it appears as ffffffff. ReadGroup() and WriteGroup()
// translate between the two.
constexpr std::int32_t kStoredDefaultColor = -1;
// The keys of each RowState start with these.
constexpr std::array<const char*, kRowStates> kStatePrefixes = {"",           "Unread ",     "Selected ",
                                                                "SelUnread ", "NASelected ", "NASelUnread "};

// Relies on the order of RowState, where each read state is followed by its unread one:
// SelectedUnread is 3, so it is unread and belongs to Selected, 2. New states must be added in
// such pairs.
bool IsUnread(RowState state) { return std::size_t(state) % 2 == 1; }

// `part` selects the text or the background colour. An unread state has an odd index, so index - 1
// exists. InactiveUnread, 5, falls back on Inactive, 4, but not further to Normal.
std::int32_t EffectiveColor(const TColorGroup& group, RowState state,
                            std::int32_t TColorGroup::Colors::* part) {
    const auto index = std::size_t(state);
    const std::int32_t own = group.colors[index].*part;
    return own == kThemeColor && IsUnread(state) ? group.colors[index - 1].*part : own;
}

// Serves two purposes: with a number it is a key in the main section, with a handle it is the name
// of the group's own section.
std::string GroupName(std::string_view suffix) { return "Group #" + std::string(suffix); }

// The value is parsed as unsigned, so that ffffffff fits and becomes -1.
std::int32_t ReadHex(const TBigIniFile& ini, const std::string& section, const std::string& key,
                     std::int32_t missing, std::int32_t invalid) {
    if (!ini.Has(section, key)) return missing;
    const std::string text = ini.ReadString(section, key);
    std::uint32_t value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value, 16);
    // The whole text must be hexadecimal. Empty text, trailing characters and more than 32 bits
    // give `invalid`.
    return error == std::errc() && end == text.data() + text.size() ? std::int32_t(value) : invalid;
}

void WriteHex(TBigIniFile& ini, const std::string& section, const std::string& key, std::int32_t value) {
    // Eight digits and the terminating null.
    char digits[9];
    std::snprintf(digits, sizeof digits, "%08x", static_cast<unsigned>(value));
    ini.WriteString(section, key, digits);
}

// `number` is only used to name a group that has no name in the file, as in "Group 1".
TColorGroup ReadGroup(const TBigIniFile& ini, const std::string& handle, std::int64_t number) {
    const std::string section = GroupName(handle);
    TColorGroup group;
    group.handle = handle;
    group.name = ini.ReadString(section, "Name", "Group " + std::to_string(number));
    group.useCustomFont = ini.ReadInteger(section, "UseCustomFont") != 0;
    group.customFontName = ini.ReadString(section, "CustomFontName");
    group.useCustomFontSize = ini.ReadInteger(section, "UseCustomFontSize") != 0;
    group.customFontSize = std::int32_t(ini.ReadInteger(section, "CustomFontSize", 100));
    // A missing key, an unreadable value and the stored default all end as kThemeColor.
    const auto color = [&](const std::string& key) {
        const std::int32_t value = ReadHex(ini, section, key, kThemeColor, kThemeColor);
        return value == kStoredDefaultColor ? kThemeColor : value;
    };
    for (std::size_t state = 0; state < kRowStates; ++state) {
        const std::string prefix = kStatePrefixes[state];
        group.colors[state] = {color(prefix + "Text Color"), color(prefix + "Background Color")};
    }
    group.readStyle = std::uint8_t(ReadHex(ini, section, "Text Style", 0, 0));
    // A missing key gives 0 here, not the Bold that a newly made TColorGroup has.
    group.unreadStyle = std::uint8_t(ReadHex(ini, section, "Unread Text Style", 0, 0));
    return group;
}

void WriteGroup(TBigIniFile& ini, const TColorGroup& group) {
    const std::string section = GroupName(group.handle);
    ini.WriteString(section, "Name", group.GetCaption());
    // ReadGroups() skips a section whose handle does not match, so the group would be lost at the
    // next load without this line.
    ini.WriteString(section, "Handle", group.handle);
    ini.WriteInteger(section, "UseCustomFont", group.useCustomFont);
    ini.WriteString(section, "CustomFontName", group.customFontName);
    ini.WriteInteger(section, "UseCustomFontSize", group.useCustomFontSize);
    ini.WriteInteger(section, "CustomFontSize", group.customFontSize);
    // The inverse of the conversion in ReadGroup().
    const auto color = [&](const std::string& key, std::int32_t value) {
        WriteHex(ini, section, key, value == kThemeColor ? kStoredDefaultColor : value);
    };
    for (std::size_t state = 0; state < kRowStates; ++state) {
        const std::string prefix = kStatePrefixes[state];
        color(prefix + "Text Color", group.colors[state].text);
        color(prefix + "Background Color", group.colors[state].background);
    }
    WriteHex(ini, section, "Text Style", group.readStyle);
    WriteHex(ini, section, "Unread Text Style", group.unreadStyle);
}

// Takes the groups in the order of their numbers and leaves out a number without a handle, or one
// whose section names another handle. Duplicates are still in the result; AppendMissing() drops
// them.
std::vector<TColorGroup> ReadGroups(const TBigIniFile& ini) {
    std::vector<TColorGroup> groups;
    const std::int64_t count = std::min(ini.ReadInteger(kMain, "Count"), kMaxGroups);
    for (std::int64_t number = 1; number <= count; ++number) {
        const std::string handle = ini.ReadString(kMain, GroupName(std::to_string(number)));
        if (!handle.empty() && FoldCase(ini.ReadString(GroupName(handle), "Handle")) == FoldCase(handle))
            groups.push_back(ReadGroup(ini, handle, number));
    }
    return groups;
}

// Looks at the growing list, so a key that occurs twice within `more` is also added only once.
// Groups already in the list win over new ones.
void AppendMissing(std::vector<TColorGroup>& list, std::vector<TColorGroup> more) {
    for (TColorGroup& group : more)
        if (std::ranges::find(list, group.GetKey(), &TColorGroup::GetKey) == list.end())
            list.push_back(std::move(group));
}

}

// The upper case makes "red" and "RED" one key. Folders and messages refer to groups by this
// number, so another computation would cut them off from their groups.
std::uint32_t TColorGroup::KeyOf(std::string_view handle) { return BufCrc32(UpperCase(handle)); }

std::string TColorGroup::GetCaption() const { return name.empty() ? GetLng(Text::GenericGroup) : name; }

std::string TColorGroup::GetHandleCaption() const {
    return handle == kDefaultHandle ? GetLng(Text::DefaultInBrackets) : handle;
}

std::int32_t TColorGroup::GetFontColor(RowState state) const {
    return EffectiveColor(*this, state, &Colors::text);
}

std::int32_t TColorGroup::GetBackColor(RowState state) const {
    return EffectiveColor(*this, state, &Colors::background);
}

std::uint8_t TColorGroup::GetFontStyle(RowState state) const {
    return IsUnread(state) ? unreadStyle : readStyle;
}

int TColorGroup::GetFontPercent() const {
    // A percentage below the minimum is ignored rather than raised: 20 gives 100, while 25 gives
    // 25.
    return useCustomFontSize && customFontSize >= kMinFontPercent ? customFontSize : 100;
}

TColorGroupList::TColorGroupList(StoredFiles& files, const std::filesystem::path& dataFolder)
    : files_(files), file_(dataFolder / DataFiles::Colors.Name(files.Enciphered())) {}

// An error returns before anything has changed. Font keys that the file lacks keep their present
// values.
Status TColorGroupList::LoadColorGroups() {
    const TBigIniFile ini(files_, file_);
    if (!ini.GetStatus()) return ini.GetStatus();
    const MessageListFont font = GetListFont();
    SetListFont({ini.ReadString(kMain, "Font", font.name),
                 std::int32_t(ini.ReadInteger(kMain, "Font size", font.size)),
                 std::int32_t(ini.ReadInteger(kMain, "Font script", font.charset))});
    SetGroups(ReadGroups(ini));
    return {};
}

Status TColorGroupList::MergeColorGroups(StoredFiles& files, const std::filesystem::path& file) {
    const TBigIniFile ini(files, file);
    if (!ini.GetStatus()) return ini.GetStatus();
    // Parsed before the lock is taken, so that lookups on other threads do not wait for the disk.
    // The other file's font is not taken over.
    std::vector<TColorGroup> more = ReadGroups(ini);
    const std::lock_guard lock(mutex_);
    AppendMissing(groups_, std::move(more));
    return {};
}

Status TColorGroupList::SaveColorGroups() const {
    const std::vector<TColorGroup> groups = Groups();
    const MessageListFont font = GetListFont();
    TBigIniFile ini(files_, file_);
    ini.WriteString(kMain, "Font", font.name);
    ini.WriteInteger(kMain, "Font size", font.size);
    ini.WriteInteger(kMain, "Font script", font.charset);
    // Limits the next load to the groups of this list.
    ini.WriteInteger(kMain, "Count", std::ssize(groups));
    for (std::size_t i = 0; i < groups.size(); ++i) {
        ini.WriteString(kMain, GroupName(std::to_string(i + 1)), groups[i].handle);
        WriteGroup(ini, groups[i]);
    }
    return ini.Store();
}

std::vector<TColorGroup> TColorGroupList::Groups() const {
    const std::lock_guard lock(mutex_);
    return groups_;
}

// If `groups` has no default group, the present one stays with its settings.
void TColorGroupList::SetGroups(std::vector<TColorGroup> groups) {
    const auto given = std::ranges::find(groups, TColorGroup::kDefaultHandle, &TColorGroup::handle);
    const std::lock_guard lock(mutex_);
    groups_.resize(1);
    // Must be a copy made before `groups` is moved on. AppendMissing() then finds the default key
    // in the list and skips the second one.
    if (given != groups.end()) groups_.front() = *given;
    AppendMissing(groups_, std::move(groups));
}

MessageListFont TColorGroupList::GetListFont() const {
    const std::lock_guard lock(mutex_);
    return font_;
}

void TColorGroupList::SetListFont(MessageListFont font) {
    const std::lock_guard lock(mutex_);
    font_ = std::move(font);
}

// The front element can be used without a check because SetGroups() never leaves the list empty.
TColorGroup TColorGroupList::ColorGroupFor(std::uint32_t key) const {
    const std::lock_guard lock(mutex_);
    const auto found = std::ranges::find(groups_, key, &TColorGroup::GetKey);
    return found == groups_.end() ? groups_.front() : *found;
}

// The index fits a list from Groups() only as long as the groups are not replaced in between.
int TColorGroupList::IndexOfKey(std::uint32_t key) const {
    const std::lock_guard lock(mutex_);
    const auto found = std::ranges::find(groups_, key, &TColorGroup::GetKey);
    return found == groups_.end() ? -1 : static_cast<int>(found - groups_.begin());
}

std::string TColorGroupList::CaptionForKey(std::uint32_t key, std::string_view fallback) const {
    const TColorGroup group = ColorGroupFor(key);
    // ColorGroupFor() answers an unknown key with the default group, so the key is compared again
    // to tell the two cases apart.
    return group.GetKey() == key ? group.GetCaption() : std::string(fallback);
}

void SortGroupsByName(std::vector<TColorGroup>& groups) {
    // Moves the default group to the front and returns the range behind it, so that only the
    // others are sorted. Zebra (the default), Alpha, !VIP becomes Zebra, !VIP, Alpha.
    const auto rest = std::ranges::stable_partition(
        groups, [](const TColorGroup& group) { return group.handle == TColorGroup::kDefaultHandle; });
    std::ranges::stable_sort(rest, [](const TColorGroup& a, const TColorGroup& b) {
        return CompareText(a.GetCaption(), b.GetCaption()) < 0;
    });
}

}
