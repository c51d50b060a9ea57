#pragma once

#include <filesystem>
#include <vector>

namespace mailer {

// Folders on other disks for what must be kept although the data folder's disk is full. The most lasting one
// comes first; the last may not outlive the session. Only the user can read and change them.
enum class MissingFolder { Skip, Make };
std::vector<std::filesystem::path> SpareFolders(MissingFolder missing);

}
