#pragma once

#include <array>
#include <cstdint>
#include <filesystem>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "store/config/ConfigItems.h"

namespace mailer {

// The states in which a list draws a row. "Inactive" means that the list does not have the focus.
enum class RowState { Normal, Unread, Selected, SelectedUnread, Inactive, InactiveUnread };
inline constexpr std::size_t kRowStates = 6;

// The bits of a stored font style.
namespace FontStyle {
enum : std::uint8_t { Bold = 1, Italic = 2, Underline = 4, StrikeOut = 8 };
}

// A named set of colours and font choices that the user assigns to folders and messages.
// ApplyColorGroup() in ui/widgets turns it into the look of a row.
struct TColorGroup {
    static constexpr std::string_view kDefaultHandle = "<>";
    static constexpr int kMinFontPercent = 25;

    // As stored: 00BBGGRR, a system colour, or kThemeColor for the default.
    struct Colors {
        std::int32_t text = kThemeColor, background = kThemeColor;
        bool operator==(const Colors&) const = default;
    };

    std::string name;
    std::string handle{kDefaultHandle}; // the group's identity
    bool useCustomFont = false;
    std::string customFontName;
    bool useCustomFontSize = false;
    std::int32_t customFontSize = 100; // per cent of the list's font
    std::array<Colors, kRowStates> colors;
    std::uint8_t readStyle = 0, unreadStyle = FontStyle::Bold;

    // Returns the number by which folders, messages and tags refer to the group with this handle.
    static std::uint32_t KeyOf(std::string_view handle);
    std::uint32_t GetKey() const { return KeyOf(handle); }
    // These two return the name and the handle as they are shown to the user.
    std::string GetCaption() const;
    std::string GetHandleCaption() const;

    // An unread state without a colour of its own takes that of its read state. The result is kThemeColor
    // if neither has one.
    std::int32_t GetFontColor(RowState state) const;
    std::int32_t GetBackColor(RowState state) const;
    std::uint8_t GetFontStyle(RowState state) const;
    // Returns 100 if the group leaves the font size alone.
    int GetFontPercent() const;

    bool operator==(const TColorGroup&) const = default;
};

// The font of the message list, which is stored with the colour groups.
struct MessageListFont {
    std::string name;      // empty for the desktop's font
    std::int32_t size = 0; // points; 0 for the desktop's size
    std::int32_t charset = 0;
    bool operator==(const MessageListFont&) const = default;
};

// The program's colour groups. The default group always exists and is always the first. All functions are
// thread-safe and return copies, because filters look groups up on their own threads.
class TColorGroupList {
public:
    TColorGroupList(StoredFiles& files, const std::filesystem::path& dataFolder);

    // Replaces groups and font by those of the data folder's file. A missing file leaves the default group.
    Status LoadColorGroups();
    // Appends the groups of another file, such as a restored one, that the list does not have yet.
    Status MergeColorGroups(StoredFiles& files, const std::filesystem::path& file);
    Status SaveColorGroups() const;

    std::vector<TColorGroup> Groups() const;
    // Of groups with the same key the first is kept.
    void SetGroups(std::vector<TColorGroup> groups);
    MessageListFont GetListFont() const;
    void SetListFont(MessageListFont font);

    // Returns the default group if no group has the key.
    TColorGroup ColorGroupFor(std::uint32_t key) const;
    // Returns -1 if no group has the key.
    int IndexOfKey(std::uint32_t key) const;
    std::string CaptionForKey(std::uint32_t key, std::string_view fallback) const;

private:
    StoredFiles& files_;
    const std::filesystem::path file_;
    mutable std::mutex mutex_; // guards groups_ and font_
    std::vector<TColorGroup> groups_{1};
    MessageListFont font_;
};

void SortGroupsByName(std::vector<TColorGroup>& groups);

}
