#pragma once

#include <filesystem>
#include <map>
#include <string>
#include <vector>

#include "backup/archive/Archive.h"

namespace mailer::backup {

// How far one side of a synchronisation has come. The numbers are stored; older versions stop at Step2Done.
enum class SyncStep : std::uint32_t { None, AccountsChosen, FoldersChosen, Step1Done, Step2Done, Step3Done };

struct SyncSignal {
    SyncStep step = SyncStep::None;
    std::vector<std::string> accounts; // display names
    bool choosesFolders = false;
    std::string folders; // the text of a TFolderIDList
    bool subfolders = false;
};

// One side's signal file in the shared folder, and its view of the partner's. It changes and deletes only its
// own files. The functions that look at the partner are to be called once a second.
class SyncSession {
public:
    static Result<SyncSession> Start(const std::filesystem::path& exchangeFolder,
                                     const std::filesystem::path& dataFolder);
    // Deletes the files of sessions that ended with the program more than a day ago.
    static void RemoveLeftovers(const std::filesystem::path& dataFolder);

    // Changes the own signal, and returns true once another signal has changed too.
    bool FindPartner();
    // Updates Partner(). Returns false if the partner's signal has been missing for several calls, has stayed
    // at one step for six hours, or shows that it has chosen another partner.
    bool ReadPartner();
    const SyncSignal& Partner() const { return partnerSignal_; }

    // The choices that Publish writes.
    SyncSignal own;
    Status Publish(SyncStep step);

    std::filesystem::path OwnFile(ArchiveKind kind) const;
    std::filesystem::path PartnerFile(ArchiveKind kind) const;
    Result<Archive> OpenPartnerArchive(ArchiveKind kind) const;

    // Returns which signal file was ignored and why, because the user would otherwise wait in vain: only
    // files of the own user count. Empty if there is none.
    const std::string& Ignored() const { return ignored_; }

    // Ends the session, and returns true once its files are deleted. They stay until the partner has finished
    // or has been gone for a minute, but no longer than six hours.
    bool Close();

private:
    // Returns the first eight bytes of the other valid signal files.
    std::map<std::filesystem::path, std::string> Scan();

    std::filesystem::path file_, partner_;
    std::uint32_t value_ = 0;
    std::size_t pulse_ = 0;
    std::map<std::filesystem::path, std::string> seen_;
    SyncSignal partnerSignal_;
    std::string ignored_;
    int missedReads_ = 0, readsOfStep_ = 0, closeAttempts_ = 0;
};

}
