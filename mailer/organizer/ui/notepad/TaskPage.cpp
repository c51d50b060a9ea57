/*
 * Shows the tasks of a list chosen in the tree or of days chosen in the calendar, with the details
 * of the selected event below. Both choices set list_ and call Refresh(), which fills the model,
 * restores the selection and ends in ShowEventDetails(); that fills the tabs and updates which
 * commands are enabled. The commands change the event list and leave the view alone; the page
 * refreshes when eventsChanged is notified. Since dialogs can stay open while events change,
 * commands keep an event's id and look it up again when they write.
 */
#include "organizer/ui/notepad/TaskPage.h"

#include <QBoxLayout>
#include <QEvent>
#include <QHeaderView>
#include <QLabel>
#include <QPlainTextEdit>
#include <QScrollBar>
#include <QSplitter>
#include <QTabWidget>
#include <QTreeWidget>

#include "core/LocalTime.h"
#include "core/OneLine.h"
#include "core/platform/RequestQueue.h"
#include "organizer/TimeUtil.h"
#include "organizer/ui/Controls.h"
#include "organizer/ui/events/ActionPanel.h"
#include "organizer/ui/events/EventEdit.h"
#include "organizer/ui/events/LinkPanels.h"
#include "organizer/ui/events/TextNames.h"
#include "organizer/ui/notepad/MonthCalendar.h"
#include "organizer/ui/notepad/TextNames.h"
#include "settings/preferences/PageSection.h"
#include "store/config/ConfigDB.h"
#include "store/folders/MailFolder.h"
#include "ui/base/Lng.h"
#include "ui/base/TextMemo.h"
#include "ui/shell/AddressWindows.h"
#include "ui/shell/OpenLink.h"
#include "ui/shell/Preferences.h"

namespace mailer::organizer {

using namespace std::chrono;
namespace E = EventProperty;

namespace {

using Kind = TPlantTaskList::Kind;
constexpr NameId kKindsQuery = "EventActions"_id;
// kListRole has two uses: in the tree it holds an index into kLists, in the list of actions an
// ActionTime. kIndexRole holds the action's position within its own start or end list.
constexpr int kListRole = Qt::UserRole, kIndexRole = Qt::UserRole + 1;

// In the order of the tree. A list of important tasks is below the list before it.
constexpr struct {
    Kind kind;
    bool onlyImportant;
    TextId label, title;
} kLists[] = {
    {Kind::All, false, NamedText::PadAll, NamedText::PadAllTitle},
    {Kind::Today, false, NamedText::PadToday, NamedText::PadTodayTitle},
    {Kind::Today, true, NamedText::PadImportant, NamedText::PadTodayImportant},
    {Kind::Current, false, NamedText::PadCurrent, NamedText::PadCurrentTitle},
    {Kind::Tomorrow, false, NamedText::PadTomorrow, NamedText::PadTomorrowTitle},
    {Kind::Tomorrow, true, NamedText::PadImportant, NamedText::PadTomorrowImportant},
    {Kind::ThisWeek, false, NamedText::PadWeek, NamedText::PadWeekTitle},
    {Kind::ThisWeek, true, NamedText::PadImportant, NamedText::PadWeekImportant},
    {Kind::Repeating, false, NamedText::PadRepeating, NamedText::PadRepeating},
};

bool IsBackupEvent(Services& services, TEventList::Id id) {
    return TEventList::Id(services.config.Single<TMiscOptions>().Get(TMiscOptions::kBackupEvent)) == id;
}

// `growing` is the position, 0 or 1, of the widget that takes extra space; the other keeps its
// size. The splitter owns both widgets and needs a parent from the caller.
QSplitter* Split(Qt::Orientation orientation, QWidget* first, QWidget* second, int growing) {
    auto* splitter = new QSplitter(orientation);
    splitter->addWidget(first);
    splitter->addWidget(second);
    splitter->setStretchFactor(growing, 1);
    splitter->setChildrenCollapsible(false);
    return splitter;
}

}

// The last function of an entry tells when the command is enabled. Most handlers ask it again
// before they use the selection, and those shared by two commands tell them apart by id.
const Command<TaskPage> TaskPage::kCommands[] = {
    {"NewTask"_id, &TaskPage::NewTask, &TaskPage::IsShown},
    {"EditTask"_id, &TaskPage::EditTask, &TaskPage::MayEdit},
    {"DeleteEvent"_id, &TaskPage::DeleteEvent, &TaskPage::MayEdit},
    {"RunTask"_id, &TaskPage::RunTask, &TaskPage::MayRun},
    {"ScheduleActive"_id, &TaskPage::SetActive, &TaskPage::MayEdit},
    {"StartEventActions"_id, &TaskPage::AddAction, &TaskPage::MayEdit},
    {"EndEventActions"_id, &TaskPage::AddAction, &TaskPage::MayEdit},
    {"EditAct"_id, &TaskPage::ChangeAction, &TaskPage::HasAction},
    {"DelAct"_id, &TaskPage::ChangeAction, &TaskPage::HasAction},
};

TaskPage::TaskPage(OrganizerContext& context, TPropertyCollection& commands)
    : context_(context),
      commands_(commands),
      model_(new TaskModel(context, this)),
      tree_(preferences::MakeTree("tvTree", NamedText::PadAll)),
      calendar_(new TDimCalenar(DayOf(context.Now()))),
      title_(new QLabel),
      tasks_(new QTreeView),
      empty_(new QLabel(Lng(NamedText::PadNoTasks))),
      details_(new QTabWidget),
      text_(new TextMemo),
      actions_(
          MakeList("lvActions", {NamedText::PadStartTime, NamedText::PadActionName, NamedText::PadInfo})),
      links_(MakeList("lvLinks", {NamedText::PadLink, NamedText::PadInfo})),
      values_(MakeList("lvValues", {NamedText::SchName, NamedText::PadValue})),
      runner_(*this, commands, kCommands),
      watcher_(context.eventsChanged.Watch([this] { RefreshInPlace(); })) {
    setObjectName("tsScheduler");
    commands.AddDynamicProvider(kKindsQuery, this);
    calendar_->setObjectName("dmcDate");
    calendar_->setAccessibleName(Lng(NamedText::PadCalendar));
    calendar_->setMinimumSize(calendar_->sizeHint());
    calendar_->onClick = [this] { ChooseDays(); };
    QFont bold = font();
    bold.setBold(true);
    title_->setObjectName("pnTop");
    title_->setFont(bold);
    title_->setMargin(6);

    tasks_->setObjectName("lvTasks");
    tasks_->setAccessibleName(Lng(NamedText::PadAll));
    tasks_->setModel(model_);
    // The view does not take ownership; the delegate still belongs to the tree.
    tasks_->setItemDelegate(tree_->itemDelegate());
    tasks_->setRootIsDecorated(false);
    // The view measures one row and uses its height for all. This holds because the model puts
    // each description on a single line.
    tasks_->setUniformRowHeights(true);
    tasks_->setAllColumnsShowFocus(true);
    tasks_->installEventFilter(this);
    // The longest texts fit, and the description takes the rest.
    const std::string sample = FormatEventTime({}, EventDay(year(2026) / December / 30) + hours(20));
    const int time = fontMetrics().horizontalAdvance(QString::fromStdString(sample) + "__");
    QHeaderView& header = *tasks_->header();
    header.setStretchLastSection(false);
    // Columns 1 and 4, importance and recurrence, get the width of their headers; 2, 3, 5 and 6
    // hold times. These numbers follow kColumns in the model.
    for (int column = 1; column < header.count(); ++column)
        header.resizeSection(column, column == 1 || column == 4 ? header.sectionSizeHint(column) : time);
    // Keeps the stretched description at least as wide as its own header, however narrow the page
    // becomes.
    header.setMinimumSectionSize(header.sectionSizeHint(0));
    header.setSectionResizeMode(0, QHeaderView::Stretch);
    empty_->setAlignment(Qt::AlignCenter);
    empty_->setEnabled(false);
    (new QVBoxLayout(tasks_->viewport()))->addWidget(empty_);
    // The label lies on top of the viewport, so clicks have to pass through it to the list.
    empty_->setAttribute(Qt::WA_TransparentForMouseEvents);
    // setModel() creates the selection model, so this connection must come after it and would be
    // lost with another model.
    connect(tasks_->selectionModel(), &QItemSelectionModel::selectionChanged, this,
            &TaskPage::ShowEventDetails);
    // Fires the command instead of calling EditTask(), so a double click takes the same way as the
    // menu entry.
    connect(tasks_, &QTreeView::doubleClicked, this,
            [this] { commands_.FindProperty("EditTask"_id)->Fire(); });

    auto* list = new QWidget;
    auto* column = new QVBoxLayout(list);
    column->setContentsMargins({});
    column->setSpacing(0);
    column->addWidget(title_);
    column->addWidget(tasks_, 1);
    BuildDetails();
    auto* page = new QVBoxLayout(this);
    page->setContentsMargins({});
    // The tree grows above the calendar, the task list grows above the details, and the right side
    // takes the extra width.
    QSplitter* panes = Split(Qt::Horizontal, Split(Qt::Vertical, tree_, calendar_, 0),
                             Split(Qt::Vertical, list, details_, 0), 1);
    panes->setSizes({calendar_->sizeHint().width(), 1000});
    auto* dock = new QWidget;
    dock->setObjectName("ShedulerDock");
    page->setSpacing(0);
    page->addWidget(dock);
    page->addWidget(panes, 1);
    setFocusProxy(tree_);

    // Refresh() starts the timer anew each time with the time left until midnight, so it fires
    // once. A coarse Qt timer may be off by 5 percent, which over a whole day is more than an
    // hour.
    midnight_.setSingleShot(true);
    midnight_.setTimerType(Qt::PreciseTimer);
    connect(&midnight_, &QTimer::timeout, this, &TaskPage::Refresh);
    // Comes last, because selecting the first list runs ChooseList(), which uses the title, the
    // calendar and the model.
    BuildTree();
}

TaskPage::~TaskPage() {
    commands_.RemoveDynamicProvider(kKindsQuery);
    // The child widgets are deleted by the base class, after this class's members are gone.
    // Signals they send while being destroyed must no longer reach the page.
    for (QObject* child : findChildren<QObject*>()) child->disconnect(this);
}

void TaskPage::BuildTree() {
    QTreeWidgetItem* previous = nullptr;
    for (int index = 0; const auto& list : kLists) {
        // The first list becomes the only top item. An important list goes below the list just
        // added, the others below the top item: Today is under All, its important tasks under
        // Today, and Current under All again.
        QTreeWidgetItem* parent = !previous            ? tree_->invisibleRootItem()
                                  : list.onlyImportant ? previous
                                                       : tree_->topLevelItem(0);
        previous = new QTreeWidgetItem(parent, {Lng(list.label)});
        // The index is stored rather than the kind, because a kind can occur twice, with and
        // without onlyImportant.
        previous->setData(0, kListRole, index++);
    }
    tree_->topLevelItem(0)->setExpanded(true);
    connect(tree_, &QTreeWidget::currentItemChanged, this, &TaskPage::ChooseList);
    // A click on the current list drops the days that were chosen in the calendar.
    connect(tree_, &QTreeWidget::itemClicked, this, &TaskPage::ChooseList);
    // The signals are already connected, so this also makes the first list the current one.
    tree_->setCurrentItem(tree_->topLevelItem(0));
}

void TaskPage::BuildDetails() {
    details_->setObjectName("EventBook");
    text_->setObjectName("eEventText");
    text_->setReadOnly(true);
    text_->setAccessibleName(Lng(NamedText::PadEvent));
    details_->addTab(text_, Lng(NamedText::PadEvent));
    details_->addTab(actions_, Lng(NamedText::SchActions));
    details_->addTab(links_, Lng(NamedText::SchLinks));
    details_->addTab(values_, Lng(NamedText::PadMiscellaneous));
    details_->hide();
    actions_->setColumnWidth(0, fontMetrics().averageCharWidth() * 18);
    actions_->setColumnWidth(1, fontMetrics().averageCharWidth() * 30);
    connect(actions_, &QTreeWidget::itemSelectionChanged, this, [this] { runner_.UpdateEnabled(); });
    // Queued, so that the tree has finished with the double click before the command opens a
    // dialog or the rows are replaced.
    connect(
        actions_, &QTreeWidget::doubleClicked, this, [this] { commands_.FindProperty("EditAct"_id)->Fire(); },
        Qt::QueuedConnection);
    links_->setUniformRowHeights(true); // Otherwise every row is measured.
    connect(links_, &QTreeWidget::activated, this, &TaskPage::OpenSelectedLink, Qt::QueuedConnection);
}

void TaskPage::ChooseList() {
    if (!tree_->currentItem()) return;
    const auto& chosen = kLists[tree_->currentItem()->data(0, kListRole).toInt()];
    list_ = {chosen.kind, chosen.onlyImportant};
    title_->setText(Lng(chosen.title));
    const EventTime now = context_.Now();
    // A list without a range of days, for which GetRange() returns nothing, marks just today.
    calendar_->SetSelection(list_.GetRange(now, context_.week).value_or(DayRange{DayOf(now), DayOf(now)}));
    Refresh();
}

void TaskPage::ChooseDays() {
    // If the current list stands for certain days, its tree entry would contradict the days chosen
    // now, so the tree goes back to the top item.
    if (list_.GetRange(context_.Now(), context_.week)) {
        // Without the blocker the tree would call ChooseList(), which replaces the calendar's
        // selection before it is read below.
        const QSignalBlocker quiet(tree_);
        tree_->setCurrentItem(tree_->topLevelItem(0));
    }
    const DayRange range = calendar_->GetSelection();
    list_ = {.customRange = range};
    const auto text = [this](EventDay day) { return locale().toString(ToQDate(day)); };
    title_->setText(range.first == range.last ? text(range.first)
                                              : text(range.first) + " – " + text(range.last));
    Refresh();
}

void TaskPage::Refresh() {
    // A hidden page does no work. The choice stays in list_ for the next call while the page is
    // visible.
    if (!isVisible()) return;
    const EventTime now = context_.Now();
    calendar_->SetToday(DayOf(now));
    // At 22:30 this gives one and a half hours. When the timer fires, this method marks the new
    // day, fills the list again and starts the timer for the next midnight.
    midnight_.start(DayOf(now) + days(1) - now);
    // Read before Fill(), whose reset clears the selection.
    const EventPtr selected = Selected();
    // The reset and the restored selection both send signals. The flag makes ShowEventDetails()
    // ignore them, so the details are updated once, at the end, and do not vanish in between.
    isFilling_ = true;
    model_->Fill(list_);
    // If the event is no longer in the list, RowOf() returns -1, the index is invalid and nothing
    // is selected.
    if (selected) tasks_->setCurrentIndex(model_->index(model_->RowOf(selected->StorageId()), 0));
    isFilling_ = false;
    empty_->setVisible(model_->rowCount() == 0);
    ShowEventDetails();
}

// An event that runs in the background must not scroll the list or take the selection from an action.
void TaskPage::RefreshInPlace() {
    const int top = tasks_->verticalScrollBar()->value(), action = actions_->currentIndex().row();
    Refresh();
    // Lays out the rows at once. Otherwise the scroll bar would still have the range from the
    // reset and would cut off the position set next.
    tasks_->doItemsLayout();
    tasks_->verticalScrollBar()->setValue(top);
    // The row may be -1 or past the end; topLevelItem() then returns null, which clears the
    // current item.
    actions_->setCurrentItem(actions_->topLevelItem(action));
}

bool TaskPage::eventFilter(QObject*, QEvent* event) {
    // Gives keyboard users a row to start from. In an empty list the index is invalid and nothing
    // happens. Returning false lets the view handle the event as well.
    if (event->type() == QEvent::FocusIn && !Selected()) tasks_->setCurrentIndex(model_->index(0, 0));
    return false;
}

EventPtr TaskPage::Selected() const {
    // With no selection, value(0) is an invalid index with row -1, for which EventAt() returns
    // null.
    return model_->EventAt(tasks_->selectionModel()->selectedRows().value(0).row());
}

void TaskPage::ShowEventDetails() {
    if (isFilling_) return;
    const EventPtr event = Selected();
    commands_.SetBool("ScheduleActive"_id, event && event->IsEnabled(), &runner_);
    details_->setVisible(event != nullptr);
    // Fills the tabs only if the selection is a different object from last time, so a refresh that
    // brings the same one leaves the user's place in them. The new value is stored even if it is
    // null, so selecting the event again later fills the tabs anew.
    if (std::exchange(detailed_, event) != event && event) {
        text_->setPlainText(QString::fromStdString(event->Get(E::Description)));
        for (QTreeWidget* list : {actions_, links_, values_}) list->clear();
        for (const ActionTime list : {ActionTime::Start, ActionTime::End})
            for (int index = 0; const StoredAction& action : event->GetActions(list)) {
                const auto [name, parameters] = DescribeAction(context_.classes, action);
                const TextId when =
                    list == ActionTime::Start ? NamedText::PadAtStart : NamedText::PadAtFinish;
                auto* item = new QTreeWidgetItem(actions_, {Lng(when), name, parameters});
                item->setData(0, kListRole, int(list));
                item->setData(0, kIndexRole, index++);
            }
        static constexpr DocumentItem::Cell kLinkColumns[] = {DocumentItem::Name, DocumentItem::Url};
        links_->addTopLevelItems(DocumentItem::MakeItems(event->Get(E::Links), kLinkColumns));
        // These rows get no data under Qt::UserRole; by that OpenSelectedLink() tells persons from
        // links.
        for (const LinkRow& row : DescribePersons(event->Get(E::Persons)))
            new QTreeWidgetItem(links_, row.cells);
        const std::string start =
            FormatLocalTime(ToUniversalTime(event->GetStart()), DateStyle::None, DateStyle::Medium);
        new QTreeWidgetItem(values_, {Lng(NamedText::PadStart), QString::fromStdString(start)});
    }
    // Also needed when the tabs stay as they are, since the page's visibility or the user's rights
    // may have changed.
    runner_.UpdateEnabled();
}

void TaskPage::OpenSelectedLink() {
    const QTreeWidgetItem* item = links_->currentItem();
    // The call is queued, so the list may have been cleared since the row was activated.
    if (!item) return;
    if (const QVariant link = item->data(0, Qt::UserRole); link.isValid())
        OpenLink(context_.services, link.toByteArray().toStdString(), this);
    else if (auto* contacts = context_.services.interfaces.Find<ContactWindows>())
        contacts->AddAddresses(this, nullptr,
                               FullAddress(item->text(0).toStdString(), item->text(1).toStdString()));
}

bool TaskPage::MayEdit(NameId) const {
    // The notepad page uses the same collection, so these commands are disabled while this page is
    // hidden.
    return isVisible() && Selected() && context_.user.MayEdit(*Selected());
}

bool TaskPage::MayRun(NameId) const { return isVisible() && Selected() && context_.user.MayRun(*Selected()); }

bool TaskPage::HasAction(NameId command) const {
    return MayEdit(command) && !actions_->selectedItems().isEmpty();
}

void TaskPage::NewTask(TProperty&) {
    using Quarters = duration<std::int64_t, std::ratio<900>>;
    // Rounds up to a quarter of an hour, which is 900 seconds: 14:07 becomes 14:15, and 14:15
    // stays.
    const EventTime soon = ceil<Quarters>(context_.Now());
    const DayRange range = calendar_->GetSelection();
    const bool isOneDay = range.first == range.last;
    // A later day gets the same time of day, such as 14:15; for today or a past day, `soon` wins.
    // At 23:50 `soon` is midnight of tomorrow, and the maximum keeps the task from starting at the
    // beginning of today. A range starts on its first day when work starts.
    const EventTime start = isOneDay ? std::max<EventTime>(soon, range.first + TimeOfDay(soon))
                                     : range.first + context_.week.workStart;
    TTimeTemplate event = MakeNewEvent(context_.events, start);
    // A single day gives a task 365 days to run, a range ends on its last day; both stop when work
    // ends.
    event.SetTime(E::StopDate, (isOneDay ? DayOf(start) + days(365) : range.last) + context_.week.workEnd);
    OpenEventEditor(context_, event);
}

void TaskPage::EditTask(TProperty& command) {
    if (!MayEdit(command.Id())) return;
    auto* preferences = context_.services.interfaces.Find<Preferences>();
    // The backup event is set up in the preferences, so it is edited there. Without that interface
    // the ordinary editor opens.
    if (preferences && IsBackupEvent(context_.services, Selected()->StorageId()))
        preferences->ExecuteGlobalPrefs(PreferencePage::System, this);
    else
        OpenEventEditor(context_, *Selected());
}

void TaskPage::DeleteEvent(TProperty& command) {
    if (MayEdit(command.Id())) AskAndDelete(Selected()->StorageId());
}

// Takes an id because RunTask() calls it later from the queue, when the event may be gone or
// changed. The event and the user's right are therefore looked up again. Nothing after this
// condition runs unless the event was deleted.
void TaskPage::AskAndDelete(TEventList::Id id) {
    const EventPtr event = context_.events.FindEvent(id);
    if (!event || !context_.user.MayEdit(*event) ||
        !AskYesNo(this, FormatText(NamedText::PadDeleteEvent, OnOneLine(event->GetTitle()))) ||
        !Succeeded(this, context_.events.DeleteEvent(id)))
        return;
    // The options refer to this event by its id, so automatic backup is turned off and the id
    // removed along with it.
    if (IsBackupEvent(context_.services, id)) {
        auto& options = context_.services.config.Single<TMiscOptions>();
        options.Set(TMiscOptions::kAutoBackup, false);
        options.Remove(TMiscOptions::kBackupEvent.number);
        Succeeded(this, context_.services.config.Write(options));
    }
    // The pointer still holds the deleted event, so those notified can read it.
    context_.eventDeleted.Notify(event);
}

void TaskPage::RunTask(TProperty& command) {
    if (!MayRun(command.Id())) return;
    const EventPtr event = Selected();
    ActionList actions = event->GetActionsCopy(ActionTime::Start, context_.classes);
    // Start and end actions run as one list, the start actions first.
    std::ranges::move(event->GetActionsCopy(ActionTime::End, context_.classes), std::back_inserter(actions));
    // Given to EventHold as the function to call when the hold ends. Posting to the main queue
    // keeps the question out of that moment, and QPointer covers a page that has been closed by
    // then. The lambda keeps the event itself alive.
    const auto afterwards = [&queue = context_.services.mainQueue, page = QPointer(this), event](void*) {
        if (event->Get(E::DeleteAfter))
            queue.Post([page, id = event->StorageId()] {
                if (page) page->AskAndDelete(id);
            });
    };
    context_.watcher.RunActions(std::move(actions), EventHold(this, afterwards));
}

void TaskPage::SetActive(TProperty& on) {
    if (!MayEdit(on.Id())) return;
    // The property says "active" while the event stores "disabled", hence the negation.
    const auto changed = context_.events.ChangeEvent(
        Selected()->StorageId(), [&](TTimeTemplate& event) { event.Set(E::Disabled, !on.GetBool()); });
    if (!changed) Succeeded(this, changed.error());
}

std::vector<DynamicItem> TaskPage::Items(NameId) {
    std::vector<DynamicItem> items;
    // The value is the kind itself, which AddAction() turns back into an action. The result of
    // CreateActionByKind() is used unchecked, so each kind listed must have an action.
    // ActionKind::Zero appears as a separator.
    for (const ActionKind kind : context_.classes.Kinds())
        items.push_back({.value = PropertyValue(kind),
                         .caption = GetLng(context_.classes.CreateActionByKind(kind)->GetCaption()),
                         .isSeparator = kind == ActionKind::Zero});
    return items;
}

void TaskPage::ChangeActions(TEventList::Id id, ActionTime list,
                             const std::function<void(std::vector<StoredAction>&)>& change) {
    // Starts from the actions that the event has at this moment, not from those the page shows, so
    // changes made while a dialog was open are kept.
    const auto changed = context_.events.ChangeEvent(id, [&](TTimeTemplate& event) {
        std::vector<StoredAction> actions = event.GetActions(list);
        change(actions);
        event.SetActions(list, actions);
    });
    if (!changed) Succeeded(this, changed.error());
}

void TaskPage::AddAction(TProperty& choice) {
    if (!MayEdit(choice.Id())) return;
    // Taken before Setup(), during which the selection may change. If the kind has no action or
    // Setup() returns false, nothing is added.
    const TEventList::Id id = Selected()->StorageId();
    const std::unique_ptr<TTimeAction> action =
        context_.classes.CreateActionByKind(ActionKind(choice.GetInt()));
    if (action && context_.Setup(*action, this))
        ChangeActions(id, choice.Id() == "StartEventActions"_id ? ActionTime::Start : ActionTime::End,
                      [&](std::vector<StoredAction>& actions) { actions.push_back(action->ToStored()); });
}

void TaskPage::ChangeAction(TProperty& command) {
    if (!HasAction(command.Id())) return;
    const EventPtr event = Selected();
    const QTreeWidgetItem& item = *actions_->selectedItems().front();
    // List and position are copied out of the item now, because a refresh during the dialog may
    // delete it.
    const auto list = ActionTime(item.data(0, kListRole).toInt());
    const std::size_t index = item.data(0, kIndexRole).toUInt();
    const StoredAction before = event->GetActions(list).at(index);
    const std::unique_ptr<TTimeAction> action = context_.classes.Create(before);
    const bool deletes = command.Id() == "DelAct"_id;
    // Deleting needs only a yes, so an action that Create() cannot make can still be removed.
    // Editing needs the action and a successful Setup().
    if (deletes
            ? !AskYesNo(this, FormatText(NamedText::PadDeleteAction, OnOneLine(item.text(1).toStdString())))
            : !action || !context_.Setup(*action, this))
        return;
    ChangeActions(event->StorageId(), list, [&](std::vector<StoredAction>& actions) {
        // The list may have changed during the dialog. If position 1 was chosen and now holds
        // another action, or the list has become shorter, the actions stay as they are.
        if (index >= actions.size() || actions[index] != before) return;
        if (deletes)
            actions.erase(actions.begin() + std::ptrdiff_t(index));
        else
            actions[index] = action->ToStored();
    });
}

}
