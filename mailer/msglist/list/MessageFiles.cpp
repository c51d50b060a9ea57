#include "msglist/list/MessageFiles.h"

#include <QCoreApplication>
#include <QTemporaryDir>
#include <QTimer>
#include <set>

#include "core/Ascii.h"
#include "core/FileNames.h"
#include "core/Log.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "message/content/AttachmentFiles.h"
#include "msglist/list/MessageExport.h"
#include "msglist/list/TextNames.h"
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
    std::vector<std::string> skipped;
    for (const MessageId id : messages) {
        const Ref<FolderHandle> folder = services.store.FindHandle(id.folder);
        if (!folder || !folder->Account().IsAccessible()) continue;
        FolderBase base = folder->OpenBase();
        const auto message = base->GetMessage(id.number);
        if (!message) continue;
        // A drag cannot wait for a server, and a part of a message must not pass for the whole.
        if ((*message)->record.flags & MessageFlag::Incomplete) {
            skipped.push_back((*message)->Subject() + ": " + GetLng(NamedText::DragNotDownloaded));
            continue;
        }
        const std::string stem = FileStemOfSubject((*message)->SortSubject());
        std::string name = stem;
        for (int number = 1; !names.insert(FoldCase(name)).second; ++number)
            name = stem + "(" + std::to_string(number) + ")";
        const fs::path path = fs::path(directory->path().toStdString()) / (name + ".eml");
        if (const Status written = WriteMessage(*folder, id.number, services.dataFolder, path); written) {
            paths << QString::fromStdString(path.string());
        } else {
            std::error_code ignored;
            fs::remove(path, ignored);
            skipped.push_back((*message)->Subject() + ": " + written.error().text);
        }
    }
    if (!skipped.empty()) TellUser(DescribeSkipped(std::move(skipped)));
    return paths;
}

std::string DescribeSkipped(std::vector<std::string> lines) {
    constexpr std::size_t kMaxListed = 20;
    const std::string heading = FormatText(NamedText::ExportSkipped, lines.size());
    if (lines.size() > kMaxListed) {
        lines.resize(kMaxListed);
        lines.emplace_back("…");
    }
    return heading + "\n\n" + Join(lines, "\n");
}

std::string FileStemOfSubject(std::string subject) {
    // A slash in a subject does not separate folders.
    std::ranges::replace(subject, '/', '_');
    std::ranges::replace(subject, '\\', '_');
    std::string name = Trim(subject).empty() ? "Message" : CleanFileName(subject);
    if (name.starts_with('-')) name[0] = '_'; // Programs would take the file for an option.
    return name;
}

}
