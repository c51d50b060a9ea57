#pragma once

#include <memory>
#include <vector>

#include "filters/run/RuleServices.h"
#include "filters/ui/actions/ActionSetup.h"
#include "organizer/Reminders.h"
#include "organizer/ui/OrganizerContext.h"
#include "ui/definitions/Properties.h"

namespace mailer::organizer {

// Makes events about messages: for "Remind me" in the message lists, and for the rules.
class MessageReminders final : public filters::RuleScheduler,
                               public filters::SchedulerActionWindows,
                               private IDynamicItemProvider {
public:
    explicit MessageReminders(OrganizerContext& context);
    ~MessageReminders() override;

    // Connects the commands of one message list, for as long as the result lives.
    std::shared_ptr<void> Attach(TPropertyCollection& commands, Selection& selection, QWidget& window);

    // These three are safe from any thread.
    Status RemindLater(const filters::ReminderSettings& settings, const Message& message) override;
    Status CreateEvent(const filters::EventSettings& settings, const Message& message) override;
    std::string GetReminderCaption(std::int32_t index) override;

    std::vector<std::string> GetReminderCaptions() override;
    bool EditReminderLink(QWidget* owner, TUser& account, filters::ReminderSettings& settings) override;
    bool EditEvent(QWidget* owner, TUser& account, filters::EventSettings& settings) override;

private:
    class ListCommands;

    std::vector<DynamicItem> Items(NameId query) override;
    void Remind(std::int64_t index, const Message& about, QWidget& window);
    std::unique_ptr<TTimeAction> MakeLinkAction(const filters::ReminderSettings& settings) const;
    // An index that names no choice means tomorrow.
    TTimeTemplate MakeReminder(std::int64_t index, const TTimeAction& action, const Message& message) const;

    OrganizerContext& context_;
    const std::vector<TMessageReminder> choices_ = DefaultReminders();
};

}
