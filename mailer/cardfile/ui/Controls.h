#pragma once

#include <QBoxLayout>
#include <initializer_list>

#include "addrbook/ui/forms/Forms.h"
#include "cardfile/ui/TextNames.h"
#include "core/Texts.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/MessageBoxes.h"

class QTableWidget;

// Small helpers from which this module's windows are built.
namespace mailer::cardfile {

using addrbook::Confirm, addrbook::MakeButton, addrbook::MakeHeading, addrbook::MakeNote, addrbook::Named,
    addrbook::RunWithProgress, addrbook::Succeeded, addrbook::ToQt, addrbook::WorkControl;

// A widget, a layout or, without either, empty space.
struct BoxItem {
    constexpr BoxItem() = default;
    BoxItem(QWidget* itsWidget, int itsStretch = 0) : widget(itsWidget), stretch(itsStretch) {}
    BoxItem(QLayout* itsLayout, int itsStretch = 0) : layout(itsLayout), stretch(itsStretch) {}

    QWidget* widget = nullptr;
    QLayout* layout = nullptr;
    int stretch = 1;
};
inline constexpr BoxItem kGap;

QBoxLayout* Line(std::initializer_list<BoxItem> items);
QBoxLayout* Column(std::initializer_list<BoxItem> items);
// Returns a plain widget with this layout.
QWidget* Holder(QLayout* layout);

std::string WithCrLf(const QString& text);

// Creates a table without row headers. A read-only one selects whole rows, and an editable one has the row's
// number in its first column.
enum class GridKind { ReadOnly, Editable };
QTableWidget* MakeGrid(const char* name, const QStringList& titles, GridKind kind);
QString CellText(const QTableWidget& grid, int row, int column);
// Fills a row from its first column, and adds it if necessary. The first `fixed` cells cannot be edited.
void SetRow(QTableWidget& grid, int row, const QStringList& cells, int fixed = 0);

}
