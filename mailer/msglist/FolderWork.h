#pragma once

#include <QPointer>
#include <QWidget>
#include <functional>
#include <map>
#include <string_view>

#include "store/actions/FolderJobs.h"
#include "store/config/Confirmations.h"

namespace mailer {

class EventSounds;
class Settings;

// The user's operations on whole folders: asks the necessary questions, runs the work in the background and
// reports the result. An account's root folder stands for all of its folders.
class FolderWork {
public:
    struct Services {
        MailStore& store;
        FolderJobs& jobs;
        TConfigDB& config;
        UserPrompts& prompts;
        Settings& settings;
        EventSounds* sounds = nullptr;
        // Returns the names of the rules that use the folder or one below it.
        std::function<std::vector<std::string>(const TMailFolder&)> findRules = {};
        // Called before a folder is removed.
        std::function<void(const TMailFolder&)> removing = {};
    };
    // `showStatus` receives a line for the status bar.
    FolderWork(Services services, QWidget& owner, std::function<void(const std::string&)> showStatus)
        : services_(services), owner_(&owner), showStatus_(std::move(showStatus)) {}

    // Runs one of the jobs named in the namespace FolderJob.
    void Run(std::string_view job, TMailFolder& folder, bool subfolders = false);
    void MarkRead(TMailFolder& folder);
    void Empty(TMailFolder& folder);
    void RemoveDuplicates(TMailFolder& folder);
    // Asks what becomes of the messages. If they go to the Trash, the folder is removed only once it is
    // empty.
    void Delete(TMailFolder& folder);
    void FindLostFolders(TUser& account);

private:
    using Actions = Result<std::vector<FolderJobs::Action>>;
    using Done = std::function<void(const FolderJobResult&)>;
    void Start(Actions actions, Done done);
    void Start(std::string_view job, TMailFolder& folder, bool subfolders, const FolderJobSettings& settings,
               Done done);
    void ShowResult(std::string_view job, const FolderJobResult& result);
    // Messages of the folder and those below it.
    struct Content {
        int messages = 0, parked = 0;
        std::map<std::uint32_t, MessageNumber> newest = {}; // of each folder that has messages

        // Returns whether messages have arrived since an earlier count.
        bool HasMoreThan(const Content& before) const;
    };
    void Count(TMailFolder& folder, std::function<void(TMailFolder&, const Content&)> done);
    void Ask(TMailFolder& folder, const Content& content);
    void MoveToTrashAndRemove(TMailFolder& folder);
    // Tells the user if messages are on their way from or to the folder, which must then stay.
    bool IsMovingMail(TMailFolder& folder);
    void Remove(TMailFolder& folder, FolderTree::Files files = FolderTree::Files::Delete);
    void Play(std::string_view sound) const;
    bool Check(const Status& done);

    const Services services_;
    const QPointer<QWidget> owner_;
    const std::function<void(const std::string&)> showStatus_;
};

}
