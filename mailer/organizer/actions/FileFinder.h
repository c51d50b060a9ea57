#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <stop_token>
#include <string>
#include <utility>
#include <vector>

#include "core/platform/File.h"

namespace mailer::organizer {

struct FoundFile {
    std::filesystem::path path;
    std::string version;                                   // See VersionOf.
    std::pair<std::uint64_t, std::uint64_t> identity = {}; // its device and number there
};

// Opens the file that was found. Others may write to its directory, so it fails if another file or a link has
// taken its place.
Result<std::unique_ptr<platform::File>> OpenFound(const FoundFile& file);

// Returns a text that changes whenever the file is written; empty if it is not a regular file.
std::string VersionOf(const std::filesystem::path& file);

// Returns false if that cannot be found out, as for the files of other users.
bool IsOpenForWriting(const std::filesystem::path& path);

// Lists the regular files of a directory. Symbolic links are never followed.
struct TFileFinder {
    // A file that no program has open for writing counts as complete once it has been unchanged this long.
    static constexpr std::chrono::seconds kRestTime{3};

    std::filesystem::path directory;
    std::string masks = {}, excludedMasks = {}; // separated by ";" or ","; no masks means every file
    bool withSubdirectories = false;
    bool onlyComplete = false; // Find may then wait for kRestTime.
    std::function<bool(const std::filesystem::path&)> skipsDirectory = {};

    // Returns the files of each directory in the order of their names, parents first.
    std::vector<FoundFile> Find(std::stop_token stop) const;
};

}
