#pragma once

#include <filesystem>

#include "core/base/Result.h"

// Message bases in directories that the user chose. Answers whether a base that is not there may be created:
// one that has existed, perhaps only in an earlier run, is on a disk that is not mounted, and a new base
// would hide it as soon as the disk is back. core/MissingDisks.h knows the accounts' directories, but no
// earlier run. Any thread.
namespace mailer {

// Registers a base at such a place. `exists` tells whether messages were stored there in an earlier run.
void ExpectBase(const std::filesystem::path& dataFile, bool exists);
// Call this when the base has been moved or deleted.
void ForgetExpectedBase(const std::filesystem::path& dataFile);

// Returns an error that names the directory if a registered base has existed and is not there now, or if the
// disk with the account's directory is missing.
Status CheckExpectedBase(const std::filesystem::path& dataFile);

}
