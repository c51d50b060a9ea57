#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <vector>

#include "core/base/Result.h"
#include "store/accounts/StoreContext.h"

namespace mailer {

// Copies of files that MoveFolder is about to move, made on a worker while the files are still in use. Moving
// a file whose original has not changed since only renames the copy. The copies that are left are deleted
// with this object.
class CopiesAhead {
public:
    // The message base in the directory `from`, or all files there, will be moved to the directory `to`.
    struct Move {
        std::filesystem::path from, to;
        bool hasOtherFiles = false;
    };
    // Gets the bytes that have been copied and their total. Returns false to stop the work.
    using Progress = std::function<bool(std::uint64_t copied, std::uint64_t total)>;

    CopiesAhead(const StoreContext& context, const std::vector<Move>& moves);
    ~CopiesAhead();
    CopiesAhead(const CopiesAhead&) = delete;
    CopiesAhead& operator=(const CopiesAhead&) = delete;

    // Returns false if moving the files is so quick that nobody would notice it.
    bool IsWorthwhile() const;
    // Files that are being changed all the time are left to MoveFolder. Call this once, on a worker.
    Status Make(const Progress& progress);

    // Deletes what a run that crashed has left. Call this at the start.
    static void RemoveLeftovers(const StoreContext& context);

private:
    struct File {
        std::filesystem::path original, newDirectory;
    };
    Status MakeCopies(const Progress& progress);
    void Drop();

    const StoreContext& context_;
    std::vector<File> files_;
    std::uint64_t size_ = 0;
    std::vector<std::filesystem::path> made_; // directories
    std::filesystem::path note_;
};

// Returns whether files can be moved by renaming them. Both directories must exist.
bool AreOnSameDisk(const std::filesystem::path& one, const std::filesystem::path& other);

// Brings the copy of `original` to `target`. Returns false if there is none, or the original has changed.
bool TakeCopyAhead(const std::filesystem::path& original, const std::filesystem::path& target);

// Copies a file, compares the copy and syncs it. `copied` may be empty; it gets the size of each block, and
// returns false to stop the work.
Status CopyFile(const std::filesystem::path& from, const std::filesystem::path& to,
                const std::function<bool(std::uint64_t size)>& copied = {});

}
