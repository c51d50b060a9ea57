/*
 * Locates and reads the files of other programs for the importers. FindPath resolves a path name
 * by name against the disk, and FindMovedPath calls it with different ends of a foreign path.
 * OpenSource gives a file or an error, while ReadStart and ReadLines build on it and turn failures
 * into empty results. FindIniValue searches lines such as those from ReadLines.
 */
#include "backup/import/SourceFiles.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/FileNames.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "core/platform/File.h"
#include "store/accounts/AccountFiles.h"

namespace mailer::backup {

namespace fs = std::filesystem;

fs::path FindPath(const fs::path& directory, std::string_view relative) {
    const std::string names = ReplaceAll(std::string(relative), "\\", "/");
    fs::path path = directory;
    for (const std::string_view name : Split(names, '/')) {
        // An empty path means that the name before this one was not found. Empty names, as from a
        // doubled slash, are skipped, so an empty `relative` gives the directory itself.
        if (path.empty() || name == "..") return {};
        if (name.empty()) continue;
        // If two entries differ only in case, the exact name wins.
        if (std::error_code ignored; fs::exists(path / name, ignored)) {
            path /= name;
            continue;
        }
        const auto entries = ListDirectory(path);
        const auto found = std::ranges::find(entries, FoldCase(name), [](const fs::directory_entry& entry) {
            return FoldCase(TextOfBytes(entry.path().filename().string()));
        });
        path = found == entries.end() ? fs::path() : found->path();
    }
    return path;
}

fs::path FindMovedPath(const fs::path& directory, std::string_view foreign) {
    const std::string names = ReplaceAll(std::string(foreign), "\\", "/");
    // "C:\Mail\In" is tried as "C:/Mail/In", "Mail/In" and "In", so the longest end that exists
    // wins.
    for (std::string_view rest = names; !rest.empty(); CutToken(rest, '/'))
        if (const fs::path found = FindPath(directory, rest); !found.empty()) return found;
    return {};
}

std::vector<fs::path> ListMatching(const fs::path& directory, std::string_view masks) {
    std::vector<fs::path> paths;
    for (const auto& entry : ListDirectory(directory))
        if (MatchFileMasks(entry.path().filename().string(), masks)) paths.push_back(entry.path());
    std::ranges::sort(paths);
    return paths;
}

Result<std::shared_ptr<const ByteFile>> OpenSource(const fs::path& file) {
    if (std::error_code ignored; !fs::is_regular_file(file, ignored))
        return Error(ErrorKind::NotFound, FormatText(Text::CannotOpenFile, file.string()));
    auto opened = platform::File::Open(file, platform::OpenMode::Read);
    if (!opened) return opened.error();
    return std::move(*opened);
}

std::string ReadStart(const fs::path& file, std::size_t size) {
    const auto source = OpenSource(file);
    return source ? (*source)
                        ->ReadExactly(0, std::min<std::uint64_t>(size, (*source)->Size().ValueOr(0)))
                        .ValueOr({})
                  : "";
}

std::vector<std::string> ReadLines(const fs::path& file) {
    // A longer file is read only up to here, so its last line may be cut short.
    constexpr std::size_t kLargestTextFile = 16 << 20;
    const std::string text = TextOfBytes(ReadStart(file, kLargestTextFile));
    const auto lines = SplitLines(text);
    return {lines.begin(), lines.end()};
}

std::string FindIniValue(const std::vector<std::string>& lines, std::string_view section,
                         std::string_view key) {
    bool inSection = false;
    for (std::string_view line : lines) {
        line = Trim(line);
        // Drops the first and last character, so "[Mail]" gives "Mail"; for a lone "[" the length
        // wraps round and substr clips it to an empty name. Other lines are cut at the first "=",
        // so "Path = a=b" has the value "a=b". The first match wins.
        if (line.starts_with('['))
            inSection = EqualNoCase(line.substr(1, line.size() - 2), section);
        else if (inSection && EqualNoCase(Trim(CutToken(line, '=')), key))
            return std::string(Trim(line));
    }
    return {};
}

}
