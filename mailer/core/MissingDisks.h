#pragma once

#include <filesystem>

#include "core/base/Result.h"

// Directories that were available in this run, such as those of accounts. Answers whether the disk of one has
// been removed since: whatever is written into the empty mount point is hidden as soon as the disk is back.
// store/msgbase/ExpectedBases.h answers the same for single message bases, also from earlier runs. Any
// thread.
namespace mailer {

// Registers the directory of a file that exists as long as the program uses the directory: if the file is
// gone, so is the disk. Does nothing if the file does not exist now.
void ExpectDirectoryOf(const std::filesystem::path& file);
// Call this when the directory has been moved or deleted.
void ForgetDirectory(const std::filesystem::path& directory);
// Returns false for a directory that is not expected.
bool IsDiskMissing(const std::filesystem::path& directory);
// For a file that was not found, or that is to be created: returns an error if it may exist on a missing
// disk.
Status CheckDiskOf(const std::filesystem::path& file);

}
