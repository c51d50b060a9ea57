#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "core/Result.h"

// File names from outside become paths here and nowhere else.
namespace mailer {

// True for a name that can be used as it is on every system that the user may copy it to: not empty, no full
// stop at either end, none of the characters that CleanFileName replaces, no name of a device (CON, PRN, LPT1
// ...).
bool IsValidFileName(std::string_view name);

// A storable name made of any text: only the part after the last "/" or "\", quotes around it removed,
// control characters and " * / : < > ? \ | replaced by "_", names of devices prefixed with "#", full stops
// and blanks at the ends and marks that turn the direction of writing removed, at most 200 bytes with the
// extension kept. "FILE.DAT" when nothing is left.
std::string CleanFileName(std::string_view anyText);

// Whether a name matches one of the masks ("*.JPG, report?.*"), whatever the case of its letters. "*.*"
// matches every name.
bool MatchFileMasks(std::string_view name, std::string_view masks);

// The path for a name from outside in a chosen folder. It never leads out of the folder and names no file
// that exists: "name(2).txt" follows "name.txt".
std::filesystem::path FreshPathIn(const std::filesystem::path& folder, std::string_view nameFromOutside);

// Whether the path, with all links followed, lies in the folder.
bool LiesIn(const std::filesystem::path& folder, const std::filesystem::path& path);

}
