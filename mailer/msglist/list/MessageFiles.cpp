#include "msglist/list/MessageFiles.h"

#include <QCoreApplication>
#include <QTemporaryDir>
#include <QTimer>
#include <set>

#include "core/Ascii.h"
#include "core/FileNames.h"
#include "core/Unicode.h"
#include "message/content/AttachmentFiles.h"
#include "msglist/list/MessageExport.h"
#include "store/folders/MailStore.h"
#include "ui/shell/Services.h"

namespace mailer::msglist {
namespace {

namespace fs = std::filesystem;

constexpr std::chrono::minutes kDraggedFilesLife{5};

Status WriteMessage(FolderHandle& folder, MessageNumber number, const fs::path& dataFolder,
                    const fs::path& path) {
    const auto file = platform::File::Open(path, platform::OpenMode::CreateNew);
    if (!file) return file.error();
    FileOutput output(**file);
    const Status written = WriteWholeMessage(folder, number, dataFolder, output);
    return written ? output.Finish() : written;
}

}

QStringList WriteDraggedMessages(Services& services, const std::vector<MessageId>& messages) {
    if (!services.copies) return {};
    const auto directory = std::make_shared<QTemporaryDir>(
        QString::fromStdString((services.copies->Folder() / "dragXXXXXX").string()));
    if (!directory->isValid()) return {};
    QTimer::singleShot(kDraggedFilesLife, qApp, [directory] { directory->remove(); });

    QStringList paths;
    std::set<std::string> names;
    for (const MessageId id : messages) {
        const Ref<FolderHandle> folder = services.store.FindHandle(id.folder);
        if (!folder || !folder->Account().IsAccessible()) continue;
        FolderBase base = folder->OpenBase();
        const auto message = base->GetMessage(id.number);
        if (!message) continue;
        const std::string stem = FileStemOfSubject((*message)->SortSubject());
        std::string name = stem;
        for (int number = 1; !names.insert(FoldCase(name)).second; ++number)
            name = stem + "(" + std::to_string(number) + ")";
        const fs::path path = fs::path(directory->path().toStdString()) / (name + ".eml");
        if (std::error_code ignored; WriteMessage(*folder, id.number, services.dataFolder, path))
            paths << QString::fromStdString(path.string());
        else
            fs::remove(path, ignored);
    }
    return paths;
}

std::string FileStemOfSubject(std::string subject) {
    // A slash in a subject does not separate folders.
    std::ranges::replace(subject, '/', '_');
    std::ranges::replace(subject, '\\', '_');
    return Trim(subject).empty() ? "Message" : CleanFileName(subject);
}

}
