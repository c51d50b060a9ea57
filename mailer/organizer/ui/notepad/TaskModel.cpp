/*
 * Turns events into the rows of a task table. Fill() picks the events that the user may edit or
 * run and that the list accepts, and fixes the time to which all texts of that filling refer.
 * data() makes a row's texts on first display and keeps them until the next Fill(), so a changed
 * event is not seen before that.
 */
#include "organizer/ui/notepad/TaskModel.h"

#include <QGuiApplication>
#include <QPalette>
#include <algorithm>

#include "organizer/ui/events/TextNames.h"
#include "organizer/ui/notepad/TextNames.h"
#include "ui/base/Lng.h"

namespace mailer::organizer {

namespace E = EventProperty;

namespace {

// The order must match the texts that Describe() returns. TaskPage also sizes the columns by these
// positions.
constexpr TextId kColumns[] = {NamedText::PadDescription, NamedText::PadImportance, NamedText::PadNext,
                               NamedText::PadStops,       NamedText::SchRecurrence, NamedText::PadStarts,
                               NamedText::PadEnds};

}

void TaskModel::Fill(const TPlantTaskList& list) {
    // A reset makes the views drop their selection. A caller that wants to keep it must note the
    // event before and look it up with RowOf() after.
    beginResetModel();
    list_ = list;
    now_ = context_.Now();
    rows_.clear();
    for (const EventPtr& event : context_.events.Events())
        if ((context_.user.MayEdit(*event) || context_.user.MayRun(*event)) &&
            list.Accepts(*event, now_, context_.week))
            rows_.push_back({event});
    endResetModel();
}

EventPtr TaskModel::EventAt(int row) const {
    // The cast turns -1, the row of an invalid index, into a huge number, so one comparison covers
    // both ends.
    return std::size_t(row) < rows_.size() ? rows_[std::size_t(row)].event : nullptr;
}

int TaskModel::RowOf(TEventList::Id id) const {
    const auto found = std::ranges::find(rows_, id, [](const Row& row) { return row.event->StorageId(); });
    return found == rows_.end() ? -1 : int(found - rows_.begin());
}

int TaskModel::columnCount(const QModelIndex&) const { return int(std::size(kColumns)); }

QStringList TaskModel::Describe(const TTimeTemplate& event) const {
    constexpr TextId kPriorities[] = {NamedText::SchLowest, NamedText::SchLow, NamedText::SchNormal,
                                      NamedText::SchHigh, NamedText::SchHighest};
    const auto text = [this](EventTime time) {
        return time < kNever ? QString::fromStdString(FormatEventTime(DayOf(now_), time)) : QString();
    };
    const Recurrence recurrence(event, context_.week);
    // Without a next occurrence the value is kNever, which text() shows as an empty cell.
    const EventTime next = list_.FindNext(recurrence, now_).value_or(kNever);
    const std::int32_t priority = event.Get(E::Priority);
    return {QString::fromStdString(event.Get(E::Description)).simplified(),
            Lng(priority >= -2 && priority <= 2 ? kPriorities[priority + 2] : NamedText::SchNormal),
            text(next),
            text(event.GetEndOf(next)),
            event.Get(E::Recurring) ? Lng(NamedText::PadRecurring) : QString(),
            text(event.GetStart()),
            text(recurrence.GetEndTime())};
}

QVariant TaskModel::data(const QModelIndex& index, int role) const {
    if (!index.isValid()) return {}; // Copying asks for the current row, also in an empty list.
    const Row& row = rows_.at(std::size_t(index.row()));
    if (role == Qt::ForegroundRole && !row.event->IsEnabled())
        return QGuiApplication::palette().color(QPalette::Disabled, QPalette::Text);
    if (role != Qt::DisplayRole) return {};
    // An empty list means "not made yet"; Describe() always returns one text for each column.
    if (row.cells.isEmpty()) row.cells = Describe(*row.event);
    return row.cells.value(index.column());
}

QVariant TaskModel::headerData(int column, Qt::Orientation, int role) const {
    return role == Qt::DisplayRole && std::size_t(column) < std::size(kColumns) ? Lng(kColumns[column])
                                                                                : QVariant();
}

}
