#pragma once

#include <QAbstractTableModel>
#include <QStringList>
#include <vector>

#include "organizer/TaskLists.h"
#include "organizer/ui/OrganizerContext.h"

namespace mailer::organizer {

// The rows of a task list. Their texts are made when they are first shown.
class TaskModel final : public QAbstractTableModel {
public:
    TaskModel(const OrganizerContext& context, QObject* parent)
        : QAbstractTableModel(parent), context_(context) {}

    void Fill(const TPlantTaskList& list);
    // These return null and -1 if there is no such row.
    EventPtr EventAt(int row) const;
    int RowOf(TEventList::Id id) const;

    int rowCount(const QModelIndex& parent = {}) const override {
        return parent.isValid() ? 0 : int(rows_.size());
    }
    int columnCount(const QModelIndex& = {}) const override;
    QVariant data(const QModelIndex& index, int role) const override;
    QVariant headerData(int column, Qt::Orientation, int role) const override;

private:
    struct Row {
        EventPtr event;
        mutable QStringList cells = {};
    };

    QStringList Describe(const TTimeTemplate& event) const;

    const OrganizerContext& context_;
    TPlantTaskList list_;
    EventTime now_;
    std::vector<Row> rows_;
};

}
