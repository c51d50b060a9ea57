#pragma once

#include <filesystem>

#include "core/base/Result.h"

// The disk with a directory that the user chose may be removed while the program runs. Whatever is written
// into the empty mount point then is hidden as soon as the disk is back. Any thread.
namespace mailer {

// As long as the program uses the directory of this file, the file is there unless the disk is missing. Does
// nothing if it is not there now.
void ExpectDirectoryOf(const std::filesystem::path& file);
// Call this when the directory has been moved or deleted.
void ForgetDirectory(const std::filesystem::path& directory);
// Returns false for a directory that is not expected.
bool IsDiskMissing(const std::filesystem::path& directory);
// For a file that was not found, or that is to be created: returns an error if it may exist on a missing
// disk.
Status CheckDiskOf(const std::filesystem::path& file);

}
