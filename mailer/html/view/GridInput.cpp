/*
 * Turns a column description into an editable grid, its cells into form values, and its changes
 * into notices to the form's owner. Cells travel as one flat list, row by row, so a cell's
 * position alone gives the column and row in a name such as "qty&2". Build must run before the
 * methods that use the grid. Edits reach the owner through the widget's signals, and a double
 * click can request a list whose answer fills several cells.
 */
#include "core/Ascii.h"
#include "html/controls/HtmlGrid.h"
#include "html/css/CssTag.h"
#include "html/view/FormControls.h"
#include "html/view/FormInput.h"
#include "html/view/QtValues.h"

namespace mailer::html {
namespace {

constexpr qsizetype kMaxColumns = 100;
constexpr qsizetype kMaxRows = 10'000;
constexpr int kMaxSide = 4'000;
constexpr int kInitialRows = 4;

// COLINFO lists the name, the width and the title of each column.
QList<THtmlGrid::Column> ColumnsOf(const TCssTag& element) {
    QList<THtmlGrid::Column> columns;
    // Each pass takes three tokens, so "qty,50,Amount,note,x,Text" gives two columns. The second
    // keeps the default width, because "x" is not a number.
    for (std::string_view rest = element.PropertyText(Property::ColInfo);
         !rest.empty() && columns.size() < kMaxColumns;) {
        THtmlGrid::Column& column = columns.emplace_back();
        column.name = ToQString(Trim(CutToken(rest, ',')));
        column.width =
            std::clamp(ParseInteger<int>(Trim(CutToken(rest, ','))).value_or(column.width), 1, kMaxSide);
        column.title = ToQString(Trim(CutToken(rest, ',')));
    }
    return columns;
}

// LISTS names one list for each column: "list(target)(column,column),,list".
struct ColumnList {
    QString request;     // The list's name and, after a comma, its target.
    QStringList columns; // The columns that receive the cells of a chosen row.
};

// Counts `column` down at each comma outside parentheses and collects characters only while it is
// 0. For "a(t)(x,y),,b", column 0 gives the request "a,t" with the columns x and y, column 1 an
// empty request, and column 2 the request "b".
ColumnList ListOfColumn(const QString& lists, int column) {
    QStringList parts{QString()}; // The name, then the parts in parentheses.
    bool isInside = false;
    for (const QChar c : lists) {
        if (c == u',' && !isInside) {
            --column;
        } else if (c == u'(' || c == u')') {
            isInside = c == u'(';
            if (isInside && column == 0) parts.emplace_back();
        } else if (column == 0) {
            (isInside ? parts.back() : parts.front()) += c;
        }
    }
    ColumnList list{parts[0].trimmed()};
    if (!list.request.isEmpty() && parts.size() > 1) list.request += u',' + parts[1];
    if (parts.size() > 2) list.columns = parts[2].split(u',');
    return list;
}

std::string CellName(const QString& column, qsizetype rowNumber) {
    return column.toStdString() + '&' + std::to_string(rowNumber);
}

class TFormatInpGrid : public TFormatInput {
public:
    std::string_view TypeName() const override { return "FormatInpGrid"; }

    QString GetValue() const override {
        QString lines;
        for (const QString& cell : grid_->GetValues(THtmlGrid::Rows::FirstAndFilled))
            lines += cell + QStringLiteral("\r\n");
        return lines;
    }

    void ResetValue() override {
        const std::string lines = storedValue.toStdString();
        QStringList cells;
        for (const std::string_view line : SplitLines(lines)) cells += ToQString(line);
        // The extra row holds a remainder: 7 cells in 3 columns need 7 / 3 + 1 = 3 rows. The lower
        // bound of 1 avoids a division by zero in a grid without columns.
        const qsizetype rows = cells.size() / std::max<qsizetype>(1, grid_->Columns().size()) + 1;
        // Going through 0 rows drops the old cells, so that a shorter value leaves none of them
        // behind.
        grid_->SetRowCount(0);
        grid_->SetRowCount(cells.isEmpty() ? kInitialRows : std::min(rows, kMaxRows));
        if (cells.isEmpty()) return;
        grid_->LoadValues(cells);
        grid_->TrimEmptyRows();
    }

    void CollectFields(std::vector<FormValue>& values) const override {
        const auto& columns = grid_->Columns();
        const QStringList cells = grid_->GetValues(THtmlGrid::Rows::FirstAndFilled);
        for (qsizetype i = 0; i < cells.size(); ++i) {
            // With 3 columns, index 4 is column 4 % 3 = 1 in row 4 / 3 + 1 = 2.
            values.push_back({'&' + CellName(columns[i % columns.size()].name, i / columns.size() + 1),
                              cells[i].toStdString(), TypeName()});
        }
    }

protected:
    void Build(const TCssTag& element, bool) override {
        grid_ = MakeWidget(new THtmlGrid(ColumnsOf(element), kInitialRows, Parent()));
        if (element.IsDeclared(Property::ReadOnly)) grid_->setEditTriggers(QAbstractItemView::NoEditTriggers);
        // Only pixel lengths of at least 1 count; anything else gives way to `otherwise`.
        const auto side = [](Length length, int otherwise) {
            return std::min(kMaxSide,
                            length.unit == Unit::Px && length.value >= 1 ? qRound(length.value) : otherwise);
        };
        int naturalWidth = 60;
        for (const THtmlGrid::Column& column : grid_->Columns()) naturalWidth += column.width;
        size = {side(element.boxStyle->width, naturalWidth), side(element.boxStyle->height, 140)};

        const auto self = std::static_pointer_cast<TFormatInpGrid>(shared_from_this());
        // On passes no signal arguments, so this connection is made directly. It too must hold the
        // field and test `owner`.
        QObject::connect(grid_, &THtmlGrid::CellEdited, grid_,
                         [self](const QString& text, int row, const QString& column) {
                             if (self->owner)
                                 self->owner->NotifyChanged(
                                     {{CellName(column, row + 1), text.toStdString(), self->TypeName()}});
                         });
        QObject::connect(grid_, &THtmlGrid::CellDoubleClicked, grid_,
                         [self](int column) { self->ShowList(column); });
        On(grid_, &THtmlGrid::RowAdded, [this] { owner->NotifyChanged({}); });
        On(grid_, &THtmlGrid::RowDeleted, [this] { NotifyAllFields(true); });
    }

private:
    // Removes the leading '&' so that the names match those of single edits. Deleting a row moves
    // the later ones up, so the number that vanishes is the one after the last: if DataRowCount()
    // is 2, the column "qty" adds "-qty&3".
    void NotifyAllFields(bool hasLostRow) {
        std::vector<FormValue> changes = owner->CollectFields();
        for (FormValue& change : changes) {
            if (change.name.starts_with('&')) change.name.erase(0, 1);
        }
        for (const THtmlGrid::Column& column : grid_->Columns()) {
            if (hasLostRow)
                changes.push_back({'-' + CellName(column.name, grid_->DataRowCount() + 1), "", TypeName()});
        }
        owner->NotifyChanged(changes);
    }

    void ShowList(int column) {
        const ColumnList list = ListOfColumn(ToQString(specialType), column);
        if (!owner || !owner->events.onShowList || list.request.isEmpty()) return;
        // The copy keeps the handler callable even if the document goes during the call. The
        // answer may also come later, so the callback holds the field and tests `owner` again.
        const auto show = owner->events.onShowList;
        const auto self = std::static_pointer_cast<TFormatInpGrid>(shared_from_this());
        show(list.request.toStdString(), [self, list](const std::string& text) {
            if (self->owner) self->Enter(ToQString(text).split(QChar::Nbsp), list.columns);
        });
    }

    // The first part is the chosen text, and the others are the cells of its row.
    void Enter(const QStringList& parts, const QStringList& columns) {
        // Splitting yields at least one part, even for an empty text. With the parts "Bolt", "M8",
        // "12" and the columns x and y, the current cell gets "Bolt", x gets "M8" and y gets "12".
        grid_->SetCurrentCell(parts[0]);
        for (qsizetype i = 0; i < columns.size() && i + 1 < parts.size(); ++i) {
            grid_->SetCellByName(columns[i].trimmed(), parts[i + 1]);
        }
        NotifyAllFields(false);
    }

    THtmlGrid* grid_ = nullptr;
};

}

std::shared_ptr<TFormatInput> MakeGridInput() { return std::make_shared<TFormatInpGrid>(); }

// Columns a and b give "&a\r\nb\r\n".
std::string GridInputName(const TCssTag& element) {
    std::string name = "&";
    for (const THtmlGrid::Column& column : ColumnsOf(element)) name += column.name.toStdString() + "\r\n";
    return name;
}

}
