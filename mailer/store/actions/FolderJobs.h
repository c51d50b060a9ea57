#pragma once

#include <functional>
#include <future>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "core/UserPrompts.h"
#include "core/platform/ThreadGroup.h"
#include "store/actions/MailActions.h"

namespace mailer {

// The names of the built-in folder jobs.
namespace FolderJob {
inline constexpr std::string_view kScanFilter = "scan.filter";
inline constexpr std::string_view kCompress = "compress";
// Only if that frees much space, and more than the remaining messages take.
inline constexpr std::string_view kCompressIfWasteful = "compress.if.wasteful";
inline constexpr std::string_view kPurge = "purge";
inline constexpr std::string_view kPurgeCompress = "purge.compress";
inline constexpr std::string_view kEmpty = "empty";
inline constexpr std::string_view kEmptyCompress = "empty.compress";
inline constexpr std::string_view kUndupe = "undupe";
inline constexpr std::string_view kMarkAllRead = "mark.all.read";
inline constexpr std::string_view kSearchReply = "search.reply";
inline constexpr std::string_view kSearchReplied = "search.replied";
inline constexpr std::string_view kCheckIntegrity = "check.integrity";
inline constexpr std::string_view kConvertIndex = "convert.index"; // Of an older version.
}

// What a job over whole folders did.
struct FolderJobResult {
    std::vector<std::string> report; // Lines for the user.
    std::int64_t bytesGained = 0;
    std::size_t removed = 0; // Purged, emptied or duplicate messages that really left their folder.
    std::size_t duplicates = 0;
    std::size_t problems = 0;
    std::size_t recovered = 0;       // The intact messages of damaged folders.
    std::optional<MessageRef> found; // Set by kSearchReply and kSearchReplied.
    bool stopped = false;
};

// The highest number of a message in each folder, by the folder's number.
using NewestMessages = std::shared_future<std::map<std::uint32_t, MessageNumber>>;

// The parameters of a request.
struct FolderJobSettings {
    MailActions::DeleteHow deleteHow = MailActions::DeleteHow::AsSet; // For kEmpty.
    std::string messageId;                                            // For kSearchReply and kSearchReplied.
    bool onlyCounts = false; // For kUndupe: sets `duplicates` and removes nothing.
    // Asked on the job's thread before an unusually large part of a folder is purged. Without it, as on exit,
    // nothing is purged there, and the next start tells the user.
    std::function<bool(const std::string& folder, std::size_t purged, std::size_t all)> confirmPurge = {};
    // Receives every message that kScanFilter finds, on the job's thread. Returning false ends the job.
    std::function<bool(FolderHandle&, const MessageRow&)> visit;
    // Leaves out the folders of a server that is away. The exit does not wait for it, and the next one works
    // on them again.
    bool skipsAway = false;
    // For kEmpty and kMarkAllRead: what the folders held when the user was asked. Mail that has arrived since
    // is left alone. Without it, the job takes all messages.
    NewestMessages newest = {};
};

// Returns a question for FolderJobSettings::confirmPurge, for jobs that the user starts.
std::function<bool(const std::string& folder, std::size_t purged, std::size_t all)> AskBeforePurge(
    UserPrompts& prompts);

// One job over many folders. It is filled on the main thread and run by the task executor.
class TMailFolderAction final : public TAbstractMailAction {
public:
    // The work on one folder.
    struct Step {
        // Runs on the job's thread, so it must not use a TMailFolder.
        std::function<Status(TMailFolderAction&, FolderHandle&)> run;
        // The numbers of the folders whose messages it changes. It runs in order with the actions on those.
        std::vector<std::uint32_t> changes = {};
        // If set, it returns the step on the main thread when the job starts. Creating an action that deletes
        // also creates a missing Trash, which must wait until the user has agreed.
        std::function<Step()> prepare = {};
    };

    explicit TMailFolderAction(FolderJobSettings jobSettings) : settings(std::move(jobSettings)) {}

    void AddFolder(const TMailFolder& folder, Step step);
    std::size_t FolderCount() const { return places_.size(); }

    const FolderJobSettings settings;
    FolderJobResult result; // The steps fill it in. Others may read it once the run has ended.

    // For the steps.
    const std::string& FolderName() const { return current_->name; }
    // Returns the number of folders that are not done yet.
    std::size_t QueuedCount() const { return places_.size() - finished_; }
    // Shows the job's title, and `line` with the folder's name filled in.
    void Announce(TextId title, TextId line) const;
    bool MustStop();
    // Counts and reports the space that compressing the folder gained, which is not 0.
    void AddGain(std::uint64_t bytes);
    // Runs a message action as part of the step, reports its problems, and returns how many messages it did.
    Result<std::size_t> RunAction(TMailMessageAction& action);
    // Lets other actions on the folder start, before long work that changes no message.
    void ReleaseFolder() { current_->turn.Release(); }

    // TSmallTask
    void OnQueued() override;
    void Execute() override;
    bool Cancel() override;
    void OnRunEnded() override;

private:
    struct Place {
        Ref<FolderHandle> folder;
        std::string name;
        Step step;
        FolderTurn turn;
    };
    Status RunStep(Place& place);

    std::vector<Place> places_;
    Place* current_ = nullptr;
    std::size_t finished_ = 0;
    std::stop_source stop_;
};

// The registry of folder jobs. Main thread.
class FolderJobs {
public:
    using Action = std::shared_ptr<TMailFolderAction>;

    // Registers the jobs of folders that have a message base.
    FolderJobs(MailStore& store, MailActions& actions);

    // One implementation of a named job. It may serve folders without a message base.
    struct Kind {
        // Returns how well it suits a folder, or -1 if not at all. The highest wins; among equals, the first.
        std::function<int(const TMailFolder&)> suitability;
        // Called when the job is requested. Captures what the step needs from the folder.
        std::function<TMailFolderAction::Step(TMailFolder&, const FolderJobSettings&)> prepare;
    };
    void RegisterFolderAction(std::string_view name, Kind kind);
    // Returns the first kind that was registered under a name, so that another can build on it.
    std::optional<Kind> FindBuiltInKind(std::string_view name) const;
    void SetDuplicateRules(DuplicateRules rules) { duplicateRules_ = rules; }

    // Returns one action for each kind involved, holding its folders in the order given. An empty list means
    // all folders of all accessible accounts. Folders that no kind suits are left out. An unknown name is an
    // error.
    Result<std::vector<Action>> CreateFolderActions(std::string_view name,
                                                    const std::vector<TMailFolder*>& folders, bool subfolders,
                                                    const FolderJobSettings& settings = {});
    // Starts to read the number of the newest message of each folder, and returns.
    NewestMessages NoteNewest(const TMailFolder& folder, bool subfolders);
    // Starts the actions and returns. `done` gets their combined result on the main thread.
    std::shared_ptr<TaskRun> Run(std::vector<Action> actions,
                                 std::function<void(const FolderJobResult&)> done = {},
                                 Ref<TTaskUpdater> updater = {});

private:
    void RegisterLocalJobs();

    MailStore& store_;
    MailActions& actions_;
    DuplicateRules duplicateRules_;
    std::map<std::string, std::vector<Kind>, LessNoCase> registry_;
    platform::ThreadGroup threads_;
};

}
