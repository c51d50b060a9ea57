#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <vector>

#include "core/base/Result.h"

namespace mailer {

// Copies of files that MoveFolder is about to move, made on a worker while the files are still in use. Moving
// a file whose original has not changed since only renames the copy. The copies that are left are deleted
// with this object, and those of a crashed run by the next one at the same place.
class CopiesAhead {
public:
    // The message base in the directory `from`, or all files there, will be moved to the directory `to`.
    struct Move {
        std::filesystem::path from, to;
        bool hasOtherFiles = false;
    };
    // Gets the bytes that have been copied and their total. Returns false to stop the work.
    using Progress = std::function<bool(std::uint64_t copied, std::uint64_t total)>;

    explicit CopiesAhead(const std::vector<Move>& moves);
    ~CopiesAhead();
    CopiesAhead(const CopiesAhead&) = delete;
    CopiesAhead& operator=(const CopiesAhead&) = delete;

    // Returns false if moving the files is so quick that nobody would notice it.
    bool IsWorthwhile() const;
    // Files that are being changed all the time are left to MoveFolder. Call this once, on a worker.
    Status Make(const Progress& progress);

private:
    struct File {
        std::filesystem::path original, newDirectory;
    };
    Status MakeCopies(const Progress& progress);
    void Drop();

    std::vector<File> files_;
    std::uint64_t size_ = 0;
    std::vector<std::filesystem::path> made_; // directories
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
