#include "editor/html/TemplatePictures.h"

#include <QCryptographicHash>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "editor/html/TextNames.h"

namespace mailer::editor {

namespace {

namespace fs = std::filesystem;

constexpr std::chrono::hours kShortestLife{24};
constexpr int kNameLength = 32;
constexpr std::string_view kBackupExtension = ".TPLPICTURE";

// Stored texts are UTF-8 or UTF-16LE.
bool Names(std::string_view bytes, const fs::path& picture) {
    const std::string name = picture.stem();
    std::string wide;
    for (const char c : name) wide.append({c, '\0'});
    return bytes.find(name) != bytes.npos || bytes.find(wide) != bytes.npos;
}

}

bool TemplatePictures::NeedsCopy(const Picture& picture) const {
    if (picture.bytes.isEmpty()) return false;
    if (picture.source.empty()) return true;
    if (IsInside(picture.source, folder_)) return false;
    std::error_code ignored;
    return picture.source.find_first_of("%\\") != std::string::npos ||
           IsInside(picture.source, fs::temp_directory_path(ignored));
}

Result<fs::path> TemplatePictures::Store(const Picture& picture) const {
    const QByteArray name =
        QCryptographicHash::hash(picture.bytes, QCryptographicHash::Sha256).toHex().left(kNameLength);
    const fs::path file = folder_ / (name.toStdString() + ExtensionOf(picture));
    std::error_code missing;
    fs::last_write_time(file, fs::file_time_type::clock::now(), missing);
    if (!missing) return file;
    if (const Status made = platform::MakeFolders(folder_); !made) return made.error();
    if (const Status written =
            PlainFiles().Replace(file, picture.bytes.toStdString(), platform::Previous::Drop);
        !written)
        return written.error();
    return file;
}

BackupSource TemplatePictures::MakeBackupSource() const {
    const auto save = [folder = folder_]() -> Result<std::vector<BackupEntry>> {
        std::vector<BackupEntry> entries;
        std::error_code error;
        for (fs::directory_iterator file(folder, error), end; !error && file != end; file.increment(error)) {
            if (file->path().stem().string().size() != kNameLength) continue;
            Result<std::string> bytes = PlainFiles().Read(file->path());
            if (!bytes) return bytes.error();
            entries.push_back({file->path().stem().string().append(kBackupExtension), std::move(*bytes)});
        }
        return entries;
    };
    // The name of a picture's file follows from its bytes.
    const auto restore = [self = *this](const BackupEntry& entry) -> Status {
        const std::optional<Picture> picture = PictureOfBytes(QByteArray::fromStdString(entry.bytes));
        if (!picture) return Error(FormatText(NamedText::HePictureDamaged, entry.name));
        const Result<fs::path> file = self.Store(*picture);
        return file ? Status() : Status(file.error());
    };
    return {.save = save,
            .accepts = [](std::string_view name) { return EndsWithNoCase(name, kBackupExtension); },
            .restore = restore};
}

// Templates are kept by accounts, folders, contacts, rules and more. Searching their files finds them all,
// whichever feature owns them.
void TemplatePictures::RemoveUnused(StoredFiles& files, const std::vector<fs::path>& places,
                                    std::stop_token stop) const {
    std::error_code error;
    const auto isOld = [](const fs::path& file) {
        std::error_code unknown;
        return fs::last_write_time(file, unknown) < fs::file_time_type::clock::now() - kShortestLife &&
               !unknown;
    };
    std::vector<fs::path> unused;
    for (fs::directory_iterator entry(folder_, error), end; !error && entry != end; entry.increment(error))
        if (entry->path().stem().string().size() == kNameLength && isOld(entry->path()))
            unused.push_back(entry->path());

    const auto search = [&](const fs::path& file) {
        Result<std::string> bytes = files.Read(file);
        // The extensions of enciphered files start with "E".
        if (!bytes && !file.extension().string().starts_with(".E")) bytes = PlainFiles().Read(file);
        if (bytes) std::erase_if(unused, [&](const fs::path& picture) { return Names(*bytes, picture); });
        if (!bytes || stop.stop_requested()) unused.clear();
    };
    for (const fs::path& place : places) {
        if (unused.empty()) return;
        // An empty address book has no file yet. A missing place elsewhere may be on a disk that is not
        // mounted.
        if (IsInside(place, folder_.parent_path()) &&
            fs::symlink_status(place, error).type() == fs::file_type::not_found)
            continue;
        if (fs::is_regular_file(place, error)) {
            search(place);
            continue;
        }
        for (fs::recursive_directory_iterator entry(place, error), end;
             !error && entry != end && !unused.empty(); entry.increment(error)) {
            const fs::path& file = entry->path();
            if (entry->is_regular_file(error) && file.parent_path() != folder_ &&
                !StartsWithNoCase(file.filename().string(), "MESSAGES."))
                search(file);
        }
        if (error) return;
    }
    for (const fs::path& picture : unused)
        if (isOld(picture)) fs::remove(picture, error);
}

}
