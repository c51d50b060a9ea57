#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <set>
#include <vector>

#include "store/folders/MailStore.h"

namespace mailer {

// Records, by folder number, which folders show messages stored in others. When a source is rewritten, the
// views of the folders that depend on it are told to reload. Safe from any thread; made and freed on the main
// thread.
class FolderLinks {
public:
    explicit FolderLinks(MailStore& store);

    void Link(std::uint32_t source, std::uint32_t dependent);
    void Unlink(std::uint32_t source, std::uint32_t dependent);
    // The folder gets all links that the model has, in both directions.
    void CopyLinks(std::uint32_t folder, std::uint32_t model);
    void RemoveFolder(std::uint32_t folder);
    // Without folders that were deleted.
    std::vector<std::uint32_t> GetDependents(std::uint32_t source) const;

private:
    void SourceChanged(const FolderChange& change);

    MailStore& store_;
    mutable std::mutex mutex_; // guards the links
    std::map<std::uint32_t, std::set<std::uint32_t>> dependents_;
    EventWatcher watcher_;
};

}
