/*
 * Shows a value list as a popup in which the user filters and picks a row, and offers a dialog to
 * try this out. The popup works on a shared list: it writes changed column widths straight into it
 * and reports a choice as the row's index in the list, not in the filtered view. TestList gives
 * its popups a private copy and hands the copy back only after OK.
 */
#include <QHeaderView>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QScreen>
#include <QScrollBar>
#include <QTableWidget>

#include "cardfile/ui/Controls.h"
#include "cardfile/ui/ListDialogs.h"
#include "ui/dialogs/OkCancelDialog.h"

namespace mailer::cardfile {

namespace {

constexpr int kPointerOffset = 100, kScreenMargin = 30, kMaxColumnWidth = 2000;

class TfmCfList final : public QWidget {
public:
    TfmCfList(QWidget* owner, std::shared_ptr<TListData> list, std::function<void(std::size_t)> chosen)
        : QWidget(owner, Qt::Popup), list_(std::move(list)), chosen_(std::move(chosen)) {
        setObjectName("fmCfList");
        setAttribute(Qt::WA_DeleteOnClose);
        QStringList titles{Lng(NamedText::CfRowNumber)};
        for (const ListField& field : list_->fields) titles += ToQt(field.name);
        grid_ = MakeGrid("sgRows", titles, GridKind::ReadOnly);
        grid_->setColumnWidth(0, 50);
        // A stored width of 5000 is shown as 2000. The resize signal is not connected yet, so the
        // limit is not written back to the list.
        for (int i = 0; i < std::ssize(list_->fields); ++i)
            grid_->setColumnWidth(i + 1, std::min(list_->fields[i].visualWidth, kMaxColumnWidth));
        setLayout(Column({filter_, grid_}));
        layout()->setContentsMargins(1, 1, 1, 1);
        filter_->hide();
        FillRows();

        for (QWidget* control : std::initializer_list<QWidget*>{grid_, filter_}) {
            control->installEventFilter(this);
            control->setAccessibleName(Lng(NamedText::CfListData));
        }
        connect(filter_, &QLineEdit::textChanged, this, &TfmCfList::FillRows);
        connect(grid_, &QTableWidget::cellDoubleClicked, this, &TfmCfList::RowChosen);
        connect(grid_->horizontalHeader(), &QHeaderView::sectionResized, this,
                [this](int column, int, int width) {
                    // Column 0 holds the row number and belongs to no field, so column 1 is field
                    // 0.
                    if (column > 0) list_->fields[column - 1].visualWidth = width;
                });

        const QRect area =
            owner->screen()->availableGeometry().adjusted(kScreenMargin, kScreenMargin, -kScreenMargin, 0);
        resize(QSize(grid_->horizontalHeader()->length() + grid_->verticalScrollBar()->sizeHint().width() + 6,
                     260)
                   .boundedTo(area.size()));
        const QPoint wanted = QCursor::pos() - QPoint(kPointerOffset, kPointerOffset);
        // The upper limit is applied first and the lower one last, so a popup that does not fit
        // keeps its top left corner visible. With the area starting at 30 and the pointer at x =
        // 80, the wanted -20 becomes 30.
        move(std::max(area.left(), std::min(wanted.x(), area.right() - width())),
             std::max(area.top(), std::min(wanted.y(), area.bottom() - height())));
        grid_->setFocus();
    }

private:
    // Sees the keys before the grid and the filter do. Returning true keeps a key from the
    // control, false lets the control handle it.
    bool eventFilter(QObject* watched, QEvent* event) override {
        if (event->type() != QEvent::KeyPress) return false;
        const auto& key = *static_cast<QKeyEvent*>(event);
        if (key.key() == Qt::Key_Return || key.key() == Qt::Key_Enter) {
            RowChosen(grid_->currentRow());
        } else if (watched == filter_ && (key.key() == Qt::Key_Up || key.key() == Qt::Key_Down)) {
            // The event passes through this filter again, now for the grid. An arrow key has no
            // printable text, so it reaches the last branch and the grid moves its current row.
            QCoreApplication::sendEvent(grid_, event);
        } else if (watched == grid_ && !key.text().isEmpty() && key.text()[0].isPrint()) {
            // A hidden edit cannot take the focus, so it is shown first. The key itself is
            // consumed, so its character becomes the text, replacing an earlier filter, and
            // further typing goes to the edit.
            filter_->show();
            filter_->setFocus();
            filter_->setText(key.text());
        } else {
            return false;
        }
        return true;
    }

    // The first column counts the shown rows. If rows 4 and 7 of the list match, they are numbered
    // 1 and 2, and choosing the second reports 7.
    void FillRows() {
        shown_ = list_->FilterRows(filter_->text().toStdString());
        grid_->setRowCount(std::max<int>(1, shown_.size()));
        for (int i = 0; i < std::ssize(shown_); ++i) {
            QStringList cells{QString::number(i + 1)};
            for (const std::string& cell : list_->GetRow(shown_[i])) cells += ToQt(cell);
            SetRow(*grid_, i, cells);
        }
        // Selects the first match, so Enter right after typing chooses it.
        grid_->setCurrentCell(0, 0);
    }

    // Deletion on close is deferred to the event loop, so the members can still be used after
    // close(). A row of -1, or one beyond the matches, closes the popup without a choice.
    void RowChosen(int row) {
        close();
        if (row >= 0 && row < std::ssize(shown_)) chosen_(shown_[row]);
    }

    const std::shared_ptr<TListData> list_;
    const std::function<void(std::size_t)> chosen_;
    std::vector<std::size_t> shown_; // The list's row for each row of the grid.
    QLineEdit* const filter_ = Named<QLineEdit>("eFilter");
    QTableWidget* grid_;
};

// Belongs to the watched widget and is destroyed with it. The double click is passed on, so the
// widget still reacts to it.
class DoubleClickWatcher final : public QObject {
public:
    DoubleClickWatcher(QWidget* watched, std::function<void()> action)
        : QObject(watched), action_(std::move(action)) {
        watched->installEventFilter(this);
    }

private:
    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() == QEvent::MouseButtonDblClick) action_();
        return false;
    }

    const std::function<void()> action_;
};

}

// The popup is not kept by anyone here: it deletes itself when it is closed.
void ShowListPicker(QWidget* owner, std::shared_ptr<TListData> list,
                    std::function<void(std::size_t)> chosen) {
    (new TfmCfList(owner, std::move(list), std::move(chosen)))->show();
}

bool TestList(QWidget* owner, TListData& list) {
    OkCancelDialog dialog(owner, "fmListTest", Lng(NamedText::CfTestList));
    // Shared by all popups of this dialog, so a width set in one shows in the next. After Cancel
    // the copy is dropped and the caller's list stays as it was.
    const auto tried = std::make_shared<TListData>(list);
    auto* edit = Named<QLineEdit>("eTest");
    auto* grid = Named<QTableWidget>("sgTest", 4, 3);
    grid->setEditTriggers(QAbstractItemView::NoEditTriggers);
    dialog.Add(new QLabel(Lng(NamedText::CfTestHint)));
    dialog.Add(edit);
    dialog.Add(grid, 1);
    new DoubleClickWatcher(edit, [=] {
        ShowListPicker(edit, tried, [=](std::size_t row) { edit->setText(ToQt(tried->KeyOfRow(row))); });
    });
    QObject::connect(grid, &QTableWidget::cellDoubleClicked, grid, [=](int y, int x) {
        ShowListPicker(grid, tried, [=](std::size_t row) {
            // The grid takes ownership of the new item and deletes the one it replaces.
            grid->setItem(y, x, new QTableWidgetItem(ToQt(tried->KeyOfRow(row))));
        });
    });
    if (!dialog.Run()) return false;
    list = *tried;
    return true;
}

}
