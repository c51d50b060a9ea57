#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "core/StoredFiles.h"

namespace mailer {

// The texts that the user typed into fields, most recent first, in one named list for each purpose.
//
// List names ignore letter case and surrounding spaces. Each account has one history, which
// MailStore::History() returns. Use it from one thread at a time.
class TInputHistory {
public:
    static constexpr int kDefaultLimit = 40;

    struct Entry {
        std::string text;
        bool pinned = false;
        bool operator==(const Entry&) const = default;
    };

    std::vector<std::string> GetHistory(std::string_view name) const;
    std::vector<Entry> GetMarkedHistory(std::string_view name) const;

    // Moves the text to the top, replacing an entry that differs only in case, and drops the oldest unpinned
    // entries beyond the list's limit. An empty text is ignored.
    void AddEntry(std::string_view name, std::string_view text);
    // Does nothing if the text is pinned.
    void RemoveEntry(std::string_view name, std::string_view text);
    // A pinned text is never dropped. Pinning does not add it to the list.
    void SetPinned(std::string_view name, std::string_view text, bool pinned);

    // Limits are not stored, and take effect with a list's next AddEntry().
    void SetLimit(std::string_view name, int limit);
    // Sets the limit of all lists that have none of their own, including those created later.
    void SetDefaultLimit(int limit) { defaultLimit_ = limit; }

    std::string ToBytes() const;
    // Returns false and leaves the history empty if the bytes are truncated.
    bool FromBytes(std::string_view bytes);

    // A missing file is an empty history. After an error SaveToFile() refuses to overwrite the file.
    Status LoadFromFile(StoredFiles& files, const std::filesystem::path& file);
    // Writes the file if anything changed since it was loaded or saved.
    Status SaveToFile(StoredFiles& files, const std::filesystem::path& file);

private:
    struct List {
        std::vector<std::string> entries;
        std::set<std::string, std::less<>> pins;
        std::optional<int> limit;
    };
    const List* FindList(std::string_view name) const;

    std::map<std::string, List> lists_; // by trimmed, upper-cased name
    int defaultLimit_ = kDefaultLimit;
    bool modified_ = false;
    Status loaded_;
};

}
