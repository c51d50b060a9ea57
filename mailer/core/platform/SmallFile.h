#pragma once

#include <filesystem>
#include <memory>

#include "core/base/Result.h"
#include "core/base/Streams.h"

namespace mailer::platform {

// Opens a file for reading. A small one is read into memory with fewer system calls than File needs, and is
// no longer open afterwards.
Result<std::shared_ptr<const ByteFile>> OpenToRead(const std::filesystem::path& path);

}
