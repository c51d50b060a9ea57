/*
 * Puts restored files in place so that a killed program leaves a change the next start can finish.
 * New contents are first written beside their targets, then a list of the targets is stored, and
 * only then do renames swap the files, with the present ones moving to a kept name. The job file
 * in the work folder marks a running job, and its presence at start-up leads to the report to the
 * user. Clean-up rests on the lifetime of a WorkFolder object, whose destructor deletes the
 * folder.
 */
#include "backup/WorkFolder.h"

#include <algorithm>

#include "backup/TextNames.h"
#include "core/Ascii.h"
#include "core/FileNames.h"
#include "core/Log.h"
#include "core/Texts.h"
#include "store/accounts/AccountFiles.h"
#include "store/config/BackupSources.h"

namespace mailer::backup {
namespace {

namespace fs = std::filesystem;
using platform::Previous;

constexpr std::string_view kWorkFolder = "backup.work", kWaitingFolder = "restore.waiting";
constexpr std::string_view kJobFile = "job", kSwapFile = "swap";
// Follows the path in the job file of a synchronisation. Earlier versions see only the path.
constexpr std::string_view kSyncMark("\0sync", 5);
// Counts the numbered copies, including number 1, but not the unnumbered one.
constexpr int kMostEarlier = 5;

// The staged file lies in the folder of its target, so the final step is a rename within one
// folder and not a copy.
fs::path StagedName(const fs::path& file) { return file.string() + ".restoring"; }

// Number 0 was replaced last, and 1 first.
fs::path KeptName(const fs::path& file, int number = 0) {
    return file.string() + (number == 0 ? "" : "(" + std::to_string(number) + ")") + ".before-restore";
}

// A second restore must not cost the user what was there before the first. Of the others, the latest stay.
void KeepEarlier(const fs::path& file) {
    std::error_code ignored;
    // Without a present file nothing will be moved to the unnumbered name, so the copy there can
    // stay.
    if (!fs::exists(file, ignored) || !fs::is_regular_file(KeptName(file), ignored)) return;
    int count = 0;
    while (fs::exists(KeptName(file, count + 1), ignored)) ++count;
    const int surplus = std::max(0, count + 1 - kMostEarlier);
    // With copies 1 to 5 present, count is 5 and surplus 1: number 2 is deleted, 3 to 5 move down
    // to 2 to 4, and the unnumbered copy becomes 5. Number 1 is not touched.
    for (int number = 2; number < 2 + surplus; ++number) fs::remove(KeptName(file, number), ignored);
    for (int number = 2 + surplus; surplus > 0 && number <= count; ++number)
        fs::rename(KeptName(file, number), KeptName(file, number - surplus), ignored);
    fs::rename(KeptName(file), KeptName(file, count + 1 - surplus), ignored);
}

// KeepEarlier must run first, because the rename to the kept name would overwrite the previous
// copy. If the program dies between the two renames, a second call finds no present file and just
// moves the source into place.
Status Install(const fs::path& source, const fs::path& file) {
    std::error_code ignored;
    KeepEarlier(file);
    if (fs::exists(file, ignored))
        if (auto kept = platform::RenameReplacing(file, KeptName(file)); !kept) return kept;
    return platform::RenameReplacing(source, file);
}

}

WorkFolder::WorkFolder(const fs::path& dataFolder) : path_(PathIn(dataFolder)) {}

fs::path WorkFolder::PathIn(const fs::path& dataFolder) { return dataFolder / kWorkFolder; }

// With KeepReport the job file alone survives, which is what FinishInterruptedWork looks for.
WorkFolder::~WorkFolder() {
    std::error_code ignored;
    if (!keepsReport_) fs::remove_all(path_, ignored);
    for (const auto& entry : ListDirectory(path_))
        if (entry.path().filename() != kJobFile) fs::remove_all(entry.path(), ignored);
}

// For a restore the path is empty, but the job file is still written, since its existence is what
// marks the job.
Status WorkFolder::Begin(const fs::path& unfinishedArchive, bool isSync) {
    const Status made = platform::MakeFolders(path_);
    const std::string job = unfinishedArchive.string() + std::string(isSync ? kSyncMark : "");
    return made ? PlainFiles().Replace(path_ / kJobFile, job, Previous::Drop) : made;
}

// Unchanged files are dropped first, so that they don't use up a kept copy.
Status WorkFolder::ReplaceTogether(StoredFiles& files, std::vector<Replacement> replacements) const {
    std::erase_if(replacements, [&](const Replacement& each) {
        const auto present = files.Read(each.file);
        return present && *present == each.bytes;
    });
    const PathMacros macros(path_.parent_path()); // The data folder may be moved before the next start.
    Status done;
    std::string list;
    for (const auto& [file, bytes] : replacements) {
        if (done) done = files.Replace(StagedName(file), bytes, Previous::Drop);
        list += macros.Compact(file) + '\0';
    }
    // This is the turning point. Before the list exists, a killed program leaves the old files in
    // place; afterwards the next start installs the staged files that remain.
    if (done) done = PlainFiles().Replace(path_ / kSwapFile, list, Previous::Drop);

    std::error_code ignored;
    std::vector<std::pair<fs::path, bool>> touched; // with whether the file existed
    for (const auto& [file, bytes] : replacements) {
        if (!done) break;
        // Recorded before Install, so that a file whose installation fails halfway is rolled back
        // too.
        touched.emplace_back(file, fs::exists(file, ignored));
        done = Install(StagedName(file), file);
    }
    // A file that existed comes back from its kept name, and one that was new is removed.
    if (!done)
        for (const auto& [file, existed] : touched)
            existed ? fs::rename(KeptName(file), file, ignored) : void(fs::remove(file, ignored));
    // The list goes before the staged files. Otherwise a start after a rollback could still
    // install what is left of them.
    fs::remove(path_ / kSwapFile, ignored);
    for (const auto& [file, bytes] : replacements) fs::remove(StagedName(file), ignored);
    return done;
}

// Copies instead of renaming, so the file stays in place for the restore to change. A file that
// doesn't exist counts as success.
Status KeepBeforeRestore(StoredFiles& files, const fs::path& file) {
    const auto bytes = files.Read(file);
    if (!bytes) return bytes.error().kind == ErrorKind::NotFound ? Status() : bytes.error();
    KeepEarlier(file);
    return files.Replace(KeptName(file), *bytes, Previous::Drop);
}

Status InstallAtNextStart(StoredFiles& files, const fs::path& file, std::string_view bytes) {
    const fs::path folder = file.parent_path() / kWaitingFolder;
    const Status made = platform::MakeFolders(folder);
    // The suffix tells a complete file from the one that Replace was still writing.
    return made ? files.Replace(StagedName(folder / file.filename()), bytes, Previous::Drop) : made;
}

void FinishInterruptedWork(const fs::path& dataFolder) {
    std::error_code ignored;
    // A missing source counts as installed, because an earlier attempt may have moved it already.
    const auto install = [&](const fs::path& source, const fs::path& file) {
        const Status done = fs::exists(source, ignored) ? Install(source, file) : Status();
        if (!done) TellUser(done.error().text);
        return bool(done);
    };
    bool installed = true;
    // The stem drops the suffix, and StagedName adds it again, so a file that lacks the suffix is
    // not installed itself. The operator &= doesn't short-circuit: after a failure the others are
    // still tried.
    for (const auto& entry : ListDirectory(dataFolder / kWaitingFolder))
        installed &= install(StagedName(entry.path().parent_path() / entry.path().stem()),
                             dataFolder / entry.path().stem());
    // After a failure the folder stays, and the next start tries again.
    if (installed) fs::remove_all(dataFolder / kWaitingFolder, ignored);

    fs::remove_all(dataFolder / kImportWorkFolder, ignored);
    // Its destructor deletes the work folder on every return from here, so the job is reported
    // only once.
    const WorkFolder work(dataFolder);
    const auto job = PlainFiles().Read(work.Path() / kJobFile);
    if (!job) return;
    const bool isSync = job->ends_with(kSyncMark);
    const std::string archive = job->substr(0, job->size() - (isSync ? kSyncMark.size() : 0));
    const std::string list = PlainFiles().Read(work.Path() / kSwapFile).ValueOr({});
    const PathMacros macros(dataFolder);
    // Each path in the list ends with a zero byte, so an empty piece can follow the last one.
    for (const std::string_view stored : Split(list, '\0'))
        if (const fs::path file = macros.Expand(stored); !stored.empty()) install(StagedName(file), file);
    fs::remove(archive, ignored);
    TellUser(GetLng(isSync            ? NamedText::SyncInterrupted
                    : archive.empty() ? NamedText::RestoreInterrupted
                                      : NamedText::BackupInterrupted));
}

}
