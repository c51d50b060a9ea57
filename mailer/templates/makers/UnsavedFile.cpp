#include "templates/makers/UnsavedFile.h"

#include <mutex>

namespace mailer::templates {

namespace {

namespace fs = std::filesystem;

constexpr std::string_view kUnfinished = ".new";

Status Write(StoredFiles& files, const fs::path& path, const std::string& fields, InputStream& message) {
    auto file = files.Open(path, platform::OpenMode::CreateNew);
    if (!file) return file.error();
    FileOutput output(**file);
    if (Status written = output.Write(fields); !written) return written;
    if (const auto copied = CopyStream(message, output); !copied) return copied.error();
    if (Status finished = output.Finish(); !finished) return finished;
    return (*file)->Sync();
}

}

Result<fs::path> WriteUnsavedFile(StoredFiles& files, const fs::path& base, const std::string& fields,
                                  InputStream& message) {
    // At the exit, editors and automatic mail are kept at the same moment, and each needs a name of its own.
    static std::mutex naming;
    const std::lock_guard lock(naming);
    fs::path path;
    std::error_code ignored;
    for (int number = 1; path.empty() || fs::exists(path, ignored); ++number)
        path = base.string() + std::to_string(number);
    const fs::path fresh = path.string().append(kUnfinished);
    fs::remove(fresh, ignored);
    Status done = Write(files, fresh, fields, message);
    if (done) done = platform::RenameReplacing(fresh, path);
    if (done) return path;
    fs::remove(fresh, ignored);
    return done.error();
}

}
