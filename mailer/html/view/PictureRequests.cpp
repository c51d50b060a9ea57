/*
 * Reads one named file from a folder, and reports every kind of failure as an empty result.
 */
#include "html/view/PictureRequests.h"

#include "core/FileNames.h"
#include "core/platform/File.h"

namespace mailer::html {

std::optional<std::string> ReadFileInFolder(const std::filesystem::path& folder, std::string_view name) {
    constexpr std::uint64_t kMaxBytes = 64 * 1024 * 1024;
    if (!IsValidFileName(name)) return std::nullopt;
    std::error_code error;
    // Resolves symbolic links before LiesIn compares the paths, so the test applies to the file's
    // real location. A missing file already fails here.
    const std::filesystem::path path = std::filesystem::canonical(folder / name, error);
    if (error || !LiesIn(folder, path) || !std::filesystem::is_regular_file(path, error)) return std::nullopt;

    const auto file = platform::File::Open(path, platform::OpenMode::Read);
    if (!file) return std::nullopt;
    auto bytes = (*file)->ReadWhole(kMaxBytes);
    return bytes ? std::optional(std::move(*bytes)) : std::nullopt;
}

}
