#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "core/base/Result.h"

// The only place where untrusted file names are turned into paths.
namespace mailer {

// True for a name that can be used as it is on every system that the user may copy it to: not empty, no full
// stop at either end, none of the characters that CleanFileName replaces, no name of a device (CON, PRN, LPT1
// ...).
bool IsValidFileName(std::string_view name);

// Returns a safe file name for any text. It keeps only the part after the last slash or backslash, removes
// enclosing quotes, replaces control characters and the characters "*:<>?| with "_", prefixes device names
// with "#", removes text-direction controls and leading or trailing dots and spaces, and limits the length to
// 200 bytes while keeping the extension. Returns "FILE.DAT" if nothing is left. Cleaning the result
// again changes nothing.
std::string CleanFileName(std::string_view anyText);

// Returns whether a name matches one of the masks ("*.JPG, report?.*"), ignoring case. "*.*" matches every
// name.
bool MatchFileMasks(std::string_view name, std::string_view masks);

// Returns an unused path inside `folder` for an untrusted name. If "name.txt" exists, the result is
// "name(1).txt".
std::filesystem::path FreshPathIn(const std::filesystem::path& folder, std::string_view nameFromOutside);

// Returns whether the path is inside the folder after resolving symbolic links.
bool LiesIn(const std::filesystem::path& folder, const std::filesystem::path& path);

}
