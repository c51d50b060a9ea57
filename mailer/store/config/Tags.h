#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "core/Ref.h"
#include "core/StoredFiles.h"
#include "core/platform/Clock.h"
#include "store/config/ConfigDB.h"

namespace mailer {

using TagNumber = std::uint32_t; // for this run; what is stored are names
inline constexpr TagNumber kNoTag = 0;

class TTagManager;

// Returns the names in a stored tag text.
std::vector<std::string> SplitTagNames(std::string_view text);

// The tags of one message, or of a filter.
class TTagList final : public Counted {
public:
    explicit TTagList(TTagManager& manager) : manager_(manager) {}
    // Parses a stored text: names separated by spaces, "," or ";", those with separators in quotes.
    TTagList(TTagManager& manager, std::string_view text);

    const std::vector<TagNumber>& GetIds() const { return tags_; }
    bool Contains(TagNumber tag) const;
    // These return whether the list changed.
    bool Add(TagNumber tag);
    bool Merge(const TTagList& other);
    bool RemoveTags(const TTagList& other);

    // The form that is stored: "urgent; \"to do\"".
    std::string GetText() const;

private:
    TTagManager& manager_;
    std::vector<TagNumber> tags_;
};

struct TagColors {
    std::int32_t background = kThemeColor, text = kThemeColor;
};

// What tags say about the colour group in which a message is shown.
struct TagColorGroup {
    bool force = false;
    std::int32_t group = 0;
    bool ignore = false; // the message's own group does not count
};

// Assigns a number to every tag name, ignoring case, and counts its uses. It must outlive its tag lists. Safe
// from any thread.
class TTagManager {
public:
    static constexpr std::size_t kMostRecent = 15;

    TTagManager(StoredFiles& files, const std::filesystem::path& dataFolder,
                const platform::Clock& clock = platform::SystemClock());

    // Writes how much the tags are used, when that changed.
    Status Store();

    // Names the tag if it is new; kNoTag for an empty name.
    TagNumber GetTagNumber(std::string_view name);
    std::string GetTagName(TagNumber tag) const;
    // All names in the order of their numbers, from 1 on.
    std::vector<std::string> Names() const;

    void NoteTagsUsed(std::span<const TagNumber> tags);
    // The most useful tags for menus: much used in the last week first.
    std::vector<TagNumber> GetRecentTags() const;

    // Takes over the colours of the configuration database; to be called after each change there, on the main
    // thread.
    void LoadLabels(TConfigDB& config);
    // `place` counts the labels in a row, whose usual colours take turns.
    TagColors GetTagColors(TagNumber tag, std::size_t place) const;
    TagColorGroup GetColorGroup(const TTagList& tags) const;
    // Returns the key of the colour group in which a message is shown, given its stored tags and its own
    // group (0 for none). The tags' group wins if the message has none, or if the tag overrides it.
    std::int32_t GetMessageColorGroup(std::string_view tags, std::int32_t own);

private:
    struct Look {
        TagColors colors;
        TagColorGroup group;
    };
    struct Tag {
        std::string name;
        std::string folded;
        double uses = 0;
        std::int64_t firstUse = 0, lastUse = 0; // 100 ns since 1601; 0: never
        Look look;
    };

    TagNumber NumberOf(std::string_view name); // with the mutex held
    void ReadStatistics(std::string_view text);
    std::int64_t Now() const;

    StoredFiles& files_;
    const std::filesystem::path file_;
    const platform::Clock& clock_;
    Status readable_;

    mutable std::mutex mutex_; // guards everything below
    std::vector<Tag> tags_;    // by their numbers; the first is no tag
    std::unordered_map<std::string, TagNumber> numbers_;
    std::unordered_map<std::string, Look> looks_; // by folded name, also of tags not seen yet
    TagColors usual_[2];
    bool changed_ = false;
};

}
