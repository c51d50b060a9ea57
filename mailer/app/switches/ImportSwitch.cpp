#include <QDir>
#include <QFileInfo>
#include <span>

#include "app/switches/Switches.h"
#include "app/switches/TextNames.h"
#include "backup/import/UnixMailbox.h"
#include "core/Texts.h"
#include "core/platform/File.h"
#include "message/rfc822/MessageFile.h"
#include "organizer/actions/FileFinder.h"
#include "store/actions/MailActions.h"
#include "ui/shell/Services.h"

namespace mailer {
namespace {

namespace fs = std::filesystem;

constexpr std::size_t kFilesPerBatch = 200; // well below the limit of open files

// Deletes a file that has been imported, unless another program has added mail since `version` or may do so.
Status DeleteImported(const fs::path& file, const std::string& version) {
    if (organizer::IsOpenForWriting(file) || organizer::VersionOf(file) != version)
        return Error(ErrorKind::Busy, FormatText(NamedText::SwitchFileInUse, file.string()));
    std::error_code failure;
    fs::remove(file, failure);
    return failure ? Error(file.string() + ": " + failure.message()) : Status();
}

struct Import {
    MailActions& actions;
    Ref<FolderHandle> folder;
    std::vector<fs::path> patterns;
    std::uint32_t flags = 0; // Of messages from files of their own.
    bool marksMailboxesRead = false;
    bool deletesFiles = false;
    bool readsMailboxes = false;

    std::size_t imported = 0;
    std::string firstProblem = {};

    Status Run(std::stop_token stop) {
        std::vector<fs::path> files;
        for (const fs::path& pattern : patterns) AddMatches(pattern, files);
        if (readsMailboxes) return ReadMailboxes(files, stop);
        for (std::span rest(files); !rest.empty() && !stop.stop_requested();) {
            const std::size_t count = std::min(rest.size(), kFilesPerBatch);
            if (const Status stored = StoreBatch(rest.first(count), stop); !stored) return stored;
            rest = rest.subspan(count);
        }
        if (imported < files.size())
            return Error(
                FormatText(NamedText::SwitchFilesNotImported, files.size() - imported, files.size()) + "\n" +
                firstProblem);
        return firstProblem.empty() ? Status() : Error(firstProblem);
    }

    // After the first problem of an import, no mailbox is deleted.
    Status ReadMailboxes(const std::vector<fs::path>& files, std::stop_token stop) {
        backup::ImportReport report;
        std::vector<std::string> notDeleted;
        for (const fs::path& file : files) {
            // What the folder had before is as safe as what has been stored now.
            const auto countThere = [&] { return report.stored.size() + report.alreadyThere; };
            const std::size_t before = countThere();
            const std::string version = organizer::VersionOf(file);
            const auto read = [&](backup::ImportSink& sink) {
                return backup::ImportUnixMailbox(file, marksMailboxesRead, sink);
            };
            if (!backup::ImportSink(actions, folder, file.filename().string(), report, stop).Run(read)) break;
            const bool isWhole = countThere() > before && report.problems.empty();
            if (const Status deleted = deletesFiles && isWhole ? DeleteImported(file, version) : Status();
                !deleted)
                notDeleted.push_back(deleted.error().text);
        }
        for (std::string& problem : notDeleted) report.AddProblem(std::move(problem));
        return report.problems.empty() ? Status() : Error(report.ToText());
    }

    // A name without wildcards is added even if there is no such file, so that this is reported.
    static void AddMatches(const fs::path& pattern, std::vector<fs::path>& files) {
        const QFileInfo info(pattern);
        if (info.isFile() || pattern.filename().string().find_first_of("*?") == std::string::npos)
            return files.push_back(pattern);
        for (const QFileInfo& file : info.dir().entryInfoList({info.fileName()}, QDir::Files, QDir::Name))
            files.push_back(file.filesystemFilePath());
    }

    Status StoreBatch(std::span<const fs::path> files, std::stop_token stop) {
        const auto action = actions.CreateStoreAction(folder);
        if (!action) return Error(FormatText(NamedText::SwitchFolderTakesNoMessages, folder->DisplayName()));
        std::vector<organizer::FoundFile> opened;
        for (const fs::path& path : files) {
            const std::string version = organizer::VersionOf(path);
            auto file = platform::File::Open(path, platform::OpenMode::Read);
            if (!file) {
                Note(file.error().text);
                continue;
            }
            if (const Status checked = CheckMessageFile(**file); !checked) {
                Note(path.string() + ": " + checked.error().text);
                continue;
            }
            const std::chrono::sys_seconds received = FindArrivalTime(**file);
            action->messages.push_back({.raw = std::move(*file), .flags = flags, .received = received});
            opened.push_back({path, version});
        }
        if (opened.empty()) return {};
        const ActionResult& result = action->ExecuteAndWait(std::move(stop));
        Note(result.FirstProblem());
        imported += result.done.size();
        for (const MessageNumber place : result.done)
            if (const Status deleted = deletesFiles
                                           ? DeleteImported(opened[place - 1].path, opened[place - 1].version)
                                           : Status();
                !deleted)
                Note(deleted.error().text);
        return {};
    }

    void Note(std::string problem) {
        if (firstProblem.empty()) firstProblem = std::move(problem);
    }
};

}

Status RunImportSwitch(Services& services, CommandLine& line, const SwitchItems& items) {
    const Result<TMailFolder*> folder = RequireFolder(services.store, items);
    if (!folder) return folder.error();
    if ((*folder)->IsVirtual())
        return Error(FormatText(NamedText::SwitchFolderTakesNoMessages, (*folder)->GetDisplayName()));

    Import import{.actions = services.actions,
                  .folder = (*folder)->Handle(),
                  .patterns = {},
                  .flags = items.Has({"UNREAD", "N"}) ? 0 : MessageFlag::Read,
                  .marksMailboxesRead = items.Has({"READ", "R"}),
                  .deletesFiles = items.Has({"DEL", "DELETE", "W"}),
                  .readsMailboxes = items.Has({"UNIX", "X"})};
    for (const std::string& pattern : items.All({"IN", "I", "FILE", "INFILE"}))
        import.patterns.push_back(line.ResolvePath(pattern));
    if (import.patterns.empty())
        return Error(ErrorKind::Invalid, FormatText(NamedText::SwitchNeedsItem, "IN"));
    line.Continue([import](std::stop_token stop) mutable { return import.Run(std::move(stop)); });
    return {};
}

}
