#include "core/StoredFiles.h"

#include "core/Log.h"
#include "core/MissingDisks.h"
#include "core/Texts.h"

namespace mailer {

namespace fs = std::filesystem;

Result<std::string> StoredFiles::Read(const fs::path& path) {
    auto file = Open(path, platform::OpenMode::Read);
    if (!file) return file.error();
    return (*file)->ReadWhole();
}

Status StoredFiles::Replace(const fs::path& path, std::string_view bytes, platform::Previous previous) {
    if (IsDiskMissing(path.parent_path()))
        return Error(ErrorKind::NoAccess, FormatText(Text::CannotWriteTheFile, path.string()));
    const fs::path fresh = path.string() + ".new";
    std::error_code ignored;
    fs::remove(fresh, ignored);
    Status done = [&]() -> Status {
        auto file = Open(fresh, platform::OpenMode::CreateNew);
        if (!file) return file.error();
        if (auto written = (*file)->WriteAt(0, bytes); !written) return written;
        return (*file)->Sync();
    }();
    if (done && previous == platform::Previous::Keep) done = platform::KeepPrevious(path);
    if (done) done = platform::RenameReplacing(fresh, path);
    if (!done) fs::remove(fresh, ignored);
    return done;
}

Result<std::string> StoredFiles::ReadOrRecover(const fs::path& path,
                                               const std::function<bool(std::string_view)>& accept) {
    auto bytes = Read(path);
    if (bytes && accept(*bytes)) return bytes;
    if (!bytes && bytes.error().kind != ErrorKind::Damaged && bytes.error().kind != ErrorKind::NotFound)
        return bytes;

    const bool missing = !bytes && bytes.error().kind == ErrorKind::NotFound;
    if (!missing) {
        const auto aside = platform::SetAside(path);
        if (!aside) return aside.error();
        TellUser(FormatText(NamedText::FilePutAside, path.filename().string(), aside->string()));
    }
    auto previous = Read(platform::PreviousName(path));
    if (!previous && previous.error().kind != ErrorKind::Damaged &&
        previous.error().kind != ErrorKind::NotFound)
        return previous; // The file may be intact, so the next start tries again.
    if (!previous || !accept(*previous)) return std::string();
    // The previous file becomes the present one; its own name stays, so that a second fault still finds it.
    if (auto restored = Replace(path, *previous, platform::Previous::Drop); !restored)
        return restored.error();
    TellUser(FormatText(NamedText::FilePreviousUsed, path.filename().string()));
    return previous;
}

Result<std::unique_ptr<ByteFile>> PlainFiles::Open(const fs::path& path, platform::OpenMode mode) {
    if (mode == platform::OpenMode::Create || mode == platform::OpenMode::CreateNew)
        if (auto there = CheckDiskOf(path); !there) return there.error();
    auto file = platform::File::Open(path, mode);
    if (!file && file.error().kind == ErrorKind::NotFound)
        if (auto there = CheckDiskOf(path); !there) return there.error();
    if (!file) return file.error();
    return std::unique_ptr<ByteFile>(std::move(*file));
}

}
