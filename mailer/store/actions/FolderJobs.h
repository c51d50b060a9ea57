#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/Ascii.h"
#include "store/actions/MailActions.h"

namespace mailer {

// What a job over whole folders did.
struct FolderJobResult {
    std::vector<std::string> report; // a line for each folder worth one, for people
    std::int64_t bytesGained = 0;
    std::size_t removed = 0; // purged, emptied or duplicate messages that are really gone
    std::size_t problems = 0;
    std::optional<MessageRef> found; // of "search.reply" and "search.replied"
    bool stopped = false;
};

// What the jobs need to be told.
struct FolderJobSettings {
    MailActions::DeleteHow deleteHow = MailActions::DeleteHow::AsSet; // of "empty"
    std::string messageId; // of "search.reply" and "search.replied"
    std::string address;   // of "scan.email": in whole words, any case
    bool inSenders = true, inRecipients = true;
    // Gets what "scan.email" and "scan.filter" find, on the job's thread; false ends the job.
    std::function<bool(FolderHandle&, const MessageRow&)> visit;
};

// One request over many folders: compacting, purging, emptying, looking for something. Filled on the main
// thread, run by the task executor.
class TMailFolderAction final : public TAbstractMailAction {
public:
    // All that the work on one folder may use.
    struct Place {
        Ref<FolderHandle> folder;
        std::string name; // as people know it
        PurgeLimits limits;
        MailActions::Action
            remove;           // deletes what is added to it; null when there is no place for deleted messages
        std::string noRemove; // why it is null
    };
    using Work = Status (*)(TMailFolderAction&, Place&);

    TMailFolderAction(std::string name, Work work, FolderJobSettings jobSettings)
        : settings(std::move(jobSettings)), name_(std::move(name)), work_(work) {}

    const std::string& Name() const { return name_; }
    void AddFolder(Place place) { places_.push_back(std::move(place)); }
    std::size_t FolderCount() const { return places_.size(); }
    const FolderJobResult& Result() const { return result; }

    void Execute() override;

    // For the work itself.
    const FolderJobSettings settings;
    FolderJobResult result;
    void Say(const std::string& line) const;
    // Deletes through the place's own action, counts what really went, and names what did not.
    Status Remove(Place& place, const std::vector<MessageNumber>& numbers);

private:
    const std::string name_;
    const Work work_;
    std::vector<Place> places_;
};

// The jobs by their names: "scan", "scan.email", "scan.filter", "compress", "purge", "purge.compress",
// "empty", "empty.compress", "undupe", "mark.all.read", "search.reply", "search.replied", "check.integrity".
class FolderJobs {
public:
    using Action = std::shared_ptr<TMailFolderAction>;

    FolderJobs(MailStore& store, MailActions& actions);

    // How well a kind of job suits a folder; -1 when not at all. The highest wins, the first one among
    // equals.
    using Suitability = std::function<int(const TMailFolder&)>;
    void RegisterFolderAction(std::string_view name, Suitability suitability, TMailFolderAction::Work work);

    // One action for each kind of work, holding its folders in the order given; with `subfolders`, those
    // below too. Without folders, all of all accounts that may be used. Empty for a name that nobody knows.
    std::vector<Action> CreateFolderActions(std::string_view name, const std::vector<TMailFolder*>& folders,
                                            bool subfolders, const FolderJobSettings& settings = {});
    // Begins to work and comes back; `done` is called on the main thread with the results together.
    std::shared_ptr<TaskRun> Run(std::vector<Action> actions,
                                 std::function<void(const FolderJobResult&)> done = {},
                                 Ref<TTaskUpdater> updater = {});

private:
    struct Registration {
        Suitability suitability;
        TMailFolderAction::Work work;
    };
    void AddFolder(TMailFolder& folder, const std::vector<Registration>& kinds, std::string_view name,
                   bool subfolders, const FolderJobSettings& settings,
                   std::vector<std::pair<TMailFolderAction::Work, Action>>& actions);

    MailStore& store_;
    MailActions& actions_;
    std::map<std::string, std::vector<Registration>, LessNoCase> registry_;
};

}
