// Lists of 100,000 and a million rows: filled, shown and scrolled through, beside Qt's own tree view on a
// model that answers from the same data.

#include <QAbstractTableModel>
#include <QApplication>
#include <QHeaderView>
#include <QScrollBar>
#include <QTreeView>
#include <chrono>
#include <cstdio>

#include "ui/tree/XTreeView.h"

namespace {

using namespace mailer;

constexpr int kColumns = 5;
constexpr int kPages = 200;

QString TextOf(std::uint64_t row, int column) { return QString("Row %1, column %2").arg(row).arg(column); }

class Columns : public TXTVColumns {
public:
    QString GetText(TreeNode, NodeData data, int column) const override { return TextOf(data.Key(), column); }
};

class Model : public QAbstractTableModel {
public:
    int rowCount(const QModelIndex& parent) const override { return parent.isValid() ? 0 : int(rows.size()); }
    int columnCount(const QModelIndex&) const override { return kColumns; }
    QVariant data(const QModelIndex& index, int role) const override {
        return role == Qt::DisplayRole ? TextOf(rows[index.row()], index.column() + 1) : QVariant();
    }
    void Fill(std::size_t count) {
        beginResetModel();
        for (std::size_t row = 0; row < count; ++row) rows.push_back(row);
        endResetModel();
    }
    std::vector<std::uint64_t> rows;
};

template <class F>
double Milliseconds(F work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

struct Times {
    double fill, page;
};

Times Measure(QAbstractScrollArea& view, const std::function<void()>& fill) {
    view.resize(900, 700);
    view.show();
    QApplication::processEvents();
    Times times;
    times.fill = Milliseconds([&] {
        fill();
        view.viewport()->repaint();
    });
    times.page = Milliseconds([&] {
                     QScrollBar* bar = view.verticalScrollBar();
                     for (int page = 0; page < kPages; ++page) {
                         bar->setValue(int(std::int64_t(bar->maximum()) * page / kPages));
                         view.viewport()->repaint();
                     }
                 }) /
                 kPages;
    return times;
}

}

int main(int argc, char** argv) {
    if (qEnvironmentVariableIsEmpty("QT_QPA_PLATFORM")) qputenv("QT_QPA_PLATFORM", "offscreen");
    QApplication application(argc, argv);
    for (const std::size_t rows : {100'000, 1'000'000}) {
        TXTreeView ours;
        ours.SetColumns(std::make_unique<Columns>());
        for (int column = 1; column <= kColumns; ++column) ours.Columns().AddColumn(column, 160);
        const Times own = Measure(ours, [&] {
            TreeUpdate update(ours.Nodes());
            ours.Nodes().Reserve(rows);
            for (std::size_t row = 0; row < rows; ++row) ours.Nodes().AddChild(kNoNode, NodeData(row));
        });
        const double insert = Milliseconds([&] {
            ours.Nodes().InsertBefore(ours.Nodes().GetFirstChild(kNoNode), NodeData(std::uint64_t(0)));
            ours.viewport()->repaint();
        });

        Model model;
        QTreeView theirs;
        theirs.setUniformRowHeights(true);
        theirs.setModel(&model);
        for (int column = 0; column < kColumns; ++column) theirs.header()->resizeSection(column, 160);
        const Times other = Measure(theirs, [&] { model.Fill(rows); });

        std::printf(
            "%zu rows: filled and shown in %.1f ms (%.2f of QTreeView's %.1f), a page further in %.2f ms "
            "(%.2f of %.2f), one more at the top in %.1f ms\n",
            rows, own.fill, own.fill / other.fill, other.fill, own.page, own.page / other.page, other.page,
            insert);
    }
}
