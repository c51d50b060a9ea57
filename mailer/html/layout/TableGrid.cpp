/*
 * Turns table cells with spans into a compact grid, then computes column widths and row heights
 * from what the cells need, all in whole pixels. BuildTableGrid has to run first, because
 * ResolveColumns relies on a cell starting in every column. ResolveColumns merges the cells' needs
 * into one set per column, and DistributeWidth fits these to the available width.
 * DistributeFixedWidth skips that step and looks at the first row alone. ResolveRows works on cell
 * heights in the same spirit, with Share splitting the pixels.
 */
#include "html/layout/TableGrid.h"

#include <numeric>

namespace mailer::html {
namespace {

using Need = int TableColumn::*;

// Adds in 64 bits, so that a sum of large widths does not overflow an int.
std::int64_t Sum(std::span<const int> values) {
    return std::accumulate(values.begin(), values.end(), std::int64_t{0});
}

std::vector<int> Pick(std::span<const TableColumn> columns, Need need) {
    std::vector<int> values;
    values.reserve(columns.size());
    for (const TableColumn& column : columns) values.push_back(column.*need);
    return values;
}

// Adds `amount` to `targets` in proportion to `weights`, or evenly if all are 0. The rounding remainder goes
// to the first largest weight.
void Share(std::span<int> targets, std::vector<int> weights, std::int64_t amount) {
    if (amount <= 0 || targets.empty()) return;
    if (Sum(weights) == 0) std::ranges::fill(weights, 1);
    const std::int64_t total = Sum(weights);
    // Parts are rounded down, so a few pixels can be left over. With weights 1 and 2, an amount of
    // 10 gives 3 and 6, and the last pixel makes the second part 7.
    std::int64_t rest = amount;
    for (std::size_t i = 0; i < targets.size(); ++i) {
        const std::int64_t part = weights[i] * amount / total;
        targets[i] += static_cast<int>(part);
        rest -= part;
    }
    targets[std::ranges::max_element(weights) - weights.begin()] += static_cast<int>(rest);
}

std::vector<int> Gaps(std::span<const int> values, std::span<const int> goals) {
    std::vector<int> gaps(values.size());
    for (std::size_t i = 0; i < gaps.size(); ++i) gaps[i] = std::max(0, goals[i] - values[i]);
    return gaps;
}

// Widens the columns of a spanning cell until they reach `wanted` together: first up to each guide, then in
// proportion to their widths.
void Widen(std::span<TableColumn> columns, Need need, int wanted, std::initializer_list<Need> guides) {
    std::vector<int> values = Pick(columns, need);
    if (Sum(values) >= wanted) return;
    for (const Need guide : guides) {
        const std::vector<int> gaps = Gaps(values, Pick(columns, guide));
        // Limited by both the guide's gaps and the width still missing. If the gaps are all 0 the
        // amount is 0 too, and Share returns before it would split evenly.
        Share(values, gaps, std::min(Sum(gaps), wanted - Sum(values)));
    }
    Share(values, values, wanted - Sum(values));
    for (std::size_t i = 0; i < columns.size(); ++i) columns[i].*need = values[i];
}

// Turns flags into the number of set flags before each index, with one more entry for the total.
std::vector<int> CountBefore(const std::vector<bool>& flags) {
    std::vector<int> counts(flags.size() + 1);
    // The flags 1, 0, 1 give 0, 1, 1, 2.
    for (std::size_t i = 0; i < flags.size(); ++i) counts[i + 1] = counts[i] + flags[i];
    return counts;
}

}

void BuildTableGrid(TFormatTable& table) {
    std::vector<bool> rowHasStart, columnHasStart;
    for (const TFormatBox* cell : table.boxes) {
        const GridArea& area = cell->As<TFormatCell>().written;
        rowHasStart.resize(std::max<std::size_t>(rowHasStart.size(), area.row + area.rowSpan));
        columnHasStart.resize(std::max<std::size_t>(columnHasStart.size(), area.column + area.columnSpan));
        rowHasStart[area.row] = columnHasStart[area.column] = true;
    }
    // The difference of two counts is the number of kept rows or columns in a span. If cells start
    // only in columns 0 and 1 and the second spans 3, the counts are 0, 1, 2, 2, 2 and its span
    // shrinks to 2 - 1 = 1.
    const std::vector<int> rows = CountBefore(rowHasStart), columns = CountBefore(columnHasStart);
    for (TFormatBox* box : table.boxes) {
        auto& cell = box->As<TFormatCell>();
        const auto [row, column, rowSpan, columnSpan] = cell.written;
        cell.area = {rows[row], columns[column], rows[row + rowSpan] - rows[row],
                     columns[column + columnSpan] - columns[column]};
    }
    // A caption or stray text above the first row spans the table.
    if (table.boxes.size() > 1 && table.boxes[0]->isImplicit &&
        table.boxes[1]->As<TFormatCell>().area.row > 0) {
        table.boxes[0]->As<TFormatCell>().area.columnSpan = columns.back();
    }
    table.rowCount = rows.back();
    table.columns.assign(columns.back(), {});
}

// A cell with one unsettled column gives that column what its other columns leave of its needs. A spanning
// cell whose columns were all settled by other cells widens them.
std::vector<TableColumn> ResolveColumns(std::span<const CellWidths> cells, int columnCount) {
    std::vector<TableColumn> columns(columnCount);
    std::vector<bool> isSettled(columnCount);
    std::vector<std::vector<int>> spanningCells(columnCount);
    std::vector<int> unsettledCount(cells.size()), ready;
    for (int index = 0; index < std::ssize(cells); ++index) {
        const CellWidths& cell = cells[index];
        unsettledCount[index] = cell.span;
        if (cell.span == 1) {
            ready.push_back(index);
            continue;
        }
        for (int i = 0; i < cell.span; ++i) spanningCells[cell.column + i].push_back(index);
    }

    // Settles columns in rounds. As a cell starts in every column, one in the last column has a
    // span of 1, and from there each column to the left gets a cell whose other columns are
    // settled. So no column stays open.
    while (!ready.empty()) {
        std::vector<int> settling;
        for (const int index : ready) {
            // A cell queued with one open column may have lost it later in the same round. Its
            // columns were widened then, so it is skipped here.
            if (unsettledCount[index] != 1) continue;
            const CellWidths& cell = cells[index];
            // If column 0 settled at a minimum of 30, a cell over columns 0 and 1 with a minimum
            // of 100 asks 70 of column 1. A negative rest has no effect, as the column starts at
            // 0.
            TableColumn rest = cell.widths;
            int open = cell.column;
            for (int column = cell.column; column < cell.column + cell.span; ++column) {
                if (!isSettled[column]) {
                    open = column;
                    continue;
                }
                rest = {rest.min - columns[column].min, rest.max - columns[column].max,
                        rest.fixed - columns[column].fixed};
            }
            TableColumn& column = columns[open];
            column = {std::max(column.min, rest.min), std::max(column.max, rest.max),
                      std::max(column.fixed, rest.fixed)};
            settling.push_back(open);
        }
        ready.clear();
        std::ranges::sort(settling);
        for (const int column : settling) {
            // Several cells can settle the same column in one round, but it may be counted only
            // once.
            if (isSettled[column]) continue;
            isSettled[column] = true;
            for (const int index : spanningCells[column]) {
                if (--unsettledCount[index] == 1) ready.push_back(index);
                if (unsettledCount[index] > 0) continue;
                const CellWidths& cell = cells[index];
                const auto own = std::span(columns).subspan(cell.column, cell.span);
                Widen(own, &TableColumn::min, cell.widths.min, {&TableColumn::fixed, &TableColumn::max});
                Widen(own, &TableColumn::fixed, cell.widths.fixed, {&TableColumn::min, &TableColumn::max});
                Widen(own, &TableColumn::max, cell.widths.max, {&TableColumn::min, &TableColumn::fixed});
            }
        }
    }
    // DistributeWidth takes the maximum as preferred width, so it must not be below the minimum.
    for (TableColumn& column : columns) column.max = std::max({column.max, column.min, column.fixed});
    return columns;
}

std::vector<int> DistributeWidth(std::span<const TableColumn> columns, int available, bool fillsWidth) {
    std::vector<int> widths = Pick(columns, &TableColumn::min);
    const std::int64_t extra = available - Sum(widths);
    if (extra <= 0) return widths;

    std::vector<int> base, preferred, flexible;
    for (const TableColumn& column : columns) {
        base.push_back(std::max(column.min, column.fixed));
        preferred.push_back(column.fixed > 0 ? base.back() : column.max);
        flexible.push_back(column.fixed > 0 ? 0 : column.max);
    }
    if (!fillsWidth) {
        if (Sum(preferred) <= available) return preferred;
        // With minimums of 20 and 20, maximums of 100 and 300 and 240 available, the extra 200 is
        // split 50 to 150, which gives 70 and 170.
        Share(widths, preferred, extra);
        return widths;
    }
    if (Sum(base) >= available) {
        Share(widths, Gaps(widths, base), extra);
        return widths;
    }
    // Columns with a fixed width keep it while another can grow. With 200 available, a column with
    // minimum 20 and one fixed at 50 become 150 and 50.
    Share(base, Sum(flexible) > 0 ? flexible : Pick(columns, &TableColumn::max), available - Sum(base));
    return base;
}

std::vector<int> DistributeFixedWidth(std::span<const CellWidths> firstRow, int columnCount, int available) {
    std::vector<int> widths(columnCount);
    for (const CellWidths& cell : firstRow) {
        std::fill_n(widths.begin() + cell.column, cell.span, cell.widths.fixed / cell.span);
    }
    // A width of 0 marks a column that the first row leaves open. Open columns share the rest
    // evenly; if the set widths already exceed the table, all columns become equal instead.
    const auto freeCount = static_cast<int>(std::ranges::count(widths, 0));
    const auto rest = static_cast<int>(available - Sum(widths));
    for (int& width : widths) {
        if (freeCount == 0) {
            width = std::max(0, width + rest / columnCount);
        } else if (rest < 0) {
            width = available / columnCount;
        } else if (width == 0) {
            width = rest / freeCount;
        }
    }
    // Division loses less than a pixel per column. Three open columns in 100 pixels get 33 each,
    // and the first becomes 34.
    const std::int64_t remainder = std::min<std::int64_t>(available - Sum(widths), columnCount);
    for (int i = 0; i < remainder; ++i) ++widths[i];
    return widths;
}

std::vector<int> ResolveRows(std::vector<CellHeight> cells, int rowCount, int spacing, int minHeight) {
    std::vector<int> heights(rowCount);
    // Spanning cells come after the narrower ones, so that they add only the height which those
    // left missing.
    std::ranges::stable_sort(cells, {}, &CellHeight::span);
    for (const CellHeight& cell : cells) {
        if (cell.span == 1) {
            heights[cell.row] = std::max(heights[cell.row], cell.height);
            continue;
        }
        const auto own = std::span(heights).subspan(cell.row, cell.span);
        // The weights are a copy of the heights, which Share changes. Rows of 20 and 40 with a
        // spacing of 2 under a cell of 92 lack 30 and become 30 and 60.
        Share(own, {own.begin(), own.end()}, cell.height - (cell.span - 1) * spacing - Sum(own));
    }
    // There is a spacing above, below and between the rows, hence one more than there are rows.
    const std::int64_t missing = minHeight - Sum(heights) - std::int64_t{rowCount + 1} * spacing;
    for (int row = 0; row < rowCount && missing > 0; ++row) {
        heights[row] += static_cast<int>(missing / rowCount + (row < missing % rowCount ? 1 : 0));
    }
    return heights;
}

}
