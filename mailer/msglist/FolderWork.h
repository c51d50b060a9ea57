#pragma once

#include <QPointer>
#include <QWidget>
#include <functional>
#include <string_view>

#include "store/actions/FolderJobs.h"
#include "store/config/Confirmations.h"

namespace mailer {

// What a person does with whole folders: asks what has to be asked, has the work done in the background, and
// tells what came of it. An account's root folder stands for all of its folders.
class FolderWork {
public:
    struct Services {
        MailStore& store;
        FolderJobs& jobs;
        TConfigDB& config;
        UserPrompts& prompts;
    };
    // `tell` gets what goes on and what was done, in one line.
    FolderWork(Services services, QWidget& owner, std::function<void(const std::string&)> tell)
        : services_(services), owner_(&owner), tell_(std::move(tell)) {}

    // A job by its name, such as "compress".
    void Run(std::string_view job, TMailFolder& folder, bool subfolders = false,
             const FolderJobSettings& settings = {});
    void MarkRead(TMailFolder& folder);
    void Empty(TMailFolder& folder);
    // To Trash, or for good when the user wants that. The folder goes only when no message is left in it.
    void Delete(TMailFolder& folder);

    // Asks for the name; null when there is no new folder.
    TMailFolder* Create(TMailFolder& parent);
    // Among its neighbours, into the one above it, or out of the one that it lies in. False when there is no
    // place in that direction.
    enum class Direction { Up, Down, In, Out };
    bool Move(TMailFolder& folder, Direction direction);
    bool CanMove(const TMailFolder& folder, Direction direction) const;

private:
    using Done = std::function<void(const FolderJobResult&)>;
    void Start(std::string_view job, TMailFolder& folder, bool subfolders, const FolderJobSettings& settings,
               Done done);
    void Tell(const FolderJobResult& result);
    // Messages of the folder and those below it.
    struct Content {
        int messages = 0, parked = 0;
    };
    void Count(TMailFolder& folder, std::function<void(TMailFolder&, const Content&)> done);
    void Ask(TMailFolder& folder, const Content& content);
    void Remove(TMailFolder& folder);
    bool Check(const Status& done);

    const Services services_;
    const QPointer<QWidget> owner_;
    const std::function<void(const std::string&)> tell_;
};

}
