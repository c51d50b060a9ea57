#include "addrbook/ui/contacts/FilterGrid.h"

#include <QComboBox>
#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QShortcut>
#include <QToolButton>

#include "addrbook/ui/contacts/TextNames.h"
#include "addrbook/ui/forms/Forms.h"
#include "ui/base/Glyphs.h"
#include "ui/base/OutsideText.h"

namespace mailer::addrbook {

TFilterGrid::TFilterGrid(Setup setup) : setup_(std::move(setup)) {
    setObjectName("FilterGrid");
    setWidgetResizable(true);
    setFocusPolicy(Qt::NoFocus);
    LoadRows({});
    if (setup_.isFixed) return;
    const auto addKey = [this](QKeyCombination key, std::function<void()> run) {
        new QShortcut(key, this, std::move(run), Qt::WidgetWithChildrenShortcut);
    };
    addKey(QKeyCombination(Qt::ALT, Qt::Key_Insert), [this] { Append(false); });
    addKey(QKeyCombination(Qt::CTRL | Qt::ALT, Qt::Key_Insert), [this] { Append(true); });
    addKey(QKeyCombination(Qt::ALT, Qt::Key_Delete), [this] { Delete(CurrentRow()); });
}

void TFilterGrid::LoadRows(std::vector<std::string> rows) {
    if (rows.empty()) rows.emplace_back();
    auto* page = new QWidget;
    auto* grid = new QGridLayout(page);
    grid->setColumnStretch(0, 1);
    for (int column = 0; const QString& title : setup_.titles)
        grid->addWidget(MakeLiteralLabel(title), 0, column++);
    rows_.clear();
    for (std::string& row : rows) AddRow(*grid, std::move(row));
    if (!setup_.isFixed)
        grid->addWidget(MakeButton("bAddRow", NamedText::AbAddCondition, [this] { Append(false); }),
                        grid->rowCount(), 0, Qt::AlignLeading);
    grid->setRowStretch(grid->rowCount(), 1);
    // The old page may hold the button that caused this.
    if (QWidget* old = takeWidget()) old->deleteLater();
    setWidget(page);
}

void TFilterGrid::AddRow(QGridLayout& grid, std::string stored) {
    if (stored.size() < 2) stored = "00";
    const int index = static_cast<int>(rows_.size());
    Row& row = rows_.emplace_back(Row{Named<QLineEdit>("eText", ToQt(stored.substr(2)))});
    row.text->setAccessibleName(setup_.titles[0]);
    row.text->setReadOnly(setup_.isFixed);
    row.text->setCursorPosition(0);
    grid.addWidget(row.text, index + 1, 0);
    for (int i = 0; i < 2; ++i) {
        QComboBox* combo = row.choices[i] = Named<QComboBox>(i == 0 ? "cbFirst" : "cbSecond");
        combo->setAccessibleName(setup_.titles[i + 1]);
        combo->addItems(setup_.choices[i]);
        combo->setCurrentIndex(static_cast<unsigned char>(stored[i] - '0') % combo->count());
        grid.addWidget(combo, index + 1, i + 1);
    }
    if (setup_.isFixed) return;
    auto* remove = Named<QToolButton>("bDeleteRow");
    remove->setIcon(Glyph("list_remove"));
    remove->setText(Lng(NamedText::AbDeleteButton).remove(u'&'));
    remove->setToolTip(remove->text());
    connect(remove, &QToolButton::clicked, this, [this, index] { Delete(index); });
    grid.addWidget(remove, index + 1, 3);
}

std::vector<std::string> TFilterGrid::GetRows() const {
    std::vector<std::string> rows;
    for (const Row& row : rows_) {
        std::string& stored = rows.emplace_back();
        for (const QComboBox* combo : row.choices) stored += static_cast<char>('0' + combo->currentIndex());
        stored += row.text->text().toStdString();
    }
    return rows;
}

int TFilterGrid::CurrentRow() const {
    for (int i = 0; const Row& row : rows_) {
        if (row.text->hasFocus() || row.choices[0]->hasFocus() || row.choices[1]->hasFocus()) return i;
        ++i;
    }
    return static_cast<int>(rows_.size()) - 1;
}

void TFilterGrid::Append(bool copiesCurrent) {
    std::vector<std::string> rows = GetRows();
    rows.push_back(copiesCurrent ? rows[CurrentRow()] : "");
    LoadRows(std::move(rows));
    rows_.back().text->setFocus();
    ensureWidgetVisible(rows_.back().text);
}

void TFilterGrid::Delete(int row) {
    std::vector<std::string> rows = GetRows();
    rows.erase(rows.begin() + row);
    LoadRows(std::move(rows));
    rows_[std::min<std::size_t>(row, rows_.size() - 1)].text->setFocus();
}

}
