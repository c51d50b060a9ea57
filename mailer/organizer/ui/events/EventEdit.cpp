#include "organizer/ui/events/EventEdit.h"

#include <QApplication>
#include <QBoxLayout>
#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QTabWidget>
#include <QTreeWidget>
#include <algorithm>

#include "core/Log.h"
#include "core/Unicode.h"
#include "organizer/ui/Controls.h"
#include "organizer/ui/events/ActionPanel.h"
#include "organizer/ui/events/CategoryPanel.h"
#include "organizer/ui/events/Choices.h"
#include "organizer/ui/events/LinkPanels.h"
#include "organizer/ui/events/TimeFramer.h"
#include "settings/preferences/PageSection.h"
#include "ui/base/Lng.h"
#include "ui/controls/WindowInput.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/RunningDialogs.h"
#include "ui/pages/Rows.h"
#include "ui/widgets/WheelGuard.h"

namespace mailer::organizer {

namespace {

using namespace rows;
namespace E = EventProperty;

constexpr std::int32_t kLargest = 1'000'000'000;
constexpr TextId kPriorities[] = {NamedText::SchHighest, NamedText::SchHigh, NamedText::SchNormal,
                                  NamedText::SchLow, NamedText::SchLowest};
constexpr std::int32_t kPriorityValues[] = {2, 1, 0, -1, -2};

constexpr PageRow kGeneral[] = {
    Bound(PageRow::Memo, "eName", NamedText::SchDescription, E::Description),
    Combo("cbPriority", NamedText::SchPriority, E::Priority, kPriorities, kPriorityValues),
    Plain(PageRow::Time, "dtStartTime", NamedText::SchStart),
    Number("eStartIn", NamedText::SchStartIn, E::StartIn, {1, kLargest}),
    SameLine(Combo("cbStartInType", {}, E::StartInUnit, kUnitNames)),
    SameLine(Check("cbStartAtEnabled", NamedText::SchStartAt, E::StartAtEnabled)),
    Beside("cbStartAtEnabled", Plain(PageRow::Time, "dtAfter")),
    Number("eDuration", NamedText::SchDuration, E::Duration, {1, kLargest}),
    SameLine(Combo("cbDurationTime", {}, E::DurationUnit, kUnitNames)),
    Check("cbNotify", NamedText::SchNotify, E::Notify),
    Beside("cbNotify", Number("eNotifyTime", {}, E::NotifyLead, {0, 86'400})),
    Beside("cbNotify", Combo("cbNotifyTime", {}, E::NotifyLeadUnit, UnitsUpTo(TimeUnit::Days))),
    Beside("cbNotify", Plain(PageRow::Note, "lbNotifyPostfix", NamedText::SchBeforeStart)),
    Under("cbNotify", Button("bEditNotification", NamedText::SchEditNotification)),
    Check("cbNotifyPast", NamedText::SchNotifyPast, E::ReportMissed),
    Beside("cbNotifyPast",
           Number("ePastCount", {}, E::MaxMissed, {1, TTaskWatcher::kMaxMissed}, NamedText::SchMissedEvents)),
    Under("cbNotifyPast", Check("cbExecPast", NamedText::SchExecutePast, E::RunMissed)),
    CheckNot("cbEnabled", NamedText::SchEnabled, E::Disabled),
};

constexpr PageRow kNotification[] = {
    Check("cbSound", NamedText::SchPlaySound, E::PlaySound),
    Beside("cbSound", {.kind = PageRow::File,
                       .name = "eFile",
                       .property = PropertyInfo(E::SoundFile),
                       .filter = Text::WAVFilesWavAllFiles}),
    Check("cbSpeaker", NamedText::SchSpeaker, E::UseSpeaker),
    Check("cbSignalPeriod", NamedText::SchRepeatSignal, E::RepeatSignal),
    Beside("cbSignalPeriod", Number("eTime", {}, E::SignalPeriod, {1, 8'640})),
    Beside("cbSignalPeriod", Combo("cbTime", {}, E::SignalPeriodUnit, UnitsUpTo(TimeUnit::Hours))),
    Check("cbActivate", NamedText::SchActivate, E::Activate),
    Plain(PageRow::Check, "cbDefault", NamedText::SchUseAsDefault),
};

constexpr PageRow kAccess[] = {
    Heading("lAccess", NamedText::SchAvailableFor),
    Radio("rbAccessAll", NamedText::SchAllAccounts, E::Access, AccessMode::All),
    Radio("rbAccessAdmin", NamedText::SchAdministrators, E::Access, AccessMode::Administrators),
    Radio("rbAccessSpec", NamedText::SchAccountsBelow, E::Access, AccessMode::Listed),
    Under("rbAccessSpec", Plain(PageRow::Custom, "pnAccess")),
};
enum AccessColumn { kRunColumn = 1, kEditColumn };

// Gives every property a value that its control can show.
TTimeTemplate WithDefaults(TTimeTemplate event) {
    const auto preset = [&event](const auto& property, auto value) {
        if (!event.HasProperty(property.number)) event.Set(property, value);
    };
    const auto limit = [&event](const E::Integer& property, std::int32_t low, std::int32_t high,
                                std::int32_t other) {
        if (event.Get(property) < low || event.Get(property) > high) event.Set(property, other);
    };
    if (!event.HasProperty(E::Duration.number)) preset(E::DurationUnit, std::int32_t(TimeUnit::Hours));
    if (!event.HasProperty(E::StartIn.number)) preset(E::StartInUnit, std::int32_t(TimeUnit::Hours));
    if (!event.HasProperty(E::DailyStep.number)) preset(E::DailyStepUnit, std::int32_t(TimeUnit::Hours));
    if (!event.Get(E::Notify)) {
        preset(E::NotifyLead, 1);
        preset(E::NotifyLeadUnit, std::int32_t(TimeUnit::Minutes));
    }
    if (!event.Get(E::Recurring)) {
        preset(E::Frequency, std::int32_t(TimeUnit::Days));
        preset(E::MonthlyMode, Pattern::MonthDay);
        preset(E::YearlyMode, Pattern::YearDate);
    }
    if (event.Get(E::TimeRule) != TimeRule::Masks) {
        preset(E::HourMask, "*");
        preset(E::MinuteMask, "0");
        preset(E::SecondMask, "0");
    }
    const std::chrono::year_month_day start(DayOf(event.GetStart()));
    preset(E::YearlyDateMonth, int(unsigned(start.month())) - 1);
    for (const E::Integer& day : {E::MonthlyDay, E::YearlyDateDay})
        limit(day, 1, 31, int(unsigned(start.day())));
    for (const E::Integer& amount :
         {E::Duration, E::StartIn, E::DailyStep, E::Interval, E::YearlyDay, E::MaxMissed, E::SignalPeriod})
        limit(amount, 1, kLargest, 1);
    limit(E::StopCount, 1, kLargest, 10);
    limit(E::MonthlyMode, Pattern::MonthDay, Pattern::MonthlyFrame, Pattern::MonthlyFrame);
    limit(E::YearlyMode, Pattern::YearDate, Pattern::YearlyFrame, Pattern::YearlyFrame);
    limit(E::HourRule, 0, HourRule::List, 0);
    limit(E::DayRule, 0, DayRule::List, 0);
    limit(E::WeekRule, 0, WeekRule::OfYear, 0);
    limit(E::TimeRule, 0, TimeRule::Masks, 0);
    limit(E::MonthRule, 0, 1, 1);
    return event;
}

QWidget* MakePage(const char* name, std::initializer_list<QWidget*> parts) {
    auto* page = new QWidget;
    page->setObjectName(name);
    auto* column = new QVBoxLayout(page);
    for (QWidget* part : parts) column->addWidget(part);
    return page;
}

bool IsSameUser(const AccessEntry& a, const AccessEntry& b) {
    return a.isGroup == b.isGroup && FoldCase(a.name) == FoldCase(b.name);
}

}

TEventEdit::TEventEdit(OrganizerContext& context, TTimeTemplate event, QWidget* owner)
    : OkCancelDialog(owner, "EventEdit", Lng(NamedText::SchEditEvent)),
      context_(context),
      original_(std::move(event)),
      event_(WithDefaults(original_)),
      book_(new QTabWidget),
      general_(new SettingsPage("tsGeneral", kGeneral, context.services.secrets)),
      recurrence_(context),
      frame_(new TTimeFramer(context)),
      startActions_(new ActionPanel(context, ActionTime::Start)),
      endActions_(new ActionPanel(context, ActionTime::End)),
      documents_(new LinkPanel(context.services, LinkPanel::Kind::Documents)),
      persons_(new LinkPanel(context.services, LinkPanel::Kind::Persons)),
      categories_(new CategoryPanel(context)),
      shownStart_(event_.GetStart()) {
    BuildGeneralPage();
    recurrence_.Load(event_);
    frame_->LoadFromEvent(event_);
    if (!event_.Get(E::Recurring))
        frame_->FollowStart(event_.GetTime(E::DailyTime).value_or(shownStart_), shownStart_);
    startActions_->SetActions(event_.GetActions(ActionTime::Start));
    endActions_->SetActions(event_.GetActions(ActionTime::End));
    documents_->SetLinks(event_.Get(E::Links));
    persons_->SetLinks(event_.Get(E::Persons));
    categories_->Load(event_);

    advanced_ = MakePage("tsAdvanced", {new QLabel(Lng(NamedText::SchFrameRules)), frame_});
    book_->setObjectName("Book");
    book_->addTab(general_, Lng(NamedText::SchGeneral));
    book_->addTab(MakePage("tsActions", {startActions_, endActions_}), Lng(NamedText::SchActions));
    book_->addTab(&recurrence_.page, Lng(NamedText::SchRecurrence));
    book_->addTab(advanced_, Lng(NamedText::SchAdvanced));
    book_->addTab(MakePage("tsLinks", {documents_, persons_}), Lng(NamedText::SchLinks));
    book_->addTab(MakePage("tsCategory", {categories_}), Lng(NamedText::SchCategories));
    if (context.user.isControlled) BuildAccessPage();
    Add(book_, 1);

    const bool isPrototype = event_.Get(E::RelativeStart);
    if (!isPrototype) AddButton("bApply", Lng(NamedText::SchApply), [this] { Apply(); });
    canAccept = [this, isPrototype] { return Check() && (isPrototype || Apply()); };
    unsavedQuestion = [this] {
        return BuildEvent().SameProperties(stored_) ? QString() : Lng(NamedText::SchAskSaveEvent);
    };
    for (const SettingsPage* page : {general_, &recurrence_.page})
        connect(page, &SettingsPage::Changed, this, &TEventEdit::Update);
    deletion_ = context.eventDeleted.Watch([this](const EventPtr& event) {
        if (event->StorageId() == EventId()) reject();
    });
    Update();
    KeepWheelFromControls(*this);
    preferences::SetTabOrderByLayout(*this);
    resize(660, 480);
    general_->Get<QWidget>("eName").setFocus();
    stored_ = BuildEvent();
}

// The pages must not report changes to a half-destroyed editor.
TEventEdit::~TEventEdit() { delete book_; }

void TEventEdit::BuildGeneralPage() {
    AddDateField(*general_, "dtStartTime", "dtStart");
    general_->Fill(event_);
    ShowTime(*general_, "dtStartTime", shownStart_);
    ShowTime(*general_, "dtAfter", event_.GetTime(E::StartAt).value_or(EventTime(context_.week.workStart)));
    general_->SetShown("dtStartTime", !event_.Get(E::RelativeStart));
    general_->SetShown("eStartIn", event_.Get(E::RelativeStart));
    OnClick(*general_, "bEditNotification", [this] { EditNotification(); });
}

void TEventEdit::BuildAccessPage() {
    access_ = new SettingsPage("tsAccess", kAccess, context_.services.secrets);
    access_->Fill(event_);
    for (const char* name : {"rbAccessAll", "rbAccessAdmin"})
        access_->SetEnabled(name, context_.user.isAdministrator);
    const bool isRestricted = !context_.user.isAdministrator;
    // A user's own event is for that user, who would otherwise lose it on saving.
    const bool becomesOwn = isRestricted && event_.Get(E::Access) != AccessMode::Listed;
    if (isRestricted) access_->Get<QRadioButton>("rbAccessSpec").setChecked(true);

    QTreeWidget* list =
        MakeList("lvAccess", {NamedText::SchAccountOrGroup, NamedText::SchExecute, NamedText::SchEdit});
    AddTo(*access_, "pnAccess", list, "lvAccess");
    const std::vector<AccessEntry> stored = event_.GetAccessList();
    users_ = context_.listUsers();
    for (const AccessEntry& user : users_) {
        const TextId role = user.isGroup   ? NamedText::SchGroup
                            : user.mayEdit ? NamedText::SchAdministrator
                                           : NamedText::SchUser;
        auto* item =
            new QTreeWidgetItem(list, {QString::fromStdString(user.name + "  (" + GetLng(role) + ")")});
        const auto found = std::ranges::find_if(stored, std::bind_front(IsSameUser, user));
        const AccessEntry rights = found == stored.end() ? AccessEntry{} : *found;
        item->setCheckState(kRunColumn, becomesOwn || rights.mayRun ? Qt::Checked : Qt::Unchecked);
        item->setCheckState(kEditColumn,
                            becomesOwn || rights.mayEdit || user.mayEdit ? Qt::Checked : Qt::Unchecked);
    }
    book_->addTab(access_, Lng(NamedText::SchAccess));
}

// Users that the list does not show keep their rights.
void TEventEdit::StoreAccess(TTimeTemplate& event) const {
    access_->Store(event);
    std::vector<AccessEntry> entries = event.GetAccessList();
    const auto& list = access_->Get<QTreeWidget>("lvAccess");
    for (int row = 0; row < list.topLevelItemCount(); ++row) {
        AccessEntry user = users_[std::size_t(row)];
        user.mayRun = list.topLevelItem(row)->checkState(kRunColumn) == Qt::Checked;
        user.mayEdit = list.topLevelItem(row)->checkState(kEditColumn) == Qt::Checked;
        std::erase_if(entries, std::bind_front(IsSameUser, user));
        entries.push_back(user);
    }
    if (event.Get(E::Access) != AccessMode::Listed) entries.clear();
    event.SetAccessList(entries);
}

void TEventEdit::Update() {
    book_->setTabVisible(book_->indexOf(advanced_), recurrence_.UsesTimeFrame());
    frame_->ShowTimePage(recurrence_.GetFrequency() >= TimeUnit::Days);
    general_->SetEnabled(
        "cbStartAtEnabled",
        TimeUnit(general_->Get<QComboBox>("cbStartInType").currentIndex()) >= TimeUnit::Days);
    const EventTime start = ReadTime(*general_, "dtStartTime"), before = std::exchange(shownStart_, start);
    if (start == before) return recurrence_.NoteStart(start);
    frame_->FollowStart(before, start);
    recurrence_.FollowStart(start);
}

void TEventEdit::EditNotification() {
    OkCancelDialog dialog(this, "NotificationSetup", Lng(NamedText::SchNotificationCaption));
    auto* page = new SettingsPage("Page", kNotification, context_.services.secrets);
    page->Fill(event_);
    dialog.Add(page);
    if (!dialog.Run()) return;
    page->Store(event_);
    if (const std::filesystem::path sound = event_.Get(E::SoundFile);
        sound.parent_path() / "" == context_.services.dataFolder / "")
        event_.Set(E::SoundFile, sound.filename().string());
    if (page->Get<QCheckBox>("cbDefault").isChecked())
        Succeeded(this, context_.events.SetDefaultNotificationTemplate(event_));
}

TTimeTemplate TEventEdit::BuildEvent() const {
    TTimeTemplate event = event_;
    general_->Store(event);
    event.SetTime(E::Start, ReadTime(*general_, "dtStartTime"));
    if (event.Get(E::RelativeStart)) {
        event.SetTime(E::StartAt, ReadTime(*general_, "dtAfter"));
        if (TimeUnit(event.Get(E::StartInUnit)) < TimeUnit::Days) event.Set(E::StartAtEnabled, false);
    }
    recurrence_.Store(event);
    frame_->StoreToEvent(event);
    event.SetActions(ActionTime::Start, startActions_->GetActions());
    event.SetActions(ActionTime::End, endActions_->GetActions());
    event.Set(E::Links, documents_->GetLinks());
    event.Set(E::Persons, persons_->GetLinks());
    categories_->Store(event);
    if (access_) StoreAccess(event);
    return event;
}

bool TEventEdit::Check() {
    const auto refuse = [this](SettingsPage& page, const char* control, TextId reason) {
        book_->setCurrentWidget(&page);
        page.Get<QWidget>(control).setFocus();
        ShowMessage(this, Lng(reason), PromptIcon::Error);
        return false;
    };
    const TTimeTemplate event = BuildEvent();
    if (event.Get(E::Recurring) && TimeUnit(event.Get(E::Frequency)) == TimeUnit::Weeks &&
        event.Get(E::WeeklyMode) == Pattern::WeekDays && event.Get(E::WeekDays) == 0)
        return refuse(recurrence_.page, "clbWeekDays", NamedText::SchNoWeekDays);
    if (const auto step = event.GetRepeatStep();
        step && event.GetStart() + *step < event.GetEndOf(event.GetStart()))
        return refuse(*general_, "eDuration", NamedText::SchDurationTooLong);
    return true;
}

// While the editor is open, an account or folder that the event names may be renamed, or another window may
// change the event. Such changes are kept where the user has changed nothing here.
void TEventEdit::FollowStored(TTimeTemplate& edited) const {
    const EventPtr present = context_.events.FindEvent(EventId());
    if (!present) return;
    const auto isSame = [](const TDataContainer& one, const TDataContainer& other, std::uint32_t id) {
        const TDataContainer::Value *value = one.Find(id), *otherValue = other.Find(id);
        return value && otherValue ? *value == *otherValue : value == otherValue;
    };
    for (const TTimeTemplate* event : {&original_, present.get()})
        for (const auto& [id, ignored] : event->Entries()) {
            if (isSame(*present, original_, id) || !isSame(edited, stored_, id)) continue;
            const TDataContainer::Value* value = present->Find(id);
            value ? edited.SetValue(id, *value) : edited.Remove(id);
        }
}

Status TEventEdit::Store(const TTimeTemplate& edited) {
    TTimeTemplate event = edited;
    FollowStored(event);
    if (const Status stored = context_.events.StoreEvent(event); !stored) return stored;
    event.AssignProperties(edited); // The controls still show this.
    original_ = event;
    event_ = std::move(event); // The next call must not add it again.
    stored_ = BuildEvent();
    return {};
}

bool TEventEdit::Apply() { return Succeeded(this, Store(BuildEvent())); }

bool TEventEdit::PrepareExit(bool mayAsk) {
    TTimeTemplate event = BuildEvent();
    // The owner of a prototype stores it.
    if (event_.Get(E::RelativeStart) || event.SameProperties(stored_)) return true;
    if (!mayAsk) {
        const Status stored = Store(event);
        if (!stored)
            TellUser(FormatText(NamedText::SchEventNotStored, event.GetTitle(), stored.error().text));
        return bool(stored);
    }
    raise();
    activateWindow();
    const Answer answer = ShowConfirmation(this, {.text = GetLng(NamedText::SchAskSaveEvent),
                                                  .buttons = Buttons::YesNoCancel,
                                                  .icon = PromptIcon::Question,
                                                  .preset = Answer::Yes});
    if (answer == Answer::Yes) return Check() && Apply();
    // The exit ends with a call that saves without asking.
    if (answer == Answer::No) stored_ = std::move(event);
    return answer == Answer::No;
}

void OpenEventEditor(OrganizerContext& context, const TTimeTemplate& event) {
    TEventEdit* editor = nullptr;
    for (QWidget* window : QApplication::topLevelWidgets())
        if (auto* open = dynamic_cast<TEventEdit*>(window); open && open->isVisible() &&
                                                            event.StorageId() != TStoredDC::kNotStored &&
                                                            open->EventId() == event.StorageId())
            editor = open;
    if (!editor) {
        // A window without an owner takes no input while another one is modal.
        editor = new TEventEdit(context, event, QApplication::activeModalWidget());
        // It closes at once if its event is deleted, but must outlive its own dialogs.
        QObject::connect(editor, &QDialog::finished, editor,
                         [editor] { WhenNoDialogRuns(*editor, [editor] { editor->deleteLater(); }); });
        KeepInFront(*editor);
        context.Adopt(editor);
        if (QWidget* opener = QApplication::activeWindow(); opener && opener->windowType() == Qt::Tool)
            QObject::connect(editor, &QDialog::finished, opener, [opener] { TakeFocusBack(*opener); });
    }
    editor->show();
    editor->raise();
    editor->activateWindow();
}

TTimeTemplate MakeNewEvent(TEventList& events, EventTime start) {
    TTimeTemplate event;
    CopyNotification(events.GetDefaultNotificationTemplate(), event);
    event.SetStart(start);
    event.Set(E::Duration, 1);
    event.Set(E::DurationUnit, std::int32_t(TimeUnit::Hours));
    return event;
}

}
