#include "organizer/actions/SendFileAction.h"

#include <algorithm>

#include "backup/import/UnixMailbox.h"
#include "core/Ascii.h"
#include "core/DataFiles.h"
#include "core/FileNames.h"
#include "core/platform/File.h"
#include "message/rfc822/MessageFile.h"
#include "organizer/actions/MailboxActions.h"
#include "organizer/actions/TextNames.h"
#include "store/actions/MailActions.h"
#include "store/actions/StandardActions.h"

namespace mailer::organizer {

namespace fs = std::filesystem;
namespace F = FileProperty;
namespace M = MessageProperty;

namespace {

// True for "a.txt.sent" and "a.txt.sent.2" if the ending is ".sent".
bool HasEnding(const fs::path& file, const std::string& ending) {
    const std::string last = file.extension().string();
    const bool isNumbered = last.size() > 1 && ParseInteger<unsigned>(last.substr(1));
    return file.native().ends_with(ending) || (isNumbered && file.stem().native().ends_with(ending));
}

Status FileError(const fs::path& file, const std::error_code& error) {
    if (!error) return {};
    return platform::SystemError(FormatText(NamedText::SchCannotMoveFile, file.string()), error.value());
}

// The bytes of a file that was found, whatever its path leads to by now.
class FoundBody final : public BodySource {
public:
    explicit FoundBody(FoundFile file) : file_(std::move(file)) {}

    Result<std::unique_ptr<InputStream>> Open() const override {
        Result<std::unique_ptr<platform::File>> file = OpenFound(file_);
        if (!file) return file.error();
        return std::make_unique<FileInput>(std::move(*file));
    }
    Size GetSize() const override {
        const Result<std::unique_ptr<platform::File>> file = OpenFound(file_);
        return {file ? (*file)->Size().ValueOr(0) : 0, true};
    }

private:
    const FoundFile file_;
};

// Adds a number to the target's name if it exists.
Status MoveFile(const fs::path& file, const fs::path& wanted) {
    std::error_code error;
    fs::path target = wanted;
    for (int number = 1; fs::exists(fs::symlink_status(target, error)); ++number)
        target = wanted.native() + "." + std::to_string(number);
    fs::rename(file, target, error);
    if (error != std::errc::cross_device_link) return FileError(file, error);

    if (!fs::copy_file(file, target, error)) {
        if (std::error_code ignored; error != std::errc::file_exists) fs::remove(target, ignored);
        return FileError(file, error);
    }
    const auto copy = platform::File::Open(target, platform::OpenMode::Read);
    if (!copy) return copy.error();
    if (const Status synced = (*copy)->Sync(); !synced) return synced;
    if (const Status synced = platform::SyncFolder(target.parent_path()); !synced) return synced;
    fs::remove(file, error);
    return FileError(file, error);
}

}

std::span<const PropertyInfo> TSendFileAction::GetPropertyTable() const {
    static constexpr auto kTable = PropertyTable(
        M::UseAddr, M::To, M::Source, M::Template, F::TemplateW, M::QTName, M::Action, M::User, M::Separate,
        M::ClearDraft, M::AttachLinks, F::SearchDir, F::SearchDirW, F::SubDir, F::FileMask, F::FileMaskW,
        F::UseFileMask, F::ExcludeMask, F::ExcludeMaskW, F::UseExcludeMask, F::Rename, F::Extension,
        F::ExtensionW, F::Move, F::MoveDir, F::MoveDirW, F::AutoCreateDir, F::Delete, F::SeparateFiles,
        F::StopIfNone, F::StopIfFound, F::Connect, F::Import, F::ImportFolder, F::CheckExclusive,
        F::Disconnect, F::DoNothing);
    return kTable;
}

std::string TSendFileAction::GetDisplayText() const { return GetEither(F::SearchDirW, F::SearchDir); }

Status TSendFileAction::Execute(ActionRun& run) {
    const std::string stored = GetEither(F::SearchDirW, F::SearchDir);
    const std::shared_ptr<void> turn = stored.empty() ? nullptr : services_.fileTurns.Wait(*this, run.stop);
    if (!turn) return {};
    const fs::path& dataFolder = services_.store.Context().dataFolder;
    return HandleFiles(dataFolder / PathMacros(dataFolder).Expand(stored), run);
}

// Returns the dot and extension that handled files get; empty for none.
std::string TSendFileAction::GetEnding() const {
    const std::string extension = GetEither(F::ExtensionW, F::Extension);
    return Get(F::Rename) && !extension.empty() ? "." + CleanFileName(extension) : "";
}

// Returns where the files of the directory `own` go; empty if they are not moved. A relative target, and one
// that begins with a backslash, is inside that directory.
fs::path TSendFileAction::GetTargetDirectory(const fs::path& own) const {
    const std::string stored = GetEither(F::MoveDirW, F::MoveDir);
    if (!Get(F::Move) || stored.empty()) return {};
    return own / ReplaceAll(stored.substr(stored.starts_with('\\')), "\\", "/");
}

std::vector<FoundFile> TSendFileAction::FindFiles(const fs::path& directory, const ActionRun& run) const {
    const TFileFinder finder{
        .directory = directory,
        .masks = Get(F::UseFileMask) ? GetEither(F::FileMaskW, F::FileMask) : "",
        .excludedMasks = Get(F::UseExcludeMask) ? GetEither(F::ExcludeMaskW, F::ExcludeMask) : "",
        .withSubdirectories = Get(F::SubDir),
        .onlyComplete = Get(F::CheckExclusive),
        .skipsDirectory = [&](const fs::path& found) {
            std::error_code ignored;
            return fs::equivalent(found, GetTargetDirectory(found.parent_path()), ignored) ||
                   fs::equivalent(found, GetTargetDirectory(directory), ignored);
        }};
    std::vector<FoundFile> files = finder.Find(run.stop);
    if (const std::string ending = GetEnding(); !ending.empty())
        std::erase_if(files, [&](const FoundFile& file) { return HasEnding(file.path, ending); });
    return files;
}

Status TSendFileAction::HandleFiles(const fs::path& directory, ActionRun& run) const {
    HandledFiles handled(services_.store.Context(), directory.string(), Get(M::User),
                         services_.store.Accounts().FindUser(Get(M::User)).get(),
                         Join(std::array{Get(M::To), Get(kLinkedPersons), Get(F::ImportFolder)}, "\n"));
    if (!handled.GetStatus()) return handled.GetStatus();
    Status outcome;
    const auto succeeded = [&outcome](Status status) {
        if (outcome) outcome = status;
        return bool(status);
    };
    std::vector<FoundFile> files;
    for (const FoundFile& file : FindFiles(directory, run))
        if (handled.Has(file))
            succeeded(PostProcess(file));
        else
            files.push_back(file);
    run.skipRest = Get(files.empty() ? F::StopIfNone : F::StopIfFound);

    const bool isMailed = !Get(F::Import) && !Get(F::DoNothing);
    // A file that cannot be read does not hold up the others of its message.
    std::erase_if(files, [&](const FoundFile& file) {
        if (!isMailed) return false;
        const auto opened = OpenFound(file);
        return !succeeded(opened ? Status() : opened.error());
    });
    const std::size_t groupSize = isMailed && !Get(F::SeparateFiles) ? files.size() : 1;
    if (isMailed && Get(F::SeparateFiles)) std::ranges::reverse(files);
    for (std::size_t at = 0; at < files.size() && !run.stop.stop_requested(); at += groupSize) {
        const std::span<const FoundFile> group(&files[at], groupSize);
        if (!Get(F::DoNothing)) {
            if (!succeeded(isMailed ? MailFiles(group, handled, run)
                                    : ImportFile(group.front(), handled, run)))
                continue;
            succeeded(handled.Add(group));
        }
        for (const FoundFile& file : group) succeeded(PostProcess(file));
    }
    succeeded(handled.ForgetMissing());
    return outcome;
}

Status TSendFileAction::MailFiles(std::span<const FoundFile> files, HandledFiles& handled,
                                  const ActionRun& run) const {
    const std::vector<std::string> lists = GetRecipientLists();
    TDataContainer sending;
    sending.Set(TCheckMailAction::kSend, true);
    sending.Set(TCheckMailAction::kAutoConnect, Get(F::Connect));
    sending.Set(TCheckMailAction::kAutoDisconnect, Get(F::Disconnect));
    templates::TemplateHelp help = services_.help;
    help.sendNow = [&services = services_, sending](TUser& account, MessageNumber) {
        if (services.store.Accounts().FindByNumber(account.Number()))
            services.host.CheckMail(account, sending);
    };

    // If the message to one recipient fails, the next run must not repeat those to the others.
    Status outcome;
    for (const std::string& recipients : lists) {
        const auto partOf = [&](const FoundFile& file) {
            return HandledFiles::DigestOf(file.version + recipients);
        };
        std::vector<FoundFile> due(files.begin(), files.end());
        std::erase_if(due,
                      [&](const FoundFile& file) { return handled.GetParts(file).contains(partOf(file)); });
        if (due.empty()) continue;
        std::vector<Ref<TAttach>> attachments;
        for (const FoundFile& file : due)
            attachments.emplace_back(TAttach::FromFile(file.path))->body = std::make_shared<FoundBody>(file);
        Status made = MakeMessage(help, recipients, std::move(attachments), run);
        if (made && lists.size() > 1) {
            for (const FoundFile& file : due) handled.AddParts(file, {partOf(file)});
            made = handled.Store();
        }
        if (outcome) outcome = made;
    }
    return outcome;
}

// Messages that an earlier run has stored are skipped, so a mailbox that failed halfway or has grown yields
// no duplicates.
Status TSendFileAction::ImportMailbox(const FoundFile& file, const Ref<FolderHandle>& folder,
                                      HandledFiles& handled, const ActionRun& run) const {
    backup::ImportReport report;
    backup::ImportSink sink(*services_.help.actions, folder, file.path.string(), report, run.stop);
    sink.isStored = [stored = handled.GetParts(file)](const ByteFile& text) mutable {
        return !stored.empty() && stored.extract(HandledFiles::DigestOf(text));
    };
    sink.onStored = [&](const auto& texts) {
        std::vector<std::string> parts;
        for (const auto& text : texts) parts.push_back(HandledFiles::DigestOf(*text));
        handled.AddParts(file, parts);
        return handled.Store();
    };
    const Status done =
        sink.Run([&](backup::ImportSink&) { return backup::ImportUnixMailbox(file.path, false, sink); });
    return !done || report.problems.empty() ? done : Error(report.problems.front());
}

Status TSendFileAction::ImportFile(const FoundFile& file, HandledFiles& handled, const ActionRun& run) const {
    const auto find = [&store = services_.store, link = Get(F::ImportFolder)] {
        const TMailFolder* found = store.FindFolderByLink(link);
        return found && found->HasMessageBase() && !found->IsRoot() ? found->Handle() : nullptr;
    };
    const Ref<FolderHandle> folder = services_.MainQueue().Call(find, run.stop).value_or(nullptr);
    const auto store = folder ? services_.help.actions->CreateStoreAction(folder) : nullptr;
    if (!store) return Error(ErrorKind::NotFound, GetLng(NamedText::SchNoImportFolder));

    auto opened = platform::File::Open(file.path, platform::OpenMode::Read);
    if (!opened) return opened.error();
    constexpr std::size_t kShortestMailbox = 31;
    if ((*opened)->ReadExactly(0, kShortestMailbox).ValueOr("").starts_with("From "))
        return ImportMailbox(file, folder, handled, run);
    if (const Status checked = CheckMessageFile(**opened); !checked)
        return Error(ErrorKind::Invalid, file.path.string() + ": " + checked.error().text);
    const std::chrono::sys_seconds received = FindArrivalTime(**opened);
    store->messages.push_back({.raw = std::move(*opened), .received = received});
    const ActionResult& result = store->ExecuteAndWait(run.stop);
    if (result.AllDone()) return {};
    return Error(result.stopped ? ErrorKind::Cancelled : ErrorKind::Other,
                 file.path.string() + ": " + result.FirstProblem());
}

Status TSendFileAction::PostProcess(const FoundFile& file) const {
    // What was added meanwhile, or is still to be written, has not been delivered.
    if (IsOpenForWriting(file.path) || VersionOf(file.path) != file.version) return {};
    const std::string name = file.path.filename().string() + GetEnding();
    std::error_code error;
    if (const fs::path target = GetTargetDirectory(file.path.parent_path()); !target.empty()) {
        if (const Status made = platform::MakeFolders(target); !made) return made;
        return fs::equivalent(file.path, target / name, error) ? Status()
                                                               : MoveFile(file.path, target / name);
    }
    if (!GetEnding().empty()) return MoveFile(file.path, file.path.parent_path() / name);
    if (Get(F::Delete)) fs::remove(file.path, error);
    return FileError(file.path, error);
}

}
