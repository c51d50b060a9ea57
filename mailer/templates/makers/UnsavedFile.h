#pragma once

#include <filesystem>
#include <string>

#include "core/StoredFiles.h"

namespace mailer::templates {

// Keeps a message that could not be stored in a new enciphered file, whose name is `base` and a number. The
// next start opens those of kUnsavedMessages in an editor. `fields` are header lines that go before the
// message's own.
Result<std::filesystem::path> WriteUnsavedFile(StoredFiles& files, const std::filesystem::path& base,
                                               const std::string& fields, InputStream& message);

}
