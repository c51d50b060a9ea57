#include "organizer/ui/feature/MessageReminders.h"

#include "message/text/Url.h"
#include "msglist/model/MessageLink.h"
#include "organizer/actions/MailboxActions.h"
#include "organizer/ui/Controls.h"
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

    Message DescribeSelection() const {
        Message about;
        for (const MessageId id : selection_.Messages()) {
            const TMailFolder* folder = owner_.context_.services.store.FindFolderByNumber(id.folder);
            const Ref<TMailMessage> message =
                folder ? folder->Handle()->OpenBase()->GetMessage(id.number).ValueOr(nullptr) : nullptr;
            if (!message) continue;
            const TURLMsgID link = msglist::MakeMessageLink(*message, *folder);
            about.link += link.GetURL() + "\r\n";
            if (id != selection_.FocusedMessage()) continue;
            about.sender = link.from;
            about.recipients = link.to;
            about.subject = link.subject;
        }
        return about;
    }

    void Remind(TProperty& command) {
        OrganizerContext& context = owner_.context_;
        const bool isAdvanced = command.Id() != kQuery;
        const std::int64_t index = isAdvanced ? -1 : command.GetInt();
        const Message about = DescribeSelection();
        const std::unique_ptr<TTimeAction> action = context.classes.CreateActionByKind(ActionKind::OpenLink);
        action->Set(TTimeAction::kConfirmNotify, true);
        if (about.link.empty() || !context.Setup(*action, &window_)) return;
        TTimeTemplate event = owner_.MakeReminder(index, *action, about);
        if (isAdvanced)
            OpenEventEditor(context, event);
        else
            Succeeded(&window_, context.events.StoreEvent(event));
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

std::vector<std::string> MessageReminders::GetPrograms(const filters::EventSettings& settings) {
    TTimeTemplate event;
    return event.FromBytes(settings.event) ? ProgramsOf(event, context_.classes) : std::vector<std::string>();
}

bool MessageReminders::EditReminderLink(QWidget* owner, TUser&, filters::ReminderSettings& settings) {
    const std::unique_ptr<TTimeAction> action = MakeLinkAction(settings);
    if (!context_.Setup(*action, owner)) return false;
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
