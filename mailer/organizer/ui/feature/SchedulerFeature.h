#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "organizer/actions/ActionServices.h"
#include "organizer/ui/OrganizerContext.h"
#include "organizer/ui/feature/EventPaths.h"
#include "organizer/ui/feature/MessageReminders.h"
#include "organizer/ui/feature/PostponedSending.h"
#include "ui/shell/Feature.h"

namespace mailer::organizer {

// Runs the scheduled events. It provides Scheduler, OrganizerContext and SchedulerActionWindows through
// Services::interfaces, and enters itself into the editor's and the rules' hooks.
class SchedulerFeature final : public Feature, public Scheduler, private ActionHost {
public:
    explicit SchedulerFeature(Services& services);
    ~SchedulerFeature() override;

    void Begin() override;
    bool PrepareExit(bool mayAsk) override;
    void StopThreads() override;

    TEventList& Events() override { return events_; }
    void RegisterActionClass(ActionClasses::Factory factory, ActionSetup setup) override;
    bool HasRunningActions() const override { return watcher_.HasRunningActions(); }

private:
    void CheckMail(TUser& account, const TDataContainer& settings) override;
    void Maintain(const TDataContainer& settings) override;
    void Refilter(const std::vector<TMailFolder*>& folders, const TDataContainer& settings) override;
    void Send(TUser& account, std::vector<MessageNumber> numbers) override;
    void OpenLink(const std::string& link) override;
    void OpenMessages(const std::vector<MessageRef>& messages) override;

    // The Outboxes of the accounts that are open.
    std::vector<Ref<FolderHandle>> Outboxes() const;
    void ReadUser();
    std::vector<AccessEntry> ListUsers() const;
    WeekSettings ReadWeek() const;
    void PostChange();
    void ShowReminder(DueReminder reminder);

    Services& services_;
    TEventList events_;
    ActionServices actions_;
    ActionClasses classes_;
    TTaskWatcher watcher_;
    OrganizerContext context_;
    EventPaths paths_;
    PostponedSending postponed_;
    MessageReminders reminders_;
    std::atomic<bool> isChangePosted_ = false;
    std::vector<std::shared_ptr<void>> offers_;
    std::vector<EventWatcher> watchers_;
};

}
