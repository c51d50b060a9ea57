#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "core/platform/RequestQueue.h"
#include "core/platform/ThreadGroup.h"
#include "organizer/ActionTurns.h"
#include "organizer/EventList.h"
#include "store/folders/MailStore.h"
#include "store/tracking/MessageTracker.h"
#include "templates/TemplateHelp.h"

namespace mailer {
class TURLMsgID;
}

namespace mailer::organizer {

// What actions ask of the windows and the network. Called on the main thread; every function returns at once.
class ActionHost {
public:
    // These take the settings of a TCheckMailAction, TTimeMntAction and TRefilterAction.
    virtual void CheckMail(TUser& account, const TDataContainer& settings) = 0;
    virtual void Maintain(const TDataContainer& settings) = 0;
    virtual void Refilter(const std::vector<TMailFolder*>& folders, const TDataContainer& settings) = 0;

    // Messages that are being sent, or have been by then, are left out.
    virtual void Send(TUser& account, std::vector<MessageNumber> numbers) = 0;
    virtual void OpenLink(const std::string& link) = 0;
    virtual void OpenMessages(const std::vector<MessageRef>& messages) = 0;

protected:
    ~ActionHost() = default;
};

// What the actions share. It must outlive them.
struct ActionServices {
    MailStore& store;
    const templates::TemplateHelp& help; // Its `actions` must be set.
    TEventList& events;
    ActionHost& host;

    platform::ThreadGroup programs = {}; // They wait for the programs that no action waits for.
    ActionTurns fileTurns = {};          // Lets one action at a time handle watched files.
    std::mutex resending = {}; // Lets one action at a time send postponed mail. Guards the next member.
    std::set<std::string> reportedLinks = {};
    std::mutex reporting = {}; // Guards the next member.
    std::set<std::string> reportedAccounts = {};
    // The messages that were open in an editor at their time, by folder. Shared with what waits for the
    // editors.
    struct OpenWhenDue {
        std::mutex mutex; // Guards messages.
        std::set<std::pair<std::uint32_t, MessageNumber>> messages;
    };
    std::shared_ptr<OpenWhenDue> openWhenDue = std::make_shared<OpenWhenDue>();

    platform::RequestQueue& MainQueue() const { return store.Context().mainQueue; }
};

// An action that works on the user's mail.
class ServedAction : public TTimeAction {
public:
    explicit ServedAction(ActionServices& services) : services_(services) {}

protected:
    // Returns the folder with this stored path, or null.
    Ref<FolderHandle> FindFolder(std::string path, const ActionRun& run) const;
    // Returns the linked message if it is in the folder and not deleted; otherwise null.
    static Result<Ref<TMailMessage>> FindMessage(FolderHandle& folder, const TURLMsgID& link);
    // Returns an error if there is no such account, but only once in a run for each name.
    Status CheckAccount(const std::string& name) const;
    // Returns the lines of a property, trimmed.
    std::vector<std::string> GetLines(const Property<std::string>& property) const;
    // Returns the first text, or the second if that is empty.
    std::string GetEither(const Property<std::string>& first, const Property<std::string>& second) const;

    ActionServices& services_;
};

// Registers all kinds of action but the backup.
void RegisterActionClasses(ActionClasses& classes, ActionServices& services);

}
