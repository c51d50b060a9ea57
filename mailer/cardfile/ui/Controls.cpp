/*
 * Helpers that build the layouts, grids and texts of the form dialogs. Line and Column create
 * parentless layouts from lists of items, which Holder turns into a page that owns the controls.
 */
#include "cardfile/ui/Controls.h"

#include <QHeaderView>
#include <QTableWidget>

#include "html/controls/FixedColumnTable.h"

namespace mailer::cardfile {

namespace {

// An item with neither widget nor layout becomes an empty stretch, which pushes its neighbours
// apart.
QBoxLayout* Filled(QBoxLayout* box, std::initializer_list<BoxItem> items) {
    for (const BoxItem& item : items) {
        if (item.widget)
            box->addWidget(item.widget, item.stretch);
        else if (item.layout)
            box->addLayout(item.layout, item.stretch);
        else
            box->addStretch(item.stretch);
    }
    return box;
}

}

QBoxLayout* Line(std::initializer_list<BoxItem> items) { return Filled(new QHBoxLayout, items); }
QBoxLayout* Column(std::initializer_list<BoxItem> items) { return Filled(new QVBoxLayout, items); }

QWidget* Holder(QLayout* layout) {
    auto* widget = new QWidget;
    // Setting the layout makes the widget the parent of the controls in it, including those in
    // nested layouts.
    widget->setLayout(layout);
    return widget;
}

std::string WithCrLf(const QString& text) {
    // Existing carriage returns go first, so "a\r\nb" does not end up with two of them.
    return QString(text).remove(u'\r').replace(u'\n', "\r\n").toStdString();
}

QTableWidget* MakeGrid(const char* name, const QStringList& titles, GridKind kind) {
    // Editable grids keep their first column fixed.
    const int fixed = kind == GridKind::Editable ? 1 : 0;
    QTableWidget* grid = Named<html::FixedColumnTable>(name, static_cast<int>(titles.size()), fixed);
    grid->setHorizontalHeaderLabels(titles);
    grid->horizontalHeader()->setDefaultAlignment(Qt::AlignLeft | Qt::AlignVCenter);
    grid->horizontalHeader()->setHighlightSections(false);
    grid->verticalHeader()->hide();
    grid->verticalHeader()->setDefaultSectionSize(grid->fontMetrics().height() + 8);
    grid->setSelectionMode(QAbstractItemView::SingleSelection);
    // Tab leaves the grid instead of moving from cell to cell.
    grid->setTabKeyNavigation(false);
    grid->setWordWrap(false);
    if (kind == GridKind::ReadOnly) {
        grid->setEditTriggers(QAbstractItemView::NoEditTriggers);
        grid->setSelectionBehavior(QAbstractItemView::SelectRows);
        grid->setShowGrid(false);
    }
    return grid;
}

QString CellText(const QTableWidget& grid, int row, int column) {
    // A cell that was never filled has no item and reads as empty text.
    const QTableWidgetItem* item = grid.item(row, column);
    return item ? item->text() : QString();
}

void SetRow(QTableWidget& grid, int row, const QStringList& cells, int fixed) {
    // Grows the grid as needed, but does not shrink it.
    if (row >= grid.rowCount()) grid.setRowCount(row + 1);
    for (int column = 0; column < grid.columnCount(); ++column) {
        if (QTableWidgetItem* item = grid.item(row, column)) {
            // Existing items keep their flags. Missing cells give empty text, so two cells in a
            // grid of three columns clear the third.
            item->setText(cells.value(column));
            continue;
        }
        auto* item = new QTableWidgetItem(cells.value(column));
        if (column < fixed) item->setFlags(item->flags() & ~Qt::ItemIsEditable);
        grid.setItem(row, column, item);
    }
}

}
