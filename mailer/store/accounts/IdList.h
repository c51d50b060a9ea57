#pragma once

#include <filesystem>
#include <functional>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "core/StoredFiles.h"
#include "core/base/Result.h"

namespace mailer {

// Identifiers that a mail server gave its messages, in a text file with one on each line. Each line ends with
// a checksum; damaged lines are dropped and the user is told. Add appends only the new lines, and they are on
// disk when it returns. Safe from any thread.
class IdList {
public:
    IdList(StoredFiles& files, std::function<std::filesystem::path()> path)
        : files_(files), path_(std::move(path)) {}

    bool Contains(std::string_view id) const;
    std::vector<std::string> All() const;
    std::vector<std::string> StartingWith(std::string_view text) const;
    // Returns the ids in one text, each followed by LF. This is the cheapest way to read a long list.
    Result<std::string> Text() const;
    // Skips ids that are empty or already in the list.
    Status Add(const std::vector<std::string>& ids);
    // Removes the ids for which `keep` returns false, such as those that the server no longer lists.
    Status Keep(const std::function<bool(const std::string&)>& keep);

private:
    using Ids = std::set<std::string, std::less<>>;
    Status Load() const;
    Ids& Index() const;

    StoredFiles& files_;
    const std::function<std::filesystem::path()> path_; // the account's folder may move
    mutable std::mutex mutex_; // guards everything below, also while the file is written
    mutable std::string text_;
    mutable std::optional<Ids> ids_; // Built from text_ when first needed.
    mutable std::uint64_t end_ = 0;  // of the last whole line
    mutable bool loaded_ = false;
};

}
