#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "core/base/Streams.h"

// Read-only access to the files of other programs, whose names may have any case.
namespace mailer::backup {

// Follows a path with "\" or "/" from a directory, ignoring case. It never leads upwards. Returns an empty
// path if there is no such file.
std::filesystem::path FindPath(const std::filesystem::path& directory, std::string_view relative);

// The same for a full path of another system: tries ever shorter ends of it.
std::filesystem::path FindMovedPath(const std::filesystem::path& directory, std::string_view foreign);

// Returns the entries whose names match the masks, sorted by name.
std::vector<std::filesystem::path> ListMatching(const std::filesystem::path& directory,
                                                std::string_view masks);

// Fails unless the path is a regular file.
Result<std::shared_ptr<const ByteFile>> OpenSource(const std::filesystem::path& file);

// These return nothing for a file that cannot be read.
std::string ReadStart(const std::filesystem::path& file, std::size_t size);
std::vector<std::string> ReadLines(const std::filesystem::path& file);

std::string FindIniValue(const std::vector<std::string>& lines, std::string_view section,
                         std::string_view key);

}
