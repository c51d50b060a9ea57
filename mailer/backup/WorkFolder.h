#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "core/DataFiles.h"
#include "core/StoredFiles.h"

// The temporary files of backup and restore jobs, and what the next start does about an interrupted job.
namespace mailer::backup {

// Exists in the data folder while a job runs. Only one job runs at a time.
class WorkFolder {
public:
    explicit WorkFolder(const std::filesystem::path& dataFolder);
    WorkFolder(const WorkFolder&) = delete;
    ~WorkFolder();

    // Creates the folder. `unfinishedArchive` is the file that a backup is writing; empty for a restore.
    // `isSync` is set if the job is a step of a synchronisation.
    Status Begin(const std::filesystem::path& unfinishedArchive = {}, bool isSync = false);
    // Makes the next start report the job as interrupted.
    void KeepReport() { keepsReport_ = true; }
    const std::filesystem::path& Path() const { return path_; }
    static std::filesystem::path PathIn(const std::filesystem::path& dataFolder);

    struct Replacement {
        std::filesystem::path file;
        std::string bytes;
    };
    // Replaces all files or none. The present ones are kept as "NAME.before-restore". Of earlier restores,
    // the first is kept as "NAME(1).before-restore", and the latest under the next few numbers. If the
    // program is killed in between, the next start completes the change.
    Status ReplaceTogether(StoredFiles& files, std::vector<Replacement> replacements) const;

private:
    const std::filesystem::path path_;
    bool keepsReport_ = false;
};

// Copies a file that a restore is about to change to the name that ReplaceTogether uses.
Status KeepBeforeRestore(StoredFiles& files, const std::filesystem::path& file);

// For a file in the data folder that the running program would overwrite again.
Status InstallAtNextStart(StoredFiles& files, const std::filesystem::path& file, std::string_view bytes);

// Call this at start-up, before any data file is read. It installs waiting files, cleans up after an
// interrupted job and tells the user about that job.
void FinishInterruptedWork(const std::filesystem::path& dataFolder);

}
