#include "organizer/ui/feature/MessageReminders.h"

#include <QPointer>
#include <map>

#include "core/tasks/RunInBackground.h"
#include "message/text/Url.h"
#include "msglist/list/VisitMessages.h"
#include "msglist/model/MessageLink.h"
#include "organizer/actions/MailboxActions.h"
#include "organizer/ui/Controls.h"
#include "organizer/ui/actions/ActionDialogs.h"
#include "organizer/ui/events/EventEdit.h"
#include "organizer/ui/feature/TextNames.h"
#include "ui/controls/CommandTable.h"
#include "ui/controls/GuiController.h"
#include "ui/shell/Selection.h"

namespace mailer::organizer {

using namespace std::chrono;
namespace E = EventProperty;

namespace {

constexpr NameId kQuery = "RemindLaterItems"_id;
// Stands for the command that opens the event editor, instead of the index of a choice.
constexpr std::int64_t kAdvanced = -1;

TimeUnit UnitOf(std::int32_t reminderUnit) {
    return reminderUnit > TMessageReminder::Minutes && reminderUnit <= TMessageReminder::Years
               ? TimeUnit(reminderUnit + 1)
               : TimeUnit::Minutes;
}

}

class MessageReminders::ListCommands {
public:
    ListCommands(MessageReminders& owner, TPropertyCollection& commands, Selection& selection,
                 QWidget& window)
        : owner_(owner),
          selection_(selection),
          window_(window),
          runner_(*this, commands, kCommands),
          watcher_(selection.stateChanged.Watch([this] { runner_.UpdateEnabled(); })) {
        runner_.UpdateEnabled();
    }

private:
    // A reminder could not find a message of an opened file again.
    bool HasMessages(NameId) const {
        const TMailFolder* folder =
            owner_.context_.services.store.FindFolderByNumber(selection_.FocusedMessage().folder);
        return selection_.MessageCount() > 0 && !(folder && folder->IsTemporary());
    }

    void Remind(TProperty& command) {
        const std::vector<MessageId> messages = selection_.AwaitMessages();
        if (messages.empty()) return; // The list may have been closed meanwhile, and this object with it.
        std::map<std::uint32_t, std::string> paths;
        for (const MessageId id : messages)
            if (const auto [path, isNew] = paths.try_emplace(id.folder); isNew)
                if (const TMailFolder* folder = owner_.context_.services.store.FindFolderByNumber(id.folder))
                    path->second = folder->GetPath();
        const std::int64_t index = command.Id() == kQuery ? command.GetInt() : kAdvanced;
        const auto about = std::make_shared<Message>();
        msglist::VisitMessages(
            owner_.context_.services, window_, messages,
            [about, paths, focused = selection_.FocusedMessage()](MessageId id, const TMailMessage& message) {
                const TURLMsgID link = msglist::MakeMessageLink(message, paths.at(id.folder));
                about->link += link.GetURL() + "\r\n";
                if (id != focused) return;
                about->sender = link.from;
                about->recipients = link.to;
                about->subject = link.subject;
            },
            [&owner = owner_, &window = window_, about, index](bool isComplete) {
                if (isComplete && !about->link.empty()) owner.Remind(index, *about, window);
            });
    }

    static constexpr Command<ListCommands> kCommands[] = {
        {kQuery, &ListCommands::Remind, &ListCommands::HasMessages},
        {"RemindLaterAdvanced"_id, &ListCommands::Remind, &ListCommands::HasMessages}};

    MessageReminders& owner_;
    Selection& selection_;
    QWidget& window_;
    CommandRunner<ListCommands> runner_;
    EventWatcher watcher_;
};

MessageReminders::MessageReminders(OrganizerContext& context) : context_(context) {
    context.services.controller.Manager().AddDynamicProvider(kQuery, this);
}

MessageReminders::~MessageReminders() {
    context_.services.controller.Manager().RemoveDynamicProvider(kQuery);
}

std::shared_ptr<void> MessageReminders::Attach(TPropertyCollection& commands, Selection& selection,
                                               QWidget& window) {
    return std::make_shared<ListCommands>(*this, commands, selection, window);
}

void MessageReminders::Remind(std::int64_t index, const Message& about, QWidget& window) {
    const std::unique_ptr<TTimeAction> action = context_.classes.CreateActionByKind(ActionKind::OpenLink);
    action->Set(TTimeAction::kConfirmNotify, true);
    // The event editor contains the action and its settings.
    if (index != kAdvanced && !SetUpReminder(context_.services, *action, &window)) return;
    TTimeTemplate event = MakeReminder(index, *action, about);
    if (index == kAdvanced) return OpenEventEditor(context_, event);
    RunInBackground(
        context_.services.executor,
        [&events = context_.events, event](std::stop_token) mutable { return events.StoreEvent(event); },
        [owner = QPointer(&window)](const Status& stored) {
            if (owner) Succeeded(owner, stored);
        });
}

std::vector<DynamicItem> MessageReminders::Items(NameId) {
    std::vector<DynamicItem> items;
    for (const TMessageReminder& choice : choices_)
        items.push_back({.value = PropertyValue(items.size()), .caption = choice.GetCaption()});
    return items;
}

std::vector<std::string> MessageReminders::GetReminderCaptions() {
    std::vector<std::string> captions;
    for (const TMessageReminder& choice : choices_) captions.push_back(choice.GetCaption());
    return captions;
}

std::string MessageReminders::GetReminderCaption(std::int32_t index) {
    return std::size_t(index) < choices_.size() ? choices_[std::size_t(index)].GetCaption() : "";
}

TTimeTemplate MessageReminders::MakeReminder(std::int64_t index, const TTimeAction& action,
                                             const Message& message) const {
    using R = TMessageReminder;
    const EventTime now = context_.Now();
    const R* choice = std::size_t(index) < choices_.size() ? &choices_[std::size_t(index)] : nullptr;
    const EventTime due =
        choice ? AddTime(now, choice->Get(R::Delay), UnitOf(choice->Get(R::DelayUnit))) : now + days(1);

    TTimeTemplate event = MakeNewEvent(context_.events, due);
    const bool hasDetails = !(message.sender + message.recipients + message.subject).empty();
    event.Set(E::Description, hasDetails ? FormatText(Text::ThisIsAReminderAbout, message.sender,
                                                      message.recipients, message.subject)
                                         : GetLng(Text::ThisIsAReminderAboutMessage));
    event.Set(E::Notify, action.Get(TTimeAction::kConfirmNotify));
    event.Set(E::NotifyLead, 1);
    event.Set(E::NotifyLeadUnit, std::int32_t(TimeUnit::Seconds));
    event.Set(E::DurationUnit, std::int32_t(TimeUnit::Seconds));
    event.Set(E::ReportMissed, true);
    event.Set(E::MaxMissed, 1);
    event.Set(E::RunMissed, true);
    event.Set(E::Links, message.link);
    event.AddAction(action);
    if (!choice || !choice->Get(R::Repeats)) return event;

    // It repeats until the chosen time, which is the last occurrence if the interval leads there.
    const TimeUnit unit = UnitOf(choice->Get(R::IntervalUnit));
    event.Set(E::Recurring, true);
    event.Set(E::Interval, choice->Get(R::Interval));
    event.Set(E::Frequency, std::int32_t(unit));
    event.Set(E::WeekDays, 1 << (DayOfWeek(DayOf(now)) - 1));
    event.Set(E::StopMode, StopMode::AtDate);
    event.SetTime(E::StopDate, due + 1s);
    event.SetStart(AddTime(now, 1, unit));
    return event;
}

std::unique_ptr<TTimeAction> MessageReminders::MakeLinkAction(
    const filters::ReminderSettings& settings) const {
    std::unique_ptr<TTimeAction> action = context_.classes.CreateActionByKind(ActionKind::OpenLink);
    action->Set(TTimeAction::kConfirmNotify, true);
    action->Set(TOpenLinkAction::kFilter, true);
    action->Set(TOpenLinkAction::kReplied, TOpenLinkAction::Excluded);
    action->SetPropertiesText(settings.linkAction);
    return action;
}

Status MessageReminders::RemindLater(const filters::ReminderSettings& settings, const Message& message) {
    TTimeTemplate event = MakeReminder(settings.index, *MakeLinkAction(settings), message);
    return context_.events.StoreEvent(event);
}

Status MessageReminders::CreateEvent(const filters::EventSettings& settings, const Message& message) {
    TTimeTemplate event;
    if (!settings.event.empty() && !event.FromBytes(settings.event))
        return Error(ErrorKind::Damaged, GetLng(NamedText::SchRuleEventDamaged));
    event.Remove(E::UniqueId.number);
    event.Set(E::RelativeStart, false);
    for (const E::String& text : {E::Ident, E::Description}) event.Set(text, message.expand(event.Get(text)));
    event.Set(E::Links, message.link);

    const auto unit = TimeUnit(event.Get(E::StartInUnit) & 0x7F);
    EventTime start = AddTime(context_.Now(), event.Get(E::StartIn), unit);
    if (const auto at = event.GetTime(E::StartAt);
        at && unit >= TimeUnit::Days && event.Get(E::StartAtEnabled))
        start = DayOf(start) + TimeOfDay(*at);
    // A daily event keeps a time of day that was chosen for it.
    const bool followsStart =
        TimeOfDay(event.GetTime(E::DailyTime).value_or(event.GetStart())) == TimeOfDay(event.GetStart());
    followsStart ? event.SetStart(start) : event.SetTime(E::Start, start);
    return context_.events.StoreEvent(event);
}

bool MessageReminders::EditReminderLink(QWidget* owner, TUser&, filters::ReminderSettings& settings) {
    const std::unique_ptr<TTimeAction> action = MakeLinkAction(settings);
    if (!SetUpReminder(context_.services, *action, owner)) return false;
    settings.linkAction = action->GetPropertiesText();
    return true;
}

bool MessageReminders::EditEvent(QWidget* owner, TUser&, filters::EventSettings& settings) {
    TTimeTemplate event;
    if (settings.event.empty() || !event.FromBytes(settings.event))
        event = MakeNewEvent(context_.events, context_.Now());
    event.Set(E::RelativeStart, true);
    TEventEdit editor(context_, event, owner);
    if (!editor.Run()) return false;
    settings.event = editor.BuildEvent().ToBytes();
    return true;
}

}
