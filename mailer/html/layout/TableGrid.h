#pragma once

#include <span>
#include <vector>

#include "html/layout/FormatObjects.h"

// The arithmetic of tables, without their content.
namespace mailer::html {

// Sets each cell's `area` and the table's row and column counts. Rows and columns in which no cell starts
// are removed.
void BuildTableGrid(TFormatTable& table);

struct CellWidths {
    int column = 0, span = 1;
    TableColumn widths;
};

// Returns what each column needs so that all cells fit. A cell must start in every column.
std::vector<TableColumn> ResolveColumns(std::span<const CellWidths> cells, int columnCount);

// Returns the column widths for the automatic layout. No column is below its minimum, so the sum may exceed
// `available`. It is less than `available` only if the table need not fill that width.
std::vector<int> DistributeWidth(std::span<const TableColumn> columns, int available, bool fillsWidth);

// Returns the column widths for "table-layout: fixed", which depend only on the first row's pixel widths.
std::vector<int> DistributeFixedWidth(std::span<const CellWidths> firstRow, int columnCount, int available);

struct CellHeight {
    int row = 0, span = 1, height = 0;
};

// Returns row heights that fit all cells and together with the spacings reach at least `minHeight`.
std::vector<int> ResolveRows(std::vector<CellHeight> cells, int rowCount, int spacing, int minHeight);

}
