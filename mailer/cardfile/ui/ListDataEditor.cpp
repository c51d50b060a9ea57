/*
 * Provides two windows for a list: one edits its rows, the other its fields. The row window has no
 * second model: the table itself holds the data and the deletion marks, and Edited() turns it back
 * into a list. The field window works the other way round, with an edited copy of the list from
 * which the table is refilled. In both, the caller's list is assigned only after the window is
 * accepted.
 */
#include <QApplication>
#include <QHeaderView>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QTableWidget>

#include "cardfile/ui/Controls.h"
#include "cardfile/ui/ListDialogs.h"
#include "core/Ascii.h"
#include "core/FileNames.h"
#include "core/StoredFiles.h"
#include "message/charsets/Charset.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/OkCancelDialog.h"

namespace mailer::cardfile {

namespace {

constexpr int kNewFieldWidth = 100;

// Column 0 holds the row's number, which is negative if the row is marked as deleted. The last row is empty.
class TfmListData final : public OkCancelDialog {
public:
    // Field i is shown in column i + 1, since column 0 is taken by the row number. This shift
    // returns wherever columns and fields meet.
    TfmListData(QWidget* owner, const TListData& list)
        : OkCancelDialog(owner, "fmListData", Lng(NamedText::CfListData)), list_(list) {
        QStringList titles{Lng(NamedText::CfRowNumber)};
        for (const ListField& field : list.fields) titles += ToQt(field.name);
        grid_ = MakeGrid("sgData", titles, GridKind::Editable);
        grid_->setColumnWidth(0, 50);
        grid_->setAccessibleName(windowTitle());
        for (int i = 0; i < std::ssize(list.fields); ++i)
            grid_->setColumnWidth(i + 1, list.fields[i].editWidth);
        for (std::size_t row = 0; row < list.RowCount(); ++row) AddRow(list.GetRow(row));
        AddRow({});
        grid_->setCurrentCell(0, 1);
        // Typing into the empty last row gives it content, and a new empty row is then added
        // below.
        connect(grid_, &QTableWidget::itemChanged, this, [this] { KeepLastRowEmpty(); });

        QPushButton* load = MakeButton("bLoad", NamedText::CfLoadFromFile, [this] { ReadFile(true); });
        QPushButton* append =
            MakeButton("bAddFromFile", NamedText::CfAddFromFile, [this] { ReadFile(false); });
        load->setToolTip(Lng(NamedText::CfLoadHint));
        append->setToolTip(Lng(NamedText::CfAddHint));
        Content().addLayout(
            Line({{grid_, 1},
                  Column({MakeButton("bAdd", NamedText::CfAdd,
                                     [this] {
                                         // The former empty row becomes a row of the list, and a
                                         // new empty one follows it. With three rows of data the
                                         // empty one has index 3; afterwards index 4 is empty and
                                         // the cursor goes to 3.
                                         AddRow({});
                                         grid_->setCurrentCell(LastRow() - 1, 1);
                                         grid_->setFocus();
                                     }),
                          MakeButton("bDel", NamedText::CfDelRow, [this] { ToggleDeleted(); }),
                          MakeButton("bUp", NamedText::CfUp, [this] { SwapGridRows(-1); }),
                          MakeButton("bDown", NamedText::CfDown, [this] { SwapGridRows(1); }), kGap, load,
                          append, MakeButton("bSave", NamedText::CfSaveToFile, [this] { WriteFile(); })})}),
            1);
        auto* caption = new QLabel(Lng(NamedText::CfSearch));
        caption->setBuddy(search_);
        Content().addLayout(
            Line({caption,
                  {search_, 1},
                  MakeButton("bNext", NamedText::CfNext, [this] { Search(1, 1); }),
                  MakeButton("bPrevious", NamedText::CfPrevious, [this] { Search(-1, -1); })}));
        connect(search_, &QLineEdit::textChanged, this, [this] { Search(0, 1); });
        resize(640, 440);
    }

    // Starts from a copy of the original, so whatever the table does not show is kept. Column
    // widths the user has dragged become the edit widths of the fields.
    TListData Edited() const {
        TListData list = list_;
        list.SetRows(Rows());
        for (int i = 0; i < std::ssize(list.fields); ++i)
            list.fields[i].editWidth = grid_->columnWidth(i + 1);
        return list;
    }

protected:
    // Enter in the search field goes on searching. It does not close the window.
    void keyPressEvent(QKeyEvent* event) override {
        const bool isEnter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
        isEnter&& focusWidget() == search_ ? Search(1, 1) : OkCancelDialog::keyPressEvent(event);
    }

private:
    int LastRow() const { return grid_->rowCount() - 1; }
    // The sign in column 0 is the only record of a deletion. Show makes that column read-only, so
    // typing can't change it.
    bool IsDeleted(int row) const { return CellText(*grid_, row, 0).startsWith(u'-'); }

    TListData::Row CellsOf(int row) const {
        TListData::Row cells;
        for (int column = 1; column < grid_->columnCount(); ++column)
            cells.push_back(CellText(*grid_, row, column).toStdString());
        return cells;
    }

    // Leaves out the empty last row and the rows marked as deleted. Empty rows further up are
    // kept.
    std::vector<TListData::Row> Rows() const {
        std::vector<TListData::Row> rows;
        for (int row = 0; row < LastRow(); ++row)
            if (!IsDeleted(row)) rows.push_back(CellsOf(row));
        return rows;
    }

    void Show(int row, const TListData::Row& cells, bool isDeleted) {
        // Filling cells would otherwise emit itemChanged, and KeepLastRowEmpty would add rows
        // while a new last row is still being written.
        const QSignalBlocker quiet(grid_);
        // Numbers start at 1 so that each can carry a sign: row 0 is shown as 1 or -1, and row 4
        // as 5 or -5.
        QStringList texts{QString::number(isDeleted ? -row - 1 : row + 1)};
        for (const std::string& cell : cells) texts += ToQt(cell);
        SetRow(*grid_, row, texts, 1);
        QFont font = grid_->font();
        font.setStrikeOut(isDeleted);
        // Relies on SetRow having put an item into each column, even when AddRow({}) passes no
        // cells.
        for (int column = 1; column < grid_->columnCount(); ++column) grid_->item(row, column)->setFont(font);
    }

    void AddRow(const TListData::Row& cells) { Show(grid_->rowCount(), cells, false); }

    void KeepLastRowEmpty() {
        // Any character counts as content, even a space. A change in another row finds the last
        // one still empty and adds nothing.
        if (!Join(CellsOf(LastRow()), "").empty()) AddRow({});
    }

    void ToggleDeleted() {
        // Writes the same cells back with the opposite mark, so a second click restores the row.
        // The empty last row can't be marked.
        if (const int row = grid_->currentRow(); row >= 0 && row < LastRow())
            Show(row, CellsOf(row), !IsDeleted(row));
    }

    void SwapGridRows(int step) {
        const int row = grid_->currentRow(), other = row + step;
        // Covers a missing current row (-1), both ends and the empty last row. With three rows of
        // data LastRow() is 3, so moving row 2 down gives 3 and is refused.
        if (std::min(row, other) < 0 || std::max(row, other) >= LastRow()) return;
        // Copied first, because the next Show overwrites this row. Cells and deletion marks change
        // places, while the numbers follow from the position and stay in order.
        const TListData::Row cells = CellsOf(row);
        const bool isDeleted = IsDeleted(row);
        Show(row, CellsOf(other), IsDeleted(other));
        Show(other, cells, isDeleted);
        grid_->setCurrentCell(other, grid_->currentColumn());
    }

    // Starts `offset` rows from the current one. Typing starts at that row, so that a hit stays selected.
    void Search(int offset, int step) {
        const QString wanted = search_->text().trimmed();
        if (wanted.isEmpty()) return;
        // Goes in one direction to the end of the table and does not start over. From row 2, Next
        // begins at row 3 and Previous at row 1. A row with several hits is found once, at its
        // leftmost one, and rows marked as deleted are searched too.
        for (int row = grid_->currentRow() + offset; row >= 0 && row <= LastRow(); row += step)
            for (int column = 1; column < grid_->columnCount(); ++column)
                if (CellText(*grid_, row, column).contains(wanted, Qt::CaseInsensitive))
                    return grid_->setCurrentCell(row, column);
        QApplication::beep();
    }

    bool ChooseFile(TOpenDialog& dialog, TextId title) {
        dialog.title = Lng(title);
        dialog.filter = Lng(Text::TextFilesTxtTxtAll);
        dialog.defaultExtension = "txt";
        return dialog.Execute(this);
    }

    void ReadFile(bool replaces) {
        TOpenDialog dialog;
        if (!ChooseFile(dialog, replaces ? NamedText::CfLoadFromFile : NamedText::CfAddFromFile)) return;
        // The file is read before the table is touched, so a failed read leaves the rows as they
        // were.
        const Result<std::string> raw = PlainFiles().Read(dialog.fileName.toStdString());
        if (!raw) return ShowError(this, raw.error());
        // Appending first cuts off the empty last row, so that the new lines directly follow the
        // data. With five rows of data the count becomes 5, and the first line read gets index 5.
        grid_->setRowCount(replaces ? 0 : LastRow());
        // The lines and cells below are views into this string, so it has to live until the loop
        // ends.
        const std::string text = DefaultCharset().Decode(*raw);
        for (const std::string_view line : SplitLines(text)) {
            const std::vector<std::string_view> cells = Split(line, '\t');
            AddRow(TListData::Row(cells.begin(), cells.end()));
        }
        // Puts back the empty last row that the rest of the class counts on, even if the file had
        // no lines.
        AddRow({});
    }

    void WriteFile() {
        std::string text;
        // Writes one line for each row with tabs between the cells, the format that ReadFile
        // splits again: the cells a and b become "a\tb\r\n".
        for (const TListData::Row& row : Rows()) text += Join(row, "\t") + "\r\n";
        TSaveDialog dialog;
        dialog.fileName = ToQt(CleanFileName(list_.key.name));
        // Without fields each row would still give a bare line break, so an empty text alone does
        // not show that there is nothing to save. Both tests come before the dialog is opened.
        if (text.empty() || list_.fields.empty() || !ChooseFile(dialog, NamedText::CfSaveList)) return;
        Succeeded(this, PlainFiles().Replace(dialog.fileName.toStdString(), text, platform::Previous::Drop));
    }

    // Refers to the caller's list, which must keep its fields while the window is open, because
    // the columns were made from them.
    const TListData& list_;
    QTableWidget* grid_;
    QLineEdit* const search_ = Named<QLineEdit>("eSearch");
};

}

bool EditListData(QWidget* owner, TListData& list, const std::function<Status(const TListData&)>& store) {
    TfmListData dialog(owner, list);
    // If `store` is given, it has to succeed before the window can close. After an error the
    // window stays open with the edits. Without it, the caller gets the list and nothing is
    // written here.
    dialog.canAccept = [&] { return !store || Succeeded(&dialog, store(dialog.Edited())); };
    if (!dialog.Run()) return false;
    list = dialog.Edited();
    return true;
}

bool EditListStructure(QWidget* owner, TListData& list) {
    OkCancelDialog dialog(owner, "CfListStuct", Lng(NamedText::CfListStructure));
    QTableWidget* grid = MakeGrid("sgFields",
                                  {Lng(NamedText::CfPosition), Lng(Text::MailboxNameColumn),
                                   Lng(NamedText::CfEditWidth), Lng(NamedText::CfVisualWidth)},
                                  GridKind::Editable);
    grid->setColumnWidth(0, 50);
    grid->setAccessibleName(dialog.windowTitle());
    grid->horizontalHeader()->setSectionResizeMode(1, QHeaderView::Stretch);
    // The buttons and the table change this copy, so cancelling leaves the caller's list alone.
    // `fields` refers into it and stays valid until the end of the function.
    TListData edited = list;
    std::vector<ListField>& fields = edited.fields;

    const auto show = [&](int current) {
        // The handler below reads whole rows. Called during the refill, it would copy cells that
        // are not filled yet into the fields.
        const QSignalBlocker quiet(grid);
        grid->setRowCount(0);
        for (int i = 0; i < std::ssize(fields); ++i)
            SetRow(*grid, i,
                   {QString::number(i + 1), ToQt(fields[i].name), QString::number(fields[i].editWidth),
                    QString::number(fields[i].visualWidth)},
                   1);
        // Keeps the selection within the table. After the last of three fields is removed, 2 is
        // limited to 1. With no fields left the row is -1, and nothing is selected.
        grid->setCurrentCell(std::min(current, grid->rowCount() - 1), 1);
    };
    // Takes over the whole row, whichever cell was changed. A width that is not a number becomes
    // 0, as toInt returns that on failure.
    QObject::connect(grid, &QTableWidget::cellChanged, &dialog, [&](int row) {
        fields[row].name = CellText(*grid, row, 1).toStdString();
        fields[row].editWidth = CellText(*grid, row, 2).toInt();
        fields[row].visualWidth = CellText(*grid, row, 3).toInt();
    });
    const auto add = [&] {
        if (fields.size() >= TListData::kMaxFields) return;
        edited.AddField({}, kNewFieldWidth, kNewFieldWidth);
        // The table still has its old row count here, which is the index of the new field: with
        // three fields before, row 3 is selected.
        show(grid->rowCount());
        grid->setFocus();
    };
    const auto remove = [&] {
        const int row = grid->currentRow();
        if (row < 0) return;
        fields.erase(fields.begin() + row);
        // The key field is kept by index and has to follow the removal. With key 3, removing field
        // 1 gives 2, removing field 5 leaves 3, and removing field 3 itself makes the first field
        // the key.
        edited.keyField = edited.keyField == row ? 0 : edited.keyField - (edited.keyField > row);
        show(row);
    };
    const auto move = [&](int step) {
        const int row = grid->currentRow(), other = row + step;
        if (std::min(row, other) < 0 || other >= grid->rowCount()) return;
        std::swap(fields[row], fields[other]);
        // The key stays with its field when the two change places. Swapping 2 and 3 turns key 2
        // into 2 + 3 - 2 = 3, and key 3 into 2.
        if (edited.keyField == row || edited.keyField == other)
            edited.keyField = row + other - edited.keyField;
        show(other);
    };
    dialog.Content().addLayout(
        Line({{grid, 1},
              Column({MakeButton("bAdd", NamedText::CfAdd, add),
                      MakeButton("bDel", NamedText::CfDelField, remove),
                      MakeButton("bUp", NamedText::CfUp, [&] { move(-1); }),
                      MakeButton("bDown", NamedText::CfDown, [&] { move(1); }), kGap})}),
        1);
    show(0);
    dialog.resize(560, 340);
    if (!dialog.Run()) return false;
    list = std::move(edited);
    return true;
}

}
