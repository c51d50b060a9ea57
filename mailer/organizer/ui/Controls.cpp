/*
 * Gives the scheduler's dialogs conversions between its times and Qt's, and ready-made fields,
 * lists and commands. A time row may carry a date field: AddDateField leaves a pointer to it in a
 * property of the time editor, where ShowTime and ReadTime look it up to decide whether the date
 * takes part. So the field has to be added before a time is shown. Week days travel as bits of a
 * number, and the list rows keep their bit as key, which makes the order of the rows irrelevant.
 */
#include "organizer/ui/Controls.h"

#include <QAction>
#include <QApplication>
#include <QBoxLayout>
#include <QDateTimeEdit>
#include <QLabel>
#include <QLocale>
#include <QPushButton>
#include <QTreeWidget>
#include <algorithm>
#include <functional>
#include <utility>

#include "organizer/ui/TextNames.h"
#include "settings/preferences/PageSection.h"
#include "ui/base/ActionsMenu.h"
#include "ui/base/DateFields.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/pages/SettingsPage.h"
#include "ui/tree/CheckListBox.h"

namespace mailer::organizer {

using namespace std::chrono;

namespace {

constexpr char kDateField[] = "dateField";
// The Julian day of 1 January 1970, which is day 0 of EventDay.
constexpr qint64 kJulianDayOf1970 = 2'440'588;

// Returns null for an editor without a date field, since an unset property converts to a null
// pointer.
QDateEdit* DateFieldOf(const QTimeEdit& time) { return time.property(kDateField).value<QDateEdit*>(); }

}

QDate ToQDate(EventDay day) {
    return QDate::fromJulianDay(day.time_since_epoch().count() + kJulianDayOf1970);
}

EventDay ToEventDay(QDate date) { return EventDay(days(date.toJulianDay() - kJulianDayOf1970)); }

bool Succeeded(QWidget* owner, const Status& status) {
    if (!status) ShowError(owner, status.error());
    return bool(status);
}

bool AskYesNo(QWidget* owner, const std::string& question) {
    return ShowConfirmation(owner, {.text = question,
                                    .buttons = Buttons::YesNo,
                                    .icon = PromptIcon::Question,
                                    .preset = Answer::No}) == Answer::Yes;
}

// Also clears the flag if nothing is in the way. Qt hides a visible window when its flags change,
// so call this before showing it.
void KeepInFront(QWidget& window) {
    // The message ticker takes no focus, and makes way by itself.
    const auto isInWay = [](const QWidget* other) {
        const Qt::WindowFlags flags = other->windowFlags();
        return other->isVisible() && flags & Qt::WindowStaysOnTopHint &&
               !(flags & Qt::WindowDoesNotAcceptFocus);
    };
    window.setWindowFlag(Qt::WindowStaysOnTopHint,
                         std::ranges::any_of(QApplication::topLevelWidgets(), isInWay));
}

void AddTo(SettingsPage& page, const char* row, QWidget* widget, const char* name) {
    widget->setObjectName(name);
    page.Get<QWidget>(row).layout()->addWidget(widget);
}

// The page is the context of the connection, so the action is no longer called once the page is
// gone. What the action captures must last until then.
void OnClick(SettingsPage& page, const char* button, std::function<void()> action) {
    QObject::connect(&page.Get<QAbstractButton>(button), &QAbstractButton::clicked, &page, std::move(action));
}

QDateEdit& AddDateField(SettingsPage& page, const char* timeRow, const char* name) {
    auto& time = page.Get<QTimeEdit>(timeRow);
    auto* date = new QDateEdit;
    auto* at = new QLabel(Lng(NamedText::SchAt));
    date->setObjectName(name);
    date->setCalendarPopup(true);
    // Ends a day before kNever, so that no time entered here can reach that value.
    date->setDateRange(QDate(1900, 1, 1), ToQDate(DayOf(kNever) - days(1)));
    // A week day inside the field would contradict each newly typed day, which the field then replaces.
    date->setDisplayFormat(WholeYearDateFormat());
    const auto showWeekDay = [at](QDate day) {
        at->setText(QLocale().dayName(day.dayOfWeek(), QLocale::ShortFormat) + u' ' + Lng(NamedText::SchAt));
    };
    // The signal comes only with a change, so the first week day is set by hand.
    showWeekDay(date->date());
    QObject::connect(date, &QDateEdit::dateChanged, at, showWeekDay);
    QObject::connect(date, &QDateEdit::dateChanged, &page, &SettingsPage::Changed);
    for (QHBoxLayout* line : page.findChildren<QHBoxLayout*>())
        if (const int index = line->indexOf(&time); index >= 0) {
            // Both go in at the same index, so the later one stands first: date, "at", time.
            line->insertWidget(index, at);
            line->insertWidget(index, date);
        }
    time.setProperty(kDateField, QVariant::fromValue(date));
    QObject::connect(&page, &SettingsPage::Changed, date, [&time, date, at] {
        // Asks for the state below the parent. With isEnabled, a parent that is disabled for a
        // while would leave the date disabled after it until the next change.
        date->setEnabled(time.isEnabledTo(time.parentWidget()));
        at->setEnabled(time.isEnabledTo(time.parentWidget()));
    });
    return *date;
}

void ShowTime(SettingsPage& page, const char* timeRow, EventTime time) {
    auto& edit = page.Get<QTimeEdit>(timeRow);
    // Without this test a second call would turn hh:mm:ss into hh:mm:ss:ss.
    if (!edit.displayFormat().contains("ss"))
        edit.setDisplayFormat(edit.displayFormat().replace("mm", "mm:ss"));
    edit.setTime(QTime(0, 0).addSecs(int(TimeOfDay(time).count())));
    if (QDateEdit* date = DateFieldOf(edit)) date->setDate(ToQDate(DayOf(time)));
}

EventTime ReadTime(const SettingsPage& page, const char* timeRow) {
    const auto& edit = page.Get<QTimeEdit>(timeRow);
    const QDateEdit* date = DateFieldOf(edit);
    // Without a date field the day is a fixed one, and only the time of day has a meaning.
    return (date ? ToEventDay(date->date()) : EventDay(2001y / 1 / 1)) +
           seconds(QTime(0, 0).secsTo(edit.time()));
}

void FillWeekDays(TXTVCheckListBox& list, const WeekSettings& week) {
    for (int row = 0; row < 7; ++row) {
        // Here firstDay is 1 for Monday. If it is 7, row 0 gives (7 - 1 + 0) % 7 = 6, which is
        // Sunday with bit 64, and row 1 gives 0, Monday.
        const int day = (week.firstDay - 1 + row) % 7;
        list.AddItem(QLocale().dayName(day + 1), NodeData(std::uint64_t{1} << day));
    }
    list.setFixedHeight(list.Count() * list.Columns().FontRowHeight() + 2 * list.frameWidth());
}

void ShowWeekDays(TXTVCheckListBox& list, std::int32_t days) {
    for (int row = 0; row < list.Count(); ++row)
        list.SetChecked(row, days & std::int32_t(list.GetObject(row).Key()));
}

std::int32_t ReadWeekDays(const TXTVCheckListBox& list) {
    std::int32_t days = 0;
    for (const NodeData day : list.GetCheckedObjects()) days |= std::int32_t(day.Key());
    return days;
}

QTreeWidget* MakeList(const char* name, std::initializer_list<TextId> titles) {
    QTreeWidget* list = preferences::MakeTree(name, {});
    list->setHeaderHidden(false);
    QStringList labels;
    for (const TextId title : titles) labels << Lng(title);
    list->setHeaderLabels(labels);
    list->setRootIsDecorated(false);
    list->setColumnWidth(0, list->fontMetrics().averageCharWidth() * 30);
    return list;
}

void DeleteSelectedRows(QTreeWidget& list) {
    QItemSelection ranges = list.selectionModel()->selection();
    if (ranges.isEmpty()) return;
    // Goes from the bottom up, so that a removal does not shift the ranges still to come. If rows
    // 2 to 3 and 7 are selected, 7 goes first, and `first` is 2.
    std::ranges::sort(ranges, std::greater(), &QItemSelectionRange::top);
    const int first = ranges.last().top();
    // Thousands of rows would take minutes one by one.
    for (const QItemSelectionRange& range : std::as_const(ranges))
        list.model()->removeRows(range.top(), range.height());
    // If the end of the list was deleted, the new last row is chosen. An empty list gives index
    // -1, for which topLevelItem returns null.
    list.setCurrentItem(list.topLevelItem(std::min(first, list.topLevelItemCount() - 1)));
    list.setFocus();
}

QAction& AddListCommand(QWidget& list, const char* name, TextId caption, const QList<QKeySequence>& keys,
                        std::function<void()> run) {
    auto* action = new QAction(Lng(caption), &list);
    action->setObjectName(name);
    action->setShortcuts(keys);
    // With Qt's default, the window context, the same key on two lists of a window would be
    // ambiguous.
    action->setShortcutContext(Qt::WidgetShortcut);
    QObject::connect(action, &QAction::triggered, &list, std::move(run));
    list.addAction(action);
    OfferActionsInMenu(list);
    return *action;
}

void AddListSeparator(QWidget& list) {
    auto* action = new QAction(&list);
    action->setSeparator(true);
    list.addAction(action);
}

}
